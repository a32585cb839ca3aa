// The rows of one user for one tablet, which are sent to its server in one request.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/async/waitlist.h"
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

// What the buffers need to know about a row. Read from the put once, without a lock.
struct BufferedRow {
  BufferedRow(ApiCommonPut* row, uint32_t uid);

  ApiCommonPut* put;
  StringRef key;             // belongs to the put
  uint64_t keyHash;          // of user and key
  ARow* encoded;             // null: it isn't encoded yet
  bool hasCallback;          // reports the result to its caller; callers of others wait
  bool isRegular;            // not part of a stream's compaction
  bool isObject;             // a row for the object store
  bool makesVersionId;       // the server creates one each time it gets the row
  bool joinsFormer = false;  // sent together with the row before it, or not at all
  uint32_t part = 0;         // the call that put it; 0: one that won't ask for the result
  int err = 0;               // its result
};

// A thread or an operation that waits for buffers.
struct DbClntPutBufferWaiter {
  const bool forCallbacks;  // also waits for the callbacks of their rows
  int count = 0;            // how many buffers it waits for
  WaitList wakeup = {};     // guarded by the table's lock
};

// The state of a buffer, and who may use it:
//   kFilling  in its table's map; takes rows
//   kLeft     takes no more rows. Waits for its turn and for a flusher, which sends it, perhaps
//             after pauses. From here on, only flushers use the rows
//   kArrived  the servers have answered, and only callbacks are still running
//   kDone     only batches still use it
// Everything except the rows is guarded by the table's lock, or doesn't change any more once the
// buffer is in the map.
class DbClntPutBuffer final : public WriteBuffer {
 public:
  enum State : uint8_t { kFilling, kLeft, kArrived, kDone };

  // `flusher` counts the buffer; may be null.
  DbClntPutBuffer(uint32_t uid, PutFlusher* flusher);
  ~DbClntPutBuffer() override;

  // Whether the buffer must be sent before rows of this size can be added.
  bool shouldFlush(size_t needed) const;
  // A server refuses a whole request because of one object, so each object has its own buffer.
  bool isForObject() const { return !rows.empty() && rows.front().isObject; }
  // `size`: of all these rows. `part`: from NewPart, or 0.
  void AddRows(std::span<const BufferedRow> added, size_t size, uint32_t part = 0);
  // For the rows of a call that will ask for their result.
  uint32_t NewPart();
  // The first error of the rows for which `counts` is true.
  template <typename Counts>
  int FirstError(Counts counts) const {
    if (!flushError) return 0;
    for (const BufferedRow& row : rows) {
      if (row.err && counts(row)) return row.err;
    }
    return 0;
  }
  bool InRange(const StringRef& key) const;
  // Whether it may have rows from `start` up to before `end`; an empty key is no limit.
  bool Overlaps(const StringRef& start, const StringRef& end) const;
  bool HasStream(uint64_t streamId) const;

  Target ChooseTarget() override;
  int FlushWrite(JniEnvSlot env) override;
  void Free(JniEnvSlot env) override;

  const uint32_t uid;
  IdentityRef user;
  std::unique_ptr<CredentialsMsg> creds;
  TabletRef tablet;              // where the rows belong, as far as known
  std::string startKey, endKey;  // may be a smaller range than the tablet's
  bool isJson = false;
  bool isOndrel = false;  // its rows are a stream's messages
  int64_t ctimeMs = 0;
  TablePutsImpl* puts = nullptr;
  InodeRef inode;

  std::vector<BufferedRow, SpareAllocator<BufferedRow>> rows;
  std::unique_ptr<PutSender> sender;
  int64_t pauseMs = 0;  // see PutSender::Run

  State state = kFilling;
  uint64_t leftAs = 0;  // counts the table's buffers in the order in which they left
  bool hasLargeRow = false;
  bool hasRegularPuts = false;
  size_t bytesUsed = 0;
  std::vector<uint64_t> streams;          // those of rows that came encoded
  std::vector<bool> isWatched = {false};  // for each part, whether its caller will still ask
  int flushError = 0;                     // the first error of a row
  bool hasLostRows = false;               // not refused, although their callers get EINVAL
  std::vector<DbClntPutBufferWaiter*> waiters;
  std::shared_ptr<DbClntPutBuffer> self;     // kept until it is done
  std::shared_ptr<DbClntPutBuffer> inQueue;  // while the write queue has it
  ListLink<DbClntPutBuffer> link;            // links the table's buffers in the same state
  ListLink<DbClntPutBuffer> sizeLink;        // links filling buffers of similar size

  // For PutTurns.
  bool hasTurn = false;
  int numOlder = 0;                       // how many buffers must arrive before it
  std::vector<DbClntPutBuffer*> younger;  // the buffers that wait for this one
  OndrelFeed* feed = nullptr;
  ListLink<DbClntPutBuffer> feedLink;

 private:
  PutFlusher* const flusher_;
};

}  // namespace vexa::fs
