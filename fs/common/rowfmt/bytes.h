// Readers and writers for the byte forms of documents, rows and their indexes. Numbers are
// little-endian, with as many bytes as each format says, and nothing is aligned.
//
// Every reading function returns 0 or one of the two errors below; after an error, its position
// stays the same.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>

namespace vexa::fs {

static_assert(std::endian::native == std::endian::little);

constexpr uint32_t kMalformed = 22;       // EINVAL
constexpr uint32_t kNeedMoreBytes = 999;  // a partial buffer ended too early

// When something was written: milliseconds, and a number that orders the writes of the same
// millisecond.
struct TimeAndUniq {
  uint64_t time_ = 0;
  uint32_t uniq_ = 0;

  void Set(uint64_t time, uint32_t uniq) {
    time_ = time;
    uniq_ = uniq;
  }
  void Set(const TimeAndUniq* t) { *this = *t; }
  void SetTime(uint64_t time) { time_ = time; }
  uint64_t Time() const { return time_; }
  uint32_t Uniq() const { return uniq_; }

  bool IsValid() const { return time_ || uniq_; }
  // While a document is built, its row's time isn't known yet; this placeholder stands for it. It
  // is never stored.
  bool IsPlaceholder() const { return time_ == 1 && uniq_ == 0; }
  bool IsValidWithRefTime() const { return IsValid() && !IsPlaceholder(); }

  bool Equals(const TimeAndUniq* o) const { return o && time_ == o->time_ && uniq_ == o->uniq_; }
  // Below 0 when this one is earlier. Any time is later than null.
  int64_t Cmp(const TimeAndUniq* o) const {
    if (!o) return 1;
    if (time_ != o->time_) return static_cast<int64_t>(time_ - o->time_);
    return static_cast<int64_t>(uniq_) - o->uniq_;
  }
  // The other one when one is null; b when they are equal.
  static const TimeAndUniq* Max(const TimeAndUniq* a, const TimeAndUniq* b) {
    if (!a || !b) return a ? a : b;
    return a->Cmp(b) > 0 ? a : b;
  }
  // The other one when one is null; a when they are equal.
  static const TimeAndUniq* Min(const TimeAndUniq* a, const TimeAndUniq* b) {
    if (!a || !b) return a ? a : b;
    return a->Cmp(b) <= 0 ? a : b;
  }
};

constexpr TimeAndUniq kPlaceholderTime{1, 0};

class ByteReader {
 public:
  ByteReader() = default;
  // A partial buffer is the beginning of something longer: at its end, functions return
  // kNeedMoreBytes.
  ByteReader(const void* buf, uint32_t size, bool isPartial = false) { Init(buf, size, isPartial); }
  void Init(const void* buf, uint32_t size, bool isPartial) {
    buf_ = static_cast<const uint8_t*>(buf);
    i_ = 0;
    size_ = size;
    isPartial_ = isPartial;
  }

  uint32_t CurrentOffset() const { return i_; }
  const uint8_t* curLoc() const { return buf_ + i_; }
  uint32_t BytesLeft() const { return size_ - i_; }
  // The error for too few bytes.
  uint32_t Shortage() const { return isPartial_ ? kNeedMoreBytes : kMalformed; }

  uint32_t PeekBytes(void* out, uint32_t n) const {
    if (n > BytesLeft()) return Shortage();
    if (n) memcpy(out, curLoc(), n);
    return 0;
  }
  uint32_t ReadBytes(void* out, uint32_t n) {
    const uint32_t err = PeekBytes(out, n);
    if (!err) i_ += n;
    return err;
  }
  // Stops at the end.
  void SkipBytes(uint32_t n) { i_ += std::min(n, BytesLeft()); }
  // Null when there are fewer than n bytes.
  const uint8_t* ReadGetDataPtrForSize(uint32_t n) {
    if (n > BytesLeft()) return nullptr;
    const uint8_t* const p = curLoc();
    i_ += n;
    return p;
  }
  // A number of `n` bytes, at most as many as *out has.
  template <typename T>
  uint32_t ReadUint(T* out, uint32_t n = sizeof(T)) {
    T value = 0;
    const uint32_t err = ReadBytes(&value, n);
    if (!err) *out = value;
    return err;
  }

 private:
  const uint8_t* buf_ = nullptr;
  uint32_t i_ = 0;
  uint32_t size_ = 0;
  bool isPartial_ = false;
};

// Receives output in pieces.
using PrinterCB = void (*)(void* arg, const uint8_t* bytes, size_t len);

// A buffer that is filled from its beginning, for writers that only know callbacks.
struct WriterContext {
  uint8_t* buf;
  uint32_t i;  // bytes written
  uint32_t len;
};
// The callback for it. The size has to be computed before: a write beyond the end is a programming
// error and ends the process.
void WriterContextPrinter(void* writerContext, const uint8_t* bytes, size_t len);

// Writes into memory whose size was computed before, or hands the bytes to a callback, in pieces of
// any size, the last one at Flush or in the destructor.
class ByteWriter {
 public:
  ByteWriter(void* buf, size_t len)
      : begin_(static_cast<uint8_t*>(buf)), pos_(begin_), end_(begin_ + len) {}
  ByteWriter(PrinterCB printerCB, void* arg)
      : begin_(piece_),
        pos_(piece_),
        end_(piece_ + sizeof piece_),
        printerCB_(printerCB),
        arg_(arg) {}
  ~ByteWriter() { Flush(); }
  ByteWriter(const ByteWriter&) = delete;
  ByteWriter& operator=(const ByteWriter&) = delete;

  void WriteBytes(const void* bytes, size_t n) {
    if (n > Room()) return WriteBeyond(bytes, n);
    if (n) memcpy(pos_, bytes, n);
    pos_ += n;
  }
  void WriteByte(uint8_t byte) {
    if (pos_ == end_) return WriteBeyond(&byte, 1);
    *pos_++ = byte;
  }
  // The low `n` bytes, at most 8.
  void WriteUint(uint64_t value, uint32_t n) {
    if (Room() < sizeof value) return WriteBytes(&value, n);
    memcpy(pos_, &value, sizeof value);
    pos_ += n;
  }

  // Bytes written so far.
  size_t getWriterOffset() const { return handedOut_ + static_cast<size_t>(pos_ - begin_); }
  void Flush();

 private:
  size_t Room() const { return static_cast<size_t>(end_ - pos_); }
  void WriteBeyond(const void* bytes, size_t n);

  uint8_t* const begin_;
  uint8_t* pos_;
  uint8_t* const end_;
  const PrinterCB printerCB_ = nullptr;
  void* const arg_ = nullptr;
  size_t handedOut_ = 0;
  uint8_t piece_[1024];
};

}  // namespace vexa::fs
