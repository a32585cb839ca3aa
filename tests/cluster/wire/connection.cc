/*
 * Serves one client socket frame by frame: the prefix gives the lengths, Open() and Check() yield
 * header and body, Answer() picks a program and runs its handler, and Respond() turns the reply
 * into a frame for output_. A fault that matches the request can replace, damage, delay or
 * suppress the reply on the way. Held and delayed replies run from the backstage's timer and share
 * output_, applying_ and shut_ with the serving thread. They capture shared_from_this(), so a
 * connection has to be owned by a shared_ptr.
 */
#include "tests/cluster/wire/connection.h"

#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>

#include "fs/proto/programs.h"
#include "fs/proto/rpcheader.pb.h"
#include "tests/cluster/store/buffers.h"
#include "tests/cluster/wire/server.h"
#include "tests/cluster/wire/session.h"

namespace vexa::cluster {
namespace {

std::atomic<uint64_t> lastNumber{0};

// Cuts off data or adds some, and damages a byte of it.
void Distort(const Fault& fault, std::vector<Piece>* data) {
  if (fault.data == 0 && fault.flip < 0) return;
  std::string flat;
  for (const Piece& piece : *data) flat += piece.bytes;
  const auto size = static_cast<int64_t>(flat.size());
  // With 10 bytes, a fault.data of -4 leaves 6 and 3 appends "###"; -20 gives 0, as a negative
  // size would turn into a huge one.
  flat.resize(std::max<int64_t>(0, size + fault.data), '#');
  // Compared with the new size, so a flip in the part that was cut off does nothing.
  if (fault.flip >= 0 && fault.flip < static_cast<int64_t>(flat.size())) {
    flat[fault.flip] = static_cast<char>(flat[fault.flip] ^ 0x10);
  }
  data->clear();
  Reply holder;
  holder.AddData(std::move(flat));
  *data = std::move(holder.data);
}

// Appends header and body behind the room for the prefix and notes their lengths and checks; the
// caller writes the prefix afterwards, when these are known.
void AddClear(const fs::RpcHeader& header, std::string_view body, FramePrefix* prefix,
              std::string* frame) {
  const std::string bytes = header.SerializeAsString();
  prefix->headerLen = static_cast<uint32_t>(bytes.size());
  prefix->headerXor = Xor(bytes);
  prefix->bodyLen = static_cast<uint32_t>(body.size());
  prefix->bodyXor = Xor(body);
  frame->append(bytes).append(body);
}

}  // namespace

Connection::Connection(Server* server, int socket)
    : server_(server),
      socket_(socket),
      number_(++lastNumber),
      secure_(server->backstage().secrets != nullptr),
      input_(socket),
      output_(socket) {
  if (secure_) session_ = std::make_unique<Session>(server->backstage().secrets);
}

// The socket is closed only here: pending replies hold a reference, so its number can't be reused
// while they may still send.
Connection::~Connection() { close(socket_); }

void Connection::Serve() {
  while (ServeFrame()) {
  }
  // Also needed when the peer has left, so that requests still held back are not applied later.
  Shut();
  ended_ = true;
}

void Connection::Shut() {
  {
    // Waits for a running handler. Answer() and AnswerLate() test shut_ under the same lock, so
    // none starts afterwards, and only then does the peer see the end.
    fs::MutexLock lock(applying_);
    shut_ = true;
  }
  // Wakes a blocked recv(), while the descriptor stays valid for other threads.
  shutdown(socket_, SHUT_RDWR);
}

bool Connection::ServeFrame() {
  const size_t prefixSize = FramePrefix::Size(secure_);
  // Replies are collected while another whole frame is buffered. Before a read that may block they
  // must go out, or a client that waits for them would send nothing more.
  if (!FrameIsHere()) output_.Flush();
  if (!input_.Fill(prefixSize)) return false;
  FramePrefix prefix;
  fs::RpcHeader header;
  std::string_view body;
  Piece data;
  int reject = 0;
  const char* wrong = prefix.Parse(input_.data(), secure_);
  if (!wrong) {
    // Everything but the data: a plain frame with a header of 20 and a body of 30 bytes gives 11 +
    // 20 + 30 = 61. The prefix is still buffered and counts.
    const size_t headSize = prefix.FrameSize(secure_) - prefix.dataLen;
    if (!input_.Fill(headSize)) return false;
    // Taken after Fill(), which may move the buffer. The view survives Drop() and Read(), but not
    // the next Fill().
    const std::string_view head = input_.View(0, headSize);
    input_.Drop(headSize);
    std::shared_ptr<char[]> bytes;
    if (prefix.dataLen > 0) bytes = NewBuffer(prefix.dataLen);
    if (!input_.Read(bytes.get(), prefix.dataLen)) return false;
    data = {bytes, {bytes.get(), prefix.dataLen}};
    wrong = Open(prefix, head, &header, &body, &reject);
  }
  if (wrong) {
    server_->backstage().log.Complain(server_->name(), wrong);
    if (reject != 0) RejectSender(reject);
    return false;
  }
  // A header without a number keeps the one heard before.
  if (header.myid() != 0) client_ = header.myid();
  // Before the handler runs, so that a key announced by this request can already serve its own
  // transfer.
  server_->rdma().Heard(header);
  // The program is in the upper 16 bits and the procedure in the lower: 0x00030005 is procedure 5
  // of program 3.
  const Call call = {server_->name(),
                     static_cast<int>(header.program_proc() >> 16),
                     static_cast<int>(header.program_proc() & 0xffff),
                     body,
                     data,
                     session_ ? session_->ticket() : nullptr,
                     &server_->rdma(),
                     client_};
  Answer(call, header);
  return true;
}

const char* Connection::Open(const FramePrefix& prefix, std::string_view head,
                             fs::RpcHeader* header, std::string_view* body, int* reject) {
  const size_t ticketStart = FramePrefix::Size(secure_);
  // In a secure frame with a ticket of 40 and a header of 60 bytes, the header starts at 15 + 40 =
  // 55 and the body at 115.
  const size_t headerStart = ticketStart + prefix.ticketLen;
  const std::string_view headerBytes = head.substr(headerStart, prefix.headerLen);
  const std::string_view bodyBytes = head.substr(headerStart + prefix.headerLen, prefix.bodyLen);
  if (session_) {
    const char* const wrong = session_->Open(prefix, head.substr(ticketStart, prefix.ticketLen),
                                             headerBytes, bodyBytes, header, &openedBody_, reject);
    *body = openedBody_;
    // Check() comes last because it advances lastSequence_, which a frame that failed to open must
    // not do.
    return wrong ? wrong : Check(*header);
  }
  if (Xor(headerBytes) != prefix.headerXor) return "header check differs";
  if (!header->ParseFromArray(headerBytes.data(), static_cast<int>(headerBytes.size()))) {
    return "header doesn't parse";
  }
  if (Xor(bodyBytes) != prefix.bodyXor) return "body check differs";
  *body = bodyBytes;
  return Check(*header);
}

const char* Connection::Check(const fs::RpcHeader& header) {
  if (header.version() != 1) return "header version is not 1";
  if (!header.request()) return "a reply where a request was due";
  if (!header.has_connid()) return "header without connection id";
  // Gaps are allowed, repeats are not. As lastSequence_ starts at 0, a first request numbered 0 is
  // refused too.
  if (header.sequence() <= lastSequence_) return "sequence number doesn't grow";
  lastSequence_ = header.sequence();
  return nullptr;
}

void Connection::Answer(const Call& call, const fs::RpcHeader& header) {
  Backstage& backstage = server_->backstage();
  // Asked once per request; a reply that is made later gets this result instead of asking again.
  const std::optional<Fault> fault =
      backstage.faults.Hit(call.server, call.program, call.procedure);
  if (backstage.log.on()) {
    backstage.log.Add({call.server, number_, call.program, call.procedure, header.callid(),
                       call.data.bytes.size(), fault.has_value(), std::string(call.body)});
  }
  // With a session, this program is answered by the session itself, not by the server's table.
  Program* const program = session_ && call.program == fs::SecureServerProgramId
                               ? session_.get()
                               : server_->Find(call.program);
  if (fault && fault->holdMs > 0 && program && !session_) {
    // The body is copied, since the view ends with the next frame. The empty fault means that the
    // late reply is sent unchanged.
    AnswerAfter(fault->holdMs, fault->id, program, call, header, std::string(call.body), {});
    return;
  }
  Reply reply;
  if (!program) {
    reply.reject = kRejectUnknown;
  } else if (fault && fault->status) {
    // Takes the handler's place, so the request changes nothing.
    reply.body = program->StatusBody(call.procedure, *fault->status);
  } else if (!fault || fault->apply) {
    // Held during the whole handler, which lets Shut() wait for it.
    fs::MutexLock lock(applying_);
    if (shut_) return;
    program->Answer(call, &reply);
  }
  // Not for sealed replies, which have to be sent in the order of their requests.
  if (reply.againMs > 0 && !session_ && (!fault || fault->delayMs == 0)) {
    // The fault goes along, as the reply it is meant for doesn't exist yet.
    AnswerAfter(reply.againMs, 0, program, call, header, std::string(call.body), fault);
    return;
  }
  Respond(header, fault, &reply);
}

void Connection::Respond(const fs::RpcHeader& request, const std::optional<Fault>& fault,
                         Reply* answer) {
  Reply& reply = *answer;
  if (!fault) {
    // May stay in the output's buffer until ServeFrame() or AnswerLate() flushes.
    output_.Send(Head(request, reply, 0), reply.data);
    return;
  }
  if (!fault->reply) {
    if (fault->close) Shut();
    return;
  }
  if (fault->body) {
    // Tests may inject replies even for programs and procedures that don't exist.
    reply.reject = 0;
    reply.body = *fault->body;
  }
  if (fault->reject != 0) reply.reject = fault->reject;
  // Serialized fields appended to a message merge into it when parsed: the last value of a
  // singular field wins, repeated fields grow.
  reply.body += fault->merge;
  Distort(*fault, &reply.data);
  // Built after Distort(), so the lengths in the prefix match the altered data and the frame can
  // still be read.
  const std::string head = Head(request, reply, fault->epoch);
  if (fault->delayMs == 0) {
    SendFaulty(head, reply.data, *fault);
  } else {
    server_->backstage().later.After(fault->delayMs, fault->id,
                                     [self = shared_from_this(), head, data = reply.data, fault] {
                                       self->SendFaulty(head, data, *fault);
                                     });
  }
}

void Connection::AnswerAfter(int ms, int held, Program* program, const Call& call,
                             const fs::RpcHeader& header, std::string body,
                             const std::optional<Fault>& fault) {
  server_->backstage().later.After(
      ms, held, [self = shared_from_this(), program, call, header, body = std::move(body), fault] {
        self->AnswerLate(program, call, header, body, fault);
      });
}

void Connection::AnswerLate(Program* program, Call call, const fs::RpcHeader& header,
                            std::string_view body, const std::optional<Fault>& fault) {
  // The view in the copied call pointed into the input buffer, which has moved on; this one points
  // to the string that the timer's function owns.
  call.body = body;
  Reply reply;
  {
    fs::MutexLock lock(applying_);
    if (shut_) return;
    program->Answer(call, &reply);
  }
  if (reply.againMs > 0) {
    // Repeats for as long as the handler asks for more time.
    AnswerAfter(reply.againMs, 0, program, call, header, std::string(body), fault);
    return;
  }
  Respond(header, fault, &reply);
  // The serving thread may be blocked in a read and wouldn't flush this reply.
  output_.Flush();
}

std::string Connection::Head(const fs::RpcHeader& request, const Reply& reply, int epoch) const {
  fs::RpcHeader header;
  header.set_version(1);
  header.set_epoch(request.epoch() + epoch);
  // A rejection is sent as program 1 with the code as procedure: kRejectUnknown, 2, gives 0x10002.
  header.set_program_proc(reply.reject ? 1 << 16 | reply.reject : request.program_proc());
  header.set_sequence(request.sequence());
  header.set_callid(request.callid());
  header.set_request(false);
  header.set_connid(request.connid());
  header.set_myid(server_->id());
  if (reply.byRdma) header.set_hasrdmapayload(true);
  server_->rdma().Tell(client_, &header);
  const std::string_view body = reply.reject ? std::string_view() : reply.body;

  FramePrefix prefix;
  for (const Piece& piece : reply.data) {
    prefix.dataLen += static_cast<uint32_t>(piece.bytes.size());
  }
  // Room for the prefix, which is written last, as closing the frame sets its lengths and checks.
  std::string head(FramePrefix::Size(secure_), '\0');
  if (session_) {
    session_->Close(std::move(header), body, &prefix, &head);
  } else {
    AddClear(header, body, &prefix, &head);
  }
  prefix.Write(reinterpret_cast<uint8_t*>(head.data()), secure_);
  return head;
}

void Connection::RejectSender(int code) {
  // Nothing of the request could be read, so the reply repeats nothing of it.
  fs::RpcHeader header;
  header.set_version(1);
  header.set_epoch(0);
  header.set_program_proc(1 << 16 | code);
  header.set_sequence(0);
  header.set_callid(0);
  header.set_request(false);
  FramePrefix prefix;
  std::string head(FramePrefix::Size(secure_), '\0');
  // In the clear even on a secure connection: `sealed` stays false and the ticket empty, though
  // the prefix has the secure size.
  AddClear(header, {}, &prefix, &head);
  prefix.Write(reinterpret_cast<uint8_t*>(head.data()), secure_);
  output_.Send(head, {});
  // ServeFrame() ends the connection next, and what is still collected then would be lost.
  output_.Flush();
}

void Connection::SendFaulty(std::string_view head, const std::vector<Piece>& data,
                            const Fault& fault) {
  // Made into one string, as the cut may fall into any piece. These two faults send the frame once
  // and ignore `repeat`.
  if (fault.bytewise || fault.cut >= 0) {
    std::string flat(head);
    for (const Piece& piece : data) flat += piece.bytes;
    if (fault.cut >= 0) flat.resize(std::min<size_t>(flat.size(), fault.cut));
    if (fault.bytewise) {
      output_.SendBytewise(flat);
    } else {
      output_.Send(flat, {});
    }
  } else {
    // A `repeat` of 0 sends the frame once, 2 sends it three times.
    for (int i = 0; i <= fault.repeat; ++i) output_.Send(head, data);
  }
  output_.Flush();
  // A cut ends the connection even if the frame was shorter than the cut, after what there is has
  // been flushed.
  if (fault.close || fault.cut >= 0) Shut();
}

bool Connection::FrameIsHere() const {
  FramePrefix prefix;
  // A malformed prefix counts as no frame, so earlier replies go out before ServeFrame() ends the
  // connection.
  return input_.size() >= FramePrefix::Size(secure_) && !prefix.Parse(input_.data(), secure_) &&
         input_.size() >= prefix.FrameSize(secure_);
}

}  // namespace vexa::cluster
