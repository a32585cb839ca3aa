// Compares and prints the arbitrarily long decimals of documents.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace vexa::fs {

struct DecimalValue {  // the unscaled value × 10^-scale
  uint32_t scale;
  uint32_t precision;  // as declared; not used in arithmetic
  uint32_t len;
  const int8_t* data;  // the unscaled value, big-endian, in two's complement
};

// Refers to the bytes of the value from which it was made.
class Decimal {
 public:
  explicit Decimal(const DecimalValue* value);

  // Below 0 when this one is smaller; exact for equal scales and for different signs. Otherwise
  // *err is set, when it isn't null, and the one with the larger scale is taken as smaller.
  int CompareTo(const Decimal* other, bool* err) const;

  // The unscaled value, such as -0x1f. The text lasts as long as this object.
  const char* AsCStr();
  // The exact value, such as -1.50 or 1.5E+7, in the form of Java's BigDecimal.
  std::string ToString() const;

 private:
  std::vector<uint8_t> Magnitude() const;  // highest byte first

  const uint32_t scale_;
  int signum_ = 0;
  // The unscaled value in two's complement, without leading bytes that only repeat the sign.
  const uint8_t* bytes_;
  uint32_t len_;
  std::string strVal_;
};

}  // namespace vexa::fs
