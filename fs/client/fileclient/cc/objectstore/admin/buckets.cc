/*
 * Creates and removes buckets, each of which is a directory with three tables plus a record on the
 * S3 server. Creation checks that the name is free, settles on a parent directory, makes the
 * directory and its tables, and sends the record last. Removal marks the directory, removes the
 * record, renames the directory aside, empties it and then deletes it. The two work together
 * through the mark and the aside name: a creation that meets a marked directory moves it away
 * instead of reusing it. Both rely on fids rather than paths to be sure which directory they have.
 */
#include "fs/client/fileclient/cc/objectstore/admin/buckets.h"

#include <arpa/inet.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/objectstore/admin/bucket_tables.h"
#include "fs/client/fileclient/cc/objectstore/admin/event_db.h"
#include "fs/client/fileclient/cc/objectstore/admin/failure.h"
#include "fs/client/fileclient/cc/objectstore/admin/s3_request.h"
#include "fs/client/fileclient/cc/objectstore/admin/volume_commands.h"
#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {
namespace {

// For a failed step of its creation.
int FailCreation(const NewBucket& bucket, const std::string& what, int err, std::string* why) {
  return fs::Fail(why, "createS3Bucket Failed[" + bucket.name + "]: " + what + ' ' + Describe(err),
                  err);
}

// ENOENT when the bucket doesn't exist.
int LookupBucket(VexClient& client, const std::string& domain, const std::string& name,
                 S3LookupBucketResponse* reply) {
  S3LookupBucketRequest request;
  // An empty domain is left out of the request rather than sent as an empty text.
  if (!domain.empty()) request.set_domainname(domain);
  request.set_bucketname(name);
  const int err = CallS3Server(client, S3LookupBucketProc, request, reply);
  if (err) {
    TRACE(Client, INFO, "S3LookupBucketProc failed for bucket %s, error %s(%d)", name.c_str(),
          STRERROR(err), err);
  }
  return err;
}

// ---- Where a bucket goes

int MakeBucketVolume(VexClient& client, const NewBucket& bucket,
                     const zuve::GetBucketCreateLocationResponse& location) {
  // The reply belongs to a call that ended with ENOENT, yet it carries the name, path and
  // properties of the volume to make.
  if (!location.has_aeproperties()) {
    TRACE(Client, ERROR,
          "GetBucketCreateLocationProc: Need Object Store AE properties to create the volume");
    return EINVAL;
  }
  const NewVolume volume = {.name = location.volumename(),
                            .path = location.volumepath(),
                            .accountId = bucket.accountId,
                            .needsWorm = bucket.worm,
                            .isInlineEc = location.isinlineec()};
  std::string args, volumeWhy;
  // Whatever the error was, the caller gets EINVAL.
  if (FillCreateCommandRequest(volume, location.aeproperties(), &args)) {
    TRACE(Client, ERROR, "Error creating command for volume create for domain:%s, account:%d",
          bucket.domain.c_str(), bucket.accountId);
    return EINVAL;
  }
  const int err = volumeCreate(client, volume, args, &volumeWhy);
  if (err) {
    TRACE(Client, ERROR, "Volume create failed %s %d, volume %s", volumeWhy.c_str(), err,
          volume.name.c_str());
  }
  return err;
}

// Creates what buckets need in their volume. The list of buckets comes last, so a volume with a
// list is complete. A volume without one may be left from a failed creation.
int FurnishVolume(VexClient& client, const zuve::GetBucketCreateLocationResponse& location) {
  const std::string& path = location.volumepath();
  if (location.isinlineec()) {
    const std::string list = path + '/' + VexaClusterS3Defaults::default_instance().bucketstable();
    WalkResult ignored;
    std::string why;
    // Finding the list means that the event table was made earlier, since the list is created
    // after it. Only ENOENT leads to createZelkEventDB, and any other error ends the work.
    int err = LookupFid(client, list, {.skipCache = true}, &ignored);
    if (err == ENOENT) err = createZelkEventDB(client, location.volumename(), &why);
    if (err) {
      TRACE(Client, ERROR, "Failed to create ZELK event table %s %d, volume %s", why.c_str(), err,
            location.volumename().c_str());
      return err;
    }
  }
  // Called even if the lookup above has found the list, because the table may still lack its
  // column family.
  if (CheckAndCreateVolBucketTable(client, path)) {
    TRACE(Client, ERROR, "BucketListTable create failed");
    return EINVAL;
  }
  return 0;
}

int GetParentLocation(VexClient& client, const NewBucket& bucket, std::string* parent,
                      bool* isInlineEc, std::string* why) {
  using Request = zuve::GetBucketCreateLocationRequest;
  Request request;
  if (!bucket.domain.empty()) request.set_domainname(bucket.domain);
  request.set_accountid(bucket.accountId);
  request.set_needsworm(bucket.worm);
  // There are three cases: no value gives NOT_SPECIFIED, true gives INLINE_EC and false gives
  // NON_INLINE_EC. The first test asks whether there is a value, the second what it is.
  request.set_ecbuckettype(!bucket.isStorageOptimizedEC   ? Request::NOT_SPECIFIED
                           : *bucket.isStorageOptimizedEC ? Request::INLINE_EC
                                                          : Request::NON_INLINE_EC);
  zuve::GetBucketCreateLocationResponse reply;
  int err =
      client.zuve().Call(zuve::GetBucketCreateLocationProc, request, &reply, {.retryAgain = true});
  // Set for ENOENT, too, although the call may still succeed with a new volume. createS3Bucket
  // clears the text when it gets to its end.
  if (err) *why = reply.errmsg();
  // ENOENT means that the volume has yet to be made. On success, the rest of this function uses
  // the same reply as if the volume had been there before.
  if (err == ENOENT) err = MakeBucketVolume(client, bucket, reply);
  if (err) {
    TRACE(Client, ERROR, "GetBucketCreateLocationProc failed for domain:%s, account %d, error %d",
          bucket.domain.c_str(), bucket.accountId, err);
    return err;
  }
  // An empty path is refused here as well, since it doesn't begin with a slash.
  if (!reply.volumepath().starts_with('/') || reply.volumepath().size() >= kMaxPath) {
    TRACE(Client, ERROR, "GetBucketCreateLocationProc failed, invalid parent location %s",
          reply.volumepath().c_str());
    return EINVAL;
  }
  // Must use the path from the reply: the list of buckets belongs in the volume's root, even when
  // the buckets themselves go to "/buckets" below it.
  if ((err = FurnishVolume(client, reply))) return err;
  *parent = reply.volumepath();
  // The root of an account's own volume is also used for other things.
  if (reply.volumename().starts_with(
          VexaClusterS3Defaults::default_instance().accountrootvolprefix())) {
    *parent += "/buckets";
  }
  *isInlineEc = reply.isinlineec();
  return 0;
}

// ---- Parts of a bucket

int MakeBucketDir(VexClient& client, const std::string& parent, const std::string& name) {
  MkdirsOptions options = {.skipCache = true, .isBucketDir = true};
  options.attr.mode = 0755;
  options.attr.canCompress = true;
  // 256 << 20 is 268,435,456. The mask below has to name this attribute and compression.
  options.attr.chunkSize = 256 << 20;
  options.attr.mask = CompressBit | ChunkSizeBit;
  Fid ignored;  // may be where a link of that name leads
  return TraverseAndCreateDirs(client, parent, name, options, &ignored, nullptr);
}

// In the mode of a bucket's directory, where it has no other meaning: the bucket is being removed.
constexpr uint32_t kIsRemoved = S_ISUID;

// The fid makes the name different for each directory, and lets creation and removal arrive at the
// same name independently. isBucketNameValid allows no underscore, so no bucket can claim such a
// name.
std::string AsideName(const Fid& dir) { return "_removed." + dir.ToString(); }

// A directory from a failed creation will do. A user's directory must not become a bucket, and
// neither must another bucket that a link leads to: removing one would empty the other. EBUSY for
// a former bucket, which still has its objects and is set aside.
int FindBucketDir(VexClient& client, const Fid& parent, const std::string& name, Fid* dir) {
  WalkResult found;
  // No service is given, so the directory must belong to root or to the caller.
  if (const int err = FindTableDir(client, name, &parent, &found)) return err;
  *dir = found.fid;
  if (found.attr.filesubType != FSTDirS3Bucket) return ENOTDIR;
  if (!(found.attr.mode & kIsRemoved)) return 0;
  // The result isn't needed: the caller looks again after EBUSY, and if the former bucket still
  // has the name, it gets EBUSY once more.
  Rename(client, parent, name, parent, AsideName(found.fid));
  return EBUSY;
}

int SendFinish(VexClient& client, const NewBucket& bucket, const Fid& parent, const Fid& dir,
               const BucketTables& tables, bool isInlineEc, std::string* explanation) {
  S3BucketCreateFinishRequest request;
  request.set_accountname(bucket.account);
  request.set_bucketname(bucket.name);
  parent.CopyTo(request.mutable_parentfid());
  S3BucketProperties* const props = request.mutable_bucketprops();
  dir.CopyTo(props->mutable_bucketdirfid());
  tables.olt.CopyTo(props->mutable_oltfid());
  tables.odt.CopyTo(props->mutable_odtfid());
  tables.f2o.CopyTo(props->mutable_f2ofid());
  props->set_creationtime(clk::WallMs());
  props->set_isworm(bucket.worm);
  props->set_isinlineec(isInlineEc);
  props->set_owneruid(bucket.ownerUid);
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  S3BucketCreateFinishResponse reply;
  bool mayBeDone = false;
  const int err = SendBucketCreateFinish(client, dir, request, &reply, &mayBeDone);
  *explanation = reply.errstring();
  // The EEXIST may come from this very request, if an earlier sending succeeded and its answer was
  // lost. The lookup decides: if the record names our directory, the bucket is ours and the result
  // is 0. If it names another one, or the lookup fails, EEXIST stands.
  if (err != EEXIST || !mayBeDone) return err;
  S3LookupBucketResponse found;
  if (LookupBucket(client, bucket.domain, bucket.name, &found)) return err;
  return Fid(found.bucketprops().bucketdirfid()) == dir ? 0 : err;
}

}  // namespace

