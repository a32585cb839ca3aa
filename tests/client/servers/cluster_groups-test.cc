/*
 * Tests how a group of clusters is turned into text and files that clients use to find servers.
 * The first two tests work on messages built in memory: one prints a cluster's server addresses,
 * the other merges the group with a local list. The third starts a local cluster, injects replies
 * to the group request, and checks the files under its conf directory as well as what the client
 * can look up. Its steps build on one another, since the connection, the files and the group
 * message carry over from step to step.
 */
#include "fs/client/fileclient/cc/servers/cluster_groups.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/common/util.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

// Appends one node whose hosts are consecutive addresses sharing port 7222. The first octet sits
// in the highest byte, so 0x0a000000 + 1 prints as 10.0.0.1.
void AddNode(int first, int count, google::protobuf::RepeatedPtrField<ZUVENodeIpPorts>* nodes) {
  IPPort* const server = nodes->Add()->add_internalipports();
  for (int i = 0; i < count; ++i) server->add_hosts(0x0a000000 + first + i);
  server->set_port(7222);
}

TEST(ClusterGroups, ServersAsText) {
  google::protobuf::RepeatedPtrField<ZUVENodeIpPorts> nodes;
  EXPECT_EQ(ZuveIpsString(nodes, 100), "");
  nodes.Add();  // without addresses
  EXPECT_EQ(ZuveIpsString(nodes, 100), "");
  AddNode(1, 2, &nodes);
  // A port without hosts yields no text, not even an extra separator.
  nodes.Add()->add_externalipports()->set_port(1);
  AddNode(3, 1, &nodes);
  nodes.rbegin()->add_externalipports()->add_hosts(0x14000001);
  nodes.rbegin()->mutable_externalipports(0)->set_port(65535);
  // A semicolon joins addresses of one node, internal before external, and a space separates
  // nodes.
  const std::string all = "10.0.0.1:7222;10.0.0.2:7222 10.0.0.3:7222;20.0.0.1:65535";
  EXPECT_EQ(ZuveIpsString(nodes, 100), all);
  // Too long a text is cut between addresses.
  for (size_t max = 0; max <= all.size(); ++max) {
    const std::string text = ZuveIpsString(nodes, max);
    EXPECT_LE(text.size(), max);
    EXPECT_TRUE(all.starts_with(text) && (text.size() == all.size() || text.empty() ||
                                          all[text.size()] == ';' || all[text.size()] == ' '))
        << text;
  }
}

TEST(ClusterGroups, List) {
  ClusterGroup group;
  const auto add = [&](const std::string& name, const std::string& ips) {
    group.Add()->set_clustername(name);
    group.rbegin()->set_zuveips(ips);
  };
  add("b", "10.0.0.2:7222");
  add("home", "ignored");
  // The last entry is still "home" here, so this must precede the next add. Node addresses win
  // over the plain text "ignored".
  AddNode(1, 1, group.rbegin()->mutable_zuvenodeipports());
  add("c", "10.0.0.3 10.0.0.4");
  add("empty", "");
  add("long", std::string(4096, '1'));
  // A line break in the addresses would add a forged "other" line to the list, so the whole entry
  // is dropped.
  add("evil", "10.0.0.5\nother secure=false 6.6.6.6");
  add("two words", "10.0.0.5");
  const std::string local =
      "# comment\n\nhome secure=false 10.9.9.9\nempty 10.0.0.7:1  x\n  #x\nalone\nlast 10.0.0.8";
  // The home cluster comes first, then the group's in their order, then local lines whose names
  // aren't listed yet. The local "home" is therefore dropped, while "empty" keeps its local line
  // because the group gives it no addresses.
  EXPECT_EQ(GlobalClusterList(group, "home", local),
            "home secure=true 10.0.0.1:7222\n"
            "b secure=true 10.0.0.2:7222\n"
            "c secure=true 10.0.0.3 10.0.0.4\n"
            "empty 10.0.0.7:1  x\n"
            "alone \n"
            "last 10.0.0.8\n");
}

// Ends with a line break, so copies can be joined directly and compared byte for byte.
constexpr char kCertificate[] = R"(-----BEGIN CERTIFICATE-----
MIIBcjCCARmgAwIBAgIUReS6K+IzFHykeVgA8d5R+m95bdgwCgYIKoZIzj0EAwIw
DjEMMAoGA1UEAwwDZmFyMCAXDTI2MTIyMzAyMjc0OVoYDzIxMjYxMTI5MDIyNzQ5
WjAOMQwwCgYDVQQDDANmYXIwWTATBgcqhkjOPQIBBggqhkjOPQMBBwNCAATaNLAn
kCp3+I8FafjzFOYV0gelHknDP6hU30mdozAy6qAtVTjfA7BhDyl/aJoWIoxbIOMe
COD3MRWMx/JMhZFDo1MwUTAdBgNVHQ4EFgQU0rCfZ3mXI3Lqhvn8csBtcfUW33Iw
HwYDVR0jBBgwFoAU0rCfZ3mXI3Lqhvn8csBtcfUW33IwDwYDVR0TAQH/BAUwAwEB
/zAKBggqhkjOPQQDAgNHADBEAiASTA7xGrYevrKyhVZYrRfxwJQi4k5NHhb44MFv
DChl7QIgGEP4oGtw9ie7h8DN/dVCSu9TBqM59T/BSVSnBPx5/FY=
-----END CERTIFICATE-----
)";

