// Process-wide settings of the file client that are no options, or that can change while clients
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

  // Servers of this host may use the shared memory. Off as soon as a client acts for another user
  // than the one who runs the process.
  std::atomic<bool> configuredLocalIO{true};

  std::atomic<bool> isPrivilegedProcess{false};

  // Of a mount.
  std::atomic<bool> isNfs4Client{false};
  std::atomic<bool> usePhantomFilesDir{false};  // where removed files go that are still open
  std::atomic<bool> evenlySpreadData{false};
  // Data that is sent at once is copied to the shared memory first, from where a server of this
  // host takes it faster than from the network.
  std::atomic<bool> fastLocalDirectIO{false};
  std::atomic<uint32_t> libIndex{0};  // of this library among those that the daemon has loaded
};

extern ClientSettings g_clientSettings;

// This process is the object-store gateway: what it keeps in files are objects, which are read only
// once they are synced. From its first connect on.
extern std::atomic<bool> g_isZelk;

// Counters of this process, never null. Once the library has started, monitoring tools see them.
extern std::atomic<ClientStats*> clientStats;
extern int g_clientShmid;  // the segment that holds them; -1 without one. Set at start-up

}  // namespace vexa::fs
