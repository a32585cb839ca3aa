// Rows that have to be encrypted on their way.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class Key;

// The payload of one request, sealed at the first try that needs it; later ones send the same
// bytes.
class SealedPayload {
 public:
  static bool IsNeeded(VexClient& client, const Inode& table);

  // Makes the key that the request has to bring. 0 or an errno: nothing may be sent then.
  int Seal(const iovec* iov, int count, Key* key);

  bool isSealed() const { return length_ != 0; }
  uint32_t length() const { return length_; }
  const iovec* iov() { return pages_.iov(); }
  int size() const { return pages_.size(); }

 private:
  StagingPages pages_;
  uint32_t length_ = 0;
};

}  // namespace vexa::fs
