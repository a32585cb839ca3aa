// A table full of rows, for benchmarks.
#pragma once

#include <cstdio>
#include <deque>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs::bench {

// Starting at 100000 gives each number six digits for up to 900,000 keys, so the keys are made in
// the order in which they sort as bytes: key100000, key100001 and so on.
inline std::vector<std::string> MakeKeys(size_t count) {
  std::vector<std::string> keys;
  for (size_t i = 0; i < count; ++i) keys.push_back("key" + std::to_string(100000 + i));
  return keys;
}

// With a family "f".
inline InodeRef NewTable(VexClient& client, const char* name) {
  Fid fid;
  CreateTableRPC(client, {.name = name, .parent = client.GetRootFid(), .mode = 0644}, &fid,
                 nullptr);
  // The family is created before the table is opened, as MakeTable takes the family's id from the
  // opened table's schema.
  ColumnFamilyAttr family;
  family.mutable_schfamily()->set_maxversions(1);
  CreateColumnFamily(client, fid, "f", family, nullptr);
  int err = 0;
  return OpenTableWithFid(client, fid, nullptr, true, &err);
}

// Each row has one cell of `valueSize` bytes.
inline InodeRef MakeTable(VexClient& client, const std::vector<std::string>& keys,
                          size_t valueSize) {
  InodeRef table = NewTable(client, "t");
  if (!table) return {};
  const int id = static_cast<int>(Table::Of(*table).schema().Get()->families.at(0).id);
  const std::string value(valueSize, 'v');
  // `puts` points into this deque, which doesn't move its elements as it grows; a vector would.
  std::deque<VexaCPut> own;
  std::vector<ApiCommonPut*> puts;
  for (const std::string& key : keys) {
    VexaCPut& put = own.emplace_back(key, TYPE_PUT_ROW);
    put.addCell("f", "q", value, kRowColDefaultVersion, false);
    // addCell was given only the family's name, so the id from the schema is filled in here.
    put.rc.columnFamilies[0].id = id;
    puts.push_back(&put);
  }
  const int err =
      apiCommonPutOrDelete(&puts, table.get(), {.shouldFlush = true, .shouldBlock = true});
  // The table is returned even so; a scan that counts rows will notice those that are missing.
  if (err) printf("the rows weren't put: %d\n", err);
  return table;
}

}  // namespace vexa::fs::bench
