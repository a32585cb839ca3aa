/*
 * Lets ordinary threads use the servers, whose work runs on threads of their own. A blocking call
 * hands its work to the binding's server thread and waits on a Waiter for the completion; a call
 * with a callback keeps its state in a pooled AsyncExchange instead. In the other direction,
 * Dispatch gives an arrived call to the up-call if one is set, or else to its server's queue, from
 * which FetchNewCall feeds the serving threads. Programs can be exported once their server exists,
 * which Initialize takes care of.
 */
#include "fs/rpc/rpcthr.h"

#include <jni.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "fs/common/clock.h"
#include "fs/common/thread.h"
#include "fs/proto/programs.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/polling.h"
#include "fs/rpc/zuverpcstats.h"

namespace vexa::fs {
namespace {

// A thread that waits for its exchange to end.
class Waiter {
 public:
  // The exchange's completion. The waiter may be gone once it is notified.
  static void Done(void* arg, int err) {
    auto* const self = static_cast<Waiter*>(arg);
    // Written before the release store, so that Wait, having seen done_, reads the right error.
    self->err_ = err;
    std::atomic<int>& done = self->done_;
    done.store(1, std::memory_order_release);
    done.notify_one();
  }

  int Wait() {
    const int errnoBefore = errno;  // the wait may set it, although nothing has failed
    // If only one thread waits, it polls for its answer for a moment.
    static std::atomic<int> waiting{0};
    constexpr int64_t kPollNs = 50000;
    // The counter includes waiters that sleep. With two calls under way, the second therefore
    // sleeps at once, while the first polls with an end time 50 microseconds ahead and then sleeps
    // too.
    if (waiting.fetch_add(1, std::memory_order_relaxed) == 0) {
      const int64_t end = clk::MonoNs() + kPollNs;
      while (!IsDone() && PollOn(end)) {
      }
    }
    while (!IsDone()) done_.wait(0, std::memory_order_acquire);
    waiting.fetch_sub(1, std::memory_order_relaxed);
    errno = errnoBefore;
    return err_;
  }

 private:
  bool IsDone() const { return done_.load(std::memory_order_acquire) != 0; }

  std::atomic<int> done_{0};
  int err_ = 0;
};

// Completions run on server threads, so one that waited for an exchange could be waiting for
// itself. The check covers all server threads, not just the binding's own.
bool OnServerThread() { return GlobalDispatch::ServerIndex(MyCpuQid()) >= 0; }

// Begins an exchange on the binding's server thread, where its completion then runs as well, and
// waits for that: start(completion, argument, work area).
template <typename Start>
int RunAndWait(RpcBinding* binding, Start start) {
  if (OnServerThread()) return EDEADLK;
  // Lives on this thread's stack, which works because the function doesn't return before the
  // completion has run. For the same reason `start` has to see to it that the completion is
  // called, even after an error.
  struct Step {
    Start start;
    Waiter waiter;
    RpcWorkArea wa;
    GlobalDispatchWA globalWA;
  } step{.start = start, .waiter = {}, .wa = {}, .globalWA = {}};
  const auto run = [](void* arg, int) {
    auto* const step = static_cast<Step*>(arg);
    step->start(&Waiter::Done, &step->waiter, &step->wa);
  };
  GlobalDispatch::ExecuteAtInstance(binding->iid_, binding->serverQid(), run, &step, 0,
                                    &step.globalWA);
  return step.waiter.Wait();
}

// An exchange for which no thread waits. Each server has a pool of them.
struct AsyncExchange {
  RpcWorkArea wa;
  DispatchCallback cb = nullptr;
  void* cbarg = nullptr;
  int serverIndex = 0;
  AsyncExchange* next = nullptr;

