// File data that servers write to the client's pages, or read from there.
#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/common/compressor.h"
#include "fs/common/stats.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/cluster.h"
#include "tests/support/network.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Runs a cluster with RDMA switched on and checks that file contents stay right whether the data
// goes by RDMA or in the frames. The tests first call WarmUp, which repeats a write and a read
// until the logged requests show that RDMA was used. Then they read odd ranges, break connections
// or restart servers. The cluster and the file system handle are shared by all tests, so a test
// that makes servers refuse RDMA has to undo that.
constexpr size_t kMiB = 1 << 20;

class RdmaFiles : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    if (!test::NeedPrivateNetwork("eth1", "10.9.0.1")) return;
    setenv("SIMULATED_RDMA", "sim0:eth1", 1);
    setenv("VEXA_RDMA_SUPPORT", "true", 1);
    cluster_ = new test::LocalCluster({"--rdma=10.9.0.1", "fs.vexa.disable.rdma.transport=false"});
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    fs_ = hdfsConnect("local", 0);
    ASSERT_TRUE(fs_);
    g_clientSettings.configuredLocalIO = false;
    cluster_->Log();
  }
  static void TearDownTestSuite() {
    hdfsDisconnect(fs_);
    delete cluster_;
  }
  void TearDown() override { cluster_->Heal(); }

  static void Write(const std::string& name, const std::string& content) {
    hdfsFile file = hdfsOpenFile(fs_, name.c_str(), O_WRONLY, 0, 0, 0);
    ASSERT_TRUE(file);
    for (size_t at = 0; at < content.size(); at += kMiB) {
      const auto part = static_cast<tSize>(std::min(kMiB, content.size() - at));
      ASSERT_EQ(part, hdfsWrite(fs_, file, content.data() + at, part)) << errno;
    }
    ASSERT_EQ(0, hdfsCloseFile(fs_, file)) << errno;
  }
  static std::string Read(const std::string& name) {
    hdfsFile file = hdfsOpenFile(fs_, name.c_str(), O_RDONLY, 0, 0, 0);
    if (!file) return "";
    std::string content, part(kMiB, '\0');
    tSize got;
    while ((got = hdfsRead(fs_, file, part.data(), kMiB)) > 0) {
      content.append(part.data(), static_cast<size_t>(got));
    }
    // The loop ends at 0 for the end of the file and at a negative value for an error; only the
    // first is right.
    EXPECT_EQ(0, got) << errno;
    hdfsCloseFile(fs_, file);
    return content;
  }
  // Whether a file was written and read back without data in the frames.
  static bool GoesByRdma(const std::string& name, const std::string& content) {
    cluster_->Log();
    Write(name, content);
    EXPECT_TRUE(Read(name) == content);
    // One write request with data in its frame is enough for a no. For reads the data would be in
    // the reply, so the address in the request is looked at instead.
    for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileWriteMCProc)) {
      if (r.dataLen > 0) return false;
    }
    for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileReadMCProc)) {
      if (!r.As<ReadFileRequest>().has_rdmabaseaddr()) return false;
    }
    return true;
  }
  // RDMA connections are only made once file data is transferred.
  static void WarmUp() {
    // Gives up at the 50th failed try, or at once when contents differ. The ASSERT only leaves
    // this function, so the calling test goes on.
    const std::string content = test::SomeBytes(16 * kMiB);
    int tries = 0;
    while (!GoesByRdma("/warm", content) && !HasFailure()) ASSERT_LT(++tries, 50);
  }

  static inline test::LocalCluster* cluster_ = nullptr;
  static inline hdfsFS fs_ = nullptr;
};

TEST_F(RdmaFiles, DataStaysOutOfTheFrames) {
  WarmUp();
  // On a busy machine a transfer may take too long, and its data goes over TCP.
  const std::string content = test::SomeBytes(64 * kMiB, 5);
  int tries = 0;
  while (!GoesByRdma("/big", content) && !HasFailure()) ASSERT_LT(++tries, 5);
}

