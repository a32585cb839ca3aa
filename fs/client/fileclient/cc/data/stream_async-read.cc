// Reads and closes of streams for callers who can't wait.

#include <algorithm>
#include <cerrno>
#include <memory>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/waslab.h"
#include "fs/client/fileclient/cc/data/pagesout.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/data/stream_async.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

// A read of any kind; runs on the queue that started it. The stream is in use until its completion
// or, when it hands out pages, until they are dropped.
class StreamUse : public SlabWA {
 public:
  InodePlus* stream = nullptr;
  StreamRead what;
  uint32_t done = 0;
  DispatchCallback cb = nullptr;

  // Drops the references to the user that Begin and ReadSettled have set.
  void Reset() {
    what.user.reset();
    args.user.reset();
  }

  // False when the stream is closing.
  bool Begin(InodePlus* s, const StreamRead& w, DispatchCallback completion, void* arg) {
    // All fields are set before Enter() is tried, because a refused read still needs its callback
    // and queue to report -EBADF.
    dbgInfo.Stamp();
    stream = s;
    what = w;
    done = 0;
    cb = completion;
    cbarg = arg;
    qid_ = MyCpuQid();
    instance_ = MyInstance();
    if (!s->Enter()) return false;
    // The caller's choice comes first, then the stream's user, then the thread's. It is settled
    // now, since later steps may run on threads with another user.
    if (!what.user) what.user = s->user_ ? s->user_ : ThreadUser();
    return true;
  }
  PageCache& cache() { return stream->cache(); }
  // Gives back what a read has handed out, or was about to.
  static void Drop(InodePlus* stream, Page** pages, int count) {
    stream->ReleasePages(pages, count);
  }
  // `arg` is this: the completion frees it.
  void Post(DispatchCallback next, int result) {
    // Returns to the queue noted in Begin. There is one globWA_ per work area, so only one Post
    // may be under way at a time.
    GlobalDispatch::ExecuteAtInstance(instance_, qid_, next, this, result, &globWA_);
  }
  static void Leave(InodePlus* stream) { stream->Leave(); }
  void CountBytes(int bytes) { stream->totalBytesRead_ += static_cast<uint64_t>(bytes); }

  // Reads `args`, after what was written here before has reached the servers; `next` gets the
  // bytes, or a negative errno, and this.
  void ReadSettled(DispatchCallback next) {
    args.inode = stream->inode_.get();
    args.user = what.user;
    next_ = next;
    // Taken before the read starts, so that a write landing during the read shows up as a changed
    // version when the pages are handed to the cache.
    before = args.inode->dataVersion();
    // Without buffered writes the read starts at once. Otherwise a worker does it, since this
    // queue mustn't block until they have reached the servers.
    if (args.inode->wbufCount.load(std::memory_order_acquire) == 0) {
      FileRead(*args.inode->client(), &args, &outcome_, &WasRead, this);
      return;
    }
    task_.Init(&ReadOnWorker, this);
    task_.user = what.user;
    AsyncTaskExecutor::SubmitTask(&task_);
  }
  ReadArgs args;
  Inode::DataVersion before;

 private:
  static void WasRead(void* arg, int bytes) {
    auto* const wa = static_cast<StreamUse*>(arg);
    wa->stream->localBytesRead_ += wa->outcome_.localBytesRead;
    wa->next_(wa, bytes);
  }
  static void ReadOnWorker(void* arg, int) {
    auto* const wa = static_cast<StreamUse*>(arg);
    wa->Post(wa->next_, static_cast<int>(wa->stream->ReadSettled(wa->args, &wa->before)));
  }

  GlobalDispatchWA globWA_;
  AsyncTask task_;
  ReadOutcome outcome_;
  DispatchCallback next_ = nullptr;
  int qid_ = 0;
  int instance_ = 0;
};

