#include "fs/client/fileclient/cc/tiers/tierread.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <limits>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/client/fileclient/cc/tiers/tiertokens.h"
#include "fs/common/errors.h"
#include "fs/common/security.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/gateway_procs.h"

namespace vexa::fs {

// ---- From the servers that have the tier's files

void TieredFragReadWA::Run(int) {
  const Fid& fid = read->frag.fid;
  if (StripeletTokenCache::Of(inode).offlineCids.IsContainerOffline(fid.cid)) {
    return Complete(ENODEV);
  }
  VexClntFileAttr attr;
  if (client().itab().FillFattrFromInodeCache(fid, false, &attr)) return Open(attr);
  attrs_.fid = fid;
  attrs_.forceSoftMount = ecStripeletSize != 0;
  Do<&TieredFragReadWA::GotAttrs>(&attrs_);
}

void TieredFragReadWA::GotAttrs(int err) {
  if (!err) return Open(attrs_.attr);
  StripeletTokenCache::Of(inode).offlineCids.MarkContainerOffline(read->frag.fid.cid);
  Complete(err);
}

void TieredFragReadWA::Open(const VexClntFileAttr& attr) {
  const StripeletTokenFrag& frag = read->frag;
  if (attr.nblocks * kTierBlock < ecStripeletSize) return Complete(ENOENT);
  file_ = client().itab().CreateOrKeep(frag.fid, attr);
  if (!file_) return Complete(ENOENT);
  const int numPages = PagesIn(frag.offset, frag.length);
  iov_.resize(static_cast<size_t>(numPages));
  fillIov(iov_.data(), numPages, to, frag.offset, frag.length);
  args_ = {.inode = file_.get(), .forceSoftMount = true, .skipCRCCheck = !checkCrc};
  args_.forceRemote = true;
  args_.forceSealed = inode->NeedsWireEncryption();
  if (read->accessToken) {
    args_.accessToken = &read->accessToken->token;
    args_.tokenExpiryMs = read->accessToken->expiryMs;
  }
  op_.args = &args_;
  op_.fid = frag.fid;
  op_.buffers = {
      .iov = iov_.data(), .numIov = numPages, .startOff = frag.offset, .length = frag.length};
  Do<&TieredFragReadWA::Replied>(&op_);
}

void TieredFragReadWA::Replied(int err) {
  file_.reset();
  const bool isShort = op_.count < read->frag.length || op_.lblocks * kTierBlock < ecStripeletSize;
  Complete(!err && isShort ? EFAULT : err);
}

// ---- From the gateway

void TieredGatewayReadWA::AskForObject(const TierFragRead& read) {
  request.Clear();
  request.set_requirecrccheck(false);
  request.set_objtoken(read.accessToken->token);
  request.set_objtokenexpirytime(read.accessToken->expiryMs);
  request.set_objoffset(static_cast<uint32_t>(read.frag.offset));
  request.set_objlen(read.frag.length);
  length = read.frag.length;
}

void TieredGatewayReadWA::AskForVcd(const StripeletTokenParam& token) {
  const TierClusterInfo& cluster = token.cluster();
  const TierToken& vcdToken = token.info->vcdTokens[cluster.scan];
  length = token.isTorn ? token.totalLength : token.fragLength;
  request.Clear();
  request.set_requirecrccheck(true);
  LocalVcdidMsg& id = *request.add_lvcdids();
  id.set_cycleid(cluster.lvcdid.cycleid);
  id.set_seqnum(cluster.lvcdid.seqnum);
  id.set_localext(cluster.lvcdid.localext);
  chunk.CopyTo(request.add_fid());
  request.add_offset(token.clusterIdx * kTierCluster);
  request.add_vcdoffset(token.startOffset);
  request.add_vcdlen(length);
  request.set_vcdlocationtoken(vcdToken.token);
  request.set_expirytime(vcdToken.expiryMs);
}

void TieredGatewayReadWA::Run(int) {
  tries_ = 0;
  request.set_isclient(true);
  request.set_isreadahead(false);
  const auto addCredentials = [this] { return client().AddCredentials(request.mutable_creds()); };
  if (waits() || !client().MustAskForUser(user().get())) return Send(addCredentials());
  DoWaiting<&TieredGatewayReadWA::Send>(addCredentials);
}

void TieredGatewayReadWA::Send(int err) {
  if (err) return Complete(err);
  gateway_.request = {.fid = chunk,
                      .procId = sorngateway::VcdDataReadProc,
                      .request = &request,
                      .reply = &reply_,
                      .status = [](const MessageLite& reply) -> int {
                        return static_cast<const sorngateway::VcdDataReadResponse&>(reply).status();
                      },
                      .setupIov = &Receive,
                      .setupIovArg = this};
  Do<&TieredGatewayReadWA::Replied>(&gateway_);
}

int TieredGatewayReadWA::Receive(void* arg, int length, bool hasRdmaPayload, int* numIov,
                                 iovec** iov) {
  auto* const op = static_cast<TieredGatewayReadWA*>(arg);
  *numIov = 0;
  if (op->reply_.status() != 0) return 0;
  const bool isSealed = op->reply_.isdataencrypted();
  const int plain = isSealed ? Security::GetDecryptedSize(length) : length;
  if (hasRdmaPayload || plain < 0 || static_cast<uint32_t>(plain) != op->length ||
      op->reply_.totaldatalen() != static_cast<uint32_t>(length)) {
    return EPROTO;
  }
  const auto size = static_cast<size_t>(length);
  if (isSealed) op->sealed_ = std::make_unique_for_overwrite<uint8_t[]>(size);
  op->iov_ = {isSealed ? op->sealed_.get() : op->to, size};
  *iov = &op->iov_;
  *numIov = 1;
  return 0;
}

void TieredGatewayReadWA::Replied(int err) {
  if (err == EAGAIN && (++tries_ < kSoftTries || client().mountMode().IsHard())) {
    pause_.ms = GatewayBackoffSecs(tries_) * int64_t{1000};
    return Do<&TieredGatewayReadWA::Send>(&pause_);
  }
  if (!err && reply_.isdataencrypted()) {
    int plain = 0;
    err = Security::Decrypt(&reply_.encryptionkey(), sealed_.get(), static_cast<int>(iov_.iov_len),
                            to, static_cast<int>(length), &plain);
  }
  sealed_.reset();
  if (err) {
    TRACE_FAILURE(Client, err, "TieredGWDataRead failed for fid %u.%u.%u length %u err %d",
                  chunk.cid, chunk.cinum, chunk.uniq, length, err);
  }
  Complete(err);
}

// ---- A part of a chunk

namespace {

class TieredReadWA : public AsyncOp<TieredReadWA> {
 public:
  static constexpr char kName[] = "tieredRead";

