// Parses paths and URIs, and keeps the directory in which relative paths begin.

#include <strings.h>
#include <unistd.h>

#include <cerrno>

#include "baseutils/src/cc/unix_users.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/config/fcclusterconf.h"
#include "fs/client/fileclient/cc/names/path_walk.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/common/errors.h"
#include "fs/common/mutex.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

static Mutex workingDirMtx;
// Never deleted, so it can still be used while static objects are destroyed at exit.
static std::string& WorkingDir() VEXA_REQUIRES(workingDirMtx) {
  static auto* dir = new std::string;
  return *dir;
}

// Ignores case. The size is tested first, because a view needn't end in a zero byte and
// strncasecmp might read past it.
static bool HasPrefix(std::string_view text, std::string_view prefix) {
  return text.size() >= prefix.size() &&
         strncasecmp(text.data(), prefix.data(), prefix.size()) == 0;
}

std::string_view parsePath(std::string_view uri) {
  constexpr std::string_view kWithHost = "vexafs://", kWithoutHost = "vexafs:";
  if (uri.starts_with('/')) return uri;
  if (HasPrefix(uri, kWithHost)) {
    const size_t path = uri.find('/', kWithHost.size());
    return path == std::string_view::npos ? std::string_view() : uri.substr(path);
  }
  if (HasPrefix(uri, kWithoutHost)) return uri.substr(kWithoutHost.size());
  return uri.find("://") == std::string_view::npos ? uri : std::string_view();
}

int normalize(std::string* path) {
  if (path->empty()) return EINVAL;
  // Works in place, as `end` never overtakes the character being read. "//a///b/" becomes "/a/b",
  // and "//" becomes "/".
  size_t end = 0;
  for (const char c : *path) {
    if (c != '/' || end == 0 || (*path)[end - 1] != '/') (*path)[end++] = c;
  }
  if (end > 1 && (*path)[end - 1] == '/') --end;
  path->resize(end);
  return 0;
}

std::string parseClusterName(std::string_view uri, bool* uriHasCluster) {
  constexpr std::string_view kPrefix = "/vexa/";
  if (uri.starts_with(kPrefix)) {
    uri.remove_prefix(kPrefix.size());
    if (uriHasCluster && !uri.empty()) *uriHasCluster = true;
    return std::string(uri.substr(0, uri.find('/')));
  }
  if (uriHasCluster) *uriHasCluster = false;
  if (FCClusterConfParser* const clusters = ccp.load(std::memory_order_acquire)) {
    const char* const name = clusters->GetDefaultClusterName();
    return name ? name : "";
  }
  // Before the start there is no shared list, so this call makes one for itself.
  ClusterConfParser list(nullptr);
  const char* const name = list.GetDefaultClusterName();
  return name ? name : "";
}

// The number when there is no name. When the system can't tell at the moment, an errno: with the
// number, relative paths would lead elsewhere for good.
static int FindOwnName(std::string* name) {
  const uint32_t uid = getuid();
  *name = apiCommonGetUserName(uid);
  // A name equal to the number means that none was found. Then the system is asked directly, which
  // tells a passing failure from a user who doesn't exist.
  if (*name != std::to_string(uid)) return 0;
  UnixUser user;
  const int err = FindUnixUser(uid, &user);
  if (!err) *name = user.name;
  return err == EINTR || err == EIO || IsOutOfRoom(err) ? err : 0;
}

int setWorkingDirectory(std::string_view path) {
  constexpr std::string_view kUser = "$USERNAME";
  const std::string_view given = parsePath(path);
  if (given.empty()) {
    TRACE(LibHdfsApiSupport, ERROR, "NULL or Invalid path");
    return EINVAL;
  }
  std::string dir(given);
  if (dir.find(kUser) != std::string::npos) {
    std::string user;
    if (const int err = FindOwnName(&user)) return err;
    // Goes on behind the inserted name, so a name that contains the placeholder itself can't keep
    // the loop running for ever.
    for (size_t at = 0; (at = dir.find(kUser, at)) != std::string::npos; at += user.size()) {
      dir.replace(at, kUser.size(), user);
    }
  }
  MutexLock lock(workingDirMtx);
  // A relative directory continues the current one: "b" after "/a" gives "/a/b". If the result is
  // too long, the old directory stays.
  if (!dir.starts_with('/')) dir = WorkingDir() + "/" + dir;
  if (dir.size() >= kMaxPath) return ENAMETOOLONG;
  WorkingDir() = std::move(dir);
  return 0;
}

std::string getWorkingDirectory() {
  // The copy is made under the lock, because another thread may replace the string right
  // afterwards.
  MutexLock lock(workingDirMtx);
  return WorkingDir();
}

}  // namespace vexa::fs
