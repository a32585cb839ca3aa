// Requests that tell which tablets a table has, and where.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class TabletLookupResponse;

// The tablet that holds a key, from the table's server. TabletCache asks where it may wait; others
// start this one and add the tablet there.
class LookupTabletOp : public FileServerOp {
 public:
  // The table has to outlast the call.
  LookupTabletOp(Inode* table, const StringRef& key) : table_(table), key_(key.view()) {}

  TabletRef tablet;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;

 private:
  Inode* const table_;
  const std::string key_;
};

// Adds the partition keys to what is known of a tablet. Waits.
int LookupPartitionRPC(VexClient& client, Inode& table, TabletEntry* tablet);

// Up to so many tablets, in their order, from the one that holds the key. EPROTO unless there is
// one at least, and each begins where the one before ends. Waits.
int GetTabletsRPC(VexClient& client, const Fid& table, const StringRef& key, uint32_t numFids,
                  TabletLookupResponse* response);

}  // namespace vexa::fs
