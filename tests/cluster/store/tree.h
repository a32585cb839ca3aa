// All files, directories and links of the cluster, by their ids. Handlers lock the tree while they
// work with its nodes. The data of files is kept elsewhere and has locks of its own.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <unordered_map>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"
#include "fs/proto/common.pb.h"
#include "tests/cluster/store/chunk.h"
#include "tests/cluster/store/places.h"
#include "tests/cluster/store/user.h"

namespace vexa::cluster {

// The entries of a directory. Listings continue after a cookie. An entry keeps its cookie as long
// as it exists, so changes don't disturb a listing.
class Entries {
 public:
  struct Entry {
    std::string name;
    fs::Fid fid;
  };
  static constexpr uint64_t kDot = 1, kDotDot = 2;

  size_t size() const { return byCookie_.size(); }
  const Entry* Find(const std::string& name) const;
  void Add(const std::string& name, const fs::Fid& fid);
  void Remove(const std::string& name);
  const std::map<uint64_t, Entry>& byCookie() const { return byCookie_; }

 private:
  uint64_t lastCookie_ = kDotDot;
  std::map<uint64_t, Entry> byCookie_;
  std::unordered_map<std::string, uint64_t> byName_;
};

// What a service stores in an object of its kind, for example the rows of a table. Removed with the
// object's last name.
class Content {
 public:
  virtual ~Content() = default;

  // A copy of the current state, for the object in a snapshot. `moved` gives the ids that objects
  // have there.
  using MovedId = std::function<fs::Fid(const fs::Fid&)>;
  virtual std::shared_ptr<Content> Copy(const MovedId& moved) const = 0;
  // The object was removed, though requests may still be using this.
  virtual void Removed() {}
  // The size in the file's attributes.
  virtual uint64_t size() const { return 0; }
};

struct Node {
  fs::Fid fid;
  fs::Fid parent;      // for a file with several names, the first one's
  fs::AttrMsg attr;    // those that no other member has
  std::string target;  // of a symbolic link
  std::map<std::string, std::string> xattrs;
  std::unique_ptr<Entries> entries;          // only in directories
  std::shared_ptr<File> file;                // only in regular files
  std::shared_ptr<Content> content;          // only in tables
  std::shared_ptr<const fs::FileACEs> aces;  // null: it has none
  bool dangling = false;                     // has no name yet

  bool IsDirectory() const { return entries != nullptr; }
  Access access() const { return {attr.uid(), attr.gid(), attr.mode(), IsDirectory(), aces}; }
};

// The current time in units of 100 microseconds, and its wire form.
uint64_t Now();
uint64_t TimeOf(const fs::FileTimeMsg& time);
void SetTime(uint64_t time, fs::FileTimeMsg* message);

class Tree {
 public:
  static constexpr size_t kMaxName = 255;
  static constexpr char kSnapshotsName[] = ".snapshot";
  static constexpr uint32_t kSnapshotsInode = 17;

  Tree(Places* places, ChunkTable* chunks) : places_(places), chunks_(chunks) {}

  fs::Mutex mutex;

  // Null with ESTALE in `error` when there is none.
  Node* Find(const fs::Fid& fid, int* error) VEXA_REQUIRES(mutex);
  // A directory in which the user has these rights; null with the error otherwise.
  Node* FindDirectory(const fs::Fid& fid, const User& user, int rights, int* error)
      VEXA_REQUIRES(mutex);
  // The node at a path from a volume's root; follows mounted volumes. Null when there is none.
  Node* FindPath(const Volume& volume, const std::string& path) VEXA_REQUIRES(mutex);
  // The node with this name, which may also be "." or ".."; null with the error otherwise.
  Node* Lookup(const Node& directory, const std::string& name, int* error) VEXA_REQUIRES(mutex);

  // The directory for a new entry; null with the error when the entry can't be made. If the name is
  // taken, `existing` is its entry, and the error is EEXIST.
  Node* ForNewEntry(const fs::Fid& parent, const std::string& name, const User& user,
                    Node** existing, int* error) VEXA_REQUIRES(mutex);
  // The directory, and the entry to remove.
  Node* ForRemoval(const fs::Fid& parent, const std::string& name, const User& user, Node** entry,
                   int* error) VEXA_REQUIRES(mutex);

  // Makes the root directory of a volume.
  void MakeRoot(const Volume& volume) VEXA_REQUIRES(mutex);
  // Makes an object in a container. `parent`, which may be null, gives what `wanted` doesn't have.
  Node* Make(uint32_t container, fs::FileType type, const fs::SetattrMsg& wanted, const User& user,
             const Node* parent) VEXA_REQUIRES(mutex);
  void Link(Node* directory, const std::string& name, Node* node) VEXA_REQUIRES(mutex);
  // Removes the name, and with the last name the object.
  void Unlink(Node* directory, const std::string& name) VEXA_REQUIRES(mutex);
  // Moves a name. If the new name is taken, remove its object first.
  void Rename(Node* from, const std::string& name, Node* to, const std::string& newName)
      VEXA_REQUIRES(mutex);
  void Erase(Node* node) VEXA_REQUIRES(mutex);
  // Removes objects without a name that weren't confirmed.
  void EraseDangling() VEXA_REQUIRES(mutex);
  size_t CountNameless() VEXA_REQUIRES(mutex);  // files

  // An id for a new chunk.
  fs::Fid NewFid(uint32_t container) VEXA_EXCLUDES(idMutex_);

  // Copies the volume's current state to `.snapshot/NAME` in its root directory.
  void TakeSnapshot(const Volume& volume, const std::string& name) VEXA_REQUIRES(mutex);

  // The size of a container's objects in blocks of 8 KiB: one for each, without their data.
  uint64_t CountBlocks(uint32_t container) VEXA_REQUIRES(mutex) { return objects_[container]; }

 private:
  static uint64_t Key(const fs::Fid& fid) { return uint64_t{fid.cid} << 32 | fid.cinum; }
  Node* Keep(std::unique_ptr<Node> node) VEXA_REQUIRES(mutex);
  void Touch(Node* directory) VEXA_REQUIRES(mutex);
  // Updates the times of an object that gained or lost a name.
  void NameChanged(Node* node) VEXA_REQUIRES(mutex);

  Places* const places_;
  ChunkTable* const chunks_;
  std::unordered_map<uint64_t, std::unique_ptr<Node>> nodes_ VEXA_GUARDED_BY(mutex);
  std::map<uint32_t, uint64_t> objects_ VEXA_GUARDED_BY(mutex);  // by container
  fs::Mutex idMutex_;
  uint32_t lastInode_ VEXA_GUARDED_BY(idMutex_) = 31;
  uint32_t lastUniq_ VEXA_GUARDED_BY(idMutex_) = 1000;
};

// Writes the attributes in their wire form.
void Describe(const Node& node, const ChunkTable& chunks, fs::AttrMsg* attr);

}  // namespace vexa::cluster
