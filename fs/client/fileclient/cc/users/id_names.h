// Translates between names and numbers of users and groups, for owners of files, credentials and
// traces. Names are cached for half a minute, for the whole process. Any thread may call these;
// what isn't cached can take a request to the cluster (baseutils/src/cc/unix_users.h tells how to
// avoid that).
#pragma once

#include <cstdint>
#include <string>

namespace vexa::fs {

// Gives the number itself when there is no name.
std::string apiCommonGetUserName(uint32_t uid);
std::string apiCommonGetGroupName(uint32_t gid);
// Sets the name from a ticket, which overrides the cache and the machine's database.
void apiCommonSetIdName(uint32_t uid, const std::string& name);
void apiCommonClearIdTables();

// 0, or EINVAL for an unknown name.
int GetUid(const char* name, uint32_t* uid);
int GetGid(const char* name, uint32_t* gid);

}  // namespace vexa::fs
