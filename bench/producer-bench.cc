// Records that a producer sends into a stream: small ones compared with encoding their rows, large
// ones with the same bytes on a bare connection.
#include <cstdio>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "bench/bare.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/streams.h"
#include "fs/client/ondrel/cc/producer/producer.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/messagerow.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// Sends prepared records through one producer, and times that against encoding the same rows or
// moving the same bytes. Records holds the feeds that its records point to, so it has to outlive
// every send. Record i belongs to feed i % kFeeds, and Send relies on this order when it deals
// records out to threads by stride. Failures reach Done, which only prints them.
struct Records {
  Records(size_t count, size_t size) : value(size, 'v') {
    for (int i = 0; i < kFeeds; ++i) feeds.emplace_back("/s", "t", i, true);
    for (size_t i = 0; i < count; ++i) all.emplace_back(&feeds[i % kFeeds], StringRef(), value);
  }
  std::string value;
  std::deque<OndrelTopicFeed> feeds;
  std::deque<ProducerRecordC> all;
};

void Done(int err, OndrelHandle, int, int64_t, void*) {
  if (err) printf("a record wasn't written: %d\n", err);
}

// Each thread has its own partitions; a single thread has only one.
void Send(OndrelProducer* producer, Records* records, size_t numThreads) {
  bench::InThreads(numThreads, [&](size_t t) {
    // With kFeeds threads, thread 3 takes records 3, 3 + kFeeds and so on, all of feed 3, so no
    // two threads share a feed.
    for (size_t i = t; i < records->all.size(); i += numThreads) {
      producer->Send(&records->all[i], Done, nullptr, true);
    }
  });
  // Flushing is part of the measured time, so records that are still buffered count as well.
  producer->Flush();
  Streams::Empty();
}

void Encode(const Records& records) {
  std::unique_ptr<Arena> arena;
  for (size_t i = 0; i < records.all.size(); i += MessageRowWriter::kMaxMessages) {
    // A new arena for every 4096 records frees the rows encoded so far, which keeps memory from
    // growing with the number of records.
    if (i % (1 << 12) == 0) arena = std::make_unique<Arena>(ArenaDbg::TagOndrel);
    MessageRowWriter writer(arena.get(), {.timestampType = CreateTime, .producer = "p"});
    for (int m = 0; m < MessageRowWriter::kMaxMessages; ++m) {
      writer.AddMessage({}, records.value, -1);
    }
    StringRef row;
    writer.Finish(&row);
    bench::Keep(row);
  }
}

void Run() {
  bench::BareConnection bare;
  Streams::SetUpTestSuite();
  Streams::CreateStream("s", kFeeds);
  OndrelProducer* const producer = OndrelProducer::GetProducer({});
  if (!producer) return;
  // That is 262,144 records of 100 bytes and 4096 of 10 KiB, or 40 MiB of large values. They are
  // built before any measurement.
  Records small(1 << 18, 100), large(1 << 12, 10 << 10);
  for (const size_t threads : {1, 8}) {
    const std::string what = "100 byte records, senders: " + std::to_string(threads);
    bench::Compare(
        what.c_str(), "row encoder", small.all.size(), [&] { Send(producer, &small, threads); },
        [&] { Encode(small); }, "M/s");
  }
  // Here the baseline is the producer itself, so the ratio shows what more senders gain.
  bench::Compare(
      "100 byte records, eight senders (1)", "one sender", small.all.size(),
      [&] { Send(producer, &small, kFeeds); }, [&] { Send(producer, &small, 1); }, "M/s");
  const size_t bytes = large.all.size() * large.value.size();
  bench::Compare(
      "10 KiB records, 8 partitions", "bare connection", bytes,
      [&] { Send(producer, &large, kFeeds); },
      [&] { bare.Move(bench::BareConnection::kWrite, bytes, 128 << 10, 8); });
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
