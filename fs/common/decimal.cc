#include "fs/common/decimal.h"

#include <cstring>
#include <vector>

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

const char* Decimal::AsCStr() {
  if (!strVal_.empty()) return strVal_.c_str();
  std::vector<uint8_t> magnitude(bytes_, bytes_ + len_);
  if (signum_ < 0) {
    magnitude.insert(magnitude.begin(), 0xff);  // room for the carry
    for (uint8_t& b : magnitude) b = static_cast<uint8_t>(~b);
    for (size_t i = magnitude.size(); i-- > 0 && ++magnitude[i] == 0;) {
    }
  }
  std::string digits;
  for (const uint8_t b : magnitude) {
    digits += "0123456789abcdef"[b >> 4];
    digits += "0123456789abcdef"[b & 15];
  }
  digits.erase(0, digits.find_first_not_of('0'));
  strVal_ = (signum_ < 0 ? "-0x" : "0x") + (digits.empty() ? "0" : digits);
  return strVal_.c_str();
}

}  // namespace vexa::fs
