/*
 * Maps file offsets to chunk ids and caches the answers in groups of 64 consecutive chunks. A
 * lookup first tries the layout and the caller's memo, then the table, and only then sends a
 * request: a fetch of the whole group for readers, an allocation of one chunk for writers. The
 * caller that sends it marks the group as filling, and others wait on the group until EndFill
 * wakes them. A group is out of lru_ while it is being filled, which keeps it in the table
 * although mtx_ is released during the request.
 */
#include "fs/client/fileclient/cc/data/fidmap.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/chunk_lookup.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/servers/server_address.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

// ---- Layout

FileLayout LayoutOf(const Inode& inode) { return LayoutOf(inode.fattr()); }

FileLayout LayoutOf(const VexClntFileAttr& attr) {
  if (attr.fileType == FTFilelet) return {};  // consists of one chunk
  return {.chunkSize = attr.chunkSize, .dataInPrimaryFid = attr.dataInPrimaryFid};
}

// Chunk numbers count from the start of the file even when the first piece lies in the primary
// fid; the bytes after that piece keep the place they would have without it. Outside the primary
// fid, with chunks of 256 bytes, start 600 and length 500 give chunk 2, offset 88 and length 168,
// and the caller asks again for the rest.
ChunkSlice SliceAt(const FileLayout& layout, uint64_t start, uint64_t length) {
  const bool divided = layout.chunkSize != 0;
  if (layout.dataInPrimaryFid && (!divided || start < kFirstPiece)) {
    return {.offset = start,
            .length = divided ? std::min(length, kFirstPiece - start) : length,
            .inPrimaryFid = true};
  }
  if (!divided) return {.offset = start, .length = length};
  const uint64_t offset = start % layout.chunkSize;
  return {.chunkIdx = start / layout.chunkSize,
          .offset = offset,
          .length = std::min(length, layout.chunkSize - offset)};
}

// ---- Requests

// For traces; empty unless this process has the file open.
static std::string FileName(VexClient& client, const Fid& fid) {
  const InodeRef inode = client.itab().Lookup(fid);
  return inode ? *inode->name() : "";
}

int FetchFidsOp::Prepare(VexClient& client) {
  route = {.procId = GetFidMapProc, .fid = primaryFid, .name = "GetFidMapProc"};
  found = 0;
  auto& request = Messages<GetFidMapRequest, GetFidMapResponse>();
  primaryFid.CopyTo(request.mutable_primaryfid());
  request.set_chunkindex(chunkIndex);
  request.set_nchunks(static_cast<uint32_t>(nChunks));
  return client.AddCredentials(request.mutable_creds());
}

int FetchFidsOp::Finish(VexClient& client, int err) {
  if (err) {
    TRACE_FAILURE(Client, err, "Getfidmap failed for file %s, rpc error %s(%d) fid %u.%u.%u",
                  FileName(client, primaryFid).c_str(), STRERROR(err), err, primaryFid.cid,
                  primaryFid.cinum, primaryFid.uniq);
    return err;
  }
  const auto& reply = Reply<GetFidMapResponse>();
  if (reply.fid_size() > nChunks && !cutSurplus) return EPROTO;
  // Bounds the copy, so nChunks must not exceed kMaxFids, the size of fids.
  found = std::min(reply.fid_size(), nChunks);
  eof = reply.eof();
  std::copy_n(reply.fid().begin(), found, fids);
  for (const SnapMapEntry& entry : reply.snapmap()) {
    client.cidCache().AddSnapMapEntry(entry.snapcid(), entry.rwcid());
  }
  return 0;
}

int AllocateFidOp::Prepare(VexClient& client) {
  route = {
      .procId = AllocateFidProc, .fid = primaryFid, .isUpdate = true, .name = "AllocateFidProc"};
  auto& request = Messages<AllocateFidRequest, AllocateFidResponse>();
  primaryFid.CopyTo(request.mutable_primaryfid());
  request.set_chunkindex(chunkIndex);
  request.set_checkpermsforowner(!client.isFuseClient);
  request.set_iptype(IPTypeOf(client.clientClass()));
  request.set_evenlyspreaddata(g_clientSettings.evenlySpreadData);
  request.set_ipv6support(true);
  return client.AddCredentials(request.mutable_creds());
}

