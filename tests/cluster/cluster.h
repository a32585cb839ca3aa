// The whole cluster: its servers, their contents, and the home directory for its clients, whose
// code is in home.cc.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tests/cluster/control/orders.h"
#include "tests/cluster/services/tier.h"
#include "tests/cluster/store/store.h"
#include "tests/cluster/wire/secrets.h"
#include "tests/cluster/wire/server.h"

namespace vexa::cluster {

struct Options {
  std::string home;
  std::string name = "local";  // the cluster's
  bool secure = false;
  // Further options of the core-site file; they override the usual ones.
  std::map<std::string, std::string> coreSite;
};

class Cluster {
 public:
  // Two volumes: the root one, and `vol.projects`, which is mounted at /projects.
  explicit Cluster(const Options& options);

  // Starts the servers and writes the home directory. False, with a message on standard error,
  // when that fails.
  bool Start();
  // Removes what clients that used this home left on the machine.
  void CleanUp();

  const std::string& home() const { return options_.home; }
  Backstage& backstage() { return backstage_; }
  const std::vector<std::unique_ptr<Server>>& servers() const { return servers_; }
  Server* Find(const std::string& name) const;
  Orders& orders() { return orders_; }

  // From one thread at a time. A stopped server starts again on its old port.
  bool Start(Server* server);
  void Stop(Server* server);

 private:
  // Keeps a program. All servers that offer it share it.
  Program* Add(std::unique_ptr<Program> program);
  void AddOrders();
  void MountProjects();
  bool WriteHome();
  // Writes a ticket file like a user's.
  bool WriteTicket(const std::string& path, const Person& person, int64_t seconds);

  const Options options_;
  const std::unique_ptr<Secrets> secrets_;  // null unless the cluster is secure
  Backstage backstage_;
  Orders orders_;
  Store store_;
  Tier tier_{&store_};
  std::vector<std::unique_ptr<Program>> programs_;
  std::vector<std::unique_ptr<Server>> servers_;
};

}  // namespace vexa::cluster
