/*
 * Finds the tier of a volume, asks that tier for the path under which its tables are kept, makes a
 * directory there named after the volume's id, and creates the table in it. Each step needs the
 * answer of the one before, so the first failure ends the chain and leaves its text in `why`.
 * Nothing is undone then: a directory that was made stays when the table can't be created.
 */
#include "fs/client/fileclient/cc/objectstore/admin/event_db.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/objectstore/admin/bucket_tables.h"
#include "fs/client/fileclient/cc/objectstore/admin/failure.h"
#include "fs/client/fileclient/cc/servers/zuve_queries.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/msicommon.pb.h"
#include "fs/proto/zuve.pb.h"

namespace vexa::fs {
namespace {

// Empty after a failure.
std::string getTierMetaMountPath(VexClient& client, uint32_t tierId, std::string* why) {
  const std::string tier = std::to_string(tierId);
  zuve::TierLookupResponse reply;
  if (const int err = GetTierProps(client, tierId, &reply)) {
    Fail(why, "TierLookupProc failed for tierId " + tier + ", err " + std::to_string(err), err);
    return "";
  }
  // The test for a leading slash also catches an empty path, so an empty result can stand for
  // failure.
  const std::string& path = reply.tierproperties().metavolumepath();
  if (!path.starts_with('/')) Fail(why, "Tier " + tier + " has no metaVolumePath", EINVAL);
  return path.starts_with('/') ? path : "";
}

int createEventTable(VexClient& client, const Fid& dir, const std::string& path, std::string* why) {
  TableAttr attr;
  attr.set_enablesyncput(true);
  Fid fid;
  const int err = createDBTable(client, dir, path, attr,
                                MSIDefaults::default_instance().fideventdbcfname(), &fid);
  if (err) return Fail(why, "CreateTable failed for " + path + ", err " + Describe(err), err);
  TRACE(Client, INFO, "Created ZELK event DB at path=%s", path.c_str());
  return 0;
}

}  // namespace

int createZelkEventDB(VexClient& client, const std::string& volumeName, std::string* why) {
  zuve::VolumeLookupResponse found;
  if (const int err = LookupVolume(client, volumeName, &found)) {
    return Fail(
        why,
        "VolumeLookupProc failed for volumeName " + volumeName + ", err " + std::to_string(err),
        err);
  }
  const zuve::VolumeProperties& volume = found.volinfo().volproperties();
  if (!volume.tierprops().has_tierid()) {
    return Fail(why, "Volume " + volumeName + " has no tierId", EINVAL);
  }
  // Without the volume's id in it, several volumes would share one name.
  if (!volume.has_volumeid()) return Fail(why, "Volume " + volumeName + " has no id", EINVAL);
  const std::string tables = getTierMetaMountPath(client, volume.tierprops().tierid(), why);
  // `why` has its text already. The errno of a failed tier lookup is only in that text, as this
  // returns EINVAL in either case.
  if (tables.empty()) return EINVAL;

  const std::string id = std::to_string(volume.volumeid());
  // With tables in /meta and volume id 42, the directory is /meta/42 and the table lies directly
  // in it.
  const std::string dir = tables + '/' + id;
  const std::string table = dir + '/' + MSIDefaults::default_instance().fideventdbname();
  // Tested before anything is created, so a path that is too long leaves no directory behind.
  if (table.size() >= kMaxPath) {
    return Fail(why, "createZelkEventDB: path length exceeded for volumeId " + id, EINVAL);
  }
  MkdirsOptions options = {.skipCache = true};
  options.attr.mode = 0755;
  options.attr.canCompress = true;
  options.attr.mask = CompressBit;
  Fid ignored;  // may be where a link of that name leads
  int err = TraverseAndCreateDirs(client, tables, id, options, &ignored, nullptr);
  // The tier has other tables there, so the directory may be from the service that owns the tier.
  WalkResult tier, made;
  if (!err) err = LookupFid(client, tables, {.needAttrs = true, .skipCache = true}, &tier);
  // The owner of the tables' directory is passed along, which is why the lookup above needs
  // attributes. The table then goes into the directory found here and not into `ignored`.
  if (!err) err = FindTableDir(client, id, &tier.fid, &made, tier.attr.uid);
  if (err) {
    return Fail(why, "Failed to create directory " + dir + ", err " + Describe(err), err);
  }
  return createEventTable(client, made.fid, table, why);
}

}  // namespace vexa::fs
