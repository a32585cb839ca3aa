// The places of messages in the partitions of a stream. Clients don't number them: they put rows
// under a key behind all others, and get told where each one went.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <utility>

#include "fs/common/fid.h"
#include "fs/common/mutex.h"

namespace vexa::cluster {

class Table;

// Of all streams. Its lock is the innermost.
class Feeds {
 public:
  struct Place {
    int64_t seq = -1;  // of the row's first message; -1: it has none, or brings its own place
    std::string key;   // where they are stored; empty: nowhere, for they are there already
  };
  // `key`: that of the put. `document`: the row's value, which tells how many messages it has, and
  // of which producer. 0 or a status for the row.
  int Take(const fs::Fid& table, std::string_view key, std::string_view document, Place* place)
      VEXA_EXCLUDES(mutex_);
  // The number that the next message gets. `seqPrefix`: what the keys of the partition share.
  int64_t Next(const fs::Fid& table, std::string_view seqPrefix) const VEXA_EXCLUDES(mutex_);

  int64_t NewProducer() { return ++lastProducer_; }

  // Clients leave room in their keys for the number of messages.
  std::atomic<bool> isVersion6{true};

 private:
  struct Feed {
    int64_t next = 0;
    std::map<std::pair<int64_t, int64_t>, int64_t> seen = {};  // producer, its number: the place
  };

  std::atomic<int64_t> lastProducer_{0};
  mutable fs::Mutex mutex_;
  std::map<std::pair<fs::Fid, std::string>, Feed> feeds_ VEXA_GUARDED_BY(mutex_);
};

// Whether the key is that of a message whose topic has been deleted or made anew since.
bool IsOfFormerTopic(const Table& table, std::string_view key);

}  // namespace vexa::cluster
