// What the client keeps for an open table.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/tables/dbclient/flusherrors.h"
#include "fs/client/fileclient/cc/tables/dbclient/schema.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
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

  // Of flushes in the background.
  FlushErrors& flushErrors() { return flushErrors_; }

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

  TabletCache tablets_;
  SchemaCache schema_;
  std::unique_ptr<TabletMap> tabletMap_;
  std::unique_ptr<IndexInfoCache> indexes_;
  FlushErrors flushErrors_;

  Mutex sizeMtx_;  // protects the counting of caches; taken before their locks

  enum ExtensionKind { kPuts, kNumExtensions };
  LazyParts<TableExtension, kNumExtensions> extensions_;  // destroyed first: they use the rest
};

}  // namespace vexa::fs
