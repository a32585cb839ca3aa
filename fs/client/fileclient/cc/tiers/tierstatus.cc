/*
 * Tells whether a regular file still has data on the file servers, by asking which of its blocks
 * they own. TierStatus first turns away what has no answer, then hands the primary fid, if the
 * layout puts data there, and the chunks to CompletelyOffloaded until the result is known. That
 * reads pages from GetOwnedBlockOffsets up to the first one with blocks. For a mirror an empty
 * list settles nothing, so AskGateway walks the piece again. GoOn carries the position between
 * pages.
 */
#include "fs/client/fileclient/cc/tiers/tierstatus.h"

#include <cerrno>
#include <cstdio>
#include <string>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/servers/tiering_gateway_call.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/client/fileclient/cc/tiers/tierrecord.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/gateway_procs.h"
#include "fs/proto/sorngateway.pb.h"
#include "fs/proto/zuve.pb.h"

namespace vexa::fs {
namespace {

// Appends `run` to `last`, which ends where it begins.
void Join(const OwnedBlocks& run, OwnedBlocks* last) {
  // The caller has checked this sum against 16 MiB, so 32 bits hold it. The offset of `last` stays
  // as it is.
  const uint32_t length = last->len() + run.len();
  last->mutable_vcdlist()->MergeFrom(run.vcdlist());
  last->mutable_blockinfo()->MergeFrom(run.blockinfo());
  last->mutable_ctype()->MergeFrom(run.ctype());
  last->mutable_packed()->MergeFrom(run.packed());
  last->set_len(length);
}

// Finds the place of the next page. False when there is none, or after an error.
bool GoOn(const OwnedBlocksPage& page, uint64_t* offset, int* err) {
  // A server may say that there is more without naming a place. The walk then stops with hasMore
  // still set, and the piece counts as not offloaded.
  if (!page.hasMore || page.next == 0) return false;
  // The place has to move forward, or the callers could loop for ever: from offset 4096, a next of
  // 4096 gives EPROTO, while 8192 is fine.
  if (page.next <= *offset) *err = EPROTO;
  *offset = page.next;
  return *err == 0;
}

// For mirrors. `offloaded`: the gateway has none of the pieces that the file server lists.
int AskGateway(VexClient& client, const Fid& fid, bool* offloaded) {
  int err = 0;
  const uint64_t volume = client.cidCache().GetVolIdForCid(fid.cid, &err);
  if (err) {
    TRACE(Client, ERROR, "Error in Getting volId for cid %u err %d", fid.cid, err);
    return err;
  }
  for (uint64_t offset = 0;;) {
    OwnedBlocksPage page;
    err = GetOwnedBlockOffsets(client, {.fid = fid, .offset = offset}, &page);
    if (err) return err;
    *offloaded = !page.hasMore;
    // A page can name clusters but no blocks. There is nothing to ask the gateway about then, yet
    // a later page may have some.
    if (page.blocks.empty()) {
      if (!GoOn(page, &offset, &err)) return err;
      continue;
    }

    sorngateway::IsVcdPresentRequest request;
    sorngateway::IsVcdPresentResponse reply;
    request.set_volumeid(volume);
    for (const OwnedBlocks& run : page.blocks) {
      request.mutable_lvcdids()->MergeFrom(run.vcdlist());
    }
    err = client.AddCredentials(request.mutable_creds());
    if (!err) err = SendReqToSORNGw(client, fid, sorngateway::IsVcdPresentProc, request, &reply);
    // Each vcd needs its own answer. With a short reply, a vcd without one would pass for absent,
    // and the piece for offloaded.
    if (!err && reply.ispresent_size() != request.lvcdids_size()) err = EPROTO;
    if (err) {
      TRACE(Client, ERROR, "Error in response of IsVcdPresentProc for vol %llu err %d",
            static_cast<unsigned long long>(volume), err);
      return err;
    }
    for (const bool isPresent : reply.ispresent()) {
      if (isPresent) {
        *offloaded = false;
        return 0;
      }
    }
    if (!GoOn(page, &offset, &err)) return err;
  }
}

// TierStatus returns through here in all cases, so each outcome is printed. The prefix goes to
// stderr only; the result carries the bare message.
TierOpResult End(zuve::FileTierOpStatus status, std::string message) {
  printf("%s\n", message.c_str());
  if (status == zuve::OP_FAIL) fprintf(stderr, "Unable to determine status. %s\n", message.c_str());
  return {.status = status, .message = std::move(message)};
}

}  // namespace

// Appends to page->blocks without clearing them, so a page may be used again only while it has
// none. On an error the page is left as it was.
int GetOwnedBlockOffsets(VexClient& client, const OwnedBlocksQuery& query, OwnedBlocksPage* page) {
  constexpr uint32_t kLongestRun = 16 << 20;

  const Fid& fid = query.fid;
  ScanFileClustersRequest request;
  ScanFileClustersResponse reply;
  fid.CopyTo(request.mutable_fid());
  request.set_offset(query.offset);
  request.set_foroffload(query.forOffload);
  request.set_forrecall(!query.forOffload);
  request.set_includeallblocks(query.includeAllBlocks);
  request.set_isfileop(true);
  int err = client.AddCredentials(request.mutable_creds());
  if (!err) {
    err = CallFileServer(client,
                         {.procId = FileClusterScanProc, .fid = fid, .name = "FileClusterScanProc"},
                         request, &reply);
  }
  if (err) {
    TRACE(Client, ERROR, "GetOwnedBlockOffsets failed with err %d for fid %u.%u.%u", err, fid.cid,
          fid.cinum, fid.uniq);
    return err;
  }

  uint64_t end = 0;  // end of the previous run; 0: none
  for (OwnedBlocks& run : *reply.mutable_ownedblocks()) {
    const bool follows = end != 0 && run.offset() == end;
    end = run.offset() + run.len();
    // The previous run was either joined to blocks.back() or pushed as it, so back() ends where
    // this one begins. 12 MiB and an adjacent 4 MiB become one run of 16 MiB; more after that
    // starts a new entry. The sum is taken in 64 bits so that it can't wrap.
    if (follows && uint64_t{page->blocks.back().len()} + run.len() <= kLongestRun) {
      Join(run, &page->blocks.back());
    } else {
      page->blocks.push_back(std::move(run));
    }
  }
  // Without blocks, the last cluster of the reply gives the place: if its index is 3, the next
  // page begins at 4 * kTierCluster.
  if (end == 0 && !reply.clusters().empty()) {
    end = (reply.clusters().rbegin()->idx() + 1) * kTierCluster;
  }
  page->next = end;
  page->hasMore = reply.hasmore();
  page->hasVcds = reply.hasvcds();
  if (reply.has_primaryfid()) page->primaryFid = reply.primaryfid();
  return 0;
}

int CompletelyOffloaded(VexClient& client, const Fid& fid, bool isMirror, LocalData* out) {
  OwnedBlocksPage page;
  uint64_t offset = 0;
  int err;
  // GoOn is tested last because it moves the offset. A new round starts only when the page has no
  // blocks, so no old ones are left in it.
  do {
    err = GetOwnedBlockOffsets(client, {.fid = fid, .offset = offset, .forOffload = true}, &page);
  } while (!err && page.blocks.empty() && GoOn(page, &offset, &err));
  if (!err) {
    out->offloaded = page.blocks.empty() && !page.hasMore;
    out->hasVcds = page.hasVcds;
    if (isMirror && out->offloaded) err = AskGateway(client, fid, &out->offloaded);
  }
  if (err) {
    TRACE(Client, ERROR, "CompletelyOffloaded: failed with err %d for fid %u.%u.%u", err, fid.cid,
          fid.cinum, fid.uniq);
  }
  return err;
}

TierOpResult TierStatus(VexClient& client, const TierOpArgs& args) {
  int err = 0;
  const InodeRef file = args.inode ? InodeRef::Share(args.inode)
                                   : Open(client, args.path, nullptr, false, nullptr, &err);
  if (!file) return End(zuve::OP_FAIL, std::string("TierStatus failed, ") + STRERROR(err));
  if (file->fattr().fileType != FTRegular) {
    return End(zuve::INVALID_FILE, "Tiered status can be determined only for regular files.");
  }
  if (file->fileSize() == 0) return End(zuve::FILE_EMPTY, "File empty.");
  bool isMirror = false;
  err = IsMirrorVolume(client, file->primaryFid().cid, &isMirror);
  if (err) return End(zuve::OP_FAIL, "Unable to get volume properties");

  if (args.verbose) printf("\tFID\tHas Local Data\n");
  // Negative, so that it can't be taken for an errno.
  constexpr int kEnough = -1;  // ends the walk when the answer is known
  bool isTiered = true, hasLocalData = false, failed = false;
  const auto look = [&](const Fid& fid) {
    LocalData data;
    const int error = CompletelyOffloaded(client, fid, isMirror, &data);
    failed = error != 0;
    if (failed) return error;
    isTiered = data.hasVcds;
    hasLocalData |= !data.offloaded;
    // A piece without a tier ends the walk even when verbose, before its line is printed.
    if (!isTiered) return kEnough;
    // Without verbose, the first local data decides. With it, the walk goes on so that the other
    // pieces are listed, too.
    if (!args.verbose) return hasLocalData ? kEnough : 0;
    printf("%u.%u.%u\t\t%s\n", fid.cid, fid.cinum, fid.uniq, data.offloaded ? "No" : "Yes");
    return 0;
  };
  if (LayoutOf(*file).dataInPrimaryFid) err = look(file->primaryFid());
  if (!err) err = ForEachChunk(client, file.get(), look);
  if (err && err != kEnough) {
    // `failed` tells an error met in look from one that ForEachChunk met by itself.
    return End(zuve::OP_FAIL, failed ? "Error determining status (" + std::to_string(err) + ")"
                                     : "TierStatus failed for file " + args.path);
  }
  if (!isTiered) return End(zuve::FILE_NOT_TIERED, "File is not on a tiered volume.");
  return hasLocalData ? End(zuve::HAS_LOCAL_DATA, "File has local data.")
                      : End(zuve::NO_LOCAL_DATA, "File does not have local data.");
}

}  // namespace vexa::fs
