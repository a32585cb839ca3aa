// Speeds as ratios to a baseline measured in the same run: on shared machines, absolute times tell
// little.
#pragma once

#include <algorithm>
#include <array>
#include <chrono>
#include <cstddef>
#include <cstdio>

namespace vexa::fs::bench {

// Makes the compiler compute a value that nobody uses.
template <typename T>
void Keep(const T& value) {
  asm volatile("" : : "r,m"(value) : "memory");
}

template <typename F>
double Seconds(F& f) {
  const auto start = std::chrono::steady_clock::now();
  f();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Runs `ours` and `baseline` in turn for seven rounds. Each handles `bytes` (or that many things of
// another unit). Prints and returns how fast ours is relative to the baseline. `tidy` runs after
// each of ours and isn't measured.
template <typename Ours, typename Baseline, typename Tidy = void (*)()>
double Compare(
    const char* what, const char* baselineName, size_t bytes, Ours ours, Baseline baseline,
    const char* unit = "MB/s", Tidy tidy = [] {}) {
  Seconds(ours);
  tidy();
  Seconds(baseline);
  std::array<double, 7> ratios, speeds;
  for (size_t i = 0; i < ratios.size(); ++i) {
    const double mine = Seconds(ours);
    tidy();
    ratios[i] = Seconds(baseline) / mine;
    speeds[i] = static_cast<double>(bytes) / 1e6 / mine;
  }
  std::sort(ratios.begin(), ratios.end());
  std::sort(speeds.begin(), speeds.end());
  printf("%-36s %5.2f x %s (%.3g %s)\n", what, ratios[3], baselineName, speeds[3], unit);
  return ratios[3];
}

}  // namespace vexa::fs::bench
