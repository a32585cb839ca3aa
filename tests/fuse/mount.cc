#include "tests/fuse/mount.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <thread>

namespace vexa::mount {

Mount g_mount;

fuse_ino_t Numbers::Of(const FuseFid& fid) {
  const std::lock_guard lock(mutex_);
  const auto [entry, isNew] =
      numbers_.try_emplace({uint64_t{fid.cid} << 32 | fid.cinum, fid.uniq}, fids_.size() + 1);
  if (isNew) fids_.push_back(fid);
  return entry->second;
}

FuseFid Numbers::FidOf(fuse_ino_t ino) {
  const std::lock_guard lock(mutex_);
  return fids_[ino - 1];
}

// Calls made from a callback find the credentials here, because their request has looked them up
// before.
void* Mount::CredsOf(const fuse_ctx* ctx) {
  {
    const std::lock_guard lock(mutex_);
    const auto known = creds_.find({ctx->uid, ctx->gid});
    if (known != creds_.end()) return known->second;
  }
  FuseCreds who = {.uid = ctx->uid, .gid = ctx->gid, .clientIp = 0};
  void* made = nullptr;
  Answer answer;
  get_client_creds(fs, &who, &made, &Answer::Take, &answer, nullptr);
  answer.Wait();
  const std::lock_guard lock(mutex_);
  const auto [entry, isNew] = creds_.try_emplace({ctx->uid, ctx->gid}, made);
  if (!isNew) clear_client_creds(fs, made);
  return entry->second;
}

void Mount::Opened(hdfsFile file) {
  const std::lock_guard lock(mutex_);
  files_.insert(file);
}

void Mount::Closing(hdfsFile file) {
  const std::lock_guard lock(mutex_);
  files_.erase(file);
  written_.erase(file);
}

void Mount::Written(hdfsFile file) {
  const std::lock_guard lock(mutex_);
  written_.insert(file);
}

bool Mount::TakeWritten(hdfsFile file) {
  const std::lock_guard lock(mutex_);
  return written_.erase(file) != 0;
}

void Mount::CloseAll() {
  std::unique_lock lock(mutex_);
  allEnded_.wait(lock, [this] { return numCalls_ == 0; });
  for (const hdfsFile file : files_) closefile_ll(fs, file, true);
  files_.clear();
}

void Mount::Started() {
  const std::lock_guard lock(mutex_);
  ++numCalls_;
}

void Mount::Ended() {
  const std::lock_guard lock(mutex_);
  if (--numCalls_ == 0) allEnded_.notify_all();
}

namespace {

// Tells the cluster that the mount is alive.
class Heart {
 public:
  Heart(const char* mountPath) : mountPath_(mountPath), thread_([this] { Beat(); }) {}
  ~Heart() {
    {
      const std::lock_guard lock(mutex_);
      stops_ = true;
    }
    wake_.notify_all();
    thread_.join();
  }

 private:
  void Beat() {
    uint32_t intervalMs = 10000;
    uint64_t fsId = 0;
    int mustRegister = 1;
    std::unique_lock lock(mutex_);
    while (!stops_) {
      lock.unlock();
      int givesUp = 0;
      if (mustRegister) {
        mustRegister = fuseRegister(g_mount.fs, mountPath_, 0, &fsId, &givesUp, false, intervalMs,
                                    nullptr) != 0;
        if (givesUp) fuseLogging(3, __LINE__, 1, "the cluster doesn't register the mount");
      } else {
        fuseHeartbeat(g_mount.fs, fsId, &mustRegister, false, &intervalMs);
      }
      lock.lock();
      if (givesUp) return;
      wake_.wait_for(lock, std::chrono::milliseconds(intervalMs), [this] { return stops_; });
    }
  }

