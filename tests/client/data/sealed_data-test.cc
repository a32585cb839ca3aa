// File data that is encrypted on its way, in both directions.

#include <gtest/gtest.h>

#include <string>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/data/stream_async.h"
#include "fs/common/compressor.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/clienttest.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Writes 700,001 bytes to a sealed file on a cluster that SetUpSecure() prepares and reads them
// back with readll, pread and preadAsync, once with compressor -1 and once with LZ4. The request
// log is started after the flush, and the reads found in it must have asked for wire security. One
// answer is damaged on its way by an injected fault, yet the bytes have to match.
class SealedData : public test::ClientTest {
 protected:
  static void SetUpTestSuite() { SetUpSecure(); }
};

TEST_F(SealedData, ComesBackAsItWas) {
  g_clientSettings.configuredLocalIO = false;

  // With chunks of 262,144 bytes this makes two full ones and a third of 175,713 bytes, so a whole
  // read has to join several chunks.
  const std::string content = test::SomeBytes(700'001);
  const auto size = static_cast<uint32_t>(content.size());
  for (const int compressor : {-1, int{CompressionType::LZ4}}) {
    const InodeRef file =
        test::NewFile(*client_, {.chunkSize = 1 << 18, .compressor = compressor, .sealed = true});
    InodePlus stream(file, READ_WRITE_STREAM, nullptr);
    ASSERT_EQ(stream.write(content.data(), size), size);
    ASSERT_EQ(stream.flushBuffers(), 0);

    cluster_->Log();
    // A damaged answer is asked for again.
    cluster_->Inject({.procedure = FileReadMCProc, .flip = 5000});
    std::string bytes(size, '\0');
    EXPECT_EQ(stream.readll(0, bytes.data(), size), size);
    EXPECT_TRUE(bytes == content);
    for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileReadMCProc)) {
      EXPECT_TRUE(r.As<ReadFileRequest>().wiresecurityenabled());
    }
    // Behind offset 100 there are 699,901 bytes left, so the read stops short at the end of the
    // file.
    EXPECT_EQ(stream.pread(100, bytes.data(), size), size - 100);
    EXPECT_EQ(bytes.compare(0, size - 100, content, 100), 0);
    SyncWrapper done;
    preadAsync(&stream, {.pos = 5000, .length = 20'000}, bytes.data(), &SyncWrapper::Signal, &done);
    EXPECT_EQ(done.Wait(), 20'000);
    EXPECT_EQ(bytes.compare(0, 20'000, content, 5000, 20'000), 0);
    EXPECT_EQ(stream.closeFile(true), 0);
  }
}

}  // namespace
}  // namespace vexa::fs
