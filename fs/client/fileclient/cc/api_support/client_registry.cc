/*
 * Shares clients among callers that name the same cluster and keeps count of their users. Acquire
 * finds a client or makes one outside the lock, while others who want it wait for the result.
 * Release gives it back, and either removes it or leaves it idle for DestroyUnused, which the
 * cleaner thread calls from time to time. One mutex guards the entries and their counts; a
 * condition variable tells of finished attempts and of visitors who leave.
 */
#include <algorithm>
#include <utility>

#include "baseutils/src/cc/unix_users.h"
#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/servers/zuve_client.h"
#include "fs/common/clock.h"
#include "fs/common/clusterconf.h"
#include "fs/common/thread.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// Idle times, 30 and 60 minutes, after which DestroyUnused first makes a client soft and then
// destroys it.
constexpr int64_t kSoftMountAfterMs = 30 * 60'000;
constexpr int64_t kDestroyAfterMs = 60 * 60'000;

struct ClientRegistry::Entry {
  // An attempt to make a client. Those who wait for it keep it, to take its error.
  struct Attempt {
    // A copy, since waiters compare it with their own options after the call that made the attempt
    // may have returned.
    const VexClient::Options options;
    int err = 0;
    bool wasSoft = false;

    // Whether it has failed, and this thread's own attempt would have, too.
    bool StandsFor(const VexClient::Options& other) const {
      const auto sameIp = [](const IpAddr& a, const IpAddr& b) { return a.Equals(b); };
      const auto sameServer = [&](const ZuveAddress& a, const ZuveAddress& b) {
        return a.port == b.port && std::ranges::equal(a.ips, b.ips, sameIp);
      };
      // No error means that the attempt still runs or has succeeded. A failure under SoftTries
      // counts only for threads that have it on too, as others might have tried longer. The
      // servers must match in their order as well.
      return err && (!wasSoft || SoftTries::AreOn()) && options.tokenPath == other.tokenPath &&
             options.rootCidServer == other.rootCidServer &&
             std::ranges::equal(options.zuves, other.zuves, sameServer);
    }
  };

  uint64_t number = 0;
  std::string cluster;
  bool isKvStoreClient = false;
  bool shared = true;                 // not a client of one caller only
  std::unique_ptr<VexClient> client;  // null while it is being made
  std::shared_ptr<Attempt> attempt;
  int numConnected = 0;
  int visitors = 0;  // calls of WithAnyClient
  int64_t idleSinceMs = 0;

  void AddUser() {
    if (numConnected++ == 0) client->mountMode().MakeHard();  // see DestroyUnused
  }
};

ClientRegistry& ClientRegistry::Get() {
  // Never deleted, so the cleaner thread and calls during exit still find it.
  static ClientRegistry& registry = *new ClientRegistry;
  return registry;
}

VexClient* ClientRegistry::Acquire(const VexClient::Options& options, bool newInstance, int* err) {
  *err = 0;
  MutexLock lock(mtx_);
  for (;;) {
    const auto it = std::find_if(entries_.begin(), entries_.end(), [&](const auto& e) {
      if (!SameCluster(e->cluster, options.clusterName)) return false;
      if (e->isKvStoreClient != options.isKvStoreClient) return false;
      // A new instance can take over an idle client that isn't shared, but never waits for one.
      // Other callers also match a shared entry whose client is still being made.
      return newInstance ? !e->shared && e->client && e->numConnected == 0 : e->shared;
    });
    if (it == entries_.end()) break;
    if ((*it)->client) {
      (*it)->AddUser();
      return (*it)->client.get();
    }
    // Keeps the attempt alive, since a failure removes its entry while this thread waits.
    const std::shared_ptr<const Entry::Attempt> attempt = (*it)->attempt;
    // The wakeup may concern another entry. Then the attempt doesn't stand for this call, and the
    // search starts again.
    changed_.Wait(mtx_);
    if (attempt->StandsFor(options)) {
      *err = attempt->err;
      return nullptr;
    }
  }
  // The pointer stays valid while the lock is released: the entry lives on the heap, and without a
  // client neither Release nor DestroyUnused removes it.
  Entry* const entry = entries_.emplace_back(std::make_unique<Entry>()).get();
  entry->number = ++lastNumber_;
  entry->cluster = options.clusterName;
  entry->isKvStoreClient = options.isKvStoreClient;
  entry->shared = !newInstance;
  entry->attempt = std::make_shared<Entry::Attempt>(Entry::Attempt{options});
  // Connecting can take long, and calls for other clusters needn't wait for it.
  lock.Unlock();

  std::unique_ptr<VexClient> made;
  {
    MachineUsersOnly noClientYet;
    made = VexClient::GetClient(options, err);
  }

  lock.Lock();
  // The waiters can't go on before this thread releases the lock, so they see the outcome that is
  // stored below.
  changed_.NotifyAll();
  if (!made) {
    entry->attempt->err = *err;
    entry->attempt->wasSoft = SoftTries::AreOn();
    Remove(entry);
    return nullptr;
  }
  made->asyncSubscriptionCallbackEnabled = clientInitParams->asyncSubscriptionCallbackEnabled;
  entry->client = std::move(made);
  entry->numConnected = 1;
  return entry->client.get();
}

