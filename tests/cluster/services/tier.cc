/*
 * Moves file data in clusters between its own server and files of the tier, which lie in the same
 * store, and tells clients where it went. Offload loads clusters, appends them to tier files and
 * clears the local ranges; BringBack writes them back from copies in memory and drops the record.
 * A read of moved data is refused, so the client scans, hands the scan's token to Locate, then
 * reads the tier's file or asks the gateway. These steps share chunks_ under mutex_, while
 * `moving` keeps data in place during a file server's call.
 */
#include "tests/cluster/services/tier.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <sstream>

#include "fs/proto/fileserver_procs.h"
#include "fs/proto/gateway_procs.h"
#include "tests/cluster/control/orders.h"
#include "tests/cluster/store/blocks.h"
#include "tests/cluster/wire/seal.h"

namespace vexa::cluster {
namespace {

// Clusters are counted from the start of each chunk, not of the file: index 2 covers bytes 131072
// to 196607 of its chunk.
constexpr uint64_t kCluster = 65536;
constexpr int kInTier = 20023;

// In milliseconds since the epoch. The cast comes first, so that the multiplication is done in 64
// bits.
uint64_t InAnHour() { return (static_cast<uint64_t>(time(nullptr)) + 3600) * 1000; }

// Takes "2049.40.77 3" as cid 2049, cinum 40, uniq 77 and leaves " 3" to the caller. A malformed
// id leaves the stream failed, so the caller's next extraction fails as well.
fs::Fid ReadFid(std::istream& words) {
  fs::Fid fid;
  char dot;
  words >> fid.cid >> dot >> fid.cinum >> dot >> fid.uniq;
  return fid;
}

std::string Join(const std::vector<Piece>& data) {
  std::string bytes;
  for (const Piece& piece : data) bytes += piece.bytes;
  return bytes;
}

}  // namespace

void Tier::AddOrders(Orders* orders) {
  AddVcdMapOrder(orders);
  // The orders outlive this function, so the lambdas below hold their own copy of this one. An
  // empty answer means success.
  const auto result = [](int error) { return error ? "error " + std::to_string(error) : ""; };
  orders->Add("offload FID|PATH KEEP",
              "moves a file's data to the tier; each so-manieth cluster stays here, too",
              [=, this](std::istream& words, Orders::Lines*) {
                const fs::Fid file = Find(words);
                // Stays 0 when the order ends after the file, and then no cluster is left behind.
                uint64_t keep = 0;
                words >> keep;
                return result(Offload(file, keep));
              });
  orders->Add(
      "recall FID|PATH", "brings a file's data back from the tier",
      [=, this](std::istream& words, Orders::Lines*) { return result(Recall(Find(words))); });
  orders->Add(
      "tier expire|seal|clear|scan N|file N",
      "tokens are refused from now on; the gateway encrypts data or doesn't; a scan tells of "
      "at most N clusters; the tier's next files have N bytes each",
      [this](std::istream& words, Orders::Lines*) -> std::string {
        std::string what;
        words >> what;
        fs::MutexLock lock(mutex_);
        if (what == "expire") {
          // TokenOf puts this number into its text, so tokens handed out earlier no longer match,
          // while Locate gives out new ones that do.
          ++generation_;
        } else if (what == "seal" || what == "clear") {
          seals_ = what == "seal";
        } else if (what == "file") {
          words >> fileSize_;
          // An empty id makes Keep start a new file. Without this, the old file could be longer
          // than the new limit, and `fileSize_ - newestSize_` in Keep would wrap around.
          newest_ = {};
        } else if (what != "scan" || !(words >> clustersInScan_) || clustersInScan_ == 0) {
          // A good "scan N" has stored its number in the condition above and falls through to the
          // empty answer. Zero is refused, since such scans would tell of no cluster and yet
          // report more.
          return "can't " + what;
        }
        return "";
      });
}

// Finds a file by its id, or by its path in the first volume.
fs::Fid Tier::Find(std::istream& words) {
  // Only a leading slash makes it a path, which then ends at the next white space. An unknown path
  // gives the empty id.
  if ((words >> std::ws).peek() != '/') return ReadFid(words);
  std::string path;
  words >> path;
  fs::MutexLock lock(store_.tree.mutex);
  const Node* const node = store_.tree.FindPath(store_.places.Volumes().front(), path);
  return node ? node->fid : fs::Fid();
}

// ---- Moving data

// False for a hole.
bool Tier::Load(const Chunk& chunk, uint64_t index, Cluster* cluster) {
  // The first pass takes compressed blocks as they are stored, the second asks for plain data. The
  // second runs only if the first met two compression types.
  for (const int maxType : {int{fs::FCT_ZLIB}, -1}) {
    fs::ReadFileResponse blocks;
    std::vector<Piece> data;
    chunk.Read(index * kCluster, kCluster, maxType, &blocks, &data);
    // Removes what the first pass has added; otherwise the request would list the blocks twice.
    cluster->written.Clear();
    cluster->written.set_offset(index * kCluster);
    cluster->written.set_count(kCluster);
    bool isHole = true, isMixed = false;
    for (const fs::ReadResponseBlockInfo& block : blocks.blockinfo()) {
      fs::WriteRequestBlockInfo* const info = cluster->written.add_blockinfo();
      info->set_length(block.length());
      info->set_crc(block.crc());
      info->set_iscompressed(block.iscompressed());
      // The sums alone don't decide: the bytes are checked below, too. No data at all also counts
      // as a hole.
      isHole &= block.crc() == 0 && !block.iscompressed();
      if (!block.iscompressed()) continue;
      // Compares with the type of an earlier compressed block before it is overwritten. Plain
      // blocks between compressed ones don't make a cluster mixed.
      isMixed |= cluster->written.has_compressortype() &&
                 cluster->written.compressortype() != block.compressortype();
      cluster->written.set_compressortype(block.compressortype());
    }
    cluster->bytes = Join(data);
    if (isHole && cluster->bytes.find_first_not_of('\0') == std::string::npos) return false;
    if (!isMixed) break;  // otherwise loads it plain: a cluster has only one type
  }
  return true;
}

// Writes at the end of the newest file and tells the fragment where. The caller has to make sure
// that the file exists and that the bytes fit in it.
void Tier::Append(std::string_view bytes, fs::sorngateway::VcdLocationFragment* fragment) {
  newest_.CopyTo(fragment->mutable_fid());
  fragment->set_offset(newestSize_);
  fragment->set_length(static_cast<uint32_t>(bytes.size()));
  fs::WriteFileRequest request;
  request.set_offset(newestSize_);
  request.set_count(bytes.size());
  for (size_t at = 0; at < bytes.size();) {
    // Sums belong to blocks of the file, not of the cluster. If the file ends 100 bytes into a
    // block, the first piece has at most kBlockSize - 100 bytes and is summed from position 100;
    // later pieces start at 0.
    const size_t start = (newestSize_ + at) % kBlockSize;
    const std::string_view block = bytes.substr(at, kBlockSize - start);
    fs::WriteRequestBlockInfo* const info = request.add_blockinfo();
    info->set_length(static_cast<uint32_t>(block.size()));
    info->set_crc(BlockSum(block, start));
    at += block.size();
  }
  const ChunkTable::Place place = store_.chunks.Find(newest_);
  place.chunk->Write(request, Piece::Of(std::string(bytes)));
  // Moves the end only now, because the fragment, the request and the block positions above all
  // need the old one.
  const uint64_t size = newestSize_ += bytes.size();
  place.file->Update([size](File::State* state) { state->size = size; });
}

// Fills the newest file to its limit and puts the rest into the next. With files of 300000 bytes,
// four clusters of 65536 leave room for 37856, so the fifth has 37856 bytes in its first fragment
// and 27680 in its last.
void Tier::Keep(const std::string& bytes, fs::sorngateway::VcdLocationInfo* location) {
  std::string_view rest = bytes;
  auto* fragment = location->mutable_firstfrag();
  while (!rest.empty()) {
    // Equality is enough, because a part is cut to the room that is left and so the size can reach
    // the limit but not pass it.
    if (newest_.cid == 0 || newestSize_ == fileSize_) {
      fs::CredentialsMsg root;
      fs::SetattrMsg attr;
      attr.set_mode(0666);
      // Without chunks, the data lies under the file's own id, where Append looks for it at any
      // offset.
      attr.set_chunksize(0);
      attr.set_datainprimaryfid(true);
      // Follows the lock order, as mutex_ is already held, and is released before Append.
      fs::MutexLock lock(store_.tree.mutex);
      const uint32_t container = store_.places.Volumes().front().root;
      Node* const file = store_.tree.Make(container, fs::FTRegular, attr, User(root), nullptr);
      file->attr.set_subtype(fs::FSTRegStripelet);
      newest_ = file->fid;
      newestSize_ = 0;
      // From here on Admit treats reads of this id as reads of the tier.
      files_.insert(newest_);
    }
    const std::string_view part = rest.substr(0, fileSize_ - newestSize_);
    Append(part, fragment);
    rest.remove_prefix(part.size());
    // The last fragment is created only when something is left, since Locate and the vcd map test
    // whether it exists.
    fragment = rest.empty() ? nullptr : location->mutable_lastfrag();
  }
}

int Tier::Offload(const fs::Fid& fid, uint64_t keep) {
  // Set before data moves, so that the file server starts to consult the tier. It isn't reset,
  // even if this call fails.
  isUsed_ = true;
  fs::WriteLock still(moving);
  fs::MutexLock lock(mutex_);
  // A cluster purged earlier would look like a hole to Load, so a repeated offload starts from
  // complete local data. This also finds out whether the file exists, which the next lines rely
  // on.
  if (const int error = BringBack(fid)) return error;
  const ChunkTable::Place place = store_.chunks.Find(fid);
  const File::State state = place.file->state();
  // Maps each id that holds data to the most it can hold: the file's own id has everything or just
  // the first part, the chunks have chunkSize each.
  std::map<fs::Fid, uint64_t> chunks = {{fid, state.chunkSize == 0 ? state.size : kFirstPart}};
  for (const auto& [index, chunk] : place.file->Chunks()) chunks[chunk] = state.chunkSize;
  for (const auto& [id, size] : chunks) {
    // Creates the record even if the chunk turns out to have nothing but holes, so Has is true for
    // it and Scan answers from the record.
    Clusters& clusters = chunks_[id];
    const ChunkTable::Place part = store_.chunks.Find(id);
    // The inner minimum keeps the subtraction from wrapping when a part starts past the end of the
    // file. In a file of 300000 bytes, a part that starts at 262144 ends at 37856 and has one
    // cluster.
    const uint64_t end = std::min(size, state.size - std::min(state.size, part.start));
    for (uint64_t index = 0; index * kCluster < end; ++index) {
      Cluster cluster;
      // Holes get no entry, so Admit doesn't refuse reads of them and the local server answers.
      if (!Load(*part.chunk, index, &cluster)) continue;
      // With keep 3, clusters 0, 3 and 6 of each chunk stay. They are recorded as well, but not as
      // purged.
      cluster.purged = keep == 0 || index % keep != 0;
      if (cluster.purged) {
        Keep(cluster.bytes, &cluster.location);
        AddToVcdMap(id, index, cluster.location);
        // Must come after Load and Keep, which need the data.
        part.chunk->Clear(index * kCluster, (index + 1) * kCluster);
      }
      clusters[index] = std::move(cluster);
    }
  }
  return 0;
}

// The ids under which the file has data; none if it doesn't exist.
std::vector<fs::Fid> Tier::Parts(const fs::Fid& fid) const {
  const ChunkTable::Place place = store_.chunks.Find(fid);
  if (!place.file) return {};
  std::vector<fs::Fid> ids = {fid};
  for (const auto& [index, chunk] : place.file->Chunks()) ids.push_back(chunk);
  return ids;
}

bool Tier::Has(const fs::Fid& fid) {
  // Looks up the parts before taking mutex_; one offloaded part is enough for the whole file.
  const std::vector<fs::Fid> ids = Parts(fid);
  fs::MutexLock lock(mutex_);
  return std::any_of(ids.begin(), ids.end(), [this](const fs::Fid& id) VEXA_REQUIRES(mutex_) {
    return chunks_.contains(id);
  });
}

int Tier::Recall(const fs::Fid& fid) {
  // Waits for file server calls that hold `moving` shared, so no data changes place under them.
  fs::WriteLock still(moving);
  fs::MutexLock lock(mutex_);
  return BringBack(fid);
}

int Tier::BringBack(const fs::Fid& fid) {
  const std::vector<fs::Fid> ids = Parts(fid);
  // A file that exists but was not offloaded gives 0 instead, so calling this again does no harm.
  if (ids.empty()) return ESTALE;
  for (const fs::Fid& id : ids) {
    const auto chunk = chunks_.find(id);
    if (chunk == chunks_.end()) continue;
    for (auto& [index, cluster] : chunk->second) {
      // The local copy of a kept cluster was never cleared.
      if (!cluster.purged) continue;
      // Replays the request that Load prepared, so compressed blocks return compressed. The bytes
      // come from the record, not from the tier's files, which stay as they are.
      store_.chunks.Find(id).chunk->Write(cluster.written, Piece::Of(std::move(cluster.bytes)));
    }
    chunks_.erase(chunk);
    // Makes the location tokens of earlier scans stale, those for other files included.
    ++moves_;
  }
  return 0;
}

// ---- Answers of the servers

int Tier::Admit(const fs::ReadFileRequest& request) {
  const fs::Fid fid = request.fid();
  fs::MutexLock lock(mutex_);
  if (files_.contains(fid)) {
    // With a map a token may be left out, but one that is sent still has to match.
    if (hasVcdMap_ && !request.has_tieredaccesstoken()) return 0;
    return request.tieredaccesstoken() == TokenOf(fid) ? 0 : EACCES;
  }
  const auto chunk = chunks_.find(fid);
  if (chunk == chunks_.end()) return 0;
  // Rounds up to the first cluster behind the read. For offset 60000 and count 10000 this is
  // (70000 + 65535) / 65536 = 2, so clusters 0 and 1 are looked at.
  const auto end =
      chunk->second.lower_bound((request.offset() + request.count() + kCluster - 1) / kCluster);
  for (auto c = chunk->second.lower_bound(request.offset() / kCluster); c != end; ++c) {
    // One purged cluster refuses the whole read, even if the others are local.
    if (c->second.purged) return kInTier;
  }
  return 0;
}

int Tier::Scan(const fs::ScanFileClustersRequest& request, fs::ScanFileClustersResponse* response) {
  const fs::Fid fid = request.fid();
  const bool wantsBlocks = request.foroffload() || request.forrecall();
  const uint32_t count = request.has_count() ? request.count() : 1 << 20;
  // Tells of local data for offload and recall requests. A cluster that starts before the
  // requested offset is left out, even if the offset lies within it.
  const auto addOwned = [&](uint64_t index) {
    if (!wantsBlocks || index * kCluster < request.offset()) return;
    fs::OwnedBlocks* const run = response->add_ownedblocks();
    run->set_offset(index * kCluster);
    run->set_len(kCluster);
  };
  fs::MutexLock lock(mutex_);
  const auto chunk = chunks_.find(fid);
  response->set_hasvcds(isUsed_);
  if (chunk == chunks_.end()) {  // never offloaded, or brought back
    const ChunkTable::Place place = store_.chunks.Find(fid);
    if (!place.chunk) return ESTALE;
    Clusters clusters;
    // The size is rounded up, so 70000 bytes make two clusters. Holes within the range are skipped
    // below.
    const uint64_t end =
        std::min(request.idx() + count, (place.file->state().size + kCluster - 1) / kCluster);
    for (uint64_t index = request.idx(); index < end; ++index) {
      Cluster cluster;
      if (Load(*place.chunk, index, &cluster)) clusters[index] = std::move(cluster);
    }
    // The answer is built from the local map, so the shared state is no longer needed.
    lock.Unlock();
    for (auto& [index, cluster] : clusters) {
      addOwned(index);
      auto* const told = response->add_clusters();
      told->set_idx(index);
      for (const auto& block : cluster.written.blockinfo()) told->add_brep()->set_crc(block.crc());
    }
    response->set_vcdtokenexpirytime(InAnHour());
    return 0;
  }
  const uint64_t first = std::max(request.idx(), request.offset() / kCluster);
  auto c = chunk->second.lower_bound(first);
  uint64_t end = first;
  for (; c != chunk->second.end() && response->clusters_size() < static_cast<int>(clustersInScan_);
       ++c) {
    const auto& [index, cluster] = *c;
    // `count` limits the range of indexes, holes included, while clustersInScan_ limits the
    // clusters told. From 2 with a count of 3, cluster 5 ends the loop and hasmore becomes true.
    if (index - first >= count) break;
    auto* const told = response->add_clusters();
    told->set_idx(index);
    told->set_purged(cluster.purged);
    if (!cluster.purged) addOwned(index);
    if (cluster.written.has_compressortype()) {
      told->set_ctype(static_cast<fs::FileCompressionType>(cluster.written.compressortype()));
    }
    // The chunk's cinum and the index are also what AddToVcdMap makes a row's key from, so the two
    // have to stay alike.
    told->mutable_lvcdid()->set_cycleid(fid.cinum);
    told->mutable_lvcdid()->set_seqnum(index);
    for (const fs::WriteRequestBlockInfo& block : cluster.written.blockinfo()) {
      auto* const rep = told->add_brep();
      rep->set_crc(block.crc());
      rep->set_compressed(block.iscompressed());
      rep->set_clen(block.iscompressed() ? block.length() : 0);
    }
    // One past the last cluster told, so the token doesn't cover those that are left for the next
    // scan.
    end = index + 1;
  }
  response->set_hasmore(c != chunk->second.end());
  // Locate takes this apart again: the id, the first index, the end and the count of moves,
  // separated by spaces.
  response->set_vcdlocationtoken(fid.ToString() + " " + std::to_string(request.idx()) + " " +
                                 std::to_string(end) + " " + std::to_string(moves_));
  response->set_vcdtokenexpirytime(InAnHour());
  return 0;
}

int Tier::Locate(const fs::sorngateway::GetVcdLocationsRequest& request,
                 fs::sorngateway::GetVcdLocationsResponse* response) {
  std::istringstream token(request.vcdlocationtoken());
  const fs::Fid fid = ReadFid(token);
  uint64_t first = 0, end = 0, moves = 0;
  // Also catches a malformed id, as the stream has then failed already.
  if (!(token >> first >> end >> moves)) return EINVAL;
  fs::MutexLock lock(mutex_);
  const auto chunk = chunks_.find(fid);
  // Once data has been brought back, the locations may no longer hold, so the client has to scan
  // again.
  if (chunk == chunks_.end() || moves != moves_) return ESTALE;
  std::map<fs::Fid, uint32_t> tokens;
  const auto addToken = [&](fs::sorngateway::VcdLocationFragment* fragment) VEXA_REQUIRES(mutex_) {
    const fs::Fid file = fragment->fid();
    // Numbers the files in the order they turn up. If one cluster lies in A and the next in A and
    // B, A gets 0 and B gets 1, and the response has two tokens, not three.
    const auto [entry, isNew] = tokens.emplace(file, static_cast<uint32_t>(tokens.size()));
    if (isNew) response->add_stripeletaccesstokens(TokenOf(file));
    fragment->set_tokenidx(entry->second);
  };
  for (auto c = chunk->second.lower_bound(first); c != chunk->second.lower_bound(end); ++c) {
    if (!c->second.purged) continue;
    auto* const location = response->add_vcdlocationinfo();
    *location = c->second.location;
    // Changes the copy in the response; the recorded location stays without a token index.
    addToken(location->mutable_firstfrag());
    if (location->has_lastfrag()) addToken(location->mutable_lastfrag());
  }
  response->set_accesstokenexpirytime(InAnHour());
  return 0;
}

int Tier::Read(const fs::sorngateway::VcdDataReadRequest& request, std::string* data) {
  fs::MutexLock lock(mutex_);
  // There are two ways to ask: by a tier file's token and a range in that file, or by the original
  // id and a place within one cluster.
  if (request.has_objtoken()) {
    std::istringstream token(request.objtoken());
    const fs::Fid file = ReadFid(token);
    if (!files_.contains(file) || request.objtoken() != TokenOf(file)) return EACCES;
    // Succeeds without data, once the token has been checked.
    if (request.isreadahead()) return 0;
    fs::ReadFileResponse blocks;
    std::vector<Piece> pieces;
    store_.chunks.Find(file).chunk->Read(request.objoffset(), request.objlen(), -1, &blocks,
                                         &pieces);
    *data = Join(pieces);
    return 0;
  }
  // Just one range is handled here. TierGateway::Answer takes ENOENT as a sign to let its base
  // class answer.
  if (request.fid_size() != 1 || request.offset_size() != 1 || request.vcdoffset_size() != 1 ||
      request.vcdlen_size() != 1) {
    return ENOENT;
  }
  const auto chunk = chunks_.find(request.fid(0));
  if (chunk == chunks_.end()) return ENOENT;
  const auto cluster = chunk->second.find(request.offset(0) / kCluster);
  // substr would throw for a start past the end. A start right at the end gives no data, and a
  // length that is too large is cut.
  if (cluster == chunk->second.end() || request.vcdoffset(0) > cluster->second.bytes.size()) {
    return ENOENT;
  }
  *data = cluster->second.bytes.substr(request.vcdoffset(0), request.vcdlen(0));
  return 0;
}

// ---- The servers

TierFileServer::TierFileServer(vexa::cluster::Store* store, Tier* tier)
    : FileServer(store), tier_(*tier) {
  Reads(fs::FileClusterScanProc, &TierFileServer::Scan, &fs::ScanFileClustersRequest::fid);
}

void TierFileServer::Read(const Call& call, fs::ReadFileRequest* read, Reply* reply) {
  // Held from the read until Admit has judged it; otherwise the data could be moved in between and
  // zeros be returned as data.
  fs::ReadLock still(tier_.moving);
  FileServer::Answer(call, reply);
  if (read->has_dirfid()) {  // tells which file it is
    fs::ReadFileResponse found;
    found.ParseFromString(reply->body);
    // The base class has already put its error into the reply, which is left as it is.
    if (found.status() != 0) return;
    *read->mutable_fid() = found.child();
  }
  const int status = tier_.Admit(*read);
  fs::ReadFileResponse response;
  if (status == 0) {
    if (!tier_.Owns(read->fid())) return;
    response.set_lblocks(static_cast<uint32_t>(chunks_.Find(read->fid()).chunk->UsedBlocks()));
    // Parsers merge protobuf messages that follow each other, so this adds a field without
    // building the reply again.
    reply->body += response.SerializeAsString();
    return;
  }
  response.set_status(status);
  response.set_volid(places_.VolumeOf(read->fid().cid())->id);
  response.SerializeToString(&reply->body);
  // The base class has read the range as if it were local, so its data must not go out with the
  // refusal.
  reply->data.clear();
}

void TierFileServer::Change(const Call& call, const fs::Fid& fid, Reply* reply) {
  // The shared lock ends with the loop's body, before Recall takes the same one exclusively. Then
  // the check is repeated, because another offload may have come in between.
  for (;; tier_.Recall(fid)) {
    fs::ReadLock still(tier_.moving);
    if (!tier_.Has(fid)) return FileServer::Answer(call, reply);
  }
}

void TierFileServer::Answer(const Call& call, Reply* reply) {
  if (!tier_.isUsed()) return FileServer::Answer(call, reply);
  const auto parse = [&call](auto* request) {
    return request->ParseFromArray(call.body.data(), static_cast<int>(call.body.size()));
  };
  fs::ReadFileRequest read;
  fs::WriteFileRequest write;
  fs::SetattrRequest attrs;
  fs::PunchHoleRequest hole;
  switch (call.procedure) {
    case fs::FileReadProc:
    case fs::FileReadMCProc:
      if (!parse(&read)) break;
      return Read(call, &read, reply);
    case fs::FileWriteProc:
    case fs::FileWriteMCProc:
      if (!parse(&write)) break;
      return Change(call, write.fid(), reply);
    case fs::SetattrProc:
    case fs::SetattrSUProc:
      // Other attributes don't touch the data, so it can stay in the tier.
      if (!parse(&attrs) || !attrs.sattr().has_size64()) break;
      return Change(call, attrs.node(), reply);
    case fs::PunchHoleProc:
      if (!parse(&hole)) break;
      return Change(call, hole.fid(), reply);
    default:
      break;
  }
  FileServer::Answer(call, reply);
}

TierGateway::TierGateway(Tier* tier) : tier_(*tier) {
  On(fs::sorngateway::GetVcdLocationsProc, &TierGateway::Locate);
}

void TierGateway::AddOrders(Orders* orders) {
  Gateway::AddOrders(orders);
  tier_.AddOrders(orders);
}

void TierGateway::Answer(const Call& call, Reply* reply) {
  const int size = static_cast<int>(call.body.size());
  if (call.procedure == fs::sorngateway::VcdDataReadProc) {
    fs::sorngateway::VcdDataReadRequest request;
    std::string data;
    if (request.ParseFromArray(call.body.data(), size) && tier_.isUsed()) {
      const int status = tier_.Read(request, &data);
      // Refusals such as EACCES are answered here as well.
      if (status != ENOENT) {
        fs::sorngateway::VcdDataReadResponse response;
        response.set_status(status);
        if (tier_.seals()) {
          // Each response gets a fresh key, which travels in the response itself.
          const std::string key = RandomBytes(kKeySize);
          std::string sealed;
          Seal(key, data, &sealed);
          data.swap(sealed);
          response.mutable_encryptionkey()->set_key(key);
        }
        response.set_isdataencrypted(tier_.seals());
        // Counts what is really sent, so it has to follow the sealing and precede the move below.
        response.set_totaldatalen(static_cast<uint32_t>(data.size()));
        response.SerializeToString(&reply->body);
        if (!data.empty()) reply->AddData(std::move(data));
        return;
      }
    }
  }
  Gateway::Answer(call, reply);
  fs::sorngateway::FileTransferRequest job;
  if (call.procedure != fs::sorngateway::FileTransferProc ||
      !job.ParseFromArray(call.body.data(), size)) {
    return;
  }
  // The base class has answered by now, so the result of the move doesn't change the reply. The
  // data has moved when this call returns.
  if (job.opcode() == fs::sorngateway::OFFLOAD) tier_.Offload(job.primaryfid(), 0);
  if (job.opcode() == fs::sorngateway::RECALL) tier_.Recall(job.primaryfid());
}

}  // namespace vexa::cluster
