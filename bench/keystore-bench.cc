// Asks for a master key with a client that is made and destroyed for it. Two keys have to be
// derived, which is slow on purpose; the rest should hardly count.
#include "bench/ratio.h"
#include "fs/hsm/src/common/osslcrypto.h"
#include "fs/hsm/src/common/vexa_hsm_client.h"
#include "tests/support/keystore.h"

int main() {
  using namespace vexa::fs;
  constexpr int kQuestions = 10;
  vexa::test::KeyStore store;
  if (store.SetUp("kmip") != 0) return 1;
  bool good = true;
  const auto ask = [&] {
    for (int i = 0; i < kQuestions; ++i) {
      hsm::VexaHSMClient client;
      uint8_t key[32];
      uint32_t length = sizeof key;
      hsm::hsm_key_src source;
      good = good && client.getZuveKey(key, &length, &source) == 0;
    }
  };
  const auto derive = [] {
    for (int i = 0; i < 2 * kQuestions; ++i) {
      uint8_t key[32];
      hsm::getAESKeyFromPassword("sixteen letters!", 16, "S1-1            ", key, sizeof key);
      bench::Keep(key[0]);
    }
  };
  bench::Compare("A master key from the key store", "its two derivations", kQuestions, ask, derive,
                 "M/s");
  return good ? 0 : 1;
}
