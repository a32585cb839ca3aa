// Reads rows of a stream's table that aren't messages: those of topics and of consumer groups.
#pragma once

#include <functional>

#include "fs/client/ondrel/cc/ondrelclient.h"

namespace vexa::fs {

struct ScanArgs;    // tables/scanner/scanfetch.h
struct ScannedRow;  // tables/api_common/api_common.h

// Calls `take` with each row of the range until it returns an error. Waits, and acts for the
// stream's user. 0 or an errno.
int ForEachRow(const OndrelStreamInfo& stream, const ScanArgs& range,
               const std::function<int(const ScannedRow& row)>& take);

}  // namespace vexa::fs
