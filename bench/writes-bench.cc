// Writes of open files, compared with a bare connection that moves the same bytes in requests of
// the same size, as many at a time.
#include <cstdio>
#include <string>
#include <vector>

#include "bench/allocations.h"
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

constexpr uint32_t kFileSize = 64 << 20;
constexpr uint32_t kRequest = 128 << 10;

// Made at the first call and then only read, so all writers can share it. C++ lets just one thread
// initialize it.
const std::string& Data() {
  static const std::string data = test::SomeBytes(kFileSize);
  return data;
}

// `step` must divide kFileSize, or the last write would reach past the end of the data. The steps
// used here, 4 KiB, 64 KiB and 1 MiB, all do.
void WriteAll(const InodeRef& file, uint32_t step) {
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  for (uint32_t done = 0; done < kFileSize; done += step) {
    if (stream.write(&Data()[done], step) != step) printf("a write failed\n");
  }
  // Closing belongs to the timed work, so that bytes which are still buffered count as well, and
  // so do their errors.
  if (const int err = stream.closeFile(true)) printf("error %d\n", err);
}

void Run() {
  BareConnection bare;  // before there are threads
  bench::OwnCluster cluster({"--secure"});
  VexClient* const client = cluster.client;
  // Eight files of each kind give each of the eight threads a file of its own.
  std::vector<InodeRef> plain, packed, sealed;
  for (int i = 0; i < 8; ++i) {
    plain.push_back(test::NewFile(*client));
    packed.push_back(test::NewFile(*client, {.compressor = CompressionType::LZ4}));
    sealed.push_back(test::NewFile(*client, {.sealed = true}));
  }

  for (const bool local : {false, true}) {
    // A global setting that outlasts the loop: the count of allocations at the end runs with the
    // last value, true.
    g_clientSettings.configuredLocalIO = local;
    printf("%s\n", local ? "Through shared memory" : "Over the network");
    for (const uint32_t step : {4 << 10, 64 << 10, 1 << 20}) {
      const std::string name = "one writer, steps of " + std::to_string(step >> 10) + " KiB";
      bench::Compare(
          name.c_str(), "bare, 8 x 128 KiB", kFileSize, [&] { WriteAll(plain[0], step); },
          [&] { bare.Move(BareConnection::kWrite, kFileSize, kRequest, 8); });
    }
    // The writers move 8 x 64 MiB = 512 MiB together, and the bare connection moves the same
    // total, still with eight requests at a time.
    bench::Compare(
        "eight writers", "bare, 8 x 128 KiB", 8ul * kFileSize,
        [&] { bench::InThreads(8, [&](int i) { WriteAll(plain[i], 1 << 20); }); },
        [&] { bare.Move(BareConnection::kWrite, 8ul * kFileSize, kRequest, 8); });
    // Here the baseline is the client's own plain writes, so the ratio shows what compression adds
    // or saves.
    bench::Compare(
        "eight writers of LZ4", "plain ones", 8ul * kFileSize,
        [&] { bench::InThreads(8, [&](int i) { WriteAll(packed[i], 1 << 20); }); },
        [&] { bench::InThreads(8, [&](int i) { WriteAll(plain[i], 1 << 20); }); });
    if (local) continue;  // nothing is encrypted there
    bench::Compare(
        "eight writers of encrypted files", "plain ones", 8ul * kFileSize,
        [&] { bench::InThreads(8, [&](int i) { WriteAll(sealed[i], 1 << 20); }); },
        [&] { bench::InThreads(8, [&](int i) { WriteAll(plain[i], 1 << 20); }); });
  }

  InodePlus stream(plain[0], OUTPUT_STREAM, nullptr);
  constexpr size_t kWrites = 100'000;
  long before = 0;
  // The first 100,000 writes only warm up, so that what is allocated once for the stream isn't
  // counted. Both halves together need 20,000,000 bytes, well within the 64 MiB of data.
  for (size_t i = 0; i < 2 * kWrites; ++i) {
    if (i == kWrites) before = bench::allocationsOfThread;
    stream.write(&Data()[i * 100], 100);
  }
  printf("allocations for each write of 100 bytes: %.4f\n",
         static_cast<double>(bench::allocationsOfThread - before) / kWrites);
  // Closed after the result is printed, so the allocations for closing stay out of it.
  stream.closeFile(true);
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
