/*
 * Replays the JSON text of a table's changes on in-memory copies of its rows. Take() has a SAX
 * parser build a tree of JsonNode, checks the fields common to all changes, and then erases,
 * replaces or mutates the row. Mutations with a version go to `cells` as raw bytes; the others
 * edit the tree in `documents`, for which Builder turns JSON nodes into library values. All
 * documents are allocated in the reader's arena, so pointers to them must not outlive the reader.
 * Mutations build on the row's earlier state, so changes must be taken in their order.
 */
#include "tests/support/changereader.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <limits>
#include <nlohmann/json.hpp>
#include <utility>
#include <vector>

#include "fs/common/cipher.h"
#include "fs/common/rowfmt/document.h"

namespace vexa::test {

using nlohmann::json;

// A value as it was written; for numbers, `text` has their digits.
struct JsonNode {
  // kBool has "1" or an empty `text`. Maps and arrays use only `members`, and kNull uses neither.
  enum Kind { kNull, kBool, kNumber, kText, kMap, kArray } kind = kNull;
  std::string text = {};
  std::vector<JsonNode> members = {};
  std::string name = {};  // if it is in a map

  // Null if there is no such member; of duplicates, the first one counts. TextOf() gives "" both
  // for a missing member and for an empty one, so callers that must tell these apart use Find().
  const JsonNode* Find(std::string_view name) const {
    for (const JsonNode& member : members) {
      if (member.name == name) return &member;
    }
    return nullptr;
  }
  std::string TextOf(std::string_view name) const {
    const JsonNode* const member = Find(name);
    return member ? member->text : "";
  }
};

namespace {

// `open` is the stack of containers that are still being read. Its pointers stay valid although
// the vectors grow, because only the innermost open node gets new members, and those that may move
// are closed already. The document's outermost value becomes root.members[0]. A copy of a Parser
// would point into the original's root.
struct Parser : json::json_sax_t {
  JsonNode root;
  std::vector<JsonNode*> open = {&root};
  std::string name;

  JsonNode* Add(JsonNode node) {
    auto& members = open.back()->members;
    // Taking the name also clears it, so the elements of an array, for which key() isn't called,
    // have an empty one.
    node.name = std::exchange(name, {});
    return &members.emplace_back(std::move(node));
  }
  bool Begin(JsonNode::Kind kind) {
    open.push_back(Add({kind}));
    return true;
  }
  bool End() {
    open.pop_back();
    return true;
  }

