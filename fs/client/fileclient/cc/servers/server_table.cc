/*
 * Gives each server a lasting row number: the first binding with a valid row decides, and if no
 * row fits, the next unused number is taken.
 */
#include "fs/client/fileclient/cc/servers/server_table.h"

#include "fs/common/tracepoint.h"

namespace vexa::fs {

ServerIdx ServerTable::RowOf(const RpcBinding* binding) const {
  const auto it = rowOf_.find(binding);
  return it == rowOf_.end() ? 0 : it->second;
}

ServerIdx ServerTable::RowFor(const std::vector<RpcBinding*>& bindings, const std::string& hostname,
                              bool exactly) {
  ServerIdx row = 0;
  for (const RpcBinding* binding : bindings) {
    const ServerIdx known = RowOf(binding);
    if (known && (*this)[known].valid) {
      row = known;
      break;
    }
  }
  if (row && (!exactly || (*this)[row].bindings == bindings)) {
    if (!hostname.empty()) (*this)[row].hostname = hostname;
    return row;
  }
  // An inexact match found above is still returned here; 0 means that no valid row was found.
  if (count_ == kMaxRows) {
    TRACE(Cidcache, ERROR, "No room for another server, there are %d", count_);
    return row;
  }
  for (const RpcBinding* binding : bindings) {
    if (const ServerIdx former = RowOf(binding)) (*this)[former].valid = false;
  }
  row = static_cast<ServerIdx>(count_++);
  // Blocks are allocated on first use and never move. Row 70, for example, is entry 6 of block 1.
  auto& block = rows_[row / kBlock];
  if (!block) block = std::make_unique<FServer[]>(kBlock);
  FServer& server = block[row % kBlock];
  server.bindings = bindings;
  server.hostname = hostname;
  for (const RpcBinding* binding : bindings) rowOf_[binding] = row;
  return row;
}

}  // namespace vexa::fs
