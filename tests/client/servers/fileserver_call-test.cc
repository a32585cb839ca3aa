// Blocking and asynchronous requests to file servers, against the local cluster.

#include "fs/client/fileclient/cc/servers/fileserver_call.h"

#include <gtest/gtest.h>
#include <netinet/in.h>

#include <atomic>
#include <cerrno>
#include <deque>
#include <thread>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/common/clock.h"
#include "fs/common/stats.h"
#include "fs/common/workerpool.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcheader.h"
#include "tests/support/clienttest.h"
#include "tests/support/eventually.h"
#include "tests/support/fasttime.h"

namespace vexa::fs {
namespace {

// Asks for attributes, or changes the mode.
class AttrOp : public FileServerOp {
 public:
  AttrOp(const Fid& fid, bool update) : fid_(fid), update_(update) {}

  // Applied at the end of Prepare. It is a plain function pointer, so the lambdas given here can't
  // capture anything and reach shared state through static variables.
  void (*changeRoute)(CallRoute* route) = nullptr;
  // If not 0, Fill returns this before it touches the request or the route, which stands for an
  // operation that can't be prepared.
  int prepareErr = 0;
  // Counts calls of Finish. Retries must not add to it: a call that sends three requests still has
  // to leave 1 here.
  int finished = 0;
  bool mayBlock = false;  // on the thread that prepared it
  // Stays 0 until Finish has read a good reply, so a value other than 0 proves that the reply
  // reached the operation.
  uint32_t mode = 0;

 protected:
  // The hook has to run after Fill, because Fill assigns the whole route and would wipe out
  // whatever the hook had set. The hook runs even when Fill failed; the error is still what gets
  // returned.
  int Prepare(VexClient& client) override {
    const int err = Fill(client);
    if (changeRoute) changeRoute(&route);
    return err;
  }
  // Notes whether this thread may block before any early return, so that the note is right for
  // failed preparations too. Then it fills in the message and the route for one of the two
  // procedures, and the error of adding the credentials becomes the result.
  int Fill(VexClient& client) {
    mayBlock = AsyncTaskExecutor::MayBlockHere();
    if (prepareErr) return prepareErr;
    if (update_) {
      auto& request = Messages<SetattrRequest, SetattrResponse>();
      fid_.CopyTo(request.mutable_node());
      request.mutable_sattr()->set_mode(0755);
      request.set_needrespattrs(true);
      // Two procedures are named because a server may not know the first one. If it answers
      // ENOSYS, the call is repeated with the older one: two requests and result 0 in the table of
      // BothRoadsTreatAnswersAlike.
      route = {.procId = SetattrSUProc,
               .oldProcId = SetattrProc,
               .fid = fid_,
               .isUpdate = true,
               .name = "Setattr"};
      return client.AddCredentials(request.mutable_creds());
    }
    auto& request = Messages<GetattrRequest, GetattrResponse>();
    fid_.CopyTo(request.mutable_node());
    route = {.procId = GetattrProc, .fid = fid_, .name = "Getattr"};
    return client.AddCredentials(request.mutable_creds());
  }
  // The reply is read only without an error, since after a failure there may be no reply to read.
  // The error is passed on as it came.
  int Finish(VexClient& client, int err) override {
    ++finished;
    if (err) return err;
    mode =
        update_ ? Reply<SetattrResponse>().attr().mode() : Reply<GetattrResponse>().attr().mode();
    return 0;
  }

 private:
  const Fid fid_;
  const bool update_;
};

// The ways to make the same call: blocking in Wait, or asynchronously, started on the calling
// thread or on a queue. The tests go through them to show that the outcome doesn't depend on the
// way.
enum Road { kWaits, kFromThread, kFromQueue };

// An asynchronous call that a thread waits for.
struct AsyncCall {
  VexClient& client;
  AttrOp* const op;
  const int qid;  // the queue on which it starts; 0: the calling thread
  SyncWrapper done = {};
  // Work area for ExecuteAt. It is part of this object so that it lives as long as the call that
  // was handed to the queue.
  GlobalDispatchWA globWA = {};

