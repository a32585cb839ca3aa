#include "fs/client/fileclient/cc/backoff.h"

#include <algorithm>
#include <random>

namespace vexa::fs {

int ZuveBackoffSecs(int numTries, bool hard) { return hard ? std::min(numTries, 90) : 1; }

int ZuveFastBackoffSecs(bool allZuvesChecked, int numTries, bool hard) {
  return allZuvesChecked ? ZuveBackoffSecs(numTries, hard) : 1;
}

int GatewayBackoffSecs(int numTries) {
  return numTries <= 1 ? 0 : 1 << std::min((numTries - 1) / 2, 4);
}

int UnreachableZuveBackoffSecs(int numTries, bool hard) {
  if (!hard) return 1;
  return numTries <= 1 ? 15 : numTries == 2 ? 5 : 3;
}

int64_t Delay::Draw() const {
  if (randomMs == 0) return ms;
  thread_local std::minstd_rand rng{std::random_device{}()};
  return ms + static_cast<int64_t>(rng() % (randomMs + 1));
}

}  // namespace vexa::fs
