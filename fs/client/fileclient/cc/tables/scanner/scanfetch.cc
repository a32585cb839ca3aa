/*
 * Runs a fetch as a chain of asynchronous steps: find the tablet of the request's start key, wait
 * for the client's own puts if needed, ask the server, store the reply. The start key in
 * `request_` is the scan's position and lasts from one fetch to the next. Replies and skipped
 * tablets move it, and each retry goes back to LookUp, which reads it afresh. A plain scan stops
 * at the first rows or when there is no next key; for a follower, FollowerPlace decides. All ends
 * lead to Finish, which refreshes an old schema before it completes.
 */
#include "fs/client/fileclient/cc/tables/scanner/scanfetch.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <random>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/clientids.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/stats.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

using std::string;

// Identifies the scan to servers. The first number is random, so that it differs between processes
// of this host.
static uint64_t NewClientId() {
  static std::atomic<uint32_t> number{std::random_device{}()};
  // Only 16 bits count, so the numbers repeat after 65,536 scans.
  return ScanaheadClientId | (number.fetch_add(1, std::memory_order_relaxed) & 0xffff);
}

// There may be thousands of scans that need the schema.
static ContainerLanes& SchemaLanes() {
  // Never deleted, so that it can still be used while static objects are destroyed at exit.
  static auto& lanes = *new ContainerLanes(8);
  return lanes;
}

ScanFetch::ScanFetch(Inode* table, const ScanArgs& args)
    : table_(InodeRef::Share(table)),
      follower_(args.follower),
      shouldDecompress_(args.shouldDecompress),
      isIndex_(table->fattr().filesubType == FSTKvIndexTable),
      shouldFlush_(args.shouldFlush) {
  request_.set_startkey(string(args.startKey.view()));
  request_.set_endkey(string(args.stopKey.view()));
  // From "k" to "k\0" there is only "k", because no key lies between them. Two empty keys mean the
  // whole table and stay as they are.
  if (!args.stopKey.empty() && args.stopKey.equals(args.startKey)) {
    request_.mutable_endkey()->push_back('\0');  // this one row
  }
  *request_.mutable_constraint() = args.constraint;
  if (args.filter) *request_.mutable_filter() = *args.filter;
  request_.set_clientid(NewClientId());
  request_.set_consumerid(args.consumerId);
  if (args.rowsAtATime) request_.set_maxrows(args.rowsAtATime);
  if (follower_) {
    place_.emplace(request_.startkey());
    request_.set_streamsconsumer(true);
  }
  if (args.isPrivilegedOp) request_.set_isprivilegedop(true);
  if (isIndex_) request_.set_siexpectedversion(SIndexInfo::v6dot1);
}

// Short scans should get their first rows soon; long ones should need few requests.
void ScanFetch::PrepareRequest() {
  constexpr uint32_t kFirst = 64 << 10, kLater = 128 << 10;
  constexpr int kNumFirst = 3;
  ++count_;
  // The limit of 1 GiB keeps the number within 32 bits.
  const size_t configured = std::min<size_t>(clientInitParams->scanPrefetchBytes, 1 << 30);
  request_.set_bufsz(configured           ? static_cast<uint32_t>(configured)
                     : count_ > kNumFirst ? kLater
                                          : kFirst);
  // Fetches 1 to 3 keep the caller's limit of rows, except in an index, where they get 128, 512
  // and 512. From the fourth on, only the bytes limit a reply.
  if (count_ > kNumFirst) {
    request_.clear_maxrows();
  } else if (isIndex_) {
    request_.set_maxrows(count_ == 1 ? 128 : 512);
  }
}

void ScanFetch::Run(int) {
  beganMs_ = clk::MonoMs();
  PrepareRequest();
  // Goes only forwards: a key at or before the present position is ignored.
  if (skipTo > request_.startkey()) request_.set_startkey(skipTo);
  skipTo.clear();
  // The scanner must have taken the last `buffer` by now: TakeAnswer would take it for rows of
  // this fetch.
  filling_ = std::make_unique<ScanBuffer>();
  // This is what a follower sees if the fetch ends before any reply.
  found_ = Found::kEnd;
  isSchemaOld_ = false;
  tries_ = {};
  verdict_ = {};
  Table& table = Table::Of(*table_);
  // Only the first fetch starts a flush; `flush_` then lasts across fetches.
  TablePuts* const puts = std::exchange(shouldFlush_, false) ? table.putsIfAny() : nullptr;
  if (puts) flush_ = puts->StartFlush();
  schema_ = table.schema().Get();
  if (schema_) return LookUp(0);
  DoWaitingIn<&ScanFetch::LookUp>(&SchemaLanes(), table_->primaryFid().cid,
                                  [this, &table] { return GetSchema(&table, &schema_); });
}

