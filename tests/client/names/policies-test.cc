// Security policies, extended attributes, permissions, volumes in directories and snapshots,
// against the local cluster.

#include "fs/client/fileclient/cc/names/policies.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <functional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/readdir.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/policyserver.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/clienttest.h"

namespace vexa::fs {
namespace {

// Policies can also be set, read and removed under this attribute name, but the client must not
// send them to the server as an ordinary attribute.
constexpr char kPolicies[] = "security.vexa.policy";

// Each test works in a directory named after itself, so tests that share the cluster don't meet
// each other's files. The modes matter: others may read the directory (0755) but have no rights to
// the file (0640).
class PoliciesTest : public test::ClientTest {
 protected:
  void SetUp() override {
    path_ = std::string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
    dir_ = MakeDir(path_);
    CreateOp op(dir_, "file");
    op.attr.mode = 0640;
    ASSERT_EQ(op.Wait(*client_), 0);
    file_ = op.inode->primaryFid();
    // Starts the count of requests afresh, so that the set-up doesn't show in the numbers that
    // tests compare.
    cluster_->Log();
  }

  // Also serves as a lookup: directories that exist are walked through, and the id of the last one
  // is returned. Several tests use it to get the root of a mounted volume.
  static Fid MakeDir(const std::string& path) {
    MkdirsOptions options;
    options.attr.mode = 0755;
    Fid fid;
    EXPECT_EQ(TraverseAndCreateDirs(*client_, path, "", options, &fid, nullptr), 0);
    return fid;
  }
  static size_t Asked(int program, int procedure = 0) {
    return cluster_->Requests(program, procedure).size();
  }
  // A user who is neither the owner of the files nor in their group. The access expression
  // "u:4711" further down means him.
  static IdentityRef Somebody() {
    CredentialsMsg somebody;
    somebody.set_uid(4711);
    somebody.add_gids(4711);
    return MakeIdentity(somebody);
  }
  // Runs the same operation on either road, so tests can expect equal results. The asynchronous
  // one waits here until the callback has signalled, as the operation and the wrapper must outlive
  // it.
  static int Run(XAttrOp* op, bool async) {
    if (!async) return op->Wait(*client_);
    SyncWrapper done;
    op->Start(*client_, &SyncWrapper::Signal, &done);
    return done.Wait();
  }

