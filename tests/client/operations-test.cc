// Operations on names and attributes, one by one, against the local cluster: what they answer, what
// they leave in the caches, and what becomes of them when a reply is lost.

#include <gtest/gtest.h>

#include <cerrno>
#include <functional>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/create.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/links.h"
#include "fs/client/fileclient/cc/open.h"
#include "fs/client/fileclient/cc/readdir.h"
#include "fs/client/fileclient/cc/remove.h"
#include "fs/client/fileclient/cc/setattr.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/rpc/unfinished.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

// Runs the client's operations against one cluster and one client that the whole suite shares, so
// caches live on from test to test. SetUp gives each test a directory named after it and then
// starts the request log, which lets Requests tell an answer from the cache from one that took a
// request. TearDown heals the cluster, so no injected failure reaches the next test.
class OperationsTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    client_ = connectCluster("local", {}, nullptr);
    ASSERT_NE(client_, nullptr);
  }
  static void TearDownTestSuite() {
    // The client goes first and is purged, as it still holds connections to the cluster that is
    // deleted next.
    ReleaseClient(client_, WhenUnused::kPurge);
    delete cluster_;
  }

  // Each test has a directory of its own.
  void SetUp() override {
    path_ = std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
    ASSERT_EQ(TraverseAndCreateDirs(*client_, path_, "", {.attr = WithMode(0755)}, &dir_, nullptr),
              0);
    // Comes last in the set-up, so the requests that made the directory don't count.
    cluster_->Log();
  }
  void TearDown() override { cluster_->Heal(); }

  static VexClntFileAttr WithMode(uint32_t mode) {
    VexClntFileAttr attr;
    attr.mode = mode;
    return attr;
  }
  static InodeRef Create(const Fid& dir, const std::string& name, int expected = 0) {
    CreateOp op(dir, name);
    op.attr.mode = 0644;
    EXPECT_EQ(CallFileServer(*client_, &op), expected) << name;
    return op.inode;
  }
  Fid Lookup(const std::string& name, int expected = 0, bool skipCache = false) {
    WalkResult found;
    // Names are looked up from the test's directory. A link at the end is returned itself and not
    // followed.
    const LookupOptions options = {
        .startFid = &dir_, .resolveLast = false, .skipCache = skipCache};
    EXPECT_EQ(LookupFid(*client_, name, options, &found), expected) << name;
    return found.fid;
  }
  static size_t Requests(int procedure = 0) {
    return cluster_->Requests(FileServerProgramId, procedure).size();
  }

  static test::LocalCluster* cluster_;
  static VexClient* client_;
  std::string path_;
  Fid dir_;
};
test::LocalCluster* OperationsTest::cluster_ = nullptr;
VexClient* OperationsTest::client_ = nullptr;

TEST_F(OperationsTest, MainRoad) {
  const InodeRef made = Create(dir_, "file");
  ASSERT_TRUE(made);
  EXPECT_EQ(made->fattr().mode, 0644u);
  const size_t before = Requests();
  EXPECT_EQ(Lookup("file"), made->primaryFid());  // remembered
  EXPECT_EQ(Requests(), before);

  int err = 0;
  InodeRef opened = Open(*client_, path_ + "/file", nullptr, true, nullptr, &err);
  EXPECT_EQ(err, 0);
  // A file has one inode object per client, so opening it by path or by fid gives the very one
  // that Create returned.
  EXPECT_EQ(opened.get(), made.get());
  EXPECT_EQ(*opened->name(), path_ + "/file");
  EXPECT_EQ(Open(*client_, made->primaryFid(), true, &err).get(), made.get());

  // The flag asks for a file. The same directory is refused with EINVAL when it is true and opened
  // when it is false.
  EXPECT_FALSE(Open(*client_, path_, nullptr, true, nullptr, &err));
  EXPECT_EQ(err, EINVAL);
  EXPECT_TRUE(Open(*client_, path_, nullptr, false, nullptr, &err));
  EXPECT_FALSE(Open(*client_, path_ + "/none", nullptr, true, nullptr, &err));
  EXPECT_EQ(err, ENOENT);

  VexClntFileAttr attr;
  // The mask says which fields are to be changed, and each of the three set below has its bit
  // here.
  attr.mask = ModeBit | MtimeBit | TruncateBit;
  attr.mode = 0600;
  attr.mtime = 2005;
  attr.fileSize = 77;
  VexClntFileAttr after;
  EXPECT_EQ(SetAttr(*client_, made->primaryFid(), attr, true, true, &after), 0);
  EXPECT_EQ(after.mode, 0600u);
  EXPECT_EQ(after.fileSize, 77u);
  // The change must show in two places: in the attributes handed back and in the inode that the
  // test has held since the creation.
  EXPECT_EQ(made->fileSize(), 77u);
  EXPECT_EQ(GetAttr(*client_, made->primaryFid(), &after), 0);
  EXPECT_EQ(after.mode, 0600u);
  uint64_t size = 0;
  EXPECT_EQ(GetFileSize(*client_, made->primaryFid(), &size), 0);
  EXPECT_EQ(size, 77u);
}

}  // namespace
}  // namespace vexa::fs
