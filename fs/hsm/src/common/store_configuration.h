// The key store's configuration: the content of its files about the cluster's keys.
//
// There is a file for each back end, below VEXA_HOME/conf/tokens. It has a line that names the
// kind, then hex digits, then a last line. The digits are the user PIN of the token, sealed with a
// key from the deployment's pass phrase, and everything else, sealed with a key from that PIN. Both
// keys depend on the token's serial number, too, so a file belongs to one token.
//
// An object is for one thread at a time. Its values come from the file, or are set by the caller,
// who then writes the file. Functions that return an int give 0 or an errno unless a comment says
// otherwise; the key store's log tells why something failed.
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

  // Reads the file, which has to belong to a token with one of these serial numbers or, if none are
  // given, to the one that is already set. Also sets the serial number and the PIN. 0 or -1.
  int readConfigFile(const std::vector<std::string>& serials = {});
  // False only when it is certain that there is no file.
  bool exists() const;
  // Replaces the file; the old one stays until the new one is complete. Only the cluster's
  // administrator may read it. If its owner can't be changed to that account, it is written all the
  // same, but the result is -1. 0 or -1.
  int writeConfigFile();

  // The bytes between the first and the last line.
  int serializeToArray(std::string* out) const;
  // EINVAL for too few bytes; EIO for damaged ones, another token's, or another kind's.
  int parseFromArray(std::string_view data, std::vector<std::string> serials = {});

  std::string configFilePath() const;
  // Without both, nothing can be stored or opened.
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
  // Where an entry's data is stored: bytes, or a number.
  struct Field {
    PayloadType type;
    std::string* bytes;
    uint32_t* number = nullptr;
    bool clears = false;  // an entry without data empties the field; if false, it keeps its value

    size_t length() const { return number ? 4 : bytes->size(); }
  };

  virtual const char* getConfigFileName() const = 0;  // below VEXA_HOME
  virtual uint32_t getMagicNumber() const = 0;
  virtual const char* kind() const = 0;  // as in the file's first line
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
