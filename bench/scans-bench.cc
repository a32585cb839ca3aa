// Scans of a table, compared with the same requests sent directly, one after the other.
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/tablerows.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {
namespace {

// Both scans check their count against kRows, so a scan that stops early is reported instead of
// passing for a fast one. The values come to 16,384 x 1 KiB = 16 MiB.
constexpr size_t kRows = 16384, kRowSize = 1024;

void Scan(Inode* table) {
  // An error and an empty batch both end the loop, and either shows up as a short count below.
  Scanner scanner(table, {});
  size_t count = 0;
  ScannedRows rows;
  while (scanner.Next(1024, &rows) == 0 && !rows.empty()) count += rows.size();
  if (count != kRows) printf("only %zu rows\n", count);
}

// Each request needs the next key from the reply before it, so this scan has only one request
// under way at a time.
void ScanBare(VexClient& client, Inode* table) {
  TabletRef tablet;
  // The loop stays with this one tablet and its server, so the count is right only while the
  // tablet holds all the rows.
  Table::Of(*table).tablets().GetTabletEntry("", &tablet);
  RpcBinding* const server = client.cidCache().GetBinding(tablet->fid_.cid, true).binding;
  // Static, so that later rounds don't pay for allocating it again. It has twice the 128 KiB that
  // a request asks for.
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
    // Counted before the check for the end, since the last reply, without a next key, can carry
    // rows too.
    count += static_cast<size_t>(reply.rows_size());
    if (err || !reply.has_nextkey()) break;
    request.set_startkey(reply.nextkey());
  }
  if (count != kRows) printf("only %zu bare rows\n", count);
}

void Run() {
  bench::OwnCluster cluster;
  VexClient* const client = cluster.client;
  const InodeRef table = bench::MakeTable(*client, bench::MakeKeys(kRows), kRowSize);
  if (!table) return;
  const auto compare = [&](const char* what) {
    bench::Compare(
        what, "bare requests", kRows * kRowSize, [&] { Scan(table.get()); },
        [&] { ScanBare(*client, table.get()); });
  };
  compare("scan of 1 KiB rows");
  // Injected after the first comparison, which must run without the delay. At 128 KiB a reply, 16
  // MiB takes about 128 requests, so the bare scan waits some 128 ms longer.
  cluster.Inject({.program = DBServerProgramId, .procedure = ScanProc, .times = -1, .delayMs = 1});
  compare("the same, replies take 1 ms");
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
