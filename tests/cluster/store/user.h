// Who asks, and what an object lets him do.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"

namespace vexa::cluster {

// kRemove is for a directory whose entries go, beside kWrite for new ones.
enum Right { kExecute = 1, kWrite = 2, kRead = 4, kRemove = 8 };

// Whose an object is, and what others may do with it.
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

  // Whoever started the cluster is as good as root in it.
  bool IsRoot() const;
  bool InGroup(uint32_t gid) const {
    return std::find(gids.begin(), gids.end(), gid) != gids.end();
  }
  // Each right is given by the mode or by an expression.
  bool May(int rights, const Access& access) const;
  // The value of an expression in postfix form, such as "u:7 g:20 |". It holds for nobody when it
  // is malformed, and the cluster knows no roles.
  bool Fits(const std::string& expression) const;
};

}  // namespace vexa::cluster
