/*
 * Gathers what a node tells the ZUVE about itself: its load and its network devices. Fill turns
 * the process's running counters into amounts since its previous call, for which it keeps the
 * former values in the reporter. AddDevices lists the interfaces that other hosts can use, and
 * SameDevices compares two such lists, so that a change can be noticed.
 */
#include "fs/client/fileclient/cc/node/node_stats.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "fs/common/clock.h"
#include "fs/common/errors.h"
#include "fs/common/gtrace.h"
#include "fs/common/ipaddr.h"
#include "fs/common/stats.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/zuve.pb.h"
#include "fs/rpc/rpcaddresses.h"

namespace vexa::fs {

// Relaxed loads suffice because each counter stands alone. Counters read one after another needn't
// belong to the same moment.
static uint64_t Get(const StatCounter& counter) { return counter.load(std::memory_order_relaxed); }

void StatsReporter::Fill(Stats* stats, zuve::FileServerHeartbeatStats* out) {
  const NodeStats& node = stats->node;
  // Every counter that is reported as a difference is read once, up front. The same value then
  // serves for the difference and as the next starting point, so nothing counted in between is
  // lost.
  Counters now{.rpcCalls = Get(stats->rpc.callsRecd),
               .rpcIn = Get(stats->rpc.bytesRecd),
               .rpcOut = Get(stats->rpc.bytesSent),
               .readOps = Get(node.disk.readOps),
               .readKBytes = Get(node.disk.readKBytes),
               .writeOps = Get(node.disk.writeOps),
               .writeKBytes = Get(node.disk.writeKBytes),
               .cpuIdle = Get(node.cpu.idle),
               .cpuUptime = Get(node.cpu.uptime)};
  for (int i = 0; i < 8; ++i) {
    now.bytesIn[i] = Get(node.netw.bytesIn[i]);
    now.bytesOut[i] = Get(node.netw.bytesOut[i]);
    now.pktsIn[i] = Get(node.netw.pktsIn[i]);
    now.pktsOut[i] = Get(node.netw.pktsOut[i]);
  }
  const Counters& old = former_;

  // The client has no storage of its own.
  out->set_servercapacitysizemb(0);
  out->set_serverusedsizemb(0);
  out->set_serveravailablesizemb(0);
  // The process's own counters are set to zero as well, not just the message, so that other
  // readers of them see the same.
  for (StatCounter* counter :
       {&stats->node.fsadd.servercapacitysizemb, &stats->node.fsadd.serveravailablesizemb,
        &stats->node.fsadd.serverusedsizemb, &stats->node.fsadd.totalvexadisks,
        &stats->node.fsadd.faileddisks}) {
    counter->store(0, std::memory_order_relaxed);
  }

  out->set_rpccount(now.rpcCalls - old.rpcCalls);
  out->set_rpcinbytes(now.rpcIn - old.rpcIn);
  out->set_rpcoutbytes(now.rpcOut - old.rpcOut);
  out->set_diskcount(static_cast<uint32_t>(Get(node.disk.diskCount)));
  out->set_diskreadops(now.readOps - old.readOps);
  out->set_diskreadkbytes(now.readKBytes - old.readKBytes);
  out->set_diskwriteops(now.writeOps - old.writeOps);
  out->set_diskwritekbytes(now.writeKBytes - old.writeKBytes);

  out->set_cpucount(static_cast<uint32_t>(Get(node.cpu.cpuCount)));
  const uint64_t uptime = now.cpuUptime - old.cpuUptime;
  // Idle time in percent of the time passed: 300 of 400 units give 75. If no time has passed, 99
  // is used, which also avoids dividing by zero. The result is capped at 99.
  const uint64_t idle = uptime ? (now.cpuIdle - old.cpuIdle) * 100 / uptime : 99;
  out->set_cpuidle(std::min<uint64_t>(idle, 99));
  // These, like the memory, slot and load values below, are sent as they stand, not as
  // differences.
  out->set_cpunice(Get(node.cpu.nice));
  out->set_cpusystem(Get(node.cpu.sys));
  out->set_cpuuser(Get(node.cpu.user));

  out->set_memorytotalmb(static_cast<uint32_t>(Get(node.mem.totalMB)));
  out->set_memoryusedmb(static_cast<uint32_t>(Get(node.mem.usedMB)));
  out->set_memorycached(Get(node.mem.cached));
  out->set_memoryshared(Get(node.mem.shared));
  out->set_memorybuffers(Get(node.mem.buffers));
  out->set_swaptotal(Get(node.mem.swapTotal));
  out->set_swapfree(Get(node.mem.swapFree));

  out->set_ttmapslots(static_cast<uint32_t>(Get(node.tt.totalMapSlots)));
  out->set_ttmapused(static_cast<uint32_t>(Get(node.tt.runningMaps)));
  out->set_ttreduceslots(static_cast<uint32_t>(Get(node.tt.totalReduceSlots)));
  out->set_ttreduceused(static_cast<uint32_t>(Get(node.tt.runningReducers)));

  uint64_t bytesIn = 0, bytesOut = 0, pktsIn = 0, pktsOut = 0;
  // The test uses the running total, not the difference, so an interface that was merely quiet
  // since the last call doesn't end the list.
  for (int i = 0; i < 8 && now.bytesIn[i]; ++i) {  // the first unused slot ends the list
    bytesIn += now.bytesIn[i] - old.bytesIn[i];
    bytesOut += now.bytesOut[i] - old.bytesOut[i];
    pktsIn += now.pktsIn[i] - old.pktsIn[i];
    pktsOut += now.pktsOut[i] - old.pktsOut[i];
  }
  out->set_networkbytesrecd(bytesIn);
  out->set_networkbytesxmit(bytesOut);
  out->set_pktsin(pktsIn);
  out->set_pktsout(pktsOut);

  out->set_loadoneperc(Get(node.load.load_one_perc));
  out->set_loadfiveperc(Get(node.load.load_five_perc));
  out->set_procrun(Get(node.load.proc_run));
  out->set_localdiskflags(Get(node.localdisk.flags));
  if (GTraceSingleThread::debugTraceEnabled_) out->set_debugloglevel(true);

  const int64_t wallUs = clk::WallUs();
  out->mutable_servertime()->set_sec(static_cast<uint32_t>(wallUs / 1'000'000));
  // The fraction is in units of 100 microseconds: 1234567 µs become 1 second and 2345.
  out->mutable_servertime()->set_husec(static_cast<uint32_t>(wallUs % 1'000'000 / 100));
  // This has to come last, since `old` refers to former_ and every difference above needs the
  // earlier values.
  former_ = now;
}

// ---- Network devices

// The administrator may limit the subnets; otherwise all count.
static SubnetList DeviceSubnets() {
  const char* honour = getenv("NFS_LOOPBACK_HONOUR_SUBNETS");
  const char* subnets = getenv("VEXA_SUBNETS");
  // Limits apply only if both variables are set and the first is exactly "true". Any other value
  // is treated like "false", but unknown ones are traced.
  if (!honour || !subnets || strcmp(honour, "false") == 0) return {};
  if (strcmp(honour, "true") == 0) return SubnetList(subnets);
  TRACE(Client, ERROR, "Invalid value specified for NFS_LOOPBACK_HONOUR_SUBNETS: %s", honour);
  return {};
}

// Appends to `devices` and doesn't clear it. An interface with several addresses appears once for
// each, because getifaddrs lists it so. Devices that can't be used are skipped; an error is
// returned only if the list can't be read or resources run out, and in the latter case the devices
// added before stay.
int AddDevices(uint64_t serverId, const std::string& hostname, Devices* devices) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) {
    const int err = errno;
    TRACE(Client, ERROR, "Devices not found: %d", err);
    return err;
  }
  int err = 0;
  const SubnetList subnets = DeviceSubnets();
  for (const ifaddrs* i = list; i && !IsOutOfRoom(err); i = i->ifa_next) {
    IpAddr ip;
    // An interface may have no address; `ip` is then left as constructed and must fail the valid()
    // test.
    if (i->ifa_addr) ip.CopyFrom(i->ifa_addr);
    // Members of a bonded interface (IFF_SLAVE) are left out. IsConnected comes last, so it is
    // asked only about devices that passed the other tests, and it may set `err`, which the loop
    // condition checks.
    if (!ip.valid() || ip.isLoopBack() || ip.isLinkLocal() || (i->ifa_flags & IFF_SLAVE) ||
        !subnets.Contains(ip) || !IsConnected(i->ifa_name, &err)) {
      TRACE(Client, DEBUG, "Device %s (%s) is of no use to others, skipped", i->ifa_name,
            ip.toString().c_str());
      continue;
    }
    char mac[64];
    err = GetMacAddress(i->ifa_name, mac, sizeof mac);
    if (err) {
      TRACE(Client, DEBUG, "Device %s does not have MAC address, err %d, skipped", i->ifa_name,
            err);
      continue;
    }
    // SameDevice compares these as text, so a difference in case alone must not look like a
    // change.
    for (char* c = mac; *c; ++c) *c = static_cast<char>(tolower(*c));

    InterfaceInfo* const device = devices->Add();
    device->set_serverid(static_cast<int64_t>(serverId));
    device->set_hostname(hostname);
    device->set_devicename(i->ifa_name);
    device->set_macaddress(mac);
    IpAddr mask;
    if (i->ifa_netmask) mask.CopyFrom(i->ifa_netmask);
    // IPv4 addresses go into the plain number fields, others into messages. SameDevice looks at
    // both kinds.
    if (ip.family() == IPV4) {
      device->set_ip(ip.ipv4());
      device->set_netmask(mask.ipv4());
    } else {
      ip.toIpAddrMsg(device->mutable_hostipaddr());
      mask.toIpAddrMsg(device->mutable_netmaskipaddr());
    }
  }
  freeifaddrs(list);
  // An error that concerned a single device is dropped here, as that device was just skipped.
  return IsOutOfRoom(err) ? err : 0;
}

