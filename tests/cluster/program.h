// What a server answers: programs are tables of procedures, each a function from a request message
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

namespace vexa::cluster {

// A part of the data beside a message, where it lies. Whoever keeps the owner may keep the bytes.
struct Piece {
  std::shared_ptr<const void> owner;
  std::string_view bytes;

  static Piece Of(std::string bytes) {
    auto owner = std::make_shared<const std::string>(std::move(bytes));
    return {owner, *owner};
  }
};

// A request, valid while its handler runs.
struct Call {
  const std::string& server;  // the one that was asked
  int program;
  int procedure;
  std::string_view body;
  Piece data;
  const fs::Ticket* ticket;  // the caller's; null on a cluster without sealing
};

struct Reply {
  std::string body;
  std::vector<Piece> data;
  int reject = 0;  // 0, or the code of a rejection

  void AddData(std::string bytes) { data.push_back(Piece::Of(std::move(bytes))); }
};

inline constexpr int kRejectUnknown = 2;
inline constexpr int kRejectUser = 3;

class Program {
 public:
  virtual ~Program() = default;

  virtual void Answer(const Call& call, Reply* reply);
  // The body that reports a failure without asking the handler.
  virtual std::string StatusBody(int procedure, int status) const;

 protected:
  // `handler` is a member function `int (const Call&, const Request&, Response*)`, with a Reply* as
  // its last argument where it sends data. It returns the reply's status.
  template <typename Self, typename Request, typename Response>
  void On(int procedure, int (Self::*handler)(const Call&, const Request&, Response*)) {
    Add<Request, Response>(
        procedure, [=, this](const Call& call, const Request& request, Response* response, Reply*) {
          return (static_cast<Self*>(this)->*handler)(call, request, response);
        });
  }
  template <typename Self, typename Request, typename Response>
  void On(int procedure, int (Self::*handler)(const Call&, const Request&, Response*, Reply*)) {
    Add<Request, Response>(procedure, [=, this](const Call& call, const Request& request,
                                                Response* response, Reply* reply) {
      return (static_cast<Self*>(this)->*handler)(call, request, response, reply);
    });
  }

 private:
  struct Procedure {
    std::function<bool(const Call&, Reply*)> answer;  // false: the request doesn't parse
    std::string (*statusBody)(int status);
  };

  // Whether the holder of a ticket may act as this user.
  static bool MayBe(const fs::Ticket* ticket, const fs::CredentialsMsg& creds) {
    return !ticket || ticket->canuserimpersonate() || ticket->usercreds().uid() == creds.uid();
  }

  template <typename Request, typename Response, typename Handler>
  void Add(int procedure, Handler handler) {
    Procedure& entry = procedures_[procedure];
    entry.answer = [handler](const Call& call, Reply* reply) {
      Request request;
      if (!request.ParseFromArray(call.body.data(), static_cast<int>(call.body.size()))) {
        return false;
      }
      Response response;
      int status = EACCES;
      if constexpr (requires { request.creds().uid(); }) {
        if (MayBe(call.ticket, request.creds())) status = handler(call, request, &response, reply);
      } else {
        status = handler(call, request, &response, reply);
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

  std::map<int, Procedure> procedures_;
};

}  // namespace vexa::cluster
