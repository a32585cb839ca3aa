// Master keys from a key store, as the security layer requests them.
#include "fs/hsm/src/common/vexa_hsm_client.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <p11-kit/pkcs11.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <thread>
#include <utility>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/hsm/src/common/findslot.h"
#include "fs/hsm/src/common/kmip_configuration.h"
#include "fs/hsm/src/common/p11utils.h"
#include "fs/proto/security.pb.h"
#include "tests/support/keystore.h"
#include "tests/support/tempdir.h"

namespace vexa::fs::hsm {
namespace {

// Returns the key, or the error as text.
std::string Ask(VexaHSMClient* client, hsm_key_type type, hsm_key_src* source = nullptr) {
  std::string key(32, '\0');
  uint32_t length = 32;
  hsm_key_src unused;
  auto* const buffer = reinterpret_cast<uint8_t*>(key.data());
  const int err = type == HSM_KEY_TYPE_ZUVE
                      ? client->getZuveKey(buffer, &length, source ? source : &unused)
                      : client->getDareKey(buffer, &length, source ? source : &unused);
  return err ? "error " + std::to_string(err) : key;
}

std::string ZuveKeyOf(VexaHSMClient&& client) { return Ask(&client, HSM_KEY_TYPE_ZUVE); }

// A ticket for user 7, as a server with this key makes it.
std::string SealTicket(const std::string& zuveKey) {
  Key key;
  key.set_key(zuveKey);
  TicketAndKey made;
  Security::TicketRequest request;
  request.uid = 7;
  request.expiryTime = 1ull << 40;
  EXPECT_EQ(Security::GetSecurityInstance()->GenerateTicketAndKeyUsingServerKey(ZuveKey, key,
                                                                                request, &made),
            0);
  return made.encryptedticket();
}

// Opens the ticket with the key from the store, as there is no key file.
bool OpensTicket(const std::string& sealed) {
  Security* const security = Security::GetSecurityInstance();
  Ticket opened;
  return security->SetKeyFile(ZuveKey, "/nowhere") == 0 &&
         security->DecryptTicket(reinterpret_cast<const uint8_t*>(sealed.data()),
                                 static_cast<int>(sealed.size()), &opened, nullptr) == 0 &&
         opened.usercreds().uid() == 7;
}

// A copy of this process that does something on request.
class Child {
 public:
  template <typename F>
  explicit Child(F run) {
    int ends[2];
    EXPECT_EQ(pipe(ends), 0);
    process_ = fork();
    if (process_ == 0) {
      close(ends[1]);
      char end;
      (void)!read(ends[0], &end, 1);
      _exit(run());
    }
    close(ends[0]);
    start_ = ends[1];
  }
  void Start() { close(std::exchange(start_, -1)); }
  void Finish() {
    if (start_ >= 0) Start();
    int status = -1;
    waitpid(process_, &status, 0);
    EXPECT_EQ(status, 0);
  }

