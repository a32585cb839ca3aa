// What the client knows about a table's kind, column families and statistics.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class ColumnFamilyScanResponse;
class ObjectStoreTableAttrs;
class OpenBasicAttrs;
class S3BucketVnInfo;
class SchemaFamily;
class TableAttr;
class TableBasicStats;
class CfIdPathMap;  // cfidpathmap.h

// One version of a table's schema. Never changes once it is shared: code that reads a row takes
// everything from the same one, even if the table is altered meanwhile.
struct TableSchema {
  uint64_t version = 0;
  uint64_t versionPri = 0;  // a second one, which look-ups of tablets and scans tell the server

  // Kind of the table.
  bool json = false;
  bool ondrel = false;             // for a stream
  bool clientCompression = false;  // documents are sent compressed
  bool hasSecondaryIndex = false;
  bool isOLT = false;  // a table of the object store
  uint64_t prepareForDeleteTimestamp = 0;
  std::shared_ptr<const S3BucketVnInfo> s3BucketVnInfo;  // null: never received
  void SetKind(const TableAttr& attr);
  void getTableBasicAttrs(OpenBasicAttrs* attrs) const;
  void FillObjectStoreTableAttrs(ObjectStoreTableAttrs* attrs) const;

  struct Family {
    uint32_t id = 0;
    std::string name;
    std::string jsonPath;      // for documents: the part in this family; empty for the default
    uint32_t compression = 0;  // FileCompressionType
    std::shared_ptr<const SchemaFamily> message;
  };
  std::vector<Family> families;  // in the server's order
  const Family* FindFamily(uint32_t id) const;
  const Family* FindFamily(std::string_view name) const;

  // For the codec of documents. sortedCFIds ascend; clientCompressionTypes has the same order, and
  // is empty for tables without client compression.
  std::shared_ptr<const CfIdPathMap> paths;  // null for binary tables
  std::vector<uint32_t> sortedCFIds;
  std::vector<uint32_t> clientCompressionTypes;

  std::string serialized;  // the server's ColumnFamilyScanResponse
};
using SchemaRef = std::shared_ptr<const TableSchema>;

// Keeps the newest schema. Part of a Table. Any thread may call it; functions that ask the server
// may wait.
class SchemaCache {
 public:
  explicit SchemaCache(Inode* inode);
  ~SchemaCache();

  // Null until the table has been opened. Takes only this object's lock, because it is called for
  // every row.
  SchemaRef Get() const;
  uint64_t version() const { return version_.load(std::memory_order_relaxed); }  // 0: none
  // These never change. They are known as soon as the table has been opened, even after the schema
  // has been dropped.
  bool isJson() const { return isJson_.load(std::memory_order_relaxed); }
  bool isOndrel() const { return isOndrel_.load(std::memory_order_relaxed); }

  // True when the schema has expired, and always for streams.
  bool needsSchemaRefresh() const;
  int UseCachedOrGetSchema(bool forceRefresh);
  int UpdateSchema();
  // The same without waiting; does nothing while such an update runs. `owner` keeps the table.
  void StartUpdate(std::shared_ptr<const void> owner);

  // If the cached schema doesn't have the family, that may be new: these ask the server once.
  // ENOENT when the server doesn't have it either, or the error of that request. `schema` keeps the
  // family alive.
  int GetFamily(uint32_t id, SchemaRef* schema, const TableSchema::Family** family);
  int GetFamily(std::string_view name, SchemaRef* schema, const TableSchema::Family** family);

  // For an open table: newer attributes than those that came with the schema.
  void setTableAttr(const TableAttr& attr);
  void UpdateTableStats(const TableBasicStats& stats);
  void getStats(TableBasicStats* stats) const;

  void Forget();

  static std::atomic<int64_t> TABLE_SCHEMA_TTL_MILLIS;

 private:
  template <typename Key>
  int FindFamily(const Key& key, SchemaRef* schema, const TableSchema::Family** family);
  // False when the reply has a newer schema than the cache.
  bool Confirm(const ColumnFamilyScanResponse& reply);
  void Publish(SchemaRef schema) VEXA_REQUIRES(mtx_);

  Inode* const inode_;
  std::atomic<uint64_t> version_{0};
  std::atomic<bool> isJson_{false}, isOndrel_{false};
  std::atomic<bool> isUpdating_{false};
  mutable Mutex mtx_;  // innermost
  SchemaRef schema_ VEXA_GUARDED_BY(mtx_);
  const std::unique_ptr<TableBasicStats> stats_ VEXA_PT_GUARDED_BY(mtx_);
  int64_t lastUpdateMs_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
