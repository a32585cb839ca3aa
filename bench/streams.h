// What benchmarks of streams share: a cluster with streams of eight partitions.
#pragma once

#include <cstdio>
#include <string>

#include "tests/support/streamtest.h"

namespace vexa::fs {

constexpr int kFeeds = 8;

struct Streams : test::StreamTest {
  using StreamTest::CreateStream;
  using StreamTest::SetUpTestSuite;
  // Of /s, so that the next round measures no server that takes ever more memory.
  static void Empty() {
    for (int i = 0; i < kFeeds; ++i) cluster_->Order("empty /s \3p00" + std::to_string(i));
  }
  void TestBody() override {}
};

inline void Check(int err) {
  if (err) printf("a call gave %d\n", err);
}

}  // namespace vexa::fs
