// Decisions that a producer makes without a server: which records are sent together, when they are
// sent, and what a reply means for them.
#include <gtest/gtest.h>

#include <cerrno>
#include <climits>
#include <limits>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/ondrel/cc/producer/bufferpool.h"
#include "fs/client/ondrel/cc/producer/flushbuffer.h"
#include "fs/client/ondrel/cc/producer/flushschedule.h"
#include "fs/client/ondrel/cc/producer/idempotent.h"
#include "fs/client/ondrel/cc/producer/keyhash.h"
#include "fs/common/errors.h"
#include "fs/common/ondrel/messagerow.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/support/eventually.h"

namespace vexa::test {
namespace {

using namespace fs;

OndrelTopicFeed feed("/s", "t", 0, false);

struct Record {
  // The context points back at the record inside this same object, so a Record has to stay where
  // it was built. Tests that keep several of them hold each by unique_ptr, so that a growing
  // vector moves only the pointers.
  explicit Record(int64_t timestamp, bool isExpiry = false)
      : record(&feed, {}, "v", timestamp, isExpiry) {
    *record.cbCtx() = {.record_ = &record};
  }
  ProducerRecordC record;
};

// Claims a number of headers without having any, so even INT_MAX costs no memory.
class RecordWithHeaders final : public ProducerRecordCommon {
 public:
  explicit RecordWithHeaders(int numHeaders) : numHeaders_(numHeaders) {
    *cbCtx() = {.record_ = this};
  }
  OndrelTopicFeed* topicFeed() override { return &feed; }
  std::string_view topicFullName() override { return feed.topicFullName(); }
  int32_t topicFeedID() override { return 0; }
  int64_t timestamp() override { return 1; }
  StringRef key() override { return {}; }
  StringRef value() override { return "v"; }
  int numHeaders() override { return numHeaders_; }
  void DoCallbacks(std::span<const BatchResult>, int) override {}

