// A row of a table of documents, as programs build and read it: its key and its document.
#pragma once

#include <cerrno>

#include "fs/common/rowfmt/document.h"

namespace vexa::fs {

// Owns nothing: the key's bytes are the caller's, the document and what is handed out live in the
// arena. One thread at a time.
//
// Fields are given as paths (document.h). A null or empty path is refused: nothing is set, getters
// return null or EINVAL.
class JsonRecord {
 public:
  // A row that is read gets its document later, from the codec.
  JsonRecord(const StringRef& key, Arena* arena, Document* doc = nullptr)
      : rowkey_(key), jsonDoc_(doc), userArena_(arena) {}

  const StringRef& getKey() const { return rowkey_; }
  Document* getDocument() const { return jsonDoc_; }
  void setDocument(Document* doc) { jsonDoc_ = doc; }

  // Whatever Document::set takes. Bytes and strings are referred to, not copied.
  template <typename T>
  void set(const StringRef& field, const T& value) {
    if (!field.empty()) jsonDoc_->set(field, value);
  }
  void set(const StringRef& field, const void* bytes, uint32_t len) {
    if (!field.empty()) jsonDoc_->set(field, bytes, len);
  }
  // The record's document becomes a map in this one, and leads back to the record.
  void set(const StringRef& field, JsonRecord* map);
  void setArray(const StringRef& field, DocValue* const* values, int count) {
    if (!field.empty()) jsonDoc_->setArray(field, values, count);
  }
  // A null path marks the whole row as deleted.
  int deleteField(const StringRef& field);

  DocValue* getValue(const StringRef& field) const {
    return field.empty() ? nullptr : jsonDoc_->getValue(field);
  }
  const BinaryValue* getBytes(const StringRef& field) const {
    return field.empty() ? nullptr : jsonDoc_->getBytes(field);
  }
  const StringValue* getString(const StringRef& field) const {
    return field.empty() ? nullptr : jsonDoc_->getString(field);
  }
  int getLong(const StringRef& field, int64_t* out) const {
    return field.empty() ? EINVAL : jsonDoc_->getLong(field, out);
  }
  int getInt8(const StringRef& field, int8_t* out) const {
    return field.empty() ? EINVAL : jsonDoc_->getInt8(field, out);
  }
  int getBoolean(const StringRef& field, bool* out) const {
    return field.empty() ? EINVAL : jsonDoc_->getBoolean(field, out);
  }
  int getArraySize(const StringRef& field, int* out) const {
    return field.empty() ? EINVAL : jsonDoc_->getArraySize(field, out);
  }
  // The elements in their order; null for those that were removed. Null, and *count as it was,
  // when there is no array.
  DocValue** getArrayAndSize(const StringRef& field, int* count) const;

  void print(bool detail) const { jsonDoc_->print(detail); }

  // The record of a map: the one that was set, or else a new one in the arena. Null when the value
  // is no map, or a new one is needed and `arena` is null.
  static JsonRecord* GetJsonRecordfromValue(const DocValue* value, Arena* arena);

 private:
  const StringRef rowkey_;
  Document* jsonDoc_;
  Arena* const userArena_;
};

}  // namespace vexa::fs
