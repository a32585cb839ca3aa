// The attributes of a file, directory, link, table or device.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// The target of a volume link.
struct VexClntVolAttr {
  std::string volName;
  VolLinkAttributeType volLinkAttrType{};
  Fid link;  // the link itself, while the attributes are those of the volume's root
};

// Bits for `mask`: the attributes that a call sets.
enum BitMask : uint32_t {
  UserBit = 0x1,
  GroupBit = 0x2,
  MtimeBit = 0x4,
  AtimeBit = 0x8,
  ModeBit = 0x10,
  ReplBit = 0x20,
  CompressBit = 0x40,
  ChunkSizeBit = 0x80,
  TruncateBit = 0x100,
  CompressorTypeBit = 0x200,
  ServerMtimeBit = 0x400,  // uses the server's clock; only without MtimeBit
  ServerCtimeBit = 0x800,
  WireSecureBit = 0x1000,
  AuditBit = 0x2000,
  DiskFlushBit = 0x4000,
  ServerAtimeBit = 0x8000,  // like ServerMtimeBit
  CompositePolicyIdBit = 0x10000,
};

// The first 64 KiB of a file are stored separately: for most files, under the file's own id.
constexpr uint64_t kFirstPiece = 65536;

struct VexClntFileAttr {
  bool valid = false;  // filled in from a server's reply
  int64_t asOfNs = 0;  // when the request for it began (clk::MonoNs)
  FileType fileType{};
  FileSubType filesubType{};  // its meaning depends on fileType
  Fid fid;
  Fid parentFid;
  uint32_t mode = 0;
  uint32_t uid = 0;
  uint32_t gid = 0;
  int32_t nlink = 0;
  uint64_t fileSize = 0;
  uint64_t chunkSize = 0;  // 0: the data isn't divided into chunks
  uint64_t ctime = 0;      // ms since 1970, like the other two
  uint64_t mtime = 0;
  uint64_t atime = 0;
  uint64_t nblocks = 0;
  uint64_t lblocks = 0;
  int32_t replication = 0;
  int32_t keytype = 0;  // for a key-value store
  uint32_t major = 0;   // for a device
  uint32_t minor = 0;
  uint32_t compositePolicyId = 0;  // 0: no security policy
  uint8_t compressorType = 0;
  bool canCompress = true;
  bool hasAce = false;
  bool wireSecurityEnabled = false;  // data must be encrypted on the network
  bool diskFlushEnabled = false;
  bool dataInPrimaryFid = true;    // the first piece is stored under the file's own id
  bool atimeUpdateNeeded = false;  // the server's access time is out of date
  bool audit = false;

  std::shared_ptr<const VexClntVolAttr> volAttr;  // for a volume link; otherwise null

  // Only for an entry of a listing.
  std::string name;
  uint64_t offset = 0;  // where a listing that goes on after it starts

  uint32_t mask = 0;  // BitMask, in calls that set attributes

  bool isDirectory() const;
  bool isSymboliclink() const;
  bool isVolLink() const;
  bool isRegular() const;
  bool isKvstore() const;
  bool isDevice() const;
  bool isTable() const;  // also an index table
  bool isStripelet() const;
  bool isS3Object() const;  // or a part of one
};

// Milliseconds since 1970 and back. Messages have units of 100 us, which are rounded.
uint64_t FileTimeMsgTo64(const FileTimeMsg& time);
void SetFileTimeMsg(uint64_t ms, FileTimeMsg* time);

// Takes over the fields that the message has; all others stay the same. Never touches `fid`,
// `name`, `offset`, `mask` and `volAttr`. `asOfNs` is when the request began that the message
// answers.
void GetAttrFromMsg(const AttrMsg& msg, int64_t asOfNs, VexClntFileAttr* attr);
// The same for the target of a directory entry: also sets `fid`, and for a volume link `volAttr`.
void GetEntryFromMsg(const AttrMsg& msg, int64_t asOfNs, const Fid& fid, VexClntFileAttr* attr);

constexpr uint64_t kLatestTime = UINT32_MAX * 1000ull + 999;  // in milliseconds

// Puts the attributes that `attr.mask` selects into a request. EINVAL for a selected id or mode
// with all bits set, and for times that don't fit into messages. ReplBit has no effect.
int FillSetattr(const VexClntFileAttr& attr, SetattrMsg* msg);

}  // namespace vexa::fs