  std::string path_;
  Fid dir_;
  Fid file_;
};

// ---- Policies

TEST_F(PoliciesTest, SetAndRead) {
  std::string names;
  EXPECT_EQ(GetSecurityPolicyNames(*client_, file_, &names), ENODATA);
  // Empty names between the commas are skipped, and the names come back in an order of their own,
  // not as they were given.
  EXPECT_EQ(SetSecurityPolicy(*client_, file_, ",secret,,public"), 0);
  EXPECT_EQ(GetSecurityPolicyNames(*client_, file_, &names), 0);
  EXPECT_EQ(names, "public,secret");

  // By now the client knows both policies, in either order.
  const size_t before = Asked(PolicyServerProgramId);
  EXPECT_EQ(SetSecurityPolicy(*client_, dir_, "public,secret"), 0);
  EXPECT_EQ(GetSecurityPolicyNames(*client_, dir_, &names), 0);
  EXPECT_EQ(names, "public,secret");
  EXPECT_EQ(Asked(PolicyServerProgramId), before);

  // To another client it is all new.
  VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
  ASSERT_NE(other, nullptr);
  EXPECT_EQ(GetSecurityPolicyNames(*other, file_, &names), 0);
  EXPECT_EQ(names, "public,secret");
  EXPECT_GT(Asked(PolicyServerProgramId), before);
  PolicyIds ids;
  EXPECT_EQ(FillSecurityPolicyIds(*other, "internal,secret", &ids), 0);
  EXPECT_EQ(ids, (PolicyIds{2, 3}));
  ReleaseClient(other, WhenUnused::kPurge);

  // A blank list takes all policies away. A list of nothing but commas is an error instead, as the
  // cases of the next test show.
  EXPECT_EQ(SetSecurityPolicy(*client_, file_, " "), 0);
  EXPECT_EQ(GetSecurityPolicyNames(*client_, file_, &names), ENODATA);

  // Policies decide who may walk through a directory, so what was known of it is asked for again.
  WalkResult found;
  // Warms the names first. Without this lookup, the single request counted below would prove
  // nothing.
  EXPECT_EQ(LookupFid(*client_, path_ + "/file", {}, &found), 0);
  EXPECT_EQ(SetSecurityPolicy(*client_, dir_, " "), 0);
  cluster_->Log();
  EXPECT_EQ(LookupFid(*client_, path_ + "/file", {}, &found), 0);
  EXPECT_EQ(Asked(FileServerProgramId, PathWalkPlusProc), 1u);
}

TEST_F(PoliciesTest, RefusedPolicies) {
  std::string names;
  ASSERT_EQ(SetSecurityPolicy(*client_, file_, "public"), 0);
  const struct {
    std::string names;
    int expected;
    const char* refused = nullptr;  // as the audit has it
  } cases[] = {
      {"public,none,secret", ENOENT, "none"},
      {"internal,retired", EPERM, "retired"},
      {",,", EINVAL},
      {std::string(128, 'x'), EINVAL},
      {std::string(127, 'x'), ENOENT, nullptr},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.names);
    cluster_->Log();
    EXPECT_EQ(SetSecurityPolicy(*client_, file_, c.names), c.expected);
    // All names are checked before anything is changed, so a refused list must not reach the file
    // at all. The policy set at the start is still there after all the cases.
    EXPECT_EQ(Asked(FileServerProgramId, SetattrSUProc), 0u);
    const auto audits = cluster_->Requests(FileServerProgramId, ExternalAuditProc);
    if (c.refused) {
      ASSERT_EQ(audits.size(), 1u);
      const auto audit = audits[0].As<ExternalAuditRequest>();
      EXPECT_EQ(Fid(audit.fid()), file_);
      EXPECT_EQ(audit.setattraudit().policyname(), c.refused);
      EXPECT_EQ(audit.setattraudit().status(), c.expected);
    }
  }
  EXPECT_EQ(GetSecurityPolicyNames(*client_, file_, &names), 0);
  EXPECT_EQ(names, "public");

  uint32_t failed = 0;
  // With ids instead of names, the caller learns which one was refused. The next call shows that
  // success sets it back to 0.
  EXPECT_EQ(SetSecurityPolicy(*client_, file_, PolicyIds{1, 4}, &failed), EPERM);
  EXPECT_EQ(failed, 4u);
  EXPECT_EQ(SetSecurityPolicy(*client_, file_, PolicyIds{1, 2}, &failed), 0);
  EXPECT_EQ(failed, 0u);

