/*
 * Lays rows one after the other into pages and describes each in a CompressedRow, so that a
 * request can point to the bytes instead of copying them. AddRow lets the writer encode straight
 * into this buffer, while AddEncodedRow takes finished bytes; both measure a row from the position
 * at which it began. A page is filled before the next is allocated, so dividing a position by the
 * page size gives its page and offset, on which Map and ComputeCRC rely.
 */
#include "fs/client/fileclient/cc/tables/puts/iovbuffer.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/common/xorcrc32.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

void IovBuffer::AddToPages(const uint8_t* bytes, size_t len) {
  while (len > 0) {
    // AddBytes also comes here when the bytes exactly fill the page. The next page is allocated
    // only when more bytes arrive, so the last page is never empty.
    if (room_ == 0) {
      AllocRegIov(&pages_.emplace_back(), 1);
      next_ = static_cast<uint8_t*>(pages_.back().iov_base);
      room_ = kPageSize;
    }
    const size_t piece = std::min(len, room_);
    Take(bytes, piece);
    bytes += piece;
    len -= piece;
  }
}

// A range of 30 bytes that begins 10 bytes before the end of a page gives two pieces, of 10 and 20
// bytes. The pointers are valid until Reset.
void IovBuffer::Map(size_t from, size_t to, std::vector<iovec>* iov) const {
  while (from < to) {
    const size_t offset = from % kPageSize;
    const size_t piece = std::min(to - from, kPageSize - offset);
    iov->push_back({static_cast<uint8_t*>(pages_[from / kPageSize].iov_base) + offset, piece});
    from += piece;
  }
}

uint32_t IovBuffer::ComputeCRC(size_t from) const {
  uint32_t crc = 0;
  for (size_t at = from; at < bytesCopied_;) {
    const size_t offset = at % kPageSize;
    const size_t piece = std::min(bytesCopied_ - at, kPageSize - offset);
    const auto* page = static_cast<const uint8_t*>(pages_[at / kPageSize].iov_base);
    // Each piece is passed its distance from `from`, because XOR alone would lose the order of the
    // pieces.
    crc ^= XorCrc32::Compute(page + offset, piece, at - from);
    at += piece;
  }
  return crc;
}

void IovBuffer::Reset() {
  FreeRegIov(pages_.data(), static_cast<int>(pages_.size()));
  pages_.clear();
  next_ = nullptr;
  room_ = bytesCopied_ = 0;
}

// ---- Rows

int IovBuffer::AddRow(ApiCommonPut* put, RowWriter* writer, CompressedRow* row) {
  const size_t start = bytesCopied_;
  const StringRef key = put->getKey();
  if (const StringRef uuid = put->getTableUuid(); !uuid.empty()) {
    row->add_uuids(uuid.data(), uuid.size());
  }
  AddBytes(key.data(), key.size());
  writer->Reset();
  // On an error the key and perhaps some families stay in the buffer, so the callers discard all
  // of its pages.
  if (const int err = ParseRow(put, writer)) return err;
  writer->FillCompressedRow(row);
  // Must come before the casts to 32 bits below.
  if (bytesCopied_ - start > kMaxBytes) return E2BIG;
  row->set_compressedkeylength(static_cast<uint32_t>(key.size()));
  // The payload includes the key: a key of 5 bytes with 100 bytes of families gives the lengths 5
  // and 105.
  row->set_payloadlength(static_cast<uint32_t>(bytesCopied_ - start));
  row->set_crc(ComputeCRC(start));
  return 0;
}

int IovBuffer::AddEncodedRow(std::span<const iovec> bytes, CompressedRow* row) {
  const size_t start = bytesCopied_;
  for (const iovec& piece : bytes) AddBytes(piece.iov_base, piece.iov_len);
  // The server finds the next row by this length, so it must be right.
  const size_t length = bytesCopied_ - start;
  if (length != row->payloadlength() || length < row->compressedkeylength()) return EINVAL;
  // A checksum that came with the row is kept.
  if (row->crc() == 0) row->set_crc(ComputeCRC(start));
  return 0;
}

int IovBuffer::PrepareCompressedRowWithCond(const StringRef& key,
                                            const StringRef& serializedFilterMsg,
                                            const std::vector<ApiCommonPut*>& puts,
                                            UpdateAndGetRequest_RowWithCondition* row,
                                            bool isJson) {
  if (puts.empty()) return EINVAL;
  std::vector<ApiCommonPut*> kept;
  size_t total = serializedFilterMsg.size();
  for (ApiCommonPut* put : puts) {
    if (put->getNumCells() == 0 && !IsDelete(put->getType())) {
      TRACE(Client, DEBUG, "PrepareCompressedRowWithCond: Ignoring put request with no data");
      continue;
    }
    kept.push_back(put);
    total += put->getRowSize();
    if (total > kMaxBytes) {
      char text[128];
      TRACE(Client, ERROR, "Skipping a large row for key = %s, size = %zu, limit = %zu",
            DumpPrintableString(key.view(), text, sizeof(text)), total, kMaxBytes + 1);
      return E2BIG;
    }
  }
  // Stable, so that puts with equal keys keep the caller's order.
  std::stable_sort(kept.begin(), kept.end(),
                   [](ApiCommonPut* a, ApiCommonPut* b) { return a->getKey().lt(b->getKey()); });

  RowWriter writer(CopyBytesToIovBuffer, this, isJson);
  int err = 0;
  for (ApiCommonPut* put : kept) {
    err = AddRow(put, &writer, row->add_mutations());
    if (err) break;
  }
  // The check above adds up the sizes that the puts report; this one counts the bytes really
  // written.
  if (!err && bytesCopied_ + serializedFilterMsg.size() > kMaxBytes) err = E2BIG;
  if (err) {
    // Drops everything in the buffer, also what was there before this call. The mutations already
    // added to `row` stay.
    Reset();
    return err;
  }
  AddBytes(serializedFilterMsg.data(), serializedFilterMsg.size());
  row->set_filtermsglength(static_cast<uint32_t>(serializedFilterMsg.size()));
  return 0;
}

}  // namespace vexa::fs
