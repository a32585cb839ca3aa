// AES keys on a PKCS#11 token: finding, creating and reading them.
//
// A key is identified by its UUID, a text that the token gives it, and by its label, which has the
// cluster's name and the key's own. The functions return a value of PKCS#11 and log why they fail;
// the caller opens the sessions, and logs in where that is needed. CKR_ATTRIBUTE_VALUE_INVALID
// always means that there is no such key, and nothing else does.
#pragma once

#include <p11-kit/pkcs11.h>

#include <cstdint>
#include <string>
#include <vector>

namespace vexa::fs::hsm {

// ---- Tokens

// The serial numbers of all initialised tokens: 16 characters, with blanks at the end. A token that
// doesn't answer is left out.
CK_RV getTokenSerials(CK_FUNCTION_LIST* p11, std::vector<std::string>* serials);

// Whether the token in the first slot is initialised.
bool isTokenInitialized(CK_FUNCTION_LIST* p11);
CK_RV getTokenSerialForSlot0(CK_FUNCTION_LIST* p11, std::string* tokenSerial);

// ---- Keys

// The key's 32 bytes; CKR_KEY_SIZE_RANGE for one of another length.
CK_RV getKeyMaterialByUUID(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                           const std::string& UUID, std::string* keyMaterial);

CK_RV getAESKeyNameWithCluster(const char* keyName, const char* clusterName, std::string* label);
// These three also give a UUID to keys that have none: see readOrGiveUUID.
CK_RV getAESKeyUUIDByName(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                          const std::string& label, std::string* outUUID);
// Fails if there are several keys with these names, unless the machine's configuration names one.
CK_RV getAESKey(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const char* keyName,
                const char* clusterName, std::string* outUUID);
// All keys with this label, in the order of their UUIDs; only the one that the machine's
// configuration names, if there is one. Null: just tells whether there are any.
CK_RV getAESKeys(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const std::string& label,
                 std::vector<std::string>* uuids);
CK_RV renameAESKey(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const std::string& UUID,
                   const std::string& label);

// Creates a new key with these names, and with the caller's UUID unless that is null. Or, with
// `inRekeyUUID` and no other argument, gives an old key a new value and a new UUID.
CK_RV generateAESKey(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const char* keyName,
                     const char* clusterName, const char* inUUID, const char* inRekeyUUID,
                     std::string* outUUID);
CK_RV generateAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                                      const char* keyName, const char* clusterName,
                                      const char* inUUID, const char* inRekeyUUID,
                                      std::string* outUUID, std::string* keyMaterial);
// These create a key only when it is certain that the token has none with these names, and choose
// among several like getAESKey. If several programs do so at once, all get the same key; those that
// give it a UUID on several machines only if the store takes each UUID once. They take a second or
// more.
CK_RV generateOrGetAESKey(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, const char* keyName,
                          const char* clusterName, const char* inUUID, const char* inRekeyUUID,
                          std::string* outUUID);
CK_RV generateOrGetAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                                           const char* keyName, const char* clusterName,
                                           const char* inUUID, const char* inRekeyUUID,
                                           std::string* outUUID, std::string* keyMaterial);
// `existingKey`, 32 bytes, becomes the key's value; null: a new value.
CK_RV generateOrImportOrGetAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST* p11,
                                                   CK_SESSION_HANDLE hSession, bool isDare,
                                                   const char* keyName, const char* clusterName,
                                                   const char* inUUID, const uint8_t* existingKey,
                                                   std::string* outUUID, std::string* keyMaterial);
CK_RV importAESKeyAndGetKeyMaterial(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                                    const char* keyName, const char* clusterName,
                                    const uint8_t* inKey, const char* inUUID, std::string* outUUID,
                                    std::string* keyMaterial);

// Gives the UUID of a key. Some tokens leave it empty, so that the key can't be found by it; such a
// key gets a UUID here.
CK_RV readOrGiveUUID(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession, CK_OBJECT_HANDLE key,
                     std::string* outUUID);

// ---- How set-ups at the same time agree on one key

// What each does after a look at the keys with the name. Servers of one store tell each other late,
// so it looks again after a pause.
enum class KeyStep {
  kLookAgain,
  kMake,        // there is none
  kTake,        // it is the only one
  kGiveUpName,  // call the own key by its UUID: another's is smaller, or stays and may be in use
  kNameAgain,   // no key has the name any more, as a slow machine has given it up, too
};
// `look` counts from 0. `named`: the UUIDs of the keys `found`, in order, from the second look on.
// `made`: that of the own key, if there is one, which has given up the name if it `isSpare`.
KeyStep JudgeLook(int look, bool found, const std::vector<std::string>& named,
                  const std::string& made, bool isSpare);

// ---- For the set-up

// 0 when the PIN logs in as the security officer, else EINVAL. Opens a session of its own.
int validateSOPIN(CK_FUNCTION_LIST* p11, CK_SLOT_ID slotID, const char* soPIN);
// Whether the module for KMIP can reach this server.
bool isServerActive(CK_FUNCTION_LIST* p11, CK_SESSION_HANDLE hSession,
                    const std::string& ipAddress);

}  // namespace vexa::fs::hsm
