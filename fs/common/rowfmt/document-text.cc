// Documents as text, for traces and people.
#include <cstdarg>
#include <cstdio>

#include "fs/common/rowfmt/document.h"

namespace vexa::fs {
namespace {

using ull = unsigned long long;

// Collects the text of one document. Maps and arrays lead back from PrintValue to Print, so the
// whole tree goes into the same text_. The limit is checked between elements, which lets the text
// grow past it until Text cuts it.
class Printer {
 public:
  Printer(bool detail, size_t maxLen) : detail_(detail), maxLen_(maxLen) {}

  void Print(const Document& doc);
  std::string Text() {
    // The text is moved out below, so a Printer serves for one call of Text.
    if (text_.size() > maxLen_) text_.resize(maxLen_);
    return std::move(text_);
  }

 private:
  void Print(const DocKeyValue& element);
  void PrintIndex(const ArrayIndexDescriptor& index);
  void PrintValue(const DocValue& v);
  // The format is argument 2 because `this` counts as the first.
  [[gnu::format(printf, 2, 3)]] void Add(const char* format, ...);
  void AddTimes(const TimeDescriptor& times);

  const bool detail_;
  const size_t maxLen_;
  std::string text_;
};

// A piece is cut after 255 characters. Names can be longer, so Print appends them to text_
// directly.
void Printer::Add(const char* format, ...) {
  char piece[256];
  va_list args;
  va_start(args, format);
  vsnprintf(piece, sizeof piece, format, args);
  va_end(args);
  text_ += piece;
}

// The three times are those of creation, update and deletion, in this order, each in hex with its
// uniq part.
void Printer::AddTimes(const TimeDescriptor& times) {
  const TimeAndUniq* const t = times.Times();
  Add("ct:%llx.%llx, ut:%llx.%llx, dt:%llx.%llx, ", ull{t[0].time_}, ull{t[0].uniq_},
      ull{t[1].time_}, ull{t[1].uniq_}, ull{t[2].time_}, ull{t[2].uniq_});
}

void Printer::Print(const Document& doc) {
  if (doc.IsRoot() && detail_) {
    const RootTimeDescriptor& root = doc.RootTimes();
    Add("hasDeletes %u, rowts:%llx.%llx, ", root.hasDeletes_, ull{root.timeStamp_.time_},
        ull{root.timeStamp_.uniq_});
    AddTimes(doc.Times());
  }
  // The elements of such a document are still bytes, and a const document can't be decoded here.
  if (!doc.IsFullyDecoded()) {
    Add("not fully decoded\n");
    return;
  }
  Add("numchild %u :  { ", doc.NumChild());
  const char* separator = "\n";
  for (const DocKeyValue* const element : doc) {
    // The number printed above includes empty slots, so fewer elements may follow.
    if (!element) continue;
    // Ends without the closing brace, as the text is already longer than Text will return.
    if (text_.size() > maxLen_) return;
    text_ += separator;
    separator = ", \n";
    Print(*element);
  }
  Add(doc.IsRoot() ? " }\n" : " }");
}

void Printer::Print(const DocKeyValue& element) {
  if (detail_) AddTimes(element.Times());
  Add("type %u, ", element.GetType());
  if (element.IsArrayElement()) {
    PrintIndex(*element.GetArrayIndexDescriptor());
  } else {
    Add("order %u, key:", element.getOrderOfField());
    text_ += element.Key().view();
    text_ += ", ";
  }
  if (element.GetValue()) PrintValue(*element.GetValue());
}

void Printer::PrintIndex(const ArrayIndexDescriptor& index) {
  // An absolute index adds nothing to the text.
  if (index.GetIndexType() == ArrayIndexTypeAbsolute) return;
  if (detail_) {
    Add("arrayindex type:%u, time:%llx.%llx ", index.GetIndexType(), ull{index.index_.time_},
        ull{index.index_.uniq_});
  }
  uint32_t uniq = 0;
  // The first byte ends up highest: the bytes 01 and 02 give 102 in hex.
  for (uint8_t i = 0; i < index.uniqSize_; ++i) uniq = uniq << 8 | index.uniq_[i];
  Add("uniqsize:%u, uniq %x ", index.uniqSize_, uniq);
}

void Printer::PrintValue(const DocValue& v) {
  switch (v.GetType()) {
    case FIELD_TYPE_NULL:
      return Add("value:NULL ");
    case FIELD_TYPE_BOOL:
      return Add("value: %u", v.value.v_bool);
    case FIELD_TYPE_UTF8:
      // Strings and binary values show just their length, which keeps their content out of traces.
      return Add("value:strsize %u, ", v.value.v_utf8->len);
    case FIELD_TYPE_INT8:
    case FIELD_TYPE_INT16:
    case FIELD_TYPE_INT32:
    case FIELD_TYPE_INT64:
      return Add("value: %lld ", static_cast<long long>(v.INT64Value()));
    case FIELD_TYPE_FLOAT:
    case FIELD_TYPE_DOUBLE:
      return Add("value: %f ", v.DoubleValue());
    case FIELD_TYPE_DECIMAL:
      return Add("value: decimal precision %u, scale %u, len %u ", v.value.v_decimal->precision,
                 v.value.v_decimal->scale, v.value.v_decimal->len);
    case FIELD_TYPE_TIMESTAMP:
      return Add("value: %lld ", static_cast<long long>(v.value.v_timestamp));
    case FIELD_TYPE_DATE:
    case FIELD_TYPE_TIME:
    case FIELD_TYPE_INTERVAL:
      // These are shown as the raw 64 bits of the union, not as a date or time.
      return Add("value: %llx ", static_cast<ull>(v.value.v_int64));
    case FIELD_TYPE_BINARY:
      return Add("value:binary size %u, ", v.value.v_binary->len);
    case FIELD_TYPE_DOCUMENT:
    case FIELD_TYPE_ARRAY:
      return Print(*v.value.v_doc);
    case FIELD_TYPE_EOD:
      return Add("no value ");
  }
}

}  // namespace

std::string Document::ToString(bool detail, size_t maxLen) const {
  Printer printer(detail, maxLen);
  printer.Print(*this);
  return printer.Text();
}

// Uses fputs because a name may contain a percent sign, which printf would take for a format.
void Document::print(bool detail) const { fputs(ToString(detail, 4000).c_str(), stdout); }

}  // namespace vexa::fs
