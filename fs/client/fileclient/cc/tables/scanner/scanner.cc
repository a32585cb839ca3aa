/*
 * Runs a scan as a series of fetches whose buffers queue up in fetched_, while the caller reads
 * rows from current_ without a lock. Next serves rows at hand; otherwise ScanNext takes the next
 * buffer, waits for a running fetch or starts one itself. Whoever starts a fetch first sets
 * isFetching_ under mtx_, and it is cleared only when the results are in the queue. Taking a
 * buffer may start a read-ahead, which goes on by itself while the caller is waiting. Closing ends
 * that chain, waits for the running fetch and then drops the rows.
 */
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"

#include <algorithm>
#include <utility>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/servers/backoff.h"

namespace vexa::fs {

// A follower may queue up to eight buffers, other scans one. The buffer being read doesn't count.
Scanner::Scanner(Inode* table, const ScanArgs& args)
    : client_(table->client()),
      user_(ThreadUser()),
      mostBuffers_(args.follower ? 8 : 1),
      fetch_(table, args) {}

// ---- The skip-ahead key

void SkipAheadKey::Set(const StringRef& key) {
  MutexLock lock(mtx_);
  key_ = key.view();
  isSet_.store(true, std::memory_order_release);
}

std::string SkipAheadKey::Get() {
  if (!isSet_.load(std::memory_order_acquire)) return {};
  MutexLock lock(mtx_);
  return key_;
}

size_t SkipAheadKey::SkipToWanted(const std::vector<FetchedRow>& rows, size_t row) {
  // Without a key, which is checked for each batch of rows, no lock is taken.
  if (!isSet_.load(std::memory_order_acquire)) return row;
  MutexLock lock(mtx_);
  while (row < rows.size() && StringRef(rows[row].data, rows[row].keyLength).lt(key_)) ++row;
  // The key stays set when the whole buffer lies before it, and is applied to the next one. With
  // rows a, c, f and key d, the result is 2 and the key is used up; with key x it is 3 and the key
  // remains.
  if (row < rows.size()) isSet_.store(false, std::memory_order_relaxed);
  return row;
}

// ---- Rows for the caller

bool Scanner::TakeRows(size_t most, ScannedRows* rows) {
  *rows = {};
  if (most == 0) return true;
  if (!current_) return false;
  const std::vector<FetchedRow>& all = current_->rows();
  nextRow_ = skipAhead_.SkipToWanted(all, nextRow_);
  // Also reached when the key skipped all remaining rows; the caller then goes on to the next
  // buffer.
  if (nextRow_ == all.size()) return false;
  *rows = ScannedRows(all).subspan(nextRow_, std::min(most, all.size() - nextRow_));
  nextRow_ += rows->size();
  return true;
}

int Scanner::Next(size_t most, ScannedRows* rows) {
  if (TakeRows(most, rows)) return 0;
  ScanNext next;
  next.scanner = this;
  next.most = most;
  const int err = next.Wait(*client_);
  *rows = next.rows;
  return err;
}

void ScanNext::Run(int) {
  Scanner& s = *scanner;
  while (!s.TakeRows(most, &rows)) {
    // The spans handed out earlier end here, as their buffer is let go before another one is
    // taken.
    s.current_.reset();
    MutexLock lock(s.mtx_);
    if (s.TakeBuffer()) {
      lock.Unlock();
      // Called without the lock, which it takes itself. Taking the buffer has just made room in
      // the queue.
      s.ReadAhead(waits());
      continue;
    }
    if (s.isFetching_) {
      // Tells TakeReadAhead that somebody is waiting, so that it starts another fetch from this
      // key on. After the wait, Run looks at everything again.
      s.awaited_ = s.skipAhead_.Get();
      return DoWaitIn<&ScanNext::Run>(&s.fetchEnded_, s.mtx_);
    }
    // Reached only with an empty queue, so an error comes after the rows that were fetched before
    // it.
    if (s.isFinished_) {
      const int err = s.fetchError_;
      lock.Unlock();
      return Complete(err);
    }
    s.isFetching_ = true;
    lock.Unlock();
    s.fetch_.skipTo = s.skipAhead_.Get();
    const ActAs user(s.user_);
    return Do<&ScanNext::Fetched>(&s.fetch_);
  }
  Complete(0);
}

void ScanNext::Fetched(int err) {
  scanner->FetchEnded(err);
  Run(0);
}

// ---- Buffers

bool Scanner::TakeBuffer() {
  if (fetched_.empty()) return false;
  current_ = std::move(fetched_.front());
  fetched_.pop_front();
  nextRow_ = 0;
  return true;
}

bool Scanner::NeedsRefill() const {
  constexpr size_t kEnough = 64 << 10;
  size_t bytes = 0;
  for (const ScanBufferRef& buffer : fetched_) bytes += buffer->size();
  // Both limits count. With eight buffers allowed, three of 20 KiB leave room for another fetch,
  // but four make 80 KiB and don't.
  return fetched_.size() < mostBuffers_ && bytes < kEnough;
}

void Scanner::FetchEnded(int err) {
  MutexLock lock(mtx_);
  // Queueing the rows and clearing the flag happen under one lock, so nobody can see the fetch
  // ended without its rows.
  TakeFetched(err);
  isFetching_ = false;
}

void Scanner::TakeFetched(int err) {
  if (fetch_.buffer) fetched_.push_back(std::move(fetch_.buffer));
  fetchError_ = err;
  isFinished_ |= fetch_.isFinished();
  fetchEnded_.WakeAll();
}

// Fetches the next reply while the caller reads this one. Short scans don't need that.
void Scanner::ReadAhead(bool mayWait) {
  constexpr int kShortScan = 3;  // fetches
  if (g_WriteQueue.IsFull()) return;
  if (!mayWait && clientInitParams->scanDisableBackgroundFetch) return;
  {
    MutexLock lock(mtx_);
    // The order matters: fetch_ may be asked for its count only after isFetching_ was found clear.
    if (isFetching_ || isFinished_ || !NeedsRefill() || fetch_.count() <= kShortScan) return;
    isFetching_ = true;
  }
  const ActAs user(user_);
  if (mayWait) {
    AsyncTaskExecutor::Run([this, patience = SoftTries::Current()] {
      const SoftTries soft(patience);
      const RunsCallbacks here;  // one of them may wait for this thread
      // Each round queues one reply, and another follows only if the caller was waiting for it.
      while (TakeReadAhead(fetch_.Wait(*client_))) {
      }
    });
  } else {
    fetch_.Start(*client_, &TakeReadAhead, this);
  }
}

// A waiting caller will take the rows at once. So the next fetch is started even before it wakes
// up.
bool Scanner::TakeReadAhead(int err) {
  MutexLock lock(mtx_);
  TakeFetched(err);
  // The flag stays set between the two fetches. Otherwise the caller who was just woken could
  // start one of his own on the same fetch_.
  isFetching_ = awaited_ && !isFinished_;
  if (isFetching_) fetch_.skipTo = *std::move(awaited_);
  awaited_.reset();
  return isFetching_;
}

void Scanner::TakeReadAhead(void* scanner, int err) {
  auto* const self = static_cast<Scanner*>(scanner);
  // After false this thread no longer owns the fetch, and Close may already have let the scanner
  // go, so nothing of it is touched.
  if (!self->TakeReadAhead(err)) return;
  const ActAs user(self->user_);
  self->fetch_.Start(*self->client_, &TakeReadAhead, self);
}

size_t Scanner::MemoryUsage() {
  size_t bytes = current_ ? current_->MemoryUsage() : 0;
  MutexLock lock(mtx_);
  for (const ScanBufferRef& buffer : fetched_) bytes += buffer->MemoryUsage();
  return bytes;
}

// ---- The end

void Scanner::Close() {
  CloseOp close;
  close.scanner = this;
  close.Wait(*client_);
}

void Scanner::CloseAsync(DispatchCallback cb, void* arg) {
  // The operation is a member because it outlasts this call; the scanner must stay until the
  // callback.
  close_.scanner = this;
  close_.Start(*client_, cb, arg);
}

void Scanner::CloseOp::Run(int) {
  Scanner& s = *scanner;
  std::deque<ScanBufferRef> gone;
  s.fetch_.Stop();
  {
    MutexLock lock(s.mtx_);
    // Set before the wait, so that a read-ahead that ends now doesn't start another fetch. Run
    // starts over after the wait, and repeating these steps does no harm.
    s.isFinished_ = true;
    if (s.isFetching_) return DoWaitIn<&CloseOp::Run>(&s.fetchEnded_, s.mtx_);
    s.fetchError_ = 0;
    // Swapped out, so that the buffers are freed after the lock is released.
    gone.swap(s.fetched_);
  }
  s.current_.reset();
  Complete(0);
}

}  // namespace vexa::fs
