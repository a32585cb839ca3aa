// New keys on the token.
#include <cstring>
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

// Logs why the arguments are no good and gives the code to return, so that callers can refuse in
// one statement.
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
    // Only the pointer is stored. The cast is needed because CK_ATTRIBUTE has no const; the value
    // is input here.
    attributes_.push_back({type, const_cast<void*>(value), length});
  }

  // Both make the key and tell the UUID that it got.
  CK_RV Generate(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE session, std::string* uuid) {
    CK_MECHANISM mechanism = {CKM_AES_KEY_GEN, nullptr, 0};
    CK_OBJECT_HANDLE key;
    const CK_RV rv =
        p11->C_GenerateKey(session, &mechanism, attributes_.data(), attributes_.size(), &key);
    // The key exists on the token from here on, even if readOrGiveUUID fails.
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

  // Static, so that the pointers in the attributes stay valid for as long as the template is used.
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
  // A token gives out the value of a key only if it is extractable and not sensitive, and
  // getKeyMaterialByUUID needs the value.
  key->AddFalse(CKA_SENSITIVE);
  key->AddTrue(CKA_EXTRACTABLE);
}

// Gives the key with these names, or the one that `make` makes if there is none.
template <typename F>
CK_RV GetOrMake(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE session, const char* keyName,
                const char* clusterName, F make, std::string* uuid) {
  constexpr int64_t kPauseMs = 1000;
  constexpr int kLooks = 10;
  // `made` is the UUID of the key that this call has made, empty if none. `isSpare` says that this
  // key has given up the shared label and has its own UUID as its label instead.
  std::string label, made;
  bool isSpare = false;
  CK_RV error = getAESKeyNameWithCluster(keyName, clusterName, &label);
  if (error != CKR_OK) return error;
  int64_t pauseMs = 0;
  for (int look = 0; look < kLooks; ++look) {
    // The pause comes before the lock is taken, so other set-ups can get on with their work
    // meanwhile.
    clk::SleepMs(pauseMs);
    // Two keys to which callers have given the same UUID couldn't be told apart.
    const FileLock lock(SimpleConfigLoader::getConfigPath());
    const int64_t start = clk::MonoMs();
    std::vector<std::string> named;
    // The first look reads no UUID, as another set-up may be about to give its key one.
    const CK_RV rv = getAESKeys(p11, session, label, look == 0 ? nullptr : &named);
    const bool found = rv != CKR_ATTRIBUTE_VALUE_INVALID;
    // When no key is found, the error of an earlier make is the answer. When one is found, that
    // error no longer matters: another set-up may have taken the name first, and its key will do.
    if (const CK_RV failure = found ? rv : error) return failure;
    const KeyStep step = JudgeLook(look, found, named, made, isSpare);
    if (step == KeyStep::kTake) {
      *uuid = named[0];
      return CKR_OK;
    }
    // JudgeLook asks for this at the first look only, so a call makes at most one key.
    if (step == KeyStep::kMake) error = make(&made);  // many stores refuse a name that is taken
    // If renaming fails, isSpare stays false and the key goes on competing, so a later look can
    // try again.
    if (step == KeyStep::kGiveUpName) isSpare = renameAESKey(p11, session, made, made) == CKR_OK;
    if (step == KeyStep::kNameAgain) isSpare = renameAESKey(p11, session, made, label) != CKR_OK;
    // If the calls of this look took 200 ms, the next pause is 1400 ms.
    pauseMs = kPauseMs + 2 * (clk::MonoMs() - start);  // others' calls take as long
  }
  error = getAESKey(p11, session, keyName, clusterName, uuid);  // logs which keys there are
  // Even if getAESKey succeeds now, the looks never settled on one key, so this is still a
  // failure.
  return error == CKR_OK ? CKR_GENERAL_ERROR : error;
}

bool IsRefusedTemplate(CK_RV rv) {
  // The codes with which a module turns down the attributes themselves. Other failures, such as a
  // lost session, aren't cured by another template.
  return rv == CKR_ATTRIBUTE_READ_ONLY || rv == CKR_ATTRIBUTE_TYPE_INVALID ||
         rv == CKR_TEMPLATE_INCONSISTENT || rv == CKR_TEMPLATE_INCOMPLETE;
}

}  // namespace

// Decides what one look means. Example: two set-ups made "a" and "b" under one label, and both are
// listed, "a" first. The maker of "b" sees that "a" is smaller and gives up the name; the maker of
// "a" looks again. At the next look only "a" is left, and both take it.
KeyStep JudgeLook(int look, bool found, const std::vector<std::string>& named,
                  const std::string& made, bool isSpare) {
  constexpr int kPatience = 5;
  if (look == 0) return found ? KeyStep::kLookAgain : KeyStep::kMake;
  // The set-up that still held the name may have given it up too, so a spare key takes the label
  // back. Without a spare, a new key may just not be visible yet.
  if (!found) return isSpare ? KeyStep::kNameAgain : KeyStep::kLookAgain;
  const bool competes = !made.empty() && !isSpare;
  // From the second look on, a found key means that `named` has at least one entry. A set-up that
  // has a competing key takes only its own; one that has none or a spare takes whichever single
  // key is left.
  if (named.size() == 1 && (!competes || named[0] == made)) return KeyStep::kTake;
  // At look 5 even the smallest key yields, in case the other one stays for good, for instance
  // because its maker is gone.
  const bool yields = competes && (named[0] < made || look == kPatience);
  return yields ? KeyStep::kGiveUpName : KeyStep::kLookAgain;
}

CK_RV generateAESKey(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const char* keyName,
                     const char* clusterName, const char* inUUID, const char* inRekeyUUID,
                     std::string* outUUID) {
  constexpr CK_ATTRIBUTE_TYPE kRekey = 0x80005351;  // for the KMIP module
  KeyTemplate key;
  key.AddTrue(CKA_TOKEN);
  // Declared out here because the template keeps a pointer to its text until Generate has run.
  std::string label;
  if (inRekeyUUID) {
    if (!*inRekeyUUID) {
      return Refuse("Cannot generate AES key. No output buffer for UUID supplied");
    }
    // A rekeyed key is described by the old key's UUID alone, so it gets neither a label nor an ID
    // here.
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
  // A private object can be seen and used only after a login to the token.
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
  // If this fails, the new key stays on the token, and outUUID already names it.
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
  // Describes the same key for both attempts. C_CreateObject needs the class and the type, which
  // generation takes from its mechanism, but by the standard it refuses a length, as that follows
  // from the value.
  const auto describe = [&](KeyTemplate* key, bool generated) {
    key->AddTrue(CKA_TOKEN);
    if (!IsEmpty(inUUID)) key->Add(CKA_ID, inUUID);
    key->Add(CKA_LABEL, label.c_str());
    if (generated) AddLength(key);
    AddUses(key);
    key->AddFalse(CKA_PRIVATE);
    // inKey must have 32 bytes; no length comes with it.
    key->Add(CKA_VALUE, inKey, kKeyLength);
  };
  KeyTemplate generated;
  describe(&generated, true);
  CK_RV rv = generated.Generate(p11, hSession, outUUID);
  // Only a refused template leads to the second attempt; any other error is returned as it is.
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
  // isDare changes only the wording of the log; the key is made the same way.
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
  // The key that was taken may be another set-up's, or one that was there before, even when
  // existingKey was given. So the material is read again by the final UUID, replacing what an
  // import may have left in keyMaterial, and callers must use this value instead of their own.
  return getKeyMaterialByUUID(p11, hSession, *outUUID, keyMaterial);
}

}  // namespace vexa::fs::hsm
