// Sends prepared work to the server of one tablet or file. The functions wait. They return 0 or an
// error.
#pragma once

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

class ImportBucketRequest;
class ImportBucketResponse;
class ImportSegmentRequest;
class ImportSegmentResponse;
class KvStoreMultiOpDBRequest;
class KvStoreMultiOpDBResponse;

// For bulk loads, which fill the whole request. ESTALE and ERANGE are returned at once: the tablet
// has moved or changed its range.
int SendSegmentImportRequest(VexClient& client, const Fid& tablet,
                             const ImportSegmentRequest& request, ImportSegmentResponse* reply);
int SendBucketImportRequest(VexClient& client, const Fid& tablet,
                            const ImportBucketRequest& request, ImportBucketResponse* reply);

// Changes several entries of a key-value store at once. Adds the credentials of the thread's user.
int SendKVStoreMultiOpDBRequest(VexClient& client, const Fid& file,
                                KvStoreMultiOpDBRequest* request, KvStoreMultiOpDBResponse* reply);

}  // namespace vexa::fs