  PolicyIds ids;
  // Both translations stop at the first unknown entry and keep what came before it: id 3 for
  // "secret" here, and below "secret" and "public", but nothing for the 2 behind 99.
  EXPECT_EQ(FillSecurityPolicyIds(*client_, "secret,none,public", &ids), ENOENT);
  EXPECT_EQ(ids, PolicyIds{3});
  std::vector<std::string> list;
  EXPECT_EQ(FillSecurityPolicyNames(*client_, {3, 1, 99, 2}, &list), ENOENT);
  EXPECT_EQ(list, (std::vector<std::string>{"secret", "public"}));
}

// The server lists composites from a number on: the next one isn't the one asked for.
TEST_F(PoliciesTest, AnotherFilesComposite) {
  ASSERT_EQ(SetSecurityPolicy(*client_, file_, "internal"), 0);
  PolicyIds ids;
  EXPECT_EQ(FillCompositePolicyIds(*client_, 0, &ids), ENODATA);
  // The answer begins with another composite than the one asked for. Taking it would show the file
  // policies that it doesn't have, so the call fails and leaves the list empty.
  EXPECT_EQ(FillCompositePolicyIds(*client_, 1, &ids), EACCES);
  EXPECT_TRUE(ids.empty());

  // A busy server doesn't refuse anything.
  const SoftTries soon;
  clk::TestTime time;
  time.SkipSleeps();
  cluster_->Inject({.program = PolicyServerProgramId,
                    .procedure = GetCompositePolicyIdListProc,
                    .times = 100,
                    .status = EAGAIN});
  // The error has to come through as it is. Turned into EACCES like the unknown composite above, a
  // passing trouble would look like a refusal.
  EXPECT_EQ(FillCompositePolicyIds(*client_, 1, &ids), EAGAIN);
}

TEST_F(PoliciesTest, ManyPolicies) {
  std::string names;
  // Makes 17 policies, 10 to 26. With two digits throughout, the order by name is also the order
  // of creation, so the list read back equals the one given.
  for (int i = 10; i < 27; ++i) {
    const std::string name = "many" + std::to_string(i);
    cluster_->Order("policy " + name + " 1");
    names += (names.empty() ? "" : ",") + name;
  }
  std::string found;
  for (int round = 0; round < 2; ++round) {
    EXPECT_EQ(SetSecurityPolicy(*client_, file_, names), 0);
    EXPECT_EQ(GetSecurityPolicyNames(*client_, file_, &found), 0);
    EXPECT_EQ(found, names);
  }
  const auto asked = cluster_->Requests(PolicyServerProgramId, GetCompositePolicyIdProc);
  ASSERT_EQ(asked.size(), 2u);  // too many to be remembered
  // The second round must again send all 17 ids, as the first one left nothing behind to shorten
  // the request.
  const auto second = asked[1].As<GetCompositePolicyIdRequest>();
  EXPECT_EQ(second.compositepolicyinfos(0).policyids_size(), 17);
}

// ---- Extended attributes

TEST_F(PoliciesTest, XAttrsOnBothRoads) {
  // The rows are a script: each one relies on what the earlier ones left on the file. The last
  // removals leave it without attributes, so the asynchronous round starts like the first.
  const struct {
    XAttrOp::Kind kind;
    const char* name;
    std::string value;  // to set, or expected
    int expected = 0;
  } cases[] = {
      {XAttrOp::kSet, "user.a", std::string("x\0y", 3)},
      {XAttrOp::kSet, "user.a", "b"},
      {XAttrOp::kSet, "raw.b", ""},
      {XAttrOp::kGet, "user.a", "b"},
      {XAttrOp::kGet, "raw.b", ""},
      {XAttrOp::kGet, "user.none", "", ENODATA},
      {XAttrOp::kList, "", "raw.b user.a "},
      {XAttrOp::kSet, kPolicies, "public,secret"},
      {XAttrOp::kGet, kPolicies, "public,secret"},
      {XAttrOp::kList, "", "raw.b user.a "},
      {XAttrOp::kRemove, "user.a", ""},
      {XAttrOp::kRemove, "raw.b", ""},
      {XAttrOp::kRemove, kPolicies, ""},
      {XAttrOp::kRemove, "user.a", "", ENODATA},
      {XAttrOp::kGet, kPolicies, "", ENODATA},
      {XAttrOp::kList, "", ""},
      {XAttrOp::kGet, "user.", "", EINVAL},
      {XAttrOp::kGet, "users.a", "", EINVAL},
      {XAttrOp::kSet, "ace.a", "", EINVAL},
      {XAttrOp::kRemove, "user", "", EINVAL},
  };
  for (const bool async : {false, true}) {
    for (const auto& c : cases) {
      SCOPED_TRACE(std::string(async ? "async " : "") + std::to_string(c.kind) + " " + c.name);
      XAttrOp op(c.kind, file_, c.name);
      if (c.kind == XAttrOp::kSet) op.value = c.value;
      EXPECT_EQ(Run(&op, async), c.expected);
      // Puts listed names into one string, each followed by a space, so that lists and single
      // values are compared in the same way.
      for (const std::string& name : op.names) op.value += name + ' ';
      EXPECT_EQ(op.value, c.value);
    }
  }
  // Setting policies through an attribute operation has to take the road of SetSecurityPolicy, so
  // their name must not turn up among these requests.
  for (const test::Request& request : cluster_->Requests(FileServerProgramId, SetXAttrProc)) {
    EXPECT_NE(request.As<SetXAttrRequest>().name(), kPolicies);
  }
}

// What somebody has written is sent before his right to write it goes.
TEST_F(PoliciesTest, ChangesOfRightsLoseNoData) {
  const auto setMode = [&](uint32_t mode) {
    VexClntFileAttr attr;
    attr.mask = ModeBit;
    attr.mode = mode;
    return SetAttr(*client_, file_, attr, true, true, nullptr);
  };
  FileACEs aces;
  aces.add_aces()->set_accesstype(AceWrite);
  aces.mutable_aces(0)->set_boolexp("u:4711");
  for (const bool async : {false, true}) {
    const auto change = [&](XAttrOp::Kind kind, const char* name, const char* value) {
      XAttrOp op(kind, file_, name);
      op.value = value;
      return Run(&op, async);
    };
    // The order matters. The first change takes the write right that mode 0602 gave, and from then
    // on the right comes from the access expression, which is set again after each change.
    const std::function<int()> changes[] = {
        [&] { return setMode(0600); },
        [&] { return change(XAttrOp::kRemove, "ace", ""); },
        [&] { return change(XAttrOp::kSet, "ace", ""); },
        [&] { return change(XAttrOp::kSet, kPolicies, "secret"); },
    };
    ASSERT_EQ(setMode(0602), 0);
    for (const auto& takeRight : changes) {
      int err = 0;
      const InodeRef file = Open(*client_, file_, true, &err);
      InodePlus stream(file, OUTPUT_STREAM, nullptr);
      {
        // Only the write is done as the other user. The text stays in the buffer of the inode, and
        // the change of rights below is made by the owner again.
        const ActAs user(Somebody());
        EXPECT_EQ(stream.write("text", 4), 4);
      }
      EXPECT_EQ(takeRight(), 0);
      // Nothing may be left in the buffer once the right is gone. Data sent later on behalf of
      // that user could be refused, and closing the file would then fail.
      EXPECT_FALSE(file->wbufCount) << "this cluster's policies keep nobody out";
      EXPECT_EQ(stream.closeFile(true), 0);
      EXPECT_EQ(SetXAttr(*client_, file_, "ace", aces.SerializeAsString()), 0);
    }
    // Takes back the last expression, so the asynchronous round also begins with a right that
    // comes from the mode alone.
    EXPECT_EQ(RemoveXAttr(*client_, file_, "ace"), 0);
  }
}

// Names that are remembered mustn't lead into a directory that access expressions close.
TEST_F(PoliciesTest, ExpressionsOutdateNames) {
  const ActAs user(Somebody());
  // In the first round the expression is set after the directory was read, so names already
  // remembered have to go. In the second it is there beforehand, so reading the directory must not
  // make its names usable. Either way the lookup needs one request.
  for (const bool hasAce : {false, true}) {
    std::vector<VexClntFileAttr> entries;
    EXPECT_EQ(Readdir(*client_, dir_, {.path = path_}, &entries), 0);
    if (!hasAce) {
      const ActAs owner(nullptr);
      EXPECT_EQ(SetXAttr(*client_, dir_, "ace", ""), 0);
    }
    cluster_->Log();
    WalkResult found;
    EXPECT_EQ(LookupFid(*client_, path_ + "/file", {}, &found), 0);
    EXPECT_EQ(Asked(FileServerProgramId, PathWalkPlusProc), 1u) << hasAce;
    // Otherwise the lookup just made could leave names behind that change the count of the second
    // round.
    client_->names().ForgetAll();
  }
}

TEST_F(PoliciesTest, Permission) {
  EXPECT_EQ(hasAccess(*client_, file_, AccessRead | AccessModify), 0);
  const ActAs user(Somebody());
  EXPECT_EQ(hasAccess(*client_, dir_, AccessRead), 0);
  // All the rights asked for must be granted: reading alone is allowed by 0755, but together with
  // writing it is refused.
  EXPECT_EQ(hasAccess(*client_, dir_, AccessRead | AccessModify), EACCES);
  EXPECT_EQ(hasAccess(*client_, file_, AccessRead), EACCES);
}

// ---- Volumes

TEST_F(PoliciesTest, NestedMounts) {
  cluster_->Order("volume outer 2");
  cluster_->Order("volume inner 1");
  const auto mount = [&](const Fid& parent, const char* volume) {
    return MountVolume(
        *client_,
        {.parent = parent, .name = volume, .volName = volume, .mountPath = path_, .mode = 0755});
  };
  std::string found;
  EXPECT_EQ(mount(dir_, "none"), ENOENT);
  ASSERT_EQ(mount(dir_, "outer"), 0);
  // The directory a lies inside the volume outer, so inner is mounted within a volume that is
  // itself mounted.
  ASSERT_EQ(mount(MakeDir(path_ + "/outer/a"), "inner"), 0);
  const std::string path = path_ + "/outer/a/inner/b/c";
  const Fid fid = MakeDir(path);
  const Fid root = MakeDir(path_ + "/outer/a/inner");
  EXPECT_NE(fid.cid, dir_.cid);

  cluster_->Log();
  EXPECT_EQ(GetMountPath(*client_, fid, nullptr, true, &found), 0);
  EXPECT_EQ(found, path);
  // One request for each volume on the way up: b/c within inner, a/inner within outer, and the
  // rest in the volume above. The second call finds the answer remembered, so the count stays.
  EXPECT_EQ(Asked(FileServerProgramId, GetPathForFidProc), 3u);
  EXPECT_EQ(GetMountPath(*client_, fid, nullptr, true, &found), 0);
  EXPECT_EQ(found, path);
  EXPECT_EQ(Asked(FileServerProgramId, GetPathForFidProc), 3u);
  EXPECT_EQ(GetMountPath(*client_, root, nullptr, true, &found), 0);
  EXPECT_EQ(found, path_ + "/outer/a/inner");
  EXPECT_EQ(GetMountPath(*client_, client_->GetRootFid(), nullptr, false, &found), 0);
  EXPECT_EQ(found, "/");

  const auto exists = [&](const std::string& name) {
    WalkResult there;
    return LookupFid(*client_, path_ + name, {}, &there) == 0;
  };
  const VolumeMount outer = {.parent = dir_, .name = "outer", .volName = "outer"};
  ASSERT_EQ(UnmountVolume(*client_, outer), 0);
  EXPECT_FALSE(exists("/outer/a"));
  for (const bool useCache : {false, true}) {
    // The volume inner is still mounted in outer, but outer hangs nowhere now, so there is no
    // whole path. What was remembered before must not hide that.
    EXPECT_EQ(GetMountPath(*client_, fid, nullptr, useCache, &found), ENOENT);
  }
  EXPECT_EQ(UnmountVolume(*client_, outer), ENOENT);
  // Somebody mounts it elsewhere, and then elsewhere again.
  for (const char* place : {"/x", "/y"}) {
    // The mounting is done by another client, so client_ isn't told of it and may still remember
    // the place before. It has to find the new one when it walks there.
    VexClient* const other = connectCluster("local", {.newInstance = true}, nullptr);
    const Fid dir = MakeDir(path_ + place);
    const VolumeMount moved = {.parent = dir, .name = "o", .volName = "outer", .mode = 0755};
    ASSERT_EQ(MountVolume(*other, moved), 0);
    const std::string newPath = path_ + place + "/o/a/inner/b" + place;
    EXPECT_EQ(GetMountPath(*client_, MakeDir(newPath), nullptr, true, &found), 0);
    EXPECT_EQ(found, newPath);
    ASSERT_EQ(UnmountVolume(*other, moved), 0);
    ReleaseClient(other, WhenUnused::kPurge);
  }
  ASSERT_EQ(mount(dir_, "outer"), 0);
  // The directory x was made in the first round of the loop above. Finding it again below the old
  // place shows that the path follows the volume.
  EXPECT_EQ(GetMountPath(*client_, MakeDir(path_ + "/outer/a/inner/b/x"), nullptr, true, &found),
            0);
  EXPECT_EQ(found, path_ + "/outer/a/inner/b/x");

  ASSERT_EQ(createVolLink(*client_, "inner", dir_, "link", true, false), 0);
  // Through the second link the same directory is reached, with the same id, and nothing new is
  // made.
  EXPECT_EQ(MakeDir(path_ + "/link/b/c"), fid);
  EXPECT_EQ(deleteVolLink(*client_, dir_, "link"), 0);
  EXPECT_FALSE(exists("/link/b/c"));
  EXPECT_EQ(deleteVolLink(*client_, dir_, "link"), ENOENT);
}

// A ZUVE that answers wrongly must not keep the caller for ever.
TEST_F(PoliciesTest, AVolumeThatIsItsOwnMountPoint) {
  cluster_->Order("volume turns 1");
  ASSERT_EQ(MountVolume(*client_, {.parent = dir_, .name = "turns", .volName = "turns"}), 0);
  const Fid root = MakeDir(path_ + "/turns");
  zuve::VolumePropertiesLookupResponse wrong;
  // The answer says that the volume is mounted in its own root, so going up from there would come
  // back to the same place each time. It has to end with EPROTO.
  root.CopyTo(wrong.mutable_volproperties()->mutable_mountdirfid());
  cluster_->Inject({.program = ZuveProgramId,
                    .procedure = zuve::VolumePropertiesLookupProc,
                    .merge = wrong.SerializeAsString()});
  std::string found;
  EXPECT_EQ(GetMountPath(*client_, root, nullptr, true, &found), EPROTO);
}

TEST_F(PoliciesTest, VolumeNamesAndSizes) {
  cluster_->Order("volume named 1");
  // The number that the cluster gave the volume isn't known here, so it is searched for from 1 on.
  // The cache is left out, and the limit ends the search if the volume isn't there.
  uint32_t volId = 1;
  while (volId < 100 && GetVolumeName(*client_, volId, false) != "named") ++volId;
  ASSERT_LT(volId, 100u);
  cluster_->Log();
  // Of the two calls only the first may ask, as the name is remembered after it. A volume that
  // doesn't exist gives an empty name, not an error.
  for (int i = 0; i < 2; ++i) EXPECT_EQ(GetVolumeName(*client_, volId, true), "named");
  EXPECT_EQ(Asked(ZuveProgramId, zuve::VolumePropertiesLookupProc), 1u);
  EXPECT_EQ(GetVolumeName(*client_, 12345, true), "");

  uint64_t bytes = 0;
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = ContainerStatProc,
                    .merge = std::string("\x10\x03", 2)});  // nblocks = 3
  EXPECT_EQ(GetNameContainerSize(*client_, file_, &bytes), 0);
  // The size is counted in blocks of 8192 bytes, and 3 * 8192 = 24576.
  EXPECT_EQ(bytes, 24576u);
}

// ---- Snapshots

TEST_F(PoliciesTest, Snapshots) {
  clk::TestTime time;
  time.SkipSleeps();
  SnapshotArgs args = {.rootCid = client_->GetRootFid().cid, .snapshotName = "first"};
  EXPECT_EQ(createSnapshot(*client_, args), 0);
  EXPECT_EQ(createSnapshot(*client_, args), EEXIST);  // it could be somebody else's

  // Whatever a server says about the existing snapshot, it isn't removed.
  cluster_->Log();
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = SnapVolumeV2Proc,
                    .merge = std::string("\x08\x11\x12\x04\x08\x05\x18\x01", 8)});
  args.snapshotName = "second";
  EXPECT_EQ(createSnapshot(*client_, args), EEXIST);
  // There must be one attempt and no clean-up: after EEXIST the client can't know whose snapshot
  // it is, and removing it could destroy somebody else's.
  EXPECT_EQ(Asked(FileServerProgramId, SnapVolumeV2Proc), 1u);
  EXPECT_EQ(Asked(ZuveProgramId, zuve::SnapshotRemoveProc), 0u);
}

}  // namespace
}  // namespace vexa::fs
