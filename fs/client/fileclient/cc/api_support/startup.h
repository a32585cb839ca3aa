// Brings the library up, once for the process: trace, RPC layer, options, memory and threads for
// file data.
#pragma once

#include <cstdint>

#include "fs/common/ipaddr.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

struct VexClientInitParams;

struct InitArgs {
  const char* logFile = nullptr;
  const char* clusterConfFile = nullptr;  // instead of the installation's cluster list
  const char* coreSitePath = nullptr;
  const char* processName = nullptr;
  int numListenThreads = 0;
  int numRpcThreads = 1;
  // Where the settings say nothing; 0: the usual number.
  int numPoolThreads = 0;
  int numWriterThreads = 0;
  int numAsyncWorkThreads = 0;
};

// Every connect calls it; after the first success it costs one comparison. 0 or an errno; the next
// call tries again, without starting twice what has started.
int init(const InitArgs& args);
// The same with ready options, for hosts that have their own configuration. The core-site file,
// where there is one, tells the default cluster.
int initWithParams(const VexClientInitParams& params, int numRpcThreads);
// Whether this process is a fork of one in which the library had started. The threads stayed there,
// perhaps with locks held here, so that requests would wait for ever.
bool IsForkedCopy();

// The trace levels of all modules: "DEBUG" for instance, or "DEFAULT". Other names change nothing.
void SetTracing(const char* name);
// Writes out what has been traced so far. When a program can't connect it mostly ends.
void WriteTraces();

extern Mutex clientInitMutex;  // held while the library starts
extern IpAddr g_clientIp;      // of this host

// How long a call may take with its three tries, from 30 to 904. -1 when it is out of range, with
// errno EINVAL when it is too short.
int SetRpcTimeoutSec(int seconds);

// In pages of the shared segment.
struct ShmemSizes {
  int pages = 0;           // all
  int readAheadPages = 0;  // that reading ahead may take
  int largePoolPages = 0;  // for the pool of large pages
};
// What the environment makes of the option.
ShmemSizes getEnvShMemVariables(int memPoolSize);

}  // namespace vexa::fs