// Puts that haven't arrived yet may be newer than what is known of the tablet.
bool ScanFetch::IsTooOld(const TabletEntry& tablet) const {
  // Needs a known time range that ends before the wanted time: with a minimum of 100, a tablet
  // whose newest is 99 is skipped, and one with 100 is asked.
  return !flush_ && schema_->ondrel && request_.constraint().has_mintimestamp() &&
         tablet.hasOndrelTimeRange_ && tablet.maxTime_ < request_.constraint().mintimestamp();
}

bool ScanFetch::ReachesEnd(const std::string& key) const {
  return !request_.endkey().empty() && key >= request_.endkey();
}

void ScanFetch::LookUp(int err) {
  if (err) return Fail(err);
  // A stopped fetch completes without an error and without rows.
  if (isStopped_.load(std::memory_order_relaxed)) return End();
  if (ReachesEnd(request_.startkey())) return ReachedEnd();
  // The cached time range may be outdated: a stream's tablet may have new messages since then.
  tablet_ = Table::Of(*table_).tablets().Find(request_.startkey());
  if (tablet_ && !IsTooOld(*tablet_)) return Ask();
  lookup_.emplace(table_.get(), request_.startkey());
  Do<&ScanFetch::LookedUp>(&*lookup_);
}

void ScanFetch::LookedUp(int err) {
  if (err) {
    TRACE(Client, ERROR, "Unable to get tablet entry for table %s, Unexpected error: %s(%d).",
          table_->name()->c_str(), STRERROR(err), err);
    isFinished_ = true;
    return Finish(err);
  }
  tablet_ = std::move(lookup_->tablet);
  Table::Of(*table_).tablets().AddTabletEntry(tablet_);
  // This time range is fresh, so now the tablet may be skipped. Its end key is exclusive and thus
  // the start of the next one.
  if (!IsTooOld(*tablet_)) return Ask();
  if (tablet_->endKey_.empty() || ReachesEnd(tablet_->endKey_)) return ReachedEnd();
  request_.set_startkey(tablet_->endKey_);
  LookUp(0);
}

// Ignores errors of the puts: they are reported to the callers that put the rows.
bool ScanFetch::AwaitPuts() {
  if (!flush_) return false;
  const string &from = request_.startkey(), &end = tablet_->endKey_;
  // Waits only for puts that this tablet can show to the scan. If the scan ends at "m", a tablet
  // up to "g" needs those before "g", and one up to "t" those before "m".
  const string& to = end.empty() || ReachesEnd(end) ? request_.endkey() : end;
  TablePuts& puts = Table::Of(*table_).puts();
  // In both branches, true means that LookUp follows by itself, so the caller must just return.
  // The tablet may have changed during the wait.
  if (!waits()) {
    if (puts.AwaitFlush(&flush_, from, to, Next<&ScanFetch::LookUp>(), this)) return true;
  } else if (puts.AwaitFlush(&flush_, from, to)) {
    Post<&ScanFetch::LookUp>();
    return true;
  }
  return false;
}

bool ScanFetch::PassesTablet() const {
  const string& end = tablet_->endKey_;
  if (end.empty()) return false;
  // For a tablet up to "g" and a scan up to "m", the next key "g" is normal, but "h" lies behind
  // the tablet. So does the end of the scan, which a reply without a next key claims to have
  // reached.
  return response_.has_nextkey() ? response_.nextkey() > end : !ReachesEnd(end);
}

