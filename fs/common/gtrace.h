// The trace facility: what happens to the entries of the TRACE points (fs/common/tracepoint.h).
//
// A recorded entry goes into a buffer in memory as the format's address and the raw arguments.
// It turns into text when the buffer is written out: every 60 seconds, when it is full, with a
// FATAL entry, or at once in the printing modes. Levels, mode and size change while the process
// runs: through the trace-control program, or through a segment of shared memory that a
// debugging tool attaches. The buffer's code is in gtracebuffer.cc.
#pragma once

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "fs/common/mutex.h"
#include "fs/common/traceline.h"
#include "fs/common/tracelog.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

constexpr int kTraceLevelDefault = 5;  // passed as a level, stands for the module's default

// The buffer, its lock and its output. All threads of the process share one.
class GTraceSingleThread {
 public:
  enum Mode : uint8_t {
    kInMemory = 0,
    kPrint = 1,
    kPrintShort = 2,  // without date, level and module
  };

  // Names the process at the start of each log file.
  struct Header {
    std::string hostname;
    uint32_t ip = 0;
    uint32_t port = 0;
    uint32_t pid = 0;
    std::string program;
    std::string custmsg;  // stands in place of the module's name, when set
    int64_t startTime = 0;
  };

  static constexpr uint32_t kMinSize = 1024;
  static constexpr uint32_t kMaxSize = 1u << 30;

  GTraceSingleThread(uint32_t size, uint32_t stringSize) : stringSize_(stringSize), size_(size) {}

  // Opens the log file, or uses standard error when there is none. 0 or EINVAL.
  int OpenLog(const char* logFile, uint32_t maxLogMb);
  void SetHeader(const Header& header);

  void Record(TraceModule module, TraceLevel level, uint16_t fileId, int line, const char* fmt,
              const TraceArg* args, int count, bool isOrdered = false);
  // One line as it is, cut to four times the string size.
  void RecordMessage(const char* text);

  // Writes the entries in memory to the log.
  void Dump(bool flush = true);
  void SetMode(uint8_t mode);
  uint8_t mode() const { return mode_.load(std::memory_order_relaxed); }
  // First writes out the entries that won't fit any more. 0 or an errno value.
  int Resize(uint32_t size);
  uint32_t size() const { return size_.load(std::memory_order_relaxed); }
  void Reset();  // forgets the entries
  // Gives the header and the entries as text, the newest first, and returns the number of
  // characters. There is no final NUL when the text fills the room.
  int Print(char* text, int room);

  // Null is ignored. The caller keeps the stream, which has to stay open until another one is set.
  void SetFile(FILE* stream, bool changePerms);
  void FlushOutput();
  // Writes the entries that are still in memory to the log file, but not to a stream of the host
  // program.
  void DumpAtExit() VEXA_NO_TSA;

  // Whether any module was set to DEBUG at run time.
  static std::atomic<bool> debugTraceEnabled_;

 private:
  TraceEntry* AllocEntry(uint8_t words) VEXA_REQUIRES(traceMtx_);
  void FlushEntry(const TraceEntry& entry) VEXA_REQUIRES(traceMtx_);
  void WriteOut() VEXA_REQUIRES(traceMtx_);
  void PrintNow(const TraceEntry& entry) VEXA_REQUIRES(traceMtx_);
  // Counts an error. False: it is one too many.
  bool Admit(const TraceEntry& entry) VEXA_REQUIRES(traceMtx_);
  std::string HeaderLine(const char* time) VEXA_REQUIRES(traceMtx_);
  const char* CustomName() const VEXA_REQUIRES(traceMtx_) {
    return header_.custmsg.empty() ? nullptr : header_.custmsg.c_str();
  }

  const uint32_t stringSize_;   // room for one string argument, a multiple of 8
  std::atomic<uint32_t> size_;  // changed under the lock
  std::atomic<uint8_t> mode_{kInMemory};

