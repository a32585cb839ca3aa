// Reads of open files, compared with a bare connection that moves the same bytes in requests of the
// same size, as many at a time.
#include <malloc.h>

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "bench/bare.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/common/compressor.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

using bench::BareConnection;

// Reads files from end to end and at chosen positions, first over the network and then through
// shared memory, and times each against a bare connection or uncompressed files. The files are
// written once and shared by all rounds, while ReadAll opens a new stream each time. At the end
// Run measures how much heap a thousand open streams use.
constexpr uint32_t kFileSize = 64 << 20;

void ReadAll(const InodeRef& file, uint32_t step) {
  InodePlus stream(file, INPUT_STREAM, nullptr);
  std::vector<char> buffer(step);
  uint64_t done = 0;
  // Zero marks the end of the file and a negative number an error. Both end the loop, and the
  // total then shows whether anything is missing.
  for (int64_t n; (n = stream.read(buffer.data(), step)) > 0;) done += static_cast<uint64_t>(n);
  if (done != kFileSize) printf("only %lu bytes\n", done);
  stream.closeFile(false);
}

// glibc counts large blocks that it maps directly in hblkhd, not in uordblks, so both are needed.
size_t HeapBytes() { return mallinfo2().uordblks + mallinfo2().hblkhd; }

void Run() {
  BareConnection bare;  // before there are threads
  bench::OwnCluster cluster;
  VexClient* const client = cluster.client;
  std::vector<InodeRef> plain, packed;
  for (int i = 0; i < 8; ++i) {
    plain.push_back(test::NewFileOf(*client, kFileSize));
    packed.push_back(test::NewFileOf(*client, kFileSize, {.compressor = CompressionType::LZ4}));
  }

  for (const bool local : {false, true}) {
    // A global setting, so it is changed before this pass opens its streams.
    g_clientSettings.configuredLocalIO = local;
    printf("%s\n", local ? "Through shared memory" : "Over the network");
    for (const uint32_t step : {64 << 10, 1 << 20}) {
      const std::string name = "one reader, steps of " + std::to_string(step >> 10) + " KiB";
      bench::Compare(
          name.c_str(), "bare, 2 x 256 KiB", kFileSize, [&] { ReadAll(plain[0], step); },
          [&] { bare.Move(BareConnection::kRead, kFileSize, 256 << 10, 2); });
    }
    bench::Compare(
        "eight readers", "bare, 8 x 256 KiB", 8ul * kFileSize,
        [&] { bench::InThreads(8, [&](int i) { ReadAll(plain[i], 1 << 20); }); },
        [&] { bare.Move(BareConnection::kRead, 8ul * kFileSize, 256 << 10, 8); });
    bench::Compare(
        "eight readers of LZ4", "plain ones", 8ul * kFileSize,
        [&] { bench::InThreads(8, [&](int i) { ReadAll(packed[i], 1 << 20); }); },
        [&] { bench::InThreads(8, [&](int i) { ReadAll(plain[i], 1 << 20); }); });
    constexpr uint32_t kPiece = 128 << 10;
    // All 16 threads share this stream. That works because pread takes its own offset, so they
    // don't compete for a position.
    InodePlus stream(plain[0], INPUT_STREAM, nullptr);
    bench::Compare(
        "positional reads, 16 threads", "bare, 16 x 128 KiB", 8ul * kFileSize,
        [&] {
          bench::InThreads(16, [&](int i) {
            std::vector<char> buffer(kPiece);
            // Each thread reads half the file, 32 MiB. Sixteen of them make 512 MiB, the 8 *
            // kFileSize given to Compare.
            for (uint32_t at = 0; at < kFileSize / 2; at += kPiece) {
              // Thread i starts i * 4 MiB into the file and wraps at the end: thread 15 begins at
              // 60 MiB and goes on from 0 after 4 MiB.
              stream.pread((at + i * (kFileSize / 16)) % kFileSize, buffer.data(), kPiece);
            }
          });
        },
        [&] { bare.Move(BareConnection::kRead, 8ul * kFileSize, kPiece, 16); });
    stream.closeFile(false);
  }

  const size_t before = HeapBytes();
  std::vector<std::unique_ptr<InodePlus>> idle;
  for (int i = 0; i < 1000; ++i) {
    // The files are created inside the measured span too, so the figure includes what the client
    // keeps for them.
    idle.push_back(std::make_unique<InodePlus>(test::NewFile(*client), INPUT_STREAM, nullptr));
  }
  printf("a thousand open files take %zu KiB\n", (HeapBytes() - before) >> 10);
  // Closed only after the heap was read, so that all thousand were open at that moment.
  for (auto& stream : idle) stream->closeFile(false);
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
