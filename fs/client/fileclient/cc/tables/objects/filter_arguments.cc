/*
 * Cuts the argument part of a filter text into strings, and converts single strings to the values
 * and comparator messages that filters hold. getFilterArguments only splits; the converters are
 * separate and know nothing of the filter that the argument is for. Most leave it to the caller to
 * trace a failure, but those for operators and comparators do it themselves. No state is kept
 * between calls.
 */
#include "fs/client/fileclient/cc/tables/objects/filter_arguments.h"

#include <strings.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>

#include "fs/common/tracepoint.h"
#include "fs/proto/dbfilters.pb.h"

namespace vexa::fs {
namespace {

constexpr size_t kMaxIntLen = 10;
constexpr size_t kMaxLongLen = 20;

// Reads a quoted argument. `pos`: after the opening quote on entry, after the closing one on
// return.
bool TakeQuoted(std::string_view text, size_t* pos, std::string* arg) {
  for (size_t i = *pos; i < text.size(); ++i) {
    if (text[i] == '\'') {
      if (i + 1 == text.size() || text[i + 1] != '\'') {
        *pos = i + 1;
        return true;
      }
      // Skips the first quote of a pair, so that the line below adds the second: it''s' gives
      // it's.
      ++i;
    }
    arg->push_back(text[i]);
  }
  return false;
}

}  // namespace

bool RefuseFilter(const char* why) {
  TRACE(Client, ERROR, "%s", why);
  return false;
}

bool getFilterArguments(std::string_view text, std::vector<std::string>* args) {
  size_t pos = 0;
  // Separators are skipped in runs, so a,,b) gives two arguments; only '' gives an empty one.
  while ((pos = text.find_first_not_of("\t (),", pos)) != text.npos) {
    std::string& arg = args->emplace_back();
    if (text[pos] == '\'') {
      if (!TakeQuoted(text, &++pos, &arg)) return false;
    } else {
      const size_t end = text.find_first_of("\t ),", pos);
      // An unquoted argument needs something after it that ends it, which is why the text must
      // include the closing parenthesis.
      if (end == text.npos) return false;
      arg = text.substr(pos, end - pos);
      pos = end;
    }
  }
  return true;
}

// The length is compared first, so a longer word that starts with true is refused, and strncasecmp
// stays within the view.
bool getBool(std::string_view arg, bool* out) {
  *out = arg.size() == 4 && strncasecmp(arg.data(), "true", 4) == 0;
  return *out || (arg.size() == 5 && strncasecmp(arg.data(), "false", 5) == 0);
}

bool getLong(std::string_view arg, int64_t* out) {
  if (arg.size() > kMaxLongLen) return false;
  int64_t value = 0;
  for (const char c : arg) {
    if (c < '0' || c > '9') return false;
    // Twenty digits can exceed int64_t, so each step is checked: 9223372036854775808 fails when
    // its last digit is added.
    if (__builtin_mul_overflow(value, 10, &value)) return false;
    if (__builtin_add_overflow(value, c - '0', &value)) return false;
  }
  *out = value;
  return true;
}

bool getInt(std::string_view arg, int32_t* out) {
  if (arg.size() > kMaxIntLen) return false;
  const long value = strtol(std::string(arg).c_str(), nullptr, 10);
  *out = static_cast<int32_t>(value);
  // Where long has 64 bits, 3000000000 becomes -1294967296 as int32_t, which differs, so it is
  // refused. *out is written even then.
  return *out == value;
}

bool getFloat(std::string_view arg, float* out) {
  if (arg.size() > kMaxLongLen) return false;
  // from_chars takes neither leading blanks nor a plus sign, so " +0.5" is cut to "0.5". If
  // nothing else is in the argument, the search gives npos, which min limits to the length.
  arg.remove_prefix(std::min(arg.find_first_not_of(" +"), arg.size()));
  // Unlike sscanf, this always expects a decimal point, whatever the host program's locale.
  return std::from_chars(arg.data(), arg.data() + arg.size(), *out).ec == std::errc();
}

bool setCompareOp(FilterComparatorProto* filter, std::string_view arg) {
  constexpr struct {
    std::string_view text;
    CompareOpProto op;
  } kOps[] = {{"<", LESS},       {"<=", LESS_OR_EQUAL},    {"=", EQUAL},
              {"!=", NOT_EQUAL}, {">=", GREATER_OR_EQUAL}, {">", GREATER}};
  for (const auto& op : kOps) {
    if (arg != op.text) continue;
    filter->set_compareop(op.op);
    return true;
  }
  TRACE(Client, ERROR, "Invalid compare op: %.*s", static_cast<int>(arg.substr(0, 2).size()),
        arg.data());
  return false;
}

bool setComparatorProto(ComparatorProto* comparator, std::string_view arg) {
  const size_t colon = arg.find(':');
  if (colon == arg.npos) {
    TRACE(Client, ERROR, " %.*s is not a valid comparator.", static_cast<int>(arg.size()),
          arg.data());
    TRACE(Client, ERROR, "No separator found in comparator argument");
    return false;
  }
  constexpr struct {
    std::string_view type;
    uint32_t id;
  } kComparators[] = {{"binary", 0x05f39865},
                      {"binaryprefix", 0xdf087157},
                      {"regexstring", 0xe2d7ba40},
                      {"substring", 0x0f960e99}};
  for (const auto& kind : kComparators) {
    // Only the first colon separates: binary:a:b has the value a:b.
    if (arg.substr(0, colon) != kind.type) continue;
    BinaryComparatorProto message;  // the other comparators have the value in the same field
    message.set_comparable(std::string(arg.substr(colon + 1)));
    comparator->set_name(FilterId(kind.id));
    return message.SerializeToString(comparator->mutable_serializedcomparator());
  }
  TRACE(Client, ERROR, "Invalid comparator format");
  return false;
}

std::string FilterId(uint32_t id) {
  char text[9];
  // Pads to eight digits, so 0x05f39865 keeps its leading zero; the ninth char is the terminator.
  snprintf(text, sizeof text, "%08x", id);
  return text;
}

}  // namespace vexa::fs
