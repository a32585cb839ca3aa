// A key store for one test: a home with a PKCS#11 module, its settings and one token. The module is
// the one of tests/hsm/pkcs11-plugin.cc, or Debian's softhsm2.
#pragma once

#include <string>

struct _CK_FUNCTION_LIST;

namespace vexa::test {

struct KeyStore {
  // Sets the process's home and settings to this store. The token isn't set up yet.
  explicit KeyStore(bool softHsm = false);
  // Does what the platform's tools do, also repeatedly: initialises the token, makes or finds its
  // keys, and writes the configuration of a back end, "kmip" or "file". Returns 0, or what failed.
  int SetUp(const std::string& backend, bool enabled = true, bool withDareKey = true);

  std::string home, settings;
  std::string token;  // the file of the module in tests/hsm
  // From the last SetUp().
  std::string zuveKey, dareKey;
};

// A session of the user in the first slot. The module runs as long as this exists.
class KeyStoreSession {
 public:
  explicit KeyStoreSession(const std::string& backend);
  ~KeyStoreSession();
  KeyStoreSession(const KeyStoreSession&) = delete;
  KeyStoreSession& operator=(const KeyStoreSession&) = delete;

  _CK_FUNCTION_LIST* p11 = nullptr;
  unsigned long session = 0;

 private:
  void* handle_ = nullptr;
  bool changed_ = false;
};

}  // namespace vexa::test
