// Writes log lines of programs into the library's log.

#include <unistd.h>

#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>

#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/libhbase/vdb.h"
#include "fs/common/gtrace.h"

namespace vexa::db {

using namespace vexa::fs;

namespace {

// Holds for the message buffer and for the line buffer, terminating null included, so at most 4095
// characters fit into either.
constexpr size_t kMostText = 4096;

// hb_log_message doesn't consult this level: it writes whatever it is given.
std::atomic<HBaseLogLevel> hbLogLevel{HBASE_LOG_LEVEL_INFO};
std::atomic<FILE*> logStream{nullptr};

// Indexed by level, 1 to 6; entry 0 stands for levels out of that range. The names are all five
// characters wide, which keeps the lines aligned.
constexpr const char* DBG_LEVEL_STR[] = {"?????", "FATAL", "ERROR", "WARN ",
                                         "INFO ", "DEBUG", "TRACE"};

// Programs may log before they connect. Null when there is no log.
GTraceSingleThread* PrintingTrace() {
  // Once GT is set, later calls skip the mutex.
  if (!GT.load(std::memory_order_acquire)) {
    MutexLock lock(clientInitMutex);
    if (InitGT(nullptr, nullptr, 64) != 0) return nullptr;
  }
  GTraceSingleThread& trace = GT.load(std::memory_order_acquire)->GetMyGT();
  // The mode belongs to the calling thread's own trace, so each thread that logs has to switch its
  // own.
  if (trace.mode() != GTraceSingleThread::kPrint) trace.SetMode(GTraceSingleThread::kPrint);
  return &trace;
}

}  // namespace

}  // namespace vexa::db

using namespace vexa::db;

char* vexa::db::get_time_buffer() {
  static thread_local char text[1024];
  return text;
}
char* vexa::db::get_format_line_buffer() {
  static thread_local char text[kMostText];
  return text;
}
// Must be another buffer than the line's: hb_log_message reads a message from here while snprintf
// writes the line there, and the two mustn't overlap.
char* vexa::db::get_format_log_buffer() {
  static thread_local char text[kMostText];
  return text;
}

FILE* vexa::db::getLogStream() {
  FILE* const stream = logStream.load();
  return stream ? stream : stderr;
}

void vexa::db::vdb_log_set_stream(FILE* stream) {
  logStream = stream;
  if (GTraceSingleThread* const trace = PrintingTrace()) trace->SetFile(stream, false);
}

void vexa::db::vdb_log_message(const char* message) {
  if (GTraceSingleThread* const trace = PrintingTrace()) trace->RecordMessage(message);
}

void hb_log_message(HBaseLogLevel curLevel, int line, const char* fileName, const char* funcName,
                    const char* message) {
  const int level = curLevel;
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  tm local;
  localtime_r(&now.tv_sec, &local);
  char* const time = get_time_buffer();
  strftime(time, 64, "%Y-%m-%d %H:%M:%S", &local);
  char* const text = get_format_line_buffer();
  // The milliseconds are cut, not rounded: 7'900'000 ns are printed as ",007".
  snprintf(text, kMostText, "%s,%03d %s %d@%s(%s#%d): %s", time,
           static_cast<int>(now.tv_nsec / 1'000'000),
           DBG_LEVEL_STR[level >= 1 && level <= 6 ? level : 0], getpid(), fileName, funcName, line,
           message);
  vdb_log_message(text);
}

const char* hb_format_log_message(const char* format, ...) {
  char* const text = get_format_log_buffer();
  va_list args;
  va_start(args, format);
  // vsnprintf returns the length that the whole text would have had, even if it wrote less.
  const int length = vsnprintf(text, kMostText, format, args);
  va_end(args);
  if (length < 0) text[0] = 0;
  if (length >= static_cast<int>(kMostText)) {  // the text was cut; this says how much is missing
    // 4085 characters of the text stay, the marker takes the next 10, and the null that vsnprintf
    // put into the last byte remains.
    constexpr size_t kMarker = 10, kKept = kMostText - 1 - kMarker;
    char marker[24];
    snprintf(marker, sizeof marker, "...(%05d)", length - static_cast<int>(kKept) - 1);
    memcpy(text + kKept, marker, kMarker);
  }
  return text;
}

// A level out of range leaves the current one in force and is only logged, since the caller gets
// no return value.
void hb_log_set_level(HBaseLogLevel level) {
  const int wanted = level;
  if (wanted >= HBASE_LOG_LEVEL_INVALID && wanted <= HBASE_LOG_LEVEL_TRACE) {
    hbLogLevel = level;
  } else {
    hb_log_message(HBASE_LOG_LEVEL_ERROR, __LINE__, __FILE__, __func__,
                   hb_format_log_message("Invalid log level: %d", wanted));
  }
}

HBaseLogLevel hb_log_get_level(void) { return hbLogLevel; }

VEXA_PUBLIC(log_set_stream)
