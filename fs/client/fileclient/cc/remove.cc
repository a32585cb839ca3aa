/*
 * Removes files, directories and whole trees on the file servers, renames entries, and hides files
 * that are removed while open. Each request is an op: Prepare fills the route and the message,
 * CallFileServer runs it, and Finish brings the name cache and the inode table in line with the
 * outcome. Tree removal keeps its own stack of directories, reads them page by page, and removes a
 * directory's name after its contents. Hiding builds on Rename and Unlink: MakeHidden moves the
 * file to a made-up name, and UnlinkHidden removes that name later.
 */
#include "fs/client/fileclient/cc/remove.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/create.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/name_caches.h"
#include "fs/client/fileclient/cc/open.h"
#include "fs/client/fileclient/cc/readdir.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

// ---- One name

int RemoveOp::Prepare(VexClient& client) {
  isRepeated_ = false;
  route = {.procId = isDirectory ? RmdirProc : UnlinkProc,
           .fid = parent,
           .isUpdate = true,
           .name = isDirectory ? "RmdirProc" : "UnlinkProc"};
  const auto fill = [&](auto& request) {
    parent.CopyTo(request.mutable_parent());
    request.set_name(name);
    return client.AddCredentials(request.mutable_creds());
  };
  return isDirectory ? fill(Messages<RmdirRequest, RmdirResponse>())
                     : fill(Messages<UnlinkRequest, UnlinkResponse>());
}

FileServerOp::Next RemoveOp::Inspect(VexClient& client, const ServerReply& outcome, int* err) {
  // A try that ended in an RPC error may still have reached the server, so the name may already be
  // gone when the request is sent again.
  if (outcome.rpcError) isRepeated_ = true;
  return Next::kJudge;
}

int RemoveOp::Finish(VexClient& client, int err) {
  // If an earlier try removed the name and only its reply was lost, ENOENT on the next one means
  // success. This holds only for a caller that saw the entry and set isKnown, as tree removal
  // does.
  if (err == ENOENT && isKnown && isRepeated_) err = 0;
  // Dropped after an error too, since a failed request may have taken effect all the same.
  client.names().RemoveEntry(parent, name);
  if (err) {
    TRACE(Client, DEBUG, "%s failed for %s, error %s(%d)", route.name, name.c_str(), STRERROR(err),
          err);
  } else {
    client.itab().Invalidate(parent, true);
  }
  return err;
}

int Unlink(VexClient& client, const Fid& parent, const std::string& name) {
  RemoveOp op(parent, name, false);
  return CallFileServer(client, &op);
}

int Rmdir(VexClient& client, const Fid& parent, const std::string& name) {
  RemoveOp op(parent, name, true);
  return CallFileServer(client, &op);
}

// ---- Trees

namespace {

// Goes through the tree without recursion, which a deep one would end.
class TreeRemoval {
 public:
  TreeRemoval(VexClient& client, bool keepGoing) : client_(client), keepGoing_(keepGoing) {}

  // Removes the tree at `name`, or with a null name only what is in `parent`: that level gets an
  // empty name, so no name is removed for it in the end.
  int Run(const Fid& parent, const char* name) {
    Fid dir = parent;
    if (name) {
      // What is remembered may by now be the directory of somebody else.
      WalkResult found;
      const LookupOptions options = {
          .startFid = &parent, .resolveLast = false, .needAttrs = true, .skipCache = true};
      if (const int err = LookupFid(client_, name, options, &found)) return err;
      if (!found.attr.isDirectory()) return ENOTDIR;
      dir = found.fid;
    }
    Enter(dir, parent, name ? name : "");
    for (;;) {
      if (const int err = Empty()) {
        // With keepGoing_, an error below the top ends nothing: the directory's removal is tried
        // anyway, and the level above goes on with its next entry.
        if (!keepGoing_ || way_.size() == 1) return err;
      }
      // The directory at the end of the way is empty, as far as possible.
      const std::unique_ptr<Level> done = std::move(way_.back());
      way_.pop_back();
      const int err = done->name.empty() ? 0 : Remove(done->parent, done->name, true);
      if (way_.empty() || (err && !keepGoing_)) return err;
    }
  }

 private:
  struct Level {
    explicit Level(const Fid& dir) : page(dir) {}

    Fid parent;        // where its name is,
    std::string name;  // which goes in the end
    ReaddirOp page;
    size_t next = 0;  // entry of the page
  };

  void Enter(const Fid& dir, const Fid& parent, std::string name) {
    auto level = std::make_unique<Level>(dir);
    level->parent = parent;
    level->name = std::move(name);
    level->page.needAttrs = !keepGoing_;
    way_.push_back(std::move(level));
  }

  // Removes what is in the last directory of the way, which may grow by that; then goes on there.
  int Empty() {
    for (;;) {
      // Fetched anew each round, because Enter may have added a level. The walk then goes down
      // first, and returns to this level's `next` once Run has taken the lower one off.
      Level& level = *way_.back();
      if (level.next == level.page.entries.size()) {
        if (level.page.eod) return 0;
        if (const int err = CallFileServer(client_, &level.page)) return err;
        level.next = 0;
        continue;
      }
      // `next` moves on before the removal, so an entry that fails isn't tried again. Levels are
      // held by pointer, so `entry` stays valid when Enter makes the way grow.
      const VexClntFileAttr& entry = level.page.entries[level.next++];
      if (entry.name == "." || entry.name == "..") continue;
      const Fid dir = level.page.parent;
      if (entry.isDirectory()) {
        Enter(entry.fid, dir, entry.name);
      } else if (entry.isVolLink() && !keepGoing_) {
        // The linked volume is emptied first, then Run removes the link by its name in `dir`. If
        // its root can't be found or is already on the way, just the link goes. With keepGoing_, a
        // link is unlinked like a file and the volume keeps its contents.
        Fid root;
        if (GetVolumeRootFidAndAttr(client_, VolumeLinkOf(entry, dir), &root, nullptr) == 0 &&
            !IsOnTheWay(root)) {
          Enter(root, dir, entry.name);
        } else if (const int err = Remove(dir, entry.name, true)) {
          return err;
        }
      } else if (const int err = Remove(dir, entry.name, false)) {
        if (!keepGoing_) return err;
      }
    }
  }

