// Positions of consumers: how they are committed, and how programs change them.
#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <limits>
#include <memory>
#include <set>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/client/ondrel/cc/listener/cursor.h"
#include "fs/client/ondrel/cc/listener/listings.h"
#include "fs/client/ondrel/cc/offsets.h"
#include "fs/common/arena.h"
#include "fs/common/clock.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/messagerow.h"
#include "fs/common/ondrel/names.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/docwriter.h"
#include "fs/proto/dbserver_procs.h"
#include "tests/support/consumertest.h"
#include "tests/support/eventually.h"

namespace vexa::test {
namespace {

using namespace fs;

constexpr int64_t kEnd = std::numeric_limits<int64_t>::max();

// Records the result of each commit: "0: t/0=5 t/1=7".
class Outcomes : public ListenerCommitCallback {
 public:
  void OnCommitCompletion(const CommittedOffsets& committed, int err) override {
    std::string text = std::to_string(err) + ":";
    for (size_t i = 0; i < committed.feeds.size(); ++i) {
      text += " " + NameOf(*committed.feeds[i]) + "=" + std::to_string(committed.offsets[i]);
    }
    MutexLock lock(mutex_);
    told_.push_back(std::move(text));
  }
  std::vector<std::string> Told() {
    MutexLock lock(mutex_);
    return told_;
  }

 private:
  Mutex mutex_;
  std::vector<std::string> told_ VEXA_GUARDED_BY(mutex_);
};

class CommitTest : public ConsumerTest {
 protected:
  void SetUp() override {
    ConsumerTest::SetUp();
    config_.groupId_ = "g";
    config_.autoCommitEnabled_ = false;
    CreateTopic("t");
  }

  // Reads all three partitions, without the server that assigns them to groups.
  // The consumer commits by itself, but not before its end.
  void CommitAtTheEnd() {
    config_.autoCommitEnabled_ = true;
    config_.autoCommitIntervalMS_ = 1 << 30;
  }
  void Assign() {
    Open();
    ASSERT_EQ(consumer_->SubscribeFeeds({&feeds_[0], &feeds_[1], &feeds_[2]}, kReplace), 0);
  }
  void Reopen() {
    ASSERT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
    Assign();
  }
  int64_t Committed(size_t feed, std::string* metadata = nullptr) {
    int64_t offset = 0;
    const int err = consumer_->QueryCommitted(&feeds_[feed], &offset, metadata);
    return err ? -err : offset;
  }
  int64_t Position(size_t feed) {
    int64_t offset = 0;
    const int err = consumer_->QueryPosition(&feeds_[feed], &offset);
    return err ? -err : offset;
  }
  OndrelStreamRef Stream() {
    OndrelStreamRef stream;
    EXPECT_EQ(streams_.OpenStreamAndCache(path_, &stream), 0);
    return stream;
  }
  // The offset that other members of the group find.
  int64_t Stored(size_t feed) {
    int64_t offset = 0;
    const int err = FetchCursor(*Stream(), feeds_[feed], 1, "g", &offset, nullptr);
    return err ? -err : offset;
  }

  static constexpr auto kReplace = ListenerImpl::REPLACE;
  OndrelTopicFeed feeds_[3] = {
      {path(), "t", 0, false}, {path(), "t", 1, false}, {path(), "t", 2, false}};

 private:
  static std::string path() {
    return std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
  }
};

TEST_F(CommitTest, PositionsSurvive) {
  for (int feed = 0; feed < 3; ++feed) Send("t", feed, 10);
  Assign();
  Expect(30);
  EXPECT_EQ(Committed(0), -ENOMSG);
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0], &feeds_[1]}, {4, 10}, {"four", ""}, true, nullptr),
            0);
  std::string metadata;
  EXPECT_EQ(Committed(0, &metadata), 4);
  EXPECT_EQ(metadata, "four");
  EXPECT_EQ(Position(0), 10);

  // If the cursors can't be read at first, nothing is skipped, even with "latest".
  config_.autoOffsetReset_ = RESET_LATEST_OFFSET;
  ASSERT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
  const int fault = cluster_->Inject(
      {.program = DBServerProgramId, .procedure = GetProc, .skip = 1, .times = -1, .status = EIO});
  Assign();
  ExpectNothing();
  cluster_->Heal(fault);
  read_ = {{"t/0", 4}, {"t/1", 10}, {"t/2", 10}};
  Send("t", 1, 1);
  Expect(7);
  metadata.clear();
  EXPECT_EQ(Committed(0, &metadata), 4);
  EXPECT_EQ(metadata, "four");
  EXPECT_EQ(Position(2), 10);
}

