/*
 * Packs written bytes into checksummed blocks and carries them to a chunk's server in one request.
 * WriteBlocks::Add builds the blocks, compressed where that works, together with a list of the
 * memory pieces that hold their wire bytes. WriteChunkOp describes them once in Prepare, and
 * PrepareTry then chooses for each server between shared memory, RDMA and an ordinary payload,
 * encrypted if need be. Inspect judges a try and Finish takes over the file's attributes. Pages
 * that a server may still read after a failed try are handed to a shared holder instead of being
 * reused.
 */
#include "fs/client/fileclient/cc/data/writerpc.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/idleflusher.h"
#include "fs/client/fileclient/cc/data/rdma_transfer.h"
#include "fs/common/compressor.h"
#include "fs/common/security.h"
#include "fs/common/stats.h"
#include "fs/common/tracepoint.h"
#include "fs/common/xorcrc32.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/rpc/rpcbinding.h"

namespace vexa::fs {

// ---- The caller's pieces

iovec IovReader::Next(size_t max) {
  // Skips used-up and empty pieces. Nothing marks the end of the array, so callers may ask only
  // while bytes are left.
  while (offset_ == iov_->iov_len) {
    ++iov_;
    offset_ = 0;
  }
  const iovec next = {static_cast<uint8_t*>(iov_->iov_base) + offset_,
                      std::min(max, iov_->iov_len - offset_)};
  offset_ += next.iov_len;
  return next;
}

void IovReader::Copy(uint8_t* to, size_t length) {
  while (length > 0) {
    const iovec part = Next(length);
    memcpy(to, part.iov_base, part.iov_len);
    to += part.iov_len;
    length -= part.iov_len;
  }
}

// ---- Blocks

void WriteBlocks::Start(uint8_t compressorType, uint64_t offset, bool staysPlain) {
  Clear();
  staysPlain_ = staysPlain;
  compressorType_ = compressorType;
  offset_ = offset;
}

void WriteBlocks::Clear() {
  // After a failed call a server may still access these pages. They go to the shared holder, which
  // outlives this object's use of them, so that new data can't land in them.
  if (lent_) lent_->pages = std::move(pages_);
  lent_.reset();
  pages_.Free();
  wireLen_ = fileBytes_ = used_ = 0;
  blocks_.clear();
  pieces_.clear();
}

// Works cluster by cluster, because compression succeeds or fails for a cluster's part as a whole.
void WriteBlocks::Add(IovReader* data, uint32_t length, bool compress, bool byReference) {
  while (length > 0) {
    const auto inCluster = static_cast<uint32_t>(end() % kClusterSize);
    const uint32_t part = std::min(length, kClusterSize - inCluster);
    // The first cluster of a chunk is never compressed.
    const bool tryToCompress = compress && end() >= kClusterSize && part >= kPageSize;
    if (tryToCompress && AddCompressed(*data, part)) {
      // AddCompressed read from a copy of the reader, so the caller's has to catch up here. After
      // a failure it still stands at the old place, and AddPlain reads the same bytes again.
      for (uint32_t left = part; left > 0;) left -= static_cast<uint32_t>(data->Next(left).iov_len);
    } else {
      AddPlain(data, part, tryToCompress || staysPlain_, byReference);
    }
    length -= part;
  }
}

// All or nothing: if one block can't be compressed, everything added by this call is taken back.
// The state is saved first, including the last block and the length of the last piece, since both
// may grow without a new entry.
bool WriteBlocks::AddCompressed(IovReader data, uint32_t length) {
  const uint32_t wireLen = wireLen_, fileBytes = fileBytes_, used = used_;
  const size_t numBlocks = blocks_.size(), numPieces = pieces_.size();
  const size_t lastPiece = pieces_.empty() ? 0 : pieces_.back().iov_len;
  const Block lastBlock = blocks_.empty() ? Block() : blocks_.back();  // this may complete it
  while (length > 0) {
    const uint32_t part = std::min(length, kPageSize - OffsetInPage(end()));
    // Bytes short of a full block stay plain. With 8 KiB pages, 16384 bytes from offset 4096 of a
    // page become 4096 plain, one compressed block, and 4096 plain.
    if (part < kPageSize) {
      AddPlain(&data, part, false, false);
      length -= part;
      continue;
    }
    uint8_t copy[kPageSize];
    iovec in = data.Next(kPageSize);
    // The compressor takes its input in one piece, so a page spread over several of the caller's
    // pieces is joined first.
    if (in.iov_len < kPageSize) {
      memcpy(copy, in.iov_base, in.iov_len);
      data.Copy(copy + in.iov_len, kPageSize - in.iov_len);
      in.iov_base = copy;
    }
    // The rest of the current page, and the next page.
    const uint32_t inPage = used_ % kPageSize;
    // Room comes first in the list and so runs first; it makes sure that the next page exists
    // before its address is read. With `used_` at 13192, the output may take the 3192 bytes left
    // in this page and 8192 in the next.
    const iovec room[2] = {{Room(2 * kPageSize - inPage), kPageSize - inPage},
                           {pages_.iov()[used_ / kPageSize + 1].iov_base, kPageSize}};
    uint16_t packed = 0;
    uint32_t crc = 0;
    if (Compressor::Compress(compressorType_, static_cast<const uint8_t*>(in.iov_base), kPageSize,
                             room, 2, &packed, &crc) != 0) {
      wireLen_ = wireLen;
      fileBytes_ = fileBytes;
      used_ = used;
      blocks_.resize(numBlocks);
      if (numBlocks > 0) blocks_.back() = lastBlock;
      pieces_.resize(numPieces);
      if (numPieces > 0) pieces_.back().iov_len = lastPiece;
      return false;
    }
    blocks_.push_back({.length = packed, .crc = crc, .compressed = true});
    const size_t first = std::min<size_t>(packed, room[0].iov_len);
    // A block of 4000 bytes in that place gives pieces of 3192 and 808, which AddPiece joins if
    // the pages happen to be adjacent.
    AddPiece(room[0].iov_base, first);
    if (first < packed) AddPiece(room[1].iov_base, packed - first);
    used_ += packed;
    wireLen_ += packed;
    fileBytes_ += kPageSize;
    length -= kPageSize;
  }
  return true;
}

void WriteBlocks::AddPlain(IovReader* data, uint32_t length, bool compressFailed,
                           bool byReference) {
  while (length > 0) {
    const uint32_t start = OffsetInPage(end());
    const uint32_t part = std::min(length, kPageSize - start);
    // An end inside a page means that the last block is incomplete and takes these bytes. Without
    // any block, the data itself begins inside a page and needs a new one.
    const bool completesLast = start != 0 && !blocks_.empty();
    if (!completesLast) blocks_.push_back({.compressFailed = compressFailed});
    Block& block = blocks_.back();
    if (byReference) {
      for (uint32_t done = 0; done < part;) {
        const iovec piece = data->Next(part - done);
        // Checksums of parts are combined by XOR, which works because each is computed for the
        // part's position in the page.
        block.crc ^= XorCrc32::Compute(piece.iov_base, piece.iov_len, start + done);
        AddPiece(piece.iov_base, piece.iov_len);
        done += static_cast<uint32_t>(piece.iov_len);
      }
    } else {
      uint8_t* to;
      if (completesLast) {
        // A copied block has a page to itself, so its next bytes go right behind the last ones.
        to = static_cast<uint8_t*>(pieces_.back().iov_base) + pieces_.back().iov_len;
      } else {
        // Each block gets a page, so that the rest of the block can follow.
        used_ = (used_ + kPageSize - 1) / kPageSize * kPageSize;
        // Bytes keep their offset in the page: data from 4096 is copied to the middle of it.
        // `used_` moves on by the full page all the same, which keeps the room behind them free.
        to = Room(kPageSize) + start;
        used_ += kPageSize;
      }
      data->Copy(to, part);
      block.crc ^= XorCrc32::Compute(to, part, start);
      AddPiece(to, part);
    }
    block.length += part;
    wireLen_ += part;
    fileBytes_ += part;
    length -= part;
  }
}

// Joins neighbours, so that full plain pages in adjacent memory travel as one piece.
void WriteBlocks::AddPiece(void* start, size_t length) {
  if (!pieces_.empty()) {
    iovec& last = pieces_.back();
    if (static_cast<uint8_t*>(last.iov_base) + last.iov_len == start) {
      last.iov_len += length;
      return;
    }
  }
  pieces_.push_back({start, length});
}

// Only provides the room; the caller moves `used_` on. The pointer is good up to the end of its
// page, as the next page may lie elsewhere.
uint8_t* WriteBlocks::Room(uint32_t length) {
  const int needed = static_cast<int>((used_ + length + kPageSize - 1) / kPageSize);
  // Doubles the number of pages, up to what plain data can fill.
  constexpr int kUsual = kMaxWireLen / kPageSize;
  const int size = pages_.size();
  // From the usual size on, the second value is 0 or less, so that only the pages really needed
  // are added.
  if (needed > size) pages_.More(std::max(needed - size, std::min(size, kUsual - size)));
  return static_cast<uint8_t*>(pages_.iov()[used_ / kPageSize].iov_base) + used_ % kPageSize;
}

void WriteBlocks::Describe(WriteFileRequest* request) const {
  request->set_offset(offset_);
  // The count is in bytes of the file, while the lengths of the blocks below are those on the
  // wire; the two differ for compressed blocks.
  request->set_count(fileBytes_);
  request->set_compressortype(compressorType_);
  request->mutable_blockinfo()->Reserve(static_cast<int>(blocks_.size()));
  for (const Block& block : blocks_) {
    WriteRequestBlockInfo* const info = request->add_blockinfo();
    info->set_length(block.length);
    info->set_crc(block.crc);
    info->set_iscompressed(block.compressed);
    if (block.compressFailed) info->set_compressfailed(true);
  }
}

std::vector<uint8_t> WriteBlocks::Unpack() const {
  std::vector<uint8_t> bytes(fileBytes_);
  uint8_t* to = bytes.data();
  IovReader data(pieces_.data());
  for (const Block& block : blocks_) {
    if (block.compressed) {
      uint8_t packed[kPageSize];
      // A compressed block may be spread over two pieces, so it is joined before it is
      // decompressed.
      data.Copy(packed, block.length);
      const iovec from = {packed, block.length};
      Compressor::Decompress(compressorType_, &from, 1, to, kPageSize);
      to += kPageSize;
    } else {
      data.Copy(to, block.length);
      to += block.length;
    }
  }
  return bytes;
}

bool WriteBlocks::IsCompressed() const {
  return std::any_of(blocks_.begin(), blocks_.end(), [](const Block& b) { return b.compressed; });
}

bool WriteBlocks::IsLzf() const {
  return CompressionType::Equal(compressorType_, CompressionType::LZF);
}

// The second condition is there because a request has only 32 bits for a place in the segment.
bool WriteBlocks::IsShared() const {
  return std::all_of(pieces_.begin(), pieces_.end(), [](const iovec& piece) {
    return shmem.Contains(piece.iov_base, piece.iov_len) &&
           shmem.GetShmOff(piece.iov_base) + piece.iov_len <= UINT32_MAX;
  });
}

void WriteBlocks::CopyToSegment() {
  StagingPages pages;
  // Without shared pages everything stays as it was, and DescribeShared then reports that the data
  // can't be offered.
  if (!pages.AllocShm(PagesIn(0, wireLen_))) return;
  const std::vector<iovec> former = std::exchange(pieces_, {});
  IovReader data(former.data());
  uint32_t left = wireLen_;
  for (int i = 0; i < pages.size(); ++i) {
    // 20000 bytes fill pages with 8192, 8192 and 3616. Block limits no longer matter for the
    // layout, since lengths and checksums don't depend on where the bytes lie.
    const uint32_t part = std::min(left, kPageSize);
    data.Copy(static_cast<uint8_t*>(pages.iov()[i].iov_base), part);
    AddPiece(pages.iov()[i].iov_base, part);
    left -= part;
  }
  // The old pages must last until here, because `former` points into them.
  pages_ = std::move(pages);
}

// Callers allow copying for buffered data only. Other data is offered if it lies in the segment
// already, and otherwise sent in the ordinary way.
bool WriteBlocks::DescribeShared(WriteFileRequest* request, bool mayCopy) {
  if (mayCopy && !IsShared()) CopyToSegment();
  if (!IsShared()) return false;
  IovReader data(pieces_.data());
  for (WriteRequestBlockInfo& info : *request->mutable_blockinfo()) {
    info.clear_shmiov();
    // A block gets several entries if it is spread over several pieces.
    for (uint32_t left = info.length(); left > 0;) {
      const iovec part = data.Next(left);
      ShmIovec* const place = info.add_shmiov();
      place->set_base(static_cast<uint32_t>(shmem.GetShmOff(part.iov_base)));
      place->set_len(static_cast<uint32_t>(part.iov_len));
      left -= static_cast<uint32_t>(part.iov_len);
    }
  }
  return true;
}

bool WriteBlocks::VerifyCRCWriteReq(const Inode& file, const Fid& chunk) const {
  IovReader data(pieces_.data());
  // Only the first block can begin inside a page. Its checksum was computed for that offset, so it
  // has to be checked with the same one.
  uint32_t start = OffsetInPage(offset_);
  bool intact = true;
  for (size_t i = 0; i < blocks_.size(); ++i, start = 0) {
    uint32_t crc = 0;
    for (uint32_t done = 0; done < blocks_[i].length;) {
      const iovec part = data.Next(blocks_[i].length - done);
      crc ^= XorCrc32::Compute(part.iov_base, part.iov_len, start + done);
      done += static_cast<uint32_t>(part.iov_len);
    }
    // Goes on after a mismatch, so that each damaged block is traced.
    if (crc == blocks_[i].crc) continue;
    intact = false;
    TRACE(
        Client, ERROR,
        "Write : CRC mismatch in req for file %s, fid %u.%u.%u offset %lu count %u for block %zu, "
        "expected %u computed %u",
        file.name()->c_str(), chunk.cid, chunk.cinum, chunk.uniq, offset_, fileBytes_, i,
        blocks_[i].crc, crc);
  }
  return intact;
}

// ---- The request

int WriteChunkOp::Prepare(VexClient& client) {
  route = {.procId = FileWriteMCProc,
           .oldProcId = FileWriteProc,
           .fid = fid,
           .isUpdate = true,
           .forceSoftMount = client.closeInProgress(),  // nobody could end the wait
           .hasOnlyCopy = isBuffered,
           .name = "Write",
           .file = inode};
  auto& request = Messages<WriteFileRequest, WriteFileResponse>();
  fid.CopyTo(request.mutable_fid());
  blocks->Describe(&request);
  mayUseRdma_ = true;
  // Finish updates the file from them.
  request.set_needrespattrs(true);
  request.set_checkpermsforowner(!client.isFuseClient);
  *request.mutable_creds() = *creds;
  return 0;
}

// The key stays in the request along with the bytes it belongs to, so a later encrypted try needs
// no new one.
int WriteChunkOp::Encrypt(WriteFileRequest* request) {
  const int size = Security::GetEncryptedSize(static_cast<int>(blocks->wireLen()));
  // Later tries send the same bytes.
  if (encrypted_.size() == 0) {
    const int numPages = PagesIn(0, static_cast<uint32_t>(size));
    // Shared pages are of use only for RDMA. If there are none, heap pages do, and OfferByRdma
    // then declines them.
    if (!rdma_ || !encrypted_.AllocShm(numPages)) encrypted_.AllocHeap(numPages);
    Security::GenerateRandomKey(request->mutable_datakey());
    int length = 0;
    const auto& pieces = blocks->pieces();
    const int err =
        Security::Encrypt(&request->datakey(), pieces.data(), static_cast<int>(pieces.size()),
                          encrypted_.iov(), encrypted_.size(), &length);
    if (err) {
      TRACE(Client, ERROR, "Encryption failed with return code %d for fid %u.%u.%u", err, fid.cid,
            fid.cinum, fid.uniq);
      return EIO;
    }
    // The last page is rarely full. A size of 16385 leaves 1 byte in it, and 16384 leaves 8192,
    // where a plain remainder would give 0.
    encrypted_.iov()[encrypted_.size() - 1].iov_len =
        static_cast<uint32_t>(size - 1) % kPageSize + 1;
    request->set_encryptedlength(static_cast<uint32_t>(length));
  }
  return 0;
}

bool WriteChunkOp::OfferByRdma(RpcBinding* binding, WriteFileRequest* request) {
  if (encrypted_.size() == 0) {
    if (!blocks->DescribeShared(request, isBuffered)) return false;
  } else {
    if (!encrypted_.fromShm()) return false;
    // All pages are checked before the first is entered, so a refusal leaves no partial list in
    // the request.
    for (int i = 0; i < encrypted_.size(); ++i) {
      if (shmem.GetShmOff(encrypted_.iov()[i].iov_base) + kPageSize > UINT32_MAX) return false;
    }
    for (int i = 0; i < encrypted_.size(); ++i) {
      const iovec& page = encrypted_.iov()[i];
      // Encrypted bytes no longer follow the limits of the blocks, so the first block's entry
      // lists all the pages.
      ShmIovec* const place = request->mutable_blockinfo(0)->add_shmiov();
      place->set_base(static_cast<uint32_t>(shmem.GetShmOff(page.iov_base)));
      place->set_len(static_cast<uint32_t>(page.iov_len));
    }
  }
  request->set_rdmabaseaddr(reinterpret_cast<uint64_t>(shmem.base()));
  ++clientStats.load()->brennRdmaWriteReq;
  return true;
}

// Runs again for each try, perhaps with another server, so it first removes what an earlier try
// put into the request. The way is then chosen in this order: shared memory, RDMA, payload.
int WriteChunkOp::PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) {
  // The old procedure takes only LZF. VexClntWriteBuffer::FlushWrite answers this error by
  // converting the data and sending it again.
  if (payload->procId == FileWriteProc && !blocks->IsLzf()) return ENOSYS;
  auto& request = Request<WriteFileRequest>();
  RpcBinding& binding = *server.binding;
  request.clear_rdmabaseaddr();
  for (WriteRequestBlockInfo& info : *request.mutable_blockinfo()) info.clear_shmiov();
  const bool isNear = binding.peerLocal() && !(binding.flags_ & kRpcExternal);
  const bool isLocal =
      isNear && g_clientSettings.configuredLocalIO && blocks->DescribeShared(&request, isBuffered);
  request.set_isremote(!isLocal);
  payload->localTransfer = isLocal;
  rdma_ = !isLocal && mayUseRdma_ && IsRdmaReady(client, &binding) ? &binding : nullptr;
  // Only the first try of an operation may use RDMA; if that fails, the next one sends an ordinary
  // payload.
  mayUseRdma_ = false;
  if (isLocal || rdma_) {
    // Shared with the call, which may outlast this try, and kept from one try to the next.
    if (!lent_) lent_ = std::make_shared<StagingPages::Lent>();
    payload->lent = lent_;
  }
  const bool sealed = !isLocal && client.securityEnabled() && inode->NeedsWireEncryption();
  payload->encryptMessages = sealed;  // the request has the key
  if (sealed) {
    request.clear_shmsegid();
    if (const int err = Encrypt(&request)) return err;
    // If the pages can't be offered, the same encrypted bytes still go out as the payload set
    // below.
    if (rdma_ && !OfferByRdma(rdma_, &request)) rdma_ = nullptr;
    payload->hasRdmaPayload = rdma_ != nullptr;
    payload->out = encrypted_.iov();
    payload->numOut = encrypted_.size();
    return 0;
  }
  // An earlier try may have gone to a server that needed encrypted data.
  encrypted_.Free();
  // With `encrypted_` empty, OfferByRdma describes the blocks themselves.
  request.clear_datakey();
  request.clear_encryptedlength();
  if (isLocal) {
    // No payload is set: the server finds the bytes through the segment's id and the places that
    // DescribeShared entered.
    request.set_shmsegid(shmem.GetShmid());
    return 0;
  }
  request.clear_shmsegid();
  if (rdma_ && !OfferByRdma(rdma_, &request)) rdma_ = nullptr;
  payload->hasRdmaPayload = rdma_ != nullptr;
  payload->out = blocks->pieces().data();
  payload->numOut = static_cast<int>(blocks->pieces().size());
  return 0;
}

