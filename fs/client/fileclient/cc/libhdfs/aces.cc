// Access control expressions of files in the C file API.

#include <cerrno>
#include <cstring>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/api_support/xattr_aces.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/readdir.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/ace/aceutils.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"

using namespace vexa::fs;

namespace {

// Reads, stores and removes the access control expressions of files, which are kept serialized in
// one extended attribute. The calls at the end turn handle and path into a Place, and OnFile
// follows links until that Place names the file itself, perhaps in another cluster. fillSetAces
// and fillGetAces translate between the caller's texts and the message by way of kFields. setAce
// writes the finished bytes to the file and, if asked, walks what lies below it with a stack of
// its own. Conversion and merging come before the first write, so a text that can't be converted
// changes no file.
constexpr char kAces[] = "ace";  // the attribute that holds them

// ---- Finding files ---------------------------------------------------------------------------

constexpr int MAX_SYMLINK_HEIGHT = 8;

// Starts as the caller's client and path, and OnFile updates it in place. Pass it on whole: once
// `use` is set, `client` points into it and is valid only as long as `use` is held.
struct Place {
  VexClient* client;
  std::string path;
  std::shared_ptr<VexClient> use = {};  // set when the path led into another cluster
};

// Returns the path to which a link leads. Targets in other clusters stay unchanged.
std::string Follow(const PathTry& at, std::string_view target, bool* otherCluster) {
  const LinkTarget to = ClassifyTarget(target, at.client.clusterPath());
  *otherCluster = to.kind == LinkTarget::kOtherCluster;
  if (*otherCluster) return std::string(target);
  // For a target that isn't relative, `directory` stays empty and the result starts at the root. A
  // relative target "c" of the link /a/b/link gives /a/b/c.
  std::string_view directory, name;
  if (to.kind == LinkTarget::kRelative) SplitPath(at.path, &directory, &name);
  return std::string(directory) + '/' + std::string(to.path);
}

// Follows links at the end of the path, then runs `op`. Afterwards, `place` is the file itself.
int OnFile(Place* place, const std::function<int(PathTry& at, const WalkResult& file)>& op) {
  // Nine rounds allow eight links: a chain of eight reaches the file in the round with links == 8,
  // while a ninth link ends the loop and gives EINVAL.
  for (int links = 0; links <= MAX_SYMLINK_HEIGHT; ++links) {
    // Checked in each round, because a link's target can make the path longer than the one the
    // caller gave.
    if (place->path.size() >= kMaxPath) return ENAMETOOLONG;
    std::string next;
    ClientUse other;
    const int err = RunOnPath(
        place->client, place->path,
        [&](PathTry& at) -> int {
          // The lambda can run again for another cluster, so a target from an earlier run must not
          // survive into this one.
          next.clear();
          // Keeps the path that is really in use, which callers need later for messages, for
          // merging and for the paths of entries below.
          place->path = at.path;
          WalkResult found;
          // Always ask the server whether the file has expressions.
          int err = at.Lookup({.resolveLast = false, .needAttrs = true, .skipCache = true}, &found);
          if (err) return err;
          // With resolveLast off, the lookup finds the link itself, so `op` gets to see only what
          // isn't a link.
          if (!found.attr.isSymboliclink()) return op(at, found);
          std::string target;
          if ((err = Readlink(at.client, found.fid, &target))) return err;
          bool otherCluster;
          next = Follow(at, target, &otherCluster);
          if (!otherCluster) return 0;
          // Emptying `next` while handing the target over keeps the code after RunOnPath from
          // taking it for a path in this cluster.
          at.trailPath = std::exchange(next, {});
          return ErrOtherCluster;
        },
        &other);
    if (other) {
      // Later rounds and the caller must talk to the cluster that the path led to, so its client
      // is held from here on.
      place->use = std::move(other);
      place->client = place->use.get();
    }
    // An empty `next` means that `op` has run or something failed; otherwise the next round starts
    // at the link's target.
    if (err || next.empty()) return err;
    place->path = std::move(next);
  }
  TRACE(LibHdfsApi, ERROR, "Too many levels of symbolic links for path %s", place->path.c_str());
  return EINVAL;
}

// ---- Conversion between the caller's texts and messages --------------------------------------

constexpr struct {
  FSAccessType type;
  // A pointer to member, so that one table serves both to read the texts of a caller's struct and
  // to fill them in.
  char* hdfsFileAces::* text;
} kFields[] = {
    {AceRead, &hdfsFileAces::readAce},
    {AceWrite, &hdfsFileAces::writeAce},
    {AceExecute, &hdfsFileAces::executeAce},
    {AceAddChild, &hdfsFileAces::addChildAce},
    {AceDeleteChild, &hdfsFileAces::deleteChildAce},
    {AceLookupDir, &hdfsFileAces::lookupAce},
    {AceReadDir, &hdfsFileAces::readDirAce},
};

int fillSetAces(VexClient* client, const hdfsFileAces& faces, FileACEs* aces) {
  // An empty text counts only beside one that isn't empty: readAce "" alone gives no message
  // entry, but readAce "" with writeAce "x" gives two. Null texts are left out in both cases.
  bool any = false;
  for (const auto& field : kFields) any |= faces.*field.text && *(faces.*field.text);
  if (!any) return 0;
  // Looks users and groups up in the same way as hdfsChown.
  const auto findId = [client](bool isGroup, const char* name, uint32_t* id) {
    // At most one of the two names is set in a lookup, so both results can go to the same `id`.
    return client->GetUserCreds(isGroup ? nullptr : name, isGroup ? name : nullptr, id, id);
  };
  for (const auto& field : kFields) {
    if (!(faces.*field.text)) continue;
    FileACE* const ace = aces->add_aces();
    ace->set_accesstype(field.type);
    const int err = AceUtils::ToPostFix(faces.*field.text, ace->mutable_boolexp(), findId);
    if (err) return err;
  }
  return 0;
}

// Changes nothing if it fails.
int fillGetAces(const std::string& path, const FileACEs& aces, char* buffer, size_t size,
                hdfsFileAces* faces) {
  constexpr size_t PADDING_BUF_LEN = 5;  // after each text; callers have to provide twice that
  std::vector<std::pair<char * hdfsFileAces::*, std::string>> texts;
  size_t needed = 0;
  const FileACEs known = AcesToStore(aces);
  for (const auto& field : kFields) {
    // If the message holds a type twice, both texts are copied and the field ends up pointing to
    // the later one. A field whose type doesn't occur keeps what the caller had in it.
    for (const FileACE& ace : known.aces()) {
      if (ace.accesstype() != field.type) continue;
      std::string text;
      if (const int err = AceUtils::ToInfix(ace.boolexp(), &text)) {
        TRACE(LibHdfsApi, ERROR, "Converting postfix: %s to infix failed, file %s",
              ace.boolexp().c_str(), path.c_str());
        return err;
      }
      needed += text.size() + 2 * PADDING_BUF_LEN;
      texts.emplace_back(field.text, std::move(text));
    }
  }
  // Everything is converted and measured before the first byte is copied. A single text of 3
  // characters needs 3 + 2 * 5 = 13 bytes here, though the copying below moves on by only 8.
  if (size < needed) {
    TRACE(LibHdfsApi, ERROR, "Insufficient ace buffer, file %s", path.c_str());
    return ERANGE;
  }
  for (const auto& [field, text] : texts) {
    memcpy(buffer, text.c_str(), text.size() + 1);
    faces->*field = buffer;
    buffer += text.size() + PADDING_BUF_LEN;
  }
  return 0;
}

// ---- Storing ---------------------------------------------------------------------------------

bool CanHaveAces(const VexClntFileAttr& attr) { return attr.isRegular() || attr.isDirectory(); }

int Store(VexClient& client, const WalkResult& file, const std::string& aces) {
  // EINVAL for links and other special files. The recursive walk checks this beforehand, so that
  // such entries don't stop it.
  if (!CanHaveAces(file.attr)) return EINVAL;
  const int err = SetXAttr(client, file.fid, kAces, aces);
  if (err == ENOSYS) {
    TRACE(LibHdfsApi, ERROR,
          "FileAce feature is not supported. Please enable ZUVE feature - "
          "\"brenn.feature.fileace.support\"");
  }
  return err;
}

// Sets the expressions of the file and, if wanted, of everything below it: first of a directory,
// then of its entries in order. If others have taken some of these away meanwhile, it goes on and
// returns the first one's error at the end.
int setAce(Place top, const std::string& aces, bool recursive) {
  // Below the top, names are looked up in their directory, as its path may lead elsewhere by now.
  struct Entry {
    Fid dir;
    std::string name;
    // Serves for messages, the length check and the paths of entries further down; the lookup
    // itself goes by `dir` and `name`.
    std::string path;
  };
  // A stack instead of recursion, so the depth of the tree doesn't use up the thread's stack.
  std::vector<Entry> left;
  std::set<Fid> volumes;  // whose files have them: volumes may be mounted in each other
  const auto set = [&](VexClient& client, const WalkResult& file, std::string path) {
    int err = Store(client, file, aces);
    // The directory gets its expressions before it is listed; if storing fails, nothing below it
    // is queued.
    if (err || !recursive || !file.attr.isDirectory()) return err;
    ReaddirOp list(file.fid);
    list.needAttrs = false;
    list.maxBytes = 1 << 20;
    if ((err = ReaddirLite(client, &list, 0))) return err;
    if (!path.ends_with('/')) path += '/';
    // Pushed in reverse because the stack is taken from its end. For entries a and b, b goes in
    // first; a comes out first, and its own entries land above b, so a's subtree is finished
    // before b.
    for (auto entry = list.entries.rbegin(); entry != list.entries.rend(); ++entry) {
      left.push_back({file.fid, entry->name, path + entry->name});
    }
    return 0;
  };
  int err = OnFile(
      &top, [&](PathTry& at, const WalkResult& file) { return set(at.client, file, at.path); });
  // The first ENOENT or ESTALE met below the top; 0 while none has occurred.
  int gone = 0;
  std::string firstGone;
  while (!err && !left.empty()) {
    // Taken off the stack before work starts, since `set` pushes to `left` and could move or
    // overwrite the element.
    const Entry entry = std::move(left.back());
    left.pop_back();
    top.path = entry.path;
    const auto setEntry = [&](PathTry& at) {
      LookupInTreeWA lookup;
      lookup.start = entry.dir;
      lookup.path = entry.name;
      int error = lookup.Wait(at.client);
      WalkResult& file = lookup.result;
      // A lookup that succeeds but yields no id returns 0, which passes over the entry.
      if (error || file.fid == Fid()) return error;
      if (!file.attr.volAttr) {
        // Links and special files below the top are skipped without an error, and links are not
        // followed here.
        return CanHaveAces(file.attr) ? set(at.client, file, entry.path) : 0;
      }
      // Without this, two volumes mounted in each other would keep the walk going round forever.
      if (volumes.count(file.fid)) return 0;
      // `set` decides by file.attr, so the attributes are fetched by the id of the volume's root
      // first.
      error = GetAttr(at.client, file.fid, &file.attr, true);
      if (!error) error = set(at.client, file, entry.path);
      // Noted only after success, so a volume that failed at one mount point is tried again at
      // another.
      if (!error) volumes.insert(file.fid);
      return error;
    };
    std::string trailPath;
    err = entry.path.size() < kMaxPath
              ? RunOnPathHere(*top.client, entry.name, setEntry, &trailPath, &entry.dir)
              : ENAMETOOLONG;
    // Only these two errors let the walk go on; any other ends the loop with the rest of the stack
    // untouched. If the top itself is gone, the loop isn't entered and its error is returned at
    // once.
    if (err == ENOENT || err == ESTALE) {
      if (!gone) firstGone = entry.path, gone = err;
      err = 0;
    }
  }
  if (!err && gone) top.path = firstGone, err = gone;
  if (err) {
    TRACE_FAILURE(LibHdfsApi, err, "setAce: failed for path: %s with error: %s(%d)",
                  top.path.c_str(), STRERROR(err), err);
  }
  return err;
}

}  // namespace

