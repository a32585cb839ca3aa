// What the engines for requests to all kinds of servers have in common. Each request is an AsyncOp,
// whose steps look up a server, send, judge the answer, repair the caches after a failure, and
// pause. Steps that may ask the ZUVE use DoAsk, or DoAskZuve in calls of file servers.
#pragma once

#include <optional>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/rpc/rpcbinding.h"
#include "fs/rpc/rpcthr.h"
#include "fs/rpc/rpcworkarea.h"

namespace vexa::fs {

template <typename Self>
class ServerSteps : public AsyncOp<Self> {
 protected:
  // Has to be called first, on the thread that begins the request: whether to give up after a few
  // tries.
  void SetSoft(bool soft) { soft_ = soft || SoftTries::AreOn(); }
  bool soft() const { return soft_; }

  // kStep gets the error of the transport.
  template <void (Self::*kStep)(int err)>
  void DoSend(RpcBinding* server, const RpcCall& call, CodeLine at = CodeLine::Here()) {
    if (this->waits()) return this->template Then<kStep>(RpcThr::SendRequest(server, call));
    if (!rpcWA_) rpcWA_.emplace();
    server->SendRequest(call, this->template Next<kStep>(at), static_cast<Self*>(this), &*rpcWA_);
  }

  // Like DoWaiting, but `ask` is as patient as the request.
  template <void (Self::*kStep)(int err), typename Ask>
  void DoAsk(Ask ask, CodeLine at = CodeLine::Here()) {
    const auto work = [this, ask] {
      const SoftTries soft(soft_);
      return ask();
    };
    this->template DoWaiting<kStep>(work, at);
  }

 private:
  bool soft_ = false;
  std::optional<RpcWorkArea> rpcWA_;  // only for callers that don't wait
};

}  // namespace vexa::fs
