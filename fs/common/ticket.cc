// Opening, checking, making and renewing tickets.
//
// A sealed ticket is the length of its descriptor in one byte, the descriptor in clear, which says
// what server key is needed, and the sealed Ticket.
#include <string.h>

#include <cerrno>
#include <limits>

#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/common/throttle.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

namespace {

// Expiry and renewal times are compared with this in whole seconds; blacklist times use a finer
// scale, see IsTicketBlacklisted.
uint64_t Now() { return static_cast<uint64_t>(clk::WallSec()); }

// The test comes before the sum because an unsigned sum would wrap silently. With a = 5 and b the
// largest value, max - b is 0, 5 exceeds it, and the result stays at the maximum instead of
// becoming 4.
uint64_t AddUpToMax(uint64_t a, uint64_t b) {
  return a > std::numeric_limits<uint64_t>::max() - b ? std::numeric_limits<uint64_t>::max()
                                                      : a + b;
}

// Opens a sealed message into a buffer of its own and parses it.
template <typename Message>
int OpenMessage(const Key& key, const uint8_t* sealed, int len, Message* message) {
  // Must come first: the size computed from `len` is cast to size_t, where a negative number would
  // become a huge allocation.
  if (len < Security::kOverhead) return EINVAL;
  std::string plain(static_cast<size_t>(Security::GetDecryptedSize(len)), '\0');
  const int err = Security::Decrypt(&key, sealed, len, reinterpret_cast<uint8_t*>(plain.data()),
                                    static_cast<int>(plain.size()), nullptr);
  // An error from decryption wins, and the buffer is then not parsed at all. Bytes that decrypt
  // but aren't a valid message give EINVAL.
  const int result = err ? err : message->ParseFromString(plain) ? 0 : EINVAL;
  // The plain text of a ticket contains its user key. The result is kept in a variable so that the
  // buffer is wiped on failure too, and explicit_bzero isn't optimized away as a plain memset
  // before the string's end could be.
  explicit_bzero(plain.data(), plain.size());
  return result;
}

// A ticket that lists no address is unrestricted; otherwise one match in either list is enough.
// IPv4 addresses are stored as signed numbers, so they are cast back before comparing: 0xC0A80001
// is held as -1062731775.
bool MayBeUsedFrom(const Ticket& ticket, const IpAddr& client) {
  if (ticket.ips().empty() && ticket.hostipaddrs().empty()) return true;
  if (client.family() == IPV4) {
    for (int32_t ip : ticket.ips()) {
      if (static_cast<uint32_t>(ip) == client.ipv4()) return true;
    }
  }
  for (const IpAddrMsg& ip : ticket.hostipaddrs()) {
    if (client.Equals(ip)) return true;
  }
  return false;
}

// What a new ticket takes over from a cloned or renewed one.
Security::TicketRequest RequestFrom(const Ticket& ticket) {
  const CredentialsMsg& creds = ticket.usercreds();
  Security::TicketRequest request;
  // A missing name stays missing instead of turning into an empty one, as SealTicket sets the
  // field only if the optional has a value.
  if (creds.has_username()) request.userName = creds.username();
  request.uid = creds.uid();
  request.gids.assign(creds.gids().begin(), creds.gids().end());
  // The expiry and the renewal limit aren't taken over here. Both callers must set them before
  // they pass the request to SealTicket.
  TicketOptionalParams& params = request.params;
  params.canUserImpersonate = ticket.canuserimpersonate();
  params.canUserGenerateTicket = ticket.canusergenerateticket();
  params.isExternal = ticket.isexternal();
  params.isTenant = ticket.istenant();
  params.clusterOpsMask = creds.capabilities().clusteropsmask();
  for (int32_t ip : ticket.ips()) params.ips.emplace_back(static_cast<uint32_t>(ip));
  // An address that can't be read stays in the list as an invalid one, so that the ticket remains
  // restricted.
  for (const IpAddrMsg& ip : ticket.hostipaddrs()) params.ips.emplace_back().CopyFrom(ip);
  params.impersonatedUids.assign(ticket.impersonateduids().begin(),
                                 ticket.impersonateduids().end());
  params.impersonatedGids.assign(ticket.impersonatedgids().begin(),
                                 ticket.impersonatedgids().end());
  return request;
}

}  // namespace

// Any peer can cause these lines as often as it likes. Each line ends with how many there were.
#define TICKET_LOG(format, ...)                                              \
  do {                                                                       \
    static Throttle throttle;                                                \
    if (const int times = throttle.Count())                                  \
      TicketLog(format " hit %d times\n" __VA_OPT__(, ) __VA_ARGS__, times); \
  } while (false)

// ---- Opening and checking --------------------------------------------------------------------

