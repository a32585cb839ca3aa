// Blocking and asynchronous requests to tiering gateways, and moving files to the tier, against the
// local cluster.

#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <set>
#include <thread>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/fuse/fuse_common.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_mount.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/tiers/tierops.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/gateway_procs.h"
#include "fs/proto/sorngateway.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/clienttest.h"

namespace vexa::fs {
namespace {

using namespace sorngateway;

constexpr int kGateway = SORNGatewayServerProgramId;

// Gives each test its own directory and file on the shared cluster, and a clock that skips the
// pauses between tries.
class GatewayTest : public test::ClientTest {
 protected:
  void SetUp() override {
    time_.SkipSleeps();
    path_ = std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
    file_ = MakeFile(path_);
    // Starts the record of requests anew, so that Sent() doesn't count those that made the file.
    cluster_->Log();
  }

  // Makes the missing directories first and then a file in the last one. A failure is reported by
  // the expectations, not by the result.
  static Fid MakeFile(const std::string& dir) {
    MkdirsOptions options;
    options.attr.mode = 0755;
    Fid parent;
    EXPECT_EQ(TraverseAndCreateDirs(*client_, dir, "", options, &parent, nullptr), 0);
    CreateOp op(parent, "file");
    op.attr.mode = 0644;
    EXPECT_EQ(op.Wait(*client_), 0);
    return op.inode->primaryFid();
  }
  // Counts the requests recorded since the last Log(). With procedure 0 they count whatever their
  // procedure.
  static size_t Sent(int program = kGateway, int procedure = 0) {
    return cluster_->Requests(program, procedure).size();
  }
  int FindTier(VexClient& client, VolumeTier* tier) const {
    GetTierWA get;
    get.cid = file_.cid;
    const int err = get.Wait(client);
    *tier = get.tier;
    return err;
  }

  // Sends the same request by the blocking or the asynchronous road and returns its error, so that
  // one table can test both. The asynchronous one keeps done and wa on the stack, which is why it
  // must not return before the callback has run.
  int Send(const GatewayRequest& request, bool async) {
    if (!async) return SendReqToSORNGw(*client_, request);
    struct Done {
      std::atomic<bool> yes{false};
      int err = 0;
    } done;
    SendReqToSORNGwWA wa;
    wa.request = request;
    wa.Start(
        *client_,
        [](void* arg, int err) {
          static_cast<Done*>(arg)->err = err;
          // Set after err: whoever sees that yes is true also sees the error.
          static_cast<Done*>(arg)->yes = true;
        },
        &done);
    while (!done.yes) {
      // No blocking sleep moves the clock on this road, so it is advanced by hand; a pause of 5 s
      // takes about 50 turns.
      time_.Advance(100);
      usleep(1000);  // the server needs some time, too
    }
    return done.err;
  }