 private:
  pid_t process_;
  int start_;
};

// The module is found by the path in the environment, so each test has its own store.
class HsmClientTest : public testing::Test {
 protected:
  void TearDown() override { unsetenv("TEST_TOKEN_FAIL"); }
  test::KeyStore store_;
};

TEST_F(HsmClientTest, GivesTheKeysOfTheEnabledConfiguration) {
  {
    VexaHSMClient client;  // the token isn't set up
    EXPECT_FALSE(client.isFeatureEnabled());
    EXPECT_FALSE(client.doesDareKeyExist());
    EXPECT_EQ(Ask(&client, HSM_KEY_TYPE_ZUVE), "error " + std::to_string(ENOTSUP));
  }
  ASSERT_EQ(store_.SetUp("file", true, false), 0);
  const std::string fileKey = store_.zuveKey;
  {
    VexaHSMClient client;
    hsm_key_src source;
    EXPECT_TRUE(client.isFeatureEnabled());
    EXPECT_FALSE(client.doesDareKeyExist());
    EXPECT_EQ(Ask(&client, HSM_KEY_TYPE_ZUVE, &source), fileKey);
    EXPECT_EQ(source, HSM_KEY_SRC_FILE);
    EXPECT_EQ(Ask(&client, HSM_KEY_TYPE_DARE), "error " + std::to_string(ENOENT));
    EXPECT_NE(test::ReadFile(store_.settings).find("usealtbackend = true"), std::string::npos);
    uint8_t key[32];
    uint32_t length = 31;
    EXPECT_EQ(client.getZuveKey(key, &length, &source), EINVAL);
  }
  EXPECT_NE(test::ReadFile(store_.settings).find("usealtbackend = false"), std::string::npos);

  ASSERT_EQ(store_.SetUp("kmip", false), 0);
  {
    EXPECT_EQ(Ask(std::make_unique<VexaHSMClient>().get(), HSM_KEY_TYPE_ZUVE), fileKey);
  }
  ASSERT_EQ(store_.SetUp("kmip"), 0);
  VexaHSMClient client;
  hsm_key_src source;
  EXPECT_EQ(Ask(&client, HSM_KEY_TYPE_ZUVE, &source), store_.zuveKey);
  EXPECT_EQ(source, HSM_KEY_SRC_KMIP);
  EXPECT_EQ(Ask(&client, HSM_KEY_TYPE_DARE), store_.dareKey);
  EXPECT_NE(store_.zuveKey, fileKey);
}

// Clients that were made before and after a change of the configuration, each with its own back
// end.
TEST_F(HsmClientTest, ClientsDontDisturbEachOther) {
  ASSERT_EQ(store_.SetUp("file"), 0);
  const std::string fileKey = store_.zuveKey;
  // In a separate process, as a process can run the module only once.
  Child setUp([&] { return store_.SetUp("kmip"); });
  auto first = std::make_unique<VexaHSMClient>();
  EXPECT_EQ(Ask(first.get(), HSM_KEY_TYPE_ZUVE), fileKey);
  setUp.Finish();
  VexaHSMClient second;
  hsm_key_src source;
  const std::string kmipKey = Ask(&second, HSM_KEY_TYPE_ZUVE, &source);
  EXPECT_EQ(kmipKey.size(), 32u);
  EXPECT_EQ(source, HSM_KEY_SRC_KMIP);
  EXPECT_EQ(Ask(first.get(), HSM_KEY_TYPE_ZUVE, &source), fileKey);
  EXPECT_EQ(source, HSM_KEY_SRC_FILE);
  EXPECT_EQ(Ask(&second, HSM_KEY_TYPE_ZUVE), kmipKey);
  first.reset();
  EXPECT_EQ(Ask(&second, HSM_KEY_TYPE_ZUVE), kmipKey);
}

// If a client can't change the settings back, the next one does.
TEST_F(HsmClientTest, ReturnsToThePrimaryBackEndLater) {
  ASSERT_EQ(store_.SetUp("file"), 0);
  {
    VexaHSMClient client;
    EXPECT_EQ(Ask(&client, HSM_KEY_TYPE_ZUVE), store_.zuveKey);
    setenv("VEXAHSM_CONF", "/nowhere/conf", 1);
  }
  setenv("VEXAHSM_CONF", store_.settings.c_str(), 1);
  EXPECT_NE(test::ReadFile(store_.settings).find("usealtbackend = true"), std::string::npos);
  {
    VexaHSMClient client;
  }
  EXPECT_NE(test::ReadFile(store_.settings).find("usealtbackend = false"), std::string::npos);
}

// A token may be gone for a moment.
TEST_F(HsmClientTest, PausesBetweenItsTries) {
  ASSERT_EQ(store_.SetUp("kmip"), 0);
  clk::TestTime time;
  time.SkipSleeps();
  // The clock runs ahead of the real one by what was slept.
  const auto pausesMs = [] {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return (clk::MonoNs() - std::chrono::nanoseconds(now).count()) / 1'000'000;
  };
  for (const char* const fault : {"C_GetSlotList=5", "C_OpenSession=0xB1"}) {
    setenv("TEST_TOKEN_FAIL", fault, 1);
    const int64_t before = pausesMs();
    EXPECT_EQ(Ask(std::make_unique<VexaHSMClient>().get(), HSM_KEY_TYPE_ZUVE),
              "error " + std::to_string(EIO));
    EXPECT_GT(pausesMs() - before, 300) << fault;
    EXPECT_LE(pausesMs() - before, 2000) << fault;
  }
}

TEST_F(HsmClientTest, Failures) {
  ASSERT_EQ(store_.SetUp("kmip"), 0);
  clk::TestTime time;
  time.SkipSleeps();
  struct Case {
    const char* fault;
    int error;
  } cases[] = {
      {"C_Initialize=5", EIO},           {"C_GetSlotList=5", EIO},     {"C_GetTokenInfo=5", EIO},
      {"C_OpenSession=0xB1", EIO},       {"C_Login=0xA4", EPERM},      {"C_FindObjects=0x30", EIO},
      {"C_GetAttributeValue=0x11", EIO}, {"C_FindObjectsInit=5", EIO}, {"C_Login=0x102", EIO},
  };
  for (const Case& c : cases) {
    setenv("TEST_TOKEN_FAIL", c.fault, 1);
    EXPECT_EQ(Ask(std::make_unique<VexaHSMClient>().get(), HSM_KEY_TYPE_ZUVE),
              "error " + std::to_string(c.error))
        << c.fault;
    unsetenv("TEST_TOKEN_FAIL");
    EXPECT_EQ(Ask(std::make_unique<VexaHSMClient>().get(), HSM_KEY_TYPE_ZUVE), store_.zuveKey);
  }
  // If the switch to the other back end can't be stored, its keys aren't used by mistake.
  ASSERT_EQ(store_.SetUp("kmip", false), 0);
  ASSERT_EQ(store_.SetUp("file"), 0);
  time.SkipSleeps();  // the set-up has ended that
  setenv("VEXAHSM_CONF", "/proc/version", 1);
  EXPECT_EQ(Ask(std::make_unique<VexaHSMClient>().get(), HSM_KEY_TYPE_ZUVE),
            "error " + std::to_string(EIO));
}

// Two stores are enabled, and the first one's configuration can't be read.
TEST_F(HsmClientTest, GivesNoKeysOfAnotherStore) {
  ASSERT_EQ(store_.SetUp("file"), 0);
  const std::string fileKey = store_.zuveKey, eio = "error " + std::to_string(EIO);
  ASSERT_EQ(store_.SetUp("kmip"), 0);
  ASSERT_NE(store_.zuveKey, fileKey);
  clk::TestTime time;
  time.SkipSleeps();
  namespace stdfs = std::filesystem;
  const std::string folder = store_.home + "/conf/tokens/", kmip = folder + "vxhsm.conf",
                    away = folder + "away";
  stdfs::rename(kmip, away);
  stdfs::create_symlink(kmip, kmip);
  EXPECT_EQ(ZuveKeyOf({}), eio);
  stdfs::remove(kmip);
  std::ofstream(kmip) << test::ReadFile(away).substr(0, 300);
  EXPECT_EQ(ZuveKeyOf({}), eio);
  stdfs::rename(away, kmip);
  EXPECT_EQ(ZuveKeyOf({}), store_.zuveKey);

  // Its token isn't here, maybe only for a moment.
  KMIPConfiguration config;
  config._serial = "S0-1            ";
  config._userPin = "1234";
  config._enabled = 1;
  ASSERT_EQ(config.writeConfigFile(), 0);
  EXPECT_EQ(ZuveKeyOf({}), eio);
  // Also if the other store was set up later, until somebody removes the file.
  ASSERT_EQ(store_.SetUp("file"), 0);
  time.SkipSleeps();  // the set-up has ended that
  EXPECT_EQ(ZuveKeyOf({}), eio);
  stdfs::remove(kmip);
  EXPECT_EQ(ZuveKeyOf({}), fileKey);
}

// Earlier set-ups have left several keys of each name.
TEST_F(HsmClientTest, KeepsItsKeysAmongSpareOnes) {
  ASSERT_EQ(store_.SetUp("kmip"), 0);
  const std::string key = store_.zuveKey, configuration = store_.home + "/conf/tokens/vxhsm.conf";
  std::istringstream keys(test::ReadFile(store_.token));
  std::ofstream spare(store_.token, std::ios::app);
  for (std::string kind, backend, id, label, value; keys >> kind >> backend >> id >> label;) {
    std::getline(keys, value);
    if (kind != "key") continue;
    for (const char* const digit : {"3", "7"}) {  // ids before and behind the one in use
      spare << "key " << backend << " x" << digit << id.substr(2) << ' ' << label << " x"
            << std::string(64, *digit) << '\n';
    }
  }
  spare.close();
  EXPECT_EQ(ZuveKeyOf({}), key);
  ASSERT_EQ(store_.SetUp("kmip"), 0);
  EXPECT_EQ(store_.zuveKey, key);
  // On a machine that comes later, nothing tells which key is the cluster's.
  std::filesystem::remove(configuration);
  EXPECT_EQ(store_.SetUp("kmip"), 2);
  EXPECT_FALSE(std::filesystem::exists(configuration));
}

TEST_F(HsmClientTest, FindsItsTokenAmongOthers) {
  ASSERT_EQ(store_.SetUp("file"), 0);
  const std::string tokens = test::ReadFile(store_.token);
  // One that can't be read, and "S0-1".
  std::ofstream(store_.token) << "token x x62 x31 x31\ntoken x53302d31 x61 x31 x31\n" << tokens;
  EXPECT_EQ(Ask(std::make_unique<VexaHSMClient>().get(), HSM_KEY_TYPE_ZUVE), store_.zuveKey);
}

TEST_F(HsmClientTest, SecurityTakesItsKeyFromTheStore) {
  Security* const security = Security::GetSecurityInstance();
  EXPECT_EQ(security->SetKeyFile(ZuveKey, "/nowhere"), ENOENT);
  ASSERT_EQ(store_.SetUp("file"), 0);
  EXPECT_TRUE(OpensTicket(SealTicket(store_.zuveKey)));
  Key key;
  ASSERT_EQ(security->GetKey(ZuveKey, &key), 0);
  EXPECT_EQ(key.key(), store_.zuveKey);
  setenv("TEST_TOKEN_FAIL", "C_Login=0xA4", 1);
  EXPECT_EQ(security->SetKeyFile(ZuveKey, "/nowhere"), EINVAL);
}

// Asks for the key and opens a ticket on many threads, whose clients come and go. Returns the
// number of failures.
int AskOften(const std::string& expected, const std::string& ticket) {
  std::atomic<int> wrong{0};
  std::vector<std::thread> threads;
  for (int t = 0; t < 8; ++t) {
    threads.emplace_back([&] {
      for (int i = 0; i < 12; ++i) {
        VexaHSMClient client;
        if (Ask(&client, HSM_KEY_TYPE_ZUVE) != expected || !OpensTicket(ticket)) ++wrong;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  return wrong;
}

// Mounts a disk for the configuration, with room for two files of its size. False when the system
// doesn't allow it.
bool MountSmallDisk(const std::string& path) {
  return unshare(CLONE_NEWNS) == 0 &&
         mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
         mount("tmpfs", path.c_str(), "tmpfs", 0, "size=8k") == 0;
}

// Two processes ask for keys, while a third one sets the store up again and sometimes fills its
// disk. All of them switch between the back ends.
TEST_F(HsmClientTest, ManyClientsInSeveralProcesses) {
  const std::string folder = store_.home + "/conf/tokens", filler = folder + "/filler";
  const bool canFill = MountSmallDisk(folder);
  ASSERT_EQ(store_.SetUp("file"), 0);
  const std::string key = store_.zuveKey, ticket = SealTicket(key);
  Child other([&] { return AskOften(key, ticket); });
  Child setUp([&] {
    int bad = 0;
    for (int i = 0; i < 10; ++i) {
      const bool full = canFill && i % 2;
      // A reader may still hold the file that was replaced, with its room.
      while (full && !(std::ofstream(filler) << "text" << std::flush)) {
      }
      bad += store_.SetUp("file") != (full ? 4 : 0) || store_.zuveKey != key;
      unlink(filler.c_str());
    }
    return bad;
  });
  other.Start();
  setUp.Start();
  EXPECT_EQ(AskOften(key, ticket), 0);
  other.Finish();
  setUp.Finish();
  EXPECT_NE(test::ReadFile(store_.settings).find("usealtbackend = false"), std::string::npos);
  if (canFill) umount(folder.c_str());
}

// ---- With a real module ------------------------------------------------------------------------

class SoftHsmTest : public testing::Test {
 protected:
  test::KeyStore store_{true};
};

TEST_F(SoftHsmTest, EachKeyIsItsOwn) {
  ASSERT_EQ(store_.SetUp("kmip"), 0);
  const std::string zuveKey = store_.zuveKey;
  EXPECT_NE(zuveKey, store_.dareKey);
  {
    VexaHSMClient client;
    EXPECT_EQ(Ask(&client, HSM_KEY_TYPE_ZUVE), zuveKey);
    EXPECT_EQ(Ask(&client, HSM_KEY_TYPE_DARE), store_.dareKey);
  }
  ASSERT_EQ(store_.SetUp("kmip"), 0);
  EXPECT_EQ(store_.zuveKey, zuveKey);

  const test::KeyStoreSession s("kmip");
  const std::string known(32, 'k');
  std::string uuid, value;
  ASSERT_EQ(generateOrImportOrGetAESKeyAndGetKeyMaterial(
                s.p11, s.session, false, "old", "prod", nullptr,
                reinterpret_cast<const uint8_t*>(known.data()), &uuid, &value),
            CKR_OK);
  EXPECT_EQ(value, known);
  ASSERT_EQ(getKeyMaterialByUUID(s.p11, s.session, uuid, &value), CKR_OK);
  EXPECT_EQ(value, known);
  EXPECT_NE(getKeyMaterialByUUID(s.p11, s.session, "", &value), CKR_OK);
}

TEST_F(SoftHsmTest, ManyClientsInSeveralProcesses) {
  ASSERT_EQ(store_.SetUp("file"), 0);
  const std::string key = store_.zuveKey, ticket = SealTicket(key);
  Child other([&] { return AskOften(key, ticket); });
  other.Start();
  EXPECT_EQ(AskOften(key, ticket), 0);
  other.Finish();
}

// A program uses the module before the first client is made and after the last one is gone, and is
// logged in.
TEST_F(SoftHsmTest, LeavesTheModuleToAProgramThatUsesIt) {
  ASSERT_EQ(store_.SetUp("file"), 0);
  void* const library = dlopen("/usr/lib/softhsm/libsofthsm2.so", RTLD_NOW);
  ASSERT_TRUE(library);
  CK_FUNCTION_LIST* p11;
  reinterpret_cast<CK_C_GetFunctionList>(dlsym(library, "C_GetFunctionList"))(&p11);
  ASSERT_EQ(p11->C_Initialize(nullptr), CKR_OK);
  CK_SLOT_ID slot;
  ASSERT_EQ(findSlot(p11, nullptr, nullptr, "keys", slot), CKR_OK);
  CK_SESSION_HANDLE session;
  ASSERT_EQ(p11->C_OpenSession(slot, CKF_SERIAL_SESSION, nullptr, nullptr, &session), CKR_OK);
  EXPECT_EQ(ZuveKeyOf({}), store_.zuveKey);
  unsigned char pin[] = "1234";
  ASSERT_EQ(p11->C_Login(session, CKU_USER, pin, 4), CKR_OK);
  EXPECT_EQ(ZuveKeyOf({}), store_.zuveKey);
  CK_SESSION_INFO info;
  EXPECT_EQ(p11->C_GetSessionInfo(session, &info), CKR_OK);
  EXPECT_EQ(info.state, CKS_RO_USER_FUNCTIONS);
  EXPECT_EQ(p11->C_Finalize(nullptr), CKR_OK);
  dlclose(library);
}

// The cluster's old key file still exists.
TEST_F(SoftHsmTest, AFailingStoreIsNotSwitchedOff) {
  ASSERT_EQ(store_.SetUp("kmip"), 0);
  clk::TestTime time;
  time.SkipSleeps();
  const std::string tokens = store_.home + "/softhsm", away = store_.home + "/away",
                    oldKey = store_.home + "/zuve.key";
  std::ofstream(oldKey) << "\n";  // counts as an empty key file, not as an error
  Security* const security = Security::GetSecurityInstance();
  const auto fails = [&] {
    VexaHSMClient client;
    return client.isFeatureEnabled() && client.doesDareKeyExist() &&
           Ask(&client, HSM_KEY_TYPE_ZUVE) == "error " + std::to_string(EIO) &&
           security->SetKeyFile(ZuveKey, oldKey.c_str()) == EINVAL;
  };
  std::filesystem::rename(tokens, away);
  std::filesystem::create_directory(tokens);
  EXPECT_TRUE(fails());
  std::filesystem::remove(tokens);
  std::filesystem::rename(away, tokens);
  EXPECT_EQ(ZuveKeyOf({}), store_.zuveKey);
  setenv("VEXA_HSM_PASSPHRASE", "another phrase!!", 1);
  EXPECT_TRUE(fails());
}

}  // namespace
}  // namespace vexa::fs::hsm