// ---- The calls -------------------------------------------------------------------------------

int hdfsGetAces(hdfsFS fs, const char* path, void* aceBuf, int bufLen, hdfsFileAces* faces) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  Place place = {ClientOrEbadf(fs), {}};
  // Both helpers have set errno when they fail. This call returns the error number itself, not -1.
  if (!place.client || FromUri(path, &place.path) != 0) return errno;
  if (!faces) return Refuse("File aces are NULL"), errno;
  if (!aceBuf || bufLen <= 0) return Refuse("Invalid buffer"), errno;
  std::string value;
  int err = OnFile(&place, [&](PathTry& at, const WalkResult& file) {
    // A file without expressions costs no request for the attribute.
    return file.attr.hasAce ? GetXAttr(at.client, file.fid, kAces, &value) : 0;
  });
  FileACEs aces;
  if (!err && !aces.ParseFromString(value)) {
    TRACE(LibHdfsApi, ERROR, "getace failed, FileACEs could not be parsed, file %s",
          place.path.c_str());
    err = EIO;
  }
  if (!err) {
    err = fillGetAces(place.path, aces, static_cast<char*>(aceBuf), static_cast<size_t>(bufLen),
                      faces);
  }
  // Runs on success too: Fail(0) sets errno to 0, and the call then returns 0.
  return Fail(err), err;
}

