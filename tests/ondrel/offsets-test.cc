// Finding the offsets for times, and the ends of partitions.
#include "fs/client/ondrel/cc/offsets.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <limits>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/client/ondrel/cc/listener/listings.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/client/ondrel/cc/topiccreate.h"
#include "fs/common/arena.h"
#include "fs/common/clock.h"
#include "fs/common/ondrel/keyformat.h"
#include "tests/support/eventually.h"
#include "tests/support/streamtest.h"

namespace vexa::test {
namespace {

using namespace fs;

// Checks the search for the first message at or after a time, the search for the ends of
// partitions, and the time limits of both. Put stores real rows with chosen offsets and times,
// while AnswerMaxSeq makes up the servers' replies about ends, which have to be lined up before
// the call that needs them. kNever plays two parts: it is the time that a search reports when no
// message is new enough, and in AnswerMaxSeq it asks for a reply without an entry. The consumer
// reads partition 1 and not partition 0, so both kinds occur.
constexpr int64_t kNever = std::numeric_limits<int64_t>::max();

// A consumer that reads partition 1 of each topic.
class Consumer : public OndrelClient {
 public:
  Consumer() : OndrelClient(kConsumer, nullptr) {}
  int32_t UniqIfReading(const OndrelTopicFeed& feed) override { return feed.topicFeedID() == 1; }
};

class OffsetsTest : public StreamTest {
 protected:
  void SetUp() override {
    StreamTest::SetUp();
    CreateStream(name_, 2);
    ASSERT_EQ(streams_.Connect(nullptr, nullptr), 0);
    ASSERT_EQ(MatchOrCreateTopic(streams_, path_, "t", {}, nullptr), 0);
  }

  // A row whose messages have these times, ascending.
  void Put(int32_t feedId, int64_t seq, const std::vector<int64_t>& times) {
    Arena arena(ArenaDbg::TagOndrel);
    std::vector<DocValue*> messages;
    for (const int64_t time : times) {
      Document* const m = Document::Alloc(&arena, false, false);
      m->set("v", "x", 1);
      // A message stores how much older it is than the last one in its row, and the row carries
      // the last one's time: 1010, 1020, 1030 become 20, 10, 0 under a row time of 1030. So times
      // must not be empty and has to ascend.
      m->set("d", times.back() - time);
      messages.push_back(m->AsDocValue());
    }
    Document* const row = Document::Alloc(&arena, true, false);
    row->setArray("m", messages.data(), static_cast<int>(messages.size()));
    row->set("t", static_cast<int8_t>(CreateTime));
    JsonRecord record(OndrelKeyFormat(&arena).EncodeMsgKey("t", feedId, 1, seq, false), &arena,
                      row);
    JsonRecord* const records[] = {&record};
    const InodeRef stream = Open();
    const auto cb = [](void*, const int* errs, const int*, int) { EXPECT_EQ(errs[0], 0); };
    ASSERT_EQ(jsonPut(&arena, stream.get(), records, cb, nullptr,
                      {.userTs = {static_cast<uint64_t>(times.back()), 0}}),
              0);
    ASSERT_EQ(Table::Of(*stream).puts().FlushPutBuffers(), 0);
  }
  static void AnswerMaxSeq(int64_t maxSeq, int times = 1) {
    TopicFeedStatResponse reply;
    reply.set_status(0);
    // kNever gives a reply that succeeds but describes no partition.
    if (maxSeq != kNever) reply.add_feedinfos()->set_maxseq(maxSeq);
    cluster_->Inject({.program = OndrelServerProgramId,
                      .procedure = TopicFeedStatProc,
                      .times = times,
                      .body = reply.SerializeAsString()});
  }

