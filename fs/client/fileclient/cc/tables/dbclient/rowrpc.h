// Changes of single rows, sent to the server of the row's tablet at once.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class AppendRequest;
class AppendResponse;
class CheckAndPutRequest;
class CheckAndPutResponse;
class IncrementRequest;
class IncrementResponse;
class UpdateAndGetRequest;
class UpdateAndGetResponse;

// The caller fills the requests but for tablet and credentials. The functions wait, and return 0 or
// an error; the response holds whatever was answered.
// ESTALE and ERANGE: the tablet isn't what it was. See CallTabletOfRow.
//
// When an answer is lost the request is sent again, though the server may have applied it: then an
// increment or append counts twice, and a condition may fail because of the change that it allowed.

int DBCheckAndPutRPC(Inode* table, const Fid& tablet, CheckAndPutRequest* request,
                     CheckAndPutResponse* response);
int DBIncrementRPC(Inode* table, const Fid& tablet, IncrementRequest* request,
                   IncrementResponse* response);
int DBAppendRPC(Inode* table, const Fid& tablet, AppendRequest* request, AppendResponse* response);

// `iov`: rows and conditions, which stay the caller's. They are sealed when the table wants it.
// ENOSYS: the server doesn't know such requests.
int DBUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                      UpdateAndGetResponse* response, int niov, const iovec* iov);
// For tables of documents.
int DBJsonUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                          UpdateAndGetResponse* response, int niov, const iovec* iov);

}  // namespace vexa::fs
