/*
 * Passes puts and deletes to a table's buffers and, if asked, flushes them. Rows go either one by
 * one, where an error keeps the earlier ones, or as one mutation that is collected and checked as
 * a whole before the buffers see it. In both cases a null entry in the caller's list marks a put
 * that is no longer the caller's, so an entry must be cleared exactly when its put is taken or
 * destroyed.
 */
#include "fs/client/fileclient/cc/tables/operations/put.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/iovbuffer.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {
namespace {

// A delete without cells still has an effect, so only puts can be empty.
bool HasNothingToWrite(ApiCommonPut* put) {
  return put->getNumCells() == 0 && !IsDelete(put->getType());
}

// Stops at the first failure. If the second of three puts fails, the list becomes null, put, put,
// and the caller still has the last two.
int PutRows(std::vector<ApiCommonPut*>* puts, Inode* table, TablePuts* buffers, PutBatch* batch) {
  for (size_t i = 0; i < puts->size(); ++i) {
    ApiCommonPut* const put = (*puts)[i];
    if (HasNothingToWrite(put)) {
      TRACE(ApiCommon, DEBUG,
            "PutOrDeleteRPC: Ignoring put request with no data for table %s, row# %zu",
            table->name()->c_str(), i);
      continue;
    }
    if (const int err = buffers->PutRow(put, put->getRowSize(), batch)) {
      TRACE(ApiCommon, ERROR, "PutRow failed for table %s, error: %s (%d), row# %zu",
            table->name()->c_str(), STRERROR(err), err, i);
      return err;
    }
    (*puts)[i] = nullptr;
  }
  return 0;
}

// Collects the puts of one row for the buffers.
class RowMutation {
 public:
  explicit RowMutation(std::vector<ApiCommonPut*>* puts) : puts_(puts) {}

  // Only gathers puts and adds up sizes, so after E2BIG the buffers are untouched. taken_ and
  // places_ grow together: if the second of three puts is empty, places_ is {0, 2}.
  int Collect(Inode* table) {
    for (size_t i = 0; i < puts_->size(); ++i) {
      ApiCommonPut* const put = (*puts_)[i];
      if (HasNothingToWrite(put)) {
        TRACE(ApiCommon, DEBUG,
              "PutRowMut: Ignoring put request with no data for table %s, row# %zu",
              table->name()->c_str(), i);
        continue;
      }
      size_ += put->getRowSize();
      if (size_ > IovBuffer::kMaxBytes) {
        char key[128];
        TRACE(ApiCommon, ERROR,
              "Skipping a large row for table %s, key = %s, size = %zu, limit = %zu, iter=%zu",
              table->name()->c_str(), DumpPrintableString(put->getKey().view(), key, sizeof(key)),
              size_, IovBuffer::kMaxBytes + 1, i);
        return E2BIG;
      }
      taken_.push_back(put);
      places_.push_back(i);
    }
    return 0;
  }

  // Clears the entries only after the buffers have accepted all puts. A mutation of nothing but
  // empty puts counts as done.
  int Put(TablePuts* buffers, PutBatch* batch) {
    if (taken_.empty()) return 0;
    if (const int err = buffers->PutRowMut(taken_, size_, batch)) return err;
    for (const size_t place : places_) (*puts_)[place] = nullptr;
    return 0;
  }

  // Only for puts that the buffers haven't taken, as it deletes them. The cleared entry keeps the
  // caller from using a deleted put.
  void Refuse() {
    for (size_t i = 0; i < taken_.size(); ++i) {
      if (!taken_[i]->shouldBeFreedDuringFlush()) continue;
      delete taken_[i];
      (*puts_)[places_[i]] = nullptr;
    }
  }

 private:
  std::vector<ApiCommonPut*>* const puts_;
  std::vector<ApiCommonPut*> taken_;
  std::vector<size_t> places_;  // in the caller's list
  size_t size_ = 0;             // of all puts
};

int PutMutation(std::vector<ApiCommonPut*>* puts, Inode* table, TablePuts* buffers,
                PutBatch* batch) {
  RowMutation row(puts);
  int err = row.Collect(table);
  if (err == 0) {
    err = row.Put(buffers, batch);
    if (err) {
      TRACE(ApiCommon, ERROR, "PutRowMut failed for table %s, error: %s (%d), row# %zu",
            table->name()->c_str(), STRERROR(err), err, puts->size());
    }
  }
  if (err) row.Refuse();
  return err;
}

}  // namespace

int apiCommonPutOrDelete(std::vector<ApiCommonPut*>* puts, Inode* table,
                         const PutOptions& options) {
  TablePuts& buffers = Table::Of(*table).puts();
  PutBatch batch;
  PutBatch* const wanted = options.shouldFlush ? &batch : nullptr;
  int err = options.isRowMut ? PutMutation(puts, table, &buffers, wanted)
                             : PutRows(puts, table, &buffers, wanted);
  if (options.shouldFlush) {
    // If a row has failed, this still flushes the ones before it.
    const int flushErr = buffers.FlushSpecificPutBuffers(&batch, options.shouldBlock);
    // An error from a put goes before one from the flush.
    if (err == 0) err = flushErr;
  }
  TRACE(ApiCommon, DEBUG, " -- Exit API PutOrDeleteRPC -- table %s, error = %d",
        table->name()->c_str(), err);
  return err;
}

bool apiCommonTryPutOrDelete(ApiCommonPut* put, Inode* table, bool shouldFlush) {
  if (HasNothingToWrite(put)) return false;
  TablePuts& buffers = Table::Of(*table).puts();
  PutBatch batch;
  if (!buffers.TryPutRow(put, put->getRowSize(), shouldFlush ? &batch : nullptr)) return false;
  // The result isn't passed on: true means only that the buffers have the put.
  if (shouldFlush) buffers.FlushSpecificPutBuffers(&batch, false);
  return true;
}

}  // namespace vexa::fs
