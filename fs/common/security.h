// Keys, tickets and sealing.
//
// Sealed data is a fresh 16-byte initialisation vector, the AES-256-GCM ciphertext and a 16-byte
// tag: n bytes become n + 32, but empty data stays empty. Requests, tickets, file and table data
// all have this form.
//
// A ticket is a user's identity, sealed with a key that only the servers have. Its owner keeps it
// as a TicketAndKey: the sealed ticket, and the user key that is also inside it. A server that
// opens the ticket then shares that key with the owner, so the first request of a connection is
// sealed with it.
//
// Functions return 0 or an errno. Pointers for lengths that they report may be null.
#pragma once

#include <sys/types.h>
#include <sys/uio.h>

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "fs/common/blacklistedae.h"
#include "fs/common/cluster_options.h"
#include "fs/common/ipaddr.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

class CredentialsMsg;
class ImpersonationMsg;
class Key;
class KeyStore;
class Ticket;
class TicketAndKey;
class TicketAndKeyStore;
enum ServerKeyType : int;

inline const uint8_t* AsBytes(const std::string& s) {
  return reinterpret_cast<const uint8_t*>(s.data());
}
inline uint8_t* AsBytes(std::string* s) { return reinterpret_cast<uint8_t*>(s->data()); }

// Messages for the user of the program, on standard error. Level 0 is always printed, levels 1 and
// 2 when VEXA_SECURITY_LOGLEVEL is that high. Never log keys.
void SecurityLog(int level, const char* format, ...) __attribute__((format(printf, 2, 3)));

// While an object of this class lives, its thread doesn't write them. For looks at tickets that the
// user may not need.
class NoSecurityLog {
 public:
  NoSecurityLog() { ++depth_; }
  ~NoSecurityLog() { --depth_; }
  NoSecurityLog(const NoSecurityLog&) = delete;
  NoSecurityLog& operator=(const NoSecurityLog&) = delete;

  static bool Holds() { return depth_ > 0; }

 private:
  static thread_local int depth_;
};

// Reports refused tickets to the operators of the server that refuses them: to the log of its RPC
// server once that has set it, else to standard error.
void TicketLog(const char* format, ...) __attribute__((format(printf, 1, 2)));
void SetTicketLog(void (*log)(const char* line));

// Rights and limits of a new ticket; see Ticket for their meaning.
struct TicketOptionalParams {
  bool canUserImpersonate = false;
  bool canUserGenerateTicket = false;  // granted only together with impersonation
  bool isExternal = false;
  bool isTenant = false;
  bool isTempTicket = false;
  uint64_t clusterOpsMask = 0;
  std::vector<IpAddr> ips;  // where the ticket may be used; empty: everywhere
  std::vector<uint32_t> impersonatedUids;
  std::vector<uint32_t> impersonatedGids;
  std::vector<uint32_t> rids;
};

// The keys and tickets of one RPC instance of the process. Created at first use, and never
// destroyed. Any thread may call everything here, even the threads that serve queues: nothing waits
// for the network, except SetKeyFile when a key store holds the keys.
class Security {
 public:
  static constexpr uint64_t MAX_EXPIRY_TIME = 922337203685477;  // for tickets that don't expire
  static constexpr int kKeyLen = 32;
  static constexpr int kOverhead = 32;
  static constexpr int kMaxSealed = 256 << 20;  // most bytes that one call seals

  // The object of the calling thread's instance; never null.
  static Security* GetSecurityInstance();

  // ---- Sealing. No locks, no allocation, no need of an instance ----

  static constexpr int GetEncryptedSize(int plain) { return plain == 0 ? 0 : plain + kOverhead; }
  // Negative when it is too short to be sealed data.
  static constexpr int GetDecryptedSize(int sealed) { return sealed == 0 ? 0 : sealed - kOverhead; }

  // EINVAL: a null pointer, or a key that isn't 32 bytes long; E2BIG: more than kMaxSealed, which
  // `encryptAll` allows; ENOSPC: no room for the sealed size; EIO: the cipher library failed.
  // Input and output must not overlap.
  static int Encrypt(const Key* key, const uint8_t* in, int inLen, uint8_t* out, int outCapacity,
                     int* encryptedLength);
  static int Encrypt(const uint8_t* key, int keyLen, const uint8_t* in, int inLen, uint8_t* out,
                     int outCapacity, int* encryptedLength, bool encryptAll = false);
  // The vectors are taken as one sequence of bytes each; the output is filled from its start.
  static int Encrypt(const Key* key, const iovec* in, int numIn, const iovec* out, int numOut,
                     int* encryptedLength);
  static int Encrypt(const uint8_t* key, int keyLen, const iovec* in, int numIn, const iovec* out,
                     int numOut, int* encryptedLength);

