/*
 * Reads extended attributes by path and prepares the access expressions that a file keeps in
 * "ace". MergeCurrentFileAces reads the current ones through GetXAttr and adds what the given ones
 * lack; AcesToStore then brings such a list into its stored form. Both rely on Find to tell which
 * expression counts for a kind of access. Nothing here writes to the file.
 */
#include "fs/client/fileclient/cc/api_support/xattr_aces.h"

#include <cerrno>
#include <utility>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"

namespace vexa::fs {

int GetXAttr(VexClient& client, std::string_view path, std::string_view name,
             GetXAttrResponse* found, std::string* trailPath, int serverIndex) {
  const auto op = [&](PathTry& at) {
    WalkResult file;
    // The result may be changed and stored again, so it must come from this very file.
    if (const int err = at.Lookup({.resolveLast = false, .skipCache = true}, &file)) return err;
    XAttrOp get(XAttrOp::kGet, file.fid, name);
    get.replica = serverIndex;
    if (const int err = get.Wait(at.client)) return err;
    found->set_value(std::move(get.value));
    // A cid of 0 means that there is none, and the field stays unset.
    if (get.aceFid.cid) get.aceFid.CopyTo(found->mutable_acefid());
    return 0;
  };
  return RunOnPathHere(client, path, op, trailPath);
}

static const FileACE* Find(const FileACEs& aces, FSAccessType type) {
  // Goes through the whole list, so a later expression replaces an earlier one. The result points
  // into `aces`.
  const FileACE* last = nullptr;
  for (const FileACE& ace : aces.aces()) {
    // Unknown types are read as the first one.
    if (ace.has_accesstype() && ace.accesstype() == type) last = &ace;
  }
  return last;
}

int MergeCurrentFileAces(VexClient& client, std::string_view path, FileACEs* aces) {
  GetXAttrResponse found;
  std::string trailPath;
  const int err = GetXAttr(client, path, "ace", &found, &trailPath);
  // Without a file or an attribute there is nothing to add, so `aces` stays as given.
  if (err == ENOENT || err == ENODATA) return 0;
  if (err) return err;
  FileACEs current;
  if (!current.ParseFromString(found.value())) {
    TRACE(Client, ERROR,
          "MergeCurrentFileAces failed, Current FileACEs could not be parsed, file %.*s",
          static_cast<int>(path.size()), path.data());
    return EIO;
  }
  // Compared with a copy, because the loop adds to `aces`. Otherwise the first of two current
  // expressions for one kind would keep out the second, which is the one that counts.
  const FileACEs given = *aces;
  for (const FileACE& ace : current.aces()) {
    if (!Find(given, ace.accesstype())) *aces->add_aces() = ace;
  }
  if (!aces->has_noinherit() && current.has_noinherit()) aces->set_noinherit(current.noinherit());
  return 0;
}

FileACEs AcesToStore(const FileACEs& aces) {
  FileACEs stored;
  // The order of this list is the stored order, and kinds that aren't in it are dropped.
  for (const FSAccessType type :
       {AceRead, AceWrite, AceExecute, AceReadDir, AceAddChild, AceDeleteChild, AceLookupDir}) {
    if (const FileACE* const ace = Find(aces, type)) *stored.add_aces() = *ace;
  }
  if (aces.has_noinherit()) stored.set_noinherit(aces.noinherit());
  if (aces.has_preservemodebits()) stored.set_preservemodebits(aces.preservemodebits());
  return stored;
}

}  // namespace vexa::fs
