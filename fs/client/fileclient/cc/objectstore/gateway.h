/*
 * What the object-store gateway calls: tables of functions. The gateway loads the library, finds
 * each table by its name, and calls functions by their position in it. So the position and type of
 * a function never change.
 *
 * - Calls with a completion `cb` return nothing. The completion runs exactly once, before the call
 *   returns or later on a thread of the library. It gets `cbarg` and 0 or a positive errno; after
 *   creating and removing accounts and buckets also -1 to -3, when a command for a volume fails.
 * - Out-pointers have to stay valid until the completion. They are written before it, and only
 *   after a success.
 * - What the library hands out in a result area or to a copy function lasts only until the
 *   completion or that function returns.
 * - Calls that return a number return 0 or a positive errno.
 *
 * Handles are numbers: `fs` is the client of a cluster, `fh` an open file.
 *
 * After fork(), only the parent may call: a child has none of the threads that complete a call.
 *
 * What may surprise:
 * - openFid with O_CREAT doesn't check permissions.
 * - When syncFileAndConfirm confirms a file with several chunks, it syncs only the file's own id.
 * - Files that are to become chunks of another file (importFileChunks) have to be created with
 *   chunk size 0. Of other files only the first 64 KiB arrive, followed by zeros.
 * - Confirming a file that got its chunks this way doesn't write `lblocks`, `nblocks`, `mtime` and
 *   `size`.
 * - Reads and writes use only the first of several buffers.
 * - Reads of an object may miss what was written without `waitForFlush` and not yet synced, and
 *   tell no error.
 * - An account is created even if its properties can't be parsed.
 * - When creating an account or bucket fails halfway, what was made stays, and the next attempt
 *   with that name goes on from there.
 * - When removing a bucket fails halfway, the bucket is gone all the same. What is left stays in
 *   its place as _removed.ID, until an administrator deletes it.
 * - Buckets don't belong in users' directories: their tables are opened by path, and whoever may
 *   write on the way can lead it to another bucket.
 * - A renamed bucket's old name can lead other gateways to its rows for up to an hour, unless they
 *   call vdbTableExpire. So can the name of a bucket whose tables couldn't be removed.
 */
#ifndef VEXA_OBJECTSTORE_GATEWAY_H
#define VEXA_OBJECTSTORE_GATEWAY_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <sys/types.h>
#include <sys/uio.h>

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Values ---------------------------------------------------------------------------------- */

typedef struct Fid {
  uint32_t cid;   /* container */
  uint32_t cinum; /* inode in the container */
  uint32_t uniq;  /* tells the file from earlier ones with the same inode */
} Fid;

typedef struct Creds {
  uint32_t uid;
  int32_t numGroups; /* at most 16 */
  uint32_t gids[16];
} Creds;

typedef struct IpAddr {
  union {
    uint32_t ipv4;    /* 10.1.2.3 is 0x0A010203 */
    uint8_t ipv6[16]; /* in network order */
  } address;
  uint32_t family; /* AF_INET or AF_INET6; others are ignored */
  uint8_t flags;
} IpAddr;

/* `err` is 0 or an errno. */
typedef void CallbackFunc(void* cbarg, int err);
/* Has to copy the bytes: they last only until it returns. */
typedef void RespCopyCallbackFunc(int len, uint8_t* data, void* copyArg);
typedef RespCopyCallbackFunc JavaEnvAllocCallback;
/* Runs when a table handle has been destroyed. */
typedef void GniVdbDestroyDB(int32_t err, void* handle, void* extra);
/* Receives a request that a client sends to the gateway. Pass `ctx` to sendReply. */
typedef void RpcThrUpCallFunc(uint32_t moduleIdx, uint64_t binding, uint64_t ctx, int progId,
                              int procId, uint8_t* msg, int msgLen);

/* ---- Result areas, which belong to the gateway ------------------------------------------------
 */

/* `itype` has the type of the file in its upper 16 bits and the subtype in the lower ones. Times
   are milliseconds since 1970. */
