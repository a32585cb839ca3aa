// Gets and scans.
#include <algorithm>
#include <cerrno>

#include "tests/cluster/services/filters.h"
#include "tests/cluster/services/payload.h"
#include "tests/cluster/services/tables.h"
#include "tests/cluster/store/documents.h"

namespace vexa::cluster {
namespace {

// A reply that has this many bytes takes no more rows.
constexpr size_t kMostBytes = 4 << 20;

// What a reader wants of a family: nothing (false), all of it, or these columns or fields.
bool Wants(const fs::RowConstraint& constraint, int32_t family, const fs::Qualifier** columns) {
  *columns = nullptr;
  if (constraint.qualifiers().empty()) return true;
  for (const fs::Qualifier& one : constraint.qualifiers()) {
    if (one.family() != family) continue;
    if (!one.qualifiers().empty()) *columns = &one;
    return true;
  }
  return false;
}

Cells Choose(const Cells& cells, const fs::RowConstraint& constraint, const fs::Qualifier* wanted) {
  const int64_t from = constraint.has_mintimestamp() ? constraint.mintimestamp() : INT64_MIN;
  const int64_t end = constraint.has_maxtimestamp() ? constraint.maxtimestamp() : INT64_MAX;
  const size_t versions = std::max(1, constraint.maxversions());
  Cells chosen;
  const auto take = [&](const Cells::Columns::value_type& column) {
    std::vector<Cell> some;
    for (const Cell& cell : column.second) {
      if (cell.time >= from && cell.time < end && some.size() < versions) some.push_back(cell);
    }
    if (!some.empty()) chosen.columns().emplace(column.first, std::move(some));
  };
  if (!wanted) {
    for (const auto& column : cells.columns()) take(column);
    return chosen;
  }
  for (const std::string& name : wanted->qualifiers()) {
    const auto column = cells.columns().find(name);
    if (column != cells.columns().end()) take(*column);
  }
  return chosen;
}

// Whether a reader that names no columns gets the cells as they are.
bool IsWhole(const Cells& cells, const fs::RowConstraint& constraint) {
  const size_t versions = std::max(1, constraint.maxversions());
  return !constraint.has_mintimestamp() && !constraint.has_maxtimestamp() &&
         std::all_of(cells.columns().begin(), cells.columns().end(),
                     [=](const auto& column) { return column.second.size() <= versions; });
}

}  // namespace

int TableServer::AppendRow(const Schema& schema, const std::string& key, Row* row,
                           const fs::RowConstraint& constraint, fs::FilterMsg* filter, bool* last,
                           Values* values, std::string* payload) {
  if (int error = row->Settle(schema)) return error;
  const bool filtered = filter && filter->has_id();
  FilteredRow chosen = {key, schema, {}, row->documents()};
  const fs::Qualifier* columns;
  if (filtered) {
    for (const auto& [family, cells] : row->cells()) {
      if (!schema.Find(family) || !Wants(constraint, family, &columns)) continue;
      Cells some = Choose(cells, constraint, columns);
      if (!some.columns().empty()) chosen.cells[family] = std::move(some);
    }
    int error = 0;
    const bool passes = Passes(filter, &chosen, &error);
    if (last) *last = chosen.last;
    if (!passes || error != 0) return error;
  }

  // Records what was appended since `before` as belonging to the family.
  const auto add = [&](int32_t family, size_t before) {
    if (payload->size() == before) return;
    fs::FamilyValueIndex* const value = values->Add();
    value->set_id(family);
    value->set_length(static_cast<uint32_t>(payload->size() - before));
  };
  for (const auto& [family, cells] : filtered ? chosen.cells : row->cells()) {
    if (!schema.Find(family) || !Wants(constraint, family, &columns)) continue;
    const size_t before = payload->size();
    if (filtered || (!columns && IsWhole(cells, constraint))) {
      cells.AppendTo(payload);
    } else {
      Choose(cells, constraint, columns).AppendTo(payload);
    }
    add(family, before);
  }
  for (const auto& [family, document] : row->documents()) {
    if (!schema.Find(family) || !Wants(constraint, family, &columns)) continue;
    if (constraint.has_mintimestamp() && TimeOf(document) < constraint.mintimestamp()) continue;
    const size_t before = payload->size();
    if (columns) {
      const std::vector<std::string> fields(columns->qualifiers().begin(),
                                            columns->qualifiers().end());
      const DocVersion version = {document};
      if (int error =
              MergeDocuments({&version, 1}, fields, schema.attr.insertionorder(), payload)) {
        return error;
      }
    } else {
      *payload += document;
    }
    add(family, before);
  }
  return 0;
}

void TableServer::AnswerGet(const Target& target, const User& user, const fs::GetRequest& request,
                            const fs::RowConstraint* constraint, const fs::FilterMsg* filter,
                            fs::GetResponse* response, std::string* payload) {
  const size_t start = payload->size();
  Tablet& tablet = *target.tablet;
  fs::MutexLock lock(tablet.mutex);
  for (const fs::GetRequest::Row& wanted : request.keys()) {
    fs::GetResponse::Row* const told = response->add_rows();
    const size_t before = payload->size();
    told->set_offset(static_cast<uint32_t>(before - start));
    int status = statuses_.Next();
    if (status == 0 && !tablet.Holds(wanted.key())) status = ERANGE;
    const fs::RowConstraint& columns = constraint ? *constraint : wanted.constraint();
    if (status == 0 && !MayRead(user, *target.schema, columns)) status = EACCES;
    if (status == 0 && before - start > kMostBytes) status = EFBIG;
    const auto row = tablet.rows.find(wanted.key());
    if (status == 0 && row != tablet.rows.end()) {
      fs::FilterMsg state = filter ? *filter : wanted.filter();
      status = AppendRow(*target.schema, row->first, &row->second, columns, &state, nullptr,
                         told->mutable_values(), payload);
    }
    told->set_row_status(status);
    if (status != 0) {
      told->clear_values();
      payload->resize(before);
    }
  }
  response->set_respsz(static_cast<uint32_t>(payload->size() - start));
}

int TableServer::Get(const Call& call, const fs::GetRequest& request, fs::GetResponse* response,
                     Reply* reply) {
  Target target;
  if (const int error = Begin(request, response, &target)) return error;
  std::string payload;
  AnswerGet(target, User(request.creds()), request, nullptr, nullptr, response, &payload);
  AddPayload(WantsSealing(call, *target.table), std::move(payload),
             &fs::GetResponse::mutable_getkey, response, reply);
  return 0;
}

int TableServer::MultiGet(const Call& call, const fs::MultiTabletGetRequest& request,
                          fs::MultiTabletGetResponse* response, Reply* reply) {
  const User user(request.creds());
  std::string payload;
  bool sealed = false;
  for (const fs::GetRequest& one : request.requests()) {
    fs::GetResponse* const told = response->add_responses();
    Target target;
    int error = places_.Admit(call.server, one.tablet().cid(), false);
    if (error == 0) error = Find(one.tablet(), &target);
    if (error == 0 && target.schema->attr.bulkload()) error = EOPNOTSUPP;
    told->set_status(error);
    if (error != 0) continue;
    if (request.schemaversion() < target.schema->version) response->set_schemaversionold(true);
    sealed = sealed || WantsSealing(call, *target.table);
    AnswerGet(target, user, one, &request.constraint(), &request.filter(), told, &payload);
  }
  AddPayload(sealed, std::move(payload), &fs::MultiTabletGetResponse::mutable_multitabletgetkey,
             response, reply);
  return 0;
}

int TableServer::Scan(const Call& call, const fs::ScanRequest& request, fs::ScanResponse* response,
                      Reply* reply) {
  std::string payload;
  bool isSealed = false;
  const User user(request.creds());
  if (const int error = ScanRows(call, user, request, response, &payload, &isSealed)) return error;
  AddPayload(isSealed, std::move(payload), &fs::ScanResponse::mutable_scankey, response, reply);
  return 0;
}

int TableServer::ScanRows(const Call& call, const User& user, const fs::ScanRequest& request,
                          fs::ScanResponse* response, std::string* rows, bool* isSealed) {
  Target target;
  if (const int error = Begin(request, response, &target)) return error;
  if (!MayRead(user, *target.schema, request.constraint())) return EACCES;
  const size_t bytes = request.has_bufsz() ? request.bufsz() : 64 << 10;
  const int64_t most = request.has_maxrows() ? request.maxrows() : INT64_MAX;
  fs::FilterMsg filter = request.filter();
  fs::RowConstraint constraint = request.constraint();
  if (store_.feeds.takesLiberties) constraint.clear_qualifiers();
  const size_t begin = rows->size();
  *isSealed |= WantsSealing(call, *target.table);
  Tablet& tablet = *target.tablet;
  fs::MutexLock lock(tablet.mutex);
  if (tablet.gone) return ESTALE;
  if (!tablet.Holds(request.startkey())) return ERANGE;
  const std::string& end = request.endkey();
  auto row = tablet.rows.lower_bound(request.startkey());
  // Most replies fill up, and growing buffers would have to be copied.
  constexpr size_t kUsual = 64 << 10, kLargeRow = 32 << 10;
  if (begin == 0 && row != tablet.rows.end()) rows->reserve(std::min(bytes, kUsual) + kLargeRow);
  uint64_t seen = 0;
  bool last = false;
  for (; row != tablet.rows.end() && !last && (end.empty() || row->first < end); ++row, ++seen) {
    if (rows->size() - begin >= bytes || response->rows_size() >= most) break;
    fs::ScanRow* const told = response->add_rows();
    const size_t before = rows->size();
    *rows += row->first;
    told->set_keylength(static_cast<uint32_t>(row->first.size()));
    if (const int error = AppendRow(*target.schema, row->first, &row->second, constraint, &filter,
                                    &last, told->mutable_values(), rows)) {
      rows->resize(begin);
      return error;
    }
    if (!told->values().empty()) continue;
    response->mutable_rows()->RemoveLast();
    rows->resize(before);
  }
  if (last) {
    // No later row would pass.
  } else if (row != tablet.rows.end()) {
    if (end.empty() || row->first < end) response->set_nextkey(row->first);
  } else if (!tablet.end.empty() && (end.empty() || tablet.end < end)) {
    response->set_nextkey(tablet.end);
  }
  response->set_numrowsprocessed(seen);
  if (request.has_filter()) *response->mutable_filter() = filter;
  return 0;
}

}  // namespace vexa::cluster
