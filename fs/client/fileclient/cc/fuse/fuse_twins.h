// Calls of a mount that exist in two forms: one waits, the other calls back. Their steps are
// written once:
//
//   struct AccessCall : FuseTwin<AccessCall> {
//     static constexpr char kName[] = "accessll";
//     PermissionOp op;
//     int* granted = nullptr;
//
//     // Says with `home` for which file or directory it is. An errno refuses the arguments.
//     int Set(const FuseFid* fid, int bits, int* out) {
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

#include "fs/client/fileclient/cc/fuse/fuse_common.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/file_turn.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/readdir_async.h"
#include "fs/client/fileclient/cc/names/xattrs.h"

namespace vexa::fs {

struct FuseCaller {
  void* creds = nullptr;
  CallbackFunc* cb = nullptr;
  void* cbArg = nullptr;
};

template <typename Self>
class FuseTwin : public FuseCall<Self> {
 public:
  // What the caller gets when its arguments are refused, and for other errors. 0 stands for the
  // errno, which errno has in any case.
  static constexpr int kRefusal = 0;
  static constexpr int kFailure = 0;

  // The two forms. The first returns what the second passes to its callback.
  template <typename... Args>
  static int Wait(hdfsFS fs, Args... args) {
    VexClient* const client = FuseClient(fs);
    if (!client) return Self::kRefusal ? Self::kRefusal : errno;
    Self call;
    call.BeginWaiting(client);
    if (const int err = call.Set(args...)) {
      call.Finish(err, Self::kRefusal);
    } else {
      TraceBegin(Self::kName, true, call.subject(call.home));
      call.RunSteps();
    }
    TraceEnd(Self::kName, true, call.subject(call.home), call.err_);
    errno = call.err_;
    return call.told_;
  }

  template <typename... Args>
  static void CallBack(hdfsFS fs, const FuseCaller& caller, Args... args) {
    Self* const call = Self::Take(fs, true, caller.creds, caller.cb, caller.cbArg, Self::kRefusal);
    if (!call) return;
    if (const int err = call->Set(args...)) {
      call->StopCounting();
      call->Finish(err, Self::kRefusal);
    } else {
      call->Start(call->home);
    }
  }

 protected:
  // Runs kStep when this call may work on the file. Its turn lasts until the call ends.
  template <void (Self::*kStep)(int err)>
  void InTurn(const Fid& file, FileTurn::Kind kind, CodeLine at = CodeLine::Here()) {
    if (turn_.TryBegin(file, kind)) return (static_cast<Self*>(this)->*kStep)(0);
    beginTurn_.turn = &turn_;
    this->template Do<kStep>(&beginTurn_, at);
  }

  // Ends the call. Nothing may follow.
  void Finish(int err, int failure = Self::kFailure) { Tell(err && failure ? failure : err, err); }
  // The same for calls that return a number of bytes.
  void Tell(int result, int err) {
    if (this->waits()) {
      err_ = err;
      told_ = result;
    } else {
      FuseCall<Self>::Tell(result, err);
    }
  }

 private:
  int err_ = 0;
  int told_ = 0;
  FileTurn turn_;
  BeginTurnWA beginTurn_;
};

}  // namespace vexa::fs
