#include "tests/support/randomdocuments.h"

#include <cmath>
#include <cstring>
#include <vector>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/document.h"

namespace vexa::test {

using namespace fs;
using std::string;

StringRef RandomDocuments::Copy(const string& text) {
  StringRef copy;
  copy.CopyMem(text, &arena_);
  return copy;
}

string RandomDocuments::Name() {
  return string(1, static_cast<char>('a' + random_() % 5)) + (Odds(9) ? "\"\n" : "");
}

StringRef RandomDocuments::Bytes(unsigned most) {
  string bytes(random_() % 30, '\0');
  for (char& c : bytes) c = static_cast<char>(random_() % (most + 1));
  return Copy(bytes);
}

DocValue* RandomDocuments::Value(int depth) {
  DocValue* const v = DocValue::Alloc(&arena_);
  const auto number = static_cast<int64_t>(random_()) >> random_() % 64;
  switch (random_() % (depth < 3 ? 16 : 14)) {
    case 0:
      v->SetNull();
      break;
    case 1:
      v->SetBool(number & 1);
      break;
    case 2:
      v->SetUtf8(&arena_, Bytes(127));
      break;
    case 3:
      v->SetInt8(static_cast<int8_t>(number));
      break;
    case 4:
      v->SetInt16(static_cast<int16_t>(number));
      break;
    case 5:
      v->SetInt32(static_cast<int32_t>(number));
      break;
    case 6:
      v->SetInt64(number);
      break;
    case 7:
      v->SetFloat(static_cast<float>(number) / 7);
      break;
    case 8: {
      double any;
      memcpy(&any, &number, sizeof any);
      v->SetDouble(std::isfinite(any) ? any : 0.1);
      break;
    }
    case 9: {
      const StringRef digits = Bytes(255);
      v->SetDecimal(arena_.New<DecimalValue>(DecimalValue{
          static_cast<uint32_t>(random_() % 60) - 20, 0, static_cast<uint32_t>(digits.size()),
          reinterpret_cast<const int8_t*>(digits.data())}));
      break;
    }
    case 10:
      v->SetDate(number % 1000000);
      break;
    case 11:
      v->SetTime(static_cast<int64_t>(random_() % 86400000));
      break;
    case 12:
      v->SetTimestamp(number % 100000000000000);
      break;
    case 13: {
      const StringRef bytes = Bytes(255);
      v->SetBinary(&arena_, bytes.data(), static_cast<uint32_t>(bytes.size()));
      break;
    }
    case 14: {
      std::vector<DocValue*> values;
      while (!Odds(4)) values.push_back(Value(depth + 1));
      Document holder(&arena_, false, false);
      holder.setArray("a", values.data(), static_cast<int>(values.size()));
      return holder.getValue("a");
    }
    default: {
      Document* const map = Document::Alloc(&arena_, false, false);
      do map->set(Copy(Name()), Value(depth + 1));
      while (!Odds(3));
      v->SetDocument(map);
    }
  }
  return v;
}

// Nothing can be deleted below a text or number.
static bool LeadsThroughValue(const Document* doc, const string& path) {
  for (size_t end = path.find('.'); doc && end != string::npos; end = path.find('.', end + 1)) {
    const DocKeyValue* const element = doc->GetKeyValueAtPath(StringRef(path.data(), end));
    if (element && element->GetType() != FIELD_TYPE_DOCUMENT) return true;
  }
  return false;
}

static void MergeMaps(Document* doc) {
  for (DocKeyValue* const element : *doc) {
    if (element->GetType() != FIELD_TYPE_DOCUMENT) continue;
    element->Times().ResetDeleteTime();
    MergeMaps(element->GetDocument());
  }
}

Document* RandomDocuments::Change(const Document* present) {
  Document* const doc = Document::Alloc(&arena_, true, false);
  const bool isUpdate = !Odds(4);
  do {
    string path = Name();
    while (Odds(2)) path += "." + Name();
    if (isUpdate && Odds(4)) {
      if (!LeadsThroughValue(present, path)) doc->setDelete(Copy(path));
      continue;
    }
    const StringRef field = Copy(path);
    doc->set(field, Value());
    // Some values replace the old ones, others are merged into them. Arrays are always replaced, as
    // their elements have identities of their own.
    DocKeyValue* const element = doc->GetKeyValueAtPath(field);
    if (element->GetType() == FIELD_TYPE_ARRAY || Odds(3)) {
      element->Times().SetDeleteTime(&kPlaceholderTime);
    }
  } while (!Odds(3));
  if (isUpdate) doc->Times().ResetDeleteTime();
  if (!oneFamily_) MergeMaps(doc);
  return doc->NumChild() ? doc : nullptr;
}

static void RemoveEmptyMaps(Document* doc) {
  for (uint32_t i = 0; i < doc->NumChild(); ++i) {
    DocKeyValue* const element = doc->GetChild(i);
    if (!element || element->GetType() != FIELD_TYPE_DOCUMENT) continue;
    RemoveEmptyMaps(element->GetDocument());
    if (element->GetDocument()->NumNonNullChild() == 0) doc->RemoveChild(i);
  }
}

bool DropEmptyMapsAndCompare(Document* a, Document* b) {
  for (Document* const doc : {a, b}) {
    RemoveEmptyMaps(doc);
    doc->SortRecursive();
  }
  return a->StronglyEquals(b);
}

}  // namespace vexa::test
