/*
 * Checks how OndrelConfig takes settings as pairs of text and what it keeps of them. The first
 * test sets good values and compares the whole printout before and after; the second feeds in bad
 * ones and expects EINVAL, an exact text on standard error and an unchanged printout. Both go
 * through Printed(), which turns Print() into a string. Settings that Print() leaves out are
 * checked through the fields.
 */
#include <gtest/gtest.h>

#include <cerrno>
#include <cstdint>
#include <string>

#include "fs/client/ondrel/cc/config.h"

namespace vexa::fs {
namespace {

// Print() writes to standard output, so the text has to be captured. Googletest allows one such
// capture at a time, which is why it ends before this returns.
std::string Printed(const OndrelConfig& config) {
  testing::internal::CaptureStdout();
  config.Print();
  return testing::internal::GetCapturedStdout();
}

TEST(StreamConfig, SettingsAreStoredAndPrinted) {
  OndrelConfig config;
  EXPECT_TRUE(config.isConfig());
  // These are the defaults. A text setting that has no value yet prints as (null).
  EXPECT_EQ(Printed(config),
            "***** Printing StreamsConfiguration *****\n"
            "client.id: \t(null)\n"
            "streams.rpc.timeout.ms: \t300000\n"
            "fs.vexa.hardmount: \ttrue\n"
            "streams.parallel.flushers.per.partition: \ttrue\n"
            "buffer.memory: \t33554432\n"
            "streams.buffer.max.time.ms: \t3000\n"
            "metadata.max.age.ms: \t300000\n"
            "streams.producer.default.stream: \t(null)\n"
            "message.max.bytes: \t1048576\n"
            "group.id: \t(null)\n"
            "enable.auto.commit: \ttrue\n"
            "auto.commit.interval.ms: \t1000\n"
            "max.partition.fetch.bytes: \t1048576\n"
            "fetch.min.bytes: \t1\n"
            "auto.offset.reset: \tlatest\n"
            "streams.consumer.default.stream: \t(null)\n"
            "***** Done printing StreamsConfiguration *****\n");

  // Longer than what is kept of a stream name: of the 200 characters, the first 127 come back.
  const std::string longName(200, 's');
  // client.id is there twice to show that the later value wins. Booleans are accepted in any of
  // the spellings used here and print in lower case. The last three settings don't appear in the
  // printout.
  const struct {
    const char* name;
    const char* value;
  } settings[] = {
      {"client.id", "replaced"},
      {"client.id", "c1"},
      {"streams.rpc.timeout.ms", "30000"},
      {"fs.vexa.hardmount", "False"},
      {"streams.parallel.flushers.per.partition", "false"},
      {"buffer.memory", "9223372036854775807"},
      {"streams.buffer.max.time.ms", "0"},
      {"metadata.max.age.ms", "600000"},
      {"streams.producer.default.stream", longName.c_str()},
      {"message.max.bytes", "1000000000"},
      {"group.id", "g1"},
      {"enable.auto.commit", "FALSE"},
      {"auto.commit.interval.ms", "7"},
      {"max.partition.fetch.bytes", "2147483647"},
      {"fetch.min.bytes", "0000000009"},
      {"auto.offset.reset", "earliest"},
      {"streams.consumer.default.stream", "/s2"},
      {"fetch.max.bytes", "11"},
      {"streams.negativeoffset.record.on.eof", "true"},
      {"max.poll.records", "12"},
  };
  for (const auto& s : settings) EXPECT_EQ(config.SetConfigParam(s.name, s.value), 0) << s.name;
  EXPECT_EQ(Printed(config),
            "***** Printing StreamsConfiguration *****\n"
            "client.id: \tc1\n"
            "streams.rpc.timeout.ms: \t30000\n"
            "fs.vexa.hardmount: \tfalse\n"
            "streams.parallel.flushers.per.partition: \tfalse\n"
            "buffer.memory: \t9223372036854775807\n"
            "streams.buffer.max.time.ms: \t0\n"
            "metadata.max.age.ms: \t600000\n"
            "streams.producer.default.stream: \t" +
                longName.substr(0, 127) +
                "\n"
                "message.max.bytes: \t1000000000\n"
                "group.id: \tg1\n"
                "enable.auto.commit: \tfalse\n"
                "auto.commit.interval.ms: \t7\n"
                "max.partition.fetch.bytes: \t2147483647\n"
                "fetch.min.bytes: \t9\n"
                "auto.offset.reset: \tearliest\n"
                "streams.consumer.default.stream: \t/s2\n"
                "***** Done printing StreamsConfiguration *****\n");
  // Print() doesn't show these, so the fields are read directly.
  EXPECT_EQ(config.fetchMsgMaxBytes_, 11);
  EXPECT_TRUE(config.negativeOffsetOnEof_);
  EXPECT_EQ(config.maxPollRecords_, 12);
  // The interval follows metadata.max.age.ms, but not in proportion: 600000 gives 60000, a tenth,
  // while 50000 gives 10000 and not 5000.
  EXPECT_EQ(config.unknownTopicsScanInterval(), 60000);
  EXPECT_EQ(config.SetConfigParam("metadata.max.age.ms", "50000"), 0);
  EXPECT_EQ(config.unknownTopicsScanInterval(), 10000);

  // The number goes with the text of the client id: it differs while one id is unset and agrees
  // once both are "c1".
  OndrelConfig same;
  EXPECT_NE(same.clientIdNum(), config.clientIdNum());
  same.SetClientId("c1");
  EXPECT_EQ(same.clientIdNum(), config.clientIdNum());
}

TEST(StreamConfig, WhatDoesNotFitIsRefusedAndChangesNothing) {
  // Numbers must consist of digits alone, so a sign, a leading space or a trailing letter is
  // refused. Length counts too: "00000000001" has 11 characters and fails although it means 1,
  // while the 10 characters of "0000000009" pass in the test above. 9223372036854775808 is one
  // more than an int64_t holds and is reported as negative; the number with 20 digits is reported
  // as no long at all.
  const struct {
    const char* name;
    const char* value;
    const char* message;
  } cases[] = {
      {nullptr, "v", "OndrelConfig::SetConfigParam param (null), value v cannot be NULL\n"},
      {"group.id", nullptr,
       "OndrelConfig::SetConfigParam param group.id, value (null) cannot be NULL\n"},
      {"group.id", "",
       "OndrelConfig::SetConfigParam param group.id, value  cannot be empty string\n"},
      {"Group.id", "g", "OndrelConfig invalid param_name Group.id (value g)\n"},
      {"fetch.max.wait.ms", "1", "OndrelConfig invalid param_name fetch.max.wait.ms (value 1)\n"},
      {"streams.rpc.timeout.ms", "29999",
       "OndrelConfig::SetConfigParam param streams.rpc.timeout.ms, invalid value 29999, must be "
       "atleast 30000\n"},
      {"message.max.bytes", "1000000001", ""},
      {"auto.offset.reset", "Latest",
       "OndrelConfig::SetAutoOffsetReset Latest is invalid (latest/earliest/none)\n"},
      {"enable.auto.commit", "1", ""},
      {"buffer.memory", "-5", ""},
      {"buffer.memory", "+5", ""},
      {"metadata.max.age.ms", " 5", ""},
      {"fetch.min.bytes", "-5", ""},
      {"fetch.min.bytes", "5x", ""},
      {"buffer.memory", "10000000000000000000",
       "OndrelConfig::GetInt64 10000000000000000000 cannot be a long\n"},
      {"buffer.memory", "9223372036854775808",
       "OndrelConfig::GetInt64 value 9223372036854775808, negative value not allowed\n"},
      {"fetch.min.bytes", "00000000001", "OndrelConfig::GetInt32 00000000001 cannot be an int\n"},
      {"max.poll.records", "2147483648", "OndrelConfig::GetInt32 2147483648 cannot be an int\n"},
  };
  OndrelConfig config;
  // The printout is compared once after all cases, so a refused value that was stored anyway shows
  // up there.
  const std::string before = Printed(config);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.message);
    // Captured anew for each case, so that a text can't be taken for that of the case before.
    testing::internal::CaptureStderr();
    EXPECT_EQ(config.SetConfigParam(c.name, c.value), EINVAL);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), c.message);
  }
  EXPECT_EQ(Printed(config), before);
  // Not part of the printout, so the comparison above would miss a change.
  EXPECT_EQ(config.maxPollRecords_, -1);

  // Starts at 1, so the 0 below must have been written by the call.
  int64_t number = 1;
  EXPECT_EQ(OndrelConfig::GetInt64("", &number), 0);
  EXPECT_EQ(number, 0);
}

}  // namespace
}  // namespace vexa::fs
