// Sends rows that nobody flushes: after some seconds, or at the latest when the client closes.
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

  // Registers tables with filling buffers. Called with the table's lock held.
  void Append(TablePutsImpl* table);
  void Remove(TablePutsImpl* table);

  // Buffers use their table and the client, so the client's end waits until they are gone.
  void BufferTaken() { numBuffers_.fetch_add(1, std::memory_order_relaxed); }
  void BufferGone() { numBuffers_.fetch_sub(1, std::memory_order_release); }

 private:
  // Flushes buffers created before this time.
  void Flush(int64_t madeBeforeMs);

  std::atomic<int> numBuffers_{0};
  Mutex mtx_;  // innermost
  LinkedList<TablePutsImpl, &TablePutsImpl::clientLink> tables_ VEXA_GUARDED_BY(mtx_);
};

}  // namespace vexa::fs
