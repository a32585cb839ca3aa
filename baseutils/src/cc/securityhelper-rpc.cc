#include "baseutils/src/cc/securityhelper.h"
#include "fs/proto/programs.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {

ZuveServers ZuvesBehind(std::vector<RpcBinding*> bindings) {
  ZuveServers zuves;
  zuves.count = static_cast<int>(bindings.size());
  zuves.addressOf = [bindings](int zuve) {
    return bindings[static_cast<size_t>(zuve)]->GetPeerSockAddr();
  };
  zuves.call = [bindings = std::move(bindings)](int zuve, uint16_t procId,
                                                const MessageLite& request, MessageLite* reply) {
    RpcCall call;
    call.program = ZuveProgramId;
    call.procedure = procId;
    call.request.msg = &request;
    call.reply = reply;
    return RpcThr::SendRequest(bindings[static_cast<size_t>(zuve)], call);
  };
  zuves.blacklist = [](const std::vector<uint32_t>& uids, const std::vector<uint64_t>& times) {
    RpcBinding::BlacklistUsersAndCloseConnections(uids.data(), times.data(),
                                                  static_cast<int>(uids.size()), false, 0);
  };
  return zuves;
}

}  // namespace vexa::fs
