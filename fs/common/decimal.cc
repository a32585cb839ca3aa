#include "fs/common/decimal.h"

#include <algorithm>
#include <cstring>

#include "fs/common/rowfmt/docvalue.h"

namespace vexa::fs {

Decimal::Decimal(const DecimalValue* value)
    : scale_(value->scale),
      bytes_(reinterpret_cast<const uint8_t*>(value->data)),
      len_(value->len) {
  if (len_ == 0) return;
  const bool negative = bytes_[0] & 0x80;
  const uint8_t sign = negative ? 0xff : 0;
  while (len_ && bytes_[0] == sign) {
    ++bytes_;
    --len_;
  }
  signum_ = negative ? -1 : len_ != 0;
}

int Decimal::CompareTo(const Decimal* other, bool* err) const {
  if (!other) return 1;
  if (signum_ != other->signum_) return signum_ < other->signum_ ? -1 : 1;
  if (signum_ == 0) return 0;
  if (scale_ != other->scale_) {
    if (err) *err = true;
    return scale_ > other->scale_ ? -1 : 1;
  }
  if (len_ != other->len_) return (len_ < other->len_) == (signum_ > 0) ? -1 : 1;
  // Equally long numbers of one sign are in the order of their bytes, negative ones too.
  return len_ ? memcmp(bytes_, other->bytes_, len_) : 0;
}

std::vector<uint8_t> Decimal::Magnitude() const {
  std::vector<uint8_t> magnitude(bytes_, bytes_ + len_);
  if (signum_ < 0) {
    magnitude.insert(magnitude.begin(), 0xff);  // room for the carry
    for (uint8_t& b : magnitude) b = static_cast<uint8_t>(~b);
    for (size_t i = magnitude.size(); i-- > 0 && ++magnitude[i] == 0;) {
    }
  }
  return magnitude;
}

const char* Decimal::AsCStr() {
  if (!strVal_.empty()) return strVal_.c_str();
  std::string digits;
  for (const uint8_t b : Magnitude()) {
    digits += "0123456789abcdef"[b >> 4];
    digits += "0123456789abcdef"[b & 15];
  }
  digits.erase(0, digits.find_first_not_of('0'));
  strVal_ = (signum_ < 0 ? "-0x" : "0x") + (digits.empty() ? "0" : digits);
  return strVal_.c_str();
}

// Without zeros in front, but for zero itself.
static std::string DecimalDigits(const std::vector<uint8_t>& number) {
  // In pieces of 32 bits, lowest first, each division cuts nine digits off the end.
  constexpr uint32_t kNineDigits = 1000000000;
  std::vector<uint32_t> rest((number.size() + 3) / 4);
  for (size_t i = 0; i < number.size(); ++i) {
    rest[i / 4] |= static_cast<uint32_t>(number[number.size() - 1 - i]) << (i % 4 * 8);
  }
  std::string reversed;
  while (!rest.empty()) {
    uint64_t remainder = 0;
    for (size_t i = rest.size(); i-- > 0;) {
      remainder = remainder << 32 | rest[i];
      rest[i] = static_cast<uint32_t>(remainder / kNineDigits);
      remainder %= kNineDigits;
    }
    while (!rest.empty() && rest.back() == 0) rest.pop_back();
    for (int i = 0; i < 9; ++i, remainder /= 10) {
      reversed += static_cast<char>('0' + remainder % 10);
    }
  }
  reversed.resize(std::max<size_t>(reversed.find_last_not_of('0') + 1, 1), '0');
  return {reversed.rbegin(), reversed.rend()};
}

std::string Decimal::ToString() const {
  std::string text = DecimalDigits(Magnitude());
  const auto scale = static_cast<int32_t>(scale_);
  const int64_t exponent = static_cast<int64_t>(text.size()) - 1 - scale;  // of the first digit
  if (scale < 0 || exponent < -6) {
    if (text.size() > 1) text.insert(1, 1, '.');
    text += (exponent > 0 ? "E+" : "E") + std::to_string(exponent);
  } else if (scale > 0) {
    const auto behindPoint = static_cast<size_t>(scale);
    if (text.size() <= behindPoint) text.insert(0, behindPoint + 1 - text.size(), '0');
    text.insert(text.size() - behindPoint, 1, '.');
  }
  return signum_ < 0 ? "-" + text : text;
}

}  // namespace vexa::fs