typedef struct GniPathWalkResultWA {
  const char* trailpath; /* the part of the path that wasn't followed */
  Fid fid;
  uint32_t itype;
  uint64_t lblocks;
  uint64_t nblocks;
  uint64_t mtime;
  uint64_t fileSize;
} GniPathWalkResultWA;

typedef struct GniGetPathFromFidWA {
  const char* path; /* null after a failure */
} GniGetPathFromFidWA;

struct hb_cell_type; /* hbase.h */

typedef struct VdbResult {
  const uint8_t* key;
  size_t keyLen;
  struct hb_cell_type** cells;
  size_t cellCount;
} VdbResult;

typedef struct GniVdbResultsWA {
  VdbResult* results;
  int numResults;
  void* cbarg;
  uint64_t schemaVn; /* version of the table's schema */
} GniVdbResultsWA;

typedef struct GniMsiPutResultWA {
  void* cbarg;
  struct iovec version; /* id of the object's new version; may be empty */
  uint64_t schemaVn;
} GniMsiPutResultWA;

typedef struct GniAttrsWA {
  struct iovec data; /* a serialised ObjectStoreTableAttrs */
} GniAttrsWA;

/* ---- Files, accounts and buckets ---------------------------------------------------------------
 */

typedef struct GniFileClientCalls {
  CallbackFunc* cgoCallback; /* the gateway's; never called */
  int (*fsAsyncInit)(int numPoolThreads);
  void (*fileOpen)(uint64_t fs, const char* path, int flags, mode_t mode, uint64_t* fh,
                   CallbackFunc* cb, void* cbarg);
  void (*fileRead)(uint64_t fh, struct iovec* iov, int niov, off_t offset, ssize_t* bytesRead,
                   CallbackFunc* cb, void* cbarg);
  /* With `waitForFlush` the call completes when the servers have the data. Without it, the buffer
     has to be a page from getSharedMemPages. The library takes that page over and frees it, unless
     the call gives EINVAL. If the data can't be stored later, the next sync or the close tells. */
  void (*fileWrite)(uint64_t fh, struct iovec* iov, int niov, off_t offset, ssize_t* bytesWritten,
                    bool waitForFlush, CallbackFunc* cb, void* cbarg);
  void (*fileClose)(uint64_t fh, CallbackFunc* cb, void* cbarg);
  void (*getFS)(const char* clusterName, bool isZelk, uint64_t* fs, CallbackFunc* cb, void* cbarg);
  void (*createDanglingFid)(uint64_t fs, uint32_t cid, Fid* parent, int ftype, int fsubtype,
                            int compressType, int64_t chunkIdx, int64_t chunkSize, Fid* retFid,
                            uint64_t* retSnapId, CallbackFunc* cb, void* cbarg);
  void (*openFid)(uint64_t fs, Fid* fid, int flags, uint64_t* fh, Creds* creds, CallbackFunc* cb,
                  void* cbarg);
  /* If `fid` is null, `handle` is an open file, else a cluster's client. */
  void (*statFid)(uint64_t handle, Fid* fid, uint64_t* lblocks, uint64_t* nblocks, uint64_t* mtime,
                  uint64_t* size, CallbackFunc* cb, void* cbarg);
  void (*statFile)(uint64_t fs, const char* path, uint64_t* lblocks, uint64_t* nblocks,
                   uint64_t* mtime, uint64_t* size, uint32_t* itype, Fid* retFid, Creds* creds,
                   CallbackFunc* cb, void* cbarg);
  /* If `fid` is null, `handle` is an open file, else a cluster's client. */
  void (*syncFileAndConfirm)(uint64_t handle, Fid* fid, Fid* verifyParent, int64_t verifyBlocks,
                             uint64_t* lblocks, uint64_t* nblocks, uint64_t* mtime, uint64_t* size,
                             CallbackFunc* cb, void* cbarg);
  void (*getPathFromFid)(uint64_t fs, Fid* fid, GniGetPathFromFidWA* result, CallbackFunc* cb,
                         void* cbarg);
  void (*deleteFid)(uint64_t fs, Fid* fid, uint64_t minSnapId, CallbackFunc* cb, void* cbarg);
  /* The next four set `*errResp` before they return, to a string that explains a failure or is
     empty. It lasts until the completion returns. `*errResp` stays as it was only when the
     arguments are refused at once, with EINVAL. */
  void (*createBucket)(uint64_t fs, const char* parent, const char* bucketName,
                       const char* domainName, const char* accountName, uint32_t accountId,
                       bool worm, uint64_t ownerUid, bool* isStorageOptimizedEC, char** errResp,
                       CallbackFunc* cb, void* cbarg);
  void (*removeBucket)(uint64_t fs, const char* bucketName, const char* domainName, char** errResp,
                       CallbackFunc* cb, void* cbarg);
  void (*createAccount)(uint64_t fs, const char* domainName, const char* accountName,
                        const void* accountProps, int accountPropsLen, char** errResp,
                        CallbackFunc* cb, void* cbarg);
  void (*deleteAccount)(uint64_t fs, const char* domainName, const char* accountName,
                        char** errResp, CallbackFunc* cb, void* cbarg);
  /* Two calls for requests that the gateway encodes itself, and whose replies it decodes. A reply
     is copied once, even if the call fails with the status in it. `reqBuf` has to last until the
     completion. */
  void (*sendRequestToBrenn)(uint64_t fs, const Fid* fid, int rpcProg, int rpcProc,
                             const void* reqBuf, int reqLen, RespCopyCallbackFunc* respCopyCb,
                             void* copyArg, CallbackFunc* cb, void* cbarg);
  void (*sendRequestToLocalService)(uint64_t fs, uint16_t port, int rpcProg, int rpcProc,
                                    const void* reqBuf, int reqLen,
                                    RespCopyCallbackFunc* respCopyCb, void* copyArg,
                                    CallbackFunc* cb, void* cbarg);
  void (*pathWalk)(uint64_t fs, const char* path, int resolveLast, int isTable, int skipCache,
                   int abortAtS3Bucket, GniPathWalkResultWA* result, Creds* userCreds,
                   CallbackFunc* cb, void* cbarg);
  void (*adviseFid)(uint64_t fs, const Fid* fid, uint64_t offset, uint64_t lenToAdvise,
                    bool needsToBeCached, CallbackFunc* cb, void* cbarg);
  void (*importFileChunks)(uint64_t fh, Fid* fids, int numFids, uint64_t chunkSize,
                           CallbackFunc* cb, void* cbarg);
  void (*getInterfaces)(uint64_t fs, RespCopyCallbackFunc* respCopyCb, void* copyArg,
                        CallbackFunc* cb, void* cbarg);
  void (*getVipInterfaces)(uint64_t fs, RespCopyCallbackFunc* respCopyCb, void* copyArg,
                           CallbackFunc* cb, void* cbarg);
  void (*setRdmaTransport)(uint64_t fs, bool enableSupport);
  void (*invalClntCaches)(uint64_t fs, const char* name, int nameLen, const void* path, int pathLen,
                          const Fid* bucketFid, const Fid* parentFid);
  void (*fetchFids)(uint64_t fs, Fid* primaryFid, uint64_t chunkIdx, uint32_t maxFids, Fid* fids,
                    bool* eof, CallbackFunc* cb, void* cbarg);
} GniFileClientCalls;
extern GniFileClientCalls gniFileClientCalls;

