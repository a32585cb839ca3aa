// What a node that serves or mounts the file system reports to the ZUVE: how busy it is, and by
// which network devices it can be reached.
#pragma once

#include <google/protobuf/repeated_field.h>

#include <cstdint>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class InterfaceInfo;
class Stats;
namespace zuve {
class FileServerHeartbeatStats;
}

// For one thread.
class StatsReporter {
 public:
  // Adds what the counters have grown since the last call, or at first since `stats` was made.
  void Fill(Stats* stats, zuve::FileServerHeartbeatStats* out);

 private:
  struct Counters {
    uint64_t rpcCalls = 0, rpcIn = 0, rpcOut = 0;
    uint64_t readOps = 0, readKBytes = 0, writeOps = 0, writeKBytes = 0;
    uint64_t cpuIdle = 0, cpuUptime = 0;
    uint64_t bytesIn[8] = {}, bytesOut[8] = {}, pktsIn[8] = {}, pktsOut[8] = {};
  };
  Counters former_;
};

using Devices = google::protobuf::RepeatedPtrField<InterfaceInfo>;

// Appends each address by which other hosts can reach this one, with its device. After an error,
// which means that there was no descriptor or memory to look at the devices, some may be missing.
int AddDevices(uint64_t serverId, const std::string& hostname, Devices* devices);
void GetInterfaces(ListInterfaceInfo* list);

// Whether these are the same devices; their order doesn't matter.
bool SameDevices(const Devices& a, const Devices& b);

}  // namespace vexa::fs
