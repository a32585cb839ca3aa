// Starts the library, once for the process: trace, RPC layer, options, and memory and threads for
// file data.
#pragma once

#include <cstdint>
#include <functional>

#include "fs/client/fileclient/cc/fwd.h"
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
  // Used where the settings say nothing; 0: the usual number.
  int numPoolThreads = 0;
  int numWriterThreads = 0;
  int numAsyncWorkThreads = 0;
};

// Every connect calls it; after the first success this only costs a comparison. 0 or an errno.
// After a failure the next call tries again, but doesn't start anything twice.
int init(const InitArgs& args);
// The same with ready options, for hosts with their own configuration. The core-site file, if there
// is one, names the default cluster. If the system refuses shared memory, these go on without.
int initWithParams(const VexClientInitParams& params, int numRpcThreads);
// Lets `ask` send requests to the default cluster, and returns its result. That cluster may be away
// while the program works with another one, which mustn't wait for it: EAGAIN after ten seconds,
// and at once for the next half minute. `ask` may still run then. The library must have started.
int AskDefaultCluster(std::function<int(VexClient&)> ask);
// Whether this process is a fork of one in which RPC threads ran, or in which the library was just
// starting. Its threads only exist in that process, and may have held locks here, so requests would
// wait for ever.
bool IsForkedCopy();

// Sets the trace levels of all modules, for instance "DEBUG" or "DEFAULT". Unknown names change
// nothing.
void SetTracing(const char* name);
// Writes out what has been traced so far: most programs that can't connect end at once.
void WriteTraces();

extern Mutex clientInitMutex;  // held while the library starts
extern IpAddr g_clientIp;      // this host's

// Sets how long a call may take, including its three tries: from 30 to 904 seconds. -1 when the
// value is out of range; if it is too short, errno is EINVAL.
int SetRpcTimeoutSec(int seconds);

// Sizes in pages of the shared segment.
struct ShmemSizes {
  int pages = 0;           // all
  int readAheadPages = 0;  // how many reading ahead may use
  int largePoolPages = 0;  // for the pool of large pages
};
// The sizes for the option's value, with the changes that environment variables make.
ShmemSizes getEnvShMemVariables(int memPoolSize);

}  // namespace vexa::fs
