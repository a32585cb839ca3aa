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

// Both functions wait, and return 0 or an error; single rows can have failed all the same, as the
// response tells. EPROTO: there are more rows than keys, or a row isn't where the response says.
// The rows' bytes come to lie in the arena.

// Keys of one tablet. The caller has filled the request, credentials included; this adds the
// tablet. `rows` has the bytes of all. ESTALE: see tablet_moves.h.
int DBGetRPC(Inode* table, const Fid& tablet, GetRequest* request, GetResponse* response,
             iovec* rows, Arena* arena);

// Keys of several tablets that one server has. Tried once, with this connection. `rows` gets the
// bytes for each response. Where responses are missing, nothing is said of the keys. ENOSYS: the
// server doesn't know such requests.
int DBMultiTabletGetRPC(Inode* table, const MultiTabletGetRequest& request,
                        MultiTabletGetResponse* response, std::vector<iovec>* rows, Arena* arena,
                        RpcBinding* server);

}  // namespace vexa::fs
