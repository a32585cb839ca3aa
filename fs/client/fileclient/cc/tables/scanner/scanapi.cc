#include "fs/client/fileclient/cc/tables/scanner/scanapi.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/throttle.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

std::unique_ptr<Scanner> apiCommonGetScanner(ApiCommonScan* scan, Inode* table) {
  ScanArgs args = {.startKey = scan->getStartKey(),
                   .stopKey = scan->getStopKey(),
                   .filter = scan->getFilterMsg(),
                   .shouldFlush = scan->getShouldFlush(),
                   .shouldDecompress = scan->getShouldDecompress()};
  if (ApiCommonRowConstraint* const columns = scan->getRowConstraint()) {
    const SchemaCache& schema = Table::Of(*table).schema();
    columns->encodeRowConstraintMsg(&args.constraint, schema.isJson(), schema.isOndrel());
  }
  return std::make_unique<Scanner>(table, args);
}

namespace {

// Tells when results take long to fill, if somebody wants to know.
class SlowDecoding {
 public:
  SlowDecoding(Inode* table, size_t numRows)
      : table_(table),
        numRows_(numRows),
        slowMs_(slowOpsTraceThreshold.load(std::memory_order_relaxed)),
        beganMs_(slowMs_ > 0 ? clk::MonoMs() : 0) {}
  ~SlowDecoding() {
    if (slowMs_ <= 0) return;
    const int64_t tookMs = clk::MonoMs() - beganMs_;
    if (tookMs < slowMs_) return;
    const Fid& fid = table_->primaryFid();
    TRACE(Client, ERROR, "Scan() decoding for table %s with fid %u.%u.%u, numRows %zu, took %ld ms",
          table_->name()->c_str(), fid.cid, fid.cinum, fid.uniq, numRows_, tookMs);
  }

 private:
  Inode* const table_;
  const size_t numRows_;
  const int slowMs_;
  const int64_t beganMs_;
};

}  // namespace

// Programs know these errors by their sign.
static int AsScansTell(int err) {
  return err == EINVAL || err == EFBIG || err == EOPNOTSUPP || err == EACCES ? -err : err;
}

// What became of the rows, once the scanner has done its part.
static int TakeRows(const std::vector<ApiCommonResult*>& results, Inode* table,
                    const ScannedRows& rows, int err, size_t* count) {
  *count = 0;
  const bool isJson = Table::Of(*table).schema().isJson();
  if (err) {
    // Callers who read documents try again then.
    if (isJson && err == EINVAL) return EAGAIN;
    static Throttle throttle;  // a busy server
    if (err != EAGAIN) {
      TRACE(Client, ERROR, "Scanner failed to get %zu rows error = %d", results.size(), err);
    } else if (const int times = throttle.Count()) {
      TRACE(Client, INFO, "Scanner failed to get %zu rows error = %d hit %d times", results.size(),
            err, times);
    }
    return AsScansTell(err);
  }
  *count = rows.size();
  const SlowDecoding slow(table, rows.size());
  ParsedRow work;
  for (size_t i = 0; i < rows.size(); ++i) {
    if (const int wrong = results[i]->parseScannedRow(rows[i], &work, isJson)) {
      TRACE(Client, ERROR, "Decoder failed for table %s, row # %zu", table->name()->c_str(), i);
      return wrong;
    }
  }
  return 0;
}

int apiCommonScanNext(const std::vector<ApiCommonResult*>& results, Inode* table, Scanner* scanner,
                      size_t* count) {
  ScannedRows rows;
  const int err = scanner->Next(results.size(), &rows);
  return TakeRows(results, table, rows, err, count);
}

void apiCommonAsyncScan(ClientScanWA* wa, DispatchCallback cb, void* arg) {
  wa->cb_ = cb;
  wa->cbarg_ = arg;
  wa->next_.scanner = wa->scanner;
  wa->next_.most = wa->results->size();
  wa->next_.Start(wa->scanner->client(), &ClientScanWA::apiCommonScanNextCB, wa);
}

void ClientScanWA::apiCommonScanNextCB(void* arg, int err) {
  auto* const wa = static_cast<ClientScanWA*>(arg);
  err = TakeRows(*wa->results, wa->table, wa->next_.rows, err, &wa->count);
  wa->cb_(wa->cbarg_, err);
}

}  // namespace vexa::fs
