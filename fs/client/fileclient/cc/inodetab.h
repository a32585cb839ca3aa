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

// A removed file that was open, and now isn't any more.
struct HiddenFile {
  Fid fid;
  Fid dir;
  std::string name;
  IdentityRef user;  // who removed it
};

// One for each client, which owns it. Any thread may call it, scheduler threads too: nothing here
// waits for a server.
//
// A file has one inode, for as long as somebody holds a reference; those of tables and stripelets
// stay afterwards, until there are too many. Written data on its way to the servers holds
// references, so the last release comes after it. For a removed file, the hidden name is unlinked
// then, on a worker.
class InodeTab {
 public:
  // Unlinks the hidden name, as the user who removed the file, and only if it still leads there.
  // Waits for servers.
  using UnlinkHidden = std::function<void(const HiddenFile& file)>;

  InodeTab(VexClient* client, UnlinkHidden unlinkHidden);
  // After the last user has gone.
  ~InodeTab();

  // ---- Open files

  // Finds the file's inode or makes it, and gives it these attributes. Null (ENFILE) when it was
  // opened too often. `asOfNs`: see GetAttrFromMsg.
  InodeRef CreateOrUpdate(const Fid& fid, const VexClntFileAttr& attr);
  InodeRef CreateOrUpdate(const Fid& fid, const AttrMsg& attr, int64_t asOfNs);
  // The same, but a file that is known keeps its attributes.
  InodeRef CreateOrKeep(const Fid& fid, const VexClntFileAttr& attr);

  InodeRef Lookup(const Fid& fid);  // null unless it is known
  bool IsOpen(const Fid& fid);      // see Inode::isOpen
  // Corrects the size that a server has said: data may still be on its way there, or may have
  // arrived since it was asked.
  void FileSizeFromCache(VexClntFileAttr* attr);

  // ---- Attributes

  // Refreshes them if the file is known. Every reply that has some is offered here.
  void Update(const Fid& fid, const VexClntFileAttr& attr);
  void Update(const Fid& fid, const AttrMsg& attr, int64_t asOfNs);
  // False when the server has to be asked. A mount wants attributes that are at most 2 s old.
  bool FillFattrFromInodeCache(const Fid& fid, bool isFuse, VexClntFileAttr* attr);

  // What is known of the file may be wrong. Leaves an open one alone unless `force` is set; its
  // users then keep their inode, but the next one who wants attributes asks the server.
  void Invalidate(const Fid& fid, bool force = false);

  // ---- Files that are removed while they are open

  // Whether the file would be lost to those who have it open. One that had several names may live
  // on under a hidden one already: the others can go.
  bool MustHide(const Fid& fid);
  // Such a file is renamed to a hidden name rather than unlinked. Once that is done, this
  // leaves the name to the last release. It goes at once when there is no user any more, or when
  // the file has another hidden name already (it had two names).
  void SetHiddenName(HiddenFile file);
  // The name went in another way: a directory's, or one that another client removed.
  void MarkDelete(const Fid& fid);
  bool IsMarkedForDelete(const Fid& fid);

  // Until no worker unlinks hidden names any more. Before the parts of the client that they need
  // go.
  void WaitForUnlinks();

  // ---- Memory of extensions (InodeExtension::cachedBytes)

  // After caches have grown. If all of them are over their limit, those of files that nobody has
  // open go, the ones closed longest ago first.
  void CheckAndReleaseCacheMemory();
  // True when they are over the hard limit: don't cache more. Makes a little room.
  bool TableCacheCheckMax();
  static std::atomic<uint32_t> TABLE_CACHE_MAX_SIZE;  // bytes
  static std::atomic<uint32_t> TABLE_CACHE_MAX_LRU_SIZE;

  VexClient* client() const { return client_; }
  size_t NumInodes();

 private:
  friend class InodeExtension;
  friend class InodeRef;

  // So many that threads which open or look up different files rarely meet.
  static constexpr size_t kShards = 64;
  static constexpr size_t kMaxInodes = 12288;  // beyond it, those that nobody uses are freed

  struct alignas(64) Shard {
    Mutex mutex;  // then Inode::sizeLock_
    std::unordered_map<Fid, std::unique_ptr<Inode>, Fid::Hash> inodes VEXA_GUARDED_BY(mutex);
    size_t numUnused VEXA_GUARDED_BY(mutex) = 0;
    // Of files that were written and closed lately: servers' answers on their way may be older.
    AgingMap<Fid, Inode::SentSize, Fid::Hash> closed VEXA_GUARDED_BY(mutex){128};

    std::unique_ptr<Inode>* Find(const Fid& fid) VEXA_REQUIRES(mutex) {
      const auto it = inodes.find(fid);
      return it == inodes.end() ? nullptr : &it->second;
    }
    void Take(Inode* inode) VEXA_REQUIRES(mutex);
    std::unique_ptr<Inode> Remove(Inode* inode) VEXA_REQUIRES(mutex);
    // The one that was closed longest ago, if there are too many. The caller frees it.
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

  Mutex unlinkMtx_;  // alone
  CondVar unlinksDone_;
  int numUnlinks_ VEXA_GUARDED_BY(unlinkMtx_) = 0;  // on workers
};

}  // namespace vexa::fs