  // EIO: damaged, or sealed with another key; the output then holds nothing to be trusted.
  // EINVAL: too short to be sealed data, or no room for the opened size.
  static int Decrypt(const Key* key, const uint8_t* in, int inLen, uint8_t* out, int outCapacity,
                     int* decryptedLength);
  static int Decrypt(const uint8_t* key, int keyLen, const uint8_t* in, int inLen, uint8_t* out,
                     int outCapacity, int* decryptedLength);
  static int Decrypt(const Key* key, const iovec* in, int numIn, const iovec* out, int numOut,
                     int* decryptedLength);

  // The output has neither vector nor tag, so it is as long as the input. But changes of it go
  // unnoticed, and the caller must never use a vector (16 bytes) twice with the same key.
  static int LPEncrypt(const Key* key, const uint8_t* in, int inLen, const uint8_t* iv,
                       uint8_t* out, int outCapacity);
  static int LPDecrypt(const Key* key, const uint8_t* in, int inLen, const uint8_t* iv,
                       uint8_t* out, int outCapacity);

  // ---- Random numbers and digests ----

  static uint64_t GenerateRandomNumber();  // 0 if there is no source of random numbers
  static int GenerateRandomBlock(uint8_t* buf, int len);
  // If there is no source of random numbers, the key is empty, and sealing refuses it.
  static void GenerateRandomKey(Key* key);
  // SHA-256, whatever the type; 32 bytes.
  static int GetHash(int hashType, const uint8_t* in, int inLen, uint8_t* out, int outCapacity);
  // Computes the key of a token for the tiering services from a key and the token's time of
  // creation.
  static int GetTierTokenKey(const Key* key, uint64_t time, Key* tokenKey);

  // ---- Who runs this process ----

  // The real user; the groups are the admin group, the effective one, then the others.
  void CopyCredentials(CredentialsMsg* creds);
  void SetAdminGid(uint32_t gid);

  // ---- Keys of servers, one for each type (ticket_store.cc) ----

  // EINVAL for an unknown type, ENOENT without a key.
  int GetKey(ServerKeyType type, Key* key);
  int SetKey(ServerKeyType type, const Key& key);
  // Reads the key from a file, or from the key store if that is in use.
  int SetKeyFile(ServerKeyType type, const char* path);

  // ---- Tickets, one for each type and cluster (ticket_store.cc) ----

  // Gives this process's ticket for a cluster. First reads the user's ticket file if that has
  // changed or the ticket is missing. A null name stands for the ticket without a cluster. ENOENT
  // when there is no ticket.
  int GetTicketAndKeyForCluster(ServerKeyType type, const char* cluster, TicketAndKey* out);
  // Gives a ticket by its position; the newest has 0. ENOENT after the last one, E2BIG when the
  // name doesn't fit.
  int GetTicketAndKeyEntry(ServerKeyType type, int index, char* cluster, int clusterCapacity,
                           TicketAndKey* out);
  int SetTicketAndKey(ServerKeyType type, const char* cluster, const TicketAndKey& ticket);
  // Stores a ticket from an entry of a ticket file.
  int SetTicketAndKeyWithEncodedString(const char* cluster, const char* encoded);
  // Also stores the tickets of type ClusterKey as tickets of type ServerKey.
  void UseClusterTicketAsServerTicket();

  // The text form of a message in a key or ticket file, sealed with a key that all programs of a
  // deployment share: the setting VEXA_KEYFILE_KEY, 32 hex digits (16 bytes, which the key holds
  // twice) or 64. Where that isn't in the environment, VEXA_HOME/conf/keyfilekey holds it.
  // ENOKEY without a proper setting.
  static int EncodeDataForWritingToKeyFile(const std::string& data, std::string* text);
  static int DecodeDataFromKeyFile(std::string_view text, std::string* data);

  // In an authentication, the server adds this to the client's number. Each deployment has a value
  // of its own: the setting VEXA_HANDSHAKE_ADDEND or VEXA_HOME/conf/handshakeaddend, else 0x5eed.
  static uint64_t HandshakeAddend();

