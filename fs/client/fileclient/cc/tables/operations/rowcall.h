// The common way of all changes of single rows.
#pragma once

#include <cerrno>

#include "fs/client/fileclient/cc/servers/tablet_moves.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"

namespace vexa::fs {

// Which one it is, for traces.
struct RowCallName {
  const char* operation;
  Inode* table;
};

// Sends the caller's own buffered puts of this row, and waits for them.
void FlushRow(Inode* table, const StringRef& key);
void TraceRowFailure(const RowCallName& name, int err);

// `send(tablet)` sends the request to where the row is now, and returns 0 or an error. A newer
// schema is fetched when one of the replies told of it, however the call has ended.
template <typename Request, typename Reply, typename Send>
int CallForRow(const RowCallName& name, const StringRef& key, Request* request, Reply* reply,
               Send send) {
  Table& table = Table::Of(*name.table);
  TabletRef tablet;
  bool updateSchema = false;
  const RowCall call{
      .find =
          [&](Fid* fid) {
            const int err = table.tablets().GetTabletEntry(key, &tablet);
            if (err == 0) *fid = tablet->fid_;
            return err;
          },
      .forget = [&] { table.tablets().InvalidateTabletEntry(*tablet); },
      .send =
          [&](const Fid& fid) {
            request->set_schemaversion(table.schema().version());
            const int err = send(fid);
            updateSchema |= reply->schemaversionold();
            return err;
          },
  };
  const int err = CallTabletOfRow(table.client(), call);
  if (err) TraceRowFailure(name, err);
  if (updateSchema) table.schema().UpdateSchema();
  return err;
}

}  // namespace vexa::fs