// The first rule that is broken supplies the text, and a valid name leaves `why` as it was.
bool isBucketNameValid(const std::string& name, std::string* why) {
  const auto isAllowed = [](char c) {
    // There is no slash among these, so the name can't lead out of its parent directory. Since
    // dots are allowed, "." and ".." need their own test further down.
    return (c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || c == '-' || c == '.';
  };
  in_addr ignored;
  if (name.empty() || name.size() >= kMaxPath) {
    *why = "InvalidName, check bucketname length";
  } else if (name.size() > 4 && name.starts_with("vexa.")) {
    *why = "InvalidName, pattern reserved for vexa internal volumes";
  } else if (!std::all_of(name.begin(), name.end(), isAllowed)) {
    *why = "InvalidName, Allowed chars:[a-z0-9.-]";
  } else if (inet_pton(AF_INET, name.c_str(), &ignored) == 1) {
    *why = "InvalidName, IPAddress not allowed";
  } else if (name == "." || name == "..") {
    *why = "InvalidName, names a directory";
  } else {
    return true;
  }
  return false;
}

int createS3Bucket(VexClient& client, const NewBucket& bucket, std::string* why) {
  if (!isBucketNameValid(bucket.name, why)) {
    TRACE(Client, ERROR, "Invalid BucketName in bucket create %s: %s", bucket.name.c_str(),
          why->c_str());
    return EINVAL;
  }
  if (!bucket.domain.empty() && !IsDomain(bucket.domain)) {
    return FailCreation(bucket, "invalid domain:", EINVAL, why);
  }
  S3LookupBucketResponse found;
  // ENOENT is the answer that lets creation go on. Success means that the name is taken, and with
  // any other error it is unknown whether it is.
  int err = LookupBucket(client, bucket.domain, bucket.name, &found);
  if (!err) {
    *why = "createS3Bucket Failed[" + bucket.name + "]: BucketExist";
    return EEXIST;
  }
  if (err != ENOENT) return FailCreation(bucket, "lookup failed, error", err, why);

  std::string parent = bucket.parent;
  bool isInlineEc = false;
  // A caller that names the parent skips the choice of a volume and its furnishing, and isInlineEc
  // stays false.
  if (parent.empty()) {
    err = GetParentLocation(client, bucket, &parent, &isInlineEc, why);
    if (err) return err;
  }
  if ((err = MakeBucketDir(client, parent, bucket.name))) {
    return FailCreation(bucket, "TraverseAndCreateDirs failed, error", err, why);
  }
  WalkResult parentDir;
  // From here on, the parent's fid is what FindBucketDir and the final request use.
  if ((err = LookupFid(client, parent, {.skipCache = true}, &parentDir))) {
    return FailCreation(bucket, "Open parent:" + parent + " failed with error:", err, why);
  }
  Fid dir;
  err = FindBucketDir(client, parentDir.fid, bucket.name, &dir);
  // After EBUSY, the former bucket should have been renamed, so a fresh directory is made under
  // the free name and checked again. There is just one more try. If making the directory fails,
  // that error replaces EBUSY.
  if (err == EBUSY && !(err = MakeBucketDir(client, parent, bucket.name))) {
    err = FindBucketDir(client, parentDir.fid, bucket.name, &dir);
  }
  if (err) {
    return FailCreation(bucket, "no directory for it, error", err, why);
  }
  BucketTables tables;
  // Tables left by an earlier try are found and used again, so a directory from a failed creation
  // needs no cleaning first.
  if ((err = createBucketTables(client, dir, parent + '/' + bucket.name, &tables))) return err;

  std::string explanation;
  err = SendFinish(client, bucket, parentDir.fid, dir, tables, isInlineEc, &explanation);
  if (err && err != EEXIST) {
    return fs::Fail(why,
                    "createS3Bucket Failed[" + bucket.name + "]: sendBucketCreateFinish failed: " +
                        "error:" + Describe(err) + " errStr: " + explanation,
                    err);
  }
  TRACE(Client, INFO, "createS3Bucket Successful[%s]: parentFid %s, bucketDirFid %s, oltFid %s",
        bucket.name.c_str(), parentDir.fid.ToString().c_str(), dir.ToString().c_str(),
        tables.olt.ToString().c_str());
  // Removes the text that GetParentLocation may have left when the volume had to be made first.
  // EEXIST also comes this far, and reaches the caller without a text.
  why->clear();
  return err;
}

int removeS3Bucket(VexClient& client, const std::string& name, const std::string& domain,
                   std::string* why) {
  if (!isBucketNameValid(name, why)) {
    TRACE(Client, ERROR, "Invalid BucketName in bucket remove %s: %s", name.c_str(), why->c_str());
    return EINVAL;
  }
  const auto fail = [&](int err) {
    TRACE(Client, ERROR, "remove s3 bucket failed, bucket name:%s, err:%d", name.c_str(), err);
    return err;
  };
  S3LookupBucketResponse found;
  // An unknown bucket ends here with ENOENT, before anything is changed.
  if (const int err = LookupBucket(client, domain, name, &found)) return fail(err);
  if (!found.bucketprops().has_bucketdirfid()) return fail(EPROTO);

  // Without its parent, the directory couldn't be set aside, and a new bucket would take it over.
  const Fid dir = found.bucketprops().bucketdirfid();
  VexClntFileAttr attr;
  // ESTALE and ENOENT mean that the directory is already gone. The record is still removed in that
  // case, and `lost` is returned afterwards. Other errors stop the removal while the bucket is
  // still whole.
  const int lost = GetAttr(client, dir, &attr, true);
  if (lost && lost != ESTALE && lost != ENOENT) return fail(lost);

  // Once the record is gone, others may create a bucket of that name.
  const auto markAsRemoved = [&](bool isRemoved) {
    VexClntFileAttr change;
    change.mask = ModeBit;
    // 03777 keeps the permissions, the sticky bit and setgid, but drops setuid, which is the mark.
    // Thus 0755 becomes 04755 when marked and 0755 again when the mark is taken back.
    change.mode = (attr.mode & 03777) | (isRemoved ? kIsRemoved : 0);
    if (!lost) SetAttr(client, dir, change, false, false, nullptr);
  };
  markAsRemoved(true);

  S3RemoveBucketRequest request;
  if (!domain.empty()) request.set_domainname(domain);
  request.set_accountname(found.bucketprops().accountname());
  request.set_bucketname(name);
  S3RemoveBucketResponse reply;
  int err = CallS3Server(client, S3RemoveBucketProc, request, &reply);
  // An answer may have been lost. What counts is whether the bucket is still known.
  if (err && err != ENOENT) {
    // There are three outcomes. If the bucket is still known, the mark is taken back and the error
    // returned. ENOENT shows that the record is gone, and the removal goes on. If the lookup
    // itself fails, nothing is certain, so the mark stays and the error is returned.
    const int missing = LookupBucket(client, domain, name, &found);
    if (!missing) markAsRemoved(false);
    if (missing != ENOENT) return fail(err);
  }
  // The record is gone now, but without the directory's attributes there is no parent in which to
  // look for it.
  if (lost) return fail(lost);

  Fid parent = attr.parentFid;
  if (parent.cid == UINT32_MAX) parent.cid = dir.cid;  // this means "the same as the directory's"
  // Somebody may have renamed the directory, and created another one in its place.
  const auto find = [&](const std::string& at) {
    WalkResult named;
    const int error = LookupFid(
        client, at, {.startFid = &parent, .resolveLast = false, .skipCache = true}, &named);
    // Gives 0 only if the name leads to our directory. A failed lookup keeps its error, and a
    // different directory under that name counts as ENOENT.
    return error || named.fid == dir ? error : ENOENT;
  };
  // A new bucket of that name must neither take the directory over nor be emptied with it.
  const std::string aside = AsideName(dir);
  const auto setAside = [&] {
    // Renames only while the old name still leads to this directory, so that a new bucket's
    // directory isn't moved away. Whether it worked shows later, when find() is asked for both
    // names.
    if (find(name) == 0) Rename(client, parent, name, parent, aside);
    client.names().ForgetAll();  // paths through the old name
  };
  setAside();
  // The tables go first: gateways that have them open would show them in the new bucket, too.
  const auto& tables = VexaClusterDefaults::default_instance();
  for (const auto* table : {&tables.s3oltname(), &tables.s3odtname(), &tables.s3f2oname()}) {
    // The results don't matter, as a table may be gone from an earlier try. What remains is left
    // to Rmdirs, whose error counts.
    Unlink(client, dir, *table);
  }
  if ((err = Rmdirs(client, dir, nullptr))) {
    setAside();  // if that has failed before
    return fail(err);
  }
  // The directory is under the aside name if a rename has worked, and otherwise should still be
  // under its old one. The check on the next line makes sure of that, so a new directory that has
  // taken the old name isn't deleted instead.
  const std::string& present = find(aside) == 0 ? aside : name;
  if ((err = find(present))) return fail(err);
  RemoveOp removal(parent, present, true);
  removal.isKnown = true;
  if ((err = removal.Wait(client))) return fail(err);
  return 0;
}

}  // namespace vexa::fs