  // Add() never returns null, so the pointer converts to true, which tells the parser to go on.
  bool null() override { return Add({}); }
  bool boolean(bool value) override { return Add({JsonNode::kBool, value ? "1" : ""}); }
  bool number_integer(int64_t value) override {
    return Add({JsonNode::kNumber, std::to_string(value)});
  }
  bool number_unsigned(uint64_t value) override {
    return Add({JsonNode::kNumber, std::to_string(value)});
  }
  // Keeps the digits as written, because the double may have lost some, and decimals need them
  // all.
  bool number_float(double, const std::string& text) override {
    return Add({JsonNode::kNumber, text});
  }
  bool string(std::string& text) override { return Add({JsonNode::kText, text}); }
  bool binary(json::binary_t&) override { return false; }
  bool start_object(size_t) override { return Begin(JsonNode::kMap); }
  bool key(std::string& key) override {
    name = key;
    return true;
  }
  bool end_object() override { return End(); }
  bool start_array(size_t) override { return Begin(JsonNode::kArray); }
  bool end_array() override { return End(); }
  bool parse_error(size_t, const std::string&, const nlohmann::detail::exception& e) override {
    fprintf(stderr, "%s\n", e.what());
    return false;
  }
};

std::string FromBase64(const std::string& text) {
  // Base64 text is longer than its bytes, so a buffer of the text's size is enough. `length` is
  // first the size of the input and then tells how much of the buffer to keep.
  std::string bytes(text.size(), '\0');
  auto length = static_cast<uint32_t>(bytes.size());
  fs::decodeBase64(reinterpret_cast<const uint8_t*>(text.data()), length,
                   reinterpret_cast<uint8_t*>(bytes.data()), &length);
  bytes.resize(length);
  return bytes;
}

// Also reads numbers that JSON can't express, which are sent as texts.
double ToDouble(const std::string& text) { return strtod(text.c_str(), nullptr); }

// A date such as "2024-02-29", a time, or both with "T" between them. Without a date it is
// 1970-01-01.
int64_t ToMs(const std::string& text) {
  tm date = {};
  date.tm_mday = 1;
  date.tm_year = 70;
  const char* rest = text.c_str();
  // A colon in third place means a time alone: "12:30:05.250" stays on 1970-01-01 and gives
  // 45005250.
  if (text.size() < 3 || text[2] != ':') {
    // strtol moves `rest` behind the year. "2024-02-29" gives tm_year 124, tm_mon 1 and tm_mday
    // 29, as tm counts years from 1900 and months from 0.
    date.tm_year = static_cast<int>(strtol(rest, const_cast<char**>(&rest), 10)) - 1900;
    sscanf(rest, "-%d-%d", &date.tm_mon, &date.tm_mday);
    --date.tm_mon;
    const char* const time = strchr(rest, 'T');
    rest = time ? time + 1 : "";
  }
  int ms = 0;
  // After a date without a time, `rest` is empty and the zeros stay. The fraction is read as a
  // whole number of milliseconds, so it needs three digits.
  sscanf(rest, "%d:%d:%d.%d", &date.tm_hour, &date.tm_min, &date.tm_sec, &ms);
  // timegm takes the fields as UTC, so the result doesn't depend on the machine's time zone.
  return int64_t{timegm(&date)} * 1000 + ms;
}

// The text must have all six fields, since sscanf stops at the first one that is missing. Years
// and months don't count in the result: "P0Y0M1DT2H3M4S" gives 93784000.
int64_t ToInterval(const std::string& text) {
  long long years, months, days, hours, minutes, seconds;
  sscanf(text.c_str(), "P%lldY%lldM%lldDT%lldH%lldM%lldS", &years, &months, &days, &hours, &minutes,
         &seconds);
  return (((days * 24 + hours) * 60 + minutes) * 60 + seconds) * 1000;
}

const fs::DecimalValue* ToDecimal(fs::Arena* arena, const std::string& text) {
  const size_t e = std::min(text.find('E'), text.size());
  const size_t point = std::min(text.find('.'), e);
  auto* const value = arena->New<fs::DecimalValue>();
  // The digits after the point, less the exponent: "-1.25" has scale 2, and "1.5E-3" has 1 + 3 =
  // 4.
  value->scale = static_cast<uint32_t>(static_cast<int>(point < e ? e - point - 1 : 0) -
                                       (e < text.size() ? atoi(text.c_str() + e + 1) : 0));
  // In two's complement, with a byte for the sign.
  std::string bytes(text.size() / 2 + 2, '\0');
  const bool isNegative = text[0] == '-';
  for (size_t i = isNegative; i < e; ++i) {
    if (i == point) continue;
    int carry = text[i] - '0';
    // Multiplies the big-endian number by ten and adds the digit, from the last byte to the first.
    // Two decimal digits fit in one byte, so half the text's length is enough room.
    for (size_t b = bytes.size(); b-- > 0; carry >>= 8) {
      carry += static_cast<uint8_t>(bytes[b]) * 10;
      bytes[b] = static_cast<char>(carry);
    }
  }
  // Negates by inverting the bits and adding one, which is the first carry. For "-1.25", 00 00 00
  // 7d becomes ff ff ff 83.
  int carry = 1;
  for (size_t b = bytes.size(); isNegative && b-- > 0; carry >>= 8) {
    carry += static_cast<uint8_t>(~bytes[b]);
    bytes[b] = static_cast<char>(carry);
  }
  fs::StringRef copy;
  // The value only points to its bytes, so they have to move from the local string to the arena.
  copy.CopyMem(bytes, arena);
  value->data = reinterpret_cast<const int8_t*>(copy.data());
  value->len = static_cast<uint32_t>(copy.size());
  return value;
}

class Builder {
 public:
  explicit Builder(fs::Arena* arena) : arena_(arena) {}

  fs::Document* ToDocument(const JsonNode& node) {
    const bool isArray = node.kind == JsonNode::kArray;
    fs::Document* const doc = fs::Document::Alloc(arena_, false, isArray);
    for (const JsonNode& member : node.members) {
      fs::DocKeyValue* const element = fs::DocKeyValue::Alloc(arena_, isArray);
      if (isArray) {
        // The index is the number of elements so far, so they count from 0 in the order of the
        // text.
        element->SetAssocIndexWithAbsIndex(doc->NumChild(), ToValue(member));
      } else {
        element->SetKey(Copy(member.name));
        element->SetValue(ToValue(member));
      }
      doc->AppendElement(element, true);
    }
    return doc;
  }

  fs::DocValue* ToValue(const JsonNode& node) {
    fs::DocValue* const v = fs::DocValue::Alloc(arena_);
    if (node.kind == JsonNode::kNull) v->SetNull();
    if (node.kind == JsonNode::kBool) v->SetBool(!node.text.empty());
    if (node.kind == JsonNode::kNumber) v->SetDouble(ToDouble(node.text));
    if (node.kind == JsonNode::kText) v->SetUtf8(arena_, Copy(node.text));
    if (node.kind == JsonNode::kArray) v->SetArray(ToDocument(node));
    if (node.kind != JsonNode::kMap) return v;
    // Types that JSON lacks come as a map with a single member whose name starts with "$":
    // {"$numberLong": "5"} becomes the 64-bit integer 5, while a plain 5 becomes a double.
    const bool isTagged = node.members.size() == 1 && node.members[0].name.starts_with('$');
    if (!isTagged) {
      v->SetDocument(ToDocument(node));
    } else {
      SetTagged(node.members[0].name.substr(1), node.members[0].text, v);
    }
    return v;
  }

  fs::StringRef Copy(const std::string& text) {
    fs::StringRef copy;
    copy.CopyMem(text, arena_);
    return copy;
  }

