// Connections of the C table API.

#include <unistd.h>

#include <cerrno>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/libhbase/handles.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/client/fileclient/cc/users/user_info.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::db {

using namespace vexa::fs;

// Makes and ends connections, and holds the argument checks and the switch of user that the other
// handles share. Connect joins the cluster, looks up the user if one is named and starts the
// thread pool; the caller gets a handle after all of that has succeeded. The handle is a
// heap-allocated ConnectionRef, which clients and admins copy, so the connection lives until the
// last of them is gone. FirstFault reports the first true entry, but the whole list is evaluated
// before the call, so no entry may rely on an earlier one.
int FirstFault(std::initializer_list<Fault> faults) {
  for (const Fault& fault : faults) {
    if (!fault.isFault) continue;
    TRACE(LibHdfsApi, ERROR, "%s", fault.text);
    return EINVAL;
  }
  return 0;
}

// The fork check comes first: a forked copy gets ESTALE, with or without a callback.
int FaultOfRequest(bool hasCallback) {
  return IsForkedCopy() ? ESTALE : FirstFault({{!hasCallback, "callback is NULL"}});
}

// The result is negated to get a positive errno, so -13 becomes 13. The user info is null for a
// connection that was made without a user name.
AsUserOf::AsUserOf(const VexaDBConnectionHandle& connection, VexClient* client)
    : scope_(ThreadUser()), err_(-apiCommonSetThreadUser(client, connection.vexaUserInfo.get())) {
  if (err_) {
    TRACE(LibHdfsApi, ERROR, "Error setting the thread user: %s(%d)", STRERROR(err_), err_);
  }
}

void TraceSecondDestroy() {
  TRACE(LibHdfsApi, WARN, "An asynchronous disconnect operation is already in progress.");
}

static int FindUser(VexClient* client, const char* name, std::unique_ptr<VexaCUserInfo>* user) {
  // This is a warning and no error; the lookup goes on and the connection is made.
  if (ServesOthersAsItself(*client)) {
    TRACE(LibHdfsApi, WARN,
          "Impersonation is disabled; all attempts at impersonation will use the process user");
  }
  uint32_t uid;
  if (const int err = GetUid(name, &uid)) {
    TRACE(LibHdfsApi, ERROR, "Unable to get user id for the user %s", name);
    return err;
  }
  // The flag tells whether the user is another than the process's own: with process uid 1000 it is
  // true for uid 1001 and false for 1000.
  auto found = std::make_unique<VexaCUserInfo>(name, uid != getuid());
  if (const int err = apiCommonGetUserInfo(client, found.get())) {
    TRACE(LibHdfsApi, ERROR, "Unable to get user info for user %s", name);
    return err;
  }
  *user = std::move(found);
  return 0;
}

}  // namespace vexa::db

using namespace vexa::db;
using namespace vexa::fs;

static int Connect(const char* hosts, const char* user, hb_connection_t* conn_ptr) {
  // From here on a failure leaves null in the caller's handle, not an old value.
  if (const int err = FirstFault({{!conn_ptr, "connection handle pointer is NULL"}})) return err;
  *conn_ptr = nullptr;
  int err = FaultOfRequest();
  if (err) return err;
  // The deleter also runs for a null pointer, as shared_ptr calls a custom one in that case too,
  // hence its check. Through it the early returns below release the client.
  const std::shared_ptr<VexClient> client(connectVexaDBCluster(hosts ? hosts : "default", &err),
                                          [](VexClient* c) {
                                            if (c) ReleaseClient(c);
                                          });
  if (!client) {
    TRACE(LibHdfsApi, ERROR, "Failed to connect to VexaDB");
    TellNoConnection(hosts, err);
    return 1;
  }
  std::unique_ptr<VexaCUserInfo> info;
  if (user && (err = FindUser(client.get(), user, &info))) return err;
  if ((err = VexaThreadPool::Init())) {
    TRACE(LibHdfsApi, ERROR, "Unable to initialize the Vexa Thread Pool: %s(%d)", STRERROR(err),
          err);
    return err;
  }
  *conn_ptr = new ConnectionRef(std::make_shared<VexaDBConnectionHandle>(client, std::move(info)));
  return 0;
}

int32_t vexa::db::vdb_connection_create(const char* hosts, const char*, hb_connection_t* conn_ptr,
                                        const char* user) {
  const CallTrace call(TraceModule::LibHdfsApi, hosts);
  return Result(Connect(hosts, user, conn_ptr));
}

// The number is the address of a client that the connection owns. No reference is added, so it
// must not be used longer than the connection lives.
uint64_t vexa::db::vdb_connection_get_client(hb_connection_t connection) {
  if (const int err = FirstFault({{!connection, "connection handle is NULL"}})) return err;
  return reinterpret_cast<uint64_t>((*static_cast<ConnectionRef*>(connection))->vexClient.get());
}

int32_t vexa::db::vdb_connection_destroy(hb_connection_t connection) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (const int err = FirstFault({{!connection, "connection handle is NULL"}})) return err;
  if (const int err = FaultOfRequest()) return err;
  // Frees the caller's reference on return. Clients and admins that are left cause warnings but do
  // not stop the shutdown.
  const std::unique_ptr<ConnectionRef> handle(static_cast<ConnectionRef*>(connection));
  VexaDBConnectionHandle& conn = **handle;
  if (const int clients = conn.numClients) {
    TRACE(LibHdfsApi, WARN, "There are still %d outstanding clients for this connection", clients);
  }
  if (const int admins = conn.numAdmins) {
    TRACE(LibHdfsApi, WARN, "There are still %d outstanding admins for this connection", admins);
  }
  conn.tables.shutdown();
  WriteTraces();
  return 0;
}

int32_t hb_connection_create(const char* zk_quorum, const char* zk_root,
                             hb_connection_t* connection_ptr) {
  return vdb_connection_create(zk_quorum, zk_root, connection_ptr, nullptr);
}
// Here the user comes before the result pointer, the other way round than in
// vdb_connection_create.
int32_t hb_connection_create_as_user(const char* zk_quorum, const char* zk_root, const char* user,
                                     hb_connection_t* connection_ptr) {
  return vdb_connection_create(zk_quorum, zk_root, connection_ptr, user);
}
VEXA_PUBLIC(connection_destroy)
