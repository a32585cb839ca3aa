// The object-store gateway's calls, compared with what they are made of: streams, and bare
// requests.
#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <functional>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "bench/allocations.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/data/syncfile.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/objectstore/host.h"
#include "fs/common/xorcrc32.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/rpc/dispatch.h"
#include "tests/support/cluster.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Times three workloads of the host's file calls against lower-level equivalents, then counts heap
// allocations of small writes and reads. Run connects first, because that fills in `handle`, on
// which Client() and the file calls depend. The asynchronous calls are driven in two ways: Ask
// blocks its thread until one has ended, while HostObject and BareObject chain them, each
// completion starting the next step. The chained objects share one Crowd, which decides whether an
// object goes round again or deletes itself.
const GniFileClientCalls& files = gniFileClientCalls;
constexpr size_t kPage = LargePagePool::kLargePage;
constexpr size_t kFileSize = 64 << 20;

uint64_t handle = 0;
VexClient& Client() { return *ClientOf(handle); }

// Appends the callback and its argument, which these calls take last, and blocks until the
// callback signals. Params and Args are deduced apart, so arguments such as nullptr or an int may
// differ from the declared types and convert at the call. Because Ask waits, results can be
// written to the caller's locals.
template <typename... Params, typename... Args>
int Ask(void (*call)(Params...), Args... args) {
  SyncWrapper done;
  call(args..., &SyncWrapper::Signal, &done);
  return done.Wait();
}

void Check(int err, const char* what) {
  if (err) printf("%s: error %d\n", what, err);
}

// ---- Whole files, in pages that the library takes over

uint64_t Open(const Fid& fid) {
  ::Fid hostFid = HostFidOf(fid);
  uint64_t fh = 0;
  Check(Ask(files.openFid, handle, &hostFid, O_CREAT | O_RDWR, &fh, nullptr), "open");
  return fh;
}

void WriteBehind(const Fid& fid, const std::string& data) {
  const uint64_t fh = Open(fid);
  // Each step copies a whole kPage, so kFileSize must be a multiple of it; otherwise the last
  // memcpy would read beyond `data`.
  for (size_t done = 0; done < kFileSize; done += kPage) {
    uint64_t page = 0;
    int count = 0;
    // The count, not the returned error, tells whether a page was handed out. While it stays 0 the
    // thread yields and asks again.
    while (count == 0) {
      Ask(gniSharedMemoryCalls.getSharedMemPages, 1, &page, &count);
      if (count == 0) std::this_thread::yield();
    }
    memcpy(reinterpret_cast<void*>(page), &data[done], kPage);
    iovec iov = {reinterpret_cast<void*>(page), kPage};
    ssize_t written = 0;
    // The page isn't released or reused here, since it belongs to the library from now on. That is
    // why each turn of the loop gets a new one.
    Check(Ask(files.fileWrite, fh, &iov, 1, static_cast<off_t>(done), &written, false), "write");
  }
  Check(Ask(files.fileClose, fh), "close");
}

void WriteStream(const InodeRef& file, const std::string& data) {
  InodePlus stream(file, OUTPUT_STREAM, nullptr);
  for (size_t done = 0; done < kFileSize; done += kPage) {
    if (stream.write(&data[done], kPage) != kPage) printf("a write failed\n");
  }
  Check(stream.closeFile(true), "close");
}

// ---- Small objects: made, written, synced and confirmed, many at a time

constexpr int kObjects = 2000, kAtATime = 64;
constexpr uint32_t kObjectSize = 4096;

// Runs kObjects operations, kAtATime of them at once. Each begins the next one itself, if Next()
// says so.
class Crowd {
 public:
  void Run(const std::function<void()>& begin) {
    // Both counters are set before anything begins, since an operation may end on another thread
    // while the loop is still starting others. Counting running_ up step by step could let it
    // touch 0 too early.
    left_ = kObjects;
    running_ = kAtATime;
    for (int i = 0; i < kAtATime; ++i) begin();
    while (running_ > 0) usleep(100);
  }
  // False when there is nothing left to begin.
  bool Next() {
    // fetch_sub returns the value from before. From 2000, the calls that see 2000 down to 65
    // return true, which begins 1936 more operations; with the first 64 that makes 2000. The last
    // 64 calls return false and bring running_ to 0, which lets Run return.
    if (left_.fetch_sub(1) > kAtATime) return true;
    --running_;
    return false;
  }

 private:
  std::atomic<int> left_{0};
  std::atomic<int> running_{0};
};
// One instance serves both kinds of object, as Compare runs its two sides in turn and Run leaves
// only when its crowd has finished.
Crowd crowd;

// Owns itself: it is created with new, passes through Make, Open, Write, Sync, Close and Closed,
// and is then used again or deleted. The results are members because each method returns before
// its call has ended.
struct HostObject {
  ::Fid fid = {};
  uint64_t snapId = 0, fh = 0, lblocks = 0, nblocks = 0, mtime = 0, size = 0;
  ssize_t written = 0;
  std::string data = std::string(kObjectSize, 'x');
  // Points into `data`, so `data` must be declared first, and an object must not be copied or
  // moved.
  iovec iov = {data.data(), data.size()};

