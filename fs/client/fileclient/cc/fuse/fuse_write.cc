// Writing and closing files for a mount: see libhdfs/fuse_files.h.

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/flush.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/stream_async.h"
#include "fs/client/fileclient/cc/fuse/fuse_common.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

namespace {

// Dereferences the handle unchecked, so callers get here only after the handle's check has gone
// into Take and Take has returned a call.
Fid HomeOf(hdfsFile file) { return file->file->inode()->primaryFid(); }

bool CanWrite(hdfsFile file) {
  if (!IsOpen(file)) return Refuse("Invalid file object"), false;
  if (file->file->type() & OUTPUT_STREAM) return true;
  return Refuse("For a write operation, file->type should be OUTPUT_STREAM"), false;
}

// Adds up segments only until length is reached, so later ones aren't looked at. With three
// segments of 4096 and a length of 8192 it stops after two and accepts; a length of 12289 is
// refused. The limit of INT32_MAX keeps byte counts within a signed result, whose negative values
// mean errors.
bool Holds(const iovec* iov, int count, uint32_t length) {
  if (!iov || count <= 0 || length > INT32_MAX) return Refuse("NULL iovecs"), false;
  size_t bytes = 0;
  for (int i = 0; i < count && bytes < length; ++i) bytes += iov[i].iov_len;
  return bytes >= length || (Refuse("iovecs end before the data"), false);
}

// Writes act for the user who opened the file, whoever calls this.
struct WritevLLWA : FuseCall<WritevLLWA> {
  static constexpr char kName[] = "writevll";
  static constexpr int kKeep = BaseWASlab::kAsConfigured;

  InodePlus* stream = nullptr;
  // Only the pointer is kept, so the array and the buffers it names must outlive the call, up to
  // its callback.
  const iovec* iov = nullptr;
  int iovCount = 0;
  uint64_t offset = 0;
  uint32_t length = 0;

  void Run(int) {
    writeAsync(stream, offset, iov, iovCount, length, nullptr, Next<&WritevLLWA::Written>(), this);
  }
  // A negative count is an errno with its sign turned: 4096 becomes result 4096 with error 0, and
  // -5 becomes result -1 with error 5.
  void Written(int bytes) { Tell(std::max(bytes, -1), std::max(-bytes, 0)); }
};

// Needs no handle, as the file may be closed in the meantime.
struct FlushLLWA : FuseCall<FlushLLWA> {
  static constexpr char kName[] = "flushll";
  // Keeps the inode alive while flush works with its bare pointer.
  InodeRef inode;
  FlushFileWA flush;

  void Run(int) {
    inode = client().itab().Lookup(home);
    // A file without an inode here, or one that has no writes, has nothing to send, so this is a
    // success without a request.
    if (!inode || !inode->writesIfAny()) return Flushed(0);
    flush.inode = inode.get();
    Do<&FlushLLWA::Flushed>(&flush);
  }
  void Flushed(int err) { Finish(err, -1); }
};

// Owns the handle from Start on. It is deleted whether or not the close succeeded, and only after
// closeAsync is through with the file inside it. Finish comes last, as it ends the call.
struct CloseLLWA : FuseCall<CloseLLWA> {
  static constexpr char kName[] = "closell";
  hdfsFile file = nullptr;
  bool flush = false;

