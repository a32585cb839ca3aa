/*
 * Turns the rows of a full put buffer into requests, one per tablet, and repeats them until each
 * row has arrived or failed. The first Run sorts and encodes the rows; each call then takes the
 * front operation from ops_ and either looks up its tablet or sends it. JudgePutReply sorts a
 * reply's statuses into lists, and TakeReply makes new operations or failures of them. A row's
 * index after sorting also finds its offset, description and response. Rows of one key that still
 * have to arrive stay in one operation, which keeps their order.
 */
#include "fs/client/fileclient/cc/tables/puts/putsender.h"

#include <algorithm>
#include <cerrno>
#include <cinttypes>
#include <map>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/client/fileclient/cc/tables/dbclient/error_string.h"
#include "fs/client/fileclient/cc/tables/dbclient/putrpc.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/tableputs.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/common/arena.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/rowfmt/debug.h"
#include "fs/common/rowfmt/docparser.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// ---- The rules

// The first row of a mutation. After sorting, its rows are still next to each other.
static uint32_t FirstOfMutation(std::span<const BufferedRow> rows, uint32_t row) {
  while (rows[row].joinsFormer) --row;
  return row;
}

// If one row of a mutation was refused, none of its rows is sent again.
static void RefuseWholeMutations(std::span<const BufferedRow> rows, PutReplyVerdict* verdict) {
  // Keyed by the mutation's first row. If several of its rows were refused, emplace keeps the
  // status of the earliest.
  std::map<uint32_t, int> refused;
  for (const auto& [row, status] : verdict->refused) {
    refused.emplace(FirstOfMutation(rows, row), status);
  }
  for (auto* const list : {&verdict->behind, &verdict->again, &verdict->moved}) {
    std::erase_if(*list, [&](uint32_t row) {
      const auto found = refused.find(FirstOfMutation(rows, row));
      if (found == refused.end()) return false;
      verdict->refused.push_back({row, found->second});
      return true;
    });
  }
}

PutReplyVerdict JudgePutReply(std::span<const BufferedRow> rows, std::span<const uint32_t> sent,
                              const PutResponse& reply) {
  PutReplyVerdict verdict;
  const size_t count = sent.size();
  if (static_cast<size_t>(reply.row_status_size()) != count) {
    verdict.err = EBADMSG;
    return verdict;
  }
  const bool hasResponses = reply.msiresponses_size() > 0;
  if (hasResponses && static_cast<size_t>(reply.msiresponses_size()) != count) {
    verdict.err = EPROTO;
    return verdict;
  }
  // Status 0 is proof only up to the first refusal. With the statuses 0, EINVAL, 0, the first row
  // is stored, but the third only if its response has a version id.
  const auto isStored = [&](size_t i) {
    const int at = static_cast<int>(i);
    return reply.row_status(at) == 0 &&
           (verdict.refused.empty() || (hasResponses && reply.msiresponses(at).has_versionid()));
  };
  size_t end = 0;
  std::vector<uint32_t> ofKey;  // rows to send again if one of them is
  for (size_t first = 0; first < count; first = end) {
    const StringRef& key = rows[sent[first]].key;
    std::vector<uint32_t>* where = nullptr;
    ofKey.clear();
    for (end = first; end < count && rows[sent[end]].key.equals(key); ++end) {
      const int status = reply.row_status(static_cast<int>(end));
      if (isStored(end)) {
        // For example, rows 4, 5 and 6 share a key, and their statuses are EAGAIN, 0, 0. Row 5 is
        // stored but goes again, or row 4 would replace it. Row 6 isn't repeated if it makes a
        // version id, because that would add another version.
        if (where && !rows[sent[end]].makesVersionId) ofKey.push_back(sent[end]);
        continue;
      }
      switch (status) {
        // The row follows a refused one without proof that it was stored. It needs no pause, so a
        // list chosen earlier for the same key stays.
        case 0:
          if (!where) where = &verdict.behind;
          break;
        case ERANGE:
          where = &verdict.moved;
          break;
        case EAGAIN:
        case ENODEV:  // the tablet's container isn't on that server
          if (where != &verdict.moved) where = &verdict.again;
          verdict.againStatus = status;
          break;
        default:
          verdict.refused.push_back({sent[end], status});
          continue;
      }
      ofKey.push_back(sent[end]);
    }
    // The whole key goes to one list, even if its rows had different reasons. In two lists, they
    // would be sent in separate requests and could change their order.
    if (where) where->insert(where->end(), ofKey.begin(), ofKey.end());
  }
  if (!verdict.refused.empty()) RefuseWholeMutations(rows, &verdict);
  return verdict;
}

