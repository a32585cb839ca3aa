// The walk along a path, without I/O: what to ask next, and what the answers mean. LookupFid in
// open.h drives it and waits; the asynchronous walk drives the same object by callbacks.
//
//   PathWalk walk(path, options);
//   for (;;) switch (walk.need()) {
//     case PathWalk::Need::kNames:       // one request resolves as many names as one server holds
//     case PathWalk::Need::kLinkTarget:  // read a symbolic link
//     case PathWalk::Need::kVolumeRoot:  // find the volume behind a volume link
//     case PathWalk::Need::kAttributes:  // of what the caches know
//     case PathWalk::Need::kNothing:     // walk.result()
//   }
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// ---- Paths as text ---------------------------------------------------------------------------

constexpr size_t kMaxPath = 4096;  // with the terminating zero
constexpr size_t kMaxName = 255;

// Cuts the first component off the path, with the slashes around it. Empty at the end.
std::string_view TakeComponent(std::string_view* path);

// Empty components are skipped; "." and ".." stay, for the server to resolve.
std::vector<std::string_view> GetPathComponents(std::string_view path);

// Splits a path into parent and last name. False for the root, and when the last name is "." or
// "..".
bool SplitPath(std::string_view path, std::string_view* parent, std::string_view* name);

// What a symbolic link's target refers to.
struct LinkTarget {
  enum Kind { kRelative, kFromRoot, kOtherCluster } kind = kRelative;
  std::string_view path;  // without this cluster's own "/vexa/NAME"
};
LinkTarget ClassifyTarget(std::string_view target, std::string_view clusterPath);

// ----------------------------------------------------------------------------------------------

// An entry of a directory.
struct NamePlace {
  Fid directory;
  std::string name;
  bool operator==(const NamePlace&) const = default;
};

struct WalkResult {
  int err = 0;
  Fid fid;
  // Attributes of the last component; for a volume link with `volAttr`. They are `valid` when a
  // server has sent them on the way, which it does unless the path was found in the caches.
  VexClntFileAttr attr;
  // What the path has led to, behind its links. Only known when a server found it.
  NamePlace place;
  // The path was found in the caches, and may have changed since.
  bool fromCaches = false;
  // The rest of the path: for ErrOtherCluster as connectPath takes it, for ES3Bucket the part below
  // the bucket, which is `fid`. For ENOENT the missing names below `fid`, if the server named them.
  std::string trailPath;
};

// For one thread at a time. It asks the name caches before each request, and stores there what it
// learns.
class PathWalk {
 public:
  struct Options {
    Fid root = {};                      // of the namespace
    Fid start = {};                     // where the path begins; empty: at the root
    std::string_view clusterPath = {};  // "/vexa/NAME"
    NameCaches* names = nullptr;        // never null; outlives the walk, as does the text above
    uint32_t uid = 0;                   // the user who walks, and for whom the caches are asked
    bool skipCache = false;             // also ask the servers for what the caches know
    bool resolveLast = true;            // follow a symbolic link in the last component
    bool needAttrs = false;             // get attributes even if the caches know the path
    bool abortAtS3Bucket = false;
    bool staysInVolume = false;  // see LookupOptions
  };

  PathWalk(std::string_view path, const Options& options);
  PathWalk(const PathWalk&) = delete;
  PathWalk& operator=(const PathWalk&) = delete;

  enum class Need { kNothing, kNames, kLinkTarget, kVolumeRoot, kAttributes };
  Need need() const { return need_; }

  // Each answer comes with an errno, and with 0 only if the reply's status is 0.

  // kNames. The request lacks credentials.
  void FillRequest(PathWalkPlusRequest* request) const;
  const Fid& directory() const;  // ask the server of its container
  void TakeNames(int err, const PathWalkPlusResponse& reply);
  // Containers of snapshots, each with the container that it belongs to: for
  // CidCache::AddSnapMapEntry.
  std::vector<std::pair<uint32_t, uint32_t>> TakeSnapMap() { return std::exchange(snapMap_, {}); }

  // kLinkTarget
  const Fid& link() const { return link_; }
  void TakeLinkTarget(int err, std::string_view target);

  // kVolumeRoot. When the remembered root of a volume proved stale, the walk asks for the volume
  // once more. Then `staleVolumeCid` is its container, and VolumeLookup::MarkVolumeStale has to be
  // called first. Otherwise it is 0.
  const VolumeLink& volume() const { return volume_; }
  uint32_t staleVolumeCid() const { return staleVolumeCid_; }
  void TakeVolumeRoot(int err, const VolumeRoot& root);

  // kAttributes, of result().fid
  void TakeAttributes(int err, const VexClntFileAttr& attr);

  // kNothing
  WalkResult& result() { return result_; }

 private:
  static constexpr int kMaxLinks = 31;  // of each kind, in one walk

  struct Step {
    std::string name;
    Fid fid;  // empty when only the caches have resolved it
  };

  bool BeginsAtRoot() const;
  void Begin();
  void BeginWithoutCaches();
  void GoOn();
  void GoOnWith(std::string path);
  void GoOnRelative(std::string_view target);
  void Enter(std::string_view name, const Fid& fid);
  std::vector<std::string_view> NamesLeft() const;

  bool LookupNames(NameCaches::Found* found);
  void FoundInCaches(const Fid& fid);

  void AtSymlink(const PathWalkComponentResult& link);
  void AtVolumeLink(const PathWalkComponentResult& link);
  void EnterVolume(const Fid& root);
  void Finish(const PathWalkComponentResult& last);
  void Missing(const PathWalkPlusResponse& reply);
  void RequestFailed(int err);
  void Fail(int err);

  const Options options_;
  const std::string path_;  // as the caller gave it, without slashes at the end
  Need need_ = Need::kNames;
  int64_t beganNs_;
  bool readCaches_;
  bool usedCaches_;  // for some part of the path

  // The path walked so far: from base_, by these names, to directory().
  Fid base_;
  bool fromRoot_;  // base_ is the root
  std::vector<Step> walked_;
  std::string text_;       // the path, as links have rewritten it
  std::string_view left_;  // the part of it that is left to walk
  bool endsInLink_;        // the caller's path ends in a link

  Fid link_;
  std::string volumeLinkName_;
  VolumeLink volume_;
  uint32_t staleVolumeCid_;
  uint32_t rememberedCid_;  // of the volume just entered, if it may be stale
  int numSymlinks_;
  int numVollinks_;
  std::vector<std::pair<uint32_t, uint32_t>> snapMap_;
  WalkResult result_;
};

}  // namespace vexa::fs
