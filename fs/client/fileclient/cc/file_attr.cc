/*
 * Turns attributes in a server's reply into a VexClntFileAttr, and the attributes that a caller
 * wants changed into a request. Replies are merged: a field missing from the message leaves the
 * old value, so one struct can be refreshed by partial answers. For a directory entry the same
 * merge runs first, and the resulting type then decides whether a volume link's target is
 * attached. In the other direction `mask` alone selects what is sent, after all checks have
 * passed. Both directions share one pair of time conversions.
 */
#include "fs/client/fileclient/cc/file_attr.h"

#include <cerrno>

#include "fs/proto/common.pb.h"

namespace vexa::fs {

bool VexClntFileAttr::isDirectory() const { return fileType == FTDirectory; }
bool VexClntFileAttr::isSymboliclink() const { return fileType == FTSymlink; }
bool VexClntFileAttr::isVolLink() const { return fileType == FTVolLink; }
bool VexClntFileAttr::isRegular() const { return fileType == FTRegular; }
bool VexClntFileAttr::isKvstore() const { return fileType == FTKvstore; }
bool VexClntFileAttr::isDevice() const { return fileType == FTDevice; }
// The type is tested first because the subtype says nothing without it. A key-value store with any
// other subtype is no table.
bool VexClntFileAttr::isTable() const {
  return fileType == FTKvstore && (filesubType == FSTKvTable || filesubType == FSTKvIndexTable);
}
bool VexClntFileAttr::isS3Object() const {
  return (fileType == FTRegular || fileType == FTFilelet) && filesubType == FSTRegS3Object;
}
bool VexClntFileAttr::isStripelet() const {
  return fileType == FTRegular && filesubType == FSTRegStripelet;
}

// Ten units make a millisecond and the remainder is dropped: 5 s and 1239 units give 5000 + 123 =
// 5123 ms. Widening the seconds first makes the product a 64-bit one.
uint64_t FileTimeMsgTo64(const FileTimeMsg& time) {
  return uint64_t{time.sec()} * 1000 + time.husec() / 10;
}

// The inverse, but what was dropped stays lost: 5123 ms becomes 5 s and 1230 units, not 1239.
// FillSetattr checks against kLatestTime before it calls this.
void SetFileTimeMsg(uint64_t ms, FileTimeMsg* time) {
  time->set_sec(ms / 1000);
  time->set_husec(ms % 1000 * 10);
}

void GetAttrFromMsg(const AttrMsg& msg, int64_t asOfNs, VexClntFileAttr* attr) {
  // Set unconditionally, without a comparison with the previous value, so an older reply would
  // replace a newer one here.
  attr->asOfNs = asOfNs;
  if (msg.has_type()) attr->fileType = msg.type();
  if (msg.has_subtype()) attr->filesubType = msg.subtype();
  if (msg.has_parent()) attr->parentFid = msg.parent();
  if (msg.has_mode()) attr->mode = msg.mode();
  if (msg.has_uid()) attr->uid = msg.uid();
  if (msg.has_gid()) attr->gid = msg.gid();
  if (msg.has_nlink()) attr->nlink = msg.nlink();
  if (msg.has_size()) attr->fileSize = msg.size();
  if (msg.has_chunksize()) attr->chunkSize = msg.chunksize();
  if (msg.has_ctime()) attr->ctime = FileTimeMsgTo64(msg.ctime());
  if (msg.has_mtime()) attr->mtime = FileTimeMsgTo64(msg.mtime());
  if (msg.has_atime()) attr->atime = FileTimeMsgTo64(msg.atime());
  if (msg.has_nblocks()) attr->nblocks = msg.nblocks();
  if (msg.has_lblocks()) attr->lblocks = msg.lblocks();
  if (msg.has_numreplicas()) attr->replication = msg.numreplicas();
  if (msg.has_keytype()) attr->keytype = msg.keytype();
  if (msg.has_majornumber()) attr->major = msg.majornumber();
  if (msg.has_minornumber()) attr->minor = msg.minornumber();
  if (msg.has_compositepolicyid()) attr->compositePolicyId = msg.compositepolicyid();
  if (msg.has_compressortype()) attr->compressorType = msg.compressortype();
  if (msg.has_cancompress()) attr->canCompress = msg.cancompress();
  if (msg.has_hasace()) attr->hasAce = msg.hasace();
  if (msg.has_wiresecurityenabled()) attr->wireSecurityEnabled = msg.wiresecurityenabled();
  if (msg.has_diskflushenabled()) attr->diskFlushEnabled = msg.diskflushenabled();
  if (msg.has_datainprimaryfid()) attr->dataInPrimaryFid = msg.datainprimaryfid();
  if (msg.has_atimeupdateneeded()) attr->atimeUpdateNeeded = msg.atimeupdateneeded();
  if (msg.has_audit()) attr->audit = msg.audit();
  // Set even if the message had no fields at all.
  attr->valid = true;
}

void GetEntryFromMsg(const AttrMsg& msg, int64_t asOfNs, const Fid& fid, VexClntFileAttr* attr) {
  GetAttrFromMsg(msg, asOfNs, attr);
  attr->fid = fid;
  // The struct may have described a volume link before, and GetAttrFromMsg leaves this pointer
  // alone.
  attr->volAttr.reset();
  // Reads the merged type, so the merge has to come first. If the message has no type, the
  // struct's earlier one counts.
  if (attr->isVolLink()) {
    attr->volAttr = std::make_shared<VexClntVolAttr>(
        VexClntVolAttr{msg.volname(), msg.vollinkattr().type(), fid});
  }
}

int FillSetattr(const VexClntFileAttr& attr, SetattrMsg* msg) {
  constexpr uint32_t kUnset = ~0u;  // what callers of the C interfaces pass for "leave it alone"
  const uint32_t mask = attr.mask;
  // All refusals come before the first change to `msg`, so EINVAL leaves the request as it was. An
  // attribute that isn't selected may hold any value.
  if ((mask & UserBit && attr.uid == kUnset) || (mask & GroupBit && attr.gid == kUnset) ||
      (mask & ModeBit && attr.mode == kUnset)) {
    return EINVAL;
  }
  // Times before 1970 look like very late ones.
  if ((mask & MtimeBit && attr.mtime > kLatestTime) ||
      (mask & AtimeBit && attr.atime > kLatestTime)) {
    // Minus one millisecond, for example, is 2^64 - 1 when unsigned, far above kLatestTime.
    return EINVAL;
  }
  // A new size also makes the server set both times by its own clock, without ServerMtimeBit or
  // ServerCtimeBit in the mask.
  if (mask & TruncateBit) {
    msg->set_size64(attr.fileSize);
    msg->set_setservermtime(true);
    msg->set_setserverctime(true);
  }
  if (mask & ModeBit) msg->set_mode(attr.mode);
  if (mask & UserBit) msg->set_uid(attr.uid);
  if (mask & GroupBit) msg->set_gid(attr.gid);
  // An explicit time wins: with both bits set, ServerMtimeBit is ignored. The access time below
  // follows the same rule.
  if (mask & MtimeBit) {
    SetFileTimeMsg(attr.mtime, msg->mutable_mtime());
  } else if (mask & ServerMtimeBit) {
    msg->set_setservermtime(true);
  }
  if (mask & AtimeBit) {
    SetFileTimeMsg(attr.atime, msg->mutable_atime());
  } else if (mask & ServerAtimeBit) {
    msg->set_setserveratime(true);
  }
  // There is no bit for a change time chosen by the client, hence no other branch.
  if (mask & ServerCtimeBit) msg->set_setserverctime(true);
  if (mask & WireSecureBit) msg->set_wiresecurityenabled(attr.wireSecurityEnabled);
  if (mask & DiskFlushBit) msg->set_diskflushenabled(attr.diskFlushEnabled);
  if (mask & CompressBit) msg->set_cancompress(attr.canCompress);
  if (mask & ChunkSizeBit) msg->set_chunksize(attr.chunkSize);
  if (mask & CompressorTypeBit) msg->set_compressortype(attr.compressorType);
  if (mask & AuditBit) msg->set_audit(attr.audit);
  if (mask & CompositePolicyIdBit) msg->set_compositepolicyid(attr.compositePolicyId);
  return 0;
}

}  // namespace vexa::fs
