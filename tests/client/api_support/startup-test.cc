/*
 * Starts the client library under conditions where something is lacking: shared memory, a group,
 * descriptors, or threads after a fork. What the library sets up is global to the process, so
 * these cases run in the child that EXPECT_EXIT forks and report through its exit code. Settings
 * made before the fork are inherited by the child and have to be put back in the parent.
 * GoogleTest runs suites whose names end in DeathTest first, so the last test can start the
 * library in the process itself.
 */
#include "fs/client/fileclient/cc/api_support/startup.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

// As on hosts that allow no shared memory, or not this much.
TEST(StartupDeathTest, OnlyCProgramsNeedSharedMemory) {
  test::MakeHome();
  VexClientInitParams params;
  params.memPoolSize = INT_MAX;
  // The message shows that shared memory was tried and refused, yet the start succeeds. With init,
  // below, the same refusal is fatal.
  EXPECT_EXIT(exit(initWithParams(params, 1)), testing::ExitedWithCode(0), "shmem init of");
  *clientInitParams = params;
  g_skipCoreSiteXml = true;
  EXPECT_EXIT(exit(init({})), testing::ExitedWithCode(ENOMEM), "shmem init of");
  *clientInitParams = {};
  g_skipCoreSiteXml = false;
}

// A server would take the process's memory for another's, which has the same number on the host.
TEST(StartupDeathTest, OnlyOnTheHostServersGetSharedMemory) {
  if (system("unshare --ipc true") != 0) GTEST_SKIP() << "no right to make an IPC namespace";
  test::MakeHome();
  const auto start = [] {
    // A separate code, so that a failed setup isn't taken for a result of the library.
    if (unshare(CLONE_NEWIPC) != 0) _exit(2);
    _exit(initWithParams({}, 1) != 0 || g_clientSettings.configuredLocalIO);
  };
  EXPECT_EXIT(start(), testing::ExitedWithCode(0), "");
}

TEST(StartupDeathTest, AUserNamespaceMayLackThePlatformsGroup) {
  if (system("unshare --user true") != 0) GTEST_SKIP() << "no right to make a user namespace";
#ifdef __SANITIZE_THREAD__
  GTEST_SKIP() << "the sanitizer's own thread keeps the process in its user namespace";
#endif
  test::MakeHome();
  const auto start = [] {
    if (unshare(CLONE_NEWUSER) != 0) _exit(2);
    // Maps only user 0. No groups are mapped, so they have no valid number inside the namespace.
    std::ofstream("/proc/self/uid_map") << "0 0 1";
    g_skipCoreSiteXml = true;
    _exit(init({}));
  };
  EXPECT_EXIT(start(), testing::ExitedWithCode(0), "");
}

// With the user's number in place of the name, relative paths would lead elsewhere for good.
TEST(StartupDeathTest, WithoutDescriptorsTheUserIsLookedUpAgain) {
  test::MakeHome();
  const auto startTwice = [] {
    rlimit usual, none;
    getrlimit(RLIMIT_NOFILE, &usual);
    // Only the soft limit is lowered. The hard one stays, so the process may raise it again below.
    none = {.rlim_cur = 0, .rlim_max = usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &none);
    g_skipCoreSiteXml = true;
    const int err = init({});
    setrlimit(RLIMIT_NOFILE, &usual);
    // If the first start succeeds against expectation, this exits with 0, but the test still fails
    // for want of the message.
    if (err != EMFILE) exit(err);
    if (init({}) != 0) exit(EINVAL);
    fprintf(stderr, "starts in %s", getWorkingDirectory().c_str());
    exit(0);
  };
  EXPECT_EXIT(startTwice(), testing::ExitedWithCode(0),
              std::string("starts in /user/") + getpwuid(getuid())->pw_name);
}

// The thread that was starting the library doesn't exist in the child.
TEST(StartupDeathTest, AChildForkedMeanwhileIsTold) {
  // The child is forked while this thread holds the mutex, and has no thread that could ever
  // release it.
  const MutexLock starting(clientInitMutex);
  const auto start = [] {
    // Ends the child with a signal if init blocks on the mutex, so that the test fails instead of
    // hanging.
    alarm(20);
    _exit(init({}));
  };
  EXPECT_EXIT(start(), testing::ExitedWithCode(ESTALE), "");
}

// Some of the library's threads may run although it couldn't start.
TEST(StartupDeathTest, AfterAFailedStartAChildIsOnlyToldIfItLacksThreads) {
  test::MakeHome();
  const auto startAndFork = [](int failure) {
    if (init({}) != failure) _exit(2);
    const pid_t child = fork();
    // The grandchild passes its answer on through two exit codes: 1 if it is told that it is a
    // copy, 0 if not.
    if (child == 0) _exit(IsForkedCopy());
    int status = -1;
    waitpid(child, &status, 0);
    _exit(WEXITSTATUS(status));
  };
  // This start fails before there are threads to lose, so the forked child may carry on. The
  // failure for want of memory comes later, and there the child must be told.
  EXPECT_EXIT(startAndFork(ENOENT), testing::ExitedWithCode(0), "") << "without core-site.xml";
  g_skipCoreSiteXml = true;
  clientInitParams->memPoolSize = INT_MAX;
  EXPECT_EXIT(startAndFork(ENOMEM), testing::ExitedWithCode(1), "shmem init of");
  *clientInitParams = {};
  g_skipCoreSiteXml = false;
}

TEST(Startup, WithOptionsOfItsOwnTheCoreSiteFileTellsTheDefaultCluster) {
  const std::string home = test::MakeHome(), site = home + "/hadoop/hadoop-9/etc/hadoop";
  std::filesystem::create_directories(site);
  // The version names the directory that is searched, here hadoop-9. Each of these streams is a
  // temporary and is closed at the end of its statement, before the library reads the file.
  std::ofstream(home + "/hadoop/hadoopversion") << "9\n";
  std::ofstream(site + "/core-site.xml")
      << "<a><b><name>fs.default.name</name><value>vexafs://10.0.7.1/</value></b></a>";
  std::ofstream(home + "/conf/vexa-clusters.conf") << "c1 10.0.0.1:7222\n";

  ASSERT_EQ(initWithParams({}, 1), 0);
  // The value in core-site.xml has no port, so 7222 is added. The cluster in the list is still
  // known, but isn't the default.
  EXPECT_STREQ(ccp.load()->GetDefaultClusterName(), "10.0.7.1:7222");
  EXPECT_NE(ccp.load()->LookupCluster("c1"), nullptr);
}

}  // namespace
}  // namespace vexa::fs
