/*
 * Opens, closes, reads and writes files for callers that hold an open stream as a number. An open
 * may block, so it runs as a waiting task, after a lookup of the parent directory where that is
 * possible. The other calls take a work area, fill it and start it under the file's primary fid;
 * the work area then issues the asynchronous operation and turns its result into an error code for
 * the callback. Writes that needn't wait skip the work area and go to the inode's write-behind. A
 * stream lives from a successful open until its close has ended.
 */
#include "fs/client/fileclient/cc/objectstore/host_files.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/async/filecall.h"
#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/data/stream_async.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/objectstore/host.h"

namespace vexa::fs {
namespace {

// How many finished work areas of reads and writes are kept for reuse.
constexpr int kKept = 64;

// Without O_CREAT this is a plain open and the mode is ignored. With O_CREAT alone, an existing
// name is acceptable, so EEXIST from create leads to an open. With O_EXCL too, EEXIST goes back to
// the caller.
std::unique_ptr<InodePlus> OpenOrCreate(VexClient* client, const std::string& path, int flags,
                                        mode_t mode, int* err) {
  const hdfsStreamType type = getFileTypeFromFlags(flags);
  if (!(flags & O_CREAT)) return open(client, type, path, err);
  CreateArgs args = {.append = !(flags & O_EXCL), .type = type};
  args.attr.mode = mode;
  args.attr.chunkSize = CoreSite().chunkSize();
  // A chunk size of 0 leaves the mask bit unset, so the attribute isn't marked as given.
  if (args.attr.chunkSize) args.attr.mask = ChunkSizeBit;
  std::unique_ptr<InodePlus> stream = create(client, path, args, err);
  // Something that isn't a file has the name.
  if (*err == EEXIST && args.append) return open(client, type, path, err);
  return stream;
}

// Returns 0 and sets the handle, or returns an error and leaves the handle alone. A null client
// means that the path itself names the cluster.
int Open(VexClient* client, std::string path, int flags, mode_t mode, uint64_t* fh) {
  int err = 0;
  const bool isOurs = client == nullptr;
  // GetClientFromPath writes the remaining path into the string it gets as output, so its input is
  // a separate copy.
  if (isOurs && !(client = GetClientFromPath(std::string(path).c_str(), &path, &err))) return err;
  std::unique_ptr<InodePlus> stream = OpenOrCreate(client, path, flags, mode, &err);
  if (!stream) {
    if (isOurs) ReleaseClient(client);
    // A missing stream must not look like success, so a failure without an error code becomes EIO.
    return err ? err : EIO;
  }
  *fh = HandleOf(stream.release());  // and the client: nothing tells when its last file closes
  return 0;
}

// Finds the directory's container first, so that opens can be queued by container and a slow one
// holds up fewer others.
struct OpenWA : FileCall<OpenWA> {
  static constexpr char kName[] = "AsyncOpen";

  // Acts for the calling thread's user. Without a client, the path tells the cluster.
  static void Start(VexClient* client, std::string_view path, std::function<int()> open,
                    CallbackFunc* cb, void* cbarg) {
    OpenWA* const wa = New();
    wa->Begin(client, cb, cbarg);
    std::string_view parent, name;
    // Without a client or a parent directory there is nothing to look up, so the open runs without
    // a container lane.
    if (!client || !SplitPath(path, &parent, &name)) {
      return wa->DoWaiting<&OpenWA::Opened>(std::move(open));
    }
    wa->open_ = std::move(open);
    wa->dir_.path = parent;
    wa->Do<&OpenWA::DirFound>(&wa->dir_);
  }

 private:
  // A file is in its directory's container, so only this server can keep the rest waiting.
  void DirFound(int err) {
    constexpr int kAtOnce = 32;
    static ContainerLanes& lanes = *new ContainerLanes(kAtOnce);
    // The lookup only serves to choose a lane. Its error isn't reported; the open runs anyway and
    // gives its own result.
    if (err) return DoWaiting<&OpenWA::Opened>(std::move(open_));
    DoWaitingIn<&OpenWA::Opened>(&lanes, dir_.result.fid.cid, std::move(open_));
  }
  void Opened(int err) { Complete(err); }

  std::function<int()> open_;
  LookupFidWA dir_;
};

// Deletes the stream whether or not the close succeeded, so the handle must not be used again
// after an error either.
struct CloseWA : FileCall<CloseWA> {
  static constexpr char kName[] = "AsyncClose";
  InodePlus* stream = nullptr;

  void Run(int) { closeAsync(stream, true, Next<&CloseWA::Closed>(), this); }
  void Closed(int err) {
    delete stream;
    Complete(err);
  }
};

struct HostReadWA : FileCall<HostReadWA> {
  static constexpr char kName[] = "AsyncRead";
  static constexpr int kKeep = kKept;

  InodePlus* stream = nullptr;
  StreamRead what;
  void* buffer = nullptr;
  ssize_t* bytesRead = nullptr;

  void Reset() { what = {}; }
  void Run(int) { preadAsync(stream, what, buffer, Next<&HostReadWA::Read>(), this); }
  // The result is a byte count or a negative error. 4096 gives 4096 bytes and error 0, while -5
  // gives 0 bytes and error 5.
  void Read(int bytes) {
    *bytesRead = std::max(bytes, 0);
    Complete(std::max(-bytes, 0));
  }
};

// Completes when the servers have the data.
struct HostWriteWA : FileCall<HostWriteWA> {
  static constexpr char kName[] = "AsyncWrite";
  static constexpr int kKeep = kKept;