int Security::GetTicketKeyType(const uint8_t* sealed, int len, ServerKeyType* type) {
  // The length byte may be read only once `len` is known to be positive. A length byte of 2 needs
  // at least 3 bytes in all; with exactly 3, this check passes but nothing is left for the sealed
  // Ticket, which OpenMessage then refuses.
  if (len <= 0 || 1 + sealed[0] > len) return EINVAL;
  TicketDescriptor descriptor;
  if (!descriptor.ParseFromArray(sealed + 1, sealed[0])) return EINVAL;
  *type = descriptor.keytype();
  return 0;
}

// Finds the key through the clear descriptor, opens the rest and then checks expiry, blacklist and
// address, in that order. `ticket` is already filled in when one of these checks fails, so callers
// must go by the result and not by the contents. A null `client` skips the address check.
int Security::DecryptTicket(const uint8_t* sealed, int len, Ticket* ticket, const IpAddr* client) {
  ServerKeyType type;
  if (int err = GetTicketKeyType(sealed, len, &type)) return err;
  Key key;
  if (int err = GetKey(type, &key)) {
    TICKET_LOG("Unable to decrypt the ticket of type %d as key is unavailable", int{type});
    return err;
  }
  // Skips the length byte and the descriptor. With a length byte of 2 and 103 bytes in all, the
  // sealed part starts at offset 3 and has 100 bytes.
  const int clear = 1 + sealed[0];
  if (int err = OpenMessage(key, sealed + clear, len - clear, ticket)) {
    TICKET_LOG("Unable to decrypt the ticket of type %d", int{type});
    return err;
  }

  const uint32_t uid = ticket->usercreds().uid();
  if (IsTicketExpired(*ticket)) {
    SecurityLog(2, "Expired ticket from uid %u\n\n", uid);
    return ETIME;
  }
  if (IsTicketBlacklisted(*ticket)) {
    TICKET_LOG("Blacklisted ticket from uid %u", uid);
    return EKEYREVOKED;
  }
  if (client && !MayBeUsedFrom(*ticket, *client)) {
    TICKET_LOG("Client IP %s does not match with the IP's in submitted ticket",
               client->toString().c_str());
    return EINVAL;
  }
  return 0;
}

// Unlike a ticket, this message has no descriptor in front: the whole string is sealed, and the
// key is the one stored for ServerKey. As with tickets, `msg` is already filled in when ETIME is
// returned.
int Security::DecryptImpersonationMsg(const std::string& sealed, ImpersonationMsg* msg) {
  if (!msg) return EINVAL;
  Key key;
  if (int err = GetKey(ServerKey, &key)) {
    TICKET_LOG("Unable to decrypt impersonation message as server key  is unavailable");
    return err;
  }
  if (int err = OpenMessage(key, AsBytes(sealed), static_cast<int>(sealed.size()), msg)) return err;
  if (msg->expirytime() < Now()) {
    TICKET_LOG("Expired impersonation message from uid %u", msg->targetuid());
    return ETIME;
  }
  return 0;
}

// In the second in which it expires, a ticket is still accepted, but not sent any more.
bool Security::IsTicketExpired(const Ticket& ticket) { return ticket.expirytime() < Now(); }
// With an expiry time of 1000, at second 1000 IsTicketExpired is still false, but this is false as
// well. The gap gives a ticket sent at the last moment some time to arrive.
bool Security::IsTicketAndKeyUsable(const TicketAndKey& ticket) {
  return Now() < ticket.expirytime();
}

// Applies to external tickets alone. The blacklist time counts thousandths of a second, hence the
// factor, and 0 means that the uid has no entry. With a blacklist time of 100500, a ticket created
// in second 100 is refused (100500 >= 100000), while one created in second 101 is accepted.
bool Security::IsTicketBlacklisted(const Ticket& ticket) {
  if (!ticket.isexternal()) return false;
  const uint64_t time = GetBlacklistTime(ticket.usercreds().uid());
  return time != 0 && time >= ticket.creationtimesec() * 1000;
}

// `uids` and `blacklistTimes` run in parallel and must both have `numUids` elements. Without
// `reinitBlacklist` the entries are merged into the present ones.
void Security::UpdateBlacklistedAe(const uint32_t* uids, const uint64_t* blacklistTimes,
                                   int numUids, bool reinitBlacklist) {
  MutexLock l(blacklistMtx_);
  // Clearing and refilling happen under one lock, so GetBlacklistTime can't see a half-filled
  // table and let a blacklisted ticket through.
  if (reinitBlacklist) aeHashTable_.Clear();
  for (int i = 0; i < numUids; ++i) aeHashTable_.AddOrModify(uids[i], blacklistTimes[i]);
}

void Security::RemoveBlacklistedAe(const uint32_t* uids, int numUids) {
  MutexLock l(blacklistMtx_);
  for (int i = 0; i < numUids; ++i) aeHashTable_.Remove(uids[i]);
}