  clk::TestTime time_;
  std::string path_;
  Fid file_;
};

TEST(GatewayRules, TriesAndPauses) {
  const struct {
    int rpcError, status;
    bool again;
    // The delays of three verdicts in a row on the same tries. After ENODEV as a status the first
    // new try comes at once and later ones after 5 s; after a broken connection each waits 5 s.
    int64_t delayMs[3];
  } cases[] = {
      {EPIPE, 0, true, {5000, 5000, 5000}},
      {0, ENODEV, true, {0, 5000, 5000}},
      {0, EACCES, false, {}},
      {0, 0, false, {}},
      {ErrTicketExpired, 0, false, {}},
      {EPROTO, 0, false, {}},
      {ENODEV, 0, true, {5000, 5000, 5000}},
      {EMFILE, 0, false, {}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(std::to_string(c.rpcError) + " " + std::to_string(c.status));
    GatewayTries tries;
    for (const int64_t delay : c.delayMs) {
      const GatewayVerdict verdict = JudgeGatewayReply(c.rpcError, c.status, &tries);
      EXPECT_EQ(verdict.again, c.again);
      EXPECT_EQ(verdict.error, c.rpcError ? c.rpcError : c.status);
      EXPECT_EQ(verdict.delayMs, delay);
    }
    while (tries.count < 25) JudgeGatewayReply(c.rpcError, c.status, &tries);
    // The loop before this ends only if verdicts that refuse another try raise the count as well.
    // With 25 tries counted even an error worth repeating becomes final, so a request is sent 26
    // times at most, as "moves for ever" below shows.
    EXPECT_FALSE(JudgeGatewayReply(c.rpcError, c.status, &tries).again);
  }
  // Soft tries allow two repeats, so such a request is sent three times.
  GatewayTries soft = {.soft = true};
  EXPECT_TRUE(JudgeGatewayReply(EPIPE, 0, &soft).again);
  EXPECT_TRUE(JudgeGatewayReply(EPIPE, 0, &soft).again);
  EXPECT_FALSE(JudgeGatewayReply(EPIPE, 0, &soft).again);
}

TEST_F(GatewayTest, BothRoads) {
  // Stores the piece that the request below names by the same numbers: 7, 1 and 0.
  cluster_->Order(
      "piece 7 1 0 "
      "68656c6c6f");
  VcdDataReadRequest request;
  VcdDataReadResponse reply;
  LocalVcdidMsg* const piece = request.add_lvcdids();
  piece->set_cycleid(7);
  piece->set_seqnum(1);
  piece->set_localext(0);
  char data[8];
  iovec iov = {data, sizeof data};
  const GatewayRequest call = {.fid = file_,
                               .procId = VcdDataReadProc,
                               .request = &request,
                               .reply = &reply,
                               .status = &ZuveClient::StatusOf<VcdDataReadResponse>,
                               .iov = &iov,
                               .iovlen = 1};
  const struct {
    const char* what;
    test::Fault fault;
    int expected;
    size_t sent;
    // A lower bound that follows from the rules above. Three answers of ENODEV cost 0 + 5 + 5 s,
    // hence 10000. When they never end, 26 requests have 25 pauses between them, the first of them
    // 0, which leaves 24 * 5 s = 120000.
    int64_t atLeastMs = 0;
  } cases[] = {
      {"at once", {.program = 1}, 0, 1},
      {"moved", {.program = kGateway, .status = ENODEV}, 0, 2},
      {"moves for long", {.program = kGateway, .times = 3, .status = ENODEV}, 0, 4, 10000},
      {"moves for ever", {.program = kGateway, .times = -1, .status = ENODEV}, ENODEV, 26, 120000},
      {"lost", {.program = kGateway, .reply = false, .close = true}, 0, 2, 5000},
      {"refused", {.program = kGateway, .status = EACCES}, EACCES, 1},
  };
  for (const bool async : {false, true}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(std::string(async ? "async " : "") + c.what);
      cluster_->Log();
      const int fault = cluster_->Inject(c.fault);
      // Zeroes end the string after five bytes, and the data of the last case can't pass for that
      // of this one.
      memset(data, 0, sizeof data);
      const int64_t start = clk::MonoMs();
      EXPECT_EQ(Send(call, async), c.expected);
      EXPECT_GE(clk::MonoMs() - start, c.atLeastMs);
      EXPECT_EQ(Sent(), c.sent);
      // A request that fails in the end must leave the buffer untouched.
      EXPECT_STREQ(data, c.expected == 0 ? "hello" : "");
      cluster_->Heal(fault);
    }
  }
}

TEST_F(GatewayTest, FindingTheGateway) {
  // A new instance shares no remembered tier with client_, so its look-ups can be counted from
  // zero.
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  ASSERT_NE(other, nullptr);
  VolumeTier tier;
  EXPECT_FALSE(TryGetVolumeTier(*other, file_, &tier));

  // The cluster has no gateway at first, and has one later.
  cluster_->Stop("gw0");
  EXPECT_EQ(FindTier(*other, &tier), EAGAIN);
  EXPECT_EQ(Sent(ZuveProgramId, zuve::VolumeTierGatewayProc), 4u);
  cluster_->Start("gw0");

  // Many threads need it, but only one asks.
  zuve::VolumeTierGatewayResponse coded;
  coded.set_isectier(true);
  coded.set_ecstripedepthmb(4);
  cluster_->Log();
  // The answer is held back for 50 ms so that the other threads arrive while the first question is
  // still open. Without the delay they could find the tier already remembered, and the test would
  // prove less.
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::VolumeTierGatewayProc,
                    .delayMs = 50,
                    .merge = coded.SerializeAsString()});
  std::vector<std::thread> threads;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&] {
      VolumeTier found;
      EXPECT_EQ(FindTier(*other, &found), 0);
      EXPECT_TRUE(found.isECTier);
      // The answer gives the size in megabytes, the tier in bytes: 4 becomes 4 << 20 = 4194304.
      EXPECT_EQ(found.ecStripeletSize, 4u << 20);
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(Sent(ZuveProgramId, zuve::VolumeTierGatewayProc), 1u);
  EXPECT_TRUE(TryGetVolumeTier(*other, file_, &tier));

  // Only the master knows all gateways, and other requests have moved on to another node.
  zuve::ClusterInfoResponse info;
  EXPECT_EQ(GetClusterInfo(*other, true, &info), 0);
  // The last node asked is the one that answered, as nodes that aren't the master may have been
  // tried before it.
  const std::string master = cluster_->Requests(ZuveProgramId, zuve::ClusterInfoProc).back().server;
  cluster_->Inject({.server = master,
                    .program = ZuveProgramId,
                    .procedure = zuve::GetZkConnectStringProc,
                    .status = ESRCH});
  // The result doesn't matter: the ESRCH makes the client go on to another node, so that the
  // look-up of gateways can't reach the master by chance.
  GetZkConnectString(*other);
  cluster_->Log();
  std::vector<GatewayInfo> gateways;
  EXPECT_EQ(GetSornGatewayInfo(*other, file_.cid, &gateways), 0);
  EXPECT_EQ(cluster_->Requests(ZuveProgramId, zuve::ContainerLookupProc).back().server, master);
  ASSERT_EQ(gateways.size(), 2u);  // of each replica's server
  EXPECT_EQ(GetBindingToSornGw(*other, gateways[0])[0], tier.gateway);
  ReleaseClient(other, WhenUnused::kPurge);
}