int AllocateFidOp::Finish(VexClient& client, int err) {
  const auto& reply = Reply<AllocateFidResponse>();
  if (err == 0 && !reply.has_fid()) err = ENOENT;
  // Container 0 marks a hole, which a chunk just created can't be.
  if (err == 0 && reply.fid().cid() == 0) err = EPROTO;
  if (err) {
    TRACE_FAILURE(Client, err, "AllocateFid failed, File %s, error %s(%d), primaryFid %u.%u.%u",
                  FileName(client, primaryFid).c_str(), STRERROR(err), err, primaryFid.cid,
                  primaryFid.cinum, primaryFid.uniq);
    return err;
  }
  newFid = reply.fid();
  if (reply.has_cinfo()) {
    client.cidCache().AddContainerInfo(newFid.cid, reply.cinfo(), {.from = "AllocateFid"});
  }
  return 0;
}

// ---- The map

namespace {

constexpr int64_t kTrustedMs = 60'000;
constexpr int64_t kHolesTrustedMs = 3000;  // as long as a stream trusts its pages
constexpr size_t kMaxGroups = 16384;

void Remember(SecondaryFid* memo, uint64_t chunkIdx, const Fid& fid) {
  // A hole can be filled at any time.
  if (memo && fid.cid != 0) *memo = {.chunkIdx = chunkIdx, .fid = fid};
}

}  // namespace

Fidmap::Fidmap(VexClient* client) : client_(client) {}
Fidmap::~Fidmap() = default;

bool Fidmap::IsGiven(const Inode& inode, uint64_t offset, ChunkFid* out, const SecondaryFid* memo,
                     uint64_t* chunkIdx) {
  // One byte is enough to find the place. The chunk number is set even when the result is false,
  // as callers go on to the table with it.
  const ChunkSlice slice = SliceAt(LayoutOf(inode), offset, 1);
  *out = {};
  *chunkIdx = slice.chunkIdx;
  if (slice.inPrimaryFid) {
    out->fid = inode.primaryFid();
    return true;
  }
  // An empty memo says nothing, not even about the first chunk.
  if (!memo || memo->fid.cid == 0 || memo->chunkIdx != slice.chunkIdx) return false;
  out->fid = memo->fid;
  return true;
}

Fidmap::Group* Fidmap::Find(const Fid& primaryFid, uint64_t chunkIdx) {
  // Chunk 130 is in group 2, where its index is also 2.
  const auto it = groups_.find({primaryFid, chunkIdx / kGroupSize});
  return it == groups_.end() ? nullptr : it->second.get();
}

Fidmap::Group* Fidmap::Look(const Fid& primaryFid, uint64_t chunkIdx, bool isUpdate, Fid* fid) {
  const size_t index = chunkIdx % kGroupSize;
  Group* group = Find(primaryFid, chunkIdx);
  if (group) {
    if (group->filling) return group;
    // Out of the list while it is judged: a usable group goes back to the end as the most recently
    // used, any other stays out for the caller to fill or put back.
    lru_.Remove(group);
    const int64_t nowMs = clk::MonoMs();
    // A hole satisfies readers only, and for less than three seconds after a fetch; a writer that
    // finds one has to allocate the chunk.
    const bool known =
        (group->valid >> index & 1) &&
        (group->fids[index].cid != 0 || (!isUpdate && nowMs - group->fetchedMs < kHolesTrustedMs));
    if (known && nowMs - group->filledMs < kTrustedMs) {
      *fid = group->fids[index];
      lru_.PushBack(group);
      return nullptr;
    }
    return group;
  }
  // Keep the oldest group if a thread has just been woken for it.
  if (groups_.size() >= kMaxGroups && !lru_.Empty() && lru_.Front()->filled.empty()) {
    groups_.erase(lru_.PopFront()->id);
  }
  const GroupId id = {primaryFid, chunkIdx / kGroupSize};
  return groups_.emplace(id, std::make_unique<Group>(id)).first->second.get();
}

void Fidmap::Fill(Group* group, const FetchFidsOp& fetch, int err) {
  if (err == 0) {
    // Only a fetch renews the age of the holes; an allocation says nothing about the other chunks.
    group->fetchedMs = clk::MonoMs();
    group->fids.assign(fetch.fids, fetch.fids + fetch.found);
    // A shift by 64 is undefined, hence the case for a full group; 3 ids give binary 111. Chunks
    // after the last id stay unknown, so a read past the end asks a server again and notices when
    // the file has grown.
    group->valid = fetch.found == kGroupSize ? ~0ull : (1ull << fetch.found) - 1;
  }
  EndFill(group, err);
}

void Fidmap::Fill(Group* group, const AllocateFidOp& allocate, int err) {
  if (err == 0) {
    const size_t index = allocate.chunkIndex % kGroupSize;
    if (group->fids.size() <= index) group->fids.resize(index + 1);
    group->fids[index] = allocate.newFid;
    group->valid |= 1ull << index;
  }
  EndFill(group, err);
}

