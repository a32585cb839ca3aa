// What requests carry so that servers can tell this process, and its requests, from others.
#pragma once

#include <cstdint>

namespace vexa::fs {

// Set when the library starts.
extern uint64_t ReadaheadClientId;  // tells servers who reads ahead
extern uint64_t ScanaheadClientId;  // the same for scans of tables

// Whole seconds, and the rest in hundreds of microseconds, as requests carry them. Never the same
// twice in a process.
void GetTime(uint32_t* sec, uint32_t* husec);

}  // namespace vexa::fs
