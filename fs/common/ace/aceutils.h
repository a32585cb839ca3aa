// Translates access control expressions between what people write, "u:alice | g:staff", and what
// clusters store (ace_tokens.h). Names are those of this machine's users and groups.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

namespace vexa::fs {

class AceUtils {
 public:
  // The number of a user or group; 0 or an errno.
  using FindId = std::function<int(bool isGroup, const char* name, uint32_t* id)>;

  // Terms are joined by & and |, negated by ! and grouped by parentheses; & and | don't mix
  // without these.
  //   u:NAME  g:NAME  r:NAME   a user, group (also by number) or role
  //   m:30d   a:60s            changed or read so many days or seconds ago
  //   s:10k                    the size, in b, k, m or g
  //   p                        everybody; only by itself
  // Returns 0, EINVAL for a malformed expression or ENOENT for an unknown user or group, after a
  // line on standard error that says what is wrong. `findId` finds users and groups elsewhere than
  // on this machine.
  static int ToPostFix(std::string_view inFix, std::string* postFix,
                       const FindId& findId = &FindUnixId);

  // For people to read: each operation in parentheses; ages and sizes have no unit. EINVAL when
  // `ace` is not a valid expression.
  static int ToInfix(std::string_view ace, std::string* infixExpr);

 private:
  static int FindUnixId(bool isGroup, const char* name, uint32_t* id);
};

}  // namespace vexa::fs
