// A roles library: "auditor" exists, and user 7 is one.
#include <sys/types.h>

#include <cstring>

extern "C" {

void* getRoleMapInstance() {
  static int map;
  return &map;
}

void getSecurityMembership(void*, uid_t uid, const char* const* roles, int count, bool* isMember) {
  for (int i = 0; i < count; ++i) isMember[i] = uid == 7 && strcmp(roles[i], "auditor") == 0;
}

bool validateRolePresence(void*, const char* role) { return strcmp(role, "auditor") == 0; }

void cleanup(void*) {}

}  // extern "C"
