// Rows that programs get from the C table API.

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <map>
#include <mutex>
#include <string_view>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/operation.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"
#include "fs/common/tracepoint.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

using ColumnName = std::pair<std::string_view, std::string_view>;  // qualifier, family

// What an hb_result_t points to. Programs get pointers into this object and its row instead of
// copies, so all of them end with vdb_result_destroy. Members are destroyed from the last to the
// first: the index and the cells go before the row, and the row before the table.
struct VexaDBResultHandle {
  TableRef vdbInode;  // released last
  StringRef tableName;
  StringRef nsName;
  std::unique_ptr<VexaCResult> result;
  // Made when the program first asks for a cell.
  std::vector<hb_cell_t> cells;
  // Points into `cells`, which must not change any more once this is filled.
  std::vector<const hb_cell_t*> cellPointers;
  // For programs that search often. Once they have a cell, some search from several threads.
  std::atomic<int> numSearches = 0;
  // Lets one thread build `newest` while the others wait for it; afterwards the map is only read.
  std::once_flag hasNewest = {};
  std::map<ColumnName, const hb_cell_t*> newest = {};

  // The first call fills the list without a lock, so it has to be over before several threads use
  // the result.
  const std::vector<hb_cell_t>& Cells();
  // The first version of the column, or null.
  const hb_cell_t* Find(const ColumnName& name);
};

// Takes the const away only to suit the type of the cells' fields. Nothing here writes through the
// pointer.
byte_t* Bytes(const StringRef& text) {
  return reinterpret_cast<byte_t*>(const_cast<char*>(text.data()));
}

// The cells refer to the texts without copying them. Filling ends at the first cell that getCellAt
// refuses. A row without cells is simply looked at again on each call.
const std::vector<hb_cell_t>& VexaDBResultHandle::Cells() {
  if (!cells.empty()) return cells;
  cells.reserve(result->cells().size());
  VexaCCell cell;
  for (uint32_t i = 0; i < result->cells().size() && result->getCellAt(i, &cell) == 0; ++i) {
    cells.push_back({Bytes(cell.row), cell.row.size(), Bytes(cell.family), cell.family.size(),
                     Bytes(cell.qualifier), cell.qualifier.size(), Bytes(cell.value),
                     cell.value.size(), cell.ts, 0, nullptr});
  }
  return cells;
}

// The qualifier comes first, as in ColumnName. Both parts have the same type, so the compiler
// wouldn't notice if they were swapped.
ColumnName NameOf(const hb_cell_t& cell) {
  return {Ref(cell.qualifier, cell.qualifier_len).view(), Ref(cell.family, cell.family_len).view()};
}

// Searches 1 to 100 go through the list, which needs no further memory; the 101st builds the map.
// Both ways must give the same cell. With versions 9 and 5 of one column, in this order, the list
// search stops at 9, and try_emplace keeps 9 because it doesn't replace an entry.
const hb_cell_t* VexaDBResultHandle::Find(const ColumnName& name) {
  constexpr int kFewSearches = 100;
  const std::vector<hb_cell_t>& all = Cells();
  // The test and the increment are separate steps, so several threads may together do a few more
  // than 100 such searches. That does no harm, as the count only chooses the way to search.
  if (numSearches < kFewSearches) {
    ++numSearches;
    const auto found = std::find_if(all.begin(), all.end(),
                                    [&](const hb_cell_t& cell) { return NameOf(cell) == name; });
    return found == all.end() ? nullptr : &*found;
  }
  std::call_once(hasNewest, [&] {
    for (const hb_cell_t& cell : all) newest.try_emplace(NameOf(cell), &cell);
  });
  const auto found = newest.find(name);
  return found == newest.end() ? nullptr : found->second;
}

// Nothing checks the type: the handle must come from MakeResult and not be destroyed yet. Callers
// test for null first.
VexaDBResultHandle* ResultOf(hb_result_t result) {
  return static_cast<VexaDBResultHandle*>(result);
}

}  // namespace

