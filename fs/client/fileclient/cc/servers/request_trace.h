// What operators see of requests, whichever servers these go to: at DEBUG each of them, when it is
// sent and when its answer is there; always those that took long (slowOpsTraceThreshold).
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
  Fid fid = {};  // that it is about, if any
  // The name of the file or entry that it is about, where that is known.
  std::string_view entry = {};
  const Inode* file = nullptr;

  std::string About() const;

  // Returns the time (clk::MonoNs), or 0 when nobody wants to know how long the request takes.
  int64_t Sent(RpcBinding* server) const;
  // `sentNs` is what Sent gave.
  void Answered(RpcBinding* server, int64_t sentNs, int err) const;
};

}  // namespace vexa::fs