uint64_t Security::GetBlacklistTime(uint32_t uid) {
  MutexLock l(blacklistMtx_);
  return aeHashTable_.GetBlacklistTime(uid);
}

// ---- Making ----------------------------------------------------------------------------------

int Security::SealTicket(ServerKeyType type, const Key& key, const TicketRequest& request,
                         uint64_t creationTimeSec, uint64_t lastRenewalTime, TicketAndKey* out) {
  // Builds the Ticket, serializes and seals it, and then fills `out` from the same object. `out`
  // isn't touched before sealing has succeeded, so after an error it still has its former
  // contents.
  const TicketOptionalParams& params = request.params;
  Ticket ticket;
  CredentialsMsg* creds = ticket.mutable_usercreds();
  if (request.userName) creds->set_username(*request.userName);
  creds->set_uid(request.uid);
  for (uint32_t gid : request.gids) creds->add_gids(gid);
  for (uint32_t rid : params.rids) creds->add_rids(rid);
  creds->mutable_capabilities()->set_clusteropsmask(params.clusterOpsMask);

  // Each ticket gets a new user key, also when it is cloned or renewed. It goes both into the
  // sealed part and into `out`, so that the server and the holder end up with the same key. A
  // wrong size is taken as a failure to generate it.
  GenerateRandomKey(ticket.mutable_userkey());
  if (ticket.userkey().key().size() != kKeyLen) return EIO;
  // The expiry can't lie beyond the renewal limit, and a limit of 0 doesn't cap it. Created at
  // 1000 with a limit of 500 and a requested expiry of 2000, the ticket expires at 1500.
  const uint64_t limit = request.maxRenewalTimeSec == 0
                             ? std::numeric_limits<uint64_t>::max()
                             : AddUpToMax(creationTimeSec, request.maxRenewalTimeSec);
  ticket.set_expirytime(std::min(request.expiryTime, limit));
  ticket.set_creationtimesec(creationTimeSec);
  ticket.set_maxrenewaldurationsec(request.maxRenewalTimeSec);
  ticket.set_lastrenewaltime(lastRenewalTime);
  ticket.set_isexternal(params.isExternal);
  ticket.set_isremotetempticket(params.isTempTicket);
  if (params.isTenant) ticket.set_istenant(true);
  // A process with the server key may act for others anyway.
  if (params.canUserImpersonate || request.uid == uid_) {
    ticket.set_canuserimpersonate(true);
    // This right is granted only together with impersonation. A request for it alone is dropped
    // without an error.
    if (params.canUserGenerateTicket) ticket.set_canusergenerateticket(true);
  }
  // IPv4 addresses and others go into separate lists, as MayBeUsedFrom expects. Invalid ones are
  // dropped: one valid and one invalid address give a ticket bound to the valid one, but if none
  // is left the request is refused below.
  for (const IpAddr& ip : params.ips) {
    if (ip.family() == IPV4) {
      ticket.add_ips(static_cast<int32_t>(ip.ipv4()));
    } else if (ip.valid()) {
      ip.toIpAddrMsg(ticket.add_hostipaddrs());
    }
  }
  // Without any address, it would be valid everywhere.
  if (!params.ips.empty() && ticket.ips().empty() && ticket.hostipaddrs().empty()) return EINVAL;
  for (uint32_t uid : params.impersonatedUids) {
    ticket.add_impersonateduids(static_cast<int32_t>(uid));
  }
  for (uint32_t gid : params.impersonatedGids) {
    ticket.add_impersonatedgids(static_cast<int32_t>(gid));
  }

  TicketDescriptor descriptor;
  descriptor.set_keytype(type);
  std::string sealed = descriptor.SerializeAsString();
  // Only the key type is set in the descriptor, which takes a few bytes, so its size fits into the
  // single length byte that GetTicketKeyType reads.
  sealed.insert(sealed.begin(), static_cast<char>(sealed.size()));
  const size_t clear = sealed.size();
  std::string plain = ticket.SerializeAsString();
  // Checked while the size is still a size_t, before it is narrowed to int.
  if (plain.size() > kMaxSealed) return E2BIG;
  const auto len = static_cast<int>(plain.size());
  // Room for the sealed part is made behind the clear one before data() is taken, because resizing
  // may move the string's buffer.
  sealed.resize(clear + static_cast<size_t>(GetEncryptedSize(len)));
  const int err =
      Encrypt(&key, AsBytes(plain), len, reinterpret_cast<uint8_t*>(sealed.data() + clear),
              GetEncryptedSize(len), nullptr);
  // Wiped before the error is looked at, so that the user key doesn't stay behind on either path.
  explicit_bzero(plain.data(), plain.size());
  if (err) return err;

  // The holder's copy of what the ticket says; false flags are left out.
  out->Clear();
  out->set_encryptedticket(std::move(sealed));
  out->set_expirytime(ticket.expirytime());
  out->set_creationtimesec(creationTimeSec);
  out->set_maxrenewaldurationsec(request.maxRenewalTimeSec);
  out->set_lastrenewaltime(lastRenewalTime);
  out->set_isremotetempticket(params.isTempTicket);
  if (params.isExternal) out->set_isexternal(true);
  if (ticket.istenant()) out->set_istenant(true);
  if (ticket.canuserimpersonate()) out->set_canuserimpersonate(true);
  if (ticket.canusergenerateticket()) out->set_canusergenerateticket(true);
  // The local ticket has been serialized and is no longer needed, so its parts are swapped out
  // instead of copied. Swapping any earlier would seal a ticket without them.
  out->mutable_usercreds()->Swap(ticket.mutable_usercreds());
  out->mutable_userkey()->Swap(ticket.mutable_userkey());
  out->mutable_ips()->Swap(ticket.mutable_ips());
  out->mutable_hostipaddrs()->Swap(ticket.mutable_hostipaddrs());
  out->mutable_impersonateduids()->Swap(ticket.mutable_impersonateduids());
  out->mutable_impersonatedgids()->Swap(ticket.mutable_impersonatedgids());
  return 0;
}

