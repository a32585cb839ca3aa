// What a scanner does for streams consumers.

#include <utility>

#include "fs/client/fileclient/cc/tables/scanner/scanner.h"

namespace vexa::fs {

// The queue and the error are read under one lock, so they belong to the same moment. What comes
// from fetch_ isn't guarded by mtx_, hence the demand that no fetch is running.
Scanner::Ahead Scanner::LookAhead() {
  MutexLock lock(mtx_);
  return {.request = fetch_.request(),
          .expectedSize = fetch_.expectedSize(),
          .found = fetch_.found(),
          .emptyScans = fetch_.emptyScans(),
          .error = fetchError_,
          .server = fetch_.server(),
          .needsRefill = NeedsRefill()};
}

void Scanner::setFetchererr(int err) {
  MutexLock lock(mtx_);
  fetchError_ = err;
}

bool Scanner::HasRoom() {
  MutexLock lock(mtx_);
  return !isFetching_ && NeedsRefill();
}

void Scanner::AwaitFetch() {
  while (isFetching_) fetchEnded_.Wait(mtx_);
}

size_t Scanner::FetchData() {
  {
    MutexLock lock(mtx_);
    AwaitFetch();
    // Checked after the wait, because the fetch that has just ended may have filled the queue or
    // finished the scan.
    if (isFinished_ || !NeedsRefill()) return 0;
    isFetching_ = true;
  }
  const ActAs user(user_);
  return Fetched(fetch_.Wait(*client_));
}

size_t Scanner::UpdateScanAheadBuffer(const ScanResponse& reply, ScanBufferRef buffer,
                                      const iovec& payload) {
  {
    MutexLock lock(mtx_);
    AwaitFetch();
    isFetching_ = true;
  }
  return Fetched(fetch_.TakeReply(reply, std::move(buffer), payload));
}

size_t Scanner::Fetched(int err) {
  // Measured first, since FetchEnded moves the buffer into the queue, where the reading thread may
  // take it at once.
  const size_t added = fetch_.buffer ? fetch_.buffer->MemoryUsage() : 0;
  FetchEnded(err);
  return added;
}

int Scanner::GetRowFromBuffer(const FetchedRow** row, std::vector<ScanBufferRef>* retired) {
  int err = 0;
  if (!current_ || nextRow_ == current_->rows().size()) {
    if (current_) retired->push_back(std::move(current_));
    MutexLock lock(mtx_);
    // This is the last fetch's error even if older buffers are still queued, so it can come
    // together with a row.
    err = fetchError_;
    TakeBuffer();
  }
  *row = current_ ? &current_->rows()[nextRow_] : nullptr;
  return err;
}

}  // namespace vexa::fs
