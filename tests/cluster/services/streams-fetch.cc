// Messages for consumers. A request for messages is answered at once; a separate listening request
// waits until a partition that had none for the consumer gets some.
#include <cerrno>

#include "fs/common/ondrel/keyformat.h"
#include "tests/cluster/services/payload.h"
#include "tests/cluster/services/streams.h"
#include "tests/cluster/services/tables.h"

namespace vexa::cluster {

static void Name(const std::pair<fs::Fid, std::string>& feed,
                 fs::MessageFetchResponse::FeedInfo* info) {
  feed.first.CopyTo(info->mutable_tablefid());
  info->set_topicname(feed.second);
}

// Fetch answers every scan with its own status, and all rows go into one payload. A scan that
// finds a partition exhausted leaves a note in the listener's quiet map, which Notify compares
// with the partition's next number later.
int StreamServer::Fetch(const Call& call, const fs::MessageFetchRequest& request,
                        fs::MessageFetchResponse* response, Reply* reply) {
  if (request.requests().empty()) return Notify(call, request, response, reply);
  const User user(request.creds());
  std::string payload;
  bool isSealed = false;
  for (const fs::ScanRequest& one : request.requests()) {
    // The limit is tested before a scan, not during it. Scans past it get no entry at all, so
    // there can be fewer responses than requests, in the same order.
    if (payload.size() >= request.bufsz()) break;  // the others have to be asked for again
    const std::shared_ptr<Tablet> tablet = store_.tablets.Find(one.tablet());
    const std::shared_ptr<Table> table = tablet ? tablet->table.lock() : nullptr;
    fs::StringRef prefix;
    fs::OndrelKeyFormat::DecodeSeqPrefix(one.startkey(), nullptr, nullptr, nullptr, &prefix);
    // Read before the scan, which may miss messages that arrive during it.
    const int64_t end = table ? store_.feeds.Next(table->fid, prefix.view()) : 0;
    fs::ScanResponse* const told = response->add_responses();
    // Only the master follows new messages, but a snapshot has none.
    const bool isSnapshot = one.tablet().cid() >= kFirstSnapshotContainer;
    int status = places_.Admit(call.server, one.tablet().cid(), !isSnapshot);
    if (status == 0) status = tables_->ScanRows(call, user, one, told, &payload, &isSealed);
    if (status) told->Clear();
    told->set_status(status);
    // With liberties on, a scan that returned rows counts as quiet too.
    const bool isQuiet = told->rows_size() == 0 || store_.feeds.takesLiberties;
    // A failed scan, or one that left a next key, doesn't show that the partition has nothing
    // more, so it isn't noted.
    if (status || !isQuiet || told->has_nextkey()) continue;
    const std::pair feed(table->fid, std::string(prefix.view()));
    Name(feed, response->add_activetoinactivefeeds());
    fs::MutexLock lock(mutex_);
    // If the end was 5 and a message came during the scan, the next number is now 6, and Notify
    // reports the partition at its first look.
    listeners_[{call.server, request.listenerid()}].quiet[feed] = end;
  }
  AddPayload(isSealed, std::move(payload), &fs::MessageFetchResponse::mutable_msgfetchkey, response,
             reply);
  return 0;
}

int StreamServer::Notify(const Call& call, const fs::MessageFetchRequest& request,
                         fs::MessageFetchResponse* response, Reply* reply) {
  constexpr int kLookMs = 2;
  constexpr auto kLongest = std::chrono::seconds(20);
  const auto now = std::chrono::steady_clock::now();
  fs::MutexLock lock(mutex_);
  const auto [entry, isNew] = listeners_.try_emplace({call.server, request.listenerid()});
  Listener& listener = entry->second;
  response->set_isnewlistener(isNew);
  // A partition leaves the map when it is reported, so it is reported once until another Fetch
  // finds it quiet. With 5 noted, a next number of 5 keeps it and 6 reports it.
  std::erase_if(listener.quiet, [&](const auto& feed) {
    if (store_.feeds.Next(feed.first.first, feed.first.second) <= feed.second) return false;
    Name(feed.first, response->add_inactivetoactivefeeds());
    return true;
  });
  // The start is kept while the listener is parked. Setting it at each look would begin the 20
  // seconds anew and the wait would never end.
  if (!listener.isParked) listener.parked = now;
  // A new listener is answered at once. So is one with news, one that can't wait, and one whose
  // time is up; the flag is then false, and the next request starts a fresh wait.
  listener.isParked = request.canwait() && !isNew && response->inactivetoactivefeeds().empty() &&
                      now - listener.parked < kLongest;
  if (listener.isParked) reply->againMs = kLookMs;
  return 0;
}

}  // namespace vexa::cluster
