// Changes of single rows that depend on their content.
#include <algorithm>
#include <cerrno>
#include <cstring>

#include "tests/cluster/services/filters.h"
#include "tests/cluster/services/tables.h"
#include "tests/cluster/store/blocks.h"

namespace vexa::cluster {
namespace {

// Counters are stored as big-endian numbers. False for cells of another size.
bool ReadCounter(const Cell* cell, int64_t* value) {
  *value = 0;
  if (!cell) return true;
  const std::string_view bytes = cell->value.bytes;
  if (bytes.size() != sizeof *value) return false;
  uint64_t stored;
  memcpy(&stored, bytes.data(), sizeof stored);
  *value = static_cast<int64_t>(__builtin_bswap64(stored));
  return true;
}

std::string CounterBytes(int64_t value) {
  const uint64_t stored = __builtin_bswap64(static_cast<uint64_t>(value));
  return {reinterpret_cast<const char*>(&stored), sizeof stored};
}

// The newest cell of a column, if it has one.
const Cell* Newest(const Row& row, int32_t family, const std::string& column) {
  const auto cells = row.cells().find(family);
  if (cells == row.cells().end()) return nullptr;
  const auto found = cells->second.columns().find(column);
  return found == cells->second.columns().end() ? nullptr : &found->second.front();
}

}  // namespace

int TableServer::CheckAndPut(const Call&, const fs::CheckAndPutRequest& request,
                             fs::CheckAndPutResponse* response) {
  Target target;
  if (const int error = Begin(request, response, &target)) return error;
  const Piece bytes = Piece::Of(request.key() + request.putdata());
  fs::CompressedRow change;
  change.set_crc(request.putcrc());
  change.set_compressedkeylength(static_cast<uint32_t>(request.key().size()));
  change.set_isdelete(request.putisdelete());
  *change.mutable_families() = request.putfamilies();
  const User user(request.creds());
  if (const int error = Check(user, change, bytes.bytes, *target.schema)) return error;

  Tablet& tablet = *target.tablet;
  fs::MutexLock lock(tablet.mutex);
  if (tablet.gone) return ESTALE;
  if (!tablet.Holds(request.key())) return ERANGE;
  const auto row = tablet.rows.find(request.key());
  const Cell* cell = nullptr;
  if (row != tablet.rows.end()) {
    if (const int error = row->second.Settle(*target.schema)) return error;
    cell = Newest(row->second, request.family(), request.qualifier());
  }
  // Without a value, the condition is that the cell doesn't exist.
  const bool holds = !request.has_family() || (cell ? cell->value.bytes : "") == request.value();
  response->set_executedput(holds);
  if (holds) Apply(change, bytes, *target.schema, &tablet);
  return 0;
}

int TableServer::ChangeCells(const Target& target, const std::string& key,
                             const fs::RowConstraint& columns, int64_t* time,
                             const CellChange& change) {
  Tablet& tablet = *target.tablet;
  fs::MutexLock lock(tablet.mutex);
  if (tablet.gone) return ESTALE;
  if (!tablet.Holds(key)) return ERANGE;
  for (const fs::Qualifier& family : columns.qualifiers()) {
    if (!target.schema->Find(family.family())) return EINVAL;
  }
  const Stamp now = tablet.Now();
  *time = now.time;
  fs::CompressedRow written;
  written.set_compressedkeylength(static_cast<uint32_t>(key.size()));
  std::string bytes = key;
  Row& row = tablet.rows[key];
  if (const int error = row.Settle(*target.schema)) return error;
  int index = 0;
  for (const fs::Qualifier& family : columns.qualifiers()) {
    const fs::SchemaFamily& known = *target.schema->Find(family.family());
    Cells changed;
    for (const std::string& column : family.qualifiers()) {
      const Cell* const old = Newest(row, family.family(), column);
      Cell fresh;
      fresh.time = old ? std::max(old->time, *time) : *time;
      std::string value;
      if (!change(index++, old, &value)) continue;
      fresh.value = Piece::Of(std::move(value));
      changed.Put(column, fresh);
      Cells& cells = row.cells()[family.family()];
      cells.Put(column, std::move(fresh));
      cells.KeepVersions(std::max(1, known.maxversions()));
    }
    if (changed.columns().empty()) continue;
    const size_t before = bytes.size();
    changed.AppendTo(&bytes);
    fs::FamilyValueIndex* const part = written.add_families();
    part->set_id(family.family());
    part->set_length(static_cast<uint32_t>(bytes.size() - before));
  }
  target.table->changes.Add(written, bytes, now, *target.schema);
  if (row.empty()) tablet.rows.erase(key);
  return 0;
}

int TableServer::Increment(const Call&, const fs::IncrementRequest& request,
                           fs::IncrementResponse* response) {
  Target target;
  if (const int error = Begin(request, response, &target)) return error;
  int64_t time = 0;
  const int error =
      ChangeCells(target, request.key(), request.constraint(), &time,
                  [&](int index, const Cell* old, std::string* value) {
                    fs::IncrementResponse::Cell* const cell = response->add_cells();
                    int64_t counter;
                    if (index >= request.amount_size() || !ReadCounter(old, &counter)) {
                      cell->set_status(EINVAL);
                      return false;
                    }
                    counter = static_cast<int64_t>(static_cast<uint64_t>(counter) +
                                                   static_cast<uint64_t>(request.amount(index)));
                    cell->set_status(0);
                    cell->set_newvalue(counter);
                    *value = CounterBytes(counter);
                    return true;
                  });
  response->set_timestamp(time);
  return error;
}

int TableServer::Append(const Call&, const fs::AppendRequest& request,
                        fs::AppendResponse* response) {
  Target target;
  if (const int error = Begin(request, response, &target)) return error;
  int columns = 0;
  for (const fs::Qualifier& family : request.constraint().qualifiers()) {
    columns += family.qualifiers_size();
  }
  if (columns != request.values_size()) return EINVAL;
  int64_t time = 0;
  const int error = ChangeCells(target, request.key(), request.constraint(), &time,
                                [&](int index, const Cell* old, std::string* value) {
                                  if (old) *value = old->value.bytes;
                                  *value += request.values(index);
                                  if (request.needresults()) response->add_newvalues(*value);
                                  return true;
                                });
  response->set_timestamp(time);
  return error;
}

int TableServer::UpdateAndGet(const Call& call, const fs::UpdateAndGetRequest& request,
                              fs::UpdateAndGetResponse* response) {
  Target target;
  if (const int error = Begin(request, response, &target)) return error;
  Piece data;
  const fs::Key* const sealed = request.has_putencryptkey() ? &request.putencryptkey() : nullptr;
  if (const int error = Unseal(call, target, sealed, &data)) return error;
  const User user(request.creds());
  Tablet& tablet = *target.tablet;
  fs::MutexLock lock(tablet.mutex);
  if (tablet.gone) return ESTALE;
  for (const fs::UpdateAndGetRequest::RowWithCondition& wanted : request.rows()) {
    const int error = UpdateRow(user, wanted, *target.schema, &data, &tablet, response->add_rows());
    if (error != 0) return error;
  }
  return 0;
}

int TableServer::UpdateRow(const User& user,
                           const fs::UpdateAndGetRequest::RowWithCondition& wanted,
                           const Schema& schema, Piece* data, Tablet* tablet,
                           fs::UpdateAndGetResponse::Row* told) {
  const bool documents = schema.attr.json();
  std::vector<Piece> changes;
  for (fs::CompressedRow change : wanted.mutations()) {
    // A document's length and checksum include the condition after it.
    const size_t behind = documents ? wanted.filtermsglength() : 0;
    if (change.payloadlength() > data->bytes.size() || behind > change.payloadlength()) {
      return EINVAL;
    }
    const std::string_view all = data->bytes.substr(0, change.payloadlength());
    std::string_view own = all.substr(0, all.size() - behind);
    if (BlockSum(all, 0) != change.crc()) return EINVAL;
    data->bytes.remove_prefix(own.size());
    // When a document is deleted, its old content may follow, which isn't needed.
    if (documents && change.isdelete()) own = own.substr(0, change.compressedkeylength());
    change.set_crc(BlockSum(own, 0));
    if (const int error = Check(user, change, own, schema)) return error;
    if (!tablet->Holds(own.substr(0, change.compressedkeylength()))) return ERANGE;
    changes.push_back({data->owner, own});
  }
  if (changes.empty() || wanted.filtermsglength() > data->bytes.size()) return EINVAL;
  fs::FilterMsg filter;
  if (!filter.ParseFromArray(data->bytes.data(), static_cast<int>(wanted.filtermsglength()))) {
    return EINVAL;
  }
  data->bytes.remove_prefix(wanted.filtermsglength());

  const std::string key(changes[0].bytes.substr(0, wanted.mutations(0).compressedkeylength()));
  const auto found = tablet->rows.find(key);
  const bool exists = found != tablet->rows.end();
  bool holds = true;
  int error = 0;
  if (documents) {
    Row none;
    Row& row = exists ? found->second : none;
    if ((error = row.Settle(schema)) != 0) return error;
    // The condition sees only the wanted families. A row that has none of them has no key either.
    std::map<int32_t, std::string> read = row.documents();
    const auto& families = wanted.readconstraint().qualifiers();
    std::erase_if(read, [&](const auto& document) {
      return !families.empty() &&
             std::none_of(families.begin(), families.end(),
                          [&](const auto& one) { return one.family() == document.first; });
    });
    FilteredRow seen = {read.empty() ? std::string_view() : key, schema, {}, read};
    if (filter.has_id()) holds = Passes(&filter, &seen, &error);
    if (wanted.checkfornonexist()) holds = holds && read.empty();
  } else {
    // Depending on the request, the filter has to leave something of the checked columns, or
    // nothing.
    Values values;
    std::string ignored;
    if (exists) {
      error = AppendRow(schema, key, &found->second, wanted.checkconstraint(), &filter, nullptr,
                        &values, &ignored);
    }
    holds = values.empty() == wanted.checkfornonexist();
  }
  if (error != 0) return error;
  told->set_condition_status(holds != documents);
  told->set_update_status(0);
  for (int i = 0; holds && i < wanted.mutations_size(); ++i) {
    Apply(wanted.mutations(i), changes[static_cast<size_t>(i)], schema, tablet);
  }
  return 0;
}

}  // namespace vexa::cluster