  // Has the signature that ExecuteAt needs, so the same function serves as the queue's callback
  // and for a direct call. The number is not used.
  static void Begin(void* arg, int) {
    auto* const call = static_cast<AsyncCall*>(arg);
    call->op->Start(call->client, &Finished, call);
  }
  // The completion has to arrive on the queue where the call began, or on a thread outside the
  // queues if qid is 0. This is checked before the signal, because the waiting thread may return
  // from Call right after it and take the AsyncCall on its stack along.
  static void Finished(void* arg, int err) {
    auto* const call = static_cast<AsyncCall*>(arg);
    EXPECT_EQ(MyCpuQid(), call->qid);
    SyncWrapper::Signal(&call->done, err);
  }
};

// Gives the final error of the operation, whichever road it takes. The AsyncCall lies on this
// stack and is used by other threads, so the function must not return before done has been
// signalled.
int Call(VexClient& client, AttrOp* op, Road road) {
  if (road == kWaits) return op->Wait(client);
  AsyncCall call{client, op, road == kFromQueue ? GetBrennCpuQid({1, 1, 1}) : 0};
  if (road == kFromThread) {
    AsyncCall::Begin(&call, 0);
  } else {
    GlobalDispatch::ExecuteAt(call.qid, &AsyncCall::Begin, &call, 0, &call.globWA);
  }
  return call.done.Wait();
}

class FileServerCallTest : public test::ClientTest {
 protected:
  // Hard mounts are disabled before the base class sets up, and the client is then made soft
  // explicitly. With a soft mount a server that stays busy ends a call after three tries. Tests
  // that need a hard mount switch the mode on client_, which the suite shares, and have to switch
  // it back at their end.
  static void SetUpTestSuite() {
    g_clientSettings.disableHardMount = true;
    ClientTest::SetUpTestSuite();
    // There has to be a queue, and a table connection may read the setting again later on.
    clientInitParams->dbAsyncWorkThreads = 0;
    ASSERT_EQ(VexaThreadPool::InitForClient(), 0);
    clientInitParams->dbAsyncWorkThreads = 16;
    client_->mountMode().Set(false);
  }
};

// Each row is a fault, the final error and the number of requests that reach the file servers. For
// example, "busy" answers ErrServerRetry twice and the third request succeeds: 3 requests, result
// 0. With times = -1 the fault doesn't wear off, so the third try is the last one and the result
// is EAGAIN. Procedure 9999 matches none of the requests, so that row runs without a fault.
TEST_F(FileServerCallTest, BothRoadsTreatAnswersAlike) {
  const struct {
    const char* what;
    bool update;
    test::Fault fault;
    int expected;
    size_t requests;
  } cases[] = {
      {"success", false, {.procedure = 9999}, 0, 1},
      {"an error", false, {.status = ENOENT}, ENOENT, 1},
      {"old location", false, {.status = ESTALE}, 0, 2},
      {"stale file", false, {.times = 2, .status = ESTALE}, ESTALE, 2},
      {"busy", false, {.times = 2, .status = ErrServerRetry}, 0, 3},
      {"always busy", false, {.times = -1, .status = ErrServerRetry}, EAGAIN, 3},
      {"no copy there", false, {.status = ENODEV}, 0, 2},
      {"no copy anywhere", false, {.times = -1, .status = ENODEV}, EAGAIN, 3},
      {"connection lost", false, {.reply = false, .close = true}, 0, 2},
      {"no master any more", true, {.status = ESRCH}, 0, 2},
      {"connection lost", true, {.reply = false, .close = true}, 0, 2},
      {"unknown procedure", true, {.procedure = SetattrSUProc, .status = ENOSYS}, 0, 2},
  };
  test::FastTime time;
  const Fid root = client_->GetRootFid();
  for (const auto& c : cases) {
    for (const Road road : {kWaits, kFromThread, kFromQueue}) {
      SCOPED_TRACE(testing::Message() << c.what << ", update " << c.update << ", road " << road);
      // An ENOSYS answer switches this off for the whole client. Without the reset, the second
      // road of the last row would start with the old procedure and send one request instead of
      // two.
      client_->useSUProc = true;
      test::Fault fault = c.fault;
      fault.program = FileServerProgramId;
      cluster_->Inject(fault);
      // Starts the count of requests afresh, so that the sizes below belong to this call alone.
      cluster_->Log();
      AttrOp op(root, c.update);
      EXPECT_EQ(Call(*client_, &op, road), c.expected);
      EXPECT_EQ(op.finished, 1);
      EXPECT_EQ(op.mode != 0, c.expected == 0);
      EXPECT_EQ(cluster_->Requests(FileServerProgramId).size(), c.requests);
      // Faults with times = -1 would otherwise reach into the next round.
      cluster_->Heal();
    }
  }
  // The last row ends with an unknown procedure, so the client must have remembered that the newer
  // one is missing.
  EXPECT_FALSE(client_->useSUProc);
}

// What requests about tables ask for in addition.
TEST_F(FileServerCallTest, RoutesSayWhatIsAnAnswer) {
  // Static, like the flag below, because the lambdas in the table become plain function pointers
  // and can't capture local variables.
  static std::atomic<int> refreshed{0};
  static bool hasNoServer = false;
  test::FastTime time;
  const Fid root = client_->GetRootFid();
  const struct {
    const char* what;
    Fid fid;
    void (*changeRoute)(CallRoute* route);
    test::Fault fault;
    int expected;
    size_t requests;
  } cases[] = {
      {"a tablet has moved",
       root,
       [](CallRoute* r) { r->staleIsAnswer = true; },
       {.status = ESTALE},
       ESTALE,
       1},
      {"a table is sealed by now",
       root,
       [](CallRoute* r) { r->refreshTable = [](Inode*) { return ++refreshed, 0; }; },
       {.times = 2, .status = EILSEQ},
       0,
       3},
      {"... and has gone",
       root,
       [](CallRoute* r) { r->refreshTable = [](Inode*) { return ENOENT; }; },
       {.status = EILSEQ},
       EILSEQ,
       1},
      {"no such container",
       {4711, 1, 1},
       [](CallRoute* r) { r->hasNoServer = &hasNoServer; },
       {.procedure = 9999},
       ENOENT,
       0},
  };
  for (const auto& c : cases) {
    for (const Road road : {kWaits, kFromThread, kFromQueue}) {
      SCOPED_TRACE(testing::Message() << c.what << ", road " << road);
      test::Fault fault = c.fault;
      fault.program = FileServerProgramId;
      cluster_->Inject(fault);
      cluster_->Log();
      AttrOp op(c.fid, false);
      op.changeRoute = c.changeRoute;
      EXPECT_EQ(Call(*client_, &op, road), c.expected);
      EXPECT_EQ(cluster_->Requests(FileServerProgramId).size(), c.requests);
      cluster_->Heal();
    }
  }
  // The sealed table is refused twice with EILSEQ, and each refusal asks for one refresh before
  // the next request. That makes 2 for each of the 3 roads.
  EXPECT_EQ(refreshed, 2 * 3);
  EXPECT_TRUE(hasNoServer);
}

// The first request gets no reply. The test's clock moves only when it is told to, so the call
// runs on a thread of its own while this one lets the time pass.
TEST_F(FileServerCallTest, AnAnswerMayTakeTooLong) {
  clk::TestTime time;
  for (const Road road : {kWaits, kFromThread, kFromQueue}) {
    cluster_->Inject({.program = FileServerProgramId, .reply = false});
    cluster_->Log();
    std::thread caller([&] {
      AttrOp op(client_->GetRootFid(), false);
      op.changeRoute = [](CallRoute* r) { r->timeoutMs = 100'000; };
      EXPECT_EQ(Call(*client_, &op, road), 0) << "road " << road;
    });
    // The request has to be on its way before the clock moves. Otherwise the time would pass
    // before its timeout begins, and the call would then wait for a clock that stands still.
    EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, 0));
    // One second more than the timeout of 100'000 ms, so the first request is given up and the
    // second one gets the answer.
    time.Advance(101'000);
    caller.join();
    EXPECT_EQ(cluster_->Requests(FileServerProgramId).size(), 2u) << "road " << road;
  }
}

// However many requests are under way, and whatever the answer is.
TEST_F(FileServerCallTest, KnowsWhichServersAreSilent) {
  clk::TestTime time;
  CidCache& cidCache = client_->cidCache();
  const Fid root = client_->GetRootFid();
  const auto isSilent = [&] { return cidCache.HasSilentMaster(root.cid); };
  // Starts a request and waits until the server has it. The fresh log makes sure that it is this
  // request that is seen, and a request that has just begun must not make the master count as
  // silent.
  const auto ask = [&](AttrOp* op, AsyncCall* call) {
    cluster_->Log();
    op->Start(*client_, &AsyncCall::Finished, call);
    EXPECT_FALSE(isSilent());
    EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, 0));
  };
  // An error is as good a sign of life as a success, so both must give the same picture.
  for (const int status : {0, ENOENT}) {
    AttrOp first(root, true), second(root, true), third(root, true);
    // An ordinary answer first, so that the master is known and was heard from just before the
    // slow requests begin.
    EXPECT_EQ(third.Wait(*client_), 0);
    time.Advance(1);
    AsyncCall calls[] = {{*client_, &first, 0}, {*client_, &second, 0}};
    // Holds back the answers to the next two requests. The number is kept so that this fault can
    // be healed alone later.
    const int fault = cluster_->Inject(
        {.program = FileServerProgramId, .times = 2, .status = status, .delayMs = 60'000});
    ask(&first, &calls[0]);
    time.Advance(600);
    ask(&second, &calls[1]);
    // Now the first request has waited for 1200 ms and the second for 600 ms. After the first 600
    // ms the master didn't count as silent yet, as ask has checked.
    time.Advance(600);
    EXPECT_TRUE(isSilent());
    // Lets the third request through with the same status but without the delay, while the first
    // two are still held.
    cluster_->Inject({.program = FileServerProgramId, .status = status});
    EXPECT_EQ(third.Wait(*client_), status);
    // The old requests are unanswered for even longer now, but the master has answered something
    // since they began. That is what counts, so it isn't silent.
    time.Advance(2000);
    EXPECT_FALSE(isSilent());
    // Lets the held answers go; both calls must still end with the status of the fault.
    cluster_->Heal(fault);
    for (AsyncCall& call : calls) EXPECT_EQ(call.done.Wait(), status);
  }
}

// Reads that ask the master first take any copy of a mirror, which has no master.
TEST_F(FileServerCallTest, MirrorsNeedNoMaster) {
  const Fid root = client_->GetRootFid();
  CidCache& cidCache = client_->cidCache();
  for (const Road road : {kWaits, kFromThread, kFromQueue}) {
    for (const bool isMirror : {true, false}) {
      SCOPED_TRACE(testing::Message() << "road " << road << ", mirror " << isMirror);
      zuve::ContainerLookupResponse reply;
      ASSERT_EQ(cidCache.getContainerInfo({root.cid}, &reply), 0);
      zuve::ContainerInfo& info = *reply.mutable_containers(0);
      // Without a master in the entry, a read with masterFirst has to decide from the mirror flag
      // whether it may go to any copy or must look the container up again.
      info.clear_mserver();
      info.set_mirrorcontainer(isMirror);
      // Dropped first, so that the master known so far doesn't survive next to the changed entry.
      cidCache.ResetCidCacheEntry(root.cid);
      ASSERT_TRUE(cidCache.AddContainerInfo(root.cid, info, {.isMirror = true}));
      cluster_->Log();
      AttrOp op(root, false);
      op.changeRoute = [](CallRoute* r) { r->masterFirst = true; };
      EXPECT_EQ(Call(*client_, &op, road), 0);
      // If it isn't a mirror, the master has to be found.
      EXPECT_EQ(cluster_->Requests(ZuveProgramId, zuve::ContainerLookupProc).size(),
                isMirror ? 0u : 1u);
    }
  }
}

// A clock may be wrong, or a server's key. Other clients may be fine with the same server.
TEST_F(FileServerCallTest, WhoRefusesATicketHasNotFailed) {
  test::FastTime time;
  // Even a hard mount doesn't repeat a refused ticket for ever: the call ends after kHardTries
  // requests, and no server is reported to the ZUVE as failed.
  client_->mountMode().Set(true);
  for (const Road road : {kWaits, kFromThread, kFromQueue}) {
    for (const bool update : {false, true}) {
      SCOPED_TRACE(testing::Message() << "road " << road << ", update " << update);
      cluster_->Inject({.program = FileServerProgramId, .times = -1, .reject = RejectAuthFailed});
      cluster_->Log();
      AttrOp op(client_->GetRootFid(), update);
      EXPECT_EQ(Call(*client_, &op, road), ErrInvalidTicket);
      EXPECT_EQ(cluster_->Requests(FileServerProgramId).size(), size_t{kHardTries});
      EXPECT_TRUE(cluster_->Requests(ZuveProgramId, zuve::ContainerOnFileServerFailProc).empty());
      cluster_->Heal();
    }
    // Only one server refuses now. A read can go on to a server with another copy, so it succeeds.
    cluster_->Inject(
        {.server = "fs0", .program = FileServerProgramId, .times = -1, .reject = RejectAuthFailed});
    AttrOp op(client_->GetRootFid(), false);
    EXPECT_EQ(Call(*client_, &op, road), 0);  // another copy
    cluster_->Heal();
  }
  client_->mountMode().Set(false);
}

// The ZUVE refuses the same ticket while data that exists nowhere else needs a server.
TEST_F(FileServerCallTest, UnsentDataOutlastsARefusedTicket) {
  test::FastTime time;
  client_->mountMode().Set(true);
  const Fid root = client_->GetRootFid();
  // The ZUVE is needed for different questions: where the container is, or, if the master has
  // died, who takes its place. Its refusals must be outlasted in both.
  for (const bool masterDies : {false, true}) {
    SCOPED_TRACE(masterDies);
    cluster_->Order("place " + std::to_string(root.cid) + " fs0 fs1");
    client_->cidCache().ResetCidCacheEntry(root.cid);
    if (masterDies) {
      // Makes the client remember fs0 before it stops. Otherwise the call would begin with a
      // lookup, as in the other round, instead of meeting a dead master.
      EXPECT_TRUE(client_->cidCache().GetBinding(root.cid, true));
      cluster_->Stop("fs0");
    }
    // More refusals than an ordinary request would endure, since that one ends after kHardTries.
    // They still run out, so the update can succeed in the end.
    cluster_->Inject(
        {.program = ZuveProgramId, .times = 2 * kHardTries, .reject = RejectAuthFailed});
    AttrOp op(root, true);
    op.changeRoute = [](CallRoute* r) { r->hasOnlyCopy = true; };
    EXPECT_EQ(Call(*client_, &op, kFromThread), 0);
    cluster_->Heal();
    cluster_->Start("fs0");
  }
  client_->mountMode().Set(false);
  cluster_->Order("place " + std::to_string(root.cid) + " fs0 fs1");
}

// The report about the former master brings the new one.
TEST_F(FileServerCallTest, MovedMastersCostNoPause) {
  clk::TestTime time;
  time.SkipSleeps();
  time.Advance(300'000);  // earlier failures are forgotten by then
  const Fid root = client_->GetRootFid();
  client_->cidCache().ResetCidCacheEntry(root.cid);
  AttrOp first(root, true);
  EXPECT_EQ(Call(*client_, &first, kWaits), 0);
  // Taken after the first update, so that finding the master for the first time doesn't count.
  const int64_t beganMs = test::SkippedMs();
  // The first server of the list becomes the master. The second round restores the usual order for
  // the tests that follow.
  for (const char* servers : {" fs1 fs0", " fs0 fs1"}) {
    cluster_->Order("place " + std::to_string(root.cid) + servers);
    AttrOp op(root, true);
    EXPECT_EQ(Call(*client_, &op, kWaits), 0);
  }
  // The shortest random pause is 100 ms, so a single one in the two updates would break this
  // limit.
  EXPECT_LT(test::SkippedMs() - beganMs, 100);
}

// The others wait for the answer that the first one gets.
TEST_F(FileServerCallTest, ThousandsThatWaitForTheZuveNeedFewThreads) {
  constexpr int kRequests = 3000;
  constexpr int kHour = 3'600'000;
  test::FastTime time;
  const Fid root = client_->GetRootFid();
  client_->mountMode().Set(true);
  // A good answer that names the container but no server for it, as opposed to an error.
  zuve::ContainerLookupResponse nobody;
  nobody.set_status(0);
  nobody.add_containers()->set_volumeid(1);
  const struct {
    const char* what;
    test::Fault fault;
    bool masterDies;
  } cases[] = {
      {"a location", {.procedure = zuve::ContainerLookupProc, .holdMs = kHour}, false},
      {"a report", {.procedure = zuve::ContainerOnFileServerFailProc, .holdMs = kHour}, true},
      {"a new master", {.procedure = 9999}, true},
      {"a first server",
       {.procedure = zuve::ContainerLookupProc, .body = nobody.SerializeAsString()},
       false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    // Set anew for each case, because the end of the previous one raised it to 300.
    RpcBinding::timeoutSeconds_ = 30;
    test::Fault fault = c.fault;
    fault.program = ZuveProgramId;
    fault.times = -1;
    cluster_->Order("place " + std::to_string(root.cid) + " fs0 fs1");
    client_->cidCache().ResetCidCacheEntry(root.cid);
    if (c.masterDies) {
      EXPECT_TRUE(client_->cidCache().GetBinding(root.cid, true));
      // Has to come before the stop. Otherwise the other server could become master at once and
      // nobody would have to wait.
      cluster_->Order("elections 0");
      cluster_->Stop("fs0");
    }
    cluster_->Inject(fault);
    cluster_->Log();
    // A deque doesn't move its elements when it grows at the end. Operations that are under way
    // are used through their addresses, so they must stay in place.
    std::deque<AttrOp> ops;
    std::atomic<int> succeeded{0};
    for (int i = 0; i < kRequests; ++i) {
      // With a dead master these are all updates, since a read could get its answer from the other
      // copy and wouldn't wait. Otherwise reads and updates take turns.
      ops.emplace_back(root, c.masterDies || i % 2)
          .Start(
              *client_,
              [](void* arg, int err) { *static_cast<std::atomic<int>*>(arg) += err == 0; },
              &succeeded);
    }
    EXPECT_TRUE(cluster_->AwaitRequests(1, ZuveProgramId, 0));
    // Meanwhile those that don't wait for ever end.
    AttrOp soft(root, true);
    // Overrides the hard mount for this call alone, so it has to fail while thousands of others
    // wait for the same container.
    soft.changeRoute = [](CallRoute* r) { r->forceSoftMount = true; };
    EXPECT_NE(Call(*client_, &soft, kFromThread), 0);
    // In fast time, the pool starts up to 256 for thousands of short steps.
    EXPECT_LT(WorkerPool::Threads(), kRequests / 3);
    // Shows that the requests were still waiting when the threads were counted.
    EXPECT_EQ(succeeded, 0);

    RpcBinding::timeoutSeconds_ = 300;  // a slow machine needs time for all the answers
    cluster_->Heal();
    cluster_->Order("elections 1");
    EXPECT_TRUE(test::Eventually([&] { return succeeded == kRequests; })) << succeeded;
    cluster_->Start("fs0");
  }
  client_->mountMode().Set(false);
  cluster_->Order("place " + std::to_string(root.cid) + " fs0 fs1");
}

// After a restart of the whole cluster, the ZUVE may know no server for any of them yet.
TEST_F(FileServerCallTest, ManyContainersWithoutServersNeedFewThreads) {
  constexpr int kContainers = 1600;
  client_->mountMode().Set(true);
  zuve::ContainerLookupResponse nobody;
  nobody.set_status(0);
  nobody.add_containers()->set_volumeid(1);
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::ContainerLookupProc,
                    .times = -1,
                    .body = nobody.SerializeAsString()});
  cluster_->Log();
  std::deque<AttrOp> ops;
  std::atomic<int> ended{0};
  for (uint32_t i = 0; i < kContainers; ++i) {
    // Each operation has a container of its own, 50'000 to 51'599, so none can share the lookup of
    // another. That is why the ZUVE must see as many lookups as there are containers.
    ops.emplace_back(Fid{50'000 + i, 16, 2}, i % 2)
        .Start(*client_, [](void* arg, int) { ++*static_cast<std::atomic<int>*>(arg); }, &ended);
  }
  EXPECT_TRUE(cluster_->AwaitRequests(kContainers, ZuveProgramId, zuve::ContainerLookupProc));
  EXPECT_LT(WorkerPool::Threads(), kContainers / 3);
  EXPECT_EQ(ended, 0);
  cluster_->Heal();
  // Begins only after the threads have been counted. From here on it shortens the pauses of the
  // calls that still wait to ask again.
  test::FastTime time;
  EXPECT_TRUE(test::Eventually([&] { return ended == kContainers; })) << ended;
  client_->mountMode().Set(false);
}

// No call may go on waiting for ever: see ClientRegistry::DestroyUnused.
TEST_F(FileServerCallTest, CallsOfAHardMountEndWhenItBecomesSoft) {
  test::FastTime time;
  for (const Road road : {kWaits, kFromThread}) {
    client_->mountMode().Set(true);
    cluster_->Inject({.program = FileServerProgramId, .times = -1, .status = ErrServerRetry});
    cluster_->Log();
    // No call ends with -1, so it marks one that is still under way.
    std::atomic<int> result{-1};
    std::thread caller([&] {
      AttrOp op(client_->GetRootFid(), true);
      result = Call(*client_, &op, road);
    });
    // A soft mount would have given up after the third request; five show that the call goes on
    // because the mount is hard.
    EXPECT_TRUE(cluster_->AwaitRequests(5, FileServerProgramId, 0));
    EXPECT_EQ(result, -1);
    client_->mountMode().Set(false);
    EXPECT_TRUE(test::Eventually([&] { return result == EAGAIN; })) << "road " << road;
    // Healed before the join, so that the caller can end even if the expectation above has failed.
    cluster_->Heal();
    caller.join();

    client_->mountMode().Set(true);
    // Forces a lookup, which brings the call to the ZUVE that refuses its ticket. With
    // hasOnlyCopy, it would keep asking as long as the mount is hard.
    client_->cidCache().ResetCidCacheEntry(client_->GetRootFid().cid);
    cluster_->Inject({.program = ZuveProgramId, .times = -1, .reject = RejectAuthFailed});
    cluster_->Log();
    result = -1;
    caller = std::thread([&] {
      AttrOp op(client_->GetRootFid(), true);
      op.changeRoute = [](CallRoute* r) { r->hasOnlyCopy = true; };
      result = Call(*client_, &op, road);
    });
    EXPECT_TRUE(cluster_->AwaitRequests(5, ZuveProgramId, 0));
    client_->mountMode().Set(false);
    EXPECT_TRUE(test::Eventually([&] { return result == ErrInvalidTicket; })) << "road " << road;
    cluster_->Heal();
    caller.join();
  }
}

TEST_F(FileServerCallTest, NothingIsSentThatCantBePrepared) {
  cluster_->Log();
  for (const Road road : {kWaits, kFromThread, kFromQueue}) {
    AttrOp op(client_->GetRootFid(), false);
    op.prepareErr = EACCES;
    EXPECT_EQ(Call(*client_, &op, road), EACCES);
    op.prepareErr = 0;
    EXPECT_EQ(Call(*client_, &op, road), 0);  // the operation can be used again
  }
  AttrOp nowhere({4711, 1, 1}, false);
  EXPECT_EQ(Call(*client_, &nowhere, kFromQueue), ENOENT);
  // One request for each road, from the second call. Neither the failed preparations nor the
  // container without a server sent anything to a file server.
  EXPECT_EQ(cluster_->Requests(FileServerProgramId).size(), 3u);
}

// Looking up a user can take a question to another host, which a queue's thread mustn't wait for.
TEST_F(FileServerCallTest, QueuesDontLookUpUsers) {
  auto user = std::make_shared<Identity>();
  user->uid = 1;  // daemon, whose groups aren't given
  AttrOp op(client_->GetRootFid(), false);
  op.user = user;
  // Holds only as long as nobody has looked up this user before, and the rest of the test depends
  // on it.
  EXPECT_TRUE(client_->MustAskForUser(user.get()));
  // The call starts on a queue, but the preparation has to move to a thread that may block.
  EXPECT_EQ(Call(*client_, &op, kFromQueue), 0);
  EXPECT_TRUE(op.mayBlock);
  EXPECT_EQ(Call(*client_, &op, kFromQueue), 0);  // now the user is known
  EXPECT_FALSE(op.mayBlock);
}

TEST_F(FileServerCallTest, CountsRequests) {
  const ClientStats& stats = *clientStats.load();
  // The counters include the work of earlier tests, so just the differences are compared.
  const uint64_t before = stats.getattrrpcscompleted, all = stats.totalrpcscompleted;
  AttrOp op(client_->GetRootFid(), false);
  EXPECT_EQ(Call(*client_, &op, kWaits), 0);
  EXPECT_EQ(Call(*client_, &op, kFromThread), 0);
  EXPECT_EQ(stats.getattrrpcscompleted, before + 2);
  EXPECT_EQ(stats.totalrpcscompleted, all + 2);
  EXPECT_EQ(stats.fsrpcsinprogress, 0u);
}

// A client that is given its root container and the server needs no ZUVE to work there.
TEST_F(FileServerCallTest, TheRootCanBeGiven) {
  const Fid root = client_->GetRootFid();
  Server server;
  IpAddr(INADDR_LOOPBACK).toIPAddress(server.add_ips());
  server.mutable_ips(0)->set_port(cluster_->Port("fs0"));
  // Kept and put back at the end, so that a change made for the second client doesn't reach later
  // tests.
  const uint32_t lifetime = g_clientSettings.expireCidCacheInSecs;
  int err = 0;
  cluster_->Log();
  {
    // The log is already running and this client is gone before it is read, so questions to the
    // ZUVE while it starts or ends would be noticed as well.
    const std::unique_ptr<VexClient> other = VexClient::GetClient(
        {.clusterName = "local", .rootCid = root.cid, .rootCidServer = &server}, &err);
    ASSERT_EQ(err, 0);
    EXPECT_TRUE(other->mountMode().IsHard());
    AttrOp op(root, true);
    EXPECT_EQ(Call(*other, &op, kWaits), 0);
    other->mountMode().Set(false);
  }
  EXPECT_TRUE(cluster_->Requests(ZuveProgramId).empty());
  g_clientSettings.expireCidCacheInSecs = lifetime;
}

// Servers and the master ZUVE die and come back under the requests of many threads.
TEST_F(FileServerCallTest, ServersComeAndGo) {
  test::FastTime time;
  const Fid root = client_->GetRootFid();
  std::atomic<bool> stop{false};
  std::atomic<int> succeeded{0};
  std::vector<std::thread> threads;
  // As 2 and 3 have no common divisor, 16 threads cover all six pairs of operation and road.
  for (int t = 0; t < 16; ++t) {
    threads.emplace_back([&, t] {
      while (!stop) {
        AttrOp op(root, t % 2);
        const int err = Call(*client_, &op, static_cast<Road>(t % 3));
        EXPECT_TRUE(err == 0 || err == EAGAIN || err == ENODEV || err == ETIMEDOUT) << err;
        succeeded += err == 0;
      }
    });
  }
  for (const char* server : {"fs0", "zuve0", "fs1", "fs0", "zuve0", "fs1"}) {
    cluster_->Stop(server);
    // Read after the stop, so that the 200 successes have to come about without this server. The
    // deadline uses the real clock, since the test's time runs faster.
    const int before = succeeded;
    const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (succeeded < before + 200 && std::chrono::steady_clock::now() < deadline) {
      std::this_thread::yield();
    }
    EXPECT_GE(succeeded, before + 200) << "without " << server;
    // Back before the next one stops, so one server at a time is away.
    cluster_->Start(server);
  }
  stop = true;
  for (std::thread& t : threads) t.join();
  // With everything running again, a read and an update must succeed without any allowance for
  // errors.
  for (const bool update : {false, true}) {
    AttrOp op(root, update);
    EXPECT_EQ(Call(*client_, &op, kWaits), 0);
  }
}

}  // namespace
}  // namespace vexa::fs
