/*
 * Reads rows by key with requests that each go to one tablet. The indexes are first grouped into
 * ops, which are then sent in parallel; a thread finishes its op together with the rows left over
 * from it, such as those that didn't fit or have to be asked for again. Rows go straight to the
 * GetCall, which the requests share along with one error that stops them. The GetCall needs its
 * schema before anything is sent, and its End delivers or drops the results.
 */
#include "fs/client/fileclient/cc/tables/operations/get.h"

#include <algorithm>
#include <cerrno>
#include <map>
#include <numeric>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/allatonce.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/tablet_moves.h"
#include "fs/client/fileclient/cc/tables/dbclient/getrpc.h"
#include "fs/client/fileclient/cc/tables/operations/getcall.h"
#include "fs/common/clock.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/stats.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/rpc/rpcheader.h"

namespace vexa::fs {
namespace {

// Rows for one request.
struct BatchedGetOp {
  std::vector<uint32_t> gets;  // indexes in the caller's list
  TabletRef tablet;
  TabletTries tries = {};
};

class BatchedGet {
 public:
  BatchedGet(GetCall* call, bool isChangelog) : call_(call), isChangelog_(isChangelog) {}

  int Run(std::vector<uint32_t> gets);

 private:
  // Looks up their tablets, and adds a request for each run of rows in the same tablet.
  int Group(const std::vector<uint32_t>& gets, const TabletTries& tries,
            std::vector<BatchedGetOp>* ops);
  int Finish(BatchedGetOp op);
  // Adds rows that have to be requested again to `todo`.
  int Send(BatchedGetOp op, std::vector<BatchedGetOp>* todo);
  int TakeRows(const BatchedGetOp& op, const GetResponse& reply, const iovec& payload, Arena* arena,
               std::vector<BatchedGetOp>* todo);
  int Again(BatchedGetOp op, TabletVerdict verdict, std::vector<BatchedGetOp>* todo);
  // Moves rows for which there is no room to `todo`.
  int FillRequest(BatchedGetOp* op, GetRequest* request, std::vector<BatchedGetOp>* todo);
  // Asked each time, because the caller may run out of time meanwhile.
  bool IsHard() const { return call_->inode->client()->mountMode().IsHard(); }

