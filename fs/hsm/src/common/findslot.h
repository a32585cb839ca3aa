// Finds the slot of a token. The functions return a value of PKCS#11, and log why they fail.
#pragma once

#include <p11-kit/pkcs11.h>

#include <string>
#include <vector>

namespace vexa::fs::hsm {

// Finds a token by serial number and label, each of which may be null. `slot`, a decimal number, is
// used as it is. With `freeToken`, finds the first slot whose token isn't initialised.
// CKR_GENERAL_ERROR when there is no such token, or more than one.
CK_RV findSlot(CK_FUNCTION_LIST* p11, const char* slot, const char* serial, const char* token,
               bool freeToken, CK_SLOT_ID& slotID);
CK_RV findSlot(CK_FUNCTION_LIST* p11, const char* slot, const char* serial, const char* token,
               CK_SLOT_ID& slotID);
// Finds the token with the label and the serial number of this one.
CK_RV findSlot(CK_FUNCTION_LIST* p11, const CK_TOKEN_INFO& tokenInfo, CK_SLOT_ID& slotID);

// All slots, or those with a token.
CK_RV getSlots(CK_FUNCTION_LIST* p11, bool tokenPresent, std::vector<CK_SLOT_ID>* slots);

}  // namespace vexa::fs::hsm
