/*
 * Has the servers take over written spills, one request after the other, until all are stored or
 * the load fails. ImportSome takes spills of one tablet from the front of the list, Send makes one
 * request for them, and Settle turns the statuses into verdicts and carries them out. Spills that
 * need another try return to the front of the list, perhaps with another tablet, in a new file or
 * split in two. The counts behind the verdicts are kept in the spill, so they last from one round
 * to the next.
 */
#include "fs/client/fileclient/cc/tables/puts/bulkimport.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <iterator>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/dbclient/imports.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// Settle also recognises a busy spill by this very delay when it traces.
constexpr int64_t kBusyMs = 20'000;
constexpr int kMostBusy = 6;  // then the server may be unable to read this file

SpillVerdict JudgeSpillStatus(int status, bool hard, int64_t nowMs, BulkLoadSpill* spill) {
  switch (status) {
    case 0:
      return {};
    case EBUSY:
      // The first six busy answers cost 20 s each, so the seventh, after 120 s of waiting, has the
      // file rewritten. The count then starts again, so EBUSY alone never fails the load.
      if (spill->numBusy++ < kMostBusy) return {.step = SpillStep::kSend, .delayMs = kBusyMs};
      spill->numBusy = 0;
      return {.step = SpillStep::kRewrite};
    case ERANGE:
    case ESTALE:
    case EBADFD: {  // the tablet has only a part of the rows, or can't read the file
      // EBADFD is judged as if the tablet had moved, so it shares the tries and the delays of that
      // case, but it leads to a rewrite.
      const int moved = status == EBADFD ? ERANGE : status;
      const TabletVerdict tablet = JudgeTabletReply(moved, hard, nowMs, &spill->tries);
      // kDone means here that the tablet is given up, not that the rows are stored.
      if (tablet.step == TabletStep::kDone) return {.step = SpillStep::kFail};
      return {.step = status == EBADFD ? SpillStep::kRewrite : SpillStep::kRefresh,
              .delayMs = tablet.delayMs,
              .tablet = tablet};
    }
    default:
      return {.step = SpillStep::kFail};
  }
}

namespace {

struct SpillStatus {
  int status = 0;
  std::string splitKey = {};
};

// Imports a worker's spills one request after the other.
class Importer {
 public:
  Importer(BulkLoad* load, const std::function<bool(int64_t)>& pause)
      : load_(load), client_(*load->table->client()), pause_(pause) {}

  // Sends the next request, with spills of one tablet.
  int ImportSome(SpillList* spills);

 private:
  int Send(const SpillList& sent, std::vector<SpillStatus>* statuses);
  int SendSegments(const SpillList& sent, std::vector<SpillStatus>* statuses);
  int SendBucket(const BulkLoadSpill& spill, SpillStatus* status);
  int Settle(SpillList sent, const std::vector<SpillStatus>& statuses, SpillList* again);
  int Rewrite(std::unique_ptr<BulkLoadSpill> spill, const std::string& splitKey, SpillList* again);

  // Fills the fields that both kinds of request share. The schema version is read anew for each
  // request, so a retry carries the present one.
  template <typename Request>
  void Describe(const Fid& tablet, Request* request) const {
    tablet.CopyTo(request->mutable_tablet());
    *request->mutable_creds() = *load_->creds;
    request->set_schemaversion(Table::Of(*load_->table).schema().version());
  }
  int Failed(const BulkLoadSpill& spill, int err) const;

