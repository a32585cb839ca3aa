// Registers a node that mounts the file system, or serves it by NFS, with the ZUVE, and then sends
// heartbeats. The answers bring orders, the clusters of the group that the cluster belongs to and,
// for NFS servers, external servers to refer clients to.
#pragma once

#include <google/protobuf/repeated_field.h>

#include <cstdint>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/node/node_stats.h"

namespace vexa::fs {

class Key;
namespace nfsmon {
class VirtualIPMonitorRequest;
class VirtualIPMonitorResponse;
}  // namespace nfsmon
namespace zuve {
class ExternalNfsServer;
class FileServerCommand;
class FileServerHeartbeatRequest;
}  // namespace zuve

// Set by an NFS server that has loaded the library. They take the servers to refer to, and forget
// the former ones. Both are null or both are set, before the first registration. The arrays stay
// until newer ones have been handed over.
extern int (*addReferralsCb)(int count, char** names, char** ips);
extern int (*clearReferralsCb)();

// Part of a client, for the one thread that registers and sends heartbeats. All calls may wait
// until a ZUVE answers.
class ClientNode {
 public:
  explicit ClientNode(VexClient* client);
  ~ClientNode();

  struct Registration {
    std::string mountPath = {};
    bool asNfs = false;
    std::string home = {};  // directory of the files that name the host; empty: VexaHome()
  };
  // `fsId` identifies the node. If it is 0, it is made from host and mount path, and returned. 0 or
  // an errno; `shutdown` is set when another try is no use.
  int RegisterPosixClient(const Registration& node, uint64_t* fsId, bool* shutdown);

  // `reregister`: the node has to register again. `intervalMs` changes when the ZUVE wants another
  // interval between heartbeats. A mount gives up after its interval, but not before ten seconds.
  int PosixClientHeartbeat(uint64_t fsId, bool asNfs, bool* reregister, uint32_t* intervalMs);

 private:
  static constexpr uint16_t kNfsMonitorPort = 9995;

  using Commands = google::protobuf::RepeatedPtrField<zuve::FileServerCommand>;
  using Referrals = google::protobuf::RepeatedPtrField<zuve::ExternalNfsServer>;

  // client_node-nfs.cc

  int HandleFileServerCmds(const Commands& commands, const Key* serverKey, bool* reregister,
                           bool asNfs);
  int SendReqToNfsMon(const nfsmon::VirtualIPMonitorRequest& request);
  // True when the devices have changed. Then the virtual addresses have been given back, and the
  // node has to register again. `err` is the monitor's answer.
  bool HandleDeviceChange(int* err);
  void AddExportsInfo(zuve::FileServerHeartbeatRequest* request);
  void UpdateReferrals(const Referrals& referrals);

  VexClient* const client_;
  uint64_t fsId_ = 0;
  std::string hname_;
  Devices devices_;  // as registered
  StatsReporter stats_;
  uint32_t requestNum_ = 0;  // heartbeats that arrived
  int numHeartBeats_ = 0;    // since the last order to register

  std::unique_ptr<nfsmon::VirtualIPMonitorResponse> savedMonResp_;  // not yet reported
  std::string extnfsInfoPath_;  // a helper writes the exports of external servers there
};

// Read the host's name and number from files below its home.
int ReadHostName(const std::string& home, std::string* name);
int readHostId(const std::string& path, uint64_t* hostId);
// Always the same for a mount, whenever it is registered.
uint64_t FsIdOf(const std::string& mountPath, uint64_t hostId);

}  // namespace vexa::fs
