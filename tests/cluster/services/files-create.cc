// Creates directory entries, and files that get their name later.
#include <cerrno>

#include "fs/proto/fileserver_procs.h"
#include "tests/cluster/services/files.h"

namespace vexa::cluster {

// Adds an entry and describes it in the response. If the name is taken, describes the entry that
// has it, with EEXIST. `prepare` fills in what only this type of node has.
template <typename Request, typename Response, typename Prepare>
int FileServer::AddEntry(const Request& request, fs::FileType type, Response* response,
                         const Prepare& prepare) {
  // Callers hold the tree's mutex, which also covers the counter of directories. The result is 0
  // for a new entry.
  const User user(request.creds());
  int error = 0;
  Node* node;
  Node* const parent = tree_.ForNewEntry(request.parent(), request.name(), user, &node, &error);
  // No parent means that nothing can be described. A parent together with a node means that the
  // name is taken, and then `error` is kept for the end.
  if (!parent) return error;
  if (!node) {
    uint32_t container = parent->fid.cid;
    // Spreads directories over containers: if `spread_` is 4, every fourth new directory goes to
    // another container and the rest stay with their parent. With 0 they all stay. Files always
    // start in the container of their parent.
    if (const unsigned every = spread_; type == fs::FTDirectory && every != 0) {
      if (++directories_ % every == 0) container = places_.Another(container);
    }
    node = tree_.Make(container, type, request.sattr(), user, parent);
    // Runs for new nodes only, so a request for a taken name can't alter the node that has it.
    prepare(node);
    tree_.Link(parent, request.name(), node);
  }
  node->fid.CopyTo(response->mutable_child());
  Describe(*node, chunks_, response->mutable_postchildattr());
  Describe(*parent, chunks_, response->mutable_postparentattr());
  // Only some request types have this field. For the others the block isn't compiled.
  if constexpr (requires { request.needcontainersize(); }) {
    if (request.needcontainersize()) {
      response->set_containernumblocks(tree_.CountBlocks(parent->fid.cid));
    }
  }
  return error;
}

int FileServer::Create(const Call&, const fs::CreateRequest& request,
                       fs::CreateResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  return AddEntry(request, fs::FTRegular, response, [](Node*) {});
}

int FileServer::CreateDevice(const Call&, const fs::CreateDevRequest& request,
                             fs::CreateDevResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  // The numbers of the device are set only if the node is new. With EEXIST the response shows
  // those of the existing one.
  return AddEntry(request, fs::FTDevice, response, [&](Node* node) {
    node->attr.set_subtype(request.subtype());
    node->attr.set_majornumber(request.majornumber());
    node->attr.set_minornumber(request.minornumber());
  });
}

int FileServer::Mkdir(const Call& call, const fs::MkdirRequest& request,
                      fs::MkdirResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  return AddEntry(request, fs::FTDirectory, response, [&](Node* node) {
    // One handler serves two procedures, and the subtype is all that sets a bucket's directory
    // apart.
    if (call.procedure == fs::S3CreateBucketDirProc) node->attr.set_subtype(fs::FSTDirS3Bucket);
  });
}

int FileServer::Symlink(const Call&, const fs::SymlinkRequest& request,
                        fs::SymlinkResponse* response) {
  if (request.symname().empty()) return ENOENT;
  fs::MutexLock lock(tree_.mutex);
  return AddEntry(request, fs::FTSymlink, response, [&](Node* node) {
    // Replaces whatever mode came from the request's attributes.
    node->attr.set_mode(0777);
    node->target = request.symname();
  });
}

int FileServer::HardLink(const Call&, const fs::HardLinkRequest& request,
                         fs::HardLinkResponse* response) {
  const User user(request.creds());
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  Node* const source = tree_.Find(request.sourcefid(), &error);
  if (!source) return error;
  // Directories can't have a second name, which keeps the tree free of cycles.
  if (source->IsDirectory()) return EPERM;
  // Both names must be in one container, so a directory that was spread to another one can't take
  // a link to this file.
  if (source->fid.cid != request.targetdirfid().cid()) return EXDEV;
  Node* existing;
  Node* const parent =
      tree_.ForNewEntry(request.targetdirfid(), request.linkname(), user, &existing, &error);
  // Unlike AddEntry, this doesn't describe an entry that already has the name. The caller just
  // gets the error.
  if (!parent || existing) return error;
  // Both names lead to the same node, so attributes and data are shared and nothing is copied.
  tree_.Link(parent, request.linkname(), source);
  Describe(*source, chunks_, response->mutable_postsourceattr());
  Describe(*parent, chunks_, response->mutable_posttargetdirattr());
  return 0;
}

// Adds a link that names a volume. `type` counts only if the request's own link attributes have
// none.
template <typename Request, typename Response>
int FileServer::AddVolumeLink(const Request& request, fs::VolLinkAttributeType type,
                              Response* response) {
  return AddEntry(request, fs::FTVolLink, response, [&](Node* node) {
    node->attr.set_volname(request.volname());
    *node->attr.mutable_vollinkattr() = request.sattr().vollinkattr();
    // Must follow the copy above, which would overwrite the type.
    if (!node->attr.vollinkattr().has_type()) node->attr.mutable_vollinkattr()->set_type(type);
  });
}

int FileServer::MountVolume(const Call&, const fs::VolMountRequest& request,
                            fs::VolMountResponse* response) {
  // The volume must exist before a link to it is made, so that an unknown name leaves no entry
  // behind.
  const std::optional<Volume> volume = places_.FindVolume(request.volname());
  if (!volume) return ENOENT;
  fs::MutexLock lock(tree_.mutex);
  const int error = AddVolumeLink(request, fs::VolLinkAttrTypeDefault, response);
  // With EEXIST too, the volume's parent and its mount stay as they are, though the response
  // describes the existing entry.
  if (error != 0) return error;
  // The volume's root has the mount point as its parent.
  int ignored;
  tree_.Find({volume->root, kRootInode, kRootUniq}, &ignored)->parent = request.parent();
  // The child in the response is the link that AddVolumeLink has just made.
  places_.SetMount(volume->name, request.parent(), response->child());
  return 0;
}

int FileServer::LinkVolume(const Call&, const fs::VolLinkAddRequest& request,
                           fs::VolLinkAddResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  // In contrast to MountVolume, the volume isn't looked up, and its root keeps its parent.
  return AddVolumeLink(request, fs::VolLinkAttrTypeWritable, response);
}

int FileServer::ConnectToDirectory(const Call&, const fs::DirConnectRequest& request,
                                   fs::DirConnectResponse*) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  Node* const node = tree_.Find(request.child(), &error);
  if (!node) return error;
  Node* existing;
  Node* const parent =
      tree_.ForNewEntry(request.parent(), request.name(), User(request.creds()), &existing, &error);
  if (!parent || existing) return error;
  // Only a node that still waits for its name can be connected. After ConfirmCreate this gives
  // EINVAL.
  if (!node->dangling) return EINVAL;
  tree_.Link(parent, request.name(), node);
  return 0;
}

