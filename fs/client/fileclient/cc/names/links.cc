/*
 * Builds the requests for reading and making links, and takes in their replies. Prepare fills in
 * the route and the message and adds the credentials; Finish turns the reply into results. After a
 * change, Finish also brings the inode table and the remembered names up to date, and passes
 * beganNs() as the time of what it learned. The functions at the end run one such operation and
 * wait for it.
 */
#include "fs/client/fileclient/cc/names/links.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

int ReadlinkOp::Prepare(VexClient& client) {
  route = {.procId = ReadlinkProc, .fid = fid, .name = "ReadlinkProc"};
  auto& request = Messages<ReadlinkRequest, ReadlinkResponse>();
  fid.CopyTo(request.mutable_node());
  request.set_needrespattrs(true);
  return client.AddCredentials(request.mutable_creds());
}

int ReadlinkOp::Finish(VexClient& client, int err) {
  const auto& reply = Reply<ReadlinkResponse>();
  // A symbolic link can't have an empty target, so a success without one counts as a broken reply.
  if (err == 0 && reply.symname().empty()) err = EPROTO;
  if (err) {
    TRACE_FAILURE(Client, err, "Readlink failed, error %s(%d), Fid %u.%u.%u", STRERROR(err), err,
                  fid.cid, fid.cinum, fid.uniq);
    return err;
  }
  target = reply.symname();
  atimeUpdateNeeded = reply.attr().atimeupdateneeded();
  return 0;
}

int SymlinkOp::Prepare(VexClient& client) {
  route = {
      .procId = SymlinkProc, .fid = parent, .isUpdate = true, .name = "SymlinkProc", .entry = name};
  auto& request = Messages<SymlinkRequest, SymlinkResponse>();
  parent.CopyTo(request.mutable_parent());
  request.set_name(name);
  request.set_symname(target);
  request.set_needrespattrs(true);
  // The mode of a symbolic link plays no part in access checks; those go by the target.
  request.mutable_sattr()->set_mode(0777);
  return client.AddCredentials(request.mutable_creds(), {.owner = request.mutable_sattr()});
}

int SymlinkOp::Finish(VexClient& client, int err) {
  if (err) return err;
  const auto& reply = Reply<SymlinkResponse>();
  child = reply.child();
  // Cleared first, as the reply may lack attributes and the object may have been used before.
  attr = {};
  if (reply.has_postchildattr()) GetEntryFromMsg(reply.postchildattr(), beganNs(), child, &attr);
  if (reply.has_postparentattr()) client.itab().Update(parent, reply.postparentattr(), beganNs());
  // The uid is read back from the request, where AddCredentials put it, so the name is remembered
  // for the user the server was asked for.
  client.names().AddNewEntry(parent, name, child, SYM_LNK, Request<SymlinkRequest>().creds().uid(),
                             beganNs());
  return 0;
}

int HardLinkOp::Prepare(VexClient& client) {
  route = {.procId = HardLinkProc,
           .fid = parent,
           .isUpdate = true,
           .name = "HardLinkProc",
           .entry = name};
  auto& request = Messages<HardLinkRequest, HardLinkResponse>();
  source.CopyTo(request.mutable_sourcefid());
  parent.CopyTo(request.mutable_targetdirfid());
  request.set_linkname(name);
  request.set_needrespattrs(true);
  return client.AddCredentials(request.mutable_creds());
}

int HardLinkOp::Finish(VexClient& client, int err) {
  if (err) return err;
  const auto& reply = Reply<HardLinkResponse>();
  InodeTab& itab = client.itab();
  // The link changes the directory, so without new attributes what the table has of it is out of
  // date. The same holds for the source below, whose link count has grown.
  if (reply.has_posttargetdirattr()) {
    itab.Update(parent, reply.posttargetdirattr(), beganNs());
  } else {
    itab.Invalidate(parent, true);
  }
  attr = {};
  if (reply.has_postsourceattr()) {
    itab.Update(source, reply.postsourceattr(), beganNs());
    GetEntryFromMsg(reply.postsourceattr(), beganNs(), source, &attr);
  } else {
    itab.Invalidate(source, true);
  }
  // What isn't known to be regular is entered as SYM_LNK, the kind at which
  // LookupCache::LookupPath stops, and not as a plain entry that it would step through.
  client.names().AddNewEntry(parent, name, source, attr.isRegular() ? NO_LNK : SYM_LNK,
                             Request<HardLinkRequest>().creds().uid(), beganNs());
  return 0;
}

int Readlink(VexClient& client, const Fid& fid, std::string* target) {
  ReadlinkWA read;
  read.fid = fid;
  const int err = read.Wait(client);
  // The caller's string changes only after a success.
  if (!err) *target = std::move(read.target);
  return err;
}

int createSymlink(VexClient& client, const Fid& parent, const std::string& target,
                  const std::string& name, Fid* child) {
  SymlinkWA link;
  link.op.parent = parent;
  link.op.name = name;
  link.op.target = target;
  const int err = link.Wait(client);
  if (!err && child) *child = link.op.child;
  return err;
}

int Link(VexClient& client, const Fid& source, const Fid& parent, const std::string& name) {
  HardLinkWA link;
  link.op.source = source;
  link.op.parent = parent;
  link.op.name = name;
  return link.Wait(client);
}

}  // namespace vexa::fs