// Data of a tier can also be read without a gateway, so the tier is remembered.
TEST_F(GatewayTest, TierWithoutAGateway) {
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  ASSERT_NE(other, nullptr);
  int err = 0;
  zuve::VolumeTierGatewayResponse none;
  none.set_status(0);
  // The id must be that of the file's volume, since an answer for another volume is turned down,
  // as TierOperations shows.
  none.set_volumeid(static_cast<int32_t>(other->cidCache().GetVolIdForCid(file_.cid, &err)));
  none.set_isectier(true);
  none.set_ecstripedepthmb(4);
  cluster_->Log();
  // The two answers without a gateway go to the first FindTier and the first read(). The second
  // FindTier is served from memory; the second read() asks a third time and gets the cluster's own
  // answer, which makes the 3 look-ups at the end.
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::VolumeTierGatewayProc,
                    .times = 2,
                    .body = none.SerializeAsString()});
  for (int i = 0; i < 2; ++i) {
    VolumeTier tier;
    EXPECT_EQ(FindTier(*other, &tier), 0);
    EXPECT_EQ(tier.gateway, nullptr);
    EXPECT_EQ(tier.ecStripeletSize, 4u << 20);
  }
  EXPECT_EQ(Sent(ZuveProgramId, zuve::VolumeTierGatewayProc), 1u);

  // Only who needs a gateway asks again.
  VcdDataReadRequest request;
  VcdDataReadResponse reply;
  request.add_lvcdids()->set_cycleid(7);
  const auto read = [&] {
    return SendReqToSORNGw(*other, file_, VcdDataReadProc, request, &reply);
  };
  EXPECT_EQ(read(), EINVAL);
  EXPECT_EQ(Sent(), 0u);
  EXPECT_NE(read(), EINVAL);
  EXPECT_EQ(Sent(), 1u);
  EXPECT_EQ(Sent(ZuveProgramId, zuve::VolumeTierGatewayProc), 3u);
  ReleaseClient(other, WhenUnused::kPurge);
}

