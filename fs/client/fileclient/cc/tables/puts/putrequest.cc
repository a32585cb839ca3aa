/*
 * Sends a buffer's rows to the servers of their tablets, and repeats what didn't arrive until
 * nothing is left or an error ends it. Run encodes the rows once with Prepare and then works off a
 * queue of operations: Route finds the tablet, Send makes the request, and TakeReply and Again
 * queue the rows that must go once more. An operation names its rows by their index in the sorted
 * buffer, in ascending order; offsets_, allRows_ and responses_ use the same index. If the next
 * operation isn't due, Run returns the pause and continues from the sender's state when it is
 * called again.
 */
#include "fs/client/fileclient/cc/tables/puts/putrequest.h"

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <numeric>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/client/fileclient/cc/tables/dbclient/put.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/error_string.h"
#include "fs/client/fileclient/cc/tables/puts/tableputs.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// ---- The rules

PutReplyVerdict JudgePutReply(std::span<const BufferedRow> rows, std::span<const uint32_t> sent,
                              const PutResponse& reply) {
  PutReplyVerdict verdict;
  const size_t count = sent.size();
  if (static_cast<size_t>(reply.row_status_size()) != count) {
    verdict.err = -EINVAL;  // negative: nothing is known of any row
    return verdict;
  }
  if (reply.msiresponses_size() > 0 && static_cast<size_t>(reply.msiresponses_size()) != count) {
    verdict.err = EPROTO;
    return verdict;
  }
  const auto status = [&reply](size_t i) { return reply.row_status(static_cast<int>(i)); };
  size_t end = 0;
  // Rows are sent in key order, so those with the same key are neighbours. They are judged as a
  // group, because a later put of a key must not be overtaken by an earlier one that is repeated.
  for (size_t first = 0; first < count; first = end) {
    const StringRef& key = rows[sent[first]].key;
    std::vector<uint32_t>* where = nullptr;
    size_t firstFailed = count;
    for (end = first; end < count && rows[sent[end]].key.equals(key); ++end) {
      switch (const int err = status(end)) {
        case 0:
          continue;
        // Decides for the whole group, even if another of its rows has EAGAIN.
        case ERANGE:
          where = &verdict.moved;
          break;
        case EAGAIN:
        case ENODEV:  // the tablet's container isn't on that server
          if (!where) where = &verdict.again;
          verdict.againStatus = err;
          break;
        default:
          // One refused row ends everything, including rows that could have been repeated.
          // rowStatus keeps the server's value for the trace, since callers see only EACCES or
          // EINVAL.
          return {.err = err == EACCES ? err : EINVAL, .rowStatus = err};
      }
      firstFailed = std::min(firstFailed, end);
    }
    for (size_t i = firstFailed; i < end; ++i) {
      // With the statuses 0, EAGAIN, 0 for one key, the first row is finished and the other two go
      // again, so that the third is still applied last. If the third makes a version ID, it is
      // left out, because the server would create another one.
      if (status(i) != 0 || !rows[sent[i]].makesVersionId) where->push_back(sent[i]);
    }
  }
  return verdict;
}

// ---- The request

// A message with many rows is many small allocations. Each thread keeps one for its next buffer.
static thread_local std::unique_ptr<PutRequest> spareRequest;

static std::unique_ptr<PutRequest> TakeRequest() {
  return spareRequest ? std::move(spareRequest) : std::make_unique<PutRequest>();
}

static void GiveRequestBack(std::unique_ptr<PutRequest> request) {
  constexpr int kMostRows = 2048;
  // Clear keeps the memory of the rows for reuse. Without the limit, one huge buffer would tie up
  // that memory for as long as the thread lives.
  if (!request || spareRequest || request->compressedrows_size() > kMostRows) return;
  request->Clear();
  spareRequest = std::move(request);
}

PutSender::PutSender(DbClntPutBuffer* buffer)
    : buffer_(buffer),
      table_(Table::Of(*buffer->inode)),
      isHard_(buffer->inode->client()->mountMode().IsHard()),
      beganMs_(clk::MonoMs()) {}

PutSender::~PutSender() = default;

// The index is that of the sorted rows, so it means the right row only after Prepare.
const MSIPutResponse* PutSender::response(size_t row) const {
  return row < responses_.size() && responses_[row].has_versionid() ? &responses_[row] : nullptr;
}

