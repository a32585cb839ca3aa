// The sealed configuration files of the key store.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "fs/hsm/src/common/file_configuration.h"
#include "fs/hsm/src/common/kmip_configuration.h"
#include "fs/hsm/src/common/osslcrypto.h"
#include "tests/support/tempdir.h"

namespace vexa::fs::hsm {
namespace {

// Each test gets a home folder of its own. The constructor sets the pass phrase anew, so a test
// may change or remove it without harm to the next one.
class StoreConfigurationTest : public testing::Test {
 protected:
  StoreConfigurationTest() {
    setenv("VEXA_HSM_PASSPHRASE", "sixteen letters!", 1);
    std::filesystem::create_directories(home_ + "/conf/tokens");
    std::filesystem::create_directories(home_ + "/logs");
    // The administrator named here is needed by writeConfigFile: without this file it returns -1,
    // even though it writes the configuration.
    std::ofstream(home_ + "/conf/daemon.conf") << "vexa.daemon.user=root\n";
  }
  static void Fill(StoreConfiguration* config) {
    // The serial number is padded with blanks to 16 characters, as PKCS #11 tokens give it. It
    // goes into the key with its blanks, so a trimmed one wouldn't open the file.
    config->_serial = "S1-1            ";
    config->_userPin = "1234";
    config->_enabled = 1;
    config->_coreKekUUID = "kek";
    // The explicit length keeps the leading zero byte. Together with the newline it shows that
    // values are stored as bytes, not as text.
    config->_encryptedZUVEKey = std::string("\0sealed\n", 8);
    config->_dareKeyChecksum = "sum";
  }
  std::string Read(const std::string& file) { return test::ReadFile(home_ + file); }
  void Write(const std::string& file, const std::string& text) {
    // The temporary stream is closed at the end of the statement, so the whole text is in the file
    // before the next call reads it. Earlier content is dropped.
    std::ofstream(home_ + file) << text;
  }

