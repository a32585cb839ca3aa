// Reads of rows by key, compared with the same requests sent directly, as many at a time.
#include <cstdio>
#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "bench/baregets.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/tablerows.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_get.h"
#include "fs/client/fileclient/cc/tables/operations/get.h"

namespace vexa::fs {
namespace {

// Fills a table with 10,000 rows, then reads them through apiCommonGet and through bare requests,
// first in bulk and then one by one from 8 threads. Keys gives the writer and both readers the
// same list, so an index means the same row everywhere. Run makes the cluster first and the table
// and the bare connection after it, so they are destroyed before the cluster.
constexpr size_t kRows = 10'000, kRowSize = 100;

const std::vector<std::string>& Keys() {
  // Made on the first call and never destroyed, so threads can use the reference at any time.
  static const auto& keys = *new std::vector<std::string>(bench::MakeKeys(kRows));
  return keys;
}

void Get(Inode* table, size_t first, size_t count) {
  // A deque doesn't move its elements when it grows at the end, so the pointers collected in
  // `gets` stay valid; a vector would break them.
  std::deque<VexaCGet> own;
  std::vector<ApiCommonGet*> gets;
  for (size_t i = first; i < first + count; ++i) gets.push_back(&own.emplace_back(Keys()[i]));
  const int err = apiCommonGet(gets, table, {});
  // Looks at the last row alone, which keeps the check cheap. `count` must be at least 1 for there
  // to be one.
  if (err || own.back().result->cells().empty()) printf("rows are missing, error %d\n", err);
}

void Run() {
  bench::OwnCluster cluster;
  VexClient* const client = cluster.client;
  const InodeRef table = bench::MakeTable(*client, Keys(), kRowSize);
  if (!table) return;
  const bench::BareGets bare(*client, table.get(), Keys());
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
