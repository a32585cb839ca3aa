// Reads file data from the tier, past all caches: what TieredRead (data/readrpc.h) does.
#pragma once

namespace vexa::fs {

// Sets TieredRead's functions, when the library starts.
void UseTiers();

}  // namespace vexa::fs
