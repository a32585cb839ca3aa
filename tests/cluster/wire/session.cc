/*
 * Opens sealed request frames and seals the replies. Session::Open checks a frame and records in
 * members how it was protected, and Close reads them, so each reply must be closed before the next
 * request is opened. Frames with a ticket use the ticket's user key; the others use keys_, which
 * Authenticate sets, or an earlier ticket frame that named a session key.
 */
#include "tests/cluster/wire/session.h"

#include <cerrno>
#include <cstdlib>

#include "fs/proto/programs.h"
#include "tests/cluster/wire/seal.h"

namespace vexa::cluster {
namespace {

// The answer is the challenge plus this number, which each installation chooses.
uint64_t Addend() {
  const char* const text = getenv("VEXA_HANDSHAKE_ADDEND");
  // Base 0 lets the setting be decimal, octal or hexadecimal: "0x10" gives 16.
  return text ? strtoull(text, nullptr, 0) : 0x5eed;
}

constexpr uint32_t kClearBody = 0x40;  // a flag of the header

}  // namespace

Session::Session(Secrets* secrets) : secrets_(secrets) {
  On(fs::ChallengeResponseProc, &Session::Authenticate);
  On(fs::RefreshTicketProc, &Session::RefreshTicket);
}

// Returns null on success, or else the reason as text. `reject` is written only for frames with a
// ticket.
const char* Session::Open(const FramePrefix& prefix, std::string_view ticket,
                          std::string_view headerBytes, std::string_view bodyBytes,
                          fs::RpcHeader* header, std::string* body, int* reject) {
  const bool underTicket = !ticket.empty();
  if (!prefix.sealed) return "a clear frame where sealing is due";
  if (underTicket) {
    fs::Ticket fresh;
    *reject = secrets_->OpenTicket(ticket, &fresh);
    if (*reject != 0) return "a ticket that isn't accepted";
    ticket_ = fresh;
  } else if (!keys_) {
    return "no ticket with the first frame";
  }
  if (!OpenPart(underTicket, headerBytes, &openedHeader_)) {
    return "header is sealed with another key";
  }
  if (!header->ParseFromString(openedHeader_)) return "sealed header doesn't parse";
  // The program is in the upper 16 bits and the procedure in the lower: 3 and 2 would give
  // 0x30002.
  authenticates_ = header->program_proc() ==
                   (uint32_t{fs::SecureServerProgramId} << 16 | fs::ChallengeResponseProc);
  offeredKey_ = header->sessionkey().key();
  capabilities_ = header->capabilities();
  clearBody_ = header->flags() & kClearBody;
  if (authenticates_ && !underTicket) return "authentication without a ticket";
  if (underTicket && !authenticates_) {
    // A further connection can skip authentication by presenting a ticket and a session key that
    // its user already has. The key is in the header, so this has to wait until that is open.
    keys_ = secrets_->Find(ticket_.usercreds().uid(), offeredKey_);
    if (!keys_) return "a session key that this user wasn't given";
  }
  if (clearBody_) {
    // A clear body isn't encrypted, so it is compared only with the XOR check from the prefix.
    if (Xor(bodyBytes) != prefix.bodyXor) return "body check differs";
    *body = bodyBytes;
  } else if (!OpenPart(underTicket, bodyBytes, body)) {
    return "body is sealed with another key";
  }
  return nullptr;
}

bool Session::OpenPart(bool underTicket, std::string_view sealed, std::string* plain) {
  // Opening with keys_ may switch to the next key, and Close then seals the reply with that one.
  return underTicket ? cluster::Open(ticket_.userkey().key(), sealed, plain)
                     : keys_->Open(sealed, plain);
}

void Session::Close(fs::RpcHeader header, std::string_view body, FramePrefix* prefix,
                    std::string* frame) {
  // The client learns the session key from the authentication reply itself, so that reply needs
  // the ticket's key.
  const std::string key = authenticates_ ? ticket_.userkey().key() : keys_->current();
  // Replies are protected in the same way as their requests.
  header.set_flags(clearBody_ ? kClearBody : 0);
  if (capabilities_ != 0) header.set_capabilities(1);
  if (!authenticates_) keys_->TellNext(&header);
  prefix->sealed = true;
  // The frame may already contain bytes, so lengths are measured as growth. A header of 40 bytes
  // counts as 72 once sealed, and an empty body as 0.
  size_t start = frame->size();
  Seal(key, header.SerializeAsString(), frame);
  prefix->headerLen = static_cast<uint32_t>(frame->size() - start);
  start = frame->size();
  if (clearBody_) {
    *frame += body;
    prefix->bodyXor = Xor(body);
  } else {
    Seal(key, body, frame);
  }
  prefix->bodyLen = static_cast<uint32_t>(frame->size() - start);
}

int Session::Authenticate(const Call&, const fs::AuthenticationReq& request,
                          fs::AuthenticationResp* response) {
  if (!request.has_challenge()) return EINVAL;
  // If the offered key is already this user's, the connection joins those keys instead of getting
  // new ones.
  keys_ = secrets_->Begin(ticket_.usercreds().uid(), offeredKey_);
  response->set_challengeresponse(request.challenge() + Addend());
  response->mutable_sessionkey()->set_key(keys_->current());
  response->set_exchangeresponse(false);  // the client gets its keys from here
  return 0;
}

int Session::RefreshTicket(const Call&, const fs::RefreshTicketReq& request,
                           fs::RefreshTicketResp*) {
  fs::Ticket fresh;
  // The new ticket must belong to the same user, as keys_ was obtained for that uid. On failure,
  // the old ticket stays in use.
  if (secrets_->OpenTicket(request.encryptedticket(), &fresh) != 0 ||
      fresh.usercreds().uid() != ticket_.usercreds().uid()) {
    return EINVAL;
  }
  ticket_ = fresh;
  return 0;
}

}  // namespace vexa::cluster
