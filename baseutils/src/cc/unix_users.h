// Users and groups by name and number.
//
// This machine's database comes first. Clusters can have users of an external identity provider,
// which this database lacks; for those the client layer hands down a way to ask the cluster.
//
// Any thread may call these functions. They return 0 or an errno, ENOENT for an unknown user or
// group.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace vexa::fs {

struct UnixUser {
  std::string name;
  uint32_t uid = ~0u;
  uint32_t gid = ~0u;  // the primary group
};

struct UnixGroup {
  std::string name;
  uint32_t gid = ~0u;
  std::vector<std::string> members;  // without those whose primary group it is
};

// ---- This machine's database only

int FindUnixUser(const char* name, UnixUser* user);
int FindUnixUser(uint32_t uid, UnixUser* user);
int FindUnixGroup(const char* name, UnixGroup* group);
int FindUnixGroup(uint32_t gid, UnixGroup* group);
// The primary group first.
int GetUnixGroups(const UnixUser& user, std::vector<uint32_t>* gids);

// ---- The machine, then the cluster: these may wait for a request

// `uid` and `gid` may be null; gid is the user's primary group.
int getUserIdInternal(const char* username, uint32_t* uid, uint32_t* gid);
int getUsernameInternal(uint32_t uid, std::string* username);
int getGroupIdInternal(const char* groupname, uint32_t* gid);
int getGroupnameInternal(uint32_t gid, std::string* groupname);

// Functions that ask the cluster. If the name is null, they search by number. What the cluster
// doesn't say stays as it was.
struct ClusterUsers {
  int (*findUser)(const char* name, uint32_t uid, UnixUser* user);
  int (*findGroup)(const char* name, uint32_t gid, UnixGroup* group);
};
// `users` has to last as long as the process.
void SetClusterUsers(const ClusterUsers* users);

// While an object of this class lives, its thread doesn't ask the cluster. This is needed where the
// library starts or a client is created, because the cluster is asked through a client, and on
// threads that must not wait.
class MachineUsersOnly {
 public:
  MachineUsersOnly() { ++depth_; }
  ~MachineUsersOnly() { --depth_; }
  MachineUsersOnly(const MachineUsersOnly&) = delete;
  MachineUsersOnly& operator=(const MachineUsersOnly&) = delete;

  static bool Holds() { return depth_ > 0; }

 private:
  static thread_local int depth_;
};

}  // namespace vexa::fs
