/*
 * Carries requests that the gateway has already encoded to file servers, to services of this host
 * and to the ZUVE, and hands the encoded replies back. An entry function packs its arguments into
 * a HostRequest, checks them and fills a work area. This sends the request, gives the reply to the
 * gateway's copy function and then completes with the callback, so the reply is there before the
 * callback runs. The other calls are answered in this process, from its interfaces, its caches and
 * the pool of large pages.
 */
#include "fs/client/fileclient/cc/objectstore/passthrough.h"

#include <cerrno>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/async/filecall.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/node/node_stats.h"
#include "fs/client/fileclient/cc/node/vip_interfaces.h"
#include "fs/client/fileclient/cc/objectstore/host.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/client/fileclient/cc/servers/zuve_op.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/raw.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/dispatch.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {
namespace {

// The gateway's request, and where it wants the reply.
struct HostRequest {
  // Kept as int until IsValid has checked them. progId and procId cut the numbers to 16 bits,
  // where 65537 would turn into 1.
  int program = 0;
  int procedure = 0;
  // The gateway's bytes aren't copied. They are read when the work area runs, so they must stay
  // valid until the callback.
  const void* request = nullptr;
  int length = 0;
  RespCopyCallbackFunc* copy = nullptr;
  void* copyArg = nullptr;

  uint16_t progId() const { return static_cast<uint16_t>(program); }
  uint16_t procId() const { return static_cast<uint16_t>(procedure); }
  bool IsValid() const {
    // An empty request may have a null pointer. The copy function is required, as the reply has no
    // other way back.
    return IsRpcNumber(program) && IsRpcNumber(procedure) && copy && length >= 0 &&
           (request || length == 0);
  }
  // Keeps fields that aren't known here.
  int Read(RawRequest* message) const {
    return message->ParseFromArray(request, length) ? 0 : EBADMSG;
  }
  // Hands over the reply. EPROTO when there is none.
  int Tell(const RawReply& reply) const {
    // `bytes` is freed on return, so the copy function must take the reply during the call. A
    // reply without any field serializes to nothing, and then the copy function isn't called.
    std::string bytes = reply.SerializeAsString();
    if (bytes.empty()) return EPROTO;
    copy(static_cast<int>(bytes.size()), reinterpret_cast<uint8_t*>(bytes.data()), copyArg);
    return 0;
  }
};

// ---- File servers

// Requests that need the container's master. All others can be answered by any copy.
bool IsUpdateOp(int program, int procedure) {
  if (program == DBServerProgramId) return procedure == OLTRefreshStatsProc;
  if (program != FileServerProgramId) return false;
  switch (procedure) {
    case MkdirProc:
    case RenameProc:
    case S3BucketRenameProc:
    case S3BucketDeleteFinishProc:
    case CreatorContainerMapProc:
    case CreatorContainerRevMapProc:
      return true;
    default:
      return false;
  }
}

class RawFileServerOp : public FileServerOp {
 public:
  Fid fid;
  HostRequest host;

 protected:
  int Prepare(VexClient&) override {
    // The route comes from `fid` and the numbers, not from the contents of the request, so the
    // caller must pass the fid that the request is about.
    route = {.procId = host.procId(),
             .fid = fid,
             .isUpdate = IsUpdateOp(host.program, host.procedure),
             .progId = host.progId(),
             .name = "raw request"};
    return host.Read(&Messages<RawRequest, RawReply>());
  }
  int Finish(VexClient& client, int err) override {
    // The reply is handed over even after an error. That error wins: EPROTO is returned only if
    // there was no other.
    const int noReply = host.Tell(Reply<RawReply>());
    if (!err) err = noReply;
    // Paths below the renamed bucket have changed.
    if (!err && host.program == FileServerProgramId && host.procedure == S3BucketRenameProc) {
      client.pathCache().Clear();
    }
    return err;
  }
};

struct SendRpcToBrennWA : FileCall<SendRpcToBrennWA> {
  static constexpr char kName[] = "BrennRequest";
  RawFileServerOp op;