 private:
  void SetTagged(const std::string& tag, const std::string& text, fs::DocValue* v) {
    const int64_t number = strtoll(text.c_str(), nullptr, 10);
    if (tag == "numberByte") v->SetInt8(static_cast<int8_t>(number));
    if (tag == "numberShort") v->SetInt16(static_cast<int16_t>(number));
    if (tag == "numberInt") v->SetInt32(static_cast<int32_t>(number));
    if (tag == "numberLong") v->SetInt64(number);
    if (tag == "numberFloat") v->SetFloat(strtof(text.c_str(), nullptr));
    if (tag == "decimal") v->SetDecimal(ToDecimal(arena_, text));
    // A date alone is a whole number of days, so the division is exact before 1970, too.
    if (tag == "dateDay") v->SetDate(ToMs(text) / 86400000);
    if (tag == "time") v->SetTime(ToMs(text));
    if (tag == "date") v->SetTimestamp(ToMs(text));
    if (tag == "interval") v->SetInterval(ToInterval(text));
    if (tag == "binary") {
      const fs::StringRef bytes = Copy(FromBase64(text));
      v->SetBinary(arena_, bytes.data(), static_cast<uint32_t>(bytes.size()));
    }
  }

  fs::Arena* const arena_;
};

}  // namespace

bool ChangeReader::TakeMutation(const std::string& key, const JsonNode& mutation) {
  const std::string path = mutation.TextOf("$fieldPath"), op = mutation.TextOf("$fieldOp");
  const JsonNode* const value = mutation.Find("$fieldValue");
  if (mutation.Find("$fieldVersion")) {
    auto& row = cells[key];
    if (op == "$PUT" && value) row[path] = FromBase64(value->TextOf("$binary"));
    if (op == "$DELETE") {
      // Also removes what is below the path: "a" takes "a.b" with it, but not "ab".
      std::erase_if(row, [&](const auto& cell) {
        return cell.first == path || cell.first.starts_with(path + ".");
      });
    }
    // A row without cells has no entry, just like one that was never written. `row` is invalid
    // after this.
    if (row.empty()) cells.erase(key);
    return op == "$DELETE" || value;
  }

  Builder builder(&arena_);
  // A reference into the map, so that a new root is stored there at once.
  fs::Document*& root = documents[key];
  if (!root) root = fs::Document::Alloc(&arena_, false, false);
  fs::Document* doc = root;
  for (size_t start = 0;;) {
    // Each round handles one name of the path: "a.b" gives "a" with end 1, then "b" with end 3,
    // the path's size.
    const size_t end = std::min(path.find('.', start), path.size());
    const fs::StringRef name = builder.Copy(path.substr(start, end - start));
    const int slot = doc->FindElement(name);
    fs::DocKeyValue* element = slot < 0 ? nullptr : doc->GetChild(static_cast<uint32_t>(slot));
    // If a name on the way is missing, there is nothing to delete, and no maps are made for it.
    if (op == "$DELETE" && (!element || end == path.size())) {
      if (element) doc->RemoveChild(static_cast<uint32_t>(slot));
      return true;
    }
    if (!element) {
      element = fs::DocKeyValue::Alloc(&arena_, false);
      element->SetKey(name);
      doc->AppendElement(element, true);
    }
    if (end == path.size()) {
      element->SetValue(value ? builder.ToValue(*value) : nullptr);
      return op == "$SET" && value;
    }
    if (element->GetType() != fs::FIELD_TYPE_DOCUMENT) {
      // A map replaces any other value, even when it only has deleted fields.
      element->SetDocument(fs::Document::Alloc(&arena_, false, false));
    }
    doc = element->GetDocument();
    start = end + 1;
  }
}

bool ChangeReader::Take(std::string_view change) {
  Parser parser;
  if (!json::sax_parse(change, &parser) || parser.root.members.size() != 1) return false;
  const JsonNode& record = parser.root.members[0];
  const JsonNode* const id = record.Find("_id");
  if (!id || record.TextOf("$opTime").empty()) return false;
  // A binary key stays in base64; it isn't decoded for the maps.
  const std::string key = id->kind == JsonNode::kMap ? id->TextOf("$binary") : id->text;
  const std::string type = record.TextOf("$opType");
  if (type == "$RECORD_DELETE") {
    documents.erase(key);
    cells.erase(key);
    // A deletion has just the three members read above: _id, $opTime and $opType.
    return record.members.size() == 3;
  }
  const JsonNode* const doc = record.Find("$$document");
  const JsonNode* const mutations = record.Find("$mutations");
  if (type == "$RECORD_INSERT" && doc) {
    documents[key] = Builder(&arena_).ToDocument(*doc);
    return true;
  }
  if (type != "$RECORD_UPDATE" || !mutations) return false;
  // Later mutations may depend on earlier ones. If one fails, those before it stay applied.
  for (const JsonNode& mutation : mutations->members) {
    if (!TakeMutation(key, mutation)) return false;
  }
  return true;
}

}  // namespace vexa::test
