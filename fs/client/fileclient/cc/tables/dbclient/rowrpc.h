// Changes of single rows, sent at once to the server of the row's tablet.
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

// The caller fills the requests, except for tablet and credentials. The functions wait, and return
// 0 or an error; the response holds whatever was answered.
// ESTALE and ERANGE: the tablet has moved or changed its range. See CallTabletOfRow.
//
// When an answer is lost, the request is sent again, though the server may have applied it. Then an
// increment or append counts twice, and a condition may fail because of the change that it guarded.

int DBCheckAndPutRPC(Inode* table, const Fid& tablet, CheckAndPutRequest* request,
                     CheckAndPutResponse* response);
int DBIncrementRPC(Inode* table, const Fid& tablet, IncrementRequest* request,
                   IncrementResponse* response);
int DBAppendRPC(Inode* table, const Fid& tablet, AppendRequest* request, AppendResponse* response);

// `iov`: rows and conditions, which still belong to the caller. They are encrypted if the table
// wants it. ENOSYS: the server doesn't support such requests.
int DBUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                      UpdateAndGetResponse* response, int niov, const iovec* iov);
// For tables of documents.
int DBJsonUpdateAndGetRPC(Inode* table, const Fid& tablet, UpdateAndGetRequest* request,
                          UpdateAndGetResponse* response, int niov, const iovec* iov);

}  // namespace vexa::fs
