// New keys on the token.
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/newfile.h"
#include "fs/hsm/src/common/backend.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/osslcrypto.h"
#include "fs/hsm/src/common/p11utils.h"
#include "fs/hsm/src/common/settings.h"

namespace vexa::fs::hsm {

static bool IsEmpty(const char* text) { return !text || !*text; }

static CK_RV Refuse(const char* why) {
  HSM_LOG(kHsmInfo, "%s. Error: CKR_ARGUMENTS_BAD", why);
  return CKR_ARGUMENTS_BAD;
}

namespace {

// The attributes of a new key. The added values have to live until the key is created.
class KeyTemplate {
 public:
  void AddTrue(CK_ATTRIBUTE_TYPE type) { Add(type, &kTrue, sizeof kTrue); }
  void AddFalse(CK_ATTRIBUTE_TYPE type) { Add(type, &kFalse, sizeof kFalse); }
  void Add(CK_ATTRIBUTE_TYPE type, const char* text) { Add(type, text, strlen(text)); }
  void Add(CK_ATTRIBUTE_TYPE type, const void* value, size_t length) {
    attributes_.push_back({type, const_cast<void*>(value), length});
  }

  // Both make the key and tell the UUID that it got.
  CK_RV Generate(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE session, std::string* uuid) {
    CK_MECHANISM mechanism = {CKM_AES_KEY_GEN, nullptr, 0};
    CK_OBJECT_HANDLE key;
    const CK_RV rv =
        p11->C_GenerateKey(session, &mechanism, attributes_.data(), attributes_.size(), &key);
    return rv ? Refused("generate", rv) : readOrGiveUUID(p11, session, key, uuid);
  }
  CK_RV Create(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE session, std::string* uuid) {
    CK_OBJECT_HANDLE key;
    const CK_RV rv = p11->C_CreateObject(session, attributes_.data(), attributes_.size(), &key);
    return rv ? Refused("create", rv) : readOrGiveUUID(p11, session, key, uuid);
  }

 private:
  static CK_RV Refused(const char* what, CK_RV rv) {
    HSM_LOG(kHsmError, "Failed to %s secret key on token, rv=0x%08lX. Error: %s", what, rv,
            get_p11_error_string(rv));
    // Which says that there is no such key.
    return rv == CKR_ATTRIBUTE_VALUE_INVALID ? CKR_TEMPLATE_INCONSISTENT : rv;
  }