// Whoever may write to a stream can write rows that no producer would. They hide nothing from its
// consumers, nor from those that go on at what they have committed.
TEST_F(CommitTest, RowsThatLie) {
  CommitAtTheEnd();
  Arena arena(ArenaDbg::TagOndrel);
  const auto put = [&](int64_t gap, int numMessages, int64_t age, bool hasCount) {
    Document* const message = Document::Alloc(&arena, false, false);
    message->set("v", "lie", 3);
    message->set("e", gap);
    message->set("d", age);
    std::vector<DocValue*> messages(static_cast<size_t>(numMessages), message->AsDocValue());
    Document* const row = Document::Alloc(&arena, true, false);
    if (numMessages) row->setArray("m", messages.data(), numMessages);
    row->set("c", int8_t{1});
    row->set("t", static_cast<int8_t>(CreateTime));
    PutRow(&arena, row, hasCount);
  };
  // The next lie, or an error as ""; or else the next message that is none.
  const auto next = [&](bool wantsLie) -> std::string {
    for (;;) {
      OneMessageListenerResultSet results(config_);
      EXPECT_EQ(consumer_->Poll(&results, 20'000), 0);
      const auto feeds = results.Reported();
      if (feeds.empty()) return "nothing";
      const int err = feeds.front()->error();
      EXPECT_TRUE(err == 0 || err == EINVAL) << err;
      const std::string value(err ? "" : feeds.front()->GetMsgValue(0).view());
      if ((err || value == "lie") == wantsLie) return value;
    }
  };
  Assign();
  int sent = 0;
  const auto expectNew = [&] {
    const int first = sent;
    for (int i = 0; i < 3; ++i) SendValue("t", 0, std::to_string(sent++));
    for (int i = first; i < sent; ++i) ASSERT_EQ(next(false), std::to_string(i));
  };
  constexpr int64_t kFar = int64_t{1} << 62;
  const struct {
    int64_t gap;
    int numMessages;
    int64_t age;
  } lies[] = {{0, 0, 0}, {0, 1, INT64_MIN}, {kFar, 1, 0}, {63, 1, 0}, {0, 60, 0}, {0, 100, 0}};
  for (const auto& [gap, numMessages, age] : lies) {
    for (const bool hasCount : {false, true}) {
      SCOPED_TRACE(testing::Message()
                   << gap << ' ' << numMessages << ' ' << age << ' ' << hasCount);
      put(gap, numMessages, age, hasCount);
      ASSERT_NE(next(true), "nothing");
      expectNew();
      // Only the count limits the offsets that it claims.
      if (!hasCount && (gap || numMessages > 1)) continue;
      put(gap, numMessages, age, hasCount);
      ASSERT_NE(next(true), "nothing");
      Reopen();
      expectNew();
    }
  }
  // Nor do they hide messages from those who look for a time.
  std::vector<FeedOffset> wanted = {{.feed = &feeds_[0], .time = clk::WallMs() - 60'000}};
  EXPECT_EQ(OffsetsForTimes(Shared(&streams_), 5000, &wanted), 0);
  EXPECT_EQ(wanted[0].outOffset, 1);
}

// Whoever may read a stream may write cursors, and whoever may write messages may do that under any
// key. Such rows neither look like others nor hide them, also if servers send what nobody wants.
TEST_F(CommitTest, RowsOfOtherFamilies) {
  Arena arena(ArenaDbg::TagOndrel);
  const OndrelKeyFormat keys(&arena);
  MessageRowWriter writer(&arena, {.timestampType = CreateTime});
  writer.AddMessage("", "forged", -1);
  StringRef forged;
  ASSERT_EQ(writer.Finish(&forged), 0);
  const InodeRef stream = StreamTest::Open();
  const auto plant = [&](const StringRef& key, const std::string& familyName) {
    SchemaRef schema;
    const TableSchema::Family* family = nullptr;
    ASSERT_EQ(Table::Of(*stream).schema().GetFamily(familyName, &schema, &family), 0);
    VexaCPut row(key, TYPE_PUT_ROW);
    row.isJson = true;
    VexaCColumnFamily& part = row.rc.columnFamilies.emplace_back();
    part.id = static_cast<int32_t>(family->id);
    part.jsonData = forged;
    std::vector<ApiCommonPut*> rows{&row};
    ASSERT_EQ(apiCommonPutOrDelete(&rows, stream.get(), {.shouldFlush = true, .shouldBlock = true}),
              0);
  };
  const std::string &cursors = OndrelNames().cfcursors(), &messages = OndrelNames().cfmessages();

  CommitAtTheEnd();
  Send("t", 0, 3);
  // A key without an offset: the partition's readers don't go on at the table's first row.
  std::string odd(keys.EncodeMsgKey("t", 1, 1, 0, false).view());
  odd.replace(odd.size() - 16, 16, "0z");
  plant(odd, messages);
  // Beside a topic's record, a document that takes more memory than those may.
  constexpr int kParts = 300'000;
  std::vector<DocValue*> parts(kParts, Document::Alloc(&arena, false, false)->AsDocValue());
  Document* const large = Document::Alloc(&arena, true, false);
  large->setArray("m", parts.data(), kParts);
  DocumentWriter document(large, false);
  std::string bytes(document.ComputeSize(), '\0');
  ByteWriter out(bytes.data(), bytes.size());
  document.Write(&out);
  const StringRef message = std::exchange(forged, StringRef(bytes));
  plant(keys.EncodeTopicMetaKey("t", false), messages);
  forged = message;
  std::vector<ListedTopic> topics;
  for (const char* const topic : {"orders", "payments"}) {
    for (const int64_t seq : {int64_t{1}, sent_["t/0"], int64_t{1} << 40}) {
      plant(keys.EncodeMsgKey("t", 0, 1, seq, false), cursors);
    }
    Assign();
    Expect(3);
    // No tablet begins behind the last message, even if there are such rows.
    const StringRef ahead = keys.EncodeMsgKey("t", 0, 1, 1000, false);
    EXPECT_EQ(cluster_->Order("split " + path_ + " " + std::string(ahead.view()))[0], "0");
    for (int i = 0; i < 3; ++i) {  // each reply is full, so the server says where to go on
      Send("t", 0, 3, 70'000);
      Expect(3, 10'000);
    }
    std::vector<FeedOffset> wanted = {{.feed = &feeds_[0], .time = clk::WallMs() - 60'000},
                                      {.feed = &feeds_[0], .time = clk::WallMs() + 60'000}};
    EXPECT_EQ(OffsetsForTimes(Shared(&streams_), 5000, &wanted), 0);
    EXPECT_EQ(wanted[0].outOffset, 0);
    EXPECT_EQ(wanted[1].outOffset, -1);

    const size_t numTopics = topics.size() + (topics.empty() ? 1 : 0);
    plant(keys.EncodeTopicMetaKey(topic, false), messages);
    EXPECT_EQ(GetTopicsFromStream(streams_, path_, &topics), 0);
    EXPECT_EQ(topics.size(), numTopics);
    CreateTopic(topic);
    EXPECT_EQ(GetTopicsFromStream(streams_, path_, &topics), 0);
    EXPECT_EQ(topics.size(), numTopics + 1);

    plant(CursorKey(feeds_[0], 1, topic), messages);
    EXPECT_EQ(PutCursor(*Stream(), feeds_[0], 1, topic, {.offset = 1, .isAssigned = true}), 0);

    ASSERT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
    EXPECT_EQ(Stored(0), sent_["t/0"]);
    Send("t", 0, 3);
    cluster_->Order("liberties 1");
  }
  cluster_->Order("liberties 0");
}

// Other clients can commit -1.
TEST_F(CommitTest, FromTheBeginning) {
  Send("t", 0, 10);
  ASSERT_EQ(PutCursor(*Stream(), feeds_[0], 1, "g", {.offset = -1}), 0);
  config_.autoOffsetReset_ = RESET_LATEST_OFFSET;
  Assign();
  Expect(10);
  EXPECT_EQ(Committed(0), 0);
}

// A program that may not read the committed offsets gets the error, but can still seek. Once it has
// the right, partitions begin by themselves.
TEST_F(CommitTest, CursorsAreRefused) {
  Send("t", 0, 1);
  Send("t", 1, 1);
  const int fault = cluster_->Inject({.program = DBServerProgramId,
                                      .procedure = GetProc,
                                      .skip = 1,
                                      .times = -1,
                                      .status = EACCES});
  Assign();
  std::set<std::string> refused;
  EXPECT_TRUE(Eventually([&] {
    ListenerResultSet results(config_);
    EXPECT_EQ(consumer_->Poll(&results, 10), 0);
    for (const ListenerResultSetFeed* const feed : results.Reported()) {
      EXPECT_EQ(feed->error(), EACCES);
      refused.insert(NameOf(*feed->topicFeed()));
    }
    return refused.size() == 3;
  }));
  std::vector<int64_t> offsets{0};
  EXPECT_EQ(consumer_->Seek({&feeds_[0]}, &offsets), 0);
  Expect(1, 60'000, EACCES);

  // A right may be missing for long, so it asks more and more rarely.
  clk::TestTime time;
  cluster_->Log();
  for (int i = 0; i < 600; ++i) {  // five minutes
    time.Advance(500);
    usleep(3000);
    ListenerResultSet results(config_);
    EXPECT_EQ(consumer_->Poll(&results, 0), 0);
  }
  EXPECT_LT(cluster_->Requests(DBServerProgramId, GetProc).size(), 150u);
  cluster_->Heal(fault);
  time.Advance(10'000);
  Expect(1, 60'000, EACCES);
}

// A poll that waits for more messages returns those that it has when it is interrupted.
TEST_F(CommitTest, InterruptedPolls) {
  config_.fetchMinBytes_ = 1000;
  config_.fetchMaxWaitMs_ = 60'000;
  Assign();
  for (const bool isClosing : {false, true}) {
    int err = -1;
    std::thread poller([&] {
      ListenerResultSet results(config_);
      err = consumer_->Poll(&results, 60'000);
      EXPECT_EQ(results.Reported().size(), 1U);
    });
    const int64_t end = Position(0) + 1;
    Send("t", 0, 1);
    EXPECT_TRUE(Eventually([&] { return Position(0) == end; }));
    if (isClosing) {
      EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
    } else {
      EXPECT_EQ(consumer_->Wakeup(), 0);
    }
    poller.join();
    EXPECT_EQ(err, 0);
    ListenerResultSet none(config_);
    if (!isClosing) {
      EXPECT_EQ(consumer_->Poll(&none, 60'000), EINTR);
    }
  }
}

// While a server holds a commit back, the next ones of its partition wait. Then the last of them
// counts for all. Other partitions aren't held up.
TEST_F(CommitTest, InOrder) {
  Assign();
  const int held = cluster_->Inject(
      {.program = DBServerProgramId, .procedure = JsonUpdateAndGetProc, .holdMs = 60'000});
  cluster_->Log();
  const auto outcomes = std::make_shared<Outcomes>();
  for (int64_t i = 1; i <= 4; ++i) {
    // The program frees its handle right after the call.
    OndrelTopicFeed feed(path_, "t", 0, false);
    ASSERT_EQ(consumer_->CommitFeeds({&feed}, {i}, {}, false, outcomes), 0);
  }
  ASSERT_TRUE(cluster_->AwaitRequests(1, DBServerProgramId, JsonUpdateAndGetProc));
  ASSERT_EQ(consumer_->CommitFeeds({&feeds_[0], &feeds_[1]}, {5, 5}, {}, false, outcomes), 0);
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[1]}, {6}, {}, true, nullptr), 0);
  EXPECT_EQ(Stored(1), 6);
  EXPECT_EQ(outcomes->Told(), Calls{});
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = JsonUpdateAndGetProc, .status = EACCES});
  cluster_->Heal(held);
  EXPECT_TRUE(Eventually([&] { return outcomes->Told().size() == 5; }));
  EXPECT_EQ(outcomes->Told(),
            (Calls{"0: t/0=1", "13: t/0=2", "13: t/0=3", "13: t/0=4", "13: t/0=5 t/1=5"}));
  EXPECT_EQ(Stored(0), 1);
  EXPECT_EQ(cluster_->Requests(DBServerProgramId, JsonUpdateAndGetProc).size(), 4U);

  // A caller that waits does so until its own commit has ended.
  cluster_->Inject({.program = DBServerProgramId, .procedure = JsonUpdateAndGetProc, .holdMs = 50});
  ASSERT_EQ(consumer_->CommitFeeds({&feeds_[0]}, {6}, {}, false, outcomes), 0);
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0]}, {7}, {}, true, nullptr), 0);
  EXPECT_EQ(Stored(0), 7);

  // A partition that is named twice, one that doesn't exist, and an invalid offset.
  OndrelTopicFeed missing(path_, "t", 9, false);
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0], &missing, &feeds_[0], &feeds_[1]}, {8, 1, 9, 2}, {},
                                   true, nullptr),
            0);
  EXPECT_EQ(Stored(0), 9);
  EXPECT_EQ(Stored(1), 2);
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0]}, {-1}, {}, true, nullptr), EINVAL);
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = JsonUpdateAndGetProc, .status = EACCES});
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0], &feeds_[1]}, {10, 10}, {}, true, nullptr), EACCES);
  // One of them may have been committed.
  EXPECT_EQ(Committed(0) + Committed(1), Stored(0) + Stored(1));
}