  // Members are initialised before the constructor's body runs, which already needs this path.
  const std::string home_ = test::MakeHome();
};

constexpr char kFile[] = "/conf/tokens/vxhsm-file.conf", kKmip[] = "/conf/tokens/vxhsm.conf";

TEST_F(StoreConfigurationTest, ComesBackWhole) {
  KMIPConfiguration config;
  Fill(&config);
  // Blanks around the addresses are dropped and counting starts at 0: getIp(1) is "b", and
  // getIp(3), behind the last one, is empty.
  config.setIp(" a , b,c");
  config._port = "1234";
  config._clientKey = std::string(5000, 'k');
  config._kmipVersion = KMIP_1_4;
  ASSERT_EQ(config.writeConfigFile(), 0);
  struct stat status;
  ASSERT_EQ(stat((home_ + kKmip).c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 07777, 0600u);

  KMIPConfiguration read;
  // The serial number has to be known before reading, as the key depends on it.
  read._serial = config._serial;
  ASSERT_EQ(read.readConfigFile(), 0);
  EXPECT_TRUE(read.valid());
  EXPECT_EQ(read._userPin, "1234");
  EXPECT_EQ(read._enabled, 1u);
  EXPECT_EQ(read._coreKekUUID, "kek");
  EXPECT_EQ(read._encryptedZUVEKey, config._encryptedZUVEKey);
  EXPECT_EQ(read._dareKeyChecksum, "sum");
  EXPECT_EQ(read._encryptedDareKey, "");
  EXPECT_EQ(read.getIp(1), "b");
  EXPECT_EQ(read.getIp(3), "");
  EXPECT_EQ(read._port, "1234");
  EXPECT_EQ(read._clientKey, config._clientKey);
  EXPECT_EQ(read._kmipVersion, KMIP_1_4);
  // The serial number of another token, or another pass phrase.
  read._serial = "S2";
  EXPECT_EQ(read.readConfigFile(), -1);
  // The right serial number is set again, so that the next failure can come from nothing but the
  // pass phrase, which differs in its last character.
  read._serial = config._serial;
  setenv("VEXA_HSM_PASSPHRASE", "sixteen letters?", 1);
  EXPECT_EQ(read.readConfigFile(), -1);
  // Without the variable the phrase comes from the file in conf. The newline at its end must not
  // count as part of it.
  unsetenv("VEXA_HSM_PASSPHRASE");
  Write("/conf/hsmpassphrase", "sixteen letters!\n");
  EXPECT_EQ(read.readConfigFile(), 0);
}

// The format that other programs read and write: two blocks, sealed with keys made from the pass
// phrase and the PIN, and the content of the second one.
TEST_F(StoreConfigurationTest, Format) {
  FileConfiguration config;
  config._serial = "S";
  config._userPin = "12";
  std::string data;
  ASSERT_EQ(config.serializeToArray(&data), 0);
  // The first block is the PIN of 2 bytes plus 32 that sealing adds, 34 in all. The second holds
  // 12 bytes of header, 11 entries with 8 bytes each in front of their values, and one value of 4
  // bytes: 104, or 136 when sealed. A length of 4 bytes precedes each block.
  ASSERT_EQ(data.size(), 4u + 34 + 4 + 32 + 12 + 8 * 11 + 4);
  EXPECT_EQ(data.substr(0, 4), std::string("\x22\0\0\0", 4));
  uint8_t key[32], payload[104];
  // The second block is sealed with the key from the PIN. It starts at 4 + 34 + 4 = 42.
  ASSERT_EQ(getAESKeyFromPassword("12", 2, "S", key, sizeof key), 0);
  uint32_t length = sizeof payload;
  ASSERT_EQ(
      gcm_decrypt(reinterpret_cast<const uint8_t*>(data.data()) + 42, 136, key, payload, &length),
      0);
  // All numbers are little-endian. After three header numbers, the first being the size 104, come
  // the entries as length, type and value: length 4, type 0x1006 and four zero bytes, then length
  // 0 and type 0x1008.
  const uint8_t start[] = {104, 0,    0, 0, 1, 0, 0, 0, 0x45, 0xAC, 0xD6, 0x22, 4, 0,    0, 0,
                           6,   0x10, 0, 0, 0, 0, 0, 0, 0,    0,    0,    0,    8, 0x10, 0, 0};
  EXPECT_EQ(memcmp(payload, start, sizeof start), 0);

  ASSERT_EQ(config.writeConfigFile(), 0);
  std::istringstream lines(Read(kFile));
  std::string line;
  std::getline(lines, line);
  EXPECT_EQ(line, "-----BEGIN ENCRYPTED FILE CONFIGURATION-----");
  std::getline(lines, line);
  // 80 hex digits stand for 40 bytes. The first eight are the length 34, lowest byte first.
  EXPECT_EQ(line.size(), 80u);
  EXPECT_EQ(line.substr(0, 8), "22000000");
}

TEST_F(StoreConfigurationTest, DamagedFiles) {
  FileConfiguration config;
  Fill(&config);
  ASSERT_EQ(config.writeConfigFile(), 0);
  const std::string good = Read(kFile);
  FileConfiguration read;
  read._serial = config._serial;
  // The last line is optional, so damage there doesn't matter.
  const size_t end = good.find("-----END");
  // The first line has 44 characters and a newline, so steps of one cover it and the first 15
  // digits of the data. After that every seventh character will do.
  for (size_t i = 0; i < end; i += i < 60 ? 1 : 7) {
    std::string bad = good;
    // The new character always differs from the old one and is a hex digit, so within the data the
    // text stays well-formed and the damage has to be noticed further inside.
    bad[i] = bad[i] == 'F' ? '0' : 'F';
    Write(kFile, bad);
    EXPECT_EQ(read.readConfigFile(), -1) << i;
  }
  // 44, 45 and 46 end before the first newline, behind it and after one digit; 125 and 126 do the
  // same around the newline of the first data line, as 45 + 80 = 125.
  for (const size_t length : {0u, 10u, 44u, 45u, 46u, 125u, 126u, 430u}) {
    Write(kFile, good.substr(0, length));
    EXPECT_EQ(read.readConfigFile(), -1) << length;
  }
  // Blank lines before the first line and text after the last one are accepted.
  Write(kFile, "\n \n" + good + "more\n");
  EXPECT_EQ(read.readConfigFile(), 0);
  Write(kKmip, good);  // a file of the other kind
  KMIPConfiguration other;
  other._serial = config._serial;
  EXPECT_EQ(other.readConfigFile(), -1);
}

// Extreme lengths, sealed with the right keys, so that only the parser can notice them.
TEST_F(StoreConfigurationTest, DamagedLengths) {
  FileConfiguration config;
  Fill(&config);
  std::string good;
  ASSERT_EQ(config.serializeToArray(&good), 0);
  uint8_t key[32];
  ASSERT_EQ(getAESKeyFromPassword("1234", 4, config._serial.c_str(), key, sizeof key), 0);
  // Here the PIN has 4 bytes, so its block takes 4 + 32 = 36.
  const size_t start = 4 + 36 + 4;
  std::string payload(good.size() - start - 32, '\0');
  auto length = static_cast<uint32_t>(payload.size());
  ASSERT_EQ(gcm_decrypt(reinterpret_cast<const uint8_t*>(good.data()) + start,
                        static_cast<uint32_t>(good.size() - start), key,
                        reinterpret_cast<uint8_t*>(payload.data()), &length),
            0);
  FileConfiguration read;
  read._serial = config._serial;
  // Seals a changed payload with the right key and corrects the length in front of the block, so
  // that decryption succeeds and the parser sees the change.
  const auto parse = [&](const std::string& changed) {
    std::string data = good;
    uint32_t room = static_cast<uint32_t>(changed.size()) + 32;
    data.resize(start + room);
    memcpy(data.data() + start - 4, &room, 4);
    gcm_encrypt(reinterpret_cast<const uint8_t*>(changed.data()),
                static_cast<uint32_t>(changed.size()), key,
                reinterpret_cast<uint8_t*>(data.data()) + start, &room);
    return read.parseFromArray(data);
  };
  EXPECT_EQ(parse(payload), 0);
  EXPECT_EQ(parse(payload + std::string("\0\0\0\0\x99\0\0\0", 8)), 0);  // an unknown type
  // Offset 12 holds the length of the first entry, really 4. The large values aim at careless
  // arithmetic: 0x80000000 is negative as a signed number, and 0xfffffff8 plus the 8 bytes before
  // a value wraps to 0 in 32 bits.
  for (const uint32_t bad : {1u, 5u, 200u, 0x7fffffffu, 0x80000000u, 0xfffffff8u, 0xffffffffu}) {
    std::string changed = payload;
    memcpy(changed.data() + 12, &bad, 4);
    EXPECT_EQ(parse(changed), EIO) << bad;
    std::string outer = good;
    memcpy(outer.data(), &bad, 4);
    EXPECT_NE(read.parseFromArray(outer), 0) << bad;
  }
  // A cut may fall between two entries and leave a shorter list that is still well-formed, so
  // success is allowed too.
  for (size_t cut = 1; cut < payload.size() - 60; cut += 7) {
    const int err = parse(payload.substr(0, payload.size() - cut));
    EXPECT_TRUE(err == EIO || err == 0 || err == EINVAL) << cut;
  }
  std::string magic = payload;
  // Byte 8 belongs to the third header number, which has to match exactly.
  magic[8] ^= 1;
  EXPECT_EQ(parse(magic), EIO);
}

TEST_F(StoreConfigurationTest, FailedWritesLeaveTheOldFile) {
  FileConfiguration config;
  Fill(&config);
  ASSERT_EQ(config.writeConfigFile(), 0);
  const std::string good = Read(kFile);
  // Without a PIN there is no key for the second block, so nothing may be written.
  config._userPin.clear();
  EXPECT_EQ(config.writeConfigFile(), -1);
  config._userPin = "1234";
  config._encryptedDareKey = std::string(100000, 'd');
  // As if the disk were full.
  signal(SIGXFSZ, SIG_IGN);
  // The hard limit stays infinite, so that the process may raise the soft one again. In hex the
  // 100000 bytes need 200000 characters, far beyond 50000. With SIGXFSZ ignored, the write fails
  // instead of ending the process.
  const rlimit full = {50000, RLIM_INFINITY}, free = {RLIM_INFINITY, RLIM_INFINITY};
  setrlimit(RLIMIT_FSIZE, &full);
  EXPECT_EQ(config.writeConfigFile(), -1);
  setrlimit(RLIMIT_FSIZE, &free);
  EXPECT_EQ(Read(kFile), good);
  // No other files are left.
  const std::filesystem::directory_iterator files(home_ + "/conf/tokens");
  EXPECT_EQ(std::distance(begin(files), end(files)), 1);
  // Without an administrator the file is written, but an error is returned.
  std::filesystem::remove(home_ + "/conf/daemon.conf");
  config._encryptedDareKey.clear();
  EXPECT_EQ(config.writeConfigFile(), -1);
  // The values are those of the first write again, but sealing them once more gives other bytes,
  // which shows that the file was replaced.
  EXPECT_NE(Read(kFile), good);
  EXPECT_EQ(config.readConfigFile(), 0);
}

TEST_F(StoreConfigurationTest, CertificateFiles) {
  KMIPConfiguration config;
  const std::string path = home_ + "/pem";
  EXPECT_EQ(config.setCaCertFromFile(path.c_str()), -1);
  EXPECT_EQ(config.writeCaCertToFile(path.c_str()), ENOENT);
  Write("/pem", "a certificate");
  EXPECT_EQ(config.setClientCertFromFile(path.c_str()), 0);
  EXPECT_EQ(config.writeClientCertToFile("/nowhere/pem"), -1);
  // /dev/full can be opened but refuses all data, so this reaches the failure of the write and not
  // that of opening.
  EXPECT_EQ(config.writeClientCertToFile("/dev/full"), EIO);
  EXPECT_EQ(config.writeClientCertToFile((path + "2").c_str()), 0);
  EXPECT_EQ(Read("/pem2"), "a certificate");
}

}  // namespace
}  // namespace vexa::fs::hsm
