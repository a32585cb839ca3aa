/*
 * Turns the byte form of a document into a tree of elements in an arena. A root's header and times
 * are read first; the body follows at once, or on the first EnsureFullyDecoded, which starts at a
 * remembered offset. Levels, elements and values then call one another recursively, sharing one
 * reader, the row's time, the nesting depth and a flag for delete markers. Times are stored
 * relative to those one level up, so an element's times have to be read before its children.
 */
#include "fs/common/rowfmt/docparser.h"

#include <cstdio>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/chunks.h"
#include "fs/common/rowfmt/debug.h"
#include "fs/common/rowfmt/sizedescriptor.h"

namespace vexa::fs {

std::atomic<bool> enableCrcDebug{false};

namespace {

// An element's first byte: its type, and above it the operation.
constexpr uint32_t kTypeBits = 5;
// This leaves 3 bits for the operation: 0x2A is type 10 with operation 1.
constexpr uint32_t kTypeMask = (1 << kTypeBits) - 1;

}  // namespace

uint32_t DecodeJsonDocFromBuffer(Arena* arena, const void* buf, uint32_t len, bool fullDecode,
                                 const TimeAndUniq* rowTs,
                                 const JsonParserCallbacks* const* callbacks, uint32_t numCallbacks,
                                 Document** out) {
  *out = Document::Alloc(arena, true, false);
  // This has to come before the header, because the root's times are read relative to it when the
  // header brings no time of its own.
  if (rowTs) (*out)->RootTimes().timeStamp_ = *rowTs;
  ByteReader r(buf, len);
  return (*out)->ParseFromRowCol(&r, callbacks, numCallbacks, fullDecode);
}

// Without fullDecode this reads just the header, runs no callbacks and leaves the reader in front
// of the body. If the header takes 12 bytes of 100, bodyOffset_ is 12 and EnsureFullyDecoded later
// reads the other 88.
uint32_t Document::ParseFromRowCol(ByteReader* r, const JsonParserCallbacks* const* callbacks,
                                   uint32_t numCallbacks, bool fullDecode) {
  const uint8_t* const start = r->curLoc();
  const uint32_t len = r->BytesLeft();
  DocumentParser parser(r, callbacks, numCallbacks);
  if (const uint32_t err = parser.ParseDocHeader(this)) return err;
  if (fullDecode) return parser.ParseRootBody(this);
  buf_ = start;
  bufLen_ = len;
  bodyOffset_ = static_cast<uint32_t>(r->curLoc() - start);
  isFullyDecoded_ = false;
  return 0;
}

// The header isn't read again, since its fields are already in the root. After an error the
// document stays undecoded, and a later call starts over.
uint32_t Document::EnsureFullyDecoded() {
  if (isFullyDecoded_) return 0;
  // Drops what a failed attempt has left, or the next one would append the same elements again.
  numChild_ = 0;
  ByteReader r(buf_ + bodyOffset_, bufLen_ - bodyOffset_);
  const uint32_t err = DocumentParser(&r).ParseRootBody(this);
  isFullyDecoded_ = err == 0;
  return err;
}

uint32_t DocumentParser::ParseDocHeader(Document* root) {
  if (const uint32_t err = root->rootTimes_.ParseFromRowCol(r_)) return err;
  // The root's times are relative to the row's time, so the root header has to be read first.
  return root->times_.ParseFromRowCol(root->rootTimes_.timeStamp_, r_);
}

// rowTs is kept apart from parentTs because array indexes are relative to the row at any depth,
// while times are relative to the level above.
uint32_t DocumentParser::ParseDocBody(Document* doc, const TimeAndUniq& rowTs,
                                      const TimeAndUniq& parentTs) {
  rowTs_ = rowTs;
  return ParseLevel(doc, parentTs);
}

uint32_t DocumentParser::ParseRootBody(Document* root) {
  for (uint32_t i = 0; i < numCallbacks_; ++i) {
    if (callbacks_[i]->DocStartNode) callbacks_[i]->DocStartNode(callbacks_[i]->ctx, root);
  }
  RootTimeDescriptor& header = root->rootTimes_;
  ByteReader* const stored = r_;
  ByteReader unpacked;
  uint32_t err = 0;
  if (header.hasCompression_) {
    err = RowColCompressor::Decompress(stored, root->arena_, &unpacked);
    if (err) printf("decompression of doc failed %d", err);
    // The elements are read through the same r_ as in a plain body. It is put back below, as
    // `unpacked` ends with this call.
    r_ = &unpacked;
  }
  if (!err) err = ParseDocBody(root, header.timeStamp_, header.timeStamp_);
  r_ = stored;
  // After an error the flag stays set, because another attempt has to unpack the same bytes again.
  if (!err) header.hasCompression_ = false;  // it tells how the document will be written
  // Delete markers that were read before an error count as well.
  header.hasDeletes_ |= hasDeletes_;
  for (uint32_t i = 0; i < numCallbacks_; ++i) {
    if (callbacks_[i]->DocEndNode) callbacks_[i]->DocEndNode(callbacks_[i]->ctx, root);
  }
  return err;
}

uint32_t DocumentParser::ParseLevel(Document* doc, const TimeAndUniq& parentTs) {
  // The root's own elements are the first level, which leaves 1023 for the maps and arrays below
  // it.
  if (depth_ == kMaxDocumentDepth) return kMalformed;
  ++depth_;
  // Searches for names rely on their order, which other writers may not have kept.
  bool sorted = doc->sorted_ || doc->numChild_ == 0;
  // ParseDocBody may append to a document that already has elements. The order is then checked
  // from its last one on.
  const DocKeyValue* last = doc->numChild_ ? doc->child_[doc->numChild_ - 1] : nullptr;
  uint32_t err;
  uint8_t next;
  while (!(err = r_->PeekBytes(&next, 1)) && next != FIELD_TYPE_EOD) {
    DocKeyValue* const element = DocKeyValue::Alloc(doc->arena_, doc->IsArray());
    err = ParseElement(element, parentTs);
    // An element that was cut short is dropped unless its map or array has been started. If a
    // slice ends within c of a map a that holds b and c, a is kept with just b.
    if (!err || element->GetDocument()) {
      doc->AppendElement(element, false);
      sorted = sorted && (doc->IsArray() || !DocKeyValue::Comparator(element, last));
      last = element;
    }
    if (err) {
      if (!quiet_) printf("Failed to parse the child type %d\n", next);
      break;
    }
  }
  doc->sorted_ = sorted;
  --depth_;
  if (!err) {
    r_->SkipBytes(1);
  } else if (!quiet_ && r_->BytesLeft() == 0) {
    printf("Failed to parse the doc as peek failed\n");
  }
  return err;
}

uint32_t DocumentParser::ParseElement(DocKeyValue* element, const TimeAndUniq& parentTs) {
  // Taken before the type byte, so that callbacks learn where the element starts. In a compressed
  // body it counts in the unpacked bytes.
  const int offset = static_cast<int>(r_->CurrentOffset());
  uint8_t b;
  if (const uint32_t err = r_->ReadUint(&b)) return err;
  DocValue* const v = element->value_ = DocValue::Alloc(element->arena_);
  v->type = static_cast<FIELDTYPE>(b & kTypeMask);
  v->opType = static_cast<OPTYPE>(b >> kTypeBits);

  const uint32_t valueBits = KeyValueSizeDescriptor::ValueBits(v->type, element->isArrayElement_);
  uint32_t keySize, valueSize;
  uint32_t err = KeyValueSizeDescriptor::Deserialize(valueBits, r_, &keySize, &valueSize);
  if (!err) err = element->times_.ParseFromRowCol(parentTs, r_);
  if (!err) err = ParseKey(element, keySize);
  if (err) return err;

  for (uint32_t i = 0; i < numCallbacks_; ++i) {
    const int result = callbacks_[i]->KvStartNode(callbacks_[i]->ctx, element, offset);
    if (result) {
      printf("Json parser startnode callback failed with error %u\n", result);
      return static_cast<uint32_t>(result);
    }
  }
  err = ParseValue(element, valueSize);
  // These run even when the value couldn't be read. A result other than 0 then takes the place of
  // that error, and the callbacks after it are skipped.
  for (uint32_t i = 0; i < numCallbacks_; ++i) {
    if (!callbacks_[i]->KvEndNode) continue;
    const int result = callbacks_[i]->KvEndNode(callbacks_[i]->ctx, element);
    if (result) {
      printf("Json parser endnode callback failed with error %u\n", result);
      return static_cast<uint32_t>(result);
    }
  }
  return err;
}

uint32_t DocumentParser::ParseKey(DocKeyValue* element, uint32_t keySize) {
  if (element->isArrayElement_) {
    ArrayIndexDescriptor* const index = element->arena_->New<ArrayIndexDescriptor>();
    element->index_ = index;
    return index->ParseFromRowCol(rowTs_, r_);
  }
  uint32_t none;
  // The size format serves for another number here, the field's order. Its second result is
  // ignored.
  const uint32_t err = KeyValueSizeDescriptor::Deserialize(0, r_, &element->orderOfField_, &none);
  if (err) return err;
  element->key_ = reinterpret_cast<const char*>(r_->ReadGetDataPtrForSize(keySize));
  if (!element->key_) return r_->Shortage();
  element->keySize_ = keySize;
  return 0;
}

uint32_t DocumentParser::ParseValue(DocKeyValue* element, uint32_t valueSize) {
  Arena* const arena = element->arena_;
  DocValue* const v = element->value_;
  switch (v->type) {
    case FIELD_TYPE_NULL:
      hasDeletes_ |= element->IsDeleteMarker();
      return 0;
    case FIELD_TYPE_BOOL:
      // A bool has no bytes of its own: its size is the value.
      v->value.v_bool = valueSize != 0;
      return 0;
    case FIELD_TYPE_UTF8:
    case FIELD_TYPE_BINARY: {
      const uint8_t* const bytes = r_->ReadGetDataPtrForSize(valueSize);
      // When bytes are missing the length is 0 too, so that the string doesn't claim any.
      v->value.v_utf8 = arena->New<StringValue>(StringValue{bytes, bytes ? valueSize : 0});
      return bytes ? 0 : r_->Shortage();
    }
    case FIELD_TYPE_INT8:
      // Fixed sizes are copied straight into the union, so their stored byte order has to be the
      // machine's.
      return r_->ReadBytes(&v->value, 1);
    case FIELD_TYPE_INT16:
      return r_->ReadBytes(&v->value, 2);
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_FLOAT:
      return r_->ReadBytes(&v->value, 4);
    case FIELD_TYPE_INT64:
    case FIELD_TYPE_DOUBLE:
      return r_->ReadBytes(&v->value, 8);
    case FIELD_TYPE_DECIMAL: {
      DecimalValue* const decimal = arena->New<DecimalValue>(DecimalValue{});
      v->value.v_decimal = decimal;
      return DecimalSizeDescriptor::Deserialize(r_, decimal);
    }
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
    case FIELD_TYPE_INTERVAL:
      // This size comes from the buffer, and a larger one would write past the union.
      return valueSize <= sizeof v->value ? r_->ReadBytes(&v->value, valueSize) : kMalformed;
    case FIELD_TYPE_DOCUMENT:
    case FIELD_TYPE_ARRAY:
      // Linked in before the recursion, so that elements read before an error can be kept.
      v->value.v_doc = Document::Alloc(arena, false, v->IsArray());
      return ParseLevel(v->value.v_doc, *element->times_.GetUpdateTime());
    default:
      if (!quiet_) printf("Invalid type (%u) in the json document\n", v->type);
      return kMalformed;
  }
}

}  // namespace vexa::fs
