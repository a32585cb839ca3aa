/*
 * Binds to one local address, which leads to the RDMA device behind it, and prepares what all
 * connections over that device share: the completion queue, the protection domain and the limits
 * for queue pairs. Init has to succeed before the other methods are used, since they work with the
 * queue and domain that it sets. Reserve keeps account of the room in the completion queue as
 * queue pairs are added. The free functions at the end find out which network interfaces, and so
 * which devices, have a given address.
 */
#include "fs/rpc/rdma/device.h"

#include <arpa/inet.h>
#include <dirent.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <memory>
#include <string>

#include "fs/rpc/rdma/server.h"
#include "fs/rpc/rdma/trace.h"

namespace vexa::fs {
namespace {

constexpr int kCqEntries = 8192;
constexpr int kMaxWorkRequests = 2048;
constexpr int kMaxSge = 8;

sockaddr_in AddressOf(uint32_t ip, uint16_t port) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(ip);
  address.sin_port = htons(port);
  return address;
}

}  // namespace

// `address` is in host byte order. The members ctx and pd are set only after the last step that
// can fail, so they stay untouched when Init gives up.
void RdmaDevice::Init(RdmaServer* server, uint32_t address, uint32_t slot) {
  rdmaServer = server;
  ip = address;
  devId = slot;
  if (_rdma_create_id(server->ech, &id, nullptr, RDMA_PS_TCP) != 0) {
    RDMATRACE(ERROR, "rdma_create_id(eventChannel=0x%llx) failed with errno: %d ", Hex(server->ech),
              errno);
    return;
  }
  // Undoes the steps in reverse order: the channel was created on the id's device context, so it
  // goes before the id.
  const auto giveUp = [&](const char* call, int err) {
    RDMATRACE(ERROR, "%s(rdmaCmId=0x%llx) failed with errno: %d", call, Hex(id), err);
    if (ch) _ibv_destroy_comp_channel(ch);
    ch = nullptr;
    _rdma_destroy_id(id);
    id = nullptr;
  };
  // This finds the device.
  sockaddr_in bound = AddressOf(address, 0);
  // With port 0, the connection manager picks a free port. It is read back from the id below if
  // the server has none yet.
  if (_rdma_bind_addr(id, reinterpret_cast<sockaddr*>(&bound)) != 0) {
    return giveUp("rdma_bind_addr", errno);
  }
  // A bind can succeed without tying the id to a device, for instance with a wildcard address.
  // Then there is nothing to create the queues on.
  if (!id->verbs || !id->pd) return giveUp("rdma_bind_addr", ENODEV);
  ch = _ibv_create_comp_channel(id->verbs);
  if (!ch) return giveUp("ibv_create_comp_channel", errno);
  ibv_device_attr limits = {};
  // This call returns the error number itself, unlike the ones around it, which set errno.
  if (const int err = _ibv_query_device(id->verbs, &limits)) {
    return giveUp("ibv_query_device", err);
  }
  RDMATRACE(INFO,
            "Device Info vendor_part_id:%u vendor_id:%u hw_ver:%u max_pd:%d max_mr:%d "
            "max_mr_size:%llu max_cq:%d max_cqe:%d max_qp:%d max_qp_wr:%d max_sge:%d ",
            limits.vendor_part_id, limits.vendor_id, limits.hw_ver, limits.max_pd, limits.max_mr,
            static_cast<unsigned long long>(limits.max_mr_size), limits.max_cq, limits.max_cqe,
            limits.max_qp, limits.max_qp_wr, limits.max_sge);
  if (limits.max_qp_wr < 1 || limits.max_sge < 1) {
    RDMATRACE(ERROR,
              "device(rdmaCmId=0x%llx) does not have minimum capability max_qp_wr:%d, max_sge:%d",
              Hex(id), limits.max_qp_wr, limits.max_sge);
    return giveUp("ibv_query_device", ENOTSUP);
  }
  // `this` is the queue's context, so an event from the channel leads back to the device.
  cq = _ibv_create_cq(id->verbs, kCqEntries, this, ch, 0);
  if (!cq) return giveUp("ibv_create_cq", errno);
  cqRoom = kCqEntries;

  qp_init_attr.qp_type = IBV_QPT_RC;
  // Sends and receives share one completion queue, so one poll finds both, and Reserve has to
  // count both.
  qp_init_attr.send_cq = qp_init_attr.recv_cq = cq;
  ibv_qp_cap& cap = qp_init_attr.cap;
  if (server->onc) {
    const rpc_rdma_attrs& attrs = server->rdmaAttrs;
    cap.max_send_wr = static_cast<uint32_t>(attrs.sq_depth);
    cap.max_recv_wr = static_cast<uint32_t>(attrs.rq_depth);
    cap.max_send_sge = static_cast<uint32_t>(attrs.max_send_sge);
    cap.max_recv_sge = static_cast<uint32_t>(attrs.max_recv_sge);
  } else {
    // The smaller of the device's limit and ours wins: a device that allows 16384 requests and 4
    // segments gets 2048 and 4.
    cap.max_send_wr = cap.max_recv_wr =
        static_cast<uint32_t>(std::min(limits.max_qp_wr, kMaxWorkRequests));
    cap.max_send_sge = cap.max_recv_sge = static_cast<uint32_t>(std::min(limits.max_sge, kMaxSge));
  }
  ctx = id->verbs;
  pd = id->pd;
  if (server->rdmaPort == 0) server->rdmaPort = ntohs(id->route.addr.src_sin.sin_port);
  RDMATRACE(DEBUG, "Bind successful for devId %u pd 0x%llx cmId 0x%llx %u.%u.%u.%u:%u", devId,
            Hex(pd), Hex(id), VEXA_OCTETS(ip), server->rdmaPort.load());
}

