// The cluster as a whole: its servers, what they hold, and the home directory that a client is
// pointed at.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tests/cluster/echo.h"
#include "tests/cluster/server.h"

namespace vexa::cluster {

class Cluster {
 public:
  explicit Cluster(std::string home) : home_(std::move(home)) {}

  // Starts the servers and writes the home directory. False, with a message on standard error,
  // when that fails.
  bool Start();

  const std::string& home() const { return home_; }
  Backstage& backstage() { return backstage_; }
  const std::vector<std::unique_ptr<Server>>& servers() const { return servers_; }
  Server* Find(const std::string& name) const;

 private:
  bool WriteHome() const;

  const std::string home_;
  Backstage backstage_;
  Echo echo_;
  std::vector<std::unique_ptr<Server>> servers_;  // zuve0 to zuve2, fs0, fs1
};

}  // namespace vexa::cluster
