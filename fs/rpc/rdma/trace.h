// Trace points of the RDMA transport. They go to the trace facility, or to standard error if the
// host program asked InitRdmaHelper for that. The code is in helper.cc.
#pragma once

#include <cstdint>
#include <cstdio>

#include "fs/common/tracepoint.h"

namespace vexa::fs {

extern bool g_UseStdErrForTrace;
extern int g_TraceLevel;  // for standard error: 1 (ERROR) to 4 (DEBUG)

// Starts a line on standard error; false when the level is off.
bool StartRdmaTraceLine(TraceLevel level, int line);

// An address for "%llx".
inline unsigned long long Hex(const void* p) { return reinterpret_cast<uintptr_t>(p); }

}  // namespace vexa::fs

// An IPv4 address in host order, for "%u.%u.%u.%u".
#define VEXA_OCTETS(ip) (ip) >> 24, (ip) >> 16 & 255, (ip) >> 8 & 255, (ip) & 255

#define RDMATRACE(level, ...)                                                             \
  do {                                                                                    \
    if (!::vexa::fs::g_UseStdErrForTrace) {                                               \
      TRACE(RDMA, level, __VA_ARGS__);                                                    \
    } else if (::vexa::fs::StartRdmaTraceLine(::vexa::fs::TraceLevel::level, __LINE__)) { \
      fprintf(stderr, __VA_ARGS__);                                                       \
      fputc('\n', stderr);                                                                \
      fflush(stderr);                                                                     \
    }                                                                                     \
  } while (false)
