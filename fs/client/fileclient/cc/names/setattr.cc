/*
 * Changes attributes on the server and brings what the client holds into line with them. SetAttr
 * first flushes written data, puts a Cut on the inode's writes if the file is truncated, and then
 * waits for SetAttrOp. Its Finish copies the returned attributes into the inode and into `attr`,
 * and drops mappings and names that may no longer hold. LocalTruncate does the truncation's part
 * of this without a setattr request.
 */
#include "fs/client/fileclient/cc/names/setattr.h"

#include <cerrno>
#include <optional>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/idleflusher.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

int SetAttrOp::Prepare(VexClient& client) {
  route = {.procId = SetattrSUProc,
           .oldProcId = SetattrProc,
           .fid = fid,
           .isUpdate = true,
           .name = "SetattrProc"};
  // Finish overwrites `attr` with the reply, but still has to know what was asked for.
  mask_ = attr.mask;
  size_ = attr.fileSize;
  auto& request = Messages<SetattrRequest, SetattrResponse>();
  fid.CopyTo(request.mutable_node());
  request.set_needrespattrs(true);
  if (const int err = FillSetattr(attr, request.mutable_sattr())) return err;
  // For the other changes the field stays unset; `checkOwner` counts only for truncations, and
  // only where the check isn't skipped anyway.
  if (SkipOwnerAccessCheck(client, mask_)) {
    request.set_checkpermsforowner(false);
  } else if (mask_ & TruncateBit) {
    request.set_checkpermsforowner(checkOwner);
  }
  return client.AddCredentials(request.mutable_creds());
}

int SetAttrOp::Finish(VexClient& client, int err) {
  const auto& reply = Reply<SetattrResponse>();
  // All that follows is built on the returned attributes, so success without them counts as an
  // error.
  if (err == 0 && !reply.has_attr()) err = EPROTO;
  if (err) {
    TRACE_FAILURE(Client, err, "Setattr failed, error %s(%d), Fid %u.%u.%u", STRERROR(err), err,
                  fid.cid, fid.cinum, fid.uniq);
    return err;
  }
  if (const InodeRef inode = client.itab().Lookup(fid)) {
    if (mask_ & (UserBit | GroupBit | ModeBit)) inode->incrVersion(0);
    if (mask_ & TruncateBit) {
      inode->incrVersion(size_);
      inode->set_truncatedSize(size_);
    }
    inode->SetAttrsFromMsg(reply.attr(), beganNs());
    inode->AttrsChanged();
  }
  // Done even if the inode isn't in the table, as the map is kept by fid.
  if (mask_ & TruncateBit) client.fidmap().ClearAllEntriesForFid(fid);
  attr = {};
  GetAttrFromMsg(reply.attr(), beganNs(), &attr);
  // `attr` was emptied above, and the fid with it.
  attr.fid = fid;
  constexpr uint32_t kRights = UserBit | GroupBit | ModeBit | CompositePolicyIdBit;
  // A directory's rights bear on all names below it, so removing a single name wouldn't be enough.
  // The type comes from the reply, so callers needn't have set it.
  if (mask_ & kRights && attr.isDirectory()) client.names().ForgetAll();
  return 0;
}

bool SkipOwnerAccessCheck(VexClient& client, uint32_t mask) {
  return client.isFuseClient && (mask & (UserBit | GroupBit | MtimeBit | AtimeBit | ModeBit |
                                         TruncateBit | ServerCtimeBit)) != 0;
}

int SetAttr(VexClient& client, const Fid& fid, const VexClntFileAttr& attr, bool checkOwner,
            bool flush, VexClntFileAttr* after) {
  // Nothing to set, so the server is asked only if the caller wants the attributes.
  if (attr.mask == 0) return after ? GetAttr(client, fid, after) : 0;
  const bool cuts = attr.mask & TruncateBit;
  InodeRef inode;
  // Declared after `inode`, so that it is destroyed first, while the reference still holds the
  // writes it points to. It lasts until the function returns and so spans the whole request.
  std::optional<InodeWrites::Cut> cut;
  if (flush || cuts) inode = client.itab().Lookup(fid);
  if (inode) FlushBuffers(*inode);  // afterwards everything has arrived, or has failed for good
  // A deferred access time has to go out first; sent later, it would replace the one that is set
  // here.
  if (inode && attr.mask & (AtimeBit | ServerAtimeBit)) {
    client.idleFlusher().RunInodeDeferredOp(inode.get(), SETATIME);  // for earlier reads
  }
  if (cuts && inode) cut.emplace(&inode->writes(), attr.fileSize);
  SetAttrOp op(fid);
  op.attr = attr;
  op.checkOwner = checkOwner;
  const int err = op.Wait(client);
  if (!err && after) *after = std::move(op.attr);
  return err;
}

int LocalTruncate(VexClient& client, const Fid& fid, uint64_t size) {
  // Keeps the order of SetAttr: flush first, then cut, then change version and size. Without an
  // inode there is only the map to clear.
  if (const InodeRef inode = client.itab().Lookup(fid)) {
    FlushBuffers(*inode);
    const InodeWrites::Cut cut(&inode->writes(), size);
    inode->incrVersion(size);
    inode->set_truncatedSize(size);
  }
  client.fidmap().ClearAllEntriesForFid(fid);
  return 0;
}

}  // namespace vexa::fs