  void Make() {
    ::Fid parent = HostFidOf(Client().GetRootFid());
    files.createDanglingFid(handle, parent.cid, &parent, 1, 9, 31, 0, 1 << 28, &fid, &snapId,
                            &Then<&HostObject::Open>, this);
  }
  void Open() {
    // Uses the fid that Make's call has stored, and fills in the `fh` that the three later steps
    // need.
    files.openFid(handle, &fid, O_CREAT | O_RDWR, &fh, nullptr, &Then<&HostObject::Write>, this);
  }
  void Write() { files.fileWrite(fh, &iov, 1, 0, &written, true, &Then<&HostObject::Sync>, this); }
  void Sync() {
    files.syncFileAndConfirm(fh, nullptr, nullptr, 1, &lblocks, &nblocks, &mtime, &size,
                             &Then<&HostObject::Close>, this);
  }
  void Close() { files.fileClose(fh, &Then<&HostObject::Closed>, this); }
  void Closed() {
    if (crowd.Next()) {
      Make();
    } else {
      delete this;
    }
  }
  // Turns a method into the plain function pointer that the calls accept, with the object as the
  // argument. An error is printed but doesn't end the chain, so that Closed still reaches
  // Crowd::Next; a chain that stopped early would leave Crowd::Run waiting forever.
  template <void (HostObject::*kNext)()>
  static void Then(void* object, int err) {
    Check(err, "object");
    (static_cast<HostObject*>(object)->*kNext)();
  }
};

// The same requests, each sent by itself.
class WriteOp : public FileServerOp {
 public:
  Fid fid;

 protected:
  int Prepare(VexClient& client) override {
    // Shared by all writes and never changed, so data_ may point to it for as long as an operation
    // lasts.
    static const std::string data(kObjectSize, 'x');
    data_ = {const_cast<char*>(data.data()), data.size()};
    route = {.procId = FileWriteMCProc, .fid = fid, .isUpdate = true, .name = "write"};
    auto& request = Messages<WriteFileRequest, WriteFileResponse>();
    fid.CopyTo(request.mutable_fid());
    request.set_offset(0);
    request.set_count(kObjectSize);
    request.set_isremote(true);
    auto* const block = request.add_blockinfo();
    block->set_iscompressed(false);
    block->set_length(kObjectSize);
    block->set_crc(
        XorCrc32::Compute(reinterpret_cast<const uint8_t*>(data.data()), data.size(), 0));
    return client.AddCredentials(request.mutable_creds());
  }
  // The 4096 bytes travel beside the request message, not in it. The payload gets a pointer to
  // data_, which is a member so that it outlives this call.
  int PrepareTry(VexClient&, const ServerChoice&, CallPayload* payload) override {
    payload->out = &data_;
    payload->numOut = 1;
    return 0;
  }
  int Finish(VexClient&, int err) override { return err; }

 private:
  iovec data_ = {};
};

// Needs no close, as it has no open file: getting the attributes stands where HostObject opens.
// The operations are members and are started anew in each round, so a round must have ended before
// Make runs again.
struct BareObject {
  CreateDanglingOp create;
  GetAttrOp attr;
  WriteOp write;
  SyncAndConfirmOp sync;
  SyncOptions confirm = {.confirmCreate = true, .verifyBlocks = 1};
  GlobalDispatchWA link;

  void Make() {
    create.cid = Client().GetRootFid().cid;
    create.parent = Client().GetRootFid();
    create.subType = FSTRegS3Object;
    create.chunkSize = 1 << 28;
    create.Start(Client(), &Then<&BareObject::Open>, this);
  }
  void Open() {
    // The fid is known only once the creation has ended, so the later operations can't be filled
    // in by Make.
    attr.fid = write.fid = sync.fid = create.fid;
    attr.Start(Client(), &Then<&BareObject::Write>, this);
  }
  void Write() { write.Start(Client(), &Then<&BareObject::Sync>, this); }
  void Sync() {
    // Only a pointer is stored, which is why `confirm` is a member and not a local.
    sync.options = &confirm;
    sync.needAttrs = true;
    sync.Start(Client(), &Then<&BareObject::Done>, this);
  }
  void Done() {
    if (crowd.Next()) {
      Make();
    } else {
      delete this;
    }
  }
  // On a file queue, like the gateway's.
  void Begin() {
    // Spreads the objects over the queues by giving each the next number. Only an object's first
    // Make is queued this way; later ones run straight from the completion of Sync.
    static std::atomic<uint32_t> turn{0};
    GlobalDispatch::ExecuteAt(GetBrennCpuQid({0, ++turn, 0}), &Then<&BareObject::Make>, this, 0,
                              &link);
  }
  template <void (BareObject::*kNext)()>
  static void Then(void* object, int err) {
    Check(err, "bare object");
    (static_cast<BareObject*>(object)->*kNext)();
  }
};

