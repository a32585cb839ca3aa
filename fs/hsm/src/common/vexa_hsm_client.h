// Master keys from a key store: a hardware security module, or a KMIP server, reached through a
// PKCS#11 module.
//
// The cluster has two, the ZUVE key and the key for data at rest (DARE). The store's configuration
// file holds them, sealed with a key that only the token has. Create a client for one question, and
// destroy it right after: its constructor reads the configuration, and the module is unloaded with
// the last client. Any thread may have clients; they don't disturb each other. They wait for the
// token, which may be behind a network.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace vexa::fs::hsm {

class StoreConfiguration;

enum hsm_key_type { HSM_KEY_TYPE_ZUVE = 1, HSM_KEY_TYPE_DARE = 2 };
enum hsm_key_src { HSM_KEY_SRC_KMIP = 1, HSM_KEY_SRC_FILE = 2 };

class VexaHSMClient {
 public:
  // The feature is off if no configuration enables it. If there is one that can't be read, or whose
  // token is gone, the feature is on, and asking for keys gives the error.
  VexaHSMClient();
  ~VexaHSMClient();
  VexaHSMClient(const VexaHSMClient&) = delete;
  VexaHSMClient& operator=(const VexaHSMClient&) = delete;

  bool isFeatureEnabled() const { return config_ || error_; }
  bool doesDareKeyExist() const;  // also true when that isn't known; getting the key then tells why

  // `keyBufferLength` holds the room, at least 32, and receives the length. ENOENT: the store has
  // no such key; EPERM: the token doesn't take the PIN; EIO: the token or the configuration fails;
  // ENOTSUP: the feature is off; EINVAL.
  int getZuveKey(uint8_t* keyBuffer, uint32_t* keyBufferLength, hsm_key_src* source);
  int getDareKey(uint8_t* keyBuffer, uint32_t* keyBufferLength, hsm_key_src* source);

  static std::string getHSMKeyTypeString(int type);

 private:
  int initStoreConfiguration();
  int getCoreKek(std::string* kek);
  int getKey(hsm_key_type type, uint8_t* keyBuffer, uint32_t* keyBufferLength, hsm_key_src* source);

  const bool usesModule_;
  std::unique_ptr<StoreConfiguration> config_;  // null: off, unless there is an error
  int error_ = 0;
  hsm_key_src source_ = HSM_KEY_SRC_KMIP;  // the back end of that configuration
};

}  // namespace vexa::fs::hsm
