/*
 * Checks the texts for error numbers, whose sign doesn't matter, and the escaping of bytes into a
 * buffer of limited size.
 */
#include "fs/common/trace.h"

#include <gtest/gtest.h>

#include <string>

namespace vexa::fs {
namespace {

TEST(Trace, ErrorTexts) {
  EXPECT_STREQ("Success", STRERROR(0));
  EXPECT_STREQ("Stale File handle", STRERROR(-116));
  EXPECT_STREQ("No such file or directory", STRERROR(2));
  EXPECT_STREQ("MSIErrStart", STRERROR(33001));
  EXPECT_STREQ("Unknown error 33010", STRERROR(33010));
}

// The size includes the final zero, and an escape is written whole or not at all: "A\x0a" needs 6
// bytes, so size 5 gives "A". The extra '#' reveals a write past the end.
TEST(Trace, PrintableStringsFitTheirBuffer) {
  struct {
    std::string_view bytes;
    size_t size;
    const char* want;
  } const cases[] = {
      {"A\n\\", 16, "A\\x0a\\x5c"},
      {"A\n\\", 4, "A"},
      {"A\n\\", 6, "A\\x0a"},
      {"A\n\\", 5, "A"},
      {"abc", 3, "ab"},
      {"abc", 1, ""},
      {"", 16, "(nil)"},
      {{}, 4, "(ni"},
      {"\xff", 16, "\\xff"},
  };
  for (const auto& c : cases) {
    std::string buf(c.size + 1, '#');
    EXPECT_STREQ(c.want, DumpPrintableString(c.bytes, buf.data(), c.size)) << c.size;
    EXPECT_EQ('#', buf[c.size]);
  }
}

}  // namespace
}  // namespace vexa::fs
