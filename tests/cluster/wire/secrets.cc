/*
 * Issues and checks tickets, and manages the session keys that connections share. Issue puts a
 * readable descriptor before the sealed ticket, from which OpenTicket learns the server key to
 * use. Begin and Find hand out shared SessionKeys, each with its own lock. A renewal takes three
 * steps: Renew makes a key, TellNext announces it, and the first frame that opens with it makes
 * SessionKeys::Open switch.
 */
#include "tests/cluster/wire/secrets.h"

#include <unistd.h>

#include <ctime>

#include "tests/cluster/control/hex.h"
#include "tests/cluster/wire/program.h"
#include "tests/cluster/wire/seal.h"

namespace vexa::cluster {

std::string SessionKeys::current() const {
  fs::MutexLock lock(mutex_);
  return current_;
}

bool SessionKeys::Includes(const std::string& key) const {
  fs::MutexLock lock(mutex_);
  // previous_ is empty until the first switch, so an empty offer would match it without this
  // check.
  return !key.empty() && (key == current_ || key == previous_);
}

bool SessionKeys::Open(std::string_view sealed, std::string* plain) {
  fs::MutexLock lock(mutex_);
  if (cluster::Open(current_, sealed, plain)) return true;
  // Success here shows that the client knows the next key. With current A and next B, a frame
  // under B makes B current and A previous, so that frames still sealed with A open below. The
  // next switch discards A.
  if (!next_.empty() && cluster::Open(next_, sealed, plain)) {
    previous_ = std::move(current_);
    current_ = std::move(next_);
    // A moved-from string has unspecified contents, and the other methods take an empty one to
    // mean that no key is waiting.
    next_.clear();
    ++number_;
    return true;
  }
  return !previous_.empty() && cluster::Open(previous_, sealed, plain);
}

void SessionKeys::Renew() {
  fs::MutexLock lock(mutex_);
  // A waiting key is kept, since a client may have been told of it and could already be sealing
  // with it.
  if (next_.empty()) next_ = RandomBytes(kKeySize);
}

void SessionKeys::TellNext(fs::RpcHeader* header) const {
  fs::MutexLock lock(mutex_);
  if (next_.empty()) return;
  header->mutable_nextsessionkey()->set_key(next_);
  // This counts the switches so far, so the first announced key comes with 0.
  header->set_keynum(number_);
}

Secrets::Secrets() : keyFileHalf_(RandomBytes(kKeySize / 2)) {
  for (std::string& key : serverKeys_) key = RandomBytes(kKeySize);
}

fs::TicketAndKey Secrets::Issue(const Person& person, fs::ServerKeyType type,
                                int64_t seconds) const {
  const auto now = static_cast<uint64_t>(time(nullptr));
  fs::Ticket ticket;
  fs::CredentialsMsg* const creds = ticket.mutable_usercreds();
  creds->set_username(person.name);
  creds->set_uid(person.uid);
  for (const uint32_t gid : person.gids) creds->add_gids(gid);
  creds->mutable_capabilities()->set_clusteropsmask(0);
  ticket.mutable_userkey()->set_key(RandomBytes(kKeySize));
  ticket.set_expirytime(now + seconds);
  ticket.set_creationtimesec(now);
  ticket.set_maxrenewaldurationsec(0);
  ticket.set_isexternal(false);
  ticket.set_canuserimpersonate(person.uid == getuid());

  fs::TicketDescriptor descriptor;
  descriptor.set_keytype(type);
  const std::string clear = descriptor.SerializeAsString();
  // The descriptor's length goes into one byte, so it must stay below 256. With a descriptor of 2
  // bytes, the sealed ticket starts at offset 3.
  std::string sealed(1, static_cast<char>(clear.size()));
  sealed += clear;
  Seal(ServerKey(type), ticket.SerializeAsString(), &sealed);

  fs::TicketAndKey result;
  result.set_encryptedticket(sealed);
  *result.mutable_userkey() = ticket.userkey();
  *result.mutable_usercreds() = ticket.usercreds();
  result.set_expirytime(ticket.expirytime());
  result.set_creationtimesec(now);
  result.set_maxrenewaldurationsec(0);
  if (ticket.canuserimpersonate()) result.set_canuserimpersonate(true);
  return result;
}

int Secrets::OpenTicket(std::string_view sealed, fs::Ticket* ticket) const {
  const size_t length = sealed.empty() ? 0 : static_cast<uint8_t>(sealed[0]);
  fs::TicketDescriptor descriptor;
  std::string plain;
  // The order matters: the size check keeps substr within range, and the type is compared with the
  // maximum before it indexes the server keys. With the clock 60 seconds ahead, a ticket that
  // expires at 1000 is accepted up to time 940.
  const bool good = sealed.size() > 1 + length &&
                    descriptor.ParseFromString(std::string(sealed.substr(1, length))) &&
                    descriptor.keytype() < fs::ServerKeyTypeMax &&
                    Open(ServerKey(descriptor.keytype()), sealed.substr(1 + length), &plain) &&
                    ticket->ParseFromString(plain) &&
                    ticket->expirytime() >= static_cast<uint64_t>(time(nullptr) + aheadSecs_);
  return good ? 0 : kRejectUser;
}

std::string Secrets::KeyFileSetting() const { return Hex(keyFileHalf_); }

std::string Secrets::TicketLine(const std::string& cluster, const fs::TicketAndKey& ticket) const {
  std::string sealed;
  Seal(keyFileHalf_ + keyFileHalf_, ticket.SerializeAsString(), &sealed);
  return cluster + " " + Base64(sealed) + "\n";
}

std::shared_ptr<SessionKeys> Secrets::Find(uint32_t uid, const std::string& offered) {
  fs::MutexLock lock(mutex_);
  for (const auto& keys : sessions_) {
    if (keys->uid() == uid && keys->Includes(offered)) return keys;
  }
  return nullptr;
}

std::shared_ptr<SessionKeys> Secrets::Begin(uint32_t uid, const std::string& offered) {
  if (auto known = Find(uid, offered)) return known;
  auto fresh = std::make_shared<SessionKeys>(uid, RandomBytes(kKeySize));
  fs::MutexLock lock(mutex_);
  // A count of 1 means that only this list still holds the keys. Find copies pointers under the
  // same lock, so none can be handed out during the check.
  std::erase_if(sessions_, [](const auto& keys) { return keys.use_count() == 1; });
  sessions_.push_back(fresh);
  return fresh;
}

void Secrets::RenewAll() {
  fs::MutexLock lock(mutex_);
  // Locks nest in this order, the list's first and then that of the keys, as in Find.
  for (const auto& keys : sessions_) keys->Renew();
}

}  // namespace vexa::cluster
