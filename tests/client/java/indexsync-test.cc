// Waiting until the indexes have what was put into ranges of keys, while tablets split.
#include "fs/client/fileclient/cc/java/indexsync.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/common/clock.h"
#include "tests/support/eventually.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

using test::Eventually;
using Tracker = VexaJniIndexSyncStateTracker;

// The tests stage what a tablet server says about its index and watch how the tracker takes it.
// Answer puts a made-up reply in front of the servers, and Ranges reads back from the cluster's
// log which key ranges were asked about. In between, a test builds a tracker, calls init with its
// ranges and then polls checkIndexState, whose result is an error number and whose flag says
// whether the indexes have caught up.
class IndexSyncTest : public test::TableTest {
 protected:
  // The status goes into the body of the reply, so the call itself succeeds and the tracker has to
  // look inside. With the default of -1 the answer stays in force until Heal.
  void Answer(int status, int64_t timestamp, int times = -1) {
    TabletBucketReplTimeResponse reply;
    reply.set_status(status);
    reply.set_timestamp(timestamp);
    cluster_->Inject({.program = DBServerProgramId,
                      .procedure = TabletBucketReplTimeRequestProc,
                      .times = times,
                      .body = reply.SerializeAsString()});
  }
  // "start-end" of all requests since the last Log.
  std::string Ranges() {
    std::vector<std::string> ranges;
    for (const auto& sent :
         cluster_->Requests(DBServerProgramId, TabletBucketReplTimeRequestProc)) {
      const auto request = sent.As<TabletBucketReplTimeRequest>();
      ranges.push_back(request.startkey() + "-" + request.endkey());
    }
    // Tablets are asked independently, so the order of the log says nothing. Duplicates stay in,
    // so a tablet asked twice would show.
    std::sort(ranges.begin(), ranges.end());
    std::string all;
    // A space follows each range, the last one too, and an open end leaves nothing after the dash:
    // "h- ".
    for (const std::string& range : ranges) all += range + " ";
    return all;
  }
};

TEST_F(IndexSyncTest, OneTrackerForEachTabletOfAllRanges) {
  const InodeRef table = Create({"d", "h"});
  // With splits at d and h, ranges that meet in one tablet are joined there. The ranges i to the
  // end and e-k give e-h for the middle tablet and h- for the last, since e-k enters that one at
  // h, before i. An empty range such as x-x is still asked about.
  const struct {
    std::vector<Tracker::KeyRange> ranges;
    const char* asked;
  } cases[] = {
      {{{"a", "c"}, {"b", "bb"}}, "a-c "},  // the second one ends sooner
      {{{"a", ""}}, "a-d d-h h- "},
      {{{"i", ""}, {"e", "k"}}, "e-h h- "},
      {{{"c", "e"}, {"c", "d"}, {"x", "x"}}, "c-d d-e x-x "},
  };
  for (const auto& c : cases) {
    // Starts the log afresh, so that Ranges has the requests of this case alone.
    cluster_->Log();
    Tracker tracker(table.get(), INT64_MAX);
    ASSERT_EQ(tracker.init(c.ranges), 0);
    bool synced = false;
    int64_t waitMs = 0;
    // An error ends the wait as well, so a tracker that has failed doesn't use up the whole time.
    EXPECT_TRUE(Eventually([&] { return tracker.checkIndexState(&synced, &waitMs) || synced; }));
    EXPECT_EQ(waitMs, INT64_MAX);
    EXPECT_EQ(Ranges(), c.asked);
  }
}

TEST_F(IndexSyncTest, GoesOnWhenATabletHasSplit) {
  const InodeRef table = Create();
  bool synced = false;
  int64_t waitMs = 0;
  // A reply with timestamp 0 is behind the 1000 that the tracker waits for, so it can't be synced
  // yet.
  Answer(0, 0);
  clk::TestTime time;
  Tracker tracker(table.get(), 1000);
  ASSERT_EQ(tracker.init({{"a", "z"}}), 0);
  // The tracker has to have asked about the whole tablet before the split, or it might find the
  // two halves from the start.
  EXPECT_TRUE(cluster_->AwaitRequests(1, DBServerProgramId, TabletBucketReplTimeRequestProc));
  EXPECT_EQ(tracker.checkIndexState(&synced, &waitMs), 0);
  EXPECT_FALSE(synced);

  cluster_->Order("split " + path_ + " m");
  cluster_->Heal();
  // Just one ERANGE: the next request for a-z learns that the tablet has changed, and later ones
  // reach the real server.
  Answer(ERANGE, 0, 1);
  cluster_->Log();
  EXPECT_TRUE(Eventually([&] {
    // The tracker pauses before it asks again, and the test clock has to be moved past that pause.
    time.Advance(200);
    EXPECT_EQ(tracker.checkIndexState(&synced, &waitMs), 0);
    return synced;
  }));
  // The old range a-z gets the ERANGE, then each half is asked about by itself. Sorting puts a-z
  // between them.
  EXPECT_EQ(Ranges(), "a-m a-z m-z ");
}