// A nonzero isSet replaces what the file has, and zero merges with it. The merge is done once, for
// the top, so a recursive call writes the top's merged result to everything below instead of
// merging for each entry.
int hdfsSetAces(hdfsFS fs, const char* path, hdfsFileAces* faces, int isSet, int isRecursive) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  Place place = {ClientOrEbadf(fs), {}};
  if (!place.client || FromUri(path, &place.path) != 0) return errno;
  if (!faces) return Refuse("Ace list is NULL"), errno;
  FileACEs aces;
  // Done before the file is touched, so an unknown user or a malformed text is reported with
  // nothing written.
  int err = fillSetAces(place.client, *faces, &aces);
  if (!err && !isSet) {
    // Merge with the expressions of the file that a link leads to, not of the link.
    err = OnFile(&place, [](PathTry&, const WalkResult&) { return 0; });
    if (!err) err = MergeCurrentFileAces(*place.client, place.path, &aces);
  }
  // The Place is moved last because the merge above still needs its client and path.
  if (!err) err = setAce(std::move(place), AcesToStore(aces).SerializeAsString(), isRecursive);
  return Fail(err), err;
}

// Unlike the two calls above, this returns -1 on an early failure and leaves the number in errno.
// Links are followed, so the attribute is removed from the file and not from the link.
int hdfsDeleteAces(hdfsFS fs, const char* path) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  Place place = {ClientOrEbadf(fs), {}};
  if (!place.client || FromUri(path, &place.path) != 0) return -1;
  return Result(OnFile(&place, [](PathTry& at, const WalkResult& file) {
    if (!CanHaveAces(file.attr)) return EINVAL;
    return RemoveXAttr(at.client, file.fid, kAces);
  }));
}
