// Serialized documents whose body is compressed (chunks.h). Their header stays the same, except for
// a mark that says so.
#pragma once

#include <cstdint>

#include "fs/server/db/stringref.h"

namespace vexa::fs {

class Arena;

// The compressed document in the arena, or `doc` itself when it is compressed already, can't be,
// or isn't worth it.
StringRef CompressSerializedDoc(const StringRef& doc, uint32_t compressionType, Arena* arena);

// The length of the plain document, which is that of `doc` when it isn't compressed.
uint32_t ComputeSizePostUncompression(const StringRef& doc, bool* compressed, size_t* size);
// Writes the plain document, whose length is *used. EINVAL when it is damaged or `outSize` is below
// that length.
uint32_t DecompressSerializedDoc(const StringRef& doc, uint8_t* out, size_t outSize, size_t* used);

}  // namespace vexa::fs
