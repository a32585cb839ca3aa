/*
 * Tells clients where containers, volumes, nodes and the gateway are, from the state behind
 * places_. The constructor binds procedures to handlers, and Answer turns away calls that belong
 * to the master before Program::Answer gets the rest. Lookups go through places_, the Describe
 * helpers copy what was found into protobuf messages, and the handlers here return 0 or an errno
 * value. Some helpers append to repeated fields, so they need a fresh message.
 */
#include "tests/cluster/services/zuve.h"

#include <cerrno>

#include "fs/proto/zuve_procs.h"
#include "tests/cluster/wire/rdma.h"

namespace vexa::cluster {
namespace {

constexpr int32_t kLoopback = 0x7f000001;
constexpr int kTier = 1;  // the only one

// A procedure that isn't in this list is served by whichever node gets it, so a new one that only
// the master may answer has to be added here.
bool NeedsMaster(int procedure) {
  for (const int master : {2, 8, 16, 22, 31, 33, 61, 72, 327}) {
    if (procedure == master) return true;
  }
  return false;
}

// Without an RDMA address the server is announced on loopback and gets no rdmaports. With one,
// host.port is given both as the ordinary port and as the RDMA port.
void DescribeServer(const Host& host, fs::Server* server) {
  server->set_serverid(host.id);
  server->set_hostname(host.name);
  fs::IPAddress* const address = server->add_ips();
  address->set_host(Rdma::address ? static_cast<int32_t>(Rdma::address) : kLoopback);
  address->set_port(host.port);
  address->set_hostname(host.name);
  if (Rdma::address) server->add_rdmaports(host.port);
}

// The one gateway, if it runs.
bool DescribeGateway(const Places& places, fs::GatewayInfo* info) {
  const Host host = places.FindHost("gw0");
  // The message stays unfilled here, but a caller that passed a mutable_ accessor has already made
  // the field present.
  if (!host.running) return false;
  info->set_gatewayid(static_cast<int64_t>(host.id));
  fs::IPAddress* const address = info->add_serveraddresses();
  // Loopback even when Rdma::address is set, unlike in DescribeServer.
  address->set_host(kLoopback);
  address->set_port(host.port);
  info->set_port(host.port);
  return true;
}

void DescribeProperties(const Volume& volume, fs::zuve::VolumeProperties* properties) {
  properties->set_volumename(volume.name);
  properties->set_volumeid(volume.id);
  properties->mutable_tierprops()->set_tierid(kTier);
  properties->set_volumequotasizemb(volume.quotaMb);
  // A zero cid means that the volume isn't mounted, and then mountdirfid stays unset.
  const bool mounted = volume.mountPoint.cid != 0;
  properties->set_mounted(mounted);
  if (mounted) volume.mountPoint.CopyTo(properties->mutable_mountdirfid());
  properties->set_ismirrorvol(false);
}

}  // namespace

// Leaves info untouched for an unknown id and skips server names that match no host. Example: with
// servers a and b, where a is reported and the container has a master, aservers becomes b, a,
// unreachableservers holds a, and mserver is still a.
bool DescribeContainer(const Places& places, uint32_t id, fs::zuve::ContainerInfo* info) {
  const std::optional<Container> container = places.Find(id);
  if (!container) return false;
  info->set_containerid(static_cast<int32_t>(id));
  info->set_volumeid(static_cast<int32_t>(container->volume));
  // A nonzero snapshotOf marks a snapshot's container and is the id of the writable one. The same
  // volume is given for both.
  if (container->snapshotOf != 0) {
    info->set_snapshotid(static_cast<int32_t>(container->snapshot));
    info->set_rwcontainerid(static_cast<int32_t>(container->snapshotOf));
    info->set_rwvolumeid(static_cast<int32_t>(container->volume));
  }
  const std::vector<Host> hosts = places.Hosts();
  // Unreachable servers come last.
  for (const bool dead : {false, true}) {
    for (const std::string& name : container->servers) {
      for (const Host& host : hosts) {
        if (host.name != name || host.reported != dead) continue;
        DescribeServer(host, info->add_aservers());
        if (dead) DescribeServer(host, info->add_unreachableservers());
        // The master is the first name in container->servers, so the order of that list matters.
        // Without hasMaster, mserver stays unset.
        const bool isMaster = container->hasMaster && name == container->servers.front();
        if (isMaster) DescribeServer(host, info->mutable_mserver());
      }
    }
  }
  return true;
}

// Keeps pointers into the store, which therefore has to outlive this object.
Zuve::Zuve(Store* store, Secrets* secrets)
    : places_(&store->places), users_(&store->users), buckets_(&store->buckets), secrets_(secrets) {
  using namespace fs::zuve;
  On(ContainerAssignProc, &Zuve::AssignContainers);
  On(ContainerLookupProc, &Zuve::LookupContainers);
  On(ContainerRootLookupProc, &Zuve::LookupRoot);
  On(ContainerOnFileServerFailProc, &Zuve::ServerFailed);
  On(VolumeLookupProc, &Zuve::LookupVolume);
  On(VolumePropertiesLookupProc, &Zuve::VolumeProperties);
  On(VolumeContainersMapProc, &Zuve::VolumeContainers);
  On(VolumeTierGatewayProc, &Zuve::VolumeGateway);
  On(TierLookupProc, &Zuve::LookupTier);
  On(GetBucketCreateLocationProc, &Zuve::BucketLocation);
  On(AeLookupVolumeListProc, &Zuve::AccountVolumes);
  On(GetServerKeyProc, &Zuve::GetServerKey);
  On(GetServerTicketProc, &Zuve::GetServerTicket);
  On(ClusterInfoProc, &Zuve::ClusterInfo);
  On(GetZkConnectStringProc, &Zuve::ConnectString);
  On(ClusterGroupListProc, &Zuve::ClusterGroups);
  On(FileServerRegisterProc, &Zuve::Register);
  On(FileServerHeartbeatProc, &Zuve::Heartbeat);
  On(ResolveUserProc, &Zuve::ResolveUser);
  On(ResolveKeyCloakUserProc, &Zuve::ResolveKeyCloakUser);
  On(ResolveCredsProc, &Zuve::ResolveCreds);
  On(ResolveGroupProc, &Zuve::ResolveGroup);
}

// The master is the first running host, by name, that starts with "zuve". Example: when zuve0 is
// stopped and zuve1 and zuve2 run, zuve2 answers a listed procedure with EROFS and zuve1 handles
// it. If none of them runs, nothing is refused here.
void Zuve::Answer(const Call& call, Reply* reply) {
  if (NeedsMaster(call.procedure)) {
    for (const Host& host : places_->Hosts()) {  // sorted by name
      if (!host.running || !host.name.starts_with("zuve")) continue;
      if (host.name != call.server) {
        reply->body = StatusBody(call.procedure, EROFS);
        return;
      }
      // Without this the loop would go on to the next running node and refuse the master's own
      // calls.
      break;
    }
  }
  Program::Answer(call, reply);
}

int Zuve::LookupContainers(const Call&, const fs::zuve::ContainerLookupRequest& request,
                           fs::zuve::ContainerLookupResponse* response) {
  for (const int32_t id : request.containerid()) {
    if (!DescribeContainer(*places_, id, response->add_containers())) {
      // The entry was appended before the lookup, so an unknown id has to take it away again.
      response->mutable_containers()->RemoveLast();
    } else if (request.needsorngwinfo()) {
      for (fs::Server& server : *response->mutable_containers()->rbegin()->mutable_aservers()) {
        // mutable_sorngwinfo makes the field present even if nothing is filled in. Clearing it
        // keeps it absent when no gateway runs.
        if (!DescribeGateway(*places_, server.mutable_sorngwinfo())) server.clear_sorngwinfo();
      }
    }
  }
  // Unknown ids are dropped as long as one is found: for 5 and 99, where just 5 exists, the result
  // is 0 with one container. An empty request gives ENOENT too.
  return response->containers().empty() ? ENOENT : 0;
}

int Zuve::LookupRoot(const Call&, const fs::zuve::ContainerRootLookupRequest& request,
                     fs::zuve::ContainerRootLookupResponse* response) {
  const std::optional<Volume> volume = places_->FindVolume(request.rootpath());
  if (!volume) return ENOENT;
  DescribeContainer(*places_, volume->root, response->mutable_container());
  response->mutable_container()->set_namecontainer(true);
  response->set_ismirror(false);
  if (request.needzkinfo()) response->set_zkconnectstring("127.0.0.1:5181");
  if (request.wantclienttopo()) response->set_clienttopo("/data/default-rack");
  if (request.wantzuveips()) {
    // Running nodes go first. A stopped one is still listed in ipports, and once more in
    // unreachableipports.
    for (const bool running : {true, false}) {
      for (const Host& host : places_->Hosts()) {
        if (!host.name.starts_with("zuve") || host.running != running) continue;
        fs::IPPort node;
        node.add_hosts(kLoopback);
        node.set_port(host.port);
        *response->add_ipports() = node;
        if (!running) *response->add_unreachableipports() = node;
      }
    }
  }
  return 0;
}

int Zuve::ServerFailed(const Call&, const fs::zuve::ContainerOnFileServerFailRequest& request,
                       fs::zuve::ContainerOnFileServerFailResponse* response) {
  // This comes before the description, so that the response shows the container as it is
  // afterwards. EAGAIN means that the container exists but ReplaceMaster returned false; the
  // response is filled in then too.
  const bool isReplaced = places_->ReplaceMaster(request.containerid(), request.serverid());
  const bool exists =
      DescribeContainer(*places_, request.containerid(), response->mutable_container());
  if (!exists) return ENOENT;
  return isReplaced ? 0 : EAGAIN;
}

int Zuve::LookupVolume(const Call&, const fs::zuve::VolumeLookupRequest& request,
                       fs::zuve::VolumeLookupResponse* response) {
  // The first key that is present wins: rootcid, then volumename. volumeid is the fallback and is
  // used without a check that it is set.
  const std::optional<Volume> volume =
      request.has_rootcid()      ? places_->VolumeOf(request.rootcid())
      : request.has_volumename() ? places_->FindVolume(request.volumename())
                                 : places_->FindVolume(static_cast<uint32_t>(request.volumeid()));
  if (!volume) return ENOENT;
  DescribeProperties(*volume, response->mutable_volinfo()->mutable_volproperties());
  fs::zuve::VolumeQuotaInfo* const quota = response->mutable_volinfo()->mutable_volquota();
  quota->set_volumequotasizemb(static_cast<int64_t>(volume->quotaMb));
  quota->set_volumeusedsizemb(1);
  fs::zuve::ClusterInfoResponse cluster;
  // Takes the sizes from the ClusterInfo handler, so that both replies agree. The call passed is
  // an empty one, so that handler must not depend on who asks.
  ClusterInfo({"", 0, 0, {}, {}, nullptr}, {}, &cluster);
  response->set_clustercapacitysizemb(cluster.clustercapacitysizemb());
  response->set_clusteroccupiedsizemb(cluster.clusteroccupiedsizemb());
  response->set_clusterfreesizemb(cluster.clusterfreesizemb());
  return 0;
}

int Zuve::VolumeProperties(const Call&, const fs::zuve::VolumePropertiesLookupRequest& request,
                           fs::zuve::VolumePropertiesLookupResponse* response) {
  const std::optional<Volume> volume =
      places_->FindVolume(static_cast<uint32_t>(request.volumeid()));
  if (!volume) return ENOENT;
  DescribeProperties(*volume, response->mutable_volproperties());
  return 0;
}

int Zuve::VolumeGateway(const Call&, const fs::zuve::VolumeTierGatewayRequest& request,
                        fs::zuve::VolumeTierGatewayResponse* response) {
  if (!places_->FindVolume(static_cast<uint32_t>(request.volumeid()))) return ENOENT;
  // A known volume without a running gateway gives EAGAIN, which keeps it apart from an unknown
  // volume.
  if (!DescribeGateway(*places_, response->mutable_gatewayinfo())) return EAGAIN;
  response->set_volumeid(request.volumeid());
  return 0;
}

int Zuve::LookupTier(const Call&, const fs::zuve::TierLookupRequest& request,
                     fs::zuve::TierLookupResponse* response) {
  // One matching key is enough: a wrong name together with tierid 1 still passes.
  if (request.tiername() != "tier" && request.tierid() != kTier) return ENOENT;
  response->set_numvols(static_cast<int>(places_->Volumes().size()));
  response->mutable_tierproperties()->set_metavolumepath("/tier");
  return 0;
}

int Zuve::VolumeContainers(const Call&, const fs::zuve::VolumeContainersRequest& request,
                           fs::zuve::VolumeContainersResponse* response) {
  const std::optional<Volume> volume =
      request.has_namecontainer() ? places_->VolumeOf(request.namecontainer())
      : request.has_volumename()  ? places_->FindVolume(request.volumename())
                                  : places_->FindVolume(static_cast<uint32_t>(request.volumeid()));
  if (!volume) return ENOENT;
  // A limit of zero or less stands for two containers.
  const int most = request.numcontainers() > 0 ? request.numcontainers() : 2;
  response->set_hasmorecontainers(false);
  for (const uint32_t id : volume->containers) {
    // The start is inclusive. Example: with containers 5, 7 and 9 and a limit of 2, a start of 0
    // gives 5 and 7 and sets hasmorecontainers; a start of 8 then gives 9 and leaves it false.
    // Going on by id like this needs volume->containers in ascending order.
    if (static_cast<int32_t>(id) < request.startcontainerid()) continue;
    if (response->containers_size() == most) {
      response->set_hasmorecontainers(true);
      break;
    }
    DescribeContainer(*places_, id, response->add_containers());
  }
  return 0;
}

}  // namespace vexa::cluster
