// Groups, name and impersonation message of users, which nearly every request carries. They come
// from the ZUVE or from the machine's own user database, and are asked for again after a while.
// Any thread may call any operation; it can block while a user is being fetched.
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
  std::vector<uint32_t> gids;  // of the machine's users: the primary group first
  std::string userName;
  std::string encryptedImpersonationMsg;  // opaque; only the ZUVE gives one
};

class UidCache {
 public:
  // Asks the ZUVE for a user: 0 or an errno value; EINVAL means that it has no such user.
  using ZuveResolver = std::function<int(uint32_t uid, UserInfo* user)>;

  // Before other threads use the cache. Users are looked up on the machine without a resolver, and
  // while `asksZuve` says no. Once it says something else, resetCache is due.
  void init(
      ZuveResolver resolver, std::function<bool()> asksZuve = [] { return true; }) {
    askZuve_ = std::move(resolver);
    asksZuve_ = std::move(asksZuve);
  }

  // Null when the user is unknown or can't be had just now.
  std::shared_ptr<const UserInfo> getUser(uint32_t uid);
  // Whether getUser would answer without asking anybody, and `withMessage` also
  // getEncryptedImpersonationMsg.
  bool Knows(uint32_t uid, bool withMessage) {
    std::shared_ptr<const UserInfo> user;
    if (!Lookup(uid, &user)) return false;
    return !withMessage || !user || !user->encryptedImpersonationMsg.empty();
  }
  // Empty when there is none. A user that came without one is asked for anew.
  std::string getEncryptedImpersonationMsg(uint32_t uid);

  // Forgets everybody, also whom other threads are fetching just now: their answers may belong to
  // a ticket that is being replaced.
  void resetCache();

  // How long an answer holds, in all caches; 0 turns them off. 30 minutes unless the host says
  // otherwise.
  static std::atomic<int64_t> uidCacheTimeoutMillis;

 private:
  struct Entry {
    std::shared_ptr<const UserInfo> user;  // null: the ZUVE knows no such user
    int64_t fetchedMs = 0;
  };

  // True when the cache can answer, be it that there is no such user.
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
