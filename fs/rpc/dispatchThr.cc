#include "fs/rpc/dispatchThr.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <climits>

#include "fs/common/clock.h"

namespace vexa::fs {
namespace {

// The kernel compares 32 bits. Steps are aligned, so the low half of a pointer to one never
// equals kAsleep.
static_assert(std::endian::native == std::endian::little);

void FutexWait(std::atomic<uintptr_t>* word, uint32_t expected, int64_t ms) {
  const timespec limit = {static_cast<time_t>(ms / 1000), static_cast<long>(ms % 1000 * 1000000)};
  syscall(SYS_futex, word, FUTEX_WAIT_PRIVATE, expected, ms < 0 ? nullptr : &limit, nullptr, 0);
}

// Pauses between checks of an inbox, because each check slows down the threads that post there.
void Pause() {
  for (int i = 0; i < 8; ++i) {
#if defined(__x86_64__)
    __builtin_ia32_pause();
#elif defined(__aarch64__)
    asm volatile("isb");
#endif
  }
}

}  // namespace

bool DispatchThreaded::Push(GlobalDispatchWA* first, GlobalDispatchWA* last) {
  // Turn the chain round: in the inbox each step is linked to the one posted before it.
  last->next = nullptr;
  GlobalDispatchWA* const oldest = first;
  GlobalDispatchWA* newest = nullptr;
  while (first) {
    GlobalDispatchWA* const next = first->next;
    first->next = newest;
    newest = first;
    first = next;
  }
  uintptr_t before = inbox_.load(std::memory_order_relaxed);
  do {
    oldest->next = before == kAsleep ? nullptr : reinterpret_cast<GlobalDispatchWA*>(before);
  } while (!inbox_.compare_exchange_weak(before, reinterpret_cast<uintptr_t>(newest),
                                         std::memory_order_release, std::memory_order_relaxed));
  // From here on the steps may have run and be gone.
  return before == kAsleep;
}

void DispatchThreaded::WakeWorker() {
  syscall(SYS_futex, &inbox_, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
}

bool DispatchThreaded::Own(int32_t tid) {
  int32_t before = 0;
  return owner_.compare_exchange_strong(before, tid, std::memory_order_acquire) || before == tid;
}

int DispatchThreaded::MsTillTimer() const {
  if (timers_.Empty()) return -1;
  const int64_t left = timers_.head->dueMs + 1 - clk::MonoMs();
  return static_cast<int>(std::clamp<int64_t>(left, 1, INT_MAX));
}

void DispatchThreaded::TakeInbox() {
  if (inbox_.load(std::memory_order_relaxed) == 0) return;
  const uintptr_t taken = inbox_.exchange(0, std::memory_order_acquire);
  if (taken == kAsleep) return;
  StepList list;
  list.tail = reinterpret_cast<GlobalDispatchWA*>(taken);
  for (GlobalDispatchWA* step = list.tail; step;) {
    GlobalDispatchWA* const older = step->next;
    step->next = list.head;
    list.head = step;
    step = older;
  }
  ready_.Append(&list);
}

bool DispatchThreaded::RunPass() {
  TakeInbox();
  if (!timers_.Empty()) {
    StepList due = timers_.TakeDue(clk::MonoMs());
    ready_.Append(&due);
  }
  ready_.Append(&own_);
  for (int i = 0; i < kStepsPerPass && !ready_.Empty(); ++i) {
    GlobalDispatchWA* const step = ready_.PopFront();
    const uint32_t n = started_.load(std::memory_order_relaxed);
    history_[n % kHistory].store(step->cb, std::memory_order_relaxed);
    started_.store(n + 1, std::memory_order_relaxed);
    step->cb(step->arg, step->err);  // may free the step
  }
  return !ready_.Empty() || !own_.Empty() || inbox_.load(std::memory_order_relaxed) != 0;
}

bool DispatchThreaded::MarkAsleep() {
  if (!ready_.Empty() || !own_.Empty()) return false;
  uintptr_t empty = 0;
  return inbox_.compare_exchange_strong(empty, kAsleep, std::memory_order_relaxed);
}

void DispatchThreaded::Awake() {
  uintptr_t asleep = kAsleep;
  inbox_.compare_exchange_strong(asleep, 0, std::memory_order_relaxed);
}

// Waking a thread takes longer than most steps. So while posts follow each other closely, the queue
// polls for the next one for a moment before it sleeps.
void DispatchThreaded::Sleep() {
  constexpr int64_t kPollNs = 20'000;
  const int64_t start = clk::MonoNs();
  while (pollFirst_ && clk::MonoNs() - start < kPollNs) {
    Pause();
    if (inbox_.load(std::memory_order_relaxed) != 0) return;
  }
  if (!MarkAsleep()) return;
  while (inbox_.load(std::memory_order_relaxed) == kAsleep) {
    if (!timers_.Empty() && timers_.head->dueMs < clk::MonoMs()) break;
    FutexWait(&inbox_, kAsleep, clk::WaitSliceMs(MsTillTimer()));
  }
  Awake();
  pollFirst_ = clk::MonoNs() - start < 2 * kPollNs;
}

void DispatchThreaded::RunForever() {
  for (;;) {
    RunUntilIdle();
    Sleep();
  }
}

void DispatchThreaded::RunUntilIdle() {
  while (RunPass()) {
  }
}

int DispatchThreaded::History(DispatchCallback* out, int capacity) const {
  const uint32_t started = started_.load(std::memory_order_relaxed);
  int count = 0;
  for (uint32_t i = 0; i < kHistory && count < capacity; ++i) {
    // Unused slots are null, and come before the used ones.
    const DispatchCallback cb = history_[(started + i) % kHistory].load(std::memory_order_relaxed);
    if (cb) out[count++] = cb;
  }
  return count;
}

}  // namespace vexa::fs
