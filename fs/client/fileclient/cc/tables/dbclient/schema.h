// What the client knows of a table's kind, column families and statistics.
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

// One state of a table's schema. Never changes once it is shared: whoever reads a row takes all he
// needs from one of these, however often the table is altered meanwhile.
struct TableSchema {
  uint64_t version = 0;     // schemaVersion_
  uint64_t versionPri = 0;  // schemaVersionPri_

  // Kind of the table.
  bool json = false;
  bool ondrel = false;             // a stream's
  bool clientCompression = false;  // documents travel compressed
  bool hasSecondaryIndex = false;
  bool isOLT = false;  // of the object store
  uint64_t prepareForDeleteTimestamp = 0;
  std::shared_ptr<const S3BucketVnInfo> s3BucketVnInfo;  // null: never received
  void SetKind(const TableAttr& attr);
  void getTableBasicAttrs(OpenBasicAttrs* attrs) const;
  void FillObjectStoreTableAttrs(ObjectStoreTableAttrs* attrs) const;

  struct Family {
    uint32_t id = 0;
    std::string name;
    std::string jsonPath;      // documents: the part that the family holds; the default's is empty
    uint32_t compression = 0;  // FileCompressionType
    std::shared_ptr<const SchemaFamily> message;
  };
  std::vector<Family> families;  // in the server's order
  const Family* FindFamily(uint32_t id) const;
  const Family* FindFamily(std::string_view name) const;

  // For the codec of documents. sortedCFIds: ascending; clientCompressionTypes runs parallel to it,
  // and is empty for tables without client compression.
  std::shared_ptr<const CfIdPathMap> paths;  // null for binary tables
  std::vector<uint32_t> sortedCFIds;
  std::vector<uint32_t> clientCompressionTypes;

  std::string serialized;  // the server's ColumnFamilyScanResponse
};
using SchemaRef = std::shared_ptr<const TableSchema>;

// Keeps the newest state. Part of a Table. Any thread may call it; what asks the server, may wait.
class SchemaCache {
 public:
  explicit SchemaCache(Inode* inode);
  ~SchemaCache();

  // Null until the table was opened. Readers on the way of every row need no lock but this one.
  SchemaRef Get() const;
  uint64_t version() const { return version_.load(std::memory_order_relaxed); }  // 0: none
  // What the table was made for never changes: it is known as soon as the table has been opened,
  // also when the schema has been dropped.
  bool isJson() const { return isJson_.load(std::memory_order_relaxed); }
  bool isOndrel() const { return isOndrel_.load(std::memory_order_relaxed); }

  // Older than its lifetime, or of a stream.
  bool needsSchemaRefresh() const;
  int UseCachedOrGetSchema(bool forceRefresh);
  int UpdateSchema();

  // A family that the cached schema lacks may be new: these ask the server once. ENOENT when it
  // isn't there either, or why the server couldn't tell. `schema` keeps the family alive.
  int GetFamily(uint32_t id, SchemaRef* schema, const TableSchema::Family** family);
  int GetFamily(std::string_view name, SchemaRef* schema, const TableSchema::Family** family);

  // Of a table that is open. Fresher attributes than the schema brought.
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
  mutable Mutex mtx_;  // innermost
  SchemaRef schema_ VEXA_GUARDED_BY(mtx_);
  const std::unique_ptr<TableBasicStats> stats_ VEXA_PT_GUARDED_BY(mtx_);
  int64_t lastUpdateMs_ VEXA_GUARDED_BY(mtx_) = 0;
};

}  // namespace vexa::fs
