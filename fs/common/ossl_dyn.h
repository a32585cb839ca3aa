// OpenSSL without linking it: programs that load this library may have any version of it, or none.
//
// The library's code includes OpenSSL's headers and calls its functions by their names. These calls
// reach a function of the same name in ossl_dyn.cc, which loads OpenSSL at its first use and passes
// the call on. A function that isn't in ossl_functions.inc has to be added there.
//
// The names are exported with a version of their own (ossl_dyn.map). So the calls of other
// libraries, and of programs that were linked to OpenSSL, go to their OpenSSL and not here.
#pragma once

#include <string>

namespace vexa::fs {

class OsslDyn {
 public:
  static OsslDyn* getInstance();

  // Loads libssl and libcrypto unless that is done; 0, or -1 when one is missing. `log` gets a
  // report either way. Any thread may call it. That isn't necessary: the first call of a function
  // does it, too.
  int init(std::string* log);

  // The program exports functions of another OpenSSL, which libraries would call that are loaded
  // without utils::DeepBind(). Before `init`, any OpenSSL is another one.
  bool HasRival() const;

 private:
  OsslDyn() = default;
};

}  // namespace vexa::fs

// The same, but if it fails, the report goes to standard error. Returns false then.
extern "C" bool initOssl();
