/*
 * Translates numeric ids to names through two process-wide caches, one for users and one for
 * groups, and names to ids without a cache. A lookup that misses asks the system with the mutex
 * released, then takes it again to settle which result is kept. Names set from outside go into the
 * same user cache, so later lookups find them first.
 */
#include "fs/client/fileclient/cc/users/id_names.h"

#include <cerrno>

#include "baseutils/src/cc/unix_users.h"
#include "fs/common/agingmap.h"
#include "fs/common/mutex.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

namespace {

class IdNames {
 public:
  using AskSystem = int (*)(uint32_t id, std::string* name);
  explicit IdNames(AskSystem askSystem) : askSystem_(askSystem) {}

  std::string Get(uint32_t id) {
    {
      MutexLock lock(mutex_);
      if (const std::string* name = names_.Find(id)) return *name;
    }
    // The decimal number stands in for a missing name. If the lookup for id 1000 fails, `name`
    // becomes "1000", and the comparisons below recognise that as "no name found".
    const std::string number = std::to_string(id);
    std::string name;
    if (askSystem_(id, &name) != 0 || name.empty()) name = number;
    // Another thread may have stored a name meanwhile. That stays, unless it is only the number.
    MutexLock lock(mutex_);
    const std::string* known = names_.Find(id);
    // If "1000" is cached and this lookup found "alice", the code goes on and replaces the number;
    // a cached "bob" would win over "alice".
    if (known && *known != number) return *known;
    // If the cluster wasn't asked, the number isn't stored, so that the next caller can ask.
    if (name != number || !MachineUsersOnly::Holds()) names_.Put(id, name);
    return name;
  }

  void Set(uint32_t id, const std::string& name) {
    MutexLock lock(mutex_);
    names_.Put(id, name);
  }

  void Clear() {
    MutexLock lock(mutex_);
    names_.RemoveIf([](uint32_t, const std::string&) { return true; });
  }

 private:
  const AskSystem askSystem_;
  Mutex mutex_;
  AgingMap<uint32_t, std::string> names_ VEXA_GUARDED_BY(mutex_){65536, 30'000};
};

// Never destroyed: threads may still ask while the process ends.
IdNames& Users() {
  static IdNames& users = *new IdNames(getUsernameInternal);
  return users;
}

IdNames& Groups() {
  static IdNames& groups = *new IdNames(getGroupnameInternal);
  return groups;
}

}  // namespace

std::string apiCommonGetUserName(uint32_t uid) { return Users().Get(uid); }

std::string apiCommonGetGroupName(uint32_t gid) { return Groups().Get(gid); }

void apiCommonSetIdName(uint32_t uid, const std::string& name) { Users().Set(uid, name); }

void apiCommonClearIdTables() {
  Users().Clear();
  Groups().Clear();
}

int GetUid(const char* name, uint32_t* uid) {
  const int err = getUserIdInternal(name, uid, nullptr);
  // Whatever the lookup's error was, callers get EINVAL; only the trace keeps the original code.
  if (!err) return 0;
  TRACE(Client, ERROR, "GetUid failed, could not get userinfo for user %s, error %d", name, err);
  return EINVAL;
}

int GetGid(const char* name, uint32_t* gid) {
  const int err = getGroupIdInternal(name, gid);
  if (!err) return 0;
  TRACE(Client, ERROR, "GetGid failed, could not get groupinfo for group %s, error %d", name, err);
  return EINVAL;
}

}  // namespace vexa::fs
