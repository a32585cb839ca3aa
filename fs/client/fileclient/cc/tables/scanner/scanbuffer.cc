/*
 * Turns a reply's description of its rows, and one run of payload bytes, into rows that point into
 * that run. TakeRows comes first; the other steps then change the list in place. Bytes are copied
 * only for rows with a compressed document, and the copies go to the same arena, so all rows live
 * as long as the buffer.
 */
#include "fs/client/fileclient/cc/tables/scanner/scanbuffer.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/rowfmt/compresseddoc.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

void ScanBuffer::TakeRows(const ScanResponse& reply, const iovec& payload) {
  size_ = payload.iov_len;
  rows_.reserve(static_cast<size_t>(reply.rows_size()));
  const char* next = static_cast<const char*>(payload.iov_base);
  for (const ScanRow& told : reply.rows()) {
    const auto count = static_cast<size_t>(told.values_size());
    auto* const families = reinterpret_cast<ScannedRow::Family*>(
        arena_.AllocateAligned(count * sizeof(ScannedRow::Family)));
    FetchedRow& row = rows_.emplace_back();
    // The payload has each row's key, then its values in the order of the reply, without gaps.
    // With a key of 3 bytes and values of 10 and 5, rowLength is 15 and the next row begins 18
    // bytes on.
    row.data = next;
    row.keyLength = told.keylength();
    row.families = {families, count};
    for (size_t i = 0; i < count; ++i) {
      const FamilyValueIndex& value = told.values(static_cast<int>(i));
      families[i] = {value.id(), value.length()};
      row.rowLength += value.length();
    }
    next += row.keyLength + row.rowLength;
  }
}

// ---- Compressed documents

namespace {

// How much memory the decompressed document needs, and at least its present size. 0 when it claims
// to be larger than any codec could make it.
size_t RoomFor(const StringRef& doc, bool* isCompressed) {
  // A document of 10 bytes may claim up to 12,099: divided by 1100 that is 10, while 12,100 gives
  // 11 and is refused.
  constexpr size_t kMostGain = 1100;
  size_t plain = 0;
  *isCompressed = false;
  if (ComputeSizePostUncompression(doc, isCompressed, &plain) != 0) return doc.size();
  return plain / kMostGain > doc.size() ? 0 : std::max(plain, doc.size());
}

}  // namespace

void ScanBuffer::DecompressRows() {
  for (FetchedRow& row : rows_) DecompressRow(&row);
}

void ScanBuffer::DecompressRow(FetchedRow* row) {
  size_t room = row->keyLength;
  bool hasCompressed = false;
  const char* stored = row->data + row->keyLength;
  for (const ScannedRow::Family& family : row->families) {
    bool isCompressed;
    // A refused claim counts as 0, but its bytes are copied as they are, so they need room too.
    room += std::max<size_t>(RoomFor({stored, family.length()}, &isCompressed), family.length());
    hasCompressed |= isCompressed;
    stored += family.length();
  }
  if (!hasCompressed) return;

  char* const data = arena_.Allocate(room);
  memcpy(data, row->data, row->keyLength);
  auto* const families =
      reinterpret_cast<ScannedRow::Family*>(arena_.AllocateAligned(row->families.size_bytes()));
  stored = row->data + row->keyLength;
  char* out = data + row->keyLength;
  for (size_t i = 0; i < row->families.size(); ++i) {
    const StringRef doc(stored, row->families[i].length());
    bool isCompressed;
    const size_t most = RoomFor(doc, &isCompressed);
    size_t used = 0;
    // Only a refused claim makes `most` smaller than the document.
    const uint32_t err = most < doc.size() ? EINVAL
                                           : DecompressSerializedDoc(
                                                 doc, reinterpret_cast<uint8_t*>(out), most, &used);
    if (err) {
      row->err = static_cast<int>(err);
      used = doc.size();
      if (used > 0) memcpy(out, doc.data(), used);
    }
    families[i] = {row->families[i].id(), static_cast<uint32_t>(used)};
    stored += doc.size();
    out += used;
  }
  // The row changes only now, because the loop still reads its old bytes and lengths.
  row->data = data;
  row->rowLength = static_cast<size_t>(out - data) - row->keyLength;
  row->families = {families, row->families.size()};
}

void ScanBuffer::DropOthers(ScanFollower* follower) {
  std::erase_if(rows_, [follower](const FetchedRow& row) { return !follower->Wants(row); });
}

void ScanBuffer::DecodeRows(ScanFollower* follower) {
  auto row = rows_.begin();
  // Decodes one row even if the arena is already full, so that each call gets the reader further.
  do {
    row->err = follower->Decode(&arena_, &*row);
    ++row;
  } while (row != rows_.end() && !IsFull());
  rows_.erase(row, rows_.end());
}

}  // namespace vexa::fs
