// The data of files: reads, writes, and the places of a file's chunks.
#include <algorithm>
#include <cerrno>
#include <cstring>
#include <utility>

#include "fs/proto/fileserver_procs.h"
#include "tests/cluster/services/files.h"
#include "tests/cluster/services/zuve.h"
#include "tests/cluster/store/blocks.h"
#include "tests/cluster/store/buffers.h"
#include "tests/cluster/wire/rdma.h"
#include "tests/cluster/wire/seal.h"

namespace vexa::cluster {
namespace {

// A chunk has a record for each block, even for blocks that were never written.
constexpr uint64_t kMaxChunk = uint64_t{64} << 30;
// Limits where a chunk may begin within its file. Write and AllocateFid answer EFBIG beyond it.
constexpr uint64_t kMaxFile = uint64_t{1} << 50;

// Checks a data call against the rights in the file's state. The owner passes whatever the mode
// says, unless `checkOwner` is set.
bool MayUse(const fs::CredentialsMsg& creds, Right right, const Access& access, bool checkOwner) {
  const User user(creds);
  return user.May(right, access) || (!checkOwner && user.uid == access.uid);
}

// How many bytes from an offset in a chunk belong to the file.
uint64_t Rest(const ChunkTable::Place& place, const File::State& state, uint64_t offset) {
  uint64_t end = UINT64_MAX;  // the chunk's end within the file
  if (state.chunkSize != 0) {
    // With a chunk size, the primary chunk holds at most the first part of the file, or nothing.
    // Without one, it has no end of its own and only the file's size counts.
    end = place.primary ? (state.firstInPrimary ? kFirstPart : 0) : place.start + state.chunkSize;
  }
  end = std::min(end, state.size);
  // The inner minimum makes this 0 past the end, where a plain subtraction would wrap. For a chunk
  // that starts at 256 MiB in a file of 300 MiB, offset 40 MiB leaves 300 - 296 = 4 MiB.
  return end - std::min(end, place.start + offset);
}

void TellTimes(const File::State& state, fs::AttrMsg* attr) {
  attr->set_type(fs::FTRegular);
  attr->set_size(state.size);
  attr->set_mode(state.access.mode);
  attr->set_uid(state.access.uid);
  attr->set_gid(state.access.gid);
  SetTime(state.mtime, attr->mutable_mtime());
  SetTime(state.ctime, attr->mutable_ctime());
}

// Replaces the reply's data with one sealed piece under a fresh key, which travels in the
// response. The pieces are joined first because Seal needs them in one run.
void SealData(fs::ReadFileResponse* response, Reply* reply) {
  std::string plain, sealed;
  for (const Piece& piece : reply->data) plain += piece.bytes;
  const std::string key = RandomBytes(kKeySize);
  Seal(key, plain, &sealed);
  response->mutable_datakey()->set_key(key);
  // Longer than the response's count, which stays the length of the plain data.
  response->set_encryptedlength(static_cast<uint32_t>(sealed.size()));
  reply->data.clear();
  reply->AddData(std::move(sealed));
}

// Writes the data to the client's pages, one after the other. The data in the first page ends where
// the file's page does, unless the data is sealed.
int GiveByRdma(const Call& call, const fs::ReadFileRequest& request, bool sealed, Reply* reply) {
  std::string bytes;
  for (const Piece& piece : reply->data) bytes += piece.bytes;
  reply->data.clear();
  std::vector<RemotePiece> to;
  // At an offset 100 bytes into a block, the first page takes kBlockSize - 100 bytes and the
  // following pages whole blocks. Sealed data no longer lines up with the file's blocks, so it
  // starts at 0.
  size_t start = sealed ? 0 : request.offset() % kBlockSize;
  size_t left = bytes.size();
  for (int i = 0; i < request.shmindex_size() && left > 0; ++i, start = 0) {
    const size_t part = std::min(left, kBlockSize - start);
    to.push_back({request.rdmabaseaddr() + uint64_t{kBlockSize} * request.shmindex(i),
                  static_cast<uint32_t>(part)});
    left -= part;
  }
  reply->byRdma = true;
  // The client listed too few pages. This is found before the transfer, so none of them has been
  // written.
  if (left > 0) return EINVAL;
  return bytes.empty() ? 0 : call.rdma->Put(call.client, bytes, to);
}

// Collects the client's memory ranges in the order of the blocks and fetches them into one buffer,
// which `data` then owns.
int TakeByRdma(const Call& call, const fs::WriteFileRequest& request, Piece* data) {
  std::vector<RemotePiece> from;
  size_t size = 0;
  for (const fs::WriteRequestBlockInfo& block : request.blockinfo()) {
    for (const fs::ShmIovec& part : block.shmiov()) {
      from.push_back({request.rdmabaseaddr() + part.base(), part.len()});
      size += part.len();
    }
  }
  const auto bytes = NewBuffer(size);
  *data = {bytes, {bytes.get(), size}};
  return call.rdma->Get(call.client, from, bytes.get());
}

}  // namespace

int FileServer::Read(const Call& call, const fs::ReadFileRequest& request,
                     fs::ReadFileResponse* response, Reply* reply) {
  fs::Fid fid = request.fid();
  // Only a path or a wish for attributes needs the tree. Other reads go straight to the chunk
  // table, and in no case is the tree's mutex held while data is copied.
  if (request.has_dirfid() || request.needrespattrs()) {
    fs::MutexLock lock(tree_.mutex);
    int error = 0;
    const Node* node = tree_.Find(request.has_dirfid() ? request.dirfid() : request.fid(), &error);
    if (node && request.has_dirfid()) {
      // The path is looked up from a directory in which the user must have the execute right. The
      // fid found there replaces the one in the request.
      node = tree_.FindDirectory(node->fid, User(request.creds()), kExecute, &error);
      if (node) node = tree_.Lookup(*node, request.filepath(), &error);
    }
    if (!node) return error;
    if (!node->file) return node->IsDirectory() ? EISDIR : EINVAL;
    fid = node->fid;
    fid.CopyTo(response->mutable_child());
    Describe(*node, chunks_, response->mutable_attr());
  }
  const ChunkTable::Place place = chunks_.Find(fid);
  // The lock is released by now, so the file may have been removed since the lookup.
  if (!place.chunk) return ESTALE;
  const File::State state = place.file->state();
  if (!MayUse(request.creds(), kRead, state.access, request.checkpermsforowner())) return EACCES;

  const uint64_t rest = Rest(place, state, request.offset());
  // Cut to what the file has in this chunk: at size 100, a read of 50 bytes from 60 gives 40. Past
  // the end the count is 0, which is no error.
  const auto count = static_cast<uint32_t>(std::min<uint64_t>(request.count(), rest));
  response->set_count(count);
  // Measured in the file and not in the chunk: the end of a middle chunk isn't the end of the
  // file.
  response->set_eof(place.start + request.offset() + count >= state.size);
  response->set_isremote(true);
  const bool local = !request.isremote() && request.shmindex_size() > 0;
  // The multi-chunk call, FileReadMCProc, brings the client's own limit for compression. The other
  // remote calls use LZF.
  const int packed = local ? -1
                     : call.procedure == fs::FileReadMCProc
                         ? static_cast<int>(request.maxcompressortype())
                         : fs::FCT_LZF;
  if (count > 0) place.chunk->Read(request.offset(), count, packed, response, &reply->data);
  if (local) return GiveLocally(request, response, reply);
  // Nothing is sealed for an empty read, so the response then has no key.
  const bool sealed = request.wiresecurityenabled() && count > 0;
  // Must come before GiveByRdma, which takes the data out of the reply and writes it to the
  // client.
  if (sealed) SealData(response, reply);
  return request.has_rdmabaseaddr() ? GiveByRdma(call, request, sealed, reply) : 0;
}

// Copies the data to pages of shared memory, one page for each block in the response.
int FileServer::GiveLocally(const fs::ReadFileRequest& request, fs::ReadFileResponse* response,
                            Reply* reply) {
  response->set_isremote(false);
  // Each block needs a page of its own. Checked before anything is copied.
  if (response->blockinfo_size() > request.shmindex_size()) return EINVAL;
  // Taken out of the reply, so that the bytes don't also go over the connection.
  auto data = std::exchange(reply->data, {});
  auto piece = data.begin();
  // The first block may begin inside its page, and the later ones start at the front of theirs.
  size_t start = request.offset() % kBlockSize;
  for (int i = 0; i < response->blockinfo_size(); ++i, start = 0) {
    size_t left = response->blockinfo(i).length();
    char* to = segments_.Find(request.shmsegid(), request.shmindex(i) * kBlockSize + start, left);
    if (!to) return EFAULT;
    while (left > 0) {
      // Pieces needn't end where blocks do. A block of 8192 bytes from pieces of 5000 and 6000
      // takes 5000, then 3192, and leaves 2808 for the next block.
      const size_t part = std::min(left, piece->bytes.size());
      memcpy(to, piece->bytes.data(), part);
      to += part;
      left -= part;
      piece->bytes.remove_prefix(part);
      if (piece->bytes.empty()) ++piece;
    }
  }
  return 0;
}

// Gathers the client's ranges of shared memory into one buffer, so that the data no longer depends
// on what the client does with its pages.
int FileServer::TakeLocally(const fs::WriteFileRequest& request, Piece* data) {
  size_t size = 0;
  for (const fs::WriteRequestBlockInfo& block : request.blockinfo()) size += block.length();
  const auto bytes = NewBuffer(size);
  size_t at = 0;
  for (const fs::WriteRequestBlockInfo& block : request.blockinfo()) {
    for (const fs::ShmIovec& part : block.shmiov()) {
      const char* const from = segments_.Find(request.shmsegid(), part.base(), part.len());
      // The buffer has the size that the blocks claim, and their parts must fit into it. `at`
      // never exceeds `size`, so the subtraction can't wrap.
      if (!from || part.len() > size - at) return EFAULT;
      memcpy(&bytes[at], from, part.len());
      at += part.len();
    }
  }
  *data = {bytes, {bytes.get(), at}};
  return 0;
}

// Checks the place and the rights, brings the data into one piece wherever it comes from, writes
// it to the chunk, and only then moves the file's size.
int FileServer::Write(const Call& call, const fs::WriteFileRequest& request,
                      fs::WriteFileResponse* response) {
  const ChunkTable::Place place = chunks_.Find(request.fid());
  if (!place.chunk) return ESTALE;
  const File::State before = place.file->state();
  if (!MayUse(request.creds(), kWrite, before.access, request.checkpermsforowner())) return EACCES;
  // The offset is limited before the count is added to it, which keeps `end` from wrapping.
  if (request.offset() >= kMaxChunk || place.start >= kMaxFile) return EFBIG;
  const uint64_t end = request.offset() + request.count();
  // A write can't cross into the next chunk. In a chunk of 256 MiB, 2 MiB at offset 255 MiB end at
  // 257 MiB and give EINVAL. Without a chunk size there is no such limit.
  const uint64_t room = before.chunkSize == 0 ? UINT64_MAX
                        : place.primary       ? (before.firstInPrimary ? kFirstPart : 0)
                                              : before.chunkSize;
  if (end > room) return EINVAL;

  // The data comes with the call, unless the request points to shared memory or to the client's
  // memory for RDMA.
  Piece data = call.data;
  if (!request.isremote() && request.has_shmsegid()) {
    if (const int error = TakeLocally(request, &data)) return error;
  } else if (request.has_rdmabaseaddr()) {
    if (const int error = TakeByRdma(call, request, &data)) return error;
  }
  // Opened only after the data has arrived by any of the three ways, since each can carry sealed
  // bytes. A wrong length or a failed tag gives EIO before the chunk is touched.
  if (request.has_datakey()) {
    std::string plain;
    if (request.encryptedlength() != data.bytes.size() ||
        !Open(request.datakey().key(), data.bytes, &plain)) {
      return EIO;
    }
    data = Piece::Of(std::move(plain));
  }
  // A failed write returns here, so the file's size and times don't change.
  if (const int error = place.chunk->Write(request, data)) return error;

  const auto chunks = place.file->Chunks();
  // Chunks are ordered by index, so the last element is the one furthest into the file.
  const bool last = place.primary || (!chunks.empty() && chunks.rbegin()->second == request.fid());
  File::State after;
  place.file->Update([&](File::State* state) {
    // Never shrinks the file. `end` counts from the chunk's start: in a chunk at 256 MiB, a write
    // that ends at 10 MiB makes the file at least 266 MiB long.
    state->size = std::max(state->size, place.start + end);
    // After writes to other chunks, the client informs the file's own server.
    if (last) state->mtime = state->ctime = Now();
    // Copied within the Update, so the response tells the size and times that this write left,
    // even if another follows at once.
    after = *state;
  });
  response->set_count(request.count());
  response->set_islastfilelet(last);
  if (request.needrespattrs()) TellTimes(after, response->mutable_postopattr());
  return 0;
}

// Lists the fids of a range of chunks, in order of their index.
int FileServer::GetFidMap(const Call&, const fs::GetFidMapRequest& request,
                          fs::GetFidMapResponse* response) {
  const ChunkTable::Place place = chunks_.Find(request.primaryfid());
  if (!place.file) return ESTALE;
  const File::State state = place.file->state();
  const auto chunks = place.file->Chunks();
  uint64_t count = chunks.empty() ? 0 : chunks.rbegin()->first + 1;
  if (state.chunkSize != 0 && !(state.firstInPrimary && state.size <= kFirstPart)) {
    // A file can be longer than its chunks reach, for instance after Setattr. With 600 MiB and
    // chunks of 256 MiB the count is 3, even if only chunk 0 exists.
    count = std::max(count, (state.size + state.chunkSize - 1) / state.chunkSize);
  }
  const uint64_t end = std::min(count, request.chunkindex() + request.nchunks());
  for (uint64_t index = request.chunkindex(); index < end; ++index) {
    const auto chunk = chunks.find(index);
    // A chunk that nobody has allocated gets a default fid, so that positions in the answer still
    // match the indexes.
    const fs::Fid fid = chunk == chunks.end() ? fs::Fid() : chunk->second;
    fid.CopyTo(response->add_fid());
    // Chunks in a snapshot's container also name the container that the snapshot was taken of.
    if (fid.cid >= kFirstSnapshotContainer) {
      fs::SnapMapEntry* const entry = response->add_snapmap();
      entry->set_snapcid(fid.cid);
      entry->set_rwcid(places_.Find(fid.cid)->snapshotOf);
    }
  }
  // Also true for a start beyond the last chunk, where the loop adds nothing.
  response->set_eof(end == count);
  return 0;
}

int FileServer::AllocateFid(const Call&, const fs::AllocateFidRequest& request,
                            fs::AllocateFidResponse* response) {
  const ChunkTable::Place place = chunks_.Find(request.primaryfid());
  if (!place.file) return ESTALE;
  const File::State state = place.file->state();
  if (!MayUse(request.creds(), kWrite, state.access, request.checkpermsforowner())) return EACCES;
  // Without a chunk size every chunk would start at 0, so only index 0 makes sense.
  if (state.chunkSize == 0 && request.chunkindex() > 0) return EINVAL;
  if (request.chunkindex() * state.chunkSize >= kMaxFile) return EFBIG;
  const fs::Fid fresh = tree_.NewFid(places_.NextForData(request.primaryfid().cid()));
  // The table learns of the fid before the file does, so whoever finds it in the file's chunks can
  // already look it up.
  chunks_.Add(fresh, {std::make_shared<Chunk>(), place.file, request.chunkindex() * state.chunkSize,
                      false});
  const fs::Fid fid = place.file->AddChunk(request.chunkindex(), fresh);
  // If the index already had a chunk, AddChunk returns that one and the new chunk is discarded.
  // Clients that ask for the same index therefore get the same fid.
  if (fid != fresh) chunks_.Remove(fresh);
  fid.CopyTo(response->mutable_fid());
  DescribeContainer(places_, fid.cid, response->mutable_cinfo());
  return 0;
}

// Nothing is flushed here. The call only finds out whether the fid is known, and tells the
// attributes if asked.
int FileServer::Sync(const Call&, const fs::SyncFileRequest& request,
                     fs::SyncFileResponse* response) {
  const ChunkTable::Place place = chunks_.Find(request.node());
  if (!place.file) return ESTALE;
  if (request.needrespattrs()) TellTimes(place.file->state(), response->mutable_postopattr());
  return 0;
}

int FileServer::SyncAndConfirm(const Call&, const fs::SyncFileAndConfirmRequest& request,
                               fs::SyncFileAndConfirmResponse* response) {
  const ChunkTable::Place place = chunks_.Find(request.fid());
  if (!place.file) return ESTALE;
  if (request.has_verifynumlogicalblocks()) {
    // For a primary fid the blocks of the file's other chunks are added, and for another chunk
    // only its own count. Chunks that are no longer in the table are skipped.
    uint64_t blocks = place.chunk->UsedBlocks();
    if (place.primary) {
      for (const auto& [index, fid] : place.file->Chunks()) {
        if (const auto chunk = chunks_.Find(fid).chunk) blocks += chunk->UsedBlocks();
      }
    }
    if (request.verifynumlogicalblocks() != blocks) return EINVAL;
  }
  if (request.confirmcreate() || request.has_verifyparent()) {
    fs::MutexLock lock(tree_.mutex);
    int error = 0;
    Node* const node = tree_.Find(request.fid(), &error);
    if (!node) return error;
    // Compared before the node is confirmed, so a file with the wrong parent stays dangling.
    if (request.has_verifyparent() && node->parent != fs::Fid(request.verifyparent())) {
      return EINVAL;
    }
    if (request.confirmcreate()) node->dangling = false;
  }
  if (!request.needrespattrs()) return 0;
  const File::State state = place.file->state();
  fs::AttrMsg* const attr = response->mutable_postopattr();
  TellTimes(state, attr);
  if (!place.primary) {
    // Tells the size of this chunk and not of the file: for 600 MiB and a chunk at 512 MiB it is
    // 88 MiB. A chunk that starts past the end has 0.
    attr->set_size(std::min(state.size - std::min(state.size, place.start), state.chunkSize));
  }
  attr->set_lblocks(place.chunk->UsedBlocks());
  attr->set_nblocks(place.chunk->UsedBlocks());
  return 0;
}

int FileServer::PunchHole(const Call&, const fs::PunchHoleRequest& request,
                          fs::PunchHoleResponse* response) {
  const ChunkTable::Place place = chunks_.Find(request.fid());
  if (!place.chunk) return ESTALE;
  const File::State state = place.file->state();
  // The owner needs the write right here too, in contrast to calls that leave the choice to the
  // request.
  if (!MayUse(request.creds(), kWrite, state.access, true)) return EACCES;
  // The range counts from the start of the chunk. The file's state isn't updated, so size and
  // times stay the same and the copy taken above is still right for the response.
  place.chunk->Clear(request.start(),
                     request.tillend() ? UINT64_MAX : request.start() + request.length());
  TellTimes(state, response->mutable_attr());
  return 0;
}

// The advice itself has no effect. An unknown fid is still reported.
int FileServer::Advise(const Call&, const fs::AdviseFileRequest& request, fs::AdviseFileResponse*) {
  return chunks_.Find(request.fid()).chunk ? 0 : ESTALE;
}

}  // namespace vexa::cluster
