/*
 * Carries a request to the file server that holds its container, and repeats it for as long as the
 * verdicts on the tries allow. A server comes from the client's cache or, failing that, from the
 * ZUVE; the outcome of sending is judged, the cache is repaired if need be, and the next try looks
 * the server up anew, so that the repair takes effect. Callers that wait and callers with a
 * callback go through the same steps, but only the latter share their ZUVE questions, in a map
 * under questionsMtx. An object holds the state of one call at a time.
 */
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

#include <google/protobuf/message_lite.h>

#include <cerrno>
#include <compare>
#include <map>
#include <optional>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/servers/request_trace.h"
#include "fs/client/fileclient/cc/servers/server_steps.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

// Something that the ZUVE has to be asked or told. That can take long, so of all asynchronous
// requests with the same question only the first one keeps a thread; its answer is for all.
struct ZuveQuestion {
  const VexClient* client;
  uint32_t cid;
  ServerIdx failed;  // this server has failed; 0: which one can be used?
  int replica;
  bool isUpdate, needsMaster;
  bool soft, forceSoftMount, hard;  // how long the first one goes on asking

  // Every field counts as part of the map's key. A soft call therefore doesn't wait behind a hard
  // one, which may go on asking for longer.
  auto operator<=>(const ZuveQuestion&) const = default;
};

// Held by shared_ptr, because the entry leaves the map while the calls in `given` have yet to read
// the answer. The other fields are written before those calls are woken.
struct ZuveAnswer {
  WaitList given;
  ServerChoice server;
  bool needsMaster = false;
};

// Guards the map, and also joining and waking the calls in ZuveAnswer::given.
static Mutex questionsMtx;

static std::map<ZuveQuestion, std::shared_ptr<ZuveAnswer>>& Questions()
    VEXA_REQUIRES(questionsMtx) {
  // On the heap and not destroyed, so that threads still running at exit find it intact.
  static auto& questions = *new std::map<ZuveQuestion, std::shared_ptr<ZuveAnswer>>;
  return questions;
}

// One request and its tries: Run, then for each try FindServer, Send, Judge, GoOn. An operation
// keeps the object for its next calls.
class FileServerCall : public ServerSteps<FileServerCall> {
 public:
  // route_ refers to the operation's own route, so what its Prepare changes there is seen here as
  // well.
  explicit FileServerCall(FileServerOp* op) : op_(op), route_(op->route) {}
  // Route and messages are not copied and must outlive the call. CallFileServer ensures that by
  // waiting.
  FileServerCall(const CallRoute& route, const MessageLite& request, MessageLite* reply,
                 int (*status)(const MessageLite&))
      : op_(nullptr), route_(route), request_(&request), reply_(reply), status_(status) {}

 private:
  friend AsyncOp;

  void Run(int);
  int Prepare();
  void Prepared(int err);
  void FindServer(int);
  void AskAgain(int);
  void Send(int);
  void Answered(int rpcError);
  void Judge(int rpcError);
  void Reported(int result);
  void GoOn(int);
  void Done(int err);

  // kStep gets the result of `ask`, which may wait for the ZUVE.
  template <void (FileServerCall::*kStep)(int err)>
  void DoAskZuve(ServerIdx failed, int (FileServerCall::*ask)());
  int AskForAll(int (FileServerCall::*ask)());
  template <void (FileServerCall::*kStep)(int err)>
  void TakeAnswer(int err);

  int AskForServer();
  int ReportServer();
  bool IsServedByAny();
  Verdict NoServer();
  int Aim();
  RpcCall Message();
  RequestTrace Trace() const;
  Verdict JudgeTry(int rpcError);
  Verdict Mend();

  FileServerOp* const op_;  // null: the messages are the caller's
  const CallRoute& route_;
  const MessageLite* request_ = nullptr;
  MessageLite* reply_ = nullptr;
  int (*status_)(const MessageLite&) = nullptr;

  Tries tries_;
  bool needsMaster_ = false;  // no other copy can be used
  int pauses_ = 0;            // while the container had no server

  // For this try.
  ServerChoice server_;
  uint16_t procId_ = 0;
  CallPayload payload_;
  int64_t sentNs_ = 0;  // see RequestTrace
  ServerReply outcome_;
  Verdict verdict_;
  ZuveQuestion question_ = {};
  std::shared_ptr<ZuveAnswer> answer_;
};

// ---- The steps

