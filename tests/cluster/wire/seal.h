// Seals headers, bodies, tickets and file data, directly with libcrypto: AES-256-GCM with an IV of
// 16 bytes. The sealed form consists of IV, ciphertext and a tag of 16 bytes. Empty input stays
// empty.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace vexa::cluster {

inline constexpr size_t kKeySize = 32;
inline constexpr size_t kSealOverhead = 32;

inline size_t SealedSize(size_t plain) { return plain == 0 ? 0 : plain + kSealOverhead; }

std::string RandomBytes(size_t count);

// Appends the sealed form of `plain` to `out`. Keys have kKeySize bytes.
void Seal(std::string_view key, std::string_view plain, std::string* out);

// False if the key is wrong or bytes were altered.
bool Open(std::string_view key, std::string_view sealed, std::string* plain);

std::string Base64(std::string_view bytes);

}  // namespace vexa::cluster
