// The rows of one user for one tablet, which leave for its server as one request.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/linkedlist.h"
#include "fs/common/sparememory.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class ApiCommonPut;
class DbClntPutBuffer;
class PutFlusher;
class PutSender;
class TablePutsImpl;
struct ARow;
struct OndrelFeed;  // putturns.h

// What the buffers need to know of a row; asked for once, and without a lock.
struct BufferedRow {
  BufferedRow(ApiCommonPut* row, uint32_t uid);

  ApiCommonPut* put;
  StringRef key;             // lent by the put
  uint64_t keyHash;          // of user and key
  ARow* encoded;             // null: it still has to be
  bool hasCallback;          // which tells its caller what became of it; others have to wait
  bool isRegular;            // not part of a stream's compaction
  bool isObject;             // of the object store
  bool makesVersionId;       // the server does, whenever it gets the row
  bool joinsFormer = false;  // they reach the servers together or not at all
  uint32_t part = 0;         // which call put it; 0: one that won't ask what became of it
  int err = 0;               // what did
};

// Somebody who waits for buffers; on his stack.
struct DbClntPutBufferWaiter {
  const bool forCallbacks;  // those of their rows, too
  int count = 0;            // buffers
  CondVar cv = {};
};

// Where it is, and who may touch it:
//   kFilling  in its table's map, and takes rows
//   kLeft     takes none: waits for its turn and for a flusher, who sends it, or hands it to a
//             worker when there has to be a pause. The rows are theirs from then on
//   kArrived  the servers have answered, and only callbacks still run
//   kDone     nobody but batches has it
// All but the rows is guarded by the table's lock, or never changes once it is in the map.
class DbClntPutBuffer final : public WriteBuffer {
 public:
  enum State : uint8_t { kFilling, kLeft, kArrived, kDone };

  // Without `flusher` nobody counts it.
  DbClntPutBuffer(uint32_t uid, PutFlusher* flusher);
  ~DbClntPutBuffer() override;

  // Whether it has to leave before rows of this size can be added.
  bool shouldFlush(size_t needed) const;
  // A server refuses a whole request for one object, so each has its own.
  bool isForObject() const { return !rows.empty() && rows.front().isObject; }
  // `size`: of all of them. `part`: from NewPart, or 0.
  void AddRows(std::span<const BufferedRow> added, size_t size, uint32_t part = 0);
  // For the rows of a call that will ask what became of them.
  uint32_t NewPart();
  // The first error among the rows that count.
  template <typename Counts>
  int FirstError(Counts counts) const {
    if (!flushError) return 0;
    for (const BufferedRow& row : rows) {
      if (row.err && counts(row)) return row.err;
    }
    return 0;
  }
  bool InRange(const StringRef& key) const;
  bool HasStream(uint64_t streamId) const;

  int FlushWrite(JniEnvSlot env) override;
  void Free(JniEnvSlot env) override;

  const uint32_t uid;
  IdentityRef user;
  std::unique_ptr<CredentialsMsg> creds;
  TabletRef tablet;              // where the rows belong, as far as is known
  std::string startKey, endKey;  // may be less than the tablet's
  bool isJson = false;
  bool isOndrel = false;  // its rows are a stream's messages
  int64_t ctimeMs = 0;
  TablePutsImpl* puts = nullptr;
  InodeRef inode;

  std::vector<BufferedRow, SpareAllocator<BufferedRow>> rows;
  std::unique_ptr<PutSender> sender;
  GlobalDispatchWA afterPause;

  State state = kFilling;
  bool hasLargeRow = false;
  bool hasRegularPuts = false;
  size_t bytesUsed = 0;
  std::vector<uint64_t> streams;          // of rows that came encoded
  std::vector<bool> isWatched = {false};  // for each part, whether its caller still asks
  int flushError = 0;                     // the first one
  std::vector<DbClntPutBufferWaiter*> waiters;
  std::shared_ptr<DbClntPutBuffer> self;     // until it is done
  std::shared_ptr<DbClntPutBuffer> inQueue;  // while the write queue has it
  ListLink<DbClntPutBuffer> link;            // the table's buffers of one state
  ListLink<DbClntPutBuffer> sizeLink;        // those that are filling, of about one size

  // Of PutTurns.
  bool hasTurn = false;
  int numOlder = 0;                       // buffers that have to arrive before
  std::vector<DbClntPutBuffer*> younger;  // those that wait for this one
  OndrelFeed* feed = nullptr;
  ListLink<DbClntPutBuffer> feedLink;

 private:
  PutFlusher* const flusher_;
};

}  // namespace vexa::fs
