#include "fs/client/fileclient/cc/objectstore/gateway.h"

#include "fs/client/fileclient/cc/objectstore/fid_queries.h"
#include "fs/client/fileclient/cc/objectstore/host.h"
#include "fs/client/fileclient/cc/objectstore/host_admin.h"
#include "fs/client/fileclient/cc/objectstore/host_files.h"
#include "fs/client/fileclient/cc/objectstore/host_rpc.h"
#include "fs/client/fileclient/cc/objectstore/host_sync.h"
#include "fs/client/fileclient/cc/objectstore/passthrough.h"

using namespace vexa::fs;

GniFileClientCalls gniFileClientCalls = {
    .cgoCallback = nullptr,
    .fsAsyncInit = &fsAsyncInit,
    .fileOpen = &OpenFile,
    .fileRead = &ReadFile,
    .fileWrite = &WriteFile,
    .fileClose = &CloseFile,
    .getFS = &GetFileSystem,
    .createDanglingFid = &CreateDanglingFid,
    .openFid = &OpenHostFid,
    .statFid = &FidStat,
    .statFile = &FileStat,
    .syncFileAndConfirm = &SyncHostFile,
    .getPathFromFid = &GetHostPathFromFid,
    .deleteFid = &DeleteDanglingFid,
    .createBucket = &CreateS3Bucket,
    .removeBucket = &RemoveS3Bucket,
    .createAccount = &CreateS3Account,
    .deleteAccount = &DeleteS3Account,
    .sendRequestToBrenn = &SendRequestToBrenn,
    .sendRequestToLocalService = &SendRequestToLocalService,
    .pathWalk = &WalkHostPath,
    .adviseFid = &AdviseFid,
    .importFileChunks = &ImportFileChunks,
    .getInterfaces = &GetHostInterfaces,
    .getVipInterfaces = &GetHostVipInterfaces,
    .setRdmaTransport = &SetRdmaTransport,
    .invalClntCaches = &InvalClntCaches,
    .fetchFids = &FetchFids,
};

GniRpcCalls gniRpcCalls = {
    .initSecurity = &InitSecurity,
    .initRpcServer = &InitRpcServer,
    .getBinding = &GetBinding,
    .sendRequest = &SendRequest,
    .sendReply = &SendReply,
};

GniProxyCalls gniProxyCalls = {
    .cgoCallback = nullptr,
    .containerAssign = &ContainerAssign,
    .sendRequestToZuve = &SendRequestToZuve,
};

GniShmemCalls gniSharedMemoryCalls = {
    .getSharedMemPages = &GetSharedMemPages,
    .freeSharedMemPages = &FreeSharedMemPages,
    .getSharedMemInfo = &GetSharedMemInfo,
};

GniZELKStatsCalls gniZELKStatsCalls = {.initZELKStats = &InitZELKStats};