  static constexpr CK_BBOOL kTrue = CK_TRUE, kFalse = CK_FALSE;
  std::vector<CK_ATTRIBUTE> attributes_;
};

// What all keys have, behind their names.
void AddLength(KeyTemplate* key) {
  static constexpr CK_ULONG kLength = kKeyLength;
  key->Add(CKA_VALUE_LEN, &kLength, sizeof kLength);
}
void AddUses(KeyTemplate* key) {
  key->AddTrue(CKA_ENCRYPT);
  key->AddTrue(CKA_DECRYPT);
  key->AddFalse(CKA_SENSITIVE);
  key->AddTrue(CKA_EXTRACTABLE);
}

// Whether the key that a set-up has made is to have the name, which the keys `named` have at its
// `look`th look. Of keys that were made at the same time, the one with the smallest UUID keeps it.
// If another doesn't lose it all the same, somebody may use that one.
bool KeepsName(const std::string& made, const std::vector<std::string>& named, int look) {
  constexpr int kPatience = 4;
  return named.empty() || (made == *std::min_element(named.begin(), named.end()) &&
                           (named.size() == 1 || look != kPatience));
}

// Gives the key with these names, or the one that `make` makes if there is none. Set-ups with the
// same settings do so one after the other. Those on other machines may make keys at the same time:
// after a pause, all of these are there, and everybody waits until only one has the name. The
// others are then called by their UUIDs. They stay, as somebody may already use them.
template <typename F>
CK_RV GetOrMake(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE session, const char* keyName,
                const char* clusterName, F make, std::string* uuid) {
  constexpr int64_t kMinPauseMs = 100;
  constexpr int kLooks = 10;
  int64_t start = clk::MonoMs();
  std::string made, label;
  CK_RV rv = getAESKey(p11, session, keyName, clusterName, uuid);
  if (rv == CKR_ATTRIBUTE_VALUE_INVALID) {
    // The file itself may be replaced.
    const FileLock lock(std::filesystem::path(SimpleConfigLoader::getConfigPath()).parent_path());
    start = clk::MonoMs();
    rv = getAESKey(p11, session, keyName, clusterName, uuid);
    if (rv == CKR_ATTRIBUTE_VALUE_INVALID) {
      rv = make(uuid);
      made = *uuid;
    }
  }
  if (rv == CKR_OK) rv = getAESKeyNameWithCluster(keyName, clusterName, &label);
  if (rv != CKR_OK) return rv;

  const int64_t pauseMs = std::max(kMinPauseMs, 2 * (clk::MonoMs() - start));
  std::string name = label;  // of the key made here
  std::vector<std::string> named;
  for (int look = 0;; ++look) {
    clk::SleepMs(pauseMs);
    rv = getAESKeys(p11, session, label, &named);
    if (rv != CKR_OK && rv != CKR_ATTRIBUTE_VALUE_INVALID) return rv;
    if (look == kLooks) break;
    const std::string& wanted = made.empty() || KeepsName(made, named, look) ? label : made;
    if (wanted != name) {
      if (renameAESKey(p11, session, made, wanted) == CKR_OK) name = wanted;
    } else if (named.size() == 1) {
      break;
    }
  }
  if (named.size() > 1) {
    HSM_LOG(kHsmError, "%zu keys have the name %s. The first one is used", named.size(),
            label.c_str());
  }
  if (!named.empty()) *uuid = named[0];  // some tokens show new keys late
  return CKR_OK;
}

bool IsRefusedTemplate(CK_RV rv) {
  return rv == CKR_ATTRIBUTE_READ_ONLY || rv == CKR_ATTRIBUTE_TYPE_INVALID ||
         rv == CKR_TEMPLATE_INCONSISTENT || rv == CKR_TEMPLATE_INCOMPLETE;
}

}  // namespace

CK_RV generateAESKey(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const char* keyName,
                     const char* clusterName, const char* inUUID, const char* inRekeyUUID,
                     std::string* outUUID) {
  constexpr CK_ATTRIBUTE_TYPE kRekey = 0x80005351;  // for the KMIP module
  KeyTemplate key;
  key.AddTrue(CKA_TOKEN);
  std::string label;
  if (inRekeyUUID) {
    if (!*inRekeyUUID) {
      return Refuse("Cannot generate AES key. No output buffer for UUID supplied");
    }
    if (keyName || clusterName || inUUID) {
      return Refuse("Cannot rekey AES key: UUID and key/cluster name must not be specified");
    }
    key.Add(kRekey, inRekeyUUID);
  } else {
    if (IsEmpty(keyName) || IsEmpty(clusterName)) {
      return Refuse("Cannot generate AES key. Empty key name or cluster name");
    }
    if (const CK_RV rv = getAESKeyNameWithCluster(keyName, clusterName, &label)) return rv;
    if (!IsEmpty(inUUID)) key.Add(CKA_ID, inUUID);
    key.Add(CKA_LABEL, label.c_str());
  }
  AddLength(&key);
  AddUses(&key);
  if (getModuleBackend() == "file") {
    key.AddTrue(CKA_PRIVATE);
  } else {
    key.AddFalse(CKA_PRIVATE);
  }
  return key.Generate(p11, hSession, outUUID);
}

CK_RV generateAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                                      const char* keyName, const char* clusterName,
                                      const char* inUUID, const char* inRekeyUUID,
                                      std::string* outUUID, std::string* keyMaterial) {
  if (const CK_RV rv =
          generateAESKey(p11, hSession, keyName, clusterName, inUUID, inRekeyUUID, outUUID)) {
    return rv;
  }
  HSM_LOG(kHsmInfo, "Successfully generated AES key, UUID %s", outUUID->c_str());
  return getKeyMaterialByUUID(p11, hSession, *outUUID, keyMaterial);
}