  void Run(int) { closeAsync(file->file.get(), flush, Next<&CloseLLWA::Closed>(), this); }
  void Closed(int err) {
    delete file;
    Finish(err);
  }
};

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

// ---- Writes

tSize writev_ll(hdfsFS fs, hdfsFile file, iovec* iov, int iovCount, uint64_t offset,
                uint32_t length) {
  if (!FuseClient(fs)) return -1;
  if (!CanWrite(file) || !Holds(iov, iovCount, length)) return -1;
  return Bytes(file->file->pwritev(offset, iov, iovCount, length));
}

tSize fuseWrite(hdfsFS fs, hdfsFile file, const void* buffer, size_t length, off_t offset) {
  if (!FuseClient(fs) || !CanWrite(file)) return -1;
  if (!buffer) return Refuse("NULL buffer");
  // Both checks must precede the casts below: an offset of -1 would turn into a huge unsigned one,
  // and a length of 2^32 + 10 would shrink to 10.
  if (offset < 0 || length > INT32_MAX) return Refuse("Invalid offset or length");
  return Bytes(
      file->file->pwrite(static_cast<uint64_t>(offset), buffer, static_cast<uint32_t>(length)));
}

void writev_async_ll(hdfsFS fs, hdfsFile file, iovec* iov, int iovCount, uint64_t offset,
                     uint32_t length, void* creds, CallbackFunc* cb, void* cbArg, void*) {
  // Holds is reached only for a writable handle. The outcome goes to Take instead of being
  // returned, as this form has no return value.
  const bool areValid = CanWrite(file) && Holds(iov, iovCount, length);
  WritevLLWA* const wa = WritevLLWA::Take(fs, areValid, creds, cb, cbArg, -1);
  if (!wa) return;
  wa->stream = file->file.get();
  wa->iov = iov;
  wa->iovCount = iovCount;
  wa->offset = offset;
  wa->length = length;
  wa->Start(HomeOf(file));
}

// ---- Flushes

int flush_ll(hdfsFS fs, hdfsFile file, bool do_disk_flush) {
  if (!FuseClient(fs)) return -1;
  if (!IsOpen(file)) return Refuse("Invalid file object");
  return Result(do_disk_flush ? file->file->flushToDisk({}) : file->file->flushBuffers());
}

int fuseFlushBuffers(hdfsFS fs, hdfsFile file) {
  if (!IsOpen(file)) return Refuse("Invalid file object");
  // A handle that can't write has nothing to flush, which is a success even before the client is
  // looked at.
  if (!(file->file->type() & OUTPUT_STREAM)) return 0;
  if (!FuseClient(fs)) return -1;
  const int err = file->file->flushBuffers();
  // Apart from EBADF, an error is returned as the positive errno itself and also stored in errno.
  // A success leaves errno as it was.
  if (err == EBADF) return Fail(err);
  if (err) errno = err;
  return err;
}

void flush_async_ll(hdfsFS fs, hdfsFile file, CallbackFunc* cb, void* cbArg, void*) {
  // Whose data a server has refused learns that here.
  const ActAs as(IsOpen(file) ? file->file->user() : ThreadUser());
  // `as` lasts until the function ends, so both Take and Start run as the user who opened the
  // file.
  if (FlushLLWA* const wa = FlushLLWA::Take(fs, IsOpen(file), nullptr, cb, cbArg)) {
    wa->Start(HomeOf(file));
  }
}

int flush_ino_ll(hdfsFS fs, FuseFid* fuseFid) {
  VexClient* const client = FuseClient(fs);
  if (!client) return Fail(EINVAL);
  if (!fuseFid) return Refuse("flush_ino_ll failed with EINVAL");
  return Result(FlushBuffers(*client, FidOf(*fuseFid)));
}

void flush_ino_async_ll(hdfsFS fs, FuseFid* fuseFid, CallbackFunc* cb, void* cbArg, void*) {
  // Works from the id alone, so no handle has to be open. FlushLLWA finds the inode itself when it
  // runs.
  if (FlushLLWA* const wa = FlushLLWA::Take(fs, fuseFid != nullptr, nullptr, cb, cbArg, -1)) {
    wa->Start(FidOf(*fuseFid));
  }
}

// ---- Closes

int closefile_ll(hdfsFS fs, hdfsFile file, bool flush) {
  if (!FuseClient(fs)) return -1;
  if (!IsOpen(file)) return Refuse("Invalid file object");
  // From here on the handle is used up, even if the close fails, so the caller can't try again
  // with it. The refusals above leave it untouched.
  const int err = file->file->closeFile(flush);
  delete file;
  return Result(err);
}

int fuseCloseFile(hdfsFS fs, hdfsFile file) { return closefile_ll(fs, file, true); }

void closefile_async_ll(hdfsFS fs, hdfsFile file, bool flush, void* creds, CallbackFunc* cb,
                        void* cbArg, void*) {
  CloseLLWA* const wa = CloseLLWA::Take(fs, IsOpen(file), creds, cb, cbArg);
  if (!wa) return;
  wa->file = file;
  wa->flush = flush;
  // HomeOf is evaluated before Start is entered, thus before Closed can delete the handle. Nothing
  // may use file or wa after this.
  wa->Start(HomeOf(file));
}

// ---- Cached data

int inode_has_pending_bufs(hdfsFS fs, FuseFid* fid) {
  // Gives 0 for missing arguments too, the same as for a file with nothing pending.
  VexClient* const client = FuseClient(fs);
  return client && fid && HasPendingBuffers(*client, FidOf(*fid));
}

int invalidate_inode(hdfsFS fs, FuseFid* f, bool forced) {
  VexClient* const client = FuseClient(fs);
  // Bad arguments come back as EINVAL itself, not as -1.
  if (!client || !f) return EINVAL;
  client->itab().Invalidate(FidOf(*f), forced);
  return 0;
}

int fuseIncrVersion(hdfsFS fs, FuseFid* fid, uint64_t offset) {
  VexClient* const client = FuseClient(fs);
  if (!client) return -1;
  // A missing id or a file without an inode counts as success: there is no version to raise.
  if (!fid) return 0;
  if (const InodeRef inode = client->itab().Lookup(FidOf(*fid))) inode->incrVersion(offset);
  return 0;
}

uint64_t fuseGetFileSize(hdfsFS fs, hdfsFile file) {
  // 0 is a valid size, so errors are told by the largest uint64_t together with errno.
  if (fs && IsOpen(file)) return file->file->inode()->fileSize();
  errno = EINVAL;
  return ~0ull;
}

// The size can only grow: with 8192 known, asking for 4096 changes nothing and puts 8192 into
// retSize. Callers should go on with that value, not with the one they passed.
int fuseSetFileSize(hdfsFS fs, hdfsFile file, uint64_t filesize, uint64_t* retSize) {
  if (!fs || !IsOpen(file) || !retSize) return Fail(EINVAL);
  *retSize = file->file->inode()->set_filesize(filesize);
  return 0;
}

char*** getBlockInfo_ll(hdfsFS, FuseFid*, long, long, bool) { return nullptr; }
