// JSON documents in memory: trees of typed values, each element with the times that tell when it
// was written and deleted. Programs build and read them by field paths (fieldpath.h); tables store
// and merge their byte form (docparser.h, docwriter.h).
//
//   Document* const doc = Document::Alloc(&arena, true, false);
//   doc->set("address.city", StringRef("Ulm"));
//   const StringValue* const city = doc->getString("address.city");
//
// A tree lives in one arena; its parts aren't freed one by one. Names, strings and binaries are not
// copied: they point to the paths and values that were given, or to the buffer that was
// parsed, which have to last as long as the document, or until CopyToArena. One thread at a time.
// Some of the code is in document-paths.cc and document-text.cc.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

#include "fs/common/rowfmt/docvalue.h"
#include "fs/common/rowfmt/elementtimes.h"

namespace vexa::fs {

class Arena;
class RowIndexBuilder;
struct JsonParserCallbacks;

enum ArrayIndexType : uint8_t {
  ArrayIndexTypeAbsolute,     // a position
  ArrayIndexTypeAssociative,  // an identity, which the element keeps when others come and go
};

// The key of an array's element.
struct ArrayIndexDescriptor {
  ArrayIndexType type_ = ArrayIndexTypeAbsolute;
  // The element belongs to an array that was set as a whole: index_ is its position, which becomes
  // an identity when the array is written.
  bool assocIndexAsAbsIndex_ = false;
  uint8_t uniqSize_ = 0;  // valid bytes of uniq_
  uint8_t uniq_[4] = {};
  TimeAndUniq index_;  // (position, 0), or the identity, to which uniq_ belongs

  ArrayIndexType GetIndexType() const { return type_; }
  int Compare(const ArrayIndexDescriptor& o) const;

  // `numElements` is the length of the array. Associative indexes are stored relative to the row's
  // time.
  uint32_t GetRowColSerializedSize(const TimeAndUniq& rowTs, uint32_t numElements) const;
  void RowColSerialize(const TimeAndUniq& rowTs, uint32_t numElements, ByteWriter* w) const;
  uint32_t ParseFromRowCol(const TimeAndUniq& rowTs, ByteReader* r);

 private:
  ArrayIndexDescriptor AsStored(uint32_t numElements) const;
};

// An element of a map, with a name, or of an array, with an index.
class DocKeyValue {
 public:
  static DocKeyValue* Alloc(Arena* arena, bool isArrayElement);
  DocKeyValue(Arena* arena, bool isArrayElement)
      : arena_(arena), key_(nullptr), isArrayElement_(isArrayElement) {}

  const char* GetKey() const { return isArrayElement_ ? nullptr : key_; }
  uint32_t GetKeyLen() const { return keySize_; }
  StringRef Key() const { return {GetKey(), keySize_}; }
  void SetKey(const StringRef& name) {
    key_ = name.data();
    keySize_ = static_cast<uint32_t>(name.size());
  }
  bool IsArrayElement() const { return isArrayElement_; }
  // Only for array elements.
  const ArrayIndexDescriptor* GetArrayIndexDescriptor() const { return index_; }
  // The place among the map's fields in the order in which they were inserted.
  uint32_t getOrderOfField() const { return orderOfField_; }
  void setOrderOfField(uint32_t order) { orderOfField_ = order; }

  DocValue* GetValue() const { return value_; }
  FIELDTYPE GetType() const { return value_ ? value_->GetType() : FIELD_TYPE_EOD; }
  // The map or array that this element holds, or null.
  Document* GetDocument() const {
    return value_ && value_->IsDocument() ? value_->value.v_doc : nullptr;
  }
  void SetValue(DocValue* value) { value_ = value; }
  // For an array's element, the digits of the name are its position.
  void SetKeyValue(const StringRef& name, DocValue* value);
  void SetArrayAbsIndexAndValue(uint32_t index, DocValue* value);
  void SetAssocIndexWithAbsIndex(uint32_t index, DocValue* value);
  void SetArrayKeyValue(const ArrayIndexDescriptor* index, DocValue* value);
  // Puts the document into a new value.
  void SetDocument(Document* doc);

