// The names of levels, modules and source files in trace entries.
#pragma once

#include <cstddef>
#include <cstdint>

#include "fs/common/tracepoint.h"

namespace vexa::fs {

constexpr int kTraceModules = static_cast<int>(TraceModule::Total);
constexpr int kTraceLevels = 5;

extern const char* const LevelInfo[kTraceLevels];

struct moduleInfo {
  // What the id in an entry of this module means.
  enum class IdKind : uint8_t {
    kThread,   // kernel id of the recording thread
    kNfsCall,  // caller's address and call number
    kPeer,     // address and port of a peer, or nothing
  };

  const char* name;
  TraceLevel defaultLevel;
  IdKind idKind;
};
extern const moduleInfo ModuleInfo[kTraceModules];

// Ignores case; -1 for an unknown name.
int FindTraceModule(const char* name);
int FindTraceLevel(const char* name);

// Source files are numbered by their place in the sorted list of this build.
extern const int kSourceFiles;
uint16_t SourceFileId(const char* path);  // of what __FILE__ gives; kSourceFiles for others
const char* SourceFileName(uint16_t id);

}  // namespace vexa::fs
