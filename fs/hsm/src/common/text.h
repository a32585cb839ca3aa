// Text forms of bytes, and small checks of user input. Functions return 0 or an errno unless a
// comment says otherwise.
#pragma once

#include <string.h>

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace vexa::fs::hsm {

// Overwritten when it is destroyed. Text that grows leaves copies in memory: reserve room for it
// first.
struct Secret : std::string {
  using std::string::string;
  Secret() = default;
  Secret(const Secret&) = delete;
  Secret& operator=(const Secret&) = delete;
  ~Secret() { explicit_bzero(data(), size()); }
};

// RFC 4648. The alphabet for URLs has "-" and "_", and "." for the padding.
std::string base64_encode(std::string_view bytes, bool url = false);
std::string base64_encode_pem(std::string_view bytes);   // lines of 64 characters
std::string base64_encode_mime(std::string_view bytes);  // lines of 76 characters
// Accepts both alphabets, but no line ends. False when the text isn't base64.
bool base64_decode(std::string_view text, std::string* bytes);

// Upper-case digits only. `outLength` holds the room and receives the length. EINVAL for other
// characters, an odd number of digits, or too little room.
int hexadecimalToBinary(std::string_view hex, uint8_t* out, uint32_t* outLength);
// Needs room for a zero byte at the end, which isn't included in the length.
int binaryToHexadecimal(const uint8_t* bytes, uint32_t length, char* out, uint32_t* outLength);

// With a null buffer, gives only the size. EFBIG when the file doesn't fit.
int read_file_to_buffer(const char* path, uint8_t* buffer, uint32_t* bufferLength);

// The text without blanks, tabs and line ends around it.
std::string trim_whitespace(std::string_view text);
bool isValidPortNumber(const char* text);

}  // namespace vexa::fs::hsm
