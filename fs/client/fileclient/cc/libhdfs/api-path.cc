// Makes the paths that callers of the C file API pass absolute.

#include <cerrno>
#include <climits>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"

namespace vexa::fs {

static int MakeAbsolute(std::string_view path, std::string* absolute) {
  *absolute = path;
  if (!path.starts_with('/')) *absolute = getWorkingDirectory() + "/" + *absolute;
  return absolute->size() < PATH_MAX ? 0 : Fail(ENAMETOOLONG);
}

int FromUri(const char* uri, std::string* path) {
  if (!uri || !*uri) return Refuse("NULL or Invalid path");
  const std::string_view parsed = parsePath(uri);
  return parsed.empty() ? Refuse("Failed to parse uri") : MakeAbsolute(parsed, path);
}

int FromPath(const char* path, std::string* absolute) {
  return path && *path ? MakeAbsolute(path, absolute) : Refuse("NULL or Invalid path");
}

}  // namespace vexa::fs