  InodePlus* stream = nullptr;
  InodeRef inode;  // kept, as the stream may be closed by the end of the write
  // A copy of the caller's iovec, since writeAsync gets its address and the write goes on after
  // WriteFile has returned. The bytes themselves aren't copied and must stay in place until the
  // callback.
  iovec data = {};
  uint64_t offset = 0;
  ssize_t* bytesWritten = nullptr;
  WriteBehind::UnderWay underWay;

  // A finished work area may be kept for reuse, and must not hold on to the inode meanwhile.
  void Reset() { inode.reset(); }
  void Run(int) {
    writeAsync(stream, offset, &data, 1, static_cast<uint32_t>(data.iov_len), nullptr,
               Next<&HostWriteWA::Written>(), this, true);
  }
  void Written(int bytes) {
    // This must come before Complete, which ends the use of the work area that holds underWay. It
    // goes through the inode reference, not the stream, which may be gone.
    inode->writes().behind().Ended(&underWay);
    // On failure the count stays at the 0 that WriteFile stored.
    if (bytes >= 0) *bytesWritten = bytes;
    Complete(std::max(-bytes, 0));
  }
};

// Only the first buffer is used.
bool IsValid(uint64_t fh, const iovec* iov, int niov, off_t offset) {
  // Lengths stop at INT_MAX because results come back as an int whose negative values are errors.
  // A negative offset would turn into a huge position when cast to unsigned.
  return fh && iov && niov > 0 && iov->iov_len <= INT_MAX && offset >= 0;
}

}  // namespace

void OpenFile(uint64_t fs, const char* path, int flags, mode_t mode, uint64_t* fh, CallbackFunc* cb,
              void* cbarg) {
  if (!path) return cb(cbarg, EINVAL);
  // The path is copied into the closure, which runs after this call may have returned.
  OpenWA::Start(
      ClientOf(fs), path,
      [fs, path = std::string(path), flags, mode, fh] {
        return Open(ClientOf(fs), path, flags, mode, fh);
      },
      cb, cbarg);
}

void CloseFile(uint64_t fh, CallbackFunc* cb, void* cbarg) {
  InodePlus* const stream = StreamOf(fh);
  if (!stream) return cb(cbarg, EBADF);
  CloseWA* const wa = CloseWA::Take(stream->client(), stream->user(), cb, cbarg);
  wa->stream = stream;
  // Reads, waiting writes and closes all start under the same primary fid, which ties them to one
  // file.
  wa->Start(stream->inode()->primaryFid());
}

void ReadFile(uint64_t fh, struct iovec* iov, int niov, off_t offset, ssize_t* bytesRead,
              CallbackFunc* cb, void* cbarg) {
  *bytesRead = 0;
  // The count is already 0 here, so a refused read reports no bytes.
  if (!IsValid(fh, iov, niov, offset)) return cb(cbarg, EINVAL);
  InodePlus* const stream = StreamOf(fh);
  HostReadWA* const wa = HostReadWA::Take(stream->client(), stream->user(), cb, cbarg);
  wa->stream = stream;
  wa->what = {.pos = static_cast<uint64_t>(offset), .length = static_cast<uint32_t>(iov->iov_len)};
  wa->buffer = iov->iov_base;
  wa->bytesRead = bytesRead;
  wa->Start(stream->inode()->primaryFid());
}

void WriteFile(uint64_t fh, struct iovec* iov, int niov, off_t offset, ssize_t* bytesWritten,
               bool waitForFlush, CallbackFunc* cb, void* cbarg) {
  *bytesWritten = 0;
  InodePlus* const stream = StreamOf(fh);
  if (!IsValid(fh, iov, niov, offset)) return cb(cbarg, EINVAL);
  Inode* const inode = stream->inode();
  if (!waitForFlush) {
    // Write-behind takes over a whole page of the large page pool, so other memory is refused
    // before anything is handed over.
    if (!largePagePool.IsOnePage(iov->iov_base, iov->iov_len)) return cb(cbarg, EINVAL);
    *bytesWritten = static_cast<ssize_t>(iov->iov_len);
    // The callback goes along with the page, so the count is stored beforehand; it is the full
    // length, not a result from the servers.
    inode->writes().behind().Write({.pos = static_cast<uint64_t>(offset),
                                    .page = iov->iov_base,
                                    .length = static_cast<uint32_t>(iov->iov_len),
                                    .user = stream->user(),
                                    .told = cb,
                                    .arg = cbarg});
    return;
  }
  HostWriteWA* const wa = HostWriteWA::Take(stream->client(), stream->user(), cb, cbarg);
  wa->stream = stream;
  // A reference of its own keeps the inode alive for Written, even if the stream is deleted first.
  wa->inode = InodeRef::Share(inode);
  wa->data = *iov;
  wa->offset = static_cast<uint64_t>(offset);
  wa->bytesWritten = bytesWritten;
  // Registers the write with write-behind before it starts, so that Ended in Written finds it
  // registered.
  inode->writes().behind().Began(&wa->underWay);
  wa->Start(inode->primaryFid());
}

}  // namespace vexa::fs
