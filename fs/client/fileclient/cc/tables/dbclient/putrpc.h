// Sends rows to the server of their tablet.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class PutRequest;
class PutResponse;

// `iov`: the rows' bytes, which stay the caller's. He has filled the request, credentials included;
// this adds the tablet and, when the rows have to be sealed, their key. Waits. Returns 0 or an
// error: single rows can have failed all the same, as the response tells.
//
// ESTALE and ERANGE: the tablet isn't what it was. See tablet_moves.h.
int DBPutRPC(Inode* table, const Fid& tablet, PutRequest* request, PutResponse* response, int niov,
             const iovec* iov);

}  // namespace vexa::fs
