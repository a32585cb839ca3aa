#pragma once

#include <unistd.h>

namespace vexa::test {

// Waits up to 20 s for something that other threads do.
template <typename Condition>
bool Eventually(Condition condition) {
  for (int ms = 0; ms < 20'000; ++ms) {
    if (condition()) return true;
    usleep(1000);
  }
  return false;
}

}  // namespace vexa::test
