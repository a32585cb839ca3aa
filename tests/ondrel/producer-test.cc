// Writing records to streams.
#include "fs/client/ondrel/cc/producer/producer.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <deque>
#include <filesystem>
#include <map>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "fs/common/arena.h"
#include "fs/common/clock.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/messagerow.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcbinding.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"
#include "tests/support/storedmessages.h"
#include "tests/support/streamtest.h"

namespace vexa::test {
namespace {

using namespace fs;

// A record and the result from its callback.
struct Sent {
  // record is built from the members and not from the parameters, which have been moved from by
  // then. This works because key and value are declared before it.
  Sent(OndrelTopicFeed* feed, std::string k, std::string v, int64_t timestamp = -1)
      : key(std::move(k)), value(std::move(v)), record(feed, key, value, timestamp) {}

  // Passes its own address along, so the object has to stay where it is until Done has run. Many
  // tests keep such objects in a deque, where emplace_back moves nothing.
  int Send(OndrelProducer* producer) { return producer->Send(&record, Done, this, true); }
  static void Done(int err, OndrelHandle, int partition, int64_t offset, void* ctx) {
    auto* const sent = static_cast<Sent*>(ctx);
    sent->err = err;
    sent->partition = partition;
    sent->offset = offset;
    // Copied before the count goes up: a thread that waits for numCalls may go on from then, so
    // sent isn't touched after the increment. The results are written before it, so that whoever
    // sees 1 can read them.
    const auto next = sent->then;
    ++sent->numCalls;
    if (next) next();
  }