// ---- A file of many chunks, whose servers take a millisecond for each

constexpr uint64_t kChunks = 1000, kChunk = 65536;

// One call covers all chunks. It names the file by fid, with the client's handle in first place,
// where HostObject passes its open file. The four results aren't wanted, so they share one
// variable.
void SyncAll(const InodeRef& file) {
  ::Fid fid = HostFidOf(file->primaryFid());
  uint64_t n;
  Check(Ask(files.syncFileAndConfirm, handle, &fid, nullptr, int64_t{0}, &n, &n, &n, &n), "sync");
}

// Each sync ends before the next begins, and the primary fid comes after the chunks.
void SyncEach(const InodeRef& file) {
  Check(ForEachChunk(Client(), file.get(),
                     [](const Fid& fid) { return SyncFileAndConfirm(Client(), fid, {}); }),
        "sync of each");
  Check(SyncFileAndConfirm(Client(), file->primaryFid(), {}), "sync of the file");
}

// Counts once all pools are warm.
void CountAllocations(const char* call, const std::function<void(int)>& make) {
  constexpr int kTimes = 2000;
  long before = 0;
  for (int i = 0; i < 2 * kTimes; ++i) {
    // i runs from 0 to 3999. The first 2000 calls only warm up, and the count starts just before
    // call 2000, so the difference covers exactly kTimes calls.
    if (i == kTimes) before = bench::allocations;
    make(i);
  }
  printf("allocations for each %s of 100 bytes: %.3f\n", call,
         static_cast<double>(bench::allocations - before) / kTimes);
}

void CountAllocations() {
  const InodeRef file = test::NewFile(Client());
  const uint64_t fh = Open(file->primaryFid());
  CountAllocations("write", [&](int i) {
    uint64_t page = 0;
    int count = 0;
    do {
      Ask(gniSharedMemoryCalls.getSharedMemPages, 1, &page, &count);
    } while (count == 0);
    // Every write takes a page of its own for its 100 bytes. The 4000 writes lie end to end and
    // fill 400,000 bytes.
    iovec iov = {reinterpret_cast<void*>(page), 100};
    ssize_t written = 0;
    Ask(files.fileWrite, fh, &iov, 1, off_t{i} * 100, &written, false);
  });
  // Only its request to the server allocates.
  CountAllocations("read", [&](int i) {
    char bytes[100];
    iovec iov = {bytes, sizeof bytes};
    ssize_t read = 0;
    // Call i reads the offset that write i filled, so no read goes past the end of the file.
    Check(Ask(files.fileRead, fh, &iov, 1, off_t{i} * 100, &read), "read");
  });
  Check(Ask(files.fileClose, fh), "close");
}

void Run() {
  test::LocalCluster cluster;
  // The environment has to be set before getFS, which makes the client.
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  setenv("VEXA_CLIENT_ADDITIONAL_SHMEM", "67108864", 1);
  Check(Ask(files.getFS, nullptr, true, &handle), "connect");
  if (!handle) return;
  const std::string data = test::SomeBytes(kFileSize);

  std::vector<InodeRef> written;
  // Made outside the measured functions. Both sides and all rounds then write over the same eight
  // files.
  for (int i = 0; i < 8; ++i) written.push_back(test::NewFile(Client()));
  bench::Compare(
      "eight files written behind", "eight streams", 8 * kFileSize,
      [&] { bench::InThreads(8, [&](int i) { WriteBehind(written[i]->primaryFid(), data); }); },
      [&] { bench::InThreads(8, [&](int i) { WriteStream(written[i], data); }); });

  // Compare divides the count by a million, so a number of objects comes out as million/s.
  bench::Compare(
      "objects of 4 KiB, 64 at a time", "their requests", kObjects,
      [] { crowd.Run([] { (new HostObject)->Make(); }); },
      [] { crowd.Run([] { (new BareObject)->Begin(); }); }, "million/s");

  const InodeRef divided =
      test::NewFile(Client(), {.chunkSize = kChunk, .dataInPrimaryFid = false});
  // One byte at each multiple of 65536 is enough to give every chunk something to sync.
  for (uint64_t i = 0; i < kChunks; ++i) test::Store(Client(), divided.get(), i * kChunk, "x");
  // With at least 1 ms for each request, a round of SyncEach takes a second or more, so the ratio
  // mainly shows how many chunks SyncAll handles at once. The delay stays until Heal, which must
  // come before allocations are counted.
  const int delay =
      cluster.Inject({.procedure = SyncFileAndConfirmProc, .times = -1, .delayMs = 1});
  bench::Compare(
      "sync of 1,000 chunks", "one after the other", kChunks, [&] { SyncAll(divided); },
      [&] { SyncEach(divided); }, "million/s");
  cluster.Heal(delay);
  CountAllocations();
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
