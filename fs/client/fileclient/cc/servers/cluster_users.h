// Users and groups of the identity provider that a cluster works with. This machine's database
// lacks them; the ZUVE looks them up.
#pragma once

#include "fs/client/fileclient/cc/servers/zuve_client.h"

namespace vexa::fs {

// From now on names and numbers that the machine doesn't know are looked up with `ask`, which
// sends a request as ZuveClient::Call does, to the default cluster, or returns an errno when there
// is none. It may wait, and connect first.
void AskClusterForUsers(int (*ask)(const ZuveRequest& request));

}  // namespace vexa::fs
