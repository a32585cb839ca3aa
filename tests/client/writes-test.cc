// Written data on its way to the servers: what goes together, in which order, and who learns of a
// failure.

#include <gtest/gtest.h>

#include <atomic>
#include <cerrno>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodewrite.h"
#include "fs/client/fileclient/cc/settings.h"
#include "fs/client/fileclient/cc/stream.h"
#include "fs/common/clock.h"
#include "fs/common/compressor.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/rpc/unfinished.h"
#include "tests/support/cluster.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

constexpr uint32_t kKiB = 1024, kMiB = 1024 * kKiB;

// One cluster and one client serve all tests, and faults are taken back after each. The client is
// released before its cluster goes away.
class WritesTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    client_ = connectCluster("local", {}, nullptr);
    ASSERT_NE(client_, nullptr);
  }
  static void TearDownTestSuite() {
    ReleaseClient(client_, WhenUnused::kPurge);
    delete cluster_;
  }
  void TearDown() override { cluster_->Heal(); }

  // From the servers.
  static std::string Content(const InodeRef& file) {
    // There is room for one byte more than the file size, so bytes past the expected end would
    // show in the comparison, and an empty file still has a buffer.
    std::string bytes(file->fileSize() + 1, '\0');
    InodePlus stream(file, INPUT_STREAM, nullptr);
    const int64_t n = stream.pread(0, bytes.data(), static_cast<uint32_t>(bytes.size()));
    stream.closeFile(false);
    // A failed read becomes an empty string, which no test content equals.
    bytes.resize(n < 0 ? 0 : static_cast<size_t>(n));
    return bytes;
  }
  // Gives the write requests that the cluster has logged, decoded, in the order of the log.
  static std::vector<WriteFileRequest> Requests() {
    std::vector<WriteFileRequest> requests;
    for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileWriteMCProc)) {
      requests.push_back(r.As<WriteFileRequest>());
    }
    return requests;
  }

  static test::LocalCluster* cluster_;
  static VexClient* client_;
};
test::LocalCluster* WritesTest::cluster_ = nullptr;
VexClient* WritesTest::client_ = nullptr;

TEST_F(WritesTest, FromFrontToBack) {
  for (const bool local : {false, true}) {
    g_clientSettings.configuredLocalIO = local;
    for (const int compressor : {-1, int{CompressionType::LZF}, int{CompressionType::LZ4}}) {
      // A step of 777 bytes fits no chunk boundary. The 3,145,805 bytes then take 4,049 writes,
      // the last of 509 bytes, and must still reach the servers in fewer than 40 requests.
      for (const uint32_t step : {777u, 64 * kKiB, kMiB}) {
        // The odd 77 bytes make a fourth, nearly empty chunk after three full ones.
        const std::string content = test::SomeBytes(3 * kMiB + 77);
        const InodeRef file = test::NewFile(*client_, {.chunkSize = kMiB, .compressor = compressor});
        InodePlus stream(file, OUTPUT_STREAM, nullptr);
        // Logging begins after the file is made and before the first write, so that the count
        // below is for this round.
        cluster_->Log();
        for (size_t done = 0; done < content.size(); done += step) {
          const auto part = static_cast<uint32_t>(std::min<size_t>(step, content.size() - done));
          ASSERT_EQ(stream.write(&content[done], part), part);
        }
        EXPECT_EQ(stream.Tell(), content.size());
        // The content is read through a second stream, which can't see what the first one still
        // buffers.
        EXPECT_EQ(stream.flushBuffers(), 0);
        EXPECT_TRUE(Content(file) == content) << local << " " << compressor << " " << step;
        // Small steps don't mean small requests.
        EXPECT_LT(Requests().size(), 40u);
        EXPECT_EQ(stream.closeFile(true), 0);
        // Errors come back as negative numbers in place of the length.
        EXPECT_EQ(stream.write(content.data(), 1), -EBADF);
      }
    }
  }
}

}  // namespace
}  // namespace vexa::fs
