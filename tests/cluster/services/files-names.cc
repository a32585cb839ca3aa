// Finding files: walks, listings, links, and the way back from an id to its path.
#include <cerrno>

#include "tests/cluster/services/files.h"

namespace vexa::cluster {
namespace {

// Limit of entries in one listing reply, also when the client names none.
constexpr size_t kMostEntries = 16384;

// Readdir leaves these names out unless asked for hidden ones. Walk doesn't consult this.
bool IsHidden(const std::string& name) {
  return name == Tree::kSnapshotsName || name == ".vexa_phantom_files_dir";
}

}  // namespace

int FileServer::Walk(const Call&, const fs::PathWalkPlusRequest& request,
                     fs::PathWalkPlusResponse* response) {
  const User user(request.creds());
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  // Set ahead of the work so that each early error return carries it. The returns further down
  // that aren't errors replace it.
  response->set_pstatus(fs::WalkAbortedOnError);
  const Node* at = tree_.Find(request.parent(), &error);
  if (!at) return error;
  for (const std::string& name : request.pathcomponents()) {
    // A path that is just "." asks for the node itself, whatever its type.
    const bool itself = name == "." && request.pathcomponents_size() == 1;
    if (!itself) {
      // Each step needs execute permission on the directory it leaves, not on the entry it
      // reaches.
      at = tree_.FindDirectory(at->fid, user, kExecute, &error);
      if (at) at = tree_.Lookup(*at, name, &error);
      if (!at) return error;
    }
    fs::PathWalkComponentResult* const result = response->add_presult();
    at->fid.CopyTo(result->mutable_node());
    // For an entry in a snapshot the client also learns which writable container it was taken
    // from.
    if (at->fid.cid >= kFirstSnapshotContainer) {
      result->mutable_snapmap()->set_snapcid(at->fid.cid);
      result->mutable_snapmap()->set_rwcid(places_.Find(at->fid.cid)->snapshotOf);
    }
    // The result just added has the id but no attributes. Components after it aren't looked up,
    // and the call succeeds, since stopping here is a normal outcome.
    if (at->fid.cid != request.parent().cid()) {
      // The client has to go on at the entry's own container, and ask there for its attributes.
      response->set_pstatus(fs::WalkAbortedAtContainer);
      return 0;
    }
    Describe(*at, chunks_, result->mutable_attr());
    if (itself) continue;
    // Links aren't followed here, even as the last component. For a/link/b the reply holds results
    // for a and link, b isn't looked up, and the status tells the client to resolve the link.
    if (at->attr.type() == fs::FTSymlink || at->attr.type() == fs::FTVolLink) {
      response->set_pstatus(at->attr.type() == fs::FTSymlink ? fs::WalkAbortedAtSymlink
                                                             : fs::WalkAbortedAtVolLink);
      return 0;
    }
    if (request.abortats3bucket() && at->IsDirectory() &&
        at->attr.subtype() == fs::FSTDirS3Bucket) {
      response->set_pstatus(fs::WalkAbortedAtS3Bucket);
      return 0;
    }
  }
  response->set_pstatus(fs::WalkDone);
  return request.pathcomponents_size() == 0 ? EINVAL : 0;
}

int FileServer::Readdir(const Call&, const fs::ReaddirRequest& request,
                        fs::ReaddirResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const Node* const directory =
      tree_.FindDirectory(request.parent(), User(request.creds()), kRead, &error);
  if (!directory) return error;
  if (request.needrespattrsparent()) Describe(*directory, chunks_, response->mutable_parentattr());

  // A count of 0 means the client sets no limit; 20000 is cut to 16384.
  const size_t most =
      std::min<size_t>(request.dircount() ? request.dircount() : kMostEntries, kMostEntries);
  const size_t mostBytes = request.bytecount() ? request.bytecount() : 64 << 10;
  size_t bytes = 0;
  // False when the reply has no room for it.
  const auto add = [&](uint64_t cookie, const std::string& name,
                       const fs::Fid& fid) VEXA_REQUIRES(tree_.mutex) {
    if (static_cast<size_t>(response->ent_size()) == most) return false;
    fs::ReaddirEnt* const entry = response->add_ent();
    entry->set_name(name);
    entry->set_cookie(cookie);
    fid.CopyTo(entry->mutable_node());
    int ignored;
    // An entry whose node can't be found is still listed, just without attributes.
    if (const Node* const node = tree_.Find(fid, &ignored)) {
      // Removing a tree always needs the types, and listings the volumes that links lead to.
      if (request.needrespattrschild() && (!request.dironlyattrs() || node->IsDirectory())) {
        Describe(*node, chunks_, entry->mutable_attr());
      } else {
        entry->mutable_attr()->set_type(node->attr.type());
        if (node->attr.has_volname()) entry->mutable_attr()->set_volname(node->attr.volname());
      }
    }
    bytes += entry->ByteSizeLong() + 4;
    // The size is known only once the entry is filled, so one that doesn't fit is taken out again.
    // With a limit of 100 and entries that count 60 each, the second makes 120 and goes. The first
    // stays whatever its size, or a client with a small limit would never get ahead.
    if (bytes <= mostBytes || response->ent_size() == 1) return true;
    response->mutable_ent()->RemoveLast();
    return false;
  };

  // The cookie is that of the last entry the client has, so the two made-up entries are sent just
  // to those who haven't passed them.
  if (request.cookie() < Entries::kDot && !add(Entries::kDot, ".", directory->fid)) return 0;
  if (request.cookie() < Entries::kDotDot && !add(Entries::kDotDot, "..", directory->parent)) {
    return 0;
  }
  const auto& entries = directory->entries->byCookie();
  // Starts behind the cookie, not at it. This works even if the entry with that cookie has been
  // removed since.
  for (auto entry = entries.upper_bound(request.cookie()); entry != entries.end(); ++entry) {
    if (!request.showhidden() && IsHidden(entry->second.name)) continue;
    if (!add(entry->first, entry->second.name, entry->second.fid)) return 0;
  }
  // Reached only when no entry was refused for lack of room. Without it the client has to ask
  // again from its last cookie.
  response->set_eod(true);
  return 0;
}

int FileServer::Readlink(const Call&, const fs::ReadlinkRequest& request,
                         fs::ReadlinkResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const Node* const node = tree_.Find(request.node(), &error);
  if (!node) return error;
  if (node->attr.type() != fs::FTSymlink) return EINVAL;
  response->set_symname(node->target);
  if (request.needrespattrs()) Describe(*node, chunks_, response->mutable_attr());
  return 0;
}

int FileServer::GetPath(const Call&, const fs::GetPathForFidRequest& request,
                        fs::GetPathForFidResponse* response) {
  const std::optional<Volume> volume = places_.VolumeOf(request.node().cid());
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const Node* node = tree_.Find(request.node(), &error);
  if (!node) return error;
  std::string path;
  // Climbs from the node to the root of its volume and puts each name in front: for b in a, the
  // path grows from "/b" to "/a/b".
  while (node->fid.cinum != kRootInode) {
    const Node* const parent = tree_.Find(node->parent, &error);
    if (!parent || !parent->entries) return ENOENT;
    std::string name;
    // Entries are searched by id because a node doesn't know its name. If several names in this
    // directory lead to the node, the one with the highest cookie wins.
    for (const auto& [cookie, entry] : parent->entries->byCookie()) {
      if (entry.fid == node->fid) name = entry.name;
    }
    // The parent no longer lists the node, so it has no path.
    if (name.empty()) return ENOENT;
    path = "/" + name + path;
    node = parent;
  }
  response->set_pathname(path.empty() ? "/" : path);
  response->set_volid(volume->id);
  response->set_issnap(request.node().cid() >= kFirstSnapshotContainer);
  return 0;
}

int FileServer::GetRoot(const Call&, const fs::GetRootRequest& request,
                        fs::GetRootResponse* response) {
  // A root's inode and uniq are the same in each container, so the id is put together without a
  // look at the tree.
  fs::Fid(request.cid(), kRootInode, kRootUniq).CopyTo(response->mutable_fid());
  return 0;
}

}  // namespace vexa::cluster
