/*
 * Defines the level table; zero-initialized, it lets only FATAL trace points through at first.
 */
#include "fs/common/tracepoint.h"

namespace vexa::fs {

std::atomic<uint32_t> traceLevels[static_cast<int>(TraceModule::Total)];

void TraceRecord(const TraceSource& source, TraceModule module, TraceLevel level, const char* fmt,
                 const TraceArg* args, int count) {}

}  // namespace vexa::fs
