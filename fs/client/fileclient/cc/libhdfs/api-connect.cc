// Connections of the C file API, and settings of the process.

#include <pthread.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <new>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/client/fileclient/cc/users/user_info.h"
#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/common/tracepoint.h"
#include "fs/common/workerpool.h"
#include "fs/proto/security.pb.h"

// Opens and closes the handles of the C API and keeps a few settings for the whole process. The
// connect functions and the builder end in GetFileSystem, which gets a client for the cluster and
// has GetFSFromClient wrap it in a handle, with the user that FindUser determined. Later calls
// fetch the client through GetVexClntFromFS, which also makes the handle's user the user of the
// calling thread. hdfsDisconnect gives the client back and deletes the handle, which must not be
// used afterwards.
struct hdfsBuilder {
  bool forceNewInstance = false;
  const char* nn = nullptr;
  tPort port = 0;
};

namespace vexa::fs {

// Stands for "no uid was asked for", so it can't be requested as a real uid.
constexpr auto kNoUid = static_cast<uid_t>(-1);

// Returns -1 even for an error of 0. Callers that need another result use the comma operator after
// it.
int Fail(int err) {
  errno = err;
  CallTrace::Failed(err);
  return -1;
}

int Refuse(const char* why) {
  TRACE(LibHdfsApi, ERROR, "%s", why);
  return Fail(EINVAL);
}

// ---- The user of a handle

static int FindUser(VexClient& client, const char* name, uid_t uid, IdentityRef* user) {
  // No particular user was asked for, so the handle's user stays empty.
  if (!name && uid == kNoUid) return 0;
  const ClientIdentityRef self = client.identity();
  // Without impersonation, only the process's own user or one it may serve is accepted outright.
  // With it, these checks are skipped and the user is resolved below.
  if (!self->impersonationEnabled) {
    const bool isOwn = name ? self->user->userName == name : self->user->uid == uid;
    if (isOwn) {
      // The ticket may be that of a user whom the process serves.
      if (client.securityEnabled()) *user = ServedAsOwn(*self->user);
      return 0;
    }
    if (ServesOthersAsItself(client)) {
      *user = ServedAsOwn();
      return 0;
    }
    // Without security, the process may act for others unless the machine's settings forbid it.
    if (client.securityEnabled() || self->performImpersonationCheck) return EACCES;
  }
  if (name) {
    // The user may be given by name or by uid, but not by both.
    if (uid != kNoUid) return EINVAL;
    CredentialsMsg creds;
    if (const int err = client.AddCredentials(&creds, {.username = name})) return err;
    *user = MakeIdentity(creds);
    return 0;
  }
  auto found = std::make_shared<Identity>();
  if (!client.resolveUserAtZUVE()) {
    // A bare uid can be resolved on this machine only without security; with security it needs the
    // ZUVE, and EINVAL is returned here.
    if (client.securityEnabled() || GetGidsForUser(nullptr, uid, found.get()) != 0) return EINVAL;
    *user = std::move(found);
    return 0;
  }
  UserInfo info;
  if (const int err = GetUserInfoFromZUVE(client, nullptr, uid, &found->uid, &info)) return err;
  found->gids = std::move(info.gids);
  found->encryptedImpersonationMsg = std::move(info.encryptedImpersonationMsg);
  *user = std::move(found);
  return 0;
}

// On failure the handle is freed but the client isn't released: that remains the job of whoever
// passed it in, as GetFileSystem does.
hdfsFS GetFSFromClient(VexClient* client, const char* user, uid_t uid) {
  auto fs = std::make_unique<hdfs_internal>();
  fs->clnt = client;
  if (const int err = FindUser(*client, user, uid, &fs->user)) {
    TRACE(LibHdfsApi, ERROR, "Unable to add creds of user %s / uid %d, to the client",
          user ? user : "[]", static_cast<int>(uid));
    return Fail(err), nullptr;
  }
  // From here the caller owns the handle, until hdfsDisconnect deletes it.
  return fs.release();
}

// The type matters twice later: GetVexClntFromFS leaves the thread's user alone for FUSE, and
// hdfsDisconnect releases the client differently.
void SetFSHandleType(hdfsFS fs, hdfsHandleType type) {
  if (fs) fs->type = type;
}

// Checks the handle without touching the thread's user, unlike GetVexClntFromFS. A handle taken
// along into a forked process is refused with ESTALE.
int GetVexClntFromFs(hdfsFS fs, VexClient** client) {
  if (!fs) return Refuse("NULL fs");
  if (IsForkedCopy()) return Fail(ESTALE);
  *client = fs->clnt;
  return 0;
}

VexClient* GetVexClntFromFS(hdfsFS fs) {
  pthread_testcancel();  // threads can be cancelled here, but not later on
  VexClient* client;
  if (GetVexClntFromFs(fs, &client) != 0) return nullptr;
  // The user is set per thread, so a call has to fetch its client on the thread that does the
  // work. A thread that serves a mount keeps the user it already has.
  if (fs->type != FUSE) SetThreadUser(fs->user);
  return client;
}

static hdfsFS GetFileSystem(const char* host, tPort port, const char* user, uid_t uid,
                            bool newInstance, const char* caller = __builtin_FUNCTION()) {
  const CallTrace call(TraceModule::LibHdfsApi, host, caller);
  if (IsForkedCopy()) return Fail(ESTALE), nullptr;
  int err = 0;
  VexClient* const client = connectCluster(host, port, {.newInstance = newInstance}, &err);
  if (!client) {
    TRACE(LibHdfsApi, ERROR, "Could not connect to the cluster with host %s, port %d",
          host ? host : "(nil)", port);
    WriteTraces();
    TellNoConnection(host, err);
    return Fail(err), nullptr;
  }
  const hdfsFS fs = GetFSFromClient(client, user, uid);
  // The client was obtained above and no handle holds it, so it is released here. errno is saved
  // around that because releasing could overwrite the reason for the failure.
  if (!fs) {
    err = errno;
    ReleaseClient(client, newInstance ? WhenUnused::kPurge : WhenUnused::kKeep);
    errno = err;
  }
  return fs;
}

}  // namespace vexa::fs

