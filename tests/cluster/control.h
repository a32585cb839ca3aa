// Orders from tests. An order is a line; its answer are lines that begin with "- ", and then "ok"
// or "error" with the reason.
//
//   servers                 - name port running, for each
//   start NAME, stop NAME   a stopped server comes back on its old port, with all it held
//   fault WORDS             - id; the words are those of Fault::Parse
//   unfault ID              0 removes all
//   log on, log off
//   log read                - server connection program procedure callid datalen hit body
//   complaints              - what clients did wrong on the wire, each told once
//   spread N                each Nth new directory lies in another container; 0: none does
//   volume NAME CONTAINERS  a new volume, also in the place of an old one with that name
//   place CID NAME...       the file servers of a container, its master first
//   user NAME UID GID...    one more user
//   policy NAME TAGGING     one more security policy; files may get it when TAGGING is 1
//   piece CYCLE NUMBER EXTENT BYTES   stores data with the gateway; bytes are in hex
//   ticket FILE USER SECONDS          writes a ticket file, on a secure cluster
//   renew                   the session keys of all clients
//
// The servers are zuve0 to zuve2, fs0, fs1 and gw0. Two more have fixed ports and have to be
// started: commands (1111) and monitor (9995).
#pragma once

#include <string>

#include "fs/common/mutex.h"

namespace vexa::cluster {

class Cluster;

class Control {
 public:
  explicit Control(Cluster* cluster) : cluster_(cluster) {}

  // Takes orders at the socket `control` of the home directory, on threads of its own.
  bool Listen();
  // Takes orders from `in` and answers to `out` until `in` ends.
  void Serve(int in, int out);

 private:
  std::string Obey(const std::string& line);
  // The error, or an empty text.
  std::string Obey(const std::string& verb, const std::string& rest, std::string* answer);

  Cluster* const cluster_;
  fs::Mutex mutex_;  // one order at a time
};

}  // namespace vexa::cluster
