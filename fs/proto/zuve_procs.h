// Procedures of the ZUVE, and which of them only its master answers.
#pragma once

#include <cstdint>

namespace vexa::fs::zuve {

// Numbers the procedures and sorts them by who may answer. The numbers are explicit and sparse,
// and NeedsMaster picks out those that go to the master. A procedure added to the enum counts as
// not needing the master until it is also listed there.
enum ZUVEProg : uint16_t {
  ContainerAssignProc = 2,
  ContainerLookupProc = 4,
  ContainerRootLookupProc = 5,
  ContainerOnFileServerFailProc = 8,
  VolumeLookupProc = 16,
  VolumePropertiesLookupProc = 17,
  VolumeContainersMapProc = 19,
  SnapshotRemoveProc = 22,
  FileServerRegisterProc = 31,
  FileServerHeartbeatProc = 33,
  ClusterInfoProc = 61,
  ZUVEConfigProc = 72,
  AlarmUpdateProc = 89,
  GetServerKeyProc = 190,
  GetServerTicketProc = 192,
  ResolveUserProc = 194,
  ResolveCredsProc = 195,
  GetZkConnectStringProc = 234,
  TierLookupProc = 244,
  UpdateTaskStatusProc = 252,
  GetTierEncryptionKeyProc = 253,
  GetTierVolumePropertiesProc = 254,
  ContainerGroupAssignProc = 256,
  ContainerGroupLookupProc = 257,
  ECTierGatewayReportProc = 258,
  VolumeTierGatewayProc = 260,
  EcClientReportProc = 264,
  SlaveGatewayStatusProc = 283,
  SornGwFcrProc = 308,
  CGReportProc = 310,
  GetBucketCreateLocationProc = 313,
  AeLookupVolumeListProc = 315,
  ClusterGroupListProc = 327,
  ResolveGroupProc = 371,
  ResolveKeyCloakUserProc = 372,
  // Above every other number in this enum; the next lower one is 372.
  MaxProc = 428,
};

// Takes a plain number, so values without an enumerator are allowed and give false. Similar names
// can differ: VolumeLookupProc (16) gives true, VolumePropertiesLookupProc (17) false.
constexpr bool NeedsMaster(uint16_t proc) {
  switch (proc) {
    case ContainerAssignProc:
    case ContainerOnFileServerFailProc:
    case VolumeLookupProc:
    case SnapshotRemoveProc:
    case FileServerRegisterProc:
    case FileServerHeartbeatProc:
    case ClusterInfoProc:
    case ZUVEConfigProc:
    case ClusterGroupListProc:
      return true;
    default:
      return false;
  }
}

}  // namespace vexa::fs::zuve
