// Orders of the ZUVE, and what only NFS servers do: talk to the monitor of the node's virtual
// addresses, which is a process of its own, and take referrals to external servers.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/node/client_node.h"
#include "fs/client/fileclient/cc/node/referrals.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/nfsmon.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

// UpdateReferrals checks both before use: while either is null, it returns without touching any
// referrals.
int (*addReferralsCb)(int count, char** names, char** ips) = nullptr;
int (*clearReferralsCb)() = nullptr;

// ---- Orders

int ClientNode::HandleFileServerCmds(const Commands& commands, const Key* serverKey,
                                     bool* reregister, bool asNfs) {
  using zuve::FileServerCommand;
  // Orders for the monitor are gathered here and sent as one request after the loop, in the
  // sequence in which the ZUVE listed them.
  nfsmon::VirtualIPMonitorRequest forMonitor;
  const auto registerAgain = [&] {
    TRACE(Client, INFO, "ZUVE asked to reregister");
    // RegisterPosixClient passes null, since it has just registered; the order is then only
    // traced.
    if (reregister) *reregister = true;
  };
  for (const FileServerCommand& command : commands) {
    switch (command.work()) {
      case FileServerCommand::NO_WORK:
      case FileServerCommand::VOLUME_PROPERTIES:
        break;
      case FileServerCommand::SERVER_REGISTRATION:
        registerAgain();
        break;
      case FileServerCommand::RELINQUISH_ALL_VIPS_REREG:
        // This order has two halves: the node registers again, and the monitor gives the addresses
        // back. So it goes on into the cases that forward the command.
        registerAgain();
        [[fallthrough]];
      case FileServerCommand::TAKEOVER_VIRTUAL_IP:
      case FileServerCommand::RELINQUISH_VIRTUAL_IP:
      case FileServerCommand::RELINQUISH_ALL_VIRTUAL_IPS:
        *forMonitor.add_fileservercmds() = command;
        break;
      default:  // only for nodes that store data
        TRACE(Client, WARN, "Unknown command received from ZUVE %d", command.work());
        break;
    }
  }
  if (serverKey) *forMonitor.mutable_serverkey() = *serverKey;
  // A server key alone is reason enough to call the monitor. For a mount the gathered orders are
  // dropped and the result is 0.
  const bool hasWork = serverKey || !forMonitor.fileservercmds().empty();
  return asNfs && hasWork ? SendReqToNfsMon(forMonitor) : 0;
}

// ---- The monitor

int ClientNode::SendReqToNfsMon(const nfsmon::VirtualIPMonitorRequest& request) {
  int err = 0;
  RpcBinding* const monitor = GetLocalServiceBinding(client_->clusterName(), kNfsMonitorPort, &err);
  if (!monitor) return err;
  nfsmon::VirtualIPMonitorResponse reply;
  err = RpcThr::SendRequest(monitor, {.program = VirtualIPMonitorProgramId,
                                      .procedure = VirtualIPMonitorProc,
                                      .request = {.msg = &request},
                                      .reply = &reply});
  // The monitor's own status counts only if the call itself went through.
  if (!err) err = reply.status();
  if (err) {
    TRACE(Client, ERROR, "VirtualIPMonitorProc failed with status %d, err %d", reply.status(), err);
  } else {
    // Kept for the next heartbeat, which reports the failed addresses in it. After a failure the
    // earlier reply stays.
    savedMonResp_->Swap(&reply);
  }
  return err;
}

// Looks at the interfaces only at every eighth call: calls 1 to 7 return false at once, call 8
// compares. `err` is written only when the result is true, and the result is true even if the
// monitor fails.
bool ClientNode::HandleDeviceChange(int* err) {
  constexpr int kLookEvery = 8;
  constexpr int64_t kSlowMs = 4000;
  if (++numHeartBeats_ % kLookEvery != 0) return false;
  Devices now;
  const int64_t beganMs = clk::MonoMs();
  const int lookErr = AddDevices(fsId_, hname_, &now);
  if (const int64_t ms = clk::MonoMs() - beganMs; ms > kSlowMs) {
    TRACE(Client, ERROR, "*** PopulateDeviceInfo() took %ld seconds ***", ms / 1000);
  }
  // A failed look counts as no change; otherwise a passing error would make the node give up its
  // addresses.
  if (lookErr || SameDevices(now, devices_)) return false;
  TRACE(Client, INFO,
        "Change in device information. Relinquish all vips and re-register with ZUVE");
  // From here on the new devices are the ones to compare with, so the same change isn't found
  // again at the next look.
  devices_.Swap(&now);
  numHeartBeats_ = 0;
  nfsmon::VirtualIPMonitorRequest request;
  request.add_fileservercmds()->set_work(zuve::FileServerCommand::RELINQUISH_ALL_VIRTUAL_IPS);
  *err = SendReqToNfsMon(request);
  return true;
}

// ---- External NFS servers

// Anyone can put a file there, so only accept a regular file that our helper has written.
static bool ReadOwnFile(const std::string& path, std::string* content) {
  constexpr off_t kMaxSize = 64 << 20;
  // O_NOFOLLOW refuses a symbolic link in place of the file, and O_NONBLOCK keeps open() from
  // hanging on a FIFO that has no writer.
  const int fd = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (fd < 0) return false;
  struct stat st;
  // The checks use the open descriptor, so they hold for the very file that is read, even if the
  // path is replaced meanwhile.
  bool whole = fstat(fd, &st) == 0 && S_ISREG(st.st_mode) && st.st_size <= kMaxSize &&
               (st.st_uid == geteuid() || st.st_uid == 0);
  if (whole) {
    content->resize(static_cast<size_t>(st.st_size));
    // One read must deliver the full size. After a shorter one the result is false and `content`
    // must not be used.
    whole = read(fd, content->data(), content->size()) == st.st_size;
  }
  close(fd);
  return whole;
}

void ClientNode::AddExportsInfo(zuve::FileServerHeartbeatRequest* request) {
  const char* path = extnfsInfoPath_.c_str();
  // Without a file the request gets no exports field, unlike the status -1 below for a file that
  // can't be used.
  if (extnfsInfoPath_.empty() || access(path, F_OK) != 0) return;
  zuve::GetNfsExportsResponse* const info = request->mutable_extnfsserversinfo();
  std::string content;
  if (!ReadOwnFile(extnfsInfoPath_, &content) || !info->ParseFromString(content)) {
    info->Clear();
    info->set_status(-1);
  }
  // Removed whether it was usable or not, so that the next heartbeat doesn't read the same report
  // again.
  if (unlink(path) != 0) TRACE(Client, ERROR, "Error deleting %s", path);
}

// The order matters: the NFS server first forgets the old servers, then gets the new arrays, and
// only then does SetReferrals replace the set that holds the old ones.
void ClientNode::UpdateReferrals(const Referrals& referrals) {
  if (!addReferralsCb || !clearReferralsCb) return;
  clearReferralsCb();
  TRACE(Client, INFO, "cleared external nfs servers received new Refs num %d", referrals.size());
  std::vector<Referral> list;
  for (const zuve::ExternalNfsServer& server : referrals) {
    list.push_back({server.name(), server.ips()});
  }
  auto fresh = std::make_unique<ReferralSet>(std::move(list));
  if (!fresh->list.empty()) {
    addReferralsCb(static_cast<int>(fresh->list.size()), fresh->names.data(), fresh->ips.data());
  }
  SetReferrals(std::move(fresh));
}

}  // namespace vexa::fs