// Makes a node without an entry in any directory. ConnectToDirectory can give it a name later, and
// ConfirmCreate or SyncAndConfirm ends its dangling state.
int FileServer::CreateDangling(const Call&, const fs::CreateDanglingWithTimeoutRequest& request,
                               fs::CreateDanglingWithTimeoutResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const Node* parent = nullptr;
  // The parent is optional, but one that is given must exist.
  if (request.has_parent() && !(parent = tree_.Find(request.parent(), &error))) return error;
  const fs::FileType type = request.has_ftype() ? request.ftype() : fs::FTRegular;
  Node* const node =
      tree_.Make(request.cid(), type, request.sattr(), User(request.creds()), parent);
  node->attr.set_subtype(request.fsubtype());
  node->dangling = true;
  // Only the node knows of the parent, as the directory gets no entry. SyncAndConfirm can compare
  // this fid with the one a client expects.
  if (parent) node->parent = parent->fid;
  node->fid.CopyTo(response->mutable_child());
  Describe(*node, chunks_, response->mutable_postchildattr());
  response->set_snapid(places_.VolumeOf(request.cid())->root);
  return 0;
}

int FileServer::ConfirmCreate(const Call&, const fs::CreateConfirmRequest& request,
                              fs::CreateConfirmResponse*) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  Node* const node = tree_.Find(request.childfid(), &error);
  if (!node) return error;
  // Adds no name. Confirming a node twice does no harm, since the flag is simply cleared again.
  node->dangling = false;
  return 0;
}

}  // namespace vexa::cluster
