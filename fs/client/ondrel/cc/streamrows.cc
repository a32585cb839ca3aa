#include "fs/client/ondrel/cc/streamrows.h"

#include "fs/client/fileclient/cc/tables/scanner/scanner.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

int ForEachRow(const OndrelStreamInfo& stream, const ScanArgs& range,
               const std::function<int(const ScannedRow& row)>& take) {
  constexpr size_t kRows = 64;
  const ActAs user(stream.user_);
  Scanner scanner(stream.inode_.get(), range);
  for (;;) {
    ScannedRows rows;
    if (const int err = scanner.Next(kRows, &rows)) {
      TRACE(Ondrel, ERROR, "Scanner failed to get a row with error %d, stream %s", err,
            stream.streamName_.c_str());
      return err;
    }
    if (rows.empty()) return 0;
    for (const FetchedRow& row : rows) {
      if (const int err = take(row)) return err;
    }
  }
}

}  // namespace vexa::fs