void FileServerCall::Run(int) {
  // The object may have served a soft call before.
  SetSoft(false);
  if (!op_) {
    Prepared(0);
  } else if (!waits() && !AsyncTaskExecutor::MayBlockHere() &&
             client().MustAskForUser(user().get())) {
    // Credentials need a look-up of the user.
    DoAsk<&FileServerCall::Prepared>([this] { return Prepare(); });
  } else {
    Prepared(Prepare());
  }
}

int FileServerCall::Prepare() {
  op_->beganNs_ = clk::MonoNs();
  op_->mayBeDone_ = false;
  if (const int err = op_->Prepare(client())) return err;
  // Set after op_->Prepare, so that nothing done to the route there can undo it.
  op_->route.mayBeDone = &op_->mayBeDone_;
  request_ = op_->request_.get();
  reply_ = op_->reply_.get();
  status_ = op_->status_;
  return 0;
}

void FileServerCall::Prepared(int err) {
  if (err) return Post<&FileServerCall::Done>(err);
  SetSoft(soft() || route_.IsSoft());
  // A kept object still has the counts of its previous call, so they start afresh here.
  pauses_ = 0;
  tries_ = {.hard = !soft() && client().mountMode().IsHard()};
  needsMaster_ = route_.isUpdate || route_.masterFirst;
  FindServer(0);
}

void FileServerCall::FindServer(int) {
  CidCache& cidCache = client().cidCache();
  const uint32_t cid = route_.fid.cid;
  // EINPROGRESS stands for a server that isn't known yet. With a certain replica it stays, as the
  // cache isn't tried for those here, and the question goes to AskForServer.
  server_ = {.err = EINPROGRESS};
  if (route_.replica < 0) {
    server_ = cidCache.TryGetBinding(cid, needsMaster_);
    // A read with masterFirst of a mirror, for example, first looks for a master; if the cache
    // knows none, any copy is looked for before the ZUVE is troubled.
    if (server_.err == EINPROGRESS && needsMaster_ && IsServedByAny()) {
      needsMaster_ = false;
      server_ = cidCache.TryGetBinding(cid, false);
    }
  }
  // An error other than EINPROGRESS is an answer, too; Send passes it to NoServer.
  if (server_.err != EINPROGRESS) return Send(0);
  DoAskZuve<&FileServerCall::Send>(0, &FileServerCall::AskForServer);
}

// Without a thread meanwhile. The question stays this call's, and the others go on waiting.
void FileServerCall::AskAgain(int) {
  DoAsk<&FileServerCall::Send>([this] { return AskForAll(&FileServerCall::AskForServer); });
}

void FileServerCall::Send(int) {
  if (server_.err == EINPROGRESS) {
    // pauses_ runs on through all tries of the call, so the argument for the backoff keeps
    // growing. The factor turns seconds into milliseconds.
    return DoPause<&FileServerCall::AskAgain>(1000 * ServerlessBackoffSecs(pauses_++, true));
  }
  if (!server_) {
    verdict_ = NoServer();
    return Post<&FileServerCall::GoOn>();
  }
  if (const int err = Aim()) return Post<&FileServerCall::Done>(err);
  // A server that is known to be down isn't asked.
  if (server_.markedDown) return Post<&FileServerCall::Judge>(EAGAIN);
  // Made after Aim, which fills the payload that goes into the message.
  const RpcCall message = Message();
  sentNs_ = Trace().Sent(server_.binding);
  ClientStatsRpcStart(route_.progId, procId_);
  client().cidCache().ServerAsked(server_.serverId);
  DoSend<&FileServerCall::Answered>(server_.binding, message);
}

void FileServerCall::Answered(int rpcError) {
  ClientStatsRpcEnd(route_.progId, procId_);
  // A reply with an error status counts as well, since the server did answer.
  if (!rpcError) client().cidCache().ServerAnswered(server_.serverId);
  Judge(rpcError);
}

// Send comes here directly, with EAGAIN, for a server that is marked down. Answered is passed by
// then, because its ClientStatsRpcEnd belongs to a ClientStatsRpcStart that didn't take place.
void FileServerCall::Judge(int rpcError) {
  verdict_ = JudgeTry(rpcError);
  const auto repair = [this] {
    verdict_ = Mend();
    return 0;
  };
  if (verdict_.repair == Repair::kReportServer) {
    return DoAskZuve<&FileServerCall::Reported>(server_.serverId, &FileServerCall::ReportServer);
  }
  // Refreshing a table may wait, so it goes through DoAsk; the remaining repairs change the cache
  // and are done on the spot.
  if (verdict_.repair == Repair::kRefreshTable) return DoAsk<&FileServerCall::GoOn>(repair);
  GoOn(repair());
}

