// Which scheduler queue the calling thread serves, for code that only needs to know that.
// Threads bind themselves with GlobalDispatch::SetMyCpuQid (fs/rpc/dispatch.h).
#pragma once

#include <pthread.h>

#include <cstdint>

namespace vexa::fs {

constexpr int kMaxInstances = 32;  // RPC instances of a process; the library itself uses 0
constexpr int kQueuesPerInstance = 31;

// The thread key that holds (instance << 32) | queue. A host program that runs a scheduler of
// its own points this at its key, so that both agree on one binding; that happens while the
// library starts, before any thread is bound.
extern pthread_key_t* CpuQKey;

inline uint64_t MyCpuQValue() { return reinterpret_cast<uint64_t>(pthread_getspecific(*CpuQKey)); }

// 0 for every thread that serves no queue.
inline uint16_t MyCpuQid() { return static_cast<uint16_t>(MyCpuQValue()); }
inline int MyInstance() { return static_cast<int>(MyCpuQValue() >> 32); }

}  // namespace vexa::fs