  void Run(int) { Do<&SendRpcToBrennWA::Answered>(&op); }
  void Answered(int err) { Complete(err); }
};

// ---- Services of this host. They are asked only once

struct LocalRequestWA : FileCall<LocalRequestWA> {
  static constexpr char kName[] = "BrennRequest";
  uint16_t port = 0;
  HostRequest host;
  // A member, as rpcWA is, and not a local of Send: SendRequest gets the address of both, and the
  // answer may come after Send has returned.
  iovec message = {};
  RpcBinding* service = nullptr;
  RpcWorkArea rpcWA;

  void Run(int) {
    // May have to read tickets.
    DoWaiting<&LocalRequestWA::Send>([this] {
      // Stays EINVAL for a program that is neither of the two below.
      int err = EINVAL;
      const std::string& cluster = client().clusterName();
      if (host.program == VirtualIPMonitorProgramId) {
        service = GetLocalServiceBinding(cluster, port, &err);
      } else if (host.program == MSIServerProgramId) {
        service = GetLocalBrennBinding(cluster, port, &err);
      }
      return err;
    });
  }
  void Send(int err) {
    // Ends before ClientStatsRpcStart, so that a start is counted only when Answered will count
    // the end.
    if (err) {
      TRACE(Client, ERROR, "Failed to get local service binding for proc %d prog %d err: %d",
            host.procedure, host.program, err);
      return Complete(err);
    }
    message = {const_cast<void*>(host.request), static_cast<size_t>(host.length)};
    ClientStatsRpcStart(host.progId(), host.procId());
    service->SendRequest({.program = host.progId(),
                          .procedure = host.procId(),
                          .request = {.iov = &message, .iovlen = 1},
                          .rawReply = &Copy,
                          .rawReplyArg = this},
                         Next<&LocalRequestWA::Answered>(), this, &rpcWA);
  }
  void Answered(int err) {
    ClientStatsRpcEnd(host.progId(), host.procId());
    Complete(err);
  }
  static void Copy(void* arg, uint32_t length, const uint8_t* reply) {
    const HostRequest& to = static_cast<LocalRequestWA*>(arg)->host;
    // An empty reply isn't passed on, and unlike in Tell it isn't an error.
    if (length > 0) to.copy(static_cast<int>(length), const_cast<uint8_t*>(reply), to.copyArg);
  }
};

// ---- The ZUVE

template <typename Self>
struct ZuveCall : FileCall<Self> {
  // Requests that only the master can answer have a separate queue.
  void StartFor(uint16_t program, uint16_t procedure) {
    // NeedsMaster is asked about procedures of the ZUVE's program only. The same number in another
    // program means something else, and goes to the ordinary queue.
    const bool toMaster = program == ZuveProgramId && zuve::NeedsMaster(procedure);
    this->SetQueue(toMaster ? GlobalDispatch::CpuQ_IOMgr : GlobalDispatch::CpuQ_DBMain);
    // `this->template` is needed because the base class depends on Self.
    this->template Post<&Self::Run>();
  }
};

struct ZuveRequestWA : ZuveCall<ZuveRequestWA> {
  static constexpr char kName[] = "ZuveRequest";
  RawRequest request;
  RawReply reply;
  HostRequest host;
  ZuveCallWA zuveWA;

  void Run(int) {
    if (const int err = host.Read(&request)) return Complete(err);
    // Decides which replies count as failures of the call. A status of ESRCH or EROFS is reported
    // to it; with any other, such as ENOENT, the call succeeds and the gateway finds the status in
    // the reply.
    const auto status = [](const MessageLite& r) -> int {
      const int told = static_cast<const RawReply&>(r).status();
      // The gateway handles all others.
      return told == ESRCH || told == EROFS ? told : 0;
    };
    // Request, reply and zuveWA are members because the call uses them until Answered.
    client().zuve().CallAsync({.progId = host.progId(),
                               .procId = host.procId(),
                               .request = &request,
                               .reply = &reply,
                               .status = status},
                              Next<&ZuveRequestWA::Answered>(), this, &zuveWA);
  }
  void Answered(int err) {
    // As with file servers, the reply is handed over first, and an error of the call outranks
    // EPROTO.
    const int noReply = host.Tell(reply);
    Complete(err ? err : noReply);
  }
};

struct ContainerAssignWA : ZuveCall<ContainerAssignWA> {
  static constexpr char kName[] = "ContinerAssign";
  ZuveOp op;
  uint8_t** reply = nullptr;
  int* replyLength = nullptr;

