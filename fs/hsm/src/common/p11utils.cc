/*
 * Looks up AES keys on a PKCS#11 token, reads their UUIDs and values, and answers questions about
 * tokens, the SO PIN and KMIP servers. A lookup by name starts in getAESKey, which builds the
 * label; getAESKeys then gathers the matching handles with Find, turns each into a UUID with
 * readOrGiveUUID and lets the machine's configuration choose among several. The value is read by
 * UUID in a separate call. CKR_ATTRIBUTE_VALUE_INVALID is kept for a search without a match, as
 * TryLabels decides by it whether to search again.
 */
#include "fs/hsm/src/common/p11utils.h"

#include <string.h>

#include <algorithm>
#include <cerrno>
#include <string_view>
#include <vector>

#include "fs/common/guid.h"
#include "fs/hsm/src/common/backend.h"
#include "fs/hsm/src/common/file_configuration.h"
#include "fs/hsm/src/common/findslot.h"
#include "fs/hsm/src/common/kmip_configuration.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/osslcrypto.h"

namespace vexa::fs::hsm {

static CK_RV Fail(int level, const char* what, CK_RV rv) {
  HSM_LOG(level, "%s, rv=0x%08lX. Error: %s", what, rv, get_p11_error_string(rv));
  return rv;
}

// ---- Tokens ------------------------------------------------------------------------------------

static std::string SerialOf(const CK_TOKEN_INFO& token) {
  // The field has a fixed size and no zero byte at the end, so the length has to be given; the
  // padding blanks stay part of the serial.
  return {reinterpret_cast<const char*>(token.serialNumber), sizeof token.serialNumber};
}

CK_RV getTokenSerials(CK_FUNCTION_LIST* p11, std::vector<std::string>* serials) {
  serials->clear();
  std::vector<CK_SLOT_ID> slots;
  if (const CK_RV rv = getSlots(p11, true, &slots)) return rv;
  for (const CK_SLOT_ID slot : slots) {
    CK_TOKEN_INFO token;
    if (const CK_RV rv = p11->C_GetTokenInfo(slot, &token)) {
      Fail(kHsmError, "Unable to obtain token information", rv);
    } else if (token.flags & CKF_TOKEN_INITIALIZED) {
      serials->push_back(SerialOf(token));
    }
  }
  return CKR_OK;
}

static CK_RV GetFirstToken(CK_FUNCTION_LIST* p11, CK_TOKEN_INFO* token) {
  std::vector<CK_SLOT_ID> slots;
  if (const CK_RV rv = getSlots(p11, false, &slots)) return rv;
  if (slots.empty()) {
    HSM_LOG(kHsmError, "No slots available. Error: CKR_GENERAL_ERROR");
    return CKR_GENERAL_ERROR;
  }
  CK_SLOT_INFO slot;
  if (const CK_RV rv = p11->C_GetSlotInfo(slots[0], &slot)) {
    return Fail(kHsmError, "Unable to obtain slot info", rv);
  }
  // Checked first so that an empty slot gets a code of its own; a failure of C_GetTokenInfo below
  // becomes CKR_TOKEN_NOT_RECOGNIZED, and its real code is only in the log.
  if (!(slot.flags & CKF_TOKEN_PRESENT)) {
    return Fail(kHsmError, "No token present", CKR_TOKEN_NOT_PRESENT);
  }
  if (const CK_RV rv = p11->C_GetTokenInfo(slots[0], token)) {
    Fail(kHsmError, "Unable to obtain token information", rv);
    return CKR_TOKEN_NOT_RECOGNIZED;
  }
  return CKR_OK;
}

// An error counts as not initialised: no slot, an empty slot and a blank token all give false.
// getTokenSerialForSlot0 tells these apart by its code.
bool isTokenInitialized(CK_FUNCTION_LIST* p11) {
  CK_TOKEN_INFO token;
  return GetFirstToken(p11, &token) == CKR_OK && token.flags & CKF_TOKEN_INITIALIZED;
}

CK_RV getTokenSerialForSlot0(CK_FUNCTION_LIST* p11, std::string* tokenSerial) {
  CK_TOKEN_INFO token;
  if (const CK_RV rv = GetFirstToken(p11, &token)) return rv;
  if (!(token.flags & CKF_TOKEN_INITIALIZED)) {
    HSM_LOG(kHsmInfo, "Token is not initialized. Error: CKR_CRYPTOKI_NOT_INITIALIZED");
    return CKR_CRYPTOKI_NOT_INITIALIZED;
  }
  *tokenSerial = SerialOf(token);
  return CKR_OK;
}

// ---- Looking for keys --------------------------------------------------------------------------

static CK_ATTRIBUTE Attribute(CK_ATTRIBUTE_TYPE type, std::string_view text) {
  // The attribute only points to the text, so the text must outlive the call that uses it.
  // CK_ATTRIBUTE has one pointer type for input and output, hence the const_cast; these texts are
  // only input.
  return {type, const_cast<char*>(text.data()), text.size()};
}

// The first objects with this attribute, as many as there is room for. The search always ends: a
// session can have only one.
static CK_RV Find(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, CK_ATTRIBUTE wanted,
                  std::vector<CK_OBJECT_HANDLE>* objects) {
  CK_RV rv = p11->C_FindObjectsInit(hSession, &wanted, 1);
  if (rv != CKR_OK) {
    Fail(kHsmInfo, "Cannot initialize C_FindObjects", rv);
  } else {
    const size_t room = objects->size();
    size_t found = 0;
    // The module may hand out fewer handles than asked for, so this goes on until a call gives
    // none or the room is full. With room for 256 and answers of 100, 100 and 0, it ends after
    // three calls with 200. The starting count of 1 just lets the first call happen.
    for (CK_ULONG count = 1; rv == CKR_OK && count > 0 && found < room; found += count) {
      count = 0;
      rv = p11->C_FindObjects(hSession, objects->data() + found, room - found, &count);
    }
    if (rv != CKR_OK) Fail(kHsmInfo, "Find objects failed", rv);
    const CK_RV end = p11->C_FindObjectsFinal(hSession);
    if (end != CKR_OK) Fail(kHsmError, "C_FindObjectsFinal failed", end);
    // The vector's size is the limit on entry and the result afterwards; min keeps a count that is
    // too large from growing it.
    objects->resize(std::min(found, room));
    if (rv == CKR_OK && found == 0) return end == CKR_OK ? CKR_ATTRIBUTE_VALUE_INVALID : end;
  }
  // Only a search that worked may say that there is no such key.
  return rv == CKR_ATTRIBUTE_VALUE_INVALID ? CKR_FUNCTION_FAILED : rv;
}
static CK_RV Find(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, CK_ATTRIBUTE wanted,
                  CK_OBJECT_HANDLE* object) {
  std::vector<CK_OBJECT_HANDLE> found(1);
  const CK_RV rv = Find(p11, hSession, wanted, &found);
  if (rv == CKR_OK) *object = found[0];
  return rv;
}

// Asks twice: with a null pointer the module only reports the length, then it fills a buffer of
// that size. An attribute that exists but is empty gives CKR_OK and an empty string, which
// readOrGiveUUID relies on.
static CK_RV ReadAttribute(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                           CK_OBJECT_HANDLE object, CK_ATTRIBUTE_TYPE type, std::string* value) {
  constexpr CK_ULONG kMaxLength = 65536;
  value->clear();
  CK_ATTRIBUTE attribute = {type, nullptr, 0};
  CK_RV rv = p11->C_GetAttributeValue(hSession, object, &attribute, 1);
  // Besides odd lengths, the limit stops CK_UNAVAILABLE_INFORMATION, the largest CK_ULONG, from
  // being used as the buffer's size.
  if (rv == CKR_OK && attribute.ulValueLen > kMaxLength) rv = CKR_ATTRIBUTE_SENSITIVE;
  if (rv == CKR_OK && attribute.ulValueLen > 0) {  // else another program may just be setting it
    value->resize(attribute.ulValueLen);
    attribute.pValue = value->data();
    rv = p11->C_GetAttributeValue(hSession, object, &attribute, 1);
    // The value may have got shorter between the two calls: 36 bytes announced and 32 delivered
    // leave 32. After a failure nothing half-read stays.
    value->resize(rv == CKR_OK ? std::min<size_t>(attribute.ulValueLen, value->size()) : 0);
  }
  return rv == CKR_ATTRIBUTE_VALUE_INVALID ? CKR_FUNCTION_FAILED : rv;
}

CK_RV readOrGiveUUID(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE key,
                     std::string* outUUID) {
  if (const CK_RV rv = ReadAttribute(p11, hSession, key, CKA_ID, outUUID)) {
    return Fail(kHsmError, "Failed to retrieve CKA_ID of an AES key", rv);
  }
  if (!outUUID->empty()) return CKR_OK;
  char guid[37];
  GenerateGuidAsString(guid);
  // The string_view ends before the zero byte of guid, so that byte doesn't become part of the ID,
  // and a search for the returned UUID compares the same bytes.
  CK_ATTRIBUTE id = Attribute(CKA_ID, guid);
  if (const CK_RV rv = p11->C_SetAttributeValue(hSession, key, &id, 1)) {
    Fail(kHsmError, "The token gave an AES key no CKA_ID, and doesn't take one", rv);
    return rv == CKR_ATTRIBUTE_VALUE_INVALID ? CKR_FUNCTION_FAILED : rv;
  }
  *outUUID = guid;
  return CKR_OK;
}

CK_RV getKeyMaterialByUUID(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                           const std::string& UUID, std::string* keyMaterial) {
  // A search for an empty one finds any key.
  if (UUID.empty()) return Fail(kHsmError, "A key without a UUID can't be read", CKR_ARGUMENTS_BAD);
  CK_OBJECT_HANDLE key;
  if (const CK_RV rv = Find(p11, hSession, Attribute(CKA_ID, UUID), &key)) {
    if (rv == CKR_ATTRIBUTE_VALUE_INVALID) {
      HSM_LOG(kHsmInfo, "Object with UUID %s does not exist. Error: CKR_ATTRIBUTE_VALUE_INVALID",
              UUID.c_str());
    }
    return rv;
  }
  if (const CK_RV rv = ReadAttribute(p11, hSession, key, CKA_VALUE, keyMaterial)) {
    return Fail(kHsmInfo, "Failed read key from token", rv);
  }
  if (keyMaterial->size() == kKeyLength) return CKR_OK;
  // The compiler could drop a plain memset on memory that is not read again, and clear alone would
  // leave the key's bytes in the buffer.
  explicit_bzero(keyMaterial->data(), keyMaterial->size());
  keyMaterial->clear();
  return Fail(kHsmError, "The key on the token is not 32 bytes long", CKR_KEY_SIZE_RANGE);
}

CK_RV getAESKeyNameWithCluster(const char* keyName, const char* clusterName, std::string* label) {
  constexpr size_t kMaxLabel = 256;
  if (!keyName || !clusterName) return CKR_ARGUMENTS_BAD;
  *label = std::string(clusterName) + "-" + keyName;
  // The limit is for the whole label: cluster c1 and key k give c1-k, 4 bytes. The label is set
  // even when it is too long, so getAESKey can log it.
  if (label->size() <= kMaxLabel) return CKR_OK;
  HSM_LOG(kHsmError, "Key name too long, max %lu bytes", kMaxLabel);
  return CKR_ARGUMENTS_BAD;
}

CK_RV getAESKeyUUIDByName(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                          const std::string& label, std::string* outUUID) {
  CK_OBJECT_HANDLE key;
  if (const CK_RV rv = Find(p11, hSession, Attribute(CKA_LABEL, label), &key)) return rv;
  return readOrGiveUUID(p11, hSession, key, outUUID);
}

// Some modules keep labels with a zero byte at the end, and compare them byte for byte.
template <typename F>
static CK_RV TryLabels(const std::string& label, F find) {
  // Only the code for no key leads to the second search. Other failures are returned at once, or
  // the second search might report a missing key after a first one that didn't work.
  const CK_RV rv = find(label + '\0');
  return rv == CKR_ATTRIBUTE_VALUE_INVALID ? find(label) : rv;
}

// If the machine's configuration names one of these keys, only that one remains.
static void KeepConfiguredKey(CK_FUNCTION_LIST* p11, std::vector<std::string>* uuids) {
  KMIPConfiguration kmip;
  FileConfiguration file;
  StoreConfiguration* const both[] = {&kmip, &file};
  // The comparison is the index: true, or 1, picks file, and any other backend uses kmip.
  StoreConfiguration& config = *both[getModuleBackend() == "file"];
  std::vector<std::string> serials;
  getTokenSerials(p11, &serials);
  config.readConfigFile(serials);
  for (const std::string& uuid :
       {config._coreKekUUID, config._commonKekUUID, config._zuveKeyUUID, config._dareKeyUUID}) {
    if (std::find(uuids->begin(), uuids->end(), uuid) == uuids->end()) continue;
    HSM_LOG(kHsmInfo, "Of %zu keys with the same name, the configuration names %s", uuids->size(),
            uuid.c_str());
    // From here on only the same UUID can match, so the order of the four decides if the
    // configuration names several: with a and b in the list, core b and common a, b stays.
    uuids->assign(1, uuid);
  }
}

CK_RV getAESKeys(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const std::string& label,
                 std::vector<std::string>* uuids) {
  constexpr size_t kMaxKeys = 256;
  std::vector<CK_OBJECT_HANDLE> keys;
  CK_RV rv = TryLabels(label, [&](const std::string& kept) {
    // Full size again for each search, as a first one without a match has shrunk the vector to
    // zero, which would leave the second no room.
    keys.resize(kMaxKeys);
    return Find(p11, hSession, Attribute(CKA_LABEL, kept), &keys);
  });
  if (rv != CKR_OK || !uuids) return rv;
  uuids->clear();
  for (const CK_OBJECT_HANDLE key : keys) {
    std::string uuid;
    if ((rv = readOrGiveUUID(p11, hSession, key, &uuid)) != CKR_OK) return rv;
    // Several objects can share one CKA_ID; counting them once keeps getAESKey from reporting a
    // conflict.
    if (std::find(uuids->begin(), uuids->end(), uuid) == uuids->end()) uuids->push_back(uuid);
  }
  std::sort(uuids->begin(), uuids->end());
  if (uuids->size() > 1) KeepConfiguredKey(p11, uuids);
  return CKR_OK;
}

CK_RV getAESKey(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const char* keyName,
                const char* clusterName, std::string* outUUID) {
  std::string label;
  std::vector<std::string> uuids;
  CK_RV rv = getAESKeyNameWithCluster(keyName, clusterName, &label);
  if (rv == CKR_OK) rv = getAESKeys(p11, hSession, label, &uuids);
  if (rv != CKR_OK) {
    HSM_LOG(kHsmInfo, "Key with name %s not found on KMIP server. Error: %s", label.c_str(),
            get_p11_error_string(rv));
    return rv;
  }
  // CKR_OK means at least one handle and so one UUID, which is why uuids[0] below exists. With
  // several left, nothing decides between them, and the error differs from the code for a missing
  // key.
  if (uuids.size() > 1) {
    std::string all;
    for (const std::string& uuid : uuids) all += ' ' + uuid;
    HSM_LOG(
        kHsmError,
        "%zu keys have the name %s, and this machine's configuration names none of them:%s. "
        "Give other names to all but the one that the cluster uses, and try again. On a machine "
        "that uses it, a set-up logs which one that is",
        uuids.size(), label.c_str(), all.c_str());
    return CKR_GENERAL_ERROR;
  }
  HSM_LOG(kHsmInfo, "Key with name %s found on KMIP server", label.c_str());
  *outUUID = uuids[0];
  return CKR_OK;
}

CK_RV renameAESKey(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const std::string& UUID,
                   const std::string& label) {
  CK_OBJECT_HANDLE key;
  // Searched by UUID, as several keys may share a label; the UUID itself doesn't change.
  CK_RV rv = Find(p11, hSession, Attribute(CKA_ID, UUID), &key);
  CK_ATTRIBUTE name = Attribute(CKA_LABEL, label);
  if (rv == CKR_OK) rv = p11->C_SetAttributeValue(hSession, key, &name, 1);
  return rv ? Fail(kHsmInfo, "Failed to rename an AES key", rv) : rv;
}

// ---- For the set-up ----------------------------------------------------------------------------

int validateSOPIN(CK_FUNCTION_LIST* p11, CK_SLOT_ID slotID, const char* soPIN) {
  CK_SESSION_HANDLE session;
  CK_RV rv =
      p11->C_OpenSession(slotID, CKF_SERIAL_SESSION | CKF_RW_SESSION, nullptr, nullptr, &session);
  if (rv != CKR_OK) {
    Fail(kHsmInfo, "Cannot open session to validate SO PIN", rv);
    return EINVAL;
  }
  rv = p11->C_Login(session, CKU_SO, reinterpret_cast<unsigned char*>(const_cast<char*>(soPIN)),
                    strlen(soPIN));
  if (rv == CKR_OK) {
    // A login holds for all of the program's sessions with the token, so without the logout the
    // others would go on as the security officer.
    p11->C_Logout(session);
  } else {
    Fail(kHsmInfo, "Cannot login to session using SO PIN", rv);
  }
  p11->C_CloseSession(session);
  return rv == CKR_OK ? 0 : EINVAL;
}

bool isServerActive(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                    const std::string& ipAddress) {
  // The module for KMIP takes a search for these as the question.
  constexpr CK_ATTRIBUTE_TYPE kQueryServer = 0x8000534F, kServerAddress = 0x80005350;
  CK_BBOOL yes = CK_TRUE;
  CK_ATTRIBUTE query[] = {{kQueryServer, &yes, sizeof yes}, Attribute(kServerAddress, ipAddress)};
  // Only whether the module accepts the search counts; no results are fetched, and any refusal
  // gives false. An accepted search must still be ended, or the session couldn't start another.
  if (const CK_RV rv = p11->C_FindObjectsInit(hSession, query, std::size(query))) {
    Fail(kHsmInfo, "Cannot initialize C_FindObjects", rv);
    return false;
  }
  p11->C_FindObjectsFinal(hSession);
  return true;
}

}  // namespace vexa::fs::hsm
