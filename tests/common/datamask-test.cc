/*
 * Checks the masking functions for texts, numbers and dates, and the table that lists them. Text
 * masks go through Masked, which follows the calling convention: ask for the length with an empty
 * output, then call again with a buffer of that size. Numbers are passed as plain 8-byte values.
 * The last test ties the table to the functions by trying them on the field types below arrays.
 */
#include "baseutils/src/cc/datamask.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstdlib>
#include <string>

namespace vexa::fs {
namespace {

std::string Masked(DataMaskFunction mask, std::string text, FIELDTYPE type = FIELD_TYPE_UTF8) {
  const MaskText in{reinterpret_cast<uint8_t*>(text.data()), static_cast<uint32_t>(text.size())};
  // With no room given, the call succeeds and only reports the length needed.
  MaskText out{nullptr, 0};
  EXPECT_EQ(mask(type, &in, &out), 0);
  std::string masked(out.length, '?');
  out.data = reinterpret_cast<uint8_t*>(masked.data());
  if (out.length > 0) {
    // One byte too few must give ENOSPC and leave the whole buffer untouched.
    --out.length;
    EXPECT_EQ(mask(type, &in, &out), ENOSPC);
    EXPECT_EQ(masked, std::string(masked.size(), '?'));
    out.length = static_cast<uint32_t>(masked.size());
  }
  EXPECT_EQ(mask(type, &in, &out), 0);
  EXPECT_EQ(out.length, masked.size());
  return masked;
}

TEST(DataMaskTest, Texts) {
  const std::string digestOfNothing =
      "E3B0C44298FC1C149AFBF4C8996FB92427AE41E4649B934CA495991B7852B855";
  struct Case {
    DataMaskFunction mask;
    const char* text;
    std::string masked;
  } cases[] = {
      {vxddm_last4, "123456789", "*****6789"},
      {vxddm_last4, "12345", "*2345"},
      {vxddm_last4, "1234", "****"},
      {vxddm_last4, "", ""},
      {vxddm_first4, "123456789", "1234*****"},
      {vxddm_first4, "1234", "****"},
      {vxddm_first6last4, "1234567890", "**********"},
      {vxddm_first6last4, "12345678901", "123456*8901"},
      {vxddm_redact, "Ab1-c \xc3\xa4\n", "xx0*x \xc3\xa4\n"},
      {vxddm_email, "first.last@mail.host.org", "fi******st@m********.org"},
      {vxddm_email, "bob@x.io", "***@*.io"},
      {vxddm_email, "bobby@xy.io", "bo*by@x*.io"},
      {vxddm_email, "a.b", "x*user@example.com"},
      {vxddm_email, "a.b@c", "x*user@example.com"},
      {vxddm_email, "bob@host.", "x*user@example.com"},
      {vxddm_email, "bob@.io", "x*user@example.com"},
      {vxddm_email, "bob@", "x*user@example.com"},
      {vxddm_hash, "", digestOfNothing},
  };
  // Texts too short to hide anything are masked entirely: last4 shows digits only from 5
  // characters on, first6last4 from 11. An address that lacks a name, host or ending becomes a
  // fixed one.
  for (const Case& c : cases) EXPECT_EQ(Masked(c.mask, c.text), c.masked) << c.text;
  // Binary data turns into zero bytes of the same length.
  EXPECT_EQ(Masked(vxddm_redact, "a\x01z", FIELD_TYPE_BINARY), std::string(3, '\0'));
}

TEST(DataMaskTest, NumbersAndDates) {
  const auto masked = [](DataMaskFunction mask, FIELDTYPE type, int64_t in) {
    int64_t out = -1;
    EXPECT_EQ(mask(type, &in, &out), 0);
    return out;
  };
  // Only the two bytes of the field may be written. The output starts as all ones, so clearing its
  // low 16 bits leaves -65536.
  EXPECT_EQ(masked(vxddm_redact, FIELD_TYPE_INT16, 77), -1 << 16);
  EXPECT_EQ(masked(vxddm_redact, FIELD_TYPE_DOUBLE, 77), 0);

  // Compares each day with a simple count of the years.
  int64_t newYear = 0, year = 1970;
  for (int64_t day = 0; day < 50 * 366; ++day) {
    // Testing for 4 is enough here: 2000 was a leap year, and the 18,300 days end in 2020.
    const int length = year % 4 == 0 ? 366 : 365;
    if (day == newYear + length) {
      newYear = day;
      ++year;
    }
    ASSERT_EQ(masked(vxddm_date, FIELD_TYPE_DATE, day), newYear) << day;
  }
  // Days before 1970 give 0, and the largest day must not overflow.
  EXPECT_EQ(masked(vxddm_date, FIELD_TYPE_DATE, -5), 0);
  EXPECT_GT(masked(vxddm_date, FIELD_TYPE_DATE, INT64_MAX), INT64_MAX - 366);

  // 1577808000 is 2019-12-31 16:00 in UTC, which is midnight eight hours further east. With the
  // process in UTC, this shows that the mask doesn't follow its time zone.
  setenv("TZ", "UTC", 1);
  tzset();
  // 2020-06-01, and 2019-12-31 17:00, which is in 2020 eight hours further east.
  EXPECT_EQ(masked(vxddm_date, FIELD_TYPE_TIMESTAMP, 1590969600'000), 1577808000'000);
  EXPECT_EQ(masked(vxddm_date, FIELD_TYPE_TIMESTAMP, 1577811600'000), 1577808000'000);
}

TEST(DataMaskTest, Table) {
  const datamask* masks;
  size_t count;
  ASSERT_EQ(getAllDataMasks(&masks, &count), 0);
  EXPECT_EQ(count, 7u);
  for (size_t i = 0; i < count; ++i) {
    const datamask* byId = nullptr;
    const datamask* byName = nullptr;
    EXPECT_EQ(getDataMask(masks[i].id, &byId), 0);
    EXPECT_EQ(getDataMask(masks[i].name, &byName), 0);
    EXPECT_EQ(byId, &masks[i]);
    EXPECT_EQ(byName, &masks[i]);
    // The function of a mask works for exactly the types that the mask applies to. For arrays, the
    // type of the elements counts.
    for (int type = 0; type < FIELD_TYPE_ARRAY; ++type) {
      // Two words of zeros can be read as a number or as an empty MaskText.
      int64_t value[2] = {}, out[2] = {};
      // Only -1 says that the type isn't supported.
      const bool fits = masks[i].ddm_ptr(static_cast<FIELDTYPE>(type), value, out) != -1;
      EXPECT_EQ(fits, masks[i].app[type]) << masks[i].name << " " << type;
    }
  }
  EXPECT_FALSE(isValidDataMask("VXDDM_EMAIL"));
  EXPECT_FALSE(isValidDataMask(0));
  EXPECT_EQ(getDataMaskNameFromId(8), nullptr);
}

}  // namespace
}  // namespace vexa::fs
