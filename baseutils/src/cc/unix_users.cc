#include "baseutils/src/cc/unix_users.h"

#include <grp.h>
#include <pwd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>

namespace vexa::fs {

thread_local int MachineUsersOnly::depth_ = 0;
static std::atomic<const ClusterUsers*> clusterUsers{nullptr};

// Calls one of the system's reentrant look-ups with a buffer that grows until the entry fits;
// groups can have very many members. On success, `use` gets the entry, which is valid only during
// that call.
template <typename Entry, typename LookUp, typename Use>
static int WithEntry(LookUp lookUp, Use use) {
  constexpr size_t kLargest = 8 << 20;
  std::vector<char> buffer(1024);
  for (;;) {
    Entry entry, *found = nullptr;
    const int err = lookUp(&entry, buffer.data(), buffer.size(), &found);
    if (err == ERANGE && buffer.size() < kLargest) {
      buffer = std::vector<char>(buffer.size() * 2);
      continue;
    }
    if (!found) return err ? err : ENOENT;
    use(*found);
    return 0;
  }
}

static auto CopyTo(UnixUser* user) {
  return [user](const passwd& entry) { *user = {entry.pw_name, entry.pw_uid, entry.pw_gid}; };
}

static auto CopyTo(UnixGroup* group) {
  return [group](const struct group& entry) {
    *group = {entry.gr_name, entry.gr_gid, {}};
    for (char** member = entry.gr_mem; *member; ++member) group->members.emplace_back(*member);
  };
}

int FindUnixUser(const char* name, UnixUser* user) {
  return WithEntry<passwd>([=](auto... rest) { return getpwnam_r(name, rest...); }, CopyTo(user));
}

int FindUnixUser(uint32_t uid, UnixUser* user) {
  return WithEntry<passwd>([=](auto... rest) { return getpwuid_r(uid, rest...); }, CopyTo(user));
}

int FindUnixGroup(const char* name, UnixGroup* found) {
  return WithEntry<group>([=](auto... rest) { return getgrnam_r(name, rest...); }, CopyTo(found));
}

int FindUnixGroup(uint32_t gid, UnixGroup* found) {
  return WithEntry<group>([=](auto... rest) { return getgrgid_r(gid, rest...); }, CopyTo(found));
}

int GetUnixGroups(const UnixUser& user, std::vector<uint32_t>* gids) {
  // The list may grow between two calls.
  int count = 16;
  do {
    gids->resize(count);
  } while (getgrouplist(user.name.c_str(), user.gid, gids->data(), &count) < 0 &&
           count > static_cast<int>(gids->size()));
  gids->resize(std::clamp<int>(count, 0, static_cast<int>(gids->size())));
  if (gids->empty()) return EIO;
  const auto primary = std::find(gids->begin(), gids->end(), user.gid);
  if (primary != gids->end()) std::swap(*primary, gids->front());
  return 0;
}

void SetClusterUsers(const ClusterUsers* users) {
  clusterUsers.store(users, std::memory_order_release);
}

static int AskCluster(const char* name, uint32_t id, UnixUser* user) {
  const ClusterUsers* cluster = clusterUsers.load(std::memory_order_acquire);
  if (!cluster || MachineUsersOnly::Holds()) return ENOENT;
  MachineUsersOnly noCircle;  // the request has users in it, too
  return cluster->findUser(name, id, user);
}

static int AskCluster(const char* name, uint32_t id, UnixGroup* group) {
  const ClusterUsers* cluster = clusterUsers.load(std::memory_order_acquire);
  if (!cluster || MachineUsersOnly::Holds()) return ENOENT;
  MachineUsersOnly noCircle;
  return cluster->findGroup(name, id, group);
}

int getUserIdInternal(const char* username, uint32_t* uid, uint32_t* gid) {
  UnixUser user;
  if (FindUnixUser(username, &user) != 0) {
    user = {};
    if (const int err = AskCluster(username, 0, &user)) return err;
  }
  // The cluster may know only one of the two.
  if ((uid && user.uid == ~0u) || (gid && user.gid == ~0u)) return ENOENT;
  if (uid) *uid = user.uid;
  if (gid) *gid = user.gid;
  return 0;
}

int getUsernameInternal(uint32_t uid, std::string* username) {
  UnixUser user;
  if (FindUnixUser(uid, &user) != 0) {
    user = {};
    if (const int err = AskCluster(nullptr, uid, &user)) return err;
    if (user.name.empty()) return ENOENT;
  }
  *username = std::move(user.name);
  return 0;
}

int getGroupIdInternal(const char* groupname, uint32_t* gid) {
  UnixGroup group;
  if (FindUnixGroup(groupname, &group) != 0) {
    group = {};
    if (const int err = AskCluster(groupname, 0, &group)) return err;
    if (group.gid == ~0u) return ENOENT;
  }
  *gid = group.gid;
  return 0;
}

int getGroupnameInternal(uint32_t gid, std::string* groupname) {
  UnixGroup group;
  if (FindUnixGroup(gid, &group) != 0) {
    group = {};
    if (const int err = AskCluster(nullptr, gid, &group)) return err;
    if (group.name.empty()) return ENOENT;
  }
  *groupname = std::move(group.name);
  return 0;
}

}  // namespace vexa::fs
