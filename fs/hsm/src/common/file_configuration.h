// The configuration for keys that the PKCS#11 module keeps in files.
#pragma once

#include "fs/hsm/src/common/store_configuration.h"

namespace vexa::fs::hsm {

class FileConfiguration : public StoreConfiguration {
 protected:
  const char* getConfigFileName() const override { return "/conf/tokens/vxhsm-file.conf"; }
  uint32_t getMagicNumber() const override { return 0x22D6AC45; }
  const char* kind() const override { return "FILE"; }
};

}  // namespace vexa::fs::hsm
