// The calls of a mount's daemon, without a kernel. Lookups, attributes and small reads in many
// directories are all answered by servers: 64 at a time, compared with one after another and with
// blocking calls from 64 threads. Then what reads and writes allocate when they need no server.
#include <fcntl.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "bench/allocations.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_files.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_mount.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

// Drives the asynchronous calls of a mount's daemon directly and compares 64 at a time with one at
// a time and with 64 blocking threads. Main connects, and MakeFiles fills the global list of open
// files that everything else uses. A Worker's callback starts its next call, so the number of
// workers is the number of calls under way. Counted runs single calls and adds up the allocations
// of the calling thread and of the thread that completes them.
constexpr int kFiles = 256, kOps = 5'000, kAtOnce = 64;
constexpr uint32_t kBytes = 4096;

hdfsFS fs = nullptr;

void Require(bool holds, const char* what) {
  if (holds) return;
  perror(what);
  abort();
}

struct File {
  FuseFid dir = {};  // each in a directory of its own
  FuseFid fid = {};
  hdfsFile handle = nullptr;
};
std::vector<File> files(kFiles);

enum What { kLookup, kGetAttr, kRead };

// Where calls leave their results.
struct Results {
  FuseFid fid = {};
  FuseFileAttr attr = {};
  iovec iov[2] = {};
  void* pages[2] = {};
  int count = 0, past = 0;
  bool eof = false;

  // Gives the pages of a read back through the handle they were read from; it's needed after each
  // read, before the results are used again.
  void Release(const File& file) { release_pages(file.handle, pages, count, past); }
};

// Makes one call after another. Many workers are under way at the same time.
struct Worker {
  const What what;
  std::atomic<int>& next;
  File* file = nullptr;
  Results r = {};
  SyncWrapper done = {};

  // Takes the next number from the counter that all workers share, and starts that call. Each
  // worker stops at the first number past the end and signals once, so 64 workers leave the
  // counter at 5064. Files are taken in turn: call 300 goes to file 44 of the 256.
  void Go() {
    const int i = next++;
    if (i >= kOps) return SyncWrapper::Signal(&done, 0);
    file = &files[static_cast<size_t>(i) % files.size()];
    switch (what) {
      case kLookup:
        return lookup_async_ll(fs, &file->dir, "file", &r.fid, &r.attr, nullptr, &Done, this,
                               nullptr);
      case kGetAttr:
        return getattr_async_ll(fs, &file->fid, &r.attr, nullptr, SERVER, nullptr, &Done, this,
                                nullptr);
      case kRead:
        return read_async_ll(fs, file->handle, r.iov, &r.count, 0, kBytes, &r.eof, r.pages, &r.past,
                             0, 1, nullptr, &Done, this, nullptr);
    }
  }
  static void Done(void* arg, int result) {
    auto* const self = static_cast<Worker*>(arg);
    // A read returns its number of bytes, the other calls 0. A short read therefore counts as a
    // failure.
    Require(result == (self->what == kRead ? int{kBytes} : 0), "a call");
    // This has to precede Go, which sets the worker's file anew and lets the next read overwrite
    // the pages.
    if (self->what == kRead) self->r.Release(*self->file);
    self->Go();
  }
};

auto Async(What what, int atOnce) {
  return [what, atOnce] {
    std::atomic<int> next{0};
    // The calls under way hold pointers to their workers. Held by unique_ptr, the workers stay in
    // place while the vector grows.
    std::vector<std::unique_ptr<Worker>> workers;
    for (int i = 0; i < atOnce; ++i) {
      workers.emplace_back(new Worker{what, next});
      workers.back()->Go();
    }
    // Waits for every worker, since the counter and the workers end with this round.
    for (auto& worker : workers) worker->done.Wait();
  };
}

bool Call(What what, File& file) {
  Results r;
  if (what == kLookup) return lookup_ll(fs, &file.dir, "file", &r.fid, &r.attr) == 0;
  if (what == kGetAttr) return getattr_ll(fs, &file.fid, &r.attr, nullptr, SERVER) == 0;
  const bool read = read_ll(fs, file.handle, r.iov, &r.count, 0, kBytes, &r.eof, r.pages, &r.past,
                            0, 1) == int{kBytes};
  // Pages are released whether or not the read was complete.
  r.Release(file);
  return read;
}

auto Blocking(What what) {
  return [what] {
    std::atomic<int> next{0};
    bench::InThreads(kAtOnce, [&](int) {
      // Each thread sets the user for itself before its calls, as Main does for its own thread.
      fusePopulateUserInfo(fs, 0, 0, 0);
      for (int i; (i = next++) < kOps;) {
        Require(Call(what, files[static_cast<size_t>(i) % files.size()]), "a call");
      }
    });
  };
}

