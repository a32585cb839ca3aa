// Switches for people who debug a host program with this library inside: it sets them by name, and
// nothing here does. What they show goes to standard output, or to the trace.
#pragma once

#include <atomic>

namespace vexa::fs {

extern std::atomic<bool> traceRowIndex;   // indexes of large documents, written and read
extern std::atomic<bool> printJsonDocs;   // what merges of documents get and give
extern std::atomic<bool> enableCrcDebug;  // documents that others wrote down are read before a put
extern std::atomic<bool> enableReducerTracesV2;  // the times of each merged row

}  // namespace vexa::fs
