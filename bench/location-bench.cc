// What it costs to find the server for a request, beside a small remote call.
#include <cstdlib>
#include <functional>
#include <thread>
#include <vector>

#include "bench/ratio.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/cluster.h"

namespace vexa::fs {
namespace {

void Run() {
  test::LocalCluster cluster;
  setenv("VEXA_HOME", cluster.home().c_str(), 1);
  int err = 0;
  VexClient* const client = connectCluster("local", {}, &err);
  if (!client) {
    printf("no client, error %d\n", err);
    exit(1);
  }
  const Fid root = client->GetRootFid();
  GetattrRequest request;
  root.CopyTo(request.mutable_node());
  client->AddCredentials(request.mutable_creds());

  const auto call = [&] {
    GetattrResponse reply;
    CallFileServer(*client, {.procId = GetattrProc, .fid = root}, request, &reply);
  };
  const auto find = [&] { bench::Keep(client->cidCache().GetBinding(root.cid, false)); };
  const auto onThreads = [](int threads, int times, const std::function<void()>& body) {
    return [=] {
      std::vector<std::thread> all;
      for (int t = 0; t < threads; ++t) {
        all.emplace_back([=] {
          for (int i = 0; i < times; ++i) body();
        });
      }
      for (std::thread& t : all) t.join();
    };
  };
  // Each finds a thousand servers for one call.
  constexpr int kCalls = 2000, kFinds = kCalls * 1000;
  for (const int threads : {1, 16}) {
    const std::string what =
        "1000 x GetBinding, " + std::to_string(threads) + (threads > 1 ? " threads" : " thread");
    bench::Compare(what.c_str(), "a small call", static_cast<size_t>(kFinds),
                   onThreads(threads, kFinds / threads, find),
                   onThreads(threads, kCalls / threads, call), "million/s");
  }
  ReleaseClient(client, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::Run(); }
