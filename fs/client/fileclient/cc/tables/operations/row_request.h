// Shared by all changes of single rows. What isn't here is in row.cc.
#pragma once

#include <cerrno>

#include "fs/client/fileclient/cc/servers/tablet_moves.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"

namespace vexa::fs {

// The operation, for traces.
struct RowCallName {
  const char* operation;
  Inode* table;
};

// Flushes the caller's own buffered puts of this row, and waits for them.
void FlushRow(Inode* table, const StringRef& key);
void TraceRowFailure(const RowCallName& name, int err);

// Calls `send(tablet)` to send the request to the row's present tablet; it returns 0 or an error.
// If a reply said that the schema is old, fetches a newer one at the end, even after an error.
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
