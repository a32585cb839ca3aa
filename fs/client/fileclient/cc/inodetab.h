// The files and tables that a client knows, by their ids.
#pragma once

#include <array>
#include <atomic>
#include <string>

#include "fs/client/fileclient/cc/inode.h"

namespace vexa::fs {

// One for each client, which owns it. Any thread may call it.
//
// Files stay as long as somebody holds them; tables and stripelets also afterwards, until their
// memory is needed for others. Every reference is taken and dropped through InodeRef.
//
// The last release sends what is still buffered and, for a removed file, unlinks its hidden name.
// That can take long: the table's lock is free meanwhile, and on threads that must not wait
// (scheduler queues) a worker does it.
//
// Lock order: itabMtx_, then Inode::sizeLock_.
class InodeTab {
 public:
  explicit InodeTab(VexClient* client);
  // After the last user has gone.
  ~InodeTab();

  // Opens the file: finds it or makes it, and gives it these attributes. Null (ENFILE) when it
  // was opened too often.
  InodeRef CreateOrUpdate(const Fid& fid, const VexClntFileAttr& attr);
  InodeRef CreateOrUpdate(const Fid& fid, const AttrMsg& attr);
  // The same, but a file that is known keeps its attributes.
  InodeRef CreateOrKeep(const Fid& fid, const VexClntFileAttr& attr);
  // Refreshes the attributes if the file is known. Every reply that has some is offered here.
  void Update(const Fid& fid, const VexClntFileAttr& attr);
  void Update(const Fid& fid, const AttrMsg& attr);

  InodeRef Lookup(const Fid& fid);  // null unless it is known
  bool IsOpen(const Fid& fid);

  // False when the server has to be asked. A mount wants attributes that are at most 2 s old.
  bool FillFattrFromInodeCache(const Fid& fid, bool isFuse, VexClntFileAttr* attr);

  // Forgets the file, unless it is open; with `force` also then: later users get a new inode.
  void Invalidate(const Fid& fid, bool force = false);

  // ---- Files that are removed while they are open

  // Once the file has been renamed to a hidden name: the last release unlinks that name. False
  // when nobody has the file open; the caller unlinks it then.
  bool SetHiddenName(const Fid& fid, const Fid& dir, const std::string& name);
  bool IsMarkedForDelete(const Fid& fid);

  // ---- Memory that extensions hold for files nobody has open (InodeExtension::cachedBytes)

  // Called by the extension's layer when its caches have grown. Drops those of the files closed
  // longest ago until the total is back within its limit.
  void CheckAndReleaseCacheMemory();
  // True when the caches, also of open files, are over the hard limit: don't cache more.
  bool TableCacheCheckMax();
  static std::atomic<uint32_t> TABLE_CACHE_MAX_SIZE;  // bytes
  static std::atomic<uint32_t> TABLE_CACHE_MAX_LRU_SIZE;

  VexClient* client() const { return client_; }

 private:
  friend class InodeRef;

  static constexpr int kChains = 4097;
  static constexpr int kMaxInodes = 12288;  // then those that nobody uses are recycled

  void AddRef(Inode* inode);
  void Release(Inode* inode);

  VexClient* const client_;

  Mutex itabMtx_;
  std::array<Inode*, kChains> itab_ VEXA_GUARDED_BY(itabMtx_) = {};
  int numInodes_ VEXA_GUARDED_BY(itabMtx_) = 0;
  Inode* lruHead_ VEXA_GUARDED_BY(itabMtx_) = nullptr;  // the next to be recycled
  Inode* lruTail_ VEXA_GUARDED_BY(itabMtx_) = nullptr;
};

}  // namespace vexa::fs
