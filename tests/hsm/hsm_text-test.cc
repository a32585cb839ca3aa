// Encodings, sealing and the log of the key store.
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <vector>

#include "fs/common/security.h"
#include "fs/hsm/src/common/administrator.h"
#include "fs/hsm/src/common/existing_keys.h"
#include "fs/hsm/src/common/log.h"
#include "fs/hsm/src/common/osslcrypto.h"
#include "fs/hsm/src/common/text.h"
#include "fs/proto/security.pb.h"
#include "tests/support/tempdir.h"

namespace vexa::fs::hsm {
namespace {

// Three output forms are covered: padding with "=", the alphabet with "_" that pads with ".", and
// text broken into lines. PEM lines hold 64 characters, which is 48 bytes, and MIME lines hold 76,
// which is 57 bytes. So 49 bytes end in "h", a line break and "YQ==", while exactly 48 bytes get
// no break at the end.
TEST(HsmTextTest, Base64) {
  EXPECT_EQ(base64_encode("abc"), "YWJj");
  EXPECT_EQ(base64_encode("ab"), "YWI=");
  EXPECT_EQ(base64_encode("\xff\xfe", true), "__4.");
  EXPECT_EQ(base64_encode_pem(std::string(48, 'a')).size(), 64u);
  EXPECT_EQ(base64_encode_pem(std::string(49, 'a')).substr(63), "h\nYQ==");
  EXPECT_EQ(base64_encode_mime(std::string(114, 'a')).size(), 76u + 1 + 76);
  // Decoding takes both alphabets and both padding signs, and goes on after a padded group, so
  // "YQ==YQ==" gives "aa". It refuses text whose length is no multiple of four, line breaks, and
  // "Y===", whose single symbol carries only six bits.
  const struct {
    const char* text;
    bool good;
    const char* bytes;
  } cases[] = {{"", true, ""},
               {"YWI=", true, "ab"},
               {"YWI.", true, "ab"},
               {"__4.", true, "\xff\xfe"},
               {"//4=", true, "\xff\xfe"},
               {"YQ==YQ==", true, "aa"},
               {"YWI", false, ""},
               {"YW\nI", false, ""},
               {"Y===", false, ""},
               {"YWJjY*==", false, ""}};
  for (const auto& c : cases) {
    // Starts with old content to show that a failure empties the result. "YWJjY*==" leaves nothing
    // behind, although its first group is valid.
    std::string bytes = "old";
    EXPECT_EQ(base64_decode(c.text, &bytes), c.good) << c.text;
    EXPECT_EQ(bytes, c.bytes) << c.text;
  }
}

TEST(HsmTextTest, Hexadecimal) {
  const uint8_t bytes[] = {0x0A, 0xFF};
  char text[5];
  // Two bytes need four digits and a terminating zero, so room for 4 is refused and 5 is the least
  // that works.
  uint32_t length = 4;
  EXPECT_EQ(binaryToHexadecimal(bytes, 2, text, &length), EINVAL);
  length = 5;
  ASSERT_EQ(binaryToHexadecimal(bytes, 2, text, &length), 0);
  EXPECT_STREQ(text, "0AFF");
  uint8_t back[2];
  length = 2;
  ASSERT_EQ(hexadecimalToBinary(text, back, &length), 0);
  EXPECT_EQ(memcmp(back, bytes, 2), 0);
  // In order: lower case, an odd number of digits, a character that is no digit, and three bytes
  // where there is room for two.
  for (const char* bad : {"0aff", "0AF", "0G", "000000"}) {
    length = 2;
    EXPECT_EQ(hexadecimalToBinary(bad, back, &length), EINVAL) << bad;
  }
  // The explicit length keeps the zero byte in the view, so it must be refused as a digit instead
  // of ending the text.
  EXPECT_EQ(hexadecimalToBinary(std::string_view("0\0", 2), back, &length), EINVAL);
}

TEST(HsmTextTest, SmallChecks) {
  EXPECT_EQ(trim_whitespace("\t x y\r\n"), "x y");
  EXPECT_EQ(trim_whitespace("   "), "");
  for (const char* good : {"1", "5696", "65535"}) EXPECT_TRUE(isValidPortNumber(good)) << good;
  // A leading zero is refused, as is 65536, one above the highest port. The last number does not
  // fit in 32 bits, so it must not wrap round into the valid range.
  for (const char* bad : {"", "0", "0123", "65536", "12a", "99999999999"}) {
    EXPECT_FALSE(isValidPortNumber(bad)) << bad;
  }
  EXPECT_FALSE(isValidPortNumber(nullptr));
  const std::string path = test::MakeTempDir() + "/file";
  std::ofstream(path) << "12345";
  uint8_t buffer[8];
  // The length goes in as the room and comes back as the file's size. Five bytes do not fit in 4,
  // and a null buffer just asks for the size.
  uint32_t length = 4;
  EXPECT_EQ(read_file_to_buffer(path.c_str(), buffer, &length), EFBIG);
  EXPECT_EQ(read_file_to_buffer(path.c_str(), nullptr, &length), 0);
  EXPECT_EQ(length, 5u);
  length = 8;
  EXPECT_EQ(read_file_to_buffer(path.c_str(), buffer, &length), 0);
  // Compares all eight bytes, the literal's own terminator included, so the room behind the
  // content must be zero.
  EXPECT_EQ(memcmp(buffer, "12345\0\0", 8), 0);
  EXPECT_EQ(length, 5u);
  EXPECT_EQ(read_file_to_buffer("/nowhere/file", buffer, &length), ENOENT);
}

TEST(HsmTextTest, Sealing) {
  const std::string home = test::MakeHome();
  std::filesystem::create_directory(home + "/logs");
  uint8_t key[64] = {};
  EXPECT_EQ(getAESKeyFromPassword("pw", 2, "salt", key, 31), EINVAL);
  ASSERT_EQ(getAESKeyFromPassword("pw", 2, "salt", key, 64), 0);
  // The derived key takes 32 bytes; the byte after them stays zero even when more room is offered.
  EXPECT_EQ(key[32], 0);
  for (const uint32_t size : {0u, 1u, 100u}) {
    // One byte more than needed keeps data() usable for the empty text, which must also survive
    // sealing and opening.
    const std::vector<uint8_t> plain(size + 1, 7);
    std::vector<uint8_t> sealed(size + 32), opened(size + 1);
    // Sealing adds 32 bytes, so one byte less room than that must be refused.
    uint32_t length = size + 31;
    EXPECT_EQ(gcm_encrypt(plain.data(), size, key, sealed.data(), &length), EINVAL);
    length = size + 32;
    ASSERT_EQ(gcm_encrypt(plain.data(), size, key, sealed.data(), &length), 0);
    EXPECT_EQ(length, size + 32);
    uint32_t openedLength = size;
    ASSERT_EQ(gcm_decrypt(sealed.data(), length, key, opened.data(), &openedLength), 0);
    EXPECT_EQ(openedLength, size);
    EXPECT_EQ(memcmp(opened.data(), plain.data(), size), 0);
    // Flips one bit in every fifth byte, in the added bytes as well as in the data, and puts it
    // back so that each attempt has a single change. Any change must make opening fail with EIO.
    for (size_t i = 0; i < sealed.size(); i += 5) {
      sealed[i] ^= 1;
      openedLength = size;
      EXPECT_EQ(gcm_decrypt(sealed.data(), length, key, opened.data(), &openedLength), EIO);
      sealed[i] ^= 1;
    }
    openedLength = size - 1;
    // For size 0 the subtraction above wraps to the largest number, which would not be too little
    // room.
    if (size > 0) {
      EXPECT_EQ(gcm_decrypt(sealed.data(), length, key, opened.data(), &openedLength), EINVAL);
    }
  }
  uint32_t room = 32;
  // Input shorter than the 32 added bytes cannot be a sealed text and is refused as an argument,
  // not as a failed decryption.
  EXPECT_EQ(gcm_decrypt(key, 31, key, key, &room), EINVAL);
  EXPECT_NE(
      test::ReadFile(home + "/logs/vexahsm.log").find("Failed to finalize AES-GCM decryption"),
      std::string::npos);
}

TEST(HsmTextTest, Log) {
  const std::string home = test::MakeHome(), log = home + "/logs/vexahsm.log";
  std::filesystem::create_directory(home + "/logs");
  ASSERT_TRUE(setLogLevel("INFO"));
  HSM_LOG(kHsmDebug, "nothing");
  // A message below the set level must not even create the file, so the message further down is
  // the one that makes it.
  EXPECT_FALSE(std::filesystem::exists(log));
  // The account is read from a file with comments; the log that this process makes is given to it.
  uint32_t uid, gid;
  EXPECT_EQ(get_vexa_uid_and_gid(&uid, &gid), ENOENT);
  // Must be written before the first message, since the log gets its owner when it is created. The
  // blanks around the account's name are there to be trimmed.
  std::ofstream(home + "/conf/daemon.conf") << "# comment\n\nx=y\nvexa.daemon.user= daemon \n";
  HSM_LOG(kHsmInfo, "first %d", 1);
  const std::string text = test::ReadFile(log);
  EXPECT_NE(text.find(" INFO hsm_text-test.cc("), std::string::npos) << text;
  EXPECT_NE(text.find(") TestBody: first 1\n"), std::string::npos) << text;
  ASSERT_EQ(get_vexa_uid_and_gid(&uid, &gid), 0);
  // Only root can give a file to another account.
  if (geteuid() == 0) {
    EXPECT_NE(text.find("Successfully set object file"), std::string::npos) << text;
    struct stat status;
    stat(log.c_str(), &status);
    EXPECT_EQ(status.st_uid, uid);
  }
  // A line without "=" makes the whole file invalid, even though a proper setting follows it.
  std::ofstream(home + "/conf/daemon.conf") << "no setting\nvexa.daemon.user=daemon\n";
  EXPECT_EQ(get_vexa_uid_and_gid(&uid, &gid), EINVAL);

  EXPECT_FALSE(setLogLevel("TRACE"));
  EXPECT_STREQ(get_p11_error_string(0x13), "CKR_ATTRIBUTE_VALUE_INVALID");
  // Unknown codes get a fixed text, not null, so callers can print the result directly.
  EXPECT_STREQ(get_p11_error_string(4), "UNKNOWN_PKCS11_ERROR");
  EXPECT_EQ(getLogLevelString(5), "UNKNOWN LOG LEVEL");
}

TEST(HsmTextTest, ExistingKeyFiles) {
  const std::string home = test::MakeHome();
  std::filesystem::create_directory(home + "/logs");
  setenv("VEXA_KEYFILE_KEY", "000102030405060708090a0b0c0d0e0f", 1);
  std::string key, name;
  EXPECT_EQ(getExistingZUVEKey(&key), ENOENT);
  EXPECT_EQ(getExistingDAREKey(&key), ENOENT);
  EXPECT_EQ(get_current_cluster_name(&name), ENOENT);
  // Size 32 has to come last: the key compared after the loop is the one from the last, successful
  // pass. The 16-byte key decodes but has the wrong length. The blank and the line break around
  // the text are accepted.
  for (const size_t size : {16u, 32u}) {
    Key message;
    message.set_key(std::string(size, 'z'));
    std::string text;
    ASSERT_EQ(Security::EncodeDataForWritingToKeyFile(message.SerializeAsString(), &text), 0);
    std::ofstream(home + "/conf/zuve.key") << " " << text << "\n";
    EXPECT_EQ(getExistingZUVEKey(&key), size == 32 ? 0 : EINVAL);
  }
  EXPECT_EQ(key, std::string(32, 'z'));
  // This file holds plain hexadecimal digits: 62 of them make 31 bytes, one too few, while 64 make
  // the 32 bytes of 0xAA expected below.
  std::ofstream(home + "/conf/dare.master.key") << std::string(62, 'A');
  EXPECT_EQ(getExistingDAREKey(&key), EINVAL);
  std::ofstream(home + "/conf/dare.master.key") << std::string(64, 'A');
  EXPECT_EQ(getExistingDAREKey(&key), 0);
  EXPECT_EQ(key, std::string(32, '\xAA'));
  // The first entry counts. It names no server, so the call fails instead of moving on to the
  // complete line after it.
  std::ofstream(home + "/conf/vexa-clusters.conf") << "word\nother 1.2.3.4\n";
  EXPECT_EQ(get_current_cluster_name(&name), EIO);
  std::ofstream(home + "/conf/vexa-clusters.conf") << "# all of ours\n";
  EXPECT_EQ(get_current_cluster_name(&name), EIO);
  // Comments, empty lines and leading blanks are skipped, and the first entry's first word is the
  // name; the second cluster is ignored.
  std::ofstream(home + "/conf/vexa-clusters.conf")
      << "# all of ours\n\n prod secure=true 1.2.3.4:7222\nother 1.2.3.5\n";
  EXPECT_EQ(get_current_cluster_name(&name), 0);
  EXPECT_EQ(name, "prod");
}

}  // namespace
}  // namespace vexa::fs::hsm
