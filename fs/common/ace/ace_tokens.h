// Access control expressions as clusters store and evaluate them: postfix text such as
// "u:1000 g:20 |", with numbers instead of names and units. AceUtils (aceutils.h) translates
// between this form and the one that people write.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace vexa::fs {

struct AceToken {
  // The values are the characters that mark the tokens.
  enum TokenType : char {
    USER = 'u',
    GROUP = 'g',
    ROLE = 'r',
    MTIME = 'm',   // seconds since the last change of the object
    ATIME = 'a',   // seconds since it was last read
    SIZE = 's',    // bytes
    PUBLIC = 'p',  // everybody; never with others
    AND = '&',
    OR = '|',
    NOT = '!',
  };

  TokenType tokenType;
  uint64_t id = 0;        // what the term compares with
  std::string_view role;  // instead of id, for a role that is given by name
};

// Operands before their operators; the last token is the root. Empty: an expression without terms.
using AceTokenList = std::vector<AceToken>;

// Returns nothing when the text is not a valid expression. Role names point into `ace`.
std::optional<AceTokenList> ParseAceExpr(std::string_view ace);
inline bool IsAceExprValid(std::string_view ace) { return ParseAceExpr(ace).has_value(); }

}  // namespace vexa::fs
