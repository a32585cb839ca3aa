/*
 * Picks the IPv4 aliases out of the system's interface addresses and appends one entry for each.
 * GetVipInterfaces gets the list from the system and frees it after AddVipInterfaces has copied
 * what it needs.
 */
#include "fs/client/fileclient/cc/node/vip_interfaces.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netinet/in.h>

#include <cerrno>
#include <cstring>

#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"

namespace vexa::fs {

static uint32_t Ipv4(const sockaddr* address) {
  sockaddr_in in;
  memcpy(&in, address, sizeof in);
  return ntohl(in.sin_addr.s_addr);
}

void AddVipInterfaces(const ifaddrs* addresses, bool ofObjectStore, ListInterfaceInfo* list) {
  for (const ifaddrs* a = addresses; a; a = a->ifa_next) {
    if (!a->ifa_addr || a->ifa_addr->sa_family != AF_INET || !a->ifa_netmask) continue;
    if (!strchr(a->ifa_name, ':')) continue;  // no alias
    // "eth0:~mc1" passes only with ofObjectStore, and "eth0:1" only without it.
    if ((strstr(a->ifa_name, ":~mc") != nullptr) != ofObjectStore) continue;
    InterfaceInfo* const device = list->add_devices();
    device->set_ip(Ipv4(a->ifa_addr));
    device->set_netmask(Ipv4(a->ifa_netmask));
    device->set_alias(true);
    device->set_devicename(a->ifa_name);
  }
}

void GetVipInterfaces(ListInterfaceInfo* list, bool ofObjectStore) {
  ifaddrs* addresses = nullptr;
  if (getifaddrs(&addresses) != 0) {
    TRACE(Client, ERROR, "getifaddrs failed: err=%d", errno);
    return;
  }
  AddVipInterfaces(addresses, ofObjectStore, list);
  freeifaddrs(addresses);
}

}  // namespace vexa::fs
