// Reads rows by their keys.
#pragma once

#include <vector>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class ApiCommonGet;

struct GetOptions {
  bool shouldFlush = true;   // first flush the caller's own buffered puts of these rows
  bool isChangelog = false;  // for a reader of changes
};

// A request has up to a hundred keys that are next to each other in the list and in the same
// tablet, so long lists should be sorted. Several requests are sent at a time.
//
// Returns 0 when all gets have their results; a missing row gives an empty result. After an error,
// none has a result, unless one of them refused its row (setResult). `isOfRow`: whether the error
// is a server's status for a single row; EFBIG means that the row is too large for any reply.
int apiCommonGet(const std::vector<ApiCommonGet*>& gets, Inode* table, const GetOptions& options,
                 bool* isOfRow = nullptr);

// The same, but each request has the keys of all tablets on its server. So keys that are far apart
// need fewer requests. Rows that can't be read that way are read again as above. Not for streams.
// The code is in multiget.cc.
int apiCommonMultiTabletGet(const std::vector<ApiCommonGet*>& gets, Inode* table, bool shouldFlush,
                            bool* isOfRow = nullptr);

}  // namespace vexa::fs