void ScanFetch::Ask() {
  // Has to come before `scan_.tablet` is set below, because it compares the tablet that failed
  // with the present one.
  if (verdict_.IsFinal(scan_.tablet, tablet_->fid_)) return Fail(verdict_.error);
  if (AwaitPuts()) return;
  request_.set_schemaversion(schema_->version);
  request_.set_schemaversionpri(schema_->versionPri);
  if (schema_->ondrel) request_.set_ondrelcompactedrowok(true);
  // Answered reads the schema flag even after an error, so one from an earlier reply mustn't
  // remain.
  response_.Clear();  // there may be no answer
  scan_.table = table_.get();
  scan_.tablet = tablet_->fid_;
  scan_.request = &request_;
  scan_.response = &response_;
  scan_.arena = filling_->arena();
  Do<&ScanFetch::Answered>(&scan_);
}

void ScanFetch::Answered(int err) {
  const bool hard = client().mountMode().IsHard();
  isSchemaOld_ |= response_.schemaversionold();  // errors can also come with it
  if (err) {
    const TabletVerdict verdict = JudgeTabletReply(err, hard, clk::MonoMs(), &tries_);
    if (verdict.step == TabletStep::kLookUp) {
      // Otherwise LookUp would find the same entry in the cache again.
      Table::Of(*table_).tablets().InvalidateTabletEntry(*tablet_);
    }
    return TryAgain(verdict);
  }
  verdict_ = {};
  if (flush_ && PassesTablet()) return Confirm();
  TakeAnswer();
}

// If the tablet was merged with the next one, the reply may lack puts that weren't awaited. So it's
// asked for the row at its end, which it refuses if it still ends there.
void ScanFetch::Confirm() {
  // Has its own request, response and operation, because TakeAnswer may still need the reply in
  // `response_` and `scan_`.
  Confirmation& ask = confirmation_.emplace();
  ask.request = request_;
  ask.request.clear_filter();
  ask.request.set_startkey(tablet_->endKey_);
  ask.request.set_endkey(tablet_->endKey_ + '\0');
  ask.scan.table = table_.get();
  ask.scan.tablet = tablet_->fid_;
  ask.scan.request = &ask.request;
  ask.scan.response = &ask.response;
  ask.scan.arena = filling_->arena();
  Do<&ScanFetch::Confirmed>(&ask.scan);
}

void ScanFetch::Confirmed(int err) {
  // The refusal shows that the tablet still ends there, so the reply counts. After anything else
  // it's dropped, and as the start key hasn't moved, a retry asks for the same rows.
  if (err == ERANGE) return TakeAnswer();
  Answered(err ? err : ERANGE);  // its range has changed
}

void ScanFetch::TakeAnswer() {
  const std::string before = request_.startkey();
  if (const int wrong = MoveOn(response_)) return Fail(wrong);
  Store(response_, scan_.rows());
  if (follower_ ? found_ != Found::kGap : buffer || !response_.has_nextkey()) return End();
  if (request_.startkey() == before) {  // no progress, although there are more rows
    const bool hard = client().mountMode().IsHard();
    return TryAgain(JudgeRowStatus(EAGAIN, hard, clk::MonoMs(), &tries_));
  }
  // Each step forward gets a new set of tries.
  tries_ = {};
  // After a gap, Follow has dropped the buffer together with the rows it saw ahead.
  if (!filling_) filling_ = std::make_unique<ScanBuffer>();
  LookUp(0);
}

void ScanFetch::TryAgain(const TabletVerdict& verdict) {
  if (verdict.step == TabletStep::kDone) return Fail(verdict.error);
  verdict_ = verdict;
  // Goes through LookUp even when the tablet stays the same, so that a Stop() during the pause is
  // noticed.
  DoPause<&ScanFetch::LookUp>(verdict.delayMs);
}

int ScanFetch::MoveOn(const ScanResponse& reply) {
  // Merges, so that fields which the reply leaves out keep their values.
  if (reply.has_filter()) request_.mutable_filter()->MergeFrom(reply.filter());
  if (!reply.has_nextkey()) {
    isFinished_ = !follower_;
    return 0;
  }
  const int order = StringRef(reply.nextkey()).cmp(request_.startkey());
  // The same key again with rows would bring these rows forever. Without rows it's let through,
  // and TakeAnswer tries again after a pause.
  if (order < 0 || (order == 0 && reply.rows_size() > 0)) return EPROTO;
  if (!follower_) request_.set_startkey(reply.nextkey());
  return 0;
}

