// Open files of the C file API.

#include <cerrno>
#include <new>

#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/clock.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

namespace {

constexpr int kBlockSizeUnit = 65536;
constexpr int kOpenTries = 10;  // takes half a second

// With O_WRONLY | O_RDWR the stream only writes.
hdfsStreamType StreamTypeOf(int flags) {
  if (flags & O_WRONLY) return OUTPUT_STREAM;
  return flags & O_RDWR ? READ_WRITE_STREAM : INPUT_STREAM;
}

using Stream = std::unique_ptr<InodePlus>;

bool CanRead(hdfsFile file) { return file->file->type() & INPUT_STREAM; }
bool CanWrite(hdfsFile file) { return file->file->type() & OUTPUT_STREAM; }

Stream OpenToWrite(VexClient* client, const std::string& path, int flags, CreateArgs args,
                   int* err) {
  const bool append = flags & O_APPEND;
  args.overwrite = !append;
  Stream stream;
  if (append) {
    // First try to open the file. A create could make a new file beside it if the directory has
    // just been moved.
    stream = vexa::fs::open(client, args.type, path, err);
    if (stream && args.nameSizeInBytes) {
      const Inode& inode = *stream->inode();
      GetNameContainerSize(*inode.client(), inode.primaryFid(), args.nameSizeInBytes);
    }
  }
  if (!stream) {
    stream = vexa::fs::create(client, path, args, err);
    if (*err != EEXIST) return stream;
    // The name is a link to the wanted file, or somebody has just created it.
    stream = vexa::fs::open(client, args.type, path, err);
    if (!stream) return nullptr;
  }
  const Inode& inode = *stream->inode();
  if (append) {
    stream->Seek(inode.fileSize());  // the server has just sent this size
  } else {
    *err = CutToNothing(inode, args.type);
  }
  if (!*err) return stream;
  stream->closeFile(false);
  return nullptr;
}

Stream OpenWithRights(VexClient* client, const std::string& path, int flags, const CreateArgs& args,
                      int* err) {
  Stream stream = (flags & O_ACCMODE) == O_RDONLY ? vexa::fs::open(client, INPUT_STREAM, path, err)
                                                  : OpenToWrite(client, path, flags, args, err);
  if (!stream) return nullptr;
  // The file may be in another cluster.
  const Inode& inode = *stream->inode();
  VexClient& cluster = *inode.client();
  *err = hasAccess(cluster, inode.primaryFid(), getVexaAccessBits(flags));
  if (!*err) return stream;
  TRACE_FAILURE(LibHdfsApi, *err, "Open failed for file %s, err %d", path.c_str(), *err);
  if (*err == ESTALE) cluster.names().ForgetAll();  // links may lead there, too
  stream->closeFile(false);
  return nullptr;
}

}  // namespace

int getVexaAccessBits(int flags) {
  if (flags & O_RDWR) return AccessRead | AccessModify;
  return flags & O_WRONLY ? AccessModify : AccessRead;
}

hdfsFile hdfsOpenFileInternal(hdfsFS fs, const char* path, int flags, int, short replication,
                              tSize blocksize, tSize* nameSizeInBytes, int) {
  const CallTrace call(TraceModule::LibHdfsApi, path, "hdfsOpenFile");
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full;
  if (!client) return nullptr;
  if (!path || !*path) return Refuse("NULL or Invalid path"), nullptr;
  if (blocksize < 0) return Refuse("blocksize cannot be negative"), nullptr;
  if (blocksize % kBlockSizeUnit) {
    return Refuse("blocksize should be either 0 or a multiple of 65536"), nullptr;
  }
  if (FromUri(path, &full) != 0) return nullptr;

  uint64_t nameSize = 0;
  CreateArgs args = {.type = StreamTypeOf(flags),
                     .nameSizeInBytes = nameSizeInBytes ? &nameSize : nullptr};
  args.attr.mode = getModeBits(0777);
  args.attr.replication = replication;
  args.attr.chunkSize = blocksize ? static_cast<uint64_t>(blocksize) : CoreSite().chunkSize();
  if (args.attr.chunkSize) args.attr.mask = ChunkSizeBit;

  // Others may replace the file while it is being opened, even several times. The name always leads
  // to some file, so try again.
  int err = ESTALE;
  Stream stream;
  for (int tries = 0; err == ESTALE && tries < kOpenTries; ++tries) {
    if (tries > 0) clk::SleepMs(1 << (tries - 1));
    stream = OpenWithRights(client, full, flags, args, &err);
  }
  if (nameSizeInBytes && args.type != INPUT_STREAM) *nameSizeInBytes = static_cast<tSize>(nameSize);
  if (stream) return new hdfsFile_internal{.file = std::move(stream)};
  return Fail(err), nullptr;
}

