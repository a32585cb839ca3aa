/*
 * Keeps 64 chains of asynchronous creations going. Each chain takes the next number from a shared
 * counter, and its callback starts the following file; a failed one only lowers the result. A
 * chain that finds no number left counts itself as ended, and the caller waits for all 64.
 */
#include "tests/support/manyfiles.h"

#include <atomic>
#include <deque>
#include <string>

#include "fs/client/fileclient/cc/names/create.h"
#include "fs/common/mutex.h"

namespace vexa::test {
namespace {

constexpr int kAtATime = 64;

struct Work {
  fs::VexClient& client;
  const fs::Fid dir;
  const int count;
  std::atomic<int> started{0};
  std::atomic<int> made{0};
  fs::Mutex mtx{};
  fs::CondVar ended{};
  int numEnded VEXA_GUARDED_BY(mtx) = 0;
};

struct Maker {
  explicit Maker(Work& w) : work(w), op(w.dir, "") {}

  void Next() {
    const int i = work.started++;
    if (i < work.count) {
      op.name = "entry" + std::to_string(i);
      op.Start(work.client, &Made, this);
      return;
    }
    // Notifies under the lock, since the caller destroys all this after the last chain.
    fs::MutexLock lock(work.mtx);
    ++work.numEnded;
    work.ended.NotifyAll();
  }
  static void Made(void* arg, int err) {
    auto* const maker = static_cast<Maker*>(arg);
    if (err == 0) ++maker->work.made;
    maker->Next();
  }

  Work& work;
  fs::CreateOp op;
};

}  // namespace

int MakeFiles(fs::VexClient& client, const fs::Fid& dir, int count) {
  Work work{client, dir, count};
  // A deque doesn't move its elements when it grows, and running operations hold their addresses.
  std::deque<Maker> makers;
  for (int i = 0; i < kAtATime; ++i) makers.emplace_back(work).Next();
  fs::MutexLock lock(work.mtx);
  while (work.numEnded < kAtATime) work.ended.Wait(work.mtx);
  return work.made;
}

}  // namespace vexa::test