  GetCall* const call_;
  const bool isChangelog_;
  // Once set, ops that haven't started are skipped and the others stop after their current
  // request. If several fail, the last one to store its error wins.
  std::atomic<int> error_{0};
};

// Compares each key only with the latest op, so keys of tablets A, B, A give three ops, while 250
// neighbours in one tablet give ops of 100, 100 and 50. Appends to `ops`; after an error, the ops
// added so far stay there.
int BatchedGet::Group(const std::vector<uint32_t>& gets, const TabletTries& tries,
                      std::vector<BatchedGetOp>* ops) {
  constexpr size_t kMaxKeys = 100;
  BatchedGetOp* op = nullptr;
  for (const uint32_t get : gets) {
    const StringRef key = call_->gets[get]->getKey();
    if (!op || op->gets.size() == kMaxKeys || !op->tablet->Holds(key)) {
      TabletRef tablet;
      if (const int err = call_->table.tablets().GetTabletEntry(key, &tablet)) return err;
      // Has to be set anew with each op, because growth of the vector moves the earlier ones.
      op =
          &ops->emplace_back(BatchedGetOp{.gets = {}, .tablet = std::move(tablet), .tries = tries});
      op->gets.reserve(std::min(kMaxKeys, gets.size()));
    }
    op->gets.push_back(get);
  }
  return 0;
}

int BatchedGet::Run(std::vector<uint32_t> gets) {
  std::vector<BatchedGetOp> ops;
  if (const int err = Group(gets, {}, &ops)) return err;
  AllAtOnce(&ops, [this](BatchedGetOp& op) {
    const int err = error_ ? 0 : Finish(std::move(op));
    if (err) error_ = err;
  });
  return error_;
}

int BatchedGet::Finish(BatchedGetOp op) {
  std::vector<BatchedGetOp> todo;
  int err = Send(std::move(op), &todo);
  while (err == 0 && !todo.empty() && error_ == 0) {
    BatchedGetOp next = std::move(todo.back());
    todo.pop_back();
    err = Send(std::move(next), &todo);
  }
  return err;
}

int BatchedGet::FillRequest(BatchedGetOp* op, GetRequest* request,
                            std::vector<BatchedGetOp>* todo) {
  constexpr size_t kMostBytes = MaxMsgLenExtended / 2;  // credentials need some, too
  request->set_schemaversion(call_->table.schema().version());
  if (isChangelog_) request->set_isreplop(true);
  request->mutable_keys()->Reserve(static_cast<int>(op->gets.size()));
  size_t bytes = 0;
  for (auto next = op->gets.begin(); next != op->gets.end(); ++next) {
    ApiCommonGet* const get = call_->gets[*next];
    GetRequest_Row* const row = request->add_keys();
    const StringRef key = get->getKey();
    row->set_key(key.data(), key.size());
    if (ApiCommonRowConstraint* const constraint = get->getRowConstraint()) {
      constraint->encodeRowConstraintMsg(row->mutable_constraint(), call_->schema->json,
                                         call_->schema->ondrel);
    }
    if (const FilterMsg* const filter = get->getFilterMsg()) *row->mutable_filter() = *filter;
    // Measured after the constraint and filter are set, since they count, too.
    bytes += row->ByteSizeLong();
    if (bytes > kMostBytes && next != op->gets.begin()) {
      request->mutable_keys()->RemoveLast();
      todo->push_back({{next, op->gets.end()}, op->tablet, op->tries});
      op->gets.erase(next, op->gets.end());
      break;
    }
  }
  return call_->inode->client()->AddCredentials(request->mutable_creds());
}

int BatchedGet::Send(BatchedGetOp op, std::vector<BatchedGetOp>* todo) {
  GetRequest request;
  if (const int err = FillRequest(&op, &request, todo)) return err;
  // The call owns the reply and the arena, because it may keep pointers to their rows until End.
  auto* const reply = call_->NewReply<GetResponse>();
  Arena* const arena = call_->NewArena();
  ++clientStats.load()->stgaalloc;
  iovec payload;
  const Fid& tablet = op.tablet->fid_;
  const int err = call_->inode->client()->cidCache().WatchGet(
      tablet.cid, [&] { return DBGetRPC(call_->inode, tablet, &request, reply, &payload, arena); });
  // Looked at before the error, so that a failed request can also ask for a newer schema.
  if (reply->schemaversionold()) call_->MarkSchemaOld();
  if (err == 0) return TakeRows(op, *reply, payload, arena, todo);

  const TabletVerdict verdict = JudgeTabletReply(err, IsHard(), clk::MonoMs(), &op.tries);
  if (verdict.step == TabletStep::kDone) {
    const std::string table = *call_->inode->name();
    if (err == EOPNOTSUPP) {
      TRACE(ApiCommon, ERROR,
            "Cannot perform get operation since the bulkload attribute is set on the table %s",
            table.c_str());
    } else {
      TRACE(ApiCommon, ERROR, "Error in DBGetRPC for table %s, error: %s(%d)", table.c_str(),
            STRERROR(err), err);
    }
  }
  return Again(std::move(op), verdict, todo);
}

// Rows match the op's gets by position. For gets {4, 5, 9} with statuses 0, EINVAL, 0, the rows of
// 4 and 9 are delivered and 5 goes to `failed`. Each status then gets one verdict for all its
// rows, and the first final one ends the loop.
int BatchedGet::TakeRows(const BatchedGetOp& op, const GetResponse& reply, const iovec& payload,
                         Arena* arena, std::vector<BatchedGetOp>* todo) {
  const auto numRows = static_cast<size_t>(reply.rows_size());
  if (numRows != op.gets.size()) {
    TRACE(ApiCommon, ERROR,
          "Invalid response size from server for table %s. Requested %zu rows, but received %zu "
          "responses",
          call_->inode->name()->c_str(), op.gets.size(), numRows);
    return EBADMSG;
  }
  clientStats.load()->getnumrows += static_cast<uint32_t>(numRows);

  std::map<int, std::vector<uint32_t>> failed;  // by status
  bool someCame = false;
  ParsedRow work;
  for (size_t i = 0; i < numRows; ++i) {
    const GetResponse_Row& row = reply.rows(static_cast<int>(i));
    if (row.row_status()) {
      failed[row.row_status()].push_back(op.gets[i]);
    } else {
      call_->SetRow(op.gets[i], row, payload, arena, &work);
      someCame = true;
    }
  }
  for (auto& [status, gets] : failed) {
    BatchedGetOp part{.gets = std::move(gets), .tablet = op.tablet};
    // Pauses grow only while no rows arrive.
    if (!someCame) part.tries = op.tries;
    // If 40 of 100 rows have EFBIG, this verdict stands, and a smaller request may still succeed.
    // If a request for just those 40 fails the same way for all, the next check gives up.
    TabletVerdict verdict = JudgeRowStatus(status, IsHard(), clk::MonoMs(), &part.tries);
    // If all rows of a request were too large, sending it again won't help.
    if (status == EFBIG && part.gets.size() == numRows) verdict.step = TabletStep::kDone;
    if (verdict.step == TabletStep::kDone) {
      char key[128];
      TRACE(ApiCommon, ERROR, "get op failed for table %s with error on key = %s, status = %d",
            call_->inode->name()->c_str(),
            DumpPrintableString(call_->gets[part.gets[0]]->getKey().view(), key, sizeof(key)),
            status);
      // The documents' columns may have changed meanwhile, so the caller has to start again.
      if (status == EINVAL && call_->schema->json) return EAGAIN;
      // Lets End report that the error is a row's status. The EAGAIN above skips this, as it isn't
      // what the server said.
      call_->RowRefused(status);
      return status;
    }
    if (const int err = Again(std::move(part), verdict, todo)) return err;
  }
  return 0;
}

// Gives up with the verdict's error, queues the op for the same tablet, or groups its rows by a
// new lookup, which may spread them over several tablets. `op` must have at least one row, since
// its first key stands for all in the cache check.
int BatchedGet::Again(BatchedGetOp op, TabletVerdict verdict, std::vector<BatchedGetOp>* todo) {
  if (verdict.step == TabletStep::kDone) return verdict.error;
  if (verdict.step == TabletStep::kLookUp) {
    TabletCache& tablets = call_->table.tablets();
    const TabletRef known = tablets.Find(call_->gets[op.gets[0]]->getKey());
    if (known && known->fid_ != op.tablet->fid_) {
      verdict.delayMs = 0;  // another request has found the new tablet
    } else {
      tablets.InvalidateTabletEntry(*op.tablet);
    }
  }
  if (verdict.delayMs > 0) clk::SleepMs(verdict.delayMs);
  if (verdict.step == TabletStep::kSend) {
    todo->push_back(std::move(op));
    return 0;
  }
  const size_t first = todo->size();
  if (const int err = Group(op.gets, op.tries, todo)) return err;
  // Whether to give up can depend on the tablet that the lookup found, so this comes after Group.
  // An error ends Finish, and the ops just added are never sent.
  return verdict.IsFinal(op.tablet->fid_, (*todo)[first].tablet->fid_) ? verdict.error : 0;
}

}  // namespace

int GetByTablet(GetCall* call, std::vector<uint32_t> gets, bool isChangelog) {
  return BatchedGet(call, isChangelog).Run(std::move(gets));
}

// An empty list returns early because End needs a first get. End runs even if Begin has failed, so
// that the gets drop their results.
int apiCommonGet(const std::vector<ApiCommonGet*>& gets, Inode* table, const GetOptions& options,
                 bool* isOfRow) {
  if (gets.empty()) return 0;
  GetCall call(gets, table);
  int err = call.Begin();
  if (err == 0) {
    if (options.shouldFlush) call.FlushPuts();
    std::vector<uint32_t> all(gets.size());
    std::iota(all.begin(), all.end(), 0u);
    err = GetByTablet(&call, std::move(all), options.isChangelog);
  }
  return call.End(err, isOfRow);
}

}  // namespace vexa::fs
