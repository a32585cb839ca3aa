/*
 * Reads and writes documents in their stored form through the library's encoder and decoder.
 * MergeDocuments hands the versions of a row to the reducer and writes the result with
 * WriteDocument, while TimeOf, CompareField and ReadNumbers parse with ParseDocument and take out
 * single values. These four make an arena for the call alone, so their results leave as bytes or
 * numbers and not as pointers into a document.
 */
#include "tests/cluster/store/documents.h"

#include "fs/common/arena.h"
#include "fs/common/rowfmt/docparser.h"
#include "fs/common/rowfmt/jsonreducer.h"
#include "fs/common/rowfmt/rowcol.h"

namespace vexa::cluster {
namespace {

// The encoder's output callback; `out` is the string that WriteDocument passed to Init.
void AppendBytes(void* out, const uint8_t* bytes, size_t length) {
  static_cast<std::string*>(out)->append(reinterpret_cast<const char*>(bytes), length);
}

const fs::DocValue* FieldOf(fs::Arena* arena, std::string_view bytes, const std::string& path) {
  fs::Document* const document = ParseDocument(arena, bytes);
  const fs::DocKeyValue* const field = document ? document->GetKeyValueAtPath(path) : nullptr;
  return field ? field->GetValue() : nullptr;
}

}  // namespace

fs::Document* ParseDocument(fs::Arena* arena, std::string_view bytes) {
  fs::Document* document = nullptr;
  const uint32_t error =
      fs::DecodeJsonDocFromBuffer(arena, bytes.data(), static_cast<uint32_t>(bytes.size()), true,
                                  nullptr, nullptr, 0, &document);
  return error == 0 ? document : nullptr;
}

int WriteDocument(fs::Document* document, std::string* bytes) {
  fs::RowColEncoder encoder;
  encoder.Init(AppendBytes, bytes, 0, false, true, true, nullptr);
  encoder.SetJsonDoc(document);
  if (encoder.JsonDocGetSerializedSize() == 0) return EIO;
  return encoder.SerializeJsonDoc(nullptr);
}

int MergeDocuments(std::span<const DocVersion> versions, const std::vector<std::string>& fields,
                   bool keepsOrder, std::string* merged) {
  fs::JsonReduceOptions options;
  options.insOrder = keepsOrder;
  options.isFinalReduce = !fields.empty();
  for (const std::string& field : fields) options.fields.emplace_back(field);
  std::vector<fs::StringRef> bytes;
  std::vector<fs::RowColTime> times(versions.size());
  for (const DocVersion& version : versions) {
    // bytes.size() is still the index of this version. With times 5, 0 and 7, entries 0 and 2 are
    // set and entry 1 stays as constructed.
    if (version.time != 0) times[bytes.size()].Init(version.time, 0, version.uniq, 0);
    bytes.emplace_back(version.bytes);
  }
  fs::Arena arena(fs::ArenaDbg::TagMisc);
  fs::JsonRCRV2 reducer(std::move(options));
  fs::RowMeta meta;
  fs::Document* document = nullptr;
  const int error = reducer.ReduceJson(&arena, bytes, times.data(), &meta, &document);
  // No error but no document means that nothing is left: 0 is returned and `merged` stays as it
  // was.
  return error == 0 && document ? WriteDocument(document, merged) : error;
}

int64_t TimeOf(std::string_view bytes) {
  fs::Arena arena(fs::ArenaDbg::TagMisc);
  const fs::Document* const document = ParseDocument(&arena, bytes);
  return document ? static_cast<int64_t>(document->Times().GetUpdateTime()->Time()) : 0;
}

// The sign is that of the document's field against X: 3 against 5 gives a negative order. On
// false, `order` isn't touched.
bool CompareField(std::string_view document, const std::string& path, std::string_view other,
                  int* order) {
  fs::Arena arena(fs::ArenaDbg::TagMisc);
  const fs::DocValue* const value = FieldOf(&arena, document, path);
  const fs::DocValue* const wanted = FieldOf(&arena, other, "X");
  if (!value || !wanted || !value->IsComparable() || !value->IsComparableTo(wanted)) return false;
  *order = value->CompareTo(wanted);
  return true;
}

// Parses once for all the wanted numbers. Damaged bytes leave every number at the value the caller
// gave it, and a field of another type, such as a string, leaves its own.
void ReadNumbers(std::string_view bytes, std::span<const WantedNumber> wanted) {
  fs::Arena arena(fs::ArenaDbg::TagMisc);
  const fs::Document* const document = ParseDocument(&arena, bytes);
  if (!document) return;
  for (const auto& [path, number] : wanted) {
    const fs::DocKeyValue* const field = document->GetKeyValueAtPath(path);
    const fs::DocValue* const value = field ? field->GetValue() : nullptr;
    if (!value) continue;
    if (value->GetType() == fs::FIELD_TYPE_BOOL) {
      *number = value->value.v_bool;
    } else if (value->GetType() >= fs::FIELD_TYPE_INT8 &&
               value->GetType() <= fs::FIELD_TYPE_INT64) {
      *number = value->INT64Value();
    }
  }
}

}  // namespace vexa::cluster
