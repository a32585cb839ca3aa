#pragma once

#include <unistd.h>

namespace vexa::test {

// Waits for what other threads do, for at most 20 s.
template <typename Condition>
bool Eventually(Condition condition) {
  for (int ms = 0; ms < 20'000; ++ms) {
    if (condition()) return true;
    usleep(1000);
  }
  return false;
}

}  // namespace vexa::test
