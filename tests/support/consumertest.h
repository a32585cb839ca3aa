// For tests of consumers of streams: a consumer, and a producer that gives it something to read.
#pragma once

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/resultset.h"
#include "fs/client/ondrel/cc/producer/producer.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "fs/common/clock.h"
#include "fs/common/mutex.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/programs.h"
#include "tests/support/streamtest.h"

namespace vexa::test {

// The name of a partition in these tests: TOPIC/ID.
inline std::string NameOf(const fs::OndrelTopicFeed& feed) {
  // Also the key of sent_ and read_, so Send() and Expect() count for the same partition.
  return std::string(feed.topicName()) + "/" + std::to_string(feed.topicFeedID());
}

// Records the calls that it gets.
class Rebalances : public fs::ListenerRebalanceCallback {
 public:
  // One call makes one entry, such as "+ t/0 t/1", with the partitions in the order in which they
  // came.
  void DoPartitionAssignCallback(const fs::TopicFeeds& feeds) override { Note("+", feeds); }
  void DoPartitionRevokeCallback(const fs::TopicFeeds& feeds) override { Note("-", feeds); }
  std::vector<std::string> Take() {
    fs::MutexLock lock(mutex_);
    // Empties the list, so each call is returned only once.
    return std::exchange(calls_, {});
  }
  // Runs after the call is recorded, in the thread that made it. Set it before the consumer can
  // call back, as no lock guards it.
  std::function<void()> onCall;

 private:
  void Note(std::string text, const fs::TopicFeeds& feeds) {
    for (const fs::OndrelTopicFeed* const feed : feeds) text += " " + NameOf(*feed);
    {
      // The lock ends with this block, so that onCall may use Take(), which needs the same mutex.
      fs::MutexLock lock(mutex_);
      calls_.push_back(text);
    }
    if (onCall) onCall();
  }
  fs::Mutex mutex_;
  std::vector<std::string> calls_ VEXA_GUARDED_BY(mutex_);
};

// A test adjusts config_, calls Open() for the consumer, and then pairs Send() with Expect().
// Values count up from 0 in each partition just as offsets do, so Expect() can check both against
// one number and notice lost, repeated or reordered messages.
class ConsumerTest : public StreamClientTest {
 protected:
  using Calls = std::vector<std::string>;

