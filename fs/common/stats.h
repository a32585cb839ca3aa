// Counters that processes publish in System V shared memory, where a monitoring tool reads them
// without asking the process. There are no locks: each process writes its own fields, and readers
// accept values that don't quite match.
#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstddef>
#include <cstdint>

namespace vexa::fs {

// The kinds of processes that share a segment. Each has its own slot in the process table.
enum StatsProcessId : uint32_t {
  StatsProcessIdBRENN,
  StatsProcessIdHoststats,
  StatsProcessIdNFS,
  StatsProcessIdFuse,
  StatsProcessIdClient,
  StatsProcessIdDBGateway,
  StatsProcessIdDIZU,
  StatsProcessIdMonitor,
  StatsProcessIdSORNGateway,
  StatsProcessIdZELK,
  StatsProcessIdMax
};

struct StatsProcessInfo {
  char procName[8];
  pid_t pid;
  uint64_t startTime;  // clock ticks after boot
};

using StatCounter = std::atomic<uint64_t>;
static_assert(StatCounter::is_always_lock_free && sizeof(StatCounter) == 8);

// Remote calls.
struct RpcStats {
  StatCounter callsRecd, bytesRecd, callsMade, bytesSent;
  StatCounter localCallsRecd;
  StatCounter numConnects, numDisconnects;
  StatCounter err[2];  // connections that the peer reset; connections closed by any error
  StatCounter pokes;   // wake-ups of the server thread
  StatCounter splicedBytes;
  struct {
    StatCounter callsMade, bytesRecd, bytesSent, numConnects, numDisconnects, numRejects,
        numAddrResolved, numRouteResolved, numConnectRequest, numConnectEstablished;
  } rdma;
  StatCounter unused[2];
};
static_assert(sizeof(RpcStats) == 184);

// What a client of a cluster does.
struct ClientStats {
  // Requests on their way and answered requests: all of them, then by service and kind.
  StatCounter rpcsinprogress, totalrpcscompleted;
  StatCounter fsrpcsinprogress, fsrpcscompleted;
  StatCounter getattrrpcsinprogress, getattrrpcscompleted;
  StatCounter setattrrpcsinprogress, setattrrpcscompleted;
  StatCounter createrpcsinprogress, createrpcscompleted;
  StatCounter unlinkrpcsinprogress, unlinkrpcscompleted;
  StatCounter pathwalkrpcsinprogress, pathwalkrpcscompleted;
  StatCounter readrpcsinprogress, readrpcscompleted;
  StatCounter writerpcsinprogress, writerpcscompleted;
  StatCounter kvstorescaninprogress, kvstorescancompleted;
  StatCounter putrpcsinprogress, putrpcscompleted;
  StatCounter scanrpcsinprogress, scanrpcscompleted;
  StatCounter getrpcsinprogress, getrpcscompleted;
  StatCounter incrrpcsinprogress, incrrpcscompleted;
  StatCounter apprpcsinprogress, apprpcscompleted;
  StatCounter multitabletgetrpcsinprogress, multitabletgetrpcscompleted;
  StatCounter schemarpcsinprogress, schemarpcscompleted;
  StatCounter cfscanrpcsinprogress, cfscanrpcscompleted;
  StatCounter messagefetchrpcsinprogress, messagefetchrpcscompleted;
  StatCounter sorngwrpcsinprogress, sorngwrpcscompleted;
  StatCounter newcidtaskrpcsinprogress, newcidtaskrpcscompleted;
  StatCounter cidtaskstatusrpcsinprogress, cidtaskstatusrpcscompleted;
  StatCounter allocvouchersrpcsinprogress, allocvouchersrpcscompleted;
  StatCounter freevouchersrpcsinprogress, freevouchersrpcscompleted;
  StatCounter msiputrpcsinprogress, msiputrpcscompleted;
  // File data.
  StatCounter brennReadSize, brennRdmaReadReq, brennRdmaReadResp, brennRdmaReadSize;
  StatCounter brennWriteSize, brennRdmaWriteReq, brennRdmaWriteResp, brennRdmaWriteSize;
  // Tables.
  StatCounter putnumrows, getnumrows, scannumrows, scannumrowsprocessed, incrnumrows, appnumrows,
      multitabletgetnumrows, numtabletentriesfetched;
  // Work that is waiting for a thread.
  StatCounter writequeuesize, thrpoolsize, highprithrpoolsize;
  // Tiered data.
  StatCounter clientNumVcdLocations;
  // Arenas of replies: how many were given back, and how many were taken by gets of one tablet and
  // of several.
  StatCounter aafree, stgaalloc, mtgaalloc;
  StatCounter unused[6];
};
static_assert(sizeof(ClientStats) == 632);

// The node itself; a service of the platform keeps these up to date.
struct NodeStats {
  struct {
    StatCounter diskCount, readOps, readKBytes, writeOps, writeKBytes;
  } disk;
  struct {
    StatCounter totalMB, usedMB, cached, shared, buffers, swapTotal, swapFree;
  } mem;
  struct {
    StatCounter bytesIn[8], bytesOut[8], pktsIn[8], pktsOut[8];  // of each interface
  } netw;
  struct {
    StatCounter totalMapSlots, runningMaps, totalReduceSlots, runningReducers;
  } tt;
  struct {
    StatCounter servercapacitysizemb, serveravailablesizemb, serverusedsizemb, totalvexadisks,
        faileddisks;
  } fsadd;
  struct {
    StatCounter load_one_perc, load_five_perc, load_fifteen_perc, proc_run;
  } load;
  StatCounter swap[2];
  struct {
    StatCounter flags, unused;
  } localdisk;
  struct {
    StatCounter cpuCount, uptime, idle, user, nice, sys, wio;
  } cpu;
};
static_assert(sizeof(NodeStats) == 544 && offsetof(NodeStats, cpu) == 488);

// The start of every segment. The library leaves the sections that are plain bytes here to the
// servers that fill them.
class Stats {
 public:
  // When they fail, these return null or an errno, after a line on standard output.