namespace {

// Frees the work area and calls the completion; `leave` ends the use of the stream.
template <typename WA>
void End(CWASlab<WA>& slab, WA* wa, int result, bool leave) {
  // Whatever is needed later is copied out before Free, as the work area may be reused at once.
  // Leave precedes the callback, so that a completion which closes the stream doesn't wait for its
  // own read. `leave` is false if Enter() failed, or if pages went out and DropPages will do it.
  InodePlus* const stream = wa->stream;
  if (result > 0) wa->CountBytes(result);
  const DispatchCallback cb = wa->cb;
  void* const cbarg = wa->cbarg;
  slab.Free(wa);
  if (leave) StreamUse::Leave(stream);
  cb(cbarg, result);
}

// ---- Into the caller's memory

struct PReadWA : StreamUse {
  static constexpr uint32_t kPiece = 131072;
  // One more than the pages in a piece, for pieces that start inside a page. With pages of 4096
  // bytes, 131072 bytes are 32 pages, but from offset 100 they touch 33.
  static constexpr int kMaxIov = kPiece / kPageSize + 1;

  uint8_t* buffer = nullptr;
  SecondaryFid memo;
  iovec iov[kMaxIov];
};
CWASlab<PReadWA>& PReadSlab() {
  // Never destroyed, so that reads ending while the process exits still find it.
  static auto& slab = *new CWASlab<PReadWA>("pread");
  return slab;
}

void ReadPiece(PReadWA* wa);

void PieceRead(void* arg, int bytes) {
  // The pointer was passed as a StreamUse*, so it must be cast back to that before going down to
  // the derived type.
  auto* const wa = static_cast<PReadWA*>(static_cast<StreamUse*>(arg));
  if (bytes > 0) wa->done += static_cast<uint32_t>(bytes);
  // A piece shorter than asked for means the end of the file. 300000 bytes are read as 131072,
  // 131072 and 37856; if the second piece gives only 1000, the result is 132072. An error in any
  // piece replaces the count of those before it. A length of 0 ends here after one empty piece.
  if (bytes < 0 || wa->done == wa->what.length || static_cast<uint32_t>(bytes) < wa->args.length) {
    End(PReadSlab(), wa, bytes < 0 ? bytes : static_cast<int>(wa->done), true);
  } else {
    ReadPiece(wa);
  }
}

void ReadPiece(PReadWA* wa) {
  ReadArgs& args = wa->args;
  args.startOff = wa->what.pos + wa->done;
  args.length = std::min(wa->what.length - wa->done, PReadWA::kPiece);
  args.iov = wa->iov;
  args.numIov =
      fillIov(wa->iov, PReadWA::kMaxIov, wa->buffer + wa->done, args.startOff, args.length);
  args.memo = &wa->memo;
  wa->ReadSettled(&PieceRead);
}

}  // namespace

void preadAsync(InodePlus* stream, const StreamRead& what, void* buffer, DispatchCallback cb,
                void* arg) {
  PReadWA* const wa = PReadSlab().Allocate();
  if (!wa->Begin(stream, what, cb, arg)) {
    // Posted, so that the callback doesn't run inside the caller's own call. `leave` is false
    // because Enter() was refused.
    wa->Post(
        [](void* a, int err) {
          End(PReadSlab(), static_cast<PReadWA*>(static_cast<StreamUse*>(a)), err, false);
        },
        -EBADF);
    return;
  }
  wa->buffer = static_cast<uint8_t*>(buffer);
  // Starts empty for each read, and is then shared by its pieces.
  wa->memo = {};
  ReadPiece(wa);
}

// ---- Pages instead of copies

namespace {

struct ReadVWA : StreamUse {
  PagesOut out;  // into the caller's arrays
  int* count = nullptr;
  // Whether Begin got into the stream; if not, Finish mustn't leave it.
  bool wasOpen = true;