CK_RV generateOrGetAESKey(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const char* keyName,
                          const char* clusterName, const char* inUUID, const char* inRekeyUUID,
                          std::string* outUUID) {
  const auto make = [&](std::string* uuid) {
    return generateAESKey(p11, hSession, keyName, clusterName, inUUID, inRekeyUUID, uuid);
  };
  return GetOrMake(p11, hSession, keyName, clusterName, make, outUUID);
}

CK_RV generateOrGetAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                                           const char* keyName, const char* clusterName,
                                           const char* inUUID, const char* inRekeyUUID,
                                           std::string* outUUID, std::string* keyMaterial) {
  const CK_RV rv =
      generateOrGetAESKey(p11, hSession, keyName, clusterName, inUUID, inRekeyUUID, outUUID);
  return rv ? rv : getKeyMaterialByUUID(p11, hSession, *outUUID, keyMaterial);
}

CK_RV importAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                                    const char* keyName, const char* clusterName,
                                    const uint8_t* inKey, const char* inUUID, std::string* outUUID,
                                    std::string* keyMaterial) {
  if (IsEmpty(keyName) || IsEmpty(clusterName)) {
    return Refuse("Cannot import key: key name or cluster name not specified");
  }
  std::string label;
  if (const CK_RV rv = getAESKeyNameWithCluster(keyName, clusterName, &label)) return rv;
  const auto describe = [&](KeyTemplate* key, bool generated) {
    key->AddTrue(CKA_TOKEN);
    if (!IsEmpty(inUUID)) key->Add(CKA_ID, inUUID);
    key->Add(CKA_LABEL, label.c_str());
    if (generated) AddLength(key);
    AddUses(key);
    key->AddFalse(CKA_PRIVATE);
    key->Add(CKA_VALUE, inKey, kKeyLength);
  };
  KeyTemplate generated;
  describe(&generated, true);
  CK_RV rv = generated.Generate(p11, hSession, outUUID);
  if (IsRefusedTemplate(rv)) {
    // The module for KMIP generates a key with a given value. By the standard, that is refused.
    static constexpr CK_OBJECT_CLASS kClass = CKO_SECRET_KEY;
    static constexpr CK_KEY_TYPE kType = CKK_AES;
    KeyTemplate created;
    created.Add(CKA_CLASS, &kClass, sizeof kClass);
    created.Add(CKA_KEY_TYPE, &kType, sizeof kType);
    describe(&created, false);
    rv = created.Create(p11, hSession, outUUID);
  }
  return rv ? rv : getKeyMaterialByUUID(p11, hSession, *outUUID, keyMaterial);
}

CK_RV generateOrImportOrGetAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST* p11,
                                                   CK_SESSION_HANDLE hSession, bool isDare,
                                                   const char* keyName, const char* clusterName,
                                                   const char* inUUID, const uint8_t* existingKey,
                                                   std::string* outUUID, std::string* keyMaterial) {
  const char* const type = isDare ? "DARE" : "ZUVE";
  HSM_LOG(kHsmInfo, "Generating or importing %s key, name %s, cluster %s", type, keyName,
          clusterName);
  const auto make = [&](std::string* uuid) {
    return existingKey ? importAESKeyAndGetKeyMaterial(p11, hSession, keyName, clusterName,
                                                       existingKey, inUUID, uuid, keyMaterial)
                       : generateAESKey(p11, hSession, keyName, clusterName, inUUID, nullptr, uuid);
  };
  const CK_RV rv = GetOrMake(p11, hSession, keyName, clusterName, make, outUUID);
  if (rv != CKR_OK) {
    HSM_LOG(kHsmError, "Failed to generate %s key, rv=0x%08lX. Error: %s", type, rv,
            get_p11_error_string(rv));
    return rv;
  }
  return getKeyMaterialByUUID(p11, hSession, *outUUID, keyMaterial);
}

}  // namespace vexa::fs::hsm
