// Names against the local cluster: cached ones must cost next to nothing, for any number of
// threads, and listings little more than their replies.
#include <cstdio>
#include <cstdlib>

#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/readdir.h"
#include "fs/common/clock.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/manyfiles.h"

namespace vexa::fs {
namespace {

// Checks that path lookups and attributes served from the client's caches cost little beside
// remote calls and hold up with eight threads, then that listing a directory costs little more
// than fetching its replies. Main creates a directory of 100,000 files and opens 64 of them, and
// the cached operations go round those. In between it turns on the cluster's log to count the
// requests of one lookup without the cache. Any error aborts the program.
void Require(int err, const char* what) {
  if (err == 0) return;
  fprintf(stderr, "%s: error %d\n", what, err);
  abort();
}

void Main() {
  bench::OwnCluster cluster;
  VexClient* const client = cluster.client;
  int err = 0;

  Fid dir;
  MkdirsOptions options;
  options.attr.mode = 0755;
  const std::string path = "/a/path/of/eight/components/with/some";
  Require(TraverseAndCreateDirs(*client, path, "files", options, &dir, nullptr), "mkdirs");
  const std::string parent = path + "/files/entry";
  constexpr int kFiles = 100'000, kOpen = 64, kOps = 400'000;
  if (test::MakeFiles(*client, dir, kFiles) != kFiles) abort();

  std::vector<std::string> paths;
  std::vector<InodeRef> open;
  for (int i = 0; i < kOpen; ++i) {
    paths.push_back(parent + std::to_string(i));
    // The references are kept until the end, so the attributes measured below are those of files
    // that are open.
    open.push_back(Open(*client, paths[i], nullptr, true, nullptr, &err));
    Require(err, "open");
  }

  const auto lookup = [&](int i) {
    WalkResult found;
    Require(LookupFid(*client, paths[i % kOpen], {}, &found), "lookup");
  };
  const auto getattr = [&](int i) {
    VexClntFileAttr attr;
    Require(GetAttr(*client, open[i % kOpen]->primaryFid(), &attr), "getattr");
  };
  // Differs from getattr only in the last argument, which makes it the remote call that the cached
  // lookups are measured against.
  const auto call = [&](int i) {
    VexClntFileAttr attr;
    Require(GetAttr(*client, open[i % kOpen]->primaryFid(), &attr, true), "getattr");
  };
  // Compares 400,000 lookups with 4000 calls, so a ratio of 1 means that a lookup takes a
  // hundredth of a call's time.
  bench::Compare("known path", "a hundredth of a small call", kOps, bench::Shared(1, kOps, lookup),
                 bench::Shared(1, kOps / 100, call), "million/s");
  bench::Compare("known path, 8 threads", "one thread", kOps, bench::Shared(8, kOps, lookup),
                 bench::Shared(1, kOps, lookup), "million/s");
  bench::Compare("attributes of open files, 8 threads", "one thread", kOps,
                 bench::Shared(8, kOps, getattr), bench::Shared(1, kOps, getattr), "million/s");
  // Logging covers just the one lookup that skips the cache, and is turned off again before the
  // listings are timed.
  cluster.Log();
  WalkResult found;
  Require(LookupFid(*client, paths[0], {.skipCache = true}, &found), "lookup");
  printf("%-36s %zu\n", "requests of an unknown path", cluster.Requests().size());
  cluster.Order("log off");

  const auto list = [&] {
    std::vector<VexClntFileAttr> entries;
    Require(Readdir(*client, dir, {.path = path + "/files"}, &entries), "readdir");
    if (entries.size() != kFiles) abort();
  };
  // Fetches the whole directory with bare calls and drops the entries, which gives the least that
  // a listing can cost with these requests.
  const auto receive = [&] {
    ReaddirRequest request;
    ReaddirResponse reply;
    dir.CopyTo(request.mutable_parent());
    Require(client->AddCredentials(request.mutable_creds()), "credentials");
    request.set_needrespattrschild(true);
    request.set_dircount(16384);
    request.set_bytecount(65536);
    do {
      Require(CallFileServer(*client, {.procId = ReaddirProc, .fid = dir}, request, &reply),
              "readdir");
      // The cookie of the last entry received tells the server where the next reply should go on.
      request.set_cookie(reply.ent(reply.ent_size() - 1).cookie());
      // Asks for four times as much each time, up to 1 MiB: 65,536 bytes, then 262,144, then
      // 1,048,576 from the third request on.
      request.set_bytecount(std::min(request.bytecount() * 4, 1u << 20));
    } while (!reply.eod());
  };
  bench::Compare("listing of 100,000 entries", "its replies alone", kFiles, list, receive,
                 "million/s");
  // The references to the client's inodes are dropped before the client itself is released.
  open.clear();
  ReleaseClient(client, WhenUnused::kPurge);
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::Main(); }