  const std::string key, value;
  ProducerRecordC record;
  std::function<void()> then;
  int err = -1, partition = -1;
  int64_t offset = -2;
  std::atomic<int> numCalls{0};
};

class ProducerTest : public StreamClientTest {
 protected:
  OndrelProducer* Open(const OndrelConfig& config = {}) {
    OndrelProducer* const producer = OndrelProducer::GetProducer({.config = &config});
    EXPECT_NE(producer, nullptr);
    return producer;
  }
  // The messages in a partition of the topic "t".
  StoredMessages Stored(int32_t feedId, int32_t topicUniq = 1) {
    // Open of this class hides the one that opens the table, hence the qualified name.
    return ReadStoredMessages(TableTest::Open().get(), "t", feedId, topicUniq, &numCounted_);
  }
  // Expects exactly the records that were reported as successful.
  void ExpectStored(const std::deque<Sent>& records, int numFeeds) {
    std::vector<const Sent*> all;
    for (const Sent& sent : records) all.push_back(&sent);
    ExpectStored(all, numFeeds);
  }
  void ExpectStored(const std::vector<const Sent*>& records, int numFeeds) {
    // One map from offset to value for each partition. Failed records are left out, so one that
    // was stored after all makes the comparison fail, as does a message that is stored twice.
    std::vector<StoredMessages> expected(static_cast<size_t>(numFeeds));
    for (const Sent* const record : records) {
      const Sent& sent = *record;
      // A record still without its callback fails here, so Flush or Close has to come first.
      EXPECT_EQ(sent.numCalls, 1);
      if (sent.err) {
        EXPECT_EQ(sent.offset, -1);
        continue;
      }
      ASSERT_LT(sent.partition, numFeeds);
      EXPECT_TRUE(
          expected[static_cast<size_t>(sent.partition)].emplace(sent.offset, sent.value).second);
    }
    for (int i = 0; i < numFeeds; ++i) {
      EXPECT_EQ(Stored(i), expected[static_cast<size_t>(i)]) << "partition " << i;
    }
  }
  // Grows with each call of Stored, so after ExpectStored it covers all the partitions that were
  // read.
  int64_t numCounted_ = 0;  // messages according to the keys of their rows
};

// A server is busy and then doesn't answer any more. (Before the tests in which masters change.)
TEST_F(ProducerTest, AnAbsentServerHurtsOnlyItsPartitions) {
  constexpr int kFeeds = 900;
  CreateStream(name_, kFeeds);
  OndrelConfig config;
  config.bufferMaxMillis_ = 5;
  OndrelProducer* const producer = Open(config);
  // Deques, because others and the records keep pointers to feeds, and callbacks point to records,
  // while more are added.
  std::deque<OndrelTopicFeed> feeds;
  std::deque<Sent> records;
  std::vector<OndrelTopicFeed*> others;
  const InodeRef table = TableTest::Open();
  // The colon keeps a longer port number that ends in the same digits from matching.
  const std::string absent = ":" + std::to_string(cluster_->Port("fs1"));
  for (int i = 0; i < kFeeds; ++i) {
    feeds.emplace_back(path_, "t", i, false);
    // The start of the partition's keys, with its number as three hex digits: partition 10 gives
    // p00a. The tablet of this key, and then the server of that tablet, decide whether the
    // partition belongs to the others.
    char key[16];
    snprintf(key, sizeof key, "\3p%03x:", i);
    TabletRef tablet;
    ASSERT_EQ(Table::Of(*table).tablets().GetTabletEntry(StringRef(key), &tablet), 0);
    const auto* const master = client_->cidCache().GetBinding(tablet->fid_.cid, true).binding;
    if (!master->GetPeerSockAddr().ends_with(absent)) others.push_back(&feeds.back());
  }
  ASSERT_GT(others.size(), 0u);
  // More than 100 partitions have to be on the server that goes away, or the limit on threads
  // below would prove little.
  ASSERT_LT(others.size(), size_t{kFeeds} - 100);

  const auto numThreads = [] {
    const std::filesystem::directory_iterator threads("/proc/self/task");
    return std::distance(begin(threads), end(threads));
  };
  EXPECT_EQ(records.emplace_back(&feeds[0], "k", "0").Send(producer), 0);  // finds the topic
  EXPECT_EQ(producer->Flush(), 0);
  cluster_->Order("rows 11 " + std::to_string(kFeeds) + " 0");
  cluster_->Log();
  for (OndrelTopicFeed& feed : feeds) {
    EXPECT_EQ(records.emplace_back(&feed, "k", "1").Send(producer), 0);
  }
  // Waits for 900 puts, so that the threads are counted with the partitions at work.
  ASSERT_TRUE(cluster_->AwaitRequests(kFeeds, DBServerProgramId, PutProc));
  const auto before = numThreads();
  cluster_->Inject({.server = "fs1", .times = -1, .holdMs = 600'000});
  for (int round = 0; round < 5; ++round) {
    // Only this round's records are awaited. Those of the first pass may hang on the absent server
    // until Heal.
    const size_t first = records.size();
    for (OndrelTopicFeed* const feed : others) {
      EXPECT_EQ(records.emplace_back(feed, "k", "2").Send(producer), 0);
    }
    EXPECT_TRUE(Eventually([&] {
      return std::all_of(records.begin() + static_cast<ptrdiff_t>(first), records.end(),
                         [](const Sent& sent) { return sent.numCalls == 1; });
    }));
    EXPECT_LT(numThreads(), before + 250);
  }
  // Has to come before Close, which waits for the records that hang; none of them may fail.
  cluster_->Heal();
  EXPECT_EQ(producer->Close(), 0);
  for (const Sent& sent : records) EXPECT_EQ(sent.err, 0);
  ExpectStored(records, kFeeds);
}

TEST_F(ProducerTest, CallbacksSendIntoATinyPool) {
  // Each of the four threads sends 300 pairs, 2400 records in all, and the second of a pair goes
  // out from the first one's callback.
  constexpr int kThreads = 4, kRecords = 300;
  CreateStream(name_, 3);
  OndrelConfig config;
  config.bufferMaxSize_ = 10240;
  config.bufferMaxMillis_ = 100;
  OndrelProducer* const producer = Open(config);
  OndrelTopicFeed any(path_, "t", -1, true), second(path_, "t", 1, true);
  std::deque<Sent> records;
  // All records exist before the threads start, so that the deque doesn't change while they use
  // it. Thread 1 begins at (300 + 0) * 2 = 600, past the last record of thread 0.
  for (int i = 0; i < kThreads * kRecords * 2; ++i) {
    const std::string text = std::to_string(i);
    records.emplace_back(i % 3 ? &any : &second, i % 5 ? "" : text,
                         text + std::string(static_cast<size_t>(i % 900), 'x'));
  }
  std::vector<std::thread> threads;
  for (int t = 0; t < kThreads; ++t) {
    threads.emplace_back([&, t] {
      for (int i = 0; i < kRecords; ++i) {
        Sent& first = records[static_cast<size_t>(t * kRecords + i) * 2];
        Sent& next = records[static_cast<size_t>(t * kRecords + i) * 2 + 1];
        // Runs inside the producer's callback. Waiting there for other callbacks could never end,
        // so Flush and Close refuse with EDEADLK, whereas Send has to work even when the pool is
        // full.
        first.then = [&next, producer] {
          EXPECT_EQ(next.Send(producer), 0);
          EXPECT_EQ(producer->Flush(), EDEADLK);
          EXPECT_EQ(producer->Close(), EDEADLK);
        };
        EXPECT_EQ(first.Send(producer), 0);
      }
    });
  }
  for (std::thread& t : threads) t.join();
  EXPECT_EQ(producer->Flush(), 0);
  EXPECT_EQ(producer->Flush(), 0);  // sends what the last callbacks added
  int busy = 0;
  producer->GetSendBuffersSize(&busy);
  EXPECT_EQ(busy, 0);
  EXPECT_EQ(producer->pool().BytesUsed(), 0u);
  EXPECT_EQ(producer->Close(), 0);
  for (const Sent& sent : records) EXPECT_EQ(sent.err, 0);
  ExpectStored(records, 3);
  EXPECT_EQ(numCounted_, static_cast<int64_t>(records.size()));
}

TEST_F(ProducerTest, RefusesWhatItCantSend) {
  CreateStream(name_, 2, false);
  OndrelConfig config;
  config.maxMessageSize_ = 10;
  OndrelProducer* const producer = Open(config);
  OndrelTopicFeed feed(path_, "t", 1, false), beyond(path_, "t", 2, false),
      negative(path_, "t", -2, false), nowhere("/none", "t", 0, false);
  int32_t numFeeds = 0;
  // The topic doesn't exist yet, and this stream doesn't create it on demand.
  EXPECT_EQ(producer->GetNumPartitions(path_ + ":t", &numFeeds), EPERM);
  EXPECT_EQ(producer->GetNumPartitions("", &numFeeds), EINVAL);
  // The record is gone at the end of the line, so a Send that refuses must not call back later.
  EXPECT_EQ(Sent(&feed, "", "v").Send(producer), EPERM);
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {}, nullptr), 0);
  EXPECT_EQ(producer->GetNumPartitions(path_ + ":t", &numFeeds), 0);
  EXPECT_EQ(numFeeds, 2);
  EXPECT_EQ(Sent(&beyond, "", "v").Send(producer), EINVAL);
  // -2 and not -1, which would let the producer choose.
  EXPECT_EQ(Sent(&negative, "", "v").Send(producer), EINVAL);
  EXPECT_EQ(Sent(&nowhere, "", "v").Send(producer), EINVAL);
  EXPECT_EQ(Sent(&feed, "", std::string(11, 'x')).Send(producer), E2BIG);
  EXPECT_EQ(producer->pool().BytesUsed(), 0u);
  // The limit of 10 is for the value alone: a key of 20 bytes passes.
  Sent fits(&feed, std::string(20, 'k'), std::string(10, 'x'));
  EXPECT_EQ(fits.Send(producer), 0);
  EXPECT_EQ(producer->Close(), 0);
  EXPECT_EQ(fits.err, 0);
}

TEST_F(ProducerTest, EachRowHasItsOwnFate) {
  CreateStream(name_, 1);
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {}, nullptr), 0);
  OndrelProducer* const producer = Open();
  int32_t numFeeds = 0;
  ASSERT_EQ(producer->GetNumPartitions(path_ + ":t", &numFeeds), 0);  // rows that are read count
  OndrelTopicFeed feed(path_, "t", 0, true);
  std::deque<Sent> records;
  const auto send = [&](const char* order) {
    cluster_->Order(order);
    // Far apart, so that each record gets a row.
    for (int i = 1; i <= 4; ++i) {
      const auto number = static_cast<int64_t>(records.size());
      EXPECT_EQ(records.emplace_back(&feed, "", std::to_string(number), i * 60'000).Send(producer),
                0);
    }
    EXPECT_EQ(producer->Flush(), 0);
  };
  send("rows 13 1 1");
  // The order hits just the second of the four rows, record 1, and its neighbours are stored.
  EXPECT_EQ(records[1].err, EACCES);
  EXPECT_EQ(records[0].err + records[2].err + records[3].err, 0);
  // From here on the errors are ones that the producer retries. Between batches the tablet is
  // split and then moved, so what the producer knows about it is out of date. Records 4 to 15 have
  // to succeed all the same.
  send("rows 11 2 1");
  cluster_->Order("split " + path_ + " \3p000tt:000000010000000000000005");
  send("rows 34 2 2");
  cluster_->Order("move " + path_ + " \3p000tt:000000010000000000000005");
  send("rows 0 0 0");
  for (size_t i = 4; i < records.size(); ++i) EXPECT_EQ(records[i].err, 0);
  EXPECT_EQ(producer->Close(), 0);
  ExpectStored(records, 1);
}

// Also when no server was found.
TEST_F(ProducerTest, ErrorsArePositive) {
  const Fid fid = CreateStream(name_, 1);
  OndrelProducer* const producer = Open();
  OndrelTopicFeed feed(path_, "t", 0, true);
  Sent first(&feed, "", "v"), second(&feed, "", "v");
  EXPECT_EQ(first.Send(producer), 0);
  EXPECT_EQ(producer->Flush(), 0);
  const InodeRef stream = TableTest::Open();
  // Without both caches, the next put has to ask where the container is, and the fault answers
  // that.
  Table::Of(*stream).tablets().ClearTabletCache();
  client_->cidCache().RemoveEntryForCid(fid.cid);
  const int fault = cluster_->Inject({.program = ZuveProgramId,
                                      .procedure = zuve::ContainerLookupProc,
                                      .times = -1,
                                      .status = ENOENT});
  // Accepted, as the topic is already known; the error comes with the callback.
  EXPECT_EQ(second.Send(producer), 0);
  EXPECT_EQ(producer->Close(), 0);
  EXPECT_EQ(second.err, ENOENT);
  int64_t last = 0;
  EXPECT_EQ(FindLastSeqNum(stream.get(), "t", 0, 1, &last), ENOENT);
  cluster_->Heal(fault);
}

// Only the tablet that describes the topics is stale, and stays so.
TEST_F(ProducerTest, TopicsThatAreAlwaysStale) {
  CreateStream(name_, 1);
  OndrelProducer* const producer = Open();
  OndrelTopicFeed feed(path_, "t", 0, false);
  Sent sent(&feed, "", "v");
  const FastTime fast;
  const int fault = cluster_->Inject(
      {.program = DBServerProgramId, .procedure = GetProc, .times = -1, .status = ESTALE});
  // The lookup of the topic fails inside Send, so the record was not taken and the same object can
  // be sent again below.
  EXPECT_EQ(sent.Send(producer), ESTALE);
  cluster_->Heal(fault);
  EXPECT_EQ(sent.Send(producer), 0);
  EXPECT_EQ(producer->Close(), 0);
  EXPECT_EQ(sent.err, 0);
}

TEST_F(ProducerTest, FollowsItsTopic) {
  CreateStream(name_, 3);
  OndrelProducer* const producer = Open();
  const std::string topic = path_ + ":t";
  OndrelTopicFeed any(path_, "t", -1, false), cached(path_, "t", 0, true);
  std::deque<Sent> records;
  std::atomic<bool> isOver{false};
  std::thread sender([&] {
    while (!isOver) {
      Sent& sent = records.emplace_back(records.size() % 2 ? &any : &cached, "", "v");
      EXPECT_EQ(sent.Send(producer), 0);
      clk::SleepMs(1);
    }
  });
  int32_t numFeeds = 0;
  const auto becomes = [&](int32_t wanted) {
    producer->RefreshTopicMetadataForTopic(topic);
    return Eventually([&] {
      EXPECT_EQ(producer->GetNumPartitions(topic, &numFeeds), 0);
      return numFeeds == wanted;
    });
  };
  ASSERT_TRUE(becomes(3));
  // A fourth partition, number 3, appears while the sender is running, and no record may fail
  // because of it.
  ChangeTopic("t", [](OndrelTopicMetaEntry* t) { t->add_feedids(3); });
  EXPECT_TRUE(becomes(4));
  isOver = true;
  sender.join();
  EXPECT_EQ(producer->Flush(), 0);
  for (const Sent& sent : records) EXPECT_EQ(sent.err, 0);
  ExpectStored(records, 4);

  // Deleting the topic loses its waiting records; the next record creates it again.
  Sent lost(&cached, "", "lost"), found(&cached, "", "found");
  // Still waits in a buffer when the topic is deleted, and fails with ENOENT at the Flush.
  EXPECT_EQ(lost.Send(producer), 0);
  ChangeTopic("t", [](OndrelTopicMetaEntry* t) { t->set_isdeleted(true); });
  EXPECT_EQ(producer->Flush(), 0);
  EXPECT_EQ(lost.err, ENOENT);
  ASSERT_TRUE(Eventually([&] {
    Sent probe(&any, "", "probe");
    EXPECT_EQ(probe.Send(producer), 0);
    // The probe lives in this lambda, so it has to get its callback before the lambda ends.
    EXPECT_EQ(producer->Flush(), 0);
    return probe.err == 0;
  }));
  EXPECT_EQ(found.Send(producer), 0);
  EXPECT_EQ(producer->Flush(), 0);
  EXPECT_EQ(found.err, 0);
  // The topic that was created again has the number 2, which keeps its messages apart from the old
  // ones.
  EXPECT_EQ(Stored(0, 2).count(found.offset), 1u);

  // The same with the whole stream.
  ASSERT_EQ(Unlink(*client_, client_->GetRootFid(), name_), 0);
  CreateStream(name_, 2);
  ASSERT_TRUE(Eventually([&] {
    Sent probe(&cached, "", "probe");
    return probe.Send(producer) == 0 && producer->Flush() == 0 && probe.err == 0;
  }));
  // Just the last probe was stored; those that failed before it left nothing in the new stream.
  EXPECT_EQ(Stored(0).size(), 1u);
  EXPECT_EQ(producer->Close(), 0);
}

TEST_F(ProducerTest, LostRepliesDontStoreRecordsTwice) {
  CreateStream(name_, 3);
  OndrelConfig config;
  config.isIdempotentProducer_ = true;
  config.bufferMaxMillis_ = 20;
  OndrelProducer* const producer = Open(config);
  OndrelTopicFeed any(path_, "t", -1, false);
  std::deque<Sent> records;
  cluster_->Inject({.program = OndrelServerProgramId, .procedure = InitPIDProc, .status = ENOSYS});
  EXPECT_EQ(records.emplace_back(&any, "k", "refused").Send(producer), 0);
  EXPECT_EQ(producer->Flush(), 0);
  // Send has accepted the record, so the refusal arrives by callback.
  EXPECT_EQ(records[0].err, ENOSYS);
  cluster_->Heal();
  std::deque<OndrelTopicFeed> feeds;
  for (int i = 0; i < 9; ++i) {
    feeds.emplace_back(path_, "t", i % 3, true);
    EXPECT_EQ(records.emplace_back(&feeds.back(), "", std::to_string(i)).Send(producer), 0);
    EXPECT_EQ(producer->Flush(), 0);
  }
  // One request was refused, and then each of the three partitions needed one: 1 + 3. The nine
  // feeds don't ask again for a partition that has been served.
  EXPECT_EQ(cluster_->Requests(OndrelServerProgramId, InitPIDProc).size(), 4u);

  // Every third put is carried out, but its connection closes without a reply, up to ten times.
  // The producer has to send it again, and the partitions must still hold each record once.
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = PutProc,
                    .every = 3,
                    .times = 10,
                    .reply = false,
                    .close = true});
  for (int i = 0; i < 1000; ++i) {
    EXPECT_EQ(records.emplace_back(&any, std::to_string(i), std::to_string(i)).Send(producer), 0);
    if (i % 100 == 0) {
      EXPECT_EQ(producer->Flush(), 0);
    }
  }
  EXPECT_EQ(producer->Close(), 0);
  for (size_t i = 1; i < records.size(); ++i) EXPECT_EQ(records[i].err, 0);
  ExpectStored(records, 3);
}

