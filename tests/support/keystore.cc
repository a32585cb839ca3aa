/*
 * Builds a temporary home for a PKCS#11 module and fills its token with keys. The store's
 * constructor writes the files and sets environment variables, so it has to run before a session
 * starts. A session loads and starts the module, initialises the token if that hasn't happened
 * yet, and logs the user in. SetUp() makes or finds three keys through such a session, seals two
 * of them with the first, and writes the result as a back end's configuration. The environment
 * belongs to the whole process, so a later store takes over from an earlier one.
 */
#include "tests/support/keystore.h"

#include <p11-kit/pkcs11.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>

#include "fs/common/clock.h"
#include "fs/hsm/src/common/backend.h"
#include "fs/hsm/src/common/file_configuration.h"
#include "fs/hsm/src/common/findslot.h"
#include "fs/hsm/src/common/kmip_configuration.h"
#include "fs/hsm/src/common/library.h"
#include "fs/hsm/src/common/osslcrypto.h"
#include "fs/hsm/src/common/p11utils.h"
#include "tests/support/tempdir.h"

namespace vexa::test {

using namespace fs::hsm;
namespace stdfs = std::filesystem;

// The calls below pass the lengths 8 and 4 as plain numbers, which must change together with these
// PINs.
constexpr char kSoPin[] = "87654321", kPin[] = "1234";

static unsigned char* Pin(const char* pin) {
  return reinterpret_cast<unsigned char*>(const_cast<char*>(pin));
}

// Ends the process, as its callers are constructors, which have no result to report a failure
// with.
static void Check(bool good, const char* what) {
  if (good) return;
  fprintf(stderr, "Test key store: %s\n", what);
  abort();
}

// The header declares the home first, so it exists when the two paths below it are put together.
KeyStore::KeyStore(bool softHsm)
    : home(MakeHome()), settings(home + "/vexahsm.conf"), token(home + "/token") {
  const stdfs::path folder = stdfs::read_symlink("/proc/self/exe").parent_path();
  const std::string module = home + "/conf/hsm/pkcs11/maker/1.0";
  stdfs::create_directories(module);
  stdfs::create_directories(home + "/conf/tokens");
  stdfs::create_directories(home + "/logs");
  // Benchmarks are in another folder than the tests.
  const stdfs::path plugin =
      softHsm ? "/usr/lib/softhsm/libsofthsm2.so" : folder.parent_path() / "tests/pkcs11-plugin.so";
  Check(stdfs::exists(plugin), softHsm ? "softhsm2 isn't installed" : "the module isn't built");
  stdfs::create_symlink(plugin, module + "/libtoken.so");
  const std::string softTokens = home + "/softhsm", softSettings = home + "/softhsm2.conf";
  stdfs::create_directory(softTokens);
  std::ofstream(softSettings) << "directories.tokendir = " << softTokens << "\nlog.level = ERROR\n";
  setenv("SOFTHSM2_CONF", softSettings.c_str(), 1);
  std::ofstream(settings) << "objectstore.backend = kmip\nobjectstore.usealtbackend = false\n"
                             "objectstore.altbackend = kmip\nlog.level = INFO\n";
  std::ofstream(token) << "token x53312d31 x x x\n";  // "S1-1"
  std::ofstream(home + "/conf/daemon.conf") << "# comment\nvexa.daemon.user=root\n";
  setenv("VEXAHSM_CONF", settings.c_str(), 1);
  setenv("TEST_TOKEN", token.c_str(), 1);
  setenv("VEXA_HSM_PASSPHRASE", "sixteen letters!", 1);
}

KeyStoreSession::KeyStoreSession(const std::string& backend) {
  std::string error;
  const CK_C_GetFunctionList getFunctions = loadLibrary(nullptr, &handle_, &error);
  Check(getFunctions && getFunctions(&p11) == CKR_OK, error.c_str());
  Check(startModule(p11) == CKR_OK, "the module doesn't start");
  Check(changeConfiguredBackendIfNeeded(p11, backend, &changed_) == CKR_OK, "wrong back end");
  CK_SLOT_ID slot;
  const bool isNew = !isTokenInitialized(p11);
  if (isNew) {
    Check(findSlot(p11, nullptr, nullptr, nullptr, true, slot) == CKR_OK, "no free token");
    // PKCS#11 takes exactly 32 bytes, padded with blanks and without a final zero. The 33rd byte
    // is only for the zero of the literal.
    unsigned char label[33] = "keys                            ";
    Check(p11->C_InitToken(slot, Pin(kSoPin), 8, label) == CKR_OK, "the token isn't initialised");
  }
  // Searched again by label even after the step above, since softhsm2 moves a token to another
  // slot when it is initialised.
  Check(findSlot(p11, nullptr, nullptr, "keys", slot) == CKR_OK, "no token");
  Check(validateSOPIN(p11, slot, kSoPin) == 0, "wrong PIN");
  p11->C_OpenSession(slot, CKF_SERIAL_SESSION | CKF_RW_SESSION, nullptr, nullptr, &session);
  // Only the security officer may set the user's PIN, and the user can't log in until the officer
  // has logged out.
  if (isNew) {
    p11->C_Login(session, CKU_SO, Pin(kSoPin), 8);
    Check(p11->C_InitPIN(session, Pin(kPin), 4) == CKR_OK, "the PIN isn't set");
    p11->C_Logout(session);
  }
  Check(p11->C_Login(session, CKU_USER, Pin(kPin), 4) == CKR_OK, "no login");
}

// Undoes the constructor's steps backwards. The library goes last, because the function list and
// the module's code are in it.
KeyStoreSession::~KeyStoreSession() {
  p11->C_Logout(session);
  p11->C_CloseSession(session);
  stopModule(p11);
  if (changed_) returnToPrimaryBackend();
  unloadLibrary(handle_);
}

// Reads kKeyLength bytes of the key whatever its size, so a shorter string would be read past its
// end.
static std::string Seal(const std::string& kek, const std::string& key) {
  std::string sealed(gcm_get_encrypted_buffer_length(kKeyLength), '\0');
  auto length = static_cast<uint32_t>(sealed.size());
  gcm_encrypt(reinterpret_cast<const uint8_t*>(key.data()), kKeyLength,
              reinterpret_cast<const uint8_t*>(kek.data()),
              reinterpret_cast<uint8_t*>(sealed.data()), &length);
  return sealed;
}

// The result names the step that failed: 1 for the serial number, 2 for the sealing key, 3 for the
// other two keys, 4 for writing the file. Failures inside the session end the process instead. The
// session lasts until the return, so the file is written before a changed back end is switched
// back.
int KeyStore::SetUp(const std::string& backend, bool enabled, bool withDareKey) {
  fs::clk::TestTime time;  // for the pauses after new keys
  time.SkipSleeps();
  std::unique_ptr<StoreConfiguration> config;
  if (backend == "kmip") {
    config = std::make_unique<KMIPConfiguration>();
  } else {
    config = std::make_unique<FileConfiguration>();
  }
  const KeyStoreSession s(backend);
  std::string kek;
  if (getTokenSerialForSlot0(s.p11, &config->_serial) != CKR_OK) return 1;
  if (generateOrGetAESKeyAndGetKeyMaterial(s.p11, s.session, "kek", "prod", nullptr, nullptr,
                                           &config->_coreKekUUID, &kek) != CKR_OK) {
    return 2;
  }
  if (generateOrImportOrGetAESKeyAndGetKeyMaterial(s.p11, s.session, false, "zuve", "prod", nullptr,
                                                   nullptr, &config->_zuveKeyUUID,
                                                   &zuveKey) != CKR_OK ||
      generateOrImportOrGetAESKeyAndGetKeyMaterial(s.p11, s.session, true, "dare", "prod", nullptr,
                                                   nullptr, &config->_dareKeyUUID,
                                                   &dareKey) != CKR_OK) {
    return 3;
  }
  config->_userPin = kPin;
  config->_enabled = enabled;
  config->_encryptedZUVEKey = Seal(kek, zuveKey);
  // Without this the key is still in the token and its UUID in the configuration; just the sealed
  // copy isn't set.
  if (withDareKey) config->_encryptedDareKey = Seal(kek, dareKey);
  return config->writeConfigFile() == 0 ? 0 : 4;
}

}  // namespace vexa::test
