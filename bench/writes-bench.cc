// Writes of open files beside a bare connection that moves the same bytes in requests of the same
// size, as many at a time.
#include <malloc.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <new>
#include <string>
#include <thread>
#include <vector>

#include "bench/bare.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/common/compressor.h"
#include "tests/support/cluster.h"
#include "tests/support/storedfile.h"

static thread_local size_t allocations = 0;

void* operator new(size_t size) {
  ++allocations;
  if (void* const memory = malloc(size)) return memory;
  abort();
}
void operator delete(void* memory) noexcept { free(memory); }
void operator delete(void* memory, size_t) noexcept { free(memory); }

namespace vexa::fs {
namespace {

using bench::BareConnection;

constexpr uint32_t kFileSize = 64 << 20;
constexpr uint32_t kRequest = 128 << 10;

const std::string& Data() {
  static const std::string data = test::SomeBytes(kFileSize);
  return data;
}

void WriteAll(const InodeRef& file, uint32_t step) {
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  for (uint32_t done = 0; done < kFileSize; done += step) {
    if (stream.write(&Data()[done], step) != step) printf("a write failed\n");
  }
  if (const int err = stream.closeFile(true)) printf("error %d\n", err);
}

template <typename F>
void InThreads(int count, F f) {
  std::vector<std::thread> threads;
  for (int i = 0; i < count; ++i) threads.emplace_back(f, i);
  for (std::thread& t : threads) t.join();
}

void Run() {
  BareConnection bare;  // before there are threads
  test::LocalCluster cluster({"--secure"});
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  setenv("VEXA_TICKETFILE_LOCATION", (cluster.home() + "/ticket").c_str(), 1);
  VexClient* const client = connectCluster("local", {}, nullptr);
  if (!client) return;
  std::vector<InodeRef> plain, packed, sealed;
  for (int i = 0; i < 8; ++i) {
    plain.push_back(test::NewFile(*client));
    packed.push_back(test::NewFile(*client, {.compressor = CompressionType::LZ4}));
    sealed.push_back(test::NewFile(*client, {.sealed = true}));
  }

  for (const bool local : {false, true}) {
    g_clientSettings.configuredLocalIO = local;
    printf("%s\n", local ? "Through shared memory" : "Over the network");
    for (const uint32_t step : {4 << 10, 64 << 10, 1 << 20}) {
      const std::string name = "one writer, steps of " + std::to_string(step >> 10) + " KiB";
      bench::Compare(
          name.c_str(), "bare, 8 x 128 KiB", kFileSize, [&] { WriteAll(plain[0], step); },
          [&] { bare.Move(BareConnection::kWrite, kFileSize, kRequest, 8); });
    }
    bench::Compare(
        "eight writers", "bare, 8 x 128 KiB", 8ul * kFileSize,
        [&] { InThreads(8, [&](int i) { WriteAll(plain[i], 1 << 20); }); },
        [&] { bare.Move(BareConnection::kWrite, 8ul * kFileSize, kRequest, 8); });
    bench::Compare(
        "eight writers of LZ4", "plain ones", 8ul * kFileSize,
        [&] { InThreads(8, [&](int i) { WriteAll(packed[i], 1 << 20); }); },
        [&] { InThreads(8, [&](int i) { WriteAll(plain[i], 1 << 20); }); });
    if (local) continue;  // nothing is encrypted there
    bench::Compare(
        "eight writers of encrypted files", "plain ones", 8ul * kFileSize,
        [&] { InThreads(8, [&](int i) { WriteAll(sealed[i], 1 << 20); }); },
        [&] { InThreads(8, [&](int i) { WriteAll(plain[i], 1 << 20); }); });
  }

  InodePlus stream(plain[0], OUTPUT_STREAM, nullptr);
  constexpr size_t kWrites = 100'000;
  size_t before = 0;
  for (size_t i = 0; i < 2 * kWrites; ++i) {
    if (i == kWrites) before = allocations;
    stream.write(&Data()[i * 100], 100);
  }
  printf("allocations for each write of 100 bytes: %.4f\n",
         static_cast<double>(allocations - before) / kWrites);
  stream.closeFile(true);
}

}  // namespace
}  // namespace vexa::fs

int main() {
  vexa::fs::Run();
  fflush(stdout);
  _exit(0);
}
