// Requests that find a table's tablets and their places.
#pragma once

#include <string>

#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

class TabletLookupResponse;

// Asks the table's server for the tablet that holds a key. TabletCache uses it where it may wait;
// other callers start it themselves and add the tablet to the cache.
class LookupTabletOp : public FileServerOp {
 public:
  // The table must outlive the call.
  LookupTabletOp(Inode* table, const StringRef& key) : table_(table), key_(key.view()) {}

  TabletRef tablet;

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;

 private:
  Inode* const table_;
  const std::string key_;
};

// Asks for a tablet's partition keys, and adds them to it. Waits.
int LookupPartitionRPC(VexClient& client, Inode& table, TabletEntry* tablet);

// Up to `numFids` tablets, in order, starting with the one that holds the key. EPROTO unless there
// is at least one, and each starts where the one before it ends. Waits.
int GetTabletsRPC(VexClient& client, const Fid& table, const StringRef& key, uint32_t numFids,
                  TabletLookupResponse* response);

}  // namespace vexa::fs
