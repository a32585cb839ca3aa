#include "fs/client/fileclient/cc/users/uid_cache.h"

#include <cerrno>

#include "baseutils/src/cc/unix_users.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

std::atomic<int64_t> UidCache::uidCacheTimeoutMillis{30 * 60 * 1000};

static int AskMachine(uint32_t uid, UserInfo* user) {
  UnixUser found;
  if (const int err = FindUnixUser(uid, &found)) {
    TRACE(UidCache, WARN, "GetUid failed, could not get userinfo for uid %u, error %d", uid, err);
    return err;
  }
  if (const int err = GetUnixGroups(found, &user->gids)) {
    TRACE(UidCache, ERROR, "Failed to get group information for user %s", found.name.c_str());
    return err;
  }
  user->userName = std::move(found.name);
  return 0;
}

std::shared_ptr<const UserInfo> UidCache::getUser(uint32_t uid) {
  std::shared_ptr<const UserInfo> user;
  return Lookup(uid, &user) ? user : Fetch(uid);
}

std::string UidCache::getEncryptedImpersonationMsg(uint32_t uid) {
  if (uidCacheTimeoutMillis == 0 || !AsksZuve()) return "";
  std::shared_ptr<const UserInfo> user;
  const bool known = Lookup(uid, &user);
  if (!known || (user && user->encryptedImpersonationMsg.empty())) user = Fetch(uid);
  return user ? user->encryptedImpersonationMsg : "";
}

void UidCache::resetCache() {
  MutexLock lock(mutex_);
  table_.clear();
  ++resets_;
}

bool UidCache::Lookup(uint32_t uid, std::shared_ptr<const UserInfo>* user) {
  MutexLock lock(mutex_);
  const auto it = table_.find(uid);
  if (it == table_.end()) return false;
  if (clk::MonoMs() - it->second.fetchedMs >= uidCacheTimeoutMillis) return false;
  *user = it->second.user;
  return true;
}

std::shared_ptr<const UserInfo> UidCache::Fetch(uint32_t uid) {
  MutexLock lock(mutex_);
  const uint64_t resets = resets_;
  lock.Unlock();

  auto user = std::make_shared<UserInfo>();
  const bool atZuve = AsksZuve();
  const int err = atZuve ? askZuve_(uid, user.get()) : AskMachine(uid, user.get());
  if (err) {
    // Known users stay as they are, but a user that the ZUVE doesn't know isn't looked up again
    // soon.
    if (!atZuve) return nullptr;
    TRACE(UidCache, ERROR, "user resolution request to ZUVE failed with err:%d for uid %u", err,
          uid);
    if (err != EINVAL) return nullptr;
    user = nullptr;
  }
  lock.Lock();
  if (uidCacheTimeoutMillis != 0 && resets == resets_) table_[uid] = Entry{user, clk::MonoMs()};
  return user;
}

}  // namespace vexa::fs
