// Keys and tickets that a process needs to act for the servers of a secure cluster, beyond its
// user's ticket: a gateway, an NFS server, a service.
//
// Such a process starts with one credential, its cluster's entry in the server ticket file, which
// it may present to the ZUVE. With that it fetches the server key and makes a server ticket for
// itself. All of it ends up in the Security object of the calling RPC instance.
//
// Functions return 0 or an errno, where nothing else is said.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "fs/common/workarea.h"

namespace google::protobuf {
class MessageLite;
}

namespace vexa::fs {

class RpcBinding;
enum ServerKeyType : int;

// The ZUVE servers to ask, in order.
struct ZuveServers {
  int count = 0;
  // Sends a request to one of them and waits. Gives the error of the transport, or 0 with the
  // reply filled.
  std::function<int(int zuve, uint16_t procId, const google::protobuf::MessageLite& request,
                    google::protobuf::MessageLite* reply)>
      call;
  // Refuses the tickets that users made up to a time, in milliseconds, and closes the connections
  // that they came with. Without it the tickets are refused from now on, no more.
  std::function<void(const std::vector<uint32_t>& uids, const std::vector<uint64_t>& times)>
      blacklist;
  std::function<std::string(int zuve)> addressOf = nullptr;  // for traces
};
// Over their bindings.
ZuveServers ZuvesBehind(std::vector<RpcBinding*> bindings);

class SecurityHelper {
 public:
  static std::string GetServerTicketFileLocation();
  // Loads the server ticket file, which is watched for changes from then on.
  static int LoadVexaServerTicketEntries();
  // Loads it beside the file that is watched.
  static int AddNewVexaServerTicketEntries();

  static int CheckTicketPresence(const char* clusterName, ServerKeyType type);
  static int CheckKeyPresence(ServerKeyType type);

  // Fetches the server key and makes the server ticket, unless there is one or the cluster isn't
  // secure. Each ZUVE is asked once; one that is becoming the master is waited for. EROFS when none
  // answers. Not on a scheduler queue.
  static int PopulateVexaServerKeyAwait(const ZuveServers& zuves, const std::string& clusterName);
  // The same without waiting, on a worker thread. The completion runs on the caller's queue. With
  // `checkKeyPresence` it is the key that makes fetching needless, not the ticket.
  static void PopulateVexaServerKey(ZuveServers zuves, std::string clusterName,
                                    bool checkKeyPresence, DispatchCallback cb, void* arg);
  // Fetches a ticket for another cluster from the ZUVEs of the current one, likewise.
  static void PopulateVexaServerTicket(ZuveServers zuves, std::string curClusterName,
                                       std::string targetClusterName, ServerKeyType type,
                                       DispatchCallback cb, void* arg);

  // Makes the ticket for the file server's utilities in the default cluster from a server ticket
  // file: the usual one, or another. 0 or -1.
  static int PopulateBrennUtilsTicket();
  static int PopulateBrennUtilsTicketForKey(const std::string& serverTicketFile,
                                            ServerKeyType type);
};

}  // namespace vexa::fs
