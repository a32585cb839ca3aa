// Sends the rows of one put buffer.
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

// What a reply says about the rows that were sent.
struct PutReplyVerdict {
  struct Refused {
    uint32_t row;
    int status;
  };

  int err = 0;  // if set, no row's result is known
  // Indexes into the buffer's rows. Rows that are in none of the lists have arrived.
  std::vector<Refused> refused = {};
  std::vector<uint32_t> behind = {};  // send again: see below
  std::vector<uint32_t> again = {};   // send again after a pause
  int againStatus = 0;                // the reason for the pause
  std::vector<uint32_t> moved = {};   // send again, to another tablet
};
// `rows` are sorted by key; `sent` are indexes of them, ascending. When a row is sent again, later
// rows with the same key must be sent again, too, because otherwise it would replace them.
// Exceptions are rows for which the server would create a second version.
//
// When a server refuses a row, it is unknown whether it has stored the rows after that. Only the id
// of a new version proves it.
PutReplyVerdict JudgePutReply(std::span<const BufferedRow> rows, std::span<const uint32_t> sent,
                              const PutResponse& reply);

// ----

// Sends the rows of a buffer that takes no more, and sends those again that a server refused for
// the moment, after pauses by servers/tablet_moves.h. When a server doesn't answer, the request
// itself is repeated, by servers/reply_policy.h. Only one thread at a time may use it.
class PutSender {
 public:
  explicit PutSender(DbClntPutBuffer* buffer);
  ~PutSender();

  // The container whose server Run is going to ask. Forgets the tablet if it has moved.
  uint32_t ChooseContainer();
  // Sends the next request. kDone: each row has arrived or failed, and the result is stored there.
  // Otherwise it must be called again after this pause. Waits for a server.
  static constexpr int64_t kDone = -1;
  int64_t Run();

  // The server's response for a row, or null.
  const MSIPutResponse* response(size_t row) const;
  bool schemaVersionOld() const { return schemaVersionOld_; }

 private:
  // Rows for one tablet, which are sent in one request.
  struct BatchedPutOp {
    std::vector<uint32_t> rows = {};  // ascending
    TabletRef tablet = {};            // null: must be looked up
    TabletTries tries = {};
    int64_t dueMs = 0;

    TabletVerdict why = {};  // why the tablet must be looked up
    Fid staleTablet = {};
    int64_t staleMs = 0;  // how long it has been refused, without the time when it had no server
  };

  void Prepare();
  void Finish();
  int Route(BatchedPutOp* op);
  void Send(BatchedPutOp op);
  void TakeReply(const BatchedPutOp& op, const PutResponse& reply);
  // Sends these rows of the operation again after a pause, unless the verdict is kDone.
  void Again(const BatchedPutOp& op, std::vector<uint32_t> rows, const TabletVerdict& verdict);
  void Fail(const std::vector<uint32_t>& rows, int err);
  PutRequest* RequestFor(const BatchedPutOp& op, std::vector<iovec>* iov);

  void TraceFailure(const BatchedPutOp& op, const PutResponse& reply, int err);
  // `first` is the first of `count` rows that were refused together.
  void TraceRefusal(const BatchedPutOp& op, const PutResponse& reply,
                    const PutReplyVerdict::Refused& first, size_t count);
  std::string Why(const PutResponse& reply, int err);

  DbClntPutBuffer* const buffer_;
  Table& table_;
  const bool isHard_;
  const int64_t beganMs_;
  IovBuffer pages_;
  TabletRef tablet_;                     // where all rows belong, as far as known
  std::vector<size_t> offsets_;          // where each row starts in the pages, and the end
  std::unique_ptr<PutRequest> allRows_;  // their descriptions for servers
  std::unique_ptr<PutRequest> someRows_;
  std::deque<BatchedPutOp> ops_;
  std::vector<MSIPutResponse> responses_;  // empty unless servers create version ids
  bool hasFailed_ = false;                 // true if any row has failed
  bool schemaVersionOld_ = false;
};

}  // namespace vexa::fs
