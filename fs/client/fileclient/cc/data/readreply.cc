/*
 * Turns the answer to a read into bytes in the reader's buffers, in two steps that share one
 * ReceivePlan. PlanReceive checks the answer's sizes against the request, then notes where the
 * payload has to be received and where each block will lie afterwards. Once the bytes are there,
 * TakeReadData decrypts them, compares checksums, and unpacks, copies or exchanges pages. It
 * relies on the sizes checked before, so both calls need the same reply and buffers, in this
 * order.
 */
#include "fs/client/fileclient/cc/data/readreply.h"

#include <cerrno>
#include <cstring>

#include "fs/common/compressor.h"
#include "fs/common/security.h"
#include "fs/common/tracepoint.h"
#include "fs/common/xorcrc32.h"
#include "fs/proto/fileserver.pb.h"

namespace vexa::fs {
namespace {

// The sums of the blocks, once they are known to fit the request.
struct BlockSums {
  uint64_t sent = 0;  // bytes as sent
  int compressed = 0;
};

bool CheckBlocks(const ReadFileResponse& reply, const ReadBuffers& buffers, BlockSums* sums) {
  const int n = reply.blockinfo_size();
  if (reply.count() > buffers.length || n > buffers.numIov) return false;
  uint64_t bytes = 0;  // in the file
  for (int i = 0; i < n; ++i) {
    const ReadResponseBlockInfo& block = reply.blockinfo(i);
    const uint32_t wanted = buffers.LengthIn(i);
    if (block.iscompressed()) {
      // A compressed block gets a single page to lie in, so a longer one would overrun it.
      if (block.length() == 0 || block.length() > kPageSize) return false;
      ++sums->compressed;
      bytes += wanted;
    } else {
      // Only the last block can be short, at the end of the file.
      if (block.length() > wanted || (block.length() < wanted && i < n - 1)) return false;
      bytes += block.length();
    }
    sums->sent += block.length();
  }
  // Data without blocks has no checksums.
  if (n == 0) sums->sent = bytes = reply.count();
  // A compressed block counted with all that is wanted of its page, as its stored length doesn't
  // tell how much it yields. So this is only an upper bound for the count.
  return reply.count() <= bytes;
}

// The server has put the blocks into the pages that it was offered.
int PlanLocal(const ReadFileResponse& reply, const ReadBuffers& buffers, ReceivePlan* plan) {
  const int n = reply.blockinfo_size();
  // Block i is looked up in offered page i, so there can't be more blocks than pages.
  if (n > plan->offered.size() || (n == 0 && reply.count() > 0)) return EPROTO;
  for (int i = 0; i < n; ++i) {
    const ReadResponseBlockInfo& block = reply.blockinfo(i);
    auto* const page = static_cast<uint8_t*>(plan->offered.iov()[i].iov_base);
    // Plain blocks lie at their proper place in the page.
    plan->blocks.push_back(
        {block.iscompressed() ? page : page + buffers.StartIn(i), block.length()});
  }
  return 0;
}

// The server has filled the offered pages with the data that it would have sent. The first of them
// ends where the file's first page does.
int PlanRdma(const ReadFileResponse& reply, const ReadBuffers& buffers, const BlockSums& sums,
             ReceivePlan* plan) {
  const int numPages = plan->offered.size();
  iovec* const pages = plan->offered.iov();
  if (numPages <= buffers.numIov || !reply.isremote()) return EPROTO;
  if (reply.has_datakey()) {
    const uint32_t sealed = reply.encryptedlength();
    if (sealed > static_cast<uint32_t>(numPages) * kPageSize ||
        Security::GetDecryptedSize(static_cast<int>(sealed)) != static_cast<int64_t>(sums.sent)) {
      return EPROTO;
    }
    for (int i = 0; i < numPages; ++i) {
      const uint32_t before = static_cast<uint32_t>(i) * kPageSize;
      // Cuts the sealed bytes into pages: 10000 bytes in three pages give 8192, 1808 and 0. The
      // inner minimum keeps the unsigned difference from wrapping on pages past the end.
      pages[i].iov_len = std::min(kPageSize, sealed - std::min(sealed, before));
    }
    plan->sealed = std::move(plan->offered);
    return 0;
  }
  // Compressed blocks follow each other without gaps; blocks that cross a page are put together.
  int page = 0;
  uint32_t at = 0;
  if (reply.count() > 0 && reply.blockinfo_size() == 0) return EPROTO;
  if (sums.compressed > 0) plan->packed.AllocHeap(reply.blockinfo_size());
  const iovec* whole = plan->packed.iov();
  for (const ReadResponseBlockInfo& block : reply.blockinfo()) {
    uint8_t* to = nullptr;
    for (uint32_t done = 0; done < block.length();) {
      // If the read starts 1000 bytes into its page, the first offered page holds only 7192 bytes,
      // counted from its iov_base; the later ones hold 8192.
      const uint32_t room = kPageSize - (page == 0 ? buffers.StartIn(0) : 0) - at;
      if (room == 0) {
        ++page;
        at = 0;
        continue;
      }
      // Must come before the access below, as the step to the next page may have passed the last
      // one.
      if (page == numPages) return EPROTO;
      uint8_t* const from = static_cast<uint8_t*>(pages[page].iov_base) + at;
      const uint32_t part = std::min(room, block.length() - done);
      // A block that lies within one page is used in place. Otherwise its parts are gathered in a
      // heap page: of two blocks of 5000 bytes from the start of a page, the second has 3192 bytes
      // there and 1808 in the next.
      if (part == block.length()) {
        to = from;
      } else {
        if (!to) to = static_cast<uint8_t*>(whole++->iov_base);
        memcpy(to + done, from, part);
      }
      done += part;
      at += part;
    }
    plan->blocks.push_back({to, block.length()});
  }
  return 0;
}

// Compressed blocks are received into pages, the others at their final place.
void PlanBlocks(const ReadFileResponse& reply, const ReadBuffers& buffers, int numCompressed,
                ReceivePlan* plan) {
  plan->packed.AllocHeap(numCompressed);
  const iovec* page = plan->packed.iov();
  for (int i = 0; i < reply.blockinfo_size(); ++i) {
    const ReadResponseBlockInfo& block = reply.blockinfo(i);
    void* const to = block.iscompressed() ? page++->iov_base : buffers.iov[i].iov_base;
    plan->blocks.push_back({to, block.length()});
  }
}

}  // namespace

// Returns 0 or EPROTO. With numIov left at 0 there is nothing to receive: after an error status,
// and when the data is already in the offered pages. In these cases a payload beside the data is
// refused.
int PlanReceive(const ReadFileResponse& reply, const ReadBuffers& buffers, int payloadLength,
                bool hasRdmaPayload, ReceivePlan* plan) {
  plan->numIov = 0;
  plan->blocks.clear();
  if (reply.status() != 0) return 0;
  BlockSums sums;
  if (!CheckBlocks(reply, buffers, &sums)) return EPROTO;
  const auto payload = static_cast<uint32_t>(payloadLength);
  if (hasRdmaPayload) {
    if (payload != 0) return EPROTO;
    // Decryption needs a place for each block. Without compressed ones the list stays empty, and
    // TakeReadData decrypts straight into the reader's buffers.
    if (reply.has_datakey() && sums.compressed > 0) {
      PlanBlocks(reply, buffers, sums.compressed, plan);
    }
    return PlanRdma(reply, buffers, sums, plan);
  }
  if (plan->offered.size() > 0 && !reply.isremote()) {
    return payload == 0 ? PlanLocal(reply, buffers, plan) : EPROTO;
  }
  if (sums.compressed > 0) PlanBlocks(reply, buffers, sums.compressed, plan);
  if (reply.has_datakey() && payload > 0) {
    if (reply.encryptedlength() != payload ||
        Security::GetDecryptedSize(payloadLength) != static_cast<int64_t>(sums.sent)) {
      return EPROTO;
    }
    plan->sealed.AllocHeap(PagesIn(0, payload));
    plan->iov = plan->sealed.iov();
    plan->numIov = plan->sealed.size();
    // For 10000 bytes the second page takes 1808. Subtracting one first makes a payload of 16384
    // end with a full page instead of an empty one.
    plan->iov[plan->numIov - 1].iov_len = (payload - 1) % kPageSize + 1;
    return 0;
  }
  if (sums.sent != payload) return EPROTO;
  // No list was made, so nothing is compressed and the payload can go directly to its final place.
  if (plan->blocks.empty()) {
    plan->iov = const_cast<iovec*>(buffers.iov);
    plan->numIov = buffers.numIov;
  } else {
    plan->iov = plan->blocks.data();
    plan->numIov = static_cast<int>(plan->blocks.size());
  }
  return 0;
}

// The block must unpack to exactly the bytes from the start of the page to the end of the wanted
// part. With start 1000 and 500 wanted that is 1500 bytes, of which the last 500 are copied. From
// the start of a page no detour is needed.
int UnpackBlock(uint32_t type, const iovec& from, uint32_t start, uint32_t wanted, uint8_t* to) {
  const int end = static_cast<int>(start + wanted);
  if (start == 0) {
    return Compressor::Decompress(type, &from, 1, to, end) == end ? 0 : ErrServerRetry;
  }
  uint8_t plain[kPageSize];
  if (Compressor::Decompress(type, &from, 1, plain, end) != end) return ErrServerRetry;
  memcpy(to, plain + start, wanted);
  return 0;
}

// Works block by block, so when it fails at a later block, the earlier ones have already been
// written or exchanged.
int TakeReadData(const ReadFileResponse& reply, const ReadBuffers& buffers, bool skipCRCCheck,
                 ReceivePlan* plan) {
  const iovec* const blocks = plan->blocks.empty() ? buffers.iov : plan->blocks.data();
  if (plan->sealed.size() > 0) {
    const int numOut =
        plan->blocks.empty() ? buffers.numIov : static_cast<int>(plan->blocks.size());
    int length = 0;
    // Has to precede the checksums, which cover the blocks as they were before sealing.
    const int err = Security::Decrypt(&reply.datakey(), plan->sealed.iov(), plan->sealed.size(),
                                      blocks, numOut, &length);
    plan->sealed.Free();
    if (err) {
      plan->damage = {.what = "Decrypt failed"};
      return EIO;
    }
  }
  iovec* const offered = plan->offered.iov();
  const bool keepsPages = plan->offered.size() > 0 && buffers.pages && shmem.HasPlenty();
  for (int i = 0; i < reply.blockinfo_size(); ++i) {
    const ReadResponseBlockInfo& block = reply.blockinfo(i);
    const iovec from = {blocks[i].iov_base, block.length()};
    const uint32_t start = buffers.StartIn(i);
    if (!skipCRCCheck) {
      // Taken over the stored bytes, so damage to a compressed block is found before it is
      // unpacked.
      const uint32_t crc = XorCrc32::Compute(from.iov_base, from.iov_len, start);
      if (crc != block.crc()) {
        plan->damage = {"CRC FAILURE", i, crc, block.crc()};
        return ErrServerRetry;
      }
    }
    auto* const to = static_cast<uint8_t*>(buffers.iov[i].iov_base);
    // The reader gets the compressed bytes themselves, provided that they fit its piece.
    if (block.iscompressed() && buffers.asStored) {
      if (from.iov_len > buffers.iov[i].iov_len) return EPROTO;
      memcpy(to, from.iov_base, from.iov_len);
    } else if (block.iscompressed()) {
      const uint32_t type =
          block.has_compressortype() ? block.compressortype() : uint32_t{CompressionType::LZF};
      if (const int err = UnpackBlock(type, from, start, buffers.LengthIn(i), to)) {
        plan->damage = {.what = "Decompress failed", .block = i};
        return err;
      }
    } else if (keepsPages && from.iov_base == static_cast<uint8_t*>(offered[i].iov_base) + start) {
      // Exchanges pages instead of copying. The cleared entry keeps the plan from releasing the
      // page that the reader now owns, and the reader's former page is released by its beginning,
      // which lies `start` bytes before the piece.
      offered[i].iov_base = nullptr;
      buffers.pages[i].iov_base = from.iov_base;
      FreeOnePage(to - start);
    } else if (from.iov_base != to) {
      memcpy(to, from.iov_base, from.iov_len);
    }
  }
  return 0;
}

}  // namespace vexa::fs
