// Names of user and group numbers, for owners of files, credentials and trace texts, and the way
// back. Names are remembered for half a minute, for the whole process. Any thread may call these;
// what isn't remembered can take a request to the cluster (baseutils/src/cc/unix_users.h tells how
// to rule that out).
#pragma once

#include <cstdint>
#include <string>

namespace vexa::fs {

// The number itself when there is no name.
std::string apiCommonGetUserName(uint32_t uid);
std::string apiCommonGetGroupName(uint32_t gid);
// What a ticket says: comes before what is remembered and what the machine says.
void apiCommonSetIdName(uint32_t uid, const std::string& name);
void apiCommonClearIdTables();

// 0, or EINVAL for an unknown name.
int GetUid(const char* name, uint32_t* uid);
int GetGid(const char* name, uint32_t* gid);

}  // namespace vexa::fs