  Consumer streams_;
};

// Row 7 holds offsets 7, 8 and 9. Time 1015 leads to 1020 at offset 8, an equal time counts (1030
// at 9), and partition 1 has no messages, so its answer is its end, 41 + 1 = 42.
TEST_F(OffsetsTest, TheFirstMessageThatIsntOlder) {
  Put(0, 7, {1010, 1020, 1030});
  Put(0, 10, {2000});
  OndrelTopicFeed read(path_, "t", 1, false), other(path_, "t", 0, false);
  std::vector<FeedOffset> feeds{{.feed = &other, .time = 1015},
                                {.feed = &other, .time = 1030},
                                {.feed = &other, .time = 0},
                                {.feed = &read, .time = 1}};
  AnswerMaxSeq(41);
  cluster_->Log();
  // All partitions are asked at the same time.
  const int held = cluster_->Inject(
      {.program = DBServerProgramId, .procedure = ScanProc, .times = -1, .holdMs = 600'000});
  // OffsetsForTimes blocks this thread, so another has to release the scans. If the partitions
  // were asked in turn, the first held scan would keep the fourth from being sent.
  std::thread server([&] {
    EXPECT_TRUE(cluster_->AwaitRequests(feeds.size(), DBServerProgramId, ScanProc));
    EXPECT_EQ(helpersOfAllAtOnce, 0);  // if they hang, others still get help
    cluster_->Heal(held);
  });
  EXPECT_EQ(OffsetsForTimes(Shared(&streams_), 60'000, &feeds), 0);
  server.join();
  for (const Request& request : cluster_->Requests(DBServerProgramId, ScanProc)) {
    EXPECT_EQ(request.As<ScanRequest>().maxrows(), 1);
  }
  const int64_t expected[][2] = {{8, 1020}, {9, 1030}, {7, 1010}, {42, kNever}};
  for (size_t i = 0; i < feeds.size(); ++i) {
    SCOPED_TRACE(i);
    EXPECT_EQ(feeds[i].outOffset, expected[i][0]);
    EXPECT_EQ(feeds[i].outTime, expected[i][1]);
  }

  // Rows that can't be read, as they have too many messages: after a few, it asks for many.
  for (int64_t seq = 50; seq < 80; ++seq) Put(0, seq, std::vector<int64_t>(65, 4000));
  Put(0, 80, {5000});
  cluster_->Log();
  feeds = {{.feed = &other, .time = 3000}};
  EXPECT_EQ(OffsetsForTimes(Shared(&streams_), 60'000, &feeds), 0);
  EXPECT_EQ(feeds[0].outOffset, 80);
  // One scan for each row would take 31: thirty that are skipped and the one that is found.
  EXPECT_LT(cluster_->Requests(DBServerProgramId, ScanProc).size(), 7U);

  cluster_->Inject({.program = DBServerProgramId, .procedure = ScanProc, .status = EACCES});
  feeds = {{.feed = &other, .time = 0}};
  EXPECT_EQ(OffsetsForTimes(Shared(&streams_), 20'000, &feeds), EACCES);
  EXPECT_EQ(feeds[0].err, EACCES);

  clk::TestTime time;
  time.SkipSleeps();
  OndrelTopicFeed missing(path_, "t", 2, false);
  feeds = {{.feed = &missing, .time = 0}, {.feed = &other, .time = 0}};
  // The partition that doesn't exist uses up the time limit and gets its own error, while the
  // other one still gets its offset.
  EXPECT_EQ(OffsetsForTimes(Shared(&streams_), 20'000, &feeds), ETIME);
  EXPECT_EQ(feeds[0].err, ENOENT);
  EXPECT_EQ(feeds[1].outOffset, 7);
}

TEST_F(OffsetsTest, Ends) {
  OndrelTopicFeed a(path_, "t", 0, false), b(path_, "t", 1, false), missing(path_, "t", 2, false);
  std::vector<int64_t> ends;
  // Partitions without an answer are asked again.
  AnswerMaxSeq(kNever, 2);
  // After the two empty replies, this one serves until Heal. The end is one past the last message,
  // so -1 gives 0 and 41 gives 42.
  AnswerMaxSeq(-1, -1);
  ASSERT_EQ(EndOffsetsSync(Shared(&streams_), {&a, &b}, 20'000, &ends), 0);
  EXPECT_EQ(ends, (std::vector<int64_t>{0, 0}));
  cluster_->Heal();
  AnswerMaxSeq(41, -1);
  ASSERT_EQ(EndOffsetsSync(Shared(&streams_), {&b}, 20'000, &ends), 0);
  EXPECT_EQ(ends, std::vector<int64_t>{42});
  OndrelTopicFeed nowhere("/missing", "t", 0, false);
  EXPECT_EQ(EndOffsetsSync(Shared(&streams_), {&nowhere}, 20'000, &ends), EINVAL);

  clk::TestTime time;
  time.SkipSleeps();
  EXPECT_EQ(EndOffsetsSync(Shared(&streams_), {&missing}, 1000, &ends), ETIME);
  // With no time at all the call gives up, though an answer is waiting.
  EXPECT_EQ(EndOffsetsSync(Shared(&streams_), {&a}, 0, &ends), ETIME);
}

// A hard mount waits for servers forever, but these calls don't.
TEST_F(OffsetsTest, ServersAreAway) {
  Put(0, 7, {1010});
  OndrelTopicFeed feed(path_, "t", 0, false);
  std::vector<FeedOffset> feeds{{.feed = &feed, .time = 0}};
  std::vector<int64_t> ends;
  ConsumerGroupList groups;
  // Doesn't own streams_, which is a member of the fixture. Its count of references shows below
  // when the last request has let go.
  const std::shared_ptr<OndrelClient> client(&streams_, [](OndrelClient*) {});
  const bool wasHard = client_->mountMode().IsHard();
  client_->mountMode().Set(true);
  ASSERT_EQ(OffsetsForTimes(client, 60'000, &feeds), 0);  // this opens the stream
  GetResponse away;                                       // the tablet's container isn't there
  away.add_rows()->set_row_status(ENODEV);
  // The first fault drops the connection without a reply, whatever the procedure. The second does
  // reply, and the error is only in the row.
  const Fault faults[] = {
      {.program = DBServerProgramId, .times = -1, .apply = false, .reply = false, .close = true},
      {.program = DBServerProgramId,
       .procedure = GetProc,
       .times = -1,
       .body = away.SerializeAsString(),
       .data = -4096}};
  for (const Fault& what : faults) {
    const int fault = cluster_->Inject(what);
    // Fresh entries, so that no result of an earlier pass can satisfy the checks.
    feeds = {{.feed = &feed, .time = 0}};
    EXPECT_EQ(OffsetsForTimes(client, 200, &feeds), ETIME);
    EXPECT_EQ(feeds[0].err, ETIME);
    EXPECT_EQ(EndOffsetsSync(client, {&feed}, 200, &ends), ETIME);
    if (what.close) {
      EXPECT_EQ(GetConsumerGroupListFromStream(client, path_, "", 200, &groups), ETIME);
    }
    {
      // The requests that it made end, too.
      clk::TestTime time;
      // Starts only after the calls above, whose 200 ms pass in real time.
      time.SkipSleeps();
      EXPECT_TRUE(Eventually([&] { return client.use_count() == 1; }));
    }
    cluster_->Heal(fault);
  }
  EXPECT_EQ(OffsetsForTimes(Shared(&streams_), 60'000, &feeds), 0);
  EXPECT_EQ(feeds[0].outOffset, 7);
  client_->mountMode().Set(wasHard);
}

}  // namespace
}  // namespace vexa::test