// Makes one call after another for one file, and counts what their threads allocate.
struct Counted {
  File& file;
  Results r = {};
  SyncWrapper* done = nullptr;
  // The completing thread's own counter, copied by the callback because Run can't read another
  // thread's counter.
  long there = 0;  // by the library's thread until then

  static void Done(void* arg, int result) {
    auto* const self = static_cast<Counted*>(arg);
    Require(result == int{kBytes}, "a call");
    // Writes never touch the results, so their count stays 0 and there's nothing to release.
    if (self->r.count) self->r.Release(self->file);
    // Stored before the signal, because Run reads it as soon as its wait ends.
    self->there = bench::allocationsOfThread;
    SyncWrapper::Signal(self->done, 0);
  }
  template <typename Start>
  void Run(const char* what, Start start) {
    // The first 2000 calls aren't counted, which leaves out what is allocated once and then
    // reused.
    constexpr int kWarm = 2'000, kCounted = 2'000;
    long before = 0;
    for (int i = 0; i < kWarm + kCounted; ++i) {
      // Both threads' counts so far. What they have grown by at the end, divided by 2000, is the
      // average: 100 allocations would print as 0.05.
      if (i == kWarm) before = bench::allocationsOfThread + there;
      SyncWrapper wrapper;
      done = &wrapper;
      start(i);
      wrapper.Wait();
    }
    printf("%-36s %5.2f (0)\n", what,
           static_cast<double>(bench::allocationsOfThread + there - before) / kCounted);
  }
};

void CountAllocations() {
  static char data[kBytes];
  iovec iov = {data, kBytes};
  // Two different files, so that the writes don't disturb what is cached for the reads.
  Counted read{files[0]}, write{files[1]};
  read.Run("allocations per cached read", [&](int) {
    Results& r = read.r;
    read_async_ll(fs, read.file.handle, r.iov, &r.count, 0, kBytes, &r.eof, r.pages, &r.past, 0, 0,
                  nullptr, &Counted::Done, &read, nullptr);
  });
  // Each write follows the one before: call 1 starts at byte 4096, call 2 at 8192. All share one
  // iovec, which is possible because Run waits for a call before it starts another.
  write.Run("allocations per buffered write", [&](int i) {
    writev_async_ll(fs, write.file.handle, &iov, 1, uint64_t{kBytes} * static_cast<uint64_t>(i),
                    kBytes, nullptr, &Counted::Done, &write, nullptr);
  });
}

void MakeFiles() {
  FuseFid root = {};
  FuseFileAttr attr = {};
  Require(getattrpath_ll(fs, "/", &root, &attr) == 0, "getattr");
  const std::string text(kBytes, 'x');
  for (int i = 0; i < kFiles; ++i) {
    File& file = files[static_cast<size_t>(i)];
    Require(mkdir_ll(fs, &root, ("dir" + std::to_string(i)).c_str(), 0, 0755, true, &file.dir,
                     &attr) == 0,
            "mkdir");
    Require(create_ll(fs, &file.dir, "file", 0, 0, 0644, nullptr, nullptr, &file.fid, &attr) == 0,
            "create");
    file.handle = open_ll(fs, &file.fid, O_RDWR, 0, nullptr, nullptr, nullptr, nullptr, 0, true);
    // Each file gets exactly the 4 KiB that a read asks for. The flush keeps these writes from
    // still being pending when the measurements begin.
    Require(file.handle && fuseWrite(fs, file.handle, text.data(), kBytes, 0) == int{kBytes} &&
                flush_ll(fs, file.handle, false) == 0,
            "write");
  }
}

void Main() {
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  init_params_t config = {};
  config.ra_sessions = 16;
  config.asyncMode = true;
  Require(fuseInit(nullptr, &config) == 0 && fuseConnectCluster("local", &fs, nullptr) == 0,
          "start");
  fusePopulateUserInfo(fs, 0, 0, 0);
  MakeFiles();
  const struct {
    What what;
    const char* name;
  } all[] = {{kLookup, "lookups"}, {kGetAttr, "attributes"}, {kRead, "reads of 4 KiB"}};
  for (const auto& [what, name] : all) {
    const std::string text = std::string(name) + ", 64 at a time";
    bench::Compare((text + " (3)").c_str(), "one after another", kOps, Async(what, kAtOnce),
                   Async(what, 1), "million/s");
    bench::Compare((text + " (0.7)").c_str(), "64 threads", kOps, Async(what, kAtOnce),
                   Blocking(what), "million/s");
  }
  // Comes last because its writes make the second file grow to about 16 MB.
  CountAllocations();
  // The handles belong to the connection, so they're closed before it is.
  for (File& file : files) closefile_ll(fs, file.handle, true);
  hdfsDisconnect(fs);
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::Main(); }
