/*
 * Keeps a number as a sign and its shortest run of two's complement bytes, so that comparing needs
 * little more than lengths and a memcmp. For text, Magnitude first turns the bytes into an
 * unsigned number. Hexadecimal digits come straight from it; decimal ones need a change of base,
 * from bytes to places of five digits. Long numbers are cut into pieces for this, which are joined
 * in pairs, round by round, with products computed by a number-theoretic transform. ToString then
 * sets the point or the exponent.
 */
#include "fs/common/decimal.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace vexa::fs {

Decimal::Decimal(const DecimalValue* value)
    : scale_(value->scale),
      bytes_(reinterpret_cast<const uint8_t*>(value->data)),
      len_(value->len) {
  if (len_ == 0) return;
  const bool negative = bytes_[0] & 0x80;
  const uint8_t sign = negative ? 0xff : 0;
  // The sign has to be read before this, because the first byte left may not show it: 128 arrives
  // as 00 80 and becomes 80. Zero and -1 both end up with no bytes, and only signum_ tells them
  // apart.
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
  // Zeros of different scales have already compared as equal. *err is only ever set here, so the
  // caller has to clear it beforehand.
  if (scale_ != other->scale_) {
    if (err) *err = true;
    return scale_ > other->scale_ ? -1 : 1;
  }
  // Without the repeated sign bytes, more bytes mean further from zero: larger for positive
  // numbers, smaller for negative ones. So -1, with no bytes, is above -256, which has one.
  if (len_ != other->len_) return (len_ < other->len_) == (signum_ > 0) ? -1 : 1;
  // Equally long numbers of one sign are in the order of their bytes, negative ones too.
  return len_ ? memcmp(bytes_, other->bytes_, len_) : 0;
}

// Negative numbers are inverted and then increased by one. For -256 the stored byte 00 becomes ff
// 00, inverted 00 ff, and finally 01 00. The result may start with a zero byte, which callers have
// to strip.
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
  // For zero nothing but zeros is found, and the erase up to npos leaves an empty string.
  digits.erase(0, digits.find_first_not_of('0'));
  strVal_ = (signum_ < 0 ? "-0x" : "0x") + (digits.empty() ? "0" : digits);
  return strVal_.c_str();
}

// ---- Decimal digits -----------------------------------------------------------------------------
// Long numbers are converted in pieces, which are then put together. So the time grows hardly
// faster than the length.

// Five decimal digits in each place, lowest first.
using Places = std::vector<uint64_t>;
constexpr uint64_t kPlace = 100000;

// Highest byte first. For short numbers, as the time grows with the square.
static Places ToPlaces(const uint8_t* number, size_t size) {
  Places places;
  for (size_t i = 0; i < size; ++i) {
    // Each byte multiplies the number so far by 256 and is added to it. The carry stays below 256,
    // so one new place is enough: 01 86 a0 goes through 1 and 390 to 100000, stored as 0, 1.
    uint64_t carry = number[i];
    for (uint64_t& place : places) {
      carry += place << 8;
      place = carry % kPlace;
      carry /= kPlace;
    }
    if (carry) places.push_back(carry);
  }
  return places;
}

// Arithmetic modulo a prime that suits transforms of any length: 2^64 is 2^32 - 1 there.
constexpr uint64_t kPrime = 0xffffffff00000001;

// Plus and Minus need both arguments below kPrime and keep the result there. They compare first,
// as a plain sum could overflow 64 bits.
static uint64_t Plus(uint64_t a, uint64_t b) { return a >= kPrime - b ? a - (kPrime - b) : a + b; }
static uint64_t Minus(uint64_t a, uint64_t b) { return a >= b ? a - b : a + (kPrime - b); }
static uint64_t Times(uint64_t a, uint64_t b) {
  const auto product = static_cast<unsigned __int128>(a) * b;
  const auto low = static_cast<uint64_t>(product), high = static_cast<uint64_t>(product >> 64);
  const uint64_t upper = high >> 32, lower = high & 0xffffffff;
  // As 2^64 counts as 2^32 - 1, 2^96 counts as -1. So upper is subtracted and lower is multiplied
  // by 2^32 - 1, a product that is still below kPrime.
  return Plus(Minus(low < kPrime ? low : low - kPrime, upper), lower * 0xffffffff);
}
static uint64_t Power(uint64_t base, uint64_t exponent) {
  uint64_t power = 1;
  for (; exponent; exponent >>= 1, base = Times(base, base)) {
    if (exponent & 1) power = Times(power, base);
  }
  return power;
}

