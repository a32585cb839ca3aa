/*
 * Opens and creates files on absolute paths and returns them as streams. The work on the path is
 * passed to RunOnPath, which may run it several times and in several clusters, so an attempt must
 * leave nothing behind that would disturb the next one. CreateAt finds or makes the parent
 * directory, creates the file there, and for an existing file decides whether it may be opened or
 * emptied. Afterwards, Stream wraps the resulting inode and keeps the client of another cluster
 * connected for as long as the process runs.
 */
#include "fs/client/fileclient/cc/api_support/path_open.h"

#include <fcntl.h>

#include <cerrno>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {
namespace {

// With a null inode, `other` is destroyed on return, which releases its client: only an actual
// stream keeps the connection.
std::unique_ptr<InodePlus> Stream(InodeRef inode, hdfsStreamType type, ClientUse other) {
  if (!inode) return nullptr;
  // The inode belongs to that client. It is never released, as nothing tells when its last file is
  // closed.
  other.release();
  return std::make_unique<InodePlus>(std::move(inode), type, ThreadUser());
}

}  // namespace

// For an existing file that may be opened, this returns EEXIST and also sets `inode`. That lets a
// caller tell "opened" from "created"; create() turns the pair into success.
int CreateAt(PathTry& at, const CreateArgs& args, InodeRef* inode) {
  std::string_view parent, name;
  if (!SplitPath(at.path, &parent, &name)) return EISDIR;
  Fid dir;
  MkdirsOptions options = {.attr = args.attr, .createIntermediate = args.createParent};
  // Applies only to directories made on the way. The file itself gets `args.attr` unchanged.
  options.attr.canCompress = true;
  if (const int err = TraverseAndCreateDirs(at.client, parent, "", options, &dir, &at.trailPath)) {
    if (!at.trailPath.empty()) at.trailPath.append("/").append(name);
    at.usedCaches = !args.createParent;  // the missing directory may exist under another id
    return err;
  }
  // The directory id may come from a cache, so ENOENT from the create can mean an outdated id, and
  // the runner should try again.
  at.usedCaches = true;
  CreateOp op(dir, std::string(name));
  op.path = at.path;
  op.attr = args.attr;
  op.isDevice = args.isDevice;
  op.needContainerSize = args.nameSizeInBytes != nullptr;
  const int err = op.Wait(at.client);
  if (args.nameSizeInBytes && (err == 0 || err == EEXIST)) {
    *args.nameSizeInBytes = op.containerBytes;
  }
  if (err == EEXIST && (args.overwrite || args.append) && op.inode && op.attr.isRegular()) {
    // The remembered directory may have been moved away, with this file in it.
    WalkResult now;
    int error = LookupFid(at.client, at.path, {.skipCache = true}, &now);
    // Say /a was remembered and then renamed to /b. Creating /a/f would find the file that is now
    // /b/f, while a fresh lookup of /a/f gives another fid or ENOENT. Either error makes the
    // runner try again, now with empty caches.
    if (error == 0 && now.fid != op.inode->primaryFid()) error = ESTALE;
    if (error == ESTALE || error == ENOENT) at.client.names().ForgetAll();
    // Must come after the comparison of the fids, or a file that now belongs to another path would
    // lose its data.
    if (error == 0 && args.overwrite) error = CutToNothing(*op.inode, args.type);
    if (error) return error;
    *inode = std::move(op.inode);
  }
  if (err == 0) *inode = std::move(op.inode);
  return err;
}

hdfsStreamType getFileTypeFromFlags(int flags) {
  // O_RDONLY is 0 on Linux and can't be tested as a bit, so reading is what remains when neither
  // of the other two is set.
  if (flags & O_RDWR) return READ_WRITE_STREAM;
  return flags & O_WRONLY ? OUTPUT_STREAM : INPUT_STREAM;
}

std::unique_ptr<InodePlus> open(VexClient* client, hdfsStreamType type, std::string_view path,
                                int* err) {
  const bool writes = type & OUTPUT_STREAM;
  InodeRef inode;
  ClientUse other;
  const int result = RunOnPath(
      client, path,
      [&](PathTry& at) {
        int error = 0;
        inode = Open(at.client, at.path, nullptr, true, &at.trailPath, &error, writes);
        return error;
      },
      &other);
  if (err) *err = result;
  return Stream(std::move(inode), type, std::move(other));
}

int CutToNothing(const Inode& inode, hdfsStreamType type) {
  // The inode's own client, as the file may be in another cluster than the one where the caller
  // started.
  VexClient& client = *inode.client();
  // Only a stream that also reads needs this check. It has to precede the truncation, since the
  // data can't be brought back if opening then fails.
  if (type & INPUT_STREAM) {
    if (const int err = hasAccess(client, inode.primaryFid(), AccessRead)) return err;
  }
  VexClntFileAttr attr;
  attr.mask = TruncateBit;
  return SetAttr(client, inode.primaryFid(), attr, true, true, nullptr);
}

std::unique_ptr<InodePlus> create(VexClient* client, std::string_view path, const CreateArgs& args,
                                  int* err) {
  InodeRef inode;
  ClientUse other;
  const int result = RunOnPath(
      client, path,
      [&](PathTry& at) {
        const int error = CreateAt(at, args, &inode);
        // CreateAt sets `inode` only when it returns 0 or EEXIST, and neither leads to another
        // run, so no inode of an earlier attempt can be left here.
        return error == EEXIST && inode ? 0 : error;
      },
      &other);
  // EEXIST is an ordinary answer for callers that want neither to overwrite nor to append, so it
  // isn't traced.
  if (result && result != EEXIST) {
    TRACE_FAILURE(LibHdfsApiSupport, result, "Create failed for file %.*s, error: %s(%d)",
                  static_cast<int>(path.size()), path.data(), STRERROR(result), result);
  }
  if (err) *err = result;
  return Stream(std::move(inode), args.type, std::move(other));
}

}  // namespace vexa::fs
