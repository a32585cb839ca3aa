/*
 * Turns bytes into lowercase hex digits and back, so that binary bodies fit into lines of text.
 */
#include "tests/cluster/control/hex.h"

#include <cstdint>

namespace vexa::cluster {

std::string Hex(std::string_view bytes) {
  static constexpr char kDigits[] = "0123456789abcdef";
  std::string text;
  text.reserve(bytes.size() * 2);
  for (const char c : bytes) {
    text += kDigits[static_cast<uint8_t>(c) >> 4];
    // The high digit goes first: 0xaf gives "af".
    text += kDigits[c & 15];
  }
  return text;
}

bool FromHex(std::string_view text, std::string* bytes) {
  const auto digit = [](char c) {
    return c >= '0' && c <= '9' ? c - '0' : c >= 'a' && c <= 'f' ? c - 'a' + 10 : -1;
  };
  bytes->clear();
  // An odd length leaves *bytes empty, but a bad digit, uppercase ones included, leaves the pairs
  // decoded before it.
  if (text.size() % 2 != 0) return false;
  for (size_t i = 0; i < text.size(); i += 2) {
    const int high = digit(text[i]), low = digit(text[i + 1]);
    if (high < 0 || low < 0) return false;
    *bytes += static_cast<char>(high << 4 | low);
  }
  return true;
}

}  // namespace vexa::cluster
