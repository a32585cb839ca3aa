// Listings for callers who can't wait. The object is an operation, as in lookup.h.
#pragma once

#include <vector>

#include "fs/client/fileclient/cc/async/lookup.h"
#include "fs/client/fileclient/cc/readdir.h"

namespace vexa::fs {

class ClientReaddirWA : public AsyncOp<ClientReaddirWA> {
 public:
  // The directory, behind which cookie to go on, and how much to ask for at first.
  ReaddirOp op;
  // One page, "." and ".." included, as a mount wants it. Else all that there is, without them.
  bool isFuseCall = false;
  // Volume links get the attributes of the root behind them; with showVols they stay links. Those
  // that lead nowhere are left out.
  bool showVols = false;

  // Also what came before a failure. op.cookie and op.eod tell how to go on.
  std::vector<VexClntFileAttr> entries;

  void Start(VexClient& client, DispatchCallback cb, void* arg);

 private:
  void Listed(int err);
  void ResolveLinks();
  void VolumeFound(int err);

  size_t next_ = 0;  // of op.entries
  GetVolumeRootFidAndAttrWA volume_;
};

}  // namespace vexa::fs
