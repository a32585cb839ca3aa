// A file or table that the client has open or in its cache: everything that its users share.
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

// An object that a higher layer keeps with a file, such as its written data, the schema and tablets
// of a table, or the tokens for data in a tier. The inode owns it and knows nothing else about it.
//
// All background work for a file holds an InodeRef. So there is none left once the last user has
// gone, and the destructor needn't wait.
class InodeExtension {
 public:
  explicit InodeExtension(Inode* inode) : inode_(inode) {}
  virtual ~InodeExtension() { SetCachedBytes(0); }
  InodeExtension(const InodeExtension&) = delete;
  InodeExtension& operator=(const InodeExtension&) = delete;

  // Called when memory is short and the file wasn't open: frees what can be fetched again.
  virtual void DropCaches() {}
  // Called when cached answers about the file may be wrong.
  virtual void Forget() {}

  uint32_t cachedBytes() const { return cachedBytes_.load(std::memory_order_relaxed); }

 protected:
  // Sets how much DropCaches could free at present. If that has grown, call
  // InodeTab::CheckAndReleaseCacheMemory afterwards.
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

  // ---- Attributes, as servers reported them, with the changes by this client's writes since then

  VexClntFileAttr fattr() const;
  uint64_t fileSize() const;
  uint64_t chunkSize() const;
  bool isTable() const;
  bool isRegular() const;
  bool isS3Object() const;
  // Whether the data has to be encrypted on the network.
  bool NeedsWireEncryption() const;

  // Both take attributes from a server's reply; the second takes only the fields that the message
  // has. While written data is still on its way, the size never shrinks. It also stays the same if
  // the request was made before our data arrived there, or before we truncated the file.
  void SetAttrs(const VexClntFileAttr& attr);
  void SetAttrsFromMsg(const AttrMsg& msg, int64_t asOfNs);
  // Takes only times, if they are later, and whether the server wants an access time.
  void UpdateTimesFromMsg(const AttrMsg& msg);
  // Only ever grows the size: makes it at least this large, and returns the resulting one.
  uint64_t set_filesize(uint64_t size);
  // Call it after servers have changed other attributes for us, and these have been set here:
  // answers that are still on their way may have the old ones.
  void AttrsChanged();
  // Call it after a successful truncation.
  void set_truncatedSize(uint64_t size);

  // ---- Changes of the data, by which streams notice that their cached pages are old

  struct DataVersion {
    uint64_t version = 0;
    uint64_t minSeen = ~0ull;  // the first change: data below this offset has never changed
  };
  DataVersion dataVersion() const;
  // Call it before set_filesize: the bytes between the end of the file and a later offset change,
  // too.
  void incrVersion(uint64_t fromOffset);

  // The number of chunks in a range. EINVAL if it begins beyond the end of the file.
  int NumChunks(uint64_t start, uint64_t len, bool usePrimaryFid, uint64_t* count) const;

  // ---- Which users have it open: streams, and Java by its handles. Other references, such as
  // those of data on its way, are short-lived.

  void Opened(bool toWrite);
  // The last writer's close also clears the file's write error. Defined with InodeWrites.
  void Closed(bool toWrite);
  bool isOpen() const { return opens_.load(std::memory_order_relaxed) != 0; }
  bool hasWriters() const { return writers_.load(std::memory_order_relaxed) != 0; }

  // ---- Names

  // The name by which it was opened last, for traces and listings. Never null.
  std::shared_ptr<const std::string> name() const;
  void SetName(std::string name);

  // ---- Parts

  enum ExtensionKind { kWrites, kTable, kTier, kNumExtensions };
  InodeExtension* extension(ExtensionKind kind) const { return extensions_.Get(kind); }
  // Called by the layer that owns the type. Returns the extension that is in place afterwards:
  // another one if another thread was first.
  InodeExtension* SetExtension(ExtensionKind kind, std::unique_ptr<InodeExtension> extension) {
    return extensions_.Set(kind, std::move(extension));
  }

  // Data on its way to the servers. Created at the first write. Defined with InodeWrites.
  InodeWrites& writes();
  InodeWrites* writesIfAny() const;
  // Buffers with data that the servers don't have yet. InodeWrites counts them.
  std::atomic<uint32_t> wbufCount{0};
  // Called when one of them has arrived.
  void BufferArrived();

  // ---- Flags, each set by the layer that it concerns

  std::atomic<bool> encryptOnWire{false};
  std::atomic<bool> wireEncryptionFromPolicies{false};
  std::atomic<bool> openedWithFileletFid{false};
  std::atomic<bool> isOffloaded{false};  // the data is in a tier
  // Whether this client unlinks the hidden name of a removed file (see InodeTab). If not, another
  // client does.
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
    int64_t ns = 0;  // when servers last got a size from us; 0: never
  };
  SentSize sentSize() const;
  void SetSentSize(const SentSize& sent);
  // Makes the next reader of attributes ask the server.
  void ForgetAttrs();
  void ForgetParts();
  // With `trustOld`, attributes are usable even if they are old, but not after the last user has
  // closed the file, once all written data has arrived.
  bool UsableAttrs(bool trustOld, VexClntFileAttr* attr) const;
  // Whether it is worth keeping while it isn't open.
  bool ShouldKeep() const;
  // The sum of all extensions.
  int64_t cachedBytes() const;
  void DropCaches();

  InodeTab* const tab_;
  const Fid primaryFid_;
  LazyParts<InodeExtension, kNumExtensions> extensions_;

  mutable Mutex sizeLock_;  // innermost
  VexClntFileAttr fattr_ VEXA_GUARDED_BY(sizeLock_);
  DataVersion data_ VEXA_GUARDED_BY(sizeLock_);
  int64_t sizeSentNs_ VEXA_GUARDED_BY(sizeLock_) = 0;  // when servers last got a size from us
  int64_t lastTouchedMs_ VEXA_GUARDED_BY(sizeLock_) = kNever;  // when a server last sent attributes
  int64_t attrsChangedNs_ VEXA_GUARDED_BY(sizeLock_) = 0;
  bool attrsForgotten_ VEXA_GUARDED_BY(sizeLock_) = false;
  std::shared_ptr<const std::string> name_ VEXA_GUARDED_BY(sizeLock_);

  std::atomic<uint32_t> opens_{0};
  std::atomic<bool> wasOpened_{false};
  std::atomic<uint32_t> writers_{0};  // how many of them write

  // The number of references. It changes from and to 0 only under the lock of the inode's shard in
  // the table.
  std::atomic<uint32_t> ref_{0};

  // Guarded by that lock, too.
  int64_t closedMs_ = 0;                // when the last reference was released
  bool removed_ = false;                // its name was removed
  std::unique_ptr<HiddenFile> hidden_;  // the name under which it lives on, until ref_ is 0
};

// A reference to an inode. What happens at the last release: see InodeTab.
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
  // Adds a reference to an inode that already has one.
  static InodeRef Share(Inode* held) {
    held->ref_.fetch_add(1, std::memory_order_relaxed);
    return InodeRef(held);
  }

  void reset();
  // Gives up the reference without releasing it, for callers that count references themselves.
  Inode* release() { return std::exchange(inode_, nullptr); }

  Inode* get() const { return inode_; }
  Inode& operator*() const { return *inode_; }
  Inode* operator->() const { return inode_; }
  explicit operator bool() const { return inode_ != nullptr; }

 private:
  Inode* inode_ = nullptr;
};

}  // namespace vexa::fs
