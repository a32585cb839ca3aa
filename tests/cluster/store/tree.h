// All files, directories and links of the cluster, by their ids. Handlers lock the tree, work with
// its nodes, and unlock it; the data of files lies outside and has locks of its own.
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

// The entries of a directory. Listings go by cookies: an entry keeps its own as long as it is
// there, so that changes don't disturb a listing that is under way.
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

// What a service keeps with an object of its kind, for example the rows of a table. It goes with
// the object's last name.
class Content {
 public:
  virtual ~Content() = default;

  // As it is now, for the object's copy in a snapshot. `moved` gives the ids that objects have
  // there.
  using MovedId = std::function<fs::Fid(const fs::Fid&)>;
  virtual std::shared_ptr<Content> Copy(const MovedId& moved) const = 0;
  // The object isn't there any more, though requests may still be using this.
  virtual void Removed() {}
  // The file's, as its attributes tell it.
  virtual uint64_t size() const { return 0; }
};

struct Node {
  fs::Fid fid;
  fs::Fid parent;      // of a file with several names, the first one's
  fs::AttrMsg attr;    // what no other member tells
  std::string target;  // of a symbolic link
  std::map<std::string, std::string> xattrs;
  std::unique_ptr<Entries> entries;          // directories have them
  std::shared_ptr<File> file;                // regular files have one
  std::shared_ptr<Content> content;          // tables have it
  std::shared_ptr<const fs::FileACEs> aces;  // null: it has none
  bool dangling = false;                     // has no name yet

  bool IsDirectory() const { return entries != nullptr; }
  Access access() const { return {attr.uid(), attr.gid(), attr.mode(), IsDirectory(), aces}; }
};

// Now, as a count of 100 microseconds, and its wire form.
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
  // A directory in which the user has these rights; or null with the error.
  Node* FindDirectory(const fs::Fid& fid, const User& user, int rights, int* error)
      VEXA_REQUIRES(mutex);
  // The node at a path from a volume's root, also in volumes that are mounted there. Null when
  // there is none.
  Node* FindPath(const Volume& volume, const std::string& path) VEXA_REQUIRES(mutex);
  // The node that a name leads to, "." and ".." too; or null with the error.
  Node* Lookup(const Node& directory, const std::string& name, int* error) VEXA_REQUIRES(mutex);

  // The directory for a new entry; null with the error when the name can't be made. An entry that
  // exists gives EEXIST and stands in `existing`.
  Node* ForNewEntry(const fs::Fid& parent, const std::string& name, const User& user,
                    Node** existing, int* error) VEXA_REQUIRES(mutex);
  // The directory and the entry to take away.
  Node* ForRemoval(const fs::Fid& parent, const std::string& name, const User& user, Node** entry,
                   int* error) VEXA_REQUIRES(mutex);

  // The root directory of a volume.
  void MakeRoot(const Volume& volume) VEXA_REQUIRES(mutex);
  // A new object in a container. What `wanted` doesn't say comes from `parent`, which may be null.
  Node* Make(uint32_t container, fs::FileType type, const fs::SetattrMsg& wanted, const User& user,
             const Node* parent) VEXA_REQUIRES(mutex);
  void Link(Node* directory, const std::string& name, Node* node) VEXA_REQUIRES(mutex);
  // Takes the name away, and the object with its last one.
  void Unlink(Node* directory, const std::string& name) VEXA_REQUIRES(mutex);
  // Moves a name; an object that has the new one must be gone.
  void Rename(Node* from, const std::string& name, Node* to, const std::string& newName)
      VEXA_REQUIRES(mutex);
  void Erase(Node* node) VEXA_REQUIRES(mutex);
  // What has no name and wasn't confirmed.
  void EraseDangling() VEXA_REQUIRES(mutex);
  size_t CountNameless() VEXA_REQUIRES(mutex);  // files

  // An id for a new chunk.
  fs::Fid NewFid(uint32_t container) VEXA_EXCLUDES(idMutex_);

  // Copies the volume as it is now to `.snapshot/NAME` in its root directory.
  void TakeSnapshot(const Volume& volume, const std::string& name) VEXA_REQUIRES(mutex);

  // What a container's objects take, in blocks of 8 KiB: one for each, their data not counted.
  uint64_t CountBlocks(uint32_t container) VEXA_REQUIRES(mutex) { return objects_[container]; }

 private:
  static uint64_t Key(const fs::Fid& fid) { return uint64_t{fid.cid} << 32 | fid.cinum; }
  Node* Keep(std::unique_ptr<Node> node) VEXA_REQUIRES(mutex);
  void Touch(Node* directory) VEXA_REQUIRES(mutex);
  // Notes the time in an object that gained or lost a name.
  void NameChanged(Node* node) VEXA_REQUIRES(mutex);

  Places* const places_;
  ChunkTable* const chunks_;
  std::unordered_map<uint64_t, std::unique_ptr<Node>> nodes_ VEXA_GUARDED_BY(mutex);
  std::map<uint32_t, uint64_t> objects_ VEXA_GUARDED_BY(mutex);  // by container
  fs::Mutex idMutex_;
  uint32_t lastInode_ VEXA_GUARDED_BY(idMutex_) = 31;
  uint32_t lastUniq_ VEXA_GUARDED_BY(idMutex_) = 1000;
};

// The attributes as they are sent.
void Describe(const Node& node, const ChunkTable& chunks, fs::AttrMsg* attr);

}  // namespace vexa::cluster
