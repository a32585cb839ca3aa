#include "fs/client/fileclient/cc/names/file_turn.h"

#include <unordered_map>

#include "fs/common/mutex.h"

namespace vexa::fs {

namespace {

struct Users {
  int opening = 0;
  int removing = 0;  // includes waiting removals, which later openings let go first
  bool isBeingRemoved = false;
};

// For all clusters together. When two have a file with the same id, a thread may wait a moment for
// nothing.
struct Files {
  Mutex mutex;
  CondVar ended;
  std::unordered_map<Fid, Users, Fid::Hash> users VEXA_GUARDED_BY(mutex);
};
Files& files = *new Files;

}  // namespace

bool FileTurn::Begin(const Fid& file, Kind kind, bool mayWait) {
  MutexLock lock(files.mutex);
  if (kind == kOpen) {
    while (files.users[file].removing) {
      if (!mayWait) return false;
      files.ended.Wait(files.mutex);
    }
    ++files.users[file].opening;
  } else {
    Users& users = files.users[file];
    if (!mayWait && (users.opening || users.removing)) return false;
    ++users.removing;
    while (users.opening || users.isBeingRemoved) files.ended.Wait(files.mutex);
    users.isBeingRemoved = true;
  }
  file_ = file;
  kind_ = kind;
  hasBegun_ = true;
  return true;
}

FileTurn::~FileTurn() {
  if (!hasBegun_) return;
  MutexLock lock(files.mutex);
  const auto entry = files.users.find(file_);
  Users& users = entry->second;
  if (kind_ == kOpen) {
    --users.opening;
  } else {
    --users.removing;
    users.isBeingRemoved = false;
  }
  if (!users.opening && !users.removing) files.users.erase(entry);
  files.ended.NotifyAll();
}

}  // namespace vexa::fs
