// Reads of the object store's gateway, which finds the places of offloaded data itself: with the
// volume's vcd map and the cloud SDK of cloudsdk-plugin.cc.

#include "fs/client/fileclient/cc/tiers/vcdmap.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <string>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tiers/tiertokens.h"
#include "fs/common/clock.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/gateway_procs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

namespace stdfs = std::filesystem;

// Reads offloaded files by way of their volume's vcd map and an SDK client, without asking the
// gateway for places. The suite sets up the SDK library and the map's table once; SetUp then gives
// each VcdMapTest an offloaded file, whose content Read compares. Places kept in the
// StripeletTokenCache would hide the map, so tests call Forget before they read anew. A map is
// replaced after ten minutes, which tests bring about by moving the clock.
constexpr int64_t kTenMinutesMs = 600'000;

// The plugins lie beside the test program. Finding it through /proc/self/exe makes the path
// independent of the current directory.
std::string Plugin(const char* name) {
  return stdfs::read_symlink("/proc/self/exe").parent_path() / name;
}

class VcdMapTest : public test::ClientTest {
 protected:
  static void SetUpTestSuite() {
    ClientTest::SetUpTestSuite();
    const std::string folder = cluster_->home() + "/lib";
    stdfs::create_directories(folder);
    stdfs::create_symlink(Plugin("cloudsdk-plugin.so"), folder + "/libVexaCloudSdk.so");
    int err = 0;
    // The map's folder bears the id of the volume, taken here from the root's container.
    const uint64_t volId = client_->cidCache().GetVolIdForCid(client_->GetRootFid().cid, &err);
    Fid directory, table;
    ASSERT_EQ(
        TraverseAndCreateDirs(*client_, "/tier", std::to_string(volId), {}, &directory, nullptr),
        0);
    ASSERT_EQ(CreateTableRPC(*client_, {.name = "vmap.db", .parent = directory, .mode = 0600},
                             &table, nullptr),
              0);
    ASSERT_EQ(CreateColumnFamily(*client_, table, "map", {}, nullptr), 0);
    // This holds for the whole process, so TearDownTestSuite has to take it back for the suites
    // that follow.
    g_isZelk = true;
  }
  static void TearDownTestSuite() {
    ClientTest::TearDownTestSuite();
    // Counted after the client is gone: by then the maps must have given up their SDK clients.
    EXPECT_EQ(NumECClients(), 0u);
    g_isZelk = false;
  }

  void SetUp() override {
    time_.SkipSleeps();
    zuve::VolumeTierGatewayResponse tier;
    tier.set_isectier(true);
    cluster_->Inject(
        {.procedure = zuve::VolumeTierGatewayProc, .times = -1, .merge = tier.SerializeAsString()});
    DescribeVolume({});
    constexpr test::StoredAs kOneChunk = {.chunkSize = 0};
    file_ = test::NewFile(*client_, kOneChunk);
    content_ = test::SomeBytes(1'000'000);
    test::Store(*client_, file_.get(), 0, content_, kOneChunk);
    cluster_->Order("offload " + file_->primaryFid().ToString() + " 0");
  }
  // The volume is in the tier with the tables.
  void DescribeVolume(zuve::VolumeProperties volume) {
    volume.mutable_tierprops()->set_tierid(1);
    zuve::VolumePropertiesLookupResponse reply;
    *reply.mutable_volproperties() = volume;
    // A lasting answer goes before later ones, so the former description is withdrawn first.
    // Healing it by its number leaves the answer about the tier in force.
    if (volumeFault_) cluster_->Heal(volumeFault_);
    volumeFault_ = cluster_->Inject({.procedure = zuve::VolumePropertiesLookupProc,
                                     .times = -1,
                                     .merge = reply.SerializeAsString()});
  }
  static size_t NumECClients() {
    // RTLD_NOLOAD finds the library only when it is loaded already, so counting doesn't load it.
    // If it isn't loaded, there are no clients to count.
    void* const sdk = dlopen(Plugin("cloudsdk-plugin.so").c_str(), RTLD_LAZY | RTLD_NOLOAD);
    return sdk ? reinterpret_cast<size_t (*)()>(dlsym(sdk, "testNumECClients"))() : 0;
  }

