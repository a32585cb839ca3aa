// A file or table that the client has open or remembers: what all its users share.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class InodeWrites;  // inodewrite.h

// What a higher layer keeps with a file, such as the schema and tablets of a table, or the tokens
// for data in a tier. The inode owns it and knows nothing else about it.
class InodeExtension {
 public:
  virtual ~InodeExtension() = default;

  // Memory that can be given back while nobody has the file open. Any thread.
  virtual uint32_t cachedBytes() const { return 0; }
  virtual void DropCaches() {}
  // The last user has gone: stop what runs in the background. May not wait.
  virtual void Close() {}
};

// Lives in the inode table, which creates, keeps and frees it; users hold an InodeRef. Any thread
// may call it.
class Inode {
 public:
  Inode(InodeTab* tab, const Fid& fid);
  ~Inode();
  Inode(const Inode&) = delete;
  Inode& operator=(const Inode&) = delete;

  const Fid& primaryFid() const { return primaryFid_; }
  VexClient* client() const;

  // ---- Attributes, as servers reported them and as writes of this client have changed them since

  VexClntFileAttr fattr() const;
  uint64_t fileSize() const;
  uint64_t chunkSize() const;
  bool isTable() const;
  // The data has to be encrypted on its way.
  bool NeedsWireEncryption() const;

  void SetAttrs(const VexClntFileAttr& attr);
  // Only what the message has. While written data is still on its way, the size never shrinks.
  void SetAttrsFromMsg(const AttrMsg& msg);
  // Times only move forward.
  void UpdateTimesFromMsg(const AttrMsg& msg);
  // At least this size; returns the resulting one.
  uint64_t set_filesize(uint64_t size);
  void set_truncatedSize(uint64_t size);
  int64_t lastTouchedMs() const;  // when a server last gave the attributes

  // ---- Changes of the data, by which streams know that their cached pages are old

  struct DataVersion {
    uint64_t version = 0;
    uint64_t minSeen = ~0ull;  // nothing below this offset has ever changed
  };
  DataVersion dataVersion() const;
  void incrVersion(uint64_t fromOffset);

  // Chunks that a range touches. EINVAL for one that begins behind the end of the file.
  int NumChunks(uint64_t start, uint64_t len, bool usePrimaryFid, uint64_t* count) const;

  // ---- Names

  // The one by which it was opened last; for traces and listings.
  std::shared_ptr<const std::string> name() const;
  void SetName(std::string name);

  // ---- Parts

  // Data on its way to the servers. Made when somebody writes.
  InodeWrites& writes();
  InodeWrites* writesIfAny() const { return writes_.load(std::memory_order_acquire); }

  // Set once, by the layer that owns the type: returns the one in place when another thread was
  // first.
  enum ExtensionKind { kTable, kTier, kNumExtensions };
  InodeExtension* extension(ExtensionKind kind) const {
    return extensions_[kind].load(std::memory_order_acquire);
  }
  InodeExtension* SetExtension(ExtensionKind kind, std::unique_ptr<InodeExtension> extension);

  // ---- Flags, each set by the layer that knows

  std::atomic<bool> encryptOnWire{false};
  std::atomic<bool> wireEncryptionFromPolicies{false};
  std::atomic<bool> openedWithFileletFid{false};
  std::atomic<bool> isOffloaded{false};  // the data is in a tier
  std::atomic<int64_t> lastAtimeCheckMs{0};

 private:
  friend class InodeTab;

  InodeTab* const tab_;
  const Fid primaryFid_;
  std::atomic<InodeWrites*> writes_{nullptr};                     // owned
  std::atomic<InodeExtension*> extensions_[kNumExtensions] = {};  // owned

  mutable Mutex sizeLock_;  // innermost
  VexClntFileAttr fattr_ VEXA_GUARDED_BY(sizeLock_);
  DataVersion data_ VEXA_GUARDED_BY(sizeLock_);
  int64_t lastTouchedMs_ VEXA_GUARDED_BY(sizeLock_) = 0;
  std::shared_ptr<const std::string> name_ VEXA_GUARDED_BY(sizeLock_);

  // The rest belongs to the inode table and its lock.
  uint32_t ref_ = 0;
  bool valid_ = true;    // found by its id
  bool primary_ = true;  // false for what a secondary replica showed: never unlinked
  // A removed file that was still open lives on under this name until its last user has gone.
  // Empty: nothing to remove.
  Fid hiddenDir_;
  std::string hiddenName_;
  Inode* hashNext_ = nullptr;
  Inode* lruPrev_ = nullptr;
  Inode* lruNext_ = nullptr;
  bool inlru_ = false;
};

// A user's hold on an inode. Letting it go may be the last release: see InodeTab.
class InodeRef {
 public:
  InodeRef() = default;
  // Takes over a reference that was counted before.
  explicit InodeRef(Inode* counted) : inode_(counted) {}
  InodeRef(const InodeRef& other);
  InodeRef(InodeRef&& other) noexcept : inode_(std::exchange(other.inode_, nullptr)) {}
  InodeRef& operator=(InodeRef other) noexcept {
    std::swap(inode_, other.inode_);
    return *this;
  }
  ~InodeRef() { reset(); }

  void reset();
  // Hands the reference to somebody who counts by himself.
  Inode* release() { return std::exchange(inode_, nullptr); }

  Inode* get() const { return inode_; }
  Inode& operator*() const { return *inode_; }
  Inode* operator->() const { return inode_; }
  explicit operator bool() const { return inode_ != nullptr; }

 private:
  Inode* inode_ = nullptr;
};

}  // namespace vexa::fs
