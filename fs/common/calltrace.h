// The frame of a public call: at DEBUG one line tells when a program enters the library, and one
// when it leaves, with the error and the time that the call took. When that is off, it costs a few
// comparisons.
//
// After a success it takes back changes of errno, where other languages look for failures.
//
//   int hdfsDelete(hdfsFS fs, const char* path, int recursive) {
//     const CallTrace call(TraceModule::LibHdfsApi, path);
#pragma once

#include <cerrno>
#include <cstdint>
#include <memory>
#include <string_view>

#include "fs/common/tracepoint.h"

namespace vexa::fs {

class CallTrace {
 public:
  // `subject` is what the call is about, mostly a path; it may be null. Both texts have to outlive
  // the frame.
  explicit CallTrace(TraceModule module, const char* subject = nullptr,
                     const char* name = __builtin_FUNCTION())
      : module_(module), name_(name), subject_(subject ? subject : "") {
    error_ = 0;
    if (TraceOn(module, TraceLevel::DEBUG)) Enter();
  }
  ~CallTrace() {
    if (enteredNs_ != 0 || errno != errnoBefore_) Leave();
  }
  CallTrace(const CallTrace&) = delete;
  CallTrace& operator=(const CallTrace&) = delete;

  // The call that this thread is in ends with an error, a positive errno.
  static void Failed(int err) { error_ = err; }

 private:
  void Enter();
  void Leave();

  static thread_local constinit int error_;

  const TraceModule module_;
  const char* const name_;
  const char* const subject_;
  const int errnoBefore_ = errno;
  int64_t enteredNs_ = 0;
};

// The same for a call that ends with a callback, on any thread. When tracing is off, it costs one
// comparison at each end.
class AsyncCallTrace {
 public:
  AsyncCallTrace();
  ~AsyncCallTrace();

  // Copies the subject.
  void Enter(TraceModule module, std::string_view subject, const char* name) {
    if (TraceOn(module, TraceLevel::DEBUG)) Begin(module, subject, name);
  }
  // Before the callback, which may destroy this.
  void Leave(int err) {
    if (call_) End(err);
  }

 private:
  struct Call;
  void Begin(TraceModule module, std::string_view subject, const char* name);
  void End(int err);

  std::unique_ptr<Call> call_;  // only while DEBUG is on
};

}  // namespace vexa::fs
