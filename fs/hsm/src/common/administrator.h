// The account that runs the cluster's services. Files that the key store makes are given to it.
#pragma once

#include <cstdint>

namespace vexa::fs::hsm {

// Of the account that VEXA_HOME/conf/daemon.conf names. ENOENT without a name or such an account;
// EINVAL for a line that isn't a setting, before the name.
int get_vexa_uid_and_gid(uint32_t* pUID, uint32_t* pGID);

}  // namespace vexa::fs::hsm
