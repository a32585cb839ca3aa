// Gets the next rows of a scan: goes from tablet to tablet until one has some, wherever the tablets
// move meanwhile.
#pragma once

#include <atomic>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/tablet_moves.h"
#include "fs/client/fileclient/cc/tables/dbclient/lookup.h"
#include "fs/client/fileclient/cc/tables/dbclient/schema.h"
#include "fs/client/fileclient/cc/tables/scanner/scanbuffer.h"
#include "fs/client/fileclient/cc/tables/scanner/scanrpc.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// What a scan reads. The scanner copies what it needs.
struct ScanArgs {
  StringRef startKey = {};  // inclusive; empty: from the first row
  StringRef stopKey = {};   // exclusive, unless it is the start key; empty: to the last row
  RowConstraint constraint = {};
  const FilterMsg* filter = nullptr;
  int64_t rowsAtATime = 0;        // in a reply; 0: as many as fit
  bool shouldFlush = false;       // the client's buffered puts first
  bool shouldDecompress = false;  // a stream's documents
  bool isPrivilegedOp = false;

  // Of a streams consumer.
  ScanFollower* follower = nullptr;  // outlasts the scanner
  uint64_t consumerId = 0;
};

// One fetch at a time; between them the scanner looks at what came of the last one.
class ScanFetch : public AsyncOp<ScanFetch> {
 public:
  ScanFetch(Inode* table, const ScanArgs& args);

  // For the next fetch: it passes over the rows before this key. Set only while somebody waits for
  // rows from there on, for there is no way back.
  std::string skipTo;

  // What came of the last fetch.
  ScanBufferRef buffer;                            // null: no rows
  bool isFinished() const { return isFinished_; }  // there are no more

  int count() const { return count_; }
  int emptyScans() const { return emptyScans_; }  // replies without rows, one after the other
  size_t expectedSize() const { return expectedSize_; }  // that of the last reply
  // Where the scan goes on, and what it reads. Streams ask for the rows of many scans at once.
  const ScanRequest& request() const { return request_; }
  ServerIdx server() const { return scan_.server(); }  // that answered last

  // Rows that came in another way: takes them in as those of a fetch. 0 or EPROTO.
  int TakeReply(const ScanResponse& reply, ScanBufferRef rows, const iovec& payload);

  // Any thread: nobody wants further rows.
  void Stop() { isStopped_.store(true, std::memory_order_relaxed); }

 private:
  friend AsyncOp;

  void Run(int);
  int GetReady();
  void LookUp(int err);
  void LookedUp(int err);
  void Ask();
  void Answered(int err);
  void TryAgain(const TabletVerdict& verdict);
  void Fail(int err);
  void ReachedEnd();
  void End();
  // Completes with `err`, after getting a newer schema if a reply told of one.
  void Finish(int err);
  void Refreshed(int);

  void PrepareRequest();
  // The start key after a reply. EPROTO when it doesn't lead on.
  int MoveOn(const ScanResponse& reply);
  void Store(const ScanResponse& reply, const iovec& payload);
  // A stream's tablet whose messages are all older than what is wanted.
  bool IsTooOld(const TabletEntry& tablet) const;
  bool ReachesEnd(const std::string& key) const;

  const InodeRef table_;
  ScanFollower* const follower_;
  const bool shouldDecompress_;
  const bool isIndex_;
  bool shouldFlush_;

  ScanRequest request_;
  ScanResponse response_;
  bool isFinished_ = false;
  int count_ = 0;
  int emptyScans_ = 0;
  size_t expectedSize_ = 64 << 10;
  std::atomic<bool> isStopped_{false};

  // Of the present fetch.
  int64_t beganMs_ = 0;
  ScanBufferRef filling_;
  SchemaRef schema_;
  bool isSchemaOld_ = false;
  int result_ = 0;
  TabletRef tablet_;
  TabletTries tries_;
  TabletVerdict verdict_;  // why it is tried again
  std::optional<LookupTabletOp> lookup_;
  ScanOp scan_;
};

}  // namespace vexa::fs