// ---- The request

// A message with many rows has many small allocations. So each thread keeps one for its next
// buffer.
static thread_local std::unique_ptr<PutRequest> spareRequest;

static std::unique_ptr<PutRequest> TakeRequest() {
  return spareRequest ? std::move(spareRequest) : std::make_unique<PutRequest>();
}

static void GiveRequestBack(std::unique_ptr<PutRequest> request) {
  constexpr int kMostRows = 2048;
  if (!request || spareRequest || request->compressedrows_size() > kMostRows) return;
  // Clear keeps the message's allocations for the next use, which is the gain here.
  request->Clear();
  spareRequest = std::move(request);
}

// For enableCrcDebug, because the row was encoded elsewhere. Unreadable rows are sent anyway.
static void CheckDocuments(const ARow& row) {
  std::string bytes;
  for (int i = 0; i < row.numPutVec; ++i) {
    bytes.append(static_cast<const char*>(row.putVec[i].iov_base), row.putVec[i].iov_len);
  }
  Arena arena(ArenaDbg::TagPut);
  size_t at = row.crow->compressedkeylength();
  for (const FamilyValueIndex& family : row.crow->families()) {
    Document* document = nullptr;
    const uint32_t err = at + family.length() > bytes.size()
                             ? EINVAL
                             : DecodeJsonDocFromBuffer(&arena, bytes.data() + at, family.length(),
                                                       true, nullptr, nullptr, 0, &document);
    if (err) TRACE(Client, ERROR, "Failed to parse from rowcol, err %u", err);
    at += family.length();
  }
}

PutSender::PutSender(DbClntPutBuffer* buffer)
    : buffer_(buffer),
      table_(Table::Of(*buffer->inode)),
      isHard_(buffer->inode->client()->mountMode().IsHard()),
      beganMs_(clk::MonoMs()),
      tablet_(buffer->tablet) {}

// Defined here because the header only declares PutRequest and MSIPutResponse, and the members'
// destructors need the whole types.
PutSender::~PutSender() = default;

const MSIPutResponse* PutSender::response(size_t row) const {
  return row < responses_.size() && responses_[row].has_versionid() ? &responses_[row] : nullptr;
}

