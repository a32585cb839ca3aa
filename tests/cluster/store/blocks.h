// Blocks of file data: their checksums and compressed forms, as the wire format has them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

namespace vexa::cluster {

inline constexpr size_t kBlockSize = 8192;

// Exclusive or of the little-endian 32-bit words of a block that has `bytes` from `start` on and
// zeros everywhere else.
uint32_t BlockSum(std::string_view bytes, size_t start);

// Unpacks a whole block of kBlockSize bytes. `type` is a FileCompressionType.
bool Unpack(uint32_t type, std::string_view packed, char* block);

}  // namespace vexa::cluster
