/*
 * Collects the rows of one call while several threads read them. Each row either goes to its get
 * at once or is noted in rows_; End delivers the noted ones on the caller's thread, or drops all
 * results if the requests failed. Replies and arenas stay alive in the call meanwhile, because
 * noted rows point into them.
 */
#include "fs/client/fileclient/cc/tables/operations/getcall.h"

#include <utility>

#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/tables/api_common/slowdecoding.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/arena.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/stats.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

GetCall::GetCall(const std::vector<ApiCommonGet*>& all, Inode* tableInode)
    : gets(all), inode(tableInode), table(Table::Of(*tableInode)), rows_(all.size()) {}

GetCall::~GetCall() { apiCommonFreeArenas(arenaList_); }

// Without put buffers there is nothing to flush, so the keys aren't even collected.
void GetCall::FlushPuts() {
  TablePuts* const puts = table.putsIfAny();
  if (!puts) return;
  std::vector<StringRef> keys;
  keys.reserve(gets.size());
  for (ApiCommonGet* const get : gets) keys.push_back(get->getKey());
  puts->FlushRange(std::move(keys));
}

Arena* GetCall::NewArena() {
  auto* const arena = new Arena(ArenaDbg::TagMisc);
  MutexLock lock(mtx_);
  arena->setNext(std::exchange(arenaList_, arena));
  return arena;
}

void GetCall::SetRow(uint32_t get, const GetResponse_Row& row, const iovec& payload, Arena* arena,
                     ParsedRow* work) {
  const FoundRow found = {&row, payload, arena};
  if (gets[get]->takesRowOnAnyThread()) {
    SetResult(get, found, work);
  } else {
    rows_[get] = found;
  }
}

void GetCall::SetResult(uint32_t get, const FoundRow& found, ParsedRow* work) {
  const int err = gets[get]->setResult(found.payload, *found.row, schema->json, schema->version,
                                       found.arena, work);
  // Keeps the latest refusal but traces only the first, so a call with many refused rows logs one
  // line.
  if (err && refused_.exchange(err) == 0) {
    TRACE(ApiCommon, ERROR, "Failed to setResult for get %u of table %s, error = %d", get,
          inode->name()->c_str(), err);
  }
}

int GetCall::SetResults() {
  const SlowDecoding slow("Get", inode, gets.size());
  ParsedRow work;
  for (uint32_t i = 0; i < gets.size(); ++i) {
    if (rows_[i].row) SetResult(i, rows_[i], &work);
  }
  // Also covers refusals from SetRow on other threads.
  return refused_;
}

int GetCall::End(int err, bool* isOfRow) {
  if (isOfRow) *isOfRow = err && err == refusedRow_;
  if (err == 0) {
    err = SetResults();
  } else {
    for (ApiCommonGet* const get : gets) get->dropResult();
  }
  if (err == 0) {
    MutexLock lock(mtx_);
    // The arenas pass to the first get; with the list emptied, the destructor doesn't free them.
    Arena* const head = std::exchange(arenaList_, nullptr);
    lock.Unlock();
    gets.front()->setAllocator(head);
  }
  if (updateSchema_) table.schema().UpdateSchema();
  TRACE(ApiCommon, DEBUG, "-- Exit API Get -- table %s, error = %d", inode->name()->c_str(), err);
  return err;
}

}  // namespace vexa::fs
