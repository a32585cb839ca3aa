// Reads for callers that can't wait. The rules are those of readrpc.cc.

#include <cerrno>
#include <optional>

#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {
namespace {

// Runs on the queue that started the read:
//   Step → (id of the chunk →) (request → Replied →) Step ... → End
struct FileReadWA : SlabWA {
  GlobalDispatchWA globWA;
  GetFidForOffsetWA fidWA;
  ReadChunkOp op;

  VexClient* client = nullptr;
  const ReadArgs* args = nullptr;
  ReadOutcome* outcome = nullptr;
  std::optional<ReadWalk> walk;
  ChunkFid chunk;
  bool hasAsked = false;  // so the function that started the read has returned
  DispatchCallback cb = nullptr;
  int64_t result = 0;

  // Drops the walk and the users; FileRead or a later step sets the rest anew.
  void Reset() {
    walk.reset();
    op.user.reset();
    fidWA.user.reset();
  }
};
// Never destroyed, so reads that end while the process exits still find it.
CWASlab<FileReadWA>& Slab() {
  static auto& slab = *new CWASlab<FileReadWA>("feRead");
  return slab;
}

// Copies what it needs before freeing the object, because the callback may start another read that
// gets the same one.
void Complete(void* arg, int) {
  auto* const wa = static_cast<FileReadWA*>(arg);
  const DispatchCallback cb = wa->cb;
  void* const cbarg = wa->cbarg;
  const int result = static_cast<int>(wa->result);
  Slab().Free(wa);
  cb(cbarg, result);
}

// Until a server has replied, the caller of FileRead may still be on the stack, so the callback
// goes through the dispatcher instead of running inside that call.
void End(FileReadWA* wa, int64_t result) {
  wa->result = result;
  if (wa->hasAsked) {
    Complete(wa, 0);
  } else {
    GlobalDispatch::Execute(&Complete, wa, 0, &wa->globWA);
  }
}

void Step(FileReadWA* wa);

void Replied(void* arg, int err) {
  auto* const wa = static_cast<FileReadWA*>(arg);
  wa->hasAsked = true;
  err = TakeResult(*wa->client, *wa->args, wa->op, err, &*wa->walk, wa->outcome);
  if (err) {
    End(wa, -err);
  } else {
    Step(wa);
  }
}

// False: nothing had to be asked for, so the next step can follow at once.
bool Ask(FileReadWA* wa) {
  if (!wa->walk->Ask(wa->chunk, &wa->op.buffers)) return false;
  wa->op.fid = wa->chunk.fid;
  CallFileServerAsync(*wa->client, &wa->op, &Replied, wa);
  return true;
}

// Asks for the data directly: Step would begin by looking up the same chunk again.
void FidFound(void* arg, int err) {
  auto* const wa = static_cast<FileReadWA*>(arg);
  if (err) {
    End(wa, -err);
  } else if (!Ask(wa)) {
    Step(wa);
  }
}

void Step(FileReadWA* wa) {
  wa->dbgInfo.Stamp();
  const ReadArgs& args = *wa->args;
  Fidmap& fidmap = wa->client->fidmap();
  // Chunks that need no request are passed in this loop rather than by recursion, so a long run of
  // them doesn't deepen the stack.
  while (!wa->walk->done()) {
    wa->chunk = {.fid = args.inode ? args.inode->primaryFid() : args.fid};
    if (args.inode && !args.readFromFid &&
        !fidmap.TryGetFidForOffset(args.inode, wa->walk->offset(), false, &wa->chunk,
                                   wa->walk->memo())) {
      fidmap.GetFidForOffset(args.inode, wa->walk->offset(), false, &wa->chunk, wa->walk->memo(),
                             wa->op.user, &FidFound, wa, &wa->fidWA);
      return;
    }
    if (Ask(wa)) return;
  }
  End(wa, EndRead(args, *wa->walk, wa->outcome));
}

}  // namespace

// Keeps only the pointers to args and outcome, so both must live until the callback, which gets a
// negative errno on failure and also runs when the check fails at once.
void FileRead(VexClient& client, const ReadArgs* args, ReadOutcome* outcome, DispatchCallback cb,
              void* arg) {
  FileReadWA* const wa = Slab().Allocate();
  wa->client = &client;
  wa->args = args;
  wa->outcome = outcome;
  wa->op.args = args;
  // Taken now, because later steps run as callbacks, when the thread may act for someone else.
  wa->op.user = args->user ? args->user : ThreadUser();
  wa->hasAsked = false;
  wa->cb = cb;
  wa->cbarg = arg;
  if (const int err = CheckRead(client, *args, outcome)) {
    End(wa, -err);
    return;
  }
  wa->walk.emplace(StartWalk(client, *args));
  Step(wa);
}

}  // namespace vexa::fs
