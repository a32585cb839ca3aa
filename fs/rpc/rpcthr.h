// The way into the RPC layer for threads that serve no scheduler queue: those of the host program,
// of Java, of FUSE. They can wait for a call, and serve programs.
//
//   int err = RpcThr::SendRequest(binding, {.program = 28, .procedure = 6, .request = {&request},
//                                           .reply = &reply});
//
// None of the functions that wait may be called on an RPC server's thread, which would wait for
// itself: they return EDEADLK there.
#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcprogram.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {

class RpcThr {
 public:
  struct Options {
    const char* processName = nullptr;  // null: the calling thread's name
    uint16_t port = 0;                  // of server 0 to be called on; 0: any
    const char* clusterName = nullptr;
    int numThreads = 0;   // that serve exported programs, for each server
    void* jvm = nullptr;  // they are attached to it
    bool populateHostNames = false;
    bool isClient = true;
    uint64_t hostId = 0;
    void* ipStatsMem = nullptr;  // see RpcServerOptions
    uint32_t ipStatsMemSize = 0;
    // Served from the first call on, by whoever fetches their calls.
    std::vector<uint32_t> programs = {};
  };

  // Starts RPC servers 0 to numServers - 1 (four at most) and returns the port of server 0, or a
  // negative errno. Those that run already stay as they are.
  static int Initialize(const Options& options, int numServers);
  // One server, for hosts that spread their programs.
  static int InitializeServer(const Options& options, int serverIndex);
  static int numRpcThrServers() { return numRpcThrServers_.load(std::memory_order_acquire); }

  // ---- Calls. Without a completion they wait for the reply. Errors are positive

  static int SendRequest(RpcBinding* binding, const RpcCall& call);
  // The completion runs on the server thread of the binding, so it must not wait.
  static void SendRequest(RpcBinding* binding, const RpcCall& call, DispatchCallback cb, void* arg);
  static int CloseBinding(RpcBinding* binding);
  // What the peer of a binding has shown to prove who he is; serialised, empty for none. Waits.
  static std::string TicketOf(RpcBinding* binding);

  // ---- Programs that are served outside the server thread

  // Its calls run on the server's dispatch threads.
  static void ExportProgram(RpcProgram* program, int serverIndex = 0);
  // One whose calls the host fetches.
  static void ExportProgram(uint32_t programId, int serverIndex);
  // For programs, from any thread that may wait.
  static int GetData(RpcCallContext* context, iovec* iov, int iovlen);
  static int SendReply(RpcCallContext* context, const RpcMessage& reply);
  static void SendReply(RpcCallContext* context, const RpcMessage& reply, DispatchCallback cb,
                        void* arg);
  // Whether the caller may look into this process and change it: RpcServer::MayChangeThings. Waits.
  static bool MayChangeThings(const RpcCallContext* context);
  // Before a reply that only says that the host is busy.
  static void CountBusy(const RpcCallContext* context);
  static void RejectCall(RpcCallContext* context);
  // The context of a call tells its binding, too.
  static RpcBinding* BindingOf(const RpcCallContext* context);

  // Waits for the next call of an exported program, for hosts with threads of their own.
  static RpcCallContext* FetchNewCall(int serverIndex);
  // Or such a host gets each call at once, on the server thread. Binding and context come as
  // numbers. Before the first program is exported.
  using UpCall = void (*)(uint32_t serverIndex, uint64_t binding, uint64_t context, int program,
                          int procedure, const uint8_t* msg, int msgLen);
  static void SetUpCall(UpCall upCall);

  // Counts these calls in ZUVERpcStats, which are a part of that segment, from now on.
  static void InitZUVERpcStats(void* segment);
  // Brings the figures about memory in there up to date.
  static void CopyRpcSlabInfo();

  // ---- Addresses of this host, as RpcAddresses has them

  static int GetLocalIpAddresses(IpAddr* out, int capacity);
  static int GetExternalIPAddresses(IpAddr* out, int capacity);
  static ExternalPorts GetExternalPorts();
  static std::vector<std::string> GetLocalHostnames();

 private:
  static void Dispatch(RpcBinding* binding, RpcCallContext* context);

  static std::atomic<int> numRpcThrServers_;
};

}  // namespace vexa::fs
