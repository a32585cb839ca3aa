#include "tests/cluster/cluster.h"

#include <cstdio>

#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"

namespace vexa::cluster {

namespace {

Places* AddVolumes(Places* places) {
  places->AddVolume(fs::VexaClusterDefaults::default_instance().clusterrootname(), 3);
  places->AddVolume("vol.projects", 2);
  return places;
}

}  // namespace

Cluster::Cluster(std::string home)
    : home_(std::move(home)), files_(AddVolumes(&places_)), zuve_(&places_, &users_) {
  for (const char* name : {"zuve0", "zuve1", "zuve2", "fs0", "fs1"}) {
    auto& server = servers_.emplace_back(std::make_unique<Server>(name, &backstage_));
    server->Export(Echo::kProgram, &echo_);
    if (server->name().starts_with("zuve")) {
      server->Export(fs::ZuveProgramId, &zuve_);
    } else {
      server->Export(fs::FileServerProgramId, &files_);
    }
  }
}

bool Cluster::Start() {
  for (const auto& server : servers_) {
    if (!Start(server.get())) {
      perror(server->name().c_str());
      return false;
    }
  }
  MountProjects();
  return WriteHome();
}

bool Cluster::Start(Server* server) {
  if (!server->Start()) return false;
  places_.SetHost(server->name(), server->port(), true);
  return true;
}

void Cluster::Stop(Server* server) {
  places_.SetHost(server->name(), server->port(), false);
  server->Stop();
}

void Cluster::MountProjects() {
  const uint32_t root = places_.Volumes().front().root;
  fs::VolMountRequest request;
  fs::Fid(root, kRootInode, kRootUniq).CopyTo(request.mutable_parent());
  request.set_name("projects");
  request.set_volname("vol.projects");
  request.mutable_creds()->set_uid(0);
  const std::string body = request.SerializeAsString();
  const std::string master = places_.Find(root)->servers.front();
  Reply reply;
  files_.Answer({master, fs::FileServerProgramId, fs::VolMountProc, body, {}, nullptr}, &reply);
}

Server* Cluster::Find(const std::string& name) const {
  for (const auto& server : servers_) {
    if (server->name() == name) return server.get();
  }
  return nullptr;
}

}  // namespace vexa::cluster
