// What a client does for rows that nobody flushes: they leave after some seconds, and at the latest
// when the client closes.
#pragma once

#include <atomic>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/tables/puts/tableputs.h"
#include "fs/common/linkedlist.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class PutFlusher final : public ClientExtension {  // VexClient::kTables
 public:
  static PutFlusher& Of(VexClient& client);
  ~PutFlusher() override;

  // Tables with buffers that take rows. Called with the table's lock held.
  void Append(TablePutsImpl* table);
  void Remove(TablePutsImpl* table);

  // Buffers keep their tables, and so the client.
  void BufferTaken() { numBuffers_.fetch_add(1, std::memory_order_relaxed); }
  void BufferGone() { numBuffers_.fetch_sub(1, std::memory_order_release); }

 private:
  // Those that were made before.
  void Flush(int64_t madeBeforeMs);

  std::atomic<int> numBuffers_{0};
  Mutex mtx_;  // innermost
  LinkedList<TablePutsImpl, &TablePutsImpl::clientLink> tables_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::fs
