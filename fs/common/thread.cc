#include "fs/common/thread.h"

#include <pthread.h>
#include <signal.h>

#include <cstring>
#include <memory>
#include <utility>
#include <vector>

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

// Garbage collectors stop threads by one signal and let them go on by another one, which have
// different handlers. Both block nearly all other signals, which those of a program's timers may
// do, too, or the one that Go has for all signals. .NET has a single one, and only its handler of
// SIGSEGV blocks that.
std::vector<int> CollectorsSignals() {
  const auto blocks = [](const struct sigaction& action, int sig) {
    return sigismember(&action.sa_mask, sig) == 1;
  };
  struct sigaction fault = {};
  sigaction(SIGSEGV, nullptr, &fault);
  std::vector<int> candidates = {SIGPWR, SIGXCPU}, found;
  for (int sig = SIGRTMIN; sig <= SIGRTMAX; ++sig) candidates.push_back(sig);
  bool isSure = false;
  void (*other)(int) = nullptr;
  for (const int sig : candidates) {
    struct sigaction action = {};
    sigaction(sig, nullptr, &action);
    if (action.sa_handler == SIG_DFL || action.sa_handler == SIG_IGN) continue;
    const bool isDotNets = blocks(fault, sig) && !blocks(fault, SIGALRM);
    if (!isDotNets && !blocks(action, SIGALRM)) continue;
    isSure |= isDotNets || (other && action.sa_handler != other);
    other = action.sa_handler;
    found.push_back(sig);
  }
  return isSure ? found : std::vector<int>();
}

// Signals that a thread causes itself aren't blocked, for crash handlers and Java machines, and
// neither is the profiler's. Nor are those of garbage collectors, which stop all threads that have
// run their program's code, as callbacks do.
sigset_t AsynchronousSignals() {
  sigset_t set;
  sigfillset(&set);
  for (int sig : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGSYS, SIGABRT, SIGPROF}) {
    sigdelset(&set, sig);
  }
  for (const int sig : CollectorsSignals()) sigdelset(&set, sig);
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
