// The user of a request, and what an object lets this user do.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"

namespace vexa::cluster {

// For directories, kWrite allows new entries and kRemove allows removing them.
enum Right { kExecute = 1, kWrite = 2, kRead = 4, kRemove = 8 };

// An object's owner, and what others may do with it.
struct Access {
  uint32_t uid = 0, gid = 0, mode = 0;
  bool directory = false;
  std::shared_ptr<const fs::FileACEs> expressions;  // null: there are none
};

struct User {
  uint32_t uid = 0;
  std::vector<uint32_t> gids;

  explicit User(const fs::CredentialsMsg& creds)
      : uid(creds.uid()), gids(creds.gids().begin(), creds.gids().end()) {}

  // The user who started the cluster counts as root, too.
  bool IsRoot() const;
  bool InGroup(uint32_t gid) const {
    return std::find(gids.begin(), gids.end(), gid) != gids.end();
  }
  // Each right may come from the mode or from an expression.
  bool May(int rights, const Access& access) const;
  // Evaluates an expression in postfix form, such as "u:7 g:20 |". A malformed one holds for
  // nobody. The cluster knows no roles.
  bool Fits(const std::string& expression) const;
};

}  // namespace vexa::cluster
