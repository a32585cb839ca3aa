// A client's connection: reads its requests, has them answered, distorts what a test wants
// distorted, and sends the replies.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "tests/cluster/faults.h"
#include "tests/cluster/frame.h"
#include "tests/cluster/input.h"
#include "tests/cluster/output.h"
#include "tests/cluster/program.h"

namespace vexa::fs {
class RpcHeader;
}

namespace vexa::cluster {

class Server;

class Connection : public std::enable_shared_from_this<Connection> {
 public:
  Connection(Server* server, int socket);
  ~Connection();

  // Answers until the peer goes, breaks the rules, or Shut() is called. On the connection's thread.
  void Serve();
  // From any thread.
  void Shut();
  bool ended() const { return ended_; }

 private:
  // One frame; false when the connection has to end.
  bool ServeFrame();
  // What is wrong with the header of a request, or null.
  const char* Check(const fs::RpcHeader& header);
  void Answer(const Call& call, const fs::RpcHeader& header);
  std::string Head(const fs::RpcHeader& request, const Reply& reply, int epoch) const;
  // Sends a reply as the fault wants it; also on the thread for delayed replies.
  void SendFaulty(std::string_view head, const std::vector<Piece>& data, const Fault& fault);
  bool FrameIsHere() const;

  Server* const server_;
  const int socket_;
  const uint64_t number_;  // unique in the process
  const bool secure_;
  Input input_;
  Output output_;
  uint64_t lastSequence_ = 0;
  std::atomic<bool> ended_{false};
};

}  // namespace vexa::cluster
