// The cluster as a whole: its servers, what they hold, and the home directory that a client is
// pointed at.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "tests/cluster/echo.h"
#include "tests/cluster/files.h"
#include "tests/cluster/places.h"
#include "tests/cluster/server.h"
#include "tests/cluster/users.h"
#include "tests/cluster/zuve.h"

namespace vexa::cluster {

class Cluster {
 public:
  // Two volumes: the root one, and `vol.projects`, which is mounted at /projects.
  explicit Cluster(std::string home);

  // Starts the servers and writes the home directory. False, with a message on standard error,
  // when that fails.
  bool Start();

  const std::string& home() const { return home_; }
  Backstage& backstage() { return backstage_; }
  const std::vector<std::unique_ptr<Server>>& servers() const { return servers_; }
  Server* Find(const std::string& name) const;
  Places& places() { return places_; }
  Users& users() { return users_; }
  FileServer& files() { return files_; }

  // From one thread at a time. A stopped server comes back on its old port.
  bool Start(Server* server);
  void Stop(Server* server);

 private:
  void MountProjects();
  bool WriteHome() const;

  const std::string home_;
  Backstage backstage_;
  Places places_;
  Users users_;
  Echo echo_;
  FileServer files_;
  Zuve zuve_;
  std::vector<std::unique_ptr<Server>> servers_;  // zuve0 to zuve2, fs0, fs1
};

}  // namespace vexa::cluster
