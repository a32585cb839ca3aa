#include "tests/cluster/store/tree.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <sstream>
#include <vector>

namespace vexa::cluster {
namespace {

constexpr uint64_t kDefaultChunkSize = 256u << 20;
constexpr uint32_t kSetGid = 02000;
constexpr uint32_t kSticky = 01000;

// In a directory like /tmp, only owners may remove entries.
bool MayRemove(const User& user, const Node& directory, const Node& entry) {
  return !(directory.attr.mode() & kSticky) || user.IsRoot() || user.uid == entry.attr.uid() ||
         user.uid == directory.attr.uid();
}

}  // namespace

const Entries::Entry* Entries::Find(const std::string& name) const {
  const auto found = byName_.find(name);
  return found == byName_.end() ? nullptr : &byCookie_.at(found->second);
}

void Entries::Add(const std::string& name, const fs::Fid& fid) {
  byName_[name] = ++lastCookie_;
  byCookie_[lastCookie_] = {name, fid};
}

void Entries::Remove(const std::string& name) {
  const auto found = byName_.find(name);
  if (found == byName_.end()) return;
  byCookie_.erase(found->second);
  byName_.erase(found);
}

uint64_t Now() {
  using Units = std::chrono::duration<uint64_t, std::ratio<1, 10000>>;
  const auto now = std::chrono::system_clock::now().time_since_epoch();
  return std::chrono::duration_cast<Units>(now).count();
}

uint64_t TimeOf(const fs::FileTimeMsg& time) { return time.sec() * uint64_t{10000} + time.husec(); }

void SetTime(uint64_t time, fs::FileTimeMsg* message) {
  message->set_sec(static_cast<uint32_t>(time / 10000));
  message->set_husec(static_cast<uint32_t>(time % 10000));
}

Node* Tree::Find(const fs::Fid& fid, int* error) {
  const auto found = nodes_.find(Key(fid));
  if (found != nodes_.end() && (fid.uniq == 0 || fid.uniq == found->second->fid.uniq)) {
    return found->second.get();
  }
  *error = ESTALE;
  return nullptr;
}

Node* Tree::FindDirectory(const fs::Fid& fid, const User& user, int rights, int* error) {
  Node* const node = Find(fid, error);
  if (!node) return nullptr;
  if (!node->IsDirectory()) {
    *error = ENOTDIR;
  } else if (!user.May(rights, node->access())) {
    *error = EACCES;
  } else {
    return node;
  }
  return nullptr;
}

Node* Tree::Lookup(const Node& directory, const std::string& name, int* error) {
  if (name.size() > kMaxName) {
    *error = ENAMETOOLONG;
    return nullptr;
  }
  if (name == ".") return Find(directory.fid, error);
  if (name == "..") return Find(directory.parent, error);
  const Entries::Entry* const entry = directory.entries->Find(name);
  if (entry) return Find(entry->fid, error);
  *error = ENOENT;
  return nullptr;
}

Node* Tree::FindPath(const Volume& volume, const std::string& path) {
  int error = 0;
  Node* node = Find({volume.root, kRootInode, kRootUniq}, &error);
  std::istringstream names(path);
  for (std::string name; node && std::getline(names, name, '/');) {
    if (name.empty()) continue;
    node = node->IsDirectory() ? Lookup(*node, name, &error) : nullptr;
    if (node && node->attr.type() == fs::FTVolLink) {
      const std::optional<Volume> mounted = places_->FindVolume(node->attr.volname());
      node = mounted ? Find({mounted->root, kRootInode, kRootUniq}, &error) : nullptr;
    }
  }
  return node;
}

Node* Tree::ForNewEntry(const fs::Fid& parent, const std::string& name, const User& user,
                        Node** existing, int* error) {
  *existing = nullptr;
  Node* const directory = FindDirectory(parent, user, kExecute, error);
  if (!directory) return nullptr;
  if (name.empty() || name.find('/') != std::string::npos) {
    *error = EINVAL;
    return nullptr;
  }
  int missing = 0;
  *existing = Lookup(*directory, name, &missing);
  if (*existing) {
    *error = EEXIST;
    return directory;
  }
  *error = missing == ENOENT ? 0 : missing;
  if (*error == 0) return FindDirectory(parent, user, kExecute | kWrite, error);
  return nullptr;
}

Node* Tree::ForRemoval(const fs::Fid& parent, const std::string& name, const User& user,
                       Node** entry, int* error) {
  Node* const directory = FindDirectory(parent, user, kExecute, error);
  if (!directory) return nullptr;
  if (name == "." || name == "..") {
    *error = EINVAL;
    return nullptr;
  }
  *entry = Lookup(*directory, name, error);
  if (!*entry || !FindDirectory(parent, user, kExecute | kRemove, error)) return nullptr;
  if (MayRemove(user, *directory, **entry)) return directory;
  *error = EPERM;
  return nullptr;
}

void Tree::MakeRoot(const Volume& volume) {
  auto node = std::make_unique<Node>();
  node->fid = node->parent = {volume.root, kRootInode, kRootUniq};
  node->entries = std::make_unique<Entries>();
  fs::AttrMsg& attr = node->attr;
  attr.set_type(fs::FTDirectory);
  attr.set_mode(01777);  // as /tmp: all users of a test work in it
  attr.set_nlink(2);
  attr.set_uid(0);
  attr.set_gid(0);
  for (fs::FileTimeMsg* time : {attr.mutable_atime(), attr.mutable_mtime(), attr.mutable_ctime()}) {
    SetTime(Now(), time);
  }
  attr.set_chunksize(kDefaultChunkSize);
  attr.set_cancompress(false);
  attr.set_compressortype(fs::FCT_LZ4);
  attr.set_datainprimaryfid(true);
  attr.set_numreplicas(2);
  Keep(std::move(node));
}

Node* Tree::Make(uint32_t container, fs::FileType type, const fs::SetattrMsg& wanted,
                 const User& user, const Node* parent) {
  auto node = std::make_unique<Node>();
  node->fid = NewFid(container);
  fs::AttrMsg& attr = node->attr;
  const fs::AttrMsg& above = parent ? parent->attr : fs::AttrMsg::default_instance();
  attr.set_type(type);
  const bool directory = type == fs::FTDirectory;
  attr.set_mode((wanted.has_mode() ? wanted.mode() : directory ? 0755 : 0644) & 07777);
  attr.set_uid(user.IsRoot() && wanted.has_uid() ? wanted.uid() : user.uid);
  if (above.mode() & kSetGid) {
    attr.set_gid(above.gid());
    if (directory) attr.set_mode(attr.mode() | kSetGid);
  } else if (wanted.has_gid() && (user.IsRoot() || user.InGroup(wanted.gid()))) {
    attr.set_gid(wanted.gid());
  } else {
    attr.set_gid(user.gids.empty() ? 0 : user.gids.front());
  }
  attr.set_nlink(directory ? 2 : 0);
  const uint64_t now = Now();
  SetTime(wanted.has_atime() ? TimeOf(wanted.atime()) : now, attr.mutable_atime());
  SetTime(wanted.has_mtime() ? TimeOf(wanted.mtime()) : now, attr.mutable_mtime());
  SetTime(now, attr.mutable_ctime());
  attr.set_numreplicas(2);
  if (directory || type == fs::FTRegular) {
    attr.set_chunksize(wanted.has_chunksize() ? wanted.chunksize()
                       : parent               ? above.chunksize()
                                              : kDefaultChunkSize);
    attr.set_cancompress(wanted.has_cancompress() ? wanted.cancompress() : above.cancompress());
    attr.set_compressortype(wanted.has_compressortype() ? wanted.compressortype()
                                                        : above.compressortype());
    attr.set_datainprimaryfid(wanted.has_datainprimaryfid() ? wanted.datainprimaryfid()
                                                            : above.datainprimaryfid());
    attr.set_wiresecurityenabled(wanted.has_wiresecurityenabled() ? wanted.wiresecurityenabled()
                                                                  : above.wiresecurityenabled());
    attr.set_audit(wanted.has_audit() ? wanted.audit() : above.audit());
  }
  if (directory) {
    node->entries = std::make_unique<Entries>();
  } else if (type == fs::FTRegular || type == fs::FTFilelet) {
    File::State state;
    state.access = node->access();
    state.mtime = TimeOf(attr.mtime());
    state.ctime = now;
    state.chunkSize = attr.chunksize();
    state.firstInPrimary = attr.datainprimaryfid();
    node->file = std::make_shared<File>(state);
    chunks_->Add(node->fid, {std::make_shared<Chunk>(), node->file, 0, true});
  }
  return Keep(std::move(node));
}

Node* Tree::Keep(std::unique_ptr<Node> node) {
  ++objects_[node->fid.cid];
  std::unique_ptr<Node>& place = nodes_[Key(node->fid)];
  place = std::move(node);
  return place.get();
}

void Tree::Link(Node* directory, const std::string& name, Node* node) {
  directory->entries->Add(name, node->fid);
  if (node->IsDirectory()) {
    directory->attr.set_nlink(directory->attr.nlink() + 1);
  } else {
    node->attr.set_nlink(node->attr.nlink() + 1);
  }
  if (node->IsDirectory() || node->attr.nlink() == 1) node->parent = directory->fid;
  node->dangling = false;
  NameChanged(node);
  Touch(directory);
}

void Tree::Unlink(Node* directory, const std::string& name) {
  int ignored;
  Node* const node = Lookup(*directory, name, &ignored);
  directory->entries->Remove(name);
  Touch(directory);
  if (!node) return;
  if (node->IsDirectory()) {
    directory->attr.set_nlink(directory->attr.nlink() - 1);
    Erase(node);
    return;
  }
  node->attr.set_nlink(node->attr.nlink() - 1);
  if (node->attr.nlink() == 0) {
    Erase(node);
  } else {
    NameChanged(node);
  }
}

void Tree::Rename(Node* from, const std::string& name, Node* to, const std::string& newName) {
  const fs::Fid fid = from->entries->Find(name)->fid;
  int ignored;
  Node* const node = Find(fid, &ignored);
  from->entries->Remove(name);
  to->entries->Add(newName, fid);
  if (node && (node->IsDirectory() || node->parent == from->fid)) node->parent = to->fid;
  if (node && node->IsDirectory()) {
    from->attr.set_nlink(from->attr.nlink() - 1);
    to->attr.set_nlink(to->attr.nlink() + 1);
  }
  if (node) NameChanged(node);
  Touch(from);
  Touch(to);
}

void Tree::Erase(Node* node) {
  if (node->file) {
    chunks_->Remove(node->fid);
    for (const fs::Fid& chunk : node->file->DropChunks(0)) chunks_->Remove(chunk);
  }
  if (node->content) node->content->Removed();
  --objects_[node->fid.cid];
  nodes_.erase(Key(node->fid));
}

void Tree::EraseDangling() {
  std::vector<Node*> dangling;
  for (const auto& [key, node] : nodes_) {
    if (node->dangling) dangling.push_back(node.get());
  }
  for (Node* const node : dangling) Erase(node);
}

size_t Tree::CountNameless() {
  return static_cast<size_t>(std::count_if(nodes_.begin(), nodes_.end(), [](const auto& entry) {
    return entry.second->file && entry.second->attr.nlink() == 0;
  }));
}

void Tree::TakeSnapshot(const Volume& volume, const std::string& name) {
  const fs::Fid home = {volume.root, kSnapshotsInode, kRootUniq};
  int error = 0;
  Node* snapshots = Find(home, &error);
  Node* const root = Find({volume.root, kRootInode, kRootUniq}, &error);
  if (!snapshots) {
    auto fresh = std::make_unique<Node>();
    fresh->fid = home;
    fresh->attr = root->attr;
    fresh->entries = std::make_unique<Entries>();
    snapshots = Keep(std::move(fresh));
    Link(root, kSnapshotsName, snapshots);
  }
  const uint32_t id = places_->NewSnapshot();
  std::map<uint32_t, uint32_t> containers;  // the volume's containers, and the snapshot's for each
  for (const uint32_t container : volume.containers) {
    containers[container] = places_->AddSnapshot(container, id);
  }
  const auto moved = [&](fs::Fid fid) {
    if (const auto found = containers.find(fid.cid); found != containers.end()) {
      fid.cid = found->second;
    }
    return fid;
  };
  std::vector<std::unique_ptr<Node>> copies;
  for (const auto& [key, node] : nodes_) {
    if (!containers.contains(node->fid.cid) || node.get() == snapshots || node->dangling) continue;
    auto copy = std::make_unique<Node>();
    copy->fid = moved(node->fid);
    copy->parent = moved(node->parent);
    copy->attr = node->attr;
    copy->target = node->target;
    copy->xattrs = node->xattrs;
    copy->aces = node->aces;
    if (node->content) copy->content = node->content->Copy(moved);
    if (node->entries) {
      copy->entries = std::make_unique<Entries>();
      for (const auto& [cookie, entry] : node->entries->byCookie()) {
        if (entry.fid != home) copy->entries->Add(entry.name, moved(entry.fid));
      }
    }
    if (node->file) {
      copy->file = std::make_shared<File>(node->file->state());
      chunks_->Add(copy->fid, {chunks_->Find(node->fid).chunk->Copy(), copy->file, 0, true});
      for (const auto& [index, fid] : node->file->Chunks()) {
        const ChunkTable::Place place = chunks_->Find(fid);
        if (!place.chunk) continue;
        chunks_->Add(copy->file->AddChunk(index, moved(fid)),
                     {place.chunk->Copy(), copy->file, place.start, false});
      }
    }
    copies.push_back(std::move(copy));
  }
  for (auto& copy : copies) Keep(std::move(copy));
  Node* const top = Find({containers[volume.root], kRootInode, kRootUniq}, &error);
  top->parent = home;
  snapshots->entries->Add(name, top->fid);
}

fs::Fid Tree::NewFid(uint32_t container) {
  fs::MutexLock lock(idMutex_);
  return {container, ++lastInode_, ++lastUniq_};
}

void Tree::NameChanged(Node* node) {
  const uint64_t now = Now();
  SetTime(now, node->attr.mutable_ctime());
  if (node->file) node->file->Update([=](File::State* state) { state->ctime = now; });
}

void Tree::Touch(Node* directory) {
  SetTime(Now(), directory->attr.mutable_mtime());
  *directory->attr.mutable_ctime() = directory->attr.mtime();
}

void Describe(const Node& node, const ChunkTable& chunks, fs::AttrMsg* attr) {
  *attr = node.attr;
  node.parent.CopyTo(attr->mutable_parent());
  if (node.entries) {
    attr->set_size(node.entries->size());
  } else if (node.content) {
    attr->set_size(node.content->size());
  } else if (!node.file) {
    attr->set_size(node.target.size());
  } else {
    const File::State state = node.file->state();
    attr->set_size(state.size);
    SetTime(state.mtime, attr->mutable_mtime());
    SetTime(state.ctime, attr->mutable_ctime());
    uint64_t blocks = chunks.Find(node.fid).chunk->UsedBlocks();
    const auto all = node.file->Chunks();
    for (const auto& [index, fid] : all) {
      if (const auto place = chunks.Find(fid); place.chunk) blocks += place.chunk->UsedBlocks();
    }
    attr->set_nblocks(blocks);
    attr->set_lblocks(blocks);
    attr->set_nchunks(all.empty() ? 0 : all.rbegin()->first + 1);
  }
}

}  // namespace vexa::cluster
