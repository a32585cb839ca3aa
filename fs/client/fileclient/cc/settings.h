// Process-wide settings of the file client, the same for all clusters.
//
// Start-up fills them from the options, the environment and whoever hosts the library, before the
// first client exists. From then on the plain ones are only read; those that change later are
// atomic.
#pragma once

#include <atomic>
#include <cstdint>

namespace vexa::fs {

struct ClientSettings {
  // Locations of containers.
  std::atomic<uint32_t> expireCidCacheInSecs{43200};  // 0: for ever
  std::atomic<bool> disableHardMount{false};          // clients give up when no server answers
  int rpcServerSelectFuncType = 0;                    // how one of a server's ports is chosen
  bool shuffleZuveBindings = false;
  uint32_t highMemoryThresholdPercentageToDie = 0;    // 0: no limit

  // Identity.
  bool resolveUserAtServer = false;  // on clusters without security
  bool isPrivilegedProcess = false;
  int ticketRefreshInterval = 30;    // seconds

  // File data.
  std::atomic<bool> configuredLocalIO{true};  // servers of this host may use the shared memory
  bool aggregateWrites = true;                // gather writes over several calls
  bool flushUnaligned = false;                // don't wait until a block of 8 KiB is complete
  bool flushInline = false;                   // the writer sends its own data
  int idleFlusherTimeout = 3;                 // seconds a buffer may stay open; 0: for ever
  bool evenlySpreadData = false;              // FUSE
  uint32_t maxRWClientSlabBufs = 1024;        // work areas kept for reuse, for each type
  uint32_t dbAsyncWorkThreads = 2;            // queues for requests to file servers, at most 16

  // Names.
  bool usePhantomFilesDir = false;  // where FUSE parks removed files that are still open
  uint32_t globalUmask = 022;
  bool chunkSizePresentInConf = false;
  uint64_t chunkSize = 0;           // of new files, when the options name one

  std::atomic<int> slowOpsTraceThreshold{0};  // ms; 0: slow requests aren't traced
};

extern ClientSettings g_clientSettings;

}  // namespace vexa::fs