// The schema is updated at most once; if a family is still unknown then, the error is returned.
// After an error `result` is left as it was, and the row is destroyed with its pointer.
int MakeResult(const TableRef& table, const StringRef& tableName, const StringRef& nsName,
               std::unique_ptr<VexaCResult> row, hb_result_t* result) {
  fs::Table& inode = Table::Of(*table->inode);
  SchemaRef schema;
  int err = GetSchema(&inode, &schema);
  if (!err) err = row->populateFamilyNames(schema);
  if (err == ENOMEM) {  // a family is newer than the schema
    err = inode.schema().UpdateSchema();
    // Fetched again because `schema` still refers to the one from before the update.
    if (!err) err = GetSchema(&inode, &schema);
    if (!err) err = row->populateFamilyNames(schema);
  }
  if (err) {
    TRACE(LibHdfsApi, ERROR, "Could not populateFamilyNames on table %s: err = %d",
          table->path.c_str(), err);
    return err;
  }
  *result = new VexaDBResultHandle{table, tableName, nsName, std::move(row), {}, {}};
  return 0;
}

}  // namespace vexa::db

using namespace vexa::db;

// Also ends every key, cell and array that the program got from this result. A null handle is an
// error, not a call without effect.
int32_t vexa::db::vdb_result_destroy(hb_result_t result) {
  if (const int err = FirstFault({{!result, "result handle is NULL"}})) return err;
  delete ResultOf(result);
  return 0;
}

int32_t vexa::db::vdb_result_get_key(hb_result_t result, const byte_t** key_ptr,
                                     size_t* key_length_ptr) {
  if (const int err = FirstFault({{!result, "result handle is NULL"},
                                  {!key_ptr, "row key pointer is NULL"},
                                  {!key_length_ptr, "row key len pointer is NULL"}})) {
    return err;
  }
  // No copy is made, so the program must not free the key.
  const StringRef& key = ResultOf(result)->result->rowKey();
  *key_ptr = Bytes(key);
  *key_length_ptr = key.size();
  return 0;
}

// Gives the name that MakeResult was called with. Programs should go by the length and not expect
// a zero byte at the end.
int32_t vexa::db::vdb_result_get_table(hb_result_t result, const char** table_ptr,
                                       size_t* table_length_ptr) {
  if (const int err = FirstFault({{!result, "result handle is NULL"},
                                  {!table_ptr, "table name pointer is NULL"},
                                  {!table_length_ptr, "table name len pointer is NULL"}})) {
    return err;
  }
  *table_ptr = ResultOf(result)->tableName.data();
  *table_length_ptr = ResultOf(result)->tableName.size();
  return 0;
}

int32_t vexa::db::vdb_result_get_namespace(hb_result_t result, const char** namespace_ptr,
                                           size_t* namespace_length_ptr) {
  if (const int err = FirstFault({{!result, "result handle is NULL"},
                                  {!namespace_ptr, "namespace pointer is NULL"},
                                  {!namespace_length_ptr, "namespace len pointer is NULL"}})) {
    return err;
  }
  *namespace_ptr = ResultOf(result)->nsName.data();
  *namespace_length_ptr = ResultOf(result)->nsName.size();
  return 0;
}

// Asks the row itself, so that a program which only wants the number doesn't cause the cells to be
// built.
int32_t vexa::db::vdb_result_get_cell_count(hb_result_t result, size_t* cell_count_ptr) {
  if (const int err = FirstFault(
          {{!result, "result handle is NULL"}, {!cell_count_ptr, "cell count pointer is NULL"}})) {
    return err;
  }
  *cell_count_ptr = ResultOf(result)->result->cells().size();
  return 0;
}

