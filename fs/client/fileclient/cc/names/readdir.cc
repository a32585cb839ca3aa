/*
 * Fetches directories from the file server page by page and turns the replies into attribute
 * entries. ReaddirOp's Prepare builds the request from the op's fields, Inspect repeats a page
 * that came back empty with more room, and Finish takes the entries and moves the cookie on, so
 * that waiting on the same op again continues the listing. Readdir leaves whole directories to
 * ClientReaddirWA; ReaddirLite loops over the op itself, with `append` set so that the pages pile
 * up in one vector.
 */
#include "fs/client/fileclient/cc/names/readdir.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/readdir_async.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"

namespace vexa::fs {
namespace {

constexpr uint32_t kSnapshotsInode = 17;  // the directory that holds a volume's snapshots
constexpr uint32_t kMaxReplyBytes = 1 << 20;

bool IsDots(const std::string& name) { return name == "." || name == ".."; }

// True only if the mode bits alone prove it, so a missing mode or an ACE gives false. Just one
// class counts: an owner without the execute bit is refused even if the group has it. With mode
// 0750, a member of the group gets 0750 >> 3 = 075, whose last bit is 1; a stranger gets shift 0
// and a last bit of 0.
bool MaySearch(const CredentialsMsg& user, const AttrMsg& dir) {
  if (user.uid() == 0) return true;
  if (!dir.has_mode() || dir.hasace()) return false;
  const auto& gids = user.gids();
  const int shift = user.uid() == dir.uid()                                        ? 6
                    : std::find(gids.begin(), gids.end(), dir.gid()) != gids.end() ? 3
                                                                                   : 0;
  return dir.mode() >> shift & 1;
}

}  // namespace

int ReaddirOp::Prepare(VexClient& client) {
  route = {.procId = ReaddirProc, .fid = parent, .name = "ReaddirProc"};
  auto& request =
      hasMessages_ ? Request<ReaddirRequest>() : Messages<ReaddirRequest, ReaddirResponse>();
  // With `append` the next page reuses these messages and their memory. The request then still
  // holds the fields of the page before, hence the Clear.
  hasMessages_ = append;
  request.Clear();
  parent.CopyTo(request.mutable_parent());
  request.set_cookie(cookie);
  request.set_dircount(maxEntries);
  request.set_bytecount(maxBytes);
  request.set_needrespattrschild(needAttrs);
  // Finish needs the directory's owner and mode for `maySearch`.
  request.set_needrespattrsparent(true);
  if (dirOnlyAttrs) request.set_dironlyattrs(true);
  if (lite) request.set_readdirpluslite(true);
  if (showHidden) request.set_showhidden(true);
  return client.AddCredentials(request.mutable_creds());
}

// An empty page in the middle means that the next entry needs more room.
FileServerOp::Next ReaddirOp::Inspect(VexClient&, const ServerReply& outcome, int*) {
  const auto& reply = Reply<ReaddirResponse>();
  const bool isEmpty =
      !outcome.rpcError && !outcome.status && !reply.eod() && reply.ent().empty();
  // At the upper limit more room can't be asked for, so the empty page goes on to be judged;
  // Finish then finds that the cookie stands still.
  if (!isEmpty || maxBytes >= kMaxReplyBytes) return Next::kJudge;
  AskForMore();
  Request<ReaddirRequest>().set_bytecount(maxBytes);
  return Next::kAgain;
}

int ReaddirOp::Finish(VexClient& client, int err) {
  // Comes before the look at the error, so that a failed page doesn't leave the entries of an
  // earlier one behind.
  if (!append) entries.clear();
  if (err) {
    TRACE_FAILURE(Client, err, "readdir failed with error %s(%d) for dir %u.%u.%u", STRERROR(err),
                  err, parent.cid, parent.cinum, parent.uniq);
    return err;
  }
  auto& reply = Reply<ReaddirResponse>();
  eod = reply.eod();
  maySearch = MaySearch(Request<ReaddirRequest>().creds(), reply.parentattr());
  const uint64_t before = cookie;
  if (!reply.ent().empty()) cookie = reply.ent(reply.ent_size() - 1).cookie();
  // A page that neither ends the directory nor moves the cookie would make callers ask for the
  // same page forever.
  if (!eod && cookie == before) return EPROTO;

  // Unused memory costs nothing here, but moving entries does.
  const size_t needed = entries.size() + static_cast<size_t>(reply.ent_size());
  // When pages pile up, room for twice the need saves moving all entries for each page: 100
  // entries and 50 new ones reserve 300.
  if (needed > entries.capacity()) entries.reserve(append ? needed * 2 : needed);
  for (ReaddirEnt& ent : *reply.mutable_ent()) {
    const bool isDots = IsDots(ent.name());
    // The cookie was taken from the reply above, so skipped dots still count as progress.
    if (isDots && !dots) continue;
    VexClntFileAttr& entry = entries.emplace_back();
    if (ent.has_attr()) GetEntryFromMsg(ent.attr(), beganNs(), ent.node(), &entry);
    entry.name = ent.name();
    entry.offset = ent.cookie();
    if (parent.cinum == kSnapshotsInode && !isDots) {
      client.cidCache().AddSnapMapEntry(ent.node().cid(), parent.cid);
    }
  }
  // The temporary takes the reply's memory and frees it at once.
  if (!append) ReaddirResponse().Swap(&reply);
  return 0;
}

// 65536 grows to 262144, then to 1048576, and stays there.
void ReaddirOp::AskForMore() { maxBytes = std::min(maxBytes * 4, kMaxReplyBytes); }

// ---- Whole directories

int Readdir(VexClient& client, const Fid& dir, const ReaddirOptions& options,
            std::vector<VexClntFileAttr>* entries) {
  ClientReaddirWA list;
  list.op.parent = dir;
  list.op.needAttrs = options.needAttrs;
  list.op.showHidden = options.showHidden;
  list.showVols = options.showVols;
  list.path = options.path;
  const int err = list.Wait(client);
  *entries = std::move(list.op.entries);
  return err;
}

int ReaddirLite(VexClient& client, ReaddirOp* op, uint32_t count) {
  op->entries.clear();
  op->dots = false;
  op->append = true;
  int err;
  do {
    // Asks only for what is still missing: with a count of 100 and 60 entries so far, for 40.
    // Skipped dots don't count, so another round may be needed.
    if (count) op->maxEntries = count - static_cast<uint32_t>(op->entries.size());
    err = op->Wait(client);
  } while (!err && !op->eod && (count == 0 || op->entries.size() < count));
  // If a page brought too many, the cookie goes back to the last entry that is kept, and the end
  // isn't reached, as the dropped entries are still to come.
  if (count && op->entries.size() > count) {
    op->entries.resize(count);
    op->cookie = op->entries.back().offset;
    op->eod = false;
  }
  return err;
}

}  // namespace vexa::fs
