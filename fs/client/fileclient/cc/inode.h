// A file or table that the client has open or remembers: what all its users share.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"
#include "fs/common/lazyparts.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

struct HiddenFile;  // inodetab.h
class InodeWrites;  // inodewrite.h

// What a higher layer keeps with a file, such as its written data, the schema and tablets of a
// table, or the tokens for data in a tier. The inode owns it and knows nothing else about it.
//
// Whatever goes on in the background for a file holds an InodeRef, so nothing does any more once
// the last user has gone, and the destructor need not wait.
class InodeExtension {
 public:
  explicit InodeExtension(Inode* inode) : inode_(inode) {}
  virtual ~InodeExtension() { SetCachedBytes(0); }
  InodeExtension(const InodeExtension&) = delete;
  InodeExtension& operator=(const InodeExtension&) = delete;

  // Memory is short, and nobody had the file open just now: gives back what can be fetched again.
  virtual void DropCaches() {}
  // What servers told of the file may be wrong.
  virtual void Forget() {}

  uint32_t cachedBytes() const { return cachedBytes_.load(std::memory_order_relaxed); }

 protected:
  // What DropCaches can give back at present. Then InodeTab::CheckAndReleaseCacheMemory, if it
  // has grown.
  void SetCachedBytes(uint32_t bytes);

  Inode* const inode_;

 private:
  std::atomic<uint32_t> cachedBytes_{0};
};

// Lives in the inode table, which creates, keeps and frees it; users hold an InodeRef. Any thread
// may call it.
class Inode {
 public:
  const Fid& primaryFid() const { return primaryFid_; }
  VexClient* client() const;

  // ---- Attributes, as servers reported them and as writes of this client have changed them since

  VexClntFileAttr fattr() const;
  uint64_t fileSize() const;
  uint64_t chunkSize() const;
  bool isTable() const;
  bool isRegular() const;
  bool isS3Object() const;
  // The data has to be encrypted on its way.
  bool NeedsWireEncryption() const;

  // Both from a server's reply; the second takes only what the message has. While written data is
  // still on its way, the size never shrinks; and it stays as it is when the request was made
  // before data of ours arrived there, or before we cut the file.
  void SetAttrs(const VexClntFileAttr& attr);
  void SetAttrsFromMsg(const AttrMsg& msg, int64_t asOfNs);
  // Times only move forward. Nothing else is taken but whether the server wants an access time.
  void UpdateTimesFromMsg(const AttrMsg& msg);
  // At least this size; returns the resulting one.
  uint64_t set_filesize(uint64_t size);
  // After servers have changed other attributes for us, and these have been set: answers that are
  // on their way may not know.
  void AttrsChanged();
  // After a truncation has succeeded.
  void set_truncatedSize(uint64_t size);

  // ---- Changes of the data, by which streams know that their cached pages are old

  struct DataVersion {
    uint64_t version = 0;
    uint64_t minSeen = ~0ull;  // nothing below this offset has ever changed
  };
  DataVersion dataVersion() const;
  // Before set_filesize: what lay between the end of the file and a later offset changes as well.
  void incrVersion(uint64_t fromOffset);

  // Chunks that a range touches. EINVAL for one that begins behind the end of the file.
  int NumChunks(uint64_t start, uint64_t len, bool usePrimaryFid, uint64_t* count) const;

  // ---- Who has it open: streams, and Java by its handles. Others hold it for moments only, data
  // on its way for instance.

  void Opened(bool toWrite);
  // The last writer takes the file's write error along. Defined with InodeWrites.
  void Closed(bool toWrite);
  bool isOpen() const { return opens_.load(std::memory_order_relaxed) != 0; }
  bool hasWriters() const { return writers_.load(std::memory_order_relaxed) != 0; }

  // ---- Names

  // The one by which it was opened last; for traces and listings. Never null.
  std::shared_ptr<const std::string> name() const;
  void SetName(std::string name);

  // ---- Parts

  enum ExtensionKind { kWrites, kTable, kTier, kNumExtensions };
  InodeExtension* extension(ExtensionKind kind) const { return extensions_.Get(kind); }
  // Set once, by the layer that owns the type: returns the one in place, which is an older one
  // when another thread was first.
  InodeExtension* SetExtension(ExtensionKind kind, std::unique_ptr<InodeExtension> extension) {
    return extensions_.Set(kind, std::move(extension));
  }

