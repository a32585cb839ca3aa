// A row of a table of documents, as programs write and read it: its key and its document.
#pragma once

#include <cerrno>

#include "fs/common/rowfmt/document.h"

namespace vexa::fs {

// Owns nothing: the key's bytes belong to the caller; the document and everything returned are in
// the arena. Only one thread at a time may use it.
//
// Fields are given as paths (document.h). With a null or empty path, nothing is set, and getters
// return null or EINVAL.
class JsonRecord {
 public:
  // When a row is read, the codec sets its document later.
  JsonRecord(const StringRef& key, Arena* arena, Document* doc = nullptr)
      : rowkey_(key), jsonDoc_(doc), userArena_(arena) {}

  const StringRef& getKey() const { return rowkey_; }
  Document* getDocument() const { return jsonDoc_; }
  void setDocument(Document* doc) { jsonDoc_ = doc; }

  // Takes every type that Document::set takes. Bytes and strings aren't copied.
  template <typename T>
  void set(const StringRef& field, const T& value) {
    if (!field.empty()) jsonDoc_->set(field, value);
  }
  void set(const StringRef& field, const void* bytes, uint32_t len) {
    if (!field.empty()) jsonDoc_->set(field, bytes, len);
  }
  // The record's document becomes a map in this one, from which the record can be found again.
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
  // The elements in order; null for removed ones. If there is no array, returns null and leaves
  // *count unchanged.
  DocValue** getArrayAndSize(const StringRef& field, int* count) const;

  void print(bool detail) const { jsonDoc_->print(detail); }

  // The record for a map: the one that was set, or a new one in the arena. Null when the value
  // isn't a map, or `arena` is null and a new record is needed.
  static JsonRecord* GetJsonRecordfromValue(const DocValue* value, Arena* arena);

 private:
  const StringRef rowkey_;
  Document* jsonDoc_;
  Arena* const userArena_;
};

}  // namespace vexa::fs