void FileServerCall::Reported(int result) {
  // Looked up after the report, by which time the cache may know a master other than the failed
  // server.
  const bool hasNewMaster = client().cidCache().HasNewMaster(route_.fid.cid, server_.serverId);
  verdict_ = JudgeReport(outcome_, result, hasNewMaster, &tries_);
  GoOn(0);
}

void FileServerCall::GoOn(int) {
  if (!verdict_.again) return Done(verdict_.error);
  DoPause<&FileServerCall::FindServer>(verdict_.delay.Draw());
}

// An operation's Finish gets the error first and decides what the caller is given.
void FileServerCall::Done(int err) { Complete(op_ ? op_->Finish(client(), err) : err); }

template <void (FileServerCall::*kStep)(int err)>
void FileServerCall::DoAskZuve(ServerIdx failed, int (FileServerCall::*ask)()) {
  // A caller that waits blocks its own thread anyway, so it asks for itself and stays out of the
  // map.
  if (waits()) return DoAsk<kStep>([this, ask] { return (this->*ask)(); });
  question_ = {.client = &client(),
               .cid = route_.fid.cid,
               .failed = failed,
               .replica = route_.replica,
               .isUpdate = route_.isUpdate,
               .needsMaster = needsMaster_,
               .soft = soft(),
               .forceSoftMount = route_.forceSoftMount,
               .hard = tries_.hard};
  MutexLock lock(questionsMtx);
  // Of 50 calls with equal questions, one creates the entry and asks, and 49 join its list.
  // Finding the entry and joining happen under one lock; otherwise the answer could be given in
  // between, and the call would miss its wake-up.
  const auto [place, isFirst] = Questions().try_emplace(question_);
  if (isFirst) place->second = std::make_shared<ZuveAnswer>();
  answer_ = place->second;
  if (!isFirst) {
    return DoWaitIn<&FileServerCall::TakeAnswer<kStep>>(&answer_->given, questionsMtx);
  }
  // AskForAll takes this mutex itself, so it has to be free before the question is asked.
  lock.Unlock();
  DoAsk<kStep>([this, ask] { return AskForAll(ask); });
}

int FileServerCall::AskForAll(int (FileServerCall::*ask)()) {
  const int result = (this->*ask)();
  if (server_.err == EINPROGRESS) return result;  // no answer yet: see Send
  answer_->server = server_;
  answer_->needsMaster = needsMaster_;
  MutexLock lock(questionsMtx);
  // Erasing and waking share one lock: a call that arrives later finds no entry and asks anew,
  // instead of joining a list that was woken already.
  Questions().erase(question_);
  answer_->given.WakeAll(result);
  return result;
}

template <void (FileServerCall::*kStep)(int err)>
void FileServerCall::TakeAnswer(int err) {
  // From here on this call continues as if it had asked itself, with the first call's server and
  // result.
  server_ = answer_->server;
  needsMaster_ = answer_->needsMaster;
  (this->*kStep)(err);
}

// ---- What they do

// Whether any copy can be used if there is no master: the data of a snapshot or a mirror doesn't
// change.
bool FileServerCall::IsServedByAny() {
  return !route_.isUpdate && client().cidCache().IsSnapOrMirror(route_.fid.cid);
}

// Called when the cache doesn't know the server.
int FileServerCall::AskForServer() {
  CidCache& cidCache = client().cidCache();
  const uint32_t cid = route_.fid.cid;
  // With AskForBinding the answer may still be EINPROGRESS, for which Send pauses without holding
  // a thread. A caller that waits can stay in GetBinding.
  const auto find = waits() ? &CidCache::GetBinding : &CidCache::AskForBinding;
  if (route_.replica >= 0) {
    server_ = cidCache.GetReplica(cid, route_.replica);
    return 0;
  }
  // This is a read that prefers the master. For a mirror, the first look-up is enough and
  // needsMaster_ is dropped; for an ordinary container, a second one below asks for the master.
  // Errors stay in server_, which is why the result is 0 on each path.
  if (needsMaster_ && !route_.isUpdate) {
    // Any server will do, because the container's location tells what kind it is.
    server_ = (cidCache.*find)(cid, false, route_.forceSoftMount);
    if (!server_) return 0;
    needsMaster_ = !IsServedByAny();
    if (!needsMaster_) return 0;
  }
  server_ = (cidCache.*find)(cid, needsMaster_, route_.forceSoftMount);
  return 0;
}

int FileServerCall::ReportServer() {
  return client().cidCache().ReportNodeFailure(route_.fid.cid, server_);
}

