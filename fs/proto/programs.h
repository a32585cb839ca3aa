// Numbers of the remote programs, and the procedures of those that have only a few.
#pragma once

#include <cstdint>

namespace vexa::fs {

// Gives numbers at two levels: one enum numbers the programs, and the others number procedures,
// each enum counting for itself. A procedure number says nothing alone, since 1 is GTraceProc in
// one enum and CidInfoProc in another; it takes the program's number as well to tell which call is
// meant. The enums are unscoped and share one namespace, so a procedure's name has to be unique
// across all of them.
enum VexaProgramId : uint16_t {
  ReservedProgramId = 1,  // rejections
  FileServerProgramId = 28,
  VirtualIPMonitorProgramId = 32,
  HoststatsProgramId = 33,
  DBServerProgramId = 35,      // tables
  OndrelServerProgramId = 37,  // streams
  SORNGatewayServerProgramId = 38,
  MSIServerProgramId = 39,  // rows with object-store information
  GTraceProgramId = 777,
  ClientDebugProgramId = 779,
  ZuveProgramId = 2345,
  RpcAdminServerProgramId = 3001,
  SecureServerProgramId = 4001,
  PolicyServerProgramId = 5001,  // served by the ZUVE's processes
  ZuveS3ServerProgramId = 6001,  // likewise
};

enum SecurityProg : uint16_t {
  ChallengeResponseProc = 1,
  RefreshTicketProc = 2,
};

// Number 4 isn't assigned here, so the values can't be used as a dense table index without
// allowing for the hole.
enum RpcAdminProg : uint16_t {
  TraceLevelProc = 1,
  QueryBindingProc = 2,
  RemoveIpFromBindingProc = 3,
  QueryContextProc = 5,
  RpcShutdownProc = 6,
  RdmaDumpServerInfoProc = 7,
  RdmaListEndPointProc = 8,
};

enum GTraceProg : uint16_t {
  GTraceProc = 1,
};

enum ClientDebugProg : uint16_t {
  CidInfoProc = 1,
  CidCacheRefreshProc = 2,
  ServerInvalidProc = 3,
  ZuveInfoProc = 4,
  GetClientAsyncWAsProc = 5,
};

enum NFSMgmtProg : uint16_t {
  VirtualIPMonitorProc = 1,
  NFSMgmtProc = 2,
  NFSInfoThreadsProc = 3,
  NFSExportProc = 4,
};

enum MetricProcId : uint16_t {
  CombineMetricProc = 1,
  PostMetricToDBProc = 2,
  ExecuteCommandProc = 3,
};

enum PolicyServerProg : uint16_t {
  LookupSecurityPolicyProc = 5,
  GetCompositePolicyIdProc = 6,
  GetCompositePolicyIdListProc = 7,
};

enum OndrelProg : uint16_t {
  MessageFetchProc = 1,
  TopicFeedStatProc = 2,
  HeartbeatProc = 3,
  SubscriptionProc = 4,
  SubscriptionAckProc = 5,
  JoinGroupProc = 6,
  LogCompactionEventProc = 7,
  InitPIDProc = 8,
};

// Creating and removing an account each take two procedures with neighbouring numbers, Init and
// then Confirm: 41 and 42, 46 and 47.
enum S3ServerProg : uint16_t {
  S3RemoveBucketProc = 2,
  S3LookupBucketProc = 3,
  S3AccountCreateInitProc = 41,
  S3AccountCreateConfirmProc = 42,
  S3AccountRemoveInitProc = 46,
  S3AccountRemoveConfirmProc = 47,
};

}  // namespace vexa::fs
