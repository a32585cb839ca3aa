// Creates directories and links on absolute paths: see path_open.h.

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
    SplitPath(at.path, &parent, &name);  // without a last name, `parent` is the whole path
    Fid fid;
    const int err = TraverseAndCreateDirs(at.client, parent, name,
                                          {.attr = attr, .containerBytes = nameSizeInBytes}, &fid,
                                          &at.trailPath);
    // ErrOtherCluster isn't a failure yet: with a trail path, RunOnPath calls this lambda again in
    // the other cluster.
    if (err && err != ErrOtherCluster) {
      TRACE_FAILURE(LibHdfsApiSupport, err, "mkdirs failed for %s, error %s(%d)", at.path.c_str(),
                    STRERROR(err), err);
    }
    return err;
  });
}

// Finds or creates the parent directory, then makes the link in it. The root has no last name to
// create, hence EEXIST.
int SymlinkAt(PathTry& at, std::string_view target, const MkdirsOptions& dirs) {
  std::string_view parent, name;
  if (!SplitPath(at.path, &parent, &name)) return EEXIST;
  Fid dir;
  if (const int err = TraverseAndCreateDirs(at.client, parent, "", dirs, &dir, &at.trailPath)) {
    // Only the parent was traversed, so the trail path ends there and still needs the link's name:
    // for /a/ln, where /a leads to /x in another cluster, /x becomes /x/ln.
    if (!at.trailPath.empty()) at.trailPath.append("/").append(name);
    return err;
  }
  // `dir` may be a remembered id that is outdated. With this flag, ENOENT from the next call makes
  // the runner forget the path and try once more.
  at.usedCaches = true;
  return createSymlink(at.client, dir, std::string(target), std::string(name), nullptr);
}

int createSymlink(VexClient* client, std::string_view target, std::string_view linkname,
                  bool createParent) {
  if (target.empty() || linkname.empty()) return EINVAL;
  MkdirsOptions dirs = {.createIntermediate = createParent};
  // These attributes are for directories that are missing on the way, not for the link: SymlinkAt
  // passes `dirs` on only to the traversal.
  dirs.attr.mode = getModeBits(0777);
  if (CoreSite().chunkSize()) {
    dirs.attr.mask = ChunkSizeBit;
    dirs.attr.chunkSize = CoreSite().chunkSize();
  }
  std::string trailPath;
  // With ErrOtherCluster, the trail path is dropped here and the error goes to the caller, because
  // this function doesn't continue in other clusters.
  return RunOnPathHere(
      *client, linkname, [&](PathTry& at) { return SymlinkAt(at, target, dirs); }, &trailPath);
}

// Checks the source first, then decides where the link goes, and creates it last. A link at the
// end of `source` isn't followed, so the link itself is what gets another name; one at the end of
// `destination` is followed, so it may lead to the directory to use.
static int MakeHardlink(VexClient* client, std::string_view source, std::string_view destination,
                        std::string* trailPath) {
  std::string_view parent, name, sourceName;
  if (source.empty() || destination.empty()) return EINVAL;
  const auto lookup = [&](std::string_view path, bool resolveLast, WalkResult* found) {
    // By now, other files or directories may have these names.
    const LookupOptions options = {
        .resolveLast = resolveLast, .needAttrs = true, .skipCache = true};
    const int err = LookupFid(*client, path, options, found);
    if (err == ErrOtherCluster && trailPath) *trailPath = found->trailPath;
    return err;
  };
  WalkResult file, dir;
  if (const int err = lookup(source, false, &file)) return err;
  // Besides refusing the root, SplitPath provides `sourceName`, which is needed if the destination
  // is a directory.
  if (file.attr.isDirectory() || !SplitPath(source, &parent, &sourceName)) return EISDIR;
  // With source /a/f and destination /b, the link becomes /b/f if /b is a directory. If /b can't
  // be looked up, for example because it doesn't exist yet, its parent is looked up instead and
  // the link becomes /b.
  if (lookup(destination, true, &dir) == 0) {
    if (!dir.attr.isDirectory()) return EEXIST;
    name = sourceName;
  } else {
    if (!SplitPath(destination, &parent, &name)) return ENOENT;
    if (const int err = lookup(parent, true, &dir)) {
      // The lookup covered only the parent, so the last name is added for the caller to continue
      // with.
      if (err == ErrOtherCluster && trailPath) trailPath->append("/").append(name);
      return err;
    }
    if (!dir.attr.isDirectory()) return ENOTDIR;
  }
  return Link(*client, file.fid, dir.fid, std::string(name));
}

int createHardlink(VexClient* client, std::string_view source, std::string_view destination,
                   std::string* trailPath) {
  const int err = MakeHardlink(client, source, destination, trailPath);
  // ErrOtherCluster isn't traced, as the caller can go on with `trailPath`.
  if (err && err != ErrOtherCluster) {
    TRACE_FAILURE(LibHdfsApiSupport, err,
                  "createHardlink: failed with error code %d from %.*s to %.*s", err,
                  static_cast<int>(source.size()), source.data(),
                  static_cast<int>(destination.size()), destination.data());
  }
  return err;
}

}  // namespace vexa::fs
