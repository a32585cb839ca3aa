#include "fs/client/fileclient/cc/async/fuse_twins.h"

#include <utility>

#include "fs/client/fileclient/cc/open.h"
#include "fs/client/fileclient/cc/readdir.h"
#include "fs/client/fileclient/cc/remove.h"

namespace vexa::fs {

int DoNow(VexClient& client, FileServerOp* op) { return CallFileServer(client, op); }
int DoNow(VexClient& client, XAttrOp* op) { return CallXAttr(client, op); }

int DoNow(VexClient& client, GetAttrWA* wa) {
  return GetAttr(client, wa->fid, &wa->attr, wa->skipCacheRead);
}

int DoNow(VexClient& client, ClientOpenWA* wa) {
  int err = 0;
  wa->inode = Open(client, wa->fid, wa->failIfNotRegular, &err);
  return err;
}

int DoNow(VexClient& client, LookupFidWA* wa) {
  return LookupFid(client, wa->path, wa->options, &wa->result);
}

int DoNow(VexClient& client, ClientReaddirWA* wa) {
  wa->entries.clear();
  if (const int err = CallFileServer(client, &wa->op)) return err;
  wa->entries = std::move(wa->op.entries);
  ResolveVolumeLinks(client, wa->op.parent, wa->showVols, &wa->entries);
  return 0;
}

int DoNow(VexClient& client, MakeHiddenWA* wa) {
  return MakeHidden(client, wa->parent, wa->name, wa->child);
}

int DoNow(VexClient& client, RmdirsWA* wa) {
  return Rmdirs(client, wa->parent, wa->name.empty() ? nullptr : wa->name.c_str());
}

}  // namespace vexa::fs
