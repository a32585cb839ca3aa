// The account that runs the cluster's services. It becomes the owner of files that the key store
// creates.
#pragma once

#include <cstdint>

namespace vexa::fs::hsm {

// Gives the ids of the account that VEXA_HOME/conf/daemon.conf names. ENOENT when there is no name
// or no such account; EINVAL when a line before the name isn't a setting.
int get_vexa_uid_and_gid(uint32_t* pUID, uint32_t* pGID);

}  // namespace vexa::fs::hsm
