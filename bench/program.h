// How benchmark programs begin and end, and the threads that they measure with.
#pragma once

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "tests/support/cluster.h"

namespace vexa::fs::bench {

// A cluster of the benchmark's own, with a client.
struct OwnCluster : test::LocalCluster {
  explicit OwnCluster(const std::vector<std::string>& options = {}) : LocalCluster(options) {
    setenv("VEXA_HOME", home().c_str(), 1);
    setenv("VEXA_TICKETFILE_LOCATION", (home() + "/ticket").c_str(), 1);
    int err = 0;
    client = connectCluster("local", {}, &err);
    if (client) return;
    fprintf(stderr, "no client, error %d\n", err);
    abort();
  }
  VexClient* client;
};

// Calls f(thread) on `count` threads at once.
template <typename F>
void InThreads(int count, F f) {
  std::vector<std::thread> threads;
  for (int t = 0; t < count; ++t) threads.emplace_back([&f, t] { f(t); });
  for (std::thread& thread : threads) thread.join();
}

// Returns a function to measure. It calls body(i) for each i below `times`, shared by `threads`
// threads.
template <typename Body>
auto Shared(int threads, int times, Body body) {
  return [=] {
    InThreads(threads, [&](int t) {
      for (int i = t; i < times; i += threads) body(i);
    });
  };
}

// Ends the program without shutting down the library, whose threads are still at work.
template <typename F>
[[noreturn]] void RunAndExit(F run) {
  run();
  fflush(stdout);
  _exit(0);
}

}  // namespace vexa::fs::bench
