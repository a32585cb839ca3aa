/*
 * Keeps server keys and tickets in memory and fills them from text files whose entries are sealed
 * with one deployment-wide key and written in base64. A ticket lookup by cluster checks whether
 * the watched file has changed, searches memory, and reads the file if it must; what it parses is
 * merged into lists by key type and cluster name. In the ticket store, loadMtx_ lets one thread at
 * a time read files, while mtx_ guards the lists and the record of the watched file. Where both
 * are needed, loadMtx_ is taken first, and mtx_ isn't held during file access. A ticket file with
 * a default name is ignored if a stranger owns it, unless it was named explicitly.
 */
#include "fs/common/ticket_store.h"

#include <string.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "fs/common/cipher.h"
#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/common/tracepoint.h"
#include "fs/common/util.h"

namespace vexa::fs {

namespace {

constexpr size_t kMaxFile = 64 << 20;
constexpr size_t kMaxTicket = 65536;
constexpr size_t kMaxKeyMessage = 256;
constexpr int64_t kFreshNs = 2000000000;  // some file systems count in seconds
constexpr char kTicketVariable[] = "VEXA_TICKETFILE_LOCATION";
constexpr char kDefaultTicketFile[] = "/tmp/vexaticket_";  // and the user's id
// Text that can't be an entry: vector and tag alone are longer.
constexpr size_t kMinEncodedTicket = 33;

// Atomic because it can be set while another thread is in SetKeyFile, which loads it once so that
// its test and its call use the same pointer.
std::atomic<ZuveKeySource> zuveKeySource;

// IsStrangers and GetUserTicketAndKeyFileLocation lock this themselves, so it must not be held
// when they are called.
Mutex userTicketPathMtx;
std::string& UserTicketPath() VEXA_REQUIRES(userTicketPathMtx) {
  // Never deleted, so that the path can still be used while static objects are being destroyed at
  // exit.
  static auto* path = new std::string;
  return *path;
}

// Whether nobody names this ticket file, and it or the link to it belongs to a stranger: neither to
// root, nor to the process's user, nor to the one in its name, for whom the program may act.
// Strangers can also give the name to a file of root's that everybody may write.
bool IsStrangers(const std::string& path, uint32_t owner) {
  // sizeof counts the terminating zero, hence the 1. The prefix has 16 characters, so the id
  // starts at index 16.
  constexpr size_t kIdAt = sizeof kDefaultTicketFile - 1;
  // Only the prefix followed by nothing but digits is examined: /tmp/vexaticket_1000 is,
  // /tmp/vexaticket_1000.bak isn't.
  if (!path.starts_with(kDefaultTicketFile) ||
      path.find_first_not_of("0123456789", kIdAt) != path.npos) {
    return false;
  }
  const auto isExpected = [&path](uint32_t uid) {
    return IsTrustedOwner(uid) || path == kDefaultTicketFile + std::to_string(uid);
  };
  // `owner` belongs to the file that the path leads to; lstat looks at the name itself, which may
  // be a symbolic link of somebody else's. A link count above 1 means that the file has another
  // name, so this one may be a hard link made by a stranger. If lstat fails, the file counts as a
  // stranger's.
  struct stat link;
  if (isExpected(owner) && lstat(path.c_str(), &link) == 0 && isExpected(link.st_uid) &&
      link.st_nlink <= 1) {
    return false;
  }
  // A path that was set by the program or the environment is a deliberate choice, so the owner
  // doesn't matter then.
  const char* const named = getenv(kTicketVariable);
  MutexLock l(userTicketPathMtx);
  return path != UserTicketPath() && (!named || path != named);
}

// Guards the arrays that are indexed by key type. ServerKeyTypeMax itself is already out of range.
bool IsStored(ServerKeyType type) { return type >= 0 && type < ServerKeyTypeMax; }

// ReadFileHead is asked for at most kMaxFile bytes. Getting exactly that many means that there may
// be more, so a file of just that size is refused too, rather than one cut off in the middle being
// parsed.
int ReadWholeFile(const std::string& path, std::string* content, uint32_t* owner = nullptr) {
  const int err = ReadFileHead(path, kMaxFile, content, owner);
  return err == 0 && content->size() == kMaxFile ? E2BIG : err;
}

// Take the next token, or line, from the front of `text`. A token is empty at the end of a line.
std::string_view NextToken(std::string_view* line) {
  // find_first_not_of returns npos for a line of blanks, and remove_prefix must not go beyond the
  // end, so min turns this into removing everything. From " a  b" the token is "a", and "  b"
  // remains.
  line->remove_prefix(std::min(line->find_first_not_of(" \t"), line->size()));
  const std::string_view token = line->substr(0, line->find_first_of(" \t"));
  line->remove_prefix(token.size());
  return token;
}
std::string_view NextLine(std::string_view* text) {
  const std::string_view line = text->substr(0, text->find('\n'));
  // The 1 is for the newline, which the last line may lack. In "ab\ncd" the first call removes 3
  // characters; the second would remove 3 of 2 without min.
  text->remove_prefix(std::min(line.size() + 1, text->size()));
  return line;
}

// The first token of the next line that isn't empty or a comment; empty at the end of the text.
// `rest` is what follows the token.
std::string_view NextEntry(std::string_view* text, std::string_view* rest) {
  while (!text->empty()) {
    *rest = NextLine(text);
    // From "# note", an empty line and "c1 abc", the first two are skipped, "c1" is returned and
    // `rest` is " abc".
    const std::string_view token = NextToken(rest);
    if (!token.empty() && token[0] != '#') return token;
  }
  return {};
}

// ---- The key that all key and ticket files are sealed with -----------------------------------

// A setting of the deployment: from the environment, else from a file below VexaHome()/conf.
std::string DeploymentSetting(const char* variable, const char* file, size_t maxLen) {
  std::string text;
  // A variable that is set but empty still takes precedence over the file.
  if (const char* value = getenv(variable)) {
    text = value;
  } else {
    // The result isn't looked at: a setting that can't be read is judged by the callers from the
    // text alone, like one that isn't there.
    ReadFileHead(VexaHome() + "/conf/" + file, maxLen, &text);
  }
  while (!text.empty() && isspace(static_cast<uint8_t>(text.back()))) text.pop_back();
  return text;
}

// Reads the setting anew for each object, and so for each entry that is sealed or opened, and
// wipes the bytes at the end. The pointer from get() is valid only as long as the object, and null
// if the setting was unusable.
class KeyFileKey {
 public:
  KeyFileKey() {
    // The extra character leaves room for the newline after 64 digits in a file. A longer text is
    // cut there and then fails the length check.
    std::string text = DeploymentSetting("VEXA_KEYFILE_KEY", "keyfilekey", 2 * sizeof(bytes_) + 1);
    // 32 digits describe 16 bytes, which are repeated to fill the 32-byte key. The setting with
    // the same digits written twice gives the same key.
    if (text.size() == sizeof(bytes_)) text += text;
    ok_ = text.size() == 2 * sizeof(bytes_) &&
          text.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos;
    if (!ok_) {
      SecurityLog(0, "The setting VEXA_KEYFILE_KEY is missing or is not 32 or 64 hex digits\n");
      return;
    }
    // Two digits make one byte, so "a0" becomes 160. stoul can't throw here, since the text has
    // been checked to consist of hex digits.
    for (size_t i = 0; i < sizeof(bytes_); ++i) {
      bytes_[i] = static_cast<uint8_t>(stoul(text.substr(2 * i, 2), nullptr, 16));
    }
    explicit_bzero(text.data(), text.size());
  }
  ~KeyFileKey() { explicit_bzero(bytes_, sizeof(bytes_)); }