// Only members with the latest assignment can write, even if the first answer is lost.
TEST_F(CommitTest, OnlyByWhoeverHasThePartition) {
  struct {
    int64_t previous, assignSeqNum;
    int err;
  } const cases[] = {{3, 5, EPERM}, {-1, 5, 0}, {1, 5, 0}, {1, 6, 0}, {-1, 5, EPERM}, {1, 6, 0}};
  int64_t offset = 0, last = -ENOMSG;
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = JsonUpdateAndGetProc,
                    .skip = 1,
                    .times = 2,
                    .reply = false,
                    .close = true});
  for (const auto& c : cases) {
    const NewCursor cursor{.offset = ++offset,
                           .previous = c.previous,
                           .assignSeqNum = c.assignSeqNum,
                           .isAssigned = true};
    EXPECT_EQ(PutCursor(*Stream(), feeds_[0], 1, "g", cursor), c.err) << offset;
    if (c.err == 0) last = offset;
    EXPECT_EQ(Stored(0), last) << offset;
  }
}

// A member notices by its commits that a partition belongs to another one. It leaves the group only
// after all commits have ended.
TEST_F(CommitTest, InAGroup) {
  for (int feed = 0; feed < 3; ++feed) Send("t", feed, 10);
  CommitAtTheEnd();
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  Expect(30);
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0]}, {5}, {}, true, nullptr), 0);
  const NewCursor others{.offset = 6, .assignSeqNum = 1 << 20};
  ASSERT_EQ(PutCursor(*Stream(), feeds_[0], 1, "g", others), 0);
  const auto outcomes = std::make_shared<Outcomes>();
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0], &feeds_[1]}, {7, 7}, {}, false, outcomes), 0);
  EXPECT_TRUE(Eventually([&] { return outcomes->Told().size() == 1; }));
  EXPECT_EQ(outcomes->Told(), Calls{"1: t/0=7 t/1=7"});
  EXPECT_EQ(consumer_->CommitAll(true, nullptr), EPERM);
  EXPECT_EQ(Committed(0), 5);
  EXPECT_EQ(Stored(0), 6);
  EXPECT_EQ(Stored(1), 10);

  Send("t", 1, 1);
  Expect(1);
  cluster_->Log();
  EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
  EXPECT_EQ(Stored(1), 11);
  std::vector<int> order;
  for (const Request& request : cluster_->Requests()) {
    const bool isCommit =
        request.program == DBServerProgramId && request.procedure == JsonUpdateAndGetProc;
    const bool isFarewell = request.program == OndrelServerProgramId &&
                            request.procedure == SubscriptionProc &&
                            request.As<SubscriptionRequest>().unsubscriptiontopics_size() > 0;
    if (isCommit || isFarewell) order.push_back(request.procedure);
  }
  EXPECT_EQ(order,
            (std::vector<int>{JsonUpdateAndGetProc, JsonUpdateAndGetProc, SubscriptionProc}));
}

