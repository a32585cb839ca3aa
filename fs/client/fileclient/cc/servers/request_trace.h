// Traces requests to all kinds of servers for operators: at DEBUG every request, when it is sent
// and when it is answered; always those that took long (slowOpsTraceThreshold).
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

struct RequestTrace {
  const char* name = "";     // of the procedure
  const char* service = "";  // "fileserver"
  uint16_t progId = 0;
  uint16_t procId = 0;
  Fid fid = {};  // the file that it is about, if any
  // The name of the file or entry that it is about, where that is known.
  std::string_view entry = {};
  const Inode* file = nullptr;

  std::string About() const;

  // Returns the time (clk::MonoNs), or 0 when the duration of the request isn't needed.
  int64_t Sent(RpcBinding* server) const;
  // `sentNs` is what Sent returned.
  void Answered(RpcBinding* server, int64_t sentNs, int err) const;
};

}  // namespace vexa::fs