hdfsFile hdfsOpenFile2(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                       tSize blocksize, tSize* nameSizeInBytes) {
  return hdfsOpenFileInternal(fs, path, flags, bufferSize, replication, blocksize, nameSizeInBytes,
                              0777);
}

hdfsFile hdfsOpenFile(hdfsFS fs, const char* path, int flags, int bufferSize, short replication,
                      tSize blocksize) {
  return hdfsOpenFile2(fs, path, flags, bufferSize, replication, blocksize, nullptr);
}

int hdfsCloseFile(hdfsFS fs, hdfsFile file) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (!GetVexClntFromFS(fs)) return -1;
  if (!IsOpen(file)) return Refuse("Invalid file object");
  const int err = file->file->closeFile(true);
  delete file;
  return Result(err);
}

// ---- Reading ---------------------------------------------------------------------------------

namespace {

int CheckRead(hdfsFS fs, hdfsFile file, const void* buffer, tSize length) {
  if (!GetVexClntFromFS(fs)) return -1;
  if (!IsOpen(file)) return Refuse("Invalid file object");
  if (!CanRead(file)) return Refuse("For a read operation, file->type should be INPUT_STREAM");
  if (!buffer) return Refuse("NULL buffer");
  return length < 0 ? Refuse("length cannot be negative") : 0;
}

// Nothing was read at `pos`. If the file should have data there, its known end is outdated: then
// this drops the cached pages and attributes, and returns true.
bool ForgetStaleEnd(InodePlus& stream, uint64_t pos) {
  Inode& inode = *stream.inode();
  if (pos >= inode.fileSize() || stream.flushBuffers() != 0) return false;
  inode.incrVersion(0);
  return true;
}

}  // namespace

int64_t vexa::fs::ReadOn(InodePlus& stream, void* buffer, uint32_t length) {
  const int64_t bytes = stream.read(buffer, length);
  const bool more = bytes == 0 && length && ForgetStaleEnd(stream, stream.Tell());
  return more ? stream.read(buffer, length) : bytes;
}

tSize hdfsRead(hdfsFS fs, hdfsFile file, void* buffer, tSize length) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (CheckRead(fs, file, buffer, length) != 0) return -1;
  return length ? Bytes(ReadOn(*file->file, buffer, static_cast<uint32_t>(length))) : 0;
}

tSize hdfsPread(hdfsFS fs, hdfsFile file, tOffset position, void* buffer, tSize length) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (CheckRead(fs, file, buffer, length) != 0) return -1;
  if (position < 0) return Refuse("position cannot be negative");
  InodePlus& stream = *file->file;
  const auto pos = static_cast<uint64_t>(position);
  const auto count = static_cast<uint32_t>(length);
  int64_t bytes = stream.pread(pos, buffer, count);
  if (bytes == 0 && count && ForgetStaleEnd(stream, pos)) bytes = stream.pread(pos, buffer, count);
  return Bytes(bytes);
}

