// Tables and streams for hosts that bring rows encoded already, in C++. Rows go into the put
// buffers as they are, so this is the shortest way for them.
//
// Calls wait and act for the thread's user. They return 0 or an errno. What a path of another
// cluster has led to is reached there, whichever client comes with later calls.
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

// An open table; null with the errno in `perr`, which may be null. CloseInode frees it.
fs::InodePlus* OpenTable(fs::VexClient* client, const char* name, int* perr);
fs::InodePlus* OpenTableWithFid(fs::VexClient* client, const fs::Fid* fid, int* perr);
// In the cluster of that name. `client` becomes the cluster's, which lives until the table is
// closed.
fs::InodePlus* OpenTableOfCluster(const char* cluster, const char* path, fs::VexClient** client,
                                  int* perr);
// `flush`: waits for the rows that the table's buffers still have.
void CloseInode(fs::VexClient* client, fs::InodePlus* table, bool flush);

// As the table's servers know them now, with their access expressions.
int ListColumnFamily(fs::VexClient* client, fs::InodePlus* table,
                     fs::ColumnFamilyScanResponse* reply);
int GetTableAttr(fs::VexClient* client, fs::InodePlus* table, fs::GetTableSchemaResponse* reply);
const fs::Fid* GetPrimaryFid(fs::InodePlus* table);
bool IsOndrel(fs::InodePlus* table);  // a stream
// 0 when there is none of that name.
int GetFamilyId(fs::VexClient* client, fs::InodePlus* table, const char* cfName);

// The first vector begins with the row's key. Row and vectors have to last until the callback,
// which runs when the row has arrived or failed.
struct MultiPutOne {
  const fs::CompressedRow* crow;
  const iovec* iov;
  int niov;
  CallbackFunc* cb;
  void* cbarg;
};
// After an error there is no callback. `fakePut` is of no effect, here and below.
int PutRow(fs::VexClient* client, fs::InodePlus* table, uint64_t streamId,
           const fs::CompressedRow* crow, const iovec* iov, int niov, bool fakePut,
           CallbackFunc* cb, void* cbarg);
// One after the other, until one fails: then the callbacks of that one and those behind it get its
// error at once. Without `canWaitForFlush` it doesn't wait while the process has too many flushes
// to do, but for memory it still may.
int PutMultiRows(fs::VexClient* client, fs::InodePlus* table, uint64_t streamId,
                 const MultiPutOne* putList, int listSz, bool fakePut, bool canWaitForFlush);
// Waits for the buffered rows of a stream.
int Flush(fs::VexClient* client, fs::InodePlus* table, uint64_t streamId);

fs::ClientStats* GetClientStats();

}  // namespace vexa::libdb