/* ---- Tables ------------------------------------------------------------------------------------
 * The Send calls, vdbScannerNext and vdbGetObjStoreAttrs complete through `cgoCallback` of their
 * table, which the gateway sets before its first send.
 *
 * Sending hands a put, get or delete over to the library, even if it is refused; only scanners stay
 * the gateway's. Keys, names and values aren't copied: they have to last until the completion. */

typedef struct GniVdbCalls {
  CallbackFunc* cgoCallback;
  int32_t (*vdbConnectionCreate)(void* zkQuorum, void* zkRoot, uint64_t* conn, uint64_t* client);
  int32_t (*vdbConnectionDestroy)(void* conn);
  int32_t (*vdbAdminCreate)(uint64_t conn, uint64_t* admin);
  int32_t (*vdbAdminDestroy)(void* admin, GniVdbDestroyDB* cb, void* extra);
  int32_t (*vdbClientCreate)(uint64_t conn, uint64_t* client);
  int32_t (*vdbClientDestroy)(void* client, GniVdbDestroyDB* cb, void* extra);

  int32_t (*vdbColdescCreate)(const struct iovec* family, uint64_t* coldesc);
  int32_t (*vdbColdescDestroy)(void* coldesc);
  int32_t (*vdbColdescSetMaxVersions)(void* coldesc, int32_t maxVersions);
  int32_t (*vdbColdescSetMinVersions)(void* coldesc, int32_t minVersions);
  int32_t (*vdbColdescSetTTL)(void* coldesc, int32_t ttl);
  int32_t (*vdbColdescSetInMemory)(void* coldesc, int32_t inMemory);

  int32_t (*vdbTableCreate)(uint64_t admin, const struct iovec* nameSpace,
                            const struct iovec* tableName, uint64_t* coldescs, int numColdesc);
  int32_t (*vdbTableExists)(uint64_t admin, const struct iovec* nameSpace,
                            const struct iovec* tableName);
  int32_t (*vdbTableDelete)(uint64_t admin, const struct iovec* nameSpace,
                            const struct iovec* tableName);
  int32_t (*vdbTableExpire)(uint64_t admin, const struct iovec* nameSpace,
                            const struct iovec* tableName);
  /* Whether the table is a list of objects: 0 for "yes", -10001 for "no". */
  int32_t (*vdbTableIsOLT)(uint64_t admin, const struct iovec* nameSpace,
                           const struct iovec* tableName);
  int32_t (*vdbTableAddColumnFamily)(uint64_t admin, const struct iovec* nameSpace,
                                     const struct iovec* tableName, uint64_t coldesc);
  int32_t (*vdbTableModifyColumnFamily)(uint64_t admin, const struct iovec* nameSpace,
                                        const struct iovec* tableName, uint64_t coldesc);

  int32_t (*vdbPutCreate)(const struct iovec* rowKey, uint64_t* put);
  int32_t (*vdbPutDestroy)(void* put);
  int32_t (*vdbPutSetTableName)(uint64_t put, const struct iovec* tableName);
  int32_t (*vdbPutSetDurability)(void* put, bool durable);
  int32_t (*vdbPutSetBufferable)(void* put, bool bufferable);
  int32_t (*vdbPutAddColumn)(uint64_t put, const struct iovec* family,
                             const struct iovec* qualifier, const struct iovec* value);
  int32_t (*vdbPutAddTsColumn)(uint64_t put, const struct iovec* family,
                               const struct iovec* qualifier, const struct iovec* value,
                               int64_t ts);
  int32_t (*vdbPutAddDeleteColumn)(uint64_t put, const struct iovec* family,
                                   const struct iovec* qualifier);
  int32_t (*vdbPutSend)(uint64_t client, uint64_t put, void* cbarg, GniVdbResultsWA* wa);

  int32_t (*vdbGetCreate)(const struct iovec* rowKey, uint64_t* get);
  int32_t (*vdbGetDestroy)(void* get);
  int32_t (*vdbGetSetTableName)(uint64_t get, const struct iovec* tableName);
  int32_t (*vdbGetSetFilter)(uint64_t get, const struct iovec* filter);
  int32_t (*vdbGetSetNumVersions)(void* get, int numVersions);
  int32_t (*vdbGetSetTimeStamp)(void* get, int64_t ts);
  int32_t (*vdbGetSetTimeRange)(void* get, int64_t min, int64_t max);
  int32_t (*vdbGetAddColumn)(uint64_t get, const struct iovec* family,
                             const struct iovec* qualifier);
  int32_t (*vdbGetSend)(uint64_t client, uint64_t get, void* cbarg, GniVdbResultsWA* wa);

  int32_t (*vdbMultiGetCreate)(const struct iovec** rowKeys, int nkeys, uint64_t* multiget);
  int32_t (*vdbMultiGetDestroy)(void* multiget);
  int32_t (*vdbMultiGetSetTableName)(uint64_t multiget, const struct iovec* tableName);
  int32_t (*vdbMultiGetSetFilter)(uint64_t multiget, uint32_t index, const struct iovec* filter);
  int32_t (*vdbMultiGetSetNumVersions)(void* multiget, uint32_t index, int numVersions);
  int32_t (*vdbMultiGetSetTimeStamp)(void* multiget, uint32_t index, int64_t ts);
  int32_t (*vdbMultiGetSetTimeRange)(void* multiget, uint32_t index, int64_t min, int64_t max);
  int32_t (*vdbMultiGetAddColumn)(uint64_t multiget, uint32_t index, const struct iovec* family,
                                  const struct iovec* qualifier);
  int32_t (*vdbMultiGetSend)(uint64_t client, uint64_t multiget, void* cbarg, GniVdbResultsWA* wa);

  int32_t (*vdbScannerCreate)(uint64_t client, uint64_t* scanner);
  int32_t (*vdbScannerDestroy)(void* scanner, GniVdbDestroyDB* cb, void* extra);
  int32_t (*vdbScannerSetTable)(uint64_t scanner, const struct iovec* tableName);
  int32_t (*vdbScannerSetMaxRows)(void* scanner, uint32_t maxRows);
  int32_t (*vdbScannerSetNumVersions)(void* scanner, uint32_t numVersions);
  int32_t (*vdbScannerSetTimeStamp)(void* scanner, int64_t ts);
  int32_t (*vdbScannerSetTimeRange)(void* scanner, int64_t min, int64_t max);
  int32_t (*vdbScannerAddFilter)(uint64_t scanner, const struct iovec* filter);
  int32_t (*vdbScannerAddColumn)(uint64_t scanner, const struct iovec* family,
                                 const struct iovec* qualifier);
  int32_t (*vdbScannerSetStartRowKey)(uint64_t scanner, const struct iovec* rowKey);
  int32_t (*vdbScannerSetEndRowKey)(uint64_t scanner, const struct iovec* rowKey);
  int32_t (*vdbScannerSetNextRowKey)(uint64_t scanner, const struct iovec* rowKey);
  int32_t (*vdbScannerNext)(uint64_t scanner, void* cbarg, GniVdbResultsWA* wa);

  int32_t (*vdbDeleteCreate)(const struct iovec* rowKey, uint64_t* del);
  int32_t (*vdbDeleteDestroy)(void* del);
  int32_t (*vdbDeleteSetTable)(uint64_t del, const struct iovec* tableName);
  int32_t (*vdbDeleteAddColumn)(uint64_t del, const struct iovec* family,
                                const struct iovec* qualifier, int64_t ts);
  int32_t (*vdbDeleteSetMinSnapId)(void* del, uint64_t minSnapId);
  int32_t (*vdbDeleteSend)(uint64_t client, uint64_t del, void* cbarg, GniVdbResultsWA* wa);

  int32_t (*vdbUpdateObjStoreAttrs)(uint64_t client, const Fid* fid, const void* attrBytes,
                                    int attrByteSize);
  int32_t (*vdbGetObjStoreAttrs)(uint64_t client, const Fid* fid, void* cbarg, GniAttrsWA* wa,
                                 int forceRefresh);
  int32_t (*vdbUpdateBucketVn)(uint64_t client, const Fid* fid, const void* vnInfoBytes,
                               int vnInfoLen, const void* verifyVnInfoBytes, int verifyVnInfoLen);
} GniVdbCalls;
extern GniVdbCalls gniVdbCalls;

