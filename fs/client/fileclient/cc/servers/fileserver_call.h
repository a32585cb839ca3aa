// One engine for all requests to file servers and table servers.
//
// An operation says what it sends and what the reply means. Everything else is done here: choosing
// the server, retries, back-off, repairing the location cache and statistics. Blocking and
// asynchronous callers follow the same rules (reply_policy.h).
//
// An operation that only one function needs builds its messages and calls CallFileServer. One that
// also runs asynchronously is a class, whose object can do both:
//
//   class ReadlinkOp : public FileServerOp { ... };
//   ReadlinkOp op(fid);
//   int err = op.Wait(client);
//   op.Start(client, &MyWA::Next, wa);  // `op` is a member of the work area
#pragma once

#include <memory>
#include <string_view>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/reply_policy.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// Which server has to answer, and how often it is asked.
struct CallRoute {
  uint16_t procId = 0;
  uint16_t oldProcId = 0;  // for servers that don't know procId; 0: there is none
  Fid fid = {};            // its container decides
  bool isUpdate = false;   // the container's master has to answer
  // Also for a read; for a snapshot or mirror without a master, any copy.
  bool masterFirst = false;
  bool forceSoftMount = false;  // give up after a few tries, whatever the mount mode
  bool hasOnlyCopy = false;     // the request has data that would be lost: see ServerReply
  bool staleIsAnswer = false;   // ESTALE comes back at once: see ServerReply
  // Set to true when no server is found; the error is then that of the look-up, not a status.
  bool* hasNoServer = nullptr;
  // Set to true when a try got no answer, so a server may already have done it.
  bool* mayBeDone = nullptr;
  // Asks only this replica of the container (its position in the ZUVE's list), and only a few
  // times, for something that a single replica has. -1: any replica.
  int replica = -1;
  uint16_t progId = FileServerProgramId;
  uint32_t timeoutMs = 0;  // for each answer; 0: the usual time
  // For traces: the procedure, and the file or entry that it is about.
  const char* name = "";
  std::string_view entry = {};  // in the directory `fid`; lasts as long as the request
  const Inode* file = nullptr;  // an open file

  // For requests about a table. Status 84 means that the request has to be sealed now. Then this
  // function, which may wait, fetches the table's attributes; if it returns 0, the request is sent
  // again.
  int (*refreshTable)(Inode* table) = nullptr;
  Inode* table = nullptr;

  bool IsSoft() const { return forceSoftMount || replica >= 0; }
};

// Sends a request, which already has credentials, and waits. Returns 0, the reply's status, or the
// error when there is no reply. Not on a scheduler queue. Replies need a `status`.
int CallFileServer(VexClient& client, const CallRoute& route, const MessageLite& request,
                   MessageLite* reply, int (*status)(const MessageLite& reply));

template <typename Reply>
int CallFileServer(VexClient& client, const CallRoute& route, const MessageLite& request,
                   Reply* reply) {
  return CallFileServer(client, route, request, reply, [](const MessageLite& r) -> int {
    return static_cast<const Reply&>(r).status();
  });
}

// Data that is sent beside the messages.
struct CallPayload {
  // Input: the procedure that is called, perhaps the older one, and the tries that failed.
  uint16_t procId = 0;
  int failedTries = 0;

  const iovec* out = nullptr;  // data after the request
  int numOut = 0;
  // Chooses buffers for the data after the reply, once the reply itself has been read: see
  // RpcSetupIov in fs/rpc/rpcworkarea.h. Runs on an RPC thread, so it must not wait.
  int (*receive)(void* arg, int length, bool hasRdmaPayload, int* numIov, iovec** iov) = nullptr;
  void* receiveArg = nullptr;
  bool encryptMessages = true;
  bool hasRdmaPayload = false;           // the server fetches or places the data by RDMA
  bool localTransfer = false;            // ... in this host's shared memory
  std::shared_ptr<void> lent = nullptr;  // that memory, in both cases: see RpcCall
};

class FileServerCall;  // the engine

// An object can be used for several calls, one after the other. The caller keeps it, and what it
// points to, until the call has ended.
class FileServerOp {
 public:
  FileServerOp();
  virtual ~FileServerOp();
  FileServerOp(const FileServerOp&) = delete;
  FileServerOp& operator=(const FileServerOp&) = delete;

  IdentityRef user;  // null: the user of the thread that starts the call

  // When the last call began (clk::MonoNs). What its answer says may be as old as that.
  int64_t beganNs() const { return beganNs_; }

  // Returns the result of Finish. Not on a scheduler queue or an executor's thread.
  virtual int Wait(VexClient& client);
  // The completion runs exactly once, with the result of Finish, on the queue of the thread that
  // started the call (on a worker if that serves none), and not before this has returned.
  virtual void Start(VexClient& client, DispatchCallback cb, void* arg);

 protected:
  // The functions below run one after the other, each on a thread that must not wait.

  // Fills `route` and the messages, with Messages(), credentials included. An error ends the
  // call, and nothing is sent.
  virtual int Prepare(VexClient& client) = 0;

  // Called before each try, when its server is known.
  virtual int PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) {
    return 0;
  }

  // Called after each try, before the common policy judges it. With kAgain, a server is chosen
  // again and the request is sent at once; the operation has to limit these tries itself. With
  // kDone, the call ends with `*err`.
  enum class Next { kJudge, kAgain, kDone };
  virtual Next Inspect(VexClient& client, const ServerReply& outcome, int* err) {
    return Next::kJudge;
  }

  // Handles the outcome: takes the results, and updates the inode table and name caches. `err` is 0
  // or the errno with which the call failed. The operation ends with what Finish returns.
  virtual int Finish(VexClient& client, int err) = 0;

  // Creates the messages and returns the request; Reply<T>() is filled when Finish gets 0.
  template <typename Request, typename ReplyMsg>
  Request& Messages() {
    auto request = std::make_unique<Request>();
    Request& result = *request;
    request_ = std::move(request);
    reply_ = std::make_unique<ReplyMsg>();
    status_ = [](const MessageLite& r) -> int { return static_cast<const ReplyMsg&>(r).status(); };
    return result;
  }
  template <typename T>
  T& Request() {
    return static_cast<T&>(*request_);
  }
  template <typename T>
  T& Reply() {
    return static_cast<T&>(*reply_);
  }

  bool mayBeDone() const { return mayBeDone_; }

  CallRoute route;

 private:
  friend class FileServerCall;

  bool mayBeDone_ = false;  // see CallRoute
  int64_t beganNs_ = 0;

  std::unique_ptr<MessageLite> request_;
  std::unique_ptr<MessageLite> reply_;
  int (*status_)(const MessageLite&) = nullptr;
  std::unique_ptr<FileServerCall> call_;  // only for calls that don't wait
};

// Sends a request to a certain server, up to three times while that is busy. Waits.
int MakeRpcBindingCall(RpcBinding* server, uint16_t progId, uint16_t procId,
                       const MessageLite& request, MessageLite* reply,
                       int (*status)(const MessageLite& reply));

// Count a request in the statistics memory that tools read (rpc_stats.cc).
void ClientStatsRpcStart(uint16_t progId, uint16_t procId);
void ClientStatsRpcEnd(uint16_t progId, uint16_t procId);

}  // namespace vexa::fs
