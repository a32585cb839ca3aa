// Waiting until a tablet's indexes have its puts.
#include "fs/client/fileclient/cc/tables/puts/indexsynctracker.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <iterator>
#include <memory>
#include <thread>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/clock.h"
#include "fs/common/workerpool.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/support/eventually.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using test::Eventually;
using TrackerRef = std::shared_ptr<TabletSyncStateTracker>;

// Runs TabletSyncStateTracker against a test cluster whose replies about a tablet's index progress
// are scripted. Answer installs the reply, Track starts a tracker for the key range a to b with
// the fixture itself as its parent, and the tests then poll the tracker until it is done or
// aborted. A tracker counts as done once the reported time reaches the latest put it was given, so
// kNever keeps one waiting under the answers injected here. The fixture counts calls to
// reenqueueKeyRange, the parent's notice of a moved tablet.
constexpr int64_t kNever = INT64_MAX;

class IndexSyncTrackerTest : public test::TableTest, public ApiCommonIndexSyncStateTracker {
 protected:
  void SetUp() override {
    TableTest::SetUp();
    table_ = Create();
  }

  TrackerRef Track(Inode* table, int64_t maxPutTs) {
    TabletRef tablet;
    EXPECT_EQ(Table::Of(*table).tablets().GetTabletEntry("a", &tablet), 0);
    return TabletSyncStateTracker::Start(table, this, "a", "b", tablet, maxPutTs);
  }
  // From now on the indexes have what was put up to this time.
  void Answer(int64_t timestamp, test::Fault fault = {}) {
    TabletBucketReplTimeResponse reply;
    reply.set_status(0);
    reply.set_timestamp(timestamp);
    fault.program = DBServerProgramId;
    fault.procedure = TabletBucketReplTimeRequestProc;
    fault.times = -1;
    if (!fault.status) fault.body = reply.SerializeAsString();
    const int former = std::exchange(rule_, cluster_->Inject(fault));
    if (former != 0) cluster_->Heal(former);  // no request in between gets another answer
  }

  // The tracker calls this before it counts as aborted. MovedTabletsAreTheParentsAffair relies on
  // that order: it waits for IsAborted and then reads the count at once.
  void reenqueueKeyRange(TabletSyncStateTracker* tracker) override {
    EXPECT_EQ(tracker->startKey() + tracker->endKey(), "ab");
    EXPECT_FALSE(tracker->IsAborted());
    ++numMoved_;
  }

  InodeRef table_;
  std::atomic<int> numMoved_{0};
  int rule_ = 0;
};

TEST_F(IndexSyncTrackerTest, AsksUntilTheIndexesHaveAllPuts) {
  EXPECT_TRUE(Eventually([tracker = Track(table_.get(), kNever)] { return tracker->IsDone(); }));

  // The first tracker is done by now, so the requests counted below are those of the second.
  cluster_->Log();
  Answer(1'000'000);
  clk::TestTime time;
  const TrackerRef tracker = Track(table_.get(), 2'000'000);
  const int64_t pausesMs[] = {600, 1200, 2400, 4800, 5000, 5000};
  for (size_t i = 0; i < std::size(pausesMs); ++i) {
    // A slow test may only see it at a later pause.
    EXPECT_TRUE(Eventually([&] {
      const size_t asked =
          cluster_->Requests(DBServerProgramId, TabletBucketReplTimeRequestProc).size();
      // After `asked` requests the tracker is in pause number `asked`, and its estimate is half of
      // that pause: three requests give 2400 / 2 = 1200. Checking asked > i first keeps the index
      // from going below zero.
      return asked > i &&
             tracker->EstimatedWaitMs() == pausesMs[std::min(asked, std::size(pausesMs)) - 1] / 2;
    }));
    time.Advance(5000);
  }
  EXPECT_FALSE(tracker->IsDone());
  Answer(1'999'900);
  EXPECT_TRUE(Eventually([&] {
    time.Advance(200);
    // The gap is now 2,000,000 - 1,999,900 = 100, and the estimate falls to it.
    return tracker->EstimatedWaitMs() == 100;
  }));
  Answer(2'000'000);
  EXPECT_TRUE(Eventually([&] {
    time.Advance(200);
    return tracker->IsDone();
  }));
  tracker->Abort();
  EXPECT_FALSE(tracker->IsAborted());
  EXPECT_EQ(tracker->EstimatedWaitMs(), 0);
}

TEST_F(IndexSyncTrackerTest, ManyKeepNoThreadsWhileAServerIsSilent) {
  constexpr size_t kTrackers = 1000;
  cluster_->Log();
  Answer(2000, {.delayMs = 600'000});
  std::vector<TrackerRef> trackers(kTrackers);
  for (TrackerRef& tracker : trackers) tracker = Track(table_.get(), 1000);
  EXPECT_TRUE(
      cluster_->AwaitRequests(kTrackers, DBServerProgramId, TabletBucketReplTimeRequestProc));
  // One blocked thread per tracker would already make 1000.
  EXPECT_LT(WorkerPool::Threads(), 400);
  cluster_->Heal();
  EXPECT_TRUE(Eventually([&] {
    return std::all_of(trackers.begin(), trackers.end(), [](const auto& t) { return t->IsDone(); });
  }));
}

TEST_F(IndexSyncTrackerTest, MovedTabletsAreTheParentsAffair) {
  Answer(0, {.status = ERANGE});
  const TrackerRef tracker = Track(table_.get(), kNever);
  EXPECT_TRUE(Eventually([&] { return tracker->IsAborted(); }));
  EXPECT_EQ(tracker->err(), ERANGE);
  EXPECT_EQ(numMoved_, 1);
  // The cached tablet has to go too, or the next lookup of the key would find the moved one again.
  EXPECT_EQ(Table::Of(*table_).tablets().Find("a"), nullptr);
}

TEST_F(IndexSyncTrackerTest, EndsWhenSomebodyAbortsItOrTheClientCloses) {
  Answer(0);
  const TrackerRef waiting = Track(table_.get(), kNever);
  // 300 is half of the first pause of 600, so the tracker has had an answer and is waiting to ask
  // again.
  EXPECT_TRUE(Eventually([&] { return waiting->EstimatedWaitMs() >= 300; }));
  waiting->Abort();
  EXPECT_TRUE(waiting->IsAborted());

  // Abort waits while a server is asked, and the parent hears no more of the tracker.
  Answer(0, {.status = ERANGE, .delayMs = 1000});
  cluster_->Log();
  const TrackerRef asking = Track(table_.get(), kNever);
  EXPECT_TRUE(cluster_->AwaitRequests(1, DBServerProgramId, TabletBucketReplTimeRequestProc));
  std::thread other([&] { asking->Abort(); });
  asking->Abort();
  other.join();
  EXPECT_TRUE(asking->IsAborted());
  // The delayed ERANGE would otherwise have been reported as a moved tablet.
  EXPECT_EQ(numMoved_, 0);

  Answer(0);
  VexClient* const client = connectCluster("local", {.newInstance = true}, nullptr);
  int err = 0;
  InodeRef table = OpenTable(*client, path_, nullptr, &err);
  ASSERT_TRUE(table);
  const TrackerRef orphan = Track(table.get(), kNever);
  table.reset();
  ReleaseClient(client, WhenUnused::kPurge);
  EXPECT_TRUE(orphan->IsAborted());
  EXPECT_EQ(orphan->err(), ECANCELED);
}

}  // namespace
}  // namespace vexa::fs
