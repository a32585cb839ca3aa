// A client's connection: reads its requests, has them answered, and sends the replies, with the
// faults that tests want.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "fs/common/mutex.h"
#include "tests/cluster/control/faults.h"
#include "tests/cluster/wire/frame.h"
#include "tests/cluster/wire/input.h"
#include "tests/cluster/wire/output.h"
#include "tests/cluster/wire/program.h"

namespace vexa::fs {
class RpcHeader;
}

namespace vexa::cluster {

class Server;
class Session;

class Connection : public std::enable_shared_from_this<Connection> {
 public:
  Connection(Server* server, int socket);
  ~Connection();

  // Answers until the peer leaves, breaks the protocol, or Shut() is called. On the connection's
  // thread.
  void Serve();
  // From any thread. Once the peer can notice, none of its requests is applied any more: it repeats
  // them elsewhere, and applying them later here could undo newer changes.
  void Shut();
  bool ended() const { return ended_; }

 private:
  // Serves one frame; false when the connection has to end.
  bool ServeFrame();
  // Opens the header and the body of a frame. `head` is the frame up to its data. Returns what is
  // wrong, or null; if `reject` is set, the sender gets that code.
  const char* Open(const FramePrefix& prefix, std::string_view head, fs::RpcHeader* header,
                   std::string_view* body, int* reject);
  void RejectSender(int code);
  // Returns what is wrong with the header of a request, or null.
  const char* Check(const fs::RpcHeader& header);
  void Answer(const Call& call, const fs::RpcHeader& header);
  // `held`: the id of the rule that holds the request back, or 0. `fault`: for its reply.
  void AnswerAfter(int ms, int held, Program* program, const Call& call,
                   const fs::RpcHeader& header, std::string body,
                   const std::optional<Fault>& fault);
  // Runs on the thread for delayed replies.
  void AnswerLate(Program* program, Call call, const fs::RpcHeader& header, std::string_view body,
                  const std::optional<Fault>& fault);
  void Respond(const fs::RpcHeader& request, const std::optional<Fault>& fault, Reply* reply);
  std::string Head(const fs::RpcHeader& request, const Reply& reply, int epoch) const;
  // Sends a reply with the fault. Also runs on the thread for delayed replies.
  void SendFaulty(std::string_view head, const std::vector<Piece>& data, const Fault& fault);
  bool FrameIsHere() const;

  Server* const server_;
  const int socket_;
  const uint64_t number_;  // unique in the process
  const bool secure_;
  Input input_;
  Output output_;
  std::unique_ptr<Session> session_;  // on a cluster that asks for sealing
  std::string openedBody_;            // of the last sealed frame
  uint64_t lastSequence_ = 0;
  std::atomic<uint64_t> client_{0};  // the number that the client's process gives itself
  std::atomic<bool> ended_{false};
  fs::Mutex applying_;
  bool shut_ VEXA_GUARDED_BY(applying_) = false;
};

}  // namespace vexa::cluster