std::string Read(const std::string& path) {
  std::string text;
  ReadFileHead(path, 1 << 20, &text);
  return text;
}

TEST(ClusterGroups, Files) {
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  clientInitParams->shuffleZuveBindings = false;  // the master is the first to be asked
  int err = 0;
  VexClient* const client = connectCluster("local", {}, &err);
  ASSERT_NE(client, nullptr) << err;
  const std::string list = cluster.home() + "/conf/global-vexa-clusters.conf";
  const std::string truststore = cluster.home() + "/conf/global-ssl-truststore";

  zuve::ClusterGroupListResponse group, reply;
  group.add_ccconfs()->set_clustername("far");
  group.mutable_ccconfs(0)->set_zuveips("10.0.0.2:7222");
  group.mutable_ccconfs(0)->set_rootcacontent("no certificate");
  // Serializes the group as it stands at the call, so later changes need another call to be
  // served.
  const auto answer = [&] {
    cluster.Inject({.program = ZuveProgramId,
                    .procedure = zuve::ClusterGroupListProc,
                    .merge = group.SerializeAsString()});
  };
  answer();
  // The temporary stream closes at the end of the statement, so the text is on disk before the
  // update.
  std::ofstream(truststore) << "former";
  EXPECT_EQ(GetCGInfoAndUpdateGlobalConf(*client, &reply), 0);
  EXPECT_EQ(reply.ccconfs_size(), 1);
  EXPECT_TRUE(Read(list).starts_with("far secure=true 10.0.0.2:7222\nlocal ")) << Read(list);
  // Content that isn't a certificate leaves the truststore alone, yet the list is still written.
  EXPECT_EQ(Read(truststore), "former");
  EXPECT_EQ(ccp.load()->RefreshClusters(), 0);
  EXPECT_NE(ccp.load()->LookupCluster("far"), nullptr);

  // Two clusters, each with a second certificate that isn't taken.
  for (int i = 0; i < 2; ++i) {
    zuve::ClusterGroupConf* const conf = i ? group.add_ccconfs() : group.mutable_ccconfs(0);
    conf->set_clustername(i ? "farther" : "far");
    conf->set_zuveips("10.0.0.2:7222");
    conf->set_rootcacontent(std::string(kCertificate) + kCertificate);
  }
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // All threads write the same files at once and only read the group, which stays unchanged
    // until they are joined.
    threads.emplace_back([&] { UpdateGlobalNsClusters(group.ccconfs(), false); });
  }
  for (std::thread& t : threads) t.join();
  // One certificate per cluster remains, "former" is replaced, and four updates don't pile up
  // copies.
  EXPECT_EQ(Read(truststore), std::string(kCertificate) + kCertificate);

  cluster.Inject(
      {.program = ZuveProgramId, .procedure = zuve::ClusterGroupListProc, .status = EACCES});
  EXPECT_EQ(GetCGInfoAndUpdateGlobalConf(*client, &reply), EACCES);
  EXPECT_EQ(reply.status(), EACCES);
  EXPECT_FALSE(reply.errmsg().empty());
  for (const auto& entry : std::filesystem::directory_iterator(cluster.home() + "/conf")) {
    // The added dot keeps the two files themselves from matching.
    const std::string path = entry.path();  // temporary names begin with the file's own
    EXPECT_FALSE(path.starts_with(list + ".") || path.starts_with(truststore + ".")) << path;
  }

  // Somebody wants a cluster that only the group knows.
  group.clear_ccconfs();
  group.add_ccconfs()->set_clustername("newer");
  group.mutable_ccconfs(0)->set_zuveips("127.0.0.1:1");
  answer();
  EXPECT_EQ(connectCluster("newer", 0, {}, &err), nullptr);  // nobody is there
  // The name stays known although connecting failed, so the lookup got it from the group.
  EXPECT_NE(ccp.load()->LookupCluster("newer"), nullptr);

  RemoveGlobalNsClusters();
  EXPECT_FALSE(std::filesystem::exists(list));
  ReleaseClient(client, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs
