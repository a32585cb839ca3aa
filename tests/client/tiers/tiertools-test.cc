// What tools ask about tiers: which server gets which request, and what becomes of the answer.

#include "fs/client/fileclient/cc/tiers/tiertools.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/client/fileclient/cc/tiers/tierops.h"
#include "fs/client/fileclient/cc/tiers/tierstatus.h"
#include "fs/client/fileclient/cc/tiers/transferqueue.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/gateway_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/sorngateway.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Calls the tier tools and compares what they send and return with fixed expectations. Check
// serves calls made of a single request: it plants a reply, runs the call and then examines the
// one request on record. Where a call needs several requests or none, the test injects the replies
// itself or gives the cluster orders such as offload and recall. The suite first places kCid on
// fs1 and fs0, on which the check for the master relies. TransferQueue is tested without any
// server.
constexpr uint32_t kCid = 2053;  // whose master is fs1

class TierToolsTest : public test::ClientTest {
 protected:
  static void SetUpTestSuite() {
    ClientTest::SetUpTestSuite();
    cluster_->Order("place " + std::to_string(kCid) + " fs1 fs0");
  }
  void SetUp() override { time_.SkipSleeps(); }

  // Some server answers with `reply`; `call` has to send `request`, credentials aside, and to
  // return `result`. A procedure below 0 is a change: only the master may get it.
  template <typename Request, typename Reply>
  void Check(int program, int procedure, const std::function<void(Request*)>& fillRequest,
             const std::function<void(Reply*)>& fillReply, const std::function<std::string()>& call,
             const std::string& result) {
    SCOPED_TRACE(procedure);
    const int number = std::abs(procedure);
    Request request;
    fillRequest(&request);
    Reply reply;
    // Success is only the default: fillReply runs afterwards and may set another status.
    reply.set_status(0);
    fillReply(&reply);
    cluster_->Log();
    // The fault names no server, so the record shows which one the call chose. It lasts until
    // Heal; a needless second request is thus answered too, and then fails the count of one.
    cluster_->Inject(
        {.program = program, .procedure = number, .times = -1, .body = reply.SerializeAsString()});
    EXPECT_EQ(call(), result);
    cluster_->Heal();
    const std::vector<test::Request> sent = cluster_->Requests(program, number);
    ASSERT_EQ(sent.size(), 1u);
    if (procedure < 0) {
      EXPECT_EQ(sent[0].server, "fs1");
    }
    Request seen = sent[0].As<Request>();
    // The expected request was filled without credentials, so those sent are taken out. The
    // condition lets messages that have no such field compile.
    if constexpr (requires { seen.clear_creds(); }) seen.clear_creds();
    // Comparing the bytes also finds fields that were sent but not expected.
    EXPECT_TRUE(seen.SerializeAsString() == request.SerializeAsString());
  }

  clk::TestTime time_;
};

// Results are compared as text, errno first: ENOENT with 0 becomes "2 0".
std::string Text(int err, uint64_t value) {
  return std::to_string(err) + " " + std::to_string(value);
}

