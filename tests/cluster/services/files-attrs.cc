// Attributes of files: the usual ones, extended ones, and the rights of users.
#include <cerrno>

#include "fs/proto/fileserver_procs.h"
#include "tests/cluster/services/files.h"

namespace vexa::cluster {
namespace {

constexpr char kAces[] = "ace";

// Bits of the masks in Permission, both for what a client asks and for what it is granted.
enum AccessBits : uint32_t {
  kAccessRead = 1,
  kAccessLookup = 2,  // in a directory
  kAccessModify = 4,
  kAccessExtend = 8,
  kAccessDelete = 16,
  kAccessExecute = 32,
};

bool MayChange(const User& user, const Node& node, const fs::SetattrRequest& request) {
  const fs::SetattrMsg& wanted = request.sattr();
  const fs::AttrMsg& attr = node.attr;
  if (user.IsRoot()) return true;
  const bool owner = user.uid == attr.uid();
  // Only a real change counts, so naming the present uid again passes. Giving a file away is left
  // to root, and a new group is open only to an owner who belongs to it.
  if (wanted.has_uid() && wanted.uid() != attr.uid()) return false;
  if (wanted.has_gid() && wanted.gid() != attr.gid() && !(owner && user.InGroup(wanted.gid()))) {
    return false;
  }
  // An owner can resize a file without the write right, unless the request wants the rights
  // checked for owners too.
  const bool writes = user.May(kWrite, node.access()) || (owner && !request.checkpermsforowner());
  if (wanted.has_size64() && !writes) return false;
  // Whoever reads or writes a file may have the server note the time of it.
  const bool ownersOnly = wanted.has_mode() || wanted.has_atime() || wanted.has_mtime() ||
                          wanted.has_chunksize() || wanted.has_cancompress() ||
                          wanted.has_compositepolicyid();
  return owner || !ownersOnly;
}

// Read and Write check rights against the state of the file, not against the node, so both get the
// new expressions. A null pointer takes them away.
void SetAces(Node* node, std::shared_ptr<const fs::FileACEs> aces) {
  node->aces = aces;
  node->attr.set_hasace(aces != nullptr);
  if (node->file) {
    node->file->Update([&](File::State* state) { state->access.expressions = aces; });
  }
}

}  // namespace

int FileServer::Getattr(const Call&, const fs::GetattrRequest& request,
                        fs::GetattrResponse* response) {
  // The node is used until the response is filled, so the lock covers the whole method, as in the
  // other methods here that look up nodes.
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const Node* const node = tree_.Find(request.node(), &error);
  if (!node) return error;
  Describe(*node, chunks_, response->mutable_attr());
  // A caller that left the uniq at 0 learns the real one here.
  if (request.node().uniq() == 0) response->mutable_attr()->set_childuniq(node->fid.uniq);
  return 0;
}

int FileServer::Setattr(const Call& call, const fs::SetattrRequest& request,
                        fs::SetattrResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  Node* const node = tree_.Find(request.node(), &error);
  if (!node) return error;
  const User user(request.creds());
  const fs::SetattrMsg& wanted = request.sattr();
  // The checks come before the first change, so a refused request leaves the node as it was. A
  // refused request that sets a size gets EACCES, even if it also asks for other changes.
  if (!MayChange(user, *node, request)) return wanted.has_size64() ? EACCES : EPERM;
  if (wanted.has_size64() && !node->file) return node->IsDirectory() ? EISDIR : EINVAL;

  fs::AttrMsg& attr = node->attr;
  const uint64_t now = Now();
  // Keeps the nine rights bits and setuid, setgid and sticky. Bits of the file type are dropped.
  if (wanted.has_mode()) attr.set_mode(wanted.mode() & 07777);
  if (wanted.has_uid()) attr.set_uid(wanted.uid());
  if (wanted.has_gid()) attr.set_gid(wanted.gid());
  if (wanted.has_atime()) *attr.mutable_atime() = wanted.atime();
  // Comes after the client's own time, so the server's time wins if a request has both.
  if (wanted.setserveratime()) SetTime(now, attr.mutable_atime());
  if (wanted.has_mtime()) *attr.mutable_mtime() = wanted.mtime();
  if (wanted.setservermtime()) SetTime(now, attr.mutable_mtime());
  // That somebody has read is no change.
  const bool isChange = call.procedure != fs::UpdateAtimeProc;
  if (isChange) SetTime(now, attr.mutable_ctime());
  if (wanted.has_replicationfactor()) attr.set_numreplicas(wanted.replicationfactor());
  if (wanted.has_cancompress()) attr.set_cancompress(wanted.cancompress());
  if (wanted.has_compressortype()) attr.set_compressortype(wanted.compressortype());
  if (wanted.has_wiresecurityenabled()) {
    attr.set_wiresecurityenabled(wanted.wiresecurityenabled());
  }
  if (wanted.has_audit()) attr.set_audit(wanted.audit());
  if (wanted.has_diskflushenabled()) attr.set_diskflushenabled(wanted.diskflushenabled());
  if (wanted.has_compositepolicyid()) attr.set_compositepolicyid(wanted.compositepolicyid());
  if (wanted.has_enforcepolicy()) attr.set_enforcepolicy(wanted.enforcepolicy());
  // How its data is cut up can't change once a file has some.
  if (!node->file || (node->file->state().size == 0 && node->file->Chunks().empty())) {
    // For a file with data these two fields are passed over without an error. Nodes that have no
    // file, such as directories, can take them at any time.
    if (wanted.has_chunksize()) attr.set_chunksize(wanted.chunksize());
    if (wanted.has_datainprimaryfid()) attr.set_datainprimaryfid(wanted.datainprimaryfid());
  }
  if (node->file) {
    if (wanted.has_size64()) Resize(*node, wanted.size64());
    node->file->Update([&](File::State* state) {
      // Read, Write and AllocateFid work from this state and not from the node's attributes, so a
      // change that isn't copied here would not reach them.
      state->access = node->access();
      // Write moves the mtime in this state alone. Copying the node's mtime when nobody asked for
      // it could turn the time back.
      if (wanted.has_mtime() || wanted.setservermtime()) state->mtime = TimeOf(attr.mtime());
      if (isChange) state->ctime = now;
      state->chunkSize = attr.chunksize();
      state->firstInPrimary = attr.datainprimaryfid();
    });
  }
  Describe(*node, chunks_, response->mutable_attr());
  return 0;
}

// Sets the size and, when the file shrinks, removes the data past the new end, so that old bytes
// don't come back if the file grows again. The node must have a file.
void FileServer::Resize(const Node& node, uint64_t size) {
  File::State state;
  // The old state is taken in the same Update that sets the new size, so the comparison below is
  // with exactly the size that was replaced.
  node.file->Update([&](File::State* current) {
    state = *current;
    current->size = size;
  });
  if (size >= state.size) return;
  const ChunkTable::Place primary = chunks_.Find(node.fid);
  // The primary chunk begins where the file does, so the file's size is also the offset in the
  // chunk.
  if (primary.chunk) primary.chunk->Clear(size, UINT64_MAX);
  // Without a chunk size the primary chunk holds all the data, and there are no others to drop.
  if (state.chunkSize == 0) return;
  const bool allInPrimary = state.firstInPrimary && size <= kFirstPart;
  // Rounded up, so that a partly used chunk stays. With chunks of 256 MiB, a size of 600 MiB keeps
  // 3 of them.
  const uint64_t kept = allInPrimary ? 0 : (size + state.chunkSize - 1) / state.chunkSize;
  for (const fs::Fid& fid : node.file->DropChunks(kept)) chunks_.Remove(fid);
  const auto left = node.file->Chunks();
  // The chunk with the new end keeps its front: for 600 MiB that is index 2, cleared from 88 MiB
  // on. At an exact multiple, such as 512 MiB, index 2 is gone already and nothing is left to
  // clear.
  if (const auto last = left.find(size / state.chunkSize); last != left.end()) {
    const ChunkTable::Place place = chunks_.Find(last->second);
    if (place.chunk) place.chunk->Clear(size % state.chunkSize, UINT64_MAX);
  }
}

int FileServer::Permission(const Call&, const fs::PermissionRequest& request,
                           fs::PermissionResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const Node* const node = tree_.Find(request.fid(), &error);
  if (!node) return error;
  const User user(request.creds());
  // The execute right means search in a directory, so it is reported with a different bit there.
  const uint32_t search = node->IsDirectory() ? kAccessLookup : kAccessExecute;
  const std::pair<uint32_t, Right> rights[] = {
      {kAccessRead, kRead},
      {kAccessModify | kAccessExtend | kAccessDelete, kWrite},
      {search, kExecute}};
  uint32_t granted = 0;
  for (const auto& [bits, right] : rights) {
    if (user.May(right, node->access())) granted |= bits;
  }
  // Answers only what was asked: a user who may just read and asks for 1 | 4 gets 1. Missing
  // rights are no error.
  response->set_access(granted & request.access());
  Describe(*node, chunks_, response->mutable_attr());
  return 0;
}

int FileServer::SetXAttr(const Call&, const fs::SetXAttrRequest& request, fs::SetXAttrResponse*) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  Node* const node = tree_.Find(request.node(), &error);
  if (!node) return error;
  const User user(request.creds());
  if (!user.IsRoot() && user.uid != node->attr.uid()) return EPERM;
  if (request.name().empty() || request.name().size() > Tree::kMaxName) return ERANGE;
  if (request.name() == kAces) {
    // A new object each time, because copies of the file's state may still share the old one.
    auto aces = std::make_shared<fs::FileACEs>();
    aces->ParseFromString(request.value());  // what can't be read is kept, and gives no rights
    SetAces(node, aces);
  }
  // The ACEs are kept here as well, as the bytes that came in, so GetXAttr returns them unchanged.
  // An earlier value is replaced.
  node->xattrs[request.name()] = request.value();
  return 0;
}

