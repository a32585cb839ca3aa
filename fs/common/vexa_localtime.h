// Local time in a named time zone.
//
// "UTC" always works. The C library converts only in the zone that the process's TZ variable names,
// so other zones need the host program's consent to change that variable: until it has called
// vexa_localtime_init, they mean the process's own zone.
#pragma once

#include <cstdint>
#include <ctime>

// Call it once, before other threads convert times. From then on, conversions change TZ, one at a
// time; code that reads TZ, or converts times without these functions, may see any zone.
extern "C" void vexa_localtime_init();

namespace vexa::fs {

void vexa_localtime_r(const char* zone, const time_t* seconds, tm* out);
// Converts to the machine's zone.
void vexa_localtime_r(const time_t* seconds, tm* out);
time_t vexa_mktime(const char* zone, tm* local);

// Milliseconds since 1970 to milliseconds since midnight and to days since 1970. Both round towards
// 1970, like the values in stored indexes.
int64_t timestamp_to_time(int64_t ms, const char* zone);
int64_t timestamp_to_date(int64_t ms, const char* zone);

}  // namespace vexa::fs
