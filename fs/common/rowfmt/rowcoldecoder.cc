/*
 * Splits the bytes of a row into items and hands them to callbacks. RowColParseNext picks the next
 * step from the item found last and its last-value bit: a name, or a value token. The parse
 * functions take their bytes off the front of ctx->buf and check the length first, so damaged
 * bytes end in -1. Decode repeats this up to the end of the row, while a JSON document goes to its
 * callback whole.
 */
#include <cstring>

#include "fs/common/rowfmt/rowcol.h"

namespace vexa::fs {
namespace {

// The next n bytes of the row, or null when there are fewer.
const char* Take(RowColParseCtx* ctx, size_t n) {
  if (ctx->bufLeft < n) return nullptr;
  const char* p = ctx->buf;
  ctx->buf += n;
  ctx->bufLeft -= n;
  return p;
}

// Copies with memcpy because tokens have odd lengths, so a number can lie at any address.
template <typename T>
bool TakeNumber(RowColParseCtx* ctx, T* v) {
  const char* p = Take(ctx, sizeof *v);
  if (p) memcpy(v, p, sizeof *v);
  return p;
}

int ParseColumnName(RowColParseCtx* ctx) {
  // A row can end only here, after a token marked as last. Running out of bytes anywhere else is
  // damage.
  if (ctx->bufLeft == 0) {
    ctx->state = RowColParseCtx::kFinished;
    return 0;
  }
  uint16_t len;
  if (!TakeNumber(ctx, &len)) return -1;
  const char* name = Take(ctx, len);
  if (!name) return -1;
  ctx->field = {name, len};
  ctx->state = RowColParseCtx::kFoundField;
  return 0;
}

bool ParseTime(RowColParseCtx* ctx) {
  const RowColTime& def = ctx->defaultTS;
  // Until a base time was read, times are plain 8-byte versions; after it, each begins with a
  // descriptor.
  if (ctx->baseTS <= 0) {
    int64_t cellTS;
    if (!TakeNumber(ctx, &cellTS)) return false;
    if (cellTS == kRowColDefaultVersion) cellTS = def.CellTS();
    ctx->rctime.Init(def.EntryTS(), cellTS, def.MsUniq(), def.MergeSeq());
    return true;
  }
  uint8_t descriptor;
  if (!TakeNumber(ctx, &descriptor)) return false;
  // DecodeFrom gets no length, so the bytes it will read are claimed here first.
  const char* bytes = Take(ctx, RowColTime::ByteSize(descriptor));
  if (!bytes) return false;
  ctx->rctime.DecodeFrom(ctx->baseTS, descriptor, bytes, def.MergeSeq());
  return true;
}

// A value's bytes with the length before them, which is lenSize bytes long.
const char* TakeBinary(RowColParseCtx* ctx, uint8_t lenSize, size_t* dataLen) {
  // Starts at 0 because only the low lenSize bytes are filled in, lowest first.
  uint32_t len = 0;
  if (ctx->bufLeft < lenSize) return nullptr;
  // Only looks at the length, since Take then covers both parts. A length byte of 5 gives a
  // dataLen of 6.
  memcpy(&len, ctx->buf, lenSize);
  *dataLen = size_t{lenSize} + len;
  return Take(ctx, *dataLen);
}

int ParseValue(RowColParseCtx* ctx) {
  uint8_t b;
  if (!TakeNumber(ctx, &b)) return -1;
  const RowColValType type = static_cast<RowColValType>(b & ~kRowColLastValue);
  if (type == kRowColBaseTS) {
    // ParseTime takes 0 or less to mean that there is no base, so such a base is refused.
    if (!TakeNumber(ctx, &ctx->baseTS) || ctx->baseTS <= 0) return -1;
    ctx->state = RowColParseCtx::kFoundBaseTS;
    return 0;
  }
  if (type != kRowColMap && !ParseTime(ctx)) return -1;

  uint8_t binOffset = 1;
  size_t dataLen = 0;
  // Tokens without data keep this pointer, so the null check below catches only data that is cut
  // short.
  const char* data = ctx->buf;
  switch (type) {
    case kRowColDeleteAll:
    case kRowColMap:
    case kRowColDeleteExact:
      break;
    case kRowColExternalFile:
      dataLen = 3 * sizeof(uint32_t);
      data = Take(ctx, dataLen);
      break;
    case kRowColBinary8:
    case kRowColBinary16:
    case kRowColBinary32:
      binOffset = static_cast<uint8_t>(1 << (type - kRowColBinary8));
      data = TakeBinary(ctx, binOffset, &dataLen);
      break;
    default:
      return -1;
  }
  if (!data) return -1;
  // The value shares its memory with the column's name, so ctx->field is gone from here on.
  ctx->value = {(b & kRowColLastValue) != 0, type, data, binOffset, dataLen};
  ctx->state = RowColParseCtx::kFoundValue;
  return 0;
}

}  // namespace

int RowColParseNext(RowColParseCtx* ctx) {
  if (ctx->state == RowColParseCtx::kFinished) return -1;
  // The row marker 0x84 has the last-value bit too, which is why a name is looked for after it.
  if (ctx->state == RowColParseCtx::kFoundValue && ctx->value.isLast) return ParseColumnName(ctx);
  return ParseValue(ctx);
}

int RowColDecoder::Decode(const char* buf, size_t bufLen, void* cbarg) const {
  if (isJson_) return cbs_->GetJsonDoc ? cbs_->GetJsonDoc(cbarg, buf, bufLen) : -1;
  RowColTime defaultTS;
  defaultTS.InitWithCellTS(kRowColDefaultVersion);
  RowColParseCtx ctx;
  ctx.Init(buf, bufLen, defaultTS);
  while (RowColParseNext(&ctx) == 0) {
    if (ctx.state == RowColParseCtx::kFinished) return 0;
    if (ctx.state == RowColParseCtx::kFoundValue) GetValue(ctx, cbarg);
    if (ctx.state == RowColParseCtx::kFoundField && cbs_->StartColumn) {
      cbs_->StartColumn(cbarg, ctx.field.name, ctx.field.nameLen);
    }
  }
  return -1;
}

void RowColDecoder::GetValue(const RowColParseCtx& ctx, void* cbarg) const {
  const auto& value = ctx.value;
  if (value.type == kRowColMap) return;
  if (cbs_->StartValue) cbs_->StartValue(cbarg, &ctx.rctime, value.isLast);
  if (value.type == kRowColDeleteAll) {
    if (cbs_->GetDelete) cbs_->GetDelete(cbarg);
  } else if (value.type == kRowColDeleteExact) {
    if (cbs_->GetDeleteExact) cbs_->GetDeleteExact(cbarg);
  } else if (value.type == kRowColExternalFile) {
    uint32_t file[3];
    memcpy(file, value.data, sizeof file);
    if (cbs_->GetExtFile) cbs_->GetExtFile(cbarg, file[0], file[1], file[2]);
  } else if (cbs_->GetBinary) {
    // Only the binary types are left, as ParseValue refuses unknown ones. For 300 bytes with a
    // 2-byte length, dataLen is 302 and the callback gets 300.
    cbs_->GetBinary(cbarg, value.data + value.binOffset, value.dataLen - value.binOffset);
  }
}

}  // namespace vexa::fs
