// Transfers between two peers, compared with the same requests posted and polled directly. Both use
// the simulated devices, which tell nothing about real ones.
#include <cstdlib>
#include <semaphore>
#include <thread>

#include "bench/allocations.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "tests/rdma/peers.h"
#include "tests/rdma/rawpair.h"

namespace vexa::fs {
namespace {

// Reads pages from one simulated peer to the other through RdmaServerHelper, and times that
// against chains of requests posted straight to a queue pair. Run sets up the peers as a test
// fixture would, starts a thread that serves the file queue, and goes through page counts and
// depths. Ours starts its reads on that queue and lets each completion start the next, while
// Direct posts and polls in a loop. Both sides also record their allocations, whose difference is
// printed for each transfer.
class RdmaBench : public Peers {
 public:
  static void Run() {
    SetUpTestSuite();
    RdmaBench bench;
    bench.SetUp();
    if (!bench.Connect()) abort();
    // Ours blocks until work queued on CpuQ_FS has run, so some thread must serve that queue. It
    // is detached because it goes on until the program exits.
    std::thread([] {
      if (GlobalDispatch::SetMyCpuQid(GlobalDispatch::CpuQ_FS)) GlobalDispatch::Dispatch(true);
    }).detach();
    // Its queue is as deep as ours.
    auto direct =
        std::make_unique<sim::RawPair>("10.9.0.1", 2048, ServerPage(0), ClientPage(0), kMemory / 2);
    for (const int pages : {1, 65}) {
      for (const int atOnce : {64, 1}) {
        // As many as fit the queue.
        const int together = std::min(atOnce, 2048 / pages);
        // Rounded down to a multiple of `together`. For 65 pages, 2048 / 65 allows 31 at once, and
        // 1000 becomes 992; for one page, 20,000 becomes 19,968.
        const int count = (pages == 1 ? 20'000 : 1'000) / together * together;
        char what[64];
        snprintf(what, sizeof(what), "reads of %d page%s, %d at a time", pages,
                 pages == 1 ? "" : "s", atOnce);
        // Each run overwrites these, so the line printed below is about the last round.
        long ours = 0, theirs = 0;  // allocations; the devices make some, too
        bench::Compare(
            what, "direct posts", static_cast<size_t>(count) * pages * kPage,
            [&] {
              const long before = bench::allocations;
              bench.Ours(pages, atOnce, count);
              ours = bench::allocations - before;
            },
            [&] {
              const long before = bench::allocations;
              Direct(*direct, pages, together, count);
              theirs = bench::allocations - before;
            });
        printf("%36.3f allocations more for each\n", static_cast<double>(ours - theirs) / count);
      }
    }
    // The pair works on the peers' pages, so it has to go before TearDown.
    direct.reset();
    bench.TearDown();
  }

 private:
  // GoogleTest declares this pure virtual, so the class couldn't be instantiated without it.
  void TestBody() override {}

  // Reads as servers do, from steps of a queue.
  struct Reads {
    RpcConnection* conn;
    int pages;
    // Plain integers, so StartOne and Done must not run at the same time.
    int toStart, toEnd;
    // All reads use the same lists and so the same pages. `pages` may be at most 81.
    iovec local[81] = {}, remote[81] = {};
    std::binary_semaphore ended{0};
    GlobalDispatchWA wa = {};

    void StartOne() {
      // Counted before posting, so that a completion that comes at once already sees the lower
      // number.
      --toStart;
      RdmaServerHelper::RdmaRead(conn, pages, local, remote, &Done, this);
    }
    static void Done(void* arg, int err) {
      if (err) abort();
      auto* const reads = static_cast<Reads*>(arg);
      if (reads->toStart > 0) reads->StartOne();
      // The last completion wakes Ours, which returns and destroys this object on its stack.
      // Nothing may touch `reads` after the release.
      if (--reads->toEnd == 0) reads->ended.release();
    }
  };

  void Ours(int pages, int atOnce, int count) {
    Reads reads = {.conn = server->conn(0), .pages = pages, .toStart = count, .toEnd = count};
    for (int i = 0; i < pages; ++i) {
      reads.local[i] = {ServerPage(static_cast<size_t>(i)), kPage};
      reads.remote[i] = {ClientPage(static_cast<size_t>(i)), kPage};
    }
    const auto start = [](void* arg, int atOnce) {
      // atOnce must not exceed count, or toStart would fall below zero.
      for (int i = 0; i < atOnce; ++i) static_cast<Reads*>(arg)->StartOne();
    };
    GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_FS, start, &reads, atOnce, &reads.wa);
    reads.ended.acquire();
  }

  static void Direct(sim::RawPair& pair, int pages, int atOnce, int count) {
    // Room for the largest page count that Run uses.
    ibv_sge entries[65];
    ibv_send_wr requests[65] = {};
    for (int i = 0; i < pages; ++i) {
      const size_t offset = static_cast<size_t>(i) * kPage;
      entries[i] = {reinterpret_cast<uint64_t>(pair.a.mr->addr) + offset, kPage, pair.a.mr->lkey};
      requests[i].sg_list = &entries[i];
      requests[i].num_sge = 1;
      requests[i].opcode = IBV_WR_RDMA_READ;
      requests[i].wr.rdma.remote_addr = reinterpret_cast<uint64_t>(pair.b.mr->addr) + offset;
      requests[i].wr.rdma.rkey = pair.b.mr->rkey;
      requests[i].next = i + 1 < pages ? &requests[i + 1] : nullptr;
    }
    // Only the end of the chain reports, so one completion stands for a whole transfer of `pages`
    // requests.
    requests[pages - 1].send_flags = IBV_SEND_SIGNALED;
    int posted = 0, done = 0;
    while (done < count) {
      // Keeps up to atOnce transfers posted. The same chain can be posted again while earlier ones
      // are under way, as ibv_post_send is done with the requests when it returns.
      while (posted < count && posted - done < atOnce) {
        ibv_send_wr* bad;
        if (ibv_post_send(pair.a.id->qp, requests, &bad) != 0) abort();
        ++posted;
      }
      ibv_wc completions[64];
      const int got = ibv_poll_cq(pair.a.cq, 64, completions);
      for (int i = 0; i < got; ++i) {
        if (completions[i].status != IBV_WC_SUCCESS) abort();
      }
      done += got;
    }
  }
};

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::bench::RunAndExit(vexa::fs::RdmaBench::Run); }
