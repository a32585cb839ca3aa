// Reads rows and turns them into records.
#include <cerrno>
#include <cstdio>
#include <map>
#include <string>

#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/jsonops.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/fileclient/cc/tables/operations/get.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/common/arena.h"
#include "fs/common/rowfmt/fieldpath.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// ---- Projections

// The fields of each family, by their names in it.
using FamilyFields = std::map<int32_t, std::vector<std::string>>;

// A field belongs to the family with the longest path that leads to it. But parts of the field may
// have their own families.
int AddField(const TableSchema& schema, const StringRef& field, FamilyFields* wanted) {
  // With families at the root, "a" and "a.c.d", the field "a.c" is held by "a", the longest path
  // above it. "a.c.d" lies inside the field and is requested as well.
  const TableSchema::Family* holder = nullptr;
  for (const TableSchema::Family& family : schema.families) {
    bool isBelow = false, isAbove = false;
    int order;
    // The family without a path takes any field, but as its length is 0, each other match wins
    // over it.
    if (family.jsonPath.empty()) {
      isBelow = true;
    } else if (const uint32_t err = JsonFieldNameComparator::CanIncludeField(field, family.jsonPath,
                                                                             &isBelow, &order)) {
      return static_cast<int>(err);
    }
    if (isBelow) {
      // Comparing lengths makes the result independent of the order of the families in the schema.
      if (!holder || family.jsonPath.size() > holder->jsonPath.size()) holder = &family;
      continue;
    }
    JsonFieldNameComparator::CanIncludeField(family.jsonPath, field, &isAbove, &order);
    // The whole family is part of the field, so it is requested by its root name, without a path
    // behind it.
    if (isAbove) (*wanted)[static_cast<int32_t>(family.id)].emplace_back(kdummyKeyName);
  }
  if (!holder) {
    printf("ERROR: %d - cannot get default family id\n", EINVAL);
    return EINVAL;
  }
  // Cuts off the holder's path, since names are relative to their family. "a.c" in family "a"
  // leaves ".c", which is put behind kdummyKeyName; in the family without a path, the full name
  // stays.
  const std::string name(field.view().substr(holder->jsonPath.size()));
  (*wanted)[static_cast<int32_t>(holder->id)].push_back(
      holder->jsonPath.empty() ? name : kdummyKeyName + name);
  return 0;
}

}  // namespace

// Only adds qualifiers and doesn't remove old ones, so the constraint should be empty before.
// Without fields it gets none, which requests everything.
int getJsonRowConstraint(Inode* table, std::span<const StringRef> fields,
                         RowConstraint* constraint) {
  SchemaRef schema;
  if (const int err = GetSchema(&Table::Of(*table), &schema)) return err;
  FamilyFields wanted;
  for (const StringRef& field : fields) {
    if (const int err = AddField(*schema, field, &wanted)) return err;
  }
  constraint->set_maxversions(1);
  // Fields of the same family share one qualifier, because the map has collected them by family.
  for (const auto& [family, names] : wanted) {
    Qualifier* const qualifier = constraint->add_qualifiers();
    qualifier->set_family(family);
    for (const std::string& name : names) qualifier->add_qualifiers(name);
  }
  return 0;
}

// ---- Rows to records

namespace {

// On an error `*record` isn't touched, so callers set it to null before.
int Decode(Arena* arena, Inode* table, const StringRef& key, std::span<const PerCFRowCol> parts,
           JsonRecord** record) {
  auto* const rec = arena->New<JsonRecord>(key, arena);
  if (const int err = JsonCoDec::decode(arena, table, parts, rec)) return err;
  // If the record is put again, it has to replace the whole row, in all families.
  TimeDescriptor& times = rec->getDocument()->Times();
  // A valid delete time is what makes RecordEncoder::Encode delete the families without a part.
  // The update time is used so that the deletion is no newer than the row's data.
  if (!times.GetDeleteTime()->IsValid()) times.SetDeleteTime(times.GetUpdateTime());
  *record = rec;
  return 0;
}

// Serves as both the request for one row and its constraint. The constraint is shared by all gets
// of a call and held by reference, so it has to outlive them.
class JsonGet final : public ApiCommonGet, public ApiCommonRowConstraint {
 public:
  JsonGet(const StringRef& key, const RowConstraint& constraint)
      : key_(key), constraint_(constraint) {}

