// Messages that a consumer gets from a stream: small ones compared with decoding their rows, large
// ones with the same bytes on a bare connection. Also what partitions without messages cost.
#include <unistd.h>

#include <cstdio>
#include <fstream>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "bench/bare.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/streams.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/resultset.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/messagerow.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// ---- Messages

class Reader {
 public:
  // Subscribes to kFeeds partitions of one topic in stream /s, with automatic commits off. list_
  // holds raw pointers to objects that feeds_ owns; each object sits behind a unique_ptr, so its
  // address stays the same while feeds_ grows.
  explicit Reader(const std::string& topic) {
    OndrelConfig config;
    config.autoCommitEnabled_ = false;
    consumer_ = ListenerImpl::GetListener({.config = &config});
    for (int i = 0; i < kFeeds; ++i) {
      feeds_.push_back(std::make_unique<OndrelTopicFeed>("/s", topic, i, true));
      list_.push_back(feeds_.back().get());
    }
    Check(consumer_->SubscribeFeeds(list_, ListenerImpl::REPLACE));
  }
  // The body of a destructor runs before the members are destroyed, so the partitions in feeds_
  // still exist during Close.
  ~Reader() { Check(consumer_->Close(60'000)); }

  // Seeks back to the beginning first, so a second call on the same Reader gets the same messages
  // again. Then it polls until the message counts of the partitions add up to `count`; the last
  // poll may take the sum past it.
  void ReadAll(size_t count) {
    std::vector<int64_t> beginning(list_.size(), -1);
    Check(consumer_->Seek(list_, &beginning));
    for (size_t i = 0; i < count;) {
      ListenerResultSet results(consumer_->config());
      Check(consumer_->Poll(&results, 20'000));
      const auto reported = results.Reported();
      // A poll that reports no partition within its 20,000 ms ends the reading with ETIME. Without
      // this, a topic with fewer messages than `count` would keep the loop going forever.
      if (reported.empty()) return Check(ETIME);
      for (const ListenerResultSetFeed* const feed : reported) {
        Check(feed->error());
        i += feed->getMessageCount();
      }
    }
  }

 private:
  ListenerImpl* consumer_;
  std::vector<std::unique_ptr<OndrelTopicFeed>> feeds_;
  TopicFeeds list_;
};

// Sends `count` messages of `size` bytes to the partitions that a Reader of the same topic
// subscribes to. Stream /s has to exist by then, so Run creates it before ReadMessages.
void Fill(const std::string& topic, size_t count, size_t size) {
  std::vector<streams_topic_partition_t> feeds(kFeeds);
  for (int i = 0; i < kFeeds; ++i) {
    Check(streams_topic_partition_create(("/s:" + topic).c_str(), i, &feeds[i]));
  }
  streams_producer_t producer;
  Check(streams_producer_create(nullptr, &producer));
  SendByCalls(producer, feeds, count, std::string(size, 'v'));
  Check(streams_producer_destroy(producer));
}

// Decodes the same rows over and over.
class Decoder {
 public:
  // Builds one row with as many messages as a row may have. Decode needs nothing else, so making
  // the row stays out of the measured time.
  explicit Decoder(size_t size) {
    const std::string value(size, 'v');
    MessageRowWriter writer(&arena_, {.timestampType = CreateTime, .producer = "p"});
    for (int m = 0; m < MessageRowWriter::kMaxMessages; ++m) writer.AddMessage({}, value, -1);
    Check(writer.Finish(&row_));
    key_ = OndrelKeyFormat(&arena_).EncodeMsgKey("t", 0, 1, 100, false);
  }
  void Decode(size_t count) {
    std::unique_ptr<Arena> arena;
    // Counts messages but decodes whole rows, so a `count` that is no multiple of kMaxMessages is
    // rounded up to the next row.
    for (size_t i = 0; i < count; i += MessageRowWriter::kMaxMessages) {
      // Starts a new arena whenever i is a multiple of 4,096, which frees what earlier rows took
      // and keeps memory bounded. Since i starts at 0, the first row has an arena too.
      if (i % (1 << 12) == 0) arena = std::make_unique<Arena>(ArenaDbg::TagOndrel);
      MessageRow row;
      if (const int err = DecodeMessageRow(arena.get(), key_, row_, &row)) return Check(err);
      bench::Keep(row);
    }
  }

 private:
  // Declared before the references, because the row and its key are encoded with this arena and it
  // has to last as long as they do.
  Arena arena_{ArenaDbg::TagOndrel};
  StringRef key_, row_;
};

void ReadMessages(bench::BareConnection* bare) {
  // That is 262,144 messages of 100 bytes, about 25 MiB, and 4,096 messages of 10,240 bytes,
  // exactly 40 MiB.
  constexpr size_t kSmall = 1 << 18, kLarge = 1 << 12, kLargeSize = 10 << 10;
  Fill("small", kSmall, 100);
  Fill("large", kLarge, kLargeSize);
  {
    // The inner block closes this consumer before the one for the large messages subscribes.
    Reader reader("small");
    Decoder decoder(100);
    bench::Compare(
        "100 byte messages, 8 partitions (0.3)", "row decoder", kSmall,
        [&] { reader.ReadAll(kSmall); }, [&] { decoder.Decode(kSmall); }, "M/s");
  }
  Reader reader("large");
  bench::Compare(
      "10 KiB messages, 8 partitions (0.25)", "bare connection", kLarge * kLargeSize,
      [&] { reader.ReadAll(kLarge); },
      [&] { bare->Move(bench::BareConnection::kRead, kLarge * kLargeSize, 64 << 10, 8); });
}

// ---- Partitions without messages

size_t MemoryInUse() {
  // The first two numbers in statm are the total and the resident size, both in pages. With pages
  // of 4,096 bytes, 1,000 resident pages give 4,096,000.
  size_t total = 0, resident = 0;
  std::ifstream("/proc/self/statm") >> total >> resident;
  return resident * static_cast<size_t>(sysconf(_SC_PAGESIZE));
}

// All partitions are on one server.
void Wait(size_t numTopics) {
  constexpr int kFeedsOfTopic = 1000, kSeconds = 10;
  OndrelClient streams(OndrelMagic::kNone, nullptr);
  Check(streams.Connect(nullptr, nullptr));
  std::vector<std::string> topics;
  for (size_t i = 0; i < numTopics; ++i) {
    const std::string name = "quiet" + std::to_string(i);
    const int err = MatchOrCreateTopic(streams, "/quiet", name, {.numFeeds = kFeedsOfTopic}, {});
    // The topics of an earlier call are used again: Wait(10) finds quiet0 from Wait(1) and adds
    // quiet1 to quiet9.
    if (err != EEXIST) Check(err);
    topics.push_back("/quiet:" + name);
  }
  // Taken after the topics are made and before the consumer exists, so the difference leaves out
  // the cost of creating topics.
  const size_t before = MemoryInUse();
  OndrelConfig config;
  config.autoCommitEnabled_ = false;
  config.autoOffsetReset_ = RESET_EARLIEST_OFFSET;
  ListenerImpl* const consumer = ListenerImpl::GetListener({.config = &config});
  Check(consumer->SubscribeTopics(topics, nullptr));
  // Starts the log, polls for the given time and then counts the fetches. The topics are empty, so
  // the poll has no message to return early with.
  const auto numRequests = [&](int seconds) {
    Streams::Log();
    ListenerResultSet results(config);
    Check(consumer->Poll(&results, static_cast<uint64_t>(seconds) * 1000));
    return Streams::NumFetches();
  };
  // Lets the start of the subscription pass: polls for a second at a time until one of them sees
  // at most one fetch, and goes on after 60 polls in any case.
  for (int i = 0; i < 60 && numRequests(1) > 1; ++i) continue;
  printf("%zu quiet partitions: %zu fetches in %d s (1 parked), %.1f MiB\n",
         numTopics * kFeedsOfTopic, numRequests(kSeconds), kSeconds,
         static_cast<double>(MemoryInUse() - before) / (1 << 20));
  Check(consumer->Close(60'000));
}

void Run() {
  bench::BareConnection bare;
  Streams::SetUpTestSuite();
  Streams::CreateStream("quiet", 1);
  Wait(1);
  Wait(10);
  Streams::CreateStream("s", kFeeds);
  ReadMessages(&bare);
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
