// Reading files for a mount: see libhdfs/fuse_files.h.

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/pagesout.h"
#include "fs/client/fileclient/cc/data/stream_async.h"
#include "fs/client/fileclient/cc/fuse/fuse_twins.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

namespace {

bool IsOpenForReads(hdfsFile file) { return IsOpen(file) && file->reads; }

// `pageList` is an array of page pointers.
Page** Pages(void* pageList) { return static_cast<Page**>(pageList); }

bool CanRead(hdfsFile file, const iovec* iov, const void* pages, uint32_t length) {
  if (!IsOpenForReads(file)) return Refuse("read_ll: File handle is NULL"), false;
  // The length must fit a signed 32-bit result, in which negative values stand for errors.
  return (iov && pages && length <= INT32_MAX) || (Refuse("read_ll: iovecs is NULL"), false);
}

// Decides whether this read goes past the cache, and starts reading ahead.
bool ChoosePast(hdfsFile file, uint64_t offset, uint32_t length, bool askPattern, bool skipCache) {
  // A read that has to skip the cache anyway isn't counted in the pattern and starts no reading
  // ahead.
  if (!skipCache && askPattern) skipCache = file->reads->updateReadAhead(offset, length);
  // The stream's own flag is looked at last, because updateReadAhead may just have changed it. A
  // handle opened without a cache has it set from the start.
  return skipCache || file->file->skipCache;
}

// The kernel takes a short read for the end of the file, and fills its pages with zeros. So a read
// that ends before the file's present size isn't returned. Instead, this forgets the outdated data
// and returns true, and the read is repeated.
bool ForgetStaleEnd(hdfsFile file, uint64_t offset, uint32_t length, int64_t bytes) {
  // For example, 1000 bytes came for a read of 8192 at 4096, so it ended at 5096. If the file has
  // 10000 bytes by now, what was read is outdated from 5096 on. If it has 5096, this is the real
  // end, and the short read is returned.
  if (bytes < 0 || bytes >= length) return false;
  Inode& inode = *file->file->inode();
  const uint64_t end = offset + static_cast<uint64_t>(bytes);
  if (end >= inode.fileSize()) return false;
  inode.incrVersion(end);
  return true;
}

// One read into pages. Run enters the stream and chooses the way, Read issues the request, and
// Done either goes back to Read once or leaves the stream and reports. The stream stays entered
// across both tries.
struct ReadCall : FuseTwin<ReadCall> {
  static constexpr char kName[] = "readll";
  static constexpr int kKeep = BaseWASlab::kAsConfigured;
  static constexpr int kRefusal = -1;

  hdfsFile file = nullptr;
  int* iovCount = nullptr;
  bool* eof = nullptr;
  // Both a result for the caller and the state of this call: Read takes the way from it, and Done
  // sets it to 1 for the second try.
  int* past = nullptr;
  bool askPattern = false;
  bool skipCache = false;
  bool isSecondTry = false;
  PagesRead read;

  int Set(hdfsFile f, iovec* iov, int* outIovCount, uint64_t offset, uint32_t length, bool* eofp,
          void* pageList, int* pread, bool dora, bool skip) {
    if (!CanRead(f, iov, pageList, length)) return EINVAL;
    *outIovCount = 0;
    home = f->file->inode()->primaryFid();
    file = f;
    iovCount = outIovCount;
    eof = eofp;
    past = pread;
    askPattern = dora;
    skipCache = skip;
    isSecondTry = false;
    read.stream = f->file.get();
    read.out = {.pos = offset, .length = length, .iov = iov, .pages = Pages(pageList)};
    return 0;
  }