  // Data on its way to the servers. Made when somebody writes. Defined with InodeWrites.
  InodeWrites& writes();
  InodeWrites* writesIfAny() const;
  // Buffers with data that the servers don't have yet. InodeWrites counts them.
  std::atomic<uint32_t> wbufCount{0};
  // One of them has arrived.
  void BufferArrived();

  // ---- Flags, each set by the layer that knows

  std::atomic<bool> encryptOnWire{false};
  std::atomic<bool> wireEncryptionFromPolicies{false};
  std::atomic<bool> openedWithFileletFid{false};
  std::atomic<bool> isOffloaded{false};  // the data is in a tier
  // False when another client unlinks the hidden name of a removed file: see InodeTab.
  std::atomic<bool> primary{true};
  std::atomic<int64_t> lastAtimeCheckMs{0};

 private:
  friend class InodeExtension;
  friend class InodeRef;
  friend class InodeTab;
  friend std::default_delete<Inode>;

  static constexpr int64_t kNever = -1'000'000'000;

  Inode(InodeTab* tab, const Fid& fid);
  ~Inode();

  void SizeGiven(uint64_t former) VEXA_REQUIRES(sizeLock_);
  struct SentSize {
    uint64_t size = 0;
    int64_t ns = 0;  // when servers last learned one from us; 0: never
  };
  SentSize sentSize() const;
  void SetSentSize(const SentSize& sent);
  // The servers have to be asked again.
  void ForgetAttrs();
  void ForgetParts();
  // `trustOld`: also when servers gave them long ago.
  bool UsableAttrs(bool trustOld, VexClntFileAttr* attr) const;
  // Worth keeping while nobody has it open.
  bool ShouldKeep() const;
  // Of all extensions.
  int64_t cachedBytes() const;
  void DropCaches();

  InodeTab* const tab_;
  const Fid primaryFid_;
  LazyParts<InodeExtension, kNumExtensions> extensions_;

  mutable Mutex sizeLock_;  // innermost
  VexClntFileAttr fattr_ VEXA_GUARDED_BY(sizeLock_);
  DataVersion data_ VEXA_GUARDED_BY(sizeLock_);
  int64_t sizeSentNs_ VEXA_GUARDED_BY(sizeLock_) = 0;  // when servers last learned one from us
  int64_t lastTouchedMs_ VEXA_GUARDED_BY(sizeLock_) = kNever;  // when a server gave attributes
  int64_t attrsChangedNs_ VEXA_GUARDED_BY(sizeLock_) = 0;
  bool attrsForgotten_ VEXA_GUARDED_BY(sizeLock_) = false;
  std::shared_ptr<const std::string> name_ VEXA_GUARDED_BY(sizeLock_);

  std::atomic<uint32_t> opens_{0};
  std::atomic<uint32_t> writers_{0};  // of them

  // Users. Goes from and to 0 only under the lock of the inode's shard in the table.
  std::atomic<uint32_t> ref_{0};

  // Guarded by that lock, too.
  int64_t closedMs_ = 0;                // when the last user went
  bool removed_ = false;                // its name has gone
  std::unique_ptr<HiddenFile> hidden_;  // the name under which it lives on, until ref_ is 0
};

// A user's hold on an inode. Letting it go may be the last release: see InodeTab.
class InodeRef {
 public:
  InodeRef() = default;
  // Takes over a reference that was counted before.
  explicit InodeRef(Inode* counted) : inode_(counted) {}
  InodeRef(const InodeRef& other) : inode_(other.inode_) {
    if (inode_) inode_->ref_.fetch_add(1, std::memory_order_relaxed);
  }
  InodeRef(InodeRef&& other) noexcept : inode_(std::exchange(other.inode_, nullptr)) {}
  InodeRef& operator=(InodeRef other) noexcept {
    std::swap(inode_, other.inode_);
    return *this;
  }
  ~InodeRef() { reset(); }
  // One more, for an inode that somebody holds.
  static InodeRef Share(Inode* held) {
    held->ref_.fetch_add(1, std::memory_order_relaxed);
    return InodeRef(held);
  }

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
