/*
 * Opens tables for callers that bring encoded rows, and queues those rows in the tables' put
 * buffers. The openers end in Opened, which wraps the inode in an OpenedTable, together with a
 * hold on the client if the table is in another cluster. CloseInode is the counterpart that can
 * flush, then closes and deletes it. PutRow and PutMultiRows both go through Put, which checks a
 * row's lengths and passes it to the buffer with its callback. Calls on one table share the Table
 * of its inode, with its schema and its puts.
 */
#include "fs/client/fileclient/cc/objectstore/libdb.h"

#include <cerrno>
#include <cstdlib>
#include <memory>
#include <numeric>
#include <utility>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/stats.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::libdb {

using namespace vexa::fs;

namespace {

// What callers hold as an InodePlus is of this type, as Opened makes no other. CloseInode relies
// on that when it casts.
struct OpenedTable final : InodePlus {
  OpenedTable(InodeRef inode, ClientUse otherCluster)
      : InodePlus(std::move(inode), UNINITIALIZED, nullptr), use(std::move(otherCluster)) {}

  const ClientUse use;  // null when the table is in the caller's cluster
};

Table& Of(InodePlus* table) { return Table::Of(*table->inode()); }

// Writes `err` to `perr` even when it is 0. Without an inode, `use` ends here and lets go of its
// client.
InodePlus* Opened(InodeRef inode, ClientUse use, int err, int* perr) {
  if (perr) *perr = err;
  return inode ? new OpenedTable(std::move(inode), std::move(use)) : nullptr;
}

int Put(InodePlus* table, uint64_t streamId, const MultiPutOne& row, bool canWaitForFlush) {
  const size_t keyLength = row.crow->compressedkeylength();
  // The whole key must lie in the first vector, since it is read from there as one piece.
  if (row.niov < 1 || !keyLength || row.iov[0].iov_len < keyLength) return EINVAL;
  // A row of the wrong length would damage the others in its buffer.
  const size_t length =
      std::accumulate(row.iov, row.iov + row.niov, size_t{0},
                      [](size_t sum, const iovec& piece) { return sum + piece.iov_len; });
  // For a payload length of 120, vectors of 20 and 100 bytes pass, while 20 and 99 are refused.
  if (length != row.crow->payloadlength()) return EINVAL;
  const StringRef key(static_cast<const char*>(row.iov[0].iov_base), keyLength);
  auto put = std::make_unique<VexaCPut>(key, TYPE_PUT_ROW);
  put->arow =
      std::make_unique<ARow>(ARow{row.crow, row.iov, row.niov, streamId, row.cb, row.cbarg});
  const int err = Of(table).puts().PutRow(put.get(), put->getRowSize(), nullptr, canWaitForFlush);
  // PutRow got a bare pointer. After an error the unique_ptr still owns the put and frees it, and
  // telling the row's callback is left to the caller.
  if (!err) put.release();  // it belongs to the buffer now
  return err;
}

}  // namespace

// `use` keeps the client until the table is closed, if the table is in that cluster.
static InodePlus* OpenPath(VexClient* client, const char* name, ClientUse use, int* perr) {
  TRACE(Client, DEBUG, " -- Enter libdb OpenTable -- %s", name ? name : "(nil)");
  InodeRef inode;
  ClientUse other;
  // May run with another client than the caller's, when the path leads into another cluster.
  const auto open = [&](PathTry& at) {
    int err = 0;
    inode = fs::OpenTable(at.client, at.path, &at.trailPath, &err);
    return err;
  };
  const int err = name ? RunOnPath(client, name, open, &other) : EINVAL;
  TRACE(Client, DEBUG, "-- Exit libdb OpenTable -- %s, err %d", name ? name : "(nil)", err);
  // A path into another cluster replaces the caller's hold with one on that cluster's client.
  return Opened(std::move(inode), other ? std::move(other) : std::move(use), err, perr);
}

