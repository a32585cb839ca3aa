/*
 * Collects the cells of puts, deletes and appends by family and encodes them. encodeRow() writes
 * each family through a RowWriter as values, deletions or ready document bytes, while
 * readKeyValues() lists names and values for an append. Versions of a column are joined only if
 * they are neighbours with timestamps that don't rise, so `rc` needs its family ids and its
 * sorting before encodeRow(). Afterwards an append's reply can fill `result`, and callBack()
 * passes on the status.
 */
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/msicommon.pb.h"

namespace vexa::fs {
namespace {

// Approximate size that the row-column format adds to each cell and family.
constexpr size_t kCellOverhead = 15;
constexpr size_t kFamilyOverhead = 1;

int EncodeValue(RowColEncoder* encoder, const VexaCKeyValue& kv, bool first, bool last) {
  int err = first ? encoder->PutColumn(kv.qualifier.data(), kv.qualifier.size()) : 0;
  if (!err) err = encoder->PutValue(kv.ts, last);
  if (err) return err;
  if (kv.deleteColumn) return encoder->PutDelete();
  const StringRef value = kv.Value();
  return encoder->PutBinary(value.data(), value.size());
}

// Unlike EncodeValue(), this starts the column anew for each cell and marks each version as the
// last one, so several deletions in one column aren't joined.
int EncodeDelete(RowColEncoder* encoder, const VexaCKeyValue& kv, bool exact) {
  int err = encoder->PutColumn(kv.qualifier.data(), kv.qualifier.size());
  if (!err) err = encoder->PutValue(kv.ts, true);
  if (err) return err;
  return exact ? encoder->PutDeleteExact() : encoder->PutDelete();
}

// Whether `kv` is another version of the same column, to be encoded together with `before`.
bool Continues(const VexaCKeyValue& before, const VexaCKeyValue& kv) {
  // Equal timestamps continue the column as well. A higher timestamp after a lower one starts the
  // column again.
  return kv.qualifier.equals(before.qualifier) && kv.ts <= before.ts;
}

// Whether it deletes only the cell's own version, not all older ones.
bool IsExact(const VexaCKeyValue& kv, PutType type) {
  return kv.deleteColumn && type != TYPE_DELETE_COLUMN_ASYNC;
}

// The latest deletion of the whole family, or null.
const VexaCKeyValue* FamilyDeletion(const VexaCKeyValues& kvs, PutType type) {
  const VexaCKeyValue* latest = nullptr;
  for (const VexaCKeyValue& kv : kvs) {
    if (!kv.qualifier.empty() || IsExact(kv, type)) continue;
    if (!latest || kv.ts > latest->ts) latest = &kv;
  }
  return latest;
}

int EncodeDeletes(const VexaCKeyValues& kvs, PutType type, RowWriter* row) {
  if (const VexaCKeyValue* const family = FamilyDeletion(kvs, type)) {
    // It includes the deletions of single columns. Later ones can't be encoded with it.
    for (const VexaCKeyValue& kv : kvs) {
      // With a family deletion at 10, a cell at 7 is covered and left out, while one at 12 ends in
      // EINVAL before anything has been added to `row`.
      if (kv.ts > family->ts) return EINVAL;
    }
    row->AddVersion(family->ts);
    return row->encoder.BuildRowDelete(family->ts);
  }
  for (const VexaCKeyValue& kv : kvs) {
    row->AddVersion(kv.ts);
    if (const int err = EncodeDelete(&row->encoder, kv, IsExact(kv, type))) return err;
  }
  return 0;
}

int EncodeCells(const VexaCKeyValues& kvs, PutType type, RowWriter* row) {
  if (IsDelete(type)) return EncodeDeletes(kvs, type, row);
  for (size_t i = 0; i < kvs.size(); ++i) {
    const VexaCKeyValue& kv = kvs[i];
    row->AddVersion(kv.ts);
    // For the sorted cells a@9, a@5, b@7, the pairs of first and last are (true, false), (false,
    // true) and (true, true), so the name `a` is written once for both versions.
    const int err = EncodeValue(&row->encoder, kv, i == 0 || !Continues(kvs[i - 1], kv),
                                i + 1 == kvs.size() || !Continues(kv, kvs[i + 1]));
    if (err) return err;
  }
  return 0;
}

}  // namespace

VexaCPut::VexaCPut(const StringRef& key, PutType putType) : VexaCMutation(key), type(putType) {}

VexaCPut::~VexaCPut() = default;

int VexaCPut::addCell(const StringRef& family, const StringRef& qualifier, const StringRef& value,
                      int64_t ts, bool deleteColumn) {
  VexaCKeyValue& kv = rc.FindOrAddFamily(family).kvs.emplace_back();
  kv.qualifier = qualifier;
  kv.value = value;
  kv.ts = ts;
  kv.deleteColumn = deleteColumn;
  return 0;
}

size_t VexaCPut::getNumCells() {
  // The families of a document hold encoded bytes instead of cells, so each family counts as one.
  if (isJson) return rc.columnFamilies.size();
  size_t count = 0;
  for (const VexaCColumnFamily& family : rc.columnFamilies) count += family.kvs.size();
  return count;
}

size_t VexaCPut::getRowSize() {
  if (arow) return arow->crow->payloadlength();
  // An estimate, not the encoded length. A key of 4 bytes and one cell with a qualifier of 2 and a
  // value of 8 give 4 + 1 + 15 + 2 + 8 = 30.
  size_t size = rowKey.size();
  for (const VexaCColumnFamily& family : rc.columnFamilies) {
    size += kFamilyOverhead + family.jsonData.size();
    for (const VexaCKeyValue& kv : family.kvs) {
      size += kCellOverhead + kv.qualifier.size() + kv.Value().size();
    }
  }
  return size;
}

int VexaCPut::encodeRow(RowWriter* row) {
  if (isJson && userTimestamp.IsValid()) {
    row->timestamp = static_cast<int64_t>(userTimestamp.Time());
    row->msUniq = userTimestamp.Uniq();
  }
  for (const VexaCColumnFamily& family : rc.columnFamilies) {
    row->BeginFamily(family.id);
    int err = 0;
    if (!isJson) {
      // Whatever error the encoder gives becomes EINVAL here, whereas errors from EndFamily() are
      // returned unchanged.
      err = EncodeCells(family.kvs, getType(), row) ? EINVAL : 0;
    } else if (family.jsonData.size() > UINT32_MAX) {
      // The length is passed on as 32 bits. Without this check, a part of 4 GiB + 5 bytes would be
      // cut to 5 bytes by the cast.
      err = E2BIG;
    } else {
      row->encoder.CopyEncodedBuffer(family.jsonData.data(),
                                     static_cast<uint32_t>(family.jsonData.size()));
    }
    if (!err) err = row->EndFamily();
    if (err) {
      TRACE(Client, ERROR, "Encoding cf: %.*s failed %d", static_cast<int>(family.family.size()),
            family.family.data(), err);
      return err;
    }
  }
  return 0;
}

// Values carry no names: the nth value belongs to the nth qualifier, counted through all families.
// extractResult() relies on the same order for the reply.
int VexaCPut::readKeyValues(RowConstraint* columns, AppendRequest* values) {
  for (const VexaCColumnFamily& family : rc.columnFamilies) {
    Qualifier* qualifier = columns->add_qualifiers();
    qualifier->set_family(family.id);
    for (const VexaCKeyValue& kv : family.kvs) {
      qualifier->add_qualifiers(kv.qualifier.data(), kv.qualifier.size());
      const StringRef value = kv.Value();
      values->add_values(value.data(), value.size());
    }
  }
  return 0;
}

int VexaCPut::processResponse(const AppendResponse& response) {
  if (!needResult) return 0;
  result = std::make_unique<VexaCResult>(rowKey, schemaVn);
  return result->extractResult(rc, response);
}

void VexaCPut::callBack(int status) {
  if (vdbCb) vdbCb(status, cbParam);
}

void VexaCPut::AddMSIActionToCompressedRow(CompressedRow* row) {
  if (minSnapId) row->set_minsnapid(minSnapId);
  if (msiRowInfo) *row->mutable_msirowinfo() = *msiRowInfo;
}

bool VexaCPut::IsMSIGenerateVersionId() {
  return msiRowInfo && msiRowInfo->actions() & MPTGenerateVersionId;
}

void VexaCPut::ProcessMSIPutResponse(const MSIPutResponse& response) {
  if (!response.has_versionid()) return;
  // Keeps the cells that an append's reply has already given. processResponse() replaces `result`
  // when one is needed, so an id stored before that call would be lost.
  if (!result) result = std::make_unique<VexaCResult>(rowKey, schemaVn);
  result->msiVersionId = response.versionid();
}

}  // namespace vexa::fs
