/*
 * Reads, sets, lists and removes extended attributes through one operation, XAttrOp, whose `kind`
 * selects the message. Ordinary names go the way of a FileServerOp: Prepare builds the request,
 * and Finish takes the reply apart and drops caches that a change has made outdated. Names that
 * stand for security policies are diverted in Wait to the policy functions and never become such a
 * request. Start hands work that has to block to a worker, and the plain functions at the end wrap
 * Wait.
 */
#include "fs/client/fileclient/cc/names/xattrs.h"

#include <cerrno>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/policies.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {

// The part before the first dot decides, so "user.a.b" has the prefix "user". "user" alone and
// "user." are both invalid; "ace" is the one name that needs no dot.
XAttrType GetXAttrNameType(std::string_view name) {
  static constexpr struct {
    std::string_view prefix;
    XAttrType type;
  } kPrefixes[] = {{"raw", XAttrTypeRaw},
                   {"system", XAttrTypeSystem},
                   {"trusted", XAttrTypeTrusted},
                   {"user", XAttrTypeUser},
                   {"security", XAttrTypeSecurity}};
  if (name == "ace") return XAttrTypeACE;
  const size_t dot = name.find('.');
  if (dot != name.npos && dot + 1 == name.size()) {
    TRACE(Client, ERROR, "XAttr name cannot be empty");
    return XAttrTypeInvalid;
  }
  for (const auto& known : kPrefixes) {
    if (dot != name.npos && name.substr(0, dot) == known.prefix) return known.type;
  }
  TRACE(Client, ERROR, "An XAttr name must be prefixed with user/trusted, followed by a '.'");
  return XAttrTypeInvalid;
}

// ---- Requests --------------------------------------------------------------------------------

int XAttrOp::Prepare(VexClient& client) {
  // A listing carries no name, so only the other kinds are checked. An invalid name fails here,
  // before a request is sent.
  if (kind != kList && GetXAttrNameType(name) == XAttrTypeInvalid) return EINVAL;
  // Fills in what all four messages have.
  const auto fill = [&](auto& request) {
    fid.CopyTo(request.mutable_node());
    return client.AddCredentials(request.mutable_creds());
  };
  // This replaces the whole route, so `procId` and `name` have to be set after it.
  route = {.fid = fid, .isUpdate = kind == kSet || kind == kRemove, .replica = replica};
  switch (kind) {
    case kGet: {
      route.procId = GetXAttrProc;
      route.name = "GetXAttrProc";
      auto& request = Messages<GetXAttrRequest, GetXAttrResponse>();
      request.set_name(name);
      return fill(request);
    }
    case kSet: {
      route.procId = SetXAttrProc;
      route.name = "SetXAttrProc";
      auto& request = Messages<SetXAttrRequest, SetXAttrResponse>();
      request.set_name(name);
      request.set_value(value);
      // The hint is optional, and container 0 stands for none.
      if (aceFid.cid) aceFid.CopyTo(request.mutable_hintace());
      return fill(request);
    }
    case kList:
      route.procId = ListXAttrProc;
      route.name = "ListXAttrProc";
      return fill(Messages<ListXAttrRequest, ListXAttrResponse>());
    case kRemove: {
      route.procId = RemoveXAttrProc;
      route.name = "RemoveXAttrProc";
      auto& request = Messages<RemoveXAttrRequest, RemoveXAttrResponse>();
      request.set_name(name);
      return fill(request);
    }
  }
  return EINVAL;
}

