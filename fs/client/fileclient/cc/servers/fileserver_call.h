// Requests to file servers, and to table servers: one engine for everything that the client asks
// them.
//
// An operation says what it sends and what the reply means. Choosing the server, credentials on
// the wire, retries, back-off, repairing the location cache and statistics are done here, for
// blocking and asynchronous callers by the same rules (reply_policy.h).
//
// An operation that exists in one function builds its messages and calls the first form below. One
// that also runs asynchronously is a class, whose object serves both roads:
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

// Which server answers, and how patiently it is asked.
struct CallRoute {
  uint16_t procId = 0;
  uint16_t oldProcId = 0;    // for servers that don't know procId; 0: there is none
  Fid fid = {};              // its container decides
  bool isUpdate = false;     // the container's master has to answer
  bool masterFirst = false;  // ... also for a read; of a snapshot or mirror any copy, without one
  bool forceSoftMount = false;  // give up after a few tries, whatever the mount mode
  bool hasOnlyCopy = false;     // it carries data that would be lost: see ServerReply
  bool staleIsAnswer = false;   // ESTALE comes back at once: see ServerReply
  // Set when no server is found: the error is that of the look-up then, and no status.
  bool* hasNoServer = nullptr;
  // Only this replica of the container, by its position in the ZUVE's list, for what a single one
  // has; tried a few times only. -1: any.
  int replica = -1;
  uint16_t progId = FileServerProgramId;
  uint32_t timeoutMs = 0;  // for each answer; 0: as usual
  // For traces: the procedure, and what it is about.
  const char* name = "";
  std::string_view entry = {};  // in the directory `fid`; lasts as long as the request
  const Inode* file = nullptr;  // that is open

  // For requests about a table. After status 84 (it is to be sealed by now) its attributes are
  // fetched with this function, which may wait; if that gives 0, the request is sent again.
  int (*refreshTable)(Inode* table) = nullptr;
  Inode* table = nullptr;

  bool IsSoft() const { return forceSoftMount || replica >= 0; }
};

// Sends a request, credentials included, and waits: 0, the reply's status, or the error of not
// getting one. Not on a scheduler queue. Replies need a `status`.
int CallFileServer(VexClient& client, const CallRoute& route, const MessageLite& request,
                   MessageLite* reply, int (*status)(const MessageLite& reply));

template <typename Reply>
int CallFileServer(VexClient& client, const CallRoute& route, const MessageLite& request,
                   Reply* reply) {
  return CallFileServer(client, route, request, reply, [](const MessageLite& r) -> int {
    return static_cast<const Reply&>(r).status();
  });
}

// Data that travels beside the messages.
struct CallPayload {
  // Given: what the server is asked for, the older procedure perhaps, and the tries that failed.
  uint16_t procId = 0;
  int failedTries = 0;

  const iovec* out = nullptr;  // behind the request
  int numOut = 0;
  // Says where the data behind the reply goes, once the reply itself has been read: see
  // RpcSetupIov in fs/rpc/rpcworkarea.h. Runs on an RPC thread, so it must not wait.
  int (*receive)(void* arg, int length, bool hasRdmaPayload, int* numIov, iovec** iov) = nullptr;
  void* receiveArg = nullptr;
  bool encryptMessages = true;
  bool hasRdmaPayload = false;           // the server fetches or places the data by RDMA
  bool localTransfer = false;            // ... in this host's shared memory
  std::shared_ptr<void> lent = nullptr;  // that memory, in both cases: see RpcCall
};

class FileServerCall;  // the engine

// Used by one call at a time, then again if need be. The caller owns it and keeps it, and what it
// points to, until the call has ended.
class FileServerOp {
 public:
  FileServerOp();
  virtual ~FileServerOp();
  FileServerOp(const FileServerOp&) = delete;
  FileServerOp& operator=(const FileServerOp&) = delete;

  IdentityRef user;  // null: that of the thread that starts the call

  // When the last call began (clk::MonoNs): what its answer says can be as old as that.
  int64_t beganNs() const { return beganNs_; }

  // Returns what Finish does. Not on a scheduler queue or an executor's thread.
  virtual int Wait(VexClient& client);
  // The completion runs exactly once, with the result of Finish, on the queue of the thread that
  // started the call (on a worker when that serves none), and not before this has returned.
  virtual void Start(VexClient& client, DispatchCallback cb, void* arg);

 protected:
  // The functions below run one after the other, each on a thread that must not wait.

  // Fills `route` and the messages, with Messages(), credentials included. An error ends the
  // call, and nothing is sent.
  virtual int Prepare(VexClient& client) = 0;

  // Before each try, when its server is known.
  virtual int PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) {
    return 0;
  }

  // After each try, before the common policy judges it. With kAgain the request is sent anew at
  // once, to whatever server is chosen then: the operation counts these tries itself. With kDone
  // the call ends with `*err`.
  enum class Next { kJudge, kAgain, kDone };
  virtual Next Inspect(VexClient& client, const ServerReply& outcome, int* err) {
    return Next::kJudge;
  }

  // Takes the outcome in: results, inode table, name caches. `err` is 0 or the errno with which
  // the call failed; the result is the operation's.
  virtual int Finish(VexClient& client, int err) = 0;

  // Makes fresh messages and returns the request; Reply<T>() is filled when Finish gets 0.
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

  // A try of this call got no answer, so a server may have done already what it is asked again.
  bool mayBeDone() const { return mayBeDone_; }

  CallRoute route;

 private:
  friend class FileServerCall;

  bool mayBeDone_ = false;
  int64_t beganNs_ = 0;

  std::unique_ptr<MessageLite> request_;
  std::unique_ptr<MessageLite> reply_;
  int (*status_)(const MessageLite&) = nullptr;
  std::unique_ptr<FileServerCall> call_;  // of those who don't wait
};

// A request to one server in particular, tried three times while it is busy. Waits.
int MakeRpcBindingCall(RpcBinding* server, uint16_t progId, uint16_t procId,
                       const MessageLite& request, MessageLite* reply,
                       int (*status)(const MessageLite& reply));

// Counts a request in the statistics memory that tools read.
void ClientStatsRpcStart(uint16_t progId, uint16_t procId);
void ClientStatsRpcEnd(uint16_t progId, uint16_t procId);

}  // namespace vexa::fs
