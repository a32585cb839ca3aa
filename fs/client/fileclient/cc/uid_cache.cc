#include "fs/client/fileclient/cc/uid_cache.h"

#include <grp.h>
#include <pwd.h>

#include <algorithm>
#include <cerrno>

#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

std::atomic<int64_t> UidCache::uidCacheTimeoutMillis{30 * 60 * 1000};

static int AskMachine(uint32_t uid, UserInfo* user) {
  passwd entry, *found = nullptr;
  std::vector<char> buffer(1024);
  int rc;
  while ((rc = getpwuid_r(uid, &entry, buffer.data(), buffer.size(), &found)) == ERANGE) {
    buffer.resize(buffer.size() * 2);
  }
  if (!found) {
    TRACE(UidCache, WARN, "GetUid failed, could not get userinfo for uid %u, error %d", uid, rc);
    return rc ? rc : ENOENT;
  }
  // The groups may grow between two calls.
  int count = 16;
  do {
    user->gids.resize(count);
  } while (getgrouplist(found->pw_name, found->pw_gid, user->gids.data(), &count) < 0 &&
           count > static_cast<int>(user->gids.size()));
  user->gids.resize(std::clamp<int>(count, 0, static_cast<int>(user->gids.size())));
  if (user->gids.empty()) {
    TRACE(UidCache, ERROR, "Failed to get group information for user %s", found->pw_name);
    return EIO;
  }
  const auto primary = std::find(user->gids.begin(), user->gids.end(), found->pw_gid);
  if (primary != user->gids.end()) std::swap(*primary, user->gids.front());
  user->userName = found->pw_name;
  return 0;
}

std::shared_ptr<const UserInfo> UidCache::getUser(uint32_t uid) {
  std::shared_ptr<const UserInfo> user;
  return Lookup(uid, &user) ? user : Fetch(uid);
}

std::string UidCache::getEncryptedImpersonationMsg(uint32_t uid) {
  if (uidCacheTimeoutMillis == 0 || !askZuve_) return "";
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
  const int err = askZuve_ ? askZuve_(uid, user.get()) : AskMachine(uid, user.get());
  if (err) {
    // What is known stays as it is, but a user that the ZUVE denies is not asked for again soon.
    if (!askZuve_) return nullptr;
    TRACE(UidCache, ERROR, "user resolution request to ZUVE failed with err:%d", err);
    if (err != EINVAL) return nullptr;
    user = nullptr;
  }
  lock.Lock();
  if (uidCacheTimeoutMillis != 0 && resets == resets_) table_[uid] = Entry{user, clk::MonoMs()};
  return user;
}

}  // namespace vexa::fs