// For callers that only want the list: server id and host name stay blank, and a failure shows
// only as missing devices.
void GetInterfaces(ListInterfaceInfo* list) { AddDevices(0, "", list->mutable_devices()); }

// An address or mask counts as different only if both sides have the field; one that is set on one
// side only is passed over. MAC address, device name and host name must always match. The server
// id isn't compared.
static bool SameDevice(const InterfaceInfo& a, const InterfaceInfo& b) {
  const auto differ = [](const IpAddrMsg& x, const IpAddrMsg& y) {
    return !IsEqualIpAddrMsgProto(&x, &y);
  };
  if (a.has_ip() && b.has_ip() && a.ip() != b.ip()) return false;
  if (a.has_netmask() && b.has_netmask() && a.netmask() != b.netmask()) return false;
  if (a.has_hostipaddr() && b.has_hostipaddr() && differ(a.hostipaddr(), b.hostipaddr())) {
    return false;
  }
  if (a.has_netmaskipaddr() && b.has_netmaskipaddr() &&
      differ(a.netmaskipaddr(), b.netmaskipaddr())) {
    return false;
  }
  return a.macaddress() == b.macaddress() && a.devicename() == b.devicename() &&
         a.hostname() == b.hostname();
}

// The order of the devices doesn't matter: the sizes must be equal, and each device of `a` needs a
// match somewhere in `b`. Two empty lists are the same.
bool SameDevices(const Devices& a, const Devices& b) {
  return a.size() == b.size() && std::all_of(a.begin(), a.end(), [&](const InterfaceInfo& device) {
           return std::any_of(b.begin(), b.end(), [&](const InterfaceInfo& other) {
             return SameDevice(device, other);
           });
         });
}

}  // namespace vexa::fs
