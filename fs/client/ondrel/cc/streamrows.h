// Reads the rows of a stream's table.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

struct PerCFRowCol;  // tables/jsoncodec.h
struct ScanArgs;     // tables/scanner/scanfetch.h
struct ScannedRow;   // tables/api_common/api_common.h

// Who may write to one column family may put rows of it anywhere, also between those of others. So
// readers ask for the family that they mean, and look for it in the answer: servers may send others
// along.

// Where the family lies in the row. Null: the row doesn't have it.
StringRef FindFamily(const ScannedRow& row, int32_t familyId);

// For rows that aren't messages, as those of topics and of consumer groups: calls `take` with key
// and family of each one of the range that has the family, until it returns an error. Waits, and
// acts for the stream's user. 0 or an errno.
int ForEachRow(const OndrelStreamInfo& stream, const std::string& familyName, ScanArgs range,
               const std::function<int(const StringRef& key, const PerCFRowCol& family)>& take);

}  // namespace vexa::fs
