// Access control expressions: converting them to their stored form and back.
#include <gtest/gtest.h>

#include <filesystem>
#include <random>

#include "fs/common/ace/ace_tokens.h"
#include "fs/common/ace/aceutils.h"
#include "fs/common/ace/roleresolver.h"

namespace vexa::fs {
namespace {

// In the stored form an operator follows its operands, each term except p starts with a blank, and
// parentheses vanish because the order alone tells the grouping. Amounts are converted: 2d gives 2
// * 86,400 = 172,800, and 10k gives 10 * 1,024 = 10,240. Mixing & and | without parentheses is
// refused instead of being settled by precedence.
TEST(AceTest, PostFixOfWhatPeopleWrite) {
  struct Case {
    const char* inFix;
    int err;
    // Compared only when `err` is 0, so rows that fail may hold null here.
    const char* postFix;
  } cases[] = {
      {"p", 0, "p"},
      {"p ", 0, "p"},
      {" p", EINVAL, ""},
      {"p | u:1", EINVAL, ""},
      {"public", EINVAL, ""},
      {"", EINVAL, ""},
      {"  ", EINVAL, ""},
      {"u:1000 ", 0, " u:1000"},
      {"u:root | g:root", 0, " u:0 g:0 |"},
      {"!u:1001 & (g:30 | r:ops-admin)", 0, " u:1001 ! g:30 r:ops-admin | &"},
      {"u:1 & !g:2", 0, " u:1 g:2 ! &"},
      {"!!u:1", 0, " u:1 ! !"},
      {"!(u:1|u:2)|u:3", 0, " u:1 u:2 | ! u:3 |"},
      {"m:2d & s:10k", 0, " m:172800 s:10240 &"},
      {"a:30s | s:2g | s:7b | s:1m", 0, " a:30 s:2147483648 | s:7 | s:1048576 |"},
      {"(u:1 & g:2) | r:c", 0, " u:1 g:2 & r:c |"},
      {"u:1 & g:2 | r:c", EINVAL, nullptr},
      {"u:no such user", ENOENT, nullptr},
      {"g:no such group", ENOENT, nullptr},
      {"u:1 !", EINVAL, nullptr},
      {"u:1 &", EINVAL, nullptr},
      {"& u:1", EINVAL, nullptr},
      {"(u:1)(g:2)", EINVAL, nullptr},
      {"(u:1) g:2", EINVAL, nullptr},
      {"u:1(g:2)", EINVAL, nullptr},
      {"(u:1", EINVAL, nullptr},
      {"u:1)", EINVAL, nullptr},
      {"()", EINVAL, nullptr},
      {"u1", EINVAL, nullptr},
      {"u:", EINVAL, nullptr},
      {"x:1", EINVAL, nullptr},
      {"m:3x", EINVAL, nullptr},
      {"m:-3d", EINVAL, nullptr},
      {"m:99999999d", EINVAL, nullptr},
      {"s:5", EINVAL, nullptr},
      {"s:99999999999g", EINVAL, nullptr},
      {"r:a.b", EINVAL, nullptr},
      {"u:4294967295", EINVAL, nullptr},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.inFix);
    std::string postFix;
    EXPECT_EQ(AceUtils::ToPostFix(c.inFix, &postFix), c.err);
    if (!c.err) {
      EXPECT_EQ(postFix, c.postFix);
    }
  }
}

// Numbers become names where the machine knows the user, and each & or | gets parentheses of its
// own. The largest 32-bit value is refused as a user; for s, the largest 64-bit value is refused
// while one less passes.
TEST(AceTest, InfixOfWhatIsStored) {
  struct Case {
    std::string ace;
    const char* infix;  // null: not valid
  } cases[] = {
      {"", ""},
      {"p", "p"},
      {"p ", nullptr},
      {" ", nullptr},
      {"u:0 !", "!u:root"},
      {"u:4000000000", "u:4000000000"},
      {"u:0 r:42 | m:86400 &", "((u:root | r:42) & m:86400)"},
      {"u:4000000000g:4000000000&!", "!(u:4000000000 & g:4000000000)"},
      {"u:0 g:0 r:x | |", "(u:root | (g:root | r:x))"},
      {"u:1 &", nullptr},
      {"& u:1 u:2", nullptr},
      {"u:1 g:2", nullptr},
      {"!", nullptr},
      {"u:", nullptr},
      {"u:1x", nullptr},
      {"x:1", nullptr},
      {"p:1", nullptr},
      {"u", nullptr},
      {"(u:1)", nullptr},
      {"u:4294967295", nullptr},
      {"u:000000000000000000000001", nullptr},  // 24 digits
      {"s:18446744073709551614", "s:18446744073709551614"},
      {"s:18446744073709551615", nullptr},
      {"s:99999999999999999999999", nullptr},
      {"r:" + std::string(65, 'x'), nullptr},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.ace);
    std::string infix;
    EXPECT_EQ(AceUtils::ToInfix(c.ace, &infix), c.infix ? 0 : EINVAL);
    // After a refusal the output must be empty.
    EXPECT_EQ(infix, c.infix ? c.infix : "");
  }
}