void PutSender::Prepare() {
  auto& rows = buffer_->rows;
  // The sort must be stable: rows with equal keys keep their order in the buffer, and the rows of
  // a mutation stay next to each other. After this, the order must not change, because operations
  // refer to rows by index.
  std::stable_sort(rows.begin(), rows.end(),
                   [](const BufferedRow& a, const BufferedRow& b) { return a.key.lt(b.key); });
  RowWriter writer(IovBuffer::CopyBytesToIovBuffer, &pages_, buffer_->isJson);
  allRows_ = TakeRequest();
  bool isReplOp = false;
  offsets_.reserve(rows.size() + 1);
  BatchedPutOp op{.tablet = tablet_};
  op.rows.reserve(rows.size());
  for (BufferedRow& row : rows) {
    // Failed rows get an offset and a description, too, so that one index fits rows, offsets_ and
    // allRows_.
    offsets_.push_back(pages_.bytesCopied());
    CompressedRow* const described = allRows_->add_compressedrows();
    if (const ARow* const encoded = row.encoded) {
      *described = *encoded->crow;
      row.err = pages_.AddEncodedRow({encoded->putVec, static_cast<size_t>(encoded->numPutVec)},
                                     described);
      if (enableCrcDebug && buffer_->isJson) CheckDocuments(*encoded);
    } else {
      row.err = pages_.AddRow(row.put, &writer, described);
    }
    const auto index = static_cast<uint32_t>(&row - rows.data());
    if (row.err) {  // its bytes stay in the pages
      hasFailed_ = true;
      if (const int times = buffer_->puts->unreadyRows.Count()) {
        char key[64];
        TRACE(Client, ERROR,
              "Failed to prepare put request for table %s, Row # %u, key = %s, error %d, seen %d "
              "times",
              buffer_->inode->name()->c_str(), index,
              DumpPrintableString(row.key.view(), key, sizeof(key)), row.err, times);
      }
      continue;
    }
    if (row.put->areStale && *row.put->areStale) {
      row.err = ESTALE;
      hasFailed_ = true;
      continue;
    }
    row.put->AddMSIActionToCompressedRow(described);
    isReplOp |= row.encoded || row.put->isPrivilegedOp;
    if (row.makesVersionId) responses_.resize(rows.size());
  }
  // With the end as the last offset, row i has the bytes from offsets_[i] up to offsets_[i + 1].
  // It also makes offsets_ non-empty, by which Run and ChooseContainer see that Prepare has run.
  offsets_.push_back(pages_.bytesCopied());
  *allRows_->mutable_creds() = *buffer_->creds;
  if (isReplOp) allRows_->set_isreplop(true);

  // A mutation is sent as a whole or not at all. If rows 3, 4 and 5 belong together and only row 4
  // has an error, all three get it, and none of them enters the operation.
  for (size_t first = 0, end; first < rows.size(); first = end) {
    int err = rows[first].err;
    for (end = first + 1; end < rows.size() && rows[end].joinsFormer; ++end) {
      if (!err) err = rows[end].err;
    }
    for (size_t i = first; i < end; ++i) {
      rows[i].err = err;
      if (!err) op.rows.push_back(static_cast<uint32_t>(i));
    }
  }
  if (!op.rows.empty()) ops_.push_back(std::move(op));
}

PutRequest* PutSender::RequestFor(const BatchedPutOp& op, std::vector<iovec>* iov) {
  // Neighbouring rows share one range. For the rows 2, 3, 4 and 7, the first pass maps offsets_[2]
  // to offsets_[5], the second one offsets_[7] to offsets_[8].
  for (size_t i = 0; i < op.rows.size();) {
    const size_t first = op.rows[i];
    size_t end = first;
    for (; i < op.rows.size() && op.rows[i] == end; ++i) ++end;
    pages_.Map(offsets_[first], offsets_[end], iov);
  }
  PutRequest* request = allRows_.get();
  // allRows_ serves only when no row is left out, because the descriptions must match the mapped
  // bytes.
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
  request->set_schemaversion(table_.schema().version());
  return request;
}

// ---- Sending

uint32_t PutSender::ChooseContainer() {
  const bool isNew = offsets_.empty();
  if (!isNew && ops_.empty()) return 0;
  // A reference, so that clearing it below makes Run look up the tablet. Before Prepare, row 0
  // stands for the buffer, which must not be empty.
  TabletRef& tablet = isNew ? tablet_ : ops_.front().tablet;
  const uint32_t row = isNew ? 0 : ops_.front().rows.front();
  // Others may have learned that it has moved.
  const TabletRef known = table_.tablets().Find(buffer_->rows[row].key);
  if (known && tablet && known->fid_ != tablet->fid_) tablet = nullptr;
  return tablet ? tablet->fid_.cid : buffer_->inode->primaryFid().cid;
}

