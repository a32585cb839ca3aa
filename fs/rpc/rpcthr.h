// The RPC layer for threads that serve no scheduler queue: those of the host program, of Java and
// of FUSE. They can wait for a call, and serve programs.
//
//   int err = RpcThr::SendRequest(binding, {.program = 28, .procedure = 6, .request = {&request},
//                                           .reply = &reply});
//
// None of the functions that wait may be called on an RPC server's thread, which would wait for
// itself: there they return EDEADLK.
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
    uint16_t port = 0;                  // on which server 0 takes calls; 0: any
    const char* clusterName = nullptr;
    int numThreads = 0;   // for exported programs, for each server
    void* jvm = nullptr;  // if not null, these threads are attached to it
    bool populateHostNames = false;
    bool isClient = true;
    uint64_t hostId = 0;
    void* ipStatsMem = nullptr;  // see RpcServerOptions
    uint32_t ipStatsMemSize = 0;
    // These are exported at once, for threads that use FetchNewCall.
    std::vector<uint32_t> programs = {};
  };

  // Starts RPC servers 0 to numServers - 1 (four at most) and returns the port of server 0, or a
  // negative errno. Servers that already run stay as they are.
  static int Initialize(const Options& options, int numServers);
  // Starts one server, for host programs that spread their programs over several.
  static int InitializeServer(const Options& options, int serverIndex);
  static int numRpcThrServers() { return numRpcThrServers_.load(std::memory_order_acquire); }

  // ---- Calls. Without a completion they wait for the reply. Errors are positive

  static int SendRequest(RpcBinding* binding, const RpcCall& call);
  // The completion runs on the server thread of the binding, so it must not wait.
  static void SendRequest(RpcBinding* binding, const RpcCall& call, DispatchCallback cb, void* arg);
  static int CloseBinding(RpcBinding* binding);
  // The ticket by which a binding's peer has proved its identity, serialised; empty when there is
  // none. Waits.
  static std::string TicketOf(RpcBinding* binding);

  // ---- Programs that are served outside the server thread

  // The program's calls run on the server's dispatch threads.
  static void ExportProgram(RpcProgram* program, int serverIndex = 0);
  // Exports a program whose calls the host program fetches (FetchNewCall).
  static void ExportProgram(uint32_t programId, int serverIndex);
  // For programs, from any thread that may wait.
  static int GetData(RpcCallContext* context, iovec* iov, int iovlen);
  static int SendReply(RpcCallContext* context, const RpcMessage& reply);
  static void SendReply(RpcCallContext* context, const RpcMessage& reply, DispatchCallback cb,
                        void* arg);
  // Whether the caller may look into this process and change it: RpcServer::MayChangeThings. Waits.
  static bool MayChangeThings(const RpcCallContext* context);
  // Call it before a reply that only says that the host is busy.
  static void CountBusy(const RpcCallContext* context);
  static void RejectCall(RpcCallContext* context);
  // The binding of a call's context.
  static RpcBinding* BindingOf(const RpcCallContext* context);

  // Waits for the next call of an exported program, for hosts with threads of their own.
  static RpcCallContext* FetchNewCall(int serverIndex);
  // Instead, such a host program can get each call at once, on the server thread. Binding and
  // context are passed as numbers. Set it before the first program is exported.
  using UpCall = void (*)(uint32_t serverIndex, uint64_t binding, uint64_t context, int program,
                          int procedure, const uint8_t* msg, int msgLen);
  static void SetUpCall(UpCall upCall);

  // From now on, counts these calls in the ZUVERpcStats in that segment.
  static void InitZUVERpcStats(void* segment);
  // Updates the figures about memory there.
  static void CopyRpcSlabInfo();

  // ---- Addresses of this host, as in RpcAddresses

  static int GetLocalIpAddresses(IpAddr* out, int capacity);
  static int GetExternalIPAddresses(IpAddr* out, int capacity);
  static ExternalPorts GetExternalPorts();
  static std::vector<std::string> GetLocalHostnames();

 private:
  static void Dispatch(RpcBinding* binding, RpcCallContext* context);

  static std::atomic<int> numRpcThrServers_;
};

}  // namespace vexa::fs
