// What benchmarks of streams share: a cluster with streams of eight partitions.
#pragma once

#include <cstdio>
#include <string>
#include <vector>

#include "fs/client/ondrel/cc/api/streams.h"
#include "fs/proto/programs.h"
#include "tests/support/streamtest.h"

namespace vexa::fs {

constexpr int kFeeds = 8;

struct Streams : test::StreamTest {
  using StreamTest::CreateStream;
  using StreamTest::SetUpTestSuite;
  // Empties /s, so that the servers' memory doesn't grow from round to round.
  static void Empty() {
    for (int i = 0; i < kFeeds; ++i) cluster_->Order("empty /s \3p00" + std::to_string(i));
  }
  static void Log() { cluster_->Log(); }
  // Since Log().
  static size_t NumFetches() {
    return cluster_->Requests(OndrelServerProgramId, MessageFetchProc).size();
  }
  void TestBody() override {}
};

inline void Check(int err) {
  if (err) printf("a call gave %d\n", err);
}

// Sends like a C program, which makes a record for each message.
inline void SendByCalls(streams_producer_t producer,
                        const std::vector<streams_topic_partition_t>& feeds, size_t count,
                        const std::string& value) {
  const auto done = [](int32_t err, streams_producer_record_t record, int, int64_t, void*) {
    Check(err);
    streams_producer_record_destroy(record);
  };
  for (size_t i = 0; i < count; ++i) {
    streams_producer_record_t record;
    streams_producer_record_create(feeds[i % kFeeds], nullptr, 0, value.data(),
                                   static_cast<uint32_t>(value.size()), &record);
    streams_producer_send(producer, record, done, nullptr);
  }
  streams_producer_flush(producer);
}

}  // namespace vexa::fs