int XAttrOp::Finish(VexClient& client, int err) {
  // If an answer was lost, an earlier try may have removed the attribute, so its absence counts as
  // success. Without a lost answer, the error goes to the caller.
  if (kind == kRemove && (err == ENOENT || err == ENODATA) && mayBeDone()) err = 0;
  if (err) {
    TRACE(Client, DEBUG, "%s failed, error %s(%d), Fid %u.%u.%u", route.name, STRERROR(err), err,
          fid.cid, fid.cinum, fid.uniq);
    return err;
  }
  // Only a successful change gets this far. Other attributes leave the caches as they are.
  if (route.isUpdate && name == "ace") {
    // The change may open or close a directory for other users.
    client.names().ForgetAll();
    client.itab().Invalidate(fid, /*force=*/true);
  }
  if (kind == kGet) {
    auto& reply = Reply<GetXAttrResponse>();
    value = std::move(*reply.mutable_value());
    // If the reply has no such fid, `aceFid` keeps the value it had before the call.
    if (reply.has_acefid()) aceFid = reply.acefid();
  } else if (kind == kList) {
    const auto& found = Reply<ListXAttrResponse>().names();
    names.assign(found.begin(), found.end());
  }
  return 0;
}

// ---- Calls, for which policies look like an attribute ------------------------------------------

// The file whose access expressions change, if data was written to it here. They may be all that
// allows that data, so it is sent first.
static InodeRef WrittenFile(VexClient& client, const XAttrOp& op) {
  // An empty reference means that nothing has to be flushed: the operation doesn't change "ace",
  // the inode isn't in the table, or it has no writes.
  if (op.name != "ace" || (op.kind != XAttrOp::kSet && op.kind != XAttrOp::kRemove)) return {};
  InodeRef file = client.itab().Lookup(op.fid);
  return file && file->writesIfAny() ? file : InodeRef();
}

static bool IsAboutPolicies(const XAttrOp& op) {
  return op.kind != XAttrOp::kList && IsSecurityPolicyOp(op.name);
}

int XAttrOp::Wait(VexClient& client) {
  if (!IsAboutPolicies(*this)) {
    if (const InodeRef file = WrittenFile(client, *this)) FlushBuffers(*file);
    return FileServerOp::Wait(client);
  }
  // The policy functions take no user, so the one to act for is set for the thread while they run.
  // This matters when Start has moved the call to a worker.
  const ActAs actAs(user ? user : ThreadUser());
  if (kind == kGet) return GetSecurityPolicyNames(client, fid, &value);
  return SetSecurityPolicy(client, fid, kind == kSet ? value : "");
}

void XAttrOp::Start(VexClient& client, DispatchCallback cb, void* arg) {
  // Both cases wait for servers, and Start must not. The task keeps pointers to the client and
  // this operation, so both have to live until `cb` is called.
  if (IsAboutPolicies(*this) || WrittenFile(client, *this)) {
    AsyncTaskExecutor::Run([&client, this] { return Wait(client); }, cb, arg);
  } else {
    FileServerOp::Start(client, cb, arg);
  }
}

int GetXAttr(VexClient& client, const Fid& fid, std::string_view name, std::string* value) {
  XAttrOp op(XAttrOp::kGet, fid, name);
  const int err = op.Wait(client);
  // The caller's value is replaced only on success; ListXAttr treats its names alike.
  if (!err) *value = std::move(op.value);
  return err;
}

int SetXAttr(VexClient& client, const Fid& fid, std::string_view name, std::string_view value,
             const Fid* hintAce) {
  XAttrOp op(XAttrOp::kSet, fid, name);
  op.value = value;
  // Without a hint, `aceFid` keeps its initial value, and Prepare sends it only if its container
  // isn't 0.
  if (hintAce) op.aceFid = *hintAce;
  return op.Wait(client);
}

int ListXAttr(VexClient& client, const Fid& fid, std::vector<std::string>* names) {
  XAttrOp op(XAttrOp::kList, fid, {});
  const int err = op.Wait(client);
  if (!err) *names = std::move(op.names);
  return err;
}

int RemoveXAttr(VexClient& client, const Fid& fid, std::string_view name) {
  XAttrOp op(XAttrOp::kRemove, fid, name);
  return op.Wait(client);
}

}  // namespace vexa::fs