// Plain and compressed data, at any position in its pages.
TEST_F(RdmaFiles, TakesAnyRangeOfAnyFile) {
  WarmUp();
  VexClient* const client = connectCluster("local", {}, nullptr);
  // With chunks of 262144 bytes this makes two full ones and a third of 175713. A read of 8192
  // bytes at 262143 takes one byte from the first chunk and the rest from the second.
  const std::string content = test::SomeBytes(700'001, 3);
  for (const int compressor : {-1, int{CompressionType::LZ4}}) {
    const test::StoredAs as = {.chunkSize = 1 << 18, .compressor = compressor};
    const InodeRef file = test::NewFile(*client, as);
    test::Store(*client, file.get(), 0, content, as);
    const uint64_t before = clientStats.load()->brennRdmaReadResp;
    int reads = 0;
    for (const uint64_t start : {0, 100, 65000, 65536, 262'143, 500'000, 700'000}) {
      for (const uint32_t length : {1, 8192, 20'000, 300'000}) {
        std::string bytes(length, 'x');
        std::vector<iovec> iov(static_cast<size_t>(PagesIn(start, length)));
        FileRead read = {{.inode = file.get(),
                          .startOff = start,
                          .length = length,
                          .iov = iov.data(),
                          .numIov = fillIov(iov.data(), static_cast<int>(iov.size()), bytes.data(),
                                            start, length)}};
        // Reads end with the file: of 300000 bytes asked for at 500000 only 200001 exist, and at
        // 700000 a single one.
        const std::string expected = content.substr(start, length);
        ASSERT_EQ(expected.size(), read.Wait(*client));
        EXPECT_TRUE(bytes.substr(0, expected.size()) == expected) << start << " " << length;
        ++reads;
      }
    }
    // There are 28 reads for each way of storing. A read may need more than one response, so the
    // counter can rise by more.
    EXPECT_GE(clientStats.load()->brennRdmaReadResp, before + static_cast<uint64_t>(reads));
  }
  ReleaseClient(client);
}

TEST_F(RdmaFiles, GoesOnWithoutWhenThatFails) {
  const std::string content = test::SomeBytes(8 * kMiB, 9);
  // The refusal has to come last, because WarmUp at the start of a further round couldn't get RDMA
  // to work.
  for (const char* const how : {"close", "badkey", "refuse"}) {
    WarmUp();
    for (const char* const server : {"fs0", "fs1"}) {
      cluster_->Order(std::string("rdma ") + server + " " + how);
      // WarmUp has just made connections, and they have to be closed before a refusal of new ones
      // matters.
      if (strcmp(how, "refuse") == 0) cluster_->Order(std::string("rdma ") + server + " close");
    }
    Write("/file", content);
    EXPECT_TRUE(Read("/file") == content) << how;
  }
  // After a restart of the servers, the refusals are forgotten.
  for (const char* const server : {"fs0", "fs1"}) {
    cluster_->Order(std::string("rdma ") + server + " accept");
    cluster_->Stop(server);
    cluster_->Start(server);
    cluster_->Start(server);  // changes nothing
  }
  WarmUp();
}

TEST_F(RdmaFiles, EveryByteIsRightWhileItComesAndGoes) {
  WarmUp();
  std::atomic<bool> done{false};
  // Replies get lost after the data has been transferred.
  cluster_->Inject(
      {.program = FileServerProgramId, .every = 97, .times = -1, .reply = false, .close = true});
  std::thread trouble([&done] {
#if defined(__SANITIZE_THREAD__)
    constexpr int kPauseUs = 300'000;  // shorter pauses wouldn't let any transfer finish
#else
    constexpr int kPauseUs = 30'000;
#endif
    std::minstd_rand random(1);
    while (!done) {
      const std::string server = random() % 2 ? "fs0" : "fs1";
      // One time in eight the server is restarted, five times its connections are closed and twice
      // a bad key is used.
      const auto what = random() % 8;
      if (what == 0) {
        cluster_->Stop(server);
        usleep(20'000);
        cluster_->Start(server);
      } else {
        cluster_->Order("rdma " + server + (what < 6 ? " close" : " badkey"));
      }
      usleep(kPauseUs);
    }
  });
  // Taken while the trouble is already going on, so the final check needs an RDMA read that
  // succeeded in spite of it.
  const uint64_t before = clientStats.load()->brennRdmaReadResp;
  // On a busy machine it may take a while until a transfer succeeds.
  for (int i = 0; i < 4 || (clientStats.load()->brennRdmaReadResp == before && i < 40); ++i) {
    // Each round has its own seed, so data left from the round before would not pass for the new.
    const std::string content = test::SomeBytes(16 * kMiB, static_cast<uint32_t>(20 + i));
    Write("/trouble", content);
    EXPECT_TRUE(Read("/trouble") == content) << i;
  }
  done = true;
  // The thread uses the cluster and the local flag, so it has to end before the test does. Nothing
  // above may return early either: destroying a thread that wasn't joined terminates the process.
  trouble.join();
  EXPECT_GT(clientStats.load()->brennRdmaReadResp, before);
}

}  // namespace
}  // namespace vexa::fs
