// What it costs to find the server for a request, compared with a small remote call.
#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

void Run() {
  bench::OwnCluster cluster;
  VexClient* const client = cluster.client;
  const Fid root = client->GetRootFid();
  GetattrRequest request;
  root.CopyTo(request.mutable_node());
  client->AddCredentials(request.mutable_creds());

  const auto call = [&](int) {
    GetattrResponse reply;
    CallFileServer(*client, {.procId = GetattrProc, .fid = root}, request, &reply);
  };
  const auto find = [&](int) { bench::Keep(client->cidCache().GetBinding(root.cid, false)); };
  // A thousand servers are found for each call.
  constexpr int kCalls = 2000, kFinds = kCalls * 1000;
  for (const int threads : {1, 16}) {
    const std::string what =
        "1000 x GetBinding, " + std::to_string(threads) + (threads > 1 ? " threads" : " thread");
    bench::Compare(what.c_str(), "a small call", static_cast<size_t>(kFinds),
                   bench::Shared(threads, kFinds, find), bench::Shared(threads, kCalls, call),
                   "million/s");
  }
  ReleaseClient(client, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::Run(); }