TEST_F(ProducerTest, KeepsItsRecordsWhileServersFail) {
  CreateStream(name_, 3);
  OndrelConfig config;
  config.isIdempotentProducer_ = true;
  config.bufferMaxMillis_ = 5;
  OndrelProducer* const producer = Open(config);
  OndrelTopicFeed any(path_, "t", -1, false);
  // One deque for each thread, so that none needs a lock. The vector has its full size from the
  // start, so the references to its elements stay valid.
  std::vector<std::deque<Sent>> records(4);
  std::atomic<bool> isOver{false};
  std::vector<std::thread> threads;
  for (std::deque<Sent>& mine : records) {
    threads.emplace_back([&] {
      while (!isOver) {
        const std::string text = std::to_string(mine.size());
        EXPECT_EQ(mine.emplace_back(&any, text, text).Send(producer), 0);
        if (mine.size() % 16 == 0) clk::SleepMs(1);
      }
    });
  }
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = PutProc,
                    .every = 20,
                    .times = -1,
                    .reply = false,
                    .close = true});
  for (int i = 0; i < 6; ++i) {
    // Six rounds move each of the partitions 0 to 2 twice, while fs1 and fs0 take turns at
    // stopping and the row errors alternate.
    cluster_->Order("move " + path_ + " \3p00" + std::to_string(i % 3));
    const std::string server = i % 2 ? "fs0" : "fs1";
    cluster_->Stop(server);
    clk::SleepMs(100);
    cluster_->Start(server);
    cluster_->Order("rows " + std::string(i % 2 ? "11" : "34") + " 5 3");
    clk::SleepMs(100);
  }
  isOver = true;
  // The threads end first, so that nobody sends during Close. Heal follows, so that the last puts
  // get their replies.
  for (std::thread& t : threads) t.join();
  cluster_->Heal();
  EXPECT_EQ(producer->Close(), 0);
  std::vector<const Sent*> all;
  for (const std::deque<Sent>& mine : records) {
    for (const Sent& sent : mine) {
      EXPECT_EQ(sent.err, 0);
      all.push_back(&sent);
    }
  }
  ExpectStored(all, 3);
}