/* Rows that describe objects. Columns with a meaning for the object store, such as "size" or
 * "inProgress", tell the server what to do with the object; a deletion takes values only for these.
 *
 * The server may refuse a row with error numbers of its own:
 * - 33001: there is no such row
 * - 33002: it is marked for purge
 * - 33003: that has been done already
 * - 33004: not permitted
 * - 33005: access denied
 * - 33006: others have changed the tags; read them, and try again
 * - 33007: others have changed the bucket's settings
 * - 33008: no valid version id
 * - 33009: something is missing */
typedef struct GniVdbMsiCalls {
  CallbackFunc* cgoCallback;
  void (*vdbMsiSetProcAsZelk)(void); /* before the first put or delete */
  int32_t (*vdbMsiTableSetAsOLT)(uint64_t admin, const struct iovec* nameSpace,
                                 const struct iovec* tableName);
  int32_t (*vdbMsiPutCreate)(const struct iovec* rowKey, uint64_t* put);
  int32_t (*vdbMsiPutSetGenVersionId)(void* put, bool generate);
  int32_t (*vdbMsiPutSetMinSnapId)(void* put, uint64_t minSnapId);
  /* Here `wa` comes before `cbarg`. */
  int32_t (*vdbMsiPutSend)(uint64_t client, uint64_t put, GniMsiPutResultWA* wa, void* cbarg);
  int32_t (*vdbMsiDeleteCreate)(const struct iovec* rowKey, uint64_t* del);
} GniVdbMsiCalls;
extern GniVdbMsiCalls gniVdbMsiCalls;