  TimeDescriptor& Times() { return times_; }
  const TimeDescriptor& Times() const { return times_; }
  // The element only says that the field was deleted.
  bool IsDeleteMarker() const {
    return GetType() == FIELD_TYPE_NULL && times_.GetDeleteTime()->IsValid() &&
           !times_.GetCreateTime()->IsValid();
  }

  // Below 0 when this element comes first in a sorted document.
  int CompareKey(const DocKeyValue& other) const;
  // Sorts empty slots first.
  static bool Comparator(const DocKeyValue* a, const DocKeyValue* b) {
    if (!a || !b) return !a && b;
    return a->CompareKey(*b) < 0;
  }

  DocKeyValue* CopyToArena(Arena* newArena) const;

 private:
  friend class DocumentParser;
  friend class DocumentWriter;

  Arena* const arena_;
  DocValue* value_ = nullptr;
  union {
    const char* key_;
    const ArrayIndexDescriptor* index_;
  };
  uint32_t keySize_ = 0;
  uint32_t orderOfField_ = 0;
  uint32_t valueSize_ = 0;  // from sizing to writing
  const bool isArrayElement_;
  TimeDescriptor times_;
};

// A map of named fields, or an array. Its elements stand in slots, in the order in which they were
// added until the document is sorted. Removing one leaves its slot empty (null).
class Document {
 public:
  static Document* Alloc(Arena* arena, bool isRoot, bool isArray);
  Document(Arena* arena, bool isRoot, bool isArray);

  Arena* GetArena() const { return arena_; }
  bool IsArray() const { return asDocValue_.IsArray(); }
  void SetIsArray(bool isArray) {
    asDocValue_.type = isArray ? FIELD_TYPE_ARRAY : FIELD_TYPE_DOCUMENT;
  }
  // The top of a row's tree.
  bool IsRoot() const { return isRoot_; }
  void SetIsRoot(bool isRoot) { isRoot_ = isRoot; }
  // A value that holds this document.
  DocValue* AsDocValue() { return &asDocValue_; }

  // The times of the document as a whole; a root also has the row's time and some marks.
  TimeDescriptor& Times() { return times_; }
  const TimeDescriptor& Times() const { return times_; }
  RootTimeDescriptor& RootTimes() { return rootTimes_; }
  const RootTimeDescriptor& RootTimes() const { return rootTimes_; }

  // --- by path ---

  void set(const StringRef& field, const void* bytes, uint32_t len);
  void set(const StringRef& field, int8_t value);
  void set(const StringRef& field, int16_t value);
  void set(const StringRef& field, int64_t value);
  void set(const StringRef& field, bool value);
  void set(const StringRef& field, const StringRef& text);
  void set(const StringRef& field, const std::string& text) { set(field, StringRef(text)); }
  void set(const StringRef& field, const char* text) { set(field, StringRef(text)); }
  void set(const StringRef& field, Document* map);
  void set(const StringRef& field, DocValue* value);
  void setArray(const StringRef& field, DocValue* const* values, int count);
  void appendArray(const StringRef& field, DocValue* const* values, int count);
  // Leaves a marker, so that merging deletes the field from the stored row.
  void setDelete(const StringRef& field);
  // Removes the field from this document only. EINVAL for a malformed path.
  int deleteField(const StringRef& field);

  // Null when there is no value; typed functions also return null for another type.
  DocValue* getValue(const StringRef& field) const;
  const BinaryValue* getBytes(const StringRef& field) const;
  const StringValue* getString(const StringRef& field) const;
  Document* getArrayDoc(const StringRef& field) const;
  // EINVAL in these cases, and *out stays as it is. No type is converted.
  int getLong(const StringRef& field, int64_t* out) const;
  int getInt8(const StringRef& field, int8_t* out) const;
  int getBoolean(const StringRef& field, bool* out) const;
  int getArraySize(const StringRef& field, int* out) const;  // with empty slots
  // The element that holds the value; never a whole array (a[]).
  DocKeyValue* GetKeyValueAtPath(const StringRef& field) const;

  // Adds a field without checking whether it exists, for callers that add each field once.
  uint32_t AddElement(const StringRef& field, DocValue* value);