int32_t vexa::db::vdb_result_get_versionid(hb_result_t result, const char** id_ptr,
                                           size_t* id_length_ptr) {
  if (const int err = FirstFault({{!result, "result handle is NULL"},
                                  {!id_ptr, "versionId pointer is NULL"},
                                  {!id_length_ptr, "versionId length pointer is NULL"}})) {
    return err;
  }
  // An empty id is reported as null with length 0, and the call still succeeds.
  const std::string& id = ResultOf(result)->result->msiVersionId;
  *id_ptr = id.empty() ? nullptr : id.data();
  *id_length_ptr = id.size();
  return 0;
}

int32_t vexa::db::vdb_result_get_schemavn(hb_result_t result, uint64_t* schemavn) {
  if (const int err =
          FirstFault({{!result, "result handle is NULL"}, {!schemavn, "schemaVn ptr is NULL"}})) {
    return err;
  }
  *schemavn = ResultOf(result)->result->schemaVn;
  return 0;
}

// Gives only the first version of the column; the others can be reached by index or through the
// whole array. If there is none, *cell_ptr becomes null and the result is ENOENT.
int32_t vexa::db::vdb_result_get_cell(hb_result_t result, const byte_t* family, size_t family_len,
                                      const byte_t* qualifier, size_t qualifier_len,
                                      const hb_cell_t** cell_ptr) {
  if (const int err = FirstFault({{!result, "result handle is NULL"},
                                  {!family, "family name is NULL"},
                                  {!family_len, "family name len is 0"},
                                  {!qualifier, "qualifier is NULL"},
                                  {!qualifier_len, "qualifier name len is 0"},
                                  {!cell_ptr, "cell handle pointer is NULL"}})) {
    return err;
  }
  *cell_ptr = ResultOf(result)->Find(
      {Ref(qualifier, qualifier_len).view(), Ref(family, family_len).view()});
  return *cell_ptr ? 0 : ENOENT;
}

int32_t vexa::db::vdb_result_get_cell_at(hb_result_t result, size_t index,
                                         const hb_cell_t** cell_ptr) {
  if (const int err = FirstFault(
          {{!result, "result handle is NULL"}, {!cell_ptr, "cell handle pointer is NULL"}})) {
    return err;
  }
  const std::vector<hb_cell_t>& cells = ResultOf(result)->Cells();
  // With 3 cells, indexes 0 to 2 are valid and 3 gives ERANGE. Then *cell_ptr keeps its old value,
  // unlike in vdb_result_get_cell, which sets it to null.
  if (index >= cells.size()) return ERANGE;
  *cell_ptr = &cells[index];
  return 0;
}

int32_t vexa::db::vdb_result_get_cells(hb_result_t result, const hb_cell_t*** cells_ptr,
                                       size_t* num_cells_ptr) {
  if (const int err = FirstFault({{!result, "result handle is NULL"},
                                  {!cells_ptr, "cells pointer is NULL"},
                                  {!num_cells_ptr, "number of cells pointer is NULL"}})) {
    return err;
  }
  std::vector<const hb_cell_t*>& pointers = ResultOf(result)->cellPointers;
  // Filled once, so later calls return the same array. Without cells it stays empty and this is
  // repeated, but the reserved space remains and so does its address.
  if (pointers.empty()) {
    pointers.reserve(ResultOf(result)->Cells().size() + 1);  // never null, even without cells
    for (const hb_cell_t& cell : ResultOf(result)->Cells()) pointers.push_back(&cell);
  }
  *cells_ptr = pointers.data();
  *num_cells_ptr = pointers.size();
  return 0;
}

VEXA_PUBLIC(result_destroy)
VEXA_PUBLIC(result_get_key)
VEXA_PUBLIC(result_get_table)
VEXA_PUBLIC(result_get_namespace)
VEXA_PUBLIC(result_get_cell_count)
VEXA_PUBLIC(result_get_cell)
VEXA_PUBLIC(result_get_cell_at)
VEXA_PUBLIC(result_get_cells)