int PutSender::Prepare() {
  std::vector<BufferedRow>& rows = buffer_->rows;
  // Stable, so that puts of the same key are sent in the order in which they were added.
  // JudgePutReply and Route also rely on the sorting.
  std::stable_sort(rows.begin(), rows.end(),
                   [](const BufferedRow& a, const BufferedRow& b) { return a.key.lt(b.key); });
  RowWriter writer(IovBuffer::CopyBytesToIovBuffer, &pages_, buffer_->isJson);
  allRows_ = TakeRequest();
  bool isReplOp = false;
  offsets_.reserve(rows.size() + 1);
  for (const BufferedRow& row : rows) {
    // Row i reaches from offsets_[i] up to offsets_[i + 1]; the offset added after the loop ends
    // the last row.
    offsets_.push_back(pages_.bytesCopied());
    CompressedRow* const described = allRows_->add_compressedrows();
    int err;
    // The description is copied first: AddEncodedRow checks the lengths in it, and may set the
    // checksum in the copy.
    if (const ARow* const encoded = row.encoded) {
      *described = *encoded->crow;
      err = pages_.AddEncodedRow({encoded->putVec, static_cast<size_t>(encoded->numPutVec)},
                                 described);
    } else {
      err = pages_.AddRow(row.put, &writer, described);
    }
    if (err) {
      TRACE(Client, ERROR, "Failed to prepare put request for table %s, error %d",
            buffer_->inode->name()->c_str(), err);
      return err;
    }
    row.put->AddMSIActionToCompressedRow(described);
    isReplOp |= row.encoded || row.put->isPrivilegedOp;
    // Stays empty if no row makes a version ID, and TakeReply then ignores such responses.
    if (row.makesVersionId) responses_.resize(rows.size());
  }
  offsets_.push_back(pages_.bytesCopied());
  *allRows_->mutable_creds() = *buffer_->creds;
  // The flag belongs to the request, so a single such row sets it for all.
  if (isReplOp) allRows_->set_isreplop(true);

  // The tablet may still be null; Route then looks it up.
  BatchedPutOp op{.rows = std::vector<uint32_t>(rows.size()), .tablet = buffer_->tablet};
  std::iota(op.rows.begin(), op.rows.end(), 0u);
  ops_.push_back(std::move(op));
  return 0;
}

PutRequest* PutSender::RequestFor(const BatchedPutOp& op, std::vector<iovec>* iov) {
  for (size_t i = 0; i < op.rows.size();) {
    const size_t first = op.rows[i];
    size_t end = first;
    // Neighbouring rows are mapped as one range: the rows 0, 1, 2, 5, 6 give offsets_[0] to
    // offsets_[3] and offsets_[5] to offsets_[7].
    for (; i < op.rows.size() && op.rows[i] == end; ++i) ++end;
    pages_.Map(offsets_[first], offsets_[end], iov);
  }
  PutRequest* request = allRows_.get();
  // No row is twice in an operation, so equal counts mean that it has all of them and the full
  // message can be used.
  if (op.rows.size() < buffer_->rows.size()) {
    if (!someRows_) someRows_ = std::make_unique<PutRequest>();
    request = someRows_.get();
    request->Clear();
    *request->mutable_creds() = allRows_->creds();
    if (allRows_->isreplop()) request->set_isreplop(true);
    for (const uint32_t row : op.rows) {
      *request->add_compressedrows() = allRows_->compressedrows(static_cast<int>(row));
    }
  }
  // Set for each attempt, because the table's schema may have changed since the last one.
  request->set_schemaversion(table_.schema().version());
  return request;
}

// ---- Sending

int64_t PutSender::Run(int* err) {
  *err = offsets_.empty() ? Prepare() : 0;
  // After a pause, offsets_ is already filled, so Prepare is skipped and the work continues here.
  while (*err == 0 && !ops_.empty()) {
    const int64_t pauseMs = ops_.front().dueMs - clk::MonoMs();
    // The operation is still in the queue, so the next call finds it.
    if (pauseMs > 0) return pauseMs;
    BatchedPutOp op = std::move(ops_.front());
    ops_.pop_front();
    *err = Route(&op);
    if (*err == 0) *err = Send(std::move(op));
  }
  if (*err == ESTALE) {
    buffer_->inode->client()->pathCache().DeletePathCacheEntry(buffer_->inode->primaryFid());
  }
  // The time counts from the creation of the sender, and so includes the pauses. A threshold of 0
  // or less turns the trace off.
  const int slowMs = slowOpsTraceThreshold.load(std::memory_order_relaxed);
  if (const int64_t ms = clk::MonoMs() - beganMs_; *err == 0 && slowMs > 0 && ms >= slowMs) {
    const Fid& fid = buffer_->inode->primaryFid();
    TRACE(Client, ERROR, "FlushPut for table %s with fid %u.%u.%u took %" PRId64 " ms",
          buffer_->inode->name()->c_str(), fid.cid, fid.cinum, fid.uniq, ms);
  }
  // The buffer may live on for callbacks and batches, but the encoded bytes have served their
  // purpose. responses_ stays, for response().
  pages_.Reset();
  GiveRequestBack(std::move(allRows_));
  return 0;
}

