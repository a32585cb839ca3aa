// The ZUVE's program (2345): it tells where things are. All nodes share this object. The first one
// that runs is the master, and the others refer clients to it for what only the master does.
#pragma once

#include <cstdint>

#include "fs/proto/zuve.pb.h"
#include "tests/cluster/store/store.h"
#include "tests/cluster/wire/program.h"
#include "tests/cluster/wire/secrets.h"

namespace vexa::cluster {

// Describes a container's place for a reply. False when there is no such container.
bool DescribeContainer(const Places& places, uint32_t container, fs::zuve::ContainerInfo* info);

// The handlers are private and are reached through Answer, after the constructor has bound them.
// They take the call, its decoded request and the response to fill in. The object holds just
// pointers that are fixed at construction and has no state of its own for a node, so code that
// depends on the node asked has to look at call.server.
class Zuve : public Program {
 public:
  // Without `secrets` the cluster isn't secure.
  Zuve(Store* store, Secrets* secrets);

  // Compares call.server with the master's name before dispatching. A refused call gets a body
  // with an error status and reaches no handler.
  void Answer(const Call& call, Reply* reply) override;

 private:
  // zuve.cc
  int LookupContainers(const Call&, const fs::zuve::ContainerLookupRequest&,
                       fs::zuve::ContainerLookupResponse*);
  // Finds the volume by its root path. The connect string, the client's topology and the nodes'
  // addresses are added just when the request asks for them.
  int LookupRoot(const Call&, const fs::zuve::ContainerRootLookupRequest&,
                 fs::zuve::ContainerRootLookupResponse*);
  int ServerFailed(const Call&, const fs::zuve::ContainerOnFileServerFailRequest&,
                   fs::zuve::ContainerOnFileServerFailResponse*);
  // The used size in the reply is a fixed 1 MB and doesn't follow the data that is stored.
  int LookupVolume(const Call&, const fs::zuve::VolumeLookupRequest&,
                   fs::zuve::VolumeLookupResponse*);
  // Looks the volume up by volumeid alone, unlike LookupVolume.
  int VolumeProperties(const Call&, const fs::zuve::VolumePropertiesLookupRequest&,
                       fs::zuve::VolumePropertiesLookupResponse*);
  // A name container takes precedence over a volume name, and that over a volume id.
  int VolumeContainers(const Call&, const fs::zuve::VolumeContainersRequest&,
                       fs::zuve::VolumeContainersResponse*);

  // The volume is merely checked for existence, since the same gateway is reported for each one.
  int VolumeGateway(const Call&, const fs::zuve::VolumeTierGatewayRequest&,
                    fs::zuve::VolumeTierGatewayResponse*);
  // numvols counts the volumes without filtering by tier, which is enough while there is a single
  // tier.
  int LookupTier(const Call&, const fs::zuve::TierLookupRequest&, fs::zuve::TierLookupResponse*);

  // zuve-buckets.cc
  int BucketLocation(const Call&, const fs::zuve::GetBucketCreateLocationRequest&,
                     fs::zuve::GetBucketCreateLocationResponse*);
  int AccountVolumes(const Call&, const fs::zuve::AeLookupVolumeListRequest&,
                     fs::zuve::AeLookupVolumeListResponse*);

  // zuve-assign.cc
  int AssignContainers(const Call&, const fs::zuve::ContainerAssignRequest&,
                       fs::zuve::ContainerAssignResponse*);

  // zuve-cluster.cc
  int ClusterInfo(const Call&, const fs::zuve::ClusterInfoRequest&, fs::zuve::ClusterInfoResponse*);
  int ConnectString(const Call&, const fs::zuve::GetZkConnectStringRequest&,
                    fs::zuve::GetZkConnectStringResponse*);
  int ClusterGroups(const Call&, const fs::zuve::ClusterGroupListRequest&,
                    fs::zuve::ClusterGroupListResponse*);
  int Register(const Call&, const fs::zuve::FileServerRegisterRequest&,
               fs::zuve::FileServerRegisterResponse*);
  int Heartbeat(const Call&, const fs::zuve::FileServerHeartbeatRequest&,
                fs::zuve::FileServerHeartbeatResponse*);
  int ResolveUser(const Call&, const fs::zuve::ResolveUserRequest&, fs::zuve::ResolveUserResponse*);
  int ResolveKeyCloakUser(const Call&, const fs::zuve::ResolveKeyCloakUserRequest&,
                          fs::zuve::ResolveKeyCloakUserResponse*);
  int ResolveCreds(const Call&, const fs::zuve::ResolveCredsRequest&,
                   fs::zuve::ResolveCredsResponse*);
  int ResolveGroup(const Call&, const fs::zuve::ResolveGroupRequest&,
                   fs::zuve::ResolveGroupResponse*);

  int GetServerKey(const Call&, const fs::zuve::GetServerKeyRequest&,
                   fs::zuve::GetServerKeyResponse*);
  int GetServerTicket(const Call&, const fs::zuve::GetServerTicketRequest&,
                      fs::zuve::GetServerTicketResponse*);

  // Points into the Store given to the constructor, as users_ and buckets_ do.
  Places* const places_;
  Users* const users_;
  Buckets* const buckets_;
  // Null when the cluster isn't secure, so it has to be checked before use.
  Secrets* const secrets_;
};

}  // namespace vexa::cluster
