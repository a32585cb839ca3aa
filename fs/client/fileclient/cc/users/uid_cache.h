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
  // Asks the ZUVE for a user: 0 or an errno value; EINVAL means that it has no such user. It gives
  // up after `limitMs`, unless that is 0.
  using ZuveResolver = std::function<int(uint32_t uid, uint32_t limitMs, UserInfo* user)>;

  // Call it before other threads use the cache. Users are looked up on this machine if there is no
  // resolver, and while `asksZuve` returns false. When its answer changes, call resetCache.
  void init(ZuveResolver resolver, std::function<bool()> asksZuve = [] { return true; }) {
    askZuve_ = std::move(resolver);
    asksZuve_ = std::move(asksZuve);
  }

  // Null when the user is unknown or can't be looked up at present.
  std::shared_ptr<const UserInfo> getUser(uint32_t uid);
  // Whether getUser would answer from the cache.
  bool Knows(uint32_t uid) {
    std::shared_ptr<const UserInfo> user;
    return Lookup(uid, &user);
  }
  // Messages end after a while that only servers know. `own` is the one that the caller has kept
  // for this user, or empty; it is the answer when no newer one can be had soon. Empty when there
  // is none at all.
  std::string getEncryptedImpersonationMsg(uint32_t uid, std::string own = "");
  // Whether that would ask the ZUVE.
  bool MustAskForMessage(uint32_t uid, std::string own) { return !FindMessage(uid, &own); }

  struct Moment {
    uint64_t resets = 0;
    uint64_t round = 0;  // LookUpAgain
  };
  Moment Now() {
    MutexLock lock(mutex_);
    return now_;
  }
  // An answer of the ZUVE to somebody else. `asked`: from Now, before the question.
  void Keep(uint32_t uid, std::shared_ptr<const UserInfo> user, const Moment& asked);

  // Forgets all users, also those whom other threads are just looking up: their answers may belong
  // to a ticket that is being replaced.
  void resetCache();
  // The next question about each user goes to the source again. Messages stay until they are old:
  // handles that are still connected need them, also while the ZUVE is away.
  void LookUpAgain() {
    MutexLock lock(mutex_);
    ++now_.round;
  }

  // How long entries are valid, in all caches; 0 turns caching off. 30 minutes, unless the host
  // program changes it.
  static std::atomic<int64_t> uidCacheTimeoutMillis;

 private:
  struct Entry {
    std::shared_ptr<const UserInfo> user;  // null: the ZUVE knows no such user
    int64_t fetchedMs = 0;
    uint64_t round = 0;
  };

  static bool IsOld(const Entry& entry);
  // True when the cache has the answer, even if it is that there is no such user.
  bool Lookup(uint32_t uid, std::shared_ptr<const UserInfo>* user);
  // Replaces the message by a newer one that is known. False when the ZUVE has to be asked.
  bool FindMessage(uint32_t uid, std::string* message);
  std::shared_ptr<const UserInfo> Fetch(uint32_t uid, uint32_t limitMs = 0);

  bool AsksZuve() const { return askZuve_ && asksZuve_(); }

  ZuveResolver askZuve_;
  std::function<bool()> asksZuve_;
  Mutex mutex_;
  std::unordered_map<uint32_t, Entry> table_ VEXA_GUARDED_BY(mutex_);
  Moment now_ VEXA_GUARDED_BY(mutex_);
  // Until then, old messages do: all of them, and those of single users.
  int64_t renewAgainMs_ VEXA_GUARDED_BY(mutex_) = 0;
  std::unordered_map<uint32_t, int64_t> renewUserAgainMs_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::fs
