// An asynchronous call from a mount or the object-store gateway. Its steps run on the queue of the
// file that it is about, so that calls for one file begin in the order in which they were made.
//
//   struct StatWA : FileCall<StatWA> {
//     static constexpr char kName[] = "stat";
//     GetAttrOp op;
//     uint64_t* size = nullptr;
//
//     void Run(int) { Do<&StatWA::Answered>(&op); }
//     void Answered(int err) {
//       if (!err) *size = op.attr.fileSize;
//       Complete(err);
//     }
//   };
//
//   StatWA* const wa = StatWA::Take(client, user, cb, cbArg);
//   wa->op.fid = fid;
//   wa->size = size;
//   wa->Start(fid);
//
// The work area is already back in its slab when the callback runs. What the callback still has to
// read has to be on the stack of the step that completes the call.
#pragma once

#include <utility>

#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/common/fid.h"

namespace vexa::fs {

template <typename Self>
class FileCall : public AsyncOp<Self> {
 public:
  // BaseWASlab::kAsConfigured for reads and writes. A class that sets it needs a Reset that returns
  // an object to its initial state.
  static constexpr int kKeep = 0;

  // A null `user` stands for the client's own.
  static Self* Take(VexClient& client, IdentityRef user, DispatchCallback cb, void* cbArg) {
    Self* const wa = Self::New();
    wa->Begin(&client, cb, cbArg, 0, std::move(user));
    return wa;
  }

  // Runs Self::Run(0) on the file's queue.
  void Start(const Fid& file, CodeLine at = CodeLine::Here()) {
    home = file;
    this->SetQueue(GetBrennCpuQid(home));
    this->template Post<&Self::Run>(0, at);
  }

 protected:
  // The callback doesn't act for the user of this call.
  void Complete(int result) {
    const ActAs own(nullptr);
    AsyncOp<Self>::Complete(result);
  }

  Fid home;  // the file or directory that the call is about
};

}  // namespace vexa::fs
