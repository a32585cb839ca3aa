/*
 * Connects the procedures of the stream program to their handlers, and answers requests for
 * partition statistics and producer ids. The statistics combine two sources: the rows of a tablet
 * show which partitions there are, and the feeds of the store know the next number of each. The
 * orders set switches in those same feeds, so a change takes effect with the next request that
 * reads them, puts included.
 */
#include "tests/cluster/services/streams.h"

#include <cerrno>
#include <istream>

#include "fs/common/ondrel/keyformat.h"
#include "fs/proto/programs.h"
#include "tests/cluster/control/orders.h"

namespace vexa::cluster {

// Reads and Changes are given the field with the file that a request is about. Fetch and Heartbeat
// can name several tablets in one request, so they are registered without a field and admit each
// tablet themselves.
StreamServer::StreamServer(Store* store, TableServer* tables)
    : StoreProgram(store), tables_(tables) {
  On(fs::MessageFetchProc, &StreamServer::Fetch);
  Reads(fs::TopicFeedStatProc, &StreamServer::StatFeeds, &fs::TopicFeedStatRequest::tabletfid);
  Changes(fs::LogCompactionEventProc, &StreamServer::SwitchCompaction,
          &fs::LogCompactionEventRequest::streamfid);
  Changes(fs::InitPIDProc, &StreamServer::InitProducerId, &fs::InitPIDRequest::tabletfid);
  On(fs::HeartbeatProc, &StreamServer::Heartbeat);
  Changes(fs::SubscriptionProc, &StreamServer::Subscribe, &fs::SubscriptionRequest::tabletfid);
  Changes(fs::SubscriptionAckProc, &StreamServer::Acknowledge,
          &fs::SubscriptionUpdateAck::tabletfid);
  Changes(fs::JoinGroupProc, &StreamServer::Join, &fs::JoinGroupRequest::metatabletfid);
}

// Only the first tablet of a stream gives out ids. They come from the feeds of the whole store,
// not from the stream.
int StreamServer::InitProducerId(const Call&, const fs::InitPIDRequest& request,
                                 fs::InitPIDResponse* response) {
  constexpr uint32_t kWindow = 5;
  const std::shared_ptr<Tablet> tablet = store_.tablets.Find(request.tabletfid());
  if (!tablet) return ESTALE;
  fs::MutexLock lock(tablet->mutex);
  if (!tablet->Holds("")) return ERANGE;
  response->set_producerid(static_cast<uint64_t>(store_.feeds.NewProducer()));
  response->set_windowsize(kWindow);
  return 0;
}

// Describes a partition. `prefix`: what the keys of its messages begin with.
void StreamServer::Describe(const Table& table, int32_t feedId, std::string_view prefix,
                            fs::TopicFeedStatResponse* response) {
  fs::TopicFeedStatInfo* const info = response->add_feedinfos();
  info->set_feedid(static_cast<uint32_t>(feedId));
  info->set_seqprefix(prefix.data(), prefix.size());
  const int64_t next = store_.feeds.Next(table.fid, prefix);
  // The feeds hold the number that comes next, so 5 gives a highest number of 4. With 0 there is
  // no message yet, and the field stays unset.
  if (next > 0) info->set_maxseq(next - 1);
}

// Describes the partition of the start key. Only the tablet with the partition's last key knows all
// of it. Without a start key, describes all partitions that have messages in the tablet.
int StreamServer::StatFeeds(const Call&, const fs::TopicFeedStatRequest& request,
                            fs::TopicFeedStatResponse* response) {
  const std::shared_ptr<Tablet> tablet = store_.tablets.Find(request.tabletfid());
  const std::shared_ptr<Table> table = tablet ? tablet->table.lock() : nullptr;
  if (!table) return ESTALE;
  fs::MutexLock lock(tablet->mutex);
  fs::StringRef prefix;
  int32_t feedId = 0;
  if (!request.has_startkey()) {
    for (auto row = tablet->rows.begin(); row != tablet->rows.end();) {
      if (fs::OndrelKeyFormat::DecodeSeqPrefix(row->first, nullptr, &feedId, nullptr, &prefix)) {
        Describe(*table, feedId, prefix.view(), response);
        // A tilde sorts after digits and letters, so the search lands behind the last message of
        // this partition. That takes one step for each partition instead of one for each message,
        // and it always moves forward.
        row = tablet->rows.lower_bound(std::string(prefix.view()) + '~');  // after all numbers
      } else {
        ++row;
      }
    }
    return 0;
  }
  if (!tablet->Holds(request.startkey())) return ERANGE;
  // If the tablet ends at m and the request at p, the next key is m, where the client has to go on
  // asking. An empty end means that no tablet follows.
  if (!tablet->end.empty() && tablet->end < request.endkey()) response->set_nextkey(tablet->end);
  if (fs::OndrelKeyFormat::DecodeSeqPrefix(request.startkey(), nullptr, &feedId, nullptr,
                                           &prefix)) {
    Describe(*table, feedId, prefix.view(), response);
  }
  return 0;
}

void StreamServer::AddOrders(Orders* orders) {
  orders->Add("streams6 0|1", "whether servers count the messages of a row in its key (1 at first)",
              [this](std::istream& words, Orders::Lines*) {
                // Without a word to read, the value stays as it is here, so the bare order turns
                // the switch on.
                bool isOn = true;
                words >> isOn;
                store_.feeds.isVersion6 = isOn;
                return "";
              });
  orders->Add("liberties 0|1",
              "1: servers send families that nobody wants, and call partitions quiet early",
              [this](std::istream& words, Orders::Lines*) {
                // Here the bare order turns the switch off.
                bool isOn = false;
                words >> isOn;
                store_.feeds.takesLiberties = isOn;
                return "";
              });
  AddGroupOrders(orders);
}

}  // namespace vexa::cluster