  // 0 when the right bytes come, else an errno.
  int Read(uint64_t start, uint32_t length, bool isAsync = false) {
    std::string bytes;
    const int64_t result = test::Read(*client_, file_.get(), start, length, isAsync, &bytes);
    if (result < 0) return static_cast<int>(-result);
    // Wrong bytes fail the test here, but the result is still 0; an errno comes from a failed
    // read.
    EXPECT_TRUE(bytes == content_.substr(start, length));
    return 0;
  }
  static size_t Asked(int procedure) {
    return cluster_->Requests(SORNGatewayServerProgramId, procedure).size();
  }

  clk::TestTime time_;
  InodeRef file_;
  std::string content_;
  int volumeFault_ = 0;
};

// The tier's files are so small that some clusters lie in two.
TEST_F(VcdMapTest, ReadsWithoutTheGateway) {
  for (const bool isAsync : {false, true}) {
    StripeletTokenCache::Of(file_.get()).Forget();
    cluster_->Log();
    EXPECT_EQ(Read(0, 1'000'000, isAsync), 0);
    EXPECT_EQ(Asked(0), 0u);
  }
  // Both rounds went through one map, and so through one SDK client.
  EXPECT_EQ(NumECClients(), 1u);
}

TEST_F(VcdMapTest, WhatTheMapSays) {
  // The entry of cluster 3 is changed, and cluster 2 is read as its neighbour. Damage concerns its
  // own cluster alone. The other entries make the lookup fail as a whole, so cluster 2 can't be
  // read either. 19 is ENODEV, handed on from the SDK.
  const struct {
    const char* what;
    std::string object;  // of cluster 3
    int err, errBeside;
  } cases[] = {
      {"damaged", "0 key", EIO, 0},
      {"unknown", "", ENOENT, ENOENT},
      {"key too long", "1 " + std::string(256, 'k'), ENOENT, ENOENT},
      {"in three files", "1 9.9.1 0 20000 9.9.2 0 20000 9.9.3 0 30000", EPROTO, EPROTO},
      {"the SDK fails", "1 error 19", ENODEV, ENODEV},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    cluster_->Order("vcdmap " + file_->primaryFid().ToString() + " 3 " + c.object);
    StripeletTokenCache::Of(file_.get()).Forget();
    EXPECT_EQ(Read(3 * kTierCluster, 10), c.err);
    EXPECT_EQ(Read(2 * kTierCluster, 10), c.errBeside);
  }
}

// When the map of a volume can't be opened, the gateway still finds the data.
TEST_F(VcdMapTest, VolumesThatCannotBeReadSo) {
  zuve::VolumeProperties mirror, odd;
  mirror.set_ismirrorvol(true);
  odd.set_numecdatacolumns(260);
  for (const zuve::VolumeProperties& volume : {mirror, odd}) {
    // The map in use has to grow old first, else the new description of the volume wouldn't be
    // noticed.
    time_.Advance(kTenMinutesMs);
    DescribeVolume(volume);
    StripeletTokenCache::Of(file_.get()).Forget();
    cluster_->Log();
    EXPECT_EQ(Read(0, 1'000'000), 0);
    EXPECT_EQ(Asked(sorngateway::GetVcdLocationsProc), 1u);
  }
  // The suite shares one client, so what it learnt of the odd volume is aged before another test.
  time_.Advance(kTenMinutesMs);
}

TEST_F(VcdMapTest, ForgottenWhileInUse) {
  const Fid fid = file_->primaryFid();
  std::shared_ptr<const VcdMap> former = GetVcdMap(*client_, fid);
  ASSERT_TRUE(former);
  EXPECT_EQ(GetVcdMap(*client_, fid), former);
  time_.Advance(kTenMinutesMs);
  EXPECT_NE(GetVcdMap(*client_, fid), former);
  // The client has a new map, while "former" keeps the old one alive, each with its own SDK
  // client. The old map can still locate data, and its client goes with the last reference.
  EXPECT_EQ(NumECClients(), 2u);
  sorngateway::GetVcdLocationsResponse locations;
  EXPECT_EQ(former->Locate({{.cycleid = fid.cinum, .seqnum = 0}}, &locations), 0);
  EXPECT_EQ(locations.vcdlocationinfo_size(), 1);
  former.reset();
  EXPECT_EQ(NumECClients(), 1u);
}

TEST(CloudSdkTest, IncompleteLibraries) {
  CloudSdk sdk;
  // A library that lacks something needed is refused like a path where there is none.
  EXPECT_FALSE(LoadCloudSdk(Plugin("halfcloudsdk-plugin.so"), &sdk));
  EXPECT_FALSE(LoadCloudSdk("/none/libVexaCloudSdk.so", &sdk));
}

}  // namespace
}  // namespace vexa::fs