FileServerOp::Next WriteChunkOp::Inspect(VexClient& client, const ServerReply& outcome, int* err) {
  if (outcome.rpcError) {
    // ENOSYS comes from the server, which then leaves the pages alone.
    if (lent_ && outcome.rpcError != ENOSYS) blocks->LeavePagesTo(lent_);
    if (rdma_) {
      encrypted_.FreeLater();
      RdmaTryFailed(rdma_, outcome.rpcError);
    }
    return Next::kJudge;
  }
  // The server found a wrong checksum. Was the data damaged on its way, or before?
  if (outcome.status == ErrServerRetry && !blocks->VerifyCRCWriteReq(*inode, fid)) {
    *err = EIO;
    return Next::kDone;
  }
  if (outcome.status == EBADE) {
    TRACE(Client, ERROR, "write failed for file %s, because the crc is invalid on the data pages",
          inode->name()->c_str());
    *err = EIO;
    return Next::kDone;
  }
  // `mayUseRdma_` is off by now, so the repeated try goes without RDMA.
  return rdma_ && MayBeOfRdma(outcome.status) ? Next::kAgain : Next::kJudge;
}

int WriteChunkOp::Finish(VexClient& client, int err) {
  // Released after failures, too, and before the early return.
  lent_.reset();
  encrypted_.Free();
  if (err) return err;
  clientStats.load()->brennWriteSize += blocks->fileBytes();
  // Still describes the last try, so data that went through only after RDMA had failed isn't
  // counted as RDMA.
  if (rdma_) {
    ++clientStats.load()->brennRdmaWriteResp;
    clientStats.load()->brennRdmaWriteSize += blocks->fileBytes();
  }
  auto& reply = Reply<WriteFileResponse>();
  if (reply.has_postopattr()) {
    // Replies may come in any order, and don't count the data that is still here.
    AttrMsg& attr = *reply.mutable_postopattr();
    // The times take a path of their own and are then removed along with type and size, so that
    // SetAttrsFromMsg can't overwrite the file's values with those of this reply.
    inode->UpdateTimesFromMsg(attr);
    attr.clear_mtime();
    attr.clear_atime();
    attr.clear_type();
    attr.clear_size();
    inode->SetAttrsFromMsg(attr, beganNs());
  }
  const VexClntFileAttr attr = inode->fattr();
  const bool inPrimaryFid = attr.dataInPrimaryFid && offsetInPrimary < kFirstPiece;
  // The gateway keeps the times of its objects elsewhere.
  if (!inPrimaryFid && !reply.islastfilelet() && attr.chunkSize != 0 && !g_isZelk) {
    // Not done here: the idle flusher sets the time later, on behalf of the user who wrote. Data
    // in the first piece of the primary fid doesn't need it.
    client.idleFlusher().EnqueueInodeDeferredOp(inode, SETMTIME, user);
  }
  return 0;
}

}  // namespace vexa::fs