int FileServer::GetXAttr(const Call&, const fs::GetXAttrRequest& request,
                         fs::GetXAttrResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const Node* const node = tree_.Find(request.node(), &error);
  if (!node) return error;
  const auto found = node->xattrs.find(request.name());
  if (found == node->xattrs.end()) return ENODATA;
  response->set_value(found->second);
  // The ACEs are stored with the node itself, so its own fid is named as theirs.
  if (request.name() == kAces) node->fid.CopyTo(response->mutable_acefid());
  return 0;
}

int FileServer::ListXAttr(const Call&, const fs::ListXAttrRequest& request,
                          fs::ListXAttrResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  const Node* const node = tree_.Find(request.node(), &error);
  if (!node) return error;
  for (const auto& [name, value] : node->xattrs) response->add_names(name);
  return 0;
}

int FileServer::RemoveXAttr(const Call&, const fs::RemoveXAttrRequest& request,
                            fs::RemoveXAttrResponse*) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  Node* const node = tree_.Find(request.node(), &error);
  if (!node) return error;
  const User user(request.creds());
  if (!user.IsRoot() && user.uid != node->attr.uid()) return EPERM;
  // The parsed ACEs have to go together with the attribute, or they would still decide about
  // access after it has disappeared from the list.
  if (request.name() == kAces) SetAces(node, nullptr);
  return node->xattrs.erase(request.name()) > 0 ? 0 : ENODATA;
}

}  // namespace vexa::cluster