  WaiterWA waiter;
  PageRun run;
  iovec runIov[PageRun::kMax];
};
CWASlab<ReadVWA>& ReadVSlab() {
  static auto& slab = *new CWASlab<ReadVWA>("readv");
  return slab;
}
ReadVWA* Cast(void* arg) { return static_cast<ReadVWA*>(static_cast<StreamUse*>(arg)); }

// Takes 0 or a negative errno; the byte count comes from `out`. With an error or no bytes, the
// pages collected so far go back, the caller's count becomes 0 and the use of the stream ends.
// Otherwise the caller owns the page references, and the stream stays in use until DropPages.
void Finish(void* arg, int err) {
  ReadVWA* const wa = Cast(arg);
  if (err || wa->out.done == 0) {
    StreamUse::Drop(wa->stream, wa->out.pages, wa->out.count);
    *wa->count = 0;
    End(ReadVSlab(), wa, err, wa->wasOpen);
  } else {
    *wa->count = wa->out.count;
    End(ReadVSlab(), wa, static_cast<int>(wa->out.done), false);
  }
}

void Step(void* arg, int err);

void PrivateRead(void* arg, int bytes) {
  ReadVWA* const wa = Cast(arg);
  wa->out.PrivateRead(wa->args, bytes);
  // Turns a byte count into Finish's form: 1000 becomes 0, and -5 stays -5.
  Finish(wa, std::min(bytes, 0));
}

// What is left goes into pages of its own: the cache has no room, or isn't wanted.
void ReadPrivate(ReadVWA* wa) {
  wa->out.AddPrivate(&wa->args);
  wa->ReadSettled(&PrivateRead);
}

void RunRead(void* arg, int bytes) {
  ReadVWA* const wa = Cast(arg);
  wa->run.TakeBack(wa->runIov);
  wa->cache().Filled(wa->run, bytes, wa->before, wa->run.count);
  for (int i = 0; i < wa->run.count; ++i) {
    Page* page = wa->run.pages[i];
    // This read holds a reference on each page of the run, so each one either goes into `out` or
    // is given back. After an error that is all of them; at the end of the read, those not needed
    // any more.
    if (bytes < 0 || wa->out.atEnd || !wa->out.Add(page)) StreamUse::Drop(wa->stream, &page, 1);
  }
  if (bytes < 0 || wa->out.atEnd) {
    Finish(wa, std::min(bytes, 0));
  } else {
    // The run may have covered only part of the range, so the search goes on from where `out` now
    // stands.
    Step(wa, 0);
  }
}

void FillRun(ReadVWA* wa) {
  wa->run.Describe(wa->runIov);
  wa->args.startOff = wa->run.start();
  wa->args.length = wa->run.length();
  wa->args.iov = wa->args.pages = wa->runIov;
  wa->args.numIov = wa->run.count;
  wa->ReadSettled(&RunRead);
}

// Goes through the range page by page until it must wait, read or finish; whatever it started then
// continues the read. The second argument is ignored: after a wait Find is asked again, and a page
// that failed is noticed by its own error.
void Step(void* arg, int) {
  ReadVWA* const wa = Cast(arg);
  PageCache& cache = wa->cache();
  const ReadStart start(*wa->stream->inode());
  for (;;) {
    Page* page;
    MutexLock lock(cache.lock());
    switch (cache.Find(wa->out.at(), wa->out.left(), start, &page, &wa->run)) {
      case PageCache::Next::kWait:
        // Added under the same lock that Find ran under; unlocking first would leave a gap in
        // which the wake-up could be missed. Once added, Step may run again elsewhere, so the work
        // area mustn't be touched here.
        page->filled.Add(&wa->waiter, &Step, static_cast<StreamUse*>(wa));
        return;
      case PageCache::Next::kFill:
        lock.Unlock();
        FillRun(wa);
        return;
      case PageCache::Next::kNoRoom:
        // Waiting while we hold pages ourselves could last for ever.
        lock.Unlock();
        ReadPrivate(wa);
        return;
      case PageCache::Next::kUse:
        lock.Unlock();
        if (const int err = page->error) {
          StreamUse::Drop(wa->stream, &page, 1);
          // Page errors are positive, results negative. Finish is posted rather than called,
          // because this loop may still be running inside the caller's readvll.
          wa->Post(&Finish, -err);
          return;
        }
        if (!wa->out.Add(page)) StreamUse::Drop(wa->stream, &page, 1);
        if (wa->out.atEnd) {
          wa->Post(&Finish, 0);
          return;
        }
    }
  }
}

void ReadPages(InodePlus* stream, const StreamRead& what, bool cached, iovec* iov, Page** pages,
               int* count, DispatchCallback cb, void* arg) {
  ReadVWA* const wa = ReadVSlab().Allocate();
  // Replaced as a whole, so that no pages or bytes of an earlier read are counted.
  wa->out = {.pos = what.pos, .length = what.length, .iov = iov, .pages = pages};
  wa->count = count;
  wa->wasOpen = wa->Begin(stream, what, cb, arg);
  if (!wa->wasOpen || what.length == 0) {
    // An empty read also goes through Finish, which finds no bytes, sets the count to 0 and leaves
    // the stream.
    wa->Post(&Finish, wa->wasOpen ? 0 : -EBADF);
  } else if (cached) {
    Step(static_cast<StreamUse*>(wa), 0);
  } else {
    ReadPrivate(wa);
  }
}

}  // namespace

