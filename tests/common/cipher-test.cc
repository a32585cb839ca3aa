/*
 * Checks encryption with 32-byte keys in counter, XTS and GCM mode, and Base64, against fixed
 * vectors and by round trips. `Seal` and `Open` wrap the GCM calls that take one buffer; their
 * sealed form is the 16-byte IV, the encrypted text and a 16-byte tag. The calls that take lists
 * of buffers must then give exactly what `Seal` gives. The program also replaces `strdup` for the
 * whole process, and counts the calls to see whether libcrypto uses the replacement.
 */
#include "fs/common/cipher.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <openssl/crypto.h>

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <random>
#include <string>
#include <vector>

#include "fs/common/ossl_dyn.h"

// Raised by the `strdup` below, whoever calls it, so a test has to reset it right before the call
// that it measures.
static int copies;

// As in programs with an allocator of their own.
extern "C" char* strdup(const char* text) noexcept {
  ++copies;
  return strcpy(static_cast<char*>(malloc(strlen(text) + 1)), text);
}

namespace vexa::fs {
namespace {

using Bytes = std::vector<uint8_t>;

// Two digits make one byte, so "f0f1" gives 0xf0 and 0xf1. The text needs an even number of
// digits, as a last single one would become a byte of its own.
Bytes Hex(const std::string& text) {
  Bytes bytes;
  for (size_t i = 0; i < text.size(); i += 2) {
    bytes.push_back(static_cast<uint8_t>(std::stoul(text.substr(i, 2), nullptr, 16)));
  }
  return bytes;
}

// All callers share one generator, so the bytes that a test gets depend on which tests ran before
// it.
Bytes Random(size_t len) {
  static std::mt19937 rng(1);
  Bytes bytes(len);
  for (uint8_t& b : bytes) b = static_cast<uint8_t>(rng());
  return bytes;
}

// `len` goes in as the room in `sealed` and comes back as the length used, which must be 32 more
// than the plain text.
Bytes Seal(const Bytes& plain, const Bytes& key, const Bytes& iv) {
  Bytes sealed(plain.size() + 32);
  auto len = static_cast<uint32_t>(sealed.size());
  EXPECT_EQ(gcmEncrypt(plain.data(), static_cast<uint32_t>(plain.size()), key.data(), iv.data(),
                       sealed.data(), &len),
            0);
  EXPECT_EQ(len, sealed.size());
  return sealed;
}

// The buffer is larger than the plain text needs. Afterwards it is cut to the length that the call
// reports, so a refusal that reports 0 leaves `plain` empty.
int Open(const Bytes& sealed, const Bytes& key, Bytes* plain) {
  plain->assign(sealed.size(), 0);
  auto len = static_cast<uint32_t>(plain->size());
  const int err = gcmDecrypt(sealed.data(), static_cast<uint32_t>(sealed.size()), key.data(),
                             plain->data(), &len);
  plain->resize(len);
  return err;
}

// Key, counter block and plain text of NIST SP 800-38A, F.5.5.
const Bytes kKey = Hex("603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4");
const Bytes kIv = Hex("f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff");
const Bytes kPlain =
    Hex("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51"
        "30c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad2b417be66c3710");

// Otherwise, another `free` gets what `strdup` returns.
TEST(CipherTest, OpenSslUsesTheProgramsAllocator) {
  ASSERT_TRUE(initOssl());
  // RTLD_NOLOAD only finds a library that is already in the process, so `initOssl` must come
  // first.
  void* const library =
      dlopen("libcrypto.so." OPENSSL_MSTR(OPENSSL_SHLIB_VERSION), RTLD_NOW | RTLD_NOLOAD);
  ASSERT_TRUE(library);
  copies = 0;
  // This function copies its argument with `strdup`. If libcrypto were bound to the one in libc,
  // the count would stay 0.
  reinterpret_cast<void (*)(const char*)>(dlsym(library, "OPENSSL_config"))("test");
  EXPECT_EQ(copies, 1);
}

TEST(CipherTest, CounterModeVector) {
  Bytes out(64);
  EXPECT_EQ(FPEncrypt(kPlain.data(), 64, kKey.data(), kIv.data(), out.data(), 64), 0);
  EXPECT_EQ(out, Hex("601ec313775789a5b7a7f504bbf3d228f443e3ca4d62b59aca84e990cacaf5c5"
                     "2b0930daa23de94ce87017ba2d84988ddfc9c58db67aada613c2dd08457941a6"));
  // One byte too little room is refused.
  EXPECT_EQ(FPEncrypt(kPlain.data(), 64, kKey.data(), kIv.data(), out.data(), 63), EINVAL);
}

// IEEE 1619, vector 10.
TEST(CipherTest, XtsVector) {
  const Bytes keyT = Hex("2718281828459045235360287471352662497757247093699959574966967627");
  const Bytes keyC = Hex("3141592653589793238462643383279502884197169399375105820974944592");
  Bytes tweak(16), plain(32), out(32);
  // The number of the data unit, 0xff, as 16 bytes with the lowest first.
  tweak[0] = 0xff;
  for (uint8_t i = 0; i < 32; ++i) plain[i] = i;
  EXPECT_EQ(XTSEncrypt(plain.data(), 32, keyC.data(), keyT.data(), tweak.data(), out.data(), 32),
            0);
  EXPECT_EQ(out, Hex("1c3b3a102f770386e4836c99e370cf9bea00803f5e482357a4ae12d414a3e63b"));
  Bytes opened(32);
  EXPECT_EQ(XTSDecrypt(out.data(), 32, keyC.data(), keyT.data(), tweak.data(), opened.data(), 32),
            0);
  EXPECT_EQ(opened, plain);
}

// Computed from the definitions of NIST SP 800-38D with AES alone; the published examples have no
// IVs of 16 bytes.
TEST(CipherTest, GcmVector) {
  // 60 bytes are three blocks of 16 and one of 12, so the vector covers a partial last block.
  const Bytes plain(kPlain.begin(), kPlain.begin() + 60);
  const Bytes text =
      Hex("de08cce40c1bcd5070cb72e4d845c2e8401289655b815abd32fafc4f0e239921"
          "3b2d3cd505685bf99ed0ffd4def71d17c747c69cba02114addfea4cd");
  const Bytes tag = Hex("d0f14bc480acde30f86cc4dffc40c8ba");
  Bytes sealed = kIv;
  sealed.insert(sealed.end(), text.begin(), text.end());
  sealed.insert(sealed.end(), tag.begin(), tag.end());
  for (int i = 0; i < 2; ++i) {  // the second time, the thread still has the key
    EXPECT_EQ(Seal(plain, kKey, kIv), sealed);
    Bytes opened;
    EXPECT_EQ(Open(sealed, kKey, &opened), 0);
    EXPECT_EQ(opened, plain);
  }
  Bytes out(60);
  // This pair handles the encrypted text alone, without IV and tag, so the output is as long as
  // the input.
  EXPECT_EQ(LPEncrypt(plain.data(), 60, kKey.data(), kIv.data(), out.data(), 60), 0);
  EXPECT_EQ(out, text);
  EXPECT_EQ(LPDecrypt(text.data(), 60, kKey.data(), kIv.data(), out.data(), 60), 0);
  EXPECT_EQ(out, plain);
}

TEST(CipherTest, ChangedOrCutDataIsRefused) {
  const Bytes plain = Random(20), sealed = Seal(plain, kKey, kIv);
  Bytes opened;
  for (size_t i = 0; i < sealed.size(); ++i) {
    Bytes changed = sealed;
    changed[i] ^= 1;
    EXPECT_EQ(Open(changed, kKey, &opened), EIO) << i;
    EXPECT_TRUE(opened.empty());
    // No bytes at all count as empty data and succeed. Up to 31 bytes can't hold IV and tag, hence
    // EINVAL; from 32 on the length is possible, but the tag doesn't match.
    const Bytes cut(sealed.begin(), sealed.begin() + static_cast<long>(i));
    EXPECT_EQ(Open(cut, kKey, &opened), i == 0 ? 0 : i < 32 ? EINVAL : EIO) << i;
  }
  EXPECT_EQ(Open(sealed, Random(32), &opened), EIO);
  EXPECT_EQ(Open(sealed, kKey, &opened), 0);
}

// Cuts a buffer into pieces of random lengths, some of them 0.
std::vector<iovec> Split(Bytes* bytes) {
  // Seeded with the size, so buffers of equal size are cut at the same places.
  std::mt19937 rng(static_cast<uint32_t>(bytes->size()));
  std::vector<iovec> iov;
  // An empty buffer still gives one piece, of length 0.
  for (size_t done = 0; done < bytes->size() || iov.empty();) {
    // About half of the pieces have at most 19 bytes, so that cuts also fall inside the IV, the
    // tag and cipher blocks.
    const size_t most = rng() % 2 ? 20 : 9000;
    const size_t n = std::min<size_t>(rng() % most, bytes->size() - done);
    iov.push_back({bytes->data() + done, n});
    done += n;
  }
  return iov;
}

TEST(CipherTest, VectorsGiveTheSameAsOneBuffer) {
  std::mt19937 rng(7);
  for (int round = 0; round < 300; ++round) {
    // Every tenth round uses up to 200,000 bytes, the others up to 100.
    Bytes plain = Random(1 + rng() % (round % 10 ? 100 : 200000));
    const Bytes key = Random(32), iv = Random(16);
    const Bytes expected = Seal(plain, key, iv);

    Bytes sealed(expected.size()), opened(plain.size());
    std::vector<iovec> in = Split(&plain), out = Split(&sealed);
    uint32_t len = 0;
    ASSERT_EQ(gcmEncrypt(in.data(), static_cast<int>(in.size()), key.data(), iv.data(), out.data(),
                         static_cast<int>(out.size()), &len),
              0);
    ASSERT_EQ(len, expected.size());
    ASSERT_EQ(sealed, expected);

    in = Split(&opened);
    ASSERT_EQ(gcmDecrypt(out.data(), static_cast<int>(out.size()), key.data(), in.data(),
                         static_cast<int>(in.size()), &len),
              0);
    ASSERT_EQ(len, plain.size());
    ASSERT_EQ(opened, plain);

    // One changed bit, be it in the IV, the text or the tag, must be noticed.
    sealed[rng() % sealed.size()] ^= 0x40;
    ASSERT_EQ(gcmDecrypt(out.data(), static_cast<int>(out.size()), key.data(), in.data(),
                         static_cast<int>(in.size()), &len),
              EIO);
  }
}

TEST(CipherTest, Base64) {
  const struct {
    const char *bytes, *text;
  } cases[] = {{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo", "Zm9v"}, {"foobar", "Zm9vYmFy"}};
  for (const auto& [bytes, text] : cases) {
    uint8_t out[16] = {};
    uint32_t len = sizeof(out);
    EXPECT_EQ(encodeBase64(reinterpret_cast<const uint8_t*>(bytes), strlen(bytes), out, &len), 0);
    EXPECT_EQ(std::string(out, out + len), text);
    // The room is exactly the decoded length: "Zg==" must fit into 1 byte.
    len = strlen(bytes);
    EXPECT_EQ(decodeBase64(reinterpret_cast<const uint8_t*>(text), strlen(text), out, &len), 0);
    EXPECT_EQ(std::string(out, out + len), bytes);
  }
  // Wrong lengths, misplaced padding, a line break, and text after the padding.
  for (const char* bad : {"Zg=a", "Z", "Zm9vY", "Z===", "====", "Zm9\n", "Zg==Zg=="}) {
    uint8_t out[16];
    uint32_t len = sizeof(out);
    EXPECT_EQ(decodeBase64(reinterpret_cast<const uint8_t*>(bad), strlen(bad), out, &len), EIO)
        << bad;
  }
}

}  // namespace
}  // namespace vexa::fs
