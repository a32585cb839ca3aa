// Caches the groups, name and impersonation message of users, which nearly every request contains.
// They come from the ZUVE or from the machine's own user database, and expire after a while. Any
// thread may call any function; it can block while a user is being looked up.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "fs/common/mutex.h"

namespace vexa::fs {

struct UserInfo {
  std::vector<uint32_t> gids;  // for users of this machine, the primary group comes first
  std::string userName;
  std::string encryptedImpersonationMsg;  // opaque; only the ZUVE gives one
};

class UidCache {
 public:
  // Asks the ZUVE for a user: 0 or an errno value; EINVAL means that it has no such user.
  using ZuveResolver = std::function<int(uint32_t uid, UserInfo* user)>;

  // Call it before other threads use the cache. Users are looked up on this machine if there is no
  // resolver, and while `asksZuve` returns false. When its answer changes, call resetCache.
  void init(
      ZuveResolver resolver, std::function<bool()> asksZuve = [] { return true; }) {
    askZuve_ = std::move(resolver);
    asksZuve_ = std::move(asksZuve);
  }

  // Null when the user is unknown or can't be looked up at present.
  std::shared_ptr<const UserInfo> getUser(uint32_t uid);
  // Whether getUser (and `withMessage`, also getEncryptedImpersonationMsg) would answer from the
  // cache.
  bool Knows(uint32_t uid, bool withMessage) {
    std::shared_ptr<const UserInfo> user;
    if (!Lookup(uid, &user)) return false;
    return !withMessage || !user || !user->encryptedImpersonationMsg.empty();
  }
  // Empty when there is none. If a cached user has none, the user is looked up again.
  std::string getEncryptedImpersonationMsg(uint32_t uid);

  // Forgets all users, also those whom other threads are just looking up: their answers may belong
  // to a ticket that is being replaced.
  void resetCache();

  // How long entries are valid, in all caches; 0 turns caching off. 30 minutes, unless the host
  // program changes it.
  static std::atomic<int64_t> uidCacheTimeoutMillis;

 private:
  struct Entry {
    std::shared_ptr<const UserInfo> user;  // null: the ZUVE knows no such user
    int64_t fetchedMs = 0;
  };

  // True when the cache has the answer, even if it is that there is no such user.
  bool Lookup(uint32_t uid, std::shared_ptr<const UserInfo>* user);
  std::shared_ptr<const UserInfo> Fetch(uint32_t uid);

  bool AsksZuve() const { return askZuve_ && asksZuve_(); }

  ZuveResolver askZuve_;
  std::function<bool()> asksZuve_;
  Mutex mutex_;
  std::unordered_map<uint32_t, Entry> table_ VEXA_GUARDED_BY(mutex_);
  uint64_t resets_ VEXA_GUARDED_BY(mutex_) = 0;
};

}  // namespace vexa::fs