TEST_F(TierToolsTest, Stripelets) {
  // The calls below share this result. It holds two ids after each of them, so a call replaces
  // what the former one left.
  StripeletResult made;
  // The call is the argument of this lambda, so made is filled before it is read here. The 28 in
  // the results is ENOSPC: a part of the batch failed, yet the call returns 0 and leaves the
  // failure in firstFailure.
  const auto describe = [&](int err) {
    return Text(err, made.fids.size()) + " " + std::to_string(made.firstFailure);
  };
  // New stripelets belong to the caller: uid and gid are those of the client's own credentials,
  // the gid being the first of the list.
  const auto attrs = [](CreateStripeletRequest* r) {
    CredentialsMsg user;
    EXPECT_EQ(client_->AddCredentials(&user), 0);
    r->set_cid(kCid);
    r->mutable_sattr()->set_mode(0666);
    r->mutable_sattr()->set_uid(user.uid());
    r->mutable_sattr()->set_gid(user.gids(0));
    r->mutable_sattr()->set_cancompress(false);
  };
  const auto two = [](auto* reply) {
    Fid(kCid, 1, 1).CopyTo(reply->add_stripeletfids());
    Fid(kCid, 2, 2).CopyTo(reply->add_stripeletfids());
    reply->set_firstfailurestatus(ENOSPC);
  };
  Check<CreateStripeletRequest, CreateStripeletResponse>(
      FileServerProgramId, -300,
      [&](auto* r) {
        attrs(r);
        r->set_numstripelets(3);
      },
      two, [&] { return describe(CreateStripelets(*client_, kCid, 3, &made)); }, "0 2 28");
  Check<CreateStripeletRequest, CreateStripeletResponse>(
      FileServerProgramId, -300,
      [&](auto* r) {
        attrs(r);
        // When the caller names the ids, they are sent along and the count is 0.
        r->set_numstripelets(0);
        Fid(kCid, 7, 8).CopyTo(r->add_stripeletfids());
      },
      two, [&] { return describe(CreateStripelets(*client_, kCid, {Fid(kCid, 7, 8)}, &made)); },
      "0 2 28");
  Check<DeleteStripeletRequest, DeleteStripeletResponse>(
      FileServerProgramId, -301,
      [](auto* r) { Fid(kCid, 7, 8).CopyTo(r->add_stripelets()->mutable_fid()); }, two,
      [&] { return describe(DeleteStripelets(*client_, {Fid(kCid, 7, 8)}, &made)); }, "0 2 28");
  // No reply is planted for these two. An empty list names no container to send to, and a list may
  // not mix containers, here 2053 and 1.
  EXPECT_EQ(DeleteStripelets(*client_, {}, &made), EINVAL);
  EXPECT_EQ(DeleteStripelets(*client_, {Fid(kCid, 1, 1), Fid(1, 1, 1)}, &made), EINVAL);
}

TEST_F(TierToolsTest, StripesOfAGroup) {
  GetTierWA find;
  // The calls below are handed a gateway and don't look for one, so it is found first, by way of
  // the root's container.
  find.cid = client_->GetRootFid().cid;
  ASSERT_EQ(find.Wait(*client_), 0);
  RpcBinding* const gateway = find.tier.gateway;
  std::vector<Fid> stripes;
  // Two stripes are asked for and one comes. That is still 0, so a caller has to look at the
  // number of stripes.
  Check<sorngateway::CGAllocStripeRequest, sorngateway::CGAllocStripeResponse>(
      SORNGatewayServerProgramId, 1000,
      [](auto* r) {
        r->set_containergroupid(5);
        r->set_numstripes(2);
      },
      [](auto* r) { Fid(1, 2, 3).CopyTo(r->add_stripeids()); },
      [&] {
        // The call is a statement of its own because arguments are evaluated in no fixed order:
        // within one call of Text, stripes.size() could be read before stripes is filled.
        const int err = ECAllocStripe(*client_, gateway, 5, 2, &stripes);
        return Text(err, stripes.size());
      },
      "0 1");
  // Deletes what the call before left in stripes, so the two checks can't change places. The
  // server's ENOENT has to reach the caller.
  Check<sorngateway::CGDeleteStripeRequest, sorngateway::CGDeleteStripeResponse>(
      SORNGatewayServerProgramId, 1001,
      [](auto* r) {
        r->set_containergroupid(5);
        Fid(1, 2, 3).CopyTo(r->add_stripeids());
      },
      [](auto* r) { r->set_status(ENOENT); },
      [&] { return Text(ECDeleteStripe(*client_, gateway, 5, stripes), 0); }, "2 0");
}

