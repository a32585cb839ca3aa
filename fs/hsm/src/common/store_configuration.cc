/*
 * Turns the key store's configuration into a sealed text file and back. Writing runs from
 * makePayload() through serializeToArray(), which seals the PIN and then the payload, to
 * writeConfigFile(), which adds hex digits and the first and last lines; reading goes the other
 * way through parseFromArray() and parsePayload(). Both directions go by the table from fields(),
 * which ties an entry's type to a member of the object. The PIN has to be opened first, because
 * the payload's key is derived from it. Derived classes supply the file's name, magic number and
 * kind, and may replace the table.
 */
#include "fs/hsm/src/common/store_configuration.h"

#include <string.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>

#include "fs/common/cipher.h"
#include "fs/common/newfile.h"
#include "fs/common/util.h"
#include "fs/hsm/src/common/administrator.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/osslcrypto.h"
#include "fs/hsm/src/common/text.h"

namespace vexa::fs::hsm {

constexpr uint32_t kVersion = 1;
constexpr size_t kHeaderSize = 12;      // of the sealed part: its length, version, magic number
constexpr size_t kEntryHeaderSize = 8;  // length and type
constexpr size_t kBytesInLine = 40;     // of the file
// The limit that readConfigFile() passes for one file: 64 MiB.
constexpr size_t kMaxStore = 64 << 20;

static const uint8_t* Bytes(std::string_view s) {
  return reinterpret_cast<const uint8_t*>(s.data());
}
static uint8_t* Bytes(std::string* s) { return reinterpret_cast<uint8_t*>(s->data()); }

// ---- Numbers: 32 bits, the lowest byte first ---------------------------------------------------

static void PutNumber(uint32_t number, std::string* out) {
  // The cast keeps the lowest eight bits of each shift: 258 is appended as the bytes 2, 1, 0, 0.
  for (int shift = 0; shift < 32; shift += 8) *out += static_cast<char>(number >> shift);
}

// Take bytes from the front; false when there are too few.
static bool TakeBytes(std::string_view* data, size_t length, std::string_view* bytes) {
  // Nothing is taken on failure. On success `bytes` points into the caller's data, which has to
  // outlive it.
  if (data->size() < length) return false;
  *bytes = data->substr(0, length);
  data->remove_prefix(length);
  return true;
}
// Missing high bytes count as zero and bytes after the fourth are ignored, so an entry without
// data gives 0.
static uint32_t ToNumber(std::string_view bytes) {
  uint32_t number = 0;
  for (size_t i = 0; i < std::min<size_t>(bytes.size(), 4); ++i) {
    // The cast to uint8_t comes first because char may be signed: a byte of 200 would otherwise be
    // widened with one bits and spoil the higher bytes.
    number |= static_cast<uint32_t>(static_cast<uint8_t>(bytes[i])) << (8 * i);
  }
  return number;
}
static bool TakeNumber(std::string_view* data, uint32_t* number) {
  std::string_view bytes;
  if (!TakeBytes(data, 4, &bytes)) return false;
  *number = ToNumber(bytes);
  return true;
}
// Reads what SealBlock() appends: a length of four bytes, then that many bytes. A length that goes
// past the end of the data makes TakeBytes() fail.
static bool TakeBlock(std::string_view* data, std::string_view* bytes) {
  uint32_t length;
  return TakeNumber(data, &length) && TakeBytes(data, length, bytes);
}

// ---- Keys and sealing --------------------------------------------------------------------------

namespace {

// The key for the PIN comes from a pass phrase that all programs of a deployment share: the setting
// VEXA_HSM_PASSPHRASE, 16 printable characters. Where that isn't in the environment,
// VEXA_HOME/conf/hsmpassphrase holds it.
bool GetPassPhrase(Secret* phrase) {
  constexpr size_t kLength = 16;
  if (const char* value = getenv("VEXA_HSM_PASSPHRASE")) {
    phrase->assign(value);
  } else {
    // More room than the text needs, so that it isn't moved while it grows and leaves no copy
    // behind.
    phrase->reserve(2 * kLength);
    // Two bytes more than the phrase allow for a line end of two characters. They also expose a
    // phrase that is too long: with 17 characters the size check below fails, instead of the
    // phrase being cut to 16.
    ReadFileHead(VexaHome() + "/conf/hsmpassphrase", kLength + 2, phrase);
    while (phrase->ends_with('\n') || phrase->ends_with('\r')) phrase->pop_back();
  }
  const bool good =
      phrase->size() == kLength &&
      std::all_of(phrase->begin(), phrase->end(), [](char c) { return c >= ' ' && c < 127; });
  if (!good) {
    HSM_LOG(kHsmError, "The setting VEXA_HSM_PASSPHRASE is missing or is not 16 characters long");
  }
  return good;
}

// The serial number goes into the key, so one phrase gives different keys for different tokens. It
// is passed as a C string and ends at its first zero byte.
int DeriveKey(const std::string& password, const std::string& serial, Secret* key) {
  key->resize(kKeyLength);
  return getAESKeyFromPassword(password.data(), static_cast<uint32_t>(password.size()),
                               serial.c_str(), Bytes(key), kKeyLength);
}

int DerivePinKey(const std::string& serial, Secret* key) {
  Secret phrase;
  return GetPassPhrase(&phrase) ? DeriveKey(phrase, serial, key) : ENOKEY;
}

// Appends to `out`, so that serializeToArray() can put two blocks one after the other. Something
// is appended even when encryption fails; callers have to go by the result.
int SealBlock(const Secret& key, const std::string& plain, std::string* out) {
  auto length = gcm_get_encrypted_buffer_length(static_cast<uint32_t>(plain.size()));
  std::string sealed(length, '\0');
  const int err = gcm_encrypt(Bytes(plain), static_cast<uint32_t>(plain.size()), Bytes(key),
                              Bytes(&sealed), &length);
  PutNumber(length, out);
  *out += sealed;
  return err;
}

int OpenBlock(const Secret& key, std::string_view sealed, Secret* plain) {
  auto length = gcm_get_plaintext_buffer_length(static_cast<uint32_t>(sealed.size()));
  plain->resize(length);
  return gcm_decrypt(Bytes(sealed), static_cast<uint32_t>(sealed.size()), Bytes(key), Bytes(plain),
                     &length);
}

// The same without a message when the key is another one.
bool Opens(const Secret& key, std::string_view sealed, Secret* plain) {
  auto length = gcm_get_plaintext_buffer_length(static_cast<uint32_t>(sealed.size()));
  // The sealed form of an empty text is the shortest possible block, so anything below that is
  // turned away before the buffer is sized.
  if (sealed.size() < gcm_get_encrypted_buffer_length(0)) return false;
  plain->resize(length);
  // GCM verifies a tag, so a wrong key shows as an error and not as garbled text. parseFromArray()
  // relies on this to find the token by trial.
  return gcmDecrypt(Bytes(sealed), static_cast<uint32_t>(sealed.size()), Bytes(key), Bytes(plain),
                    &length) == 0;
}

}  // namespace

// The PIN leads to the payload's key, so it mustn't stay in freed memory. Unlike a plain memset,
// explicit_bzero isn't optimised away.
StoreConfiguration::~StoreConfiguration() { explicit_bzero(_userPin.data(), _userPin.size()); }

// ---- Entries -----------------------------------------------------------------------------------

std::vector<StoreConfiguration::Field> StoreConfiguration::fields() {
  // Where the last value is true, an entry without data erases the member; the ids lack it, so an
  // empty entry leaves an earlier id in place. The pointers lead into this object and are valid
  // only while it lives.
  return {
      {DATA_ENABLE, nullptr, &_enabled},
      {DATA_CORE_KEK_UUID, &_coreKekUUID},
      {DATA_CORE_KEK_CHECKSUM, &_coreKekChecksum, nullptr, true},
      {DATA_COMMON_KEK_UUID, &_commonKekUUID},
      {DATA_COMMON_KEK_CHECKSUM, &_commonKekChecksum, nullptr, true},
      {DATA_ENCRYPTED_ZUVE_KEY, &_encryptedZUVEKey, nullptr, true},
      {DATA_ZUVE_KEY_UUID, &_zuveKeyUUID},
      {DATA_ZUVE_KEY_CHECKSUM, &_zuveKeyChecksum, nullptr, true},
      {DATA_ENCRYPTED_DARE_KEY, &_encryptedDareKey, nullptr, true},
      {DATA_DARE_KEY_UUID, &_dareKeyUUID},
      {DATA_DARE_KEY_CHECKSUM, &_dareKeyChecksum, nullptr, true},
  };
}

void StoreConfiguration::makePayload(std::string* payload) const {
  // The fields are only read.
  const std::vector<Field> all = const_cast<StoreConfiguration*>(this)->fields();
  // With these eleven fields and no text set, the sum is 12 + 11 * 8 + 4 = 104 bytes. The 4 is for
  // _enabled, which takes its room even when it is 0.
  size_t length = kHeaderSize;
  for (const Field& field : all) length += kEntryHeaderSize + field.length();
  payload->reserve(length);  // once, because a secret text mustn't be reallocated
  PutNumber(static_cast<uint32_t>(length), payload);
  PutNumber(kVersion, payload);
  PutNumber(getMagicNumber(), payload);
  for (const Field& field : all) {
    PutNumber(static_cast<uint32_t>(field.length()), payload);
    PutNumber(field.type, payload);
    if (field.number) {
      PutNumber(*field.number, payload);
    } else {
      *payload += *field.bytes;
    }
  }
}

// A type that isn't in the table matches nothing, so unknown entries are skipped without an error.
// A member whose entry is absent from the file keeps its value.
void StoreConfiguration::apply(PayloadType type, std::string_view data) {
  for (const Field& field : fields()) {
    if (field.type != type) continue;
    if (field.number) {
      *field.number = ToNumber(data);
    } else if (!data.empty() || field.clears) {
      *field.bytes = data;
    }
  }
}

int StoreConfiguration::parsePayload(std::string_view payload) {
  uint32_t length, version, magic;
  if (!TakeNumber(&payload, &length) || !TakeNumber(&payload, &version) ||
      !TakeNumber(&payload, &magic) || magic != getMagicNumber()) {
    HSM_LOG(kHsmError, "Corrupted configuration file");
    return EIO;
  }
  if (version != kVersion) {
    HSM_LOG(kHsmError, "Corrupted configuration. Expected version %d, found %d", kVersion, version);
    return EIO;
  }
  // From here on `length` is that of one entry's data, without the eight bytes in front of it.
  while (!payload.empty()) {
    uint32_t type;
    std::string_view data;
    if (!TakeNumber(&payload, &length) || !TakeNumber(&payload, &type) ||
        !TakeBytes(&payload, length, &data)) {
      HSM_LOG(kHsmError, "Corrupted configuration file");
      return EIO;
    }
    apply(static_cast<PayloadType>(type), data);
  }
  return 0;
}

// ---- The sealed form ---------------------------------------------------------------------------

int StoreConfiguration::serializeToArray(std::string* out) const {
  out->clear();
  if (!valid()) {
    HSM_LOG(kHsmError, "Invalid file configuration, cannot serialize");
    return EIO;
  }
  // `key` serves twice: first it comes from the pass phrase and seals the PIN, then from the PIN
  // and seals the payload. parseFromArray() expects the blocks in this order.
  Secret key;
  if (const int err = DerivePinKey(_serial, &key)) {
    HSM_LOG(kHsmError, "Cannot get user PIN key");
    return err;
  }
  if (const int err = SealBlock(key, _userPin, out)) {
    HSM_LOG(kHsmError, "Cannot encrypt user PIN");
    return err;
  }
  if (const int err = DeriveKey(_userPin, _serial, &key)) {
    HSM_LOG(kHsmError, "Cannot get payload key");
    return err;
  }
  Secret payload;
  makePayload(&payload);
  const int err = SealBlock(key, payload, out);
  if (err) HSM_LOG(kHsmError, "Cannot encrypt payload");
  return err;
}

int StoreConfiguration::parseFromArray(std::string_view data, std::vector<std::string> serials) {
  // Twelve bytes of header and eight for each of eleven fields make 100 here. This is a quick
  // refusal before a key is derived; the blocks are still checked one by one below.
  const size_t least = kHeaderSize + kEntryHeaderSize * fields().size();
  if (data.size() < least) {
    HSM_LOG(kHsmError, "Invalid configuration length, expected minimum %zu, obtained %zu", least,
            data.size());
    return EINVAL;
  }
  std::string_view sealedPin, sealedPayload;
  if (!TakeBlock(&data, &sealedPin) || !TakeBlock(&data, &sealedPayload)) {
    HSM_LOG(kHsmError, "Corrupted configuration file");
    return EIO;
  }
  Secret phrase, key, pin, payload;
  if (!GetPassPhrase(&phrase)) {
    HSM_LOG(kHsmError, "Cannot derive AES user pin key");
    return ENOKEY;
  }
  if (serials.empty()) serials = {_serial};
  // Tries the serial numbers in turn until the key from one of them opens the PIN, which is then
  // left in `pin`. Failed attempts are normal here, hence the quiet Opens() and not OpenBlock().
  const auto owner = std::find_if(serials.begin(), serials.end(), [&](const std::string& serial) {
    return DeriveKey(phrase, serial, &key) == 0 && Opens(key, sealedPin, &pin);
  });
  if (owner == serials.end()) {
    HSM_LOG(
        kHsmError,
        "Cannot decrypt user PIN: its token is missing, or VEXA_HSM_PASSPHRASE isn't the phrase "
        "that it was sealed with");
    return EIO;
  }
  // The object changes from here on: if the payload can't be opened or parsed afterwards, the
  // serial number and PIN are already those of the file.
  _serial = *owner;
  _userPin = pin.c_str();  // up to a zero byte
  if (const int err = DeriveKey(pin, _serial, &key)) {
    HSM_LOG(kHsmError, "Cannot get payload key");
    return err;
  }
  if (const int err = OpenBlock(key, sealedPayload, &payload)) {
    HSM_LOG(kHsmError, "Decryption of configuration payload failed");
    return err;
  }
  return parsePayload(payload);
}

// ---- The file ----------------------------------------------------------------------------------

std::string StoreConfiguration::configFilePath() const { return VexaHome() + getConfigFileName(); }

std::string StoreConfiguration::beginLine() const {
  return std::string("-----BEGIN ENCRYPTED ") + kind() + " CONFIGURATION-----";
}
std::string StoreConfiguration::endLine() const {
  return std::string("-----END ENCRYPTED ") + kind() + " CONFIGURATION-----";
}

bool StoreConfiguration::exists() const {
  struct stat unused;
  // Other errors, such as a directory that may not be searched, count as an existing file.
  // readConfigFile() then tries to open it and logs the reason, where a missing file gives -1
  // without a message.
  return stat(configFilePath().c_str(), &unused) == 0 || (errno != ENOENT && errno != ENOTDIR);
}

int StoreConfiguration::readConfigFile(const std::vector<std::string>& serials) {
  const std::string path = configFilePath();
  if (!exists()) return -1;
  std::string content, data;
  if (const int err = ReadFileHead(path, kMaxStore, &content)) {
    HSM_LOG(kHsmError, "Unable to open configuration file %s: %s", path.c_str(), strerror(err));
    return -1;
  }
  bool begun = false;
  for (std::string_view text = content; !text.empty();) {
    const std::string_view line = text.substr(0, text.find('\n'));
    // The last line may lack its line end. Then line.size() + 1 is one more than what is left, and
    // remove_prefix() mustn't go past the end.
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (trim_whitespace(line).empty()) continue;
    if (!begun) {
      // The first line that isn't blank has to be the opening line of this kind. If not, the loop
      // ends with `begun` still false, which is reported below.
      begun = line.starts_with(beginLine());
      if (!begun) break;
      continue;
    }
    if (line == endLine()) break;
    uint8_t bytes[kBytesInLine];
    // Holds the room before the call and the count after it, so it is set anew for each line. More
    // than 80 digits don't fit and are refused.
    uint32_t length = sizeof bytes;
    if (hexadecimalToBinary(line, bytes, &length) != 0) {
      HSM_LOG(kHsmError, "Unable to convert hex to binary. Configurations may be corrupted: %s",
              path.c_str());
      return -1;
    }
    data.append(reinterpret_cast<const char*>(bytes), length);
  }
  if (!begun) {
    HSM_LOG(kHsmError, "Corrupted configuration file %s", path.c_str());
    return -1;
  }
  if (parseFromArray(data, serials) != 0) {
    HSM_LOG(kHsmError, "Error parsing configuration file %s", path.c_str());
    return -1;
  }
  return 0;
}

// False after a message.
static bool GiveToAdministrator(int fd, const std::string& path) {
  uint32_t uid, gid;
  if (get_vexa_uid_and_gid(&uid, &gid) != 0) {
    HSM_LOG(kHsmError, "Cannot get UID and/or GID of vexa cluster administrator");
    return false;
  }
  HSM_LOG(kHsmInfo, "Obtained vexa UID %d, GID %d", uid, gid);
  if (fchown(fd, uid, gid) != 0) {
    HSM_LOG(kHsmError, "Unable to set UID and GID of configuration %s to vexa user %d:%d",
            path.c_str(), uid, gid);
    return false;
  }
  HSM_LOG(kHsmInfo, "Successfully set ownership of %s to Vexa administrator (%d:%d)", path.c_str(),
          uid, gid);
  return true;
}

int StoreConfiguration::writeConfigFile() {
  std::string data;
  if (serializeToArray(&data) != 0) return -1;
  std::string text = beginLine() + "\n";
  // 100 bytes of data give lines of 80, 80 and 40 digits.
  for (size_t i = 0; i < data.size(); i += kBytesInLine) {
    // One more than the digits, for the zero byte that binaryToHexadecimal() insists on.
    char digits[2 * kBytesInLine + 1];
    uint32_t length = sizeof digits;
    const size_t count = std::min(kBytesInLine, data.size() - i);
    binaryToHexadecimal(Bytes(data) + i, static_cast<uint32_t>(count), digits, &length);
    text.append(digits, length);
    text += '\n';
  }
  text += endLine() + "\n";

  const std::string path = configFilePath();
  NewFile file(path);
  if (file.fd() < 0) {
    HSM_LOG(kHsmError, "Unable to open configuration file %s for writing", path.c_str());
    return -1;
  }
  if (const int err = file.Write(text)) {
    HSM_LOG(kHsmError, "Unable to write configuration file %s: %s", path.c_str(), strerror(err));
    return -1;
  }
  // The owner is set before Replace(), so the new file already has it when it takes the old one's
  // place. A failure is kept for the return value and doesn't stop the replacement.
  const bool given = GiveToAdministrator(file.fd(), path);
  if (const int err = file.Replace()) {
    HSM_LOG(kHsmError, "Unable to write configuration file %s: %s", path.c_str(), strerror(err));
    return -1;
  }
  return given ? 0 : -1;
}

}  // namespace vexa::fs::hsm
