// Buffered rows of a table beside the same bytes on a bare connection.
#include <unistd.h>

#include <cstdio>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "bench/bare.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

constexpr size_t kRows = 32768;

struct Rows {
  std::vector<std::string> keys;
  std::vector<std::unique_ptr<VexaCPut>> puts;

  Rows(int family, const std::string& value) {
    for (size_t i = 0; i < kRows; ++i) keys.push_back("key" + std::to_string(100000 + i));
    for (const std::string& key : keys) {
      puts.push_back(std::make_unique<VexaCPut>(key, TYPE_PUT_ROW_ASYNC));
      puts.back()->addCell("f", "q", value, kRowColDefaultVersion, false);
      puts.back()->rc.columnFamilies[0].id = family;
    }
  }
};

InodeRef MakeTable(VexClient& client, const char* name) {
  Fid fid;
  CreateTableRPC(client, {.name = name, .parent = client.GetRootFid(), .mode = 0644}, &fid,
                 nullptr);
  ColumnFamilyAttr family;
  family.mutable_schfamily()->set_maxversions(1);
  CreateColumnFamily(client, fid, "f", family, nullptr);
  int err = 0;
  return OpenTableWithFid(client, fid, nullptr, true, &err);
}

// Each thread has its part of the rows.
void Put(const std::vector<InodeRef>& tables, const Rows& rows, size_t numThreads) {
  std::vector<std::thread> threads;
  for (size_t t = 0; t < numThreads; ++t) {
    threads.emplace_back([&, t] {
      TablePuts& puts = Table::Of(*tables[t % tables.size()]).puts();
      for (size_t i = t; i < kRows; i += numThreads) {
        VexaCPut* const put = rows.puts[i].get();
        if (puts.PutRow(put, put->getRowSize(), nullptr)) printf("a row wasn't put\n");
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  for (const InodeRef& table : tables) Table::Of(*table).puts().FlushPutBuffers();
}

void Run() {
  bench::BareConnection bare;
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  VexClient* const client = connectCluster("local", {}, nullptr);
  if (!client) return;
  std::vector<InodeRef> one = {MakeTable(*client, "t")}, many;
  for (int i = 0; i < 8; ++i) many.push_back(MakeTable(*client, ("t" + std::to_string(i)).c_str()));
  const int family = static_cast<int>(Table::Of(*one[0]).schema().Get()->families.at(0).id);

  const auto compare = [&](const char* what, const std::vector<InodeRef>& tables, size_t numThreads,
                           size_t rowSize) {
    const std::string value(rowSize, 'v');
    const Rows rows(family, value);
    bench::Compare(
        what, "bare connection", kRows * rowSize, [&] { Put(tables, rows, numThreads); },
        [&] { bare.Move(bench::BareConnection::kWrite, kRows * rowSize, 128 << 10, 8); });
  };
  compare("1 KiB rows, one thread", one, 1, 1024);
  compare("1 KiB rows, 8 threads", one, 8, 1024);
  compare("1 KiB rows, 64 threads", one, 64, 1024);
  compare("1 KiB rows, 8 threads, 8 tables", many, 8, 1024);
  compare("100 byte rows, 8 threads", one, 8, 100);
}

}  // namespace
}  // namespace vexa::fs

int main() {
  vexa::fs::Run();
  fflush(stdout);
  _exit(0);
}
