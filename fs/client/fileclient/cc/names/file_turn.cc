/*
 * Keeps openings and removals of a file apart with one process-wide table that counts both per
 * Fid. A turn enters the table in TryBegin; if it can't begin, BeginTurnWA tries again each time
 * it is woken. The destructor takes the turn out, wakes those who wait, and drops an entry that
 * nobody uses.
 */
#include "fs/client/fileclient/cc/names/file_turn.h"

#include <unordered_map>

#include "fs/common/mutex.h"

namespace vexa::fs {

struct FileTurn::Users {
  int opening = 0;
  int removing = 0;  // includes waiting removals, which later openings let go first
  bool isBeingRemoved = false;
  WaitList ended;
};

// For all clusters together. When two have a file with the same id, a call may wait a moment for
// nothing.
struct FileTurn::Files {
  Mutex mutex;
  std::unordered_map<Fid, Users, Fid::Hash> users VEXA_GUARDED_BY(mutex);

  static Files& Get() {
    static Files& files = *new Files;
    return files;
  }
};

bool FileTurn::TryBeginLocked(Users& users) {
  if (kind_ == kOpen) {
    if (users.removing) return false;
    ++users.opening;
  } else {
    if (users.opening || users.isBeingRemoved) return false;
    users.isBeingRemoved = true;
  }
  return hasBegun_ = true;
}

bool FileTurn::TryBegin(const Fid& file, Kind kind) {
  file_ = file;
  kind_ = kind;
  Files& files = Files::Get();
  MutexLock lock(files.mutex);
  Users& users = files.users[file];
  // A removal counts before it begins, and TryBeginLocked doesn't count it again. So with two
  // openings under way and one removal waiting, a third opening waits until both have ended and
  // the removal is over.
  if (kind == kRemove) ++users.removing;
  return TryBeginLocked(users);
}

void FileTurn::Begin(VexClient& client, const Fid& file, Kind kind) {
  if (TryBegin(file, kind)) return;
  BeginTurnWA wait;
  wait.turn = this;
  wait.Wait(client);
}

void BeginTurnWA::Run(int) {
  FileTurn::Files& files = FileTurn::Files::Get();
  {
    MutexLock lock(files.mutex);
    // A waiting opening isn't counted, so the entry may be gone by now; then this makes a new one.
    FileTurn::Users& users = files.users[turn->file_];
    if (!turn->TryBeginLocked(users)) {
      return DoWaitIn<&BeginTurnWA::Run>(&users.ended, files.mutex);
    }
  }
  Complete(0);
}

FileTurn::~FileTurn() {
  if (!hasBegun_) return;
  Files& files = Files::Get();
  MutexLock lock(files.mutex);
  const auto entry = files.users.find(file_);
  Users& users = entry->second;
  if (kind_ == kOpen) {
    --users.opening;
  } else {
    --users.removing;
    users.isBeingRemoved = false;
  }
  users.ended.WakeAll();
  if (!users.opening && !users.removing && users.ended.empty()) files.users.erase(entry);
}

}  // namespace vexa::fs