void Fidmap::EndFill(Group* group, int err) {
  group->filling = false;
  group->err = err;
  // If a chunk was forgotten during the fill, the answer may be older than that change. The group
  // is emptied as after a failure and put at the front, to be removed first.
  if (err || std::exchange(group->outdated, false)) {
    group->valid = 0;
    lru_.PushFront(group);
  } else {
    group->filledMs = clk::MonoMs();
    lru_.PushBack(group);
  }
  group->filled.WakeAll();
}

int Fidmap::GetFidForOffset(Inode* inode, uint64_t offset, bool isUpdate, ChunkFid* out,
                            SecondaryFid* memo) {
  if (TryGetFidForOffset(inode, offset, isUpdate, out, memo)) return 0;
  GetFidForOffsetWA lookup;
  lookup.inode = inode;
  lookup.offset = offset;
  lookup.isUpdate = isUpdate;
  lookup.memo = memo;
  const int err = lookup.Wait(*client_);
  *out = lookup.chunk;
  return err;
}

bool Fidmap::TryGetFidForOffset(Inode* inode, uint64_t offset, bool isUpdate, ChunkFid* out,
                                SecondaryFid* memo) {
  uint64_t chunkIdx;
  if (IsGiven(*inode, offset, out, memo, &chunkIdx)) return true;
  MutexLock lock(mtx_);
  Group* const group = Look(inode->primaryFid(), chunkIdx, isUpdate, &out->fid);
  if (group) {
    // Look took the group out of lru_, but nobody fills it here; left out, it could not be removed
    // to make room.
    if (!group->filling) lru_.PushFront(group);
    return false;
  }
  Remember(memo, chunkIdx, out->fid);
  return true;
}

// ---- The lookup

void GetFidForOffsetWA::Run(int) {
  Fidmap& map = client().fidmap();
  if (Fidmap::IsGiven(*inode, offset, &chunk, memo, &chunkIdx_)) return Complete(0);
  const Fid& primaryFid = inode->primaryFid();
  MutexLock lock(map.mtx_);
  Fidmap::Group* const group = map.Look(primaryFid, chunkIdx_, isUpdate, &chunk.fid);
  if (group && group->filling) {
    // Joining the list under the same lock as the test means that EndFill can't wake the waiters
    // in between.
    return DoWaitIn<&GetFidForOffsetWA::Filled>(&group->filled, map.mtx_);
  }
  // Claims the group: from here on other callers wait, and it can't be removed, so Fetched and
  // Allocated will find it again.
  if (group) group->filling = true;
  lock.Unlock();
  if (!group) return Found(0);
  if (isUpdate) {
    allocate_.primaryFid = primaryFid;
    allocate_.chunkIndex = chunkIdx_;
    return Do<&GetFidForOffsetWA::Allocated>(&allocate_);
  }
  fetch_.primaryFid = primaryFid;
  // Rounds down to the first chunk of the group: 130 gives 128, so chunks 128 to 191 are fetched.
  fetch_.chunkIndex = chunkIdx_ / Fidmap::kGroupSize * Fidmap::kGroupSize;
  Do<&GetFidForOffsetWA::Fetched>(&fetch_);
}

void GetFidForOffsetWA::Filled(int) {
  if (!client().mountMode().IsHard()) {
    Fidmap& map = client().fidmap();
    MutexLock lock(map.mtx_);
    // Looked up anew, as the group may have been removed or claimed by another caller since the
    // wake. After errors other than EAGAIN, Run starts over and may send a request of its own.
    const Fidmap::Group* const group = map.Find(inode->primaryFid(), chunkIdx_);
    const bool hasGivenUp = group && !group->filling && group->err == EAGAIN;
    lock.Unlock();
    if (hasGivenUp) return Complete(EAGAIN);
  }
  Run(0);
}

void GetFidForOffsetWA::Fetched(int err) {
  Fidmap& map = client().fidmap();
  {
    MutexLock lock(map.mtx_);
    map.Fill(map.Find(fetch_.primaryFid, chunkIdx_), fetch_, err);
  }
  const int index = static_cast<int>(chunkIdx_ % Fidmap::kGroupSize);
  // Chunk 130 has index 2; if only 128 and 129 were found, the file ends before it. The id is
  // taken from the operation, since EndFill may have emptied the group.
  chunk.eof = err == 0 && index >= fetch_.found;
  if (err == 0 && !chunk.eof) chunk.fid = fetch_.fids[index];
  Found(err);
}

void GetFidForOffsetWA::Allocated(int err) {
  Fidmap& map = client().fidmap();
  {
    MutexLock lock(map.mtx_);
    map.Fill(map.Find(allocate_.primaryFid, chunkIdx_), allocate_, err);
  }
  if (err == 0) chunk.fid = allocate_.newFid;
  Found(err);
}

