// Ids in requests by which servers tell this process, and its requests, from others.
#pragma once

#include <cstdint>

namespace vexa::fs {

// Set when the library starts.
extern uint64_t ReadaheadClientId;  // identifies this process to servers that read ahead for it
extern uint64_t ScanaheadClientId;  // the same for scans of tables

// Whole seconds, and the rest in hundreds of microseconds, as in requests. Never the same twice in
// a process, unless the clock was set back by more than a second.
void GetTime(uint32_t* sec, uint32_t* husec);

}  // namespace vexa::fs