  StringRef getKey() override { return key_; }
  ApiCommonRowConstraint* getRowConstraint() override { return this; }
  void encodeRowConstraintMsg(RowConstraint* message, bool, bool) override {
    *message = constraint_;
  }
  const FilterMsg* getFilterMsg() override { return nullptr; }
  int setResult(const iovec& payload, const GetResponse_Row& row, bool, uint64_t, Arena*,
                ParsedRow*) override {
    // An offset equal to the payload's length is accepted, as a row without bytes has no parts to
    // read.
    if (row.offset() > payload.iov_len) return EPROTO;
    parts = PartsOf(static_cast<const char*>(payload.iov_base) + row.offset(), row.values());
    return 0;
  }
  void setAllocator(Arena* head) override { allocator_ = head; }
  Arena* getAllocator() override { return allocator_; }

  // These point into the payload and aren't copies. They stay empty if the row has no data.
  std::vector<PerCFRowCol> parts;  // in the arenas of the first get

 private:
  const StringRef key_;
  const RowConstraint& constraint_;
  Arena* allocator_ = nullptr;
};

// Walks to the end first, because the caller's arena may already have others linked behind it, for
// example from an earlier jsonGet. Setting its next arena directly would lose them.
void HangBehind(Arena* last, Arena* head) {
  while (last->getNext()) last = last->getNext();
  last->setNext(head);
}

int GetRows(Inode* table, std::span<const StringRef> keys, std::span<const StringRef> fields,
            bool isChangelog, std::vector<JsonGet>* gets, RowConstraint* constraint) {
  // This may be the second try, so the first one's qualifiers have to go.
  constraint->Clear();
  if (const int err = getJsonRowConstraint(table, fields, constraint)) return err;
  gets->clear();
  // `all` keeps pointers to the elements, which would dangle if the vector had to grow in the
  // loop.
  gets->reserve(keys.size());
  std::vector<ApiCommonGet*> all;
  for (const StringRef& key : keys) all.push_back(&gets->emplace_back(key, *constraint));
  return apiCommonGet(all, table, {.shouldFlush = false, .isChangelog = isChangelog});
}

}  // namespace

int jsonGet(Arena* arena, Inode* table, std::span<const StringRef> keys,
            std::span<const StringRef> fields, bool isChangelog, std::vector<JsonRow>* rows) {
  // The default, no error and no record, is already the answer for a row that doesn't exist.
  rows->assign(keys.size(), {});
  // Below, gets[0] is used without a check, so there must be at least one key.
  if (keys.empty()) return 0;
  std::vector<JsonGet> gets;
  RowConstraint constraint;
  // Each try looks up the schema and assigns the fields to families anew. There is just one more
  // try; a second EAGAIN goes to the caller.
  int err = GetRows(table, keys, fields, isChangelog, &gets, &constraint);
  // The fields may have moved to other families, which are known by now.
  if (err == EAGAIN) err = GetRows(table, keys, fields, isChangelog, &gets, &constraint);
  if (err) {
    rows->assign(keys.size(), {.err = err});
    return err;
  }
  // Must happen even if decoding fails later: the documents refer to bytes in these arenas, and
  // the caller frees them through its own.
  HangBehind(arena, gets[0].getAllocator());
  for (size_t i = 0; i < gets.size(); ++i) {
    JsonRow& row = (*rows)[i];
    if (gets[i].parts.empty()) continue;
    // An error here concerns only this row. The call goes on with the others and returns 0, so
    // callers must look at each row's error.
    row.err = Decode(arena, table, keys[i], gets[i].parts, &row.record);
    if (row.err) printf("ERROR: %d during decoding @ %zu.\n", row.err, i);
  }
  return 0;
}

// After an error the record is null, as at the end of the scan, so only the return value tells
// them apart.
int jsonScanNext(Arena* arena, Inode* table, Scanner* scanner, JsonRecord** record) {
  *record = nullptr;
  ScannedRows rows;
  int err = scanner->Next(1, &rows);
  if (err) printf("Scanner failed to get a row - error = %d\n", err);
  if (err || rows.empty()) return err;
  const FetchedRow& row = rows[0];
  // The bytes are only valid until the scanner's next call.
  StringRef key, data;
  // The key and the families' bytes follow each other: with a key of 3 bytes and a row of 10, the
  // key is at 0 to 2 and the row at 3 to 12. Both are copied because the record and its document
  // refer to them.
  key.CopyMem({row.data, row.keyLength}, arena);
  data.CopyMem({row.data + row.keyLength, row.rowLength}, arena);
  const std::vector<PerCFRowCol> parts = PartsOf(data.data(), row.families);
  // An error that came with the row goes first, and its bytes aren't decoded then.
  err = row.err ? row.err : Decode(arena, table, key, parts, record);
  if (err) {
    printf("ERROR: Decode failed during scan of key %.*s\n", static_cast<int>(key.size()),
           key.data());
  }
  return err;
}

}  // namespace vexa::fs
