// Sending the rows of one put buffer.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/servers/tablet_moves.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/client/fileclient/cc/tables/puts/iovbuffer.h"
#include "fs/client/fileclient/cc/tables/puts/putbuffer.h"

namespace vexa::fs {

class MSIPutResponse;
class PutRequest;
class PutResponse;
class Table;

// ---- The rules, without I/O

// What a reply says of the rows that were sent.
struct PutReplyVerdict {
  int err = 0;        // the buffer fails with it
  int rowStatus = 0;  // ... because of a row with this one
  // Indexes into the buffer's rows.
  std::vector<uint32_t> again = {};  // they have to be sent again
  int againStatus = 0;               // ... because of this
  std::vector<uint32_t> moved = {};  // the same, but the tablet isn't theirs any more
};
// `rows` are sorted by key, `sent` are indexes of them, ascending. A row that goes again takes the
// later ones of its key along, or it would replace them; but none of which the server would make a
// second version.
PutReplyVerdict JudgePutReply(std::span<const BufferedRow> rows, std::span<const uint32_t> sent,
                              const PutResponse& reply);

// ----

// Part of a buffer that has left. One thread at a time.
class PutSender {
 public:
  explicit PutSender(DbClntPutBuffer* buffer);
  ~PutSender();

  // Goes on until all rows have arrived, or one has failed. Returns the pause after which it has to
  // be called again; 0 when it is done, with the result in `err`. Waits for servers.
  int64_t Run(int* err);

  // What the server made of a row; null when it said nothing.
  const MSIPutResponse* response(size_t row) const;
  bool schemaVersionOld() const { return schemaVersionOld_; }

 private:
  // Rows for one tablet, and so one request.
  struct BatchedPutOp {
    std::vector<uint32_t> rows = {};  // ascending
    TabletRef tablet = {};            // null: has to be found
    TabletTries tries = {};
    int64_t dueMs = 0;

    TabletVerdict why = {};  // the tablet has to be found
    Fid staleTablet = {};
  };

  int Prepare();
  int Route(BatchedPutOp* op);
  int Send(BatchedPutOp op);
  int TakeReply(const BatchedPutOp& op, const PutResponse& reply);
  // These rows of the operation go again after a pause, unless there is no use in it.
  int Again(const BatchedPutOp& op, std::vector<uint32_t> rows, const TabletVerdict& verdict);
  PutRequest* RequestFor(const BatchedPutOp& op, std::vector<iovec>* iov);
  void TraceFailure(const BatchedPutOp& op, const PutResponse& reply, int err);

  DbClntPutBuffer* const buffer_;
  Table& table_;
  const bool isHard_;
  const int64_t beganMs_;
  IovBuffer pages_;
  std::vector<size_t> offsets_;          // in the pages: of each row, then the end
  std::unique_ptr<PutRequest> allRows_;  // as they are described to servers
  std::unique_ptr<PutRequest> someRows_;
  std::deque<BatchedPutOp> ops_;
  std::vector<MSIPutResponse> responses_;  // empty unless servers make version ids
  bool schemaVersionOld_ = false;
};

}  // namespace vexa::fs
