// Reads of rows by key beside the same requests sent bare, as many at a time.
#include <cstdio>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/tablerows.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/api_common/get.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {
namespace {

constexpr size_t kRows = 10'000, kRowSize = 100;

const std::vector<std::string>& Keys() {
  static const auto& keys = *new std::vector<std::string>(bench::MakeKeys(kRows));
  return keys;
}

void Get(Inode* table, size_t first, size_t count) {
  std::deque<VexaCGet> own;
  std::vector<ApiCommonGet*> gets;
  for (size_t i = first; i < first + count; ++i) gets.push_back(&own.emplace_back(Keys()[i]));
  const int err = apiCommonGet(gets, table, {});
  if (err || own.back().result->cells().empty()) printf("rows are missing, error %d\n", err);
}

struct Bare {
  explicit Bare(VexClient& client, Inode* table) {
    TabletRef found;
    Table::Of(*table).tablets().GetTabletEntry("", &found);
    tablet = found->fid_;
    server = client.cidCache().GetBinding(tablet.cid, true).binding;
    client.AddCredentials(&creds);
  }
  void Get(size_t first, size_t count) const {
    GetRequest request;
    tablet.CopyTo(request.mutable_tablet());
    *request.mutable_creds() = creds;
    for (size_t i = first; i < first + count; ++i) {
      GetRequest_Row* const row = request.add_keys();
      row->set_key(Keys()[i]);
      row->mutable_constraint()->set_maxversions(1);
    }
    GetResponse reply;
    thread_local std::vector<char> buffer(64 << 10);
    iovec iov = {buffer.data(), buffer.size()};
    const int err = RpcThr::SendRequest(server, {.program = DBServerProgramId,
                                                 .procedure = GetProc,
                                                 .request = {.msg = &request},
                                                 .reply = &reply,
                                                 .iov = &iov,
                                                 .iovlen = 1});
    if (err || reply.rows_size() != static_cast<int>(count)) printf("bare get: error %d\n", err);
  }

  Fid tablet;
  RpcBinding* server;
  CredentialsMsg creds;
};

void Run() {
  bench::OwnCluster cluster;
  VexClient* const client = cluster.client;
  const InodeRef table = bench::MakeTable(*client, Keys(), kRowSize);
  if (!table) return;
  const Bare bare(*client, table.get());
  bench::Compare(
      "10,000 rows by one get", "bare requests", kRows * kRowSize,
      [&] { Get(table.get(), 0, kRows); },
      bench::Shared(16, kRows / 100, [&](size_t i) { bare.Get(i * 100, 100); }));
  bench::Compare("single gets, 8 threads", "bare requests", kRows * kRowSize,
                 bench::Shared(8, kRows, [&](size_t i) { Get(table.get(), i, 1); }),
                 bench::Shared(8, kRows, [&](size_t i) { bare.Get(i, 1); }));
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