// The library in a gateway learns of the other gateways with each container.
TEST_F(GatewayTest, InsideAGateway) {
  const auto lookups = [] {
    std::vector<zuve::ContainerLookupRequest> requests;
    for (const test::Request& r : cluster_->Requests(ZuveProgramId, zuve::ContainerLookupProc)) {
      requests.push_back(r.As<zuve::ContainerLookupRequest>());
    }
    return requests;
  };
  for (const bool isGateway : {false, true}) {
    VexClient* const client =
        connectCluster("local", {.newInstance = true, .isSornGateway = isGateway}, nullptr);
    ASSERT_NE(client, nullptr);
    CidCache& cidCache = client->cidCache();
    // Without this GetBinding() could answer from the cache and send no look-up to examine.
    cidCache.RemoveEntryForCid(file_.cid);
    cluster_->Log();
    EXPECT_TRUE(cidCache.GetBinding(file_.cid, false));
    ASSERT_EQ(lookups().size(), 1u);
    EXPECT_EQ(lookups()[0].needsorngwinfo(), isGateway);

    std::vector<GatewayInfo> gateways;
    // client_ asks here, not the client under test, which must not learn of the gateways this way.
    ASSERT_EQ(GetSornGatewayInfo(*client_, file_.cid, &gateways), 0);
    cluster_->Log();
    const int64_t id = gateways.at(0).gatewayid();
    for (int i = 0; i < 2; ++i) {
      const ServerChoice gateway = cidCache.GetSornGwBinding(file_.cid, id);
      EXPECT_EQ(gateway.binding, GetBindingToSornGw(*client, gateways[0])[0]);
    }
    // Two calls cost an ordinary client one look-up, as the second uses what the first learnt. A
    // gateway got the list with the container above and needs none.
    EXPECT_EQ(lookups().size(), isGateway ? 0u : 1u);  // it is remembered
    // An unknown gateway is no error, only a missing binding; container 0 is refused with EINVAL.
    const ServerChoice none = cidCache.GetSornGwBinding(file_.cid, id + 1000);
    EXPECT_EQ(none.binding, nullptr);
    EXPECT_EQ(none.err, 0);
    EXPECT_EQ(cidCache.GetSornGwBinding(0, id).err, EINVAL);
    ReleaseClient(client, WhenUnused::kPurge);
  }

  // Heartbeats keep to their interval.
  const auto slept = [] {  // requests may take any time
    return std::chrono::nanoseconds(clk::MonoNs()) -
           std::chrono::steady_clock::now().time_since_epoch();
  };
  client_->mountMode().Set(true);
  for (const int procedure : {zuve::FileServerHeartbeatProc, zuve::ClusterInfoProc}) {
    cluster_->Inject(
        {.program = ZuveProgramId, .procedure = procedure, .times = 4, .status = ESRCH});
    zuve::ClusterInfoRequest request;
    zuve::ClusterInfoResponse reply;
    const auto before = slept();
    SORNGwSendReqToZUVE(*client_, static_cast<uint16_t>(procedure), request, &reply, true);
    const std::chrono::duration<double> seconds = slept() - before;
    // Four answers of ESRCH cause four pauses: 1 s each for a heartbeat, together 4, while for the
    // other request they grow by a second each, together 10.
    EXPECT_NEAR(seconds.count(), procedure == zuve::FileServerHeartbeatProc ? 4 : 1 + 2 + 3 + 4, 1);
    cluster_->Heal();
  }
}

