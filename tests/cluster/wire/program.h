// What a server answers. A program is a table of procedures, each a function from a request message
// to a reply message. Handlers run on the threads of the connections, many at a time.
#pragma once

#include <cerrno>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "fs/proto/security.pb.h"
#include "tests/cluster/store/piece.h"

namespace vexa::cluster {

class Orders;
class Rdma;

// A request, valid while its handler runs.
struct Call {
  const std::string& server;  // the server that was asked
  int program;
  int procedure;
  std::string_view body;
  Piece data;
  const fs::Ticket* ticket;  // the caller's; null on a cluster without sealing
  Rdma* rdma = nullptr;      // moves data between the server and this client
  uint64_t client = 0;
};

struct Reply {
  std::string body;
  std::vector<Piece> data;
  int reject = 0;       // 0, or the code of a rejection
  bool byRdma = false;  // the data has been sent already
  // If set, there is no reply yet, and the handler is called again after this time.
  int againMs = 0;

  void AddData(std::string bytes) { data.push_back(Piece::Of(std::move(bytes))); }
};

inline constexpr int kRejectUnknown = 2;
inline constexpr int kRejectUser = 3;

class Program {
 public:
  virtual ~Program() = default;

  virtual void Answer(const Call& call, Reply* reply);
  // The body of a reply with this status, made without the handler.
  virtual std::string StatusBody(int procedure, int status) const;
  // Adds the orders that tests can give to the program.
  virtual void AddOrders(Orders* orders) {}

 protected:
  // `handler` is a member function `int (const Call&, const Request&, Response*)`, with a Reply* as
  // last argument if it sends data. It returns the reply's status. `admit` sees a request first; if
  // it returns another status than 0, the handler isn't called.
  template <typename Self, typename Request, typename Response, typename... More, typename Admit>
  void On(int procedure, int (Self::*handler)(const Call&, const Request&, Response*, More...),
          Admit admit) {
    Procedure& entry = procedures_[procedure];
    entry.answer = [=, this](const Call& call, Reply* reply) {
      Request request;
      if (!request.ParseFromArray(call.body.data(), static_cast<int>(call.body.size()))) {
        return false;
      }
      Response response;
      int status = MayAct(call.ticket, request) ? admit(call, request) : EACCES;
      if (status == 0) {
        Self* const self = static_cast<Self*>(this);
        if constexpr (sizeof...(More) == 0) {
          status = (self->*handler)(call, request, &response);
        } else {
          status = (self->*handler)(call, request, &response, reply);
        }
      }
      response.set_status(status);
      response.SerializePartialToString(&reply->body);
      return true;
    };
    entry.statusBody = [](int status) {
      Response response;
      response.set_status(status);
      return response.SerializePartialAsString();
    };
  }
  template <typename Handler>
  void On(int procedure, Handler handler) {
    On(procedure, handler, [](const Call&, const auto&) { return 0; });
  }

 private:
  struct Procedure {
    std::function<bool(const Call&, Reply*)> answer;  // false: the request doesn't parse
    std::string (*statusBody)(int status);
  };

  // Whether the holder of the ticket may act as the user in the request.
  template <typename Request>
  static bool MayAct(const fs::Ticket* ticket, const Request& request) {
    if constexpr (requires { request.creds().uid(); }) {
      return !ticket || ticket->canuserimpersonate() ||
             ticket->usercreds().uid() == request.creds().uid();
    }
    return true;
  }

  std::map<int, Procedure> procedures_;
};

}  // namespace vexa::cluster
