// Asks the server of one tablet for the next rows of a range.
#pragma once

#include <optional>

#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/tables/dbclient/rowpayload.h"

namespace vexa::fs {

class ScanRequest;
class ScanResponse;

// The result is 0 or an error. ESTALE and ERANGE: the tablet has moved or changed its range, see
// tablet_moves.h. EPROTO: the rows don't have the length that the reply says.
class ScanOp : public FileServerOp {
 public:
  Inode* table = nullptr;
  Fid tablet;
  ScanRequest* request = nullptr;  // lent for the call, which adds tablet and credentials
  ScanResponse* response = nullptr;
  Arena* arena = nullptr;  // receives the rows' bytes

  const iovec& rows() const { return payload_->rows(); }
  ServerIdx server() const { return serverId_; }  // the one that answered

 protected:
  int Prepare(VexClient& client) override;
  int PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) override;
  Next Inspect(VexClient& client, const ServerReply& outcome, int* err) override;
  int Finish(VexClient& client, int err) override;

 private:
  static int Receive(void* op, int length, bool hasRdmaPayload, int* numIov, iovec** iov);

  std::optional<RowPayload> payload_;
  ServerIdx serverId_ = 0;
};

}  // namespace vexa::fs
