/*
 * Connects trace points with the process-wide buffer and controls which levels are traced. InitGT
 * builds the buffer, opens its log and starts a flusher thread, and only then publishes the object
 * through GT. Until that happens, TraceRecord puts each entry into a short-lived buffer of its
 * own. The flusher writes the entries out periodically and also serves requests that a tool leaves
 * in shared memory, so such a request may wait for a whole interval.
 */
#include "fs/common/gtrace.h"

#include <sys/ipc.h>
#include <sys/shm.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "fs/common/clock.h"
#include "fs/common/modules.h"
#include "fs/common/thread.h"
#include "fs/common/trace.h"

namespace vexa::fs {
namespace {

constexpr int64_t kFlushMs = 60'000;
constexpr uint32_t kMaxLogMb = 1024;
// Has to stay at least as large as debuglevel_s, which takes 948 bytes.
constexpr size_t kDebugShmBytes = 1234;

// Lets one thread at a time set up the facility, so that two first calls can't both start a
// flusher.
Mutex initMtx;

}  // namespace

std::atomic<GTrace*> GT{nullptr};
std::atomic<int> slowOpsTraceThreshold{0};
std::atomic<uint32_t> traceLevels[static_cast<int>(TraceModule::Total)];

void TraceRecord(TraceSource& source, TraceModule module, TraceLevel level, const char* fmt,
                 const TraceArg* args, int count) {
  uint16_t id = source.fileId.load(std::memory_order_relaxed);
  // The stored number is the file's id plus one, so that 0 can mean that it hasn't been looked up
  // yet.
  if (id == 0) {
    id = static_cast<uint16_t>(SourceFileId(source.file) + 1);
    source.fileId.store(id, std::memory_order_relaxed);
  }
  GTrace* const gt = GT.load(std::memory_order_acquire);
  if (gt) {
    gt->GetMyGT().Record(module, level, static_cast<uint16_t>(id - 1), source.line, fmt, args,
                         count, source.isOrdered);
    return;
  }
  // The entry lives on the stack here, so it has to be written out before returning.
  GTraceSingleThread early(GTraceSingleThread::kMinSize * 4, 64);
  early.Record(module, level, static_cast<uint16_t>(id - 1), source.line, fmt, args, count);
  early.Dump();
}

bool GTrace::SetModuleLevel(int module, int level) {
  // Negative levels are refused without any change, which is why -1 can stand for no change in the
  // shared segment.
  if (module < 0 || module >= kTraceModules || level < 0 || level > kTraceLevelDefault)
    return false;
  if (level == kTraceLevelDefault) level = static_cast<int>(ModuleInfo[module].defaultLevel);
  traceLevels[module].store(static_cast<uint32_t>(level), std::memory_order_relaxed);
  return true;
}

int GTrace::GetModuleLevel(int module) {
  if (module < 0 || module >= kTraceModules) return 0;
  return static_cast<int>(traceLevels[module].load(std::memory_order_relaxed));
}

void GTrace::SetAllLevels(int level) {
  for (int module = 0; module < kTraceModules; ++module) SetModuleLevel(module, level);
}

void GTrace::SetTraceLevel(int module, int level, void (*cb)(void*, int), void* arg) {
  fprintf(stderr, "SetTrace(%d, %d)", module, level);
  // Unlike SetModuleLevel, this refuses kTraceLevelDefault. The callback runs before the function
  // returns.
  const bool done = level != kTraceLevelDefault && SetModuleLevel(module, level);
  if (done && level == static_cast<int>(TraceLevel::DEBUG)) {
    GTraceSingleThread::debugTraceEnabled_ = true;
  }
  cb(arg, done ? 0 : -EINVAL);
}

// The order matters: a log that can't be opened leaves no segment or thread behind, the segment
// copies levels that must already be set, and the thread reads debugShm_ without a lock. The
// thread also keeps this object's address, so the object must outlive it.
int GTrace::Initialize(const char* logFile) {
  if (const int err = buffer_.OpenLog(logFile, kMaxLogMb)) return err;
  SetAllLevels(kTraceLevelDefault);
  CreateDebugShm();
  return StartThread("vexa.trace", [this] {
    for (;;) {
      FlusherPass();
      clk::RestMs(kFlushMs);
    }
  });
}

// Failing here only costs the debugging tool its access; tracing goes on without the segment.
void GTrace::CreateDebugShm() {
  const int id = shmget(IPC_PRIVATE, kDebugShmBytes, IPC_CREAT | IPC_EXCL | 0644);
  if (id < 0) {
    fprintf(stderr, "%s(%d): Shmget failed for IPC_PRIVATE : errno %d \n", "createFileClientShm",
            __LINE__, errno);
    return;
  }
  void* const at = shmat(id, nullptr, 0);
  // Saved at once, because shmctl may change errno before the message is printed.
  const int err = errno;
  // This removes the segment when the process ends; until then, tools can still attach it by its
  // id.
  shmctl(id, IPC_RMID, nullptr);
  if (at == reinterpret_cast<void*>(-1)) {
    fprintf(stderr, "%s(%d): Could not attach to shared memory id %d,  errno %d\n",
            "createFileClientShm", __LINE__, id, err);
    return;
  }
  shmid_ = id;
  debugShm_ = static_cast<debuglevel_s*>(at);
  // A new segment is filled with zeros, and 0 is a valid level. Without this, a tool that sets one
  // module would set all others to 0.
  for (auto& level : debugShm_->setLevel) level = -1;
  debugShm_->slowOpsTraceThreshold = -1;
  for (int module = 0; module < kTraceModules; ++module) {
    debugShm_->traceLevel[module] = GetModuleLevel(module);
  }
}

// A request without isPut only refreshes the levels that the tool reads, including changes made in
// other ways.
void GTrace::FlusherPass() {
  if (debugShm_ && debugShm_->modifyDebug.load(std::memory_order_acquire)) {
    if (debugShm_->isPut) {
      for (int module = 0; module < kTraceModules; ++module) {
        SetModuleLevel(module, debugShm_->setLevel[module]);  // ignores invalid levels
      }
      // Comes after the single modules and so overrides them: with 4 for one module and 2 here,
      // all end at 2.
      SetAllLevels(debugShm_->setLevel[kTraceModules]);
      for (auto& level : debugShm_->setLevel) level = -1;
      debugShm_->isPut = false;
    }
    for (int module = 0; module < kTraceModules; ++module) {
      debugShm_->traceLevel[module] = GetModuleLevel(module);
    }
    // Cleared last, with release order, so that a tool that sees it clear also finds the new
    // levels.
    debugShm_->modifyDebug.store(false, std::memory_order_release);
  }
  buffer_.Dump();
}

int InitGT(GTrace* gt, const char* logFile, unsigned maxstrlen) {
  MutexLock lock(initMtx);
  // Relaxed is enough, as GT is stored only under this lock.
  if (GT.load(std::memory_order_relaxed)) return 0;
  if (gt) {
    GT.store(gt, std::memory_order_release);
    return 0;
  }
  // A slot must hold something, and the largest entry has to fit the smallest buffer.
  const unsigned slot = std::clamp(maxstrlen, 16u, 208u) / 8 * 8;
  auto own = std::make_unique<GTrace>(slot);
  if (const char* path = getenv("VEXA_GTRACE_DEFAULT_PATH")) logFile = path;
  if (const int err = own->Initialize(logFile)) {
    fprintf(stderr, "Failed to initialize trace buffer error: %s(%d)\n", STRERROR(err), err);
    return err;
  }
  GTraceSingleThread::Header header;
  header.program = "fileclient";
  header.startTime = clk::WallSec();
  own->GetMyGT().SetHeader(header);
  // From here on other threads may record, so the header has to be set before. Ownership ends here
  // too, as the flusher goes on using the object.
  GT.store(own.release(), std::memory_order_release);
  // Static, because atexit takes a plain function and the lambda therefore can't capture anything.
  static const pid_t process = getpid();
  atexit([] {
    // A forked child has a copy of the parent's entries, and must not write them.
    if (getpid() == process) GT.load(std::memory_order_acquire)->GetMyGT().DumpAtExit();
  });
  return 0;
}

}  // namespace vexa::fs
