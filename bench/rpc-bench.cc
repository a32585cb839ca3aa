// Blocking remote calls beside a plain client on a blocking socket, whose callers take turns on
// one connection. Both talk to the local cluster.
#include <cstdio>
#include <cstdlib>
#include <thread>
#include <vector>

#include "bench/ratio.h"
#include "fs/common/ipaddr.h"
#include "fs/common/mutex.h"
#include "fs/proto/common.pb.h"
#include "fs/rpc/rpcthr.h"
#include "tests/cluster/echo.h"
#include "tests/rpc/unfinished.h"
#include "tests/support/cluster.h"
#include "tests/support/rawclient.h"

namespace vexa::fs {
namespace {

using cluster::Echo;
using Clock = std::chrono::steady_clock;

constexpr int kCallsPerRound = 20000;

// Calls per second, and how long the slowest hundredth of them took at least.
struct Speed {
  double rate;
  double p99;
};

// Lets threads call `call(thread)` until there were kCallsPerRound calls.
template <typename Call>
Speed Measure(int numThreads, Call call) {
  const int each = kCallsPerRound / numThreads;
  std::vector<double> latencies(static_cast<size_t>(each * numThreads));
  std::vector<std::thread> threads;
  const auto start = Clock::now();
  for (int t = 0; t < numThreads; ++t) {
    threads.emplace_back([&, t] {
      auto last = Clock::now();
      for (int i = 0; i < each; ++i) {
        call();
        const auto now = Clock::now();
        latencies[static_cast<size_t>(t * each + i)] =
            std::chrono::duration<double>(now - last).count();
        last = now;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
  const auto p99 = latencies.begin() + static_cast<ptrdiff_t>(latencies.size() * 99 / 100);
  std::nth_element(latencies.begin(), p99, latencies.end());
  return {static_cast<double>(latencies.size()) / seconds, *p99};
}

double Median(std::vector<double> values) {
  std::sort(values.begin(), values.end());
  return values[values.size() / 2];
}

void SmallCalls(RpcBinding* binding, uint16_t port) {
  const std::string body(100, 'x');
  test::RawClient raw(port);
  Mutex mtx;
  const auto plain = [&] {
    MutexLock lock(mtx);
    test::RawClient::Reply reply;
    if (!raw.Call(Echo::kProgram, Echo::kBodyAndData, body, "", &reply)) abort();
  };
  const auto ours = [&] {
    const iovec iov = {const_cast<char*>(body.data()), body.size()};
    std::string reply;
    const auto take = [](void* arg, uint32_t len, const uint8_t* bytes) {
      static_cast<std::string*>(arg)->assign(reinterpret_cast<const char*>(bytes), len);
    };
    if (RpcThr::SendRequest(binding, {.program = Echo::kProgram,
                                      .procedure = Echo::kBodyAndData,
                                      .request = {.iov = &iov, .iovlen = 1},
                                      .rawReply = take,
                                      .rawReplyArg = &reply}) ||
        reply.size() != body.size()) {
      abort();
    }
  };
  for (const int threads : {1, 8, 64}) {
    std::vector<double> rates, tails, speeds;
    Measure(threads, ours);
    for (int round = 0; round < 7; ++round) {
      const Speed mine = Measure(threads, ours);
      const Speed base = Measure(threads, plain);
      rates.push_back(mine.rate / base.rate);
      tails.push_back(mine.p99 / base.p99);
      speeds.push_back(mine.rate);
    }
    printf(
        "small calls, %2d threads: %5.2f x blocking socket (%.0f/s), 99%% within %.2f x its time\n",
        threads, Median(rates), Median(speeds), Median(tails));
  }
}

int Main() {
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  if (RpcThr::Initialize({.processName = "bench"}, 1) <= 0) return 1;
  const uint16_t port = cluster.Port("fs1");
  RpcBindingRequest request;
  IpAddr(0x7f000001).toIPAddress(request.add_ip());
  request.set_port(port);
  SmallCalls(RpcBinding::GetBindingTo(request), port);
  return 0;
}

}  // namespace
}  // namespace vexa::fs

int main() { return vexa::fs::Main(); }
