// Reading messages from streams.
#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/regions.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/ondrel/cc/listener/changerow.h"
#include "fs/client/ondrel/cc/listener/resultset.h"
#include "fs/common/arena.h"
#include "fs/common/clock.h"
#include "fs/common/compressor.h"
#include "fs/common/gtrace.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/workerpool.h"
#include "fs/proto/dbfilters.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcbinding.h"
#include "tests/support/consumertest.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"

namespace vexa::test {
namespace {

using namespace fs;

TEST_F(ConsumerTest, ReadsWhatIsThereAndWhatComes) {
  CreateTopic("t");
  Send("t", 0, 500, 300);
  Send("t", 2, 3);
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t"), path_ + ":a:b"}, nullptr), 0);
  std::vector<std::string> topics;
  EXPECT_EQ(consumer_->GetSubscriptionList(&topics), 0);
  EXPECT_EQ(topics, Calls{Topic("t")});
  Expect(503);
  ExpectNothing();
  // All partitions have been read to the end, so servers have to announce new messages.
  for (int i = 0; i < 5; ++i) {
    Send("t", i % 3, 2);
    Expect(2, 15'000);  // a server may delay a request for longer
  }
  // The requests for such announcements are numbered.
  std::map<std::string, uint64_t> last;
  for (const Request& request : cluster_->Requests(OndrelServerProgramId, MessageFetchProc)) {
    const auto fetch = request.As<MessageFetchRequest>();
    if (!fetch.isnotificationrpc()) continue;
    EXPECT_GT(fetch.notificationrpcseq(), last[request.server]);
    last[request.server] = fetch.notificationrpcseq();
  }
  EXPECT_FALSE(last.empty());
}

TEST_F(ConsumerTest, MemoryIsShort) {
  CreateTopic("t");
  for (int feed = 0; feed < 3; ++feed) Send("t", feed, 400, 1000);
  config_.bufferMaxSize_ = 10'000;
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  Expect(1200);
}

// The scans that find the partitions' servers heed the limit, too.
TEST_F(ConsumerTest, MemoryIsShortForManyPartitions) {
  constexpr int kFeeds = 30, kMessages = 100;
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = kFeeds}, nullptr), 0);
  for (int feed = 0; feed < kFeeds; ++feed) Send("t", feed, kMessages, 1000);
  config_.bufferMaxSize_ = 10'000;
  Open();
  cluster_->Log();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  ASSERT_TRUE(cluster_->AwaitRequests(kFeeds, DBServerProgramId, ScanProc));
  usleep(100'000);  // usually long enough for the last answers
  cluster_->Inject({.program = OndrelServerProgramId, .times = -1, .holdMs = 600'000});
  uint32_t held = 0;
  for (uint32_t before = 1; before != held;) {
    before = held;
    ListenerResultSet results(config_);
    EXPECT_EQ(consumer_->Poll(&results, 10), 0);
    for (const ListenerResultSetFeed* feed : results.Reported()) held += feed->getMessageCount();
  }
  EXPECT_GT(held, 0);
  EXPECT_LT(held, kFeeds * kMessages / 4);
  cluster_->Heal();
  EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);

  // If other requests are refused, scans have to keep what they get.
  MessageFetchResponse refusal;
  refusal.set_status(0);
  refusal.add_responses()->set_status(ENODEV);
  cluster_->Inject({.program = OndrelServerProgramId,
                    .procedure = MessageFetchProc,
                    .times = -1,
                    .apply = false,
                    .body = refusal.SerializeAsString()});
  Open();
  cluster_->Log();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  Expect(kFeeds * kMessages);
  EXPECT_LT(cluster_->Requests(DBServerProgramId, ScanProc).size(), 10 * kFeeds);
  cluster_->Heal();
}

// A server fills its reply up, and leaves the other partitions out.
TEST_F(ConsumerTest, RepliesAreFull) {
  constexpr int kFeeds = 30;
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = kFeeds}, nullptr), 0);
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  {
    clk::TestTime time;
    ASSERT_TRUE(BecomesQuiet(&time));
  }
  // Otherwise each partition would get a request of its own.
  const int held =
      cluster_->Inject({.program = OndrelServerProgramId, .times = -1, .holdMs = 600'000});
  for (int feed = 0; feed < kFeeds; ++feed) Send("t", feed, 70, 1000);
  cluster_->Log();
  cluster_->Heal(held);
  Expect(kFeeds * 70);
  EXPECT_TRUE(cluster_->Requests(DBServerProgramId, ScanProc).empty());
}

TEST_F(ConsumerTest, OneMessageAtATimeForC) {
  CreateTopic("t");
  Send("t", 0, 70);
  Send("t", 1, 70);
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  for (int count = 0; count < 140;) {
    auto* const results = new OneMessageListenerResultSet(config_);
    ASSERT_EQ(consumer_->Poll(results, 60'000), 0);
    if (OndrelHandle* const record = results->EncodeCResultSet()) {
      auto* const feed = static_cast<ListenerResultSetFeed*>(static_cast<OndrelMagic*>(*record));
      ASSERT_TRUE(feed->isConsumerRecord());
      ASSERT_EQ(feed->getMessageCount(), 1U);
      EXPECT_EQ(feed->GetMsgOffset(0), read_[NameOf(*feed->topicFeed())]++);
      EXPECT_EQ(feed->GetMsgKey(0).data(), nullptr);
      feed->Release();
      ++count;
    }
  }
}

// However long its backlog, a partition lets the others have their turns.
TEST_F(ConsumerTest, PartitionsTakeTurns) {
  constexpr int kMessages = 2000;
  constexpr int64_t kMostInRow = 64;
  CreateTopic("t");
  for (int feed = 0; feed < 3; ++feed) Send("t", feed, kMessages, 1000);
  config_.maxPollRecords_ = 1;
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  const auto isEven = [&] {
    return read_["t/0"] > kMostInRow && read_["t/1"] > kMostInRow && read_["t/2"] > kMostInRow;
  };
  for (int i = 0; i < kMessages && !isEven(); ++i) {
    Expect(1);
    usleep(500);  // usually long enough to fetch more
  }
  EXPECT_TRUE(isEven());
}

// Topics and partitions are added and removed during a subscription.
TEST_F(ConsumerTest, TopicsChange) {
  config_.SetMetadataMaxAgeMillis(200);
  CreateTopic("t");
  Send("t", 0, 5);
  Open();
  const auto calls = std::make_shared<Rebalances>();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t"), Topic("new")}, calls), 0);
  Expect(5);
  EXPECT_EQ(calls->Take(), (Calls{"-", "+ t/0 t/1 t/2"}));
  Send("new", 1, 3);
  Expect(3);
  EXPECT_EQ(calls->Take(), Calls{"+ new/0 new/1 new/2"});

  // A new topic with the same name.
  ChangeTopic("t",
              [](OndrelTopicMetaEntry* topic) { topic->set_topicuniq(topic->topicuniq() + 1); });
  Calls taken;
  ASSERT_TRUE(Eventually([&] {
    for (std::string& call : calls->Take()) taken.push_back(std::move(call));
    return taken.size() >= 2;
  }));
  EXPECT_EQ(taken, (Calls{"- t/0 t/1 t/2", "+ t/0 t/1 t/2"}));
  read_["t/0"] = sent_["t/0"] = 0;
  EXPECT_EQ(producer_->Close(), 0);
  producer_ = nullptr;
  Send("t", 0, 4);
  Expect(4);
}

// While it may not read a topic, it keeps its place.
TEST_F(ConsumerTest, TopicsAreRefused) {
  config_.autoOffsetReset_ = RESET_LATEST_OFFSET;
  CreateTopic("t");
  Send("t", 0, 5);
  read_ = sent_;
  config_.SetMetadataMaxAgeMillis(100);
  Open();
  const auto calls = std::make_shared<Rebalances>();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, calls), 0);
  EXPECT_EQ(calls->Take(), Calls{"+ t/0 t/1 t/2"});
  const auto answer = [](int procedure, int times, int status) {
    cluster_->Inject(
        {.program = DBServerProgramId, .procedure = procedure, .times = times, .status = status});
  };
  answer(GetProc, -1, EACCES);
  answer(ScanProc, -1, EACCES);
  cluster_->Inject({.program = OndrelServerProgramId, .times = -1, .status = EACCES});
  Send("t", 0, 5);
  cluster_->Log();
  ASSERT_TRUE(cluster_->AwaitRequests(3, DBServerProgramId, GetProc));
  cluster_->Heal();
  Expect(5, 60'000, EACCES);
  EXPECT_EQ(calls->Take(), Calls{});

  // If it turns out to be gone, the next topic of that name is read from the beginning.
  answer(GetProc, 2, EACCES);
  answer(GetProc, 1, ENOENT);
  answer(GetProc, 2, EACCES);
  read_.clear();
  Expect(10, 60'000, EACCES);
  EXPECT_EQ(calls->Take(), (Calls{"- t/0 t/1 t/2", "+ t/0 t/1 t/2"}));
}

// Those of the same topic that it reads already keep their places.
TEST_F(ConsumerTest, PartitionsAreAddedWithoutTheRight) {
  CreateTopic("t");
  for (int feed = 0; feed < 3; ++feed) Send("t", feed, 10);
  Open();
  OndrelTopicFeed first(path_, "t", 0, false), second(path_, "t", 1, false),
      third(path_, "t", 2, false);
  ASSERT_EQ(consumer_->SubscribeFeeds({&first}, ListenerImpl::REPLACE), 0);
  Expect(10);
  const auto addRefused = [&](OndrelTopicFeed* feed) {
    const int fault = cluster_->Inject(
        {.program = DBServerProgramId, .procedure = GetProc, .times = -1, .status = EACCES});
    const std::set<std::string> before = Assigned();
    ASSERT_EQ(consumer_->SubscribeFeeds({feed}, ListenerImpl::INCREMENTAL), 0);
    EXPECT_EQ(Assigned(), before);
    cluster_->Heal(fault);
  };
  addRefused(&second);
  Send("t", 0, 5);
  clk::TestTime time;
  time.Advance(config_.unknownTopicsScanInterval());
  Expect(15, 60'000, EACCES);

  // The topic is gone by the time of the next look, and another one takes its name.
  addRefused(&third);
  ChangeTopic("t", [](OndrelTopicMetaEntry* topic) { topic->set_isdeleted(true); });
  time.Advance(config_.unknownTopicsScanInterval());
  EXPECT_TRUE(Eventually([&] { return Assigned().empty(); }));
  ChangeTopic("t", [](OndrelTopicMetaEntry* topic) {
    topic->set_isdeleted(false);
    topic->set_topicuniq(topic->topicuniq() + 1);
  });
  time.Advance(config_.unknownTopicsScanInterval());
  EXPECT_TRUE(Eventually([&] { return Assigned().size() == 3; }));
  EXPECT_EQ(std::exchange(producer_, nullptr)->Close(), 0);
  read_.clear();
  sent_.clear();
  for (int feed = 0; feed < 3; ++feed) Send("t", feed, 4);
  Expect(12, 60'000, EACCES);
}

// A misspelt name would otherwise look like a topic without messages.
TEST_F(ConsumerTest, MissingTopicsAreToldOnce) {
  CreateTopic("old");
  ChangeTopic("old", [](OndrelTopicMetaEntry* topic) { topic->set_isdeleted(true); });
  CreateTopic("t");
  GTraceSingleThread& trace = GT.load()->GetMyGT();
  const auto told = [&](const std::string& text) {
    std::string lines(1 << 20, '\0');
    lines.resize(static_cast<size_t>(trace.Print(lines.data(), 1 << 20)));
    int count = 0;
    for (size_t at = 0; (at = lines.find(text, at)) != lines.npos; ++at) ++count;
    return count;
  };
  config_.SetMetadataMaxAgeMillis(100);
  for (const char* const group : {"", "g"}) {
    SCOPED_TRACE(group);
    config_.groupId_ = group;
    trace.Reset();
    Open();
    ASSERT_EQ(consumer_->SubscribeTopics({Topic("t"), Topic("mispelt")}, nullptr), 0);
    ExpectNothing();  // a group's member subscribes when it polls
    EXPECT_EQ(told(Topic("mispelt") + " does not exist"), 1);
    cluster_->Log();
    EXPECT_TRUE(cluster_->AwaitRequests(2, DBServerProgramId, GetProc));
    EXPECT_EQ(told(" does not exist"), 1);
    // A pattern finds deleted topics, too.
    ASSERT_EQ(consumer_->Unsubscribe(), 0);
    ASSERT_EQ(consumer_->SubscribeRegex(Topic(".*"), "", nullptr), 0);
    ExpectNothing();
    EXPECT_EQ(told(" does not exist"), 1);
    EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
  }
}

// A program hears twice a second of an error that lasts, however often it polls.
TEST_F(ConsumerTest, ErrorsThatLast) {
  CreateTopic("t");
  Send("t", 0, 1);
  config_.maxPollRecords_ = 1;
  config_.autoOffsetReset_ = RESET_NONE;
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  const auto poll = [&](int count, uint64_t ms) {
    int errors = 0;
    for (int i = 0; i < count; ++i) {
      ListenerResultSet results(config_);
      EXPECT_EQ(consumer_->Poll(&results, ms), 0);
      for (const ListenerResultSetFeed* const feed : results.Reported())
        errors += feed->error() > 0;
    }
    return errors;
  };
  const auto expectPauses = [&] {
    {
      FastTime time;
      EXPECT_EQ(poll(10, 600'000), 10);  // they wait until an error is due again
    }
    const int64_t startMs = clk::MonoMs();
    const int errors = poll(10'000, 0);
    EXPECT_LE(errors, 3 * ((clk::MonoMs() - startMs) / 500 + 2));
  };
  expectPauses();  // it doesn't know where to begin
  OndrelTopicFeed feeds[] = {
      {path_, "t", 0, false}, {path_, "t", 1, false}, {path_, "t", 2, false}};
  std::vector<int64_t> offsets{0, 0, 0};
  EXPECT_EQ(consumer_->Seek({&feeds[0], &feeds[1], &feeds[2]}, &offsets), 0);
  Expect(1);

  cluster_->Inject({.program = OndrelServerProgramId, .times = -1, .status = EACCES});
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = ScanProc, .times = -1, .status = EACCES});
  Send("t", 0, 1);
  expectPauses();
  cluster_->Heal();
  EXPECT_TRUE(Eventually([&] {
    ListenerResultSet results(config_);
    EXPECT_EQ(consumer_->Poll(&results, 10), 0);
    return !results.Reported().empty() && results.Reported().front()->getMessageCount() == 1;
  }));
}

// Each message arrives once, and in order.
TEST_F(ConsumerTest, ServersFailAndTabletsSplit) {
  config_.bufferMaxSize_ = 100'000;
  CreateTopic("t");
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  Send("t", 0, 10);
  Expect(10);
  cluster_->Inject(
      {.program = OndrelServerProgramId, .procedure = MessageFetchProc, .times = 6, .status = EIO});
  const InodeRef stream = TableTest::Open();
  Arena arena(ArenaDbg::TagMisc);
  for (int round = 0; round < 4; ++round) {
    for (int feed = 0; feed < 3; ++feed) Send("t", feed, 200, 500);
    Expect(100);
    // Split in the middle of the messages that are being read.
    const StringRef key = OndrelKeyFormat(&arena).EncodeMsgKey("t", 0, 1);
    TabletRef tablet;
    ASSERT_EQ(Table::Of(*stream).tablets().GetTabletEntry(key, &tablet), 0);
    ASSERT_EQ(SplitTableRegion(*client_, tablet->fid_, true), 0);
    Table::Of(*stream).tablets().ClearTabletCache();
    if (round == 2) {
      cluster_->Stop("fs1");
      cluster_->Start("fs1");
    }
    Expect(static_cast<int>(sent_["t/0"] + sent_["t/1"] + sent_["t/2"] - read_["t/0"] -
                            read_["t/1"] - read_["t/2"]));
  }
}

// If a tablet began at a number that no message has reached, it would also get the messages before
// that number, and readers wouldn't look for them there.
TEST_F(ConsumerTest, TabletsBeginAtMessagesThatAreThere) {
  CreateTopic("t");
  Send("t", 0, 200);
  Arena arena(ArenaDbg::TagMisc);
  for (const auto& [number, isSplit] : {std::pair(100, "1"), {1000, "0"}}) {
    const StringRef key = OndrelKeyFormat(&arena).EncodeMsgKey("t", 0, 1, number, false);
    EXPECT_EQ(cluster_->Order("split " + path_ + " " + std::string(key.view()))[0], isSplit);
  }
  Send("t", 0, 200);
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  Expect(400);
}

// A change of a document row, as a table's topic contains it.
static std::string MessageOf(Arena* arena, Document* doc,
                             uint32_t compression = CompressionType::OFF, int32_t familyId = 1) {
  std::vector<SerFamInfo> families(1);
  families[0].famId = 1;
  families[0].clientCompressionType = compression;
  std::vector<PerCFRowCol> shares;
  EXPECT_EQ(JsonCoDec::encode(arena, &families, JsonRecord("k", arena, doc), &shares), 0);
  std::string row = static_cast<char>(FIELD_TYPE_UTF8) + std::string("k");
  RawChangeData change;
  change.set_isjson(true);
  change.mutable_crow()->set_compressedkeylength(static_cast<uint32_t>(row.size()));
  change.mutable_crow()->set_timestamp(5);
  FamilyValueIndex* const family = change.mutable_crow()->add_families();
  family->set_id(familyId);
  family->set_length(static_cast<uint32_t>(shares.front().cfRowCol.size()));
  row += shares.front().cfRowCol.view();
  const std::string description = change.SerializeAsString();
  const auto sizes = {static_cast<uint32_t>(description.size()), static_cast<uint32_t>(row.size())};
  return std::string(reinterpret_cast<const char*>(std::data(sizes)), 8) + description + row;
}

// Makes the topic one for the changes of a table with this family.
static void AddFamily(OndrelTopicMetaEntry* topic, int32_t id, const char* path) {
  OndrelTopicMetaEntryTag& tag = *topic->mutable_tag();
  tag.mutable_upstreamdesc();
  tag.mutable_cdcinfo()->set_version(1);
  tag.mutable_cdcinfo()->set_prevdatatype(CDCDataType_MIN);
  tag.mutable_cdcinfo()->set_newdatatype(CDCDataType_MIN);
  ColumnFamily* const family = tag.add_srccolumnfamilymap();
  family->set_id(id);
  family->set_name(path);
  family->set_jsonpath(path);
}

// A topic with the changes of a table gets a new family, and then a message that isn't a change.
TEST_F(ConsumerTest, ChangesOfTables) {
  CreateTopic("t");
  const auto addFamily = [this](int32_t id, const char* path) {
    ChangeTopic("t", [&](OndrelTopicMetaEntry* topic) { AddFamily(topic, id, path); });
  };
  addFamily(2, "b");
  config_.fetchMaxWaitMs_ = 0;
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  ExpectNothing(50);
  addFamily(1, "");
  Arena arena(ArenaDbg::TagMisc);
  Document* const doc = Document::Alloc(&arena, true, false);
  doc->set("a", int64_t{7});
  const std::string message = MessageOf(&arena, doc);
  // A change whose text would take twenty megabytes.
  Document* const huge = Document::Alloc(&arena, true, false);
  std::vector<std::string> names;  // the document refers to these texts
  for (int i = 0; i < 2000; ++i) {
    names.push_back(std::string(10'000, 'n') + "." + std::to_string(i));
  }
  for (const std::string& name : names) huge->set(name, int8_t{0});
  huge->Times().ResetDeleteTime();

  SendValue("t", 0, MessageOf(&arena, huge));
  SendValue("t", 0, message);
  SendValue("t", 0, "no change");
  const auto poll = [&](std::string* value) {
    OneMessageListenerResultSet results(config_);
    EXPECT_EQ(consumer_->Poll(&results, 60'000), 0);
    const auto feeds = results.Reported();
    if (feeds.size() != 1) return -1;
    if (feeds.front()->error() == 0) *value = feeds.front()->GetMsgValue(0).view();
    return feeds.front()->error();
  };
  std::string value;
  EXPECT_EQ(poll(&value), E2BIG);
  EXPECT_EQ(poll(&value), 0);
  EXPECT_EQ(
      value,
      R"({"_id":"k","$opType":"$RECORD_INSERT","$opTime":5,"$$document":{"a":{"$numberLong":7}}})");
  EXPECT_EQ(poll(&value), EIO);
  // The partition stays at this message, but doesn't hold up others.
  SendValue("t", 1, message);
  value.clear();
  EXPECT_TRUE(Eventually([&] { return poll(&value) != EIO && !value.empty(); }));
  EXPECT_EQ(poll(&value), EIO);
  // Only a seek gets past the message.
  SendValue("t", 0, message);
  OndrelTopicFeed feed(path_, "t", 0, false);
  std::vector<int64_t> offsets{3};
  EXPECT_EQ(consumer_->Seek({&feed}, &offsets), 0);
  value.clear();
  EXPECT_EQ(poll(&value), 0);
  EXPECT_FALSE(value.empty());

  // A message after some of the huge ones arrives at once, even if the poll asks for many messages.
  for (int i = 0; i < 2; ++i) SendValue("t", 0, MessageOf(&arena, huge));
  SendValue("t", 0, message);
  offsets = {4};
  EXPECT_EQ(consumer_->Seek({&feed}, &offsets), 0);
  constexpr int64_t kTimeoutMs = 20'000;
  const int64_t startMs = clk::MonoMs();
  ListenerResultSet results(config_);
  EXPECT_EQ(consumer_->Poll(&results, kTimeoutMs), 0);
  EXPECT_LT(clk::MonoMs() - startMs, kTimeoutMs);
  ASSERT_EQ(results.Reported().size(), 1U);
  EXPECT_EQ(results.Reported().front()->error(), E2BIG);
  EXPECT_EQ(results.Reported().front()->getMessageCount(), 1U);
}

// A table has a new column family, which the topic names only after the first change that has it.
TEST_F(ConsumerTest, FamiliesAreNamedLate) {
  clk::TestTime time;
  CreateTopic("t");
  const auto name = [this](int32_t id) {
    ChangeTopic("t", [id](OndrelTopicMetaEntry* topic) { AddFamily(topic, id, ""); });
  };
  name(2);
  Arena arena(ArenaDbg::TagMisc);
  Document* const doc = Document::Alloc(&arena, true, false);
  doc->set("a", int64_t{7});
  const std::string known = MessageOf(&arena, doc, CompressionType::OFF, 2);
  const std::string late = MessageOf(&arena, doc);
  std::vector<DocValue*> messages;
  for (const std::string* const change : {&known, &late, &late, &known}) {
    Document* const message = Document::Alloc(&arena, false, false);
    message->set("v", change->data(), static_cast<uint32_t>(change->size()));
    messages.push_back(message->AsDocValue());
  }
  Document* const row = Document::Alloc(&arena, true, false);
  row->setArray("m", messages.data(), 4);
  row->set("c", int8_t{4});
  PutRow(&arena, row, true);
  SendValue("t", 1, known);

  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  uint32_t count = 0, errors = 0;
  const auto poll = [&](uint64_t timeoutMs = 0) {
    ListenerResultSet results(config_);
    EXPECT_EQ(consumer_->Poll(&results, timeoutMs), 0);
    for (const ListenerResultSetFeed* const feed : results.Reported()) {
      count += feed->getMessageCount();
      errors += feed->error() == EIO;
      EXPECT_TRUE(feed->error() == 0 || feed->topicFeed()->topicFeedID() == 0);
    }
  };
  const auto pollLater = [&] {
    time.Advance(50);
    poll();
  };
  // What comes before that change isn't held up, nor are other partitions.
  EXPECT_TRUE(Eventually([&] { return poll(), count == 2; }));
  EXPECT_EQ(errors, 0U);
  EXPECT_TRUE(Eventually([&] { return pollLater(), errors > 0; }));
  EXPECT_EQ(count, 2U);
  // Programs that go on behind it needn't wait for the next one.
  OndrelTopicFeed feed(path_, "t", 0, false);
  const auto seek = [&](int64_t offset) {
    std::vector<int64_t> offsets{offset};
    EXPECT_EQ(consumer_->Seek({&feed}, &offsets), 0);
  };
  seek(2);
  errors = 0;
  const int64_t before = clk::MonoMs();
  EXPECT_TRUE(Eventually([&] { return poll(10), errors > 0; }));
  EXPECT_LT(clk::MonoMs() - before, 5000);
  seek(1);
  name(1);
  // Also programs that pause the partition every second get the change.
  EXPECT_TRUE(Eventually([&] {
    EXPECT_EQ(consumer_->Pause({&feed}), 0);
    EXPECT_EQ(consumer_->Resume({&feed}), 0);
    return poll(1000), count == 5;
  }));

  // A partition that has asked for names before does so again, although another one has missed that
  // family for long.
  const auto send = [&](int32_t feedId, int32_t familyId) {
    SendValue("t", feedId, MessageOf(&arena, doc, CompressionType::OFF, familyId));
  };
  send(0, 4);
  errors = 0;
  EXPECT_TRUE(Eventually([&] { return pollLater(), errors > 0; }));
  EXPECT_EQ(consumer_->Pause({&feed}), 0);
  for (const int32_t id : {3, 4}) {
    time.Advance(1000);
    name(id);
    send(1, id);
    const uint32_t next = count + 1;
    EXPECT_TRUE(Eventually([&] { return poll(10), count == next; }));
  }
}

// Small changes whose texts are a thousand times as long. Too many of them for the memory lie in
// one row, and some in others.
TEST_F(ConsumerTest, ChangesThatGrow) {
  constexpr size_t kInRow = 8, kSize = 2 << 20;
  CreateTopic("t");
  ChangeTopic("t", [](OndrelTopicMetaEntry* topic) { AddFamily(topic, 1, ""); });
  Arena arena(ArenaDbg::TagMisc);
  const std::string controls(kSize, '\1');  // each takes six characters
  std::vector<std::string> changes(kInRow + 4);
  std::vector<DocValue*> messages;
  std::vector<StreamMessage> raw;
  for (std::string& change : changes) {
    Document* const doc = Document::Alloc(&arena, true, false);
    doc->set("i", static_cast<int64_t>(&change - changes.data()));
    doc->set("v", StringRef(controls));
    doc->Times().ResetDeleteTime();
    change = MessageOf(&arena, doc, CompressionType::LZ4);
    ASSERT_LT(change.size(), kSize / 100);
    const auto size = static_cast<uint32_t>(change.size());
    Document* const message = Document::Alloc(&arena, false, false);
    message->set("v", change.data(), size);
    messages.push_back(message->AsDocValue());
    raw.push_back({.value = {reinterpret_cast<const uint8_t*>(change.data()), size}});
  }
  Document* const row = Document::Alloc(&arena, true, false);
  row->setArray("m", messages.data(), kInRow);
  row->set("c", static_cast<int8_t>(kInRow));
  PutRow(&arena, row, true);
  for (size_t i = kInRow; i < changes.size(); ++i) SendValue("t", 0, changes[i]);

  // Then the server calls the partition quiet when it sends rows for which there is no room.
  cluster_->Order("liberties 1");
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  for (size_t i = 0; i < changes.size(); ++i) {
    OneMessageListenerResultSet results(config_);
    ASSERT_EQ(consumer_->Poll(&results, 60'000), 0);
    const auto feeds = results.Reported();
    ASSERT_EQ(feeds.size(), 1U);
    ASSERT_EQ(feeds.front()->error(), 0);
    EXPECT_EQ(feeds.front()->GetMsgOffset(0), static_cast<int64_t>(i));
    const std::string_view text = feeds.front()->GetMsgValue(0).view();
    EXPECT_GT(text.size(), 6 * kSize);
    EXPECT_NE(text.substr(0, 200).find("{\"$numberLong\":" + std::to_string(i) + "}"), text.npos);
  }
  ExpectNothing();
  cluster_->Order("liberties 0");

  TopicCdcInfo table;
  table.jsonPaths.InsertOrReplace(1, "");
  MessageRow some{.messages = raw};
  EXPECT_EQ(DecodeCDCRecord(&arena, OndrelTopicFeed(path_, "t", 0, false), table, nullptr, &some),
            0);
  EXPECT_EQ(some.messages.size(), ScanBuffer::kFull / (6 * kSize) + 1);
}

TEST_F(ConsumerTest, Patterns) {
  CreateTopic("apple");
  CreateTopic("apricot");
  CreateTopic("banana");
  Open();
  EXPECT_EQ(consumer_->SubscribeRegex("no stream", "", nullptr), EINVAL);
  EXPECT_EQ(consumer_->SubscribeRegex(Topic("a.*"), "x", nullptr), EINVAL);
  ASSERT_EQ(consumer_->SubscribeRegex(Topic("^a.*"), "", nullptr), 0);
  std::vector<std::string> topics;
  EXPECT_EQ(consumer_->GetSubscriptionList(&topics), 0);
  EXPECT_EQ(std::set(topics.begin(), topics.end()), (std::set{Topic("apple"), Topic("apricot")}));
  cluster_->Log();
  ASSERT_EQ(consumer_->SubscribeRegex(Topic("a.*"), Topic("apr.*"), nullptr), 0);
  int numPatterns = 0;
  for (const Request& request : cluster_->Requests(DBServerProgramId, ScanProc)) {
    FilterListProto list;
    list.ParseFromString(request.As<ScanRequest>().filter().serializedstate());
    for (const FilterMsg& filter : list.filters()) {
      RowFilterProto row;
      RegexStringComparatorProto pattern;
      row.ParseFromString(filter.serializedstate());
      pattern.ParseFromString(row.filtercomparator().comparator().serializedcomparator());
      EXPECT_TRUE(pattern.isutf8());
      ++numPatterns;
    }
  }
  EXPECT_GE(numPatterns, 2);
  EXPECT_EQ(consumer_->GetSubscriptionList(&topics), 0);
  EXPECT_EQ(topics, Calls{Topic("apple")});
  // A consumer can't mix kinds of subscriptions.
  EXPECT_EQ(consumer_->SubscribeTopics({Topic("banana")}, nullptr), EINVAL);
  EXPECT_EQ(consumer_->Unsubscribe(), 0);
  EXPECT_EQ(consumer_->SubscribeTopics({Topic("banana")}, nullptr), 0);
  EXPECT_EQ(Assigned(), (std::set<std::string>{"banana/0", "banana/1", "banana/2"}));
}

TEST_F(ConsumerTest, SinglePartitions) {
  CreateTopic("t");
  for (int feed = 0; feed < 3; ++feed) Send("t", feed, 10);
  Open();
  OndrelTopicFeed first(path_, "t", 0, false), second(path_, "t", 1, false),
      missing(path_, "t", 7, false);
  ASSERT_EQ(consumer_->SubscribeFeeds({&first, &missing, &first}, ListenerImpl::REPLACE), 0);
  EXPECT_EQ(Assigned(), std::set<std::string>{"t/0"});
  Expect(10);
  ASSERT_EQ(consumer_->SubscribeFeeds({&second}, ListenerImpl::INCREMENTAL), 0);
  Expect(10);

  ASSERT_EQ(consumer_->Pause({&first, &missing}), 0);
  std::vector<TopicFeedRef> paused;
  ASSERT_EQ(consumer_->Paused(&paused), 0);
  ASSERT_EQ(paused.size(), 1U);
  EXPECT_TRUE(paused.front()->equals(first));
  Send("t", 0, 5);
  Send("t", 1, 5);
  Expect(5);
  EXPECT_EQ(read_["t/0"], 10);
  ExpectNothing();
  ASSERT_EQ(consumer_->Resume({&first}), 0);
  Expect(5);

  // A partition that is removed and added again is read from the beginning.
  ASSERT_EQ(consumer_->UnsubscribeFeeds({&first}), 0);
  EXPECT_EQ(Assigned(), std::set<std::string>{"t/1"});
  ASSERT_EQ(consumer_->SubscribeFeeds({&first}, ListenerImpl::INCREMENTAL), 0);
  read_["t/0"] = 0;
  Expect(15);
}

TEST_F(ConsumerTest, LatestBeginsAtTheEnd) {
  config_.autoOffsetReset_ = RESET_LATEST_OFFSET;
  config_.negativeOffsetOnEof_ = true;
  CreateTopic("t");
  Send("t", 0, 100);
  Open();
  OndrelTopicFeed feed(path_, "t", 0, false);
  ASSERT_EQ(consumer_->SubscribeFeeds({&feed}, ListenerImpl::REPLACE), 0);
  // The end is reported once.
  int numMarks = 0;
  const auto poll = [&](uint64_t ms) {
    ListenerResultSet results(config_);
    EXPECT_EQ(consumer_->Poll(&results, ms), 0);
    int64_t last = -1;
    for (const ListenerResultSetFeed* const result : results.Reported()) {
      for (uint32_t i = 0; i < result->getMessageCount(); ++i) {
        if (result->GetMsgOffset(i) == -1001) {
          EXPECT_EQ(result->GetMsgTimestampType(i), NoTimestampType);
          ++numMarks;
        } else {
          last = result->GetMsgOffset(i);
        }
      }
    }
    return last;
  };
  EXPECT_TRUE(Eventually([&] { return poll(10) == -1 && numMarks == 1; }));
  Send("t", 0, 1);
  EXPECT_EQ(poll(60'000), 100);
  EXPECT_TRUE(Eventually([&] { return poll(10) == -1 && numMarks == 2; }));
}

// Partitions and topics that are added while it reads are read from the beginning.
TEST_F(ConsumerTest, LatestMissesNothingNew) {
  config_.autoOffsetReset_ = RESET_LATEST_OFFSET;
  config_.SetMetadataMaxAgeMillis(500);
  CreateTopic("apple");
  Send("apple", 0, 5);
  read_ = sent_;
  EXPECT_EQ(producer_->Close(), 0);
  producer_ = nullptr;
  Open();
  ASSERT_EQ(consumer_->SubscribeRegex(Topic("a.*"), "", nullptr), 0);
  ChangeTopic("apple", [](OndrelTopicMetaEntry* topic) { topic->add_feedids(3); });
  Send("apple", 3, 5);
  Send("apricot", 0, 5);
  Expect(10);
}

// A server tells news of a partition once. If that answer gets lost, an older one, which calls the
// partition quiet, may still be on its way.
TEST_F(ConsumerTest, NewsGetsLost) {
  clk::TestTime time;
  constexpr int kFetch = MessageFetchProc;
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = 4}, nullptr), 0);
  MessageFetchResponse failed, isNew;
  failed.set_status(EIO);
  isNew.set_status(0);
  isNew.set_isnewlistener(true);
  for (const MessageFetchResponse& answer : {failed, isNew}) {
    Open();
    OndrelTopicFeed feed(path_, "t", 2, false), other(path_, "t", 3, false);  // in one tablet
    ASSERT_EQ(consumer_->SubscribeFeeds({&feed, &other}, ListenerImpl::REPLACE), 0);
    read_["t/2"] = 0;
    Expect(static_cast<int>(sent_["t/2"]));
    ASSERT_TRUE(BecomesQuiet(&time));

    // With the next message, it asks for further news, for the message, and for more.
    cluster_->Inject({.program = OndrelServerProgramId,
                      .procedure = kFetch,
                      .body = answer.SerializeAsString()});
    const int late = cluster_->Inject(
        {.program = OndrelServerProgramId, .procedure = kFetch, .skip = 1, .delayMs = 600'000});
    cluster_->Log();
    Send("t", 2, 1);
    Expect(1);
    ASSERT_TRUE(cluster_->AwaitRequests(3, OndrelServerProgramId, kFetch));
    Send("t", 2, 1);
    ASSERT_TRUE(cluster_->AwaitRequests(4, OndrelServerProgramId, kFetch));
    cluster_->Heal(late);
    Expect(1, 15'000);
    EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
  }
}

// Until a server has answered for news again, nothing becomes quiet. With many partitions, it has
// to answer at once.
TEST_F(ConsumerTest, NewsOfManyPartitionsGetsLost) {
  clk::TestTime time;
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = 300}, nullptr), 0);
  Open();
  cluster_->Log();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  ASSERT_TRUE(cluster_->AwaitRequests(300, DBServerProgramId, ScanProc));  // it has begun them all
  ASSERT_TRUE(BecomesQuiet(&time));
  cluster_->Inject(
      {.program = OndrelServerProgramId, .procedure = MessageFetchProc, .status = EIO});
  cluster_->Log();
  Send("t", 7, 1);
  Expect(1);
  EXPECT_TRUE(Eventually([&] {
    const auto all = cluster_->Requests(OndrelServerProgramId, MessageFetchProc);
    return std::any_of(all.begin(), all.end(), [](const Request& request) {
      const auto fetch = request.As<MessageFetchRequest>();
      return fetch.isnotificationrpc() && !fetch.canwait();
    });
  }));
  EXPECT_TRUE(BecomesQuiet(&time));
}

// Where the messages of a partition of the topic "t" lie.
static uint32_t ContainerOf(const InodeRef& stream, int32_t feedId) {
  Arena arena(ArenaDbg::TagMisc);
  TabletRef tablet;
  EXPECT_EQ(Table::Of(*stream).tablets().GetTabletEntry(
                OndrelKeyFormat(&arena).EncodeMsgKey("t", feedId, 1), &tablet),
            0);
  return tablet ? tablet->fid_.cid : 0;
}

// Other copies of a partition may be nearer, but only the master follows new messages.
TEST_F(ConsumerTest, AsksTheMaster) {
  clk::TestTime time;
  CreateTopic("t");
  Send("t", 0, 1);
  const uint32_t cid = ContainerOf(TableTest::Open(), 0);
  CidCache& places = client_->cidCache();
  zuve::ContainerLookupResponse place;
  ASSERT_EQ(places.getContainerInfo({cid}, &place), 0);
  ASSERT_EQ(place.containers(0).aservers_size(), 2);
  place.mutable_containers(0)->mutable_aservers()->SwapElements(0, 1);
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::ContainerLookupProc,
                    .body = place.SerializeAsString()});
  places.RemoveEntryForCid(cid);
  ASSERT_TRUE(places.GetBinding(cid, true));

  Open();
  OndrelTopicFeed feed(path_, "t", 0, false);
  ASSERT_EQ(consumer_->SubscribeFeeds({&feed}, ListenerImpl::REPLACE), 0);
  Expect(1);
  EXPECT_TRUE(BecomesQuiet(&time));
}

// Its old master refuses to follow a partition's messages, but still answers scans.
TEST_F(ConsumerTest, FollowsTheMasterToAnotherServer) {
  clk::TestTime time;
  CreateTopic("t");
  const std::string cid = std::to_string(ContainerOf(TableTest::Open(), 0));
  cluster_->Order("place " + cid + " fs0 fs1");
  Send("t", 0, 1);
  time.Advance(2000);
  cluster_->Order("place " + cid + " fs1 fs0");
  Open();
  OndrelTopicFeed feed(path_, "t", 0, false);
  ASSERT_EQ(consumer_->SubscribeFeeds({&feed}, ListenerImpl::REPLACE), 0);
  Expect(1);
  EXPECT_TRUE(BecomesQuiet(&time));
}

// Nobody waits until a request of his own has failed, too.
TEST_F(ConsumerTest, ManyPartitionsOfAServerThatStops) {
  clk::TestTime time;
  constexpr int kFeeds = 1000;
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = kFeeds}, nullptr), 0);
  const uint32_t cid = ContainerOf(TableTest::Open(), kFeeds - 1);  // nearly all are in this tablet
  cluster_->Order("place " + std::to_string(cid) + " fs1 fs0");
  client_->cidCache().RemoveEntryForCid(cid);
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  ASSERT_TRUE(BecomesQuiet(&time));
  cluster_->Stop("fs1");
  for (int feed = 9; feed < kFeeds; feed += 50) Send("t", feed, 1);
  Expect(kFeeds / 50, 20'000);
  cluster_->Start("fs1");
}

// Its containers have another master by then. Only the request for news takes the usual time.
TEST_F(ConsumerTest, FollowsTheMasterOfASilentServer) {
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = 4}, nullptr), 0);
  const uint32_t cid = ContainerOf(TableTest::Open(), 2);
  cluster_->Order("place " + std::to_string(cid) + " fs1 fs0");
  client_->cidCache().RemoveEntryForCid(cid);
  Open();
  OndrelTopicFeed feed(path_, "t", 2, false), other(path_, "t", 3, false);  // in one tablet
  ASSERT_EQ(consumer_->SubscribeFeeds({&feed, &other}, ListenerImpl::REPLACE), 0);
  {
    clk::TestTime time;
    ASSERT_TRUE(BecomesQuiet(&time));
  }
  cluster_->Inject(
      {.server = "fs1", .program = OndrelServerProgramId, .times = -1, .reply = false});
  cluster_->Inject({.server = "fs1",
                    .program = DBServerProgramId,
                    .procedure = ScanProc,
                    .times = -1,
                    .reply = false});
  // It still tells of one message. Then it gets further requests for news and for that message.
  cluster_->Log();
  Send("t", 2, 1);
  ASSERT_TRUE(cluster_->AwaitRequests(2, OndrelServerProgramId, MessageFetchProc));
  Send("t", 3, 1);
  cluster_->Order("place " + std::to_string(cid) + " fs0 fs1");
  const int64_t startMs = SkippedMs();
  const int64_t timeoutMs = int64_t{RpcBinding::timeoutSeconds_} * 1000;
  const FastTime fast;
  Expect(2, 10 * timeoutMs);
  EXPECT_LT(SkippedMs() - startMs, timeoutMs * 3 / 2);
  cluster_->Heal();
}

// While a server is away, its partitions keep a few threads.
TEST_F(ConsumerTest, ManyPartitionsOfASilentServer) {
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = 2000}, nullptr), 0);
  Send("t", 1, 1);
  for (const char* const group : {"", "g"}) {
    const auto calls = std::make_shared<Rebalances>();
    calls->onCall = [&] {
      if (calls->Take().back() == "-") return;
      cluster_->Inject({.program = DBServerProgramId, .times = -1, .holdMs = 600'000});
    };
    config_.groupId_ = group;
    Open();
    ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, calls), 0);
    ExpectNothing();  // members of a group get their partitions in a poll
    int most = 0;
    {
      const FastTime fast;  // further threads come with time
      for (int i = 0; i < 100; ++i) {
        usleep(10'000);
        most = std::max(most, WorkerPool::Threads());
      }
    }
    EXPECT_LT(most, 1000) << group;
    calls->onCall = nullptr;
    cluster_->Heal();
    read_["t/1"] = 0;
    Expect(1);
    EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
  }
}

// ---- Ends of partitions

// Returns how many messages came, and adds the partitions that have ended.
static int PollOnce(ListenerImpl* consumer, std::multiset<std::string>* ends) {
  int count = 0;
  ListenerResultSet results(consumer->config());
  EXPECT_EQ(consumer->Poll(&results, 1), 0);
  for (const ListenerResultSetFeed* const feed : results.Reported()) {
    EXPECT_EQ(feed->error(), 0);
    for (uint32_t i = 0; i < feed->getMessageCount(); ++i) {
      if (feed->GetMsgOffset(i) == -1001) {
        ends->insert(NameOf(*feed->topicFeed()));
      } else {
        ++count;
      }
    }
  }
  return count;
}

// A server may call a partition quiet when it sends the last messages.
TEST_F(ConsumerTest, QuietPartitionsHaveEnded) {
  config_.negativeOffsetOnEof_ = true;
  CreateTopic("t");
  cluster_->Order("liberties 1");
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  std::multiset<std::string> ends;
  int count = 0;
  for (int i = 0; i < 3; ++i) {
    const auto hasEnded = [&] {
      count += PollOnce(consumer_, &ends);
      return ends.count("t/0") == static_cast<size_t>(i) + 1;
    };
    EXPECT_TRUE(Eventually(hasEnded));
    EXPECT_EQ(count, i);
    Send("t", 0, 1);
  }
  cluster_->Order("liberties 0");
}

// A server may answer that it has found nothing yet, and where to go on.
TEST_F(ConsumerTest, GapsAreNotTheEnd) {
  config_.negativeOffsetOnEof_ = true;
  CreateTopic("t");
  for (int i = 0; i < 3; ++i) SendValue("t", 0, std::string(100'000, 'v'));
  Arena arena(ArenaDbg::TagMisc);
  MessageFetchResponse gap;
  gap.set_status(0);
  gap.add_responses()->set_status(0);
  gap.mutable_responses(0)->set_nextkey(
      std::string(OndrelKeyFormat(&arena).EncodeMsgKey("t", 0, 1, 2, false).view()));
  // The scan that finds the server gets the first message. The next request gets past the second
  // one, as if that had come right after it, so the third one doesn't count before the second. Then
  // come a request for news, and one that gets no further.
  for (const int skip : {0, 1}) {
    cluster_->Inject({.program = OndrelServerProgramId,
                      .procedure = MessageFetchProc,
                      .skip = skip,
                      .apply = false,
                      .body = gap.SerializeAsString()});
  }
  Open();
  OndrelTopicFeed feed(path_, "t", 0, false);
  ASSERT_EQ(consumer_->SubscribeFeeds({&feed}, ListenerImpl::REPLACE), 0);
  std::multiset<std::string> ends;
  int count = 0;
  EXPECT_TRUE(Eventually([&] {
    count += PollOnce(consumer_, &ends);
    return !ends.empty();
  }));
  EXPECT_EQ(count, 3);
}

TEST_F(ConsumerTest, EachPartitionHasOneEnd) {
  config_.negativeOffsetOnEof_ = true;
  constexpr size_t kFeeds = 150;
  ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {.numFeeds = kFeeds}, nullptr), 0);
  Open();
  cluster_->Log();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  ASSERT_TRUE(cluster_->AwaitRequests(kFeeds, DBServerProgramId, ScanProc));
  OndrelTopicFeed feed(path_, "t", 0, false);
  for (int i = 0; i < 3; ++i) {
    std::vector<int64_t> offsets{0};
    EXPECT_EQ(consumer_->Seek({&feed}, &offsets), 0);
    ASSERT_TRUE(
        cluster_->AwaitRequests(kFeeds + 1 + static_cast<size_t>(i), DBServerProgramId, ScanProc));
  }
  std::multiset<std::string> ends;
  EXPECT_TRUE(Eventually([&] {
    PollOnce(consumer_, &ends);
    return std::set(ends.begin(), ends.end()).size() == kFeeds;
  }));
  EXPECT_EQ(ends.size(), kFeeds);
}

TEST_F(ConsumerTest, WakeupsAndTheEnd) {
  CreateTopic("t");
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  EXPECT_EQ(consumer_->Wakeup(), 0);
  ListenerResultSet results(config_);
  EXPECT_EQ(consumer_->Poll(&results, 60'000), EINTR);
  const auto calls = std::make_shared<Rebalances>();
  // A callback can't change the subscription that it belongs to.
  std::atomic<int> err{0};
  calls->onCall = [&] { err = consumer_->Unsubscribe(); };
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, calls), 0);
  EXPECT_EQ(err, EDEADLK);
  calls->onCall = nullptr;

  std::atomic<int> polled{-1};
  std::thread poller([&, consumer = consumer_->shared_from_this()] {
    ListenerResultSet more(config_);
    polled = consumer->Poll(&more, 600'000);
  });
  usleep(20'000);  // usually long enough for the poll to wait
  const int64_t startMs = clk::MonoMs();
  EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
  poller.join();
  EXPECT_EQ(polled, EINVAL);
  EXPECT_LT(clk::MonoMs() - startMs, 300'000);
  EXPECT_EQ(calls->Take(), (Calls{"+ t/0 t/1 t/2", "- t/0 t/1 t/2"}));
}

}  // namespace
}  // namespace vexa::test
