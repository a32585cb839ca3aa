// Decides which buffers of a table can be sent, and which must wait for older ones.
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

// ---- Streams. A feed consists of the messages of one partition of a topic. Their keys begin with
// the same bytes up to the first ':'. Keys without a ':' belong to no feed.

size_t GetOndrelTopicFeedSize(const StringRef& key);  // without the ':'
// The range that belongs to both the tablet and the feed.
void GetOndrelStartAndEndKeyForPutBuffer(const StringRef& tabletStart, const StringRef& tabletEnd,
                                         const StringRef& rowKey, std::string* startKey,
                                         std::string* endKey);
// Whether a stream's tablet, which ends here, is before the messages: then it describes topics.
bool IsOndrelMetadataTablet(const StringRef& endKey);

// The buffers of a feed, from their first row until they have arrived, oldest first.
struct OndrelFeed {
  std::string prefix;
  LinkedList<DbClntPutBuffer, &DbClntPutBuffer::feedLink> buffers;
};

// ----

// Maps the hash of a user's row to the newest unfinished buffer that contains it.
class RowIndex {
 public:
  // Returns the previous buffer, or null.
  DbClntPutBuffer* Replace(uint64_t hash, DbClntPutBuffer* buffer);
  // Does nothing if a newer buffer has replaced it.
  void Remove(uint64_t hash, const DbClntPutBuffer* buffer);

 private:
  struct Slot {
    uint64_t hash;
    DbClntPutBuffer* buffer;  // null: free
  };
  // Returns the slot of the hash, or the free one where it belongs.
  size_t Find(uint64_t hash) const;
  void Grow();

  std::vector<Slot> slots_;  // a power of two, at least half of them free
  size_t count_ = 0;
};

// A buffer waits until all buffers that contain one of its rows, and left before it, have arrived.
// So the last value put is the one that remains. Buffers of a feed are sent one at a time, in the
// order of their creation. All others are sent in parallel.
//
// Guarded by the table's lock.
class PutTurns {
 public:
  // Adds a new buffer for the messages of this key's feed.
  void JoinFeed(DbClntPutBuffer* buffer, const StringRef& key);
  // Whether the buffer's feed would allow sending it if it left now.
  static bool MayLeave(const DbClntPutBuffer& buffer);

  // The buffer takes no more rows, and all older ones of its feed have left. True when it can be
  // sent.
  bool Leave(DbClntPutBuffer* buffer);
  // The buffer's rows have been stored or have failed. Adds the buffers that can now be sent to
  // `next`.
  void Arrived(DbClntPutBuffer* buffer, std::vector<DbClntPutBuffer*>* next);

 private:
  RowIndex rows_;
  std::map<std::string, OndrelFeed, std::less<>> feeds_;
};

}  // namespace vexa::fs
