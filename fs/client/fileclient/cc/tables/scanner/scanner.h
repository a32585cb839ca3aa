// Reads the rows of a key range of a table, in the order of their keys. It always has the next rows
// fetched before they are wanted, once a scan turns out to be a long one.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/tables/scanner/scanfetch.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class Scanner;

// They refer to the scanner, and are good until its next call.
using ScannedRows = std::span<const FetchedRow>;

// The next rows of a scan, for callers who wait and for those who can't: see async/steps.h.
class ScanNext : public AsyncOp<ScanNext> {
 public:
  Scanner* scanner = nullptr;
  size_t most = 0;
  ScannedRows rows;

 private:
  friend AsyncOp;
  void Run(int);
  void Fetched(int err);
};

// A program can tell a running scan to go on at a later row. Any thread may call it.
class SkipAheadKey {
 public:
  void Set(const StringRef& key);
  std::string Get();  // empty: none
  // The first of the rows that the program wants, from `row` on. Once there is one, the key has
  // served.
  size_t FirstWanted(const std::vector<FetchedRow>& rows, size_t row);

 private:
  std::atomic<bool> isSet_{false};
  Mutex mtx_;  // innermost
  std::string key_ VEXA_GUARDED_BY(mtx_);
};

// Serves one caller at a time; only SetNextRowLocked may be called beside him. All that it asks
// servers for is asked as the user who opened it. Close it before it goes, or let the destructor
// wait.
class Scanner {
 public:
  Scanner(Inode* table, const ScanArgs& args);
  ~Scanner() { Close(); }
  Scanner(const Scanner&) = delete;
  Scanner& operator=(const Scanner&) = delete;

  // At least one row and at most so many; none at the end of the range. 0 or an error, which comes
  // once all rows before it have been read. ScanNext is the form for callers who can't wait.
  int Next(size_t most, ScannedRows* rows);

  // Waits for what is under way. There are no rows afterwards.
  void Close();
  void CloseAsync(DispatchCallback cb, void* arg);

  // The next rows are those from this key on, if it lies ahead.
  void SetNextRowLocked(const StringRef& key) { skipAhead_.Set(key); }
  // For one that takes the place of another.
  void SkipLike(Scanner& other) { skipAhead_.Set(other.skipAhead_.Get()); }

  size_t MemoryUsage();
  VexClient& client() { return *client_; }

  // ---- For streams consumers (scanner-streams.cc). They fetch when it suits them, by the scan
  // itself or together with those of other partitions, while another thread reads the rows.

  struct Ahead {
    ScanRequest request;       // for the rows that follow
    size_t expectedSize = 0;   // of the next reply: that of the last one
    int emptyScans = 0;        // replies without rows since the last one that had some
    int error = 0;             // of the last fetch
    bool needsRefill = false;  // there is room for more
  };
  // No fetch may be under way.
  Ahead LookAhead();
  void setFetchererr(int err);

  // Both return what the new rows take, 0 without any. Errors show in LookAhead, and with the rows.
  size_t FetchData();
  // `payload`: the rows' bytes, in the buffer's arena, as long as the reply tells.
  size_t UpdateScanAheadBuffer(const ScanResponse& reply, ScanBufferRef buffer,
                               const iovec& payload);

  // The next row, and the same one again until Advance. Null when none has been fetched. Never
  // waits for a fetch. Buffers whose rows have all been read go to `retired`. Returns the error of
  // the last fetch whenever it has looked for further rows.
  int GetRowFromBuffer(const FetchedRow** row, std::vector<ScanBufferRef>* retired);
  // A further fetch would be of use.
  bool HasRoom();
  void Advance() { ++nextRow_; }

 private:
  friend ScanNext;

  class CloseOp : public AsyncOp<CloseOp> {
   public:
    Scanner* scanner = nullptr;

   private:
    friend AsyncOp;
    void Run(int);
  };

  bool TakeRows(size_t most, ScannedRows* rows);
  // Makes the next buffer the current one.
  bool TakeBuffer() VEXA_REQUIRES(mtx_);
  void ReadAhead(bool mayWait);
  // Whether another fetch is to follow.
  bool HasReadAhead(int err);
  static void HasReadAhead(void* scanner, int err);
  void AwaitFetch() VEXA_REQUIRES(mtx_);
  size_t Fetched(int err);
  void FetchEnded(int err);
  void TakeFetched(int err) VEXA_REQUIRES(mtx_);
  bool NeedsRefill() const VEXA_REQUIRES(mtx_);

  VexClient* const client_;
  const IdentityRef user_;
  SkipAheadKey skipAhead_;
  const size_t mostBuffers_;  // fetched ahead
  ScanFetch fetch_;           // belongs to whoever has set isFetching_
  CloseOp close_;

  // The caller's.
  ScanBufferRef current_;
  size_t nextRow_ = 0;

  Mutex mtx_;
  std::deque<ScanBufferRef> fetched_ VEXA_GUARDED_BY(mtx_);
  bool isFetching_ VEXA_GUARDED_BY(mtx_) = false;
  // The caller waits for rows, from this key on.
  std::optional<std::string> awaited_ VEXA_GUARDED_BY(mtx_);
  bool isFinished_ VEXA_GUARDED_BY(mtx_) = false;  // nothing more will be fetched
  int fetchError_ VEXA_GUARDED_BY(mtx_) = 0;       // of the last fetch
  WaitList fetchEnded_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::fs
