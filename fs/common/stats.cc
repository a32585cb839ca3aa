/*
 * Creates and attaches System V segments that begin with a Stats record, enters the process in the
 * record's table, and changes a segment's owner and rights. CreateShm and AttachShm by key both
 * end in AttachShm by id, which refuses a segment known to be too small for the record;
 * CreateAnonymousShm attaches its new segment itself. Remote calls are counted in the record that
 * serverStats points to, or in a private one while it is null.
 */
#include "fs/common/stats.h"

#include <grp.h>
#include <pwd.h>
#include <sys/ipc.h>
#include <sys/shm.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <string>
#include <vector>

#include "fs/common/util.h"

namespace vexa::fs {

std::atomic<Stats*> serverStats{nullptr};

// The choice is made at each call, so a reference kept from before serverStats was set goes on
// counting in the private record, whose numbers aren't carried over.
RpcStats& MyRpcStats() {
  static constinit RpcStats unpublished{};
  Stats* published = serverStats.load(std::memory_order_acquire);
  return published ? published->rpc : unpublished;
}

int Stats::GetBrennPort() {
  constexpr int kDefaultPort = 5660;
  const std::string path = VexaHome() + "/conf/brenn.conf";
  FILE* f = fopen(path.c_str(), "re");
  if (!f) {
    printf("cant open %s. shm key uses default port %d\n", path.c_str(), kDefaultPort);
    return kDefaultPort;
  }
  char line[128];
  int port;
  bool found = false;
  while (!found && fgets(line, sizeof line, f)) {
    // The key must start the line: "brenn.server.port=7222" gives 7222, while a leading space or #
    // prevents a match. The first match ends the search.
    found = sscanf(line, "brenn.server.port=%d", &port) == 1;
  }
  fclose(f);
  if (found) {
    printf("shm key uses port %d\n", port);
    return port;
  }
  printf("no brenn.server.port found. shm key uses default port %d\n", kDefaultPort);
  return kDefaultPort;
}

Stats* Stats::CreateShm(key_t key, size_t size, StatsProcessId id, int mode) {
  int shmid;
  // The mask keeps other bits of mode out of the flags. An existing segment smaller than size
  // makes shmget fail; it is then found with size 0, which fits any, and removed. This repeats,
  // since another process may create one in between.
  while ((shmid = shmget(key, size, IPC_CREAT | (mode & 0777))) < 0) {
    const int old = shmget(key, 0, 0);
    if (old < 0) {
      printf("***shmget failed, key %d, errno %d\n", key, errno);
      return nullptr;
    }
    if (shmctl(old, IPC_RMID, nullptr) != 0) {
      printf(
          "ERROR: shmctl IPC_RMID of old shmid failed, errno %d. To remove old shmid, Run ipcrm "
          "-M %d\n",
          errno, key);
      return nullptr;
    }
  }
  return AttachShm(shmid, id);
}

Stats* Stats::CreateAnonymousShm(size_t size, int* shmid, StatsProcessId id) {
  *shmid = shmget(IPC_PRIVATE, size, IPC_CREAT | 0666);
  if (*shmid < 0) {
    fprintf(stderr, "***shmget failed, errno %d\n", errno);
    return nullptr;
  }
  void* addr = shmat(*shmid, nullptr, 0);
  const bool attached = addr != reinterpret_cast<void*>(-1);
  if (!attached) {
    fprintf(stderr, "shmat: could not attach to shared memory id %d, errno %d\n", *shmid, errno);
  }
  // Marked for removal right after attaching, so that a crash leaves nothing behind: Linux keeps
  // the memory until the last detach. A failed attach comes here too, or the segment would stay.
  if (shmctl(*shmid, IPC_RMID, nullptr) != 0) {
    fprintf(stderr, "Failed shm-rmid for shmid %d, error %d\n", *shmid, errno);
    if (attached) shmdt(addr);
    return nullptr;
  }
  if (!attached) return nullptr;
  auto* stats = static_cast<Stats*>(addr);
  stats->FillProcessInfo(id);
  return stats;
}

Stats* Stats::AttachShm(key_t key, size_t size, StatsProcessId id) {
  const int shmid = shmget(key, size, 0);
  if (shmid >= 0) return AttachShm(shmid, id);
  printf("***shmget failed, key %d, errno %d\n", key, errno);
  return nullptr;
}

Stats* Stats::AttachShm(int shmid, StatsProcessId id) {
  const bool readOnly = id == StatsProcessIdMonitor;
  shmid_ds record;
  if (shmctl(shmid, IPC_STAT, &record) == 0 && record.shm_segsz < sizeof(Stats)) {
    printf("shmat: could not attach, errno %d\n", EINVAL);
    return nullptr;
  }
  void* addr = shmat(shmid, nullptr, readOnly ? SHM_RDONLY : 0);
  if (addr == reinterpret_cast<void*>(-1)) {
    printf("shmat: could not attach, errno %d\n", errno);
    return nullptr;
  }
  auto* stats = static_cast<Stats*>(addr);
  // Writing to the read-only mapping would crash the monitor.
  if (!readOnly) stats->FillProcessInfo(id);
  return stats;
}

void Stats::FillProcessInfo(StatsProcessId id) {
  static constexpr const char* kNames[StatsProcessIdMax] = {
      "BRENN", "HSTATS", "NFS", "FUSE", "CLNT", "DBGW", "DIZU", "MONITOR", "SORNGW", "ZELK"};
  // The id must be below StatsProcessIdMax, and kNames must follow the enum's order. A second
  // process of the same kind overwrites the first one's slot.
  StatsProcessInfo& slot = attachedProcesses[id];
  snprintf(slot.procName, sizeof slot.procName, "%s", kNames[id]);
  slot.pid = getpid();
  slot.startTime = GetProcessStartTime();
  lastPid = slot.pid;
}

int Stats::ShmChangePerms(key_t key, size_t size, int mode, const char* user, const char* group) {
  const int shmid = shmget(key, size, IPC_CREAT | 0666);
  if (shmid < 0) {
    const int err = errno;
    printf("Could not get the shared memory with key %d\n", key);
    return err;
  }
  shmid_ds record;
  // IPC_SET writes user, group and mode together, so the current values are read first and only
  // the requested ones replaced.
  if (shmctl(shmid, IPC_STAT, &record) != 0) {
    const int err = errno;
    printf("Could not perform IPC_STAT on shared memory with id %d\n", shmid);
    return err;
  }
  std::vector<char> buf(64 << 10);
  if (user) {
    passwd entry;
    passwd* found = nullptr;
    const int err = getpwnam_r(user, &entry, buf.data(), buf.size(), &found);
    if (!found) {
      printf("Could not get the %s user details\n", user);
      // getpwnam_r returns 0 when there is simply no such user, so ENOENT takes its place.
      return err ? err : ENOENT;
    }
    record.shm_perm.uid = found->pw_uid;
  }
  if (group) {
    ::group entry;
    ::group* found = nullptr;
    const int err = getgrnam_r(group, &entry, buf.data(), buf.size(), &found);
    if (!found) {
      printf("Could not get %s group details\n", group);
      return err ? err : ENOENT;
    }
    record.shm_perm.gid = found->gr_gid;
  }
  if (mode) record.shm_perm.mode = static_cast<decltype(record.shm_perm.mode)>(mode & 0777);
  if (shmctl(shmid, IPC_SET, &record) != 0) {
    const int err = errno;
    printf("Could not set appropriate permissions to shared memory with id %d\n", shmid);
    return err;
  }
  return 0;
}

}  // namespace vexa::fs
