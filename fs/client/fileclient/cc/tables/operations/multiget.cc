/*
 * Reads rows with requests that cover several tablets of one server, and leaves what fails to
 * GetByTablet. The calling thread first sorts the keys into requests by server, constraint and
 * filter; then the requests are sent in parallel, each noting failures only in its own op. Errors
 * of this first pass don't become the call's error, because the rows are read again. Both passes
 * share a GetCall, so rows that have arrived stay, and End finishes them together.
 */
#include <algorithm>
#include <cerrno>
#include <map>
#include <memory>
#include <tuple>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/dbclient/getrpc.h"
#include "fs/client/fileclient/cc/tables/operations/get.h"
#include "fs/client/fileclient/cc/tables/operations/getcall.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/stats.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// The keys of one tablet inside a request.
struct SingleGetForMultiTabletOp {
  TabletRef tablet;
  std::vector<uint32_t> gets;  // indexes in the caller's list
};

// The parts, the request's entries and the reply's responses and payloads correspond by index, so
// a part and its entry have to be added together.
struct MultiTabletGetOp {
  MultiTabletGetRequest request;
  std::vector<SingleGetForMultiTabletOp> parts;  // in the order of the request
  size_t totalRows = 0;
  RpcBinding* server = nullptr;
  std::vector<uint32_t> failed;  // have to be read with GetByTablet
};

class MultiTabletGet {
 public:
  explicit MultiTabletGet(GetCall* call) : call_(call) {}

  // Returns the ones that it couldn't read, in order.
  std::vector<uint32_t> Run();

 private:
  // All keys of a request have the same constraint and filter.
  using Bindings = const std::vector<RpcBinding*>*;
  using GroupKey = std::tuple<Bindings, std::string, std::string>;
  struct Group {
    MultiTabletGetOp* op = nullptr;  // the request to which keys are added
    uint32_t turn = 0;               // so that a server's requests use its connections in turn
  };

  int Add(uint32_t get);
  int Open(const GroupKey& key, Group* group);
  void Send(MultiTabletGetOp* op);
  bool TakeRows(const SingleGetForMultiTabletOp& part, const GetResponse& response,
                const iovec& payload, Arena* arena, std::vector<uint32_t>* failed);

  GetCall* const call_;
  // Held by pointer, so that the ops which groups_ refers to stay in place while this grows.
  std::vector<std::unique_ptr<MultiTabletGetOp>> ops_;
  std::map<GroupKey, Group> groups_;
  TabletRef tablet_;             // of the last key
  Bindings bindings_ = nullptr;  // the connections to its server
};

// Adds one key to a request for its server. After an error the key is in none, and Run lists it as
// failed. Successive keys in the same tablet share one lookup, so a sorted list is cheapest.
int MultiTabletGet::Add(uint32_t i) {
  ApiCommonGet* const get = call_->gets[i];
  const StringRef key = get->getKey();
  if (!tablet_ || !tablet_->Holds(key)) {
    TabletRef tablet;
    if (const int err = call_->table.tablets().GetTabletEntry(key, &tablet)) return err;
    int err = 0;
    bindings_ = call_->inode->client()->cidCache().GetAllBindings(tablet->fid_.cid, true, &err);
    // Without connections this becomes null, so the next key is looked up again rather than
    // matched to a tablet that has none.
    tablet_ = bindings_ ? std::move(tablet) : nullptr;
    if (!bindings_) return err;
  }

  RowConstraint constraint;
  if (ApiCommonRowConstraint* const wanted = get->getRowConstraint()) {
    wanted->encodeRowConstraintMsg(&constraint, call_->schema->json, false);
  }
  const FilterMsg* const filter = get->getFilterMsg();
  // Serialized, so that constraints and filters can be compared as strings. Two keys on one server
  // with different filters get two requests.
  GroupKey groupKey(bindings_, constraint.SerializeAsString(),
                    filter ? filter->SerializeAsString() : "");
  Group& group = groups_[groupKey];
  constexpr size_t kMaxKeys = 100;
  // The 101st key of a group opens another request; the full one stays in ops_ until it is sent.
  if (!group.op || group.op->totalRows == kMaxKeys) {
    if (const int err = Open(groupKey, &group)) return err;
    if (filter) *group.op->request.mutable_filter() = *filter;
    *group.op->request.mutable_constraint() = std::move(constraint);
  }

  MultiTabletGetOp& op = *group.op;
  // Looks only at the last part, so keys of tablets A, B, A make three parts.
  if (op.parts.empty() || op.parts.back().tablet != tablet_) {
    op.parts.push_back({.tablet = tablet_, .gets = {}});
    tablet_->fid_.CopyTo(op.request.add_requests()->mutable_tablet());
  }
  op.parts.back().gets.push_back(i);
  GetRequest& request = *op.request.mutable_requests(op.request.requests_size() - 1);
  request.add_keys()->set_key(key.data(), key.size());
  ++op.totalRows;
  return 0;
}

