// Reads file data from the tier, past all caches: what TieredRead (data/readrpc.h) does.
#pragma once

namespace vexa::fs {

// Hands it down; when the library starts.
void UseTiers();

}  // namespace vexa::fs
