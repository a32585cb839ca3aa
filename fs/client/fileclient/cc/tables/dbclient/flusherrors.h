// Errors of a table's flushes in the background, if nobody waited for all of their rows. Each user
// has one, which is kept until a call for that user takes it; only calls that return it to the
// program may do that. Files have WriteErrors.
#pragma once

#include <atomic>
#include <cstdint>
#include <unordered_map>

#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class Inode;

// Any thread may call it. `uid`: by default, that of the thread's user.
class FlushErrors {
 public:
  explicit FlushErrors(Inode* table) : table_(table) {}

  // Whether a row failed because of what it is or whose it is. Others were lost.
  static bool IsRefusal(int err);

  // `isLoss`: rows were lost, whatever the error.
  void Record(uint32_t uid, int err, bool isLoss = false);

  int Get(uint32_t uid = Identity::kNoId);
  int Take(uint32_t uid = Identity::kNoId);
  // Whether any user has one.
  bool any() const { return any_.load(std::memory_order_relaxed); }
  // True once for each error, for calls that fail because of it but can't return it.
  bool TakeNew();

  // For calls that don't say for whom they are made: tells once that rows were lost, and leaves the
  // errors to their users. A row that was refused concerns only its own user.
  int TakeLoss();
  // For callers who remember which errors they have told. The table's errors are numbered: if
  // another call has taken the user's latest one, but it is later than `*told`, this returns it
  // again. `*told` becomes its number.
  int Tell(uint32_t uid, uint32_t* told);
  // Of errors so far.
  uint32_t count() const { return count_.load(std::memory_order_acquire); }

 private:
  struct Error {
    int err = 0;
    uint32_t number = 0;
    bool isTaken = true;
    bool isNew = false;          // for TakeNew
    bool isNewToOthers = false;  // for TakeLoss
  };

  // Replaces kNoId by the thread's user. False if he isn't known or no user has an error.
  bool Identify(uint32_t* uid) const;

  Inode* const table_;
  std::atomic<bool> any_{false};
  std::atomic<uint32_t> count_{0};
  Mutex mtx_;                                                          // innermost
  std::unordered_map<uint32_t, Error> ofUsers_ VEXA_GUARDED_BY(mtx_);  // by uid
};

}  // namespace vexa::fs