// Does one step per call, a look-up or a request, so the caller can pause and call ChooseContainer
// in between.
int64_t PutSender::Run() {
  if (offsets_.empty()) Prepare();
  if (!ops_.empty()) {
    BatchedPutOp op = std::move(ops_.front());
    ops_.pop_front();
    if (op.tablet) {
      Send(std::move(op));
    } else if (const int err = Route(&op)) {
      Fail(op.rows, err);
    } else {
      // Back to the front, ahead of the rows that Route may have split off. The next call sends
      // it.
      ops_.push_front(std::move(op));
    }
    // Only the front operation counts: one behind it waits even if it is due earlier. If the front
    // one is overdue, the pause is 0.
    if (!ops_.empty()) return std::max<int64_t>(ops_.front().dueMs - clk::MonoMs(), 0);
  }
  Finish();
  return kDone;
}

void PutSender::Finish() {
  const int slowMs = slowOpsTraceThreshold.load(std::memory_order_relaxed);
  if (const int64_t ms = clk::MonoMs() - beganMs_; !hasFailed_ && slowMs > 0 && ms >= slowMs) {
    const Fid& fid = buffer_->inode->primaryFid();
    TRACE_SLOW(Client, "FlushPut for table %s with fid %u.%u.%u took %" PRId64 " ms",
               buffer_->inode->name()->c_str(), fid.cid, fid.cinum, fid.uniq, ms);
  }
  pages_.Reset();
  GiveRequestBack(std::move(allRows_));
}

// Looks up the tablet. Rows of another tablet become a separate operation.
int PutSender::Route(BatchedPutOp* op) {
  const auto key = [this](uint32_t row) -> const StringRef& { return buffer_->rows[row].key; };
  if (const int err = table_.tablets().GetTabletEntry(key(op->rows.front()), &op->tablet)) {
    return err;
  }
  // The rows are sorted and a tablet holds one range of keys, so all rows from the first one
  // outside belong elsewhere.
  const auto rest = std::find_if(op->rows.begin() + 1, op->rows.end(),
                                 [&](uint32_t row) { return !op->tablet->Holds(key(row)); });
  if (rest != op->rows.end()) {
    // The copy keeps the tries, the due time and the history of the refused tablet. Without a
    // tablet, it gets a look-up of its own, which may split it again.
    BatchedPutOp other = *op;
    other.tablet = nullptr;
    other.rows.assign(rest, op->rows.end());
    op->rows.erase(rest, op->rows.end());
    ops_.push_front(std::move(other));
  }
  // A tablet that moves may be refused for a moment by the servers of both places. A second of this
  // is for a request that had no server in between.
  constexpr int64_t kMoveMs = 5000;
  const Fid& fid = op->tablet->fid_;
  // Asks whether the refusal still stands for the tablet that was found now. If not, the operation
  // can be sent.
  if (!op->why.IsFinal(op->staleTablet, fid)) return 0;
  // The mark is kept in puts, outside this sender, so a later operation can fail on it before its
  // own staleMs reaches 5000.
  if (op->staleMs >= kMoveMs) buffer_->puts->MarkRefused(fid);
  if (!buffer_->puts->IsRefused(fid)) return 0;
  for (const uint32_t row : op->rows) buffer_->rows[row].put->isRefusedByTablet = true;
  // Run fails the remaining rows with this error. Those split off stay in ops_ and are judged on
  // their own.
  return op->why.error;
}