// ---- Moving files

TEST_F(GatewayTest, JobStates) {
  // The gateway goes on with its own answer once `times` is used up, so "awaited" sends 3 requests
  // that are told of the queue and a fourth that succeeds. Without blocking the first answer
  // already decides the result.
  const struct {
    const char* what;
    FileTransferStatus state;  // what the gateway answers instead of success,
    int times;                 // so often
    bool blocking;
    zuve::FileTierOpStatus expected;
    size_t sent;
    const char* message;
  } cases[] = {
      {"done", FILE_TRANSFER_SUCCESS, 1, false, zuve::FTOS_SUCCESS, 1, "File offload completed."},
      {"done already", FILE_TRANSFER_SUCCESS, 1, true, zuve::FTOS_SUCCESS, 1,
       "File offload completed."},
      {"queued", FILE_QUEUED, 1, false, zuve::FTOS_REQ_QUEUED, 1, "File transfer request queued."},
      {"awaited", FILE_QUEUED, 3, true, zuve::FTOS_SUCCESS, 4, "File offload completed."},
      {"too long", FILE_TRANSFER_IN_PROGRESS, -1, true, zuve::OP_TIMEOUT, 722,
       "Gateway taking too long."},
      {"starting", FILE_GW_NOT_READY, 2, true, zuve::FTOS_SUCCESS, 3, "File offload completed."},
      {"starting for ever", FILE_GW_NOT_READY, -1, true, zuve::OP_FAIL, 22,
       "Gateway busy.  Please retry after some time."},
      {"starting, told", FILE_GW_NOT_READY, 1, false, zuve::OP_FAIL, 1,
       "Gateway busy.  Please retry after some time."},
      {"full", FILE_MAX_PENDING_REACHED, 1, true, zuve::OP_FAIL, 1,
       "Gateway busy.  Please retry after some time."},
      {"elsewhere", FILE_VOL_NOT_ASSIGNED, 1, true, zuve::NO_GATEWAY, 1,
       "Lost connection to gateway."},
      {"refused", FILE_PERMISSION_DENIED, 1, true, zuve::FTOS_EPERM, 1,
       "File transfer request permission denied."},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    FileTransferResponse instead;
    instead.set_transferstatus(c.state);
    cluster_->Log();
    const int fault = cluster_->Inject(
        {.program = kGateway, .times = c.times, .merge = instead.SerializeAsString()});
    const TierOpResult result = TierOp(
        *client_, {.path = path_ + "/file", .op = zuve::FILE_OFFLOAD, .blocking = c.blocking});
    EXPECT_EQ(result.status, c.expected);
    EXPECT_EQ(result.message, c.message);
    EXPECT_EQ(Sent(), c.sent);
    cluster_->Heal(fault);
  }
}

