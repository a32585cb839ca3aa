#include "fs/client/fileclient/cc/tables/dbclient/flusherrors.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inode.h"

namespace vexa::fs {

bool FlushErrors::IsRefusal(int err) {
  return err == EACCES || err == EPERM || err == EINVAL || err == E2BIG;
}

void FlushErrors::Record(uint32_t uid, int err, bool isLoss) {
  const bool isRefused = !isLoss && IsRefusal(err);
  MutexLock lock(mtx_);
  any_ = true;
  Error& error = ofUsers_[uid];
  error.number = ++count_;
  error.isTaken = false;
  error.isNew = true;
  if (isRefused && error.isNewToOthers) return;  // they have yet to learn of the former one
  error.err = err;
  error.isNewToOthers = !isRefused;
}

bool FlushErrors::Identify(uint32_t* uid) const {
  return any() && (*uid != Identity::kNoId || table_->client()->GetCallerUid(uid) == 0);
}

int FlushErrors::Get(uint32_t uid) {
  if (!Identify(&uid)) return 0;
  MutexLock lock(mtx_);
  const auto error = ofUsers_.find(uid);
  return error == ofUsers_.end() || error->second.isTaken ? 0 : error->second.err;
}

int FlushErrors::Take(uint32_t uid) {
  uint32_t all = std::numeric_limits<uint32_t>::max();
  return Identify(&uid) ? Tell(uid, &all) : 0;
}

bool FlushErrors::TakeNew() {
  uint32_t uid = Identity::kNoId;
  if (!Identify(&uid)) return false;
  MutexLock lock(mtx_);
  const auto error = ofUsers_.find(uid);
  return error != ofUsers_.end() && std::exchange(error->second.isNew, false);
}

int FlushErrors::TakeLoss() {
  if (!any()) return 0;
  int err = 0;
  MutexLock lock(mtx_);
  for (auto& [uid, error] : ofUsers_) {
    if (std::exchange(error.isNewToOthers, false)) err = error.err;
  }
  return err;
}

int FlushErrors::Tell(uint32_t uid, uint32_t* told) {
  MutexLock lock(mtx_);
  const auto found = ofUsers_.find(uid);
  if (found == ofUsers_.end()) return 0;
  Error& error = found->second;
  const bool isToTell = !error.isTaken || error.number > *told;
  *told = error.number;
  error.isTaken = true;
  error.isNew = error.isNewToOthers = false;
  any_ = std::any_of(ofUsers_.begin(), ofUsers_.end(),
                     [](const auto& e) { return !e.second.isTaken; });
  return isToTell ? error.err : 0;
}

}  // namespace vexa::fs