// A tablet is said to have changed, but is found again just as it was.
TEST_F(IndexSyncTest, AsksMoreAndMoreSeldom) {
  const InodeRef table = Create();
  bool synced = false;
  int64_t waitMs = 0;
  Answer(ERANGE, 0);
  {
    clk::TestTime time;
    const int64_t beganMs = clk::MonoMs();
    Tracker tracker(table.get(), 1000);
    ASSERT_EQ(tracker.init({{"a", "z"}}), 0);
    EXPECT_TRUE(Eventually([&] {
      // Small steps keep the measured time close to the pauses themselves. A big step could cover
      // several of them at once.
      time.Advance(10);
      return Requests(TabletBucketReplTimeRequestProc) >= 4;
    }));
    // Four requests have three pauses between them, of at least 100, 200 and 300 ms, so 600 ms in
    // all.
    EXPECT_GE(clk::MonoMs() - beganMs, 100 + 200 + 300);
    EXPECT_EQ(tracker.checkIndexState(&synced, &waitMs), 0);
    EXPECT_FALSE(synced);
  }
  cluster_->Heal();
  Answer(ESTALE, 0);
  Tracker tracker(table.get(), 1000);
  ASSERT_EQ(tracker.init({{"a", "z"}}), 0);
  EXPECT_TRUE(Eventually([&] { return tracker.checkIndexState(&synced, &waitMs) != 0; }));
  // ERANGE is tried again, but ESTALE ends the tracker, and the error is still there on a second
  // call.
  EXPECT_EQ(tracker.checkIndexState(&synced, &waitMs), ESTALE);
}

TEST_F(IndexSyncTest, OutlivesTableAndClientOfItsProgram) {
  Create();
  Answer(0, 0);
  // A client of its own can be purged without touching the one that the fixture uses.
  VexClient* const client = connectCluster("local", {.newInstance = true}, nullptr);
  int err = 0;
  InodeRef table = OpenTable(*client, path_, nullptr, &err);
  ASSERT_TRUE(table);
  Tracker tracker(table.get(), 1000);
  ASSERT_EQ(tracker.init({{"a", "z"}}), 0);
  table.reset();
  ReleaseClient(client, WhenUnused::kPurge);
  // Begins as true, so that the false below must have been written by the tracker.
  bool synced = true;
  int64_t waitMs = 0;
  // Table and client are gone by now, so the tracker must itself hold on to what its requests
  // need.
  EXPECT_EQ(tracker.checkIndexState(&synced, &waitMs), 0);
  EXPECT_FALSE(synced);
}

// Also when the tracker is released while a server is asked, whose answer would bring new trackers.
TEST_F(IndexSyncTest, FailedLookUpsAndReleases) {
  const InodeRef table = Create();
  Answer(ERANGE, 0);
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = TabletLookupProc, .times = -1, .status = EACCES});
  bool synced = false;
  int64_t waitMs = 0;
  {
    Tracker refused(table.get(), 1000);
    // The first look up of tablets happens within init, which hands its error straight back.
    EXPECT_EQ(refused.init({{"a", "z"}}), EACCES);
  }
  cluster_->Heal();
  Answer(ERANGE, 0);
  Tracker tracker(table.get(), 1000);
  ASSERT_EQ(tracker.init({{"a", "z"}}), 0);
  // Comes only after init has succeeded. The ERANGE answers then make the tracker look up its
  // tablets again, and that failure can only be reported by checkIndexState.
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = TabletLookupProc, .times = -1, .status = EACCES});
  EXPECT_TRUE(Eventually([&] { return tracker.checkIndexState(&synced, &waitMs) != 0; }));
  EXPECT_EQ(tracker.checkIndexState(&synced, &waitMs), EACCES);

  cluster_->Heal();
  // The delay of 20 ms makes it likely that a request is still under way when the tracker goes out
  // of scope.
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = TabletBucketReplTimeRequestProc,
                    .times = -1,
                    .status = ERANGE,
                    .delayMs = 20});
  clk::TestTime time;
  for (size_t i = 0; i < 10; ++i) {
    cluster_->Log();
    Tracker released(table.get(), 1000);
    ASSERT_EQ(released.init({{"a", "z"}}), 0);
    EXPECT_TRUE(Eventually([&] {
      time.Advance(10);
      // The rounds release the tracker at different stages: after one request for i = 0, after two
      // for i = 1, after three for i = 2, then over again.
      return Requests(TabletBucketReplTimeRequestProc) > i % 3;
    }));
  }
}

}  // namespace
}  // namespace vexa::fs
