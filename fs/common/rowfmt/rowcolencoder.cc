/*
 * Writes rows token by token, straight to the print callback, so nothing can be taken back. state_
 * keeps the order: a row is either one delete or a list of columns, and a column stays open until
 * a value marked as last is written. PutValue only notes the time and the flag; the call after it
 * writes them through PutToken. Documents bypass these states and write themselves through the
 * same callback.
 */
#include <cstring>

#include "fs/common/rowfmt/debug.h"
#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/rowfmt/rowindex.h"

namespace vexa::fs {
namespace {

template <typename T>
char* Put(char* out, T v) {
  memcpy(out, &v, sizeof v);
  return out + sizeof v;
}

}  // namespace

void RowColEncoder::Init(PrinterCB printCB, void* printCBArg, int64_t baseTS, bool compressTime,
                         bool isJson, bool storeFullTs, Arena*) {
  printCB_ = printCB;
  printCBArg_ = printCBArg;
  isJson_ = isJson;
  // Has to come before the lines below, because Reset also clears the base time and both time
  // options.
  Reset();
  baseTS_ = baseTS;
  compressTime_ = compressTime;
  storeFullTs_ = storeFullTs;
}

void RowColEncoder::Reset() {
  state_ = kInit;
  rctime_.Clear();
  baseTS_ = 0;
  compressTime_ = isLastValue_ = storeFullTs_ = false;
  jsonDoc_ = nullptr;
}

int RowColEncoder::BuildRowDelete(int64_t version) {
  if (state_ != kInit) return -1;
  char token[1 + sizeof version];
  // With the last-value bit, a reader looks for a name next and finds the end of the row instead.
  token[0] = static_cast<char>(kRowColDeleteAll | kRowColLastValue);
  Put(token + 1, version);
  Print(token, sizeof token);
  state_ = kDeletedRow;
  return 0;
}

int RowColEncoder::PutColumn(const char* name, size_t len) {
  if (state_ != kInit && state_ != kWritingFields) return -1;
  if (state_ == kInit) {
    const char marker = static_cast<char>(kRowColMap | kRowColLastValue);
    Print(&marker, 1);
    state_ = kWritingFields;
  }
  // The state is kWritingFields by now, so the caller can go on with a shorter name.
  if (len > UINT16_MAX) return -1;
  const uint16_t nameLen = static_cast<uint16_t>(len);
  Print(&nameLen, sizeof nameLen);
  if (len > 0) Print(name, len);
  state_ = kWritingValues;
  return 0;
}

int RowColEncoder::PutValue(int64_t version, bool isLast) {
  RowColTime ts;
  ts.InitWithCellTS(version);
  return PutValue(ts, isLast);
}

int RowColEncoder::PutValue(const RowColTime& ts, bool isLast) {
  if (state_ != kWritingValues) return -1;
  // Nothing is written yet, so a second PutValue simply replaces the first.
  rctime_.Init(ts.EntryTS(), ts.CellTS(), ts.MsUniq(), ts.MergeSeq());
  isLastValue_ = isLast;
  return 0;
}

int RowColEncoder::PutExtFile(uint32_t cid, uint32_t cinum, uint32_t uniq) {
  const uint32_t file[] = {cid, cinum, uniq};
  return PutToken(kRowColExternalFile, file, sizeof file);
}

int RowColEncoder::PutBinary(const char* buf, size_t len) {
  if (len > UINT32_MAX) return -1;
  // The shortest length that fits: 255 bytes need one byte for it, 256 need two and 65536 need
  // four.
  const RowColValType type = len <= UINT8_MAX    ? kRowColBinary8
                             : len <= UINT16_MAX ? kRowColBinary16
                                                 : kRowColBinary32;
  // Hands over only the first 1, 2 or 4 bytes of len, which are its lowest on a little-endian
  // machine.
  if (PutToken(type, &len, size_t{1} << (type - kRowColBinary8)) != 0) return -1;
  if (len > 0) Print(buf, len);
  return 0;
}

// Writes the token, without the bytes of a binary value. `head` is what follows the time.
int RowColEncoder::PutToken(RowColValType type, const void* head, size_t headLen) {
  if (state_ != kWritingValues || !rctime_.IsInitialized()) return -1;
  // The 12 bytes are for the longest head, the three numbers of an external file.
  char token[1 + RowColTime::kMaxBufSz + 12];
  token[0] = static_cast<char>(type | (isLastValue_ ? kRowColLastValue : 0));
  char* end = PrintTime(token + 1);
  if (headLen > 0) memcpy(end, head, headLen);
  Print(token, end + headLen - token);
  // A time serves for one token, so the next one needs its own PutValue.
  rctime_.Clear();
  if (isLastValue_) state_ = kWritingFields;
  return 0;
}

char* RowColEncoder::PrintTime(char* out) const {
  if (compressTime_) return out + rctime_.Encode(baseTS_, out);
  return Put(out, rctime_.CellTS());
}

// Leaves state_ alone: PutColumn still writes the row marker if the copied bytes were the first of
// the row.
int RowColEncoder::CopyEncodedBuffer(const char* encBuf, uint32_t encBufLen) {
  Print(encBuf, encBufLen);
  return 0;
}

// Needs SetJsonDoc after the last Init or Reset, as both drop the document.
size_t RowColEncoder::JsonDocGetSerializedSize() const {
  return jsonDoc_->GetRowColSerializedSize(storeFullTs_);
}

int RowColEncoder::SerializeJsonDoc(RowIndexInfo* rowIdxInfo) {
  ByteWriter writer(printCB_, printCBArg_);
  const uint32_t err = jsonDoc_->RowColSerialize(&writer, storeFullTs_, rowIdxInfo);
  if (traceRowIndex && rowIdxInfo) rowIdxInfo->printRowIdx();
  return static_cast<int>(err);
}

}  // namespace vexa::fs
