// The gateway's calls for tables: see gateway.h. Most of them call a function of the C table API
// that takes the same arguments in another form.

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <string>
#include <tuple>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/vdb.h"
#include "fs/client/fileclient/cc/msi/vdb_msi.h"
#include "fs/client/fileclient/cc/objectstore/host.h"
#include "fs/client/fileclient/cc/objectstore/host_rows.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/msicommon.pb.h"

namespace vexa::db {
namespace {

// Rows of objects aren't buffered: once the gateway says so, each mutation is sent at once.
std::atomic<bool> sendsAtOnce{false};

// Nothing here sets the flag back. It is read when CreateMutation makes a mutation, so mutations
// made earlier keep the buffering they have.
void VdbMsiSetProcAsZelk() { sendsAtOnce = true; }

// ---- Arguments

// How functions take a text: a pointer to its beginning, of either type, then its length.
struct Beginning {
  // Untyped, so that the parameter of the called function picks the conversion: `const char*` for
  // some, `const byte_t*` for others.
  const void* data;
  operator const char*() const { return static_cast<const char*>(data); }      // NOLINT
  operator const byte_t*() const { return static_cast<const byte_t*>(data); }  // NOLINT
};
// Converts to whichever length type the called function declares. A length of 3000000000 stays as
// it is for a size_t, but becomes -1 for an int32_t, as it exceeds 2147483647.
struct Length {
  size_t length;
  operator size_t() const { return length; }  // NOLINT
  // For filters, where a negative length is refused.
  operator int32_t() const { return length > INT32_MAX ? -1 : static_cast<int32_t>(length); }
};

// The Flat overloads turn one argument of the gateway into the one or two that the C function
// takes. For a uint64_t this one is preferred to the template, so a 64-bit unsigned number that
// isn't a handle can't go through Call.
std::tuple<void*> Flat(uint64_t handle) { return {Handle(handle)}; }
// Dereferences the vector, so it must not be null. A pointer to a non-const iovec would pick the
// template below and pass through unsplit.
std::tuple<Beginning, Length> Flat(const iovec* text) {
  return {Beginning{text->iov_base}, Length{text->iov_len}};
}
template <typename T>
std::tuple<T> Flat(T number) {
  return {number};
}

// Calls the function with handles from numbers, and texts from vectors.
template <auto function, typename... Args>
int32_t Call(Args... args) {
  // The tuples are joined in the order of the arguments, and Beginning and Length convert to the
  // declared types as the function is called. A handle, a text and a number thus become four
  // arguments: handle, beginning, length, number.
  return std::apply(function, std::tuple_cat(Flat(args)...));
}

// The gateway gives no fourth value, so the largest signed 64-bit number goes there. It must stay
// signed: Flat would make a handle of a uint64_t.
int32_t VdbPutAddDeleteColumn(uint64_t put, const iovec* family, const iovec* qualifier) {
  return Call<vdb_put_add_delete_column>(put, family, qualifier, INT64_MAX);
}

// ---- Handles. `*made` is only written after a success.

int32_t Give(int32_t err, void* handle, uint64_t* made) {
  // After an error `*made` keeps its old value, so a caller that reads it without looking at the
  // error must have cleared it before.
  if (!err) *made = fs::HandleOf(handle);
  return err;
}

// The function must take the place for the new handle last. From is deduced from the field in the
// table at the end: a uint64_t is passed as a handle, a `const iovec*` as a text with its length.
template <auto function, typename From>
int32_t Create(From from, uint64_t* made) {
  void* handle = nullptr;
  const int32_t err = Call<function>(from, &handle);
  return Give(err, handle, made);
}

// `*made` is 0 after a failure.
template <auto function>
int32_t CreateOrClear(uint64_t from, uint64_t* made) {
  *made = 0;
  return Create<function>(from, made);
}

template <auto function>
int32_t CreateMutation(const iovec* rowKey, uint64_t* made) {
  void* mutation = nullptr;
  int32_t err = Call<function>(rowKey, &mutation);
  // Buffering is turned off only if the mutation was made and the flag is set. The assignment
  // makes a failure to do so the result of the whole call.
  if (!err && sendsAtOnce && (err = vdb_mutation_set_bufferable(mutation, false))) {
    // The gateway gets an error and no handle here, so nobody else could destroy the mutation.
    vdb_mutation_destroy(mutation);
  }
  return Give(err, mutation, made);
}

// Gives two handles for one connection: its own and that of its client. Both are cleared before
// the attempt, so they are 0 after a failure.
int32_t VdbConnectionCreate(void* zkQuorum, void* zkRoot, uint64_t* conn, uint64_t* client) {
  *conn = *client = 0;
  hb_connection_t made = nullptr;
  const int32_t err = vdb_connection_create(static_cast<const char*>(zkQuorum),
                                            static_cast<const char*>(zkRoot), &made, nullptr);
  if (!err) *client = vdb_connection_get_client(made);
  return Give(err, made, conn);
}

// Splits the vectors into two parallel arrays, as the C function wants them: keys of 3 and 5 bytes
// give two pointers and the lengths {3, 5}. The pointers still lead to the gateway's bytes.
int32_t VdbMultiGetCreate(const iovec** rowKeys, int nkeys, uint64_t* multiget) {
  // Checked before the cast to uint32_t below, where -1 would become 4294967295. A count of 0 is
  // allowed, but `rowKeys` must not be null even then.
  if (!rowKeys || nkeys < 0) return EINVAL;
  std::vector<const byte_t*> keys;
  std::vector<size_t> lengths;
  for (int i = 0; i < nkeys; ++i) {
    keys.push_back(static_cast<const byte_t*>(rowKeys[i]->iov_base));
    lengths.push_back(rowKeys[i]->iov_len);
  }
  hb_multiget_t made = nullptr;
  const int32_t err =
      vdb_multiget_create(keys.data(), lengths.data(), static_cast<uint32_t>(nkeys), &made);
  return Give(err, made, multiget);
}

// ---- Tables. Their names are paths: there are no namespaces.

template <auto function, typename... Args>
int32_t CallForTable(uint64_t admin, const iovec*, const iovec* tableName, Args... args) {
  // The C function expects a terminated string, while the vector has a length and need not end in
  // a zero byte.
  const std::string name =
      fs::TextOf(tableName->iov_base, static_cast<int64_t>(tableName->iov_len));
  constexpr int32_t kNo = -10001;  // an answer, not an error
  // The extra arguments go to the function as they are, without Flat, so callers such as
  // ChangeFamily convert handles first. The gateway's namespace is ignored and null is passed in
  // its place.
  const int32_t err = function(Handle(admin), nullptr, name.c_str(), args...);
  // Errors may come back negative, and the gateway gets them positive: -2 becomes 2. But -10001
  // must keep its sign, or it would look like an error 10001.
  return err == kNo ? kNo : std::abs(err);
}

template <auto function>
int32_t ChangeFamily(uint64_t admin, const iovec* nameSpace, const iovec* tableName,
                     uint64_t coldesc) {
  return CallForTable<function>(admin, nameSpace, tableName, Handle(coldesc));
}

int32_t VdbTableCreate(uint64_t admin, const iovec* nameSpace, const iovec* tableName,
                       uint64_t* coldescs, int numColdesc) {
  // A negative count would become a huge size in the vector below. A null array is fine with a
  // count of 0, as nothing is read from it then.
  if (numColdesc < 0 || (numColdesc > 0 && !coldescs)) return EINVAL;
  std::vector<hb_columndesc> families(static_cast<size_t>(numColdesc));
  std::transform(coldescs, coldescs + numColdesc, families.begin(), Handle);
  return CallForTable<vdb_admin_table_create>(admin, nameSpace, tableName,
                                              static_cast<const hb_columndesc*>(families.data()),
                                              families.size());
}

// ---- Attributes of tables for the object store. The gateway passes messages as bytes.

template <typename Message>
bool Parse(const void* bytes, int size, Message* message) {
  // A negative size is refused before protobuf sees it. A size of 0 is parsed as a message without
  // fields.
  return size >= 0 && message->ParseFromArray(bytes, size);
}

int32_t VdbUpdateObjStoreAttrs(uint64_t client, const ::Fid* fid, const void* attrBytes,
                               int attrByteSize) {
  fs::ObjectStoreTableAttrs attrs;
  if (!Parse(attrBytes, attrByteSize, &attrs)) return EBADE;
  const fs::Fid table = fs::FidOf(*fid);
  return vdb_client_update_objectstore_attrs(Handle(client), &table, &attrs);
}

int32_t VdbUpdateBucketVn(uint64_t client, const ::Fid* fid, const void* vnInfoBytes, int vnInfoLen,
                          const void* verifyVnInfoBytes, int verifyVnInfoLen) {
  fs::S3BucketVnInfo versions, expected;
  // Both messages must be readable before the client is called, so damaged bytes change nothing.
  if (!Parse(vnInfoBytes, vnInfoLen, &versions) ||
      !Parse(verifyVnInfoBytes, verifyVnInfoLen, &expected)) {
    return EBADE;
  }
  const fs::Fid table = fs::FidOf(*fid);
  return vdb_client_update_s3bucket_vn(Handle(client), &table, &versions, &expected);
}

int32_t VdbGetObjStoreAttrs(uint64_t client, const ::Fid* fid, void* cbarg, GniAttrsWA* wa,
                            int forceRefresh) {
  const fs::Fid table = fs::FidOf(*fid);
  // Cleared first, so that the callback finds no data after an error.
  wa->data = {};
  TRACE(Client, INFO, "VdbGetObjStoreAttrs Start fid %u.%u.%u forceRefresh %d", table.cid,
        table.cinum, table.uniq, forceRefresh);
  fs::ObjectStoreTableAttrs attrs;
  const int32_t err =
      vdb_client_get_objectstore_attrs(Handle(client), &table, &attrs, forceRefresh != 0);
  std::string bytes;
  if (!err) {
    attrs.SerializeToString(&bytes);
    // Points into `bytes`, which is gone when this function returns. The callback must copy the
    // data or finish with it.
    wa->data = {bytes.data(), bytes.size()};
  }
  gniVdbCalls.cgoCallback(cbarg, err);
  TRACE(Client, INFO, "VdbGetObjStoreAttrs Done %d, fid %u.%u.%u", err, table.cid, table.cinum,
        table.uniq);
  return err;
}

}  // namespace
}  // namespace vexa::db