InodePlus* OpenTable(VexClient* client, const char* name, int* perr) {
  return OpenPath(client, name, nullptr, perr);
}

InodePlus* OpenTableOfCluster(const char* cluster, const char* path, VexClient** client,
                              int* perr) {
  int err = 0;
  ClientUse use(connectCluster(cluster, {}, &err));
  VexClient* const there = use.get();
  // `there` was read before `use` is moved away. The client given to the caller is then taken from
  // the table, as the path may have led on to yet another cluster.
  InodePlus* const table =
      there ? OpenPath(there, path, std::move(use), perr) : Opened({}, {}, err, perr);
  *client = table ? &table->client() : nullptr;
  return table;
}

InodePlus* OpenTableWithFid(VexClient* client, const Fid* fid, int* perr) {
  int err = 0;
  InodeRef inode = fs::OpenTableWithFid(*client, *fid, nullptr, false, &err);
  TRACE(Client, DEBUG, "-- Exit libdb OpenTableWithFid -- %u.%u.%u, err %d", fid->cid, fid->cinum,
        fid->uniq, err);
  return Opened(std::move(inode), nullptr, err, perr);
}

void CloseInode(VexClient*, InodePlus* table, bool flush) {
  TablePuts* const puts = Of(table).putsIfAny();
  // Must come before closing and deleting, while the table still exists.
  if (flush && puts) puts->FlushPutBuffers();
  table->closeFile(false);
  // Deletes it as the type that Opened made, so that `use` is released too. This may end the other
  // cluster's client.
  delete static_cast<OpenedTable*>(table);
}

int ListColumnFamily(VexClient*, InodePlus* table, ColumnFamilyScanResponse* reply) {
  Of(table).schema().UpdateSchema();
  return fs::ListColumnFamily(table->client(), table->inode()->primaryFid(), true, false, reply);
}

int GetTableAttr(VexClient*, InodePlus* table, GetTableSchemaResponse* reply) {
  return fs::GetTableAttr(table->client(), table->inode()->primaryFid(), true, false, reply);
}

// Points into the table's inode, so don't use it after CloseInode.
const Fid* GetPrimaryFid(InodePlus* table) { return &table->inode()->primaryFid(); }

bool IsOndrel(InodePlus* table) { return Of(table).schema().isOndrel(); }

int GetFamilyId(VexClient*, InodePlus* table, const char* cfName) {
  // Must live as long as `family` is used, which points into the schema.
  SchemaRef schema;
  const TableSchema::Family* family = nullptr;
  if (Of(table).schema().GetFamily(std::string_view(cfName), &schema, &family)) return 0;
  return static_cast<int>(family->id);
}

int PutRow(VexClient*, InodePlus* table, uint64_t streamId, const CompressedRow* crow,
           const iovec* iov, int niov, bool, CallbackFunc* cb, void* cbarg) {
  return Put(table, streamId, {crow, iov, niov, cb, cbarg}, true);
}

int PutMultiRows(VexClient*, InodePlus* table, uint64_t streamId, const MultiPutOne* putList,
                 int listSz, bool, bool canWaitForFlush) {
  for (int i = 0; i < listSz; ++i) {
    const int err = Put(table, streamId, putList[i], canWaitForFlush);
    if (!err) continue;
    // Goes on with the same `i`, so the row that failed is told first. If row 2 of rows 0 to 4
    // fails, rows 0 and 1 stay in the buffers and get their own callbacks, while 2, 3 and 4 are
    // told now.
    for (; i < listSz; ++i) putList[i].cb(putList[i].cbarg, err);
    return err;
  }
  return 0;
}

int Flush(VexClient*, InodePlus* table, uint64_t streamId) {
  // Makes a positive errno of a negative error.
  return std::abs(Of(table).puts().FlushPutBuffers(streamId));
}

ClientStats* GetClientStats() { return clientStats.load(); }

}  // namespace vexa::libdb
