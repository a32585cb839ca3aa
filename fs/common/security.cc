/*
 * Keeps one object per RPC instance with the process's user and groups, and offers sealing, random
 * numbers and digests as static functions beside it. A call to seal passes from the Key form to
 * the raw-key form, which checks its arguments, takes a vector from the calling thread's nextIv
 * and hands all of it to gcmEncrypt. Opening draws no vector, since the sealed data brings its
 * own.
 */
#include "fs/common/security.h"

#include <pthread.h>
#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>

#include "baseutils/src/cc/unix_users.h"
#include "fs/common/cipher.h"
#include "fs/common/cpuq.h"
#include "fs/common/ossl_dyn.h"
#include "fs/common/ticket_store.h"
#include "fs/common/util.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

namespace {

Mutex instancesMtx;  // held while an instance is made
std::atomic<Security*> instances[kMaxInstances];

// ---- Initialisation vectors ------------------------------------------------------------------

// The vector of the thread's next message. It starts with a random value and is incremented from
// there, because no two messages with the same key may have the same vector. No constructor or
// destructor, as threads may still seal while the process ends.
struct NextIv {
  uint8_t bytes[kIvLen];
  bool drawn;
};
thread_local NextIv nextIv;

// The child must not repeat its parent's vectors. Only the forking thread exists there.
void RedrawIvAfterFork() { nextIv.drawn = false; }

// Read as a big-endian number, the vector rises by more than dataLen with each message. For 1000
// bytes the first loop shifts twice, so i is 13 and the vector grows by 65536; a carry goes on to
// the bytes before it.
int GetAndUpdateIV(uint8_t* iv, uint32_t dataLen) {
  NextIv& next = nextIv;
  if (!next.drawn) {
    // Registered once per process and before any vector is drawn, so no child can go on with an
    // inherited one. The result is kept: after a failure, later calls fail with it too.
    static const int watched = pthread_atfork(nullptr, nullptr, RedrawIvAfterFork);
    if (watched != 0) return watched;
    if (int err = generateRandom(next.bytes, kIvLen)) return err;
    next.drawn = true;
  }
  // The caller gets the current value and the thread keeps the next one. If sealing fails
  // afterwards, this vector is merely skipped.
  memcpy(iv, next.bytes, kIvLen);
  // The low bytes are left to the blocks of this message.
  int i = kIvLen - 1;
  for (; dataLen > 0; dataLen >>= 8) --i;
  while (i >= 0 && ++next.bytes[i] == 0) --i;
  return 0;
}

// ---- The process's user ----------------------------------------------------------------------

std::string UserName(uid_t uid) {
  UnixUser user;
  FindUnixUser(uid, &user);
  return user.name;
}

}  // namespace

// A count, not a flag: with nested objects, the thread's messages stay off until the outermost one
// is gone.
thread_local int NoSecurityLog::depth_ = 0;

void SecurityLog(int level, const char* format, ...) {
  // Read once, at the first call, so later changes of the environment have no effect. A value such
  // as "3" counts as 0.
  static const int wanted = [] {
    const char* value = getenv("VEXA_SECURITY_LOGLEVEL");
    return value && (!strcmp(value, "1") || !strcmp(value, "2")) ? value[0] - '0' : 0;
  }();
  if (level > wanted || NoSecurityLog::Holds()) return;
  va_list args;
  va_start(args, format);
  vfprintf(stderr, format, args);
  va_end(args);
}

static std::atomic<void (*)(const char*)> ticketLog{nullptr};

void SetTicketLog(void (*log)(const char* line)) { ticketLog = log; }

void TicketLog(const char* format, ...) {
  char line[256];
  va_list args;
  va_start(args, format);
  vsnprintf(line, sizeof line, format, args);
  va_end(args);
  if (const auto log = ticketLog.load()) {
    log(line);
  } else {
    fputs(line, stderr);
  }
}

// ---- Instances -------------------------------------------------------------------------------

Security* Security::GetSecurityInstance() {
  std::atomic<Security*>& instance = instances[MyInstance()];
  // Pairs with the store below: a thread that sees the pointer also sees the finished object,
  // without taking the mutex.
  if (Security* made = instance.load(std::memory_order_acquire)) return made;
  MutexLock l(instancesMtx);
  // Tested again because another thread may have made the object since the first look. The
  // constructor runs with the mutex held, so it must not call GetSecurityInstance.
  if (!instance) instance = new Security;
  return instance;
}

