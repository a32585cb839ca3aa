// The keys of a cluster with sealing, the tickets made with them, and the clients' session keys.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "fs/common/mutex.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/proto/security.pb.h"
#include "tests/cluster/store/users.h"

namespace vexa::cluster {

// The keys of one client, shared by all its connections. They are renewed during traffic: a reply
// contains the next key, which becomes valid with the first frame that uses it.
class SessionKeys {
 public:
  SessionKeys(uint32_t uid, std::string key) : uid_(uid), current_(std::move(key)) {}

  uint32_t uid() const { return uid_; }
  std::string current() const VEXA_EXCLUDES(mutex_);
  // Whether a new connection may name this key. The client may not know yet that a new one is used.
  bool Includes(const std::string& key) const VEXA_EXCLUDES(mutex_);
  bool Open(std::string_view sealed, std::string* plain) VEXA_EXCLUDES(mutex_);

  void Renew() VEXA_EXCLUDES(mutex_);
  // Puts the next key and its number into a reply, if there is one.
  void TellNext(fs::RpcHeader* header) const VEXA_EXCLUDES(mutex_);

 private:
  const uint32_t uid_;
  mutable fs::Mutex mutex_;
  std::string current_ VEXA_GUARDED_BY(mutex_);
  std::string previous_ VEXA_GUARDED_BY(mutex_);
  std::string next_ VEXA_GUARDED_BY(mutex_);
  uint32_t number_ VEXA_GUARDED_BY(mutex_) = 0;
};

class Secrets {
 public:
  Secrets();

  const std::string& ServerKey(fs::ServerKeyType type) const { return serverKeys_[type]; }

  fs::TicketAndKey Issue(const Person& person, fs::ServerKeyType type, int64_t seconds) const;
  // Returns 0, or the code of the rejection for the sender.
  int OpenTicket(std::string_view sealed, fs::Ticket* ticket) const;
  // From now on, the servers' clock is ahead by so much, and tickets end earlier.
  void SetClock(int64_t aheadSecs) { aheadSecs_ = aheadSecs; }

  // The setting with the key of key files and ticket files, and a line of a ticket file.
  std::string KeyFileSetting() const;
  std::string TicketLine(const std::string& cluster, const fs::TicketAndKey& ticket) const;

  // Returns the keys that `offered` belongs to, or new ones if it isn't this user's.
  std::shared_ptr<SessionKeys> Begin(uint32_t uid, const std::string& offered)
      VEXA_EXCLUDES(mutex_);
  std::shared_ptr<SessionKeys> Find(uint32_t uid, const std::string& offered) VEXA_EXCLUDES(mutex_);
  void RenewAll() VEXA_EXCLUDES(mutex_);

 private:
  std::string serverKeys_[fs::ServerKeyTypeMax];
  const std::string keyFileHalf_;  // 16 bytes; the key is these twice
  std::atomic<int64_t> aheadSecs_{0};

  fs::Mutex mutex_;
  std::vector<std::shared_ptr<SessionKeys>> sessions_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
