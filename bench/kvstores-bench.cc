// Inserts into a key-value store: many at a time, compared with one after another.
#include <array>
#include <cstdio>
#include <semaphore>

#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/tables/dbclient/kvtable.h"
#include "fs/proto/fileserver.pb.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

// Measures how much faster inserts into a key-value store get when 64 are under way at once.
// Inserts splits the keys among 64 lanes; each lane starts its next insert from the completion of
// the one before, and Run waits until all lanes have run out of keys. The other side inserts the
// same keys with blocking calls.
constexpr unsigned int kInserts = 20'000, kAtATime = 64;
constexpr size_t kValueSize = 100;
const std::array<char, kValueSize> kValue{};

using Table = KVTable<unsigned int>;

// Each work area inserts its share of the keys, one after another.
class Inserts {
 public:
  explicit Inserts(Table* table) : table_(table) {}

  void Run() {
    // Lane i takes the keys i, i + 64, i + 128 and so on. As 20,000 is 312 * 64 + 32, lanes 0 to
    // 31 insert 313 keys and the others 312.
    for (unsigned int i = 0; i < kAtATime; ++i) {
      lanes_[i].owner = this;
      lanes_[i].next = i;
      Next(&lanes_[i], 0);
    }
    // One permit comes from each lane. Returning earlier would destroy the lanes while inserts
    // still use their work areas.
    for (unsigned int i = 0; i < kAtATime; ++i) done_.acquire();
  }

 private:
  struct Lane {
    Inserts* owner = nullptr;
    unsigned int next = 0;
    KVStoreMultiopWA wa;
  };
  // Both starts a lane, with error 0, and serves as the callback of its inserts. An error is
  // printed and the lane goes on with its next key.
  static void Next(void* arg, int err) {
    auto* const lane = static_cast<Lane*>(arg);
    if (err) printf("insert: error %d\n", err);
    const unsigned int key = lane->next;
    if (key >= kInserts) return lane->owner->done_.release();
    // Moved on before the insert starts, because its completion comes back to this lane and reads
    // the next key from it.
    lane->next += kAtATime;
    lane->owner->table_->InsertAsync(key, kValue.data(), kValueSize, &Next, lane, &lane->wa);
  }

  Table* const table_;
  std::array<Lane, kAtATime> lanes_;
  std::counting_semaphore<kAtATime> done_{0};
};

void Run() {
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  VexClient* const client = connectCluster("local", {}, nullptr);
  CredentialsMsg creds;
  Table table;
  if (!client || client->AddCredentials(&creds) != 0 ||
      table.Init(client, "/", "store", UintKey, &creds, nullptr) != 0) {
    printf("no store\n");
    return;
  }
  bench::Compare(
      "inserts, 64 on their way", "one after another", kInserts * kValueSize,
      [&] { Inserts(&table).Run(); },
      [&] {
        for (unsigned int i = 0; i < kInserts; ++i) table.Insert(i, kValue.data(), kValueSize);
      });
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::Run); }
