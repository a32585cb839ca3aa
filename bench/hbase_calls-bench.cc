// Rows through the C table API, compared with the put buffers behind it and with bare requests.
#include <cstdio>
#include <future>
#include <memory>
#include <semaphore>
#include <string>
#include <vector>

#include "bench/baregets.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "bench/tablerows.h"
#include "fs/client/fileclient/cc/libhbase/hbase.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"

namespace vexa::fs {
namespace {

// Writes the same rows through the C API and straight into the table's put buffers, then reads
// them through the C API and by bare requests. The calls of the C API answer through callbacks,
// which destroy the objects of their request; the senders wait for a flush or a semaphore before
// they return. The gets come last because they read the rows that the puts have left in the table.
constexpr size_t kRows = 32768;
// Globals, so the texts last longer than any request that is given a pointer to them.
const std::string kTable = "/t", kFamily = "f", kColumn = "q", kValue(100, 'v');

// Prints the error and goes on, so one failed call doesn't stop the run.
void Check(int err) {
  if (err) printf("a call gave %d\n", err);
}

const byte_t* Bytes(const std::string& text) {
  return reinterpret_cast<const byte_t*>(text.data());
}

void PutByCalls(hb_client_t client, const std::vector<std::string>& keys, size_t numThreads) {
  // Once sent, the put belongs to this callback, which destroys it whether or not it failed. It
  // captures nothing, as the C API takes a plain function pointer.
  const auto done = [](int32_t err, hb_client_t, hb_mutation_t put, hb_result_t, void*) {
    Check(err);
    hb_mutation_destroy(put);
  };
  bench::InThreads(static_cast<int>(numThreads), [&](size_t t) {
    // Each thread takes every numThreads-th key: with 8 threads, thread 2 puts rows 2, 10, 18 and
    // so on.
    for (size_t i = t; i < kRows; i += numThreads) {
      hb_put_t put;
      Check(hb_put_create(Bytes(keys[i]), keys[i].size(), &put));
      hb_mutation_set_table(put, kTable.data(), kTable.size());
      // The two lengths of 1 are those of "f" and "q", and have to change along with the names.
      hb_put_add_column(put, Bytes(kFamily), 1, Bytes(kColumn), 1, Bytes(kValue), kValue.size());
      hb_mutation_send(client, put, done, nullptr);
    }
  });
  std::promise<int> flushed;
  const auto flush = [](int32_t err, hb_client_t, void* promise) {
    static_cast<std::promise<int>*>(promise)->set_value(err);
  };
  Check(hb_client_flush(client, flush, &flushed));
  // Waits for the result of the flush, which also keeps the promise on this stack alive until the
  // callback has set it. The check before it covers just the start of the flush.
  Check(flushed.get_future().get());
}

void Put(Inode* table, int family, const std::vector<std::string>& keys, size_t numThreads) {
  TablePuts& puts = Table::Of(*table).puts();
  // Has its full size from the start, so the threads fill different elements without a lock. The
  // rows stay here until after the flush, as PutRow gets plain pointers to them.
  std::vector<std::unique_ptr<VexaCPut>> rows(kRows);
  bench::InThreads(static_cast<int>(numThreads), [&](size_t t) {
    for (size_t i = t; i < kRows; i += numThreads) {
      rows[i] = std::make_unique<VexaCPut>(keys[i], TYPE_PUT_ROW_ASYNC);
      rows[i]->addCell(kFamily, kColumn, kValue, kRowColDefaultVersion, false);
      // The cell is added with the family's name; its number, which Run takes from the schema, is
      // set by hand.
      rows[i]->rc.columnFamilies[0].id = family;
      // The size is asked for after the cell was added, so that it counts the cell.
      Check(puts.PutRow(rows[i].get(), rows[i]->getRowSize(), nullptr));
    }
  });
  Check(puts.FlushPutBuffers());
}

// Gets rows from one thread, with up to `onTheirWay` requests unanswered.
void GetByCalls(hb_client_t client, const std::vector<std::string>& keys, size_t onTheirWay) {
  std::counting_semaphore<> room(static_cast<ptrdiff_t>(onTheirWay));
  const auto done = [](int32_t err, hb_client_t, hb_get_t get, hb_result_t row, void* free) {
    Check(err);
    hb_result_destroy(row);
    hb_get_destroy(get);
    // Comes last, after the row and the get are gone, because it lets the sender go on.
    static_cast<std::counting_semaphore<>*>(free)->release();
  };
  for (const std::string& key : keys) {
    // Takes a place before each send. With 64 places, the 65th get waits until one callback has
    // given its place back.
    room.acquire();
    hb_get_t get;
    Check(hb_get_create(Bytes(key), key.size(), &get));
    hb_get_set_table(get, kTable.data(), kTable.size());
    hb_get_send(client, get, done, &room);
  }
  // Having all the places again means that no request is left unanswered, so `room` can go.
  for (size_t i = 0; i < onTheirWay; ++i) room.acquire();
}

void Run() {
  bench::OwnCluster cluster;
  const InodeRef table = bench::NewTable(*cluster.client, "t");
  // The family's number from the schema, for the rows that skip the C API; at(0) throws if the
  // table has no family.
  const int family = static_cast<int>(Table::Of(*table).schema().Get()->families.at(0).id);
  const std::vector<std::string> keys = bench::MakeKeys(kRows);
  hb_connection_t connection;
  hb_client_t client;
  Check(hb_connection_create(nullptr, nullptr, &connection));
  Check(hb_client_create(connection, &client));
  const auto compare = [&](const char* what, size_t threads) {
    bench::Compare(
        what, "put buffers", kRows, [&] { PutByCalls(client, keys, threads); },
        [&] { Put(table.get(), family, keys, threads); }, "M/s");
  };
  compare("C: 100 byte rows, one thread", 1);
  compare("C: 100 byte rows, 8 threads", 8);

  constexpr size_t kOnTheirWay = 64;
  const bench::BareGets bare(*cluster.client, table.get(), keys);
  bench::Compare(
      "C: single gets, 64 on their way", "bare requests", kRows,
      [&] { GetByCalls(client, keys, kOnTheirWay); }, [&] { bare.GetAll(kOnTheirWay); }, "M/s");
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