int hdfsFileGetReadStatistics(hdfsFile file, hdfsReadStatistics** stats) {
  if (!IsOpen(file) || !stats) return Refuse("Invalid file object");
  const InodePlus::BytesRead bytes = file->file->bytesRead();
  *stats = new (std::nothrow) hdfsReadStatistics{.totalBytesRead = bytes.total,
                                                 .totalLocalBytesRead = bytes.local,
                                                 .totalShortCircuitBytesRead = 0,
                                                 .totalZeroCopyBytesRead = 0};
  return *stats ? 0 : Fail(ENOMEM);
}

int64_t hdfsReadStatisticsGetRemoteBytesRead(const hdfsReadStatistics* stats) {
  return stats ? static_cast<int64_t>(stats->totalBytesRead - stats->totalLocalBytesRead)
               : Refuse("NULL stats");
}

void hdfsFileFreeReadStatistics(hdfsReadStatistics* stats) { delete stats; }

// ---- Writing ---------------------------------------------------------------------------------

static int CheckWrite(hdfsFS fs, hdfsFile file, const void* buffer, tSize length) {
  if (!GetVexClntFromFS(fs)) return -1;
  if (!IsOpen(file)) return Refuse("Invalid file object");
  if (!CanWrite(file)) return Refuse("For a write operation, file->type should be OUTPUT_STREAM");
  if (!buffer) return Refuse("NULL buffer");
  return length < 0 ? Refuse("length cannot be negative") : 0;
}

tSize hdfsWrite(hdfsFS fs, hdfsFile file, const void* buffer, tSize length) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (CheckWrite(fs, file, buffer, length) != 0) return -1;
  return Bytes(file->file->write(buffer, static_cast<uint32_t>(length)));
}

tSize hdfsPwrite(hdfsFS fs, hdfsFile file, tOffset position, const void* buffer, tSize length) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (CheckWrite(fs, file, buffer, length) != 0) return -1;
  if (position < 0) return Refuse("position cannot be negative");
  return Bytes(
      file->file->pwrite(static_cast<uint64_t>(position), buffer, static_cast<uint32_t>(length)));
}

int hdfsFlush(hdfsFS fs, hdfsFile file) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (!GetVexClntFromFS(fs)) return -1;
  if (!IsOpen(file)) return Refuse("Invalid file object");
  if (!CanWrite(file)) return Refuse("For a flush operation, file->type should be OUTPUT_STREAM");
  return Result(file->file->flushBuffers());
}

int hdfsTruncateFile(hdfsFS fs, const char* path, tOffset newlength) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = ClientOrEbadf(fs);
  if (!client) return -1;
  if (newlength < 0) return Refuse("length cannot be negative");
  std::string full;
  if (FromUri(path, &full) != 0) return -1;
  const int err = vexa::fs::truncate(client, full, static_cast<uint64_t>(newlength));
  if (err) return Fail(err);
  errno = 0;  // callers expect this, and requests may have changed it
  return 1;
}

// ---- Position and size -----------------------------------------------------------------------

int hdfsSeek(hdfsFS fs, hdfsFile file, tOffset desiredPos) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (!GetVexClntFromFS(fs)) return -1;
  if (!IsOpen(file)) return Refuse("Invalid file object");
  if (desiredPos < 0) return Refuse("desiredPos cannot be negative");
  return Result(file->file->Seek(static_cast<uint64_t>(desiredPos)));
}

tOffset hdfsTell(hdfsFS fs, hdfsFile file) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (!GetVexClntFromFS(fs)) return -1;
  if (!IsOpen(file)) return Refuse("Invalid file object");
  return static_cast<tOffset>(file->file->Tell());
}

int hdfsAvailable(hdfsFS fs, hdfsFile file) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (!GetVexClntFromFS(fs)) return -1;
  if (!IsOpen(file)) return Refuse("Invalid file object");
  return static_cast<int>(file->file->inode()->fileSize());
}