void GetFidForOffsetWA::Found(int err) {
  if (err == 0) Remember(memo, chunkIdx_, chunk.fid);
  Complete(err);
}

// ---- What has changed

void Fidmap::ClearEntryForOffset(Inode* inode, uint64_t offset) {
  const ChunkSlice slice = SliceAt(LayoutOf(*inode), offset, 1);
  if (slice.inPrimaryFid) return;
  MutexLock lock(mtx_);
  if (Group* const group = Find(inode->primaryFid(), slice.chunkIdx)) {
    group->valid &= ~(1ull << slice.chunkIdx % kGroupSize);
    // A fill under way may bring the old id back; the mark makes EndFill discard it.
    group->outdated = group->filling;
  }
}

void Fidmap::ClearAllEntriesForFid(const Fid& primaryFid) {
  MutexLock lock(mtx_);
  // Groups are sorted by file, then by number, so those of one file are adjacent. They are emptied
  // but not erased, because a fill may be using them.
  for (auto it = groups_.lower_bound({primaryFid, 0});
       it != groups_.end() && it->first.primaryFid == primaryFid; ++it) {
    it->second->valid = 0;
    it->second->outdated = it->second->filling;
  }
}

void Fidmap::ForgetHoles(const Fid& primaryFid) {
  MutexLock lock(mtx_);
  for (auto it = groups_.lower_bound({primaryFid, 0});
       it != groups_.end() && it->first.primaryFid == primaryFid; ++it) {
    // Makes the holes too old at any clock value from 0 on; chunks with a container stay known.
    it->second->fetchedMs = -kHolesTrustedMs;
    it->second->outdated |= it->second->filling;
  }
}

// ---- Questions about chunks

int GetIdxFid(VexClient& client, Inode* inode, uint64_t chunkIdx, Fid* fid) {
  const FileLayout layout = LayoutOf(*inode);
  if (chunkIdx == 0 && layout.dataInPrimaryFid) {
    *fid = inode->primaryFid();
    return 0;
  }
  // An undivided file has one chunk. With the data in the primary fid only number 0 exists;
  // otherwise 1 is accepted too and, times a chunk size of 0, leads to the same offset 0.
  if (layout.chunkSize == 0 && chunkIdx != 0 && (layout.dataInPrimaryFid || chunkIdx > 1)) {
    return ENOENT;
  }
  ChunkFid chunk;
  const int err =
      client.fidmap().GetFidForOffset(inode, chunkIdx * layout.chunkSize, false, &chunk, nullptr);
  *fid = chunk.fid;
  return err == 0 && chunk.eof ? ENOENT : err;
}

int ForEachChunk(VexClient& client, Inode* inode, const std::function<int(const Fid&)>& visit) {
  const FileLayout layout = LayoutOf(*inode);
  if (layout.chunkSize == 0 && layout.dataInPrimaryFid) return 0;
  Fid gone;
  // The first piece lies in the primary fid, which isn't visited, so the walk enters chunk 0
  // behind it.
  for (uint64_t offset = layout.dataInPrimaryFid ? kFirstPiece : 0;;) {
    ChunkFid chunk;
    int err = client.fidmap().GetFidForOffset(inode, offset, false, &chunk, nullptr);
    if (err || chunk.eof) return err;
    if (chunk.fid.cid != 0) err = visit(chunk.fid);
    // Asks again for the same offset after forgetting the chunk. If the same id comes back and is
    // stale again, the walk ends with ESTALE instead of repeating forever.
    if (err == ESTALE && chunk.fid != gone) {
      gone = chunk.fid;
      client.fidmap().ClearEntryForOffset(inode, offset);
      continue;
    }
    if (err || layout.chunkSize == 0) return err;
    offset = (offset / layout.chunkSize + 1) * layout.chunkSize;
  }
}

int GetFidMap(VexClient& client, Inode* inode, uint64_t start, bool ownFid, Fid* fid,
              std::vector<CidCache::HostPort>* replicas, CidCache::HostPort* master) {
  ChunkFid chunk;
  if (start == 0 && ownFid) {
    chunk.fid = inode->primaryFid();
  } else if (const int err =
                 client.fidmap().GetFidForOffset(inode, start, false, &chunk, nullptr)) {
    TRACE_FAILURE(Client, err,
                  "GetFidMap failed for file %s, Could not get fid for offset %lu, err %d",
                  inode->name()->c_str(), start, err);
    return err;
  }
  *fid = chunk.fid;
  // Counts as success, with replicas and master left as they came in.
  if (chunk.eof || chunk.fid.cid == 0) return 0;
  return client.cidCache().GetHostsPortsForCid(chunk.fid.cid, replicas, master);
}

}  // namespace vexa::fs
