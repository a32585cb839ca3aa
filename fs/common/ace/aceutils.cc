/*
 * Translates expressions in both directions. ToPostFix scans the infix text once: ConvertTerm
 * writes operands out immediately, while operators wait on a stack until their right operand is
 * complete. The result is then parsed as a cluster's expression would be, so that nothing is
 * returned that ToInfix couldn't read. ToInfix starts from the parsed tokens, works out where each
 * operand begins and prints from the root down, with TokenText turning ids back into names where
 * it can.
 */
#include "fs/common/ace/aceutils.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "baseutils/src/cc/unix_users.h"
#include "fs/common/ace/ace_tokens.h"

namespace vexa::fs {

namespace {

constexpr char kBlanks[] = "\t\n\v\f\r ";

// Returns EINVAL so that callers can report and return in one statement. The formats bring their
// own newline.
[[gnu::format(printf, 1, 2)]] int Malformed(const char* format, ...) {
  va_list args;
  va_start(args, format);
  vfprintf(stderr, format, args);
  va_end(args);
  return EINVAL;
}

std::string Trim(std::string_view text) {
  const size_t begin = text.find_first_not_of(kBlanks);
  if (begin == std::string_view::npos) return "";
  return std::string(text.substr(begin, text.find_last_not_of(kBlanks) - begin + 1));
}

// True for empty text as well: ConvertTerm refuses an empty value beforehand, and IsReadable
// thereby rejects an empty name.
bool IsNumber(const char* text) { return text[strspn(text, "0123456789")] == '\0'; }

// Appends the stored form of one term.
int ConvertTerm(const std::string& term, const AceUtils::FindId& findId, std::string* out) {
  const char* exp = term.c_str();
  const char kind = exp[0];
  const char unit = term.back();
  // For a term of one letter this points past the terminator, so it may be read only after exp[1]
  // has proved to be a colon.
  const char* value = exp + 2;
  if (!strchr("ugrpmas", kind)) {
    return Malformed("Expected permission to start with one of 'ugrpms' exp: %s\n", exp);
  }
  if (kind == 'p') return Malformed("Expected 'p' to be by itself. exp: %s\n", exp);
  if (exp[1] != ':') return Malformed("Expected ':' to follow 'urgmas' exp: %s\n", exp);
  if (!*value) {
    return Malformed("Expected username/groupname/rolename/mtime/atime to follow ':' exp: %s\n",
                     exp);
  }

  long factor = 1;
  switch (kind) {
    case 'u':
    case 'g': {
      // Digits are kept as they stand and appended below; their range is checked when ToPostFix
      // parses the whole result.
      if (IsNumber(value)) break;
      uint32_t id = 0;
      if (findId(kind == 'g', value, &id) != 0) {
        fprintf(stderr, "Failed to resolve %cid for %s: %s\n", kind, kind == 'u' ? "user" : "group",
                value);
        return ENOENT;
      }
      *out += {' ', kind, ':'};
      *out += std::to_string(id);
      return 0;
    }
    case 'r':
      for (const char* c = value; *c; ++c) {
        if (!isalnum(static_cast<unsigned char>(*c)) && *c != '-' && *c != '_') {
          return Malformed(
              "Expected alphanumaric or '-' or '_' only for role names char: %c exp: %s\n", *c,
              exp);
        }
      }
      break;
    case 'm':
    case 'a':
      if (unit != 'd' && unit != 's') {
        return Malformed("Expected 'd' or 's' at the end of %ctime exp: %s \n", kind, exp);
      }
      // Ages are stored in seconds: m:30d becomes m:2592000.
      factor = unit == 'd' ? 86400 : 1;
      break;
    // Sizes are stored in bytes: s:10k becomes s:10240.
    case 's':
      switch (unit) {
        case 'b':
          break;
        case 'k':
          factor = 1L << 10;
          break;
        case 'm':
          factor = 1L << 20;
          break;
        case 'g':
          factor = 1L << 30;
          break;
        default:
          return Malformed("Expected 'g' or 'm' or 'k' or 'b' at the end of size exp: %s \n", exp);
      }
  }
  if (strchr("ugr", kind)) {
    *out += ' ';
    *out += term;
    return 0;
  }
  // strtol sets errno on overflow but doesn't clear it on success, so an old value would look like
  // a failure.
  errno = 0;
  long number = strtol(value, nullptr, 10);
  // The product can overflow even if the number itself fits: s:8589934592g would be 2^63 bytes,
  // one more than a 64-bit long holds.
  if (errno || number < 0 || __builtin_mul_overflow(number, factor, &number)) {
    return Malformed("Number out of range exp: %s\n", exp);
  }
  *out += {' ', kind, ':'};
  *out += std::to_string(number);
  return 0;
}

// Whether an expression can hold the name: `12345` would be read as an id, `R&D` as two terms.
bool IsReadable(const std::string& name) {
  return !IsNumber(name.c_str()) && name.find_first_of("()!&|") == name.npos && Trim(name) == name;
}

std::string TokenText(const AceToken& token) {
  // The number remains the answer when the id has no user or group here, or has one whose name
  // couldn't be read back.
  std::string value = std::to_string(token.id);
  switch (token.tokenType) {
    case AceToken::USER: {
      UnixUser user;
      const int err = FindUnixUser(static_cast<uint32_t>(token.id), &user);
      if (!err && IsReadable(user.name)) value = user.name;
      break;
    }
    case AceToken::GROUP: {
      UnixGroup group;
      const int err = FindUnixGroup(static_cast<uint32_t>(token.id), &group);
      if (!err && IsReadable(group.name)) value = group.name;
      break;
    }
    case AceToken::ROLE:
      if (!token.role.empty()) value = token.role;
      break;
    case AceToken::PUBLIC:
      return "p";
    default:
      break;
  }
  return std::string{static_cast<char>(token.tokenType), ':'} + value;
}

}  // namespace

int AceUtils::FindUnixId(bool isGroup, const char* name, uint32_t* id) {
  UnixUser user;
  UnixGroup group;
  const int err = isGroup ? FindUnixGroup(name, &group) : FindUnixUser(name, &user);
  // On failure *id keeps its old value.
  if (!err) *id = isGroup ? group.gid : user.uid;
  return err;
}

int AceUtils::ToPostFix(std::string_view inFix, std::string* postFix, const FindId& findId) {
  // After a failure postFix may hold the terms converted so far, so callers must go by the result.
  postFix->clear();
  if (inFix.empty()) return Malformed("Invalid inFix string\n");
  if (inFix[0] == 'p' && Trim(inFix) == "p") {
    *postFix = "p";
    return 0;
  }

  std::string waiting;         // operators and open parentheses, innermost last
  // Holds one entry more than there are open parentheses, so back() is valid throughout. In "u:1 &
  // (g:2 | g:3)" the | is allowed because the parentheses have an entry of their own.
  std::string joinedBy(1, 0);  // & or |, once seen, for each open parenthesis and the top level
  bool afterOperand = false;
  // Stops at an open parenthesis, which none of the callers lists, so operators outside a group
  // stay put until the group is closed. "u:1 & !(g:2 | g:3)" becomes " u:1 g:2 g:3 | ! &"; the
  // parser skips the leading blank.
  const auto popTo = [&](std::string_view operators) {
    while (!waiting.empty() && operators.find(waiting.back()) != std::string_view::npos) {
      *postFix += {' ', waiting.back()};
      waiting.pop_back();
    }
  };

  for (size_t i = 0;; ++i) {
    // A term is whatever lies between two of these characters. It is empty where they adjoin, as
    // in ")&", and at the end after a closing parenthesis.
    const size_t end = std::min(inFix.find_first_of("()!&|", i), inFix.size());
    if (const std::string term = Trim(inFix.substr(i, end - i)); !term.empty()) {
      if (afterOperand) {
        return Malformed("Expected operator and got expression instead index %zu\n", i);
      }
      if (const int err = ConvertTerm(term, findId, postFix)) {
        fprintf(stderr, "checkExpression failed\n");
        return err;
      }
      afterOperand = true;
    }
    i = end;
    if (i == inFix.size()) break;

    const char c = inFix[i];
    switch (c) {
      case '(':
        if (afterOperand) {
          return Malformed("Expected parentheses to follow operator index: %zu\n", i);
        }
        waiting += c;
        joinedBy += '\0';
        break;
      // afterOperand stays true, since a closed group is itself an operand. "()" fails here
      // because nothing came before.
      case ')':
        if (!afterOperand) {
          return Malformed("Expected expression to proceed end parentheses index: %zu\n", i);
        }
        popTo("!&|");
        // popTo has stopped either at the matching parenthesis or at the bottom; the latter means
        // that none was open.
        if (waiting.empty()) return Malformed("Mismatched parenthesies index: %zu\n", i);
        waiting.pop_back();
        joinedBy.pop_back();
        break;
      case '!':
        if (afterOperand) return Malformed("Expected 'not' to proceed expression index:%zu\n", i);
        waiting += c;
        break;
      default:  // & and |
        if (!afterOperand) {
          return Malformed("Expected expression, operator \" %c \" was given\n", c);
        }
        if (joinedBy.back() && joinedBy.back() != c) {
          return Malformed(
              "Cannot combine & and | without using parenthesies ( ) index: %zu op: %c\n", i, c);
        }
        joinedBy.back() = c;
        // Moves out a waiting ! first, so that it covers only its own operand: "!u:1 & g:2"
        // becomes " u:1 ! g:2 &". An equal operator goes out as well, which groups chains from the
        // left.
        popTo("!&|");
        waiting += c;
        afterOperand = false;
    }
  }
  if (!afterOperand) {
    return Malformed("Expression ended with operator index: %zu\n", inFix.size());
  }
  popTo("!&|");
  // Only open parentheses can be left now.
  if (!waiting.empty()) return Malformed("Mismatched parentheses index: %zu\n", inFix.size());
  // Only now numbers and names that are too long are noticed.
  if (!IsAceExprValid(*postFix)) {
    return Malformed("Expression can't be stored:%s\n", postFix->c_str());
  }
  return 0;
}

int AceUtils::ToInfix(std::string_view ace, std::string* infixExpr) {
  infixExpr->clear();
  const auto tokens = ParseAceExpr(ace);
  if (!tokens) return EINVAL;
  // Empty text is valid here and gives an empty result, whereas ToPostFix refuses it.
  if (tokens->empty()) return 0;

  // Where the part of the expression begins that ends with token i.
  std::vector<size_t> begin(tokens->size());
  // The right operand of token i ends at i - 1, the left one just before the right one begins. For
  // "u:1 g:2 g:3 | &" the begins are 0, 1, 2, 1, 0. ParseAceExpr has checked that operators have
  // their operands, so no index falls below 0.
  for (size_t i = 0; i < tokens->size(); ++i) {
    switch ((*tokens)[i].tokenType) {
      case AceToken::NOT:
        begin[i] = begin[i - 1];
        break;
      case AceToken::AND:
      case AceToken::OR:
        begin[i] = begin[begin[i - 1] - 1];
        break;
      default:
        begin[i] = i;
    }
  }

  // Without recursion, because expressions may be nested deeply.
  struct Step {
    const char* text;
    size_t token;  // when text is null
  };
  // The last token is the root. Steps are taken from the back, so the parts of an operation are
  // pushed in reverse: closing parenthesis, right side, operator, left side.
  std::vector<Step> steps = {{nullptr, tokens->size() - 1}};
  while (!steps.empty()) {
    const Step step = steps.back();
    steps.pop_back();
    if (step.text) {
      *infixExpr += step.text;
      continue;
    }
    const AceToken& token = (*tokens)[step.token];
    // Wraps around for token 0, which is harmless: that token is a term and doesn't use it.
    const size_t right = step.token - 1;
    switch (token.tokenType) {
      case AceToken::NOT:
        *infixExpr += '!';
        steps.push_back({nullptr, right});
        break;
      case AceToken::AND:
      case AceToken::OR:
        *infixExpr += '(';
        steps.push_back({")", 0});
        steps.push_back({nullptr, right});
        steps.push_back({token.tokenType == AceToken::AND ? " & " : " | ", 0});
        steps.push_back({nullptr, begin[right] - 1});
        break;
      default:
        *infixExpr += TokenText(token);
    }
  }
  return 0;
}

}  // namespace vexa::fs
