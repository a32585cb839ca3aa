// What the requests of one call for rows have in common.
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

// Lives on the stack of the call. Several threads send its requests, each for rows of its own. Gets
// that can take a row on any thread have it at once; for the others they note where it has come to
// lie, and the caller hands it over when all are done.
class GetCall {
 public:
  GetCall(const std::vector<ApiCommonGet*>& gets, Inode* inode);
  ~GetCall();

  // Before anything else. 0 or an errno.
  int Begin() { return GetSchema(&table, &schema); }
  // The caller's own puts of these rows are to be seen.
  void FlushPuts();
  // Gives the gets their rows, if all have come. The result of the call; `isOfRow`, which may be
  // null: whether it is that of a refused row.
  int End(int err, bool* isOfRow);

  // ---- Any thread

  // For one reply and its rows. Stays until the results are taken, or the call has failed.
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
  // Of this get; one thread at a time has it. `work` is the thread's own.
  void SetRow(uint32_t get, const GetResponse_Row& row, const iovec& payload, Arena* arena,
              ParsedRow* work);
  void RowRefused(int status) { refusedRow_ = status; }
  void SchemaIsOld() { updateSchema_.store(true, std::memory_order_relaxed); }

  const std::vector<ApiCommonGet*>& gets;
  Inode* const inode;
  Table& table;
  std::shared_ptr<const TableSchema> schema;  // since Begin

 private:
  struct FoundRow {
    const GetResponse_Row* row = nullptr;  // null once the get has it
    iovec payload = {};
    Arena* arena = nullptr;
  };
  void SetResult(uint32_t get, const FoundRow& found, ParsedRow* work);
  int SetResults();

  std::vector<FoundRow> rows_;      // for each get
  std::atomic<int> refused_{0};     // the last error of a get that didn't take its row
  std::atomic<int> refusedRow_{0};  // the last one's status
  std::atomic<bool> updateSchema_{false};
  Mutex mtx_;  // innermost
  std::vector<std::unique_ptr<MessageLite>> replies_ VEXA_GUARDED_BY(mtx_);
  Arena* arenaList_ VEXA_GUARDED_BY(mtx_) = nullptr;
};

// Reads these rows of the call, given by their places in its list, with requests of one tablet
// each. 0, or an error as apiCommonGet returns it.
int GetByTablet(GetCall* call, std::vector<uint32_t> gets, bool isChangelog);

}  // namespace vexa::fs
