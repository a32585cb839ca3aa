/*
 * Parses the stored postfix form in one pass from left to right. ParseAceExpr skips blanks and
 * takes operators itself, and ReadTerm takes a term off the front of the text with the help of
 * TakeValue and ReadNumber. A count of unused operands is enough to check the structure, so no
 * tree is built.
 */
#include "fs/common/ace/ace_tokens.h"

#include <algorithm>
#include <limits>

namespace vexa::fs {

static bool IsDigit(char c) { return c >= '0' && c <= '9'; }

static bool IsRoleChar(char c) {
  return IsDigit(c) || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '-' || c == '_';
}

// Up to the next blank, operator or term: terms needn't be separated by blanks.
static std::string_view TakeValue(std::string_view* text) {
  size_t end = 0;
  for (; end < text->size(); ++end) {
    if (std::string_view(" &|!").find((*text)[end]) != std::string_view::npos) break;
    // In "10g:20" the value ends before the g because a colon follows it; a g without a colon
    // stays part of a role's name.
    if (end + 1 < text->size() && (*text)[end + 1] == ':' &&
        std::string_view("gmrsu").find((*text)[end]) != std::string_view::npos) {
      break;
    }
  }
  const std::string_view value = text->substr(0, end);
  text->remove_prefix(end);
  return value;
}

// The number has to be below `below`, as the largest value of a field isn't a valid number.
static bool ReadNumber(std::string_view text, size_t maxDigits, uint64_t below, uint64_t* number) {
  if (text.empty() || text.size() > maxDigits || !std::all_of(text.begin(), text.end(), IsDigit)) {
    return false;
  }
  *number = 0;
  for (const char c : text) {
    // The digits allowed may exceed 64 bits, so the length check alone isn't enough. Leading zeros
    // are fine as long as they fit in maxDigits.
    if (__builtin_mul_overflow(*number, 10, number)) return false;
    if (__builtin_add_overflow(*number, c - '0', number)) return false;
  }
  return *number < below;
}

static bool ReadTerm(std::string_view* text, AceToken* token) {
  if (text->size() < 2 || (*text)[1] != ':') return false;
  // Any character is cast here; the default case below refuses the unknown ones, and also "p:", as
  // p has no value.
  token->tokenType = static_cast<AceToken::TokenType>((*text)[0]);
  text->remove_prefix(2);
  const std::string_view value = TakeValue(text);
  // The largest number accepted here is 4294967294.
  const bool isNumber = ReadNumber(value, 23, std::numeric_limits<uint32_t>::max(), &token->id);
  switch (token->tokenType) {
    case AceToken::USER:
    case AceToken::GROUP:
    case AceToken::MTIME:
    case AceToken::ATIME:
      return isNumber;
    case AceToken::SIZE:
      return ReadNumber(value, 31, std::numeric_limits<uint64_t>::max(), &token->id);
    case AceToken::ROLE:
      if (isNumber) return true;
      // Digits that are too large for an id end up here as a name. `id` may then hold a leftover,
      // so look at `role` first.
      token->role = value;
      return !value.empty() && value.size() <= 64 &&
             std::all_of(value.begin(), value.end(), IsRoleChar);
    default:
      return false;
  }
}

std::optional<AceTokenList> ParseAceExpr(std::string_view ace) {
  AceTokenList tokens;
  if (ace.empty()) return tokens;
  if (ace == "p") return AceTokenList{{AceToken::PUBLIC, 0, {}}};

  size_t operands = 0;  // operands that no operator has used yet
  for (;;) {
    // With only blanks left the search gives npos, which min turns into the whole rest.
    ace.remove_prefix(std::min(ace.find_first_not_of(' '), ace.size()));
    if (ace.empty()) break;
    AceToken token{};
    switch (ace[0]) {
      case AceToken::NOT:
        if (operands < 1) return std::nullopt;
        token.tokenType = AceToken::NOT;
        ace.remove_prefix(1);
        break;
      case AceToken::AND:
      case AceToken::OR:
        if (operands < 2) return std::nullopt;
        // Two operands go and their result comes back, hence one less. NOT replaces one by one and
        // leaves the count alone.
        --operands;
        token.tokenType = static_cast<AceToken::TokenType>(ace[0]);
        ace.remove_prefix(1);
        break;
      default:
        if (!ReadTerm(&ace, &token)) return std::nullopt;
        ++operands;
    }
    tokens.push_back(token);
  }
  // "u:1 g:2" ends with 2 and is refused, "u:1 g:2 |" ends with 1. Text of nothing but blanks ends
  // with 0 and is refused, unlike empty text.
  if (operands != 1) return std::nullopt;
  return tokens;
}

}  // namespace vexa::fs