Verdict FileServerCall::NoServer() {
  // Here the failed look-up is judged like a failed try, so the call may go on. With other errors,
  // or if there are more copies, it ends.
  if (route_.hasOnlyCopy && (IsOutOfRoom(server_.err) || server_.err == ErrInvalidTicket)) {
    if (!client().mountMode().IsHard()) tries_.hard = false;
    return JudgeReply({.rpcError = server_.err, .hasOnlyCopy = true}, &tries_);
  }
  TRACE(Client, ERROR, "%s failed, no server found for cid %u, error %s(%d), %s", route_.name,
        route_.fid.cid, STRERROR(server_.err), server_.err, Trace().About().c_str());
  client().cidCache().DumpCidInfo(route_.fid.cid);
  if (route_.hasNoServer) *route_.hasNoServer = true;
  return {.error = server_.err};
}

// Gives the older form of a procedure if the servers don't know the newer one.
static uint16_t ProcedureFor(VexClient& client, const CallRoute& route) {
  if (route.oldProcId == 0) return route.procId;
  const bool isReadWrite = route.procId == FileReadMCProc || route.procId == FileWriteMCProc;
  // JudgeTry clears these flags when a server turns out not to know the newer form. As Aim chooses
  // again for each try, the next one of the same call already uses the old procedure.
  const bool known = isReadWrite ? client.UseMCProc() : client.useSUProc.load();
  return known ? route.procId : route.oldProcId;
}

// Called when the server is chosen: prepares the request for it. An errno ends the call.
int FileServerCall::Aim() {
  procId_ = ProcedureFor(client(), route_);
  payload_ = {.procId = procId_, .failedTries = tries_.count};
  // Cleared so that a server which isn't asked doesn't show the time of an earlier try.
  sentNs_ = 0;
  return op_ ? op_->PrepareTry(client(), server_, &payload_) : 0;
}

RpcCall FileServerCall::Message() {
  // Fields from the reply to an earlier try must not be taken for this one's.
  reply_->Clear();
  RpcCall call;
  call.program = route_.progId;
  // The flag goes only into the message; procId_ stays plain for the statistics, the trace and the
  // verdict.
  call.procedure = payload_.localTransfer ? procId_ | kNeverTimeOut : procId_;
  call.request = {.msg = request_,
                  .iov = payload_.out,
                  .iovlen = payload_.numOut,
                  .encryptProtobuf = payload_.encryptMessages,
                  .hasRdmaPayload = payload_.hasRdmaPayload};
  call.reply = reply_;
  call.setupIov = payload_.receive;
  call.setupIovArg = payload_.receiveArg;
  // Moved out, so a message can be made just once per Aim.
  call.lent = std::move(payload_.lent);
  call.timeoutMs = route_.timeoutMs;
  return call;
}

RequestTrace FileServerCall::Trace() const {
  return {.name = route_.name,
          .service = "fileserver",
          .progId = route_.progId,
          .procId = procId_,
          .fid = route_.fid,
          .entry = route_.entry,
          .file = route_.table ? route_.table : route_.file};
}

Verdict FileServerCall::JudgeTry(int rpcError) {
  const int err = rpcError ? rpcError : status_(*reply_);
  // After a failure, a read of a snapshot or mirror may turn to any copy. For an update
  // IsServedByAny is false, so it stays with the master.
  if (err && needsMaster_) needsMaster_ = !IsServedByAny();
  // isUpdate tells here whether this try was bound to the master, which is also so for some reads.
  // An RPC error leaves `status` at 0, as there is no reply to take it from.
  outcome_ = {.rpcError = rpcError,
              .status = rpcError ? 0 : err,
              .progId = route_.progId,
              .procId = procId_,
              .isUpdate = needsMaster_,
              .hasTableInode = route_.refreshTable != nullptr,
              .hasOnlyCopy = route_.hasOnlyCopy,
              .localTransfer = payload_.localTransfer,
              .staleIsAnswer = route_.staleIsAnswer};
  Trace().Answered(server_.binding, sentNs_, err);
  // After an RPC error it is open whether the server carried out the request. The flag stays set
  // during later tries, even if one of them succeeds.
  if (rpcError && route_.mayBeDone) *route_.mayBeDone = true;
  if (op_) {
    // The operation may settle the try itself: kDone can turn an error into success through
    // `result`, and kAgain repeats the try without JudgeReply, which would otherwise work on
    // tries_.
    int result = err;
    switch (op_->Inspect(client(), outcome_, &result)) {
      case FileServerOp::Next::kAgain:
        return {.again = true, .error = result};
      case FileServerOp::Next::kDone:
        return {.error = result};
      case FileServerOp::Next::kJudge:
        break;
    }
  }
  // Logged for the first failed try only, so that a long outage doesn't fill the log.
  if (rpcError && tries_.count == 0 && !route_.forceSoftMount) {
    TRACE(Client, ERROR, "rpc to %s failed with err %s(%d), %u.%u %s upd %d",
          server_.binding->GetPeerSockAddr().c_str(), STRERROR(rpcError), rpcError, route_.progId,
          procId_, Trace().About().c_str(), route_.isUpdate);
  }
  // Hard tries may have been turned off meanwhile.
  if (!client().mountMode().IsHard()) tries_.hard = false;
  const Verdict verdict = JudgeReply(outcome_, &tries_);
  // What a server doesn't support is switched off for the whole client, not just for this call.
  // The shared memory setting is global and so affects other clients in the process.
  switch (verdict.unsupported) {
    case Unsupported::kNothing:
      break;
    case Unsupported::kReadWriteMC:
      client().ClearUseMCProc();
      break;
    case Unsupported::kSuperUser:
      client().useSUProc = false;
      break;
    case Unsupported::kRdma:
      client().supportRdmaTransport = false;
      break;
    case Unsupported::kSharedMemory:
      g_clientSettings.configuredLocalIO = false;
      break;
  }
  return verdict;
}

