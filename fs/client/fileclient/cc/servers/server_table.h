// The file servers that a client has heard of, in numbered rows.
//
// A row stays as it is for as long as the table lives, so its number and its array of bindings can
// be kept. A server that is reached in another way than before gets a new row, and its old one is
// marked invalid.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

using ServerIdx = uint16_t;  // 0 means no server

struct FServer {
  std::vector<RpcBinding*> bindings;  // one for each port, at least one

  std::atomic<bool> valid{true};
  std::atomic<int64_t> downSinceMs{0};  // 0: as far as we know it is there
  std::atomic<uint32_t> turn{0};        // counts choices, for those who take the bindings in turn

  bool IsAlive() const {
    return valid.load(std::memory_order_relaxed) &&
           downSinceMs.load(std::memory_order_relaxed) == 0;
  }

  // Guarded like the table. A gateway stays the row's once it is known.
  std::string hostname;  // may be empty
  std::shared_ptr<const GatewayInfo> gateway;
  std::vector<RpcBinding*> gatewayBindings;
};

// The owner's lock guards the table. Rows are read without it by all who have got their number.
class ServerTable {
 public:
  FServer& operator[](ServerIdx row) const { return rows_[row / kBlock][row % kBlock]; }

  // The row of the server that has these bindings. With `exactly`, one that has only some of them,
  // or others besides, is replaced by a new row. 0 when the table is full.
  ServerIdx RowFor(const std::vector<RpcBinding*>& bindings, const std::string& hostname,
                   bool exactly);
  int count() const { return count_; }

 private:
  static constexpr int kBlock = 64;
  static constexpr int kMaxRows = UINT16_MAX + 1;

  ServerIdx RowOf(const RpcBinding* binding) const;

  std::array<std::unique_ptr<FServer[]>, kMaxRows / kBlock> rows_;
  int count_ = 1;                                           // with row 0, which nobody has
  std::unordered_map<const RpcBinding*, ServerIdx> rowOf_;  // the newest one
};

}  // namespace vexa::fs