using namespace vexa::db;

// A template in this table gets its other arguments from the type of the field, so the signature
// in the gateway's struct decides how Flat treats an argument. C functions whose signature fits
// already are entered directly. The fields must stay in the order in which the struct declares
// them.
GniVdbCalls gniVdbCalls = {
    .cgoCallback = nullptr,
    .vdbConnectionCreate = VdbConnectionCreate,
    .vdbConnectionDestroy = vdb_connection_destroy,
    .vdbAdminCreate = CreateOrClear<vdb_admin_create>,
    .vdbAdminDestroy = vdb_admin_destroy,
    .vdbClientCreate = CreateOrClear<vdb_client_create>,
    .vdbClientDestroy = vdb_client_destroy,

    .vdbColdescCreate = Create<vdb_coldesc_create>,
    .vdbColdescDestroy = vdb_coldesc_destroy,
    .vdbColdescSetMaxVersions = vdb_coldesc_set_maxversions,
    .vdbColdescSetMinVersions = vdb_coldesc_set_minversions,
    .vdbColdescSetTTL = vdb_coldesc_set_ttl,
    .vdbColdescSetInMemory = vdb_coldesc_set_inmemory,

    .vdbTableCreate = VdbTableCreate,
    .vdbTableExists = CallForTable<vdb_admin_table_exists>,
    .vdbTableDelete = CallForTable<vdb_admin_table_delete>,
    .vdbTableExpire = CallForTable<vdb_admin_table_expire>,
    .vdbTableIsOLT = CallForTable<vdb_admin_table_isolt>,
    .vdbTableAddColumnFamily = ChangeFamily<vdb_admin_table_add_column_family>,
    .vdbTableModifyColumnFamily = ChangeFamily<vdb_admin_table_modify_column_family>,

    .vdbPutCreate = CreateMutation<vdb_put_create>,
    .vdbPutDestroy = vdb_mutation_destroy,
    .vdbPutSetTableName = Call<vdb_mutation_set_table>,
    .vdbPutSetDurability = vdb_mutation_set_durability,
    .vdbPutSetBufferable = vdb_mutation_set_bufferable,
    .vdbPutAddColumn = Call<vdb_put_add_column>,
    .vdbPutAddTsColumn = Call<vdb_put_add_ts_column>,
    .vdbPutAddDeleteColumn = VdbPutAddDeleteColumn,
    .vdbPutSend = VdbMutationSend,

    .vdbGetCreate = Create<vdb_get_create>,
    .vdbGetDestroy = vdb_get_destroy,
    .vdbGetSetTableName = Call<vdb_get_set_table>,
    .vdbGetSetFilter = Call<vdb_get_set_filter>,
    .vdbGetSetNumVersions = vdb_get_set_num_versions,
    .vdbGetSetTimeStamp = vdb_get_set_timestamp,
    .vdbGetSetTimeRange = vdb_get_set_timerange,
    .vdbGetAddColumn = Call<vdb_get_add_column>,
    .vdbGetSend = VdbGetSend,

    .vdbMultiGetCreate = VdbMultiGetCreate,
    .vdbMultiGetDestroy = vdb_multiget_destroy,
    .vdbMultiGetSetTableName = Call<vdb_multiget_set_table>,
    .vdbMultiGetSetFilter = Call<vdb_multiget_set_filter>,
    .vdbMultiGetSetNumVersions = vdb_multiget_set_num_versions,
    .vdbMultiGetSetTimeStamp = vdb_multiget_set_timestamp,
    .vdbMultiGetSetTimeRange = vdb_multiget_set_timerange,
    .vdbMultiGetAddColumn = Call<vdb_multiget_add_column>,
    .vdbMultiGetSend = VdbMultiGetSend,

    .vdbScannerCreate = Create<vdb_scanner_create>,
    .vdbScannerDestroy = vdb_scanner_destroy,
    .vdbScannerSetTable = Call<vdb_scanner_set_table>,
    .vdbScannerSetMaxRows = vdb_scanner_set_num_max_rows,
    .vdbScannerSetNumVersions = vdb_scanner_set_num_versions,
    .vdbScannerSetTimeStamp = vdb_scanner_set_timestamp,
    .vdbScannerSetTimeRange = vdb_scanner_set_timerange,
    .vdbScannerAddFilter = Call<vdb_scanner_set_filter>,
    .vdbScannerAddColumn = Call<vdb_scanner_add_column>,
    .vdbScannerSetStartRowKey = Call<vdb_scanner_set_start_row>,
    .vdbScannerSetEndRowKey = Call<vdb_scanner_set_end_row>,
    .vdbScannerSetNextRowKey = Call<vdb_scanner_set_next_row>,
    .vdbScannerNext = VdbScannerNext,

    .vdbDeleteCreate = CreateMutation<vdb_delete_create>,
    .vdbDeleteDestroy = vdb_mutation_destroy,
    .vdbDeleteSetTable = Call<vdb_mutation_set_table>,
    .vdbDeleteAddColumn = Call<vdb_delete_add_column>,
    .vdbDeleteSetMinSnapId = vdb_delete_set_minsnapid,
    .vdbDeleteSend = VdbMutationSend,

    .vdbUpdateObjStoreAttrs = VdbUpdateObjStoreAttrs,
    .vdbGetObjStoreAttrs = VdbGetObjStoreAttrs,
    .vdbUpdateBucketVn = VdbUpdateBucketVn,
};

// CreateMutation makes these mutations too, so they follow the same sendsAtOnce flag.
GniVdbMsiCalls gniVdbMsiCalls = {
    .cgoCallback = nullptr,
    .vdbMsiSetProcAsZelk = VdbMsiSetProcAsZelk,
    .vdbMsiTableSetAsOLT = CallForTable<vdb_admin_table_set_as_olt>,
    .vdbMsiPutCreate = CreateMutation<vdb_put_create_msi>,
    .vdbMsiPutSetGenVersionId = vdb_put_set_generate_versionid,
    .vdbMsiPutSetMinSnapId = vdb_put_set_minsnapid,
    .vdbMsiPutSend = VdbMsiPutSend,
    .vdbMsiDeleteCreate = CreateMutation<vdb_delete_create_msi>,
};