  Mutex traceMtx_;
  std::unique_ptr<char[]> area_ VEXA_GUARDED_BY(traceMtx_);  // taken for the first entry
  uint32_t current_ VEXA_GUARDED_BY(traceMtx_) = 0;          // where the next entry goes
  uint32_t prev_ VEXA_GUARDED_BY(traceMtx_) = 0;             // the newest entry
  TraceLinePrinter printer_ VEXA_GUARDED_BY(traceMtx_);
  TraceLog log_ VEXA_GUARDED_BY(traceMtx_);
  Header header_ VEXA_GUARDED_BY(traceMtx_);

  // The lines of an error that lasts would fill the disk. So after a hundred in a minute, each
  // trace point writes only one a second, and how many it left out.
  struct Errors {
    TraceEntry last;  // its head tells the trace point
    int64_t leftOut;  // negative: so many may still be written
  };
  void TellLeftOut(Errors* point) VEXA_REQUIRES(traceMtx_);
  void TellAllLeftOut() VEXA_REQUIRES(traceMtx_);
  std::vector<Errors> errors_ VEXA_GUARDED_BY(traceMtx_);
  int64_t errorMinute_ VEXA_GUARDED_BY(traceMtx_) = 0;
  std::set<const char*> ordered_ VEXA_GUARDED_BY(traceMtx_);  // formats of TRACE_SLOW
};

// Shared memory by which a debugging tool reads and changes the levels. The tool fills in
// setLevel, then sets isPut and modifyDebug, and waits until modifyDebug is clear again.
struct debuglevel_s {
  std::atomic<bool> modifyDebug;
  std::atomic<bool> isPut;
  std::atomic<int32_t> setLevel[static_cast<int>(TraceModule::Total) + 1];  // the last: all modules
  std::atomic<int32_t> traceLevel[static_cast<int>(TraceModule::Total)];
  // In milliseconds; served by the client's monitor, -1 for no change.
  std::atomic<int32_t> slowOpsTraceThreshold;
};
static_assert(sizeof(debuglevel_s) == 948);

// One for the process; its levels are the global traceLevels.
class GTrace {
 public:
  explicit GTrace(uint32_t stringSize) : buffer_(2 << 20, stringSize) {}

  // Opens the log, gives every module its default level and starts the thread that writes the
  // buffer out. 0 or an errno value.
  int Initialize(const char* logFile);

  GTraceSingleThread& GetMyGT() { return buffer_; }

  // A level from 0 to 4, or kTraceLevelDefault. False for any other, or for an unknown module.
  static bool SetModuleLevel(int module, int level);
  static int GetModuleLevel(int module);
  static void SetAllLevels(int level);
  // For host programs: completes with 0 or -EINVAL.
  static void SetTraceLevel(int module, int level, void (*cb)(void*, int), void* arg);

  // What the flusher thread does every 60 seconds.
  void FlusherPass();

  // The segment and its id; null and -1 when there is none.
  debuglevel_s* debugShm() const { return debugShm_; }
  int shmid() const { return shmid_; }

  // Threshold that the trace-control program sets and reports.
  std::atomic<int64_t> slowOpsThresholdMillis_{0};

 private:
  void CreateDebugShm();

  GTraceSingleThread buffer_;
  debuglevel_s* debugShm_ = nullptr;
  int shmid_ = -1;
};

// For host programs that ask all their parts what they trace. The library has nothing to add, and
// completes with 0 at once.
inline void GetTracingInfo(void*, void (*cb)(void*, int), void* arg) { cb(arg, 0); }

// Null until InitGT. Never destroyed.
extern std::atomic<GTrace*> GT;

// Calls that take at least this many milliseconds are traced; none if it is 0 or less.
extern std::atomic<int> slowOpsTraceThreshold;

// Starts the facility once; later calls do nothing. If the host program passes its own, that is
// used as it is. The log file is the one that VEXA_GTRACE_DEFAULT_PATH names, else `logFile`, else
// standard error. Returns 0 or an errno value; after an error a later call tries again.
int InitGT(GTrace* gt, const char* logFile, unsigned maxstrlen);

}  // namespace vexa::fs