void PutSender::Send(BatchedPutOp op) {
  std::vector<iovec> iov;
  PutRequest* const request = RequestFor(op, &iov);
  PutResponse reply;
  const int err = DBPutRPC(buffer_->inode.get(), op.tablet->fid_, request, &reply,
                           static_cast<int>(iov.size()), iov.data());
  // Another buffer may have fetched the new schema meanwhile.
  if (reply.schemaversionold() && request->schemaversion() == table_.schema().version()) {
    schemaVersionOld_ = true;
  }
  if (err == 0) {
    TakeReply(op, reply);
    return;
  }
  // The request failed as a whole, so all its rows share one verdict. Again copies op.tries into
  // the next operation.
  const TabletVerdict verdict = JudgeTabletReply(err, isHard_, clk::MonoMs(), &op.tries);
  if (verdict.step == TabletStep::kDone) TraceFailure(op, reply, err);
  // Again reads the tablet, tries and times of op, but not its rows, which have been moved out by
  // then.
  Again(op, std::move(op.rows), verdict);
}

void PutSender::TakeReply(const BatchedPutOp& op, const PutResponse& reply) {
  PutReplyVerdict verdict = JudgePutReply(buffer_->rows, op.rows, reply);
  if (verdict.err) {
    const Fid& fid = op.tablet->fid_;
    TRACE(Client, ERROR,
          "Invalid put response for table %s, tablet %u.%u.%u, rows  = %zu, acks = %d",
          buffer_->inode->name()->c_str(), fid.cid, fid.cinum, fid.uniq, op.rows.size(),
          reply.row_status_size());
    // Some rows may have been stored, but nothing tells which, so none is sent again.
    return Fail(op.rows, verdict.err);
  }
  if (!responses_.empty()) {
    for (int i = 0; i < reply.msiresponses_size(); ++i) {
      // The i-th response belongs to the i-th row that was sent, not to row i of the buffer. If
      // rows 2, 5 and 9 were sent, response 1 goes to row 5.
      if (reply.row_status(i) == 0) responses_[op.rows[i]] = reply.msiresponses(i);
    }
  }
  if (reply.has_putts()) buffer_->puts->SawUpdate(reply.putts());

  for (const PutReplyVerdict::Refused& refused : verdict.refused) {
    Fail({refused.row}, refused.status == EACCES ? EACCES : EINVAL);
    buffer_->hasLostRows |= !FlushErrors::IsRefusal(refused.status);
  }
  if (!verdict.refused.empty()) {
    TraceRefusal(op, reply, verdict.refused.front(), verdict.refused.size());
  }
  if (!verdict.behind.empty()) {
    ops_.push_back({.rows = std::move(verdict.behind), .tablet = op.tablet});
  }

  if (const size_t late = verdict.again.size() + verdict.moved.size()) {
    const Fid& fid = op.tablet->fid_;
    TRACE(Client, INFO,
          "FlushPut: table %s, tablet %u.%u.%u, ERANGE/ErrContainerNotOnNode /+ EAGAIN [success = "
          "%zu, retry = %zu, erange = %zu ] rows = %zu, rstatus = %d",
          buffer_->inode->name()->c_str(), fid.cid, fid.cinum, fid.uniq, op.rows.size() - late,
          verdict.again.size(), verdict.moved.size(), op.rows.size(), verdict.againStatus);
  }

  // Rows that were refused or are in behind count here, too. With 10 rows, 6 in again and 1 in
  // moved, 7 is less than 10, so the tries start anew.
  const bool someArrived = verdict.again.size() + verdict.moved.size() < op.rows.size();
  if (someArrived) buffer_->puts->TookRows(op.tablet->fid_);
  const auto again = [&](std::vector<uint32_t> rows, int status) {
    if (rows.empty()) return;
    BatchedPutOp part{.tablet = op.tablet};
    // Pauses grow only while no rows arrive.
    if (!someArrived) part.tries = op.tries;
    const TabletVerdict judged = JudgeRowStatus(status, isHard_, clk::MonoMs(), &part.tries);
    Again(part, std::move(rows), judged);
  };
  again(std::move(verdict.moved), ERANGE);
  again(std::move(verdict.again), verdict.againStatus);
}