  TieredRead* read = nullptr;

  void Reset() {
    fetch_.Reset();
    stored_.reset();
  }

 private:
  friend AsyncOp;

  void Run(int) {
    read->count = read->buffers.length;
    read->localBytesRead = 0;
    if (TryGetVolumeTier(client(), read->chunk, &tier_)) return GotTier(0);
    DoWaiting<&TieredReadWA::GotTier>(
        [this] { return GetVolumeTier(client(), read->chunk, &tier_); });
  }
  void GotTier(int err) {
    if (err) return Complete(err);
    const uint64_t start = read->buffers.startOff;
    const uint64_t end = start + read->buffers.length;
    fetch_.inode = read->inode;
    fetch_.chunk = read->chunk;
    fetch_.reqOff = start / kTierBlock * kTierBlock;
    fetch_.reqLength =
        static_cast<uint32_t>((end + kTierBlock - 1) / kTierBlock * kTierBlock - fetch_.reqOff);
    const uint64_t numClusters = (end - 1) / kTierCluster - start / kTierCluster + 1;
    tries_ = {.isECTier = tier_.isECTier, .tokenFetches = static_cast<int>(numClusters) + 2};
    FetchTokens(0);
  }
  void FetchTokens(int) { Do<&TieredReadWA::GotTokens>(&fetch_); }
  void GotTokens(int err) {
    if (err) return Complete(err);
    const StripeletTokenParam& last = fetch_.tokens.back();
    stored_ = std::make_unique_for_overwrite<uint8_t[]>(last.storedAt + last.totalLength);
    Attempt(0);
  }

