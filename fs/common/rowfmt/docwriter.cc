/*
 * Turns a document into bytes in two passes over its tree. ComputeSize adds up the length, keeps
 * the size of each value in valueSize_ and updates the header; Write relies on all of these. In
 * both passes an element's update time is the base for the times of the elements inside it. The
 * body of a root that was never decoded is copied without a walk. Document::RowColSerialize runs
 * both passes with one writer.
 */
#include "fs/common/rowfmt/docwriter.h"

#include <cstdio>
#include <cstdlib>

#include "fs/common/rowfmt/docparser.h"
#include "fs/common/rowfmt/sizedescriptor.h"

namespace vexa::fs {
namespace {

// Of types with a fixed size; 0 for the others.
uint32_t SizeOfType(FIELDTYPE type) {
  switch (type) {
    case FIELD_TYPE_INT8:
      return 1;
    case FIELD_TYPE_INT16:
      return 2;
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_FLOAT:
      return 4;
    case FIELD_TYPE_INT64:
    case FIELD_TYPE_DOUBLE:
      return 8;
    default:
      return 0;
  }
}

// A bool has no value bytes: the descriptor carries 1 for true or 0 for false in place of the
// size, while valueSize_ stays 0.
KeyValueSizeDescriptor SizesOf(const DocKeyValue& element, uint32_t valueSize) {
  const FIELDTYPE type = element.GetType();
  if (type == FIELD_TYPE_BOOL) valueSize = element.GetValue()->value.v_bool;
  return {KeyValueSizeDescriptor::ValueBits(type, element.IsArrayElement()), element.GetKeyLen(),
          valueSize};
}

KeyValueSizeDescriptor OrderOf(const DocKeyValue& element) {
  return {0, element.getOrderOfField(), 0};
}

}  // namespace

size_t DocumentWriter::ComputeSize() {
  RootTimeDescriptor& header = root_->rootTimes_;
  const TimeAndUniq& rowTs = header.timeStamp_;
  if (!root_->isFullyDecoded_) {
    size_ = IsStoredAsIs() ? root_->bufLen_
                           : header.GetRowColSerializedSize() +
                                 root_->times_.GetRowColSerializedSize(rowTs, storeFullTs_) +
                                 root_->bufLen_ - root_->bodyOffset_;
    return size_;
  }
  header.version_ = 0;
  size_ = SizeOfLevel(root_, rowTs);
  // This has to come after SizeOfLevel, which finds the delete markers. The mark is only raised
  // here, never cleared.
  header.hasDeletes_ |= hasDeletes_;
  size_ += header.GetRowColSerializedSize();
  size_ += root_->times_.GetRowColSerializedSize(rowTs, storeFullTs_);
  if (!valid_ || size_ > UINT32_MAX) size_ = 0;
  return size_;
}

// A document whose body was never decoded is written as it was read. It gets a new header only if
// the old one had no time.
bool DocumentWriter::IsStoredAsIs() const {
  return RootTimeDescriptor::HasValidTimeDescriptor(root_->buf_[0]);
}

size_t DocumentWriter::SizeOfLevel(Document* doc, const TimeAndUniq& parentTs) {
  // The limit bounds the recursion, and the root takes up one level of it. Nested documents may
  // still be undecoded, so this pass decodes them before Write walks them.
  if (depth_ == kMaxDocumentDepth || doc->EnsureFullyDecoded()) {
    valid_ = false;
    return 0;
  }
  ++depth_;
  size_t size = 1;  // the end
  for (DocKeyValue* const element : *doc) {
    if (element) size += SizeOfElement(element, parentTs, doc->NumChild());
  }
  --depth_;
  return size;
}

// Adds up the type byte, size descriptor, times and value, then the index of an array element or
// the order and name of a field. With one-byte descriptors and without storeFullTs_, an INT32 with
// a two-byte name takes 1 + 1 + 1 + 4 + 1 + 2 = 10 bytes.
size_t DocumentWriter::SizeOfElement(DocKeyValue* element, const TimeAndUniq& parentTs,
                                     uint32_t numElements) {
  const size_t valueSize = SizeOfValue(*element);
  if (valueSize > UINT32_MAX) valid_ = false;
  element->valueSize_ = static_cast<uint32_t>(valueSize);
  const size_t size = 1 + SizesOf(*element, element->valueSize_).GetSerializedSize() +
                      element->times_.GetRowColSerializedSize(parentTs, storeFullTs_) + valueSize;
  if (element->isArrayElement_) {
    // The index is stored relative to the row's time, not to parentTs as the element's own times
    // are.
    const TimeAndUniq& rowTs = root_->rootTimes_.timeStamp_;
    return size + element->index_->GetRowColSerializedSize(rowTs, numElements);
  }
  return size + OrderOf(*element).GetSerializedSize() + element->keySize_;
}

size_t DocumentWriter::SizeOfValue(const DocKeyValue& element) {
  switch (const FIELDTYPE type = element.GetType()) {
    case FIELD_TYPE_NULL:
      hasDeletes_ |= element.IsDeleteMarker();
      return 0;
    case FIELD_TYPE_BOOL:
      return 0;
    case FIELD_TYPE_UTF8:
    case FIELD_TYPE_BINARY:
      return element.value_->value.v_utf8->len;
    case FIELD_TYPE_DECIMAL:
      return DecimalSizeDescriptor::GetSerializedSize(*element.value_->value.v_decimal);
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_TIMESTAMP:
    case FIELD_TYPE_INTERVAL:
      return BytesFor64(static_cast<uint64_t>(element.value_->value.v_int64));
    case FIELD_TYPE_DOCUMENT:
    case FIELD_TYPE_ARRAY:
      return SizeOfLevel(element.value_->value.v_doc, *element.times_.GetUpdateTime());
    default:
      if (const uint32_t size = SizeOfType(type)) return size;
      printf("Invalid type (%u) in the json document\n", type);
      valid_ = false;
      return 0;
  }
}

uint32_t DocumentWriter::Write(ByteWriter* w, RowIndexBuilder* index) {
  w_ = w;
  // The writer may already hold other data, so index offsets and the final check count from here.
  start_ = w->getWriterOffset();
  if (!root_->isFullyDecoded_ && IsStoredAsIs()) {
    w->WriteBytes(root_->buf_, root_->bufLen_);
    return 0;
  }
  const RootTimeDescriptor& header = root_->rootTimes_;
  header.RowColSerialize(w);
  uint32_t err = root_->times_.RowColSerialize(header.timeStamp_, storeFullTs_, w);
  if (err) return err;
  if (!root_->isFullyDecoded_) {
    w->WriteBytes(root_->buf_ + root_->bodyOffset_, root_->bufLen_ - root_->bodyOffset_);
    return 0;
  }
  if (index) index->StartRoot(*root_);
  err = WriteLevel(root_, header.timeStamp_, index);
  // A mismatch means that sizes already written may not fit their values, for instance because an
  // element changed after ComputeSize.
  if (!err && w->getWriterOffset() - start_ != size_) {
    fprintf(stderr, "Document of %zu bytes was sized as %zu\n", w->getWriterOffset() - start_,
            size_);
    abort();
  }
  return err;
}

uint32_t DocumentWriter::WriteLevel(Document* doc, const TimeAndUniq& parentTs,
                                    RowIndexBuilder* index) {
  doc->SortChildren();
  // Only this call's copy of the pointer is cleared, so the caller still pops the entry of the
  // array itself.
  if (doc->IsArray()) index = nullptr;
  for (DocKeyValue* const element : *doc) {
    if (!element) continue;
    if (index) index->PushAndSave(element, static_cast<uint32_t>(w_->getWriterOffset() - start_));
    if (const uint32_t err = WriteElement(*element, parentTs, doc->NumChild(), index)) return err;
    if (index) index->Pop();
  }
  w_->WriteByte(FIELD_TYPE_EOD);
  return 0;
}

uint32_t DocumentWriter::WriteElement(const DocKeyValue& element, const TimeAndUniq& parentTs,
                                      uint32_t numElements, RowIndexBuilder* index) {
  const KeyValueSizeDescriptor sizes = SizesOf(element, element.valueSize_);
  const KeyValueSizeDescriptor order = OrderOf(element);
  // The short form needs exactly one byte each for type, sizes, times and order. Full times can
  // take more, and array elements have an index instead of order and name. The lowest byte of the
  // word is the type, which the long form writes first. For an INT32 with create and update times,
  // the type is 6 and the times byte is 1 | 1 << 2 = 5.
  if (!storeFullTs_ && !element.isArrayElement_ && sizes.GetSerializedSize() == 1 &&
      order.GetSerializedSize() == 1) {
    // Most elements: what precedes the name are four single bytes.
    w_->WriteUint(element.GetType() | sizes.FirstByte() << 8 | element.times_.States() << 16 |
                      order.FirstByte() << 24,
                  4);
    w_->WriteBytes(element.key_, element.keySize_);
    return WriteValue(element, index);
  }
  w_->WriteByte(static_cast<uint8_t>(element.GetType()));
  sizes.Serialize(w_);
  if (const uint32_t err = element.times_.RowColSerialize(parentTs, storeFullTs_, w_)) return err;
  if (element.isArrayElement_) {
    element.index_->RowColSerialize(root_->rootTimes_.timeStamp_, numElements, w_);
  } else {
    order.Serialize(w_);
    w_->WriteBytes(element.key_, element.keySize_);
  }
  return WriteValue(element, index);
}

uint32_t DocumentWriter::WriteValue(const DocKeyValue& element, RowIndexBuilder* index) {
  const DocValue& v = *element.value_;
  switch (v.GetType()) {
    case FIELD_TYPE_UTF8:
    case FIELD_TYPE_BINARY:
      w_->WriteBytes(v.value.v_utf8->data, v.value.v_utf8->len);
      return 0;
    case FIELD_TYPE_DECIMAL:
      DecimalSizeDescriptor::Serialize(*v.value.v_decimal, w_);
      return 0;
    case FIELD_TYPE_DOCUMENT:
    case FIELD_TYPE_ARRAY:
      return WriteLevel(v.value.v_doc, *element.times_.GetUpdateTime(), index);
    default:
      // Writes the low valueSize_ bytes of the union, so an INT8 of -1 becomes 0xFF. This counts
      // on narrower members sharing the low bytes of v_int64, as on little-endian machines. Nulls
      // and bools have size 0 and add nothing.
      w_->WriteUint(static_cast<uint64_t>(v.value.v_int64), element.valueSize_);
      return 0;
  }
}

size_t Document::GetRowColSerializedSize(bool storeFullTs) {
  return DocumentWriter(this, storeFullTs).ComputeSize();
}

uint32_t Document::RowColSerialize(ByteWriter* w, bool storeFullTs, RowIndexBuilder* index) {
  if (index) {
    // The body of an undecoded root is copied without a walk, which would leave the index empty.
    if (const uint32_t err = EnsureFullyDecoded()) return err;
  }
  DocumentWriter writer(this, storeFullTs);
  return writer.ComputeSize() ? writer.Write(w, index) : kMalformed;
}

}  // namespace vexa::fs
