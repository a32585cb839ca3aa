// The program for streams (37), whose rows the table servers keep. Both file servers share this
// object.
#pragma once

#include <chrono>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"
#include "fs/proto/ondrel.pb.h"
#include "tests/cluster/services/storeprogram.h"

namespace vexa::cluster {

class Table;
class TableServer;

class StreamServer : public StoreProgram {
 public:
  StreamServer(Store* store, TableServer* tables);

  void AddOrders(Orders* orders) override;

 private:
  int InitProducerId(const Call&, const fs::InitPIDRequest&, fs::InitPIDResponse*);
  int StatFeeds(const Call&, const fs::TopicFeedStatRequest&, fs::TopicFeedStatResponse*);
  void Describe(const Table& table, int32_t feedId, std::string_view prefix,
                fs::TopicFeedStatResponse* response);

  // streams-compaction.cc
  int SwitchCompaction(const Call&, const fs::LogCompactionEventRequest&,
                       fs::LogCompactionEventResponse*);

  // streams-fetch.cc
  int Fetch(const Call&, const fs::MessageFetchRequest&, fs::MessageFetchResponse*, Reply*);
  int Notify(const fs::MessageFetchRequest&, fs::MessageFetchResponse*, Reply*);

  // A consumer. It is told when there is something in partitions where it has found nothing.
  struct Listener {
    std::map<std::pair<fs::Fid, std::string>, int64_t> quiet;  // where they ended
    std::chrono::steady_clock::time_point parked;              // when the request came that waits
    bool isParked = false;
  };

  TableServer* const tables_;
  fs::Mutex mutex_;
  std::map<std::string, Listener> listeners_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