TEST_F(GatewayTest, TierOperations) {
  const std::string path = path_ + "/file";
  const TierOpResult recall = TierOp(*client_, {.path = path, .op = zuve::FILE_RECALL});
  EXPECT_EQ(recall.status, zuve::FTOS_SUCCESS);
  EXPECT_TRUE(recall.hasJobState);
  EXPECT_EQ(recall.opcode, zuve::FILE_RECALL);
  EXPECT_EQ(recall.completedFids, 1);
  EXPECT_EQ(recall.gateway, "[127.0.0.1]:" + std::to_string(cluster_->Port("gw0")));
  ASSERT_NE(recall.job.uniq, 0);
  const auto status = [&](const TierJobId& job) {
    return TierOp(*client_, {.path = path, .op = zuve::FILE_TIEROP_STATUS, .job = job}).status;
  };
  EXPECT_EQ(status(recall.job), zuve::FTOS_SUCCESS);
  EXPECT_EQ(status({.uniq = 1 << 20}), zuve::FTOS_JOB_NOT_AVAILABLE);
  // These are the recall and the two questions about a job, so sent[1] is the question about the
  // recall.
  const auto sent = cluster_->Requests(kGateway, FileTransferProc);
  ASSERT_EQ(sent.size(), 3u);
  const auto asked = sent[1].As<FileTransferRequest>();
  EXPECT_EQ(Fid(asked.primaryfid()), file_);
  // The job is named after the file: its cid and cinum fill the first two words.
  EXPECT_EQ(asked.ftid().shahash(0), file_.cid);
  EXPECT_EQ(asked.ftid().shahash(1), file_.cinum);

  EXPECT_EQ(TierOp(*client_, {.path = path_, .op = zuve::FILE_OFFLOAD}).message,
            "Operation supported on regular files only");
  EXPECT_EQ(TierOp(*client_, {.path = path + "x", .op = zuve::FILE_OFFLOAD}).status,
            zuve::INVALID_FILE);

  // No gateway for the volume; another volume than the one asked for; no state; no gateway at all.
  zuve::VolumeTierGatewayResponse answer;
  // As a body this is the whole reply and says nothing of a volume. Merged into the real reply
  // further down, it changes just the volume id.
  answer.set_status(0);
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::VolumeTierGatewayProc,
                    .body = answer.SerializeAsString()});
  EXPECT_EQ(TierOp(*client_, {.path = path, .op = zuve::FILE_OFFLOAD}).message,
            "Volume is not a tiered volume.");
  answer.set_volumeid(4711);
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::VolumeTierGatewayProc,
                    .merge = answer.SerializeAsString()});
  EXPECT_EQ(TierOp(*client_, {.path = path, .op = zuve::FILE_OFFLOAD}).status, zuve::NO_GATEWAY);
  cluster_->Inject({.program = kGateway, .body = std::string()});
  EXPECT_EQ(TierOp(*client_, {.path = path, .op = zuve::FILE_OFFLOAD}).message,
            "Error with file transfer (code : 22)\n");
  cluster_->Stop("gw0");
  EXPECT_EQ(TierOp(*client_, {.path = path, .op = zuve::FILE_OFFLOAD}).message,
            "Unable to determine gateway info.");
  // The cluster is shared, so the next test needs the gateway back.
  cluster_->Start("gw0");
}

TEST_F(GatewayTest, CommandsOfAMount) {
  hdfs_internal fs = {.clnt = client_, .type = FUSE};
  FuseFid fid = FuseFidOf(file_);
  const struct {
    const char* command;
    FileTransferStatus state;  // what the gateway answers; 0: its own answer
    int expected;
    FidTransferOp op;
  } cases[] = {
      {"offload", {}, 0, OFFLOAD},
      {"recall", {}, 0, RECALL},
      {"tierjobabort", {}, ENOENT, ABORT},
      {"tierjobstatus", {}, ENOENT, STATUS},
      {"offload", FILE_QUEUED, EEXIST, OFFLOAD},
      {"tierjobstatus", FILE_TRANSFER_IN_PROGRESS, EEXIST, STATUS},
      {"tierjobabort", FILE_ABORT_IN_PROGRESS, EIO, ABORT},
      {"offload", sorngateway::FILE_EMPTY, 0, OFFLOAD},
      {"recall", FILE_PERMISSION_DENIED, EPERM, RECALL},
  };
  std::string path = path_ + "/file";
  for (const auto& c : cases) {
    SCOPED_TRACE(std::string(c.command) + " " + std::to_string(c.state));
    cluster_->Log();
    FileTransferResponse instead;
    // With no state set the merge changes nothing, and the gateway's own answer comes through, for
    // instance ENOENT when there is no job to abort.
    if (c.state) instead.set_transferstatus(c.state);
    const int fault = cluster_->Inject({.program = kGateway, .merge = instead.SerializeAsString()});
    std::string command = c.command;
    EXPECT_EQ(tierop_ll(&fs, &fid, path.data(), command.data()), c.expected);
    const auto sent = cluster_->Requests(kGateway, FileTransferProc);
    // One request even when the job is only queued: a command doesn't wait, it turns the state
    // into an errno, such as EEXIST for a job that is queued or in progress.
    ASSERT_EQ(sent.size(), 1u);
    const auto request = sent[0].As<FileTransferRequest>();
    EXPECT_EQ(request.opcode(), c.op);
    EXPECT_EQ(request.filepath(), path);
    EXPECT_EQ(Fid(request.primaryfid()), file_);
    EXPECT_FALSE(request.isblockingreq());
    cluster_->Heal(fault);
  }

  cluster_->Log();
  std::string command = "Offload";
  EXPECT_EQ(tierop_ll(&fs, &fid, path.data(), command.data()), EINVAL);
  command = "offload";
  // With another uniq the fid no longer names the file, so the command is refused before anything
  // is sent.
  ++fid.uniq;
  EXPECT_EQ(tierop_ll(&fs, &fid, path.data(), command.data()), ESTALE);
  EXPECT_EQ(Sent(), 0u);
  // No command may leave an inode behind in the client's table.
  EXPECT_EQ(client_->itab().NumInodes(), 0u);
}

