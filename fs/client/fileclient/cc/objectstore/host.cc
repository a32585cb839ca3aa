#include "fs/client/fileclient/cc/objectstore/host.h"

#include <strings.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <iterator>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/node/mem_guard.h"
#include "fs/client/fileclient/cc/tiers/cloudsdk.h"
#include "fs/rpc/dispatch.h"

namespace vexa::fs {

std::string TextOf(const void* bytes, int64_t length) {
  if (!bytes || length <= 0) return {};
  const auto* const text = static_cast<const char*>(bytes);
  return {text, strnlen(text, static_cast<size_t>(length))};
}

bool UserOf(const Creds* creds, IdentityRef* user) {
  if (!creds) return true;
  if (creds->numGroups > static_cast<int>(std::size(creds->gids))) return false;
  auto who = std::make_shared<Identity>();
  who->uid = creds->uid;
  if (creds->numGroups > 0) {
    who->gids.assign(creds->gids, creds->gids + creds->numGroups);
    who->egid = creds->gids[0];
  } else {
    who->hasNoGroups = true;
  }
  *user = std::move(who);
  return true;
}

VexClient* GetClientFromPath(const char* uri, std::string* rest, int* err) {
  *err = EINVAL;
  if (!uri || *uri != '/') return nullptr;
  VexClient* const client = connectPath(uri, err, ConnectArgs::OfZelk());
  if (client) *rest = PathIn(*client, uri);
  return client;
}

namespace {

// Checks once a minute whether the process uses too much memory.
struct ZelkTimerWA {
  static constexpr uint64_t kPeriodMs = 60'000;

  GlobalDispatchWA link;
  std::atomic<VexClient*> client{nullptr};  // the newest client, whose limits apply

  static void Run(void* arg, int) {
    auto* const self = static_cast<ZelkTimerWA*>(arg);
    self->client.load()->memGuard().EnforceLimits();
    GlobalDispatch::AddTimed(kPeriodMs, &Run, self, 0, &self->link);
  }
};

void BecomeZelk(VexClient* client) {
  static ZelkTimerWA& timer = *new ZelkTimerWA;
  timer.client = client;
  if (g_isZelk.exchange(true)) return;
  if (clientInitParams->zelkDirectTieredDataRead) InitForVcdReads();
  GlobalDispatch::ExecuteAt(GlobalDispatch::CpuQ_IOMgr, &ZelkTimerWA::Run, &timer, 0, &timer.link);
}

int Connect(const std::string& cluster, bool isZelk, uint64_t* fs) {
  const ConnectArgs args = isZelk ? ConnectArgs::OfZelk() : ConnectArgs();
  const bool isDefault = cluster.empty() || strcasecmp(cluster.c_str(), "default") == 0;
  int err = 0;
  VexClient* const client =
      isDefault ? connectPath("/", &err, args) : connectCluster(cluster.c_str(), args, &err);
  if (!client) return err;
  if ((err = VexaThreadPool::Init())) {
    ReleaseClient(client);
    return err;
  }
  if (isZelk) BecomeZelk(client);
  *fs = HandleOf(client);
  return 0;
}

}  // namespace

// Nothing to do: threads for work that has to wait start when they are needed.
int fsAsyncInit(int) { return 0; }

void GetFileSystem(const char* clusterName, bool isZelk, uint64_t* fs, CallbackFunc* cb,
                   void* cbarg) {
  AsyncTaskExecutor::Run([cluster = std::string(clusterName ? clusterName : ""), isZelk,
                          fs] { return Connect(cluster, isZelk, fs); },
                         cb, cbarg);
}

}  // namespace vexa::fs
