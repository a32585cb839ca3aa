// The numbering of messages in the partitions of a stream. Clients don't number their messages:
// they put rows under a key that sorts after all others, and are told the place of each.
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

// For all streams. Its lock is the innermost.
class Feeds {
 public:
  struct Place {
    int64_t seq = -1;  // the row's first message; -1: it has none, or comes with its place
    std::string key;   // where to store the row; empty: nowhere, as it is stored already
  };
  // `key`: the put's key. `document`: the row's value, which contains the number of its messages
  // and their producer. Returns 0 or a status for the row.
  int Take(const fs::Fid& table, std::string_view key, std::string_view document, Place* place)
      VEXA_EXCLUDES(mutex_);
  // The number of the next message. `seqPrefix`: what the keys of the partition begin with.
  int64_t Next(const fs::Fid& table, std::string_view seqPrefix) const VEXA_EXCLUDES(mutex_);

  int64_t NewProducer() { return ++lastProducer_; }

  // Clients leave room in their keys for the number of messages.
  std::atomic<bool> isVersion6{true};
  // Servers may send families for which nobody asked, and call a partition quiet when they send its
  // last rows.
  std::atomic<bool> takesLiberties{false};

 private:
  struct Feed {
    int64_t next = 0;
    std::map<std::pair<int64_t, int64_t>, int64_t> seen = {};  // producer and its number: the place
  };

  std::atomic<int64_t> lastProducer_{0};
  mutable fs::Mutex mutex_;
  std::map<std::pair<fs::Fid, std::string>, Feed> feeds_ VEXA_GUARDED_BY(mutex_);
};

// Whether the key is of a message whose topic has since been deleted or created again.
bool IsOfFormerTopic(const Table& table, std::string_view key);

}  // namespace vexa::cluster
