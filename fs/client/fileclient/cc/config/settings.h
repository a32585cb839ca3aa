// Process-wide settings of the file client that aren't options, or that can change while clients
// exist. What is fixed at start-up is read from the options themselves (options.h).
#pragma once

#include <atomic>
#include <cstdint>

namespace vexa::fs {

struct ClientStats;  // fs/common/stats.h

struct ClientSettings {
  // How long locations of containers and volumes are trusted, in seconds; 0: for ever.
  std::atomic<uint32_t> expireCidCacheInSecs{43200};
  std::atomic<bool> disableHardMount{false};  // clients give up when no server answers

  // Servers of this host may use the shared memory. Turned off in containers that don't share their
  // host's, and as soon as a client acts for another user than the process's own or a server can't
  // use it.
  std::atomic<bool> configuredLocalIO{true};

  std::atomic<bool> isPrivilegedProcess{false};

  // Set by a mount.
  std::atomic<bool> isNfs4Client{false};
  // Removed files that are still open go to a hidden directory.
  std::atomic<bool> usePhantomFilesDir{false};
  std::atomic<bool> evenlySpreadData{false};
  // Data that is sent at once is first copied to the shared memory, because a server on this host
  // takes it from there faster than from the network.
  std::atomic<bool> fastLocalDirectIO{false};
  std::atomic<uint32_t> libIndex{0};  // of this library among those that the daemon has loaded
};

extern ClientSettings g_clientSettings;

// This process is the object-store gateway. Its files are objects, which are read only once they
// are synced. Set from its first connect on.
extern std::atomic<bool> g_isZelk;

// Counters of this process, never null. Once the library has started, monitoring tools can read
// them.
extern std::atomic<ClientStats*> clientStats;
extern int g_clientShmid;  // the segment that holds them; -1 without one. Set at start-up

}  // namespace vexa::fs
