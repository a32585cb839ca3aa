// Keys and tickets that a process needs to act for the servers of a secure cluster, beyond its
// user's ticket: a gateway, an NFS server, a service.
//
// Such a process starts with one credential, its cluster's entry in the server ticket file, which
// it may present to the ZUVE. With that it fetches the server key and makes a server ticket for
// itself. All of it ends up in the Security object of the calling RPC instance.
//
// Functions return 0 or an errno, unless a comment says otherwise.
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

enum ServerKeyType : int;

// The ZUVE servers to ask, in order. ZuvesBehind (servers/server_address.h) makes it from bindings.
struct ZuveServers {
  int count = 0;
  // Sends a request to one of them and waits. Gives the error of the transport, or 0 with the
  // reply filled.
  std::function<int(int zuve, uint16_t procId, const google::protobuf::MessageLite& request,
                    google::protobuf::MessageLite* reply)>
      call;
  // Refuses the tickets that users made up to a time, in milliseconds, and closes the connections
  // that were opened with them. Without this function, the tickets are refused but connections stay
  // open.
  std::function<void(const std::vector<uint32_t>& uids, const std::vector<uint64_t>& times)>
      blacklist;
  std::function<std::string(int zuve)> addressOf = nullptr;  // for traces
};

class SecurityHelper {
 public:
  static std::string GetServerTicketFileLocation();
  // Loads the server ticket file and watches it for changes.
  static int LoadVexaServerTicketEntries();
  // Adds the entries of the server ticket file to those of the watched file.
  static int AddNewVexaServerTicketEntries();

  static int CheckTicketPresence(const char* clusterName, ServerKeyType type);
  static int CheckKeyPresence(ServerKeyType type);

  // Fetches the server key and makes the server ticket, unless there is one or the cluster isn't
  // secure. Each ZUVE is asked once; one that is becoming the master is waited for. EROFS when none
  // answers. Not on a scheduler queue.
  static int PopulateVexaServerKeyAwait(const ZuveServers& zuves, const std::string& clusterName);
  // The same without waiting, on a worker thread. The completion runs on the caller's queue. With
  // `checkKeyPresence`, nothing is fetched when there is a key, rather than a ticket.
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
