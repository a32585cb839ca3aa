#include "fs/common/calltrace.h"

#include <cerrno>

#include "fs/common/clock.h"

namespace vexa::fs {

thread_local constinit int CallTrace::error_ = 0;

void CallTrace::Enter() {
  static constinit TraceSource source{__FILE__, __LINE__};
  TracePoint(source, module_, TraceLevel::DEBUG, " -- Enter %s -- %s", name_, subject_);
  error_ = 0;
  enteredNs_ = clk::MonoNs();
}

void CallTrace::Leave() {
  const int result = errno;  // the caller's
  static constinit TraceSource source{__FILE__, __LINE__};
  TracePoint(source, module_, TraceLevel::DEBUG, " -- Exit %s -- %s, error %d after %ld us", name_,
             subject_, error_, (clk::MonoNs() - enteredNs_) / 1000);
  errno = result;
}

}  // namespace vexa::fs