  // ---- One way to all that is left

  void Attempt(int) {
    TRACE(Client, DEBUG, "TieredChunkRead: state %d", static_cast<int>(tries_.state));
    error_ = 0;
    next_ = 0;
    hasFailed_.assign(fetch_.tokens.size(), false);
    reads_ = PlanFragReads(fetch_.tokens, tries_.state != ReadState::Clean);
    nextVcd_ = 0;
    if (tries_.state == ReadState::GWCrc) {
      std::erase_if(reads_, [](const TierFragRead& frag) { return frag.isOffloaded; });
    } else {
      nextVcd_ = fetch_.tokens.size();
    }
    ReadNext();
  }

  void ReadNext() {
    if (next_ == reads_.size()) return ReadNextVcd();
    const TierFragRead& frag = reads_[next_];
    uint8_t* const to = stored_.get() + frag.to;
    if (!frag.isOffloaded) return ReadLocal(frag);
    if (tries_.state != ReadState::GW) {
      frag_.inode = read->inode;
      frag_.read = &frag;
      frag_.to = to;
      frag_.checkCrc = tries_.state == ReadState::BackendCrc;
      frag_.ecStripeletSize = tier_.isECTier ? tier_.ecStripeletSize : 0;
      return Do<&TieredReadWA::HasRead>(&frag_);
    }
    // The next way needs neither.
    if (!frag.accessToken || frag.frag.offset > std::numeric_limits<uint32_t>::max()) {
      return HasRead(EIO);
    }
    gateway_.chunk = read->chunk;
    gateway_.to = to;
    gateway_.AskForObject(frag);
    Do<&TieredReadWA::HasRead>(&gateway_);
  }
  void HasRead(int err) {
    const TierFragRead& frag = reads_[next_++];
    if (err) {
      for (size_t i = 0; i < frag.numTokens; ++i) hasFailed_[frag.firstToken + i] = true;
      TRACE(Client, DEBUG, "TieredDataRead: failed for fid %u.%u.%u offset %lu length %u err %d",
            frag.frag.fid.cid, frag.frag.fid.cinum, frag.frag.fid.uniq, frag.frag.offset,
            frag.frag.length, err);
    }
    Note(err);
  }

  void ReadNextVcd() {
    std::vector<StripeletTokenParam>& tokens = fetch_.tokens;
    while (nextVcd_ < tokens.size() && !NeedsVcd(tokens[nextVcd_])) ++nextVcd_;
    if (nextVcd_ == tokens.size()) return Process();
    gateway_.chunk = read->chunk;
    gateway_.to = stored_.get() + tokens[nextVcd_].storedAt;
    gateway_.AskForVcd(tokens[nextVcd_]);
    Do<&TieredReadWA::HasReadVcd>(&gateway_);
  }
  static bool NeedsVcd(const StripeletTokenParam& token) {
    return !token.isDone && token.isOffloaded && (token.isTorn || token.fragLength > 0);
  }
  void HasReadVcd(int err) {
    StripeletTokenParam& token = fetch_.tokens[nextVcd_];
    hasFailed_[nextVcd_++] = err != 0;
    if (!err && token.isTorn) {
      token.isTorn = false;
      token.fragLength = token.totalLength;
    }
    Note(err);
  }

  // The others are read nevertheless, unless we shall begin anew.
  void Note(int err) {
    if (err == EACCES || err == EMOVED2 || err == EFAULT) return Judge(err);
    if (err) error_ = err;
    ReadNext();
  }

  // ---- Clusters that are still with their own server go to their place at once

