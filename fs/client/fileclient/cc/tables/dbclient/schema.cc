/*
 * Keeps the newest schema of a table as a shared snapshot and replaces it when the server has a
 * newer one. UpdateSchema lists the column families first. If Confirm finds that the cached
 * version isn't older, that one request is enough; otherwise the attributes are fetched too, and a
 * new TableSchema is built and published. Readers copy the SchemaRef under mtx_ and then work
 * without the lock, so a shared schema is never edited: changes go into a copy that takes its
 * place. The lock isn't held during requests.
 */
#include "fs/client/fileclient/cc/tables/dbclient/schema.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/indexes.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletmap.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

std::atomic<int64_t> SchemaCache::TABLE_SCHEMA_TTL_MILLIS{10'000};

// ---- One version --------------------------------------------------------------------------------

const TableSchema::Family* TableSchema::FindFamily(uint32_t id) const {
  const auto it = std::find_if(families.begin(), families.end(),
                               [id](const Family& family) { return family.id == id; });
  // Points into the vector, so it is valid only while the caller holds the schema.
  return it == families.end() ? nullptr : &*it;
}

const TableSchema::Family* TableSchema::FindFamily(std::string_view name) const {
  const auto it = std::find_if(families.begin(), families.end(),
                               [name](const Family& family) { return family.name == name; });
  return it == families.end() ? nullptr : &*it;
}

void TableSchema::SetKind(const TableAttr& attr) {
  json = attr.json();
  ondrel = attr.isondreltable();
  clientCompression = attr.clientcompression();
  hasSecondaryIndex = attr.hassecondaryindex();
  isOLT = attr.isolt();
  // Servers leave these out when they haven't changed.
  if (attr.has_preparefordeletetimestamp()) {
    prepareForDeleteTimestamp = static_cast<uint64_t>(attr.preparefordeletetimestamp());
  }
  if (attr.has_s3bucketvninfo()) {
    s3BucketVnInfo = std::make_shared<S3BucketVnInfo>(attr.s3bucketvninfo());
  }
}

void TableSchema::getTableBasicAttrs(OpenBasicAttrs* attrs) const {
  attrs->set_isjson(json);
  attrs->set_hassecondaryindex(hasSecondaryIndex);
  attrs->set_isondrel(ondrel);
  attrs->set_isolt(isOLT);
}

void TableSchema::FillObjectStoreTableAttrs(ObjectStoreTableAttrs* attrs) const {
  attrs->set_schemavn(version);
  attrs->set_isolt(isOLT);
  if (s3BucketVnInfo) *attrs->mutable_s3bucketvninfo() = *s3BucketVnInfo;
  // Zero stands for never received and is left out, so that the receiver can tell it from a real
  // timestamp.
  if (prepareForDeleteTimestamp != 0) {
    attrs->set_preparefordeletetimestamp(static_cast<int64_t>(prepareForDeleteTimestamp));
  }
}

namespace {

void FillFamilies(const ColumnFamilyScanResponse& reply, TableSchema* schema) {
  for (const ColumnFamilyAttr& attr : reply.cfattrlist()) {
    const SchemaFamily& family = attr.schfamily();
    schema->families.push_back({.id = static_cast<uint32_t>(family.id()),
                                .name = family.name(),
                                .jsonPath = attr.jsonfamilypath(),
                                .compression = static_cast<uint32_t>(family.compression()),
                                .message = std::make_shared<SchemaFamily>(family)});
  }
}

// Needs the families and clientCompression, so it has to run after SetKind and FillFamilies.
void FillPaths(TableSchema* schema) {
  auto paths = std::make_shared<CfIdPathMap>();
  for (const TableSchema::Family& family : schema->families) {
    paths->InsertOrReplace(family.id, family.jsonPath);
  }
  // The map yields ascending ids: families that arrive as 5, 2 give sortedCFIds 2, 5, and the
  // compression types follow in that order. FindFamily can't return null here, as each id came
  // from the families.
  for (const auto& [id, path] : *paths) {
    schema->sortedCFIds.push_back(id);
    if (schema->clientCompression) {
      schema->clientCompressionTypes.push_back(schema->FindFamily(id)->compression);
    }
  }
  schema->paths = std::move(paths);
}

}  // namespace

// ---- The newest version -------------------------------------------------------------------------

SchemaCache::SchemaCache(Inode* inode)
    : inode_(inode), stats_(std::make_unique<TableBasicStats>()) {}
SchemaCache::~SchemaCache() = default;

SchemaRef SchemaCache::Get() const {
  MutexLock lock(mtx_);
  return schema_;
}

void SchemaCache::Publish(SchemaRef schema) {
  // Relaxed order is enough because the number stands alone. Code that needs a version together
  // with its families must take both from one Get.
  version_.store(schema ? schema->version : 0, std::memory_order_relaxed);
  if (schema) {
    isJson_.store(schema->json, std::memory_order_relaxed);
    isOndrel_.store(schema->ondrel, std::memory_order_relaxed);
  }
  schema_ = std::move(schema);
}

bool SchemaCache::needsSchemaRefresh() const {
  const int64_t now = clk::MonoMs();
  MutexLock lock(mtx_);
  // With the default of 10'000 ms, a schema confirmed at 50'000 is used until 60'000 and has
  // expired at 60'001.
  return !schema_ || schema_->ondrel || now - lastUpdateMs_ > TABLE_SCHEMA_TTL_MILLIS;
}

int SchemaCache::UseCachedOrGetSchema(bool forceRefresh) {
  return forceRefresh || needsSchemaRefresh() ? UpdateSchema() : 0;
}

// With version 7 in the cache, a reply with 8 returns false and changes nothing. A reply with 7 or
// less renews the time and brings newer statistics if it has them; only an equal version can also
// raise versionPri.
bool SchemaCache::Confirm(const ColumnFamilyScanResponse& reply) {
  const int64_t now = clk::MonoMs();
  MutexLock lock(mtx_);
  if (!schema_ || schema_->version < reply.version()) return false;
  if (schema_->version == reply.version() && schema_->versionPri < reply.versionpri()) {
    auto changed = std::make_shared<TableSchema>(*schema_);
    changed->versionPri = reply.versionpri();
    schema_ = std::move(changed);
  }
  if (reply.has_tablebasicstats()) *stats_ = reply.tablebasicstats();
  lastUpdateMs_ = now;
  return true;
}

int SchemaCache::UpdateSchema() {
  VexClient& client = *inode_->client();
  const Fid& fid = inode_->primaryFid();
  ColumnFamilyScanResponse reply;
  if (const int err = ListColumnFamily(client, fid, false, true, &reply)) {
    TRACE(DB, ERROR,
          "Failed to get recent schema for table %s, fid = %u.%u.%u, schemaVersion = %lu, "
          "error = %d",
          inode_->name()->c_str(), fid.cid, fid.cinum, fid.uniq, version(), err);
    return err;
  }
  Table& table = Table::Of(*inode_);
  // Done before the early return below, since the tablet map can be outdated while the schema is
  // not. Without a version in the reply, UINT64_MAX makes every lower version count as old.
  table.tabletMap().DropOlderThan(reply.has_tabletmapversion() ? reply.tabletmapversion()
                                                               : UINT64_MAX);
  if (Confirm(reply)) return 0;

  GetTableSchemaResponse attrs;
  if (const int err = GetTableAttr(client, fid, false, false, &attrs)) {
    TRACE(DB, ERROR, "Failed to fetch table attributes for table %u.%u.%u, error = %d", fid.cid,
          fid.cinum, fid.uniq, err);
    return err;
  }
  auto schema = std::make_shared<TableSchema>();
  // SetKind leaves these two alone when the attributes lack them, so they must be carried over
  // first or they would be lost with the former schema.
  if (const SchemaRef former = Get()) {
    schema->prepareForDeleteTimestamp = former->prepareForDeleteTimestamp;
    schema->s3BucketVnInfo = former->s3BucketVnInfo;
  }
  schema->version = reply.version();
  schema->versionPri = reply.versionpri();
  schema->SetKind(attrs.attr());
  FillFamilies(reply, schema.get());
  if (schema->json) FillPaths(schema.get());
  schema->serialized = reply.SerializeAsString();
  {
    MutexLock lock(mtx_);
    // Another thread may have published meanwhile, as no lock was held during the requests. If the
    // cache has reached 9 and this schema is 8, the 9 stays.
    if (!schema_ || schema_->version < schema->version) Publish(std::move(schema));
  }
  inode_->wireEncryptionFromPolicies = attrs.attr().wiresecurityenabledfrompolicies();
  table.indexes().ClearCachedIndexInfo();
  // Now the cache is at least as new as the reply, so this stores the statistics and the time.
  // Without it the new schema could count as expired at once.
  Confirm(reply);
  return 0;
}

template <typename Key>
int SchemaCache::FindFamily(const Key& key, SchemaRef* schema, const TableSchema::Family** family) {
  // The first pass looks in the cache, the second in what UpdateSchema left there. A missing
  // family isn't remembered, so each call for it asks the server again.
  for (bool hasAsked = false;; hasAsked = true) {
    *schema = Get();
    *family = *schema ? (*schema)->FindFamily(key) : nullptr;
    if (*family) return 0;
    if (hasAsked) return ENOENT;
    if (const int err = UpdateSchema()) return err;
  }
}

void SchemaCache::StartUpdate(std::shared_ptr<const void> owner) {
  // Only the thread that turns the flag from false to true starts a task.
  if (isUpdating_.exchange(true)) return;
  // The task uses this object later on another thread, so `owner` is captured to keep it alive
  // until then.
  AsyncTaskExecutor::Run([this, owner = std::move(owner)] {
    UpdateSchema();
    // Also reset after a failed update, so that a later call can try again. The error itself goes
    // no further than the trace.
    isUpdating_ = false;
  });
}

int SchemaCache::GetFamily(uint32_t id, SchemaRef* schema, const TableSchema::Family** family) {
  return FindFamily(id, schema, family);
}

int SchemaCache::GetFamily(std::string_view name, SchemaRef* schema,
                           const TableSchema::Family** family) {
  return FindFamily(name, schema, family);
}

// Keeps version and age: new attributes don't put off the next refresh. The wire encryption is
// stored even when there is no schema to change.
void SchemaCache::setTableAttr(const TableAttr& attr) {
  inode_->wireEncryptionFromPolicies = attr.wiresecurityenabledfrompolicies();
  MutexLock lock(mtx_);
  if (!schema_) return;
  auto changed = std::make_shared<TableSchema>(*schema_);
  changed->SetKind(attr);
  schema_ = std::move(changed);
}

void SchemaCache::UpdateTableStats(const TableBasicStats& stats) {
  MutexLock lock(mtx_);
  *stats_ = stats;
}

void SchemaCache::getStats(TableBasicStats* stats) const {
  MutexLock lock(mtx_);
  *stats = *stats_;
}

void SchemaCache::Forget() {
  SchemaRef gone;  // freed after unlocking
  MutexLock lock(mtx_);
  // A second reference, so that Publish doesn't drop the last one under the lock. Locals are
  // destroyed in reverse order, hence `gone` is declared before `lock`.
  gone = schema_;
  Publish(nullptr);
}

}  // namespace vexa::fs
