// Asks the platform's roles library which roles exist and which users have them. The library stays
// loaded as long as the resolver lives. If it can't be loaded, a line on standard error says why,
// and no role exists. For one thread: the roles library may not support several.
#pragma once

#include <sys/types.h>

namespace vexa::fs {

class RoleResolver {
 public:
  // Falls back to the platform's default library when there is no path or it can't be loaded.
  explicit RoleResolver(const char* roleLibPath);
  ~RoleResolver();
  RoleResolver(const RoleResolver&) = delete;
  RoleResolver& operator=(const RoleResolver&) = delete;

  bool ValidateRolePresence(const char* role);
  // Sets count answers, one for each role.
  void GetSecurityMembership(uid_t uid, const char* const* roles, int count, bool* isMember);

 private:
  // What a roles library exports, with C linkage. The last two may be missing.
  using get_role_map_instance = void* (*)();
  using role_func = void (*)(void* roleMap, uid_t uid, const char* const* roles, int count,
                             bool* isMember);
  using validate_role_presence = bool (*)(void* roleMap, const char* role);
  using role_cleanup = void (*)(void* roleMap);

  int LoadRolesParser(const char* libPath);
  void Unload();

  void* soHandle_ = nullptr;
  void* roleMapHandle_ = nullptr;
  role_func getSecurityMembershipFn_ = nullptr;
  validate_role_presence validateRolePresenceFn_ = nullptr;
  role_cleanup cleanupFn_ = nullptr;
};

}  // namespace vexa::fs
