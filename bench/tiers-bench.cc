// Reads of files that lie in a storage tier, compared with reads of the same files from their own
// servers.
#include <unistd.h>

#include <cstdio>
#include <string>
#include <vector>

#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/tiers/tiertokens.h"
#include "fs/common/compressor.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/gateway_procs.h"
#include "tests/support/cluster.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

constexpr uint32_t kFileSize = 64 << 20;
constexpr uint32_t kMiB = 1 << 20;

// The tier keeps its data in files of this size.
void Offload(test::LocalCluster& cluster, Inode* file, uint32_t tierFileSize) {
  // The size must be set before the offload that is to use it.
  cluster.Order("tier file " + std::to_string(tierFileSize));
  cluster.Order("offload " + file->primaryFid().ToString() + " 0");
}

// Returns the most memory that the file's records took.
uint32_t ReadAll(const InodeRef& file) {
  // Each call opens its own stream and reads from the start, in 64 steps of 1 MiB.
  InodePlus stream(file, INPUT_STREAM, nullptr);
  std::vector<char> buffer(kMiB);
  uint32_t memory = 0;
  for (uint64_t at = 0; at < kFileSize; at += kMiB) {
    if (stream.read(buffer.data(), kMiB) != kMiB) printf("not all of it\n");
    // Looked at after each read, since the cache may be smaller again by the end. What it holds in
    // the middle of a read isn't seen.
    memory = std::max(memory, StripeletTokenCache::Of(file.get()).cachedBytes());
  }
  stream.closeFile(false);
  return memory;
}

void Run() {
  bench::OwnCluster cluster;
  VexClient* const client = cluster.client;
  // Keeps reads from going through shared memory, so both files are read over the network.
  g_clientSettings.configuredLocalIO = false;

  for (const int compressor : {-1, int{CompressionType::LZ4}}) {
    const test::StoredAs as = {.compressor = compressor};
    // Two files stored in the same way, of which only one is offloaded, so that the comparison
    // shows just the effect of the tier.
    const InodeRef here = test::NewFileOf(*client, kFileSize, as),
                   tiered = test::NewFileOf(*client, kFileSize, as);
    Offload(cluster, tiered.get(), kFileSize);
    bench::Compare(
        compressor < 0 ? "one reader" : "one reader of LZ4", "before it was offloaded", kFileSize,
        [&] { ReadAll(tiered); }, [&] { ReadAll(here); });
    // The records are counted for the plain file only.
    if (compressor >= 0) continue;

    // Starts the count here, so that the requests of the comparison above aren't included.
    cluster.Log();
    const uint32_t memory = ReadAll(tiered);
    const size_t requests =
        cluster.Requests(FileServerProgramId, FileClusterScanProc).size() +
        cluster.Requests(SORNGatewayServerProgramId, sorngateway::GetVcdLocationsProc).size();
    // 64 MiB are 16 pieces of 4 MiB, so 32 requests would print as 2.
    printf("records: %.3g requests for each 4 MiB, %u KiB of memory\n",
           static_cast<double>(requests) / (kFileSize / kMiB / 4), memory >> 10);
    cluster.Order("log off");
  }

  const InodeRef scattered = test::NewFileOf(*client, kFileSize);
  // With tier files of 64 KiB, a read of 512 KiB touches eight of them.
  Offload(cluster, scattered.get(), 64 << 10);
  InodePlus stream(scattered, INPUT_STREAM, nullptr);
  // Set only now, so that writing and offloading the files isn't slowed down.
  cluster.Inject({.program = FileServerProgramId, .times = -1, .delayMs = 1});
  constexpr int kReads = 100;
  const auto read = [&](uint32_t length) {
    std::vector<char> buffer(length);
    for (int i = 0; i < kReads; ++i) stream.pread(kMiB, buffer.data(), length);
  };
  // The two sides should take about as long if the eight parts are fetched at the same time.
  // Fetched in turn, 100 reads would wait some 800 ms instead of 100. The amount is in reads, not
  // bytes, as the lengths differ.
  bench::Compare(
      "reads of 512 KiB in eight places", "64 KiB, each request takes 1 ms", kReads,
      [&] { read(512 << 10); }, [&] { read(64 << 10); }, "million reads/s");
  stream.closeFile(false);
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