// A program has set the group's position, in a topic that was changed more often than it was
// assigned to members.
TEST_F(CommitTest, InAGroupThatWasSetElsewhere) {
  Send("t", 0, 10);
  for (int i = 0; i < 5; ++i) ChangeTopic("t", [](OndrelTopicMetaEntry*) {});
  Assign();
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0]}, {4}, {}, true, nullptr), 0);
  ASSERT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
  Open();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, nullptr), 0);
  read_["t/0"] = 4;
  Expect(6);
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0]}, {10}, {}, true, nullptr), 0);
  EXPECT_EQ(Stored(0), 10);
}

TEST_F(CommitTest, TheEndCommitsWhatWasRead) {
  for (int feed = 0; feed < 2; ++feed) Send("t", feed, 10);
  CommitAtTheEnd();
  const auto finalCommit = std::make_shared<Outcomes>(), queued = std::make_shared<Outcomes>();
  consumer_ = ListenerImpl::GetListener({.config = &config_, .autoCommitCb = finalCommit});
  ASSERT_NE(consumer_, nullptr);
  ASSERT_EQ(consumer_->SubscribeFeeds({&feeds_[0], &feeds_[1], &feeds_[2]}, kReplace), 0);
  Expect(20);
  std::vector<int64_t> beginning = {0};  // otherwise its position may not be known yet
  EXPECT_EQ(consumer_->Seek({&feeds_[2]}, &beginning), 0);
  cluster_->Inject({.program = DBServerProgramId, .procedure = JsonUpdateAndGetProc, .holdMs = 50});
  for (const int64_t offset : {3, 4}) {
    EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0]}, {offset}, {}, false, queued), 0);
  }
  std::atomic<int> polled{-1};
  std::thread poller([&, consumer = consumer_->shared_from_this()] {
    ListenerResultSet results(config_);
    polled = consumer->Poll(&results, 600'000);
  });
  usleep(5000);  // usually long enough for the poll to wait
  EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(600'000), 0);
  poller.join();
  EXPECT_EQ(polled, EINVAL);
  EXPECT_EQ(queued->Told(), (Calls{"0: t/0=3", "0: t/0=4"}));
  ASSERT_EQ(finalCommit->Told().size(), 1U);
  EXPECT_EQ(finalCommit->Told().front().substr(0, 2), "0:");
  EXPECT_EQ(Stored(0), 10);
  EXPECT_EQ(Stored(1), 10);
  EXPECT_EQ(Stored(2), 0);
}

// A program that assigns its partitions anew reads nothing twice, however slow the last commit is,
// and keeps the program's metadata.
TEST_F(CommitTest, AssignedAgain) {
  Send("t", 0, 10);
  CommitAtTheEnd();
  Assign();
  Expect(10);
  const int slow = cluster_->Inject({.program = DBServerProgramId,
                                     .procedure = JsonUpdateAndGetProc,
                                     .times = -1,
                                     .holdMs = 600'000});
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[1]}, {0}, {"begin"}, false, nullptr), 0);
  ASSERT_EQ(consumer_->SubscribeFeeds({&feeds_[0], &feeds_[1]}, kReplace), 0);
  Send("t", 0, 1);
  Expect(1);
  cluster_->Heal(slow);
  EXPECT_TRUE(Eventually([&] { return Committed(1) == 0; }));
  Reopen();
  std::string metadata;
  EXPECT_EQ(Committed(1, &metadata), 0);
  EXPECT_EQ(metadata, "begin");
}

