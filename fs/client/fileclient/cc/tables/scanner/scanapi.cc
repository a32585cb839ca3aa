/*
 * Connects the scan and result objects of the table APIs with a Scanner. The scan object is turned
 * into ScanArgs once; each read then asks the scanner for at most as many rows as there are
 * results. The waiting and the callback variant differ only in how they get the rows: both pass
 * rows and error to TakeRows, which sets the count, maps and traces errors, and decodes row i into
 * result i.
 */
#include "fs/client/fileclient/cc/tables/scanner/scanapi.h"

#include <cerrno>

#include "fs/client/fileclient/cc/tables/api_common/slowdecoding.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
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

// Decodes the scanner's rows into the results, or reports its error.
static int TakeRows(const std::vector<ApiCommonResult*>& results, Inode* table,
                    const ScannedRows& rows, int err, size_t* count) {
  *count = 0;
  const bool isJson = Table::Of(*table).schema().isJson();
  if (err) {
    // Programs that read documents try again after EAGAIN.
    if (isJson && err == EINVAL) return EAGAIN;
    // Shared by all scans of the process. EAGAIN is traced only when Count() isn't zero.
    static Throttle throttle;  // the server may stay busy for long
    if (err != EAGAIN) {
      TRACE(Client, ERROR, "Scanner failed to get %zu rows error = %d, table %s", results.size(),
            err, table->name()->c_str());
    } else if (const int times = throttle.Count()) {
      TRACE(Client, INFO, "Scanner failed to get %zu rows error = %d hit %d times, table %s",
            results.size(), err, times, table->name()->c_str());
    }
    return err;
  }
  *count = rows.size();
  const SlowDecoding slow("Scan", table, rows.size());
  ParsedRow work;
  for (size_t i = 0; i < rows.size(); ++i) {
    // Relies on the scanner giving no more rows than there are results. If row 2 of 5 fails,
    // results 0 and 1 are filled and `*count` is still 5.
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
  // All of this is set before Start, because the callback gets only `wa`.
  wa->next_.scanner = wa->scanner;
  wa->next_.most = wa->results->size();
  wa->next_.Start(wa->scanner->client(), &ClientScanWA::apiCommonScanNextCB, wa);
}

void ClientScanWA::apiCommonScanNextCB(void* arg, int err) {
  auto* const wa = static_cast<ClientScanWA*>(arg);
  err = TakeRows(*wa->results, wa->table, wa->next_.rows, err, &wa->count);
  // Must stay the last use of `wa`: its owner has to keep it only until the callback.
  wa->cb_(wa->cbarg_, err);
}

}  // namespace vexa::fs