  static AsyncExchange* Alloc(const RpcBinding& binding, DispatchCallback cb, void* cbarg) {
    const int serverIndex = binding.moduleIdx();
    Pool& pool = pools[serverIndex];
    MutexLock lock(pool.mtx);
    AsyncExchange* const exchange = pool.slab.Allocate();
    exchange->cb = cb;
    exchange->cbarg = cbarg;
    exchange->serverIndex = serverIndex;
    return exchange;
  }
  static void Done(void* arg, int err) {
    auto* const exchange = static_cast<AsyncExchange*>(arg);
    // Copied first, since another thread can take the exchange as soon as it is back in the slab.
    const DispatchCallback cb = exchange->cb;
    void* const cbarg = exchange->cbarg;
    Pool& pool = pools[exchange->serverIndex];
    {
      MutexLock lock(pool.mtx);
      pool.slab.Free(exchange);
    }
    // Called without the lock, as the callback may start another exchange, and Alloc takes the
    // same mutex.
    cb(cbarg, err);
  }
  static void CountSlab(int serverIndex, int* active, int* avail) {
    Pool& pool = pools[serverIndex];
    MutexLock lock(pool.mtx);
    *active = pool.slab.activeCount();
    *avail = pool.slab.availCount();
  }

 private:
  struct Pool {
    Mutex mtx;
    Slab<AsyncExchange> slab VEXA_GUARDED_BY(mtx){"AsyncExchange"};
  };
  static Pool* const pools;
};

// Threads may still use them while the process exits.
AsyncExchange::Pool* const AsyncExchange::pools = new Pool[kServersPerInstance];

// ---- Exported programs

// Calls that wait for a thread to serve them.
struct DispatchQueue {
  Mutex dispMtx;
  CondVar dispCond;
  StepList calls VEXA_GUARDED_BY(dispMtx);
};

DispatchQueue& QueueOf(int serverIndex) {
  static DispatchQueue* const queues = new DispatchQueue[kServersPerInstance];
  return queues[serverIndex];
}

std::atomic<RpcThr::UpCall> upCall_{nullptr};

std::atomic<ZUVERpcStats*> zuveRpcStats_{nullptr};

// Adds to entry 0, which holds the server's totals, and to the entry of the procedure. Procedure 3
// counts in 0 and 3; procedure 0 stops after the totals, or it would count twice. Does nothing
// before InitZUVERpcStats.
void Count(const RpcCallContext& context, StatCounter ZUVERpcStats::Procedure::* counter,
           uint64_t amount = 1) {
  ZUVERpcStats* const stats = zuveRpcStats_.load(std::memory_order_acquire);
  if (!stats) return;
  ZUVERpcStats::Procedure* const table = stats->stats[context.serverId_];
  (table[0].*counter).fetch_add(amount, std::memory_order_relaxed);
  // Peers may send any procedure number. Higher ones are only counted in the totals.
  const int procedure = context.procedureId;
  if (procedure == 0 || procedure >= ZUVERpcStats::kProcedures) return;
  (table[procedure].*counter).fetch_add(amount, std::memory_order_relaxed);
}

void CountReply(const RpcCallContext& context) {
  Count(context, &ZUVERpcStats::Procedure::timeTaken,
        static_cast<uint64_t>(clk::MonoMs() - context.arrTime_));
}

// The endless loop of a serving thread. Given a JVM, it attaches the thread as a daemon, which
// doesn't keep the JVM from shutting down, and uses the programs' JNI entry. Otherwise env stays
// null, which selects the native entry.
void ServePrograms(int serverIndex, void* jvm) {
  void* env = nullptr;
  const int err =
      jvm ? static_cast<JavaVM*>(jvm)->AttachCurrentThreadAsDaemon(&env, nullptr) : JNI_OK;
  if (err != JNI_OK) {
    fprintf(stderr, "****Cannot attach thread to JVM, error %d\n", err);
    exit(1);
  }
  for (;;) {
    RpcCallContext* const context = RpcThr::FetchNewCall(serverIndex);
    RpcProgram* const program = context->program;
    RpcBinding* const binding = RpcThr::BindingOf(context);
    if (env) {
      program->JniRequestArrived(env, binding, context, context->procedureId,
                                 context->decryptedMsgLen, context->decryptedMsg);
    } else {
      program->RequestArrived(binding, context, context->procedureId, context->decryptedMsgLen,
                              context->decryptedMsg);
    }
  }
}

// "client1RDisp0"; the system cuts it to 15 characters.
std::string ThreadName(int serverIndex, const char* kind, int number) {
  // Server 0 gets no number of its own: "client" yields "clientRpcThr0" there and "client1RpcThr0"
  // for server 1.
  std::string name = RpcServer::GetProcessName();
  if (serverIndex > 0) name += std::to_string(serverIndex);
  return name + kind + std::to_string(number);
}

// Other processes may use all ports for a moment. Without a port of its own, the server uses any
// port for connections.
void TakeSourcePort(RpcServer* server) {
  // Makes up to 20 tries with 19 pauses of a second. This happens on the new server thread, so
  // InitializeServer doesn't wait for it.
  constexpr int kTries = 20;
  for (int i = 0; server->BindToEphemeralPort() != 0 && i + 1 < kTries; ++i) clk::SleepMs(1000);
}

}  // namespace

std::atomic<int> RpcThr::numRpcThrServers_{0};

// Counts down: for three servers the order is 2, 1, 0, so the port returned is that of server 0.
// When one fails, the rest aren't started, but those already running stay.
int RpcThr::Initialize(const Options& options, int numServers) {
  int port = 0;
  for (int i = std::min(numServers, kServersPerInstance) - 1; i >= 0; --i) {
    // Only server 0 has a port that others know.
    Options own = options;
    if (i > 0) own.port = 0;
    port = InitializeServer(own, i);
    if (port < 0) return port;
  }
  return port;
}

// Takes one caller at a time. If the index already has a server, it just exports the programs and
// returns the listen port; the other options are then ignored.
int RpcThr::InitializeServer(const Options& options, int serverIndex) {
  static Mutex mtx;
  MutexLock lock(mtx);
  const auto exportPrograms = [&] {
    for (const uint32_t id : options.programs) ExportProgram(id, serverIndex);
  };
  if (const RpcServer* const running = RpcServer::Get(0, serverIndex)) {
    exportPrograms();
    return running->listenPort();
  }

  RpcServer::SetProcessName(options.processName);
  auto server =
      std::make_unique<RpcServer>(RpcServerOptions{.serverIndex = serverIndex,
                                                   .clusterName = options.clusterName,
                                                   .populateHostNames = options.populateHostNames,
                                                   .hostId = options.hostId,
                                                   .ipStatsMem = options.ipStatsMem,
                                                   .ipStatsMemSize = options.ipStatsMemSize});
  // Has to come before Run. On failure `server` deletes the object, which is allowed as it never
  // ran.
  const int port = server->ListenOn(options.port);
  if (port < 0) return port;
  // Done before the server thread starts, so that the first call finds its program.
  exportPrograms();
  RpcServer* const started = server.get();
  int err = StartThread(ThreadName(serverIndex, "RpcThr", 0).c_str(),
                        [started, isClient = options.isClient] {
                          if (isClient) TakeSourcePort(started);
                          started->Run();
                        });
  if (err) return -err;
  // The running thread uses the server from now on, so it must not be deleted, even if a serving
  // thread below can't be started.
  server.release();
  numRpcThrServers_.fetch_add(1, std::memory_order_release);

  for (int i = 0; i < options.numThreads && !err; ++i) {
    err = StartThread(ThreadName(serverIndex, "RDisp", i).c_str(),
                      [serverIndex, jvm = options.jvm] { ServePrograms(serverIndex, jvm); });
  }
  return err ? -err : port;
}

// ================ Calls

namespace {

// Fills in the default time-out if the caller gave none.
RpcCall WithTimeout(const RpcBinding& binding, RpcCall call) {
  // On a connected binding a time-out of 0 stays 0.
  if (call.timeoutMs == 0 && !binding.isConnected()) {
    call.timeoutMs =
        static_cast<uint64_t>(RpcBinding::connectTimeoutMillis_.load(std::memory_order_relaxed));
  }
  return call;
}

void Start(RpcBinding* binding, const RpcCall& call, DispatchCallback cb, void* arg,
           RpcWorkArea* wa) {
  wa->Begin(binding, cb, arg);
  wa->call = WithTimeout(*binding, call);
  wa->srcCpuQid = static_cast<uint16_t>(binding->serverQid());
  // From here the exchange may complete on the server thread at any moment, so `wa` must not be
  // touched again.
  binding->PostCall(wa);
}

}  // namespace

// Posts from the calling thread instead of going through RunAndWait, so it needs its own check for
// server threads.
int RpcThr::SendRequest(RpcBinding* binding, const RpcCall& call) {
  if (OnServerThread()) return EDEADLK;
  Waiter waiter;
  RpcWorkArea wa;
  Start(binding, call, &Waiter::Done, &waiter, &wa);
  return waiter.Wait();
}

// Nothing waits here, so server threads need not be refused. The exchange is back in its pool
// before `cb` gets the result.
void RpcThr::SendRequest(RpcBinding* binding, const RpcCall& call, DispatchCallback cb, void* arg) {
  AsyncExchange* const exchange = AsyncExchange::Alloc(*binding, cb, arg);
  Start(binding, call, &AsyncExchange::Done, exchange, &exchange->wa);
}

int RpcThr::CloseBinding(RpcBinding* binding) {
  return RunAndWait(binding, [binding](DispatchCallback cb, void* arg, RpcWorkArea* wa) {
    binding->CloseBinding(cb, arg, wa);
  });
}

// Empty when the binding has no ticket, and also on a server thread, where RunAndWait refuses and
// the step never runs.
std::string RpcThr::TicketOf(RpcBinding* binding) {
  std::string ticket;
  RunAndWait(binding, [&](DispatchCallback cb, void* arg, RpcWorkArea*) {
    if (binding->rights_.ticket) ticket = binding->rights_.ticket->SerializeAsString();
    cb(arg, 0);
  });
  return ticket;
}

// ================ Programs

RpcBinding* RpcThr::BindingOf(const RpcCallContext* context) { return context->conn->binding_; }

void RpcThr::SetUpCall(UpCall upCall) { upCall_ = upCall; }

// Needs a server that already exists at that index. The dispatcher is set before the program can
// be found, so its first call goes through Dispatch.
void RpcThr::ExportProgram(RpcProgram* program, int serverIndex) {
  program->SetDispatcher(&Dispatch);
  RpcServer::Get(0, serverIndex)->ExportProgram(program, GlobalDispatch::ServerQid(serverIndex));
}

void RpcThr::ExportProgram(uint32_t programId, int serverIndex) {
  ExportProgram(new RpcProgram(programId), serverIndex);
}

// With an up-call set, the binding and context are passed on as integers and nothing is queued, so
// FetchNewCall doesn't see the call.
void RpcThr::Dispatch(RpcBinding* binding, RpcCallContext* context) {
  if (const UpCall upCall = upCall_.load(std::memory_order_relaxed)) {
    upCall(static_cast<uint32_t>(binding->moduleIdx()), reinterpret_cast<uint64_t>(binding),
           reinterpret_cast<uint64_t>(context), static_cast<int>(context->program->programId()),
           context->procedureId, context->decryptedMsg, static_cast<int>(context->decryptedMsgLen));
    return;
  }
  // The context's own work area is the list node, so queueing allocates nothing; its arg leads
  // back to the context.
  context->globalWA.arg = context;
  DispatchQueue& queue = QueueOf(binding->moduleIdx());
  MutexLock lock(queue.dispMtx);
  queue.calls.Append(&context->globalWA, &context->globalWA);
  queue.dispCond.NotifyOne();
}

// Sleeps without a time limit until there is a call, and hands out the oldest first. Calls are
// counted when a thread takes them, so waiting ones aren't in numRpcs yet.
RpcCallContext* RpcThr::FetchNewCall(int serverIndex) {
  DispatchQueue& queue = QueueOf(serverIndex);
  MutexLock lock(queue.dispMtx);
  while (queue.calls.Empty()) queue.dispCond.Wait(queue.dispMtx);
  auto* const context = static_cast<RpcCallContext*>(queue.calls.PopFront()->arg);
  Count(*context, &ZUVERpcStats::Procedure::numRpcs);
  return context;
}

// The array and its buffers are used while this thread waits, and must stay valid until this
// returns.
int RpcThr::GetData(RpcCallContext* context, iovec* iov, int iovlen) {
  RpcBinding* const binding = BindingOf(context);
  return RunAndWait(binding, [=](DispatchCallback cb, void* arg, RpcWorkArea* wa) {
    binding->GetData(context, iov, iovlen, cb, arg, wa);
  });
}

int RpcThr::SendReply(RpcCallContext* context, const RpcMessage& reply) {
  CountReply(*context);
  RpcBinding* const binding = BindingOf(context);
  return RunAndWait(binding, [&](DispatchCallback cb, void* arg, RpcWorkArea* wa) {
    binding->SendReply(context, reply, cb, arg, wa);
  });
}

// Calls binding->SendReply on the calling thread, whereas the blocking form moves to the server
// thread for it.
void RpcThr::SendReply(RpcCallContext* context, const RpcMessage& reply, DispatchCallback cb,
                       void* arg) {
  CountReply(*context);
  RpcBinding* const binding = BindingOf(context);
  AsyncExchange* const exchange = AsyncExchange::Alloc(*binding, cb, arg);
  binding->SendReply(context, reply, &AsyncExchange::Done, exchange, &exchange->wa);
}

// The check has to run on the server thread. If this is called on one, RunAndWait refuses and the
// answer stays false.
bool RpcThr::MayChangeThings(const RpcCallContext* context) {
  bool may = false;
  RunAndWait(BindingOf(context), [&](DispatchCallback cb, void* arg, RpcWorkArea*) {
    may = RpcServer::Get(context->iid_, context->serverId_)->MayChangeThings(*context);
    cb(arg, 0);
  });
  return may;
}

void RpcThr::CountBusy(const RpcCallContext* context) {
  Count(*context, &ZUVERpcStats::Procedure::numRejects);
}

void RpcThr::RejectCall(RpcCallContext* context) {
  Count(*context, &ZUVERpcStats::Procedure::numRejects);
  BindingOf(context)->RejectCall(context);
}

// Starts the counting: until the pointer is set, Count and CopyRpcSlabInfo do nothing. The segment
// has to stay mapped from then on.
void RpcThr::InitZUVERpcStats(void* segment) {
  zuveRpcStats_.store(
      reinterpret_cast<ZUVERpcStats*>(static_cast<uint8_t*>(segment) + ZUVERpcStats::kOffset),
      std::memory_order_release);
}

// Takes a snapshot: row 0 is for call contexts, row 1 for exchanges without a waiting thread.
// Indexes without a running server are filled in as well.
void RpcThr::CopyRpcSlabInfo() {
  ZUVERpcStats* const stats = zuveRpcStats_.load(std::memory_order_acquire);
  if (!stats) return;
  const auto fill = [](ZUVERpcStats::SlabStat* stat, int active, int avail, size_t size) {
    stat->activeCount = static_cast<uint64_t>(active);
    stat->availCount = static_cast<uint64_t>(avail);
    stat->unitSize = size;
  };
  int active, avail;
  for (int i = 0; i < kServersPerInstance; ++i) {
    RpcCallContext::CountSlab(0, i, &active, &avail);
    fill(&stats->slabs[0][i], active, avail, sizeof(RpcCallContext));
    AsyncExchange::CountSlab(i, &active, &avail);
    fill(&stats->slabs[1][i], active, avail, sizeof(AsyncExchange));
  }
}

// ================ This host

int RpcThr::GetLocalIpAddresses(IpAddr* out, int capacity) {
  // Server 0 answers for the host, here and in the functions below. Until it exists, they give 0
  // or an empty result.
  const RpcServer* const server = RpcServer::Get(0, 0);
  return server ? server->addresses().GetLocalIpAddresses(out, capacity) : 0;
}

int RpcThr::GetExternalIPAddresses(IpAddr* out, int capacity) {
  const RpcServer* const server = RpcServer::Get(0, 0);
  return server ? server->addresses().GetExternalIPAddresses(out, capacity) : 0;
}

ExternalPorts RpcThr::GetExternalPorts() {
  const RpcServer* const server = RpcServer::Get(0, 0);
  return server ? server->addresses().externalPorts() : ExternalPorts();
}

std::vector<std::string> RpcThr::GetLocalHostnames() {
  const RpcServer* const server = RpcServer::Get(0, 0);
  return server ? server->addresses().hostnames() : std::vector<std::string>();
}

}  // namespace vexa::fs
