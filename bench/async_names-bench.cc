// Lookups, attributes and small reads for callers who can't wait, in many directories: 64 at a time
// beside one after another, and beside blocking calls from 64 threads. All of them ask servers.

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "bench/ratio.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/lookup.h"
#include "fs/client/fileclient/cc/async/stream_async.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/create.h"
#include "fs/client/fileclient/cc/settings.h"
#include "fs/client/fileclient/cc/vexa_thread_pool.h"
#include "tests/support/cluster.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

constexpr int kFiles = 256, kOps = 5'000, kAtOnce = 64;
constexpr uint32_t kRead = 4096;

void Require(bool holds, const char* what) {
  if (holds) return;
  fprintf(stderr, "%s failed\n", what);
  abort();
}

struct File {
  Fid dir;  // each in a directory of its own
  InodeRef inode;
  std::unique_ptr<InodePlus> stream;
};

enum What { kLookup, kGetAttr, kReadDirect };

// One of those that are under way at the same time: its operations come one after another.
struct Worker {
  VexClient& client;
  const std::vector<File>& files;
  const What what;
  std::atomic<int>& next;
  GlobalDispatchWA link{};
  LookupFidWA lookup{};
  GetAttrWA attrs{};
  char buffer[kRead] = {};
  const File* file = nullptr;
  SyncWrapper done{};

  // On the queue of the file's directory.
  void Go() {
    const int i = next++;
    if (i >= kOps) return SyncWrapper::Signal(&done, 0);
    file = &files[static_cast<size_t>(i) % files.size()];
    GlobalDispatch::ExecuteAt(GetBrennCpuQid(file->dir), &Start, this, 0, &link);
  }
  static void Start(void* arg, int) {
    auto* const self = static_cast<Worker*>(arg);
    switch (self->what) {
      case kLookup:
        self->lookup.path = "file";
        self->lookup.options = {.startFid = &self->file->dir, .skipCache = true};
        return self->lookup.Start(self->client, &Done, self);
      case kGetAttr:
        self->attrs.fid = self->file->inode->primaryFid();
        self->attrs.skipCacheRead = true;
        return self->attrs.Start(self->client, &Done, self);
      case kReadDirect:
        return preadAsync(self->file->stream.get(), {.pos = 0, .length = kRead}, self->buffer,
                          &Done, self);
    }
  }
  static void Done(void* arg, int result) {
    auto* const self = static_cast<Worker*>(arg);
    Require(result == (self->what == kReadDirect ? int{kRead} : 0), "an operation");
    self->Go();
  }
};

auto Async(VexClient& client, const std::vector<File>& files, What what, int atOnce) {
  return [&client, &files, what, atOnce] {
    std::atomic<int> next{0};
    std::vector<std::unique_ptr<Worker>> workers;
    for (int i = 0; i < atOnce; ++i) {
      workers.emplace_back(new Worker{client, files, what, next});
      workers.back()->Go();
    }
    for (auto& worker : workers) worker->done.Wait();
  };
}

auto Blocking(VexClient& client, const std::vector<File>& files, What what) {
  return [&client, &files, what] {
    std::atomic<int> next{0};
    std::vector<std::thread> threads;
    for (int t = 0; t < kAtOnce; ++t) {
      threads.emplace_back([&] {
        for (int i; (i = next++) < kOps;) {
          const File& file = files[static_cast<size_t>(i) % files.size()];
          WalkResult found;
          VexClntFileAttr attr;
          char buffer[kRead];
          const bool done =
              what == kLookup    ? LookupFid(client, "file",
                                             {.startFid = &file.dir, .skipCache = true}, &found) == 0
              : what == kGetAttr ? GetAttr(client, file.inode->primaryFid(), &attr, true) == 0
                                 : file.stream->pread(0, buffer, kRead) == kRead;
          Require(done, "a call");
        }
      });
    }
    for (std::thread& t : threads) t.join();
  };
}

void Main() {
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  VexClient* const client = connectCluster("local", {}, nullptr);
  Require(client && VexaThreadPool::InitForClient() == 0, "start");
  g_clientSettings.configuredLocalIO = false;

  std::vector<File> files(kFiles);
  MkdirsOptions options;
  options.attr.mode = 0755;
  for (int i = 0; i < kFiles; ++i) {
    File& file = files[i];
    Require(TraverseAndCreateDirs(*client, "/dir" + std::to_string(i), "", options, &file.dir,
                                  nullptr) == 0,
            "mkdir");
    CreateOp create(file.dir, "file");
    create.attr.mode = 0644;
    Require(CallFileServer(*client, &create) == 0, "create");
    file.inode = create.inode;
    test::Store(*client, file.inode.get(), 0, test::SomeBytes(kRead));
    file.stream = std::make_unique<InodePlus>(file.inode, INPUT_STREAM, nullptr);
  }
  const struct {
    What what;
    const char* name;
  } all[] = {{kLookup, "lookups"}, {kGetAttr, "attributes"}, {kReadDirect, "reads of 4 KiB"}};
  for (const auto& [what, name] : all) {
    const std::string text = std::string(name) + ", 64 at a time";
    bench::Compare(text.c_str(), "one after another", kOps, Async(*client, files, what, kAtOnce),
                   Async(*client, files, what, 1), "million/s");
    bench::Compare(text.c_str(), "64 threads", kOps, Async(*client, files, what, kAtOnce),
                   Blocking(*client, files, what), "million/s");
  }
  for (File& file : files) file.stream->closeFile(false);
  files.clear();
  ReleaseClient(client, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::Main(); }
