/*
 * Announces a node to the ZUVE and keeps it known there. Registration collects the host's name,
 * id, addresses, devices and statistics, and stores what later heartbeats build on: the registered
 * devices, the id and the path of the exports file. Heartbeats report changes and carry out what
 * the answer brings: orders, a new interval, clusters and referrals. The monitor's last reply
 * links two heartbeats: it is saved while one handles its orders, and the next one reports it.
 * Registration must come first, and again whenever a heartbeat sets `reregister`.
 */
#include "fs/client/fileclient/cc/node/client_node.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdlib>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/node/mem_guard.h"
#include "fs/client/fileclient/cc/node/referrals.h"
#include "fs/client/fileclient/cc/servers/cluster_groups.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/ipaddr.h"
#include "fs/common/stats.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/nfsmon.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcthr.h"
#include "fs/server/common/murmur.h"

namespace vexa::fs {

ClientNode::ClientNode(VexClient* client)
    : client_(client), savedMonResp_(std::make_unique<nfsmon::VirtualIPMonitorResponse>()) {}

ClientNode::~ClientNode() = default;

// ---- Who the host is

static std::string_view FirstLine(const std::string& text) {
  return std::string_view(text).substr(0, text.find('\n'));
}

// Takes the first line of the file. Every failure, be it an unreadable file, an empty line or a
// name of more than 255 characters, is returned as ENOENT, and `name` may then hold unusable text.
int ReadHostName(const std::string& home, std::string* name) {
  constexpr size_t kMaxName = 255;
  const std::string path = home + "/hostname";
  std::string text;
  // The two extra bytes leave room for the newline and let a name that is too long show: 256
  // characters are read as 256 and refused, not cut to a valid 255.
  const int err = ReadFileHead(path, kMaxName + 2, &text);
  *name = FirstLine(text);
  if (!err && !name->empty() && name->size() <= kMaxName) return 0;
  TRACE(Client, ERROR, "Couldn't obtain hostname from file:%s, error %d, length %u", path.c_str(),
        err, static_cast<unsigned>(name->size()));
  return ENOENT;
}

// Reads up to 16 hexadecimal digits, which fill 64 bits. Parsing stops at the first other
// character, so a newline does no harm: "1f" and a newline give 31. Text that doesn't start with a
// digit gives -1 and leaves `hostId` as it was.
int readHostId(const std::string& path, uint64_t* hostId) {
  constexpr size_t kDigits = 16;
  std::string text;
  if (ReadFileHead(path, kDigits, &text)) return -1;
  const auto result = std::from_chars(text.data(), text.data() + text.size(), *hostId, 16);
  return result.ec == std::errc() ? 0 : -1;
}

// The host's number seeds the hash, so that equal mount paths on different hosts get different
// ids, barring collisions. The mask clears the highest bit.
uint64_t FsIdOf(const std::string& mountPath, uint64_t hostId) {
  // Numbers with the highest bit belong to servers.
  return MurmurHash64A(mountPath.data(), static_cast<int>(mountPath.size()), hostId) & INT64_MAX;
}

// Adds the addresses at which the RPC layer can be reached. False without any.
static bool AddAddresses(const std::string& hostname, zuve::FileServerRegisterRequest* request) {
  constexpr int kMaxIps = 16;
  IpAddr ips[kMaxIps];
  const int count = RpcThr::GetLocalIpAddresses(ips, kMaxIps);
  if (count <= 0) {
    const char* subnets = getenv("VEXA_SUBNETS");
    TRACE(Client, FATAL,
          "Could not find local IP address with mask %s for %s. Verify that the subnet mask "
          "provided is valid.",
          subnets ? subnets : "(none)", hostname.c_str());
    return false;
  }
  for (int i = 0; i < count; ++i) {
    // IPv6 addresses have a list of their own in the request; all others go to the general one.
    IPAddress* const address =
        ips[i].family() == IPV6 ? request->add_serveripv6addrs() : request->add_serveraddresses();
    ips[i].toIPAddress(address);
    address->set_hostname(hostname);
  }
  return true;
}

// ---- Registration

int ClientNode::RegisterPosixClient(const Registration& node, uint64_t* fsId, bool* shutdown) {
  // `shutdown` stays untouched when the host name, the monitor's binding or the credentials are
  // missing, so the caller may try again. It is set when there is no address or host id, or when
  // the ZUVE call fails.
  const std::string home = node.home.empty() ? VexaHome() : node.home;
  if (const int err = ReadHostName(home, &hname_)) return err;

  zuve::FileServerRegisterRequest request;
  request.set_hostname(hname_);
  request.set_buildversion(getVexaBuildVersion());
  request.set_ipv6support(true);
  if (!AddAddresses(hname_, &request)) {
    *shutdown = true;
    return EADDRNOTAVAIL;
  }
  // An id is made only once. A node that registers again passes its former id and keeps it. An NFS
  // server uses the host's number itself, while a mount mixes in its path, since one host can have
  // several mounts.
  if (*fsId == 0) {
    uint64_t hostId = 0;
    if (readHostId(home + "/hostid", &hostId)) {
      TRACE(Client, ERROR, "Could not read hostid file");
      *shutdown = true;
      return ENOENT;
    }
    *fsId = node.asNfs ? hostId : FsIdOf(node.mountPath, hostId);
  }
  fsId_ = *fsId;
  request.set_fileserverid(static_cast<int64_t>(fsId_));
  // A mount also registers as an NFS server of type NFS_V4; registerasclient and the client info
  // below tell the two apart.
  request.set_nfsserver(true);
  request.set_clienttype(zuve::NFS_V4);
  if (!node.asNfs) {
    request.set_registerasclient(true);
    request.mutable_posixclientinfo()->set_mountpath(node.mountPath);
    request.mutable_posixclientinfo()->set_owner(client_->identity()->user->userName);
  } else {
    int err = 0;
    // An NFS server without a binding to its monitor doesn't register, because it couldn't pass on
    // orders about virtual addresses.
    if (!GetLocalServiceBinding(client_->clusterName(), kNfsMonitorPort, &err)) return err;
  }
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;
  if (Stats* const stats = serverStats) stats_.Fill(stats, request.mutable_hbstats());
  // The result is ignored: a node whose devices can't be listed still registers, with those found
  // so far.
  AddDevices(fsId_, hname_, request.mutable_devices());

  zuve::FileServerRegisterResponse reply;
  const int err = client_->zuve().Call(zuve::FileServerRegisterProc, request, &reply,
                                       {.oldZuveIsAnswer = true, .tellWhy = true});
  if (err) {
    TRACE(Client, ERROR, "Registering to ZUVE, with mount path %s, user %s failed with %s(%d)%s",
          node.mountPath.c_str(), client_->identity()->user->userName.c_str(), STRERROR(err), err,
          err == ENOSYS ? ". Registration RPC failed possibly due to use of non impersonated "
                          "ticket. Please use an impersonated ticket"
                        : "");
    *shutdown = true;
    return err;
  }
  // HandleDeviceChange compares with this list, so it is stored only once the ZUVE has accepted
  // it.
  devices_ = request.devices();
  HandleFileServerCmds(reply.fileservercmds(), reply.has_serverkey() ? &reply.serverkey() : nullptr,
                       nullptr, node.asNfs);
  // The answer lists the whole group, so first remove what is known of an earlier one.
  RemoveGlobalNsClusters();
  if (!reply.ccconfs().empty()) {
    UpdateGlobalNsClusters(reply.ccconfs(), node.asNfs);
    if (node.asNfs && !reply.extnfsservers().empty()) UpdateReferrals(reply.extnfsservers());
  }
  if (node.asNfs) {
    char path[40];
    // The id is written in hexadecimal, so 42 gives /tmp/extnfs2a. With 16 digits the path needs
    // 28 bytes including the final null. AddExportsInfo looks for the file at the same path.
    snprintf(path, sizeof path, "/tmp/extnfs%lx", fsId_);
    extnfsInfoPath_ = path;
    StartReferralMonitor(*client_, extnfsInfoPath_);
  }
  return 0;
}

// ---- Heartbeats

int ClientNode::PosixClientHeartbeat(uint64_t fsId, bool asNfs, bool* reregister,
                                     uint32_t* intervalMs) {
  // `reregister` must not be null and must be false at the start: it is only ever set to true
  // here, and it is read after the orders have been handled.
  zuve::FileServerHeartbeatRequest request;
  request.set_fileserverid(static_cast<int64_t>(fsId));
  request.set_nfsserver(true);
  request.set_requestnum(requestNum_);
  request.set_ipv6support(true);
  if (asNfs) {
    *request.mutable_failedvips() = savedMonResp_->failedvips();
    int err = 0;
    // After a change no heartbeat is sent; the node has to register first, with its new devices.
    if (HandleDeviceChange(&err)) {
      *reregister = true;
      return err;
    }
    AddExportsInfo(&request);
  } else {
    request.set_nfsclientheartbeat(true);
  }
  if (const int err = client_->AddCredentials(request.mutable_creds())) return err;
  if (Stats* const stats = serverStats) stats_.Fill(stats, request.mutable_hbstats());
  client_->memGuard().Heartbeat(request.mutable_hbstats());

  zuve::FileServerHeartbeatResponse reply;
  // A mount must be able to end while no ZUVE answers. An NFS server waits for the answer, which
  // may tell it to take over addresses.
  constexpr uint32_t kMinWaitMs = 10'000;  // a busy ZUVE may need more than a short interval
  // An interval of 3000 ms gives a limit of 10000, one of 30000 stays as it is. For an NFS server
  // 0 means no limit.
  const uint32_t limitMs = asNfs ? 0 : std::max(*intervalMs, kMinWaitMs);
  const int err = client_->zuve().Call(zuve::FileServerHeartbeatProc, request, &reply,
                                       {.tellWhy = true, .limitMs = limitMs});
  if (err) {
    TRACE(Client, ERROR, "Heartbeating to ZUVE failed with status %d", err);
    return err;
  }
  // Cleared only after success, so that failed addresses are reported again if this heartbeat
  // didn't get through. It must also come before the orders are handled, because they may save a
  // new reply from the monitor.
  savedMonResp_->Clear();
  ++requestNum_;
  if (!reply.fileservercmds().empty()) {
    HandleFileServerCmds(reply.fileservercmds(), nullptr, reregister, asNfs);
    // Restarts the count towards the next look at the devices, since registering lists them
    // anyway.
    if (*reregister) numHeartBeats_ = 0;
  }
  if (reply.has_heartbeatintervalmillisec()) *intervalMs = reply.heartbeatintervalmillisec();
  if (reply.has_supportrdmatransport())
    client_->supportRdmaTransport = reply.supportrdmatransport();
  // Unlike at registration, the known clusters aren't removed first. Referrals are looked at only
  // in an answer that also lists clusters.
  if (!reply.ccconfs().empty()) {
    UpdateGlobalNsClusters(reply.ccconfs(), asNfs);
    if (asNfs && !reply.extnfsservers().empty()) UpdateReferrals(reply.extnfsservers());
  }
  return 0;
}

}  // namespace vexa::fs
