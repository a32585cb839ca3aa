// Writes of streams for callers that can't wait.

#include "fs/client/fileclient/cc/data/stream_async.h"

#include <cerrno>
#include <climits>
#include <utility>

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"

namespace vexa::fs {

// Only for callers that can't wait: most other writes just put their data into a buffer, which
// takes less time than this would.
class WriteWA : public AsyncOp<WriteWA> {
 public:
  static constexpr char kName[] = "mcWrite";
  void Reset() { args.user.reset(); }

  InodePlus* stream = nullptr;
  WriteArgs args;
  bool atPosition = false;

 private:
  friend AsyncOp;

  void Run(int) {
    if (args.length > INT_MAX) return Complete(-EINVAL);
    if (!stream->Enter()) return Complete(-EBADF);
    args.flushInline |= stream->flushInline;
    if (!args.user) args.user = stream->user();
    if (atPosition) {
      // Has to wait for other operations at the position.
      return DoWaitingIn<&WriteWA::Written>(&Lanes(), inode()->primaryFid().cid, [this] {
        return static_cast<int>(stream->WriteHere(args));
      });
    }
    done_ = 0;
    const int result = Write(false);
    if (result != -EINPROGRESS) return Written(result);
    // Either server may be away, that of the chunk or that of the file itself.
    if (CheckRight(false) != EINPROGRESS && TryGetChunk()) return WriteOn(0);
    DoWaitingIn<&WriteWA::WriteOn>(&Lanes(), inode()->primaryFid().cid, [this] {
      if (const int err = CheckRight(true)) return err;
      const ActAs as(args.user);
      return stream->client().fidmap().GetFidForOffset(inode(), args.startOff + done_, true,
                                                       &chunk_, nullptr);
    });
  }
  int CheckRight(bool mayWait) {
    const ActAs as(args.user);
    return inode()->writes().CheckRight(inode()->fattr(), mayWait);
  }
  bool TryGetChunk() {
    return stream->client().fidmap().TryGetFidForOffset(inode(), args.startOff + done_, true,
                                                        &chunk_, nullptr);
  }
  void WriteOn(int err) {
    if (err) return Written(-err);
    DoWaitingIn<&WriteWA::Written>(&Lanes(), chunk_.fid.cid, [this] { return Write(true); });
  }
  int Write(bool mayWait) {
    const int err = stream->inode()->writes().WriteSome(args, mayWait, &done_);
    return err ? -err : static_cast<int>(done_);
  }
  void Written(int result) {
    stream->Leave();
    Complete(result);
  }

  // Writes that have to wait, for a server or for room.
  static ContainerLanes& Lanes() {
    constexpr int kAtOnce = 32;
    static ContainerLanes& lanes = *new ContainerLanes(kAtOnce);
    return lanes;
  }
  Inode* inode() const { return stream->inode(); }

  uint32_t done_ = 0;
  ChunkFid chunk_;
};

void writeAsync(InodePlus* stream, uint64_t pos, const iovec* iov, int numIov, uint32_t length,
                IdentityRef user, DispatchCallback cb, void* arg, bool flushInline) {
  WriteWA* const write = WriteWA::New();
  write->stream = stream;
  write->args = {.startOff = pos,
                 .iov = iov,
                 .numIov = numIov,
                 .length = length,
                 .flushInline = flushInline,
                 .user = std::move(user)};
  write->atPosition = pos == ~0ull;
  write->Start(stream->client(), cb, arg);
}

}  // namespace vexa::fs
