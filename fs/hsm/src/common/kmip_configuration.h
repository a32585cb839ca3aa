// The configuration for keys on KMIP servers; it also tells which servers, and how to reach them.
#pragma once

#include "fs/hsm/src/common/store_configuration.h"

namespace vexa::fs::hsm {

// Versions of the protocol, as they are stored.
enum kmip_version : uint32_t { KMIP_1_0, KMIP_1_1, KMIP_1_2, KMIP_1_3, KMIP_1_4, KMIP_2_0 };

// "1.0" to "1.4"; later versions have no name.
std::string getKMIPVersionString(kmip_version v);
// EINVAL for other names.
int getKMIPVersionEnum(const char* v, kmip_version* version);
bool isValidKMIPVersionString(const char* kmipVersion);  // also true for null: no version is set

class KMIPConfiguration : public StoreConfiguration {
 public:
  ~KMIPConfiguration() override;

  // Host names or addresses, separated by commas.
  void setIp(const std::string& ips) { _ipStr = ips; }
  void removeIp() { _ipStr.clear(); }
  std::vector<std::string> ipList() const;
  std::string getIp(size_t index) const;  // empty after the last

  // These read files. 0 or -1.
  int setCaCertFromFile(const char* path);
  int setClientCertFromFile(const char* path);
  int setClientKeyFromFile(const char* path);
  // These write new files. ENOENT when there is nothing to write, -1 when the file can't be
  // created, EIO when it can't be written.
  int writeCaCertToFile(const char* path) const;
  int writeClientCertToFile(const char* path) const;

  std::string _ipStr;
  std::string _port = "5696";
  std::string _caCert, _clientCert, _clientKey;  // PEM texts
  uint32_t _kmipVersion = KMIP_1_1;

 protected:
  const char* getConfigFileName() const override { return "/conf/tokens/vxhsm.conf"; }
  uint32_t getMagicNumber() const override { return 0x348F2791; }
  const char* kind() const override { return "KMIP"; }
  std::vector<Field> fields() override;
};

}  // namespace vexa::fs::hsm
