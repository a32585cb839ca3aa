/*
 * Creates and removes accounts of the object store in two exchanges with the S3 server, with the
 * work on volumes in between. Creation asks for an account id and volume properties, makes the
 * account's root volume with a meta folder and tables in it, and then confirms. Removal asks for
 * the id, removes the account's volumes with the root volume last, and then confirms. Both derive
 * the root volume's name from the account id, which is how removal recognizes the volume that
 * creation made. If the work on volumes or tables fails, no confirmation is sent.
 */
#include "fs/client/fileclient/cc/objectstore/admin/accounts.h"

#include <cerrno>
#include <cstdio>
#include <set>

#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/path_walk.h"
#include "fs/client/fileclient/cc/objectstore/admin/bucket_tables.h"
#include "fs/client/fileclient/cc/objectstore/admin/failure.h"
#include "fs/client/fileclient/cc/objectstore/admin/s3_request.h"
#include "fs/client/fileclient/cc/objectstore/admin/volume_commands.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/zuve_procs.h"

namespace vexa::fs {
namespace {

std::string RootVolumeOf(int accountId) {
  // Creation and removal must agree on this name. If the prefix changed in between, removal would
  // take the root volume for an ordinary one and might not remove it last.
  return VexaClusterS3Defaults::default_instance().accountrootvolprefix() +
         std::to_string(accountId);
}

// ---- Creation

int createAccountDbTables(VexClient& client, int accountId, const std::string& metaPath) {
  WalkResult dir;
  if (const int err = FindTableDir(client, metaPath, nullptr, &dir)) return err;
  const std::string& list = VexaClusterS3Defaults::default_instance().bucketstable();
  const struct {
    std::string name;
    const char* progress;
  } tables[] = {
      {"user", "user table path :%s\n"},      {"username_id", "user name table path:%s\n"},
      {"policies", "policy table path:%s\n"}, {"policyname_id", "policy name table path:%s\n"},
      {"groups", "group table path:%s\n"},    {"groupname_id", "group bame table path:%s\n"},
      {"role", "role table path:%s\n"},       {list, "bucket list table:%s\n"},
  };
  // createDBTable accepts a table that already exists, so a repeated call passes over finished
  // work. If "groups" failed the first time, the next call finds the four tables before it and
  // goes on from there.
  for (const auto& [name, progress] : tables) {
    TableAttr attr;
    attr.set_enablesyncput(true);
    // Each of these tables is marked as meta except the list of buckets.
    attr.set_ismeta(name != list);
    const std::string path = metaPath + '/' + name;
    Fid fid;
    // The table is created in the directory that FindTableDir has checked, by its fid. The path
    // supplies only the table's name, so a later change along the path can't lead the table
    // elsewhere.
    if (const int err = createDBTable(client, dir.fid, path, attr,
                                      S3ServerDefaults::default_instance().defaultcfname(), &fid)) {
      TRACE(Client, ERROR, "unable to create db table:%s under account create", path.c_str());
      return err;
    }
    fprintf(stderr, progress, path.c_str());
    TRACE(Client, DEBUG, "Account Create: %s table created accId: %d", name.c_str(), accountId);
  }
  return 0;
}

int createAccountMetaInfrastructure(VexClient& client, const std::string& domain,
                                    const std::string& account, int accountId,
                                    const zuve::AeObjectStoreProperties& props) {
  const auto& defaults = VexaClusterS3Defaults::default_instance();
  // With account id 7 and domain "d", the path ends in "/d/accounts/7". The account's name isn't
  // part of it and appears only in the progress output.
  const NewVolume volume = {.name = RootVolumeOf(accountId),
                            .path = defaults.mountpathprefix() + '/' + defaults.domains() + '/' +
                                    domain + "/accounts/" + std::to_string(accountId),
                            .accountId = accountId,
                            .isAccountRoot = true};
  fprintf(stderr, "mount path prefix:%s\nvolume name:%s\nvolume path:%s\n",
          defaults.mountpathprefix().c_str(), volume.name.c_str(), volume.path.c_str());
  std::string args, volumeWhy;
  // The command must be complete before volumeCreate gets it, so an error here ends the call while
  // there is still no new volume.
  if (const int err = FillCreateCommandRequest(volume, props, &args)) return err;
  fprintf(stderr, "volume command:%s\n", args.c_str());
  if (const int err = volumeCreate(client, volume, args, &volumeWhy)) {
    TRACE(Client, ERROR, "Volume create failed %s %d, volume %s", volumeWhy.c_str(), err,
          volume.name.c_str());
    return err;
  }
  const std::string meta = volume.path + "/meta";
  fprintf(stderr, "account:%s::%s meta folder path :%s\n", domain.c_str(), account.c_str(),
          meta.c_str());
  MkdirsOptions options = {.skipCache = true};
  options.attr.mode = 0644;
  options.attr.mask = CompressBit;
  Fid ignored;
  if (const int err = TraverseAndCreateDirs(client, meta, "", options, &ignored, nullptr)) {
    // If the folder is really missing, the next step will fail.
    TRACE(Client, ERROR, "create failed for file %s, mkdir error %d", meta.c_str(), err);
  }
  return createAccountDbTables(client, accountId, meta);
}

int confirmS3AccountCreate(VexClient& client, const std::string& domain,
                           const std::string& account) {
  S3AccountCreateConfirmRequest request;
  request.set_domainname(domain);
  request.set_accountname(account);
  S3AccountCreateConfirmResponse reply;
  return CallS3Server(client, S3AccountCreateConfirmProc, request, &reply);
}

// ---- Removal

std::string Explain(const char* step, const S3AccountRemoveInitResponse& begun, int err) {
  // For the step "AeVolume list", the server's text "busy" and err 5, this gives "AeVolume list
  // failed in client busy(5)".
  return std::string(step) + " failed in client " + begun.errstring() + '(' + std::to_string(err) +
         ')';
}

// Removes the volume with the account's own tables last: as long as it exists, a failed removal can
// be repeated.
int RemoveVolumes(VexClient& client, const S3AccountRemoveInitResponse& begun, std::string* why) {
  const std::string root = RootVolumeOf(begun.accountid());
  zuve::AeLookupVolumeListRequest request;
  request.mutable_key()->set_objectstoreaccountid(begun.accountid());
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  // Serves two purposes: a name that comes again on a later page isn't removed twice, and after
  // the loop it tells whether the root volume exists at all.
  std::set<std::string> seen;
  for (bool hasMore = true; hasMore;) {
    zuve::AeLookupVolumeListResponse page;
    // Another node's old list would leave volumes without their account.
    int err = client.zuve().Call(zuve::AeLookupVolumeListProc, request, &page,
                                 {.needsMaster = true, .retryAgain = true});
    if (err) return Fail(why, Explain("AeVolume list", begun, err), err);
    // The request is the same each time and carries no position, so progress depends on removed
    // volumes leaving the list. Suppose the pages are {root, a}, {root, b} and {root}, each with
    // hasMore set: the third brings no new name, and the loop ends with EPROTO instead of running
    // forever.
    bool isNew = false;
    for (const zuve::VolumeProperties& volume : page.volprops()) {
      if (!seen.insert(volume.volumename()).second) continue;
      isNew = true;
      if (volume.volumename() == root) continue;
      // The first failure ends the removal. The root volume is still there then, since it is
      // passed over in this loop.
      if ((err = removeVolume(client, volume.volumename(), why))) return err;
    }
    hasMore = page.hasmore();
    if (hasMore && !isNew) return Fail(why, Explain("AeVolume list", begun, EPROTO), EPROTO);
  }
  // Without a root volume there is nothing left to do, and the removal counts as done. That
  // happens when an earlier try got this far, or when creation never did.
  return seen.contains(root) ? removeVolume(client, root, why) : 0;
}

}  // namespace

int createS3Account(VexClient& client, const std::string& domain, const std::string& account,
                    const S3AccountProperties& props, std::string* why) {
  fprintf(stderr, "createS3Account, %s::%s\n", domain.c_str(), account.c_str());
  if (!IsDomain(domain)) return Fail(why, "s3 account create failed, invalid domain", EINVAL);
  const std::string name = domain + "::" + account;
  // The first exchange. Its answer supplies the account id and the volume properties on which the
  // later steps depend, so both are checked before any volume is made.
  S3AccountCreateInitRequest request;
  request.set_domainname(domain);
  request.set_accountname(account);
  *request.mutable_accountprops() = props;
  S3AccountCreateInitResponse begun;
  int err = CallS3Server(client, S3AccountCreateInitProc, request, &begun);
  if (err && !begun.status()) return err;  // nobody answered
  if (err) {
    // The server did answer, so its own text is preferred. The general text for the errno stands
    // in when there is none.
    return Fail(why,
                "account " + name + " create failed[" + std::to_string(err) +
                    "]: " + (begun.has_errstring() ? begun.errstring() : STRERROR(err)) + ' ',
                err);
  }
  if (!begun.has_aeprops()) {
    return Fail(why, "s3 account create failed, account:" + name + ", unable to get get ae props",
                EINVAL);
  }
  // Without an id, the volume would belong to the default account.
  if (!begun.has_accountid()) {
    return Fail(why, "s3 account create failed, account:" + name + ", no account id", EPROTO);
  }
  err =
      createAccountMetaInfrastructure(client, domain, account, begun.accountid(), begun.aeprops());
  if (err) {
    return Fail(why,
                "s3 account create failed in volume/table creation, account:" + domain + ':' +
                    account + ", err:" + std::to_string(err),
                err);
  }
  // Sent only when the volume and its eight tables exist, so a confirmed account has all of them.
  err = confirmS3AccountCreate(client, domain, account);
  if (err) {
    return Fail(why,
                "S3 account create failed in confirm stage, account:" + domain + ':' + account +
                    ", err:" + std::to_string(err),
                err);
  }
  return 0;
}

int deleteS3Account(VexClient& client, const std::string& domain, const std::string& account,
                    std::string* why) {
  TRACE(Client, INFO, "Delete account request received in client for %s:%s", domain.c_str(),
        account.c_str());
  S3AccountRemoveInitRequest request;
  request.set_domainname(domain);
  request.set_accountname(account);
  // The same credentials are copied into the confirmation later, so they are obtained only once
  // for these two requests.
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  S3AccountRemoveInitResponse begun;
  int err = CallS3Server(client, S3AccountRemoveInitProc, request, &begun);
  // Without an id, this would remove the volumes of the default account.
  if (!err && !begun.has_accountid()) err = EPROTO;
  if (err) return Fail(why, Explain("Account remove init", begun, err), err);

  // An error returns before the confirmation is sent, so removal is never confirmed while volumes
  // are known to remain.
  if ((err = RemoveVolumes(client, begun, why))) return err;

  S3AccountRemoveConfirmRequest confirm;
  // The confirmation names the account by the id from the first answer, no longer by domain and
  // name.
  confirm.set_accountid(begun.accountid());
  *confirm.mutable_creds() = request.creds();
  S3AccountRemoveConfirmResponse confirmed;
  err = CallS3Server(client, S3AccountRemoveConfirmProc, confirm, &confirmed);
  // The account existed a moment ago, so an earlier try has removed it, and its answer was lost.
  if (err && err != ENOENT) return Fail(why, Explain("Account remove confirm", begun, err), err);
  return 0;
}

}  // namespace vexa::fs
