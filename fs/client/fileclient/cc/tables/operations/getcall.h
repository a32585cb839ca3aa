// Shared by the requests of one call for rows.
#pragma once

#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class GetResponse_Row;

// Lives on the stack of the call. Several threads send its requests, each for different rows. Gets
// that can take a row on any thread receive it at once. For the others, this remembers where the
// row is, and the caller delivers it when all requests are done.
class GetCall {
 public:
  GetCall(const std::vector<ApiCommonGet*>& gets, Inode* inode);
  ~GetCall();

  // Must be called first. 0 or an errno.
  int Begin() { return GetSchema(&table, &schema); }
  // Flushes the caller's own puts of these rows, so that the gets see them.
  void FlushPuts();
  // Delivers the rows, if all have arrived. Returns the result of the call. `isOfRow`, which may be
  // null: whether it is the status of a refused row.
  int End(int err, bool* isOfRow);

  // ---- Any thread

  // For one reply and its rows. Kept until the results are taken or the call has failed.
  Arena* NewArena();
  // Keeps a reply until the end.
  template <typename Reply>
  Reply* NewReply() {
    auto reply = std::make_unique<Reply>();
    Reply* const result = reply.get();
    MutexLock lock(mtx_);
    replies_.push_back(std::move(reply));
    return result;
  }
  // Sets the row of this get. Only one thread at a time handles a get. `work` belongs to the
  // thread.
  void SetRow(uint32_t get, const GetResponse_Row& row, const iovec& payload, Arena* arena,
              ParsedRow* work);
  void RowRefused(int status) { refusedRow_ = status; }
  void MarkSchemaOld() { updateSchema_.store(true, std::memory_order_relaxed); }

  const std::vector<ApiCommonGet*>& gets;
  Inode* const inode;
  Table& table;
  std::shared_ptr<const TableSchema> schema;  // set by Begin

 private:
  struct FoundRow {
    const GetResponse_Row* row = nullptr;  // null after the get has received it
    iovec payload = {};
    Arena* arena = nullptr;
  };
  void SetResult(uint32_t get, const FoundRow& found, ParsedRow* work);
  int SetResults();

  std::vector<FoundRow> rows_;      // one for each get
  std::atomic<int> refused_{0};     // the last error of a get that refused its row
  std::atomic<int> refusedRow_{0};  // the last status of a row that a server refused
  std::atomic<bool> updateSchema_{false};
  Mutex mtx_;  // innermost
  std::vector<std::unique_ptr<MessageLite>> replies_ VEXA_GUARDED_BY(mtx_);
  Arena* arenaList_ VEXA_GUARDED_BY(mtx_) = nullptr;
};

// Reads these rows of the call, given by their indexes in its list, with one tablet per request.
// Returns 0, or an error as from apiCommonGet. The code is in get.cc.
int GetByTablet(GetCall* call, std::vector<uint32_t> gets, bool isChangelog);

}  // namespace vexa::fs
