// Encoded rows on their way into a request.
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

// The bytes of rows, one after the other, in pages that are taken as they are needed. Belongs to
// one thread at a time.
class IovBuffer {
 public:
  // What one request can carry, and so the limit of a row.
  static constexpr size_t kMaxBytes = INT32_MAX - 1;

  IovBuffer() = default;
  ~IovBuffer() { Reset(); }
  IovBuffer(const IovBuffer&) = delete;
  IovBuffer& operator=(const IovBuffer&) = delete;

  void AddBytes(const void* bytes, size_t len) {
    if (len == 0) return;  // perhaps without any address
    bytesCopied_ += len;
    if (len >= room_) return AddToPages(static_cast<const uint8_t*>(bytes), len);
    Take(bytes, len);
  }
  // The same for encoders (PrinterCB).
  static void CopyBytesToIovBuffer(void* buffer, const uint8_t* bytes, size_t len) {
    static_cast<IovBuffer*>(buffer)->AddBytes(bytes, len);
  }

  // Key and encoded row, and what the server has to know of them. `writer` writes to this buffer.
  int AddRow(ApiCommonPut* put, RowWriter* writer, CompressedRow* row);
  // One that was encoded by somebody else.
  int AddEncodedRow(std::span<const iovec> bytes, CompressedRow* row);

  // The puts of one row and the condition under which they happen, for an update-and-get.
  // `serializedFilterMsg` may be empty. Puts without cells are left out. EINVAL without puts, E2BIG
  // when they are too large. The puts keep their references.
  int PrepareCompressedRowWithCond(const StringRef& key, const StringRef& serializedFilterMsg,
                                   const std::vector<ApiCommonPut*>& puts,
                                   UpdateAndGetRequest_RowWithCondition* row, bool isJson);

  size_t bytesCopied() const { return bytesCopied_; }
  // Adds the places where these bytes lie. Nothing is copied.
  void Map(size_t from, size_t to, std::vector<iovec>* iov) const;
  // The checksum of what was added from there on.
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