TEST_F(TierToolsTest, Containers) {
  ContainerGetInodesResponse inodes;
  Check<ContainerGetInodesRequest, ContainerGetInodesResponse>(
      FileServerProgramId, -ContainerGetInodesProc,
      [](auto* r) {
        Fid(kCid, 0, 0).CopyTo(r->mutable_containerfid());
        r->set_startinum(40);
        r->set_count(9);
        r->set_islight(true);
      },
      [](auto* r) { r->add_inode(); },
      [&] {
        const int err = GetInodesLight(*client_, kCid, 40, 9, &inodes);
        return Text(err, static_cast<uint64_t>(inodes.inode_size()));
      },
      "0 1");
  // The cookie goes both ways: 4 is sent as the place to start, and 77 comes back for the next
  // page.
  InodeIteratorCookie cookie;
  cookie.set_inum(4);
  Check<GetInodeAttributesRequest, GetInodeAttributesResponse>(
      FileServerProgramId, GetInodeAttributesProc,
      [](auto* r) {
        r->set_cid(kCid);
        r->set_snapcid(6);
        r->mutable_cookie()->set_inum(4);
      },
      [](auto* r) {
        r->mutable_cookie()->set_inum(77);
        r->set_eod(true);
      },
      [&] {
        InodeListMsg page;
        bool isLast = false;
        const int err = GetInodes(*client_, kCid, 6, &cookie, &page, &isLast);
        return Text(err, cookie.inum()) + (isLast ? " last" : "");
      },
      "0 77 last");
  ContainerVcdStatsResponse stats;
  Check<ContainerVcdStatsRequest, ContainerVcdStatsResponse>(
      FileServerProgramId, ContainerVcdStatsProc, [](auto* r) { r->set_cid(kCid); },
      [](auto* r) { r->set_purgedblks(12); },
      [&] {
        const int err = GetContainerVcdStats(*client_, kCid, &stats);
        return Text(err, stats.purgedblks());
      },
      "0 12");
  Check<ContainerInitiateOffloadRequest, ContainerInitiateOffloadResponse>(
      FileServerProgramId, -ContainerInitiateOffloadProc, [](auto* r) { r->set_cid(kCid); },
      [](auto* r) { r->set_cookie(99); },
      [&] {
        uint64_t place = 0;
        const int err = GetOffloadReadCookie(*client_, kCid, &place);
        return Text(err, place);
      },
      "0 99");
  Check<GetSnapshotListRequest, GetSnapshotListResponse>(
      FileServerProgramId, GetSnapshotListProc, [](auto* r) { r->set_cid(kCid); },
      [](auto* r) {
        r->mutable_snapshotlist()->add_snapshotinfo()->set_snapid(5);
        r->set_eod(true);
      },
      [&] {
        // The server names one snapshot, but the list has two entries. The one added behind it has
        // snapid 1 and, as its snapcid, 2053, the container that was asked about.
        SnapshotList list;
        const int err = GetSnapshotList(*client_, kCid, &list);
        return Text(err, list.snapshotinfo(0).snapid()) + " " +
               Text(static_cast<int>(list.snapshotinfo(1).snapid()),
                    list.snapshotinfo(1).snapcid());
      },
      "0 5 1 2053");
  // The same page would come for ever.
  GetSnapshotListResponse stuck;
  // This reply has neither a snapshot nor eod, and it is repeated without limit. Following it
  // leads nowhere, so the call has to give up with EPROTO.
  stuck.set_status(0);
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = GetSnapshotListProc,
                    .times = -1,
                    .body = stuck.SerializeAsString()});
  SnapshotList list;
  EXPECT_EQ(GetSnapshotList(*client_, kCid, &list), EPROTO);
}

TEST_F(TierToolsTest, PurgeAndAudit) {
  TieredDataPurgeRequest purge;
  purge.set_rwcid(kCid);
  std::vector<uint32_t> stale;
  const auto send = [&] {
    const int err = SendTieredDataPurgeReq(*client_, kCid, purge, &stale);
    return Text(err, stale.size());
  };
  const auto same = [&](auto* r) { *r = purge; };
  Check<TieredDataPurgeRequest, TieredDataPurgeResponse>(
      FileServerProgramId, -202, same, [](auto*) {}, send, "0 0");
  // 116 is ESTALE. The reply's status is 0 here as well; a stale container in it is enough to make
  // the call fail, and the caller still gets the list.
  Check<TieredDataPurgeRequest, TieredDataPurgeResponse>(
      FileServerProgramId, -202, same, [](auto* r) { r->add_stalecontainers(8); }, send, "116 1");
  // The request has to reach fs1, the master of the filelet's container kCid. The primary file
  // lies in container 1.
  Check<TieredAuditRequest, TieredAuditResponse>(
      FileServerProgramId, -204,
      [](auto* r) {
        Fid(1, 1, 1).CopyTo(r->mutable_primaryfid());
        Fid(kCid, 2, 2).CopyTo(r->mutable_fileletfid());
      },
      [](auto*) {},
      [] {
        TieredAuditRequest request;
        TieredAuditResponse reply;
        Fid(1, 1, 1).CopyTo(request.mutable_primaryfid());
        Fid(kCid, 2, 2).CopyTo(request.mutable_fileletfid());
        return Text(SendTieredAuditReq(*client_, &request, &reply), 0);
      },
      "0 0");
}

