// Collects encoded rows for a request.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class ApiCommonPut;
class CompressedRow;
class RowWriter;
class UpdateAndGetRequest_RowWithCondition;

// The bytes of rows, one after the other, in pages that are allocated as needed. Only one thread at
// a time may use it.
class IovBuffer {
 public:
  // The limit of a request, and therefore of a row.
  static constexpr size_t kMaxBytes = INT32_MAX - 1;

  IovBuffer() = default;
  ~IovBuffer() { Reset(); }
  IovBuffer(const IovBuffer&) = delete;
  IovBuffer& operator=(const IovBuffer&) = delete;

  void AddBytes(const void* bytes, size_t len) {
    if (len == 0) return;  // `bytes` may be null
    bytesCopied_ += len;
    if (len >= room_) return AddToPages(static_cast<const uint8_t*>(bytes), len);
    Take(bytes, len);
  }
  // The same for encoders (PrinterCB).
  static void CopyBytesToIovBuffer(void* buffer, const uint8_t* bytes, size_t len) {
    static_cast<IovBuffer*>(buffer)->AddBytes(bytes, len);
  }

  // Adds a row's key and encoded families, and describes them in `row`. `writer` must write to this
  // buffer.
  int AddRow(ApiCommonPut* put, RowWriter* writer, CompressedRow* row);
  // Adds a row that is already encoded.
  int AddEncodedRow(std::span<const iovec> bytes, CompressedRow* row);

  // Adds the puts of one row and their condition, for an update-and-get. `serializedFilterMsg` may
  // be empty. Ignores puts without cells. EINVAL if there are no puts, E2BIG if they are too large.
  // The caller keeps the puts.
  int PrepareCompressedRowWithCond(const StringRef& key, const StringRef& serializedFilterMsg,
                                   const std::vector<ApiCommonPut*>& puts,
                                   UpdateAndGetRequest_RowWithCondition* row, bool isJson);

  size_t bytesCopied() const { return bytesCopied_; }
  // Adds pointers to these bytes to `iov`. Doesn't copy them.
  void Map(size_t from, size_t to, std::vector<iovec>* iov) const;
  // The checksum of everything from there on.
  uint32_t ComputeCRC(size_t from) const;

  void Reset();

 private:
  void Take(const void* bytes, size_t len) {
    memcpy(next_, bytes, len);
    next_ += len;
    room_ -= len;
  }
  void AddToPages(const uint8_t* bytes, size_t len);

  std::vector<iovec> pages_;
  uint8_t* next_ = nullptr;
  size_t room_ = 0;  // in the last page
  size_t bytesCopied_ = 0;
};

}  // namespace vexa::fs
