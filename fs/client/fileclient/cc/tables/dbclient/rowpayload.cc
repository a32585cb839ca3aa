/*
 * Takes in the rows behind a reply and decrypts them if needed. Expect lets plain rows land
 * straight in the arena, but encrypted ones in a temporary heap buffer, which Open decrypts into
 * the arena and frees.
 */
#include "fs/client/fileclient/cc/tables/dbclient/rowpayload.h"

#include <cerrno>

#include "fs/common/arena.h"
#include "fs/common/security.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

int RowPayload::Expect(uint64_t told, bool isSealed, int length, int* numIov, iovec** iov) {
  rows_ = {};
  sealed_.reset();
  const int plain = isSealed ? Security::GetDecryptedSize(length) : length;
  // The sign is tested before the cast, which would turn -1 into a huge length. If the reply told
  // 100, 100 plain bytes pass and 99 give EPROTO.
  refusal_ = plain >= 0 && told == static_cast<uint64_t>(plain) ? 0 : EPROTO;
  if (refusal_ || plain == 0) return refusal_;
  const auto size = static_cast<size_t>(plain);
  rows_ = {arena_->Allocate(size), size};
  received_ = rows_;
  if (isSealed) {
    const auto sealedSize = static_cast<size_t>(length);
    sealed_ = std::make_unique_for_overwrite<uint8_t[]>(sealedSize);
    received_ = {sealed_.get(), sealedSize};
  }
  *iov = &received_;
  *numIov = 1;
  return 0;
}

int RowPayload::Open(const Key* key, const char* request, const Fid& fid) {
  if (!sealed_) return 0;
  const int length = static_cast<int>(rows_.iov_len);
  int opened = 0;
  const int err = Security::Decrypt(key, sealed_.get(), static_cast<int>(received_.iov_len),
                                    static_cast<uint8_t*>(rows_.iov_base), length, &opened);
  sealed_.reset();
  // Fewer bytes than Expect computed are damage too: the end of rows_ would be uninitialized.
  if (err == 0 && opened == length) return 0;
  TRACE(Client, ERROR,
        "%s: Decryption failed with error %d; iovec length %zu, buffer length %d, returned length "
        "%d for fid %u.%u.%u",
        request, err, received_.iov_len, length, opened, fid.cid, fid.cinum, fid.uniq);
  rows_ = {};
  return EIO;
}

}  // namespace vexa::fs