// The name is looked up with uid_, which is ready by then because the class declares it before
// username_.
Security::Security()
    : vexaClusterOptions_(MyClusterOptions()),
      uid_(getuid()),
      username_(UserName(uid_)),
      gids_(GetProcessGroups()),
      keyStore_(new KeyStore),
      ticketAndKeyStore_(new TicketAndKeyStore) {
  std::string log;
  const int err = OsslDyn::getInstance()->init(&log);
  SecurityLog(err ? 0 : 2, "%s\n", log.c_str());
}

void Security::CopyCredentials(CredentialsMsg* creds) {
  creds->Clear();
  creds->set_uid(uid_);
  const uint32_t admin = adminGid_;
  creds->add_gids(admin);
  // The second place belongs to gids_[0], so it is added even when it equals the admin group. With
  // admin group 500, {100, 500, 7} gives 500, 100, 7, and {500, 7} gives 500, 500, 7. gids_ must
  // not be empty.
  creds->add_gids(gids_[0]);
  for (size_t i = 1; i < gids_.size(); ++i) {
    if (gids_[i] != admin) creds->add_gids(gids_[i]);
  }
  if (!username_.empty()) creds->set_username(username_);
}

void Security::SetAdminGid(uint32_t gid) { adminGid_ = gid; }

// ---- Sealing ---------------------------------------------------------------------------------

int Security::Encrypt(const uint8_t* key, int keyLen, const uint8_t* in, int inLen, uint8_t* out,
                      int outCapacity, int* encryptedLength, bool encryptAll) {
  if (!in || !out || !key) return EINVAL;
  if (encryptedLength) *encryptedLength = 0;
  if (inLen == 0) return 0;
  // The INT_MAX bound holds even with encryptAll, because GetEncryptedSize adds 32 to an int:
  // 2147483615 is the largest length for which that sum doesn't overflow. So this test must stay
  // before the next one.
  if (inLen < 0 || inLen > INT_MAX - kOverhead || (inLen > kMaxSealed && !encryptAll)) return E2BIG;
  if (outCapacity < GetEncryptedSize(inLen)) return ENOSPC;
  if (keyLen != kKeyLen) return EINVAL;
  uint8_t iv[kIvLen];
  const auto len = static_cast<uint32_t>(inLen);
  if (int err = GetAndUpdateIV(iv, len)) return err;
  // Goes in as the room in the output and comes back as the sealed size.
  uint32_t sealed = static_cast<uint32_t>(outCapacity);
  if (int err = gcmEncrypt(in, len, key, iv, out, &sealed)) return err;
  if (encryptedLength) *encryptedLength = static_cast<int>(sealed);
  return 0;
}

int Security::Encrypt(const uint8_t* key, int keyLen, const iovec* in, int numIn, const iovec* out,
                      int numOut, int* encryptedLength) {
  if (!in || !out || !key) return EINVAL;
  if (encryptedLength) *encryptedLength = 0;
  size_t len, capacity;
  if (int err = findTotalLengthIov(in, numIn, &len)) return err;
  if (len == 0) return 0;
  if (len > kMaxSealed) return E2BIG;
  if (int err = findTotalLengthIov(out, numOut, &capacity)) return err;
  // Can't overflow, as len is at most kMaxSealed here; that also makes the cast to 32 bits below
  // lossless.
  if (capacity < len + kOverhead) return ENOSPC;
  if (keyLen != kKeyLen) return EINVAL;
  uint8_t iv[kIvLen];
  if (int err = GetAndUpdateIV(iv, static_cast<uint32_t>(len))) return err;
  uint32_t sealed = 0;
  if (int err = gcmEncrypt(in, numIn, key, iv, out, numOut, &sealed)) return err;
  if (encryptedLength) *encryptedLength = static_cast<int>(sealed);
  return 0;
}

int Security::Encrypt(const Key* key, const uint8_t* in, int inLen, uint8_t* out, int outCapacity,
                      int* encryptedLength) {
  if (!key) return EINVAL;
  return Encrypt(AsBytes(key->key()), static_cast<int>(key->key().size()), in, inLen, out,
                 outCapacity, encryptedLength);
}

int Security::Encrypt(const Key* key, const iovec* in, int numIn, const iovec* out, int numOut,
                      int* encryptedLength) {
  if (!key) return EINVAL;
  return Encrypt(AsBytes(key->key()), static_cast<int>(key->key().size()), in, numIn, out, numOut,
                 encryptedLength);
}

