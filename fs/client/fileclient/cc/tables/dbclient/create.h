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
  const char* user = nullptr;  // the owner; null: the thread's user
  const TableAttr* attr = nullptr;
  const TableAces* aces = nullptr;
  int auditValue = -1;  // 1: audit operations on it; -1: as its directory says
};

// Creates a table with one tablet.
int CreateTableRPC(VexClient& client, const NewTable& table, Fid* fid, ExtendedError* eerror);

// Creates a table with a tablet before the first split key, and one from each key on. EINVAL unless
// the keys ascend and none is empty. The table gets its name when it is complete; after a failure,
// the part that was created stays without a name.
int CreatePreSplitTableRPC(VexClient& client, const NewTable& table,
                           const std::vector<StringRef>& splitKeys, Fid* fid);

// The steps of CreatePreSplitTableRPC. `sattr` has the owner and mode, `table` the rest; its name
// is only for traces.
int CreatePreSplitOrphanTable(VexClient& client, const NewTable& table, const SetattrMsg& sattr,
                              const std::vector<StringRef>& splitKeys, Fid* fid);
int DirConnectTable(VexClient& client, const Fid& parent, const std::string& name,
                    const Fid& table);

}  // namespace vexa::fs
