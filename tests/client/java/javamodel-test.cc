// Java programs in processes of their own, with a cluster that fails now and then.
#include <gtest/gtest.h>
#include <unistd.h>

#include <map>

#include "fs/common/clock.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "tests/support/cluster.h"
#include "tests/support/javaprogram.h"

namespace vexa::fs {
namespace {

// One Java program works as several users while connections break and file servers stop in turn,
// and it must still end with "all agree". Afterwards the cluster's log is searched for requests
// that were sent under the wrong user. The environment has to be set before the program starts,
// because the new process inherits it.
class JavaModelTest : public testing::Test {
 protected:
  void SetUp() override {
    setenv("VEXA_HOME", cluster_.home().c_str(), 1);
    setenv("VEXA_GTRACE_DEFAULT_PATH", (cluster_.home() + "/trace").c_str(), 1);
    cluster_.LetActForOthers();
  }

  test::LocalCluster cluster_;
};

// Names begin with the number of the user they belong to.
template <typename Request>
void CheckUsers(test::LocalCluster& cluster, int procedure, std::string (*name)(const Request&)) {
  std::map<std::string, int> users;
  for (const test::Request& logged : cluster.Requests(FileServerProgramId, procedure)) {
    const auto request = logged.As<Request>();
    const std::string text = name(request);
    // Other names, such as those of shared directories, say nothing about a user.
    if (!text.starts_with("20")) continue;
    EXPECT_EQ(text.substr(0, 4), std::to_string(request.creds().uid())) << text;
    ++users[text.substr(0, 4)];
  }
  // With a single user a mix-up could not show, so at least two must have been seen.
  EXPECT_GT(users.size(), 1u) << "procedure " << procedure;
}

TEST_F(JavaModelTest, EightUsersWhileServersFail) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizer has to be in a process from its start";
#endif
  if (getuid() != 0) GTEST_SKIP() << "only root's directory says who may act for others";
  for (const int procedure :
       {CreateProc, UnlinkProc, RmdirProc, RenameProc, HardLinkProc, SymlinkProc, MkdirSUProc}) {
    // Every 40th call loses its connection without a reply. The client can't tell whether the
    // change was made and has to sort that out when it tries again.
    cluster_.Inject({.program = FileServerProgramId,
                     .procedure = procedure,
                     .every = 40,
                     .times = -1,
                     .reply = false,
                     .close = true});
  }
  cluster_.Log();
  test::JavaProgram java({"com.vexa.fs.jni.FileModel", test::LibraryPath(),
                          std::to_string(cluster_.Port("zuve0")), "1", "300"});
  // The servers take turns, fs0 for even i and fs1 for odd, and each is back before the next one
  // stops. The loop thus ends with both running.
  for (int i = 0; java.IsRunning(); ++i) {
    const std::string server = "fs" + std::to_string(i % 2);
    clk::SleepMs(700);
    cluster_.Stop(server);
    clk::SleepMs(200);
    cluster_.Start(server);
  }
  int status;
  // Without the library's log of broken connections.
  const std::string output = test::Replace(java.Wait(&status), test::kLogLines);
  EXPECT_EQ(status, 0);
  EXPECT_EQ(output, "all agree\n");
  cluster_.Heal();
  CheckUsers<CreateRequest>(cluster_, CreateProc, [](const auto& r) { return r.name(); });
  // A rename is judged by its old name, and a hard link below by the name of the new link.
  CheckUsers<RenameRequest>(cluster_, RenameProc, [](const auto& r) { return r.srcname(); });
  CheckUsers<UnlinkRequest>(cluster_, UnlinkProc, [](const auto& r) { return r.name(); });
  CheckUsers<HardLinkRequest>(cluster_, HardLinkProc, [](const auto& r) { return r.linkname(); });
  CheckUsers<SymlinkRequest>(cluster_, SymlinkProc, [](const auto& r) { return r.name(); });
}

}  // namespace
}  // namespace vexa::fs
