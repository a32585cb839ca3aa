#include "fs/client/fileclient/cc/tables/api_common/api_common.h"

#include <cerrno>

#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/arena.h"
#include "fs/common/stats.h"

namespace vexa::fs {

bool InRange(const StringRef& startKey, const StringRef& endKey, const StringRef& key) {
  if (!endKey.empty() && key.ge(endKey)) return false;
  return startKey.empty() || key.ge(startKey);
}

int GetSchema(Table* table, SchemaRef* schema) {
  *schema = table->schema().Get();
  if (*schema) return 0;
  if (const int err = table->schema().UseCachedOrGetSchema(false)) return err;
  *schema = table->schema().Get();
  return *schema ? 0 : EAGAIN;  // it has been dropped again
}

int ParseRow(ApiCommonPut* put, RowWriter* row) {
  row->isDelete = IsRowDelete(put->getType());
  if (!row->isDelete) return put->encodeRow(row);
  // The server sets the time when a document is deleted.
  if (!row->isJson) row->timestamp = put->getTimeStamp();
  return 0;
}

void apiCommonFreeArenas(Arena* head) {
  while (head) {
    Arena* const next = head->getNext();
    head->Release();
    ++clientStats.load()->aafree;
    head = next;
  }
}

}  // namespace vexa::fs
