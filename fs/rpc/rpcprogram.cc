/*
 * Provides the default handlers of a served program and the pooled contexts that hold its calls.
 * Alloc takes a context from the pool of one server, SetCaller ties it to a connection and counts
 * it on the binding, and Free takes back that count, wipes the context and returns it to the same
 * pool. Each pool has its own mutex, which also covers counting and walking its contexts.
 */
#include "fs/rpc/rpcprogram.h"

#include <cstdio>
#include <cstdlib>

#include "fs/common/cpuq.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpclog.h"

namespace vexa::fs {
namespace {

// A program has to override the handler through which its calls are delivered; the inherited ones
// end the process.
[[noreturn]] void NotServed(uint32_t programId) {
  fprintf(stderr, "Program %u is exported but doesn't take calls\n", programId);
  abort();
}

// Answers leave on the server's thread and calls from this process arrive on any, so contexts
// come and go on several threads.
struct ContextPool {
  Mutex mtx;
  WASlab<RpcCallContext> slab VEXA_GUARDED_BY(mtx){"RpcCallContext"};
};

// The pools are never deleted, so threads still running at exit can use them. With 4 servers per
// instance, instance 1 and server 2 would give index 6.
ContextPool& PoolOf(int instance, int serverIndex) {
  static ContextPool* const pools = new ContextPool[kMaxInstances * kServersPerInstance];
  return pools[instance * kServersPerInstance + serverIndex];
}

}  // namespace

RpcProgram::~RpcProgram() = default;

void RpcProgram::RequestArrived(RpcBinding*, RpcCallContext*, uint16_t, uint32_t, const void*) {
  NotServed(programId_);
}

void RpcProgram::JniRequestArrived(void*, RpcBinding*, RpcCallContext*, uint16_t, uint32_t,
                                   const void*) {
  NotServed(programId_);
}

int RpcProgram::CpuQ(uint16_t) const { return cpuQ_; }

RpcCallContext::RpcCallContext() : creds(new CredentialsMsg) {}
RpcCallContext::~RpcCallContext() = default;

RpcCallContext* RpcCallContext::Alloc(int instance, int serverIndex) {
  ContextPool& pool = PoolOf(instance, serverIndex);
  RpcCallContext* context;
  {
    MutexLock lock(pool.mtx);
    context = pool.slab.Allocate();
  }
  context->state.store(HaveRequest, std::memory_order_relaxed);
  context->iid_ = static_cast<uint8_t>(instance);
  context->serverId_ = static_cast<uint8_t>(serverIndex);
  return context;
}

// Call it at most once per context, as Free takes back a single count.
void RpcCallContext::SetCaller(RpcConnection* connection) {
  conn = connection;
  myConnId = connection->myConnId_;
  bindingEpoch = connection->binding_->epoch_;
  connection->binding_->callers_.fetch_add(1, std::memory_order_relaxed);
}

void RpcCallContext::Free() {
  // This has to precede the wipe below, which sets conn to null.
  if (conn) conn->binding_->callers_.fetch_sub(1, std::memory_order_release);
  // The next call must not see anything from this one, least of all the caller's identity.
  creds->Clear();
  ticket.reset();
  largeMsg_.reset();
  *static_cast<RpcCallInfo*>(this) = {};

  // iid_ and serverId_ lie outside RpcCallInfo, so the wipe has left them intact.
  ContextPool& pool = PoolOf(iid_, serverId_);
  MutexLock lock(pool.mtx);
  pool.slab.Free(this);
}

void RpcCallContext::ShrinkSlab() {
  int released = 0;
  for (int i = 0; i < kMaxInstances * kServersPerInstance; ++i) {
    ContextPool& pool = PoolOf(i / kServersPerInstance, i % kServersPerInstance);
    MutexLock lock(pool.mtx);
    released += pool.slab.availCount();
    pool.slab.Shrink();
  }
  RPCLOG(0, "RpcCallContext Shrink: Released memory %d avail\n", released);
}

void RpcCallContext::CountSlab(int instance, int serverIndex, int* active, int* avail) {
  ContextPool& pool = PoolOf(instance, serverIndex);
  MutexLock lock(pool.mtx);
  *active = pool.slab.activeCount();
  *avail = pool.slab.availCount();
}

// `visit` runs under the pool's mutex: no context can be freed meanwhile, and it must not itself
// call Alloc or Free for this pool.
void RpcCallContext::ForEachActive(int instance, int serverIndex,
                                   const std::function<bool(const RpcCallContext&)>& visit) {
  ContextPool& pool = PoolOf(instance, serverIndex);
  MutexLock lock(pool.mtx);
  const RpcCallContext* context = pool.slab.FirstActive();
  while (context && visit(*context)) context = pool.slab.NextActive(context);
}

uint8_t* RpcCallContext::MakeMessageBuffer(uint32_t len) {
  if (len > TmpAreaLen) largeMsg_ = std::make_unique_for_overwrite<uint8_t[]>(len);
  // 1536 bytes still fit tmpArea_, 1537 don't. A 100-byte message after a 2000-byte one in the
  // same call reuses largeMsg_, which is always longer than TmpAreaLen.
  uint8_t* const room = largeMsg_ ? largeMsg_.get() : tmpArea_;
  decryptedMsg = room;
  decryptedMsgLen = len;
  return room;
}

}  // namespace vexa::fs
