// Sending the rows of one put buffer.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <span>
#include <string>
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
  struct Refused {
    uint32_t row;
    int status;
  };

  int err = 0;  // nothing is known of any row
  // Indexes into the buffer's rows. Those that are in no list have arrived.
  std::vector<Refused> refused = {};
  std::vector<uint32_t> behind = {};  // they have to be sent once more: see below
  std::vector<uint32_t> again = {};   // the same, but after a pause
  int againStatus = 0;                // ... because of this
  std::vector<uint32_t> moved = {};   // the same, but the tablet isn't theirs any more
};
// `rows` are sorted by key, `sent` are indexes of them, ascending. A row that goes again takes the
// later ones of its key along, or it would replace them; but none of which the server would make a
// second version.
//
// Nobody knows whether a server goes on behind a row that it refuses. Of those that follow, only
// a new version's id proves that the row is stored.
PutReplyVerdict JudgePutReply(std::span<const BufferedRow> rows, std::span<const uint32_t> sent,
                              const PutResponse& reply);

// ----

// Part of a buffer that has left. One thread at a time.
class PutSender {
 public:
  explicit PutSender(DbClntPutBuffer* buffer);
  ~PutSender();

  // Goes on until each row has arrived or failed, which it notes in the row. Returns the pause
  // after which it has to be called again; 0 when it is done. Waits for servers.
  int64_t Run();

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

  void Prepare();
  int Route(BatchedPutOp* op);
  void Send(BatchedPutOp op);
  void TakeReply(const BatchedPutOp& op, const PutResponse& reply);
  // These rows of the operation go again after a pause, unless there is no use in it.
  void Again(const BatchedPutOp& op, std::vector<uint32_t> rows, const TabletVerdict& verdict);
  void Fail(const std::vector<uint32_t>& rows, int err);
  PutRequest* RequestFor(const BatchedPutOp& op, std::vector<iovec>* iov);

  void TraceFailure(const BatchedPutOp& op, const PutResponse& reply, int err);
  // `first`: of so many rows that were refused together.
  void TraceRefusal(const BatchedPutOp& op, const PutResponse& reply,
                    const PutReplyVerdict::Refused& first, size_t count);
  std::string Why(const PutResponse& reply, int err);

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
  bool hasFailed_ = false;                 // some row has
  bool schemaVersionOld_ = false;
};

}  // namespace vexa::fs
