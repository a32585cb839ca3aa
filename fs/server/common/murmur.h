#pragma once

#include <cstdint>

namespace vexa::fs {

// MurmurHash2, the 64-bit variant A.
uint64_t MurmurHash64A(const void* key, int len, uint64_t seed);

}  // namespace vexa::fs
