// The files and tables that a client knows, by their ids.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/agingmap.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// A removed file that lives on under a hidden name until nobody has it open.
struct HiddenFile {
  Fid fid;
  Fid dir;
  std::string name;
  IdentityRef user;  // the user who removed it
};

// One for each client, which owns it. Any thread may call it, even scheduler threads, because
// nothing here waits for a server.
//
// A file has one inode as long as there are references to it; inodes of tables and stripelets are
// kept afterwards, until there are too many. Written data on its way to the servers holds
// references, so the last release comes after it. At the last release of a removed file, a worker
// unlinks the hidden name.
class InodeTab {
 public:
  // Unlinks the hidden name for the user who removed the file, but only if the name still leads to
  // that file. Waits for servers.
  using UnlinkHidden = std::function<void(const HiddenFile& file)>;

  InodeTab(VexClient* client, UnlinkHidden unlinkHidden);
  // There must be no references left.
  ~InodeTab();

  // ---- Open files

  // Finds or creates the file's inode, and gives it these attributes. Null (ENFILE) when it was
  // opened too often. `asOfNs`: see GetAttrFromMsg.
  InodeRef CreateOrUpdate(const Fid& fid, const VexClntFileAttr& attr);
  InodeRef CreateOrUpdate(const Fid& fid, const AttrMsg& attr, int64_t asOfNs);
  // The same, but a known file keeps its attributes.
  InodeRef CreateOrKeep(const Fid& fid, const VexClntFileAttr& attr);

  InodeRef Lookup(const Fid& fid);  // null unless it is known
  bool IsOpen(const Fid& fid);      // see Inode::isOpen
  // Corrects a size from a server: our data may still be on its way there, or may have arrived
  // since the request.
  void FileSizeFromCache(VexClntFileAttr* attr);

  // ---- Attributes

  // Refreshes them if the file is known. Called for every reply with attributes.
  void Update(const Fid& fid, const VexClntFileAttr& attr);
  void Update(const Fid& fid, const AttrMsg& attr, int64_t asOfNs);
  // False when the server has to be asked. A mount needs attributes that are at most 2 s old.
  bool FillFattrFromInodeCache(const Fid& fid, bool isFuse, VexClntFileAttr* attr);

  // Call it when what is known about the file may be wrong. Changes nothing for an open file unless
  // `force` is set; its users then keep their inode, but the next reader of attributes asks the
  // server.
  void Invalidate(const Fid& fid, bool force = false);

  // ---- Files that are removed while they are open

  // Whether the file is open and would lose its last name. If it had several names, it may already
  // have a hidden one; then the others can be removed.
  bool MustHide(const Fid& fid);
  // Such a file is renamed to a hidden name instead of unlinked. Call this afterwards, so that the
  // last release unlinks the hidden name. That happens at once if the file isn't in use any more,
  // or already has another hidden name (because it had two names).
  void SetHiddenName(HiddenFile file);
  // Call it when the name was removed in another way: for a directory, or by another client.
  void MarkDelete(const Fid& fid);
  bool IsMarkedForDelete(const Fid& fid);

  // Waits until no worker unlinks hidden names any more. Call it before the parts of the client
  // that they need are destroyed.
  void WaitForUnlinks();

  // ---- Memory of extensions (InodeExtension::cachedBytes)

  // Call it after caches have grown. If all together exceed their limit, it frees those of files
  // that aren't open, beginning with the ones closed longest ago.
  void CheckAndReleaseCacheMemory();
  // True when they exceed the hard limit: then don't cache more. Also frees a little.
  bool TableCacheCheckMax();
  static std::atomic<uint32_t> TABLE_CACHE_MAX_SIZE;  // bytes
  static std::atomic<uint32_t> TABLE_CACHE_MAX_LRU_SIZE;

  VexClient* client() const { return client_; }
  size_t NumInodes();

 private:
  friend class InodeExtension;
  friend class InodeRef;

  // Enough for threads that open or look up different files to rarely wait for each other.
  static constexpr size_t kShards = 64;
  static constexpr size_t kMaxInodes = 12288;  // above this, unused ones are freed

  struct alignas(64) Shard {
    Mutex mutex;  // taken before Inode::sizeLock_
    std::unordered_map<Fid, std::unique_ptr<Inode>, Fid::Hash> inodes VEXA_GUARDED_BY(mutex);
    size_t numUnused VEXA_GUARDED_BY(mutex) = 0;
    // For files that were written and closed lately: servers' answers on their way may be older.
    AgingMap<Fid, Inode::SentSize, Fid::Hash> closed VEXA_GUARDED_BY(mutex){128};

    std::unique_ptr<Inode>* Find(const Fid& fid) VEXA_REQUIRES(mutex) {
      const auto it = inodes.find(fid);
      return it == inodes.end() ? nullptr : &it->second;
    }
    void Take(Inode* inode) VEXA_REQUIRES(mutex);
    std::unique_ptr<Inode> Remove(Inode* inode) VEXA_REQUIRES(mutex);
    // Removes the one that was closed longest ago, if there are too many. The caller frees it.
    std::unique_ptr<Inode> MakeRoom() VEXA_REQUIRES(mutex);
  };

  Shard& ShardOf(const Fid& fid) { return shards_[Fid::Hash()(fid) / 4099 % kShards]; }

  template <typename Attr>
  InodeRef Open(const Fid& fid, const Attr& attr, bool refresh);
  template <typename Attr>
  void Refresh(const Fid& fid, const Attr& attr);
  void Release(Inode* inode);
  void Unlink(HiddenFile file);
  void DropOldestCaches(int64_t bytes);

  VexClient* const client_;
  const UnlinkHidden unlinkHidden_;
  std::array<Shard, kShards> shards_;
  std::atomic<int64_t> cachedBytes_{0};

  Mutex unlinkMtx_;  // never held with another lock
  CondVar unlinksDone_;
  int numUnlinks_ VEXA_GUARDED_BY(unlinkMtx_) = 0;  // on workers
};

}  // namespace vexa::fs
