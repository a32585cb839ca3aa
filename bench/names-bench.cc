// What the client knows already: lookups of paths from the name caches, and attributes of open
// files from the inode table. One thread is compared with eight, and with a message to another
// thread and back, which takes less time than the smallest remote call.
#include <sys/socket.h>
#include <unistd.h>

#include <string>
#include <thread>
#include <vector>

#include "bench/program.h"
#include "bench/ratio.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/path_walk.h"

namespace vexa::fs {
namespace {

constexpr int kOps = 400'000;  // of all threads together
constexpr int kThings = 64;

template <typename Body>
auto OnThings(int threads, Body body) {
  return bench::Shared(threads, kOps, [=](int i) { body(i * 7 % kThings); });
}

template <typename Body>
void CompareThreads(const std::string& what, Body body) {
  bench::Compare((what + ", 8 threads").c_str(), "one thread", kOps, OnThings(8, body),
                 OnThings(1, body), "million/s");
}

const Fid kRoot(1, 16, 2);

struct Names {
  NameCaches caches{nullptr, false, false};
  std::vector<std::string> known;       // as whole paths
  std::vector<std::string> knownNames;  // the same files, found through their directories' entries

  Names() {
    for (int i = 0; i < kThings; ++i) {
      const std::string dir = "/home/somebody/project/part" + std::to_string(i % 8);
      known.push_back(dir + "/file" + std::to_string(i));
      knownNames.push_back(dir + "//file" + std::to_string(i));
    }
  }
  // The caches forget them after some seconds.
  void Refresh() {
    for (int i = 0; i < kThings; ++i) {
      Fid at = kRoot;
      for (std::string_view name : GetPathComponents(known[i])) {
        const Fid child(1, std::hash<std::string_view>()(name) % 100'000, at.cinum);
        caches.UpdateDirentCache(at, name, child, NO_LNK, 0, clk::MonoNs());
        at = child;
      }
      caches.CreateFidCacheEntry(known[i], at, 0, true, clk::MonoNs());
    }
  }
  auto Lookup(const std::vector<std::string>& paths) {
    return [this, &paths](int i) {
      PathWalk walk(paths[i], {.root = kRoot, .clusterPath = "/vexa/here", .names = &caches});
      if (walk.need() != PathWalk::Need::kNothing) Refresh();
    };
  }
};

void Main() {
  Names names;
  int sockets[2];
  if (socketpair(AF_UNIX, SOCK_STREAM, 0, sockets) != 0) abort();
  std::thread echo([&] {
    char byte;
    while (read(sockets[1], &byte, 1) == 1 && write(sockets[1], &byte, 1) == 1) {
    }
  });
  constexpr int kMessages = kOps / 100;
  bench::Compare(
      "known path", "a hundredth of a message and back", kOps,
      OnThings(1, names.Lookup(names.known)),
      [&] {
        char byte = 0;
        for (int i = 0; i < kMessages; ++i) {
          if (write(sockets[0], &byte, 1) != 1 || read(sockets[0], &byte, 1) != 1) abort();
        }
      },
      "million/s");
  close(sockets[0]);
  echo.join();

  CompareThreads("known path", names.Lookup(names.known));
  CompareThreads("path of known names", names.Lookup(names.knownNames));

  InodeTab tab(nullptr, nullptr);
  std::vector<InodeRef> open;
  VexClntFileAttr attr;
  attr.valid = true;
  for (int i = 0; i < kThings; ++i) open.push_back(tab.CreateOrUpdate(Fid(2, i, 1), attr));
  CompareThreads("attributes of open files", [&](int i) {
    VexClntFileAttr found;
    if (!tab.FillFattrFromInodeCache(Fid(2, i, 1), false, &found)) abort();
  });
  CompareThreads("open and close", [&](int i) { tab.CreateOrKeep(Fid(3, i, 1), attr); });
}

}  // namespace
}  // namespace vexa::fs

int main() { vexa::fs::Main(); }
