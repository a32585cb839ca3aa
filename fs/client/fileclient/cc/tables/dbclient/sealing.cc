/*
 * Gathers a request's rows into one encrypted buffer, under a key made for it. `length_` is set
 * last, so after a failure the payload still counts as unsealed.
 */
#include "fs/client/fileclient/cc/tables/dbclient/sealing.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/common/security.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {

bool SealedPayload::IsNeeded(VexClient& client, const Inode& table) {
  return client.securityEnabled() && table.NeedsWireEncryption();
}

int SealedPayload::Seal(const iovec* iov, int count, Key* key) {
  size_t plain = 0;
  for (int i = 0; i < count; ++i) plain += iov[i].iov_len;
  if (plain == 0) return 0;
  if (plain > Security::kMaxSealed) return E2BIG;
  const auto size = static_cast<uint32_t>(Security::GetEncryptedSize(static_cast<int>(plain)));
  pages_.AllocHeap(PagesIn(0, size));
  Security::GenerateRandomKey(key);
  int length = 0;
  if (const int err = Security::Encrypt(key, iov, count, pages_.iov(), pages_.size(), &length)) {
    TRACE(Client, ERROR, "Encryption of %zu bytes of rows failed with return code %d", plain, err);
    return EIO;
  }
  // Cuts the last page down to the bytes in use. With pages of 4096 bytes, a size of 5000 leaves
  // 904; subtracting 1 first lets 8192 give 4096, not 0.
  pages_.iov()[pages_.size() - 1].iov_len = OffsetInPage(size - 1) + 1;
  length_ = static_cast<uint32_t>(length);
  return 0;
}

}  // namespace vexa::fs
