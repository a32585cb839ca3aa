// For what writes to connections by calls of other libraries, and for the log, which may be a pipe.
// If nobody reads any more, SIGPIPE would end a program that doesn't handle it.
#pragma once

#include <signal.h>

#include <cerrno>
#include <ctime>

namespace vexa::fs {

// Blocks SIGPIPE on its thread while an object of this class lives. Those that came meanwhile are
// dropped. Leaves errno as it is.
class NoSigPipe {
 public:
  NoSigPipe() {
    sigemptyset(&pipe_);
    sigaddset(&pipe_, SIGPIPE);
    sigset_t pending;
    sigpending(&pending);
    wasPending_ = sigismember(&pending, SIGPIPE) == 1;
    pthread_sigmask(SIG_BLOCK, &pipe_, &former_);
  }
  ~NoSigPipe() {
    const int err = errno;
    constexpr timespec kNow = {};
    if (!wasPending_) {
      while (sigtimedwait(&pipe_, nullptr, &kNow) > 0) {
      }
    }
    pthread_sigmask(SIG_SETMASK, &former_, nullptr);
    errno = err;
  }
  NoSigPipe(const NoSigPipe&) = delete;
  NoSigPipe& operator=(const NoSigPipe&) = delete;

 private:
  sigset_t pipe_, former_;
  bool wasPending_;
};

}  // namespace vexa::fs
