#include "fs/client/fileclient/cc/servers/request_trace.h"

#include <string>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/tracepoint.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

static bool IsFollowed() { return TraceOn(TraceModule::Client, TraceLevel::DEBUG); }
static bool IsProfiled() { return TraceOn(TraceModule::ProfileRpc, TraceLevel::DEBUG); }
static int SlowMs() { return slowOpsTraceThreshold.load(std::memory_order_relaxed); }

std::string RequestTrace::About() const {
  std::string about = "fid " + std::to_string(fid.cid) + '.' + std::to_string(fid.cinum) + '.' +
                      std::to_string(fid.uniq);
  if (!entry.empty()) return about.append(" file ").append(entry);
  return file ? about + " file " + *file->name() : about;
}

int64_t RequestTrace::Sent(RpcBinding* server) const {
  if (IsFollowed()) {
    TRACE(Client, DEBUG, "%s to %s %s, %u.%u %s", name, service, server->GetPeerSockAddr().c_str(),
          progId, procId, About().c_str());
  }
  return IsFollowed() || IsProfiled() || SlowMs() > 0 ? clk::MonoNs() : 0;
}

void RequestTrace::Answered(RpcBinding* server, int64_t sentNs, int err) const {
  if (sentNs == 0) return;
  const int64_t ms = (clk::MonoNs() - sentNs) / 1'000'000;
  const bool isSlow = SlowMs() > 0 && ms >= SlowMs();
  if (!isSlow && !IsFollowed() && !IsProfiled()) return;
  const std::string peer = server->GetPeerSockAddr(), about = About();
  if (isSlow) {
    TRACE_SLOW(Client, "%s to %s %s took %ld ms error %d, %u.%u %s", name, service, peer.c_str(),
               ms, err, progId, procId, about.c_str());
  } else {
    TRACE(Client, DEBUG, "%s to %s %s took %ld ms error %d, %u.%u %s", name, service, peer.c_str(),
          ms, err, progId, procId, about.c_str());
  }
  TRACE(ProfileRpc, DEBUG, "Profile: %s to %s %s took %ld ms error %d, %u.%u %s", name, service,
        peer.c_str(), ms, err, progId, procId, about.c_str());
}

}  // namespace vexa::fs
