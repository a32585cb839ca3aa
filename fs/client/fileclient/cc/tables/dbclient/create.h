// Creating tables. The functions wait for servers. They return 0 or an error.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class ExtendedError;
class TableAces;
class TableAttr;

struct NewTable {
  std::string name = {};
  Fid parent = {};
  uint32_t mode = 0;
  const char* user = nullptr;  // its owner; null: the thread's user
  const TableAttr* attr = nullptr;
  const TableAces* aces = nullptr;
  int auditValue = -1;  // 1: operations on it are audited; -1: as its directory says
};

// With one tablet.
int CreateTableRPC(VexClient& client, const NewTable& table, Fid* fid, ExtendedError* eerror);

// With a tablet before the first split key, and one from each on. The keys have to ascend: else
// EINVAL, also for an empty one. The table gets its name when it is complete; after a failure, what
// was made of it stays without one.
int CreatePreSplitTableRPC(VexClient& client, const NewTable& table,
                           const std::vector<StringRef>& splitKeys, Fid* fid);

// The steps of that. `sattr` tells owner and mode, `table` the rest; its name is for traces.
int CreatePreSplitOrphanTable(VexClient& client, const NewTable& table, const SetattrMsg& sattr,
                              const std::vector<StringRef>& splitKeys, Fid* fid);
int DirConnectTable(VexClient& client, const Fid& parent, const std::string& name,
                    const Fid& table);

}  // namespace vexa::fs
