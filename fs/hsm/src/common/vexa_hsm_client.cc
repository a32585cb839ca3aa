#include "fs/hsm/src/common/vexa_hsm_client.h"

#include <p11-kit/pkcs11.h>
#include <string.h>

#include <cerrno>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/ossl_dyn.h"
#include "fs/common/security.h"
#include "fs/hsm/src/common/file_configuration.h"
#include "fs/hsm/src/common/findslot.h"
#include "fs/hsm/src/common/kmip_configuration.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/module.h"
#include "fs/hsm/src/common/osslcrypto.h"
#include "fs/hsm/src/common/p11utils.h"
#include "fs/hsm/src/common/text.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs::hsm {

static const char* BackendOf(hsm_key_src source) {
  return source == HSM_KEY_SRC_KMIP ? "kmip" : "file";
}

// ---- Which configuration -----------------------------------------------------------------------

static bool FindSlotOf(CK_FUNCTION_LIST* p11, const std::string& serial, CK_SLOT_ID* slot) {
  if (findSlot(p11, nullptr, serial.c_str(), nullptr, *slot) == CKR_OK) return true;
  HSM_LOG(kHsmInfo, "Unable to find slot with serial %s", serial.c_str());
  return false;
}

// A module may go on failing until it is restarted. Tokens in files often fail for a moment, when
// another process logs in, and any token may be gone for a little longer. A server that can't be
// reached takes long to fail, and gets fewer tries.
template <typename F>
static int TryAgain(F f) {
  constexpr int kFurtherTries = 20;
  constexpr int64_t kPauseMs = 10;  // longer by that each time, 1.9 s together
  constexpr int64_t kFurtherTriesMs = 5000;
  const int64_t end = clk::MonoMs() + kFurtherTriesMs;
  int err = f();
  for (int i = 0; err == EIO && i < kFurtherTries && (i == 0 || clk::MonoMs() < end); ++i) {
    clk::SleepMs(i * kPauseMs);  // other threads may use the module meanwhile
    Module::i()->Restart();
    err = f();
  }
  return err;
}

VexaHSMClient::VexaHSMClient()
    : usesModule_(KMIPConfiguration().exists() || FileConfiguration().exists()) {
  if (!usesModule_) return;
  std::string log;
  // First: the module may use the same library, which has to be told before its first use that
  // nothing is cleaned up at exit.
  const int err = OsslDyn::getInstance()->init(&log);
  Module::i()->Acquire();
  if (err != 0) HSM_LOG(kHsmError, "%s", log.c_str());
  error_ = err ? EIO : TryAgain([this] { return initStoreConfiguration(); });
}

VexaHSMClient::~VexaHSMClient() {
  if (usesModule_) Module::i()->Release();
}

// Takes the configuration that is enabled; KMIP comes before the other one. EIO when it can't be
// told whether one that can't be read is enabled: the other one has other keys.
int VexaHSMClient::initStoreConfiguration() {
  std::vector<std::string> serials;
  {
    Module* const module = Module::i();
    MutexLock l(module->mtx());
    if (module->p11()) getTokenSerials(module->p11(), &serials);
  }
  std::unique_ptr<StoreConfiguration> configs[] = {std::make_unique<KMIPConfiguration>(),
                                                   std::make_unique<FileConfiguration>()};
  int err = 0;
  for (const hsm_key_src source : {HSM_KEY_SRC_KMIP, HSM_KEY_SRC_FILE}) {
    std::unique_ptr<StoreConfiguration>& config = configs[source - HSM_KEY_SRC_KMIP];
    if (!config->exists()) continue;
    if (serials.empty() || config->readConfigFile(serials) != 0) {
      HSM_LOG(kHsmInfo, "Invalid or corrupted store configuration");
      err = EIO;
    } else if (config->_enabled) {
      if (err) {
        HSM_LOG(kHsmError, "%s can't be read, and may name other keys. If it isn't used, remove it",
                configs[0]->configFilePath().c_str());
        return err;
      }
      config_ = std::move(config);
      source_ = source;
      return 0;
    }
  }
  return err;
}

// ---- Keys --------------------------------------------------------------------------------------

bool VexaHSMClient::doesDareKeyExist() const {
  return config_ ? !config_->_encryptedDareKey.empty() : error_ != 0;
}

std::string VexaHSMClient::getHSMKeyTypeString(int type) {
  if (type == HSM_KEY_TYPE_ZUVE) return "ZUVE";
  return type == HSM_KEY_TYPE_DARE ? "DARE" : std::to_string(type);
}

int VexaHSMClient::getZuveKey(uint8_t* keyBuffer, uint32_t* keyBufferLength, hsm_key_src* source) {
  return getKey(HSM_KEY_TYPE_ZUVE, keyBuffer, keyBufferLength, source);
}
int VexaHSMClient::getDareKey(uint8_t* keyBuffer, uint32_t* keyBufferLength, hsm_key_src* source) {
  return getKey(HSM_KEY_TYPE_DARE, keyBuffer, keyBufferLength, source);
}