Verdict FileServerCall::Mend() {
  CidCache& cidCache = client().cidCache();
  switch (verdict_.repair) {
    case Repair::kRemoveServer:
      cidCache.RemoveServer(route_.fid.cid, server_.serverId, false);
      break;
    case Repair::kMarkEnodev:
      cidCache.HandleEnodevForCid(route_.fid.cid, server_.serverId, outcome_.isUpdate);
      break;
    case Repair::kDropContainer:
      cidCache.RemoveEntryForCid(route_.fid.cid);
      break;
    case Repair::kRefreshTable:
      // If the refresh fails, the call ends with the error that asked for it, not with that of the
      // refresh.
      if (route_.refreshTable(route_.table) != 0) return {.error = verdict_.error};
      break;
    case Repair::kReportServer:  // done by then
    case Repair::kNone:
      break;
  }
  return verdict_;
}

// ---- Callers

int CallFileServer(VexClient& client, const CallRoute& route, const MessageLite& request,
                   MessageLite* reply, int (*status)(const MessageLite& reply)) {
  // The object lives on the stack until Wait returns, and so do its references to the caller's
  // arguments.
  return FileServerCall(route, request, reply, status).Wait(client);
}

// Defined here, where FileServerCall is a complete type, because the operation owns one through
// call_.
FileServerOp::FileServerOp() = default;
FileServerOp::~FileServerOp() = default;

int FileServerOp::Wait(VexClient& client) {
  std::optional<ActAs> actAs;
  if (user) actAs.emplace(user);
  // Uses an object of its own and leaves call_ alone, which is for calls with a callback.
  return FileServerCall(this).Wait(client);
}

void FileServerOp::Start(VexClient& client, DispatchCallback cb, void* arg) {
  // Made at the first call and reused after that. The operation must have completed before it is
  // started again, as a new call overwrites the state.
  if (!call_) call_ = std::make_unique<FileServerCall>(this);
  std::optional<ActAs> actAs;
  // Acting as the user ends when this function returns, which may be long before the call
  // completes.
  if (user) actAs.emplace(user);
  call_->Start(client, cb, arg);
}

int MakeRpcBindingCall(RpcBinding* server, uint16_t progId, uint16_t procId,
                       const MessageLite& request, MessageLite* reply,
                       int (*status)(const MessageLite& reply)) {
  // Counts the first try, too: a server that stays busy is asked three times, with sleeps after
  // the first and second answer, and the third answer is returned. The sleeps block the calling
  // thread.
  constexpr int kTries = 3;
  for (int tries = 1;; ++tries) {
    int err = RpcThr::SendRequest(
        server,
        {.program = progId, .procedure = procId, .request = {.msg = &request}, .reply = reply});
    if (err == 0) err = status(*reply);
    // These codes may come from the RPC or from the reply's status. Any other result, 0 included,
    // is returned at once.
    const bool isBusy = err == EAGAIN || err == ErrServerRetry || err == ErrServerBusy;
    if (err && (!isBusy || tries == kTries)) {
      TRACE(Client, ERROR, "Received error response from %s to rpc %u.%u err %d numTries %d",
            server->GetPeerSockAddr().c_str(), progId, procId, err, tries);
    }
    if (!isBusy || tries == kTries) return err;
    clk::SleepMs(GatewayBackoffSecs(tries) * 1000);
  }
}

}  // namespace vexa::fs
