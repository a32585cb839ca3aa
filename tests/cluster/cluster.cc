/*
 * Builds a cluster out of programs and servers in one process and ties them to the text orders
 * that steer it. The constructor makes the programs, which share one store, and lets several
 * servers export the same program objects, so servers of a kind differ in name and port but not in
 * contents. Start() then brings up the servers without fixed ports, mounts the second volume and
 * prepares what clients need. Orders find a server by name and go through the same Start(server)
 * and Stop(server), which keep the store's list of hosts in step with the servers.
 */
#include "tests/cluster/cluster.h"

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "tests/cluster/services/echo.h"
#include "tests/cluster/services/login.h"
#include "tests/cluster/services/node.h"
#include "tests/cluster/services/objectstore.h"
#include "tests/cluster/services/policies.h"
#include "tests/cluster/services/streams.h"
#include "tests/cluster/services/tables.h"
#include "tests/cluster/services/zuve.h"

namespace vexa::cluster {

// Programs get raw pointers to the store, the tier and the secrets, which are declared before
// programs_ and servers_ and so are destroyed after them. Keep that order of members. On a cluster
// that isn't secure, those who take the secrets get null.
Cluster::Cluster(const Options& options)
    : options_(options), secrets_(options.secure ? std::make_unique<Secrets>() : nullptr) {
  backstage_.secrets = secrets_.get();
  store_.AddVolume(fs::VexaClusterDefaults::default_instance().clusterrootname(), 3);
  store_.AddVolume("vol.projects", 2);

  // Kept out of the maps below because every server exports it.
  Program* const echo = Add(std::make_unique<Echo>());
  const std::map<int, Program*> zuve = {
      {fs::ZuveProgramId, Add(std::make_unique<Zuve>(&store_, secrets_.get()))},
      {fs::PolicyServerProgramId, Add(std::make_unique<Policies>())},
      {fs::ZuveS3ServerProgramId, Add(std::make_unique<ObjectStore>(&store_.buckets))},
  };
  // The stream server needs the table server's address, so it is taken here, before the std::move
  // below empties this pointer. The object itself doesn't move, so the address stays good.
  auto tableServer = std::make_unique<TableServer>(&store_, &backstage_.log);
  auto streams = std::make_unique<StreamServer>(&store_, tableServer.get());
  Program* const tables = Add(std::move(tableServer));
  Program* const files = Add(std::make_unique<TierFileServer>(&store_, &tier_));
  // One table program answers under two numbers, DBServer and MSIServer, so both see the same
  // state.
  const std::map<int, Program*> fileServer = {
      {fs::FileServerProgramId, files},
      {fs::DBServerProgramId, tables},
      {fs::MSIServerProgramId, tables},
      {fs::OndrelServerProgramId, Add(std::move(streams))},
  };
  // Port 0 marks a server that Cluster::Start() brings up. One with a number here stays stopped
  // until an order starts it.
  const struct {
    const char* name;
    uint16_t port;
    std::map<int, Program*> programs;
  } all[] = {
      {"zuve0", 0, zuve},
      {"zuve1", 0, zuve},
      {"zuve2", 0, zuve},
      {"fs0", 0, fileServer},
      {"fs1", 0, fileServer},
      {"gw0", 0, {{fs::SORNGatewayServerProgramId, Add(std::make_unique<TierGateway>(&tier_))}}},
      {"commands",
       1111,
       {{fs::HoststatsProgramId, Add(std::make_unique<NodeCommands>(&store_, files))}}},
      {"monitor", 9995, {{fs::VirtualIPMonitorProgramId, Add(std::make_unique<AddressMonitor>())}}},
  };
  // The order of this table is also the order in which servers start and are listed.
  for (const auto& [name, port, programs] : all) {
    auto& server = servers_.emplace_back(std::make_unique<Server>(name, &backstage_, port));
    server->Export(Echo::kProgram, echo);
    for (const auto& [number, program] : programs) server->Export(number, program);
  }
  AddOrders();
}

// Orders are registered while the parameter still owns the program. The returned pointer stays
// valid when programs_ grows, since the vector moves only the owning pointers.
Program* Cluster::Add(std::unique_ptr<Program> program) {
  program->AddOrders(&orders_);
  return programs_.emplace_back(std::move(program)).get();
}

// Each handler returns an empty text for success or else the reason of the failure. The handlers
// hold `this`, so the orders may not be used after the cluster is gone.
void Cluster::AddOrders() {
  backstage_.faults.AddOrders(&orders_, &backstage_.later);
  backstage_.log.AddOrders(&orders_);
  store_.AddOrders(&orders_);
  orders_.Add("servers", "of each: name port running",
              [this](std::istream&, Orders::Lines* answer) {
                // Before its first start, the server for commands gives "commands 1111 0".
                for (const auto& server : servers_) {
                  answer->push_back(server->name() + " " + std::to_string(server->port()) +
                                    (server->running() ? " 1" : " 0"));
                }
                return "";
              });
  orders_.Add("start NAME",
              "a stopped server comes back on its old port, with all it held; so do those with "
              "fixed ports, commands (1111) and monitor (9995), which begin stopped",
              [this](std::istream& words, Orders::Lines*) -> std::string {
                std::string name;
                words >> name;
                Server* const server = Find(name);
                if (!server) return "no server " + name;
                // The reason comes from errno, so nothing that could change it may come between
                // the failed start and this call.
                return Start(server) ? "" : strerror(errno);
              });
  orders_.Add("stop NAME", "closes a server's port and connections",
              [this](std::istream& words, Orders::Lines*) -> std::string {
                std::string name;
                words >> name;
                Server* const server = Find(name);
                if (!server) return "no server " + name;
                Stop(server);
                return "";
              });
  orders_.Add("restart NAME [OTHER]",
              "a server restarts on another port, or two servers on each other's",
              [this](std::istream& words, Orders::Lines*) -> std::string {
                std::string name, otherName;
                words >> name >> otherName;
                Server* const server = Find(name);
                // A missing or unknown OTHER gives null here, and the order then concerns one
                // server only.
                Server* const other = Find(otherName);
                if (!server) return "no server " + name;
                // Both servers are down before Move(), so that neither still holds the port that
                // the other is to take.
                Stop(server);
                if (other) Stop(other);
                server->Move(other);
                // If the first start fails, the second isn't tried and that server stays stopped.
                return Start(server) && (!other || Start(other)) ? "" : strerror(errno);
              });
  orders_.Add("rdma NAME close|refuse|accept|badkey",
              "closes a server's RDMA connections, refuses new ones or not, or damages its keys",
              [this](std::istream& words, Orders::Lines*) -> std::string {
                std::string name, how;
                words >> name >> how;
                Server* const server = Find(name);
                return server && server->rdma().Disturb(how) ? "" : "can't " + how + " " + name;
              });
  // The orders below need secrets_, which is null on a cluster that isn't secure, so there they
  // don't exist at all.
  if (!secrets_) return;
  orders_.Add("ticket FILE USER SECONDS", "writes a ticket file",
              [this](std::istream& words, Orders::Lines*) -> std::string {
                std::string path, name;
                int64_t seconds = 0;
                words >> path >> name >> seconds;
                const std::optional<Person> person = store_.users.Find(name);
                return person && WriteTicket(path, *person, seconds) ? "" : "no ticket for " + name;
              });
  orders_.Add("clock SECONDS", "the servers' clock is ahead, so tickets end earlier",
              [this](std::istream& words, Orders::Lines*) {
                int64_t seconds = 0;
                words >> seconds;
                secrets_->SetClock(seconds);
                return "";
              });
  orders_.Add("renew", "the session keys of all clients", [this](std::istream&, Orders::Lines*) {
    secrets_->RenewAll();
    return "";
  });
}

// Ends at the first server that fails and leaves the earlier ones running. The mount comes after
// the loop because it looks up a host among the store's places, which starting a server fills in.
bool Cluster::Start() {
  for (const auto& server : servers_) {
    // Other clusters may run on this machine, so ports are fixed only where that was asked for.
    if (server->port() != 0) continue;
    if (!Start(server.get())) {
      perror(server->name().c_str());
      return false;
    }
  }
  MountProjects();
  return WriteHome() && StartLogin(options_, store_.users, secrets_.get(), &orders_);
}

// The port is read only after the server has started, as one with port 0 has no real port before.
// SetHost() has to precede FindHost(), whose result supplies the id, and RDMA needs both port and
// id. Only fs0 and fs1 have names that begin with "fs"; for the others the work ends with success
// before RDMA.
bool Cluster::Start(Server* server) {
  if (!server->Start()) return false;
  store_.places.SetHost(server->name(), server->port(), true);
  server->SetId(store_.places.FindHost(server->name()).id);
  return !server->name().starts_with("fs") || server->rdma().Start(server->port(), server->id());
}

// The host is marked as down first, so lookups learn of it before connections break. RDMA is
// stopped for every kind of server, even those where Start() never began it.
void Cluster::Stop(Server* server) {
  store_.places.SetHost(server->name(), server->port(), false);
  server->rdma().Stop();
  server->Stop();
}

// Mounts the volume as a client would, with a serialized request, but hands it straight to the
// program and needs no connection. It relies on the root volume being the first in the list, and
// on the first server of its container being one that Find() knows.
void Cluster::MountProjects() {
  const uint32_t root = store_.places.Volumes().front().root;
  fs::VolMountRequest request;
  fs::Fid(root, kRootInode, kRootUniq).CopyTo(request.mutable_parent());
  request.set_name("projects");
  request.set_volname("vol.projects");
  request.mutable_creds()->set_uid(0);
  const std::string body = request.SerializeAsString();
  const std::string master = store_.places.Find(root)->servers.front();
  Reply reply;
  Find(master)
      ->Find(fs::FileServerProgramId)
      ->Answer({master, fs::FileServerProgramId, fs::VolMountProc, body, {}, nullptr}, &reply);
}

// Names must match exactly. The empty name, which a handler gets when a word is missing, matches
// no server and gives null. The cluster keeps ownership of the result.
Server* Cluster::Find(const std::string& name) const {
  for (const auto& server : servers_) {
    if (server->name() == name) return server.get();
  }
  return nullptr;
}

}  // namespace vexa::cluster