  // The port of this node's file server. It is the key of the segment that the node's processes
  // share.
  static int GetBrennPort();
  // Creates the segment, or attaches an existing one that is large enough. A smaller one is
  // replaced.
  static Stats* CreateShm(key_t key, size_t size, StatsProcessId id, int mode);
  // Creates a segment that is removed when the last process detaches it. Every program has one, so
  // this one's line goes to standard error.
  static Stats* CreateAnonymousShm(size_t size, int* shmid, StatsProcessId id);
  static Stats* AttachShm(key_t key, size_t size, StatsProcessId id);
  // StatsProcessIdMonitor may only read and gets no entry in the process table.
  static Stats* AttachShm(int shmid, StatsProcessId id);
  // A mode of 0 and null names leave things as they are.
  static int ShmChangePerms(key_t key, size_t size, int mode, const char* user, const char* group);

  void FillProcessInfo(StatsProcessId id);

  StatsProcessInfo attachedProcesses[StatsProcessIdMax];
  pid_t lastPid;  // of the process that registered last
  alignas(8) uint8_t nfs[232];
  ClientStats client;
  uint8_t gateway[72];
  uint8_t sorngateway[408];
  NodeStats node;
  RpcStats rpc;
  uint8_t fs[1872], alloc[64], cache[152], cleaner[168], io[152], log[64], btree[80], resync[104];
  uint8_t db[896], dbrepl[112], ondrel[56], tier[40], vcdStats[64], hb[88];
  uint8_t zelk[272];
};
static_assert(sizeof(Stats) == 6504);
static_assert(offsetof(Stats, client) == 480 && offsetof(Stats, node) == 1592 &&
              offsetof(Stats, rpc) == 2136 && offsetof(Stats, zelk) == 6232);

// The record that this process publishes as a server of its node; null in plain clients.
extern std::atomic<Stats*> serverStats;

// Where this process counts its remote calls.
RpcStats& MyRpcStats();

}  // namespace vexa::fs
