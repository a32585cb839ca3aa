/*
 * Finds the ids of the service account by scanning the daemon's configuration for the user's name
 * and resolving that through FindUnixUser.
 */
#include "fs/hsm/src/common/administrator.h"

#include <cerrno>
#include <fstream>
#include <string>

#include "baseutils/src/cc/unix_users.h"
#include "fs/common/util.h"
#include "fs/hsm/src/common/text.h"

namespace vexa::fs::hsm {

int get_vexa_uid_and_gid(uint32_t* pUID, uint32_t* pGID) {
  std::ifstream conf(VexaHome() + "/conf/daemon.conf");
  for (std::string line; std::getline(conf, line);) {
    const std::string trimmed = trim_whitespace(line);
    if (trimmed.empty() || trimmed[0] == '#') continue;
    const size_t equals = line.find('=');
    if (equals == std::string::npos) return EINVAL;
    if (line.compare(0, equals, "vexa.daemon.user") != 0) continue;
    const std::string name = trim_whitespace(line.substr(equals + 1));
    if (name.empty()) return EINVAL;
    UnixUser user;
    // The first line with the name decides, and the ids are written only on success.
    if (const int err = FindUnixUser(name.c_str(), &user)) return err;
    *pUID = user.uid;
    *pGID = user.gid;
    return 0;
  }
  // A file that can't be opened ends here too, as getline fails at once.
  return ENOENT;
}

}  // namespace vexa::fs::hsm