  const char* const mountPath_;
  std::mutex mutex_;
  std::condition_variable wake_;
  bool stops_ = false;
  std::thread thread_;
};

int Fail(const char* what) {
  fprintf(stderr, "vexa-mount: %s: %s\n", what, strerror(errno));
  return 1;
}

// Raises the kernel's limit, which otherwise holds whatever `Init` says.
void AllowReadAhead(const char* mountPath) {
  struct statx root;
  // This doesn't ask the daemon. If it did, and were killed meanwhile, it would never end.
  if (statx(AT_FDCWD, mountPath, AT_STATX_DONT_SYNC, 0, &root) != 0) return;
  const std::string device =
      std::to_string(root.stx_dev_major) + ':' + std::to_string(root.stx_dev_minor);
  std::ofstream("/sys/class/bdi/" + device + "/read_ahead_kb") << kReadAhead / 1024;
}

// Serves until the mount is unmounted. Only mounted clusters need heartbeats.
int Serve(const char* mountPath, const fuse_lowlevel_ops& operations) {
  // Open files aren't checked for rights: the kernel does it, by owner and mode.
  std::string options = "default_permissions,allow_other,max_read=" + std::to_string(kMaxRead);
  char name[] = "vexa-mount", option[] = "-o";
  char* words[] = {name, option, options.data(), nullptr};
  fuse_args args = FUSE_ARGS_INIT(3, words);
  fuse_session* const session = fuse_session_new(&args, &operations, sizeof operations, nullptr);
  if (!session || fuse_set_signal_handlers(session) != 0) return Fail("no session");
  g_mount.session = session;
  if (fuse_session_mount(session, mountPath) != 0) return Fail(mountPath);
  AllowReadAhead(mountPath);
  puts("mounted");
  fflush(stdout);
  {
    std::unique_ptr<Heart> heart;
    if (g_mount.fs) heart = std::make_unique<Heart>(mountPath);
    fuse_loop_config* const config = fuse_loop_cfg_create();
    // Programs that wait for an absent server may keep a thread each. By default there are ten.
    fuse_loop_cfg_set_max_threads(config, 1000);
    fuse_session_loop_mt(session, config);
    fuse_loop_cfg_destroy(config);
  }
  g_mount.CloseAll();  // the kernel has to get its answers first
  fuse_session_unmount(session);
  return 0;
}

int ServeCluster(const char* cluster, const char* mountPath) {
  init_params_t config = {};
  config.ra_sessions = 16;
  config.usePhantomFilesDir = true;
  config.asyncMode = g_mount.isAsync;
  if (fuseInit(nullptr, &config) != 0) return Fail("no start");
  if (fuseConnectCluster(cluster, &g_mount.fs, nullptr) != 0) return Fail(cluster);
  FuseFid root = {};
  FuseFileAttr attr = {};
  fusePopulateUserInfo(g_mount.fs, 0, 0, 0);
  if (getattrpath_ll(g_mount.fs, "/", &root, &attr) != 0) return Fail("no root directory");
  g_mount.numbers = std::make_unique<Numbers>(root);
  if (const int failed = Serve(mountPath, kOperations)) return failed;
  return hdfsDisconnect(g_mount.fs) == 0 ? 0 : Fail("disconnect");
}

}  // namespace

}  // namespace vexa::mount

// vexa-mount [--blocking | --memory] CLUSTER DIRECTORY: writes "mounted" and serves until it is
// unmounted.
int main(int argc, char** argv) {
  using namespace vexa::mount;
  const std::string form = argc == 4 ? argv[1] : "";
  if (argc < 3 || argc > 4 || (argc == 4 && form != "--blocking" && form != "--memory")) {
    fprintf(stderr, "usage: vexa-mount [--blocking | --memory] CLUSTER DIRECTORY\n");
    return 2;
  }
  g_mount.isAsync = form.empty();
  const char* const directory = argv[argc - 1];
  const int result = form == "--memory" ? Serve(directory, kMemoryOperations)
                                        : ServeCluster(argv[argc - 2], directory);
  fflush(nullptr);
  _Exit(result);  // the library's threads run until then
}