TEST_F(TierToolsTest, ContainersOfVolumes) {
  uint32_t start = 11;
  Check<zuve::VolumeContainersRequest, zuve::VolumeContainersResponse>(
      ZuveProgramId, 19,
      [](auto* r) {
        r->set_volumeid(10);
        r->set_startcontainerid(11);
        r->set_numcontainers(50);
      },
      [](auto* r) { r->add_containers()->set_containerid(30); },
      [&] {
        zuve::VolumeContainersResponse page;
        // Moves start behind the last container of the page, 30 + 1 = 31, ready for the next call.
        const int err = GetContainerList(*client_, 10, 50, false, &start, &page);
        return Text(err, start);
      },
      "0 31");
  // Ids from the first to the last of these are looked up. 7, 256000048 and 2147483601 lie outside
  // and come back unchanged, with no reply planted.
  constexpr uint32_t kFirstSnapshot = 256000049, kLastSnapshot = 2147483600;
  for (const uint32_t cid : {7u, kFirstSnapshot - 1, kLastSnapshot + 1}) {
    int err = -1;
    EXPECT_EQ(GetRWContainerId(*client_, cid, &err), cid);
    EXPECT_EQ(err, 0);
  }
  // For 0 the reply has no containers, and the result is 0 with ENOENT. err starts at -1, so a
  // call that doesn't set it is noticed.
  for (const uint32_t original : {0u, 2050u}) {
    zuve::ContainerLookupResponse reply;
    reply.set_status(0);
    if (original) reply.add_containers()->set_rwcontainerid(static_cast<int>(original));
    cluster_->Inject({.program = ZuveProgramId, .procedure = 4, .body = reply.SerializeAsString()});
    int err = -1;
    EXPECT_EQ(GetRWContainerId(*client_, kLastSnapshot, &err), original);
    EXPECT_EQ(err, original ? 0 : ENOENT);
  }
}

// ---- Whether a file has left

TEST_F(TierToolsTest, LocalDataAsLongAsThereIsSome) {
  // 700'000 bytes in chunks of 262'144 fill two chunks and a part of a third, so one chunk isn't
  // enough to judge the file.
  InodeRef file = test::NewFile(*client_, {.chunkSize = 1 << 18});
  const TierOpArgs args = {.inode = file.get(), .op = zuve::FILE_TIERSTATUS};
  EXPECT_EQ(TierOp(*client_, args).status, zuve::FILE_EMPTY);
  test::Store(*client_, file.get(), 0, test::SomeBytes(700'000));
  const std::string fid = file->primaryFid().ToString();
  // The last number of the order matters: after 2 some data is still here, after 0 none is.
  cluster_->Order("offload " + fid + " 2");
  EXPECT_EQ(TierOp(*client_, args).status, zuve::HAS_LOCAL_DATA);
  cluster_->Order("offload " + fid + " 0");
  EXPECT_EQ(TierOp(*client_, args).status, zuve::NO_LOCAL_DATA);
  cluster_->Order("tier scan 1");
  EXPECT_EQ(TierOp(*client_, args).status, zuve::NO_LOCAL_DATA) << "the answers come in pieces";
  cluster_->Order("offload " + fid + " 2");
  EXPECT_EQ(TierOp(*client_, args).status, zuve::HAS_LOCAL_DATA);
  cluster_->Order("offload " + fid + " 0");
  cluster_->Order("tier scan 1000");
  // For a mirror, a second scan tells what the gateway has to know, whatever an open with given
  // servers has left in the cache.
  const auto scans = [&] {
    cluster_->Log();
    EXPECT_EQ(TierOp(*client_, args).status, zuve::NO_LOCAL_DATA);
    return cluster_->Requests(FileServerProgramId, FileClusterScanProc).size();
  };
  // The count for a volume that is no mirror. A mirror has to take exactly twice as many: one
  // round for local data, one for the gateway.
  const size_t plain = scans();
  zuve::VolumeLookupResponse mirror;
  mirror.mutable_volinfo()->mutable_volproperties()->set_ismirrorvol(true);
  // Merged into the server's own answer, this only adds that the volume is a mirror, and it does
  // so for one lookup.
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::VolumeLookupProc,
                    .merge = mirror.SerializePartialAsString()});
  EXPECT_EQ(scans(), 2 * plain);
  cluster_->Order("tier scan 1");
  EXPECT_EQ(TierOp(*client_, args).status, zuve::NO_LOCAL_DATA);
  cluster_->Order("tier scan 1000");
  cluster_->Order("recall " + fid);
  EXPECT_EQ(TierOp(*client_, args).status, zuve::HAS_LOCAL_DATA);
}

