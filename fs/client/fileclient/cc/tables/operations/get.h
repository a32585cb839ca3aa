// Reads rows by their keys.
#pragma once

#include <vector>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class ApiCommonGet;

struct GetOptions {
  bool shouldFlush = true;   // the caller's own buffered puts of these rows first
  bool isChangelog = false;  // for a reader of changes
};

// Requests carry up to a hundred keys that follow each other in the list and lie in one tablet: for
// long lists it pays to sort them. Several requests are under way at a time.
//
// 0 when all gets have their results; a row that isn't there is an empty one. After an error none
// of them has, unless one refused its own (setResult). `isOfRow`: whether the error is what a
// server said of a single row; EFBIG: it's too large for any reply.
int apiCommonGet(const std::vector<ApiCommonGet*>& gets, Inode* table, const GetOptions& options,
                 bool* isOfRow = nullptr);

// The same. Each request takes the keys of all tablets that its server has, so that keys which are
// far apart cost fewer requests. Reads once more, as above, what didn't come that way.
// Not for streams.
int apiCommonMultiTabletGet(const std::vector<ApiCommonGet*>& gets, Inode* table, bool shouldFlush,
                            bool* isOfRow = nullptr);

}  // namespace vexa::fs
