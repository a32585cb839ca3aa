/*
 * Turns administrative calls into requests of the table client. Creation splits the path, looks up
 * the parent directory and picks one of two ways to create, depending on the split keys. The
 * attribute functions each fill a TableAttr with the one field they are about and pass it through
 * SetAttr to ModifyTableAttr.
 */
#include "fs/client/fileclient/cc/tables/dbclient/admin.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

int SetAttr(VexClient& client, const Fid& table, const TableAttr& attr,
            const S3BucketVnInfo* verifyVnInfo, ExtendedError* eerror) {
  // ModifyTableAttr stores the new schema version through this pointer on success, so it needs a
  // place even though the value isn't used here.
  uint64_t ignored = 0;
  return ModifyTableAttr(client, table, {.attr = &attr, .verifyVnInfo = verifyVnInfo}, &ignored,
                         eerror);
}

}  // namespace

int apiCommonCreateTable(VexClient& client, std::string_view path, NewTable table,
                         const std::vector<StringRef>& splitKeys, Fid* fid, ExtendedError* eerror) {
  // "%.*s" takes its length as an int, and a string_view needn't end with a null character.
  const int length = static_cast<int>(path.size());
  // npos + 1 wraps around to 0. "/a/t" gives 3 and the name "t"; "/a/" also gives 3, which is its
  // size, so the name would be empty and is refused.
  const size_t name = path.rfind('/') + 1;  // 0 without a slash
  if (name == 0 || name == path.size()) {
    TRACE(Client, ERROR, "CreateTable failed, Cannot set name for the table %.*s", length,
          path.data());
    return EINVAL;
  }
  VexClntFileAttr directory;
  // `table` is the function's own copy, so filling in the parent and name doesn't change the
  // caller's.
  if (const int err = GetParentFid(client, path, &table.parent, &directory)) {
    TRACE(Client, ERROR, "CreateTable failed to get Parent fid for path %.*s", length, path.data());
    return err;
  }
  if (!directory.isDirectory()) {
    TRACE(Client, ERROR,
          "CreateTable failed invalid parent path not a directory %.*s, fid = %u.%u.%u", length,
          path.data(), table.parent.cid, table.parent.cinum, table.parent.uniq);
    return EINVAL;
  }
  table.name = path.substr(name);
  return splitKeys.empty() ? CreateTableRPC(client, table, fid, eerror)
                           : CreatePreSplitTableRPC(client, table, splitKeys, fid);
}

int apiCommonModifyTableAttrOLT(VexClient& client, const Fid& table, ExtendedError* eerror) {
  TableAttr attr;
  attr.set_isolt(true);
  return SetAttr(client, table, attr, nullptr, eerror);
}

int apiCommonUpdateObjectStoreAttrs(VexClient& client, const Fid& table,
                                    const ObjectStoreTableAttrs& attrs) {
  // Without a timestamp there is nothing to change: succeeds without asking a server.
  if (!attrs.has_preparefordeletetimestamp()) return 0;
  TableAttr attr;
  attr.set_preparefordeletetimestamp(attrs.preparefordeletetimestamp());
  return SetAttr(client, table, attr, nullptr, nullptr);
}

int apiCommonUpdateS3BucketVn(VexClient& client, const Fid& table, const S3BucketVnInfo& vnInfo,
                              const S3BucketVnInfo* verifyVnInfo) {
  TableAttr attr;
  *attr.mutable_s3bucketvninfo() = vnInfo;
  return SetAttr(client, table, attr, verifyVnInfo, nullptr);
}

}  // namespace vexa::fs
