// Connections while host names can't be looked up.

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <netdb.h>

#include <cstring>
#include <fstream>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "tests/support/cluster.h"
#include "tests/support/tempdir.h"

// Replaces getaddrinfo for the whole test program, so that the flag below decides whether lookups
// fail. The test lists two clusters, of which only the default one is known by a host name, and
// checks that connecting to the default fails with EAGAIN instead of ending up at the other. Once
// the flag is cleared, the same calls have to succeed.
static bool dnsIsAway = true;

// Stands in for the C library's. There is one host, "far".
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints,
                           addrinfo** found) {
  if (dnsIsAway) return EAI_AGAIN;
  if (strcmp(name, "far") != 0) return EAI_NONAME;
  // RTLD_NEXT finds the definition after this one in the search order. A plain call by name would
  // come back here without end.
  static const auto real =
      reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
  return real("127.0.0.1", service, hints, found);
}

namespace vexa::fs {
namespace {

// Or programs would create their files in the second cluster.
TEST(DnsAway, NoOtherClusterBecomesTheDefault) {
  const test::LocalCluster first({"--name=first"}), second({"--name=second"});
  const std::string list = second.home() + "/conf/vexa-clusters.conf";
  std::string lines = test::ReadFile(first.home() + "/conf/vexa-clusters.conf");
  // The loop ends because "far" doesn't contain the text it looks for. Lines of the second cluster
  // are added afterwards and keep their numeric address.
  for (size_t at; (at = lines.find("127.0.0.1")) != std::string::npos;) lines.replace(at, 9, "far");
  lines += test::ReadFile(list);
  std::ofstream(list) << lines;
  setenv("VEXA_HOME", second.home().c_str(), 1);

  int err = 0;
  // This leaves an open client that a failing default could wrongly fall back to.
  VexClient* const other = connectCluster("second", {}, &err);
  ASSERT_NE(other, nullptr) << err;
  EXPECT_EQ(connectCluster("default", 0, {}, &err), nullptr);
  EXPECT_EQ(err, EAGAIN);
  EXPECT_EQ(connectVexaDBCluster("default", &err), nullptr);
  EXPECT_EQ(err, EAGAIN);
  EXPECT_EQ(connectPath("/file", &err), nullptr);
  EXPECT_EQ(err, EAGAIN);
  testing::internal::CaptureStderr();
  TellNoConnection("default", err);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Cannot connect to cluster default: the host names of the default cluster, first, "
            "can't be looked up (11)\n");
  testing::internal::CaptureStderr();
  TellNoConnection("second", err);
  EXPECT_EQ(testing::internal::GetCapturedStderr(),
            "Cannot connect to cluster second: Resource temporarily unavailable (11)\n");

  dnsIsAway = false;
  VexClient* const client = connectCluster("default", 0, {}, &err);
  ASSERT_NE(client, nullptr) << err;
  EXPECT_EQ(client->clusterName(), "first");
  // The same client is handed out a second time, hence the two releases below.
  EXPECT_EQ(connectPath("/file", &err), client);
  ReleaseClient(client);
  ReleaseClient(client, WhenUnused::kPurge);
  ReleaseClient(other, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs
