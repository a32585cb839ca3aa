// Removes and moves names.
#include <cerrno>

#include "tests/cluster/services/files.h"

namespace vexa::cluster {
// `check` gives an errno for entries that mustn't be removed this way.
template <typename Request, typename Response, typename Check>
int FileServer::RemoveEntry(const Request& request, Response* response, const Check& check) {
  // The common part of the removing calls. The caller must already hold tree_.mutex, because this
  // takes no lock.
  int error = 0;
  Node* node;
  Node* const parent =
      tree_.ForRemoval(request.parent(), request.name(), User(request.creds()), &node, &error);
  if (!parent) return error;
  if ((error = check(*node)) != 0) return error;
  tree_.Unlink(parent, request.name());
  // Some requests have no such field; for them this part isn't compiled. The parent is described
  // after the unlink, so the client gets its attributes as they are now.
  if constexpr (requires { request.needrespattrs(); }) {
    if (request.needrespattrs()) Describe(*parent, chunks_, response->mutable_postparentattr());
  }
  return 0;
}

int FileServer::Unlink(const Call&, const fs::UnlinkRequest& request,
                       fs::UnlinkResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  return RemoveEntry(request, response, [](const Node& node) {
    // Volume links are refused like directories; UnmountVolume and UnlinkVolume remove them.
    return node.IsDirectory() || node.attr.type() == fs::FTVolLink ? EISDIR : 0;
  });
}

int FileServer::Rmdir(const Call&, const fs::RmdirRequest& request, fs::RmdirResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  return RemoveEntry(request, response, [](const Node& node) {
    if (node.attr.type() == fs::FTVolLink) return EBUSY;
    if (!node.IsDirectory()) return ENOTDIR;
    return node.entries->size() > 0 ? ENOTEMPTY : 0;
  });
}

int FileServer::Rename(const Call&, const fs::RenameRequest& request,
                       fs::RenameResponse* response) {
  if (!places_.SameVolume(request.srcparent().cid(), request.dstparent().cid())) return EXDEV;
  const User user(request.creds());
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  Node* node;
  Node* const source =
      tree_.ForRemoval(request.srcparent(), request.srcname(), user, &node, &error);
  if (!source) return error;
  Node* old;
  Node* const target =
      tree_.ForNewEntry(request.dstparent(), request.dstname(), user, &old, &error);
  if (!target) return error;
  // If both names already lead to the same node, nothing is changed and the call succeeds, as
  // POSIX wants it for hard links.
  if (old != node) {
    // A directory can't be moved into itself.
    for (const Node* up = target; node->IsDirectory();) {
      if (up == node) return EINVAL;
      if (up->fid.cinum == kRootInode) break;
      up = tree_.Find(up->parent, &error);
      if (!up) return error;
    }
    // A taken name is fine here, unlike when creating, so what ForNewEntry left in error isn't
    // returned. The old entry must be removable by this user, though, and of a matching kind.
    if (old) {
      if (!tree_.ForRemoval(request.dstparent(), request.dstname(), user, &old, &error))
        return error;
      if (old->attr.type() == fs::FTVolLink) return EBUSY;
      if (node->IsDirectory() && !old->IsDirectory()) return ENOTDIR;
      if (!node->IsDirectory() && old->IsDirectory()) return EISDIR;
      if (old->IsDirectory() && old->entries->size() > 0) return ENOTEMPTY;
      // The first change of the call. The checks that can fail lie before it, so a refused rename
      // leaves both directories alone. The old entry goes first to free the name.
      tree_.Unlink(target, request.dstname());
    }
    tree_.Rename(source, request.srcname(), target, request.dstname());
  }
  Describe(*source, chunks_, response->mutable_postsrcparentattr());
  Describe(*target, chunks_, response->mutable_postdstparentattr());
  return 0;
}

// The check for calls that remove only volume links, the opposite of what Unlink and Rmdir accept.
static int ExpectVolumeLink(const Node& node) {
  return node.attr.type() == fs::FTVolLink ? 0 : EINVAL;
}

int FileServer::UnmountVolume(const Call&, const fs::VolUnmountRequest& request,
                              fs::VolUnmountResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const Node* const parent = tree_.Find(request.parent(), &error);
  const Node* const node =
      parent && parent->entries ? tree_.Lookup(*parent, request.name(), &error) : nullptr;
  // Copied before the removal, since the node may be gone after it. If the entry isn't found,
  // RemoveEntry fails too and reports why.
  const std::string volume = node ? node->attr.volname() : "";
  error = RemoveEntry(request, response, ExpectVolumeLink);
  // The mount is forgotten only once the link is gone. UnlinkVolume removes the link alone and
  // leaves the mount record as it is.
  if (error == 0) places_.SetMount(volume, {}, {});
  return error;
}

int FileServer::UnlinkVolume(const Call&, const fs::VolLinkRemoveRequest& request,
                             fs::VolLinkRemoveResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  return RemoveEntry(request, response, ExpectVolumeLink);
}

int FileServer::DeleteDangling(const Call&, const fs::DeleteDanglingRequest& request,
                               fs::DeleteDanglingResponse*) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  Node* const node = tree_.Find(request.childfid(), &error);
  if (!node) return error;
  // A file may go if it is still marked as dangling or has no links left. One that was given a
  // name is refused.
  if (!node->dangling && node->attr.nlink() > 0) return EBUSY;
  tree_.Erase(node);
  return 0;
}

}  // namespace vexa::cluster