// The stream is deleted and made again while its last commits are still to be answered. The answers
// say nothing of the new stream.
TEST_F(CommitTest, StreamIsMadeAnew) {
  const auto send = [&] {
    for (const int feed : {0, 1}) Send("t", feed, 10);
  };
  send();
  Assign();
  Expect(20);
  const int slow = cluster_->Inject({.program = DBServerProgramId,
                                     .procedure = JsonUpdateAndGetProc,
                                     .times = 2,
                                     .delayMs = 600'000});
  EXPECT_EQ(
      consumer_->CommitFeeds({&feeds_[0], &feeds_[1]}, {10, 10}, {"old", "old"}, false, nullptr),
      0);
  ASSERT_TRUE(Eventually([&] { return Stored(0) == 10 && Stored(1) == 10; }));

  ASSERT_EQ(Unlink(*client_, client_->GetRootFid(), name_), 0);
  CreateStream(name_, 3);
  streams_.CloseClient();
  CreateTopic("t");
  EXPECT_EQ(std::exchange(producer_, nullptr)->Close(), 0);
  sent_.clear();
  read_.clear();
  send();
  ASSERT_EQ(consumer_->SubscribeFeeds({&feeds_[0]}, kReplace), 0);
  Expect(10);
  EXPECT_EQ(consumer_->CommitAll(false, nullptr), 0);
  ASSERT_EQ(consumer_->SubscribeFeeds({&feeds_[1]}, ListenerImpl::INCREMENTAL), 0);
  Expect(10);
  cluster_->Heal(slow);
  EXPECT_TRUE(Eventually([&] { return Stored(0) == 10; }));
  std::string metadata;
  EXPECT_EQ(Committed(0, &metadata), 10);
  EXPECT_EQ(metadata, "");
  EXPECT_EQ(Committed(1), -ENOMSG);
}

// A commit may be the first to notice it, as nobody fetches from quiet partitions.
TEST_F(CommitTest, StaleStreamsAreLookedUpAgain) {
  for (int feed = 0; feed < 3; ++feed) Send("t", feed, 1);
  Assign();
  Expect(3);
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = JsonUpdateAndGetProc,
                    .times = -1,
                    .status = ESTALE});
  cluster_->Log();
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0]}, {1}, {}, true, nullptr), ESTALE);
  EXPECT_TRUE(cluster_->AwaitRequests(1, DBServerProgramId, GetProc));
  cluster_->Heal();
}

