// Blocking remote calls, compared with a plain client on a blocking socket, whose callers take
// turns on one connection. Both talk to the local cluster.
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <thread>
#include <vector>

#include "bench/allocations.h"
#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/common/ipaddr.h"
#include "fs/common/mutex.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "fs/rpc/rpcthr.h"
#include "tests/cluster/services/echo.h"
#include "tests/support/cluster.h"
#include "tests/support/rawclient.h"

namespace vexa::fs {
namespace {

using cluster::Echo;
using Clock = std::chrono::steady_clock;

// Measures blocking calls to an echo service: allocations, small calls with idle and with busy
// processors, sealed calls and bulk replies. Main starts a plain and a sealed cluster, initializes
// the library, and passes one binding through the measurements in turn. Measure runs a call on
// several threads and gives rate and tail latency, which SmallCalls compares itself; the others
// use bench::Compare. A failed call aborts the program, so no printed figure includes one.
constexpr int kCallsPerRound = 20000;

// Calls per second, and the time within which 99% of them ended.
struct Speed {
  double rate;
  double p99;
};

// Lets threads call `call(thread)` until there were kCallsPerRound calls.
template <typename Call>
Speed Measure(int numThreads, Call call) {
  // Rounded down: 64 threads make 312 calls each, 19,968 in all, which is why the rate is taken
  // from latencies.size(). There must be no more threads than kCallsPerRound, or there would be no
  // latency to pick from.
  const int each = kCallsPerRound / numThreads;
  std::vector<double> latencies(static_cast<size_t>(each * numThreads));
  const auto start = Clock::now();
  bench::InThreads(numThreads, [&](int t) {
    auto last = Clock::now();
    for (int i = 0; i < each; ++i) {
      call();
      const auto now = Clock::now();
      // Each thread writes to its own stretch of the vector, so no lock is needed. A call's time
      // runs from the end of the one before it, which takes a single clock reading per call.
      latencies[static_cast<size_t>(t * each + i)] =
          std::chrono::duration<double>(now - last).count();
      last = now;
    }
  });
  const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
  // For 20,000 calls this is index 19,800. nth_element puts the right value there without sorting
  // the rest.
  const auto p99 = latencies.begin() + static_cast<ptrdiff_t>(latencies.size() * 99 / 100);
  std::nth_element(latencies.begin(), p99, latencies.end());
  return {static_cast<double>(latencies.size()) / seconds, *p99};
}

// Takes a copy, as it sorts. The list must not be empty; of seven values it returns the fourth.
double Median(std::vector<double> values) {
  std::sort(values.begin(), values.end());
  return values[values.size() / 2];
}

const std::string body(100, 'x');

// A small call there and back.
void Call(RpcBinding* binding) {
  const iovec iov = {const_cast<char*>(body.data()), body.size()};
  std::string reply;
  // Captures nothing, so that it converts to a plain function pointer; the string to fill comes in
  // through `arg`.
  const auto take = [](void* arg, uint32_t len, const uint8_t* bytes) {
    static_cast<std::string*>(arg)->assign(reinterpret_cast<const char*>(bytes), len);
  };
  // The size is looked at only if the call succeeded. A reply of another length counts as a
  // failure.
  if (RpcThr::SendRequest(binding, {.program = Echo::kProgram,
                                    .procedure = Echo::kBodyAndData,
                                    .request = {.iov = &iov, .iovlen = 1},
                                    .rawReply = take,
                                    .rawReplyArg = &reply}) ||
      reply.size() != body.size()) {
    abort();
  }
}

void Allocations(RpcBinding* binding) {
  Ipv4AddrMsg request, reply;
  // The address field carries the number of bytes wanted, as in BulkData, and has to match the
  // size of `data`.
  request.set_addr(100);
  char data[100];
  iovec iov = {data, sizeof(data)};
  const auto call = [&] {
    if (RpcThr::SendRequest(binding, {.program = Echo::kProgram,
                                      .procedure = Echo::kRead,
                                      .request = {.msg = &request},
                                      .reply = &reply,
                                      .iov = &iov,
                                      .iovlen = 1})) {
      abort();
    }
  };
  // These calls fill pools and caches, so that the count covers only what a call allocates in
  // steady use.
  for (int i = 0; i < 100; ++i) call();
  const long before = bench::allocations;
  for (int i = 0; i < 1000; ++i) call();
  printf("allocations of a call: %.2f\n", static_cast<double>(bench::allocations - before) / 1000);
}

void SmallCalls(RpcBinding* binding, uint16_t port) {
  test::RawClient raw(port);
  Mutex mtx;
  const auto plain = [&] {
    // The raw client has one connection, so a caller holds the lock for the whole round trip.
    // Waiting for it is part of the measured latency.
    MutexLock lock(mtx);
    test::RawClient::Reply reply;
    if (!raw.Call(Echo::kProgram, Echo::kBodyAndData, body, "", &reply)) abort();
  };
  const auto ours = [&] { Call(binding); };
  for (const int threads : {1, 8, 64}) {
    std::vector<double> rates, tails, speeds;
    // A round to warm up; its result is dropped.
    Measure(threads, ours);
    for (int round = 0; round < 7; ++round) {
      const Speed mine = Measure(threads, ours);
      const Speed base = Measure(threads, plain);
      // Each round divides figures taken right after one another, so a slow spell of the machine
      // affects both. Above 1 is better for rates, below 1 for tails.
      rates.push_back(mine.rate / base.rate);
      tails.push_back(mine.p99 / base.p99);
      speeds.push_back(mine.rate);
    }
    printf(
        "small calls, %2d threads: %5.2f x blocking socket (%.0f/s), 99%% within %.2f x its time\n",
        threads, Median(rates), Median(speeds), Median(tails));
  }
}

// Other programs want all processors.
void CallsOnABusyMachine(RpcBinding* binding, uint16_t port) {
  // Twice as many as there are processors: with 8 there are 16 spinning processes.
  std::vector<pid_t> others(2 * std::thread::hardware_concurrency());
  for (pid_t& other : others) {
    // The parent goes on to the next one. A child has only the thread that forked, so it must not
    // touch library state or locks, and does nothing but the two lines below.
    if ((other = fork()) != 0) continue;
    // Without this the children would spin on if the benchmark aborted before killing them.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    // The volatile read keeps the compiler from dropping an endless loop that does nothing.
    for (volatile bool always = true; always;) continue;
  }
  // Connected after the forks, so the children don't inherit its socket.
  test::RawClient raw(port);
  constexpr int kCalls = 1000;
  const auto ours = [&] {
    for (int i = 0; i < kCalls; ++i) Call(binding);
  };
  const auto plain = [&] {
    test::RawClient::Reply reply;
    for (int i = 0; i < kCalls; ++i) {
      if (!raw.Call(Echo::kProgram, Echo::kBodyAndData, body, "", &reply)) abort();
    }
  };
  bench::Compare("small calls, busy machine", "blocking socket", kCalls, ours, plain, "M/s");
  for (const pid_t other : others) {
    kill(other, SIGKILL);
    // Reaps the child and makes sure that it is gone before the next measurement.
    waitpid(other, nullptr, 0);
  }
}

void SealedCalls(RpcBinding* sealed, RpcBinding* plain) {
  for (const int threads : {1, 8}) {
    char what[64];
    snprintf(what, sizeof(what), "sealed small calls, %d threads", threads);
    // Only Measure's running time matters here, not its result. Both 1 and 8 divide
    // kCallsPerRound, so the count given to Compare is exact.
    bench::Compare(
        what, "plain ones", kCallsPerRound, [&] { Measure(threads, [&] { Call(sealed); }); },
        [&] { Measure(threads, [&] { Call(plain); }); }, "M/s");
  }
}

// Data of replies, with eight calls under way on one connection.
void BulkData(RpcBinding* binding, uint16_t port) {
  constexpr int kOutstanding = 8;
  test::RawClient raw(port);
  for (const uint32_t length : {64u << 10, 256u << 10, 1u << 20}) {
    // Every length moves 256 MiB in total: 512 calls per thread for 64 KiB, 32 for 1 MiB.
    const int each = static_cast<int>((256u << 20) / length / kOutstanding);
    Ipv4AddrMsg request;
    request.set_addr(length);
    // Serialized once, as all requests of a length are the same.
    const std::string body = request.SerializeAsString();
    const auto ours = [&] {
      bench::InThreads(kOutstanding, [&](int) {
        std::vector<char> data(length);
        iovec iov = {data.data(), length};
        Ipv4AddrMsg reply;
        for (int i = 0; i < each; ++i) {
          if (RpcThr::SendRequest(binding, {.program = Echo::kProgram,
                                            .procedure = Echo::kRead,
                                            .request = {.msg = &request},
                                            .reply = &reply,
                                            .iov = &iov,
                                            .iovlen = 1})) {
            abort();
          }
        }
      });
    };
    test::RawClient::Reply reply;
    const auto plain = [&] {
      // One thread keeps eight requests under way by sending ahead, where ours needs eight blocked
      // threads.
      for (int i = 0; i < kOutstanding; ++i) raw.Send(Echo::kProgram, Echo::kRead, body);
      for (int i = 0; i < each * kOutstanding; ++i) {
        if (!raw.Receive(&reply)) abort();
        // Each reply makes room for one more request until all are sent. With 32 each, 8 go first
        // and 248 follow, 256 in all, and the last 8 replies only drain the connection.
        if (i < (each - 1) * kOutstanding) raw.Send(Echo::kProgram, Echo::kRead, body);
      }
    };
    char what[64];
    snprintf(what, sizeof(what), "data of %u KiB, 8 calls", length >> 10);
    bench::Compare(what, "blocking socket",
                   size_t{length} * static_cast<size_t>(each) * kOutstanding, ours, plain);
  }
}

RpcBinding* BindingTo(uint16_t port, const char* cluster) {
  RpcBindingRequest request;
  IpAddr(0x7f000001).toIPAddress(request.add_ip());
  request.set_port(port);
  request.set_clustername(cluster);
  // Derived from the name, which must therefore stay the same as the --name option in Main.
  request.set_issecure(strcmp(cluster, "sealed") == 0);
  return RpcBinding::GetBindingTo(request);
}

int Main() {
  test::LocalCluster plain, sealed({"--secure", "--name=sealed"});
  // Set before Initialize, and for the sealed cluster, whose ticket file it names. The plain
  // cluster is reached just by its port.
  setenv("VEXA_HOME", sealed.home().c_str(), 1);
  setenv("VEXA_TICKETFILE_LOCATION", (sealed.home() + "/ticket").c_str(), 1);
  // Success is a positive result; zero counts as failure, too.
  if (RpcThr::Initialize({.processName = "bench"}, 1) <= 0) return 1;
  const uint16_t port = plain.Port("fs1");
  RpcBinding* const binding = BindingTo(port, "local");
  Allocations(binding);
  SmallCalls(binding, port);
  CallsOnABusyMachine(binding, port);
  SealedCalls(BindingTo(sealed.Port("fs1"), "sealed"), binding);
  BulkData(binding, port);
  return 0;
}

}  // namespace
}  // namespace vexa::fs

int main() { return vexa::fs::Main(); }