  void Run(int) { Do<&ContainerAssignWA::Answered>(&op); }
  // After a success the containers go into the cache before the callback, so that requests the
  // gateway sends from then on can find them there.
  void Answered(int err) {
    const auto& answer = op.Reply<zuve::ContainerAssignResponse>();
    std::string bytes;  // valid until the callback has returned
    if (!err) {
      for (const zuve::ContainerInfo& container : answer.containers()) {
        client().cidCache().AddContainerInfo(static_cast<uint32_t>(container.containerid()),
                                             container, {.from = "ContainerAssignDone"});
      }
      // If either place is null, the gateway gets just the error code. After an error, neither is
      // written.
      if (reply && replyLength) {
        bytes = answer.SerializeAsString();
        *reply = reinterpret_cast<uint8_t*>(bytes.data());
        *replyLength = static_cast<int>(bytes.size());
      }
    }
    Complete(err);
  }
};

// ---- Messages about this host

void TellInterfaces(const ListInterfaceInfo& list, RespCopyCallbackFunc* copy, void* copyArg,
                    CallbackFunc* cb, void* cbarg) {
  std::string bytes = list.SerializeAsString();
  // The copy comes first, as the callback tells the gateway that the reply is complete. Both run
  // before this function returns.
  copy(static_cast<int>(bytes.size()), reinterpret_cast<uint8_t*>(bytes.data()), copyArg);
  cb(cbarg, 0);
}

}  // namespace

void SendRequestToBrenn(uint64_t fs, const ::Fid* fid, int rpcProg, int rpcProc, const void* reqBuf,
                        int reqLen, RespCopyCallbackFunc* respCopyCb, void* copyArg,
                        CallbackFunc* cb, void* cbarg) {
  const HostRequest request = {rpcProg, rpcProc, reqBuf, reqLen, respCopyCb, copyArg};
  // A refused request calls back at once, before this function returns, and the copy function
  // isn't called.
  if (!fs || !fid || !request.IsValid()) return cb(cbarg, EINVAL);
  SendRpcToBrennWA* const wa = SendRpcToBrennWA::Take(*ClientOf(fs), nullptr, cb, cbarg);
  // Everything is set before Start, as the work area may run and finish from then on.
  wa->op.fid = FidOf(*fid);
  wa->op.host = request;
  wa->Start(wa->op.fid);
}

void SendRequestToLocalService(uint64_t fs, uint16_t port, int rpcProg, int rpcProc,
                               const void* reqBuf, int reqLen, RespCopyCallbackFunc* respCopyCb,
                               void* copyArg, CallbackFunc* cb, void* cbarg) {
  const HostRequest request = {rpcProg, rpcProc, reqBuf, reqLen, respCopyCb, copyArg};
  if (!fs || !request.IsValid()) return cb(cbarg, EINVAL);
  LocalRequestWA* const wa = LocalRequestWA::Take(*ClientOf(fs), nullptr, cb, cbarg);
  wa->port = port;
  wa->host = request;
  // No file is involved, so the fid is empty.
  wa->Start({});
}

void SendRequestToZuve(uint64_t fs, int rpcProg, int rpcProc, const void* reqBuf, int reqLen,
                       RespCopyCallbackFunc* respCopyCb, void* copyArg, CallbackFunc* cb,
                       void* cbarg) {
  const HostRequest request = {rpcProg, rpcProc, reqBuf, reqLen, respCopyCb, copyArg};
  if (!fs || !request.IsValid()) return cb(cbarg, EINVAL);
  ZuveRequestWA* const wa = ZuveRequestWA::Take(*ClientOf(fs), nullptr, cb, cbarg);
  wa->host = request;
  wa->StartFor(request.progId(), request.procId());
}

