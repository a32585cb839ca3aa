// What every asynchronous operation has in its work area: a record for diagnosis, and a link with
// which the scheduler and the worker pool queue its next step.
#pragma once

#include <cstdint>

namespace vexa::fs {

// The place where a function was called, as the default value of its last parameter.
struct CodeLine {
  const char* file;
  int line;

  static constexpr CodeLine Here(const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    return {file, line};
  }
};

// The first member of every work area: which step the operation reached last, and on what it
// waits. Reports of stuck operations read it while the operation runs on, so it is a hint.
struct WADebugInfo {
  uint32_t stackValid : 1 = 0;  // fileName and lineno are set
  uint32_t lockInfoValid : 1 = 0;
  uint32_t rpcBindingValid : 1 = 0;
  int lineno = 0;
  const char* fileName = nullptr;
  uint32_t cid = 0;
  void** lockOwner = nullptr;
  void* rpcBinding = nullptr;

  void Stamp(CodeLine at = CodeLine::Here()) {
    stackValid = 1;
    lockInfoValid = 0;
    rpcBindingValid = 0;
    lineno = at.line;
    fileName = at.file;
  }
};

// A step of an operation, or the completion that ends it; err is 0 or a positive errno.
using DispatchCallback = void (*)(void* arg, int err);

// A posted step. It is a member of the operation's work area, so posting never allocates and
// cannot fail. It has to stay valid, and must not be posted again, until its callback has
// started; the callback itself may free it or post it anew.
struct GlobalDispatchWA {
  WADebugInfo dbgInfo;       // where the step was posted
  WADebugInfo childDbgInfo;  // the same for an operation nested in this one; has to follow dbgInfo

  GlobalDispatchWA* next = nullptr;
  DispatchCallback cb = nullptr;
  void* arg = nullptr;
  int err = 0;
  uint16_t iid = 0;  // instance and queue of the poster, for debugging stuck operations
  uint16_t qid = 0;
  int64_t dueMs = 0;  // only for timers: when it is due (clk::MonoMs)
};

// A list of posted steps.
struct StepList {
  GlobalDispatchWA* head = nullptr;
  GlobalDispatchWA* tail = nullptr;

  bool Empty() const { return head == nullptr; }

  void Append(GlobalDispatchWA* first, GlobalDispatchWA* last) {
    last->next = nullptr;
    (head ? tail->next : head) = first;
    tail = last;
  }
  void Append(StepList* other) {
    if (other->Empty()) return;
    Append(other->head, other->tail);
    *other = {};
  }
  GlobalDispatchWA* PopFront() {
    GlobalDispatchWA* const step = head;
    head = step->next;
    return step;
  }

  // Keeps a list of timers sorted; timers that are due at the same time stay in the order of the
  // calls.
  void InsertByDue(GlobalDispatchWA* step) {
    // Most delays are equal, so the new timer usually comes last.
    if (Empty() || tail->dueMs <= step->dueMs) {
      Append(step, step);
      return;
    }
    GlobalDispatchWA** link = &head;
    while ((*link)->dueMs <= step->dueMs) link = &(*link)->next;
    step->next = *link;
    *link = step;
  }
  // A timer is due only when the clock is past its time. So its full delay has passed, however the
  // milliseconds were rounded.
  StepList TakeDue(int64_t nowMs) {
    StepList due;
    while (!Empty() && head->dueMs < nowMs) {
      GlobalDispatchWA* const step = PopFront();
      due.Append(step, step);
    }
    return due;
  }
};

}  // namespace vexa::fs