  void SetUp() override {
    StreamClientTest::SetUp();
    CreateStream(name_, 3);
    // Lets the consumer read what was sent before it was opened, as Expect() starts at offset 0.
    config_.autoOffsetReset_ = fs::RESET_EARLIEST_OFFSET;
    config_.bufferMaxMillis_ = 20;
    config_.parallelFlushersPerPartition_ = false;  // records stay in order
  }
  void TearDown() override {
    if (consumer_) {
      EXPECT_EQ(consumer_->Close(60'000), 0);
    }
    if (producer_) {
      EXPECT_EQ(producer_->Close(), 0);
    }
  }

  // Not part of SetUp(), so that tests can change config_ first. A failed assertion only leaves
  // this function, not the test that called it.
  void Open() {
    consumer_ = fs::ListenerImpl::GetListener({.config = &config_});
    ASSERT_NE(consumer_, nullptr);
  }
  void CreateTopic(const std::string& name) {
    ASSERT_EQ(fs::MatchOrCreateTopic(streams_, path_, name, {}, nullptr), 0);
  }
  std::string Topic(const std::string& name) const { return path_ + ":" + name; }

  // The values count up within each partition, starting from `sent_`.
  void Send(const std::string& topic, int32_t feedId, int count, size_t size = 1) {
    // Made by the first call that sends something, with config_ as it is then.
    if (!producer_) producer_ = fs::OndrelProducer::GetProducer({.config = &config_});
    ASSERT_NE(producer_, nullptr);
    fs::OndrelTopicFeed feed(path_, topic, feedId, true);
    std::vector<std::unique_ptr<fs::ProducerRecordC>> records;
    std::vector<std::string> values;
    // With the room reserved, the strings don't move when more are added, so what the earlier
    // records were given stays in place until Flush().
    values.reserve(static_cast<size_t>(count));
    for (int i = 0; i < count; ++i) {
      std::string value = std::to_string(sent_[NameOf(feed)]++);
      // Pads with blanks but never cuts: size 4 makes "7" into "7   ", and size 1 leaves "12"
      // alone. Expect() can still read it, since stoll stops at the blanks.
      value.resize(std::max(size, value.size()), ' ');
      values.push_back(std::move(value));
      records.push_back(std::make_unique<fs::ProducerRecordC>(&feed, "", values.back(), -1));
      const auto cb = [](int err, fs::OndrelHandle, int, int64_t, void*) { EXPECT_EQ(err, 0); };
      ASSERT_EQ(producer_->Send(records.back().get(), cb, nullptr, true), 0);
    }
    ASSERT_EQ(producer_->Flush(), 0);
  }

  // Doesn't count in sent_. Expect() would take the value for a number that has to equal its
  // offset, so tests have to read such messages themselves.
  void SendValue(const std::string& topic, int32_t feedId, const std::string& value) {
    if (!producer_) producer_ = fs::OndrelProducer::GetProducer({.config = &config_});
    ASSERT_NE(producer_, nullptr);
    fs::OndrelTopicFeed feed(path_, topic, feedId, true);
    fs::ProducerRecordC record(&feed, "", value, -1);
    const auto cb = [](int err, fs::OndrelHandle, int, int64_t, void*) { EXPECT_EQ(err, 0); };
    ASSERT_EQ(producer_->Send(&record, cb, nullptr, true), 0);
    ASSERT_EQ(producer_->Flush(), 0);
  }

  // Writes a row of topic "t", which needn't be like those of producers, to its first partition.
  // `hasCount`: its key tells the number of its messages.
  void PutRow(fs::Arena* arena, fs::Document* row, bool hasCount) {
    fs::JsonRecord record(fs::OndrelKeyFormat(arena).EncodeMsgKey("t", 0, 1, hasCount), arena, row);
    fs::JsonRecord* const records[] = {&record};
    // The qualifier is needed, as plain Open() here opens the consumer.
    const fs::InodeRef stream = StreamTest::Open();
    const auto cb = [](void*, const int* errs, const int*, int) { EXPECT_EQ(errs[0], 0); };
    ASSERT_EQ(jsonPut(arena, stream.get(), records, cb, nullptr), 0);
    ASSERT_EQ(fs::Table::Of(*stream).puts().FlushPutBuffers(), 0);
  }

  // Polls until this many messages have come. They have to be the next ones of their partitions.
  // Partitions may still have the error `before`.
  void Expect(int count, int64_t timeoutMs = 60'000, int before = 0) {
    // Checked only between polls, so the last poll may run past it.
    const int64_t deadline = fs::clk::MonoMs() + timeoutMs;
    while (count > 0 && fs::clk::MonoMs() < deadline) {
      fs::ListenerResultSet results(config_);
      ASSERT_EQ(consumer_->Poll(&results, 1000), 0);
      for (const fs::ListenerResultSetFeed* const feed : results.Reported()) {
        EXPECT_TRUE(feed->error() == 0 || feed->error() == before) << feed->error();
        // Starts at 0 for a new partition and is kept between calls: after Expect(3) on one
        // partition, Expect(2) wants offsets 3 and 4.
        int64_t& next = read_[NameOf(*feed->topicFeed())];
        for (uint32_t i = 0; i < feed->getMessageCount(); ++i, --count) {
          ASSERT_EQ(feed->GetMsgOffset(i), next) << NameOf(*feed->topicFeed());
          ASSERT_EQ(std::stoll(std::string(feed->GetMsgValue(i).view())), next);
          ++next;
        }
      }
    }
    // The last poll may bring more than were asked for, which makes `count` negative. Those
    // messages are checked and counted as well.
    EXPECT_LE(count, 0);
  }
  // Fails as soon as a poll reports any partition. With 0 it doesn't wait for messages to come.
  void ExpectNothing(int64_t ms = 300) {
    fs::ListenerResultSet results(config_);
    EXPECT_EQ(consumer_->Poll(&results, static_cast<uint64_t>(ms)), 0);
    EXPECT_TRUE(results.Reported().empty());
  }
  // Waits until it asks for no more messages, because servers will tell it of new ones.
  bool BecomesQuiet(fs::clk::TestTime* time) {
    for (int tries = 0; tries < 50; ++tries) {
      // Clears the log, so that each try judges only the requests of its own round.
      cluster_->Log();
      // A round moves the test's clock by 40 * 100 ms, which is several of those seconds, but
      // sleeps only about 0.4 s. The sleeps give the consumer's threads real time to send their
      // requests.
      for (int i = 0; i < 40; ++i) {  // it asks each second at least
        time->Advance(100);
        ExpectNothing(0);
        usleep(10'000);
      }
      // Messages can be fetched in two ways, so neither kind of request may appear.
      if (cluster_->Requests(fs::OndrelServerProgramId, fs::MessageFetchProc).empty() &&
          cluster_->Requests(fs::DBServerProgramId, fs::ScanProc).empty()) {
        return true;
      }
    }
    return false;
  }
  // A set, so tests can compare it without regard to the order of the partitions.
  std::set<std::string> Assigned() {
    std::vector<fs::TopicFeedRef> feeds;
    EXPECT_EQ(consumer_->GetAssignmentList(&feeds), 0);
    std::set<std::string> names;
    for (const fs::TopicFeedRef& feed : feeds) names.insert(NameOf(*feed));
    return names;
  }

  fs::OndrelConfig config_;
  fs::ListenerImpl* consumer_ = nullptr;
  fs::OndrelProducer* producer_ = nullptr;
  // By NameOf(): the next value to send, and the next offset and value to expect.
  std::map<std::string, int64_t> sent_, read_;
};

}  // namespace vexa::test
