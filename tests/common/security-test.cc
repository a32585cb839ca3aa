/*
 * Tests how Security encrypts messages and derives keys, above all the sizes it accepts and the
 * initialization vectors it uses. An encrypted message is 32 bytes longer than the plain one and
 * begins with its vector of 16 bytes, which NextIv cuts out. The vectors continue from call to
 * call within a process, so the tests compare calls that follow each other.
 */
#include "fs/common/security.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "fs/common/cpuq.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {
namespace {

using Bytes = std::vector<uint8_t>;

TEST(SecurityTest, RefusesWhatItCannotSeal) {
  Key key, shortKey;
  Security::GenerateRandomKey(&key);
  shortKey.set_key("too short");
  uint8_t in[100], out[132];
  // 131 is one byte short of 100 + 32. Lengths above 256 MB have to be refused before the data is
  // touched, as the buffers here are far smaller. With INT32_MAX, adding 32 would overflow an int.
  const struct {
    const Key* key;
    const uint8_t* in;
    int len, capacity, result;
  } cases[] = {
      {&key, in, 100, 132, 0},
      {&key, in, 0, 0, 0},
      {&key, in, 100, 131, ENOSPC},
      {&key, nullptr, 100, 132, EINVAL},
      {nullptr, in, 100, 132, EINVAL},
      {&shortKey, in, 100, 132, EINVAL},
      {&key, in, (256 << 20) + 1, INT32_MAX, E2BIG},
      {&key, in, -1, 132, E2BIG},
      {&key, in, INT32_MAX, INT32_MAX, E2BIG},
  };
  for (const auto& c : cases) {
    int len = -1;
    EXPECT_EQ(Security::Encrypt(c.key, c.in, c.len, out, c.capacity, &len), c.result);
    if (c.result == 0) {
      EXPECT_EQ(len, Security::GetEncryptedSize(c.len));
    }
  }
  // The parts needn't line up, and one may be empty: 5 + 0 + 7 bytes go into 16 + 1 + 27 = 44.
  // With 26 in the last part, one byte is missing.
  iovec from[] = {{in, 5}, {in, 0}, {in + 5, 7}}, to[] = {{out, 16}, {out + 16, 1}, {out + 17, 27}};
  int len;
  EXPECT_EQ(Security::Encrypt(&key, from, 3, to, 3, &len), 0);
  EXPECT_EQ(len, 44);
  uint8_t opened[12];
  EXPECT_EQ(Security::Decrypt(&key, out, 44, opened, 12, &len), 0);
  EXPECT_EQ(Bytes(opened, opened + len), Bytes(in, in + 12));
  to[2].iov_len = 26;
  EXPECT_EQ(Security::Encrypt(&key, from, 3, to, 3, &len), ENOSPC);
}

Bytes NextIv(int messageLen) {
  static Key key;
  if (!key.has_key()) Security::GenerateRandomKey(&key);
  const Bytes in(static_cast<size_t>(messageLen));
  Bytes out(in.size() + 32);
  EXPECT_EQ(Security::Encrypt(&key, in.data(), messageLen, out.data(), messageLen + 32, nullptr),
            0);
  out.resize(16);
  return out;
}

// The bytes after the one that is incremented count the blocks within a message.
TEST(SecurityTest, VectorsCountOnAboveTheMessageLength) {
  for (const auto& [len, position] : {std::pair{10, 14}, {255, 14}, {256, 13}, {70000, 12}}) {
    Bytes expected = NextIv(len);
    // Adds one at the position and carries to the left while a byte wraps to 0. Behind the
    // position lie as many bytes as the length takes: 70000 is 01 11 70 in hex, three bytes, so
    // byte 12 is counted up.
    for (int i = position; ++expected[static_cast<size_t>(i)] == 0;) --i;
    EXPECT_EQ(NextIv(len), expected) << len;
  }
}

TEST(SecurityTest, AForkedChildHasItsOwnVectors) {
  // Sets up the key and the vectors before the fork, so that the child starts with a copy of the
  // parent's state.
  NextIv(1);
  int pipes[2];
  ASSERT_EQ(pipe(pipes), 0);
  const pid_t child = fork();
  if (child == 0) {
    const Bytes iv = NextIv(1);
    // _exit keeps the child from returning into the test runner.
    _exit(write(pipes[1], iv.data(), 16) == 16 ? 0 : 1);
  }
  int status = -1;
  // The 16 bytes fit in the pipe, so the child can end before they are read. Its status is checked
  // first, because read would block on an empty pipe whose write end is still open here.
  waitpid(child, &status, 0);
  ASSERT_EQ(status, 0);
  Bytes childs(16);
  ASSERT_EQ(read(pipes[0], childs.data(), 16), 16);
  EXPECT_NE(NextIv(1), childs);
  close(pipes[0]);
  close(pipes[1]);
}

TEST(SecurityTest, CredentialsNameTheAdminGroupFirst) {
  Security* security = Security::GetSecurityInstance();
  EXPECT_EQ(security, Security::GetSecurityInstance());
  security->SetAdminGid(4321);
  CredentialsMsg creds;
  security->CopyCredentials(&creds);
  EXPECT_EQ(creds.uid(), getuid());
  ASSERT_GE(creds.gids_size(), 2);
  EXPECT_EQ(creds.gids(0), 4321u);
  EXPECT_EQ(creds.gids(1), getegid());
}

TEST(SecurityTest, TierTokenKeyComesFromKeyAndTime) {
  Key key, a, b, c;
  EXPECT_EQ(Security::GetTierTokenKey(&key, 1, &a), EINVAL);
  key.set_key(std::string(32, 'k'));
  // The two bytes of 0x0102 differ, so the seed below would reveal a wrong byte order.
  EXPECT_EQ(Security::GetTierTokenKey(&key, 0x0102, &a), 0);
  EXPECT_EQ(Security::GetTierTokenKey(&key, 0x0102, &b), 0);
  EXPECT_EQ(Security::GetTierTokenKey(&key, 0x0103, &c), 0);
  EXPECT_EQ(a.key(), b.key());
  EXPECT_NE(a.key(), c.key());
  // The digest of the time (low byte first) and the key.
  uint8_t seed[40] = {2, 1}, digest[32];
  memset(seed + 8, 'k', 32);
  EXPECT_EQ(Security::GetHash(0, seed, 40, digest, 32), 0);
  EXPECT_EQ(a.key(), std::string(digest, digest + 32));
}

}  // namespace
}  // namespace vexa::fs