TEST(AceTest, DeepNesting) {
  // A parser or printer that calls itself for each level would need 200,000 nested calls here.
  const int kDepth = 200'000;
  std::string postFix, infix;
  ASSERT_EQ(
      AceUtils::ToPostFix(std::string(kDepth, '(') + "r:a" + std::string(kDepth, ')'), &postFix),
      0);
  EXPECT_EQ(postFix, " r:a");
  postFix = "r:a";
  for (int i = 0; i < kDepth; ++i) postFix += i % 2 ? " r:b &" : "!";
  ASSERT_EQ(AceUtils::ToInfix(postFix, &infix), 0);
  // The text starts with the 3 characters of r:a. Each of the 100,000 pairs of steps adds 1 for
  // the ! and 8 for the parentheses, " & " and r:b, which makes 900,003.
  EXPECT_EQ(infix.size(), 3 + kDepth / 2 * (1 + 8));
}

// A random expression over users 4,000,000,000 to ...007, which exist on no machine: its text, and
// for each set of users (as the bits of a number) whether it is true.
struct Random {
  std::string text;
  // Stays 0 for a single user and for a negation, neither of which needs parentheses as an
  // operand.
  char joinedBy = 0;  // the outermost operator
  // Eight users form 256 sets. Entry 5, binary 101, stands for the set of users 0 and 2.
  std::vector<bool> truth = std::vector<bool>(256);
};

