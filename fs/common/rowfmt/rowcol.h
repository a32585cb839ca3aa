// The row-column format: the bytes in which a row of one column family travels and is stored.
//
// A row of a binary table is a run of tokens: the row marker 0x84, then for each column its name
// and its values, newest first. A value is a type, a time and what the type needs; bit 7 of the
// type marks a column's last value. Deletes of the whole row come before the marker. For a JSON
// table the bytes are one document.
//
//   RowColEncoder encoder;
//   encoder.Init(WriterContextPrinter, &context, 0, false, false, false, nullptr);
//   encoder.PutColumn("name", 4);
//   encoder.PutValue(version, /*isLast=*/true);
//   encoder.PutBinary(data, len);
//
//   ParsedRow row;
//   row.baseAddr = buf;
//   RowColDecoder decoder;
//   decoder.Init(&RowColToParsedRow, false);
//   if (decoder.Decode(buf, len, &row) != 0) ...
//
// Nothing here copies names or values. Each object is for one thread. The code is in
// rowcolencoder.cc, rowcoldecoder.cc and parsedrow.cc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "fs/common/rowfmt/bytes.h"
#include "fs/common/rowfmt/rowcoltime.h"

namespace vexa::fs {

class Arena;
class Document;
class RowIndexInfo;

enum RowColValType : uint8_t {
  kRowColDeleteAll = 1,  // the versions up to its own; before all columns, it deletes the row
  kRowColMap = 4,        // the row marker: columns follow
  kRowColExternalFile = 8,
  kRowColBinary8 = 16,  // bytes, after their length in 8, 16 or 32 bits
  kRowColBinary16 = 17,
  kRowColBinary32 = 18,
  kRowColDeleteExact = 20,  // one version
  kRowColBaseTS = 22,       // from here on times are compressed against this one
};
constexpr uint8_t kRowColLastValue = 0x80;

// Writes one row after another. Every byte goes to the callback at once. Calls return 0, or -1
// without writing anything when they aren't allowed at this point of the row.
class RowColEncoder {
 public:
  // With compressTime, the caller writes the token of baseTS itself, ahead of the first value.
  // Nothing is taken from the arena, which may be null.
  void Init(PrinterCB printCB, void* printCBArg, int64_t baseTS, bool compressTime, bool isJson,
            bool storeFullTs, Arena* arena);
  // Begins the next row, with uncompressed times.
  void Reset();

  // Deletes the row up to a version. Such a row has no columns.
  int BuildRowDelete(int64_t version);
  // If the name is too long, the row marker may have been written all the same.
  int PutColumn(const char* name, size_t len);
  // Each value takes two calls: PutValue with its time, then what it is.
  int PutValue(int64_t version, bool isLast);
  int PutValue(const RowColTime& ts, bool isLast);
  int PutDelete() { return PutToken(kRowColDeleteAll, nullptr, 0); }
  int PutDeleteExact() { return PutToken(kRowColDeleteExact, nullptr, 0); }
  int PutExtFile(uint32_t cid, uint32_t cinum, uint32_t uniq);
  int PutBinary(const char* buf, size_t len);

  // Copies bytes that are already encoded. Allowed at any point.
  int CopyEncodedBuffer(const char* encBuf, uint32_t encBufLen);

  // Rows of JSON tables: the size of the document, 0 when it can't be written, and its bytes. The
  // errors are those of Document::RowColSerialize. rowIdxInfo, which may be null, gets an index.
  void SetJsonDoc(Document* doc) { jsonDoc_ = doc; }
  size_t JsonDocGetSerializedSize() const;
  int SerializeJsonDoc(RowIndexInfo* rowIdxInfo);

 private:
  enum State : uint8_t { kInit, kWritingFields, kWritingValues, kDeletedRow };

  void Print(const void* bytes, size_t len) {
    printCB_(printCBArg_, static_cast<const uint8_t*>(bytes), len);
  }
  char* PrintTime(char* out) const;
  int PutToken(RowColValType type, const void* head, size_t headLen);