// The number-theoretic transform, whose result is in bit-reversed order, and the way back from
// there. The size is a power of two.
static void Transform(Places* values, bool isBack) {
  constexpr uint64_t kGenerator = 7;
  const size_t size = values->size();
  const uint64_t turn = (kPrime - 1) / size;
  const uint64_t root = Power(kGenerator, isBack ? kPrime - 1 - turn : turn);
  Places roots(size / 2, 1);
  for (size_t i = 1; i < roots.size(); ++i) roots[i] = Times(roots[i - 1], root);
  for (size_t step = 1; step < size; step *= 2) {
    // The way back runs the stages in the opposite order, with the inverse root. It takes the
    // bit-reversed order as it is, so nothing needs to be sorted; products of single values don't
    // depend on the order.
    const size_t half = isBack ? step : size / 2 / step;
    for (size_t block = 0; block < size; block += 2 * half) {
      for (size_t i = 0; i < half; ++i) {
        uint64_t &a = (*values)[block + i], &b = (*values)[block + half + i];
        const uint64_t factor = roots[i * (size / 2 / half)];
        const uint64_t first = a, second = isBack ? Times(b, factor) : b;
        a = Plus(first, second);
        b = isBack ? Minus(first, second) : Times(Minus(first, second), factor);
      }
    }
  }
  if (!isBack) return;
  // Each stage back doubles the values, so they come out multiplied by size. Its inverse modulo a
  // prime is its power of kPrime - 2.
  const uint64_t share = Power(size, kPrime - 2);
  for (uint64_t& value : *values) value = Times(value, share);
}

// `factor` is transformed, and long enough for the product. No sum of products reaches the prime.
static Places Multiply(Places number, const Places& factor) {
  number.resize(factor.size());
  Transform(&number, false);
  for (size_t i = 0; i < factor.size(); ++i) number[i] = Times(number[i], factor[i]);
  Transform(&number, true);
  return number;
}

// Brings sums back below kPlace and drops the empty places at the top, which come from padding and
// would otherwise enlarge the next transform.
static void Carry(Places* places) {
  uint64_t carry = 0;
  for (uint64_t& place : *places) {
    carry += place;
    place = carry % kPlace;
    carry /= kPlace;
  }
  for (; carry; carry /= kPlace) places->push_back(carry % kPlace);
  while (!places->empty() && places->back() == 0) places->pop_back();
}

// Highest byte first.
static Places ToPlaces(const std::vector<uint8_t>& number) {
  constexpr size_t kPiece = 256;
  std::vector<Places> pieces;  // lowest first
  for (size_t end = number.size(); end > 0;) {
    const size_t size = std::min(end, kPiece);
    end -= size;
    pieces.push_back(ToPlaces(&number[end], size));
  }
  if (pieces.size() < 2) return pieces.empty() ? Places() : std::move(pieces.front());
  std::vector<uint8_t> one(kPiece + 1);
  one[0] = 1;
  // The weight starts as 256^256 and is squared after each round. Of 600 bytes, the two lowest
  // pieces of 256 are joined first while the 88 others move down; the second round joins these
  // with weight 256^512.
  for (Places weight = ToPlaces(one.data(), one.size());;) {  // of each second one
    Places factor = weight;
    // A piece has no more places than the weight, so twice its size holds any product here. In a
    // shorter transform the top places would wrap around to the lowest.
    factor.resize(std::bit_ceil(2 * weight.size()));
    Transform(&factor, false);
    for (size_t i = 0; i < pieces.size(); i += 2) {
      Places sum = std::move(pieces[i]);
      if (i + 1 < pieces.size()) {
        Places high = Multiply(std::move(pieces[i + 1]), factor);
        for (size_t at = 0; at < sum.size(); ++at) high[at] += sum[at];
        Carry(&high);
        sum = std::move(high);
      }
      pieces[i / 2] = std::move(sum);
    }
    pieces.resize((pieces.size() + 1) / 2);
    if (pieces.size() == 1) break;
    weight = Multiply(std::move(weight), factor);
    Carry(&weight);
  }
  return std::move(pieces.front());
}

// Without zeros in front, but for zero itself.
static std::string DecimalDigits(const std::vector<uint8_t>& number) {
  const Places places = ToPlaces(number);
  std::string digits;
  digits.reserve(5 * places.size() + 1);
  for (size_t i = places.size(); i-- > 0;) {
    for (uint64_t unit = kPlace / 10; unit; unit /= 10) {
      // Inner places need their zeros: 42 has to give 00042.
      digits += static_cast<char>('0' + places[i] / unit % 10);
    }
  }
  digits.erase(0, std::min(digits.find_first_not_of('0'), digits.size()));
  return digits.empty() ? "0" : digits;
}

std::string Decimal::ToString() const {
  std::string text = DecimalDigits(Magnitude());
  const auto scale = static_cast<int32_t>(scale_);
  // In 64 bits, as the difference may not fit into 32. 15 with scale -6 has exponent 7 and gives
  // 1.5E+7.
  const int64_t exponent = static_cast<int64_t>(text.size()) - 1 - scale;  // of the first digit
  if (scale < 0 || exponent < -6) {
    if (text.size() > 1) text.insert(1, 1, '.');
    text += (exponent > 0 ? "E+" : "E") + std::to_string(exponent);
  } else if (scale > 0) {
    const auto behindPoint = static_cast<size_t>(scale);
    // Leaves at least one digit before the point: 5 with scale 3 becomes 0005, then 0.005.
    if (text.size() <= behindPoint) text.insert(0, behindPoint + 1 - text.size(), '0');
    text.insert(text.size() - behindPoint, 1, '.');
  }
  return signum_ < 0 ? "-" + text : text;
}

}  // namespace vexa::fs
