// Keys on a token: an existing key must be found, or everything that it sealed is lost.
#include "fs/hsm/src/common/p11utils.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <set>
#include <vector>

#include "fs/common/clock.h"
#include "fs/hsm/src/common/findslot.h"
#include "fs/hsm/src/common/library.h"
#include "fs/hsm/src/common/settings.h"
#include "tests/support/keystore.h"
#include "tests/support/tempdir.h"

namespace vexa::fs::hsm {
namespace {

// gtest builds a new fixture for each test. Sleeps are skipped because several tests go through
// repeated looks at the token; only the test with competing processes turns them on again.
class P11UtilsTest : public testing::Test {
 protected:
  P11UtilsTest() { time_.SkipSleeps(); }
  // The environment belongs to the whole process, so a fault that is still set would reach the
  // tests that follow.
  void TearDown() override { unsetenv("TEST_TOKEN_FAIL"); }
  // Counts lines of the token file without asking the module, so keys that have lost their name or
  // belong to the other back end count too. It takes no lock: no other process may be writing.
  int NumKeys() {
    std::ifstream in(store_.token);
    int count = 0;
    for (std::string line; std::getline(in, line);) count += line.starts_with("key ");
    return count;
  }
  test::KeyStore store_;
  clk::TestTime time_;
};

TEST_F(P11UtilsTest, MakesAKeyOnlyOnce) {
  const test::KeyStoreSession s("kmip");
  std::string first, second, value, other;
  const auto get = [&](std::string* uuid, std::string* key) {
    return generateOrImportOrGetAESKeyAndGetKeyMaterial(s.p11, s.session, false, "k", "c1", nullptr,
                                                        nullptr, uuid, key);
  };
  ASSERT_EQ(get(&first, &value), CKR_OK);
  EXPECT_EQ(value.size(), 32u);
  ASSERT_EQ(get(&second, &other), CKR_OK);
  EXPECT_EQ(second, first);
  EXPECT_EQ(other, value);
  // A failed search doesn't mean that there is no such key.
  for (const char* fault : {"C_FindObjectsInit=0x13", "C_FindObjects=0x30",
                            "C_GetAttributeValue=0x13", "C_FindObjectsInit=0x90"}) {
    setenv("TEST_TOKEN_FAIL", fault, 1);
    const CK_RV rv = get(&second, &other);
    // CKR_ATTRIBUTE_VALUE_INVALID is the answer for a key that doesn't exist, as the lookup of
    // "unknown" below shows. A failed search must not come back with it, or a caller would
    // conclude that it may make a new key.
    EXPECT_TRUE(rv != CKR_OK && rv != CKR_ATTRIBUTE_VALUE_INVALID) << fault;
    std::string uuid;
    EXPECT_EQ(generateOrGetAESKey(s.p11, s.session, "k", "c1", nullptr, nullptr, &uuid), rv);
    unsetenv("TEST_TOKEN_FAIL");
    EXPECT_EQ(NumKeys(), 1) << fault;
  }
  setenv("TEST_TOKEN_FAIL", "C_GenerateKey=0x13", 1);  // also means a refused template
  EXPECT_EQ(generateAESKey(s.p11, s.session, "new", "c1", nullptr, nullptr, &second),
            CKR_TEMPLATE_INCONSISTENT);
  unsetenv("TEST_TOKEN_FAIL");
  // Asking for an unknown key doesn't affect the session's next search.
  EXPECT_EQ(getKeyMaterialByUUID(s.p11, s.session, "unknown", &other), CKR_ATTRIBUTE_VALUE_INVALID);
  // The search for the unknown key must have been ended, since the module answers
  // CKR_OPERATION_ACTIVE while an earlier search of the session is open.
  EXPECT_EQ(getKeyMaterialByUUID(s.p11, s.session, first, &other), CKR_OK);
  EXPECT_EQ(other, value);
}

// JudgeLook decides from one look at the keys that bear the name, so its rules can be tested
// without a token. Of two competing keys, the smaller UUID has precedence: "b" gives way to "a" at
// once, but waits for "c" to go. As "c" may stay, "b" gives way to it at look 5. Without a key of
// its own, a process takes one only after the first look, and only if it is alone.
TEST(KeyStep, AfterEachLook) {
  const struct {
    int look;
    std::vector<std::string> named;
    const char* made;
    // True once the process's own key has given up the name. The process then takes a key that is
    // alone with the name, or claims the name again if nobody has it.
    bool isSpare;
    KeyStep step;
  } cases[] = {
      {0, {}, "", false, KeyStep::kMake},
      {0, {"a"}, "", false, KeyStep::kLookAgain},
      {1, {"a"}, "", false, KeyStep::kTake},
      {1, {"a", "c"}, "", false, KeyStep::kLookAgain},
      {1, {}, "", false, KeyStep::kLookAgain},
      // With a key of its own. The store may show that late.
      {1, {"b"}, "b", false, KeyStep::kTake},
      {1, {}, "b", false, KeyStep::kLookAgain},
      {1, {"a"}, "b", false, KeyStep::kGiveUpName},
      {1, {"a", "b"}, "b", false, KeyStep::kGiveUpName},
      {1, {"c"}, "b", false, KeyStep::kLookAgain},
      {4, {"b", "c"}, "b", false, KeyStep::kLookAgain},
      {5, {"b", "c"}, "b", false, KeyStep::kGiveUpName},
      {6, {"b", "c"}, "b", false, KeyStep::kLookAgain},
      // Which has given up the name.
      {2, {"c"}, "b", true, KeyStep::kTake},
      {5, {"a", "c"}, "b", true, KeyStep::kLookAgain},
      {2, {}, "b", true, KeyStep::kNameAgain},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(JudgeLook(c.look, !c.named.empty(), c.named, c.made, c.isSpare), c.step)
        << "case " << &c - cases;
  }
}

// Each process finds no key at first. Either all are on one machine and name the key's UUID, so
// that nobody could tell two keys apart, or each is on a machine of its own, with other settings.
TEST_F(P11UtilsTest, SetUpsAtOnceGetTheSameKey) {
  // The processes compete in real time here. With skipped sleeps, one could finish its looks
  // before another has stored its key.
  time_.SkipSleeps(false);
  {
    // The block ends this session before the forks, so that no child starts with a copy of it.
    const test::KeyStoreSession s("kmip");
  }  // initialises the token
  // Each child sends its 32 bytes in one write. A pipe doesn't split such short writes, so the
  // values can't mix.
  int ends[2];
  ASSERT_EQ(pipe(ends), 0);
  for (const bool onOneMachine : {false, true}) {
    const char* const name = onOneMachine ? "one" : "many";
    const char* const id = onOneMachine ? "id" : nullptr;
    std::vector<pid_t> processes;
    for (int i = 0; i < 6; ++i) {
      processes.push_back(fork());
      if (processes.back() != 0) continue;
      // On separate machines, calls take 10 ms to 5 ms more for i = 0 to 5, so the processes reach
      // the same step at different moments.
      setenv("TEST_TOKEN_MS", std::to_string(onOneMachine ? 10 : 10 - i).c_str(), 1);
      if (!onOneMachine) {
        const std::string own = store_.settings + std::to_string(i);
        std::filesystem::copy(store_.settings, own);
        setenv("VEXAHSM_CONF", own.c_str(), 1);
      }
      std::string uuid, value;
      const test::KeyStoreSession s("kmip");
      const CK_RV rv = generateOrGetAESKeyAndGetKeyMaterial(s.p11, s.session, name, "c1", id,
                                                            nullptr, &uuid, &value);
      // The status is 0 only if the call succeeded and 32 bytes were written. _exit skips the
      // clean-up of the fixture, which the parent still uses.
      _exit(rv != CKR_OK || write(ends[1], value.data(), value.size()) != 32);
    }
    std::set<std::string> values;
    for (const pid_t process : processes) {
      int status = -1;
      waitpid(process, &status, 0);
      // Has to come before the read: a failed child may have written nothing, and as the parent
      // holds the write end too, read would wait for ever.
      ASSERT_EQ(status, 0);
      std::string value(32, '\0');
      EXPECT_EQ(read(ends[0], value.data(), value.size()), 32);
      values.insert(value);
    }
    EXPECT_EQ(values.size(), 1u) << name;
    // Once the key is made anew, nobody gets a spare one.
    const test::KeyStoreSession s("kmip");
    std::string uuid, anew;
    ASSERT_EQ(getAESKey(s.p11, s.session, name, "c1", &uuid), CKR_OK);
    // Given the old key's UUID and no name, the new key takes over the name and the old one loses
    // it.
    ASSERT_EQ(generateAESKey(s.p11, s.session, nullptr, nullptr, nullptr, uuid.c_str(), &anew),
              CKR_OK);
    std::vector<std::string> named;
    EXPECT_EQ(getAESKeys(s.p11, s.session, std::string("c1-") + name, &named), CKR_OK);
    EXPECT_EQ(named, std::vector{anew});
  }
}

// Another machine makes a key at the same time. Here, keys get their names as UUIDs.
TEST_F(P11UtilsTest, OfTwoKeysOneKeepsTheName) {
  const test::KeyStoreSession s("kmip");
  // The name is also the UUID of the key made here, so it is what gets compared with the rival's.
  // "a" sorts before "smaller" and wins. "z" sorts after "larger" but doesn't yield, so the local
  // key gives up in the end. With "name refused", only the rival's key is stored.
  struct Case {
    const char *name, *rival, *fault, *kept;
  } cases[] = {
      {"smaller", "a", "", "a"},
      {"larger", "z", "", "z"},
      {"name refused", "y", "C_GenerateKey=0x13", "y"},
      {"given up by both", "x", "", "given up by both"},
  };
  for (const Case& c : cases) {
    setenv("TEST_TOKEN_RIVAL", c.rival, 1);
    setenv("TEST_TOKEN_FAIL", c.fault, 1);
    // Where the local key is to win, the rival drops the name in the same call as the local key.
    // Then nobody has it, and the local key must claim it again.
    if (c.kept != std::string(c.rival)) setenv("TEST_TOKEN_RIVAL_YIELDS", "1", 1);
    std::string uuid;
    EXPECT_EQ(generateOrGetAESKey(s.p11, s.session, c.name, "c1", c.name, nullptr, &uuid), CKR_OK);
    EXPECT_EQ(uuid, c.kept) << c.name;
    unsetenv("TEST_TOKEN_RIVAL");
    unsetenv("TEST_TOKEN_RIVAL_YIELDS");
    std::vector<std::string> named;
    EXPECT_EQ(getAESKeys(s.p11, s.session, std::string("c1-") + c.name, &named), CKR_OK);
    EXPECT_EQ(named, std::vector<std::string>{c.kept});
  }
}

// Another process has changed the settings while the module runs here. The test's module refuses
// keys that are meant for the other back end.
TEST_F(P11UtilsTest, MakesKeysForTheBackEndOfTheModule) {
  const test::KeyStoreSession s("kmip");
  std::ofstream(store_.settings, std::ios::app) << "objectstore.backend = file\n";
  EXPECT_EQ(getBackendStoreType(), "file");
  std::string uuid;
  // The module still runs with "kmip" and refuses a template made for "file", so the settings of
  // the moment can't decide the template.
  EXPECT_EQ(generateAESKey(s.p11, s.session, "k", "c1", nullptr, nullptr, &uuid), CKR_OK);
}

TEST_F(P11UtilsTest, FindsBothFormsOfLabels) {
  // As other modules store it: "c1-old", with a zero byte.
  std::ofstream(store_.token, std::ios::app)
      << "key x6b6d6970 x6f6c64 x63312d6f6c6400 x" << std::string(64, '1') << "\n"
      << "key x6b6d6970 x73686f7274 x63312d73686f7274 x1111\n";
  const test::KeyStoreSession s("kmip");
  std::string uuid, value;
  ASSERT_EQ(generateOrGetAESKeyAndGetKeyMaterial(s.p11, s.session, "old", "c1", nullptr, nullptr,
                                                 &uuid, &value),
            CKR_OK);
  EXPECT_EQ(uuid, "old");
  EXPECT_EQ(value, std::string(32, '\x11'));
  // This key has two bytes instead of 32. That is an error, not a reason to generate another key.
  EXPECT_EQ(generateOrGetAESKeyAndGetKeyMaterial(s.p11, s.session, "short", "c1", nullptr, nullptr,
                                                 &uuid, &value),
            CKR_KEY_SIZE_RANGE);
  // The call before left 32 bytes here, so this shows that a failure clears them.
  EXPECT_EQ(value, "");
}

TEST_F(P11UtilsTest, ImportAndRekey) {
  const test::KeyStoreSession s("kmip");
  const std::string known(32, 'k');
  std::string uuid, value, newUuid, newValue;
  ASSERT_EQ(generateOrImportOrGetAESKeyAndGetKeyMaterial(
                s.p11, s.session, true, "k", "c1", "my-uuid",
                reinterpret_cast<const uint8_t*>(known.data()), &uuid, &value),
            CKR_OK);
  EXPECT_EQ(uuid, "my-uuid");
  EXPECT_EQ(value, known);
  ASSERT_EQ(generateAESKeyAndGetKeyMaterial(s.p11, s.session, nullptr, nullptr, nullptr, "my-uuid",
                                            &newUuid, &newValue),
            CKR_OK);
  EXPECT_NE(newValue, known);
  ASSERT_EQ(getAESKey(s.p11, s.session, "k", "c1", &uuid), CKR_OK);
  EXPECT_EQ(uuid, newUuid);
  const int before = NumKeys();
  // Three kinds of bad arguments: a name together with an old key, which brings its own; an empty
  // string instead of "c1"; and a name of 300 characters. The count shows that none of them leaves
  // a key behind.
  EXPECT_EQ(generateAESKey(s.p11, s.session, "k", nullptr, nullptr, "my-uuid", &uuid),
            CKR_ARGUMENTS_BAD);
  EXPECT_EQ(generateAESKey(s.p11, s.session, "k", "", nullptr, nullptr, &uuid), CKR_ARGUMENTS_BAD);
  EXPECT_EQ(
      generateAESKey(s.p11, s.session, std::string(300, 'k').c_str(), "c", nullptr, nullptr, &uuid),
      CKR_ARGUMENTS_BAD);
  EXPECT_EQ(NumKeys(), before);
  EXPECT_TRUE(isServerActive(s.p11, s.session, "10.0.0.1"));
  EXPECT_FALSE(isServerActive(s.p11, s.session, "10.0.0.2"));
}

TEST_F(P11UtilsTest, Slots) {
  const test::KeyStoreSession s("kmip");
  // "S1-1"; two tokens "S2-1" with PINs; and one that isn't initialised.
  std::ofstream(store_.token, std::ios::app)
      << "token x53322d31 x61 x31 x31\n"
         "token x53322d31 x62 x31 x31\ntoken x53332d31 x x x\n";
  // The first token is in slot 10, the added ones in 11 to 13. A serial number must match in full
  // ("S1" doesn't find "S1-1") and be unique: "S2-1" fits 11 and 12 until the label "b" picks 12.
  // Seventeen characters exceed the 16 of the token's serial number field.
  struct Case {
    // A slot number is taken as given: 3 is accepted although the module's slots start at 10.
    const char *slot, *serial, *label;
    bool freeToken;
    CK_RV rv;
    CK_SLOT_ID found;
  } cases[] = {
      {"3", nullptr, nullptr, false, CKR_OK, 3},
      {"-1", nullptr, nullptr, false, CKR_ARGUMENTS_BAD, 0},
      {"x", nullptr, nullptr, false, CKR_ARGUMENTS_BAD, 0},
      {nullptr, nullptr, nullptr, false, CKR_ARGUMENTS_BAD, 0},
      {nullptr, "S1-1", nullptr, false, CKR_OK, 10},
      {nullptr, "S1", nullptr, false, CKR_GENERAL_ERROR, 0},
      {nullptr, "S2-1", nullptr, false, CKR_GENERAL_ERROR, 0},
      {nullptr, "S2-1", "b", false, CKR_OK, 12},
      {nullptr, "12345678901234567", nullptr, false, CKR_ARGUMENTS_BAD, 0},
      {nullptr, nullptr, nullptr, true, CKR_OK, 13},
  };
  for (const Case& c : cases) {
    CK_SLOT_ID slot = 0;
    EXPECT_EQ(findSlot(s.p11, c.slot, c.serial, c.label, c.freeToken, slot), c.rv);
    EXPECT_TRUE(c.rv != CKR_OK || slot == c.found) << slot;
  }
  CK_TOKEN_INFO token;
  s.p11->C_GetTokenInfo(12, &token);
  CK_SLOT_ID slot;
  // Slots 11 and 12 share a serial number, so the label has to be compared too.
  EXPECT_EQ(findSlot(s.p11, token, slot), CKR_OK);
  EXPECT_EQ(slot, 12u);
}

// Other files in the folder don't matter, nor their order.
TEST_F(P11UtilsTest, FindsTheVendorsModule) {
  namespace stdfs = std::filesystem;
  const std::string vendors = store_.home + "/conf/hsm/pkcs11", version = vendors + "/maker/1.0";
  // The entries pile up from round to round. The last is a folder whose name starts like a
  // library's and sorts before "libtoken.so".
  for (const char* name : {"README", "a", "module.conf", "libdir-of-something"}) {
    if (std::string_view(name).starts_with("lib")) {
      stdfs::create_directory(version + "/" + name);
    } else {
      std::ofstream(version + "/" + name) << "text";
    }
    EXPECT_EQ(find_pkcs11_library(), version + "/libtoken.so") << name;
  }
  stdfs::remove_all(vendors);
  EXPECT_EQ(find_pkcs11_library(), "");
  void* handle = nullptr;
  std::string error = "old";
  EXPECT_FALSE(loadLibrary(nullptr, &handle, &error));
  // An empty error tells a missing module from one that can't be loaded, as in the next check.
  // "old" shows that the text is cleared.
  EXPECT_EQ(error, "");
  stdfs::create_directory(store_.home + "/lib");
  std::ofstream(store_.home + "/lib/libVexaPkcs11_kmip.so") << "no library";
  EXPECT_FALSE(loadLibrary(nullptr, &handle, &error));
  EXPECT_NE(error, "");
}

}  // namespace
}  // namespace vexa::fs::hsm
