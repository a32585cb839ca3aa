// The tablets of a table: finding, adding, splitting, merging and moving them.
#include <algorithm>
#include <cerrno>

#include "tests/cluster/services/tables.h"

namespace vexa::cluster {
namespace {

// A key near the middle of the tablet; empty when it has too few rows.
std::string Middle(Tablet* tablet) {
  // Keeps the rows in place while the key is copied. The mutex is free again on return, so the
  // tablet may have changed by the time a caller uses the key.
  fs::MutexLock lock(tablet->mutex);
  if (tablet->rows.size() < 2) return "";
  // Of 5 rows this takes the third key, of 2 the second. It is never the first key, so a split
  // there leaves rows on both sides.
  return std::next(tablet->rows.begin(), static_cast<ptrdiff_t>(tablet->rows.size() / 2))->first;
}

}  // namespace

int TableServer::Lookup(const Call&, const fs::TabletLookupRequest& request,
                        fs::TabletLookupResponse* response) {
  int error = 0;
  const std::shared_ptr<Table> table = FindTable(request.table(), &error);
  if (!table) return error;
  // A client that asks for 0 tablets still gets the one for its key.
  table->Describe(request.key(), std::max(1u, request.numfids()), response);
  for (fs::TabletDesc& desc : *response->mutable_desc()) {
    const std::optional<Container> container = places_.Find(desc.fid().cid());
    // For a tablet in a snapshot, also names the container that the snapshot was taken of.
    if (container && container->snapshotOf != 0) desc.set_rwcid(container->snapshotOf);
  }
  return 0;
}

int TableServer::GetPartitions(const Call&, const fs::GetPartitionSplitsRequest& request,
                               fs::GetPartitionSplitsResponse* response) {
  Target target;
  if (const int error = Find(request.tablet(), &target)) return error;
  const std::string middle = Middle(target.tablet.get());
  // Offers one key at most, so a reader can divide a tablet into two parts; a tablet with fewer
  // than two rows gives none.
  if (!middle.empty()) response->add_startkeys(middle);
  return 0;
}

int TableServer::Stat(const Call&, const fs::TabletStatRequest& request,
                      fs::TabletStatResponse* response) {
  Target target;
  if (const int error = Find(request.tablet(), &target)) return error;
  fs::MutexLock lock(target.tablet->mutex);
  target.tablet->Describe(response->mutable_usage());
  return 0;
}

int TableServer::Split(const Call&, const fs::TabletSplitRequest& request,
                       fs::TabletSplitResponse* response) {
  Target target;
  if (const int error = Find(request.tablet(), &target)) return error;
  const std::string key = request.has_splitkey() ? request.splitkey() : Middle(target.tablet.get());
  // Too few rows, or an empty key in the request. That is no failure of the call: the client gets
  // 0 and the flag.
  if (key.empty()) {
    response->set_regiontoosmall(true);
    return 0;
  }
  const fs::Fid fid = tree_.NewFid(places_.Another(target.tablet->fid.cid));
  // The target's shared pointer keeps the tablet alive while the table works with the bare one. A
  // split that the table refuses becomes EINVAL.
  return target.table->Split(target.tablet.get(), key, fid) ? 0 : EINVAL;
}

int TableServer::Compact(const Call&, const fs::TabletCompactRequest& request,
                         fs::TabletCompactResponse*) {
  // There is nothing to compact in these tablets, so only their existence is checked.
  Target target;
  return Find(request.tablet(), &target);
}

int TableServer::Merge(const Call&, const fs::TabletMergeRequest& request,
                       fs::TabletMergeResponse*) {
  Target target;
  if (const int error = Find(request.tablet(), &target)) return error;
  return target.table->Merge(target.tablet.get()) ? 0 : EINVAL;
}

}  // namespace vexa::cluster
