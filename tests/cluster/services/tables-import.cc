// Bulk loads: clients write files with sorted rows and hand them over.
#include <cerrno>
#include <utility>

#include "tests/cluster/control/requestlog.h"
#include "tests/cluster/services/tables.h"
#include "tests/cluster/store/spill.h"

namespace vexa::cluster {

// Each segment gets its own status, and a failed one doesn't stop those after it.
int TableServer::ImportSegments(const Call& call, const fs::ImportSegmentRequest& request,
                                fs::ImportSegmentResponse* response) {
  Target target;
  if (const int error = Find(request.tablet(), &target)) return error;
  for (const fs::ImportSegment& segment : request.segments()) {
    fs::ImportSegmentStatus* const told = response->add_segments();
    told->set_status(Import(call, target, segment.smentry().fid(), segment.smentry(),
                            segment.startkey(), segment.endkey(), told->mutable_splitkey()));
    // Asking for the mutable key marks the field as present even if it stays empty, so it is
    // cleared unless there is a place to split.
    if (told->splitkey().empty()) told->clear_splitkey();
  }
  return 0;
}

int TableServer::ImportBucket(const Call& call, const fs::ImportBucketRequest& request,
                              fs::ImportBucketResponse* response) {
  Target target;
  if (const int error = Find(request.tablet(), &target)) return error;
  const int status = Import(call, target, request.bucketfid(), {}, request.startkey(),
                            request.endkey(), response->mutable_splitkey());
  if (response->splitkey().empty()) response->clear_splitkey();
  return status;
}

// Checks the whole file before it writes any row, so a refused file leaves the tablet unchanged.
int TableServer::Import(const Call& call, const Target& target, const fs::Fid& file,
                        const fs::SpillMapEntry& entry, const std::string& first,
                        const std::string& last, std::string* splitKey) {
  {
    // The request came before, and its reply was lost.
    fs::MutexLock lock(importMutex_);
    // The file counts as done without being read, since the first import has erased it from the
    // tree.
    if (imported_.contains(file)) return 0;
  }
  if (const int status = statuses_.Next()) return status;
  std::vector<SpillRow> rows;
  const char* wrong = ReadSpill(chunks_, file, entry, &rows);
  // Both calls need at least one row, so ReadSpill has to report a file without rows as wrong.
  if (!wrong && (rows.front().key != first || rows.back().key != last)) {
    wrong = "a spill's first or last key isn't that of the request";
  }
  if (wrong) {
    log_->Complain(call.server, wrong);
    return EINVAL;
  }
  {
    Tablet& tablet = *target.tablet;
    fs::MutexLock lock(tablet.mutex);
    if (tablet.gone) return ESTALE;
    if (!tablet.Holds(first)) return ERANGE;
    // The rows are sorted, so holding the first and the last key means holding all. If the tablet
    // ends at m and the rows run from k to p, the client gets m as the key to split at.
    if (!tablet.Holds(last)) {
      *splitKey = tablet.end;
      return EBADFD;
    }
    const Stamp now = tablet.Now();
    auto place = tablet.rows.lower_bound(first);  // where the next row goes
    for (SpillRow& row : rows) {
      if (row.families.empty()) continue;
      // The place serves as a hint: after each row it moves one further, which is where the next
      // sorted key belongs unless stored rows lie between. A row that exists already is kept, and
      // the families are written into it.
      place = tablet.rows.try_emplace(place, std::move(row.key));
      for (auto& [family, bytes] : row.families) {
        tablet.bytes += bytes.bytes.size();
        place->second.Write(family, std::move(bytes), now, *target.schema);
      }
      ++place;
    }
    // Taken inside the tablet's lock. The check at the top released this mutex before the tablet
    // was locked, so the two are nested in this order only.
    fs::MutexLock importLock(importMutex_);
    imported_.insert(file);
  }
  fs::MutexLock lock(tree_.mutex);
  int ignored;
  if (Node* const node = tree_.Find(file, &ignored)) tree_.Erase(node);
  return 0;
}

}  // namespace vexa::cluster