  // Loads a ticket file, and from now on watches it for changes instead of the user's.
  int SetTicketAndKeyFile(const char* path);
  // Loads another ticket file without watching it.
  int AddNewVexaServerTicketEntries(const char* path);
  // The path of the user's ticket file according to the environment, whether it exists or not.
  static std::string GetUserTicketAndKeyFileLocation();
  // When the watched ticket file was changed last, in seconds; -1 when that isn't known.
  time_t GetTicketUpdatedTime();
  // Whether it has changed since it was loaded.
  bool IsTicketFileUpdated();

  // ---- Opening and checking tickets (ticket.cc) ----

  // Tells which server key opens a sealed ticket; EINVAL when it isn't a ticket.
  static int GetTicketKeyType(const uint8_t* sealed, int len, ServerKeyType* type);
  // Opens a sealed ticket with the server key of its type, and refuses it when it is expired
  // (ETIME), its user is blacklisted (EKEYREVOKED) or it may not be used from `client` (EINVAL;
  // null: from anywhere). In these three cases `ticket` is filled in, too.
  // ENOENT: no such server key here; EIO: damaged or sealed with another key; EINVAL: no ticket.
  int DecryptTicket(const uint8_t* sealed, int len, Ticket* ticket, const IpAddr* client);
  // ENOENT, EIO, EINVAL and ETIME as above.
  int DecryptImpersonationMsg(const std::string& sealed, ImpersonationMsg* msg);
  static bool IsTicketExpired(const Ticket& ticket);
  static bool IsTicketAndKeyUsable(const TicketAndKey& ticket);

  // Tickets of external users that were made up to a time, in milliseconds, are refused.
  bool IsTicketBlacklisted(const Ticket& ticket);
  void UpdateBlacklistedAe(const uint32_t* uids, const uint64_t* blacklistTimes, int numUids,
                           bool reinitBlacklist);
  void RemoveBlacklistedAe(const uint32_t* uids, int numUids);
  uint64_t GetBlacklistTime(uint32_t uid);

  // ---- Making tickets (ticket.cc). Times in seconds since 1970 ----

  struct TicketRequest {
    std::optional<std::string> userName;
    uint32_t uid = 0;
    std::vector<uint32_t> gids;
    uint64_t expiryTime = 0;
    // How long after its creation it can live and be renewed; 0: no limit.
    uint64_t maxRenewalTimeSec = 0;
    TicketOptionalParams params;
  };
  // Seals the ticket with the server key of that type, or with a given one.
  int GenerateTicketAndKey(ServerKeyType type, const TicketRequest& request, TicketAndKey* out);
  int GenerateTicketAndKeyUsingServerKey(ServerKeyType type, const Key& key,
                                         const TicketRequest& request, TicketAndKey* out);
  // A new ticket for the same user, with limits of its own.
  int CloneTicketAndKey(ServerKeyType type, const TicketAndKey& in, uint64_t expiryTime,
                        uint64_t maxRenewalTimeSec, bool isExternal, TicketAndKey* out);
  // The same ticket with a later expiry and the user's present groups. ESTALE when it is too old.
  int RenewTicketAndKey(ServerKeyType type, const TicketAndKey& in,
                        const std::vector<uint32_t>& gids, uint64_t expiryTime, TicketAndKey* out);

  // What the cluster list says about the security of clusters.
  VexaClusterOptions& vexaClusterOptions_;

 private:
  Security();
  ~Security() = delete;

  int SealTicket(ServerKeyType type, const Key& key, const TicketRequest& request,
                 uint64_t creationTimeSec, uint64_t lastRenewalTime, TicketAndKey* out);

  const uid_t uid_;
  const std::string username_;  // empty when the user has none
  const std::vector<gid_t> gids_;
  std::atomic<uint32_t> adminGid_{0};

  const std::unique_ptr<KeyStore> keyStore_;
  const std::unique_ptr<TicketAndKeyStore> ticketAndKeyStore_;

  Mutex blacklistMtx_;
  AeHashTable aeHashTable_ VEXA_GUARDED_BY(blacklistMtx_);
};

// Sets the path of the user's ticket file for the whole process, instead of the environment's. Call
// it before the first lookup of a ticket.
void SetUserTicketPath(const std::string& path);

// Deployments may keep the ZUVE key in a key store instead of a file. `source` gives that key and
// says which store it was; ENOTSUP when the feature is off. It may wait for the network.
using ZuveKeySource = int (*)(Key* key, const char** storeName);
void SetZuveKeySource(ZuveKeySource source);

}  // namespace vexa::fs