void PutSender::Again(const BatchedPutOp& op, std::vector<uint32_t> rows,
                      const TabletVerdict& verdict) {
  if (verdict.step == TabletStep::kDone) return Fail(rows, verdict.error);
  BatchedPutOp next{.rows = std::move(rows),
                    .tablet = op.tablet,
                    .tries = op.tries,
                    .dueMs = clk::MonoMs() + verdict.delayMs};
  if (verdict.step == TabletStep::kLookUp) {
    // Without this, the look-up in Route could find the same cached entry.
    table_.tablets().InvalidateTabletEntry(*op.tablet);
    next.tablet = nullptr;
    next.why = verdict;
    next.staleTablet = op.tablet->fid_;
    // True if the look-up before this request had led back to the refused tablet. Otherwise the
    // refusal is new, and its time starts from zero.
    const bool wasStale = op.why.IsFinal(op.staleTablet, op.tablet->fid_);
    // Who hasn't answered for longer may have had no server.
    constexpr int64_t kMostAnswerMs = 1000;
    const int64_t answerMs = std::min(clk::MonoMs() - op.dueMs, kMostAnswerMs);
    // With 1500 ms so far, an answer after 3000 ms and a pause of 500 ms, this gives 1500 + 1000 +
    // 500 = 3000 ms. The pause is counted in advance. Route compares the sum with kMoveMs.
    next.staleMs = (wasStale ? op.staleMs + answerMs : 0) + verdict.delayMs;
  }
  ops_.push_back(std::move(next));
}

void PutSender::Fail(const std::vector<uint32_t>& rows, int err) {
  hasFailed_ = true;
  for (const uint32_t row : rows) buffer_->rows[row].err = err;
  // The file id is no longer valid. If the cached path stayed, later look-ups could find the same
  // id.
  if (err == ESTALE) {
    buffer_->inode->client()->pathCache().DeletePathCacheEntry(buffer_->inode->primaryFid());
  }
}

// ---- Traces

std::string PutSender::Why(const PutResponse& reply, int err) {
  return ErrorString(buffer_->inode.get(), apiCommonGetUserName(buffer_->creds->uid()), err,
                     reply.has_accessresp() ? &reply.accessresp() : nullptr);
}

void PutSender::TraceFailure(const BatchedPutOp& op, const PutResponse& reply, int err) {
  const int times = buffer_->puts->failedRequests.Count();
  if (times == 0) return;
  const std::string table = *buffer_->inode->name();
  const Fid& fid = op.tablet->fid_;
  if (err == EOPNOTSUPP) {
    TRACE(Client, ERROR,
          "Cannot perform put operation since the bulkload attribute is set on the table %s",
          table.c_str());
  }
  TRACE(
      Client, ERROR,
      "Error in PutRPC for table %s, error = %s, tablet %u.%u.%u, rows = %zu, uid = %u, times = %d",
      table.c_str(), Why(reply, err).c_str(), fid.cid, fid.cinum, fid.uniq, op.rows.size(),
      buffer_->uid, times);
}

void PutSender::TraceRefusal(const BatchedPutOp& op, const PutResponse& reply,
                             const PutReplyVerdict::Refused& first, size_t count) {
  // One count and one line stand for all refused rows of the reply; 0 means that nothing is
  // traced.
  const int times = buffer_->puts->refusedRows.Count();
  if (times == 0) return;
  const Fid& fid = op.tablet->fid_;
  char key[64];
  TRACE(Client, ERROR,
        "Put Request failed for table %s, error = %s, tablet %u.%u.%u, Row # %u, key = %s, "
        "%zu of %zu rows refused, uid = %u, times = %d",
        buffer_->inode->name()->c_str(), Why(reply, first.status).c_str(), fid.cid, fid.cinum,
        fid.uniq, first.row,
        DumpPrintableString(buffer_->rows[first.row].key.view(), key, sizeof(key)), count,
        op.rows.size(), buffer_->uid, times);
}

}  // namespace vexa::fs
