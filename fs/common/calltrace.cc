/*
 * Writes the enter and exit lines of traced calls and measures the time between them. A call that
 * returns its result keeps its state in a frame on the stack and its error in a thread-local
 * variable. One that ends with a callback keeps a heap copy of its subject, so the text may be
 * gone by the time it ends.
 */
#include "fs/common/calltrace.h"

#include <string>

#include "fs/common/clock.h"

namespace vexa::fs {

// Returns the time.
static int64_t TellEntry(TraceModule module, const char* name, const char* subject) {
  static constinit TraceSource source{__FILE__, __LINE__};
  TracePoint(source, module, TraceLevel::DEBUG, " -- Enter %s -- %s", name, subject);
  return clk::MonoNs();
}

static void TellExit(TraceModule module, const char* name, const char* subject, int err,
                     int64_t enteredNs) {
  static constinit TraceSource source{__FILE__, __LINE__};
  TracePoint(source, module, TraceLevel::DEBUG, " -- Exit %s -- %s, error %d after %ld us", name,
             subject, err, (clk::MonoNs() - enteredNs) / 1000);
}

// ---- Calls that return their result

thread_local constinit int CallTrace::error_ = 0;

void CallTrace::Enter() { enteredNs_ = TellEntry(module_, name_, subject_); }

void CallTrace::Leave() {
  // Some calls set errno to 0 when they succeed.
  const int result = error_ == 0 && errno != 0 ? errnoBefore_ : errno;
  // Comes after result is worked out and before errno is set, so whatever tracing does to errno is
  // undone. enteredNs_ is 0 when there is only errno to restore.
  if (enteredNs_ != 0) TellExit(module_, name_, subject_, error_, enteredNs_);
  errno = result;
}

// ---- Calls that end with a callback

struct AsyncCallTrace::Call {
  TraceModule module;
  const char* name;
  std::string subject;
  int64_t enteredNs;
};

AsyncCallTrace::AsyncCallTrace() = default;
AsyncCallTrace::~AsyncCallTrace() = default;

void AsyncCallTrace::Begin(TraceModule module, std::string_view subject, const char* name) {
  call_ = std::make_unique<Call>(Call{module, name, std::string(subject), 0});
  call_->enteredNs = TellEntry(module, name, call_->subject.c_str());
}

void AsyncCallTrace::End(int err) {
  // Empties call_, so a second Leave does nothing.
  const std::unique_ptr<Call> call = std::move(call_);
  TellExit(call->module, call->name, call->subject.c_str(), err, call->enteredNs);
}

}  // namespace vexa::fs
