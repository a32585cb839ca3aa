/*
 * Answers questions about users from a table, and asks the ZUVE or this machine when the table
 * can't. getUser accepts only entries that are young and of the current round, whereas messages
 * are also served from earlier rounds and, during a pause after failed renewals, when they are
 * old. Questions run without the mutex; a Moment taken beforehand lets Keep recognise answers that
 * a reset has overtaken.
 */
#include "fs/client/fileclient/cc/users/uid_cache.h"

#include <cerrno>
#include <utility>

#include "baseutils/src/cc/unix_users.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

std::atomic<int64_t> UidCache::uidCacheTimeoutMillis{30 * 60 * 1000};

// Requests to healthy servers wait for a new message only this long, and then not again for a
// while.
constexpr uint32_t kRenewalMs = 2'000;
constexpr int64_t kRenewalPauseMs = 30'000;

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

std::string UidCache::getEncryptedImpersonationMsg(uint32_t uid, std::string own) {
  if (FindMessage(uid, &own)) return own;
  // Without any message the caller has to wait for the ZUVE, so there is no limit. With one, the
  // wait ends after kRenewalMs and the old message is returned. FindMessage may already have
  // replaced `own` by a newer one from the table.
  const std::shared_ptr<const UserInfo> user = Fetch(uid, own.empty() ? 0 : kRenewalMs);
  return user && !user->encryptedImpersonationMsg.empty() ? user->encryptedImpersonationMsg : own;
}

bool UidCache::FindMessage(uint32_t uid, std::string* message) {
  if (uidCacheTimeoutMillis == 0 || !AsksZuve()) return true;
  MutexLock lock(mutex_);
  const auto it = table_.find(uid);
  const UserInfo* const user = it == table_.end() ? nullptr : it->second.user.get();
  const bool isKnown = user && !user->encryptedImpersonationMsg.empty();
  if (isKnown) *message = user->encryptedImpersonationMsg;
  // A message outlives LookUpAgain: when the round goes from 3 to 4, a young entry of round 3
  // still serves here if it has a message, although Lookup rejects it. Without a message, the
  // entry must be of round 4.
  if (it != table_.end() && !IsOld(it->second) && (isKnown || it->second.round == now_.round)) {
    return !user || !message->empty();
  }
  if (message->empty()) return false;
  const auto refused = renewUserAgainMs_.find(uid);
  return clk::MonoMs() < renewAgainMs_ ||
         (refused != renewUserAgainMs_.end() && clk::MonoMs() < refused->second);
}

void UidCache::resetCache() {
  MutexLock lock(mutex_);
  table_.clear();
  renewUserAgainMs_.clear();
  ++now_.resets;
}

bool UidCache::IsOld(const Entry& entry) {
  // With a timeout of 0, even an entry of this very millisecond is old.
  return clk::MonoMs() - entry.fetchedMs >= uidCacheTimeoutMillis;
}

bool UidCache::Lookup(uint32_t uid, std::shared_ptr<const UserInfo>* user) {
  MutexLock lock(mutex_);
  const auto it = table_.find(uid);
  if (it == table_.end()) return false;
  if (IsOld(it->second) || it->second.round != now_.round) return false;
  *user = it->second.user;
  return true;
}

std::shared_ptr<const UserInfo> UidCache::Fetch(uint32_t uid, uint32_t limitMs) {
  const Moment asked = Now();
  auto user = std::make_shared<UserInfo>();
  const bool atZuve = AsksZuve();
  const int err = atZuve ? askZuve_(uid, limitMs, user.get()) : AskMachine(uid, user.get());
  if (err) {
    // Known users stay as they are, but a user that the ZUVE doesn't know isn't looked up again
    // soon.
    if (!atZuve) return nullptr;
    TRACE(UidCache, ERROR, "user resolution request to ZUVE failed with err:%d for uid %u", err,
          uid);
    if (err != EINVAL) {
      MutexLock lock(mutex_);
      // Pauses follow only from renewals with a limit, whose callers have an old message to fall
      // back on.
      if (!limitMs) return nullptr;
      const int64_t againMs = clk::MonoMs() + kRenewalPauseMs;
      // A refusal such as EACCES pauses renewal for this uid alone; other errors, such as
      // ETIMEDOUT, pause it for all users.
      if (err != EACCES && err != EPERM && err != ENOENT) {
        renewAgainMs_ = againMs;
      } else if (asked.resets == now_.resets) {  // the ZUVE refuses only this user
        renewUserAgainMs_[uid] = againMs;
      }
      return nullptr;
    }
    user = nullptr;
  }
  Keep(uid, user, asked);
  return user;
}

void UidCache::Keep(uint32_t uid, std::shared_ptr<const UserInfo> user, const Moment& asked) {
  MutexLock lock(mutex_);
  if (uidCacheTimeoutMillis == 0 || asked.resets != now_.resets) return;
  // Stores the round of the question, not the current one. If LookUpAgain ran during the request,
  // the entry counts as outdated for getUser at once.
  table_[uid] = Entry{std::move(user), clk::MonoMs(), asked.round};
}

}  // namespace vexa::fs
