// A key store of the test's own: a home with a PKCS#11 module, its settings and one token. The
// module is that of tests/hsm/pkcs11-plugin.cc, or the one of Debian's softhsm2.
#pragma once

#include <string>

struct _CK_FUNCTION_LIST;

namespace vexa::test {

struct KeyStore {
  // As the process's home and settings. The token isn't set up.
  explicit KeyStore(bool softHsm = false);
  // As the platform's tools set one up, also again: initialises the token, makes or finds the keys
  // there, and writes the configuration of a back end, "kmip" or "file". 0, or what failed.
  int SetUp(const std::string& backend, bool enabled = true, bool withDareKey = true);

  std::string home, settings;
  std::string token;  // the file of the test's own module
  // By the last set-up.
  std::string zuveKey, dareKey;
};

// A session of the user in the first slot, for as long as this lives; the module runs meanwhile.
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
