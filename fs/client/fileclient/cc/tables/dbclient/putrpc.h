// Sends rows to the server of their tablet.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class PutRequest;
class PutResponse;

// `iov`: the rows' bytes, which still belong to the caller. The caller fills the request, with
// credentials; this adds the tablet and, when the rows have to be encrypted, their key. Waits.
// Returns 0 or an error. Even with 0, single rows can have failed: see the response.
//
// ESTALE and ERANGE: the tablet has moved or changed its range. See tablet_moves.h.
int DBPutRPC(Inode* table, const Fid& tablet, PutRequest* request, PutResponse* response, int niov,
             const iovec* iov);

}  // namespace vexa::fs
