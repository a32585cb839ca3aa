// Some batches of one partition on their way to its server.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/data/writequeue.h"
#include "fs/client/fileclient/cc/servers/tablet_moves.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/client/ondrel/cc/producer/recordbatch.h"
#include "fs/common/arena.h"
#include "fs/common/linkedlist.h"

namespace vexa::fs {

class OndrelSendBuffer;
class PutRequest;
class PutResponse;

// ---- A rule without I/O

// What a put's reply means for each of the batches in it. `sent` are their indexes in `results`;
// afterwards it has only those that must be sent again, because of `againStatus`. Returns 0, or
// EINVAL for a reply that doesn't fit, which tells nothing.
int JudgeStreamPut(const PutResponse& reply, bool hasServerTime, std::vector<uint32_t>* sent,
                   std::vector<BatchResult>* results, int* againStatus);

// ----

// Made by a send buffer, which lists it until its callbacks have run; then it deletes itself. One
// thread at a time works on it: a flusher, another one after each pause, and finally the job that
// runs the callbacks.
class OndrelFlushBuffer final : public WriteBuffer {
 public:
  // Owns the batches. With an error they fail instead of being sent.
  OndrelFlushBuffer(std::shared_ptr<OndrelSendBuffer> buffer, ProducerRecordBatch* batches,
                    int numBatches, uint64_t size, int err);
  ~OndrelFlushBuffer() override;

  Target ChooseTarget() override;
  int FlushWrite(JniEnvSlot env) override;
  void Free(JniEnvSlot env) override;

  const ProducerRecordBatch* batches() const { return batches_; }  // a chain
  uint64_t size() const { return size_; }

  ListLink<OndrelFlushBuffer> link;  // the send buffer's

 private:
  struct Row {
    StringRef value;
    int64_t timestamp = -1;  // if the row has one
  };

  // Sends what is left. Returns the pause after which the buffer has to be queued again, or kDone.
  static constexpr int64_t kDone = -1;
  int64_t Send();
  int OpenStream();
  int Prepare();
  int Encode(const ProducerRecordBatch& batch, OndrelTimestampType type, uint32_t compression,
             Row* row);
  int64_t SendRows();
  void FillRequest(PutRequest* request, std::vector<iovec>* iov);
  int64_t PauseFor(const TabletVerdict& verdict);
  std::string MakeKey() const;
  void FailRest(int err);
  void RunCallbacks();
  void DoCallbacks();

  const std::shared_ptr<OndrelSendBuffer> buffer_;
  ProducerRecordBatch* const batches_;
  const uint64_t size_;
  std::vector<BatchResult> results_;  // one for each batch
  std::vector<uint32_t> unsent_;      // as indexes of batches
  int err_;                           // the first error

  Arena arena_{ArenaDbg::TagOndrel};
  std::vector<Row> rows_;
  bool hasServerTime_ = false;
  int32_t family_ = 0;
  OndrelStreamRef stream_;

  std::string key_;   // of the next request
  TabletRef tablet_;  // null: it has to be looked up
  TabletTries tries_;
  TabletVerdict why_;  // why the last tablet was dropped
  Fid staleTablet_;
  int64_t pauseMs_ = kDone;
};

}  // namespace vexa::fs
