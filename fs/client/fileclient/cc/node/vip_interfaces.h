// Virtual addresses of this host: a service's address moves between hosts as an alias of one of
// their network interfaces.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"

struct ifaddrs;

namespace vexa::fs {

// Appends the IPv4 aliases of the object store, or all others.
void GetVipInterfaces(ListInterfaceInfo* list, bool ofObjectStore);
// The same from a given list of the system's interfaces.
void AddVipInterfaces(const ifaddrs* addresses, bool ofObjectStore, ListInterfaceInfo* list);

}  // namespace vexa::fs
