// Which buffers of a table may be sent now, and which have to wait for older ones.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/tables/puts/putbuffer.h"
#include "fs/common/linkedlist.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

// ---- Streams. The messages of one partition of a topic, a feed, have keys that begin with the
// same bytes up to the first ':'. Keys without one belong to no feed.

size_t GetOndrelTopicFeedSize(const StringRef& key);  // without the ':'
// What tablet and feed have in common.
void GetOndrelStartAndEndKeyForPutBuffer(const StringRef& tabletStart, const StringRef& tabletEnd,
                                         const StringRef& rowKey, std::string* startKey,
                                         std::string* endKey);
// Whether a stream's tablet, by its end, lies before the messages: what it holds tells of topics.
bool IsOndrelMetadataTablet(const StringRef& endKey);

// The buffers of a feed, from their first row until they have arrived, oldest first.
struct OndrelFeed {
  std::string prefix;
  LinkedList<DbClntPutBuffer, &DbClntPutBuffer::feedLink> buffers;
};

// ----

// From the hash of a user's row to the newest buffer on its way that has it.
class RowIndex {
 public:
  // Returns the former one, or null.
  DbClntPutBuffer* Replace(uint64_t hash, DbClntPutBuffer* buffer);
  // Unless a newer one has replaced it.
  void Remove(uint64_t hash, const DbClntPutBuffer* buffer);

 private:
  struct Slot {
    uint64_t hash;
    DbClntPutBuffer* buffer;  // null: free
  };
  // Where the hash is, or would be.
  size_t Find(uint64_t hash) const;
  void Grow();

  std::vector<Slot> slots_;  // a power of two, at least half of them free
  size_t count_ = 0;
};

// A buffer waits until those that left before it, and hold one of its rows, have arrived: so the
// last value put is the one that stays. Those of a feed go one at a time, in the order in which
// they were made. All others go side by side.
//
// Guarded by its table's lock.
class PutTurns {
 public:
  // One that takes the messages of this key's feed. It is the youngest.
  void JoinFeed(DbClntPutBuffer* buffer, const StringRef& key);
  // Whether it could be sent if it left now, as far as its feed is concerned.
  static bool MayLeave(const DbClntPutBuffer& buffer);

  // It takes no more rows, and all older ones of its feed have left. True when it can be sent.
  bool Leave(DbClntPutBuffer* buffer);
  // The servers have its rows, or won't get them. Adds those that can be sent now to `next`.
  void Arrived(DbClntPutBuffer* buffer, std::vector<DbClntPutBuffer*>* next);

 private:
  RowIndex rows_;
  std::map<std::string, OndrelFeed, std::less<>> feeds_;
};

}  // namespace vexa::fs