using namespace vexa::fs;

// ---- Connecting ------------------------------------------------------------------------------

hdfsFS hdfsConnect(const char* host, tPort port) {
  return GetFileSystem(host, port, nullptr, kNoUid, false);
}

hdfsFS hdfsConnectAsUser(const char* host, tPort port, const char* user) {
  return GetFileSystem(host, port, user, kNoUid, false);
}

hdfsFS hdfsConnectAsUid(const char* host, tPort port, uid_t uid) {
  return GetFileSystem(host, port, nullptr, uid, false);
}

hdfsFS hdfsConnectNewInstance(const char* host, tPort port) {
  return GetFileSystem(host, port, nullptr, kNoUid, true);
}

hdfsFS hdfsConnectAsUserNewInstance(const char* host, tPort port, const char* user) {
  return GetFileSystem(host, port, user, kNoUid, true);
}

// Waits for the mount's calls first.
static void ReleaseHandle(hdfsFS fs) {
  while (fs->callsUnderWay > 0) clk::SleepMs(1);
  // A mount ends its client, and this removes the files that were deleted while they were open.
  ReleaseClient(fs->clnt, fs->type == FUSE ? WhenUnused::kPurge : WhenUnused::kKeep);
  delete fs;
}

int hdfsDisconnect(hdfsFS fs) {
  const CallTrace call(TraceModule::LibHdfsApi);
  VexClient* client;
  // In a forked process this returns before anything is released, so the handle stays allocated
  // there.
  if (GetVexClntFromFs(fs, &client) != 0) return -1;
  // Makes later calls look ids up afresh instead of relying on what was cached during this
  // connection.
  client->uidCache().LookUpAgain();
  apiCommonClearIdTables();
  if (fs->type == FUSE && !AsyncTaskExecutor::MayBlockHere()) {
    // A callback: others may have to run on this thread, or answers to arrive on it.
    WorkerPool::Run([fs] { ReleaseHandle(fs); });
  } else {
    ReleaseHandle(fs);
  }
  return 0;
}

hdfsBuilder* hdfsNewBuilder() {
  // Reports lack of memory through errno and a null pointer, since an exception must not reach C
  // callers.
  auto* const builder = new (std::nothrow) hdfsBuilder;
  if (!builder) errno = ENOMEM;
  return builder;
}

void hdfsBuilderSetForceNewInstance(hdfsBuilder* bld) {
  if (bld) bld->forceNewInstance = true;
}

// Only the pointer is kept, so the string has to live until hdfsBuilderConnect has used it.
void hdfsBuilderSetNameNode(hdfsBuilder* bld, const char* nn) {
  if (bld) bld->nn = nn;
}

void hdfsBuilderSetNameNodePort(hdfsBuilder* bld, tPort port) {
  if (bld) bld->port = port;
}

// Has no effect: hdfsBuilderConnect passes no user on, so such a connection runs as the process's
// own.
void hdfsBuilderSetUserName(hdfsBuilder*, const char*) {}

void hdfsBuilderSetKerbTicketCachePath(hdfsBuilder*, const char*) {}

int hdfsBuilderConfSetStr(hdfsBuilder*, const char*, const char*) { return 0; }

// Leaves the builder as it is, so it can be used for further connections and has to be freed with
// hdfsFreeBuilder.
hdfsFS hdfsBuilderConnect(hdfsBuilder* bld) {
  if (!bld) return Refuse("NULL builder"), nullptr;
  return GetFileSystem(bld->nn, bld->port, nullptr, kNoUid, bld->forceNewInstance);
}

void hdfsFreeBuilder(hdfsBuilder* bld) { delete bld; }

// ---- Settings of the process -----------------------------------------------------------------

int hdfsSetTicketAndKeyFile(const char* fname) {
  // A null name returns EINVAL directly, without setting errno.
  return fname ? Security::GetSecurityInstance()->SetTicketAndKeyFile(fname) : EINVAL;
}

int hdfsSetRpcTimeout(int seconds) {
  const int result = SetRpcTimeoutSec(seconds);
  // This also counts if the library starts later.
  if (result == 0) SetDBClientOptions(0, 0, seconds, nullptr, nullptr);
  return result;
}

// Zero and negative counts give -1 with EINVAL and leave the current setting alone.
int hdfsSetThreads(int threads) {
  if (threads <= 0) {
    fprintf(stderr, "number of threads should be greater than 0 \n");
    return Fail(EINVAL);
  }
  return setWriterThreads(threads);
}