void readvll(InodePlus* stream, const StreamRead& what, iovec* iov, Page** pages, int* count,
             DispatchCallback cb, void* arg) {
  ReadPages(stream, what, true, iov, pages, count, cb, arg);
}

void preadvll(InodePlus* stream, const StreamRead& what, iovec* iov, Page** pages, int* count,
              DispatchCallback cb, void* arg) {
  // Bypasses Step, so the whole range goes into private pages with a single read.
  ReadPages(stream, what, false, iov, pages, count, cb, arg);
}

// Ends what a successful readvll or preadvll left open. Pass all pages of a read in one call: each
// call leaves the stream once, so splitting them would lower inUse_ too often.
void DropPages(InodePlus* stream, Page** pages, int count) {
  // A read that gave no pages has already left the stream in Finish.
  if (count == 0 || !pages[0]) return;
  StreamUse::Drop(stream, pages, count);
  // Last, since closing may go ahead as soon as the stream is left.
  StreamUse::Leave(stream);
}

// ---- Closing

namespace {

struct CloseWA {
  CloseWA(InodePlus* s, bool f, DispatchCallback c, void* a)
      : stream(s), flush(f), cb(c), cbarg(a), qid(MyCpuQid()), instance(MyInstance()) {}

  InodePlus* const stream;
  const bool flush;
  const DispatchCallback cb;
  void* const cbarg;
  const int qid;
  const int instance;
  AsyncTask task;
  GlobalDispatchWA globWA;
};

void Closed(void* arg, int err) {
  // Frees the work area only after the callback has returned.
  const std::unique_ptr<CloseWA> wa(static_cast<CloseWA*>(arg));
  wa->cb(wa->cbarg, err);
}

void Close(void* arg, int) {
  auto* const wa = static_cast<CloseWA*>(arg);
  // Waits for operations still in the stream, hence the worker thread. The result is passed on
  // unchanged.
  const int err = wa->stream->closeFile(wa->flush);
  GlobalDispatch::ExecuteAtInstance(wa->instance, wa->qid, &Closed, wa, err, &wa->globWA);
}

}  // namespace

void closeAsync(InodePlus* stream, bool flush, DispatchCallback cb, void* arg) {
  // No Enter() here: the close would then wait for its own use to end.
  auto* const wa = new CloseWA(stream, flush, cb, arg);
  wa->task.Init(&Close, wa);
  AsyncTaskExecutor::SubmitTask(&wa->task);
}

}  // namespace vexa::fs
