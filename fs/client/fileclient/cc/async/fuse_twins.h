// Calls of a mount that exist in two forms, one that waits and one that calls back. Their steps are
// written once:
//
//   struct AccessCall : FuseTwin<AccessCall> {
//     static constexpr char kName[] = "accessll";
//     PermissionOp op;
//     int* granted = nullptr;
//
//     int Set(const FuseFid* fid, int bits, int* out) {  // an errno refuses the arguments
//       if (!fid || !out) return EINVAL;
//       home = op.fid = FidOf(*fid);
//       op.asked = bits;
//       granted = out;
//       return 0;
//     }
//     void Run(int) { Do<&AccessCall::Answered>(&op); }
//     void Answered(int err) {
//       if (!err) *granted = op.granted;
//       Finish(err);
//     }
//   };
//
//   int access_ll(hdfsFS fs, FuseFid* fid, int bits, int* granted) {
//     return AccessCall::Wait(fs, fid, bits, granted);
//   }
//   void access_async_ll(hdfsFS fs, FuseFid* fid, int bits, int* granted, void* creds,
//                        CallbackFunc* cb, void* cbArg, void*) {
//     AccessCall::CallBack(fs, {creds, cb, cbArg}, fid, bits, granted);
//   }
#pragma once

#include <cerrno>
#include <functional>
#include <memory>
#include <type_traits>
#include <utility>

#include "fs/client/fileclient/cc/async/changes.h"
#include "fs/client/fileclient/cc/async/fuse_common.h"
#include "fs/client/fileclient/cc/async/lookup.h"
#include "fs/client/fileclient/cc/async/readdir.h"
#include "fs/client/fileclient/cc/xattrs.h"

namespace vexa::fs {

// ---- What a step can do, on both roads

int DoNow(VexClient& client, FileServerOp* op);
int DoNow(VexClient& client, XAttrOp* op);
int DoNow(VexClient& client, GetAttrWA* wa);
int DoNow(VexClient& client, ClientOpenWA* wa);
int DoNow(VexClient& client, LookupFidWA* wa);
int DoNow(VexClient& client, ClientReaddirWA* wa);  // a page for a mount, as isFuseCall tells
int DoNow(VexClient& client, MakeHiddenWA* wa);
int DoNow(VexClient& client, RmdirsWA* wa);

template <typename Op>
void DoLater(VexClient& client, Op* op, DispatchCallback cb, void* arg) {
  if constexpr (std::is_same_v<Op, XAttrOp>) {
    CallXAttrAsync(client, op, cb, arg);
  } else if constexpr (std::is_base_of_v<FileServerOp, Op>) {
    CallFileServerAsync(client, op, cb, arg);
  } else {
    op->Start(client, cb, arg);
  }
}

// ----------------------------------------------------------------------------------------------

struct FuseCaller {
  void* creds = nullptr;
  CallbackFunc* cb = nullptr;
  void* cbArg = nullptr;
};

template <typename Self>
class FuseTwin : public FuseCall<Self> {
 public:
  // What the caller is told when his arguments are refused, and for other errors. 0: the errno,
  // which he finds in errno in any case.
  static constexpr int kRefusal = 0;
  static constexpr int kFailure = 0;

  // The two forms. The first returns what the second tells its callback.
  template <typename... Args>
  static int Wait(hdfsFS fs, Args... args) {
    VexClient* const client = FuseClient(fs);
    if (!client) return Self::kRefusal ? Self::kRefusal : EINVAL;
    const auto call = std::make_unique<Self>();
    call->waits_ = true;
    call->Begin(*client, nullptr, nullptr, 0);
    if (const int err = call->Set(args...)) {
      call->Finish(err, Self::kRefusal);
    } else {
      call->Run(0);
    }
    errno = call->err_;
    return call->told_;
  }

  template <typename... Args>
  static void CallBack(hdfsFS fs, const FuseCaller& caller, Args... args) {
    Self* const call = Self::Take(fs, true, caller.creds, caller.cb, caller.cbArg,
                                  Self::kRefusal ? Self::kRefusal : EINVAL);
    if (!call) return;
    if (const int err = call->Set(args...)) {
      call->Finish(err, Self::kRefusal);
    } else {
      call->Start(call->home);
    }
  }

 protected:
  // kStep gets the result.
  template <void (Self::*kStep)(int err), typename Op>
  void Do(Op* op, CodeLine at = CodeLine::Here()) {
    Self* const self = static_cast<Self*>(this);
    if (waits_) {
      (self->*kStep)(DoNow(this->client(), op));
    } else {
      DoLater(this->client(), op, this->template Next<kStep>(at), self);
    }
  }
  // For what has to wait.
  template <void (Self::*kStep)(int err)>
  void DoWaiting(std::function<int()> work, CodeLine at = CodeLine::Here()) {
    if (waits_) {
      (static_cast<Self*>(this)->*kStep)(work());
    } else {
      this->template OnWorker<kStep>(std::move(work), at);
    }
  }

  // Ends the call. Nothing may follow.
  void Finish(int err, int failure = Self::kFailure) {
    if (waits_) {
      err_ = err;
      told_ = err && failure ? failure : err;
    } else {
      FuseCall<Self>::Finish(err, failure);
    }
  }

  bool waits() const { return waits_; }

  Fid home;  // the steps keep their order with others for this file or directory

 private:
  bool waits_ = false;
  int err_ = 0;
  int told_ = 0;
};

}  // namespace vexa::fs
