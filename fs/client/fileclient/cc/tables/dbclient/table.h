// What the client keeps for an open table.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <unordered_map>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/tables/dbclient/schema.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/lazyparts.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class IndexInfoCache;  // indexes.h
class TablePuts;       // tables/puts/puts.h
class TabletMap;       // tabletmap.h

// Something that higher layers store with a table.
class TableExtension {
 public:
  TableExtension() = default;
  virtual ~TableExtension() = default;
  TableExtension(const TableExtension&) = delete;
  TableExtension& operator=(const TableExtension&) = delete;
};

// Owned by the table's inode and shared by everyone who has the table open. Any thread may call it.
class Table final : public InodeExtension {
 public:
  // Created at first use. The inode must be a table's.
  static Table& Of(Inode& inode);
  static Table* IfAny(const Inode& inode) {
    return static_cast<Table*>(inode.extension(Inode::kTable));
  }
  ~Table() override;

  Inode& inode() { return *inode_; }
  VexClient& client() { return *inode_->client(); }

  TabletCache& tablets() { return tablets_; }
  SchemaCache& schema() { return schema_; }
  // All tablets at once, and the table's indexes. Both are kept for a limited time.
  TabletMap& tabletMap() { return *tabletMap_; }
  IndexInfoCache& indexes() { return *indexes_; }

  // Rows that are waiting to be sent. Created by the first put. Defined with TablePuts.
  TablePuts& puts();
  TablePuts* putsIfAny() const;

  // Whether a row failed because of what it is or whose it is. Others were lost.
  static bool IsRefusal(int err);
  // The error of a flush in the background, if nobody waited for all of its rows. Each user has
  // one, which is kept until a call for that user takes it; only calls that return it to the
  // program may do that. `uid`: by default, that of the thread's user. `isLoss`: rows were lost,
  // whatever the error.
  void SetFlushError(uint32_t uid, int err, bool isLoss = false);
  int TakeFlushError(uint32_t uid = Identity::kNoId);
  // For callers who remember which errors they have told. The table's errors are numbered: if
  // another call has taken the user's latest one, but it is later than `*told`, this returns it
  // again. `*told` becomes its number.
  int TakeFlushError(uint32_t uid, uint32_t* told);
  uint32_t numFlushErrors() const { return numFlushErrors_.load(std::memory_order_acquire); }
  int flushError(uint32_t uid = Identity::kNoId);
  // Whether any user has one.
  bool hasFlushErrors() const { return hasFlushErrors_.load(std::memory_order_relaxed); }
  // True once for each error, for calls that fail because of it but can't return it.
  bool HasNewFlushError();
  // For calls that don't say for whom they are made: tells once that rows were lost, and leaves the
  // errors to their users. A row that was refused concerns only its own user.
  int TakeAnyFlushError();

  // Programs can set and read this mark. It has no other effect.
  std::atomic<bool> isEnabled{true};

  // To be called when the caches of tabletMap or indexes have grown or shrunk.
  void CachesChanged();
  void DropCaches() override;
  // Drops everything that is known about the table, because it may be wrong.
  void ResetTable();
  void Forget() override { ResetTable(); }

 private:
  explicit Table(Inode* inode);
  // Replaces kNoId by the thread's user.
  bool MayHaveFlushError(uint32_t* uid);

  TabletCache tablets_;
  SchemaCache schema_;
  std::unique_ptr<TabletMap> tabletMap_;
  std::unique_ptr<IndexInfoCache> indexes_;

  struct FlushError {
    int err = 0;
    uint32_t number = 0;
    bool isTaken = true;
    bool isNew = false;          // for HasNewFlushError
    bool isNewToOthers = false;  // for TakeAnyFlushError
  };
  std::atomic<bool> hasFlushErrors_{false};
  std::atomic<uint32_t> numFlushErrors_{0};  // so far
  Mutex flushErrorMtx_;                      // innermost
  std::unordered_map<uint32_t, FlushError> flushErrors_ VEXA_GUARDED_BY(flushErrorMtx_);  // by uid

  Mutex sizeMtx_;  // protects the counting of caches; taken before their locks

  enum ExtensionKind { kPuts, kNumExtensions };
  LazyParts<TableExtension, kNumExtensions> extensions_;  // destroyed first: they use the rest
};

}  // namespace vexa::fs
