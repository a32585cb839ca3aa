// Java programs in processes of their own, which load the library as users do.
#include <fcntl.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/cluster.h"
#include "tests/support/javaprogram.h"
#include "tests/support/manyfiles.h"

namespace vexa {
namespace {

// Each test prepares files or replies with a native client, runs one Java class in a new process
// and compares all it prints with the expected text. Both clusters and the client are shared by
// the whole suite, since starting them for each test would be slow. What one test injects must
// therefore be gone before the next, while its files stay.
class JavaProgramsTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    other_ = new test::LocalCluster({"--name=other"});
    cluster_->Introduce(*other_);
    // Has to come before connectCluster, which finds the cluster through it. The Java processes
    // inherit it too.
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    client_ = fs::connectCluster("local", {}, nullptr);
    ASSERT_NE(client_, nullptr);
  }
  static void TearDownTestSuite() {
    // The client goes first, while the servers that it talks to still run.
    fs::ReleaseClient(client_, fs::WhenUnused::kPurge);
    delete other_;
    delete cluster_;
  }
  void SetUp() override {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer has to be in a process from its start";
#endif
  }
  // Takes back injected replies that were not used up, as the next test has the same cluster.
  void TearDown() override { cluster_->Heal(); }

  // What a class of com.vexa.fs.jni prints. That includes the virtual machine's complaints about
  // natives, but not the library's log.
  static std::string Run(const std::string& program, const std::vector<std::string>& args) {
    std::vector<std::string> words = {"com.vexa.fs.jni." + program, test::LibraryPath()};
    words.insert(words.end(), args.begin(), args.end());
    int status;
    std::string output = test::JavaProgram(words).Wait(&status);
    // A bad exit becomes part of the text, so a test that compares the output sees a crash as
    // well: exit code 1 adds "status 1".
    if (status) output += "status " + std::to_string(status);
    // Log lines and the counts before "avail" differ from run to run and would spoil the
    // comparison.
    return test::Replace(test::Replace(output, test::kLogLines), " \\d+ avail");
  }

  // ---- What programs find

  static void Mkdir(fs::VexClient* client, const std::string& path) {
    fs::VexClntFileAttr attr;
    attr.mode = 0755;
    ASSERT_EQ(fs::mkdirs(client, path, attr, nullptr), 0) << path;
  }
  void Make(const std::vector<std::string>& files,
            const std::vector<std::pair<std::string, std::string>>& links) {
    int err = 0;
    for (const std::string& file : files) {
      ASSERT_TRUE(fs::create(client_, file, {.overwrite = true}, &err)) << file << ": " << err;
    }
    // Each pair is the link's path and then its target, while createSymlink takes the target
    // first.
    for (const auto& [path, target] : links) {
      ASSERT_EQ(fs::createSymlink(client_, target, path, true), 0) << path;
    }
  }

  static inline test::LocalCluster *cluster_, *other_;
  static inline fs::VexClient* client_;
};

TEST_F(JavaProgramsTest, ServesAndCalls) {
  EXPECT_EQ(Run("RpcProgram", {std::to_string(cluster_->Port("fs1"))}),
            "JniReplyWA Shrink: Released memory\ndone\n");
}

// Natives without a user object act for the user of the thread's former one.
TEST_F(JavaProgramsTest, UsersOfVirtualThreads) {
  cluster_->LetActForOthers();
  cluster_->Log();
  const std::string output = Run("VirtualProgram", {});
  // Done before the skip and the checks, so that programs of later tests don't inherit the
  // variable whichever way this one ends.
  unsetenv("VEXA_IMPERSONATION_ENABLED");
  if (output == "no virtual threads\n") GTEST_SKIP() << "needs Java 21 or newer";
  EXPECT_EQ(output, "done\n");
  int links = 0;
  for (const test::Request& request :
       cluster_->Requests(fs::FileServerProgramId, fs::PathWalkPlusProc)) {
    const auto walk = request.As<fs::PathWalkPlusRequest>();
    // The first part of the path is the number of the user who should be asking. For a name that
    // is no number atoi gives 0, and the request is passed over.
    const int user = atoi(walk.pathcomponents(0).c_str());
    const uint32_t uid = walk.creds().uid();
    if (user == 999) {
      // For user 999 the request may also carry no id, but never that of another user.
      EXPECT_TRUE(uid == 999 || uid == fs::Identity::kNoId) << "with a full stack: " << uid;
    } else if (user) {
      ++links;
      EXPECT_EQ(uid, static_cast<uint32_t>(user));
    }
  }
  // Without this count the loop would also pass if no request had been logged.
  EXPECT_EQ(links, 2000);
}

