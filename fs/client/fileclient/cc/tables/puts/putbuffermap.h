// Finds the buffer that takes a row with this key and user.
#pragma once

#include <cstdint>
#include <map>

#include "fs/client/fileclient/cc/tables/puts/putbuffer.h"
#include "fs/server/db/rangemap.h"

namespace vexa::fs {

// The ranges of one user's buffers don't overlap. Guarded by the table's lock.
class PutBufferMap {
 public:
  DbClntPutBuffer* Lookup(const StringRef& key, uint32_t uid) {
    const auto user = users_.find(uid);
    return user == users_.end() ? nullptr : Deref(user->second.Find(key));
  }
  DbClntPutBuffer* FindOfAnyUser(const StringRef& key) {
    for (auto& [uid, ranges] : users_) {
      if (DbClntPutBuffer** const found = ranges.Find(key)) return *found;
    }
    return nullptr;
  }
  // A buffer of the same user with an overlapping range.
  DbClntPutBuffer* FindOverlap(const DbClntPutBuffer& buffer) {
    const auto user = users_.find(buffer.uid);
    return user == users_.end()
               ? nullptr
               : Deref(user->second.FindFirstInRange(buffer.startKey, buffer.endKey));
  }

  // No other buffer of the user may overlap with it.
  void Insert(DbClntPutBuffer* buffer) {
    users_[buffer->uid].Insert(buffer->startKey, buffer->endKey, buffer);
  }
  void Remove(const DbClntPutBuffer& buffer) {
    const auto user = users_.find(buffer.uid);
    user->second.Remove(buffer.startKey, buffer.endKey);
    if (user->second.Count() == 0) users_.erase(user);
  }

 private:
  static DbClntPutBuffer* Deref(DbClntPutBuffer** found) { return found ? *found : nullptr; }

  std::map<uint32_t, RangeMap<DbClntPutBuffer*>> users_;
};

}  // namespace vexa::fs
