// The security of one connection: opens incoming frames, seals replies, and serves the program with
// which clients authenticate (4001).
//
// The first frame of a connection contains the client's ticket and is sealed with the ticket's user
// key. If it asks for authentication, the client gets a session key. If not, the frame brings the
// session key that the client got on another connection. All later frames are sealed with that.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "fs/proto/rpcheader.pb.h"
#include "fs/proto/security.pb.h"
#include "tests/cluster/wire/frame.h"
#include "tests/cluster/wire/program.h"
#include "tests/cluster/wire/secrets.h"

namespace vexa::cluster {

class Session : public Program {
 public:
  explicit Session(Secrets* secrets);

  // Opens the header and body of a frame. Returns what is wrong, or null. If `reject` is set, the
  // sender gets that code, otherwise the connection ends.
  const char* Open(const FramePrefix& prefix, std::string_view ticket, std::string_view headerBytes,
                   std::string_view bodyBytes, fs::RpcHeader* header, std::string* body,
                   int* reject);
  // Completes the header of the reply to the last opened frame, and appends header and body to
  // `frame` in sealed form.
  void Close(fs::RpcHeader header, std::string_view body, FramePrefix* prefix, std::string* frame);

  const fs::Ticket* ticket() const { return &ticket_; }

 private:
  int Authenticate(const Call&, const fs::AuthenticationReq&, fs::AuthenticationResp*);
  int RefreshTicket(const Call&, const fs::RefreshTicketReq&, fs::RefreshTicketResp*);
  bool OpenPart(bool underTicket, std::string_view sealed, std::string* plain);

  Secrets* const secrets_;
  fs::Ticket ticket_;                  // of the connection's user
  std::shared_ptr<SessionKeys> keys_;  // null before the first frame is answered

  // Of the last opened frame.
  std::string openedHeader_;
  std::string offeredKey_;
  bool authenticates_ = false;
  bool clearBody_ = false;
  uint32_t capabilities_ = 0;
};

}  // namespace vexa::cluster
