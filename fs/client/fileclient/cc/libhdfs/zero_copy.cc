// Reads into buffers of the library, in the C file API.

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"

using namespace vexa::fs;

// Owns one block from malloc, hence the deleter with free. The length counts the bytes really
// read, which can be fewer than were allocated.
struct hadoopRzBuffer {
  struct Free {
    void operator()(void* memory) const { free(memory); }
  };
  std::unique_ptr<void, Free> bytes;
  int32_t length = 0;
};

static bool Is(hdfsFile file, hdfsStreamType type) {
  return file && file->file && file->file->type() == type;
}

int hdfsFileIsOpenForRead(hdfsFile file) { return Is(file, INPUT_STREAM); }

int hdfsFileIsOpenForWrite(hdfsFile file) { return Is(file, OUTPUT_STREAM); }

int hdfsFileUsesDirectRead(hdfsFile) { return 0; }

void hdfsFileDisableDirectRead(hdfsFile) {}

// Returns 0 for a usable input stream. A null handle is tested first, because Is also answers
// false for it and it would then be reported as EINVAL instead of EBADF.
static int CheckInput(hdfsFile file) {
  if (!file || !file->file) return Fail(EBADF);
  if (IsForkedCopy()) return Fail(ESTALE);
  if (Is(file, INPUT_STREAM)) return 0;
  fputs("Cannot read from a non-InputStream object!\n", stderr);
  return Fail(EINVAL);
}

tSize readDirect(hdfsFS fs, hdfsFile file, void* buffer, tSize length) {
  return CheckInput(file) ? -1 : hdfsRead(fs, file, buffer, length);
}

hadoopRzBuffer* hadoopReadZero(hdfsFile file, hadoopRzOptions*, int32_t maxLength) {
  if (CheckInput(file) != 0) return nullptr;
  // Has to come before the conversion to uint64_t below, where -1 would turn into a huge length.
  if (maxLength < 0) return Refuse("length cannot be negative"), nullptr;
  InodePlus& stream = *file->file;

  // Callers may ask for far more than there is. At the known end of the file, a read still gets a
  // piece, as there may be new data.
  constexpr uint64_t kPiece = 1 << 16;
  const uint64_t size = stream.inode()->fileSize();
  // A position past the end is pulled back to the size, as the unsigned subtraction below would
  // otherwise wrap around.
  const uint64_t pos = std::min(stream.Tell(), size);
  // With 100000 bytes in the file, position 90000 and a maxLength of 1000000, 10000 bytes remain,
  // so the piece of 65536 is used. The result never exceeds maxLength, so it fits the 32-bit casts
  // below.
  const uint64_t length = std::min<uint64_t>(maxLength, std::max(size - pos, kPiece));

  auto buffer = std::make_unique<hadoopRzBuffer>();
  // malloc(0) may return null, which would look like a lack of memory.
  buffer->bytes.reset(malloc(std::max<uint64_t>(length, 1)));
  if (!buffer->bytes) return Fail(ENOMEM), nullptr;
  const int64_t bytes = ReadOn(stream, buffer->bytes.get(), static_cast<uint32_t>(length));
  if (bytes < 0) return Fail(static_cast<int>(-bytes)), nullptr;
  buffer->length = static_cast<int32_t>(bytes);
  // At the end of the file the caller gets a buffer with null data and length 0. A request for 0
  // bytes keeps its non-null data, so the two cases can be told apart.
  if (bytes == 0 && maxLength) buffer->bytes.reset();
  errno = 0;
  // The caller now owns the buffer and gives it back through hadoopRzBufferFree. On the error
  // paths above, unique_ptr frees it.
  return buffer.release();
}

int32_t hadoopRzBufferLength(const hadoopRzBuffer* buffer) { return buffer ? buffer->length : 0; }

const void* hadoopRzBufferGet(const hadoopRzBuffer* buffer) {
  return buffer ? buffer->bytes.get() : nullptr;
}

// The buffer holds its own memory, so the file handle isn't needed here. Null is allowed.
void hadoopRzBufferFree(hdfsFile, hadoopRzBuffer* buffer) { delete buffer; }
