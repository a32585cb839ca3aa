// Calls of a mount on paths: see libhdfs/fuse_mount.h.

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/fuse/fuse_common.h"
#include "fs/client/fileclient/cc/fuse/fuse_read_pattern.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_mount.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

namespace {

// A call's client and path. When they are missing, errno says why.
struct Target {
  // A null `uri` leaves the path empty and so ends like an invalid one. Resetting `client` lets
  // the bool conversion cover both failures. `path` is only a view and owns no characters.
  Target(hdfsFS fs, const char* uri) : client(FuseClient(fs)) {
    if (!client) return;
    if (uri) path = parsePath(uri);
    if (!path.empty()) return;
    client = nullptr;
    Refuse("NULL or Invalid path");
  }
  explicit operator bool() const { return client != nullptr; }

  VexClient* client;
  std::string_view path;
};

// Empties a regular file: `fileSize` keeps its default of 0, and TruncateBit selects it. For other
// types, O_TRUNC succeeds without effect.
int CutFile(Inode& file) {
  VexClntFileAttr attr;
  if (!file.fattr().isRegular()) return 0;
  attr.mask = TruncateBit;
  return SetAttr(*file.client(), file.primaryFid(), attr, false, true, nullptr);
}

// The creator may use a new file, whatever its mode says.
int OpenAt(const Target& at, int flags, int mode, bool createFile,
           std::unique_ptr<InodePlus>* stream) {
  // On Linux the access modes are 0, 1 and 2, so 3 names none of them.
  if ((flags & O_ACCMODE) == O_ACCMODE) return EINVAL;
  const hdfsStreamType type = getFileTypeFromFlags(flags);
  int err = 0;
  if (createFile) {
    CreateArgs args = {.type = type};
    args.attr.mode = static_cast<uint32_t>(mode) & 07777;
    // The assignment is intended: a configured size of 0 leaves the mask empty, and no chunk size
    // is selected.
    if ((args.attr.chunkSize = CoreSite().chunkSize())) args.attr.mask = ChunkSizeBit;
    *stream = vexa::fs::create(at.client, at.path, args, &err);
    // Success also returns here, before the access check. Only an existing file without O_EXCL
    // goes on to be opened like any other.
    if (err != EEXIST || flags & O_EXCL) return err;
  }
  *stream = vexa::fs::open(at.client, type, at.path, &err);
  // From here on an error can come with an open stream in `*stream`, which the caller must close.
  if (!*stream) return err;
  Inode& inode = *(*stream)->inode();
  err = hasAccess(*inode.client(), inode.primaryFid(), fuseGetVexaAccessBits(flags));
  // The order matters, since cutting can't be undone: a user without access must not empty the
  // file. A stream that isn't for output ignores O_TRUNC.
  if (!err && flags & O_TRUNC && type & OUTPUT_STREAM) err = CutFile(inode);
  return err;
}

// Reads one of utimensat's times. False when it shall stay as it is.
bool TimeFrom(const timespec& time, uint64_t* ms) {
  // `*ms` is untouched in this case. UTIME_NOW below takes the time from this machine's clock, not
  // the server's.
  if (time.tv_nsec == UTIME_OMIT) return false;
  *ms = time.tv_nsec == UTIME_NOW ? static_cast<uint64_t>(clk::WallMs()) : MsOf(time);
  return true;
}

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

hdfsFile fuseOpenFile(hdfsFS fs, const char* path, int flags, int mode, uint8_t createFile) {
  const Target at(fs, path);
  if (!at) return nullptr;
  std::unique_ptr<InodePlus> stream;
  const int err = OpenAt(at, flags, mode, createFile, &stream);
  if (!err) return NewFuseFile(std::move(stream), flags, {});
  // OpenAt can fail after opening, for example when access is denied.
  if (stream) stream->closeFile(false);
  // Set after closing, which might change errno itself.
  errno = err;
  return nullptr;
}

hdfsFile fuseCreateFile(hdfsFS fs, const char* path, int flags, mode_t umask, mode_t mode) {
  // Creation is attempted whether or not `flags` has O_CREAT. With umask 022, mode 0666 becomes
  // 0644.
  return fuseOpenFile(fs, path, flags, static_cast<int>(mode & ~umask), 1);
}

int fuseCreateDevice(hdfsFS fs, const char* path, mode_t umask, mode_t mode, dev_t dev) {
  const Target at(fs, path);
  if (!at) return -1;
  // S_IFCHR | 0600 makes a device, while 0600 without type bits or with S_IFREG makes a regular
  // file.
  CreateArgs args = {.isDevice = mode & S_IFMT && !S_ISREG(mode)};  // like mknod
  if (args.isDevice) FillDeviceAttrs(&args.attr, &dev, mode);
  // Comes after FillDeviceAttrs, so the mode ends up as permission bits only, whatever that call
  // stored.
  args.attr.mode = mode & ~umask & 07777;
  int err = 0;
  const std::unique_ptr<InodePlus> file = vexa::fs::create(at.client, at.path, args, &err);
  if (file) file->closeFile(false);
  // Returns the error number itself and clears errno on success, whereas a bad client or path
  // gives -1.
  return errno = err;
}

int fuseGetAttr(hdfsFS fs, const char* path, FuseFileAttr* ffa) {
  if (!ffa) return Refuse("NULL fuse file attrs");
  const Target at(fs, path);
  if (!at) return -1;
  VexClntFileAttr attr;
  Fid fid;
  if (const int err = lookupattr(at.client, at.path, &attr, &fid)) return Fail(err);
  // The lookup delivers the id separately, but the conversion gets only `attr`.
  attr.fid = fid;
  return Result(fuseConvertToFuseFileAttrs(&attr, ffa));
}

// `buf` holds three areas in a row: `bufSize` bytes of stat structures, `bufSize` bytes of names,
// then one 8-byte offset per entry. So the caller must provide more than twice `bufSize`. With
// 4096 bytes and a stat of 144 bytes, 28 entries fit and their offsets take 224 bytes.
int fuseListDirectory(hdfsFS fs, const char* path, int* numEntries, uint64_t* cookie, char* buf,
                      uint32_t bufSize) {
  if (!numEntries || !cookie || !buf || bufSize == 0) return Refuse("NULL buffer");
  *numEntries = 0;
  const Target at(fs, path);
  if (!at) return -1;
  const size_t most = bufSize / sizeof(struct stat);  // there is room for more offsets
  std::vector<VexClntFileAttr> entries;
  // At least one entry is requested even if none fits, so that a buffer that is too small can be
  // told from the end of the directory.
  const ListOptions options = {.cookie = cookie,
                               .maxEntries = static_cast<uint32_t>(std::max<size_t>(most, 1))};
  if (const int err = readdirplus(at.client, at.path, options, &entries)) return Fail(err);
  auto* stat = reinterpret_cast<struct stat*>(buf);
  char* name = buf + bufSize;
  const char* const nameEnd = name + bufSize;
  auto* offset = reinterpret_cast<uint64_t*>(buf + 2 * size_t{bufSize});
  for (VexClntFileAttr& entry : entries) {
    // Checked beforehand, because fillFileInfo isn't told where the name area ends.
    const size_t nameBytes = std::min<size_t>(entry.name.size(), 255) + 2;
    if (static_cast<size_t>(*numEntries) == most ||
        nameBytes > static_cast<size_t>(nameEnd - name)) {
      break;
    }
    fillFileInfo(at.client, entry.name.c_str(), &entry, stat++, &name, &offset);
    *cookie = entry.offset;
    // The cookie now belongs to the last entry stored. Entries left over by the break are
    // therefore listed again by the next call.
    ++*numEntries;
  }
  // Returning 0 without entries would look like the end of the listing.
  return *numEntries == 0 && !entries.empty() ? Refuse("No room for an entry") : 0;
}

int fuseCreateDirectory(hdfsFS fs, const char* path, mode_t umask, mode_t mode) {
  return hdfsCreateDirectoryInternal(fs, path, nullptr, static_cast<int>(mode & ~umask));
}

int fuseChown(hdfsFS fs, const char* path, int uid, int gid) {
  return hdfsChown2(fs, path, uid, gid);
}

int fuseTruncate(hdfsFS fs, const char* path, tOffset newSize) {
  const Target at(fs, path);
  if (!at) return -1;
  // Must precede the cast below, which would turn -1 into an enormous size.
  if (newSize < 0) return Refuse("size cannot be negative");
  VexClntFileAttr attr;
  attr.mask = TruncateBit;
  attr.fileSize = static_cast<uint64_t>(newSize);
  return Result(vexa::fs::setattr(at.client, at.path, attr));
}

int fuseUtimens(hdfsFS fs, const char* path, const timespec* tv) {
  const Target at(fs, path);
  if (!at) return -1;
  static constexpr timespec kNow[2] = {{0, UTIME_NOW}, {0, UTIME_NOW}};
  // A null `tv` means now for both times, as for utimensat.
  if (!tv) tv = kNow;
  VexClntFileAttr attr;
  if (TimeFrom(tv[0], &attr.atime)) attr.mask |= AtimeBit;
  if (TimeFrom(tv[1], &attr.mtime)) attr.mask |= MtimeBit;
  // With UTIME_OMIT for both, nothing is sent, so a path that doesn't exist succeeds too.
  return attr.mask ? Result(vexa::fs::setattr(at.client, at.path, attr)) : 0;
}

int fuseCreateSymlink(hdfsFS fs, const char* oldPath, const char* newPath, int) {
  VexClient* const client = FuseClient(fs);
  if (!client) return -1;
  // The link's text is only checked for being empty and isn't parsed as a path, so Target isn't
  // used here.
  if (!oldPath || !*oldPath || !newPath || !*newPath) {
    return Refuse("Either oldPath or newPath is invalid");
  }
  return Result(createSymlink(client, oldPath, newPath, true));
}

int fuseReadLink(hdfsFS fs, const char* path, char* buf, size_t bufsize) {
  if (!path || !buf || bufsize == 0) return Fail(EINVAL);
  const Target at(fs, path);
  if (!at) return -1;
  std::string target;
  if (const int err = vexa::fs::readlink(at.client, at.path, &target)) return err;
  // Cuts a long target silently: with `bufsize` 4, "abcdef" becomes "abc" and the terminator, and
  // the call still returns 0.
  buf[target.copy(buf, bufsize - 1)] = '\0';
  return 0;
}

int fuseRename(hdfsFS fs, const char* oldPath, const char* newPath) {
  // A missing client gives -1, but a failed rename gives the error number that hdfsRename left in
  // errno.
  if (!FuseClient(fs)) return -1;
  return hdfsRename(fs, oldPath, newPath) == 0 ? 0 : errno;
}
