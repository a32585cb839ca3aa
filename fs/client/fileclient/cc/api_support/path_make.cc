// Directories and links on absolute paths: see path_open.h.

#include <cerrno>

#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

int mkdirs(VexClient* client, std::string_view path, const VexClntFileAttr& attr,
           uint64_t* nameSizeInBytes) {
  return RunOnPath(client, path, [&](PathTry& at) {
    std::string_view parent = at.path, name;
    SplitPath(at.path, &parent, &name);  // without a last name the whole path is made
    Fid fid;
    const int err = TraverseAndCreateDirs(at.client, parent, name,
                                          {.attr = attr, .containerBytes = nameSizeInBytes}, &fid,
                                          &at.trailPath);
    if (err && err != ErrOtherCluster) {
      TRACE_FAILURE(LibHdfsApiSupport, err, "mkdirs failed for %s, error %s(%d)", at.path.c_str(),
                    STRERROR(err), err);
    }
    return err;
  });
}

int createSymlink(VexClient* client, std::string_view target, std::string_view linkname,
                  bool createParent) {
  if (target.empty() || linkname.empty()) return EINVAL;
  return RunOnPath(client, linkname, [&](PathTry& at) {
    std::string_view parent, name;
    if (!SplitPath(at.path, &parent, &name)) return EEXIST;
    MkdirsOptions options = {.createIntermediate = createParent};
    options.attr.mode = getModeBits(0777);
    if (CoreSite().chunkSize()) {
      options.attr.mask = ChunkSizeBit;
      options.attr.chunkSize = CoreSite().chunkSize();
    }
    Fid dir;
    if (const int err = TraverseAndCreateDirs(at.client, parent, "", options, &dir, nullptr)) {
      return err;
    }
    at.usedCaches = true;
    return createSymlink(at.client, dir, std::string(target), std::string(name), nullptr);
  });
}

int createHardlink(VexClient* client, std::string_view source, std::string_view destination) {
  std::string_view parent, name, sourceName;
  if (source.empty() || destination.empty()) return EINVAL;
  WalkResult file, dir;
  if (const int err =
          LookupFid(*client, source, {.resolveLast = false, .needAttrs = true}, &file)) {
    return err;
  }
  if (file.attr.isDirectory() || !SplitPath(source, &parent, &sourceName)) return EISDIR;
  if (LookupFid(*client, destination, {.needAttrs = true}, &dir) == 0) {
    if (!dir.attr.isDirectory()) return EEXIST;
    name = sourceName;
  } else {
    if (!SplitPath(destination, &parent, &name)) return ENOENT;
    if (const int err = LookupFid(*client, parent, {.needAttrs = true}, &dir)) return err;
    if (!dir.attr.isDirectory()) return ENOTDIR;
  }
  const int err = Link(*client, file.fid, dir.fid, std::string(name));
  if (err) {
    TRACE_FAILURE(LibHdfsApiSupport, err, "createHardlink: failed with error code %d from %.*s",
                  err, static_cast<int>(source.size()), source.data());
  }
  return err;
}

}  // namespace vexa::fs