// For callers that hold the server key themselves. The ticket counts as created now and never
// renewed, which is what the 0 stands for.
int Security::GenerateTicketAndKeyUsingServerKey(ServerKeyType type, const Key& key,
                                                 const TicketRequest& request, TicketAndKey* out) {
  if (!ServerKeyType_IsValid(type)) return EINVAL;
  return SealTicket(type, key, request, Now(), 0, out);
}

int Security::GenerateTicketAndKey(ServerKeyType type, const TicketRequest& request,
                                   TicketAndKey* out) {
  Key key;
  if (int err = GetKey(type, &key)) return err;
  return GenerateTicketAndKeyUsingServerKey(type, key, request, out);
}

// The source is opened with the key that its own descriptor names, so `type` may differ from it.
// DecryptTicket also refuses expired and blacklisted sources. The clone has a new creation time,
// so its renewal period starts afresh, and whether it is external is up to the caller, not the
// source.
int Security::CloneTicketAndKey(ServerKeyType type, const TicketAndKey& in, uint64_t expiryTime,
                                uint64_t maxRenewalTimeSec, bool isExternal, TicketAndKey* out) {
  Key key;
  if (int err = GetKey(type, &key)) return err;
  Ticket ticket;
  const std::string& sealed = in.encryptedticket();
  // No client address is checked here. The restriction isn't lost, as RequestFrom copies the
  // addresses into the new ticket.
  if (int err = DecryptTicket(AsBytes(sealed), static_cast<int>(sealed.size()), &ticket, nullptr)) {
    SecurityLog(0, "RenewTicketAndKey failed to decrypt incoming ticket with err %u\n", err);
    return err;
  }
  TicketRequest request = RequestFrom(ticket);
  request.expiryTime = expiryTime;
  request.maxRenewalTimeSec = maxRenewalTimeSec;
  request.params.isExternal = isExternal;
  return SealTicket(type, key, request, Now(), 0, out);
}

// Makes a new sealed ticket with the rights of the old one, but with the groups and the expiry
// that the caller gives. The old ticket must still pass DecryptTicket, so one that has expired
// can't be renewed.
int Security::RenewTicketAndKey(ServerKeyType type, const TicketAndKey& in,
                                const std::vector<uint32_t>& gids, uint64_t expiryTime,
                                TicketAndKey* out) {
  Key key;
  if (int err = GetKey(type, &key)) return err;
  Ticket ticket;
  const std::string& sealed = in.encryptedticket();
  if (int err = DecryptTicket(AsBytes(sealed), static_cast<int>(sealed.size()), &ticket, nullptr)) {
    SecurityLog(0, "RenewTicketAndKey failed to decrypt incoming ticket err %u\n", err);
    return err;
  }
  const uint64_t now = Now();
  // Created at 1000 with a duration of 500, a ticket can be renewed up to and including second
  // 1500. The sum saturates, since a wrapped one would look long past.
  if (AddUpToMax(ticket.creationtimesec(), ticket.maxrenewaldurationsec()) < now) {
    SecurityLog(1,
                "Can not renew the ticket as the ticket has already crossed the max renewal"
                " time\n");
    return ESTALE;
  }
  TicketRequest request = RequestFrom(ticket);
  request.gids = gids;
  request.expiryTime = expiryTime;
  request.maxRenewalTimeSec = ticket.maxrenewaldurationsec();
  // The original creation time is kept. Otherwise each renewal would push the limit further out,
  // and a renewed external ticket would escape an earlier blacklist time.
  return SealTicket(type, key, request, ticket.creationtimesec(), now, out);
}

}  // namespace vexa::fs