  // --- by slot ---

  uint32_t NumChild() const { return numChild_; }
  uint32_t NumNonNullChild() const;
  DocKeyValue* GetChild(uint32_t slot) const { return child_[slot]; }
  DocKeyValue* const* begin() const { return child_; }
  DocKeyValue* const* end() const { return child_ + numChild_; }
  void AppendElement(DocKeyValue* element, bool setOrderOfField);
  void RemoveChild(uint32_t slot) {
    child_[slot] = nullptr;
    sorted_ = false;
  }
  // The slot, or -1.
  int FindElement(const StringRef& name) const;
  int FindElement(uint32_t arrayIndex) const;
  // Finds a path's segment: a name or, in an array, an index.
  int FindSegment(const StringRef& segment) const;
  DocKeyValue* GetKeyValueAtOrderIndex(uint32_t order) const;

  // Sorts the elements of maps by name; arrays keep their order.
  void SortChildren();
  void SortRecursive();
  bool IsSorted() const { return sorted_; }
  void SetIsSorted(bool sorted) { sorted_ = sorted; }

  // Whether both have the same elements with equal values in the same order (so sort maps first).
  // Times are ignored.
  bool Equals(const Document* other) const;
  // Also compares the types at the top level.
  bool StronglyEquals(const Document* other) const;
  Document* CopyToArena(Arena* newArena) const;

  // For people. The text is cut at `maxLen`.
  std::string ToString(bool detail, size_t maxLen = 65536) const;
  void print(bool detail) const;

  // --- bytes (docparser.h, docwriter.h) ---

  // If a root is only partly decoded, its header was read, and its body is kept as bytes.
  bool IsFullyDecoded() const { return isFullyDecoded_; }
  uint32_t EnsureFullyDecoded();
  // Reads a whole serialized document into this empty root. Without `fullDecode` only its header.
  uint32_t ParseFromRowCol(ByteReader* r, const JsonParserCallbacks* const* callbacks,
                           uint32_t numCallbacks, bool fullDecode);

  // See DocumentWriter for what they do and return.
  size_t GetRowColSerializedSize(bool storeFullTs);
  uint32_t RowColSerialize(ByteWriter* w, bool storeFullTs, RowIndexBuilder* index = nullptr);

  // Refers to the record that wraps this document.
  void setJsonCtx(void* ctx) { jsonCtx_ = ctx; }
  void* getJsonCtx() const { return jsonCtx_; }

  // A projection by position built this document from elements of arrays.
  bool createdWithJsonProjectionWithArray_ = false;

 private:
  friend class DocumentParser;
  friend class DocumentWriter;
  friend class FamilySplit;

  enum SetOrAppend { SET, APPEND };  // SET replaces what the row held before
  void createOrInsertElement(const StringRef& field, DocValue* value, SetOrAppend mode);
  template <typename Fill>
  void SetNew(const StringRef& field, Fill fill);
  DocKeyValue* ElementAt(int slot) const { return slot < 0 ? nullptr : child_[slot]; }
  DocKeyValue* AddNew(const StringRef& segment, DocValue* value);
  Document* AddContainer(DocKeyValue* element, const StringRef& segment, bool isArray,
                         const TimeAndUniq& createTime);
  const DocValue* ValueOfType(const StringRef& field, FIELDTYPE type) const;
  void setOrAppendArray(const StringRef& field, DocValue* const* values, int count,
                        SetOrAppend mode);
  bool Equals(const Document* other, bool sameTypes) const;

  Arena* const arena_;
  DocKeyValue** child_ = nullptr;
  uint32_t numAllocChild_ = 0;
  uint32_t numChild_ = 0;
  bool isRoot_;
  bool sorted_ = false;
  bool isFullyDecoded_ = true;
  // For a partly decoded root: the whole document, and where its body begins.
  uint32_t bufLen_ = 0;
  uint32_t bodyOffset_ = 0;
  const uint8_t* buf_ = nullptr;
  DocValue asDocValue_;
  TimeDescriptor times_;
  RootTimeDescriptor rootTimes_;
  void* jsonCtx_ = nullptr;
};

}  // namespace vexa::fs