// The last automatic commit repeats one that is under way, with the program's metadata.
TEST_F(CommitTest, TheEndKeepsMetadata) {
  Send("t", 0, 10);
  CommitAtTheEnd();
  Assign();
  Expect(10);
  cluster_->Inject({.program = DBServerProgramId, .procedure = JsonUpdateAndGetProc, .holdMs = 50});
  const auto queued = std::make_shared<Outcomes>();
  EXPECT_EQ(consumer_->CommitFeeds({&feeds_[0]}, {10}, {"ten"}, false, queued), 0);
  Reopen();
  std::string metadata;
  EXPECT_EQ(Committed(0, &metadata), 10);
  EXPECT_EQ(metadata, "ten");
}

// Other members needn't wait for the commits of one that may not commit.
TEST_F(CommitTest, TheEndWithoutTheRight) {
  Send("t", 0, 1);
  CommitAtTheEnd();
  Open();
  ASSERT_EQ(consumer_->SubscribeFeeds({&feeds_[0]}, kReplace), 0);
  Expect(1);
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = JsonUpdateAndGetProc,
                    .times = -1,
                    .status = EACCES});
  cluster_->Log();
  EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
  EXPECT_EQ(cluster_->Requests(DBServerProgramId, JsonUpdateAndGetProc).size(), 1U);
  cluster_->Heal();
}

