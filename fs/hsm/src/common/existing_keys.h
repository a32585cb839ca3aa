// The files that hold the master keys of a cluster without a key store. The key store's set-up
// imports these keys. Functions return 0 or an errno, and log why they fail.
#pragma once

#include <string>

namespace vexa::fs::hsm {

// 32 bytes.
int getExistingZUVEKey(std::string* key);
int getExistingDAREKey(std::string* key);  // ENOENT without one
// Whether there is such a file that can be read; `path` may be null.
bool hasExistingDAREKey(std::string* path);

// The first name in the cluster list.
int get_current_cluster_name(std::string* cluster_name);

}  // namespace vexa::fs::hsm
