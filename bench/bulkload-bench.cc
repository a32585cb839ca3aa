// Bulk loads, compared with as many threads that write the same bytes to files. Each load gets an
// empty table: replacing rows takes the local cluster time and, while it keeps several versions of
// them, fresh memory, which says nothing about the loads.
#include <cstdio>
#include <string>
#include <vector>

#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/tablerows.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/bulkloader.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

constexpr size_t kRows = 65536, kRowSize = 1024;

InodeRef MakeTable(VexClient& client, bool isIncremental) {
  TableAttr attr;
  attr.set_bulkload(!isIncremental);
  Fid fid;
  CreateTableRPC(client,
                 {.name = isIncremental ? "incremental" : "full",
                  .parent = client.GetRootFid(),
                  .mode = 0644,
                  .attr = &attr},
                 &fid, nullptr);
  ColumnFamilyAttr family;
  family.mutable_schfamily()->set_maxversions(1);
  family.mutable_schfamily()->set_compression(FCT_OFF);
  CreateColumnFamily(client, fid, "f", family, nullptr);
  int err = 0;
  return OpenTableWithFid(client, fid, nullptr, true, &err);
}

std::string EncodedValue() {
  std::string bytes;
  const auto append = [](void* to, const uint8_t* from, size_t n) {
    static_cast<std::string*>(to)->append(reinterpret_cast<const char*>(from), n);
  };
  RowWriter row(append, &bytes, false);
  row.BeginFamily(1);
  row.encoder.PutColumn("q", 1);
  row.encoder.PutValue(kRowColDefaultVersion, true);
  const std::string value = test::SomeBytes(kRowSize);
  row.encoder.PutBinary(value.data(), value.size());
  row.EndFamily();
  return bytes;
}

void Load(const InodeRef& table, const std::vector<std::string>& keys, const std::string& value) {
  const int id = static_cast<int>(Table::Of(*table).schema().Get()->families.at(0).id);
  const BulkLoadRow::FamilyInfo family = {id, value, {}};
  BulkLoader loader;
  int err = loader.Init(table.get(), "");
  for (size_t i = 0; i < keys.size() && !err; ++i) err = loader.AppendRow({keys[i], {&family, 1}});
  if (!err) err = loader.FinishBulkLoad();
  if (err) printf("the load failed: %d\n", err);
}

void WriteFiles(const std::vector<InodeRef>& files) {
  static const std::string data = test::SomeBytes(1 << 20);
  bench::InThreads(static_cast<int>(files.size()), [&](int i) {
    InodePlus stream(files[static_cast<size_t>(i)], OUTPUT_STREAM, nullptr);
    for (size_t done = 0; done < kRows * kRowSize / files.size(); done += data.size()) {
      stream.write(data.data(), static_cast<uint32_t>(data.size()));
    }
    stream.closeFile(true);
  });
}

void Run() {
  bench::OwnCluster cluster;
  VexClient* const client = cluster.client;
  const std::vector<std::string> keys = bench::MakeKeys(kRows);
  const std::string value = EncodedValue();
  for (const bool isIncremental : {false, true}) {
    const InodeRef table = MakeTable(*client, isIncremental);
    const uint32_t numWorkers = BulkLoadSizesFor(0, isIncremental).numWorkers;
    std::vector<InodeRef> files;
    for (uint32_t i = 0; i < numWorkers; ++i) files.push_back(test::NewFile(*client));
    bench::Compare(
        isIncremental ? "incremental load of 1 KiB rows" : "load of 1 KiB rows", "files",
        kRows * kRowSize, [&] { Load(table, keys, value); }, [&] { WriteFiles(files); }, "MB/s",
        [&] { cluster.Order(isIncremental ? "empty /incremental" : "empty /full"); });
  }
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
