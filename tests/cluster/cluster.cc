#include "tests/cluster/cluster.h"

#include <cstdio>

namespace vexa::cluster {

bool Cluster::Start() {
  for (const char* name : {"zuve0", "zuve1", "zuve2", "fs0", "fs1"}) {
    auto& server = servers_.emplace_back(std::make_unique<Server>(name, &backstage_));
    server->Export(Echo::kProgram, &echo_);
    if (!server->Start()) {
      perror(name);
      return false;
    }
  }
  return WriteHome();
}

Server* Cluster::Find(const std::string& name) const {
  for (const auto& server : servers_) {
    if (server->name() == name) return server.get();
  }
  return nullptr;
}

}  // namespace vexa::cluster