// Callbacks for revoked partitions can still commit, and a callback can close the consumer.
TEST_F(CommitTest, CallbacksAtTheEnd) {
  config_.groupId_.clear();
  Send("t", 0, 5);
  Open();
  const auto rebalances = std::make_shared<Rebalances>();
  ASSERT_EQ(consumer_->SubscribeTopics({Topic("t")}, rebalances), 0);
  Expect(5);
  std::vector<int64_t> results;
  rebalances->onCall = [&, caller = std::this_thread::get_id()] {
    EXPECT_EQ(std::this_thread::get_id(), caller);  // it may hold locks that they need
    results = {Position(0), consumer_->CommitAll(true, nullptr), Committed(0)};
  };
  EXPECT_EQ(consumer_->Close(60'000), 0);
  EXPECT_EQ(results, (std::vector<int64_t>{5, 0, 5}));
  consumer_ = nullptr;

  config_.groupId_ = "g";
  config_.autoCommitEnabled_ = true;
  config_.autoCommitIntervalMS_ = 1;
  struct Closer : public ListenerCommitCallback {
    void OnCommitCompletion(const CommittedOffsets&, int) override {
      if (ListenerImpl* const closing = consumer.exchange(nullptr))
        result = closing->Close(600'000);
    }
    std::atomic<ListenerImpl*> consumer{nullptr};
    std::atomic<int> result{-1};
  };
  const auto closer = std::make_shared<Closer>();
  closer->consumer = ListenerImpl::GetListener({.config = &config_, .autoCommitCb = closer});
  EXPECT_TRUE(Eventually([&] { return closer.use_count() == 1; }));
  EXPECT_EQ(closer->result, 0);
}

TEST_F(CommitTest, Seeks) {
  config_.groupId_.clear();
  for (int feed = 0; feed < 3; ++feed) Send("t", feed, 10);
  Assign();
  Expect(30);
  EXPECT_EQ(consumer_->CommitAll(true, nullptr), 0);
  EXPECT_EQ(Committed(0), 10);

  OndrelTopicFeed missing(path_, "t", 9, false);
  std::vector<int64_t> offsets{0, 0};
  EXPECT_EQ(consumer_->Seek({&feeds_[0], &missing}, &offsets), ENOENT);
  EXPECT_EQ(Position(0), 10);
  EXPECT_EQ(Position(1), 10);
  int64_t offset;
  EXPECT_EQ(consumer_->QueryPosition(&missing, &offset), ENOENT);
  EXPECT_EQ(consumer_->QueryCommitted(&missing, &offset, nullptr), EINVAL);

  ASSERT_EQ(consumer_->Pause({&feeds_[0]}), 0);
  offsets = {-1, 7, kEnd};
  EXPECT_EQ(consumer_->Seek({&feeds_[0], &feeds_[1], &feeds_[2]}, &offsets), 0);
  EXPECT_EQ(offsets.back(), 10);
  EXPECT_EQ(Committed(0), -ENOMSG);
  EXPECT_EQ(Position(0), 0);
  EXPECT_EQ(Position(1), 7);
  EXPECT_EQ(Position(2), 10);
  read_ = {{"t/0", 0}, {"t/1", 7}, {"t/2", 10}};
  Expect(13);

  // If the end can't be found, the position doesn't change.
  cluster_->Inject(
      {.program = OndrelServerProgramId, .procedure = TopicFeedStatProc, .status = EACCES});
  offsets = {kEnd, 0};
  EXPECT_EQ(consumer_->Seek({&feeds_[0], &feeds_[1]}, &offsets), EACCES);
  EXPECT_EQ(offsets.front(), kEnd);
  EXPECT_EQ(Position(0), 10);
  EXPECT_EQ(Position(1), 0);
}

// If a consumer can't find out where to begin, it doesn't commit a made-up position.
TEST_F(CommitTest, SeeksBeyondABadCursor) {
  Send("t", 0, 5);
  Arena arena(ArenaDbg::TagMisc);
  Document* const row = Document::Alloc(&arena, true, false);
  row->set("cursors.c", "many");
  JsonRecord record(OndrelKeyFormat(&arena).EncodeListenerCommitOffsetKey("t", 1, 0, "g"), &arena,
                    row);
  JsonChange change{.record = &record};
  jsonCheckAndPut(&arena, Stream()->inode_.get(), {&change, 1}, false);
  ASSERT_EQ(change.err, 0);
  Assign();
  const auto poll = [&] {
    ListenerResultSet results(config_);
    EXPECT_EQ(consumer_->Poll(&results, 10), 0);
    return results.Reported().empty() ? 0 : results.Reported().front()->error();
  };
  EXPECT_TRUE(Eventually([&] { return poll() == EINVAL; }));
  EXPECT_EQ(consumer_->CommitAll(true, nullptr), 0);
  EXPECT_EQ(Stored(0), -EINVAL);
  std::vector<int64_t> offsets{3};
  EXPECT_EQ(consumer_->Seek({&feeds_[0]}, &offsets), 0);
  read_["t/0"] = 3;
  Expect(2);
  EXPECT_EQ(consumer_->CommitAll(true, nullptr), 0);
  EXPECT_EQ(Stored(0), 5);
}

}  // namespace
}  // namespace vexa::test