// When registration fails, `mr` keeps its value; connections check memory() before they announce a
// key. The release store makes the finished region visible to a thread that loads the pointer with
// acquire order.
void RdmaDevice::RegisterMemory(void* start, uint64_t len, int access) {
  ibv_mr* const region = (*_ibv_reg_mr)(pd, start, len, access);
  if (!region) {
    RDMATRACE(ERROR, "ibv_reg_mr failed with %d for pd 0x%llx devId %u rdmaServer 0x%llx", errno,
              Hex(pd), devId, Hex(rdmaServer));
    return;
  }
  RDMATRACE(DEBUG, "RdmaServer iid:%d devId:%u mrBase:%llx, mrSize:%llu, mr:%llx, key:%u",
            rdmaServer->iid, devId, Hex(start), static_cast<unsigned long long>(len), Hex(region),
            region->lkey);
  mr.store(region, std::memory_order_release);
}

// The 0 asks for an event on any completion, not just solicited ones. It is good for one event
// only, and completions that are already in the queue give none, so the caller has to poll once
// more after arming.
bool RdmaDevice::Arm() {
  const int err = ibv_req_notify_cq(cq, 0);
  if (err) RDMATRACE(ERROR, "ibv_req_notify_cq failed with %d for devId %u", err, devId);
  armed = err == 0;
  return armed;
}

// Sets entries aside for a new queue pair and keeps max_send_wr more free as a margin. Take 8192
// entries, a margin of 2048 and calls for 4096. The first needs 6144 and leaves 4096. The second
// finds too little, grows the queue by 8192 to 16384, which makes the room 12288, and leaves 8192.
// When resizing fails, nothing is set aside.
bool RdmaDevice::Reserve(int completions) {
  const int needed = completions + static_cast<int>(qp_init_attr.cap.max_send_wr);
  if (cqRoom < needed) {
    const int before = cq->cqe;
    if (const int err = _ibv_resize_cq(cq, before + std::max(before, needed))) {
      RDMATRACE(ERROR, "ibv_resize_cq failed with %d for devId %u", err, devId);
      return false;
    }
    // The device may round the size up, so the gain is measured instead of assumed.
    cqRoom += cq->cqe - before;
  }
  cqRoom -= completions;
  return true;
}

// The device's directory in sysfs lists its network interfaces by name; each one is asked for its
// IPv4 address. `ip` is in host byte order. Any failure counts as "no".
bool RdmaDeviceHasIP(const ibv_device& device, uint32_t ip) {
  const std::string path = std::string(device.ibdev_path) + "/device/net/";
  const std::unique_ptr<DIR, int (*)(DIR*)> dir(opendir(path.c_str()), &closedir);
  if (!dir) {
    RDMATRACE(ERROR, "RdmaDeviceHasIP: Could not open directory %s", path.c_str());
    return false;
  }
  const int sock = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  if (sock < 0) {
    RDMATRACE(ERROR, "RdmaDeviceHasIP: Socket for DGRAM cannot be created");
    return false;
  }
  bool found = false;
  while (const dirent* const entry = found ? nullptr : readdir(dir.get())) {
    if (entry->d_name[0] == '.') continue;
    ifreq request = {};
    // At most IFNAMSIZ - 1 bytes are copied into the zeroed request, so the name always ends with
    // a zero byte.
    memcpy(request.ifr_name, entry->d_name, strnlen(entry->d_name, IFNAMSIZ - 1));
    request.ifr_addr.sa_family = AF_INET;
    // An interface without an IPv4 address fails here, which is no reason to stop the search.
    if (ioctl(sock, SIOCGIFADDR, &request) != 0) continue;
    sockaddr_in address;
    memcpy(&address, &request.ifr_addr, sizeof(address));
    found = ntohl(address.sin_addr.s_addr) == ip;
  }
  close(sock);
  if (!found) RDMATRACE(DEBUG, "device %s does not have ip %u", path.c_str(), ip);
  return found;
}

bool CanUseSameRdmaDevice(uint32_t ip1, uint32_t ip2) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) return false;
  std::string name1, name2;
  for (const ifaddrs* entry = list; entry; entry = entry->ifa_next) {
    // Entries without an address have a null ifa_addr, so that is checked before the family is
    // read.
    if (!entry->ifa_addr || !(entry->ifa_flags & IFF_UP) || entry->ifa_addr->sa_family != AF_INET) {
      continue;
    }
    sockaddr_in address;
    memcpy(&address, entry->ifa_addr, sizeof(address));
    const uint32_t ip = ntohl(address.sin_addr.s_addr);
    if (ip == ip1) name1 = entry->ifa_name;
    if (ip == ip2) name2 = entry->ifa_name;
  }
  freeifaddrs(list);
  // A name stays empty when no active interface has the address. An empty name1 would be found in
  // any string, hence the first check.
  return !name1.empty() && name2.find(name1) != std::string::npos;
}

}  // namespace vexa::fs
