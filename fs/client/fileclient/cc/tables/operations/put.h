// Puts and deletes of rows, one row or many.
#pragma once

#include <vector>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class ApiCommonPut;

struct PutOptions {
  // Without `shouldFlush`, rows may stay in the table's buffers. Failures are reported later: in
  // their callbacks, or by the table's next put or flush.
  bool shouldFlush = false;
  bool shouldBlock = false;  // wait for the end of the flush, and return its result
  bool isRowMut = false;     // all are for one row, and are sent together or not at all
};

// Passes the puts to the table's buffers, in order, until one fails. Puts that the buffers have
// taken become null in the list. The caller keeps the others: puts without cells that aren't
// deletes, and those left over after an error. If a row mutation is refused, its puts that the
// buffers own (shouldBeFreedDuringFlush) are destroyed and become null, too.
//
// 0 or an errno; E2BIG for a row of 2 GiB.
int apiCommonPutOrDelete(std::vector<ApiCommonPut*>* puts, Inode* table, const PutOptions& options);

// The same for one put, without waiting. True when the buffers have taken it. Otherwise nothing has
// happened; call apiCommonPutOrDelete to learn the reason.
bool apiCommonTryPutOrDelete(ApiCommonPut* put, Inode* table, bool shouldFlush);

}  // namespace vexa::fs
