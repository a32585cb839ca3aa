// Facts about network devices, from the files that the kernel keeps for each.
#include <ifaddrs.h>
#include <net/if.h>
#include <strings.h>

#include <cerrno>
#include <cstring>

#include "fs/common/ipaddr.h"
#include "fs/common/util.h"

namespace vexa::fs {

namespace {

int ReadDeviceFile(const char* device, const char* file, std::string* line) {
  const int err = ReadFileHead(std::string("/sys/class/net/") + device + "/" + file, 64, line);
  if (!line->empty() && line->back() == '\n') line->pop_back();
  return err;
}

}  // namespace

int GetMacAddress(const char* device, char* buf, size_t len) {
  std::string mac;
  const int err = ReadDeviceFile(device, "address", &mac);
  if (!err) snprintf(buf, len, "%s", mac.c_str());
  return err;
}

bool IsConnected(const char* device, int* err) {
  std::string carrier;
  const int readErr = ReadDeviceFile(device, "carrier", &carrier);
  if (err) *err = readErr;
  return readErr == 0 && carrier[0] != '0';
}

bool IsOperational(const char* device) {
  std::string state;
  const int err = ReadDeviceFile(device, "operstate", &state);
  // If that can't be found out, for instance because there is no free descriptor, assume yes.
  if (err) return err != ENOENT;
  return strcasecmp(state.c_str(), "up") == 0;
}

int GetOneMacAddress(uint8_t mac[6]) {
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) != 0) {
    const int err = errno;
    fprintf(stderr, "Devices not found: %d\n", err);
    return err;
  }
  int result = -1;
  for (const ifaddrs* i = list; i && result != 0; i = i->ifa_next) {
    if (!i->ifa_addr) continue;
    IpAddr ip;
    ip.CopyFrom(i->ifa_addr);
    if (!ip.valid() || ip.isLoopBack() || ip.isLinkLocal() || (i->ifa_flags & IFF_SLAVE) ||
        !IsConnected(i->ifa_name)) {
      continue;
    }
    char text[64];
    const int err = GetMacAddress(i->ifa_name, text, sizeof text);
    if (!err && sscanf(text, "%02hhx:%02hhx:%02hhx:%02hhx:%02hhx:%02hhx", &mac[0], &mac[1], &mac[2],
                       &mac[3], &mac[4], &mac[5]) == 6) {
      result = 0;
    } else {
      fprintf(stderr, "Device %s MAC address not found, err %d, skipped\n", i->ifa_name, err);
    }
  }
  freeifaddrs(list);
  return result;
}

}  // namespace vexa::fs