// Finds the tablet if need be. Rows that lie in another one become an operation of their own.
int PutSender::Route(BatchedPutOp* op) {
  // A known tablet isn't compared with the keys. If it no longer holds a row, the server says so
  // in the row's status.
  if (op->tablet) return 0;
  const auto key = [this](uint32_t row) -> const StringRef& { return buffer_->rows[row].key; };
  if (const int err = table_.tablets().GetTabletEntry(key(op->rows.front()), &op->tablet)) {
    return err;
  }
  if (op->why.IsFinal(op->staleTablet, op->tablet->fid_)) return op->why.error;
  // The rows are sorted, so the tablet's rows come first. If it ends before m, the keys a, c, m, p
  // are split into a, c and m, p.
  const auto rest = std::find_if(op->rows.begin() + 1, op->rows.end(),
                                 [&](uint32_t row) { return !op->tablet->Holds(key(row)); });
  if (rest != op->rows.end()) {
    BatchedPutOp other = *op;
    other.tablet = nullptr;
    // `rest` points into op->rows, so the rows must be copied before they are erased. The new
    // operation goes to the front and is looked up next.
    other.rows.assign(rest, op->rows.end());
    op->rows.erase(rest, op->rows.end());
    ops_.push_front(std::move(other));
  }
  return 0;
}

int PutSender::Send(BatchedPutOp op) {
  std::vector<iovec> iov;
  PutRequest* const request = RequestFor(op, &iov);
  PutResponse reply;
  const int err = DBPutRPC(buffer_->inode.get(), op.tablet->fid_, request, &reply,
                           static_cast<int>(iov.size()), iov.data());
  // Another buffer may have brought the new one since.
  if (reply.schemaversionold() && request->schemaversion() == table_.schema().version()) {
    schemaVersionOld_ = true;
  }
  if (err == 0) return TakeReply(op, reply);
  const TabletVerdict verdict = JudgeTabletReply(err, isHard_, clk::MonoMs(), &op.tries);
  // Must come before Again: the trace counts op.rows, which are moved away there.
  if (verdict.step == TabletStep::kDone) TraceFailure(op, reply, err);
  return Again(op, std::move(op.rows), verdict);
}

int PutSender::TakeReply(const BatchedPutOp& op, const PutResponse& reply) {
  PutReplyVerdict verdict = JudgePutReply(buffer_->rows, op.rows, reply);
  if (verdict.err) {
    TRACE(Client, ERROR, "Table %s, unknown status %d received for a row",
          buffer_->inode->name()->c_str(), verdict.rowStatus);
    TraceFailure(op, reply, verdict.err);
    return verdict.err;
  }
  if (!responses_.empty()) {
    // JudgePutReply has made sure that there are as many responses as rows, or none.
    for (int i = 0; i < reply.msiresponses_size(); ++i) {
      if (reply.row_status(i) == 0) responses_[op.rows[i]] = reply.msiresponses(i);
    }
  }
  if (reply.has_putts()) buffer_->puts->SawUpdate(reply.putts());

  // If 3 of 10 rows must be repeated and 2 have moved, 5 have arrived, and the count of tries
  // starts afresh.
  const bool someArrived = verdict.again.size() + verdict.moved.size() < op.rows.size();
  const auto again = [&](std::vector<uint32_t> rows, int status) {
    if (rows.empty()) return 0;
    BatchedPutOp part{.tablet = op.tablet};
    // The pauses grow only while nothing gets on.
    if (!someArrived) part.tries = op.tries;
    const TabletVerdict judged = JudgeRowStatus(status, isHard_, clk::MonoMs(), &part.tries);
    return Again(part, std::move(rows), judged);
  };
  const int err = again(std::move(verdict.moved), ERANGE);
  // An error for the moved rows ends the whole buffer, so the others aren't queued then.
  return err ? err : again(std::move(verdict.again), verdict.againStatus);
}

int PutSender::Again(const BatchedPutOp& op, std::vector<uint32_t> rows,
                     const TabletVerdict& verdict) {
  if (verdict.step == TabletStep::kDone) return verdict.error;
  BatchedPutOp next{.rows = std::move(rows),
                    .tablet = op.tablet,
                    .tries = op.tries,
                    .dueMs = clk::MonoMs() + verdict.delayMs};
  // Without a tablet, Route must look it up again, and it compares the result with the stale one.
  // For other steps, the same tablet is tried after the delay.
  if (verdict.step == TabletStep::kLookUp) {
    table_.tablets().InvalidateTabletEntry(*op.tablet);
    next.tablet = nullptr;
    next.why = verdict;
    next.staleTablet = op.tablet->fid_;
  }
  // Going to the end may change the order between keys, but not within a key, because its repeated
  // rows stay together in one operation.
  ops_.push_back(std::move(next));
  return 0;
}

void PutSender::TraceFailure(const BatchedPutOp& op, const PutResponse& reply, int err) {
  const std::string table = *buffer_->inode->name();
  const Fid& fid = op.tablet->fid_;
  // Only an additional hint; the general line below is written as well.
  if (err == EOPNOTSUPP) {
    TRACE(Client, ERROR,
          "Cannot perform put operation since the bulkload attribute is set on the table %s",
          table.c_str());
  }
  const std::string why =
      ErrorString(buffer_->inode.get(), apiCommonGetUserName(buffer_->creds->uid()), err,
                  reply.has_accessresp() ? &reply.accessresp() : nullptr);
  TRACE(Client, ERROR, "Error in PutRPC for table %s, error = %s, tablet %u.%u.%u, rows = %zu",
        table.c_str(), why.c_str(), fid.cid, fid.cinum, fid.uniq, op.rows.size());
}

}  // namespace vexa::fs
