/*
 * Decides how patient requests are and computes the pauses between tries. SoftTries sets a switch
 * for its thread, which IsHard consults before the client's own mode. The backoff functions depend
 * on nothing but their arguments, so callers keep the count of tries.
 */
#include "fs/client/fileclient/cc/servers/backoff.h"

#include <algorithm>
#include <random>

#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

static constinit const SoftTries::Switch kOn{true};
static thread_local const SoftTries::Switch* softTries = nullptr;

SoftTries::SoftTries(bool on) : SoftTries(on ? &kOn : nullptr) {}

SoftTries::SoftTries(const Switch* on) : former_(softTries) {
  // A switch that is already on stays in place; one that is off is replaced. The destructor
  // restores the former one, so nested objects must end in reverse order on the same thread.
  if (on && !AreOn()) softTries = on;
}

SoftTries::~SoftTries() { softTries = former_; }

bool SoftTries::AreOn() { return softTries && softTries->load(std::memory_order_relaxed); }

const SoftTries::Switch* SoftTries::Current() { return softTries; }

bool MountMode::IsHard() const {
  return hard_.load(std::memory_order_relaxed) && !SoftTries::AreOn();
}

void MountMode::MakeHard() {
  if (!g_clientSettings.disableHardMount.load(std::memory_order_relaxed)) Set(true);
}

int64_t SoftLookupMs() { return int64_t{RpcBinding::timeoutSeconds_} * 1000; }
int64_t SoftRowMs() { return SoftLookupMs() * kSoftTries; }

int ZuveBackoffSecs(int numTries, bool hard) { return hard ? std::min(numTries, 90) : 1; }

int ZuveFastBackoffSecs(bool allZuvesChecked, int numTries, bool hard) {
  return allZuvesChecked ? ZuveBackoffSecs(numTries, hard) : 1;
}

int ServerlessBackoffSecs(int numTries, bool hard) {
  // Tries 0 to 14 give 1 to 15, and try 15 starts again at 1.
  return ZuveBackoffSecs(numTries % 15 + 1, hard);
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
  // The upper bound is included: {100, 400} gives 100 to 500 ms.
  return ms + static_cast<int64_t>(rng() % (randomMs + 1));
}

}  // namespace vexa::fs
