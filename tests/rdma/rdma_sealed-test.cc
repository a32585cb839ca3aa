// Encrypted file data by RDMA, in both directions.
#include <gtest/gtest.h>

#include <string>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/common/compressor.h"
#include "fs/common/stats.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/cluster.h"
#include "tests/support/network.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Writes encrypted files through the client, first without and then with compression, reads them
// back and compares them. Equal content alone would not show which way the data took, so the
// client's counters must grow by five in both directions, and the logged requests must include
// writes with both an RDMA address and a data key.
TEST(RdmaSealed, ComesBackAsItWas) {
  if (!test::EnterPrivateNetwork("eth1", "10.9.0.1")) GTEST_SKIP() << "no right to make a network";
  setenv("SIMULATED_RDMA", "sim0:eth1", 1);
  setenv("VEXA_RDMA_SUPPORT", "true", 1);
  test::LocalCluster cluster(
      {"--secure", "--rdma=10.9.0.1", "fs.vexa.disable.rdma.transport=false"});
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  setenv("VEXA_TICKETFILE_LOCATION", (cluster.home() + "/ticket").c_str(), 1);
  VexClient* const client = connectCluster("local", {}, nullptr);
  ASSERT_TRUE(client);
  g_clientSettings.configuredLocalIO = false;

  // Eleven chunks of 2^18 bytes and a rest of 116417, so the last chunk is a partial one.
  const std::string content = test::SomeBytes(3'000'001);
  const auto size = static_cast<uint32_t>(content.size());
  for (const int compressor : {-1, int{CompressionType::LZ4}}) {
    // RDMA connections are only made once file data is transferred.
    const auto& stats = *clientStats.load();
    // The counters run on through both rounds, so each round compares with its own start.
    const uint64_t reads = stats.brennRdmaReadResp, writes = stats.brennRdmaWriteResp;
    cluster.Log();
    // Early files may go another way while connections are still being made, so new files are
    // written until enough went by RDMA, at most 50.
    for (int i = 0;
         i < 50 && (stats.brennRdmaReadResp < reads + 5 || stats.brennRdmaWriteResp < writes + 5);
         ++i) {
      const InodeRef file =
          test::NewFile(*client, {.chunkSize = 1 << 18, .compressor = compressor, .sealed = true});
      InodePlus stream(file, READ_WRITE_STREAM, nullptr);
      ASSERT_EQ(stream.write(content.data(), size), size);
      ASSERT_EQ(stream.flushBuffers(), 0);
      std::string found(size, '\0');
      ASSERT_EQ(stream.pread(0, found.data(), size), size);
      // ASSERT_EQ would print three million bytes on a failure.
      ASSERT_TRUE(found == content);
    }
    EXPECT_GE(stats.brennRdmaReadResp, reads + 5);
    EXPECT_GE(stats.brennRdmaWriteResp, writes + 5);
    int sealed = 0;
    for (const test::Request& r : cluster.Requests(FileServerProgramId, FileWriteMCProc)) {
      const auto request = r.As<WriteFileRequest>();
      sealed += request.has_rdmabaseaddr() && request.has_datakey();
    }
    EXPECT_GE(sealed, 5);
  }
  ReleaseClient(client);
}

}  // namespace
}  // namespace vexa::fs
