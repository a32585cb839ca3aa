// Encrypts rows for sending.
#pragma once

#include <cstdint>

#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

class Key;

// The payload of one request. It is encrypted in the first try that needs it; later tries send the
// same bytes.
class SealedPayload {
 public:
  static bool IsNeeded(VexClient& client, const Inode& table);

  // Also creates the key, which the request must contain. 0 or an errno, and then nothing may be
  // sent.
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
