/*
 * Loads a roles library at run time and passes questions on to its functions. The constructor
 * tries the given path and then the default one; LoadRolesParser either sets up the handles and
 * functions or leaves them null. The query methods check for null functions, so a resolver without
 * a library still answers, with false.
 */
#include "fs/common/ace/roleresolver.h"

#include <dlfcn.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "fs/common/libutils.h"

namespace vexa::fs {

constexpr char kDefaultLibrary[] = "/opt/vexa/server/permissions/libvexa_roles_refimpl.so";

RoleResolver::RoleResolver(const char* roleLibPath) {
  if (roleLibPath && *roleLibPath) {
    // A failed attempt leaves no handle behind, so the second one starts afresh.
    if (LoadRolesParser(roleLibPath) == 0) return;
    fprintf(stderr,
            "Error loading roles library: %s, Will try to load default role library instead\n",
            roleLibPath);
  }
  if (LoadRolesParser(kDefaultLibrary) != 0) {
    fprintf(stderr,
            "Error loading roles from default library from %s, All roles in permission "
            "expressions will evaluate as false\n",
            kDefaultLibrary);
  }
}

RoleResolver::~RoleResolver() { Unload(); }

void RoleResolver::Unload() {
  // Must come before dlclose, which may unmap the code of the cleanup function.
  if (cleanupFn_ && roleMapHandle_) cleanupFn_(roleMapHandle_);
  if (soHandle_) dlclose(soHandle_);
  // These would dangle once the library is closed. Clearing them also makes a second Unload, as
  // from the destructor, do nothing.
  soHandle_ = roleMapHandle_ = nullptr;
  getSecurityMembershipFn_ = nullptr;
  validateRolePresenceFn_ = nullptr;
  cleanupFn_ = nullptr;
}

int RoleResolver::LoadRolesParser(const char* libPath) {
  soHandle_ = utils::LoadSO(libPath);
  if (!soHandle_) {
    fprintf(stderr, "Library '%s' failed to load\n", libPath);
    return EINVAL;
  }
  const auto resolve = [&](const char* name, const char* consequence = ".") {
    void* function = utils::ResolveFunction(soHandle_, name);
    if (!function) {
      fprintf(stderr, "Library '%s' does not export '%s' function%s\n", libPath, name, consequence);
    }
    return function;
  };
  const auto getRoleMap = reinterpret_cast<get_role_map_instance>(resolve("getRoleMapInstance"));
  getSecurityMembershipFn_ = reinterpret_cast<role_func>(resolve("getSecurityMembership"));
  // Nothing can be asked without these two. If validateRolePresence is missing, the library is
  // kept but ValidateRolePresence returns false for any role; if cleanup is missing, Unload skips
  // it.
  if (!getRoleMap || !getSecurityMembershipFn_) {
    Unload();
    return EINVAL;
  }
  validateRolePresenceFn_ =
      reinterpret_cast<validate_role_presence>(resolve("validateRolePresence"));
  cleanupFn_ =
      reinterpret_cast<role_cleanup>(resolve("cleanup", ", Variables will not be cleaned."));

  roleMapHandle_ = getRoleMap();
  // Lets the library read its roles now rather than at the first question.
  const char* role = "admin";
  // Only a place for the library to write to; the answer is ignored.
  bool isMember;
  getSecurityMembershipFn_(roleMapHandle_, 0, &role, 1, &isMember);
  return 0;
}

bool RoleResolver::ValidateRolePresence(const char* role) {
  return validateRolePresenceFn_ && validateRolePresenceFn_(roleMapHandle_, role);
}

void RoleResolver::GetSecurityMembership(uid_t uid, const char* const* roles, int count,
                                         bool* isMember) {
  // Leaves isMember untouched, and keeps a negative count from the library.
  if (count <= 0) return;
  // Filled beforehand so that the answers are defined, as false, when no library is loaded.
  std::fill_n(isMember, count, false);
  if (getSecurityMembershipFn_) {
    getSecurityMembershipFn_(roleMapHandle_, uid, roles, count, isMember);
  }
}

}  // namespace vexa::fs
