// What the engines of requests have in common, whichever servers they ask: each request is an
// AsyncOp, whose steps look up a server, send, judge the answer, mend what the failure says about
// the servers, and pause. Those that may ask the ZUVE are done by DoAsk.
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
  // First of all, on the thread that begins the request: whether a few tries must do.
  void SetSoft(bool soft) { soft_ = soft || SoftTries::AreOn(); }
  bool soft() const { return soft_; }

  // kStep gets the error of the transport.
  template <void (Self::*kStep)(int err)>
  void DoSend(RpcBinding* server, const RpcCall& call, CodeLine at = CodeLine::Here()) {
    if (this->waits()) return this->template Then<kStep>(RpcThr::SendRequest(server, call));
    if (!rpcWA_) rpcWA_.emplace();
    server->SendRequest(call, this->template Next<kStep>(at), static_cast<Self*>(this), &*rpcWA_);
  }

  // As DoWaiting, for `ask` to be as patient as the request.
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
  std::optional<RpcWorkArea> rpcWA_;  // of callers who don't wait
};

}  // namespace vexa::fs