  void Run(int) {
    // If Enter fails, there is nothing to leave, so this reports directly and doesn't go through
    // Done.
    if (!read.stream->Enter()) return Tell(-EBADF, EBADF);
    *past = ChoosePast(file, read.out.pos, read.out.length, askPattern, skipCache);
    Read();
  }
  void Read() {
    read.cached = !*past;
    Do<&ReadCall::Done>(&read);
  }
  void Done(int bytes) {
    PagesOut& out = read.out;
    // Only the first try is repeated. Otherwise, a file that keeps growing could hold the caller
    // here forever.
    if (!isSecondTry && ForgetStaleEnd(file, out.pos, out.length, bytes)) {
      // The pages of the first try have to go back before `out` is reset, since their count is
      // lost with it.
      DropPages(read.stream, out.pages, out.count);
      // Position, length and the caller's arrays are kept. The members not named here, such as the
      // count, return to their defaults.
      out = {.pos = out.pos, .length = out.length, .iov = out.iov, .pages = out.pages};
      isSecondTry = true;
      *past = 1;
      return Read();
    }
    read.stream->Leave();
    *iovCount = out.count;
    // A read that is short but not empty leaves the caller's flag as it was.
    if (bytes == 0) *eof = true;
    // The first value is the result, the second the error: 4096 bytes give (4096, 0), and a
    // failure of -5 gives (-5, 5).
    Tell(bytes, std::max(-bytes, 0));
  }
};

int64_t Copy(InodePlus& stream, void* buffer, uint32_t length, uint64_t offset, bool past) {
  return past ? stream.pread(offset, buffer, length) : stream.readll(offset, buffer, length);
}

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

tSize read_ll(hdfsFS fs, hdfsFile file, iovec* iov, int* outIovCount, uint64_t offset,
              uint32_t length, bool* eofp, void* pageList, int* pread, int dora, int skip_cache) {
  // Callers get -1 for a failure, whichever negative number the call ended with. Byte counts pass
  // unchanged.
  return std::max(ReadCall::Wait(fs, file, iov, outIovCount, offset, length, eofp, pageList, pread,
                                 dora != 0, skip_cache != 0),
                  -1);
}

void read_async_ll(hdfsFS fs, hdfsFile file, iovec* iov, int* outIovCount, uint64_t offset,
                   uint32_t length, bool* eofp, void* pageList, int* pread, int dora,
                   int skip_cache, void* creds, CallbackFunc* cb, void* cbArg, void*) {
  ReadCall::CallBack(fs, {creds, cb, cbArg}, file, iov, outIovCount, offset, length, eofp, pageList,
                     pread, dora != 0, skip_cache != 0);
}

void release_pages(hdfsFile file, void* pageList, int pageCount, int) {
  if (IsOpenForReads(file) && pageList) DropPages(file->file.get(), Pages(pageList), pageCount);
}

void fuseSetMaxCachedPages(uint64_t val) { SetMaxCachedPages(val); }

// Reads into a plain buffer and blocks until the data is there. It follows the same steps as
// ReadCall: enter, choose the way, read, perhaps repeat once, leave.
tSize fuseRead(hdfsFS fs, hdfsFile file, void* buffer, size_t length, off_t offset, int dora,
               int skip_cache) {
  if (!FuseClient(fs)) return -1;
  if (!IsOpenForReads(file)) return Refuse("Invalid file object");
  if (!(file->file->type() & INPUT_STREAM)) {
    return Refuse("For a read operation, file->type should be INPUT_STREAM");
  }
  if (!buffer) return Refuse("NULL buffer");
  if (offset < 0 || length > INT32_MAX) return Refuse("Invalid offset or length");
  // Returns before the pattern is updated, which would count even an empty read as one block.
  if (length == 0) return 0;
  const auto pos = static_cast<uint64_t>(offset);
  const auto count = static_cast<uint32_t>(length);
  InodePlus& stream = *file->file;
  if (!stream.Enter()) return Fail(EBADF);
  // Without `dora`, the read isn't counted in the pattern, and `skip_cache` alone decides.
  const bool past = dora ? file->reads->updateReadAhead(pos, count) : skip_cache != 0;
  int64_t bytes = Copy(stream, buffer, count, pos, past);
  // The repeated read fills the buffer from its beginning again and goes past the cache, so that
  // it can't meet the same outdated pages.
  if (ForgetStaleEnd(file, pos, count, bytes)) bytes = Copy(stream, buffer, count, pos, true);
  stream.Leave();
  return Bytes(bytes);
}

void fuseReadAhead(hdfsFS fs, hdfsFile file, uint64_t start, uint64_t end, uint32_t rasize) {
  if (!fs || !IsOpenForReads(file) || rasize == 0) {
    errno = EINVAL;
    return;
  }
  // A larger piece doesn't fit into one request, which would leave gaps.
  constexpr uint32_t kMost = (PageRun::kMax - 1) * kPageSize;
  // A handle without a session for reading ahead ignores the request, and errno isn't set.
  if (file->reads->raEnabled()) {
    file->file->readAhead(start, end, std::min(rasize, kMost));
  }
}
