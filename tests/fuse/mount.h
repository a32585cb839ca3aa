// A daemon that mounts a cluster through the library, for tests: it serves the kernel's requests
// with the library's calls for mounts, in one of their two forms.
#pragma once

#define FUSE_USE_VERSION 314
#include <fuse3/fuse_lowlevel.h>

#include <atomic>
#include <cerrno>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/libhdfs/fuse_files.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_mount.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"

namespace vexa::mount {

// Waits for a callback. Both forms of a call leave their error in errno.
class Answer {
 public:
  static void Take(void* arg, int result) {
    auto* const answer = static_cast<Answer*>(arg);
    answer->result_ = result;
    answer->err_ = errno;
    answer->isThere_.store(1, std::memory_order_release);
    answer->isThere_.notify_one();
  }
  int Wait() {
    isThere_.wait(0, std::memory_order_acquire);
    return result_;
  }
  int err() const { return err_; }

 private:
  int result_ = 0;
  int err_ = 0;
  std::atomic<int> isThere_{0};
};

// The kernel knows files by one number each. A file keeps its number for as long as the daemon
// lives, so that what the kernel remembers of it stays right.
class Numbers {
 public:
  explicit Numbers(const FuseFid& root) { Of(root); }  // 1 = FUSE_ROOT_ID

  fuse_ino_t Of(const FuseFid& fid);
  FuseFid FidOf(fuse_ino_t ino);

 private:
  std::mutex mutex_;
  std::vector<FuseFid> fids_;
  std::map<std::pair<uint64_t, uint32_t>, fuse_ino_t> numbers_;
};

// One for the process. Requests arrive on many threads, and end on them or on the library's.
struct Mount {
  hdfsFS fs = nullptr;
  fuse_session* session = nullptr;
  bool isAsync = true;
  std::unique_ptr<Numbers> numbers;

  // The credentials for which an asynchronous call acts. They are looked up once and kept.
  void* CredsOf(const fuse_ctx* ctx);

  // Open files. At the end, those that the kernel hasn't released are closed, too.
  void Opened(hdfsFile file);
  void Closing(hdfsFile file);
  void CloseAll();
  // Of those, the ones that have been written to since their last flush.
  void Written(hdfsFile file);
  bool TakeWritten(hdfsFile file);

  // Asynchronous calls, until their callback has done its work. CloseAll waits for them.
  void Started();
  void Ended();

 private:
  std::mutex mutex_;
  std::map<std::pair<uid_t, gid_t>, void*> creds_;
  std::set<hdfsFile> files_, written_;
  int numCalls_ = 0;
  std::condition_variable allEnded_;
};
extern Mount g_mount;

// Makes a call for a user, in the mount's form: `then` gets 0 or the errno. What the arguments
// point to has to last until then; `then` itself is a good place for it.
template <typename Blocking, typename Async, typename Then, typename... Args>
void CallFor(const fuse_ctx* ctx, Blocking blocking, Async async, Then then, Args... args) {
  if (!g_mount.isAsync) {
    fusePopulateUserInfo(g_mount.fs, ctx->uid, ctx->gid, 0);
    then(blocking(g_mount.fs, args...) ? errno : 0);
    return;
  }
  g_mount.Started();
  async(
      g_mount.fs, args..., g_mount.CredsOf(ctx),
      [](void* arg, int told) {
        const int err = told ? errno : 0;
        (*std::unique_ptr<Then>(static_cast<Then*>(arg)))(err);
        g_mount.Ended();
      },
      new Then(std::move(then)), nullptr);
}

// For the user of a request.
template <typename... Args>
void Call(fuse_req_t req, Args... args) {
  CallFor(fuse_req_ctx(req), std::move(args)...);
}

// Bytes in a read of the kernel's. Each one wakes several threads, which takes as long as copying
// the data.
constexpr unsigned kMaxRead = 256 * 1024;
// By default, the kernel has only one read under way while a program copies the data of another.
// The library can serve more.
constexpr unsigned kReadAhead = 4 * kMaxRead;
inline void Init(void*, fuse_conn_info* connection) {
  connection->max_read = kMaxRead;
  connection->max_readahead = kReadAhead;
}

extern const fuse_lowlevel_ops kOperations;
extern const fuse_lowlevel_ops kMemoryOperations;  // without a cluster

}  // namespace vexa::mount
