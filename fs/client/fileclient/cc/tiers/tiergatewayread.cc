/*
 * Sends one read to the gateway and puts the answer in the caller's buffer, or, when `to` is null,
 * just has the data made ready. The caller sets chunk and `to` and picks AskForObject or
 * AskForVcd, which fill in the request and length. Run adds flags and credentials, and Send makes
 * the call. Receive checks the size of arriving data and says where it goes; Replied retries,
 * decrypts and completes.
 */
#include "fs/client/fileclient/cc/tiers/tiergatewayread.h"

#include <cerrno>
#include <limits>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/security.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/gateway_procs.h"

namespace vexa::fs {

bool TieredGatewayReadWA::CanAskForObject(const TierFragRead& read) {
  // The request has a 32-bit field for the offset, so 4294967295 is the last one that fits.
  return read.accessToken && read.frag.offset <= std::numeric_limits<uint32_t>::max();
}

void TieredGatewayReadWA::AskForObject(const TierFragRead& read) {
  request.Clear();
  request.set_requirecrccheck(false);
  request.set_objtoken(read.accessToken->token);
  request.set_objtokenexpirytime(read.accessToken->expiryMs);
  request.set_objoffset(static_cast<uint32_t>(read.frag.offset));
  request.set_objlen(read.frag.length);
  length = read.frag.length;
}

// `chunk` must be set before this call, as it is copied into the request.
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
  // These are set here and not earlier because the AskFor methods clear the request.
  request.set_isclient(true);
  request.set_isreadahead(!to);
  const auto addCredentials = [this] { return client().AddCredentials(request.mutable_creds()); };
  // Getting credentials may have to wait for the user's. An operation that mustn't wait leaves
  // that to DoWaiting and goes on in Send with the result.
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
                      .setupIov = to ? &Receive : nullptr,
                      .setupIovArg = this};
  Do<&TieredGatewayReadWA::Replied>(&gateway_);
}

int TieredGatewayReadWA::Receive(void* arg, int length, bool hasRdmaPayload, int* numIov,
                                 iovec** iov) {
  auto* const op = static_cast<TieredGatewayReadWA*>(arg);
  *numIov = 0;
  // A failed reply gets no buffers; the status function set in Send reports the failure.
  if (op->reply_.status() != 0) return 0;
  const bool isSealed = op->reply_.isdataencrypted();
  // The data has to fill `to` exactly. If 65536 bytes were asked for, a plain payload must be
  // 65536 long, and an encrypted one must have a decrypted size of 65536.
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
  // A soft mount gives up when EAGAIN has come kSoftTries times, a hard mount goes on. Retries
  // enter at Send, so they use the same request and credentials again.
  if (err == EAGAIN && (++tries_ < kSoftTries || client().mountMode().IsHard())) {
    return DoPause<&TieredGatewayReadWA::Send>(GatewayBackoffSecs(tries_) * int64_t{1000});
  }
  if (!err && to && reply_.isdataencrypted()) {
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

}  // namespace vexa::fs
