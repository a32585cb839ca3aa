// Scans of a table beside the same requests sent bare, one after the other.
#include <unistd.h>

#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "bench/ratio.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/api_common/put.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/rpc/rpcthr.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

constexpr size_t kRows = 16384, kRowSize = 1024;

InodeRef MakeTable(VexClient& client) {
  Fid fid;
  CreateTableRPC(client, {.name = "t", .parent = client.GetRootFid(), .mode = 0644}, &fid, nullptr);
  ColumnFamilyAttr family;
  family.mutable_schfamily()->set_maxversions(1);
  CreateColumnFamily(client, fid, "f", family, nullptr);
  int err = 0;
  InodeRef table = OpenTableWithFid(client, fid, nullptr, true, &err);
  if (!table) return {};
  const int id = static_cast<int>(Table::Of(*table).schema().Get()->families.at(0).id);
  const std::string value(kRowSize, 'v');
  std::vector<std::string> keys;
  for (size_t i = 0; i < kRows; ++i) keys.push_back("key" + std::to_string(100000 + i));
  std::vector<std::unique_ptr<VexaCPut>> own;
  std::vector<ApiCommonPut*> puts;
  for (const std::string& key : keys) {
    own.push_back(std::make_unique<VexaCPut>(key, TYPE_PUT_ROW));
    own.back()->addCell("f", "q", value, kRowColDefaultVersion, false);
    own.back()->rc.columnFamilies[0].id = id;
    puts.push_back(own.back().get());
  }
  err = apiCommonPutOrDelete(&puts, table.get(), {.shouldFlush = true, .shouldBlock = true});
  if (err) printf("the rows weren't put: %d\n", err);
  return table;
}

void Scan(Inode* table) {
  Scanner scanner(table, {});
  size_t count = 0;
  ScannedRows rows;
  while (scanner.Next(1024, &rows) == 0 && !rows.empty()) count += rows.size();
  if (count != kRows) printf("only %zu rows\n", count);
}

void ScanBare(VexClient& client, Inode* table) {
  TabletRef tablet;
  Table::Of(*table).tablets().GetTabletEntry("", &tablet);
  RpcBinding* const server = client.cidCache().GetBinding(tablet->fid_.cid, true).binding;
  static std::vector<char> buffer(256 << 10);
  ScanRequest request;
  tablet->fid_.CopyTo(request.mutable_tablet());
  client.AddCredentials(request.mutable_creds());
  size_t count = 0;
  for (ScanResponse reply;; reply.Clear()) {
    request.set_bufsz(128 << 10);
    iovec iov = {buffer.data(), buffer.size()};
    const int err = RpcThr::SendRequest(server, {.program = DBServerProgramId,
                                                 .procedure = ScanProc,
                                                 .request = {.msg = &request},
                                                 .reply = &reply,
                                                 .iov = &iov,
                                                 .iovlen = 1});
    count += static_cast<size_t>(reply.rows_size());
    if (err || !reply.has_nextkey()) break;
    request.set_startkey(reply.nextkey());
  }
  if (count != kRows) printf("only %zu bare rows\n", count);
}

void Run() {
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  VexClient* const client = connectCluster("local", {}, nullptr);
  if (!client) return;
  const InodeRef table = MakeTable(*client);
  if (!table) return;
  const auto compare = [&](const char* what) {
    bench::Compare(
        what, "bare requests", kRows * kRowSize, [&] { Scan(table.get()); },
        [&] { ScanBare(*client, table.get()); });
  };
  compare("scan of 1 KiB rows");
  cluster.Inject({.program = DBServerProgramId, .procedure = ScanProc, .times = -1, .delayMs = 1});
  compare("the same, replies take 1 ms");
}

}  // namespace
}  // namespace vexa::fs

int main() {
  vexa::fs::Run();
  fflush(stdout);
  _exit(0);
}