// Each operation has its own volume, job and patience.
TEST_F(GatewayTest, TwoVolumesAtOnce) {
  cluster_->Order("volume tiered 1");
  MkdirsOptions options;
  options.attr.mode = 0755;
  Fid dir;
  ASSERT_EQ(TraverseAndCreateDirs(*client_, path_, "", options, &dir, nullptr), 0);
  ASSERT_EQ(MountVolume(*client_, {.parent = dir, .name = "tiered", .volName = "tiered"}), 0);
  const Fid files[] = {file_, MakeFile(path_ + "/tiered")};
  // With one container for both files a mix-up could not be seen at the end.
  ASSERT_NE(files[0].cid, files[1].cid);
  FileTransferResponse queued;
  queued.set_transferstatus(FILE_QUEUED);
  cluster_->Log();
  // Every second request is told that its job is queued, up to 30 times, so blocking operations
  // have to ask again while the other thread does the same for its volume.
  cluster_->Inject(
      {.program = kGateway, .every = 2, .times = 30, .merge = queued.SerializeAsString()});
  std::vector<std::thread> threads;
  for (const bool isTiered : {false, true}) {
    threads.emplace_back([path = path_ + (isTiered ? "/tiered/file" : "/file"),
                          fid = FuseFidOf(files[isTiered])]() mutable {
      hdfs_internal fs = {.clnt = client_, .type = FUSE};
      char command[] = "offload";
      for (int i = 0; i < 10; ++i) {
        const TierOpResult result =
            TierOp(*client_, {.path = path, .op = zuve::FILE_OFFLOAD, .blocking = true});
        EXPECT_EQ(result.status, zuve::FTOS_SUCCESS) << result.message;
        const int err =
            tierop_async_ll(&fs, &fid, path.data(), command, nullptr, nullptr, nullptr, nullptr);
        // EEXIST only says that the job is queued, which depends on whose request happens to be
        // the second one.
        EXPECT_TRUE(err == 0 || err == EEXIST) << err;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // A request with the volume of one file and the container of the other would add a third pair.
  std::set<std::pair<uint32_t, uint32_t>> volumes;  // with their containers
  for (const test::Request& request : cluster_->Requests(kGateway)) {
    const auto sent = request.As<FileTransferRequest>();
    volumes.emplace(sent.volid(), sent.primaryfid().cid());
    if (!sent.has_ftid()) continue;
    EXPECT_EQ(sent.ftid().shahash(0), sent.primaryfid().cid());
  }
  EXPECT_EQ(volumes.size(), 2u);
}

}  // namespace
}  // namespace vexa::fs