// Starts a request for the group. If there are no credentials, the op is removed again, so that no
// request without keys is sent, and the group is unchanged.
int MultiTabletGet::Open(const GroupKey& key, Group* group) {
  MultiTabletGetOp& op = *ops_.emplace_back(std::make_unique<MultiTabletGetOp>());
  if (const int err = call_->inode->client()->AddCredentials(op.request.mutable_creds())) {
    ops_.pop_back();
    return err;
  }
  op.request.set_schemaversion(call_->table.schema().version());
  const auto& bindings = *std::get<Bindings>(key);
  // With 3 connections, a cid of 7 and turns 0, 1 and 2, this picks connections 1, 2 and 0.
  op.server = bindings[(tablet_->fid_.cid + group->turn++) % bindings.size()];
  group->op = &op;
  return 0;
}

// Returns nothing, because keys that couldn't be read go to op->failed. If 3 parts get 2 payloads,
// the keys of the third are added there.
void MultiTabletGet::Send(MultiTabletGetOp* op) {
  auto* const reply = call_->NewReply<MultiTabletGetResponse>();
  Arena* const arena = call_->NewArena();
  ++clientStats.load()->mtgaalloc;
  std::vector<iovec> payloads;
  const int err =
      DBMultiTabletGetRPC(call_->inode, op->request, reply, &payloads, arena, op->server);
  if (reply->schemaversionold()) call_->MarkSchemaOld();
  if (err && err != ENOSYS) {  // older servers don't support it
    TRACE(ApiCommon, ERROR, "Error in DBMultiTabletGetRPC for table %s error: %s (%d)",
          call_->inode->name()->c_str(), STRERROR(err), err);
  }
  for (size_t i = 0; i < op->parts.size(); ++i) {
    const SingleGetForMultiTabletOp& part = op->parts[i];
    // Responses may be missing; then these keys have to be read again.
    if (i >= payloads.size() ||
        !TakeRows(part, reply->responses(static_cast<int>(i)), payloads[i], arena, &op->failed)) {
      op->failed.insert(op->failed.end(), part.gets.begin(), part.gets.end());
    }
  }
}

// False means that no row has been delivered or listed, so the caller can list the whole part
// without duplicates. True means that refused rows are already in `failed` and the others are
// delivered. For gets {3, 4, 7} with a status only on the second, `failed` gets 4.
bool MultiTabletGet::TakeRows(const SingleGetForMultiTabletOp& part, const GetResponse& response,
                              const iovec& payload, Arena* arena, std::vector<uint32_t>* failed) {
  const auto numRows = static_cast<size_t>(response.rows_size());
  if (response.status() == ESTALE || response.status() == ERANGE) {
    call_->table.tablets().InvalidateTabletEntry(*part.tablet);
    return false;
  }
  if (response.status() || numRows != part.gets.size()) {
    TRACE(ApiCommon, ERROR,
          "Response size from server for table %s. Req %zu rows, Rcvd %zu responses status %d",
          call_->inode->name()->c_str(), part.gets.size(), numRows, response.status());
    return false;
  }
  clientStats.load()->multitabletgetnumrows += static_cast<uint32_t>(numRows);
  bool isSplit = false;
  ParsedRow work;
  for (size_t i = 0; i < numRows; ++i) {
    const GetResponse_Row& row = response.rows(static_cast<int>(i));
    if (row.row_status() == 0) {
      call_->SetRow(part.gets[i], row, payload, arena, &work);
    } else {
      failed->push_back(part.gets[i]);
      isSplit |= row.row_status() == ERANGE;
    }
  }
  if (isSplit) call_->table.tablets().InvalidateTabletEntry(*part.tablet);
  return true;
}

std::vector<uint32_t> MultiTabletGet::Run() {
  std::vector<uint32_t> failed;
  int lastErr = 0;
  for (uint32_t i = 0; i < call_->gets.size(); ++i) {
    if (const int err = Add(i)) {
      lastErr = err;
      failed.push_back(i);
    }
  }
  if (lastErr) {
    TRACE(ApiCommon, ERROR, "Error fetching tablet entry, %s (%d), for %zu rows of table %s",
          STRERROR(lastErr), lastErr, failed.size(), call_->inode->name()->c_str());
  }
  AllAtOnce(&ops_, [this](const auto& op) { Send(op.get()); });
  for (const auto& op : ops_) {
    failed.insert(failed.end(), op->failed.begin(), op->failed.end());
  }
  // GetByTablet joins only successive keys in a request, so failures {7, 8} and {2, 3} of two ops
  // are put back in the caller's order: 2, 3, 7, 8.
  std::sort(failed.begin(), failed.end());
  return failed;
}

}  // namespace

int apiCommonMultiTabletGet(const std::vector<ApiCommonGet*>& gets, Inode* table, bool shouldFlush,
                            bool* isOfRow) {
  if (gets.empty()) return 0;
  GetCall call(gets, table);
  int err = call.Begin();
  if (err == 0) {
    if (shouldFlush) call.FlushPuts();
    std::vector<uint32_t> failed = MultiTabletGet(&call).Run();
    TRACE(ApiCommon, DEBUG, "Invoking apiCommonGet for %zu rows", failed.size());
    if (!failed.empty()) err = GetByTablet(&call, std::move(failed), false);
  }
  return call.End(err, isOfRow);
}

}  // namespace vexa::fs
