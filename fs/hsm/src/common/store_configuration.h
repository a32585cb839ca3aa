// The key store's configuration: what its files hold about the keys of the cluster.
//
// There is a file for each back end, below VEXA_HOME/conf/tokens. It is text: a line that names the
// kind, hex digits, a line that ends it. The digits are the user PIN of the token, sealed with a
// key from the deployment's pass phrase, and everything else, sealed with a key from that PIN. Both
// keys depend on the token's serial number, too, so a file belongs to one token.
//
// An object is for one thread at a time. It is filled by reading its file, or by its owner, who
// then writes the file. Functions that return an int give 0 or an errno unless they say otherwise;
// why something failed stands in the key store's log.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vexa::fs::hsm {

// What an entry of the file holds. Numbers as they are stored.
enum PayloadType : uint32_t {
  DATA_IP = 4097,
  DATA_PORT,
  DATA_CACERT,
  DATA_CLIENTCERT,
  DATA_CLIENTKEY,
  DATA_ENABLE,
  DATA_KMIP_VERSION,
  DATA_CORE_KEK_UUID,
  DATA_CORE_KEK_CHECKSUM,
  DATA_COMMON_KEK_UUID,
  DATA_COMMON_KEK_CHECKSUM,
  DATA_ENCRYPTED_ZUVE_KEY,
  DATA_ZUVE_KEY_UUID,
  DATA_ZUVE_KEY_CHECKSUM,
  DATA_ENCRYPTED_DARE_KEY,
  DATA_DARE_KEY_UUID,
  DATA_DARE_KEY_CHECKSUM,
};

class StoreConfiguration {
 public:
  StoreConfiguration() = default;
  virtual ~StoreConfiguration();
  StoreConfiguration(const StoreConfiguration&) = delete;
  StoreConfiguration& operator=(const StoreConfiguration&) = delete;

  // 0 or -1. The file belongs to the token with one of these serial numbers; none: with the one
  // that is set. That is set, and the PIN.
  int readConfigFile(const std::vector<std::string>& serials = {});
  // False only when there surely is no file.
  bool exists() const;
  // 0 or -1. The old file stays until the new one is complete. The file is for the cluster's
  // administrator alone; where it can't be given to him, it is written all the same, for -1.
  int writeConfigFile();

  // What stands between the first and the last line, as bytes.
  int serializeToArray(std::string* out) const;
  // EINVAL for too few bytes; EIO for damaged ones, another token's, or another kind's.
  int parseFromArray(std::string_view data, std::vector<std::string> serials = {});

  std::string configFilePath() const;
  // Nothing can be stored or opened without both.
  bool valid() const { return !_serial.empty() && !_userPin.empty(); }

  std::string _serial;  // of the token
  std::string _userPin;
  uint32_t _enabled = 0;  // whether the key store is to be used, through this back end

  // Keys on the token, by their ids there. The core one seals the master keys below.
  std::string _coreKekUUID, _coreKekChecksum;
  std::string _commonKekUUID, _commonKekChecksum;
  // The master keys, sealed, and the ids of those that the token holds.
  std::string _encryptedZUVEKey, _zuveKeyUUID, _zuveKeyChecksum;
  std::string _encryptedDareKey, _dareKeyUUID, _dareKeyChecksum;

 protected:
  // Where an entry's data lives: bytes, or a number.
  struct Field {
    PayloadType type;
    std::string* bytes;
    uint32_t* number = nullptr;
    bool clears = false;  // an entry without data empties it; others keep what they have

    size_t length() const { return number ? 4 : bytes->size(); }
  };

  virtual const char* getConfigFileName() const = 0;  // below VEXA_HOME
  virtual uint32_t getMagicNumber() const = 0;
  virtual const char* kind() const = 0;  // as the first line says it
  // All of them, in the order of the file.
  virtual std::vector<Field> fields();

 private:
  std::string beginLine() const;
  std::string endLine() const;
  void makePayload(std::string* payload) const;
  int parsePayload(std::string_view payload);
  void apply(PayloadType type, std::string_view data);
};

}  // namespace vexa::fs::hsm