/* ---- The gateway's own requests ----------------------------------------------------------------
 */

typedef struct GniRpcCalls {
  int (*initSecurity)(bool server); /* once, before any other request of the gateway */
  int (*initRpcServer)(void* processNm, uint32_t processNmLen, uint32_t port, uint32_t numThreads,
                       int* progIds, uint32_t numProgIds, uint32_t moduleIdx, bool isClient,
                       RpcThrUpCallFunc* fn);
  uint64_t (*getBinding)(void* hName, uint32_t hNameLen, IpAddr* ips, uint32_t numIps,
                         uint32_t port, uint32_t srcPort, bool isSecure, uint32_t moduleIdx,
                         uint32_t flags, uint64_t peerId);
  int (*sendRequest)(uint64_t binding, int progId, int procId, bool encryptProtobuf,
                     bool hasRdmaPayload, struct iovec* iov, JavaEnvAllocCallback* crf,
                     void* cbarg1, CallbackFunc* cb, void* cbarg2);
  int (*sendReply)(uint64_t binding, uint64_t ctx, struct iovec* ciovec, CallbackFunc* cb,
                   void* cbarg);
} GniRpcCalls;
extern GniRpcCalls gniRpcCalls;

typedef struct GniProxyCalls {
  CallbackFunc* cgoCallback; /* the gateway's; never called */
  void (*containerAssign)(uint64_t fs, uint32_t volId, bool fetchMetaContainers, IpAddr* clientIp,
                          uint32_t port, uint8_t** respPtr, int* respLen, CallbackFunc* cb,
                          void* cbarg);
  /* The error is 0 as soon as a ZUVE has answered; the request's own status is in the reply. */
  void (*sendRequestToZuve)(uint64_t fs, int rpcProg, int rpcProc, const void* reqBuf, int reqLen,
                            RespCopyCallbackFunc* respCopyCb, void* copyArg, CallbackFunc* cb,
                            void* cbarg);
} GniProxyCalls;
extern GniProxyCalls gniProxyCalls;

typedef struct GniShmemCalls {
  void (*getSharedMemPages)(int numReqBuffers, uint64_t* buffers, int* numRespBuffers,
                            CallbackFunc* cb, void* cbarg);
  void (*freeSharedMemPages)(int numBuffers, uint64_t* buffers);
  void (*getSharedMemInfo)(uint64_t* base, uint64_t* size);
} GniShmemCalls;
extern GniShmemCalls gniSharedMemoryCalls;

typedef struct GniZELKStatsCalls {
  void (*initZELKStats)(uint64_t* gniZELKStats); /* address of the gateway's statistics */
} GniZELKStatsCalls;
extern GniZELKStatsCalls gniZELKStatsCalls;

#ifdef __cplusplus
}
#endif

#endif