 private:
  const int numHeaders_;
};

TEST(ProducerRules, RecordsOfABatch) {
  constexpr int64_t kNone = ProducerRecordBatch::kNoTimestamp;
  // Times are in milliseconds, and what counts is the span between the earliest and latest in the
  // batch: 50'000 - 20'000 is just allowed, while 50'001 - 20'000 is 1 ms too much, whichever of
  // the two comes first. Records with and without a timestamp don't mix.
  const struct {
    const char* what;
    std::vector<int64_t> times;
    size_t numTaken;
  } cases[] = {
      {"30 s", {50'000, 20'000, 40'000}, 3},
      {"more, later", {20'000, 50'001, 20'000}, 1},  // after refusing a record it stays closed
      {"more, earlier", {50'001, 40'000, 20'000}, 2},
      {"none", {kNone, kNone}, 2},
      {"none, then one", {kNone, 5}, 1},
      {"one, then none", {5, kNone}, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    ProducerRecordBatch batch;
    std::vector<std::unique_ptr<Record>> records;
    size_t numTaken = 0;
    for (const int64_t time : c.times) {
      records.push_back(std::make_unique<Record>(time));
      numTaken += batch.AddRecordToBatch(records.back()->record.cbCtx(), 1);
    }
    EXPECT_EQ(numTaken, c.numTaken);
    // Three records of one byte are far from the other limits, so here only a refusal can have
    // closed the batch.
    EXPECT_EQ(batch.IsClosed(), numTaken < c.times.size());
  }

  ProducerRecordBatch many, large, expiry;
  std::vector<std::unique_ptr<Record>> records;
  for (int i = 0; i < 64; ++i) {
    EXPECT_FALSE(many.IsClosed());
    records.push_back(std::make_unique<Record>(7));
    EXPECT_TRUE(many.AddRecordToBatch(records.back()->record.cbCtx(), 1));
  }
  // The 64th record is still accepted and closes the batch at once, without waiting for a 65th to
  // be refused.
  EXPECT_TRUE(many.IsClosed());
  // No more headers than a row may have, except in a record of its own.
  ProducerRecordBatch headed, alone;
  RecordWithHeaders most(MessageRowWriter::kMostHeaders), one(1), tooMany(INT_MAX);
  EXPECT_TRUE(headed.AddRecordToBatch(most.cbCtx(), 1));
  EXPECT_FALSE(headed.AddRecordToBatch(one.cbCtx(), 1));
  EXPECT_TRUE(alone.AddRecordToBatch(tooMany.cbCtx(), 1));
  // The last two have the same timestamp and would fit by size, so the refusal of c comes from the
  // expiry record before it.
  Record a(1), b(1), last(kNone, true), c(kNone);
  // 16383 + 1 reaches 16 KiB, and the record that reaches it is still taken.
  EXPECT_TRUE(large.AddRecordToBatch(a.record.cbCtx(), 16383));
  EXPECT_FALSE(large.IsClosed());
  EXPECT_TRUE(large.AddRecordToBatch(b.record.cbCtx(), 1));
  EXPECT_TRUE(large.IsClosed());
  EXPECT_TRUE(expiry.AddRecordToBatch(last.record.cbCtx(), 1));
  EXPECT_FALSE(expiry.AddRecordToBatch(c.record.cbCtx(), 1));
}

TEST(ProducerRules, BatchesThatLeave) {
  // Ready batches leave once the closed ones hold 128 KiB: 100 + 27 isn't enough, 100 + 28 is, and
  // a further 28 stays behind because the first two already make up the amount. A forced flush
  // needs no such amount; it takes the open batch along when at most one of 20 KiB precedes it,
  // but leaves it behind three.
  const struct {
    const char* what;
    std::vector<uint32_t> full;  // KiB
    FlushKind kind;
    int64_t most;
    int numBatches;  // with the open one of 1 KiB, which is the last
  } cases[] = {
      {"too little", {100, 27}, FlushKind::kReady, 99, 0},
      {"enough", {100, 28}, FlushKind::kReady, 99, 2},
      {"more than enough", {100, 28, 28}, FlushKind::kReady, 99, 2},
      {"forced, alone", {}, FlushKind::kForced, 99, 1},
      {"forced, with another", {20}, FlushKind::kForced, 99, 2},
      {"forced, with others", {20, 20, 20}, FlushKind::kForced, 99, 3},
      {"all", {20, 20, 20}, FlushKind::kAll, 99, 4},
      {"no more numbers", {20, 20, 20}, FlushKind::kAll, 2, 2},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    // Sized up front and never grown, since next_ and plan.last point into it.
    std::vector<ProducerRecordBatch> chain(c.full.size() + 1);
    std::vector<std::unique_ptr<Record>> records;
    uint64_t ready = 0;
    for (size_t i = 0; i < chain.size(); ++i) {
      // Each size in the table is above 16 KiB, so one record closes its batch and counts as
      // ready. The 1 KiB at the end stays open and doesn't count.
      const uint32_t bytes = (i < c.full.size() ? c.full[i] : 1) << 10;
      records.push_back(std::make_unique<Record>(1));
      chain[i].AddRecordToBatch(records.back()->record.cbCtx(), bytes);
      if (chain[i].IsClosed()) ready += bytes;
      if (i > 0) chain[i - 1].next_ = &chain[i];
    }
    const FlushPlan plan = PlanFlush(&chain[0], ready, c.kind, c.most);
    EXPECT_EQ(plan.numBatches, c.numBatches);
    EXPECT_EQ(plan.last, c.numBatches ? &chain[static_cast<size_t>(c.numBatches) - 1] : nullptr);
  }
}

TEST(ProducerRules, EachBatchHasItsAnswer) {
  PutResponse reply;
  for (const int status : {0, 11, 13, 34, 0, 5, 127, 0}) {
    reply.add_row_status(status);
    // The status has been added by now, so the first row gets 100 and the fifth 500.
    reply.add_ondrelseqnum(reply.row_status_size() * 100);
    reply.add_ondreltimestamp(7);
  }
  reply.set_ondrelseqnum(7, std::numeric_limits<int64_t>::max());  // the batch's others follow it
  std::vector<BatchResult> results(10);
  // Row i of the reply answers the batch whose index is sent[i], not batch i: the fifth row
  // belongs to batch 6, which therefore gets offset 500.
  std::vector<uint32_t> sent{1, 2, 3, 4, 6, 7, 8, 9};  // the others were answered before
  int why = 0;
  ASSERT_EQ(JudgeStreamPut(reply, true, &sent, &results, &why), 0);
  // Batches 2 and 4, with statuses 11 and 34, remain to be sent again; the other six have a final
  // result, good or bad.
  EXPECT_EQ(sent, (std::vector<uint32_t>{2, 4}));
  EXPECT_EQ(why, ERANGE);
  EXPECT_EQ(results[1].offset, 100);
  EXPECT_EQ(results[1].timestamp, 7);
  EXPECT_EQ(results[3].err, EACCES);
  EXPECT_EQ(results[6].offset, 500);
  EXPECT_EQ(results[7].err, EINVAL);
  EXPECT_EQ(results[8].err, ErrTicketExpired);
  // Its row has status 0, but an offset at the very end of the range leaves no room for the
  // batch's other records, so it counts as an error.
  EXPECT_EQ(results[9].err, EINVAL);
  // Two batches are left in sent but the reply still has eight rows, so they can't be matched.
  EXPECT_EQ(JudgeStreamPut(reply, true, &sent, &results, &why), EINVAL);
}

TEST(ProducerRules, BucketsAndKeys) {
  // From 8 KiB on, the buckets fit bytes / 8192 + 3, up to 19: 131071 / 8192 is 15, which gives
  // 18, and one byte more gives 19.
  const int buckets[][2] = {{1, 0},    {1023, 0},  {1024, 1},    {2048, 2},    {8191, 3},
                            {8192, 4}, {16384, 5}, {131071, 18}, {131072, 19}, {1 << 30, 19}};
  for (const auto& [bytes, bucket] : buckets) {
    EXPECT_EQ(FlushSchedule::BucketOf(static_cast<size_t>(bytes)), bucket) << bytes;
  }
  EXPECT_EQ(CalculateTopicFeedHashFromKey("abc"), 819168619u);

  ProducerInfo info{.windowSize_ = 4};
  EXPECT_EQ(info.Room(), 4);
  info.seqNum_ = 2;
  EXPECT_EQ(info.Room(), 0);  // until the server knows the id
  // Completed out of order: 0 is still open, so there is no room until it completes too.
  info.Complete(1);
  EXPECT_EQ(info.Room(), 0);
  info.Complete(0);
  EXPECT_EQ(info.Room(), 4);
}

TEST(BufferPoolTest, FirstComeFirstServed) {
  using When = BufferPool::WhenFull;
  BufferPool pool(5000);
  // A size this small is raised to 10240, and flushes are forced from 70% of that. 4 GiB is kept
  // as it is, not cut to 32 bits.
  EXPECT_EQ(pool.MaxPoolSz(), 10240u);
  EXPECT_EQ(pool.ForceFlushThreshSz(), 7168u);
  EXPECT_EQ(BufferPool(int64_t{4} << 30).MaxPoolSz(), uint64_t{4} << 30);

  uint32_t claim = 0, none = 1;
  std::vector<uint32_t> claims;
  while (pool.GetClaimForRecord(50'000, When::kFail, &claim) == 0) claims.push_back(claim);
  // A claim is cut to 2072 bytes, however large the record. Four take 8288 of 10240, and a fifth
  // would need 10360.
  EXPECT_EQ(claims, std::vector<uint32_t>(4, 2072));
  EXPECT_EQ(pool.GetClaimForRecord(0, When::kFail, &claim), 0);
  // Even an empty record claims a byte, which makes 8289 in use.
  EXPECT_EQ(claim, 1u);

  std::atomic<bool> isServed{false};
  std::thread waiter([&] {
    uint32_t mine = 0;
    EXPECT_EQ(pool.GetClaimForRecord(2072, When::kWait, &mine), 0);
    isServed = true;
    pool.ReleaseClaim(mine);
  });
  // A small record would fit, but has to wait behind the other one.
  ASSERT_TRUE(Eventually([&] {
    if (pool.GetClaimForRecord(1, When::kFail, &none) == ENOMEM) return true;
    pool.ReleaseClaim(none);
    return false;
  }));
  EXPECT_EQ(pool.GetClaimForRecord(1, When::kExceed, &none), 0);
  EXPECT_FALSE(isServed);
  pool.ReleaseClaim(2072);
  waiter.join();
  // Three large claims, the byte of the empty record and the byte taken with kExceed; the waiter
  // returns its own.
  pool.ReleaseClaim(3 * 2072 + 2);
  EXPECT_EQ(pool.BytesUsed(), 0u);
}

}  // namespace
}  // namespace vexa::test