// The caller holds the mutex. A null client must not match, as entries without a finished client
// hold null too.
ClientRegistry::Entry* ClientRegistry::Find(const VexClient* client) {
  for (const auto& e : entries_) {
    if (client && e->client.get() == client) return e.get();
  }
  TRACE(LibHdfsApiSupport, DEBUG, "client not found");
  return nullptr;
}

// The entry must be in the list, which isn't checked. It is handed back so that the caller decides
// when the client is destroyed.
std::unique_ptr<ClientRegistry::Entry> ClientRegistry::Remove(const Entry* entry) {
  const auto it = std::find_if(entries_.begin(), entries_.end(),
                               [&](const auto& e) { return e.get() == entry; });
  std::unique_ptr<Entry> removed = std::move(*it);
  entries_.erase(it);
  return removed;
}

void ClientRegistry::Retain(VexClient* client) {
  MutexLock lock(mtx_);
  if (Entry* const entry = Find(client)) entry->AddUser();
}

uint64_t ClientRegistry::NumberOf(const VexClient* client) {
  MutexLock lock(mtx_);
  const Entry* const entry = Find(client);
  return entry ? entry->number : 0;
}

// Unlike an address, a number isn't given to a later client, so an old one yields null.
VexClient* ClientRegistry::Retain(uint64_t number) {
  MutexLock lock(mtx_);
  const auto it = std::find_if(entries_.begin(), entries_.end(),
                               [&](const auto& e) { return e->client && e->number == number; });
  if (it == entries_.end()) return nullptr;
  (*it)->AddUser();
  return (*it)->client.get();
}

void ClientRegistry::Release(VexClient* client, WhenUnused what) {
  std::unique_ptr<Entry> unused;  // destroyed after unlocking
  MutexLock lock(mtx_);
  Entry* const entry = Find(client);
  if (!entry) return;
  // Going from 2 to 1 ends here. A client that already has no users gets past this, so a later
  // call can still remove one that was kept.
  if (entry->numConnected > 0 && --entry->numConnected > 0) return;
  entry->idleSinceMs = clk::MonoMs();
  if (what == WhenUnused::kKeep || (what == WhenUnused::kKeepShared && entry->shared)) return;
  // Taken off the list first, so that no new visitor finds it; then those inside must leave before
  // it can be destroyed.
  unused = Remove(entry);
  while (unused->visitors > 0) changed_.Wait(mtx_);
}

void ClientRegistry::DestroyUnused() {
  Entries unused;  // destroyed after unlocking
  // A client released after this moment gets a negative idle time, which passes neither limit.
  const int64_t now = clk::MonoMs();
  MutexLock lock(mtx_);
  for (auto& e : entries_) {
    if (!e->client || e->numConnected > 0 || e->visitors > 0) continue;
    const int64_t idleMs = now - e->idleSinceMs;
    // A client found hard after 61 minutes is only made soft in this pass; a later one destroys
    // it. AddUser makes it hard again if somebody takes it before.
    if (idleMs > kSoftMountAfterMs && e->client->mountMode().IsHard()) {
      // Then its destruction doesn't wait for dead servers.
      e->client->mountMode().Set(false);
    } else if (idleMs > kDestroyAfterMs) {
      // Leaves a null in the list, so that the loop's iterators stay valid; the nulls are erased
      // afterwards.
      unused.push_back(std::move(e));
    }
  }
  std::erase(entries_, nullptr);
}

void ClientRegistry::StartCleaner(int periodSec) {
  MutexLock lock(mtx_);
  if (cleanerStarted_ || periodSec <= 0) return;
  // Set only if the thread has started, so a later call can try again after a failure.
  cleanerStarted_ = StartThread("ClientCleaner", [this, periodSec] {
                      for (;;) {
                        clk::RestMs(int64_t{1000} * periodSec);
                        DestroyUnused();
                      }
                    }) == 0;
}

bool ClientRegistry::WithAnyClient(void (*f)(VexClient& client, void* arg), void* arg) {
  MutexLock lock(mtx_);
  const auto it = std::find_if(entries_.begin(), entries_.end(),
                               [](const auto& e) { return e->client != nullptr; });
  if (it == entries_.end()) return false;
  Entry* const entry = it->get();
  // Keeps the client from being destroyed while `f` runs without the lock, which lets `f` call the
  // registry itself.
  ++entry->visitors;
  lock.Unlock();
  f(*entry->client, arg);
  lock.Lock();
  --entry->visitors;
  // Release may be waiting for this visitor.
  changed_.NotifyAll();
  return true;
}

size_t ClientRegistry::NumClients() {
  MutexLock lock(mtx_);
  // Includes clients that are still being made.
  return entries_.size();
}

}  // namespace vexa::fs
