/*
 * Carries a batch of gets on one table from the buffered puts to the callers' results. FlushPuts
 * sends out puts that are still buffered for the wanted keys, NewArena hands out memory for the
 * rows, and End turns the found rows into results. The arenas form a list under mtx_, which ends
 * up either with the first get or with the destructor.
 */
#include "fs/client/fileclient/cc/tables/api_common/getcall.h"

#include <utility>

#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/arena.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/stats.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

GetCall::GetCall(const std::vector<ApiCommonGet*>& all, Inode* tableInode)
    : gets(all), inode(tableInode), table(Table::Of(*tableInode)), rows_(all.size()) {}

GetCall::~GetCall() { apiCommonFreeArenas(arenaList_); }

void GetCall::FlushPuts() {
  TablePuts* const puts = table.putsIfAny();
  for (size_t i = 0; puts && i < gets.size(); ++i) {
    const StringRef key = gets[i]->getKey();
    // A failed flush is only traced: the loop goes on with the next key, and the caller isn't
    // told.
    if (const int err = puts->FlushRange(key)) {
      char text[128];
      TRACE(ApiCommon, ERROR,
            "Failed to flush buffered puts for table %s, in range/key=%s, error = %d",
            inode->name()->c_str(), DumpPrintableString(key.view(), text, sizeof(text)), err);
    }
  }
}

Arena* GetCall::NewArena() {
  auto* const arena = new Arena(ArenaDbg::TagMisc);
  MutexLock lock(mtx_);
  // exchange returns the old head, which becomes the new arena's successor.
  arena->setNext(std::exchange(arenaList_, arena));
  return arena;
}

int GetCall::SetResults() {
  int err = 0;
  ParsedRow work;
  for (size_t i = 0; i < gets.size(); ++i) {
    const FoundRow& found = rows_[i];
    const int refused = gets[i]->setResult(found.payload, *found.row, schema->json, schema->version,
                                           found.arena, &work);
    // Doesn't stop at a refusal, so later gets still receive their rows. The last error wins: 5
    // for the first get and 22 for the third give 22.
    if (refused) err = refused;
  }
  return err;
}

int GetCall::End(int err) {
  if (err == 0) err = SetResults();
  if (err == 0) {
    MutexLock lock(mtx_);
    // Leaves null behind, so that the destructor doesn't free what the first get now has. After an
    // error the list stays here and the destructor frees it.
    Arena* const head = std::exchange(arenaList_, nullptr);
    lock.Unlock();
    gets.front()->setAllocator(head);
  }
  if (updateSchema_) table.schema().UpdateSchema();
  TRACE(ApiCommon, DEBUG, "-- Exit API Get -- table %s, error = %d", inode->name()->c_str(), err);
  return err;
}

}  // namespace vexa::fs