void ScanFetch::Store(const ScanResponse& reply, const iovec& payload) {
  clientStats.load()->scannumrows += static_cast<uint32_t>(reply.rows_size());
  clientStats.load()->scannumrowsprocessed += reply.numrowsprocessed();
  expectedSize_ = payload.iov_len;
  if (reply.rows_size() > 0) {
    filling_->TakeRows(reply, payload);
    if (shouldDecompress_ && schema_->ondrel) filling_->DecompressRows();
    // A follower's rows are handed over only in Follow, once it's clear that they count.
    if (!follower_) buffer = std::move(filling_);
  }
  if (follower_) Follow(reply);
  // For a follower, rows that don't count are an empty reply, too.
  emptyScans_ = buffer ? 0 : emptyScans_ + 1;
}

void ScanFetch::Follow(const ScanResponse& reply) {
  std::string first;
  if (reply.rows_size() > 0) {
    filling_->DropOthers(follower_);
    if (!filling_->rows().empty()) first = filling_->rows().front().key().view();
  }
  const bool goesOn = reply.has_nextkey() && !ReachesEnd(reply.nextkey());
  found_ = place_->Take(first, goesOn ? &reply.nextkey() : nullptr, clk::MonoMs());
  if (found_ == Found::kRows) {
    // Must come before MoveTo, because it may cut off rows. If the buffer is full after the fourth
    // of ten, the place moves behind the fourth, and the others are fetched again.
    filling_->DecodeRows(follower_);
    buffer = std::move(filling_);
    place_->MoveTo(follower_->NextKey(buffer->rows().back().key()));
  } else {
    filling_.reset();
  }
  // Needed after every reply, as MoveOn leaves a follower's start key alone.
  request_.set_startkey(place_->next());
}

// Works without tablets, puts or retries. If documents are to be decompressed, an earlier fetch
// must have set `schema_`.
int ScanFetch::TakeReply(const ScanResponse& reply, ScanBufferRef rows, const iovec& payload) {
  filling_ = std::move(rows);
  if (const int err = MoveOn(reply)) return err;
  Store(reply, payload);
  return 0;
}

void ScanFetch::Fail(int err) {
  // Final for followers as well, unlike the end of their range.
  isFinished_ = true;
  const Fid& fid = scan_.tablet;
  const auto table = table_->name();
  switch (err) {
    case EINVAL:
      // For documents, EINVAL isn't traced. The schema is null if getting it was what failed.
      if (!schema_ || !schema_->json) {
        TRACE(Client, ERROR,
              "Invalid Scan Request for table %s. Terminating Scan on tablet %u.%u.%u",
              table->c_str(), fid.cid, fid.cinum, fid.uniq);
      }
      return Finish(err);
    case EFBIG:
      return Finish(err);
    case EOPNOTSUPP:
      TRACE(Client, ERROR,
            "Scanner initialization failed since bulkload attribute is set on the table");
      return Finish(err);
  }
  TRACE(Client, ERROR,
        "Failed scanner initialization for table %s, Unexpected error: %s(%d) for fid %u.%u.%u",
        table->c_str(), STRERROR(err), err, fid.cid, fid.cinum, fid.uniq);
  Finish(err);
}

// A stream's end isn't final: more messages may follow.
void ScanFetch::ReachedEnd() {
  isFinished_ = !follower_;
  End();
}

void ScanFetch::End() {
  const int64_t tookMs = clk::MonoMs() - beganMs_;
  const int slowMs = slowOpsTraceThreshold.load(std::memory_order_relaxed);
  // Zero or less turns this off. The time covers the whole fetch, with its pauses and waits for
  // puts.
  if (slowMs > 0 && tookMs >= slowMs) {
    const Fid& fid = scan_.tablet;
    TRACE_SLOW(Client, "Scanner FetchData for table %s tablet %u.%u.%u took %ld ms",
               table_->name()->c_str(), fid.cid, fid.cinum, fid.uniq, tookMs);
  }
  Finish(0);
}

void ScanFetch::Finish(int err) {
  if (!isSchemaOld_) return Complete(err);
  // Kept here because Refreshed gets the error of the refresh instead.
  result_ = err;
  DoWaitingIn<&ScanFetch::Refreshed>(&SchemaLanes(), table_->primaryFid().cid,
                                     [this] { return Table::Of(*table_).schema().UpdateSchema(); });
}

// Ignores the refresh's error: whoever misses a family will ask the server for it.
void ScanFetch::Refreshed(int) { Complete(result_); }

}  // namespace vexa::fs