  void ReadLocal(const TierFragRead& frag) {
    const ReadBuffers& all = read->buffers;
    const uint64_t start = std::max(frag.frag.offset, all.startOff);
    const uint64_t end = std::min(frag.frag.offset + frag.frag.length, all.startOff + all.length);
    const auto page = static_cast<int>(PageOf(start) - PageOf(all.startOff));
    args_ = {.inode = read->inode};
    op_.args = &args_;
    op_.fid = read->chunk;
    op_.buffers = {.iov = all.iov + page,
                   .numIov = PagesIn(start, end - start),
                   .startOff = start,
                   .length = static_cast<uint32_t>(end - start),
                   .pages = all.pages ? all.pages + page : nullptr};
    Do<&TieredReadWA::HasReadLocal>(&op_);
  }
  void HasReadLocal(int err) {
    if (err == EMOVED2) return Judge(err);
    if (err) return Complete(err);
    if (op_.local) read->localBytesRead += op_.count;
    if (op_.count < op_.buffers.length) {  // the file ends here by now
      const uint64_t end = op_.buffers.startOff + op_.count - read->buffers.startOff;
      read->count = std::min(read->count, static_cast<uint32_t>(end));
    }
    ++next_;
    ReadNext();
  }

  // ---- What has come of it

  void Process() {
    bool isDone = true;
    for (size_t i = 0; i < fetch_.tokens.size(); ++i) {
      StripeletTokenParam& token = fetch_.tokens[i];
      if (token.isDone) continue;
      const bool isLocal = !token.isOffloaded && token.fragLength > 0;
      token.isDone =
          isLocal || (!hasFailed_[i] && !token.isTorn &&
                      TieredDataProcess(token, stored_.get() + token.storedAt, read->buffers));
      isDone &= token.isDone;
    }
    if (isDone) return Complete(0);
    Judge(error_ ? error_ : EIO);
  }

  void Judge(int err) {
    const TierVerdict verdict = JudgeTierRead(err, client().mountMode().IsHard(), &tries_);
    if (verdict.error) {
      const Fid& fid = read->chunk;
      TRACE(Client, ERROR, "TieredRead Failed for fid %u.%u.%u, off %lu len %u err %d", fid.cid,
            fid.cinum, fid.uniq, read->buffers.startOff, read->buffers.length, err);
      return Complete(verdict.error);
    }
    if (verdict.newTokens) {
      TieredTokenInvalidate(read->inode, read->chunk, fetch_.reqOff, fetch_.reqLength);
      read->count = read->buffers.length;
      if (!verdict.newAttrs) return FetchTokens(0);
      attrs_.fid = read->inode->primaryFid();
      attrs_.forceSoftMount = true;
      return Do<&TieredReadWA::FetchTokens>(&attrs_);  // which updates the inode
    }
    if (verdict.delayMs == 0) return Attempt(0);
    pause_.ms = verdict.delayMs;
    Do<&TieredReadWA::Attempt>(&pause_);
  }

  VolumeTier tier_;
  TierTries tries_;
  FetchTieredTokensWA fetch_;
  std::unique_ptr<uint8_t[]> stored_;  // the data of all clusters, as the tier has it

  // Of the present attempt.
  std::vector<TierFragRead> reads_;
  size_t next_ = 0;              // of them,
  size_t nextVcd_ = 0;           // then of the clusters that the gateway has to find
  std::vector<bool> hasFailed_;  // of the clusters
  int error_ = 0;

  ReadArgs args_;
  ReadChunkOp op_;
  TieredFragReadWA frag_;
  TieredGatewayReadWA gateway_;
  GetAttrOp attrs_;
  Pause pause_;
};

}  // namespace

void UseTiers() {
  TieredRead::wait = [](VexClient& client, TieredRead* read) {
    TieredReadWA wa;
    wa.read = read;
    return wa.Wait(client);
  };
  TieredRead::start = [](VexClient& client, TieredRead* read, DispatchCallback cb, void* arg) {
    TieredReadWA* const wa = TieredReadWA::New();
    wa->read = read;
    wa->Start(client, cb, arg);
  };
}

}  // namespace vexa::fs