TEST_F(ProducerTest, ServersMayWantAnotherKeyFromNowOn) {
  cluster_->Order("streams6 0");
  CreateStream(name_, 1);
  OndrelProducer* const producer = Open();
  OndrelTopicFeed feed(path_, "t", 0, true);
  std::deque<Sent> records;
  // The order takes effect after the first record. The second still goes out with the old key, so
  // just the third is counted, 1 of 3. Each record needs its own Flush to get a row and a reply of
  // its own.
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(records.emplace_back(&feed, "", "v").Send(producer), 0);
    EXPECT_EQ(producer->Flush(), 0);
    cluster_->Order("streams6 1");
  }
  EXPECT_EQ(producer->Close(), 0);
  ExpectStored(records, 1);
  EXPECT_EQ(numCounted_, 1);  // the reply to the second row told the client to count
}

TEST_F(ProducerTest, ClosesWhileOthersSend) {
  CreateStream(name_, 2);
  OndrelConfig config;
  config.bufferMaxSize_ = 10240;  // some records have to wait for memory
  config.bufferMaxMillis_ = 20;
  OndrelProducer* const producer = Open(config);
  // The threads may still call Send after Close, so something has to keep the producer alive until
  // they have ended.
  const std::shared_ptr<OndrelProducer> holds = producer->shared_from_this();
  OndrelTopicFeed feed(path_, "t", -1, false);
  std::vector<std::deque<Sent>> records(3);
  std::atomic<int> numAccepted{0}, numCalled{0};
  std::vector<std::thread> threads;
  for (std::deque<Sent>& mine : records) {
    threads.emplace_back([&] {
      for (;;) {
        Sent& sent = mine.emplace_back(&feed, "", std::string(1000, 'v'));
        sent.then = [&] { ++numCalled; };
        // Close makes Send refuse, which is how each thread ends. The refused record stays in mine
        // and is not counted.
        if (sent.Send(producer) != 0) return;
        ++numAccepted;
      }
    });
  }
  ASSERT_TRUE(Eventually([&] { return numCalled > 1000; }));
  EXPECT_EQ(producer->Close(), 0);
  // Taken before the join: equality with the final numAccepted shows that Close waited for the
  // callback of each accepted record, and that none was accepted later.
  const int numCalledByThen = numCalled;
  for (std::thread& t : threads) t.join();
  EXPECT_EQ(numCalledByThen, numAccepted);
}

