/*
 * Resolves a path to a fid as a state machine that does no I/O: it states in need_ what it wants
 * next, and the Take methods digest the answer and set the next need. Begin and GoOn try the
 * caches first, and what they can't resolve becomes a request for the names in left_ below
 * directory(). Links stop a server's walk; their targets are put in front of left_, or the
 * volume's root is entered, and the walk goes on from there. walked_, base_ and left_ change
 * together and describe one position. A stale answer from the caches starts the walk over once,
 * with servers only.
 */
#include "fs/client/fileclient/cc/names/path_walk.h"

#include <algorithm>
#include <cerrno>

#include "fs/common/clock.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/fileserver.pb.h"

namespace vexa::fs {

// ---- Paths as text ---------------------------------------------------------------------------

std::string_view TakeComponent(std::string_view* path) {
  // find gives npos when nothing is found, so min turns that into the whole length. "//a//b/"
  // yields "a" and leaves "b/"; the next call yields "b" and leaves nothing. The component is a
  // view into the caller's text, and the walk relies on this when it computes offsets from data()
  // pointers.
  path->remove_prefix(std::min(path->find_first_not_of('/'), path->size()));
  const size_t end = std::min(path->find('/'), path->size());
  const std::string_view component = path->substr(0, end);
  path->remove_prefix(std::min(path->find_first_not_of('/', end), path->size()));
  return component;
}

namespace {

bool IsDots(std::string_view name) { return name == "." || name == ".."; }

// Leaves one slash of a path made of slashes only, so "///" becomes "/" and not an empty path.
std::string_view WithoutSlashesAtEnd(std::string_view path) {
  while (path.size() > 1 && path.ends_with('/')) path.remove_suffix(1);
  return path;
}

// An empty rest adds no slash. Doubled slashes may arise, as from "/" and "b", but TakeComponent
// skips them.
std::string Join(std::string_view path, std::string_view rest) {
  std::string joined(path);
  if (!rest.empty()) joined.append("/").append(rest);
  return joined;
}

}  // namespace

std::vector<std::string_view> GetPathComponents(std::string_view path) {
  std::vector<std::string_view> components;
  for (std::string_view c; !(c = TakeComponent(&path)).empty();) components.push_back(c);
  return components;
}

bool SplitPath(std::string_view path, std::string_view* parent, std::string_view* name) {
  // Traced for "/a/b/": last is 3, so the path is cut to "/a/b", start is 3, the name is "b", and
  // the parent "/a/" loses its slash. For "/a" only slashes stand before the name, and the parent
  // is "/". For "a" start is 0 and the parent is empty, which keeps a relative path relative.
  const size_t last = path.find_last_not_of('/');
  if (last == path.npos) return false;
  path = path.substr(0, last + 1);
  const size_t start = path.find_last_of('/') + 1;  // 0 without a slash
  const std::string_view component = path.substr(start);
  if (IsDots(component)) return false;
  *name = component;
  path = path.substr(0, start);
  const size_t end = path.find_last_not_of('/');
  *parent = path.substr(0, end == path.npos ? std::min<size_t>(start, 1) : end + 1);
  return true;
}

LinkTarget ClassifyTarget(std::string_view target, std::string_view clusterPath) {
  if (target.starts_with("vexafs://")) return {LinkTarget::kOtherCluster, target};
  if (target.starts_with("/vexa/")) {
    if (!target.starts_with(clusterPath)) return {LinkTarget::kOtherCluster, target};
    // A common prefix isn't enough. With the cluster path "/vexa/c1", the target "/vexa/c10/x"
    // leaves "0/x" and so belongs to another cluster, while "/vexa/c1/x" leaves "/x". The bare
    // "/vexa/c1" leaves an empty path, which means the root.
    const std::string_view rest = target.substr(clusterPath.size());
    if (!rest.empty() && rest[0] != '/') return {LinkTarget::kOtherCluster, target};
    return {LinkTarget::kFromRoot, rest};
  }
  return {target.starts_with('/') ? LinkTarget::kFromRoot : LinkTarget::kRelative, target};
}

// ---- The path walked so far ------------------------------------------------------------------

PathWalk::PathWalk(std::string_view path, const Options& options)
    : options_(options),
      path_(WithoutSlashesAtEnd(path)),
      // The caches don't know where a path passes a bucket.
      readCaches_(!options.skipCache && !options.abortAtS3Bucket) {
  Begin();
}

const Fid& PathWalk::directory() const { return walked_.empty() ? base_ : walked_.back().fid; }

// Tells where the caller's path begins, and stays the same during the walk. In contrast, fromRoot_
// becomes true when a link leads to the root.
bool PathWalk::BeginsAtRoot() const {
  return options_.start == Fid() || options_.start == options_.root;
}

// Also serves the second attempt, so it resets the position and the link counts. The cache of
// whole paths is asked only if the path begins at the root, since path_ alone doesn't say where it
// starts.
void PathWalk::Begin() {
  fromRoot_ = BeginsAtRoot();
  base_ = fromRoot_ ? options_.root : options_.start;
  walked_.clear();
  left_ = path_;
  usedCaches_ = endsInLink_ = false;
  rememberedCid_ = staleVolumeCid_ = 0;
  numSymlinks_ = numVollinks_ = 0;
  Fid fid;
  if (readCaches_ && fromRoot_ && options_.names->GetFidFromCache(path_, options_.uid, &fid)) {
    FoundInCaches(fid);
  } else {
    // Taken before the first request, so what the walk stores in the caches carries a time that is
    // no later than the answers it came from.
    beganNs_ = clk::MonoNs();
    GoOn();
  }
}

// Happens only once, as the caches aren't read any more afterwards.
void PathWalk::BeginWithoutCaches() {
  // Without this, the entries that misled the walk would mislead the next one. readCaches_ has to
  // be false before Begin, which would otherwise look there again; after that neither usedCaches_
  // nor fromCaches can become true, so there is no third attempt.
  options_.names->DeletePathFromCache(BeginsAtRoot() ? options_.root : options_.start, path_);
  readCaches_ = false;
  result_ = {};
  Begin();
}

// "." and ".." add no step but set the fid of the directory they lead to. With the steps a and b,
// ".." removes b and gives a the fid from the server, which also fills in a step that the caches
// had left empty. With no steps left, ".." moves base_ itself.
void PathWalk::Enter(std::string_view name, const Fid& fid) {
  if (!IsDots(name)) {
    walked_.push_back({std::string(name), fid});
    return;
  }
  // The root is its own parent.
  if (name == ".." && fid != directory() && !walked_.empty()) walked_.pop_back();
  (walked_.empty() ? base_ : walked_.back().fid) = fid;
}

// The new path is usually built from left_, which may point into text_. As it arrives as a
// finished string, the old text can be replaced; left_ must then be set anew, because its
// characters are gone.
void PathWalk::GoOnWith(std::string path) {
  text_ = std::move(path);
  left_ = text_;
  GoOn();
}

void PathWalk::GoOn() {
  // Set first, so that a miss in the caches just returns and leaves the server to be asked.
  need_ = Need::kNames;
  NameCaches::Found found;
  if (!readCaches_ || !LookupNames(&found)) return;
  usedCaches_ = true;
  numVollinks_ += found.volumeLinks;
  if (numVollinks_ > kMaxLinks) return Fail(ELOOP);
  if (found.rest.empty()) return FoundInCaches(found.fid);
  // found.rest has to be a view into left_. For "a/b/c" with the rest "c", the known part is
  // "a/b/": a is entered without a fid, b gets found.fid, and "c" is left for the next request.
  std::string_view known = left_.substr(0, found.rest.data() - left_.data());
  for (std::string_view name; !(name = TakeComponent(&known)).empty();) Enter(name, Fid());
  walked_.back().fid = found.fid;
  left_ = found.rest;
}

bool PathWalk::LookupNames(NameCaches::Found* found) {
  NameCaches& names = *options_.names;
  // When attributes are wanted and the whole path is known through volume links, the parent is
  // looked up as well. If it passes as many volume links, the last name isn't one. For "a/v" with
  // v a volume link, the counts are 1 and 0, so the result is cut back to the directory a with the
  // rest "v", and a server resolves v.
  if (!names.LookupDirentCache(directory(), left_, options_.uid, found)) return false;
  if (!options_.needAttrs || !found->rest.empty() || found->volumeLinks == 0) return true;

  // If the last name is a volume link, its attributes are wanted, too, and only servers have them.
  std::string_view parent, name;
  NameCaches::Found above;
  if (!SplitPath(left_, &parent, &name) ||
      !names.LookupDirentCache(directory(), parent, options_.uid, &above)) {
    return false;
  }
  if (above.rest.empty() && above.volumeLinks == found->volumeLinks) return true;
  const char* const rest = above.rest.empty() ? name.data() : above.rest.data();
  *found = {above.fid, left_.substr(rest - left_.data()), above.volumeLinks};
  return true;
}

// fromCaches lets TakeAttributes tell a failure caused by an old entry from a real one.
void PathWalk::FoundInCaches(const Fid& fid) {
  result_.fid = fid;
  result_.fromCaches = true;
  need_ = options_.needAttrs ? Need::kAttributes : Need::kNothing;
}

void PathWalk::Fail(int err) {
  // Drops what was gathered so far, so callers that report more than the errno must fill it in
  // afterwards.
  result_ = {};
  result_.err = err;
  need_ = Need::kNothing;
  TRACE(Client, DEBUG, "Pathwalk failed with error %d for fid %u.%u.%u,path %s", err, base_.cid,
        base_.cinum, base_.uniq, path_.c_str());
}

void PathWalk::RequestFailed(int err) {
  // Both errors can come from a cached directory that has since been removed or replaced. If only
  // servers were asked, they are final.
  if (usedCaches_ && (err == ESTALE || err == ENOTDIR)) return BeginWithoutCaches();
  Fail(err);
}

// ---- Names -----------------------------------------------------------------------------------

void PathWalk::FillRequest(PathWalkPlusRequest* request) const {
  directory().CopyTo(request->mutable_parent());
  // Lets the driver use one message for several requests.
  request->clear_pathcomponents();
  for (std::string_view name : NamesLeft()) request->add_pathcomponents(std::string(name));
  request->set_abortats3bucket(options_.abortAtS3Bucket);
}

std::vector<std::string_view> PathWalk::NamesLeft() const {
  std::vector<std::string_view> names = GetPathComponents(left_);
  // Asks for the directory itself, as for the path "/" or for a volume's root when the path ends
  // in the volume link.
  if (names.empty()) names.push_back(".");
  return names;
}

void PathWalk::TakeNames(int err, const PathWalkPlusResponse& reply) {
  // TakeVolumeRoot entered a remembered root on trial. Its step is taken back first, so
  // directory() is again the one that holds the volume link, which both outcomes need: either the
  // volume is looked up again, with left_ unchanged, or EnterVolume stores the link there and
  // enters it for good.
  if (const uint32_t remembered = std::exchange(rememberedCid_, 0)) {
    const Fid root = directory();
    walked_.pop_back();
    if (RootMayBeStale(err)) {
      staleVolumeCid_ = remembered;
      need_ = Need::kVolumeRoot;
      return;
    }
    EnterVolume(root);
  }
  if (err == ENOENT) return Missing(reply);
  if (err) return RequestFailed(err);

  const std::vector<std::string_view> names = NamesLeft();
  const size_t numFound = reply.presult_size();
  const int status = reply.pstatus();  // servers may leave out WalkDone
  if (status == WalkAbortedOnError) {
    TRACE(Client, ERROR, "PathWalk failed with unknown status %d for fid %u.%u.%u", status,
          directory().cid, directory().cinum, directory().uniq);
    return Fail(EINVAL);
  }
  // The same "." would be asked again without end.
  const bool noProgress = status == WalkAbortedAtContainer && left_.empty() && numFound == 1 &&
                          Fid(reply.presult(0).node()) == directory();
  // A server must resolve at least one name and no more than were asked. If it says that it is
  // done with 2 of 3 names, the answer contradicts itself.
  if (numFound == 0 || numFound > names.size() || noProgress ||
      (status == WalkDone && numFound != names.size())) {
    return Fail(EPROTO);
  }

  const bool atLink = status == WalkAbortedAtSymlink || status == WalkAbortedAtVolLink;
  for (size_t i = 0; i < numFound; ++i) {
    const PathWalkComponentResult& found = reply.presult(i);
    const Fid fid = found.node();
    if (fid.cid == 0) return Fail(EPROTO);
    if (found.has_snapmap()) {
      snapMap_.emplace_back(found.snapmap().snapcid(), found.snapmap().rwcid());
    }
    // Only the last result can be the link that stopped the server; those before it are passed as
    // ordinary names.
    const bool isLink = atLink && i + 1 == numFound;
    // A volume link is stored later by EnterVolume, with the root it leads to, which isn't known
    // yet.
    if (status != WalkAbortedAtS3Bucket && !(isLink && status == WalkAbortedAtVolLink)) {
      // Has to precede Enter, which moves directory() on: the name belongs to the directory
      // entered before it.
      options_.names->UpdateDirentCache(directory(), names[i], fid, isLink ? SYM_LNK : NO_LNK,
                                        options_.uid, beganNs_);
    }
    if (!isLink) Enter(names[i], fid);
  }
  const std::string_view lastName = names[numFound - 1];
  // With "a/b/c" and 2 names found, left_ becomes "c". If left_ was empty, the only name was the
  // "." from NamesLeft, which doesn't lie in left_; then the counts are equal and no offset is
  // computed.
  left_ = numFound == names.size() ? std::string_view()
                                   : left_.substr(names[numFound].data() - left_.data());

  const PathWalkComponentResult& last = reply.presult(numFound - 1);
  switch (status) {
    case WalkDone:
      return Finish(last);
    case WalkAbortedAtContainer:
      // The next names lie in another container, so the walk asks again from the fid just entered.
      return GoOn();
    case WalkAbortedAtSymlink:
      return AtSymlink(last);
    case WalkAbortedAtVolLink:
      // Kept because the volume is looked up before the name is entered, and left_ has already
      // moved past it.
      volumeLinkName_ = lastName;
      return AtVolumeLink(last);
    case WalkAbortedAtS3Bucket:
      result_.err = ES3Bucket;
      result_.fid = last.node();
      // Begins with a slash, as in "/x/y" for the names x and y below the bucket.
      result_.trailPath = left_.empty() ? "" : Join("", left_);
      need_ = Need::kNothing;
  }
}

// With "a/b/c" left and only a found, the result is the fid of a and the trail path "b/c".
// GetPathComponents is used instead of NamesLeft because the offset needs names that lie in left_,
// which the added "." doesn't.
void PathWalk::Missing(const PathWalkPlusResponse& reply) {
  const std::vector<std::string_view> names = GetPathComponents(left_);  // none for the root
  const size_t numFound = reply.presult_size();
  Fid dir = directory();
  if (numFound != 0) dir = reply.presult(static_cast<int>(numFound) - 1).node();
  Fail(ENOENT);
  if (numFound >= names.size()) return;
  result_.fid = dir;
  result_.trailPath = left_.substr(names[numFound].data() - left_.data());
}

void PathWalk::Finish(const PathWalkComponentResult& last) {
  result_.fid = last.node();
  if (last.has_attr()) GetAttrFromMsg(last.attr(), beganNs_, &result_.attr);
  result_.attr.fid = result_.fid;
  // After the steps a and b, the place is b in the fid of a; after a single step the directory is
  // base_. Without steps the path has led to the start itself, and the place stays empty.
  if (!walked_.empty()) {
    result_.place = {walked_.size() > 1 ? walked_[walked_.size() - 2].fid : base_,
                     walked_.back().name};
  }
  need_ = options_.needAttrs && !last.has_attr() ? Need::kAttributes : Need::kNothing;
  // The entry is found again by path_ alone, so the path must begin at the root. A path that ends
  // in a symbolic link is left out because its fid depends on resolveLast.
  if (BeginsAtRoot() && !endsInLink_) {
    options_.names->CreateFidCacheEntry(path_, result_.fid, options_.uid,
                                        options_.names->IsPlain(options_.root, path_, options_.uid),
                                        beganNs_);
  }
}

void PathWalk::TakeAttributes(int err, const VexClntFileAttr& attr) {
  // The fid may have been reused or removed since it was cached, so the path is resolved anew.
  // That clears fromCaches, and a second failure is reported.
  if (err && result_.fromCaches) return BeginWithoutCaches();
  if (err) {
    TRACE_FAILURE(Client, err, "lookupattr failed for file %s, rpc error %s(%d)", path_.c_str(),
                  STRERROR(err), err);
    return Fail(err);
  }
  // The new attributes replace the whole struct, and the volume's data from AtVolumeLink would be
  // lost with it.
  auto volume = std::move(result_.attr.volAttr);
  result_.attr = attr;
  result_.attr.volAttr = std::move(volume);
  need_ = Need::kNothing;
}

// ---- Links -----------------------------------------------------------------------------------

void PathWalk::AtSymlink(const PathWalkComponentResult& link) {
  // Nothing left means that the caller's own last name is the link. It is then either the result
  // or followed like the others.
  if (left_.empty()) {
    endsInLink_ = true;
    if (!options_.resolveLast) return Finish(link);
  }
  // 31 links are followed; the 32nd ends the walk, which also breaks cycles.
  if (++numSymlinks_ > kMaxLinks) {
    TRACE(Client, ERROR, "Pathwalk failed, exceed MAX_SYMLINKS_TRAVERSED for %s with pfid %u.%u.%u",
          path_.c_str(), base_.cid, base_.cinum, base_.uniq);
    return Fail(ELOOP);
  }
  link_ = link.node();
  need_ = Need::kLinkTarget;
}

void PathWalk::TakeLinkTarget(int err, std::string_view target) {
  if (err) return RequestFailed(err);
  if (target.empty()) return Fail(EPROTO);
  // kMaxPath counts the terminating zero, so 4095 characters are the longest target.
  if (target.size() >= kMaxPath) return Fail(ENAMETOOLONG);
  const LinkTarget to = ClassifyTarget(target, options_.clusterPath);
  switch (to.kind) {
    case LinkTarget::kOtherCluster:
      result_.err = ErrOtherCluster;
      // The caller has to go on in the other cluster: "/vexa/c2/d" with "x" left gives
      // "/vexa/c2/d/x".
      result_.trailPath = Join(target, left_);
      need_ = Need::kNothing;
      return;
    case LinkTarget::kFromRoot:
      // Applies even if the walk started elsewhere, so the old base and its steps no longer count.
      base_ = options_.root;
      fromRoot_ = true;
      walked_.clear();
      return GoOnWith(Join(to.path, left_));
    case LinkTarget::kRelative:
      return GoOnRelative(target);
  }
}

// Continues from the directory that holds the link. A ".." at the root stays there, but only once.
// If the walk began elsewhere, the server follows the ".." above its start.
void PathWalk::GoOnRelative(std::string_view target) {
  std::string way;
  // For a link in /a with the target "../../x", the first ".." removes a and the second stays at
  // the root. A third would fail.
  bool aboveRoot = false;
  for (std::string_view next = target; !target.empty(); target = next) {
    const std::string_view name = TakeComponent(&next);
    if (name == ".") continue;
    // Only the leading ".." are resolved here, since a later one may follow a link that only the
    // walk can resolve. target still holds this name, as next alone has moved past it.
    if (name != "..") break;
    if (!walked_.empty()) {
      walked_.pop_back();
    } else if (!fromRoot_) {
      way += "../";
    } else if (std::exchange(aboveRoot, true)) {
      TRACE(Client, ERROR, "GetFullPathComponentsFromRelativePath failed for path: %s",
            path_.c_str());
      return Fail(EINVAL);
    }
  }
  // A request needs a directory with a fid, so steps that only the caches resolved go back into
  // the path. If a/b came from the caches and a link in b says "../t", b is removed, a has no fid,
  // and the walk goes on from base_ with "a/t".
  while (!walked_.empty() && walked_.back().fid == Fid()) {
    way.insert(0, walked_.back().name + '/');
    walked_.pop_back();
  }
  GoOnWith(way + Join(target, left_));
}

void PathWalk::AtVolumeLink(const PathWalkComponentResult& link) {
  if (++numVollinks_ > kMaxLinks) {
    TRACE(Client, ERROR, "Pathwalk failed, exceed MAX_VOLLINKS_TRAVERSED for %s with pfid %u.%u.%u",
          path_.c_str(), base_.cid, base_.cinum, base_.uniq);
    return Fail(ELOOP);
  }
  const AttrMsg& attr = link.attr();
  if (attr.volname().empty()) return Fail(EPROTO);
  volume_ = {.name = attr.volname(),
             .type = attr.vollinkattr().type(),
             .mtimeMs = static_cast<int64_t>(FileTimeMsgTo64(attr.mtime())),
             .parentCid = directory().cid};
  if (left_.empty()) {
    endsInLink_ = true;
    // Keeps the link's own fid, as the walk's result will be the fid of the volume's root.
    result_.attr.volAttr =
        std::make_shared<VexClntVolAttr>(VexClntVolAttr{volume_.name, volume_.type, link.node()});
    if (options_.staysInVolume) {
      // Entered so that Finish reports the link's own place; the result is the link with EXDEV,
      // not the root behind it.
      Enter(volumeLinkName_, link.node());
      Finish(link);
      result_.err = EXDEV;
      return;
    }
  }
  need_ = Need::kVolumeRoot;
}

void PathWalk::TakeVolumeRoot(int err, const VolumeRoot& root) {
  // The second answer is accepted even if it is remembered too, so a volume is looked up at most
  // twice in a row.
  const bool secondTry = std::exchange(staleVolumeCid_, 0) != 0;
  if (err) return Fail(err);
  // The next answer tells whether the root still exists, so a server has to be asked.
  need_ = Need::kNames;
  // TakeNames undoes the trial by removing one step, but Enter adds none for "." and "..".
  const bool canBeLeft = !IsDots(volumeLinkName_);
  if (!root.fromVolCache || secondTry || !canBeLeft) return EnterVolume(root.fid);
  // Other walks learn of it only after that.
  rememberedCid_ = root.fid.cid;
  Enter(volumeLinkName_, root.fid);
}

void PathWalk::EnterVolume(const Fid& root) {
  // directory() must still be the one that holds the link, so the entry is stored before the root
  // is entered.
  options_.names->UpdateDirentCache(directory(), volumeLinkName_, root, VOL_LNK, options_.uid,
                                    beganNs_);
  Enter(volumeLinkName_, root);
}

}  // namespace vexa::fs