// One scan tells what is left here. For a mirror, another one tells what the gateway has to know.
TEST_F(TierToolsTest, PiecesWithoutLocalData) {
  const struct {
    const char* what;
    bool hasMore, hasBlocks, isMirror, isPresent, offloaded;
    bool inPieces = false;  // the first one names a cluster without local data
  } cases[] = {
      {"nothing left", false, false, false, false, true},
      {"more follows", true, false, false, false, false},
      {"blocks left", false, true, false, false, false},
      {"mirror, not in the tier", false, false, true, false, true},
      {"mirror, still in the tier", false, false, true, true, false},
      {"mirror, not in the tier, in pieces", false, false, true, false, true, true},
      {"mirror, still in the tier, in pieces", false, false, true, true, false, true},
  };
  for (const auto& c : cases) {
    // "left" answers the first scan and "all" the second, which is made for mirrors. A block in
    // "left" is local data. The one in "all" isn't counted so: a mirror that is gone from the tier
    // is offloaded in spite of it. Its vcdlist gives the gateway something to be asked about.
    ScanFileClustersResponse left, all;
    left.set_status(0);
    left.set_hasmore(c.hasMore);
    left.set_hasvcds(true);
    if (c.hasBlocks) left.add_ownedblocks()->set_len(8192);
    all.set_status(0);
    all.add_ownedblocks()->set_len(8192);
    all.mutable_ownedblocks(0)->add_vcdlist()->set_seqnum(3);
    sorngateway::IsVcdPresentResponse present;
    present.set_status(0);
    present.add_ispresent(c.isPresent);
    // A case that is no mirror leaves "all" and "present" unused, and they would be the first
    // answers of the next case.
    cluster_->Heal();
    test::Fault answer = {.program = FileServerProgramId, .procedure = FileClusterScanProc};
    ScanFileClustersResponse piece;
    piece.set_status(0);
    piece.set_hasmore(true);
    piece.add_clusters()->set_idx(4);
    std::vector<ScanFileClustersResponse> replies = {left, all};
    // In pieces, both scans take two requests: "piece" says that more follows, then "left" or
    // "all" ends the scan.
    if (c.inPieces) replies = {piece, left, piece, all};
    for (const ScanFileClustersResponse& reply : replies) {
      answer.body = reply.SerializeAsString();
      cluster_->Inject(answer);
    }
    cluster_->Inject({.program = SORNGatewayServerProgramId,
                      .procedure = sorngateway::IsVcdPresentProc,
                      .body = present.SerializeAsString()});
    LocalData data;
    EXPECT_EQ(CompletelyOffloaded(*client_, Fid(kCid, 1, 1), c.isMirror, &data), 0) << c.what;
    EXPECT_EQ(data.offloaded, c.offloaded) << c.what;
    EXPECT_TRUE(data.hasVcds);
  }
}

TEST(TransferQueue, BatchesAreOfOneContainer) {
  TransferQueue queue;
  // The oldest file decides on the container, and a batch holds at most four. So 1.1.1, 1.2.1,
  // 1.3.1 and 1.4.1 go first, past 2.1.1 and out of both calls. Then 2.1.1 is the oldest and alone
  // in its container, and 1.5.1 is left over.
  queue.NewPendingFids({Fid(1, 1, 1), Fid(2, 1, 1), Fid(1, 2, 1)}, false, false);
  queue.NewPendingFids({Fid(1, 3, 1), Fid(1, 4, 1), Fid(1, 5, 1)}, true, true);
  std::string batches;
  for (std::vector<Fid> batch; !(batch = queue.GetNextBatch()).empty();) {
    for (const Fid& fid : batch) batches += fid.ToString() + " ";
    batches += "| ";
    // Taking a batch isn't the same as finishing it: whoever took it reports the number done, here
    // 4 + 1 + 1 = 6.
    queue.NewCompletedFidCount(static_cast<int>(batch.size()));
  }
  EXPECT_EQ(batches, "1.1.1 1.2.1 1.3.1 1.4.1 | 2.1.1 | 1.5.1 | ");
  const TransferQueue::Stats stats = queue.GetFileTransferStats();
  EXPECT_EQ(stats.completed, 6);
  EXPECT_EQ(stats.total, 6);
  EXPECT_EQ(stats.pending, 0);
  EXPECT_TRUE(stats.stopPrinter);
}

}  // namespace
}  // namespace vexa::fs
