/*
 * Reads one part of a tiered read in one of three ways. TierPartWA::Run picks the chunk's own
 * server for local data, the gateway for a vcd or when `way` says so, and otherwise opens the
 * tier's file and reads it from its server. The steps of each way finish in End, which gets the
 * error.
 */
#include "fs/client/fileclient/cc/tiers/tierpart.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

void TierPartWA::Run(int) {
  if (IsLocal()) return ReadLocal();
  // A given vcd goes to the gateway whatever `way` is.
  if (!vcd && way != ReadState::GW) {
    open_.inode = read->inode;
    open_.fid = frag.frag.fid;
    open_.ecStripeletSize = ecStripeletSize;
    return Do<&TierPartWA::ReadFile>(&open_);
  }
  gateway_.chunk = read->chunk;
  gateway_.to = to;
  if (vcd) {
    gateway_.AskForVcd(*vcd);
  } else if (TieredGatewayReadWA::CanAskForObject(frag)) {
    gateway_.AskForObject(frag);
  } else {
    return End(EIO);  // the next way doesn't need this
  }
  Do<&TierPartWA::End>(&gateway_);
}

// ---- From the chunk's own server

void TierPartWA::ReadLocal() {
  const ReadBuffers& all = read->buffers;
  const uint64_t start = std::max(frag.frag.offset, all.startOff);
  const uint64_t stop = std::min(frag.frag.offset + frag.frag.length, all.startOff + all.length);
  // The part must overlap the buffers, as the lengths are unsigned. If the buffers begin in page
  // 10 and the overlap in page 12, this is 2, and the first two entries are skipped.
  const auto page = static_cast<int>(PageOf(start) - PageOf(all.startOff));
  args_ = {.inode = read->inode};
  op_.args = &args_;
  op_.fid = read->chunk;
  op_.buffers = {.iov = all.iov + page,
                 .numIov = PagesIn(start, stop - start),
                 .startOff = start,
                 .length = static_cast<uint32_t>(stop - start),
                 .pages = all.pages ? all.pages + page : nullptr};
  Do<&TierPartWA::LocalDataRead>(&op_);
}

void TierPartWA::LocalDataRead(int err) {
  bytesLocal = op_.local ? op_.count : 0;
  // Counted from the start of the read's buffers: if they begin at 1000 and 4096 bytes were read
  // at 5096, this is 8192. A short read sets isCut and isn't an error here.
  end = static_cast<uint32_t>(op_.buffers.startOff - read->buffers.startOff) + op_.count;
  isCut = op_.count < op_.buffers.length;
  End(err);
}

// ---- From the server that has the tier's file

void TierPartWA::ReadFile(int err) {
  if (err) return End(err);
  const StripeletTokenFrag& what = frag.frag;
  const int numPages = PagesIn(what.offset, what.length);
  if (!pages) {
    iov_.resize(static_cast<size_t>(numPages));
    fillIov(iov_.data(), numPages, to, what.offset, what.length);
  }
  args_ = {.inode = open_.file.get(),
           .forceSoftMount = true,
           .skipCRCCheck = way != ReadState::BackendCrc};
  args_.forceRemote = true;
  // Asks the inode being read, not the tier's file, whether encryption is needed.
  args_.forceSealed = read->inode->NeedsWireEncryption();
  if (frag.accessToken) {
    // Points into `frag`, which must stay unchanged until the read has ended.
    args_.accessToken = &frag.accessToken->token;
    args_.tokenExpiryMs = frag.accessToken->expiryMs;
  }
  op_.args = &args_;
  op_.fid = what.fid;
  op_.buffers = {.iov = pages ? pages : iov_.data(),
                 .numIov = numPages,
                 .startOff = what.offset,
                 .length = what.length};
  Do<&TierPartWA::TierFileRead>(&op_);
}

void TierPartWA::TierFileRead(int err) {
  // Held until now because args_ has just a plain pointer to this inode.
  open_.file.reset();
  // Missing bytes can't be accepted here, so a short read becomes EFAULT, as does a file smaller
  // than a stripelet. A real error is passed on as it is.
  const bool isShort = op_.count < frag.frag.length || op_.lblocks * kTierBlock < ecStripeletSize;
  End(!err && isShort ? EFAULT : err);
}

}  // namespace vexa::fs
