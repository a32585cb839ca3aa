// Fetches the next rows of a scan. Goes from tablet to tablet until one has rows, even if tablets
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
#include "fs/client/fileclient/cc/tables/scanner/followerplace.h"
#include "fs/client/fileclient/cc/tables/scanner/scanbuffer.h"
#include "fs/client/fileclient/cc/tables/scanner/scanrpc.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// What a scan reads. The scanner copies these, except for the follower.
struct ScanArgs {
  StringRef startKey = {};  // inclusive; empty: from the first row
  StringRef stopKey = {};   // exclusive, unless equal to the start key; empty: to the last row
  RowConstraint constraint = {};
  const FilterMsg* filter = nullptr;
  int64_t rowsAtATime = 0;        // in each of the first replies; 0: as many as fit
  bool shouldFlush = false;       // include what the client itself has put before
  bool shouldDecompress = false;  // for a stream's documents
  bool isPrivilegedOp = false;

  // For a streams consumer.
  ScanFollower* follower = nullptr;  // must outlive the scanner
  uint64_t consumerId = 0;
};

// Runs one fetch at a time. The scanner reads the result before it starts the next one.
class ScanFetch : public AsyncOp<ScanFetch> {
 public:
  ScanFetch(Inode* table, const ScanArgs& args);

  // For the next fetch: skips the rows before this key. Set it only while somebody is waiting for
  // rows from there on, because the scan can't go back.
  std::string skipTo;

  // The result of the last fetch.
  ScanBufferRef buffer;                            // null: no rows
  bool isFinished() const { return isFinished_; }  // there are no more
  Found found() const { return found_; }           // for a follower

  int count() const { return count_; }
  int emptyScans() const { return emptyScans_; }         // consecutive replies without rows
  size_t expectedSize() const { return expectedSize_; }  // the size of the last reply
  // Where the scan continues, and what it reads. Streams ask for the rows of many scans at once.
  const ScanRequest& request() const { return request_; }
  ServerIdx server() const { return scan_.server(); }  // the one that answered last

  // For rows that were received in another way: treats them like those of a fetch. 0 or EPROTO.
  int TakeReply(const ScanResponse& reply, ScanBufferRef rows, const iovec& payload);

  // To be called when no more rows are needed. Any thread may call it.
  void Stop() { isStopped_.store(true, std::memory_order_relaxed); }

 private:
  friend AsyncOp;

  void Run(int);
  void LookUp(int err);
  void LookedUp(int err);
  void Ask();
  // Waits for the client's own puts, if the scan has to see any in this tablet. Then it returns
  // true, and the tablet is looked up again afterwards.
  bool AwaitPuts();
  void Answered(int err);
  void Confirm();
  void Confirmed(int err);
  void TakeAnswer();
  void TryAgain(const TabletVerdict& verdict);
  void Fail(int err);
  void ReachedEnd();
  void End();
  // Completes with `err`. If a reply said that the schema is old, gets a newer one first.
  void Finish(int err);
  void Refreshed(int);

  void PrepareRequest();
  // Sets the start key after a reply, except for a follower. EPROTO when that makes no progress.
  int MoveOn(const ScanResponse& reply);
  void Store(const ScanResponse& reply, const iovec& payload);
  // Decides whether the rows count, and sets the start key.
  void Follow(const ScanResponse& reply);
  // Whether the reply may tell of keys behind the tablet's end.
  bool PassesTablet() const;
  // Whether all messages of a stream's tablet are older than those wanted.
  bool IsTooOld(const TabletEntry& tablet) const;
  bool ReachesEnd(const std::string& key) const;

  const InodeRef table_;
  ScanFollower* const follower_;
  std::optional<FollowerPlace> place_;  // of the follower
  Found found_ = Found::kEnd;
  const bool shouldDecompress_;
  const bool isIndex_;
  bool shouldFlush_;
  uint64_t flush_ = 0;  // of the puts that the scan has to see; 0: all have arrived

  ScanRequest request_;
  ScanResponse response_;
  bool isFinished_ = false;
  int count_ = 0;
  int emptyScans_ = 0;
  size_t expectedSize_ = 64 << 10;
  std::atomic<bool> isStopped_{false};

  // For the present fetch.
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
  struct Confirmation {
    ScanRequest request;
    ScanResponse response;
    ScanOp scan;
  };
  std::optional<Confirmation> confirmation_;
};

}  // namespace vexa::fs