  BulkLoad* const load_;
  VexClient& client_;
  // Only a reference, so the function must outlive the importer.
  const std::function<bool(int64_t)>& pause_;
};

// Returns `err` unchanged, so that callers can trace and return in one statement.
int Importer::Failed(const BulkLoadSpill& spill, int err) const {
  char first[128], last[128];
  const Fid &tablet = spill.tabletFid(), &file = spill.spillFid();
  TRACE(BulkLoadClient, ERROR,
        "Import segment/bucket failed for table %s, startkey=[%s], endkey=[%s] tablet %u.%u.%u "
        "spillfid %u.%u.%u, err %d",
        load_->table->name()->c_str(),
        DumpPrintableString(spill.firstKey().view(), first, sizeof first),
        DumpPrintableString(spill.lastKey().view(), last, sizeof last), tablet.cid, tablet.cinum,
        tablet.uniq, file.cid, file.cinum, file.uniq, err);
  return err;
}

int Importer::SendSegments(const SpillList& sent, std::vector<SpillStatus>* statuses) {
  const Fid tablet = sent.front()->tabletFid();
  ImportSegmentRequest request;
  ImportSegmentResponse reply;
  Describe(tablet, &request);
  for (const auto& spill : sent) spill->AddSpillImportInfo(request.add_segments());
  int err = SendSegmentImportRequest(client_, tablet, request, &reply);
  // Some rows may already be stored, so the load has to be started again. The refresh lets it use
  // the tablet's new place.
  if (err == ESTALE) sent.front()->RefreshTablet({});
  // The statuses are matched with the spills by position, so with any other number of them Settle
  // would use a wrong entry or one that doesn't exist.
  if (!err && static_cast<size_t>(reply.segments_size()) != sent.size()) err = EPROTO;
  // An error of the request as a whole fails the load, while the statuses of single segments are
  // left to Settle.
  if (err) return Failed(*sent.front(), err);
  for (const ImportSegmentStatus& segment : reply.segments()) {
    statuses->push_back({segment.status(), segment.splitkey()});
  }
  return 0;
}

int Importer::SendBucket(const BulkLoadSpill& spill, SpillStatus* status) {
  ImportBucketRequest request;
  ImportBucketResponse reply;
  Describe(spill.tabletFid(), &request);
  spill.AddBucketImportInfo(&request);
  const int err = SendBucketImportRequest(client_, spill.tabletFid(), request, &reply);
  *status = {err, reply.splitkey()};
  // These are the codes that JudgeSpillStatus can handle. The two lists must agree, because a code
  // that is missing here fails the load before Settle can act on it.
  switch (err) {
    case 0:
    case EBUSY:
    case ERANGE:
    case EBADFD:
    case ESTALE:
      return 0;
    default:
      return Failed(spill, err);
  }
}

int Importer::Send(const SpillList& sent, std::vector<SpillStatus>* statuses) {
  const int64_t beganMs = clk::MonoMs();
  int err;
  // SendBucket takes just one spill, and ImportSome ensures this by stopping after the first.
  if (load_->isIncremental) {
    err = SendBucket(*sent.front(), &statuses->emplace_back());
  } else {
    err = SendSegments(sent, statuses);
  }
  // Failed requests are counted too, with their time and bytes.
  BulkLoad::Counts& counts = load_->counts;
  ++counts.importRpcs;
  counts.importRpcMs += static_cast<uint64_t>(clk::MonoMs() - beganMs);
  counts.importSpills += sent.size();
  for (const auto& spill : sent) counts.importBytes += spill->Size();
  return err;
}

int Importer::ImportSome(SpillList* spills) {
  SpillList sent;
  const Fid tablet = spills->front()->tabletFid();
  // Only neighbours in the list are joined. From spills of the tablets A, A, B, A, the first
  // request takes two, and the last one has to wait for a request of its own.
  while (!spills->empty() && spills->front()->tabletFid() == tablet) {
    sent.push_back(std::move(spills->front()));
    spills->pop_front();
    if (load_->isIncremental) break;
  }
  for (const auto& spill : sent) {
    if (const int err = spill->FlushFile()) return err;
  }
  std::vector<SpillStatus> statuses;
  if (const int err = Send(sent, &statuses)) return err;
  SpillList again;
  if (const int err = Settle(std::move(sent), statuses, &again)) return err;
  load_->counts.retries += again.size();
  // Put back in front in their old order, so that they are sent next. If 1, 2 and 3 of four spills
  // were sent and 2 has to be split, the list becomes 2a, 2b, 4, and the split counts as two
  // retries.
  spills->insert(spills->begin(), std::make_move_iterator(again.begin()),
                 std::make_move_iterator(again.end()));
  return 0;
}

int Importer::Settle(SpillList sent, const std::vector<SpillStatus>& statuses, SpillList* again) {
  // All spills are judged before any step is taken, so a failing one ends the load before a pause
  // or a rewrite.
  std::vector<SpillVerdict> verdicts;
  int64_t delayMs = 0;
  for (size_t i = 0; i < sent.size(); ++i) {
    verdicts.push_back(JudgeSpillStatus(statuses[i].status, client_.mountMode().IsHard(),
                                        clk::MonoMs(), sent[i].get()));
    if (verdicts[i].step == SpillStep::kFail) {
      return Failed(*sent[i], statuses[i].status);
    }
    delayMs = std::max(delayMs, verdicts[i].delayMs);
    if (verdicts[i].delayMs == kBusyMs) {
      const Fid &file = sent[i]->spillFid(), &tablet = sent[i]->tabletFid();
      TRACE(BulkLoadClient, WARN,
            "Received EBUSY err for table %s, spill %u.%u.%u, tab %u.%u.%u, Sleeping for %ld secs",
            load_->table->name()->c_str(), file.cid, file.cinum, file.uniq, tablet.cid,
            tablet.cinum, tablet.uniq, kBusyMs / 1000);
    }
  }
  // One pause covers the longest delay: with 0, 500 and 20000 ms it lasts 20 s.
  if (delayMs > 0 && !pause_(delayMs)) return ECANCELED;

  for (size_t i = 0; i < sent.size(); ++i) {
    int err = 0;
    switch (verdicts[i].step) {
      case SpillStep::kDone:
      case SpillStep::kFail:
        continue;
      case SpillStep::kSend:
        break;
      case SpillStep::kRefresh:
        err = sent[i]->RefreshTablet(verdicts[i].tablet);
        break;
      case SpillStep::kRewrite:
        // Must come before Rewrite, which takes the spill over and leaves sent[i] null. The check
        // after the switch then keeps it from being added twice.
        err = sent[i]->RefreshTablet(verdicts[i].tablet);
        if (!err) err = Rewrite(std::move(sent[i]), statuses[i].splitKey, again);
        break;
    }
    if (err) return err;
    if (sent[i]) again->push_back(std::move(sent[i]));
  }
  return 0;
}

int Importer::Rewrite(std::unique_ptr<BulkLoadSpill> spill, const std::string& splitKey,
                      SpillList* again) {
  // Splits only if the first key is below the split key and the last one isn't. For keys from b to
  // m, a split key of f or m gives two halves, while b or z leaves one file.
  if (!spill->firstKey().lt(splitKey) || !spill->lastKey().ge(splitKey)) {
    const int err = spill->WriteToFile();
    again->push_back(std::move(spill));
    return err;
  }
  BulkLoadSpill::Halves halves;
  if (const int err = spill->Split(splitKey, &halves)) return err;
  // Releases the old spill before the files of its halves are written.
  spill.reset();
  for (std::unique_ptr<BulkLoadSpill>& half : halves) {
    if (const int err = half->WriteToFile()) return err;
    again->push_back(std::move(half));
  }
  return 0;
}

}  // namespace

int ImportSpills(BulkLoad* load, SpillList spills, const std::function<bool(int64_t ms)>& pause) {
  Importer importer(load, pause);
  // ImportSome needs a list that isn't empty. Each turn removes the spills that are stored and may
  // bring others back, so the list can also grow through splits. After an error, the remaining
  // spills are dropped with the list.
  while (!spills.empty()) {
    if (const int err = importer.ImportSome(&spills)) return err;
  }
  return 0;
}

}  // namespace vexa::fs
