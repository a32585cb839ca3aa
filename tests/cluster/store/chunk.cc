/*
 * Keeps the contents of files in memory as blocks that point into the buffers they arrived in, and
 * answers reads with pieces of those same buffers. Write checks a request and stores its blocks,
 * Put merges a partial write into a block, and Read sends blocks packed or through AddPlain.
 * Stored bytes are never changed in place: a change gives the block another buffer, so pieces
 * still being sent and chunks made by Copy keep the old content. ChunkTable leads from an id to
 * the chunk and its file.
 */
#include "tests/cluster/store/chunk.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/proto/fileserver.pb.h"
#include "tests/cluster/store/blocks.h"
#include "tests/cluster/store/buffers.h"

namespace vexa::cluster {
namespace {

constexpr int kBadSum = 119;
// Static storage, so pieces that point here can go without an owner.
constexpr char kZeros[kBlockSize] = {};

void AddPiece(const std::shared_ptr<const void>& owner, std::string_view bytes,
              std::vector<Piece>* data) {
  if (bytes.empty()) return;
  if (!data->empty()) {
    // Blocks that were written together are next to each other in memory: send them as one piece.
    Piece& last = data->back();
    if (last.owner == owner && last.bytes.data() + last.bytes.size() == bytes.data()) {
      last.bytes = {last.bytes.data(), last.bytes.size() + bytes.size()};
      return;
    }
  }
  data->push_back({owner, bytes});
}

}  // namespace

void Chunk::Read(uint64_t offset, uint32_t count, int maxType, fs::ReadFileResponse* response,
                 std::vector<Piece>* data) const {
  fs::ReadLock lock(mutex_);
  const uint64_t end = offset + count;
  // Only the first block can begin in its middle: a read of kBlockSize bytes from kBlockSize + 10
  // takes block 1 from 10 to its end, then the first 10 bytes of block 2.
  for (uint64_t at = offset; at < end; at = (at / kBlockSize + 1) * kBlockSize) {
    const size_t start = at % kBlockSize;
    const size_t stop = std::min<uint64_t>(kBlockSize, start + end - at);
    const size_t index = at / kBlockSize;
    const Block block = index < blocks_.size() ? blocks_[index] : Block();
    // A packed block is always sent whole. The checksum starts at the read's position in the block,
    // which gives the stored one only for multiples of 4.
    if (block.type != kPlain && static_cast<int>(block.type) <= maxType && start % 4 == 0) {
      fs::ReadResponseBlockInfo* const info = response->add_blockinfo();
      info->set_length(static_cast<uint32_t>(block.bytes.size()));
      info->set_crc(block.sum);
      info->set_iscompressed(true);
      info->set_compressortype(block.type);
      AddPiece(block.owner, block.bytes, data);
    } else if (block.type != kPlain) {
      const auto buffer = NewBuffer(kBlockSize);
      Expand(block, buffer.get());
      const std::string_view bytes(buffer.get(), kBlockSize);
      AddPlain({buffer, bytes, BlockSum(bytes, 0), kPlain}, start, stop, response, data);
    } else {
      AddPlain(block, start, stop, response, data);
    }
  }
}

void Chunk::AddPlain(const Block& block, size_t start, size_t end, fs::ReadFileResponse* response,
                     std::vector<Piece>* data) {
  // Splits the range into stored bytes and zeros: with 100 stored bytes, start 40 and end 200,
  // known is 100, which gives 60 stored bytes, 100 zeros and a length of 160.
  const size_t known = std::clamp(block.bytes.size(), start, end);
  const std::string_view bytes =
      known > start ? block.bytes.substr(start, known - start) : std::string_view();
  fs::ReadResponseBlockInfo* const info = response->add_blockinfo();
  info->set_length(static_cast<uint32_t>(end - start));
  // The stored sum fits only when all stored bytes are sent. Zeros after them count in the length
  // but aren't summed.
  info->set_crc(bytes.size() == block.bytes.size() ? block.sum : BlockSum(bytes, start));
  info->set_iscompressed(false);
  AddPiece(block.owner, bytes, data);
  AddPiece(nullptr, {kZeros, end - known}, data);
}

// The first pass checks every block without the lock and the second stores them, so a refused
// request leaves the chunk as it was.
int Chunk::Write(const fs::WriteFileRequest& request, const Piece& data) {
  uint64_t offset = request.offset();
  size_t at = 0;
  char unpacked[kBlockSize];
  for (const fs::WriteRequestBlockInfo& info : request.blockinfo()) {
    const size_t start = offset % kBlockSize;
    if (at + info.length() > data.bytes.size() || info.length() == 0) return EINVAL;
    const std::string_view bytes = data.bytes.substr(at, info.length());
    if (BlockSum(bytes, start) != info.crc()) return kBadSum;
    if (info.iscompressed() ? start != 0 : start + info.length() > kBlockSize) return EINVAL;
    // Unpacks only to see that it works, since Expand ignores the result of Unpack when the block
    // is read later.
    if (info.iscompressed() && !Unpack(request.compressortype(), bytes, unpacked)) return EIO;
    offset += info.iscompressed() ? kBlockSize : info.length();
    at += info.length();
  }
  const uint64_t end = request.offset() + request.count();
  const auto blocks = [](uint64_t bytes) { return (bytes + kBlockSize - 1) / kBlockSize; };
  // Compared in blocks, as a packed block counts as a whole one: for a count of kBlockSize + 100
  // from offset 0, two packed blocks end at 2 * kBlockSize, and both sides give 2.
  if (at != data.bytes.size() || blocks(offset) != blocks(end)) return EINVAL;

  fs::WriteLock lock(mutex_);
  offset = request.offset();
  at = 0;
  for (const fs::WriteRequestBlockInfo& info : request.blockinfo()) {
    Block piece = {data.owner, data.bytes.substr(at, info.length()), info.crc(), kPlain};
    const size_t index = offset / kBlockSize;
    if (blocks_.size() <= index) blocks_.resize(index + 1);
    if (info.iscompressed()) {
      piece.type = request.compressortype();
      blocks_[index] = piece;
    } else {
      Put(&blocks_[index], offset % kBlockSize, piece);
    }
    offset += info.iscompressed() ? kBlockSize : info.length();
    at += info.length();
  }
  return 0;
}

void Chunk::Expand(const Block& block, char* bytes) {
  if (block.type != kPlain) {
    Unpack(block.type, block.bytes, bytes);
    return;
  }
  std::copy(block.bytes.begin(), block.bytes.end(), bytes);
  memset(bytes + block.bytes.size(), 0, kBlockSize - block.bytes.size());
}

// Replaces a part of a block, or all of it.
void Chunk::Put(Block* block, size_t start, const Block& piece) {
  const size_t end = start + piece.bytes.size();
  // The piece covers everything stored, so it can be taken over without a copy.
  if (start == 0 && block->type == kPlain && end >= block->bytes.size()) {
    *block = piece;
    return;
  }
  const auto buffer = NewBuffer(kBlockSize);
  Expand(*block, buffer.get());
  memcpy(buffer.get() + start, piece.bytes.data(), piece.bytes.size());
  // Keeps the longer end: 50 bytes written at 0 over 100 stored ones leave 100. A block that was
  // packed is full afterwards.
  const size_t size = block->type == kPlain ? std::max(end, block->bytes.size()) : kBlockSize;
  const std::string_view bytes(buffer.get(), size);
  *block = {buffer, bytes, BlockSum(bytes, 0), kPlain};
}

void Chunk::Clear(uint64_t from, uint64_t to) {
  fs::WriteLock lock(mutex_);
  to = std::min<uint64_t>(to, blocks_.size() * kBlockSize);
  for (uint64_t at = from; at < to; at = (at / kBlockSize + 1) * kBlockSize) {
    const size_t start = at % kBlockSize;
    const size_t end = std::min<uint64_t>(kBlockSize, start + to - at);
    Block& block = blocks_[at / kBlockSize];
    if (start == 0 && end == kBlockSize) {
      block = Block();
    } else if (block.owner) {
      // If the zeros cover all the stored bytes of a plain block, Put leaves it without an owner,
      // and it counts as never written.
      Put(&block, start, {nullptr, {kZeros, end - start}, 0, kPlain});
    }
  }
  while (!blocks_.empty() && !blocks_.back().owner) blocks_.pop_back();
}

uint64_t Chunk::UsedBlocks() const {
  fs::ReadLock lock(mutex_);
  return std::count_if(blocks_.begin(), blocks_.end(),
                       [](const Block& block) { return block.owner != nullptr; });
}

std::shared_ptr<Chunk> Chunk::Copy() const {
  auto copy = std::make_shared<Chunk>();
  fs::ReadLock lock(mutex_);
  // Nobody else knows the new chunk yet, so this can't wait. The blocks are copied without their
  // bytes, which both chunks share.
  fs::WriteLock fresh(copy->mutex_);
  copy->blocks_ = blocks_;
  return copy;
}

// Changes only the file's own index; the ids stay in ChunkTable until Remove is called for them.
std::vector<fs::Fid> File::DropChunks(uint64_t index) {
  fs::MutexLock lock(mutex_);
  std::vector<fs::Fid> gone;
  const auto first = chunks_.lower_bound(index);
  for (auto chunk = first; chunk != chunks_.end(); ++chunk) gone.push_back(chunk->second);
  chunks_.erase(first, chunks_.end());
  return gone;
}

void ChunkTable::Add(const fs::Fid& fid, Place place) {
  Shard& shard = Of(fid);
  fs::MutexLock lock(shard.mutex);
  shard.places[fid] = std::move(place);
}

void ChunkTable::Remove(const fs::Fid& fid) {
  Place place;  // destroyed after unlocking
  Shard& shard = Of(fid);
  fs::MutexLock lock(shard.mutex);
  const auto found = shard.places.find(fid);
  if (found == shard.places.end()) return;
  // Giving up the last reference frees the chunk's blocks, which would hold up requests for other
  // ids in the shard.
  place = std::move(found->second);
  shard.places.erase(found);
  lock.Unlock();
}

// Returns a copy, whose references keep the chunk and the file alive even if the id is removed
// meanwhile.
ChunkTable::Place ChunkTable::Find(const fs::Fid& fid) const {
  Shard& shard = Of(fid);
  fs::MutexLock lock(shard.mutex);
  const auto found = shard.places.find(fid);
  return found == shard.places.end() ? Place() : found->second;
}

}  // namespace vexa::cluster
