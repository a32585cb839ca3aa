/*
 * Converts bytes to base64 or hex text and back, copies a file into a caller's buffer, and trims
 * or checks text. The base64 functions leave the standard alphabet to the cipher library and swap
 * the three characters that differ for URLs before decoding or after encoding. No state is kept
 * between calls.
 */
#include "fs/hsm/src/common/text.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/common/cipher.h"
#include "fs/common/util.h"

namespace vexa::fs::hsm {

constexpr char kHexDigits[] = "0123456789ABCDEF";

// Characters are paired by position, so `to` must be at least as long as `from`.
static void Replace(std::string* text, std::string_view from, std::string_view to) {
  for (char& c : *text) {
    const size_t i = from.find(c);
    if (i != std::string_view::npos) c = to[i];
  }
}

std::string base64_encode(std::string_view bytes, bool url) {
  // Too much input gives an empty text, the same as no input does.
  if (bytes.size() > INT32_MAX) return {};
  const auto length = static_cast<uint32_t>(bytes.size());
  uint32_t textLength = getEncodedLength(length);
  std::string text(textLength, '\0');
  encodeBase64(reinterpret_cast<const uint8_t*>(bytes.data()), length,
               reinterpret_cast<uint8_t*>(text.data()), &textLength);
  if (url) Replace(&text, "+/=", "-_.");
  return text;
}

static std::string EncodeLines(std::string_view bytes, size_t width) {
  std::string text = base64_encode(bytes);
  // The step counts the line end just inserted. With a width of 64, 132 characters get breaks at
  // 64 and 129, which makes lines of 64, 64 and 4; no line end follows the last one.
  for (size_t end = width; end < text.size(); end += width + 1) text.insert(end, 1, '\n');
  return text;
}

std::string base64_encode_pem(std::string_view bytes) { return EncodeLines(bytes, 64); }
std::string base64_encode_mime(std::string_view bytes) { return EncodeLines(bytes, 76); }

// "Zg==Zm8=" gives "ffo", from one group of one byte and one of two. An empty text is valid and
// gives no bytes.
bool base64_decode(std::string_view text, std::string* bytes) {
  bytes->clear();
  if (text.size() % 4 != 0) return false;
  std::string standard(text);
  Replace(&standard, "-_.", "+/=");
  // Padding may end any group: texts that were put together are one text.
  for (size_t i = 0; i < standard.size(); i += 4) {
    uint8_t group[3];
    uint32_t length = sizeof group;
    if (decodeBase64(reinterpret_cast<const uint8_t*>(&standard[i]), 4, group, &length) != 0) {
      bytes->clear();
      return false;
    }
    bytes->append(reinterpret_cast<const char*>(group), length);
  }
  return true;
}

int hexadecimalToBinary(std::string_view hex, uint8_t* out, uint32_t* outLength) {
  if (hex.size() % 2 != 0 || hex.size() / 2 > *outLength) return EINVAL;
  for (size_t i = 0; i < hex.size(); i += 2) {
    // strchr() also finds the zero byte that ends kHexDigits, so a zero character has to be
    // excluded first.
    const char* const high = hex[i] ? strchr(kHexDigits, hex[i]) : nullptr;
    const char* const low = hex[i + 1] ? strchr(kHexDigits, hex[i + 1]) : nullptr;
    if (!high || !low) return EINVAL;
    *out++ = static_cast<uint8_t>((high - kHexDigits) << 4 | (low - kHexDigits));
  }
  *outLength = static_cast<uint32_t>(hex.size() / 2);
  return 0;
}

int binaryToHexadecimal(const uint8_t* bytes, uint32_t length, char* out, uint32_t* outLength) {
  // In 64 bits, because doubling a length of 2^31 would give 0 in 32 bits and pass.
  if (*outLength <= uint64_t{2} * length) return EINVAL;
  // This also supplies the zero byte after the last digit.
  memset(out, 0, *outLength);
  for (uint32_t i = 0; i < length; ++i) {
    *out++ = kHexDigits[bytes[i] >> 4];
    *out++ = kHexDigits[bytes[i] & 15];
  }
  *outLength = 2 * length;
  return 0;
}

int read_file_to_buffer(const char* path, uint8_t* buffer, uint32_t* bufferLength) {
  struct stat status;
  if (stat(path, &status) != 0) return errno;
  if (!bufferLength) return EINVAL;
  if (status.st_size > UINT32_MAX) return EFBIG;
  const auto size = static_cast<uint32_t>(status.st_size);
  if (!buffer) {
    *bufferLength = size;
    return 0;
  }
  if (*bufferLength < size) return EFBIG;
  std::string content;
  if (const int err = ReadFileHead(path, size, &content)) return err;
  // The file may have become shorter since stat() gave its size.
  if (content.size() != size) return EIO;
  // Clears the room beyond the content, so no earlier bytes remain there.
  memset(buffer, 0, *bufferLength);
  memcpy(buffer, content.data(), size);
  explicit_bzero(content.data(), content.size());  // it may be a key
  *bufferLength = size;
  return 0;
}

std::string trim_whitespace(std::string_view text) {
  constexpr std::string_view kWhite = " \t\v\r\n";
  const size_t begin = text.find_first_not_of(kWhite);
  if (begin == std::string_view::npos) return {};
  // For " a b" and a line end, `begin` is 1 and the last position 3, so three characters remain,
  // with the inner blank.
  return std::string(text.substr(begin, text.find_last_not_of(kWhite) - begin + 1));
}

bool isValidPortNumber(const char* text) {
  // The first character rules out signs, blanks and leading zeros: "0" and "080" fail.
  if (!text || *text < '1' || *text > '9') return false;
  const std::string_view digits(text);
  // At most five digits reach std::stoi(), so it can't throw; 65536 gets that far and fails the
  // last comparison.
  return digits.size() <= 5 && digits.find_first_not_of("0123456789") == std::string_view::npos &&
         std::stoi(text) <= 65535;
}

}  // namespace vexa::fs::hsm