TEST_F(JavaProgramsTest, LargeDirectoryInASmallHeap) {
  Mkdir(client_, "/large");
  fs::Fid large;
  ASSERT_EQ(fs::lookupattr(client_, "/large", nullptr, &large), 0);
  // The files are made natively, so that Java has only the reading to do.
  ASSERT_EQ(test::MakeFiles(*client_, large, 100'000), 100'000);
  EXPECT_EQ(Run("TreeProgram", {"large"}), "done\n");
}

TEST_F(JavaProgramsTest, Lists) {
  fs::VexClient* const there = fs::connectCluster("other", {}, nullptr);
  ASSERT_NE(there, nullptr);
  Mkdir(there, "/there/x");
  int err = 0;
  ASSERT_TRUE(fs::create(there, "/there/x/f", {}, &err));
  Mkdir(client_, "/empty");
  // The links cover three cases: a target that doesn't exist, one that leads back up the tree, and
  // one in the other cluster.
  Make({"/d/f", "/d/e/g"}, {{"/d/l", "/none"}, {"/d/e/up", ".."}, {"/d2/away", "/vexa/other"}});
  // File ids depend on the run, so three numbers joined by dots become FID. The list stops at one
  // level: /d/e is in it, /d/e/g is not.
  EXPECT_EQ(test::Replace(Run("TreeProgram", {"lists"}), "\\d+[.]\\d+[.]\\d+", "FID"),
            "- FID\t/d/f\nd FID\t/d/e\nl FID\t/d/l\ndone\n");
  fs::ReleaseClient(there, fs::WhenUnused::kPurge);
}

TEST_F(JavaProgramsTest, PoliciesOfATree) {
  // None of the links may turn up in the output. Following up or top would lead round in a circle,
  // and dead leads nowhere.
  Make({"/tree/a", "/tree/d/f"},
       {{"/tree/d/up", ".."}, {"/tree/d/top", "/tree"}, {"/tree/dead", "/nowhere"}});
  cluster_->Inject(
      {.program = fs::FileServerProgramId, .procedure = fs::SetattrSUProc, .status = EACCES});
  EXPECT_EQ(Run("TreeProgram", {"policies"}),
            "/tree/d/f public,secret\n"
            "/tree\n"
            "/tree/a public\n"
            "/tree/d public\n"
            "/tree/d/f public\n"
            "/tree/d/f\n"
            "done\n");
}

TEST_F(JavaProgramsTest, Attributes) {
  Make({"/x/f"}, {{"/away", "/vexa/other"}});
  EXPECT_EQ(Run("TreeProgram", {"attributes"}), "done\n");
}

TEST_F(JavaProgramsTest, Volumes) {
  Mkdir(client_, "/x");
  // The volume must exist before the Java program starts and looks for it.
  cluster_->Order("volume extra 1");
  EXPECT_EQ(Run("TreeProgram", {"volumes"}), "done\n");
}

TEST_F(JavaProgramsTest, Places) {
  Make({"/x/f"}, {});
  const hdfsFS fs = hdfsConnect("default", 0);
  // With blocks of 262,144 bytes, the 1,000,000 bytes written below fill three blocks and 213,568
  // bytes of a fourth, so the file has several places to report.
  const hdfsFile big = hdfsOpenFile(fs, "/x/big", O_WRONLY, 0, 0, 262'144);
  const std::string data(1'000'000, 'x');
  ASSERT_EQ(hdfsWrite(fs, big, data.data(), 1'000'000), 1'000'000);
  // The file is closed before the program starts, so that Java sees its full length.
  ASSERT_EQ(hdfsCloseFile(fs, big), 0);
  hdfsDisconnect(fs);

  fs::GatewayLookupResponse gateways;
  gateways.set_source(fs::GW_SOURCE_ZUVE);
  fs::IPPort& gateway = *gateways.add_ipports();
  gateway.set_port(7000);
  // Both hosts go into one entry and so share port 7000. Each is an IPv4 address held as a number.
  for (const int32_t host : {0x0a000001, 0x0a000002}) gateway.add_hosts(host);
  // Status 0 with a body makes the look up succeed with these gateways, though none of them runs.
  cluster_->Inject({.program = fs::DBServerProgramId,
                    .procedure = fs::GatewayLookupProc,
                    .status = 0,
                    .body = gateways.SerializeAsString()});
  EXPECT_EQ(Run("TreeProgram", {"places"}), "done\n");
}

}  // namespace
}  // namespace vexa