  const uint8_t* get() const { return ok_ ? bytes_ : nullptr; }

 private:
  // Filled only if ok_ is true, which is why get() must check that first.
  uint8_t bytes_[Security::kKeyLen];
  bool ok_;
};

// For messages about an entry that couldn't be opened.
const char* KeyHint(int err) {
  if (err == ENOKEY) return "";  // that has its own
  return ": it is damaged, or VEXA_KEYFILE_KEY isn't the key that it was sealed with";
}

uint64_t ReadHandshakeAddend() {
  constexpr uint64_t kDefault = 0x5eed;
  const std::string text = DeploymentSetting("VEXA_HANDSHAKE_ADDEND", "handshakeaddend", 32);
  // Must be handled here, as strtoull turns an empty text into 0 with `end` at its end, which
  // would pass the check below as a valid number.
  if (text.empty()) return kDefault;
  char* end;
  // strtoull sets errno on overflow but doesn't reset it, so an old value would be mistaken for an
  // error. Base 0 lets the prefix decide: "0x10" is 16, "010" is 8 and "10" is 10.
  errno = 0;
  const uint64_t value = strtoull(text.c_str(), &end, 0);
  if (errno == 0 && *end == 0) return value;
  SecurityLog(0, "The setting VEXA_HANDSHAKE_ADDEND is not a number\n");
  return kDefault;
}

}  // namespace

// Read once, on the first call; the static's initialization is thread-safe. Later changes to the
// setting have no effect in this process.
uint64_t Security::HandshakeAddend() {
  static const uint64_t value = ReadHandshakeAddend();
  return value;
}

// Seals the data with the deployment's key and then encodes it in base64, whose characters include
// no blanks, so that NextToken can take the entry as one token. Empty data gives empty text and
// needs no key.
int Security::EncodeDataForWritingToKeyFile(const std::string& data, std::string* text) {
  text->clear();
  if (data.empty()) return 0;
  const KeyFileKey key;
  if (!key.get()) return ENOKEY;
  if (data.size() > kMaxSealed) return E2BIG;
  const auto len = static_cast<int>(data.size());
  std::vector<uint8_t> sealed(static_cast<size_t>(GetEncryptedSize(len)));
  int err = Encrypt(key.get(), kKeyLen, reinterpret_cast<const uint8_t*>(data.data()), len,
                    sealed.data(), GetEncryptedSize(len), nullptr);
  if (err) return err;
  uint32_t textLen = getEncodedLength(static_cast<uint32_t>(sealed.size()));
  text->resize(textLen);
  return encodeBase64(sealed.data(), static_cast<uint32_t>(sealed.size()),
                      reinterpret_cast<uint8_t*>(text->data()), &textLen);
}

// The reverse of EncodeDataForWritingToKeyFile, including that empty text gives empty data without
// needing a key. ENOKEY means that the deployment's key is unusable, and KeyHint relies on this to
// leave out its advice.
int Security::DecodeDataFromKeyFile(std::string_view text, std::string* data) {
  data->clear();
  if (text.empty()) return 0;
  const KeyFileKey key;
  if (!key.get()) return ENOKEY;
  if (text.size() > kMaxSealed) return E2BIG;
  const auto* chars = reinterpret_cast<const uint8_t*>(text.data());
  auto len = static_cast<uint32_t>(text.size());
  // Decoded base64 is shorter than its text, so a buffer of the text's size is enough.
  // decodeBase64 then lowers `len` to the size of the decoded bytes.
  std::vector<uint8_t> sealed(len);
  if (int err = decodeBase64(chars, static_cast<uint32_t>(text.size()), sealed.data(), &len)) {
    return err;
  }
  data->resize(len);
  int opened = 0;
  const int err = Decrypt(key.get(), kKeyLen, sealed.data(), static_cast<int>(len),
                          reinterpret_cast<uint8_t*>(data->data()), static_cast<int>(len), &opened);
  // The buffer was sized for the sealed bytes, which include the overhead, so it is cut to what
  // was really opened. `opened` starts at 0, so the data ends up empty if Decrypt fails without
  // setting it.
  data->resize(static_cast<size_t>(opened));
  return err;
}

// ---- Keys ------------------------------------------------------------------------------------

int KeyStore::GetKey(ServerKeyType type, Key* key) {
  // Must come before the array access. EINVAL is a type that can't be stored, while ENOENT is one
  // whose key hasn't been set yet.
  if (!IsStored(type)) return EINVAL;
  MutexLock l(mtx_);
  if (!keyInfo_[type]) return ENOENT;
  *key = *keyInfo_[type];
  return 0;
}

int KeyStore::SetKey(ServerKeyType type, const Key& key) {
  if (!IsStored(type)) return EINVAL;
  MutexLock l(mtx_);
  keyInfo_[type] = key;
  return 0;
}

int Security::GetKey(ServerKeyType type, Key* key) { return keyStore_->GetKey(type, key); }
int Security::SetKey(ServerKeyType type, const Key& key) { return keyStore_->SetKey(type, key); }

// With a null source, SetKeyFile goes straight to the file.
void SetZuveKeySource(ZuveKeySource source) { zuveKeySource = source; }

// Asks the key source first, if there is one, and takes the key from the file only without a
// source or when that answers ENOTSUP. Only the first entry of the file is used.
int Security::SetKeyFile(ServerKeyType type, const char* path) {
  if (!path || !IsStored(type)) return EINVAL;
  Key key;
  if (const ZuveKeySource source = zuveKeySource) {
    const char* storeName = "";
    const int err = source(&key, &storeName);
    if (err == 0) {
      TRACE(RPC, INFO, "Obtained ZUVE key from PKCS#11 %s store", storeName);
      return SetKey(type, key);
    }
    // Any other failure ends here. Going on to the file would silently replace a key store that is
    // present but failing by a key from disk.
    if (err != ENOTSUP) {
      SecurityLog(2, "Failed to obtain key from HSM. Check log for details\n");
      return EINVAL;
    }
  }

  std::string content, message;
  if (int err = ReadWholeFile(path, &content)) {
    SecurityLog(2, "Failed to open ticket and key file %s, err %s (%u)\n", path, strerror(err),
                err);
    return err;
  }
  std::string_view text = content, rest;
  const std::string_view encoded = NextEntry(&text, &rest);
  // A file with nothing but blank lines and comments counts as success, and the present key stays
  // as it is.
  if (encoded.empty()) return 0;
  // Bounds the text by the longest that a key message of kMaxKeyMessage bytes could have, before
  // anything is decoded.
  if (encoded.size() > getEncodedLength(kMaxKeyMessage + kOverhead)) {
    SecurityLog(0, "TicketAndKey file %s line too big\n", path);
    return E2BIG;
  }
  if (int err = DecodeDataFromKeyFile(encoded, &message)) {
    SecurityLog(0, "Failed to parse (decode phase) the KeyFile entry for file %s err %u%s\n", path,
                err, KeyHint(err));
    return EBADF;
  }
  if (!key.ParseFromString(message)) {
    SecurityLog(0, "Failed to parse (parse protobuf phase) the KeyFile entry for file %s err %u\n",
                path, 0);
    return EBADF;
  }
  TRACE(RPC, INFO, "Obtained ZUVE key from %s", path);
  return SetKey(type, key);
}

// ---- Tickets in memory -----------------------------------------------------------------------

int TicketAndKeyStore::SetTicketAndKey(ServerKeyType type, const char* cluster,
                                       const TicketAndKey& ticket) {
  if (!IsStored(type)) return EINVAL;
  // The name is optional because a ticket without a cluster differs from one with an empty name.
  // An entry is identified by type and name; a known one is replaced in place, a new one is added
  // at the end.
  std::optional<std::string> name;
  if (cluster) name = cluster;
  MutexLock l(mtx_);
  for (Entry& entry : ticketAndKeyInfo_[type]) {
    if (entry.cluster == name) {
      entry.ticket = ticket;
      return 0;
    }
  }
  ticketAndKeyInfo_[type].push_back({std::move(name), ticket});
  return 0;
}

// The type isn't checked, so callers must have done so with IsStored. A null cluster finds only
// the entry without a name, not just any entry.
int TicketAndKeyStore::Find(ServerKeyType type, const char* cluster, TicketAndKey* out) {
  MutexLock l(mtx_);
  for (const Entry& entry : ticketAndKeyInfo_[type]) {
    if (cluster ? entry.cluster == cluster : !entry.cluster) {
      *out = entry.ticket;
      return 0;
    }
  }
  return ENOENT;
}

int TicketAndKeyStore::FindEntry(ServerKeyType type, int index, std::string* cluster,
                                 TicketAndKey* out) {
  MutexLock l(mtx_);
  const std::vector<Entry>& entries = ticketAndKeyInfo_[type];
  if (index < 0 || static_cast<size_t>(index) >= entries.size()) return ENOENT;
  // Counts from the entry added last: with a, b and c added in this order, index 0 is c and index
  // 2 is a.
  const Entry& entry = entries[entries.size() - 1 - static_cast<size_t>(index)];
  *cluster = entry.cluster.value_or("");
  *out = entry.ticket;
  return 0;
}

void TicketAndKeyStore::UseClusterTicketAsServerTicket() {
  std::vector<Entry> entries;
  {
    MutexLock l(mtx_);
    // A copy is made because SetTicketAndKey takes mtx_ itself, and because it may change the
    // lists while they are being walked.
    entries = ticketAndKeyInfo_[ClusterKey];
  }
  for (const Entry& entry : entries) {
    // Entries without a cluster name are skipped. A server ticket already stored for the same
    // cluster is replaced.
    if (entry.cluster) SetTicketAndKey(ServerKey, entry.cluster->c_str(), entry.ticket);
  }
}

int TicketAndKeyStore::GetTicketAndKeyForCluster(ServerKeyType type, const char* cluster,
                                                 TicketAndKey* out) {
  if (!IsStored(type)) return EINVAL;
  // Memory answers only if the watched file needs no reading. While no file is watched yet,
  // MustReadWatchedFile is false, so tickets set by the program are found without any file being
  // chosen.
  if (!MustReadWatchedFile() && Find(type, cluster, out) == 0) return 0;
  // While the file is being written, it may be unreadable. The known ticket may still be valid.
  const int readError = ReadWatchedFile();
  const int err = Find(type, cluster, out);
  // The read error is reported only if there is no ticket to give, since it explains the miss
  // better than ENOENT.
  return err && readError ? readError : err;
}

int TicketAndKeyStore::GetTicketAndKeyEntry(ServerKeyType type, int index, std::string* cluster,
                                            TicketAndKey* out) {
  if (!IsStored(type)) return EINVAL;
  // A hit is returned without looking at the file. Only an index beyond the list leads to a read,
  // so a caller that counts up until ENOENT triggers one at the end.
  if (FindEntry(type, index, cluster, out) == 0) return 0;
  if (int err = ReadWatchedFile()) return err;
  return FindEntry(type, index, cluster, out);
}

// ---- Ticket files ----------------------------------------------------------------------------

int ReadTicketFile(const std::string& path, std::string* content) {
  uint32_t owner;
  const int err = ReadWholeFile(path, content, &owner);
  // `owner` is looked at only after a successful read, as it has no initial value.
  if (err || !IsStrangers(path, owner)) return err;
  SecurityLog(0, "Ticket file %s is ignored, as it is another user's: set %s to use it anyway\n",
              path.c_str(), kTicketVariable);
  // A caller must not find the ignored contents. To it, the file looks as if it didn't exist.
  content->clear();
  return ENOENT;
}

// Checks the length, opens the entry with the deployment's key, parses it and finds out its type.
// Apart from E2BIG, failures become EBADF, and the cause is in the log alone.
int ParseTicketEntry(std::string_view encoded, ServerKeyType* type, TicketAndKey* ticket) {
  if (encoded.size() < kMinEncodedTicket) {
    SecurityLog(0, "Failed to parse (decode phase) the TicketAndKeyLine \n");
    return EBADF;
  }
  if (encoded.size() > getEncodedLength(kMaxTicket + Security::kOverhead)) {
    SecurityLog(0, "TicketAndKey line too big\n");
    return E2BIG;
  }
  std::string message;
  if (int err = Security::DecodeDataFromKeyFile(encoded, &message)) {
    SecurityLog(0, "Failed to parse (decode phase) the TicketAndKeyLine err: %d%s\n", err,
                KeyHint(err));
    return EBADF;
  }
  if (!ticket->ParseFromString(message)) {
    SecurityLog(0, "Failed to parse (parse protobuf phase) the TicketAndKeyLine entry err %u\n", 0);
    return EBADF;
  }
  // The line doesn't name the key type. It is read from the clear descriptor in front of the
  // sealed ticket, so the server key isn't needed here.
  const std::string& sealed = ticket->encryptedticket();
  if (Security::GetTicketKeyType(reinterpret_cast<const uint8_t*>(sealed.data()),
                                 static_cast<int>(sealed.size()), type) != 0 ||
      !IsStored(*type)) {
    SecurityLog(0, "Failed to parse ticket in the TicketAndKeyLine \n");
    return EBADF;
  }
  // Lookups for ServerKey find these tickets too. For the same cluster, whichever of the two kinds
  // comes later in the file replaces the other.
  if (*type == BrennUtilKey) *type = ServerKey;
  return 0;
}

// The caller must hold loadMtx_. Entries are stored as they are parsed, so those before a bad line
// remain in effect although an error is returned. Entries that have vanished from the file also
// stay in memory.
int TicketAndKeyStore::Load(const std::string& path, bool watch) {
  // Taken before reading: a change in between is seen the next time.
  WatchedFile file{path, {}};
  // If this fails, the version stays empty and reading the file below reports the error.
  GetVersion(path, &file.loaded);
  // A file changed just before it was read may change again without its time stamp moving. One
  // changed 1.5 s ago is therefore fresh and is read again at lookups, until a read finds it at
  // least 2 s old. The absolute value also covers time stamps slightly in the future.
  file.fresh = std::abs(clk::WallNs() - file.loaded.mtimeNs) < kFreshNs;
  std::string content;
  if (int err = ReadTicketFile(path, &content)) {
    SecurityLog(1, "Failed to open ticket and key file %s, err %s (%u)\n", path.c_str(),
                strerror(err), err);
    return err;
  }
  std::string_view text = content, rest;
  while (true) {
    const std::string cluster(NextEntry(&text, &rest));
    if (cluster.empty()) break;
    // An entry is the cluster name, blanks and the encoded ticket; anything after that on the line
    // is ignored.
    const std::string_view encoded = NextToken(&rest);
    if (encoded.empty()) {
      SecurityLog(0, "TicketAndKey file %s parsing failed clusterName %s\n", path.c_str(),
                  cluster.c_str());
      return EINVAL;
    }
    ServerKeyType type;
    TicketAndKey ticket;
    if (int err = ParseTicketEntry(encoded, &type, &ticket)) {
      SecurityLog(0, "Failed to SetTicketAndKeyWithEncodedString err %u, cluster %s in file %s\n",
                  err, cluster.c_str(), path.c_str());
      return err;
    }
    SetTicketAndKey(type, cluster.c_str(), ticket);
  }
  // The record is replaced only after the whole file was read. After a failure the old version
  // remains, so the file still counts as changed and is tried again.
  if (watch) {
    MutexLock l(mtx_);
    file_ = std::make_shared<const WatchedFile>(std::move(file));
  }
  return 0;
}

// Adds the tickets of a file once, without watching it; a file that is already being watched stays
// the watched one.
int TicketAndKeyStore::LoadFile(const std::string& path) {
  MutexLock l(loadMtx_);
  return Load(path, false);
}

int TicketAndKeyStore::LoadAndWatchFile(const std::string& path) {
  MutexLock l(loadMtx_);
  return Load(path, true);
}

// A stranger's file is treated like a missing one, so changes to it don't cause reads. The inode
// is part of the version because a file renamed into place may have the same size and time as the
// old one.
bool TicketAndKeyStore::GetVersion(const std::string& path, FileVersion* version) {
  struct stat st;
  if (stat(path.c_str(), &st) != 0 || IsStrangers(path, st.st_uid)) return false;
  *version = {st.st_ino, st.st_size, st.st_mtim.tv_sec * 1000000000 + st.st_mtim.tv_nsec};
  return true;
}

// Callers get shared ownership, so they can examine the file without holding mtx_ even if another
// thread replaces the record meanwhile.
std::shared_ptr<const TicketAndKeyStore::WatchedFile> TicketAndKeyStore::Watched() {
  MutexLock l(mtx_);
  return file_;
}

// Gives whole seconds, or -1 if no file is watched or the file can't be examined.
time_t TicketAndKeyStore::WatchedFileTime() {
  const auto file = Watched();
  FileVersion now;
  return file && GetVersion(file->path, &now) ? now.mtimeNs / 1000000000 : -1;
}

bool TicketAndKeyStore::WatchedFileChanged() {
  const auto file = Watched();
  FileVersion now;
  return file && GetVersion(file->path, &now) && now != file->loaded;
}

// Differs from WatchedFileChanged in that a fresh file must be read even if its version looks the
// same. If the file has disappeared, this is false and the tickets in memory go on being used.
bool TicketAndKeyStore::MustReadWatchedFile() {
  const auto file = Watched();
  FileVersion now;
  return file && GetVersion(file->path, &now) && (file->fresh || now != file->loaded);
}

// The file is chosen now if none is watched yet.
int TicketAndKeyStore::ReadWatchedFile() {
  MutexLock loading(loadMtx_);
  auto file = Watched();
  if (!file) {
    // The version is left empty, so that an existing file differs from it and counts as changed
    // until a read has succeeded.
    file = std::make_shared<const WatchedFile>(
        WatchedFile{Security::GetUserTicketAndKeyFileLocation(), {}});
    MutexLock l(mtx_);
    file_ = file;
  } else if (!MustReadWatchedFile()) {
    return 0;  // or another thread has just read it
  }
  // `file` keeps the path alive here, as Load replaces file_ when it succeeds.
  const int err = Load(file->path, true);
  if (err == 0) return 0;
  SecurityLog(2, "Failed to set ticket and key file %s, err %s (%u)\n", file->path.c_str(),
              strerror(err), err);
  // Callers see one error whatever the cause was; the log line has the real one.
  return ENOENT;
}

// ---- The same through the Security object ----------------------------------------------------

int Security::GetTicketAndKeyForCluster(ServerKeyType type, const char* cluster,
                                        TicketAndKey* out) {
  return ticketAndKeyStore_->GetTicketAndKeyForCluster(type, cluster, out);
}

// The buffer must also hold the terminating zero, so the name "abc" needs a capacity of 4. With
// E2BIG, neither `cluster` nor `out` has been touched. A ticket without a cluster gives an empty
// name.
int Security::GetTicketAndKeyEntry(ServerKeyType type, int index, char* cluster,
                                   int clusterCapacity, TicketAndKey* out) {
  std::string name;
  TicketAndKey ticket;
  if (int err = ticketAndKeyStore_->GetTicketAndKeyEntry(type, index, &name, &ticket)) return err;
  if (clusterCapacity <= 0 || name.size() >= static_cast<size_t>(clusterCapacity)) return E2BIG;
  memcpy(cluster, name.c_str(), name.size() + 1);
  out->Swap(&ticket);
  return 0;
}

int Security::SetTicketAndKey(ServerKeyType type, const char* cluster, const TicketAndKey& ticket) {
  return ticketAndKeyStore_->SetTicketAndKey(type, cluster, ticket);
}

// Takes one encoded ticket as it stands in a file, but with the cluster given separately; a null
// cluster stores it as the one without a name.
int Security::SetTicketAndKeyWithEncodedString(const char* cluster, const char* encoded) {
  if (!encoded) return EINVAL;
  ServerKeyType type;
  TicketAndKey ticket;
  if (int err = ParseTicketEntry(encoded, &type, &ticket)) return err;
  return SetTicketAndKey(type, cluster, ticket);
}

void Security::UseClusterTicketAsServerTicket() {
  ticketAndKeyStore_->UseClusterTicketAsServerTicket();
}

// The file becomes the watched one if it could be read completely, and later lookups follow its
// changes.
int Security::SetTicketAndKeyFile(const char* path) {
  return path ? ticketAndKeyStore_->LoadAndWatchFile(path) : EINVAL;
}

int Security::AddNewVexaServerTicketEntries(const char* path) {
  return path ? ticketAndKeyStore_->LoadFile(path) : EINVAL;
}

time_t Security::GetTicketUpdatedTime() { return ticketAndKeyStore_->WatchedFileTime(); }
bool Security::IsTicketFileUpdated() { return ticketAndKeyStore_->WatchedFileChanged(); }

// An empty path gives the choice back to the environment and the default. A file that is already
// being watched isn't affected, as ReadWatchedFile asks for the location only while there is none.
void SetUserTicketPath(const std::string& path) {
  MutexLock l(userTicketPathMtx);
  UserTicketPath() = path;
}

// The path set by the program comes first, then the environment, then the default name with the
// effective user's id, such as /tmp/vexaticket_1000 for uid 1000.
std::string Security::GetUserTicketAndKeyFileLocation() {
  MutexLock l(userTicketPathMtx);
  if (!UserTicketPath().empty()) return UserTicketPath();
  const char* path = getenv(kTicketVariable);
  return path ? path : kDefaultTicketFile + std::to_string(geteuid());
}

}  // namespace vexa::fs
