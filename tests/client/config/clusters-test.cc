// Paths that lead from one cluster into another.

#include <gtest/gtest.h>

#include <cerrno>
#include <fstream>
#include <map>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/file_attr.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

// Starts two local clusters and follows symbolic links from one into the other while listing,
// creating, renaming and removing. Mkdirs builds the first directories on both sides; after that
// most calls go through near, and far shows directly what has happened at the target. The steps
// work on the same trees, so later listings depend on earlier changes and their order matters. At
// the end, the clients are released until the registry is empty.
int Mkdirs(VexClient* client, const std::string& path) {
  VexClntFileAttr attr;
  attr.mode = 0755;
  return mkdirs(client, path, attr, nullptr);
}

TEST(Clusters, PathsGoOnInOthers) {
  test::LocalCluster here({"--name=here"}), there({"--name=there"});
  {
    const std::string list = "/conf/vexa-clusters.conf";
    // Adds the other cluster to the list in the home directory that VEXA_HOME will name, so that
    // both can be found by name. This must be done before the first connection.
    std::ofstream(here.home() + list, std::ios::app) << std::ifstream(there.home() + list).rdbuf();
  }
  setenv("VEXA_HOME", here.home().c_str(), 1);
  int err = 0;
  VexClient* const near = connectCluster("here", {}, &err);
  VexClient* const far = connectCluster("there", {}, &err);
  ASSERT_TRUE(near && far) << err;

  ASSERT_EQ(Mkdirs(far, "/d/sub"), 0);
  ASSERT_EQ(Mkdirs(far, "/only/there"), 0);
  ASSERT_EQ(Mkdirs(near, "/d/near"), 0);
  const std::string uri = "vexafs://127.0.0.1:" + std::to_string(there.Port("zuve0"));
  const std::map<std::string, std::string> links = {
      {"/out", "/vexa/there/d"},    {"/uri", uri + "/d"},     {"/root", "/vexa/there"},
      {"/back", "/vexa/there/b"},   {"/own", "/vexa/here/d"}, {"/lost", "/vexa/nowhere/d"},
      {"/loop", "/vexa/there/loop"}};
  for (const auto& [link, target] : links) {
    ASSERT_EQ(createSymlink(near, target, link, false), 0);
  }
  // Together with /back this crosses twice: from here to /b over there, and back to /d/near here,
  // which is empty.
  ASSERT_EQ(createSymlink(far, "/vexa/here/d/near", "/b", false), 0);
  // The two loop links point at each other across the clusters, so following them has to end with
  // ELOOP.
  ASSERT_EQ(createSymlink(far, "/vexa/here/loop", "/loop", false), 0);

  const auto entries = [&](const std::string& path) {
    std::vector<VexClntFileAttr> list;
    EXPECT_EQ(readdirplus(near, path, {}, &list), 0) << path;
    std::string names;
    for (const VexClntFileAttr& entry : list) {
      // Links are left out, so the root over there lists as "d only " although it also holds /b
      // and /loop.
      if (!entry.isSymboliclink() && entry.name != "projects") names += entry.name + ' ';
    }
    return names;
  };
  EXPECT_EQ(entries("/out"), "sub ");
  EXPECT_EQ(entries("/uri"), "sub ");
  EXPECT_EQ(entries("/own"), "near ");
  EXPECT_EQ(entries("/root"), "d only ");
  EXPECT_EQ(entries("/root/only"), "there ");
  EXPECT_EQ(entries("/back"), "");
  EXPECT_EQ(lookupattr(near, "/loop/x", nullptr, nullptr), ELOOP);
  EXPECT_NE(lookupattr(near, "/lost/x", nullptr, nullptr), 0);

  // Changes happen in the other cluster, even if the same name exists here.
  EXPECT_EQ(Mkdirs(near, "/out/new/x"), 0);
  EXPECT_EQ(lookupattr(far, "/d/new/x", nullptr, nullptr), 0);
  // Removes what was made through /out: /out is the directory /d over there and /root is the root
  // above it, so both paths meet.
  EXPECT_EQ(remove(near, "/root/d/new", true), 0);
  // Both links lead into the same cluster, so this is an ordinary rename there, from /d/sub to
  // /moved.
  EXPECT_EQ(rename(near, "/out/sub", "/root/moved"), 0);
  EXPECT_EQ(entries("/root"), "d only moved ");
  // A rename between clusters fails with EXDEV in either direction, and the listings below show
  // that nothing has moved.
  EXPECT_EQ(rename(near, "/root/moved", "/d/moved"), EXDEV);
  EXPECT_EQ(rename(near, "/d/near", "/out"), EXDEV);
  EXPECT_EQ(entries("/d"), "near ");
  EXPECT_EQ(entries("/out"), "");

  CreateArgs args;
  args.attr.mode = 0644;
  auto stream = create(near, "/out/file", args, &err);
  ASSERT_TRUE(stream) << err;
  // The stream belongs to the client of the cluster that holds the file, not to the one the caller
  // passed in.
  EXPECT_EQ(stream->inode()->client(), far);
  EXPECT_EQ(stream->closeFile(true), 0);
  EXPECT_EQ(truncate(near, "/out/file", 0), 0);
  EXPECT_EQ(remove(near, "/out/file", false), 0);
  EXPECT_EQ(lookupattr(far, "/d/file", nullptr, nullptr), ENOENT);

  ReleaseClient(near, WhenUnused::kPurge);
  ReleaseClient(far, WhenUnused::kPurge);
  ReleaseClient(far, WhenUnused::kPurge);  // the one that the created file keeps
  EXPECT_EQ(ClientRegistry::Get().NumClients(), 0u);
}

}  // namespace
}  // namespace vexa::fs
