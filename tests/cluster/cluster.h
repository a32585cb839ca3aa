// The cluster as a whole: its servers, what they hold, and the home directory that a client is
// pointed at.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tests/cluster/echo.h"
#include "tests/cluster/files.h"
#include "tests/cluster/gateway.h"
#include "tests/cluster/node.h"
#include "tests/cluster/places.h"
#include "tests/cluster/policies.h"
#include "tests/cluster/secrets.h"
#include "tests/cluster/server.h"
#include "tests/cluster/users.h"
#include "tests/cluster/zuve.h"

namespace vexa::cluster {

struct Options {
  std::string home;
  std::string name = "local";  // of the cluster
  bool secure = false;
  // Further options of the core-site file; they win over those that stand there anyhow.
  std::map<std::string, std::string> coreSite;
};

class Cluster {
 public:
  // Two volumes: the root one, and `vol.projects`, which is mounted at /projects.
  explicit Cluster(const Options& options);

  // Starts the servers and writes the home directory. False, with a message on standard error,
  // when that fails.
  bool Start();
  // Removes what clients of this home leave on the machine.
  void CleanUp();

  const std::string& home() const { return options_.home; }
  Backstage& backstage() { return backstage_; }
  const std::vector<std::unique_ptr<Server>>& servers() const { return servers_; }
  Server* Find(const std::string& name) const;
  Places& places() { return places_; }
  Users& users() { return users_; }
  FileServer& files() { return files_; }
  Gateway& gateway() { return gateway_; }
  Policies& policies() { return policies_; }
  Secrets* secrets() { return secrets_.get(); }  // null unless the cluster is secure

  // A ticket file, as a user has one.
  bool WriteTicket(const std::string& path, const Person& person, int64_t seconds);

  // From one thread at a time. A stopped server comes back on its old port.
  bool Start(Server* server);
  void Stop(Server* server);

 private:
  void MountProjects();
  bool WriteHome();

  const Options options_;
  const std::unique_ptr<Secrets> secrets_;
  Backstage backstage_;
  Places places_;
  Users users_;
  Echo echo_;
  FileServer files_;
  Zuve zuve_;
  Policies policies_;
  Gateway gateway_;
  NodeCommands commands_;
  AddressMonitor monitor_;
  std::vector<std::unique_ptr<Server>> servers_;
};

}  // namespace vexa::cluster
