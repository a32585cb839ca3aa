// Lists directories. Each object is an operation, which waits or calls back: steps.h.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/readdir.h"

namespace vexa::fs {

// Gives volume links among the entries the attributes of the root that they lead to; with showVols
// they stay links. Those that lead nowhere are left out. Never fails.
class ResolveVolumeLinksWA : public AsyncOp<ResolveVolumeLinksWA> {
 public:
  Fid dir;
  bool showVols = false;
  std::vector<VexClntFileAttr>* entries = nullptr;
  size_t first = 0;  // earlier entries are already done

 private:
  friend AsyncOp;
  void Run(int);
  void GoOn();
  void VolumeFound(int err);
  void Keep();

  size_t next_ = 0;
  size_t end_ = 0;  // end of the entries that stay
  GetVolumeRootFidAndAttrWA volume_;
};

// Lists a directory, or a page of it.
class ClientReaddirWA : public AsyncOp<ClientReaddirWA> {
 public:
  // Before: the directory, the cookie to continue after, and how much to ask for at first.
  // Afterwards: the entries, even those from before a failure, and where to continue.
  ReaddirOp op;
  // Return one page with "." and "..", as a mount needs it. Otherwise all entries, without those.
  bool isFuseCall = false;
  bool showVols = false;  // see ResolveVolumeLinksWA
  // The directory's, to remember the paths of its entries. Empty: don't.
  std::string path;

 private:
  friend AsyncOp;
  void Run(int);
  void Listed(int err);
  void RememberPaths();
  void LinksResolved(int err);

  ResolveVolumeLinksWA links_;
  size_t pathsToKeep_ = 0;
};

}  // namespace vexa::fs
