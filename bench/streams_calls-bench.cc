// Streams through their C API, compared with the producer and the consumer behind it.
#include <deque>
#include <string>
#include <vector>

#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/streams.h"
#include "fs/client/ondrel/cc/api/streams.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/resultset.h"
#include "fs/client/ondrel/cc/producer/producer.h"

namespace vexa::fs {
namespace {

constexpr size_t kMessages = 1 << 17;
const std::string kValue(100, 'v');

// ---- Sending: a C program makes a record for each message; the bare producer reuses its records

std::deque<ProducerRecordC> MakeRecords(const std::vector<OndrelHandle>& feeds) {
  // A deque doesn't move its elements as it grows, so a record keeps the address that it is sent
  // by.
  std::deque<ProducerRecordC> records;
  for (size_t i = 0; i < kMessages; ++i) {
    // The handle goes back to OndrelMagic first and from there to the feed. The remainder deals
    // the messages out in turn, 16,384 to each of the eight feeds.
    auto* const feed = static_cast<OndrelTopicFeed*>(static_cast<OndrelMagic*>(feeds[i % kFeeds]));
    records.emplace_back(feed, StringRef(), kValue);
  }
  return records;
}

// The callback leaves the records alone, unlike the one in SendByCalls, as the next round sends
// them again. The flush at the end keeps a round from reusing records that are still on their way.
void Send(OndrelProducer* producer, std::deque<ProducerRecordC>* records) {
  const auto done = [](int err, OndrelHandle, int, int64_t, void*) { Check(err); };
  for (ProducerRecordC& record : *records) producer->Send(&record, done, nullptr, true);
  producer->Flush();
}

// ---- Polling

void PollByCalls(streams_consumer_t consumer, const std::vector<OndrelHandle>& feeds) {
  // Each round reads the same messages again; without the seek, the second would find none and run
  // into the timeout.
  Check(streams_consumer_seek_to_beginning(consumer, feeds.data(), kFeeds));
  // Each poll counts for one message, so a round makes 131,072 calls. Polls that bring at most
  // 1,000 messages need at least 132.
  for (size_t i = 0; i < kMessages;) {
    streams_consumer_record_t* records;
    uint32_t count, size;
    const void* value;
    Check(streams_consumer_poll(consumer, 20'000, &records, &count));
    // Nothing within 20 seconds ends the round with a report, where the loop would otherwise go on
    // forever.
    if (count == 0) return Check(ETIME);
    Check(streams_msg_get_value(records[0], 0, &value, &size));
    bench::Keep(value);
    streams_consumer_record_destroy(records[0]);
    ++i;
  }
}

void Poll(ListenerImpl* consumer, const std::vector<OndrelHandle>& feeds) {
  Check(streams_consumer_seek_to_beginning(ToHandle(consumer), feeds.data(), kFeeds));
  for (size_t i = 0; i < kMessages;) {
    // Made anew for each poll, and it must outlive the loop over its feeds.
    ListenerResultSet results(consumer->config());
    Check(consumer->Poll(&results, 20'000));
    const auto reported = results.Reported();
    if (reported.empty()) return Check(ETIME);
    for (const ListenerResultSetFeed* const feed : reported) {
      for (uint32_t m = 0; m < feed->getMessageCount(); ++m) bench::Keep(feed->GetMsgValue(m));
      // A poll can bring messages of several feeds, so the count grows by a whole feed's share at
      // a time.
      i += feed->getMessageCount();
    }
  }
}

void Run() {
  Streams::SetUpTestSuite();
  Streams::CreateStream("s", kFeeds);
  std::vector<OndrelHandle> feeds(kFeeds);
  for (int i = 0; i < kFeeds; ++i) Check(streams_topic_partition_create("/s:t", i, &feeds[i]));
  streams_producer_t producer;
  Check(streams_producer_create(nullptr, &producer));
  // The same producer behind the C handle, so the two sides differ in how they make and send
  // records, not in their settings.
  auto* const core = static_cast<OndrelProducer*>(static_cast<OndrelMagic*>(producer));
  std::deque<ProducerRecordC> records = MakeRecords(feeds);
  bench::Compare(
      "C: 100 byte records", "producer, records used again", kMessages,
      [&] {
        SendByCalls(producer, feeds, kMessages, kValue);
        // Both sides empty the stream within the timed round, so this cost weighs on both alike.
        Streams::Empty();
      },
      [&] {
        Send(core, &records);
        Streams::Empty();
      },
      "M/s");

  // The rounds above left the stream empty. This puts in the 131,072 messages that each round of
  // polling expects.
  Send(core, &records);
  OndrelConfig config;
  config.maxPollRecords_ = 1000;
  // Otherwise commits could fall into the timed rounds.
  config.autoCommitEnabled_ = false;
  ListenerImpl* const consumer = ListenerImpl::GetListener({.config = &config});
  if (!consumer) return;
  Check(streams_consumer_assign_partitions(ToHandle(consumer), feeds.data(), kFeeds));
  bench::Compare(
      "C: 100 byte messages, one a poll", "polls of 1,000", kMessages,
      [&] { PollByCalls(ToHandle(consumer), feeds); }, [&] { Poll(consumer, feeds); }, "M/s");
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
