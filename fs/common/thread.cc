#include "fs/common/thread.h"

#include <pthread.h>
#include <signal.h>

#include <cstring>
#include <memory>
#include <utility>

namespace vexa::fs {
namespace {

struct Start {
  std::function<void()> body;
  char name[16];
};

void* Run(void* arg) {
  std::unique_ptr<Start> start(static_cast<Start*>(arg));
  pthread_setname_np(pthread_self(), start->name);
  start->body();
  return nullptr;
}

// Signals that a thread causes itself aren't blocked, for crash handlers and Java machines, and
// neither is the profiler's. Nor are those by which garbage collectors stop all threads that have
// run their program's code, as callbacks do. Their handlers block nearly all other signals, those
// of a program's timers hardly any.
sigset_t AsynchronousSignals() {
  sigset_t set;
  sigfillset(&set);
  for (int sig : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGABRT, SIGPROF}) {
    sigdelset(&set, sig);
  }
  const auto allowIfCollectors = [&set](int sig) {
    struct sigaction action;
    if (sigaction(sig, nullptr, &action) != 0) return;
    const bool isHandled = action.sa_handler != SIG_DFL && action.sa_handler != SIG_IGN;
    if (isHandled && sigismember(&action.sa_mask, SIGALRM) == 1) sigdelset(&set, sig);
  };
  allowIfCollectors(SIGPWR);
  allowIfCollectors(SIGXCPU);
  for (int sig = SIGRTMIN; sig <= SIGRTMAX; ++sig) allowIfCollectors(sig);
  return set;
}

}  // namespace

int StartThread(const char* name, std::function<void()> body) {
  auto start = std::make_unique<Start>(Start{std::move(body), {}});
  strncpy(start->name, name, sizeof start->name - 1);

  pthread_attr_t attr;
  if (const int err = pthread_attr_init(&attr)) return err;
  pthread_attr_setdetachstate(&attr, PTHREAD_CREATE_DETACHED);
  const sigset_t blocked = AsynchronousSignals();
  sigset_t before;
  pthread_sigmask(SIG_BLOCK, &blocked, &before);  // the new thread inherits the mask
  pthread_t thread;
  const int err = pthread_create(&thread, &attr, Run, start.get());
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  pthread_attr_destroy(&attr);
  if (err == 0) start.release();
  return err;
}

}  // namespace vexa::fs