int Security::Decrypt(const uint8_t* key, int keyLen, const uint8_t* in, int inLen, uint8_t* out,
                      int outCapacity, int* decryptedLength) {
  if (decryptedLength) *decryptedLength = 0;
  // Comes before the pointer and key checks, so empty data opens to empty data even with null
  // pointers.
  if (inLen == 0) return 0;
  // Nothing but vector and tag needs no output.
  if (!in || !key || keyLen != kKeyLen || inLen < 0 || outCapacity < 0 ||
      (!out && outCapacity > 0)) {
    return EINVAL;
  }
  uint32_t opened = static_cast<uint32_t>(outCapacity);
  if (int err = gcmDecrypt(in, static_cast<uint32_t>(inLen), key, out, &opened)) return err;
  if (decryptedLength) *decryptedLength = static_cast<int>(opened);
  return 0;
}

int Security::Decrypt(const Key* key, const uint8_t* in, int inLen, uint8_t* out, int outCapacity,
                      int* decryptedLength) {
  if (!key) return EINVAL;
  return Decrypt(AsBytes(key->key()), static_cast<int>(key->key().size()), in, inLen, out,
                 outCapacity, decryptedLength);
}

int Security::Decrypt(const Key* key, const iovec* in, int numIn, const iovec* out, int numOut,
                      int* decryptedLength) {
  if (decryptedLength) *decryptedLength = 0;
  if (!key || key->key().size() != kKeyLen || !in || !out) return EINVAL;
  uint32_t opened = 0;
  if (int err = gcmDecrypt(in, numIn, AsBytes(key->key()), out, numOut, &opened)) return err;
  if (decryptedLength) *decryptedLength = static_cast<int>(opened);
  return 0;
}

int Security::LPEncrypt(const Key* key, const uint8_t* in, int inLen, const uint8_t* iv,
                        uint8_t* out, int outCapacity) {
  if (!key || key->key().size() != kKeyLen || !in || !iv || !out || inLen < 0 || outCapacity < 0) {
    return EINVAL;
  }
  // Without the qualifier, the name would mean the member function itself.
  return fs::LPEncrypt(in, static_cast<uint32_t>(inLen), AsBytes(key->key()), iv, out,
                       static_cast<uint32_t>(outCapacity));
}

// Combining a byte with the same key stream twice restores it: 0x41 ^ 0x5a is 0x1b, and 0x1b ^
// 0x5a is 0x41 again. That needs the same key and vector as before.
int Security::LPDecrypt(const Key* key, const uint8_t* in, int inLen, const uint8_t* iv,
                        uint8_t* out, int outCapacity) {
  return LPEncrypt(key, in, inLen, iv, out, outCapacity);  // a key stream
}

// ---- Random numbers and digests --------------------------------------------------------------

uint64_t Security::GenerateRandomNumber() {
  uint64_t number;
  return generateRandom(reinterpret_cast<uint8_t*>(&number), sizeof(number)) ? 0 : number;
}

int Security::GenerateRandomBlock(uint8_t* buf, int len) {
  return len < 0 ? EINVAL : generateRandom(buf, static_cast<size_t>(len));
}

void Security::GenerateRandomKey(Key* key) {
  uint8_t bytes[kKeyLen];
  if (generateRandom(bytes, kKeyLen)) {
    // Drops a key that the object may have held before, so the caller can't go on with it by
    // mistake.
    key->clear_key();
  } else {
    key->set_key(bytes, kKeyLen);
  }
}

int Security::GetHash(int hashType, const uint8_t* in, int inLen, uint8_t* out, int outCapacity) {
  if (outCapacity < 32) return ENOSPC;
  return inLen < 0 ? EINVAL : sha256(in, static_cast<size_t>(inLen), out);
}

int Security::GetTierTokenKey(const Key* key, uint64_t time, Key* tokenKey) {
  if (key->key().size() < kKeyLen) return EINVAL;
  uint8_t seed[sizeof(time) + kKeyLen], digest[32];
  // Lowest byte first on any machine, so all compute the same key: time 0x0102 becomes 02 01 and
  // six zero bytes. Of a longer key, only the first 32 bytes follow.
  for (size_t i = 0; i < sizeof(time); ++i) seed[i] = static_cast<uint8_t>(time >> (8 * i));
  memcpy(seed + sizeof(time), key->key().data(), kKeyLen);
  if (int err = sha256(seed, sizeof(seed), digest)) return err;
  tokenKey->set_key(digest, sizeof(digest));
  return 0;
}

}  // namespace vexa::fs