  int Remove(const Fid& dir, const std::string& name, bool isDirectory) {
    RemoveOp op(dir, name, isDirectory);
    op.isKnown = true;
    return CallFileServer(client_, &op);
  }

  // Volumes can be linked in a circle.
  bool IsOnTheWay(const Fid& dir) const {
    // If volume A links to B and B back to A, the second link finds A's root here and is removed
    // without going in again.
    return std::any_of(way_.begin(), way_.end(),
                       [&](const auto& level) { return level->page.parent == dir; });
  }

  VexClient& client_;
  const bool keepGoing_;
  std::vector<std::unique_ptr<Level>> way_;  // from the top to where it works
};

}  // namespace

int Rmdirs(VexClient& client, const Fid& parent, const char* name) {
  return TreeRemoval(client, false).Run(parent, name);
}

int RmdirsBatched(VexClient& client, const Fid& parent, const char* name) {
  return TreeRemoval(client, true).Run(parent, name);
}

// ---- Names that change

int RenameOp::Prepare(VexClient& client) {
  route = {.procId = RenameProc,
           .fid = askSource ? srcParent : dstParent,
           .isUpdate = true,
           .name = "RenameProc"};
  auto& request = Messages<RenameRequest, RenameResponse>();
  srcParent.CopyTo(request.mutable_srcparent());
  dstParent.CopyTo(request.mutable_dstparent());
  request.set_srcname(srcName);
  request.set_dstname(dstName);
  request.set_needrespattrs(true);
  return client.AddCredentials(request.mutable_creds());
}

int RenameOp::Finish(VexClient& client, int err) {
  // Both names are dropped whatever the outcome: the old one may be gone, and the new one may lead
  // to another file than before.
  client.names().RemoveEntry(srcParent, srcName);
  client.names().RemoveEntry(dstParent, dstName);
  if (err) return err;
  const auto& reply = Reply<RenameResponse>();
  InodeTab& itab = client.itab();
  const auto refresh = [&](const Fid& dir, bool isGiven, const AttrMsg& attr) {
    // Attributes from the reply replace the remembered ones; without them the directory is
    // invalidated, since its contents have changed.
    if (isGiven) {
      itab.Update(dir, attr);
    } else {
      itab.Invalidate(dir, true);
    }
  };
  refresh(srcParent, reply.has_postsrcparentattr(), reply.postsrcparentattr());
  refresh(dstParent, reply.has_postdstparentattr(), reply.postdstparentattr());
  return 0;
}

int Rename(VexClient& client, const Fid& srcParent, const std::string& srcName,
           const Fid& dstParent, const std::string& dstName) {
  RenameOp op;
  op.srcParent = srcParent;
  op.dstParent = dstParent;
  op.srcName = srcName;
  op.dstName = dstName;
  return CallFileServer(client, &op);
}

// ---- Files that are removed while they are open

int MakeHidden(VexClient& client, const Fid& parent, const std::string& name, const Fid& child) {
  if (name.empty()) return EINVAL;
  Fid dir;
  if (GetPhantomFilesDirFid(client, child, &dir) != 0) dir = parent;
  const std::string end = '.' + std::to_string(static_cast<int32_t>(child.cinum)) + '.' +
                          std::to_string(static_cast<int32_t>(child.uniq));
  std::string hidden = ".fuse" + name;
  // Only the front part is cut to fit kMaxName. The ids at the end stay whole, as they keep the
  // names of different files apart.
  hidden.resize(std::min(hidden.size(), kMaxName - end.size()));
  hidden += end;
  if (const int err = Rename(client, parent, name, dir, hidden)) {
    TRACE(Client, ERROR, "MakeHidden: Rename failed for %s in fid %u.%u.%u, err %d", name.c_str(),
          parent.cid, parent.cinum, parent.uniq, err);
    return err;
  }
  // If the inode table doesn't keep the hidden name, nothing would lead to it later, so the file
  // is removed at once.
  if (client.itab().SetHiddenName(child, dir, hidden, ThreadUser())) return 0;
  return Unlink(client, dir, hidden);
}

// Acts as the user stored with the file. The name is looked up past the cache and unlinked only if
// it still leads to the same fid; a failure is just traced.
void UnlinkHidden(VexClient& client, const HiddenFile& file) {
  const ActAs user(file.user);
  WalkResult found;
  int err = LookupFid(client, file.name,
                      {.startFid = &file.dir, .resolveLast = false, .skipCache = true}, &found);
  if (err == 0) err = found.fid == file.fid ? Unlink(client, file.dir, file.name) : ENOENT;
  if (err) {
    TRACE(Client, ERROR, "Unlink of hidden file %s failed, error %s(%d), Fid %u.%u.%u",
          file.name.c_str(), STRERROR(err), err, file.fid.cid, file.fid.cinum, file.fid.uniq);
  }
}

}  // namespace vexa::fs
