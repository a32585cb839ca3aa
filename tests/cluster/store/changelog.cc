/*
 * Turns changes of rows into messages for tables that have a replica with cdcinfo, and holds them
 * until Take. One Add can make two messages, a delete and then a put, under one lock so that they
 * stay together.
 */
#include "tests/cluster/store/changelog.h"

#include <algorithm>
#include <utility>

#include "tests/cluster/store/table.h"

namespace vexa::cluster {

void ChangeLog::Append(const fs::CompressedRow& row, std::string_view bytes, const Schema& schema) {
  fs::RawChangeData change;
  *change.mutable_crow() = row;
  change.set_isjson(schema.attr.json());
  const std::string head = change.SerializeAsString();
  std::string message;
  // Both lengths come first, as four bytes each with the lowest first: 300 becomes 2c 01 00 00.
  for (const size_t length : {head.size(), bytes.size()}) {
    for (int shift = 0; shift < 32; shift += 8) message += static_cast<char>(length >> shift);
  }
  messages_.push_back(message.append(head).append(bytes));
}

void ChangeLog::Add(const fs::CompressedRow& row, std::string_view bytes, const Stamp& stamp,
                    const Schema& schema) {
  const auto isTopic = [](const fs::TableReplicaDesc& replica) { return replica.has_cdcinfo(); };
  if (std::none_of(schema.replicas.begin(), schema.replicas.end(), isTopic)) return;
  fs::MutexLock lock(mutex_);
  fs::CompressedRow change = row;
  change.set_timestamp(stamp.time);
  change.set_msuniq(stamp.uniq);
  if (row.isdelete()) {
    // A put can delete what existed before: that is a separate change.
    change.clear_families();
    change.set_rowdelentrytimestamp(stamp.time);
    // The delete carries just the key, which is at the start of the bytes.
    Append(change, bytes.substr(0, row.compressedkeylength()), schema);
    change.clear_isdelete();
    change.clear_rowdelentrytimestamp();
    *change.mutable_families() = row.families();
  }
  if (!row.families().empty()) Append(change, bytes, schema);
}

std::vector<std::string> ChangeLog::Take() {
  fs::MutexLock lock(mutex_);
  // Leaves an empty list behind, so a message is handed out once.
  return std::exchange(messages_, {});
}

}  // namespace vexa::cluster
