/*
 * Turns what a caller knows about a token into a slot number. The findSlot overloads either parse
 * a given number, without asking the module whether such a slot exists, or fill in a Wanted for
 * Find, which reads the information of each token that getSlots lists. A search by serial number
 * or label goes through all slots to notice a second match, while one for a free token stops at
 * the first. The slot number counts only with CKR_OK, since a search that fails may have written
 * one already.
 */
#include "fs/hsm/src/common/findslot.h"

#include <charconv>
#include <optional>
#include <string_view>

#include "fs/hsm/src/common/log.h"

namespace vexa::fs::hsm {

CK_RV getSlots(CK_FUNCTION_LIST* p11, bool tokenPresent, std::vector<CK_SLOT_ID>* slots) {
  CK_RV rv;
  // The first call asks for the count, the second fills the vector. If tokens have gone in
  // between, `count` comes back smaller and the vector shrinks with it: room for 3 with 2 found
  // leaves 2.
  do {
    CK_ULONG count = 0;
    rv = p11->C_GetSlotList(tokenPresent, nullptr, &count);
    if (rv != CKR_OK) {
      HSM_LOG(kHsmError, "Could not get the number of slots, rv=0x%08lX. Error: %s", rv,
              get_p11_error_string(rv));
      return rv;
    }
    slots->resize(count);
    if (count == 0) return CKR_OK;
    rv = p11->C_GetSlotList(tokenPresent, slots->data(), &count);
    if (rv == CKR_OK) slots->resize(count);
  } while (rv == CKR_BUFFER_TOO_SMALL);  // a slot has come meanwhile
  if (rv != CKR_OK) {
    HSM_LOG(kHsmError, "Could not get the slot list, rv=0x%08lX. Error: %s", rv,
            get_p11_error_string(rv));
  }
  return rv;
}

namespace {

// Fields of the token information have a fixed length and blanks at the end.
template <size_t N>
std::string_view Field(const unsigned char (&field)[N]) {
  return {reinterpret_cast<const char*>(field), N};
}

// What to look for; an unset serial number or label matches every token.
struct Wanted {
  std::optional<std::string> serial, label;  // as long as their fields
  bool freeToken = false;

  bool Matches(const CK_TOKEN_INFO& token) const {
    return (!serial || Field(token.serialNumber) == *serial) &&
           (!label || Field(token.label) == *label);
  }
};

CK_RV Find(CK_FUNCTION_LIST* p11, const Wanted& wanted, CK_SLOT_ID* slotID) {
  std::vector<CK_SLOT_ID> slots;
  if (const CK_RV rv = getSlots(p11, true, &slots)) return rv;
  int matches = 0;
  for (const CK_SLOT_ID slot : slots) {
    CK_TOKEN_INFO token;
    if (const CK_RV rv = p11->C_GetTokenInfo(slot, &token)) {
      HSM_LOG(kHsmError, "Could not get info about the token in slot %lu, rv=0x%08lX. Error: %s",
              slot, rv, get_p11_error_string(rv));
      if (wanted.serial) continue;  // which is another token's
      return rv;
    }
    // The serial number and the label play no part in this case.
    if (wanted.freeToken) {
      if (token.flags & CKF_TOKEN_INITIALIZED) continue;
      *slotID = slot;
      return CKR_OK;
    }
    if (!wanted.Matches(token)) continue;
    *slotID = slot;
    ++matches;
  }
  if (matches == 1) return CKR_OK;
  HSM_LOG(kHsmError, "%s",
          matches ? "Found multiple matching slots/tokens" : "Could not find a slot/token");
  return CKR_GENERAL_ERROR;
}

// False after a message when the text has no room in the field.
bool Pad(const char* text, size_t length, const char* tooLong, std::optional<std::string>* field) {
  if (!text) return true;
  *field = text;
  // Blanks fill the text up to the field's width, as Matches compares whole fields: "abc" for a
  // serial number becomes "abc" and 13 blanks.
  if ((*field)->size() > length) {
    HSM_LOG(kHsmError, "%s", tooLong);
    return false;
  }
  (*field)->resize(length, ' ');
  return true;
}

}  // namespace

CK_RV findSlot(CK_FUNCTION_LIST* p11, const char* slot, const char* serial, const char* token,
               bool freeToken, CK_SLOT_ID& slotID) {
  if (slot) {
    const std::string_view text(slot);
    if (text.starts_with('-')) {
      HSM_LOG(kHsmError, "The slot number is negative");
      return CKR_ARGUMENTS_BAD;
    }
    const auto [end, error] = std::from_chars(text.begin(), text.end(), slotID);
    // The whole text must be a number that fits: "12" gives 12, while "12a" stops at the "a" and
    // is refused, as is an empty text.
    if (error == std::errc() && end == text.end()) return CKR_OK;
    HSM_LOG(kHsmError, "The slot %s is not a number", slot);
    return CKR_ARGUMENTS_BAD;
  }
  if (!serial && !token && !freeToken) {
    HSM_LOG(kHsmError, "A slot/token must be supplied.");
    return CKR_ARGUMENTS_BAD;
  }
  Wanted wanted;
  wanted.freeToken = freeToken;
  if (!Pad(serial, 16, "Serial is too long", &wanted.serial) ||
      !Pad(token, 32, "Token is too long", &wanted.label)) {
    return CKR_ARGUMENTS_BAD;
  }
  return Find(p11, wanted, &slotID);
}

CK_RV findSlot(CK_FUNCTION_LIST* p11, const char* slot, const char* serial, const char* token,
               CK_SLOT_ID& slotID) {
  return findSlot(p11, slot, serial, token, false, slotID);
}

CK_RV findSlot(CK_FUNCTION_LIST* p11, const CK_TOKEN_INFO& tokenInfo, CK_SLOT_ID& slotID) {
  Wanted wanted;
  // Fields of a token already have their full width, so they need no Pad.
  wanted.serial = Field(tokenInfo.serialNumber);
  wanted.label = Field(tokenInfo.label);
  return Find(p11, wanted, &slotID);
}

}  // namespace vexa::fs::hsm
