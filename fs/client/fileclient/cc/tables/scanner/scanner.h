// Reads the rows of a key range of a table, in the order of their keys. In long scans, the next
// rows are fetched before the caller needs them.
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

// They refer to the scanner, and are valid until its next call.
using ScannedRows = std::span<const FetchedRow>;

// The next rows of a scan, for blocking and asynchronous calls: see async/steps.h.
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

// Lets a program skip rows in a running scan. Any thread may call it.
class SkipAheadKey {
 public:
  void Set(const StringRef& key);
  std::string Get();  // empty: none
  // The index of the first row, from `row` on, that the program wants. Once there is one, the key
  // is used up.
  size_t SkipToWanted(const std::vector<FetchedRow>& rows, size_t row);

 private:
  std::atomic<bool> isSet_{false};
  Mutex mtx_;  // innermost
  std::string key_ VEXA_GUARDED_BY(mtx_);
};

// Serves one caller at a time; only SetNextRowLocked may be called by other threads. Asks servers
// as the user who opened it. Close it before it is destroyed, otherwise the destructor waits.
class Scanner {
 public:
  Scanner(Inode* table, const ScanArgs& args);
  ~Scanner() { Close(); }
  Scanner(const Scanner&) = delete;
  Scanner& operator=(const Scanner&) = delete;

  // Returns between one and `most` rows, or none at the end of the range. 0 or an error, which is
  // returned after all rows before it have been read. Callers that can't wait use ScanNext.
  int Next(size_t most, ScannedRows* rows);

  // Waits for running fetches. Afterwards there are no rows.
  void Close();
  void CloseAsync(DispatchCallback cb, void* arg);

  // Continues at this key, unless the scan is already past it. The caller needs no lock.
  void SetNextRowLocked(const StringRef& key) { skipAhead_.Set(key); }
  // For a scanner that replaces another one.
  void SkipLike(Scanner& other) { skipAhead_.Set(other.skipAhead_.Get()); }

  size_t MemoryUsage();
  VexClient& client() { return *client_; }

  // ---- For streams consumers (scanner-streams.cc). They decide when to fetch, either with this
  // scan alone or together with those of other partitions, while another thread reads the rows.

  struct Ahead {
    ScanRequest request;        // for the next rows
    size_t expectedSize = 0;    // of the next reply: the size of the last one
    Found found = Found::kEnd;  // by the last fetch, unless it failed
    int emptyScans = 0;         // replies without rows since the last one that had some
    int error = 0;              // from the last fetch
    ServerIdx server = 0;       // that answered the last FetchData; 0: none has
    bool needsRefill = false;   // there is room for more
  };
  // Call it only while no fetch is running.
  Ahead LookAhead();
  void setFetchererr(int err);

  // Both return how much memory the new rows take, or 0 if there are none. Errors are returned by
  // LookAhead, and with the rows.
  size_t FetchData();
  // `payload`: the rows' bytes, in the buffer's arena. Their length must be the one in the reply.
  size_t UpdateScanAheadBuffer(const ScanResponse& reply, ScanBufferRef buffer,
                               const iovec& payload);

  // The next row; returns the same one until Advance is called. Null when no more have been
  // fetched. Never waits for a fetch. Buffers whose rows have all been read are moved to `retired`.
  // Returns the error of the last fetch whenever it had to look for more rows.
  int GetRowFromBuffer(const FetchedRow** row, std::vector<ScanBufferRef>* retired);
  // Whether another fetch would be useful.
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
  // Returns whether to start another fetch.
  bool TakeReadAhead(int err);
  static void TakeReadAhead(void* scanner, int err);
  void AwaitFetch() VEXA_REQUIRES(mtx_);
  size_t Fetched(int err);
  void FetchEnded(int err);
  void TakeFetched(int err) VEXA_REQUIRES(mtx_);
  bool NeedsRefill() const VEXA_REQUIRES(mtx_);

  VexClient* const client_;
  const IdentityRef user_;
  SkipAheadKey skipAhead_;
  const size_t mostBuffers_;  // how many may be fetched ahead
  ScanFetch fetch_;           // belongs to whoever has set isFetching_
  CloseOp close_;

  // Used only by the caller.
  ScanBufferRef current_;
  size_t nextRow_ = 0;

  Mutex mtx_;
  std::deque<ScanBufferRef> fetched_ VEXA_GUARDED_BY(mtx_);
  bool isFetching_ VEXA_GUARDED_BY(mtx_) = false;
  // Set while the caller waits for rows, to the first key that it wants.
  std::optional<std::string> awaited_ VEXA_GUARDED_BY(mtx_);
  bool isFinished_ VEXA_GUARDED_BY(mtx_) = false;  // nothing more will be fetched
  int fetchError_ VEXA_GUARDED_BY(mtx_) = 0;       // of the last fetch
  WaitList fetchEnded_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::fs
