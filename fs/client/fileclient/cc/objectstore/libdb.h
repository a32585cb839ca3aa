// Tables and streams for C++ hosts that have encoded rows already. Rows go into the put buffers
// unchanged, so this is the fastest way for them.
//
// Calls wait, act for the thread's user, and return 0 or an errno. A table that was opened by a
// path into another cluster is always reached there, whatever client is passed to later calls.
#pragma once

#include <sys/uio.h>

#include <cstdint>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/objectstore/gateway.h"

namespace vexa::fs {
class ColumnFamilyScanResponse;
class CompressedRow;
class FidMsg;
class GetTableSchemaResponse;
class InodePlus;
struct Fid;
struct ClientStats;
}  // namespace vexa::fs

namespace vexa::libdb {

// Opens a table. Null with an errno in `perr`, which may be null. CloseInode frees the table.
fs::InodePlus* OpenTable(fs::VexClient* client, const char* name, int* perr);
fs::InodePlus* OpenTableWithFid(fs::VexClient* client, const fs::Fid* fid, int* perr);
// Opens a table in the cluster of that name. `client` becomes the cluster's client, which lives
// until the table is closed.
fs::InodePlus* OpenTableOfCluster(const char* cluster, const char* path, fs::VexClient** client,
                                  int* perr);
// `flush`: wait for the rows in the table's buffers.
void CloseInode(fs::VexClient* client, fs::InodePlus* table, bool flush);

// Asks the table's servers for the families, including their access expressions.
int ListColumnFamily(fs::VexClient* client, fs::InodePlus* table,
                     fs::ColumnFamilyScanResponse* reply);
int GetTableAttr(fs::VexClient* client, fs::InodePlus* table, fs::GetTableSchemaResponse* reply);
const fs::Fid* GetPrimaryFid(fs::InodePlus* table);
bool IsOndrel(fs::InodePlus* table);  // true for a stream
// 0 when there is no family of that name.
int GetFamilyId(fs::VexClient* client, fs::InodePlus* table, const char* cfName);

// The first vector begins with the row's key. Row and vectors must stay valid until the callback,
// which runs when the row has arrived or failed.
struct MultiPutOne {
  const fs::CompressedRow* crow;
  const iovec* iov;
  int niov;
  CallbackFunc* cb;
  void* cbarg;
};
// After an error there is no callback. `fakePut` has no effect, here and below.
int PutRow(fs::VexClient* client, fs::InodePlus* table, uint64_t streamId,
           const fs::CompressedRow* crow, const iovec* iov, int niov, bool fakePut,
           CallbackFunc* cb, void* cbarg);
// Puts the rows one after the other, until one fails. Then the callbacks of that row and all later
// ones get its error at once. Without `canWaitForFlush` it doesn't wait while the process has too
// many flushes to do, but it may still wait for memory.
int PutMultiRows(fs::VexClient* client, fs::InodePlus* table, uint64_t streamId,
                 const MultiPutOne* putList, int listSz, bool fakePut, bool canWaitForFlush);
// Waits for the buffered rows of a stream.
int Flush(fs::VexClient* client, fs::InodePlus* table, uint64_t streamId);

fs::ClientStats* GetClientStats();

}  // namespace vexa::libdb
