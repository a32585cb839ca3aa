// What only a file's volume knows: the file's path, and the size of the container with its names.

#include <cerrno>

#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/tables/dbclient/indexes.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// Looks the path up in whichever cluster it leads to and asks that cluster's client, `at.client`,
// since a fid means something only there. `*bytes` is already 0 when the lookup fails. A link at
// the end of the path isn't followed, so the answer is for the link itself.
int getNameContainerSize(VexClient* client, std::string_view path, uint64_t* bytes) {
  *bytes = 0;
  const int err = RunOnPath(client, path, [&](PathTry& at) {
    WalkResult found;
    if (const int err = at.Lookup({.resolveLast = false}, &found)) return err;
    return GetNameContainerSize(at.client, found.fid, bytes);
  });
  if (err) {
    TRACE_FAILURE(LibHdfsApiSupport, err, "getNameContainerSize failed for file %.*s, error %s(%d)",
                  static_cast<int>(path.size()), path.data(), STRERROR(err), err);
  }
  return err;
}

// Chooses the fid whose path can stand for this file. Directories, plain regular files and tables
// keep their own fid, while parts of a larger file give `parentFid`: FSTKvTable returns its own,
// FSTKvTablet its parent's. Other types and subtypes get EINVAL, with `fid` left at the file's
// own.
int FindNamed(const VexClntFileAttr& attr, Fid* fid) {
  *fid = attr.fid;
  bool isPart = false;
  switch (attr.fileType) {
    case FTDirectory:
    case FTFidmap:
    case FTDevice:
    case FTOverflow:
      return 0;
    case FTFilelet:
      isPart = true;
      break;
    case FTRegular:
      if (attr.filesubType == FSTInval) return 0;
      isPart = attr.filesubType == FSTRegBucket || attr.filesubType == FSTRegSpill ||
               attr.filesubType == FSTRegSortedBucket;
      break;
    case FTKvstore:
      switch (attr.filesubType) {
        case FSTKvTable:
          return 0;
        case FSTKvTabletMap:
        case FSTKvSchema:
        case FSTKvTablet:
        case FSTKvSegMap:
        case FSTKvSpillMap:
        case FSTKvTableStats:
        case FSTKvIndexTable:
          isPart = true;
          break;
        default:
          break;
      }
      break;
    default:
      break;
  }
  if (!isPart) {
    TRACE(LibHdfsApiSupport, ERROR,
          "GetPathFromFid failed for fid: %u.%u.%u, unsupported fileType %d, filesubType %d",
          fid->cid, fid->cinum, fid->uniq, attr.fileType, attr.filesubType);
    return EINVAL;
  }
  *fid = attr.parentFid;
  // A `parentFid` may leave out the container, with all bits set. File 2049.55.1 with the parent
  // 4294967295.40.7 gives 2049.40.7.
  if (fid->cid == ~0u) fid->cid = attr.fid.cid;  // in the same container
  return 0;
}

// Searches the table's index list for the entry with this fid. ENOENT covers both a table without
// such an index and an entry without a name; `name` is then unchanged.
int GetSiNameFromFids(VexClient* client, const Fid& table, const Fid& index, std::string* name) {
  int err = 0;
  const InodeRef inode = OpenTableWithFid(*client, table, nullptr, false, &err);
  if (!inode) {
    TRACE(LibHdfsApiSupport, ERROR, "OpenTableWithFid(%u.%u.%u) returned NULL with %d", table.cid,
          table.cinum, table.uniq, err);
    // The inode can be null while `err` is still 0. EFAULT keeps the caller from taking that for
    // success.
    return err ? err : EFAULT;
  }
  TableReplicaListResponse indexes;
  if ((err = GetTableIndices(inode.get(), &indexes))) return err;
  for (const TableReplicaDesc& replica : indexes.replicas()) {
    const SIndexInfo& info = replica.siinfo();
    // An unset protobuf field reads as a default message, so entries without a fid are skipped
    // before the comparison.
    if (!info.has_indexfid() || Fid(info.indexfid()) != index) continue;
    if (!info.has_indexname()) return ENOENT;
    *name = info.indexname();
    return 0;
  }
  return ENOENT;
}

// Goes from the fid to its attributes, from there to the fid that has a name, and then to that
// one's mount path. `path` is changed only after all three have succeeded.
int GetPathFromFid(VexClient* client, const Fid& fid, std::string* path) {
  VexClntFileAttr attr;
  if (const int err = GetAttr(*client, fid, &attr)) return err;
  Fid named;
  if (const int err = FindNamed(attr, &named)) return err;
  std::string found;
  if (const int err = GetMountPath(*client, named, nullptr, true, &found)) return err;
  if (found.empty()) return ENOENT;
  *path = std::move(found);
  if (attr.fileType != FTKvstore || attr.filesubType != FSTKvIndexTable) return 0;
  std::string name;
  const int err = GetSiNameFromFids(client, named, attr.fid, &name);
  *path += ':';
  *path += err ? "????" : name;
  // Leaves room for a terminating null within kMaxPath bytes.
  if (path->size() >= kMaxPath) path->resize(kMaxPath - 1);
  return err;
}

}  // namespace vexa::fs
