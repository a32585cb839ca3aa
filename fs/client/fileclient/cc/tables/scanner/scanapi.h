// Scans for the faces of tables: each brings scan and result objects of its own.
#pragma once

#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/tables/api_common/api_common.h"
#include "fs/client/fileclient/cc/tables/scanner/scanner.h"

namespace vexa::fs {

// Asks no server: what is wrong with the scan shows with its first rows.
std::unique_ptr<Scanner> apiCommonGetScanner(ApiCommonScan* scan, Inode* table);

// Fills the first `*count` results with the next rows; none at the end of the range. 0 or an error.
// EOPNOTSUPP: the table is being loaded in bulk. When a row can't be decoded, `*count` includes it
// and those behind it.
int apiCommonScanNext(const std::vector<ApiCommonResult*>& results, Inode* table, Scanner* scanner,
                      size_t* count);

// The same for callers who can't wait. They keep the work area, and the rest, until the callback.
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