// Whoever meets the topic while others look it up, or forget it, finds it complete.
TEST_F(ProducerTest, ManyLearnOfATopicAtOnce) {
  constexpr int kTimes = 100;
  CreateStream(name_, 2);
  OndrelProducer* const producer = Open();
  const std::weak_ptr<OndrelProducer> isThere = producer->weak_from_this();
  OndrelTopicFeed feed(path_, "t", -1, false);
  std::atomic<int> numIncomplete{0}, numRefused{0};
  const auto ask = [&](bool forgetsFirst) {
    int32_t numFeeds = 0, topicUniq = 0;
    EXPECT_EQ(producer->GetNumPartitionsTopicUniqAndTag(path_ + ":t", true, forgetsFirst, &numFeeds,
                                                        &topicUniq, nullptr),
              0);
    // An entry that is only half filled in would show as a wrong number, as both start at 0 here.
    numIncomplete += numFeeds != 2 || topicUniq != 1;
  };
  std::atomic<bool> isOver{false};
  std::vector<std::deque<Sent>> records(6);
  std::vector<std::thread> threads;
  for (std::deque<Sent>& mine : records) {
    threads.emplace_back([&] {
      for (int i = 0; !isOver; ++i) {
        ask(false);
        if (i % 64 == 0) numRefused += mine.emplace_back(&feed, "", "v").Send(producer) != 0;
      }
    });
  }
  std::thread other([&] {
    for (int i = 0; i < kTimes; ++i) ask(true);
  });
  // Two threads drop the entry over and over, this one and other, while six use it.
  for (int i = 0; i < kTimes; ++i) ask(true);
  other.join();
  isOver = true;
  for (std::thread& t : threads) t.join();
  EXPECT_EQ(numIncomplete, 0);
  EXPECT_EQ(numRefused, 0);
  EXPECT_EQ(producer->Close(), 0);
  EXPECT_TRUE(Eventually([&] { return isThere.expired(); }));  // each entry holds the producer
}

