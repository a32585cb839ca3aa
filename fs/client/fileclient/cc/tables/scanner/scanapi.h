// Scans for the table APIs, each of which has its own scan and result objects.
#pragma once

#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"

namespace vexa::fs {

// Doesn't contact servers: errors in the scan's arguments show when its first rows are read.
std::unique_ptr<Scanner> apiCommonGetScanner(ApiCommonScan* scan, Inode* table);

// Fills the first `*count` results with the next rows; 0 at the end of the range. 0 or an error.
// EOPNOTSUPP: the table is being bulk-loaded. When a row can't be decoded, `*count` includes it and
// the ones after it.
int apiCommonScanNext(const std::vector<ApiCommonResult*>& results, Inode* table, Scanner* scanner,
                      size_t* count);

// The same for callers that can't wait. They must keep the work area, and what it refers to, until
// the callback.
class ClientScanWA {
 public:
  const std::vector<ApiCommonResult*>* results = nullptr;
  Inode* table = nullptr;
  Scanner* scanner = nullptr;
  size_t count = 0;

 private:
  friend void apiCommonAsyncScan(ClientScanWA* wa, DispatchCallback cb, void* arg);
  static void apiCommonScanNextCB(void* wa, int err);

  ScanNext next_;
  DispatchCallback cb_ = nullptr;
  void* cbarg_ = nullptr;
};
void apiCommonAsyncScan(ClientScanWA* wa, DispatchCallback cb, void* arg);

}  // namespace vexa::fs
