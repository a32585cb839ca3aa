#include "tests/support/storedrows.h"

#include <gtest/gtest.h>

#include <cstdint>

#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_result.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/rawclient.h"

namespace vexa::test {

using namespace vexa::fs;

namespace {

// Removes the row from the front of the data.
std::vector<StoredCell> ReadRow(const ScanRow& row, const char* data, size_t* length) {
  std::vector<ScannedRow::Family> families;
  size_t rowLength = 0;
  for (const FamilyValueIndex& value : row.values()) {
    families.push_back({value.id(), value.length()});
    rowLength += value.length();
  }
  *length = row.keylength() + rowLength;
  std::vector<StoredCell> cells;
  if (families.empty()) return cells;
  VexaCResult result("", 0);
  ParsedRow work;
  EXPECT_EQ(result.parseScannedRow({.data = data,
                                    .keyLength = row.keylength(),
                                    .rowLength = rowLength,
                                    .families = families},
                                   &work, false),
            0);
  for (const VexaCResult::Family& family : result.families()) {
    for (uint32_t i = 0; i < family.numCells; ++i) {
      const VexaCResult::Cell& cell = result.cells()[family.firstCell + i];
      cells.push_back({family.id, std::string(cell.value.view()), cell.ts});
    }
  }
  return cells;
}

}  // namespace

StoredRows ReadStoredRows(LocalCluster* cluster, Inode* table) {
  StoredRows stored;
  RawClient zuve(cluster->Port("zuve0"));
  for (std::string start;;) {
    TabletRef tablet;
    Table::Of(*table).tablets().ClearTabletCache();
    EXPECT_EQ(Table::Of(*table).tablets().GetTabletEntry(start, &tablet), 0);
    zuve::ContainerLookupRequest lookup;
    zuve::ContainerLookupResponse found;
    lookup.add_containerid(static_cast<int>(tablet->fid_.cid));
    EXPECT_EQ(zuve.Ask(ZuveProgramId, zuve::ContainerLookupProc, lookup, &found), 0);
    RawClient server(static_cast<uint16_t>(found.containers(0).mserver().ips(0).port()));
    ScanRequest request;
    ScanResponse reply;
    std::string data;
    tablet->fid_.CopyTo(request.mutable_tablet());
    request.set_startkey(start);
    request.set_bufsz(1 << 20);
    request.mutable_constraint()->set_maxversions(INT32_MAX);
    EXPECT_EQ(server.Ask(DBServerProgramId, ScanProc, request, &reply, {}, &data), 0);
    size_t at = 0;
    for (const ScanRow& row : reply.rows()) {
      size_t length;
      std::vector<StoredCell> cells = ReadRow(row, data.data() + at, &length);
      if (!cells.empty()) stored[data.substr(at, row.keylength())] = std::move(cells);
      at += length;
    }
    if (!reply.has_nextkey()) return stored;
    start = reply.nextkey();
  }
}

}  // namespace vexa::test