  PrinterCB printCB_ = nullptr;
  void* printCBArg_ = nullptr;
  bool isJson_ = false;
  bool storeFullTs_ = false;
  Document* jsonDoc_ = nullptr;
  State state_ = kInit;
  RowColTime rctime_;  // set while a value is begun
  int64_t baseTS_ = 0;
  bool compressTime_ = false;
  bool isLastValue_ = false;
};

// The position of a reader in a row. Names and values point into the buffer.
struct RowColParseCtx {
  enum State { kInit, kFoundBaseTS, kFoundField, kFoundValue, kFinished };

  // defTS is used for what the values don't say themselves.
  void Init(const char* bytes, size_t len, const RowColTime& defTS) {
    state = kInit;
    buf = bytes;
    bufLeft = len;
    defaultTS = defTS;
    baseTS = 0;
    rctime.Clear();
  }

  State state = kInit;
  const char* buf = nullptr;
  size_t bufLeft = 0;
  RowColTime defaultTS;
  int64_t baseTS = 0;
  RowColTime rctime;  // of the value
  union {
    struct {
      const char* name;
      size_t nameLen;
    } field = {};
    struct {
      bool isLast;
      RowColValType type;
      const char* data;   // a binary value begins with its length,
      uint8_t binOffset;  // which takes this many bytes
      size_t dataLen;     // both
    } value;
  };
};

// Goes on to the next item; ctx->state says what it is. Returns -1 at the end of the row, or when
// the bytes are damaged.
int RowColParseNext(RowColParseCtx* ctx);

// Reads a row through callbacks; those that the caller doesn't need are null.
class RowColDecoder {
 public:
  struct TokenCallbacks {
    void (*StartColumn)(void* cbarg, const char* name, size_t len);
    void (*StartValue)(void* cbarg, const RowColTime* ts, bool isLast);
    void (*GetDelete)(void* cbarg);
    void (*GetExtFile)(void* cbarg, uint32_t cid, uint32_t cinum, uint32_t uniq);
    void (*GetBinary)(void* cbarg, const char* buf, size_t len);
    void (*GetDeleteExact)(void* cbarg);
    int (*GetJsonDoc)(void* cbarg, const char* buf, size_t len);
  };

  void Init(const TokenCallbacks* cbs, bool isJson) {
    cbs_ = cbs;
    isJson_ = isJson;
  }
  // Returns 0, or -1 for damaged bytes; then discard what the callbacks got.
  int Decode(const char* buf, size_t bufLen, void* cbarg) const;

 private:
  void GetValue(const RowColParseCtx& ctx, void* cbarg) const;

  const TokenCallbacks* cbs_ = nullptr;
  bool isJson_ = false;
};

}  // namespace vexa::fs

// The columns and values of a decoded row, as offsets from baseAddr. An object can be used for one
// row after another.
struct ParsedRow {
  struct Colinfo {
    uint32_t coff;  // name
    uint32_t clen;
    // The column has this many of vvalinfo's next entries; a delete of the whole row has no name.
    int versions;
  };
  struct Valinfo {
    uint32_t valoff;
    uint32_t isDelete;
    uint32_t isDeleteExact;
    uint32_t vallen;
    int64_t ts;  // version
  };

  ParsedRow() {
    vcolinfo.reserve(10);
    vvalinfo.reserve(10);
  }
  // Keeps the memory for the next row.
  void Clear();

  const char* baseAddr = nullptr;  // set before decoding
  std::vector<Colinfo> vcolinfo;
  std::vector<Valinfo> vvalinfo;
  int currentVersions = 0;
  bool parseColumnCalled = false;  // a column is open
};

namespace vexa::fs {

// Fills a ParsedRow, the decoder's cbarg. References to external files read as empty values.
extern const RowColDecoder::TokenCallbacks RowColToParsedRow;

}  // namespace vexa::fs
