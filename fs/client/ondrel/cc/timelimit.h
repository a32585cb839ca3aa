// Asks servers for callers who wait only for a limited time. On a hard mount the answer may take
// for ever.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/clock.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// Runs `ask` as a job and waits for its result. Returns nothing once the deadline has passed: the
// job then gives up soon, but until it does, it runs on without the caller, so it must own what it
// uses.
template <typename Ask, typename Answer = decltype(std::declval<Ask&>()())>
std::optional<Answer> AskUntil(int64_t deadlineMs, Ask ask) {
  struct State {
    Mutex mtx;
    CondVar answered;
    std::optional<Answer> answer VEXA_GUARDED_BY(mtx);
    std::atomic<bool> isOver{false};
  };
  if (clk::MonoMs() >= deadlineMs) return std::nullopt;
  const auto state = std::make_shared<State>();
  AsyncTaskExecutor::Run([state, ask = std::move(ask)]() mutable {
    const SoftTries soft(&state->isOver);
    Answer answer = ask();
    MutexLock lock(state->mtx);
    state->answer = std::move(answer);
    state->answered.NotifyAll();
  });
  MutexLock lock(state->mtx);
  while (!state->answer && state->answered.WaitUntil(state->mtx, deadlineMs)) {
  }
  state->isOver = true;
  return std::move(state->answer);
}

// A caller without any time still gets one try, which takes a second at most.
inline int64_t FirstDeadlineMs(int64_t timeoutMs) {
  return clk::MonoMsIn(timeoutMs > 0 ? timeoutMs : 1000);
}

}  // namespace vexa::fs
