// Who asks, and what the mode bits let him do.
#pragma once

#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <vector>

#include "fs/proto/security.pb.h"

namespace vexa::cluster {

enum Right { kExecute = 1, kWrite = 2, kRead = 4 };

struct User {
  uint32_t uid = 0;
  std::vector<uint32_t> gids;

  explicit User(const fs::CredentialsMsg& creds)
      : uid(creds.uid()), gids(creds.gids().begin(), creds.gids().end()) {}

  // Whoever started the cluster is as good as root in it.
  bool IsRoot() const {
    static const uint32_t starter = getuid();
    return uid == 0 || uid == starter;
  }
  bool InGroup(uint32_t gid) const {
    return std::find(gids.begin(), gids.end(), gid) != gids.end();
  }
  bool May(int rights, uint32_t owner, uint32_t group, uint32_t mode) const {
    if (IsRoot()) return true;
    const int shift = uid == owner ? 6 : InGroup(group) ? 3 : 0;
    return (static_cast<int>(mode >> shift) & rights) == rights;
  }
};

}  // namespace vexa::cluster
