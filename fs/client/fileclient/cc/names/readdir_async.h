// Listings. Each object is an operation, which waits or calls back: steps.h.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/readdir.h"

namespace vexa::fs {

// Gives volume links among the entries the attributes of the root behind them; with showVols they
// stay links. Those that lead nowhere are left out. Never fails.
class ResolveVolumeLinksWA : public AsyncOp<ResolveVolumeLinksWA> {
 public:
  Fid dir;
  bool showVols = false;
  std::vector<VexClntFileAttr>* entries = nullptr;
  size_t first = 0;  // those before it are done

 private:
  friend AsyncOp;
  void Run(int);
  void GoOn();
  void VolumeFound(int err);
  void Keep();

  size_t next_ = 0;
  size_t end_ = 0;  // of those that stay
  GetVolumeRootFidAndAttrWA volume_;
};

// A directory, or a page of it.
class ClientReaddirWA : public AsyncOp<ClientReaddirWA> {
 public:
  // The directory, behind which cookie to go on, and how much to ask for at first. Afterwards the
  // entries, also those that came before a failure, and how to go on.
  ReaddirOp op;
  // One page, "." and ".." included, as a mount wants it. Else all that there is, without them.
  bool isFuseCall = false;
  bool showVols = false;  // see ResolveVolumeLinksWA
  // Of the directory: the paths of its entries are remembered. Empty: they aren't.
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
