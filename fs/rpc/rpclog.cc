/*
 * Writes log lines, each with the local time and the caller's line number, to a stream that can be
 * replaced while threads are logging.
 */
#include "fs/rpc/rpclog.h"

#include <cstdarg>
#include <ctime>

#include "fs/common/clock.h"
#include "fs/common/nosigpipe.h"
#include "fs/common/vexa_localtime.h"

namespace vexa::fs {
namespace {

std::atomic<FILE*> logStream{nullptr};

}  // namespace

// At 0, RPCLOG(0, ...) still prints and RPCLOG(1, ...) doesn't.
std::atomic<int> rpcLogLevel{0};

void SetRpcLogStream(FILE* stream) { logStream.store(stream, std::memory_order_release); }

FILE* GetRpcLogStream() {
  FILE* const stream = logStream.load(std::memory_order_acquire);
  return stream ? stream : stderr;
}

void RpcLogLine(int line, const char* format, ...) {
  const int64_t us = clk::WallUs();
  const time_t seconds = us / 1000000;
  struct tm t;
  vexa_localtime_r(&seconds, &t);

  // One piece, so that lines of several threads don't mix.
  char text[2048];
  // The fraction is in tenths of a millisecond: 234567 microseconds past the second print as 2345.
  int len = snprintf(text, sizeof(text), "%04d-%02d-%02d %02d:%02d:%02d,%04d :%4d ",
                     t.tm_year + 1900, t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min, t.tm_sec,
                     static_cast<int>(us % 1000000 / 100), line);
  va_list args;
  va_start(args, format);
  // Text that doesn't fit behind the time stamp is cut off.
  vsnprintf(text + len, sizeof(text) - static_cast<size_t>(len), format, args);
  va_end(args);

  const NoSigPipe noSignal;
  fputs(text, GetRpcLogStream());
}

}  // namespace vexa::fs
