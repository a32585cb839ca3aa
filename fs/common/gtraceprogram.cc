/*
 * Answers operators' requests to change or read the trace of the running process. RequestArrived
 * checks the procedure and the caller's rights, parses the request and passes it to Serve, which
 * picks the action by request type and returns an errno value as the status. The reply always
 * carries that status; info and print add data to it. The work on the buffer is left to
 * GTraceSingleThread, which does its own locking.
 */
#include "fs/common/gtraceprogram.h"

#include <strings.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <string>

#include "fs/common/gtrace.h"
#include "fs/common/modules.h"
#include "fs/common/util.h"
#include "fs/proto/gtrace.pb.h"
#include "fs/rpc/rpclog.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {
namespace {

// In bytes, the most text that one print request gets.
constexpr uint32_t kMaxPrint = 65536;

// By the buffer's modes.
constexpr const char* kModeNames[] = {"DEFAULT", "CONTINUOUS", "NULL"};

bool Same(const std::string& text, const char* name) { return strcasecmp(text.c_str(), name) == 0; }

// The logs of a file server are rotated from outside: another program moves the files and then asks
// for a dump. Other processes rotate their logs themselves.
int ReopenLogs() {
  const RpcServer* const server = RpcServer::Get(0, 0);
  if (!server || !server->isBrenn()) return 0;
  const std::string logs = VexaHome() + "/logs/brenn";
  // Instances other than 0 move just the RPC log stream, to a file with their number, such as
  // brenn-2.err.
  if (MyInstance() != 0) {
    return RedirectStream(GetRpcLogStream(), logs + "-" + std::to_string(MyInstance()) + ".err");
  }
  int result = 0;
  const auto redirect = [&result](FILE* stream, const std::string& path) {
    // A failure doesn't stop the other streams from being redirected; the last error is returned.
    if (const int err = RedirectStream(stream, path)) result = err;
  };
  redirect(stdout, logs + ".out");
  redirect(stderr, logs + ".err");
  // The RPC log may be stderr itself, which has just been redirected.
  if (GetRpcLogStream() != stderr) redirect(GetRpcLogStream(), logs + ".err");
  return result;
}

int SetMode(const std::string& name, GTraceSingleThread* buffer) {
  // Only these two modes can be set by name. Any other name gives EINVAL, even one that Describe
  // may report.
  for (const auto mode : {GTraceSingleThread::kInMemory, GTraceSingleThread::kPrint}) {
    if (!Same(name, kModeNames[mode])) continue;
    buffer->SetMode(mode);
    return 0;
  }
  return EINVAL;
}

int SetLevel(const std::string& moduleName, const std::string& levelName) {
  const int level =
      Same(levelName, "DEFAULT") ? kTraceLevelDefault : FindTraceLevel(levelName.c_str());
  // Checked before the module, so a bad level changes nothing, not even with "all".
  if (level < 0) return EINVAL;
  if (Same(moduleName, "all")) {
    GTrace::SetAllLevels(level);
    return 0;
  }
  return GTrace::SetModuleLevel(FindTraceModule(moduleName.c_str()), level) ? 0 : EINVAL;
}

void Describe(GTrace& gt, GTraceResponse* reply) {
  reply->set_slowopsmillis(gt.slowOpsThresholdMillis_);
  reply->set_mode(kModeNames[gt.GetMyGT().mode()]);
  reply->set_size(static_cast<int32_t>(gt.GetMyGT().size()));
  for (const char* const level : LevelInfo) reply->add_levels(level);
  for (int i = 0; i < kTraceModules; ++i) {
    ModuleDetail* const module = reply->add_modules();
    module->set_name(ModuleInfo[i].name);
    module->set_level(LevelInfo[GTrace::GetModuleLevel(i)]);
  }
}

// Returns the status.
int Serve(const GTraceRequest& request, GTraceResponse* reply) {
  GTrace* const gt = GT.load(std::memory_order_acquire);
  // There is no trace to work on yet; the caller may try again.
  if (!gt) return EAGAIN;
  GTraceSingleThread& buffer = gt->GetMyGT();
  switch (request.reqtype()) {
    case GTraceRequest::dump:
      // The entries are written before the streams move on to new files.
      buffer.Dump();
      return ReopenLogs();
    case GTraceRequest::setMode:
      return SetMode(request.mode(), &buffer);
    case GTraceRequest::setSize:
      // Sizes come in KB. The test precedes the multiplication, which could wrap around: 4194305
      // KB would become 1024 bytes in 32 bits. Resize refuses sizes that are too small.
      if (request.size() > GTraceSingleThread::kMaxSize / 1024) return EINVAL;
      return buffer.Resize(request.size() * 1024);
    case GTraceRequest::setLevel:
      return SetLevel(request.module(), request.level());
    case GTraceRequest::reset:
      buffer.Reset();
      return 0;
    case GTraceRequest::info:
      Describe(*gt, reply);
      return 0;
    case GTraceRequest::print: {
      std::string& text = *reply->mutable_tracedata();
      // Computed in 64 bits and then capped: 100 KB are 102400 bytes, cut to 65536. The text then
      // shrinks to what Print filled.
      text.resize(std::min<uint64_t>(uint64_t{request.size()} * 1024, kMaxPrint));
      text.resize(static_cast<size_t>(buffer.Print(text.data(), static_cast<int>(text.size()))));
      return 0;
    }
    case GTraceRequest::setSlowOpsMillis:
      gt->slowOpsThresholdMillis_ = request.slowopsmillis();
      return 0;
  }
  return 0;
}

}  // namespace

void GTraceProgram::RequestArrived(RpcBinding*, RpcCallContext* context, uint16_t procedureId,
                                   uint32_t msgLen, const void* msg) {
  if (procedureId != GTraceProc) {
    RpcThr::RejectCall(context);
    return;
  }
  auto reply = std::make_unique<GTraceResponse>();
  GTraceRequest request;
  // The entries name other users' files, too.
  const bool may = RpcThr::MayChangeThings(context);
  // Unknown request types change nothing, and tools don't expect an error for them.
  const bool known = request.ParseFromArray(msg, static_cast<int>(msgLen)) && request.has_reqtype();
  // Rights come first, so a caller without them gets EPERM whatever was sent.
  reply->set_status(!may ? EPERM : known ? Serve(request, reply.get()) : 0);
  // The reply has to outlive this method, as it may still be being sent; this callback frees it.
  const auto sent = [](void* arg, int) { delete static_cast<GTraceResponse*>(arg); };
  const RpcMessage message = {.msg = reply.get()};
  // `message` already holds the pointer, and release() hands the ownership to `sent`.
  RpcThr::SendReply(context, message, sent, reply.release());
}

}  // namespace vexa::fs
