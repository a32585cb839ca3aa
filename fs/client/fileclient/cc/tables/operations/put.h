// Puts and deletes of rows, one row or many.
#pragma once

#include <vector>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class ApiCommonPut;

struct PutOptions {
  // Without `shouldFlush` the rows may wait in the table's buffers, and a failure shows later: in
  // their callbacks, or in the table's next put or flush.
  bool shouldFlush = false;
  bool shouldBlock = false;  // until the flush has ended; its result is that of the call
  bool isRowMut = false;     // all are of one row, and reach the server together or not at all
};

// Hands the puts to the table's buffers, in their order, until one fails. Those that the buffers
// have taken become null in the list; the caller keeps the others: what comes without cells and is
// no delete, and what was left after an error. When a mutation is refused, its puts that buffers
// would destroy (shouldBeFreedDuringFlush) are destroyed, and become null as well.
//
// 0 or an errno; E2BIG for a row of 2 GiB.
int apiCommonPutOrDelete(std::vector<ApiCommonPut*>* puts, Inode* table, const PutOptions& options);

// The same for one put, without waiting. True when the buffers have taken it. Otherwise nothing has
// happened, and apiCommonPutOrDelete tells why.
bool apiCommonTryPutOrDelete(ApiCommonPut* put, Inode* table, bool shouldFlush);

}  // namespace vexa::fs