// Trying such a PIN again could lock the token. CKR_USER_PIN_NOT_INITIALIZED isn't among them: it
// counts no attempt, and passes if another process was just logging in.
static bool IsPinRefused(CK_RV rv) { return rv >= CKR_PIN_INCORRECT && rv <= CKR_PIN_LOCKED; }

// Reads the key that seals the others from the token.
int VexaHSMClient::getCoreKek(std::string* kek) {
  Module* const module = Module::i();
  MutexLock l(module->mtx());
  if (!module->UseBackend(BackendOf(source_))) return EIO;
  CK_FUNCTION_LIST* const p11 = module->p11();
  // Each start of the module may number the slots anew.
  CK_SLOT_ID slot;
  if (!FindSlotOf(p11, config_->_serial, &slot)) return EIO;
  CK_SESSION_HANDLE session;
  CK_RV rv =
      p11->C_OpenSession(slot, CKF_SERIAL_SESSION | CKF_RW_SESSION, nullptr, nullptr, &session);
  if (rv != CKR_OK) {
    HSM_LOG(kHsmError, "Slot %lu failed to open a session (error:%lx, %s)", slot, rv,
            get_p11_error_string(rv));
    return EIO;
  }
  std::string& pin = config_->_userPin;
  rv = p11->C_Login(session, CKU_USER, reinterpret_cast<unsigned char*>(pin.data()), pin.size());
  // The program may use the token, too.
  const bool wasLoggedIn = rv == CKR_USER_ALREADY_LOGGED_IN;
  if (rv != CKR_OK && !wasLoggedIn) {
    HSM_LOG(
        kHsmError,
        "Unable to log in to token. Store configuration may be corrupted, rv=0x%08lX. Error: %s",
        rv, get_p11_error_string(rv));
    p11->C_CloseSession(session);
    return IsPinRefused(rv) ? EPERM : EIO;
  }
  rv = getKeyMaterialByUUID(p11, session, config_->_coreKekUUID, kek);
  if (!wasLoggedIn) p11->C_Logout(session);
  p11->C_CloseSession(session);
  if (rv == CKR_OK) return 0;
  HSM_LOG(kHsmError, "Error obtaining Core KEK from HSM, rv=0x%08lX. Error: %s", rv,
          get_p11_error_string(rv));
  return EIO;
}

int VexaHSMClient::getKey(hsm_key_type type, uint8_t* keyBuffer, uint32_t* keyBufferLength,
                          hsm_key_src* source) {
  if (!keyBuffer || !keyBufferLength || *keyBufferLength < kKeyLength || !source) return EINVAL;
  if (!config_) return error_ ? error_ : ENOTSUP;
  HSM_LOG(kHsmInfo, "Obtained core KEK UUID %s from %s store configuration",
          config_->_coreKekUUID.c_str(), source_ == HSM_KEY_SRC_KMIP ? "KMIP" : "file");
  Secret kek;
  if (const int err = TryAgain([&] { return getCoreKek(&kek); })) return err;

  const std::string name = getHSMKeyTypeString(type);
  const std::string& sealed =
      type == HSM_KEY_TYPE_ZUVE ? config_->_encryptedZUVEKey : config_->_encryptedDareKey;
  int err = 0;
  uint32_t length = kKeyLength;
  if (sealed.empty()) {
    HSM_LOG(kHsmInfo, "%s key not found", name.c_str());
    *keyBufferLength = 0;
    err = ENOENT;
  } else if (gcm_decrypt(reinterpret_cast<const uint8_t*>(sealed.data()),
                         static_cast<uint32_t>(sealed.size()),
                         reinterpret_cast<const uint8_t*>(kek.data()), keyBuffer, &length) != 0 ||
             length != kKeyLength) {
    HSM_LOG(kHsmError, "Unable to decrypt %s key using Core KEK %s", name.c_str(),
            config_->_coreKekUUID.c_str());
    explicit_bzero(keyBuffer, kKeyLength);
    err = EIO;
  }
  if (err) return err;
  HSM_LOG(kHsmInfo, "Successfully obtained %s key (length %u)", name.c_str(), length);
  *keyBufferLength = length;
  *source = source_;
  return 0;
}

// ---- For the security layer --------------------------------------------------------------------

static int ZuveKeyFromStore(Key* key, const char** storeName) {
  VexaHSMClient client;
  if (!client.isFeatureEnabled()) return ENOTSUP;
  uint8_t bytes[kKeyLength];
  uint32_t length = sizeof bytes;
  hsm_key_src source;
  if (const int err = client.getZuveKey(bytes, &length, &source)) return err;
  key->set_key(bytes, length);
  explicit_bzero(bytes, sizeof bytes);
  *storeName = BackendOf(source);
  return 0;
}

// When the library is loaded: programs without a file client ask for this key, too.
[[maybe_unused]] static const bool isSource = (SetZuveKeySource(ZuveKeyFromStore), true);

}  // namespace vexa::fs::hsm