// Builds the text and its truth from the same parts, so the expected result never depends on the
// parser under test. Each level lowers `depth`, and at 0 only a single user can come out, which
// ends the recursion.
Random MakeRandom(std::mt19937& rng, int depth) {
  const auto blanks = [&] { return std::string(rng() % 3, " \t"[rng() % 2]); };
  Random r;
  const int kind = depth == 0 ? 0 : rng() % 4;
  if (kind == 0) {
    const int user = rng() % 8;
    r.text = "u:" + std::to_string(4'000'000'000u + user);
    for (int set = 0; set < 256; ++set) r.truth[set] = set >> user & 1;
  } else if (kind == 1) {
    const Random inner = MakeRandom(rng, depth - 1);
    r.text = "!" + blanks() + (inner.joinedBy ? "(" + inner.text + ")" : inner.text);
    for (int set = 0; set < 256; ++set) r.truth[set] = !inner.truth[set];
  } else {
    const Random left = MakeRandom(rng, depth - 1), right = MakeRandom(rng, depth - 1);
    r.joinedBy = "&|"[rng() % 2];
    // Adds parentheses where they are needed, and sometimes where they aren't.
    const auto operand = [&](const Random& o) {
      // The parser refuses & next to | without parentheses. Operands with the same operator may
      // stay bare: the parser then groups them from the left, which changes the tree but not the
      // truth.
      const bool needed = o.joinedBy && o.joinedBy != r.joinedBy;
      return needed || rng() % 4 == 0 ? "(" + blanks() + o.text + blanks() + ")" : o.text;
    };
    r.text = operand(left) + blanks();
    r.text += r.joinedBy + blanks() + operand(right);
    for (int set = 0; set < 256; ++set) {
      r.truth[set] = r.joinedBy == '&' ? left.truth[set] && right.truth[set]
                                       : left.truth[set] || right.truth[set];
    }
  }
  return r;
}

// Evaluates the tokens with a stack, once for each of the 256 sets. It knows only what
// `MakeRandom` writes: the eight users, !, & and |. Any other token would be taken for |.
std::vector<bool> TruthOf(const AceTokenList& tokens) {
  std::vector<bool> truth(256);
  for (int set = 0; set < 256; ++set) {
    std::vector<bool> stack;
    for (const AceToken& token : tokens) {
      if (token.tokenType == AceToken::USER) {
        stack.push_back(set >> (token.id - 4'000'000'000u) & 1);
      } else if (token.tokenType == AceToken::NOT) {
        stack.back() = !stack.back();
      } else {
        // The right operand was pushed last, so it comes off first; the result replaces the left
        // one.
        const bool right = stack.back();
        stack.pop_back();
        stack.back() =
            token.tokenType == AceToken::AND ? stack.back() && right : stack.back() || right;
      }
    }
    truth[set] = stack.at(0);
  }
  return truth;
}

TEST(AceTest, StoredFormMeansTheSame) {
  std::mt19937 rng(1);
  for (int i = 0; i < 2000; ++i) {
    const Random expression = MakeRandom(rng, rng() % 7);
    SCOPED_TRACE(expression.text);
    std::string postFix, infix, again;
    ASSERT_EQ(AceUtils::ToPostFix(expression.text, &postFix), 0);
    const auto tokens = ParseAceExpr(postFix);
    ASSERT_TRUE(tokens);
    ASSERT_EQ(TruthOf(*tokens), expression.truth);
    // The infix form can be set again.
    ASSERT_EQ(AceUtils::ToInfix(postFix, &infix), 0);
    ASSERT_EQ(AceUtils::ToPostFix(infix, &again), 0);
    // The stored forms are compared because the infix text may differ from the random one in
    // blanks and parentheses.
    ASSERT_EQ(again, postFix);
  }
}

TEST(RoleResolverTest, AsksTheLibrary) {
  // The plugin is looked for beside the test program, so the working directory doesn't matter.
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  RoleResolver roles((folder / "roles-plugin.so").c_str());
  EXPECT_TRUE(roles.ValidateRolePresence("auditor"));
  EXPECT_FALSE(roles.ValidateRolePresence("admin"));
  const char* const names[] = {"admin", "auditor"};
  // Each entry starts as the opposite of what is expected, so an entry that the call leaves alone
  // fails the test.
  bool isMember[] = {true, false};
  roles.GetSecurityMembership(7, names, 2, isMember);
  EXPECT_FALSE(isMember[0]);
  EXPECT_TRUE(isMember[1]);
}

// Neither libc knows roles, nor the platform's default library, which tests don't have.
TEST(RoleResolverTest, WithoutLibraryNoRoles) {
  for (const char* path : {"", "/no/such/library.so", "libc.so.6"}) {
    RoleResolver roles(path);
    EXPECT_FALSE(roles.ValidateRolePresence("auditor"));
    const char* const name = "auditor";
    // Starts as true to show that the answer is written even if no library can give it.
    bool isMember = true;
    roles.GetSecurityMembership(7, &name, 1, &isMember);
    EXPECT_FALSE(isMember);
  }
}

}  // namespace
}  // namespace vexa::fs
