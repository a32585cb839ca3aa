// How long to go on trying, and how long to wait in between. Plain functions without I/O: blocking
// requests sleep for as long as they say, asynchronous ones set a timer.
#pragma once

#include <atomic>
#include <cstdint>

namespace vexa::fs {

// Whether requests wait for their servers for ever ("hard") or give up after a few tries
// ("soft"). One for each client, shared by everything that asks servers. Any thread.
class MountMode {
 public:
  // False on a thread that has SoftTries.
  bool IsHard() const;

  void Set(bool hard) { hard_.store(hard, std::memory_order_relaxed); }
  // Called once the cluster has been reached, or when the ZUVE asks for patience. Does nothing if
  // the settings forbid it.
  void MakeHard();

 private:
  std::atomic<bool> hard_{false};
};

// While it lives, requests of this thread are tried only a few times, whatever the mount mode.
class SoftTries {
 public:
  // Another thread may turn it on later.
  using Switch = std::atomic<bool>;

  explicit SoftTries(bool on = true);
  explicit SoftTries(const Switch* on);  // null: no change
  ~SoftTries();
  static bool AreOn();
  // The thread's switch, for other threads that work for it.
  static const Switch* Current();
  SoftTries(const SoftTries&) = delete;
  SoftTries& operator=(const SoftTries&) = delete;

 private:
  const Switch* const former_;
};

// For how long soft mounts try. A try takes up to RpcBinding::timeoutSeconds_.
constexpr int kSoftTries = 3;                  // of one request
constexpr int64_t kSoftTabletMs = 60'000;      // rows that servers refuse while tablets move
constexpr int64_t kSoftProducerIdMs = 60'000;  // a producer that has no id yet
int64_t SoftLookupMs();  // a thread that waits while another one looks up the same container
int64_t SoftRowMs();     // a row's request that waits for its turn; then no silent server gets it

constexpr int kHardTries = 10;  // delays stop growing here; a hard mount never gives up
constexpr int MaxTries(bool hard) { return hard ? kHardTries : kSoftTries; }

// Seconds before the next try, after `numTries` of them.
int ZuveBackoffSecs(int numTries, bool hard);
int ZuveFastBackoffSecs(bool allZuvesChecked, int numTries, bool hard);
// While a container has no server: from 1 to 15 on a hard mount, again and again.
int ServerlessBackoffSecs(int numTries, bool hard);
int GatewayBackoffSecs(int numTries);  // doubles with every second try, up to 16; first 0
int UnreachableZuveBackoffSecs(int numTries, bool hard);  // long first, then short

// A delay, partly random so that clients don't all come back at once.
struct Delay {
  int64_t ms = 0;
  int64_t randomMs = 0;  // up to this much more

  int64_t Draw() const;
};
constexpr Delay kRandomDelay{100, 400};

}  // namespace vexa::fs
