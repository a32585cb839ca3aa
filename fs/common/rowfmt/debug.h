// Switches for debugging a host program that contains this library. The host program sets them by
// name; nothing here does. Their output goes to standard output or to the trace.
#pragma once

#include <atomic>

namespace vexa::fs {

extern std::atomic<bool> traceRowIndex;  // indexes of large documents, written and read
extern std::atomic<bool> printJsonDocs;  // the inputs and results of document merges
// Documents that came in serialized are parsed before a put.
extern std::atomic<bool> enableCrcDebug;
extern std::atomic<bool> enableReducerTracesV2;  // the times of each merged row

}  // namespace vexa::fs
