// A stream is a table of documents with four column families. It gets its name when everything else
// is done.
#include <cerrno>
#include <limits>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/attributes.h"
#include "fs/client/fileclient/cc/tables/dbclient/create.h"
#include "fs/client/fileclient/cc/tables/dbclient/families.h"
#include "fs/client/fileclient/cc/users/user_info.h"
#include "fs/client/ondrel/cc/admin/ondreladmin.h"
#include "fs/client/ondrel/cc/admin/streamaces.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/ondrel/names.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/ondrel.pb.h"
#include "fs/proto/security.pb.h"

namespace vexa::fs {
namespace {

// A long, since the traces print it with %ld.
constexpr long kMaxLong = std::numeric_limits<long>::max();
constexpr int64_t kMsPerSec = 1000;

// ---- What the caller asks for

bool IsValidStreamPath(const std::string& path) {
  // Refuses "name", which has no slash, and "/a/", which ends in one. CreateAt counts on this when
  // it splits the path into a parent and a name that isn't empty.
  const size_t slash = path.rfind('/');
  if (slash == path.npos || slash + 1 == path.size()) {
    TRACE(Ondrel, ERROR, "CreateStream: Invalid stream path");
    return false;
  }
  // Searches from the last slash on, so only the stream's own name matters: "/a:b/c" passes and
  // "/a/b:c" doesn't.
  if (path.find(':', slash) == path.npos) return true;
  TRACE(Ondrel, ERROR, "CreateStream: Stream name cannot contain \":\" character");
  return false;
}

bool IsValidNumFeeds(const OndrelTableAttr& attr) {
  // A descriptor may leave the number out; CreateTable then makes the table for one partition.
  if (!attr.has_defaultnumfeedspertopic()) return true;
  const int32_t most = OndrelNames().maxfeedspertopic();
  if (attr.defaultnumfeedspertopic() < 1) {
    TRACE(Ondrel, ERROR, "IsValidStreamDesc: Number of default partitions cannot be less than 1");
  } else if (attr.defaultnumfeedspertopic() > most) {
    TRACE(Ondrel, ERROR, "IsValidStreamDesc: Number of default partitions cannot exceed %d", most);
  } else {
    return true;
  }
  return false;
}

bool IsValidStreamDesc(const OndrelStreamDescriptor& descriptor) {
  const OndrelTableAttr& attr = descriptor.ondrelattr();
  if (!IsValidNumFeeds(attr)) return false;
  // CreateFamilies multiplies this by 1000. With a long of 64 bits the largest value let through
  // is 9223372036854775, and one more would overflow there.
  if (descriptor.ttlsecs() < 0) {
    TRACE(Ondrel, ERROR, "IsValidStreamDesc: TTL cannot be negative");
  } else if (descriptor.ttlsecs() > kMaxLong / kMsPerSec) {  // servers count in milliseconds
    TRACE(Ondrel, ERROR, "IsValidStreamDesc: TTL cannot exceed %ld", kMaxLong / kMsPerSec);
  } else if (attr.compactionconfig() != CompactionDisable) {
    // Compaction needs an index on the messages, which modifytableattr adds to a stream that
    // already exists.
    TRACE(Ondrel, ERROR,
          "IsValidStreamDesc: Log compaction can not be set at the time of stream create");
  } else if (attr.mincompactionlagms() < 0) {
    TRACE(Ondrel, ERROR, "IsValidStreamDesc: mincompactionlag must be between [0, %ld]", kMaxLong);
  } else if (attr.compactionthrottlefactor() < 0) {
    TRACE(Ondrel, ERROR, "IsValidStreamDesc: throttle factor must be between [0, %ld]", kMaxLong);
  } else if (attr.deleteretentionms() < 0) {
    TRACE(Ondrel, ERROR, "IsValidStreamDesc: deleteRetention must be between [0, %ld]", kMaxLong);
  } else {
    return true;
  }
  return false;
}

// ---- The stream on the cluster

// Looks the user up on the cluster. The thread acts for this user from then on.
int BindUser(VexClient& client, ApiCommonUserInfo* userInfo) {
  int err = apiCommonGetUserInfo(&client, userInfo);
  // Runs only after the lookup has succeeded, so a user that the cluster doesn't know leaves the
  // thread acting for whom it did before.
  if (err == 0) err = apiCommonSetThreadUser(&client, userInfo);
  if (err == 0) return 0;
  TRACE(Ondrel, ERROR, "CreateStream: Unable to get user info for user %s",
        userInfo->getUserName());
  return err;
}

TableAttr TableAttrOf(const OndrelStreamDescriptor& descriptor) {
  TableAttr attr;
  *attr.mutable_ondrelattr() = descriptor.ondrelattr();
  attr.set_json(true);
  attr.set_isondreltable(true);
  attr.set_maxvalueszinmemindex(std::numeric_limits<uint32_t>::max());
  // Without a choice in the descriptor the field stays unset, which is not the same as setting it
  // to some default here.
  if (descriptor.has_clientcompression()) {
    attr.set_clientcompression(descriptor.clientcompression());
  }
  return attr;
}

// Messages of different partitions lie in different tablets.
int CreateTable(VexClient& client, const NewTable& table, const SetattrMsg& sattr, Fid* fid) {
  const OndrelTableAttr& attr = table.attr->ondrelattr();
  const int numFeeds = attr.has_defaultnumfeedspertopic() ? attr.defaultnumfeedspertopic() : 1;
  std::vector<std::string> keys;
  // One key for each partition, starting with number 0: three partitions give the keys of 0, 1 and
  // 2.
  for (int i = 0; i < numFeeds; ++i) {
    // The encoded key lies in an array that now belongs to this function. It is copied into a
    // string before the array is deleted.
    const StringRef key = OndrelKeyFormat::EncodeFeedId(i);
    keys.emplace_back(key.view());
    delete[] key.data();
  }
  // These only point into `keys`, so they are made when that vector has stopped growing, and it
  // has to live until the table is created.
  const std::vector<StringRef> splitKeys(keys.begin(), keys.end());
  // The table isn't in any directory yet. CreateAt connects it under its name at the very end.
  const int err = CreatePreSplitOrphanTable(client, table, sattr, splitKeys, fid);
  if (err) TRACE(Ondrel, ERROR, "CreateStream: Failed to create table");
  return err;
}

int CreateFamily(VexClient& client, const Fid& table, const std::string& name,
                 const StreamRoles& roles, ColumnFamilyAttr* attr) {
  // Appends to `attr`, which therefore must not carry the expressions of another family.
  AddCfAces(name, roles, attr);
  const int err = CreateColumnFamily(client, table, name, *attr, nullptr);
  // Nobody else knows the table, so an earlier try made the family, and its answer was lost.
  return err == EEXIST ? 0 : err;
}

int CreateFamilies(VexClient& client, const Fid& table, const OndrelStreamDescriptor& descriptor,
                   const StreamRoles& roles) {
  // Made apart from the others because only this family takes compression and lifetime from the
  // descriptor. What the descriptor leaves out stays unset.
  ColumnFamilyAttr messages;
  if (descriptor.has_compressionalgo()) {
    messages.mutable_schfamily()->set_compression(descriptor.compressionalgo());
  }
  if (descriptor.has_ttlsecs()) {
    // Seconds become milliseconds, 60 to 60000. IsValidStreamDesc has already refused values that
    // are negative or would overflow here.
    messages.mutable_schfamily()->set_ttl(descriptor.ttlsecs() * kMsPerSec);
  }
  if (const int err = CreateFamily(client, table, OndrelNames().cfmessages(), roles, &messages)) {
    TRACE(Ondrel, ERROR, "CreateStream: Failed to create the messages column family");
    return err;
  }
  const struct {
    const std::string& name;
    const char* known;  // to readers of traces
  } others[] = {{OndrelNames().cftopicmeta(), "the topicmeta"},
                {OndrelNames().cfcursors(), "the cursors"},
                {OndrelNames().cffeedassigns(), "feedassigns"}};
  for (const auto& other : others) {
    // A new one in each round: the access expressions are appended, so a reused message would give
    // the cursors family those of topicmeta too.
    ColumnFamilyAttr attr;
    attr.set_jsonfamilypath(other.name);
    attr.mutable_schfamily()->set_compression(FCT_OFF);
    if (const int err = CreateFamily(client, table, other.name, roles, &attr)) {
      TRACE(Ondrel, ERROR, "CreateStream: Failed to create %s column family", other.known);
      return err;
    }
  }
  return 0;
}

int SetTableAces(VexClient& client, const Fid& table, const StreamRoles& roles) {
  TableAces aces;
  AddTableAces(roles, &aces);
  uint64_t vn = 0;
  // Only the access expressions are passed on. The new version isn't needed, as the table has no
  // name yet and no schema in use has to be refreshed.
  const int err = ModifyTableAttr(client, table, {.aces = &aces}, &vn, nullptr);
  if (err) TRACE(Ondrel, ERROR, "CreateStream: failed to set table aces");
  return err;
}

// Acts for the thread's user.
int CreateAt(VexClient& client, std::string_view path, const OndrelStreamDescriptor& descriptor) {
  // The cache may be outdated, and lead elsewhere.
  const size_t slash = path.rfind('/');
  // A stream directly under the root, like "/s", has its slash at 0, and the text before it would
  // be empty instead of "/". For "/a/b/s" the parent is "/a/b" and the name "s".
  const std::string_view parentPath = slash == 0 ? "/" : path.substr(0, slash);
  const std::string name(path.substr(slash + 1));
  WalkResult parent, found;
  if (const int err = LookupFid(client, parentPath, {.skipCache = true}, &parent)) {
    TRACE(Ondrel, ERROR, "CreateStream: Unable to lookup fid for parent path");
    return err;
  }
  // The name is looked up from the parent just found, so the directory that is checked is the same
  // one that the table is connected to below.
  const LookupOptions inParent{.startFid = &parent.fid, .resolveLast = false, .skipCache = true};
  // Checked before anything is made, so a name that is already taken leaves nothing behind on the
  // cluster.
  if (LookupFid(client, name, inParent, &found) == 0) return EEXIST;

  SetattrMsg sattr;
  // The owner may do everything, others may read and pass through.
  sattr.set_mode(0755);
  CredentialsMsg creds;
  // Fills in the credentials of the thread's user and, through `owner`, the owner in `sattr`.
  // RolesOf needs the uid and CreateTable the owner, so both have to come after it.
  if (const int err = client.AddCredentials(&creds, {.owner = &sattr})) return err;
  const StreamRoles roles = RolesOf(descriptor, creds.uid());
  const TableAttr attr = TableAttrOf(descriptor);
  const NewTable table = {.name = name, .parent = parent.fid, .attr = &attr};
  Fid fid;
  int err = CreateTable(client, table, sattr, &fid);
  // Each step runs only when those before it went well, and the first error is the one returned.
  if (err == 0) err = CreateFamilies(client, fid, descriptor, roles);
  if (err == 0) err = SetTableAces(client, fid, roles);
  if (err) return err;
  // The last step on purpose: before it nobody can open the stream by name, so nobody meets one
  // that lacks a family or its access rights.
  err = DirConnectTable(client, table.parent, table.name, fid);
  if (err) TRACE(Ondrel, ERROR, "CreateStream: Failed to do a DirConnect");
  return err;
}

}  // namespace

int OndrelAdmin::CreateStream(std::string_view streamName, const OndrelStreamDescriptor& descriptor,
                              ApiCommonUserInfo* userInfo) {
  const std::string name(streamName);
  if (userInfo) {
    TRACE(Ondrel, DEBUG, "CreateStream: creating stream %s as user %s", name.c_str(),
          userInfo->getUserName());
  }
  // A lambda, so that each early return still passes through the one trace of the outcome below.
  const auto create = [&]() -> int {
    // Path and descriptor are checked before a cluster is looked up or the thread's user changed,
    // so bad arguments have no effect at all.
    if (!IsValidStreamPath(name)) return EINVAL;
    if (!IsValidStreamDesc(descriptor)) {
      TRACE(Ondrel, ERROR, "CreateStream: Stream descriptor is invalid");
      return EINVAL;
    }
    std::string_view path;
    // Holding the shared_ptr keeps the client alive until the stream is made. A cluster that can't
    // be found counts as a bad argument, EINVAL.
    const std::shared_ptr<VexClient> client = LookupOrAddCluster(name, &path);
    if (!client) {
      TRACE(Ondrel, ERROR, "CreateStream: Could not find vexclient for cluster");
      return EINVAL;
    }
    // Has to come before CreateAt, which takes the stream's owner from the thread's user. With a
    // null userInfo the thread's user stays as it is.
    if (const int err = userInfo ? BindUser(*client, userInfo) : 0) return err;
    return CreateAt(*client, path, descriptor);
  };
  const int err = create();
  if (err) {
    TRACE(Ondrel, ERROR, "CreateStream: Could not create stream %s due to error %d", name.c_str(),
          err);
  } else {
    TRACE(Ondrel, DEBUG, "CreateStream: Successfully created stream %s", name.c_str());
  }
  return err;
}

}  // namespace vexa::fs
