// Reads rows by their keys from the server of their tablet.
#pragma once

#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class Arena;
class GetRequest;
class GetResponse;
class MultiTabletGetRequest;
class MultiTabletGetResponse;

// Both functions wait, and return 0 or an error. Even with 0, single rows can have failed: see the
// response. EPROTO when there are more rows than keys, or a row isn't where the response says. The
// rows' bytes are stored in the arena.

// Reads keys of one tablet. The caller fills the request, with credentials; this adds the tablet.
// `rows` gets the bytes of all rows. ESTALE: see tablet_moves.h.
int DBGetRPC(Inode* table, const Fid& tablet, GetRequest* request, GetResponse* response,
             iovec* rows, Arena* arena);

// Reads keys of several tablets of one server. Tries only once, on this connection. `rows` gets the
// bytes for each response. Responses may be missing; that says nothing about their keys. ENOSYS:
// the server doesn't support such requests.
int DBMultiTabletGetRPC(Inode* table, const MultiTabletGetRequest& request,
                        MultiTabletGetResponse* response, std::vector<iovec>* rows, Arena* arena,
                        RpcBinding* server);

}  // namespace vexa::fs
