// Writes on a secure cluster, of files whose data has to be encrypted on its way.

#include <gtest/gtest.h>

#include <string>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/common/clock.h"
#include "fs/common/compressor.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Writes sealed files and inspects the logged write requests for a data key, an encrypted length
// and the amount of data sent along. DataIsEncrypted compares writes with local IO off and on,
// then flips that setting while a write is being retried. AlsoForOlderServers has FileWriteMCProc
// refused, which makes the client fall back to FileWriteProc. The log is restarted before the
// writes that are examined, so earlier requests don't mix with them.
class SealedWrites : public test::ClientTest {
 protected:
  static void SetUpTestSuite() { SetUpSecure(); }
};

TEST_F(SealedWrites, DataIsEncrypted) {
  clk::TestTime time;
  time.SkipSleeps();
  const std::string content = test::SomeBytes(500'000);
  for (const int compressor : {-1, int{CompressionType::LZ4}}) {
    const InodeRef file = test::NewFile(*client_, {.compressor = compressor, .sealed = true});
    InodePlus stream(file, READ_WRITE_STREAM, nullptr);
    g_clientSettings.configuredLocalIO = false;
    cluster_->Log();
    // Data that was damaged on its way is sent once more, unchanged.
    cluster_->Inject({.procedure = FileWriteMCProc, .status = ErrServerRetry});
    ASSERT_EQ(stream.write(content.data(), 500'000), 500'000);
    EXPECT_EQ(stream.flushBuffers(), 0);
    std::string key;
    uint64_t offset = 0;  // of the damaged request, which is the first to arrive
    for (const test::Request& logged : cluster_->Requests(FileServerProgramId, FileWriteMCProc)) {
      const auto request = logged.As<WriteFileRequest>();
      uint32_t plain = 0;
      for (const WriteRequestBlockInfo& block : request.blockinfo()) plain += block.length();
      // The payload is 32 bytes longer than its blocks together, whichever compressor made them:
      // blocks of 1,000 bytes in total have to give 1,032, both in the request and in what was
      // really sent.
      EXPECT_EQ(request.encryptedlength(), plain + 32);
      EXPECT_EQ(logged.dataLen, plain + 32);
      // The request that met the fault supplies key and offset. A later one at the same offset is
      // its repetition and must carry the same key. While the key is still empty nothing is
      // compared, because the offset isn't known yet.
      if (logged.hit) {
        key = request.datakey().key();
        offset = request.offset();
      } else if (!key.empty() && request.offset() == offset) {
        EXPECT_EQ(request.datakey().key(), key);
      }
    }
    // This also fails if no logged request met the fault, as the key would then still be empty.
    EXPECT_EQ(key.size(), 32u);

    std::string bytes(500'000, '\0');
    EXPECT_EQ(stream.pread(0, bytes.data(), 500'000), 500'000);
    EXPECT_TRUE(bytes == content);
    // Data that goes through this host's memory isn't encrypted.
    g_clientSettings.configuredLocalIO = true;
    cluster_->Log();
    EXPECT_EQ(stream.pwrite(0, content.data(), 100), 100);
    EXPECT_EQ(stream.closeFile(true), 0);
    const auto local = cluster_->Requests(FileServerProgramId, FileWriteMCProc);
    ASSERT_EQ(local.size(), 1u);
    EXPECT_FALSE(local[0].As<WriteFileRequest>().has_datakey());
    EXPECT_EQ(local[0].dataLen, 0u);
  }
  // Meanwhile a server on this host takes over.
  {
    client_->mountMode().Set(true);
    const InodeRef file = test::NewFile(*client_, {.sealed = true});
    InodePlus stream(file, READ_WRITE_STREAM, nullptr);
    g_clientSettings.configuredLocalIO = false;
    cluster_->Log();
    // The fault lasts until Heal(), so the client keeps retrying this one write while the setting
    // changes beneath it.
    cluster_->Inject(
        {.procedure = FileWriteMCProc, .times = -1, .status = ErrServerRetry, .delayMs = 1});
    EXPECT_EQ(stream.pwrite(0, content.data(), 100), 100);
    file->writes().FlushBuffersNoWait();
    // Counts from what is logged at the time of the call: with three requests there, awaitMore(2)
    // waits for the fifth.
    const auto awaitMore = [&](size_t count) {
      count += cluster_->Requests(FileServerProgramId, FileWriteMCProc).size();
      return cluster_->AwaitRequests(count, FileServerProgramId, FileWriteMCProc);
    };
    ASSERT_TRUE(awaitMore(1));
    g_clientSettings.configuredLocalIO = true;
    // Two more are awaited, since the first of them may have been prepared before the setting
    // changed.
    ASSERT_TRUE(awaitMore(2));
    cluster_->Heal();
    EXPECT_EQ(stream.closeFile(true), 0);
    // The close has waited for the write to succeed, so the last request is one that was made with
    // local IO on.
    const auto last = cluster_->Requests(FileServerProgramId, FileWriteMCProc).back();
    EXPECT_EQ(last.dataLen, 0u);
    EXPECT_FALSE(last.As<WriteFileRequest>().has_datakey());
    EXPECT_FALSE(last.As<WriteFileRequest>().has_encryptedlength());
  }
}

TEST_F(SealedWrites, AlsoForOlderServers) {
  g_clientSettings.configuredLocalIO = false;
  const std::string content = test::SomeBytes(500'000);
  const InodeRef file =
      test::NewFile(*client_, {.compressor = CompressionType::LZ4, .sealed = true});
  InodePlus stream(file, READ_WRITE_STREAM, nullptr);
  cluster_->Log();
  // The refused calls apply nothing, so what is read back below must have arrived through
  // FileWriteProc.
  cluster_->Inject({.procedure = FileWriteMCProc, .times = -1, .apply = false, .reject = 2});
  ASSERT_EQ(stream.write(content.data(), 500'000), 500'000);
  EXPECT_EQ(stream.flushBuffers(), 0);
  const auto requests = cluster_->Requests(FileServerProgramId, FileWriteProc);
  EXPECT_FALSE(requests.empty());
  for (const test::Request& r : requests) EXPECT_TRUE(r.As<WriteFileRequest>().has_datakey());
  std::string bytes(500'000, '\0');
  EXPECT_EQ(stream.pread(0, bytes.data(), 500'000), 500'000);
  EXPECT_TRUE(bytes == content);
  EXPECT_EQ(stream.closeFile(true), 0);
}

}  // namespace
}  // namespace vexa::fs
