// Buffered rows of a table, compared with the same bytes on a bare connection.
#include <cstdio>
#include <memory>
#include <string>
#include <vector>

#include "bench/bare.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/tablerows.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"

namespace vexa::fs {
namespace {

// Puts the same prepared rows into table buffers from several threads, flushes them, and times
// this against moving as many bytes over a bare connection. Rows builds and owns the puts before
// the clock starts. Put deals rows out by stride and tables by thread number, and Run varies
// threads, tables and row size.
constexpr size_t kRows = 32768;

struct Rows {
  const std::vector<std::string> keys = bench::MakeKeys(kRows);
  std::vector<std::unique_ptr<VexaCPut>> puts;

  Rows(int family, const std::string& value) {
    for (const std::string& key : keys) {
      puts.push_back(std::make_unique<VexaCPut>(key, TYPE_PUT_ROW_ASYNC));
      puts.back()->addCell("f", "q", value, kRowColDefaultVersion, false);
      // The cell names its family by text, but a row is built without its table, so the id is
      // filled in by hand. Run reads it from one table and uses it for all, so their ids must
      // agree.
      puts.back()->rc.columnFamilies[0].id = family;
    }
  }
};

// Each thread has its part of the rows.
void Put(const std::vector<InodeRef>& tables, const Rows& rows, size_t numThreads) {
  bench::InThreads(numThreads, [&](size_t t) {
    // With one table all threads share its buffers; with eight tables and eight threads each has
    // its own.
    TablePuts& puts = Table::Of(*tables[t % tables.size()]).puts();
    for (size_t i = t; i < kRows; i += numThreads) {
      VexaCPut* const put = rows.puts[i].get();
      // `rows` still owns the put, and later rounds put the same object again.
      if (puts.PutRow(put, put->getRowSize(), nullptr)) printf("a row wasn't put\n");
    }
  });
  // Runs after the threads have joined, so no row can arrive behind the flush, and its time is
  // measured.
  for (const InodeRef& table : tables) Table::Of(*table).puts().FlushPutBuffers();
}

void Run() {
  bench::BareConnection bare;
  bench::OwnCluster cluster;
  VexClient* const client = cluster.client;
  std::vector<InodeRef> one = {bench::NewTable(*client, "t")}, many;
  for (int i = 0; i < 8; ++i)
    many.push_back(bench::NewTable(*client, ("t" + std::to_string(i)).c_str()));
  const int family = static_cast<int>(Table::Of(*one[0]).schema().Get()->families.at(0).id);

  const auto compare = [&](const char* what, const std::vector<InodeRef>& tables, size_t numThreads,
                           size_t rowSize) {
    const std::string value(rowSize, 'v');
    const Rows rows(family, value);
    // Only values are counted: 32,768 rows of 1 KiB make 32 MiB. Keys and row overhead come on top
    // for the tables alone.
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

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