TEST_F(ProducerTest, ForgetsIdleTopics) {
  CreateStream(name_, 2);
  // Comes before the producer, whose waiting has to follow this clock.
  clk::TestTime time;
  std::atomic<int> numRead{0}, numForgotten{0};
  OndrelConfig config;
  ASSERT_EQ(config.SetConfigParam("metadata.max.age.ms", "1000"), 0);
  OndrelProducer* const producer = OndrelProducer::GetProducer(
      {.config = &config,
       .isJava = true,
       .onTopics = [&](const std::vector<OndrelProducer::TopicNews>& news) {
         for (const auto& topic : news) {
           EXPECT_EQ(topic.topicFullName, path_ + ":t");
           // A topic without partitions in the news is one that was forgotten.
           ++(topic.numFeeds ? numRead : numForgotten);
         }
       }});
  int32_t numFeeds = 0;
  ASSERT_EQ(producer->GetNumPartitions(path_ + ":t", &numFeeds), 0);
  const int64_t startMs = clk::MonoMs();
  EXPECT_TRUE(Eventually([&] {
    time.Advance(100);
    return numForgotten > 0;
  }));
  // 59 * 5000 ms are 295 s, while the configured age of the metadata is one second. Lookups that
  // the producer repeats by itself must not cut the time short.
  EXPECT_GE(clk::MonoMs() - startMs, 59 * 5000);  // however often topics are looked up
  EXPECT_GE(numRead, 0);
  EXPECT_EQ(numForgotten, 1);
  EXPECT_EQ(producer->Close(), 0);
}

}  // namespace
}  // namespace vexa::test
