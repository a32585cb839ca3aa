#include "tests/cluster/cluster.h"

#include <cstdio>

#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "tests/cluster/login.h"

namespace vexa::cluster {

namespace {

Places* AddVolumes(Places* places) {
  places->AddVolume(fs::VexaClusterDefaults::default_instance().clusterrootname(), 3);
  places->AddVolume("vol.projects", 2);
  return places;
}

}  // namespace

Cluster::Cluster(const Options& options)
    : options_(options),
      secrets_(options.secure ? std::make_unique<Secrets>() : nullptr),
      files_(AddVolumes(&places_)),
      zuve_(&places_, &users_, secrets_.get()) {
  backstage_.secrets = secrets_.get();
  const struct {
    const char* name;
    uint16_t port;
    std::map<int, Program*> programs;
  } all[] = {
      {"zuve0", 0, {{fs::ZuveProgramId, &zuve_}, {fs::PolicyServerProgramId, &policies_}}},
      {"zuve1", 0, {{fs::ZuveProgramId, &zuve_}, {fs::PolicyServerProgramId, &policies_}}},
      {"zuve2", 0, {{fs::ZuveProgramId, &zuve_}, {fs::PolicyServerProgramId, &policies_}}},
      {"fs0", 0, {{fs::FileServerProgramId, &files_}}},
      {"fs1", 0, {{fs::FileServerProgramId, &files_}}},
      {"gw0", 0, {{fs::SORNGatewayServerProgramId, &gateway_}}},
      {"commands", 1111, {{fs::HoststatsProgramId, &commands_}}},
      {"monitor", 9995, {{fs::VirtualIPMonitorProgramId, &monitor_}}},
  };
  for (const auto& [name, port, programs] : all) {
    auto& server = servers_.emplace_back(std::make_unique<Server>(name, &backstage_, port));
    server->Export(Echo::kProgram, &echo_);
    for (const auto& [number, program] : programs) server->Export(number, program);
  }
}

bool Cluster::Start() {
  for (const auto& server : servers_) {
    // Other clusters may run on this machine: fixed ports are for those that ask for them.
    if (server->port() != 0) continue;
    if (!Start(server.get())) {
      perror(server->name().c_str());
      return false;
    }
  }
  MountProjects();
  return WriteHome() && StartLogin(this, options_);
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
