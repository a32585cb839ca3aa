// The log of the RPC layer, for operators who examine connections and frames: lines of text on a
// stream, separate from the trace. Off except for errors, until the environment variable
// VEXA_RPCTRACE or the admin program raises the verbosity.
//
//   RPCLOG(0, "totalLen bad, %u\n", len);       // always
//   RPCLOG(3, "Closing connection %s\n", peer);  // when the verbosity is 3 or more
//   RPCLOG_RARELY("bad frame from %s", peer);     // always, but not again and again
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>

#include "fs/common/throttle.h"

namespace vexa::fs {

extern std::atomic<int> rpcLogLevel;

// The default is standard error. A stream stays in use until the process ends.
void SetRpcLogStream(FILE* stream);
FILE* GetRpcLogStream();
void RpcLogLine(int line, const char* format, ...) __attribute__((format(printf, 2, 3), cold));

}  // namespace vexa::fs

#define RPCLOG(level, ...)                                                  \
  do {                                                                      \
    if (::vexa::fs::rpcLogLevel.load(std::memory_order_relaxed) >= (level)) \
      ::vexa::fs::RpcLogLine(__LINE__, __VA_ARGS__);                        \
  } while (false)

// For lines that any peer can cause as often as it likes. Each line ends with how many there were.
#define RPCLOG_RARELY(format, ...)                                                          \
  do {                                                                                      \
    static ::vexa::fs::Throttle vexaThrottle;                                               \
    if (const int vexaTimes = vexaThrottle.Count())                                         \
      ::vexa::fs::RpcLogLine(__LINE__, format " hit %d times\n" __VA_OPT__(, ) __VA_ARGS__, \
                             vexaTimes);                                                    \
  } while (false)
