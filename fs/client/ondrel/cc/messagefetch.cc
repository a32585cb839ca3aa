// Fetching messages: see MessageFetch in ondrelrpc.h.

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/servers/request_trace.h"
#include "fs/client/ondrel/cc/ondrelrpc.h"
#include "fs/common/security.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

static constexpr RequestTrace kTrace{.name = "MessageFetchRPC",
                                     .service = "fileserver",
                                     .progId = OndrelServerProgramId,
                                     .procId = MessageFetchProc};

// How many bytes the response's rows take, by its own account.
static uint64_t BytesOf(const ScanResponse& response) {
  // These lengths are the server's claim. MakeRoom compares their sum with the length of the
  // payload before it allocates memory by them.
  uint64_t bytes = 0;
  for (const ScanRow& row : response.rows()) {
    bytes += row.keylength();
    for (const FamilyValueIndex& value : row.values()) bytes += value.length();
  }
  return bytes;
}

// The request while it is under way. Keeps the fetch alive.
struct MessageFetch::Call {
  std::shared_ptr<MessageFetch> fetch;
  RpcBinding* server;
  std::function<void(int err)> done;
  int64_t sentNs = 0;                // see RequestTrace
  // These point into the buffers of `fetch->rows` and live here because the RPC layer, and later
  // Open, write through them after MakeRoom has returned.
  std::vector<iovec> payloads = {};  // for the responses that have rows
  std::unique_ptr<uint8_t[]> sealed = {};
  iovec sealedIov = {};
  GlobalDispatchWA globWA = {};

  // Called on a thread of the RPC layer when the response has come and its payload is next.
  static int Receive(void* arg, int length, bool, int* numIov, iovec** iov) {
    return static_cast<Call*>(arg)->MakeRoom(length, numIov, iov);
  }
  int MakeRoom(int length, int* numIov, iovec** buffers);
  // `Answered` is called at the end of the call, on a thread that must not wait. `Finish` may wait.
  static void Answered(void* arg, int err);
  static void Finish(void* arg, int err);
  int Open();
};

// The call belongs to the RPC layer until Finish deletes it, and its share of the fetch keeps
// request and response alive meanwhile. A fetch may be started again, as old results are cleared
// first, but not while a call is under way, which writes to the same members.
void MessageFetch::Start(RpcBinding* server, std::function<void(int err)> done) {
  auto* const call =
      new Call{.fetch = shared_from_this(), .server = server, .done = std::move(done)};
  call->sentNs = kTrace.Sent(server);
  if (request.canwait()) call->sentNs = 0;  // no warning when it takes long
  rows.clear();
  response.Clear();
  ClientStatsRpcStart(OndrelServerProgramId, MessageFetchProc);
  RpcThr::SendRequest(server,
                      {.program = OndrelServerProgramId,
                       .procedure = MessageFetchProc,
                       .request = {.msg = &request},
                       .reply = &response,
                       .setupIov = &Call::Receive,
                       .setupIovArg = call,
                       .timeoutMs = timeoutMs},
                      &Call::Answered, call);
}

// The response message has been read by now and tells how the payload is divided. For responses
// with 300, 0 and 200 bytes of rows, the plain length must be 500; `rows` gets three entries, but
// `payloads` only two buffers. After an error status no payload is expected, so one that isn't
// empty gives EPROTO.
int MessageFetch::Call::MakeRoom(int length, int* numIov, iovec** buffers) {
  const MessageFetchResponse& response = fetch->response;
  const bool isSealed = response.has_msgfetchkey();
  const int plain = isSealed ? Security::GetDecryptedSize(length) : length;
  uint64_t told = 0;
  if (response.status() == 0) {
    for (const ScanResponse& r : response.responses()) told += BytesOf(r);
  }
  if (plain < 0 || told != static_cast<uint64_t>(plain)) return EPROTO;
  if (plain == 0) return 0;

  for (const ScanResponse& r : response.responses()) {
    // Added even when the response has no rows, so that the index in `rows` is that of the
    // response.
    Rows& rows = fetch->rows.emplace_back();
    const uint64_t size = BytesOf(r);
    if (size == 0) continue;
    rows.buffer = std::make_unique<ScanBuffer>();
    rows.payload = {rows.buffer->arena()->Allocate(size), size};
    payloads.push_back(rows.payload);
  }
  *numIov = static_cast<int>(payloads.size());
  *buffers = payloads.data();
  // An encrypted payload can't be divided yet. It is received whole into one buffer, and Open
  // later fills the buffers of the rows from it.
  if (isSealed) {
    const auto size = static_cast<size_t>(length);
    sealed = std::make_unique_for_overwrite<uint8_t[]>(size);
    sealedIov = {sealed.get(), size};
    *numIov = 1;
    *buffers = &sealedIov;
  }
  return 0;
}

void MessageFetch::Call::Answered(void* arg, int err) {
  // Decryption and the caller's function may take long, so they run on a worker. The work area is
  // part of the call, which therefore has to live until Finish.
  WorkerPool::Run(&Finish, arg, err, &static_cast<Call*>(arg)->globWA);
}

void MessageFetch::Call::Finish(void* arg, int err) {
  // Takes the call back from the RPC layer and deletes it on return, after `done` has run.
  const std::unique_ptr<Call> call(static_cast<Call*>(arg));
  MessageFetch& fetch = *call->fetch;
  ClientStatsRpcEnd(OndrelServerProgramId, MessageFetchProc);
  // An error of the transport comes first; the server's status counts only if a response arrived.
  if (err == 0) err = fetch.response.status();
  kTrace.Answered(call->server, call->sentNs, err);
  if (err == 0 && call->sealed) err = call->Open();
  // Adds the empty entries when no response had rows.
  fetch.rows.resize(err ? 0 : fetch.response.responses_size());
  // By now `rows` has one entry for each response, or none after an error. The fetch is still
  // alive here, even if the caller has dropped it.
  call->done(err);
}

// Decrypts into the buffers of the rows, one after the other. The length has to be exact, since
// with fewer bytes the end of the rows would be memory that was never written; a wrong length
// without another error gives EINVAL.
int MessageFetch::Call::Open() {
  const int length = Security::GetDecryptedSize(static_cast<int>(sealedIov.iov_len));
  int opened = 0;
  const int err = Security::Decrypt(&fetch->response.msgfetchkey(), &sealedIov, 1, payloads.data(),
                                    static_cast<int>(payloads.size()), &opened);
  if (err == 0 && opened == length) return 0;
  TRACE(Ondrel, ERROR,
        "OndrelMessageFetchRPC: Decryption failed with error %d; iovec length %zu, buffer length "
        "%d, returned length %d for binding %p",
        err, sealedIov.iov_len, length, opened, static_cast<void*>(server));
  return err ? err : EINVAL;
}

}  // namespace vexa::fs
