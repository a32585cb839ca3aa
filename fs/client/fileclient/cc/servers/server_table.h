// The file servers that a client knows, in numbered rows.
//
// A row's bindings never change while the table lives, so its number and the array of bindings can
// be stored elsewhere. If a server has to be reached through other bindings, it gets a new row, and
// its old one is marked invalid.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/clock.h"

namespace vexa::fs {

using ServerIdx = uint16_t;  // 0 means no server

// Since when somebody who was asked has answered nothing. Any thread may call it.
class Silence {
 public:
  void Asked() {
    const int64_t last = askedMs_.load(std::memory_order_relaxed), now = clk::MonoMs();
    if (last <= 0 && last != -now) askedMs_.store(now, std::memory_order_relaxed);
  }
  void Answered() {
    const int64_t last = askedMs_.load(std::memory_order_relaxed);
    if (last > 0) askedMs_.store(-last, std::memory_order_relaxed);
  }
  // Who is only slow answers something in that time.
  bool IsLongerThan(int64_t ms) const {
    const int64_t last = askedMs_.load(std::memory_order_relaxed);
    return last > 0 && clk::MonoMs() - last > ms;
  }

 private:
  // When it was first asked since its last answer; negative once it has answered. Not written again
  // in the same millisecond, so that busy threads seldom do.
  std::atomic<int64_t> askedMs_{0};
};

struct FServer {
  std::vector<RpcBinding*> bindings;  // one for each port, at least one

  std::atomic<bool> valid{true};
  std::atomic<int64_t> downSinceMs{0};  // 0: it isn't known to be down
  std::atomic<uint32_t> turn{0};        // counts choices, to use the bindings in turn
  Silence silence;

  bool IsAlive() const {
    return valid.load(std::memory_order_relaxed) &&
           downSinceMs.load(std::memory_order_relaxed) == 0;
  }

  // Guarded like the table. Once a row's gateway is known, it stays the same.
  std::string hostname;  // may be empty
  std::shared_ptr<const GatewayInfo> gateway;
  std::vector<RpcBinding*> gatewayBindings;
};

// The owner's lock guards the table. To read a row whose number is known, no lock is needed.
class ServerTable {
 public:
  FServer& operator[](ServerIdx row) const { return rows_[row / kBlock][row % kBlock]; }

  // The row of the server that has these bindings. With `exactly`, a row that has only some of
  // them, or also others, is replaced by a new one. 0 when the table is full.
  ServerIdx RowFor(const std::vector<RpcBinding*>& bindings, const std::string& hostname,
                   bool exactly);
  int count() const { return count_; }

 private:
  static constexpr int kBlock = 64;
  static constexpr int kMaxRows = UINT16_MAX + 1;

  ServerIdx RowOf(const RpcBinding* binding) const;

  std::array<std::unique_ptr<FServer[]>, kMaxRows / kBlock> rows_;
  int count_ = 1;                                           // including row 0, which isn't used
  std::unordered_map<const RpcBinding*, ServerIdx> rowOf_;  // the newest row of each binding
};

}  // namespace vexa::fs