void ContainerAssign(uint64_t fs, uint32_t volId, bool fetchMetaContainers, ::IpAddr* clientIp,
                     uint32_t port, uint8_t** respPtr, int* respLen, CallbackFunc* cb,
                     void* cbarg) {
  if (!fs) return cb(cbarg, EINVAL);
  zuve::ContainerAssignRequest request;
  request.set_volumeid(volId);
  IpAddr writer = clientIp ? IpOf(*clientIp) : IpAddr();
  // A port belongs to the address it came with, so this host's own address is sent with port 0:
  // for a null `clientIp` and port 7000, the request has g_clientIp and 0. If that isn't valid
  // either, the request names no client.
  if (!writer.valid()) {
    writer = g_clientIp;
    port = 0;
  }
  if (writer.valid()) {
    writer.toIPAddress(request.mutable_client());
    request.mutable_client()->set_port(port);
  }
  request.set_needmetacontainers(fetchMetaContainers);
  request.set_ipv6support(true);
  ContainerAssignWA* const wa = ContainerAssignWA::Take(*ClientOf(fs), nullptr, cb, cbarg);
  wa->op.Set<zuve::ContainerAssignResponse>(zuve::ContainerAssignProc, std::move(request));
  // Both places are written when the answer comes, so they must stay valid until the callback.
  wa->reply = respPtr;
  wa->replyLength = respLen;
  wa->StartFor(ZuveProgramId, zuve::ContainerAssignProc);
}

// ---- Other calls of the gateway

void GetHostInterfaces(uint64_t, RespCopyCallbackFunc* respCopyCb, void* copyArg, CallbackFunc* cb,
                       void* cbarg) {
  ListInterfaceInfo list;
  GetInterfaces(&list);
  TellInterfaces(list, respCopyCb, copyArg, cb, cbarg);
}

void GetHostVipInterfaces(uint64_t, RespCopyCallbackFunc* respCopyCb, void* copyArg,
                          CallbackFunc* cb, void* cbarg) {
  ListInterfaceInfo list;
  GetVipInterfaces(&list, true);
  TellInterfaces(list, respCopyCb, copyArg, cb, cbarg);
}

void SetRdmaTransport(uint64_t fs, bool enableSupport) {
  if (fs) ClientOf(fs)->supportRdmaTransport = enableSupport;
}

void InvalClntCaches(uint64_t fs, const char* name, int nameLen, const void* path, int pathLen,
                     const ::Fid* bucketFid, const ::Fid* parentFid) {
  // Nothing at all is forgotten unless both fids are given.
  if (!fs || !bucketFid || !parentFid) return;
  VexClient& client = *ClientOf(fs);
  // Also forgets everything below the bucket.
  if (const std::string bucket = TextOf(path, pathLen); !bucket.empty()) ForgetPath(client, bucket);
  NameCaches& names = client.names();
  // Done even if the path was empty, which skips just the step above.
  names.RemoveEntry(FidOf(*parentFid), TextOf(name, nameLen));
  // These two names are entries of the bucket itself, so here its fid is the parent.
  for (const char* const table : {"olt", "odt"}) names.RemoveEntry(FidOf(*bucketFid), table);
}

// ---- Pages that the gateway shares with its writes

void GetSharedMemPages(int numReqBuffers, uint64_t* buffers, int* numRespBuffers, CallbackFunc* cb,
                       void* cbarg) {
  uint8_t* base = nullptr;
  size_t size = 0;
  largePagePool.GetInfo(&base, &size);
  // Without a pool there is no base, and `*numRespBuffers` is left unwritten.
  if (!base) return cb(cbarg, ENOMEM);
  *numRespBuffers = largePagePool.BulkAlloc(numReqBuffers, buffers);
  // The error is 0 whatever number BulkAlloc returned, so the gateway must go by
  // `*numRespBuffers`.
  cb(cbarg, 0);
}

void FreeSharedMemPages(int numBuffers, uint64_t* buffers) {
  largePagePool.BulkFree(numBuffers, buffers);
}

void GetSharedMemInfo(uint64_t* base, uint64_t* size) {
  uint8_t* start = nullptr;
  largePagePool.GetInfo(&start, size);
  *base = HandleOf(start);
}

}  // namespace vexa::fs
