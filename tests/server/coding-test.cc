/*
 * Pins the byte layout of integers and the arithmetic of buffers split into pieces. The first test
 * encodes numbers and reads them back; the second fills an IOVHandler with a known pattern,
 * against which copies at other offsets are compared.
 */
#include "fs/server/common/coding.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <numeric>
#include <string>
#include <vector>

#include "fs/server/common/iovhandle.h"

namespace vexa::fs {
namespace {

TEST(Coding, Integers) {
  // A varint carries 7 bits per byte, so the size grows at 2^7, 2^14, 2^21 and 2^28: 127 takes one
  // byte, 128 two.
  const struct {
    uint32_t value;
    long size;
  } cases[] = {{0, 1},       {127, 1},     {128, 2},       {16383, 2},     {16384, 3},
               {2097151, 3}, {2097152, 4}, {268435455, 4}, {268435456, 5}, {UINT32_MAX, 5}};
  char bytes[5];
  for (const auto& c : cases) {
    EXPECT_EQ(EncodeVarint32(bytes, c.value) - bytes, c.size);
    uint32_t value;
    EXPECT_EQ(GetVarint32Ptr(bytes, &value) - bytes, c.size);
    EXPECT_EQ(value, c.value);
  }
  uint32_t value;
  // The fifth byte still says that more follow, which no 32-bit value needs.
  EXPECT_EQ(GetVarint32Ptr("\xff\xff\xff\xff\xff\1", &value), nullptr);

  std::string text;
  PutFixed32(&text, 0x01020304);
  EXPECT_EQ(text, "\4\3\2\1");
  EXPECT_EQ(DecodeFixed32(text.data()), 0x01020304u);
  // Pieces hold 3 bytes, so the second number is split between two of them.
  FixedIOVWriter out(3);
  PutFixed16(&out, 0x0102);
  PutFixed16(&out, 0x0304);
  EXPECT_EQ(out.vecs().size(), 2u);
  out.CopyOut(bytes, 0, 4);
  EXPECT_EQ(std::string(bytes, 4), "\2\1\4\3");
}

TEST(Coding, BytesInSeveralBuffers) {
  IOVHandler h;
  h.AllocInit(20000);
  ASSERT_EQ(h.NVecs(), 3);
  // Two buffers of 8192 bytes are full, and 20000 - 16384 = 3616 remain.
  EXPECT_EQ(h.Vecs()[2].iov_len, 3616u);
  std::string bytes(20000, '\0'), back(20000, '\0');
  std::iota(bytes.begin(), bytes.end(), '\0');
  for (int i = 0; i < 20000; i += 100)
    ASSERT_EQ(h.CopyIn(&bytes[static_cast<size_t>(i)], 100, i), 0);
  ASSERT_EQ(h.CopyOut(back.data(), 20000, 0), 0);
  EXPECT_EQ(back, bytes);
  EXPECT_EQ(h.CopyOut(back.data(), 100, 8150), 0);
  EXPECT_EQ(back.substr(0, 100), bytes.substr(8150, 100));

  iovec places[3];
  int n;
  EXPECT_EQ(h.Map(0, 20000, places, 2, &n), E2BIG);
  EXPECT_EQ(n, 2);
  ASSERT_EQ(h.Map(8150, 11850, places, 3, &n), 0);
  EXPECT_EQ(n, 3);
  EXPECT_EQ(places[0].iov_len, 42u);

  std::string a(10, '\0'), b(100, '\0');
  const iovec to[] = {{a.data(), a.size()}, {b.data(), b.size()}};
  // Source and target break at different points: 12 bytes lie before 8192, while the first target
  // takes 10.
  EXPECT_EQ(h.CopyOutIovec(to, 2, 8180, 50), 50);
  EXPECT_EQ(a + b.substr(0, 40), bytes.substr(8180, 50));
  EXPECT_EQ(h.CopyOutIovec(to, 2, 19990, 50), 10);

  EXPECT_EQ(h.CopyOut(back.data(), 1, 20000), EINVAL);
  EXPECT_EQ(h.CopyIn(back.data(), 2, 19999), EINVAL);
  EXPECT_EQ(h.CopyOut(back.data(), 0, 20000), 0);
  EXPECT_EQ(h.SeekToOffset(-1), EINVAL);
}

}  // namespace
}  // namespace vexa::fs
