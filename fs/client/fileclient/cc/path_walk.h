// The walk of a path, without I/O: what to ask next, and what the answers mean. LookupFid in
// open.h drives it and waits; the asynchronous walk drives the same object with continuations.
//
//   PathWalk walk(path, options);
//   for (;;) switch (walk.need()) {
//     case PathWalk::Need::kNames:       // one request resolves as many names as one server holds
//     case PathWalk::Need::kLinkTarget:  // read a symbolic link
//     case PathWalk::Need::kVolumeRoot:  // find the volume behind a volume link
//     case PathWalk::Need::kNothing:     // walk.result()
//   }
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/name_caches.h"
#include "fs/client/fileclient/cc/volume_lookup.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// ---- Paths as text ---------------------------------------------------------------------------

constexpr size_t kMaxPath = 4096;  // with the terminating zero
constexpr size_t kMaxName = 255;

// Empty components are skipped; "." and ".." stay, for the server to resolve.
std::vector<std::string_view> GetPathComponents(std::string_view path);

// Parent and last name. False for the root and for a last name of "." or "..".
bool SplitPath(std::string_view path, std::string_view* parent, std::string_view* name);

// How a symbolic link's target goes on.
struct LinkTarget {
  enum Kind { kRelative, kFromRoot, kOtherCluster } kind = kRelative;
  std::string_view path;  // without this cluster's own "/vexa/NAME"
};
LinkTarget ClassifyTarget(std::string_view target, std::string_view clusterPath);

// `walked` are the names from the root to the directory that holds the link. Takes leading ".."
// of the target away from them, and ".." among them with the name before. False when the target
// climbs above the root.
bool ResolveRelative(std::vector<std::string>* walked, std::string_view target,
                     std::vector<std::string>* rest);

// ----------------------------------------------------------------------------------------------

struct WalkResult {
  int err = 0;
  Fid fid;
  VexClntFileAttr attr;  // `valid` when a server gave them on the way; of the last component
  // Where the path goes on, for ErrOtherCluster (as connectPath takes it) and ES3Bucket (below the
  // bucket, which is `fid`).
  std::string trailPath;
};

// For one thread at a time.
class PathWalk {
 public:
  struct Options {
    Fid start = {};  // where the path begins unless it is absolute from the root
    Fid root = {};
    std::string clusterPath = {};  // "/vexa/NAME"
    bool resolveLast = true;       // follow a symbolic link in the last component
    bool abortAtS3Bucket = false;
    uint32_t uid = 0;  // who walks: the caches are asked for him
  };

  PathWalk(std::string_view path, Options options);

  enum class Need { kNothing, kNames, kLinkTarget, kVolumeRoot };
  Need need() const { return need_; }

  // Resolves from the caches what they know of what is left. Call it before each request. When it
  // led astray, the walk notices and begins anew without them, once.
  void UseCaches(NameCaches& caches);

  // kNames. The request lacks credentials.
  void FillRequest(PathWalkPlusRequest* request) const;
  const Fid& directory() const { return directory_; }  // its container's server is asked
  void TakeNames(int err, const PathWalkPlusResponse& reply);

  // kLinkTarget
  const Fid& link() const { return link_; }
  void TakeLinkTarget(int err, std::string_view target);

  // kVolumeRoot. A volume whose remembered root proves stale comes up once more, with
  // `volumeIsStale`: VolumeLookup::MarkVolumeStale first.
  const VolumeLink& volume() const { return volume_; }
  const Fid& staleVolumeRoot() const { return staleRoot_; }
  bool volumeIsStale() const { return volumeIsStale_; }
  void TakeVolumeRoot(int err, const VolumeRoot& root);

  // kNothing
  WalkResult& result() { return result_; }
  // Whether the path may be remembered as a whole: it was walked from the root, and its last
  // component isn't a link.
  bool mayCachePath() const { return mayCachePath_; }

  // What the answers so far have shown, to be handed to NameCaches::Learn and
  // CidCache::AddSnapMapEntry. Empties the lists.
  std::vector<LearnedEntry> TakeLearned() { return std::exchange(learned_, {}); }
  std::vector<std::pair<uint32_t, uint32_t>> TakeSnapMap() { return std::exchange(snapMap_, {}); }

 private:
  static constexpr int kMaxLinks = 31;  // of each kind, in one walk

  void Fail(int err);

  const Options options_;
  const std::string path_;
  Need need_ = Need::kNames;

  std::vector<std::string> walked_;  // from the root of the namespace to `directory_`
  std::vector<std::string> left_;    // still to walk
  Fid directory_;
  Fid link_;
  VolumeLink volume_;
  Fid staleRoot_;
  bool volumeIsStale_ = false;
  bool usedCaches_ = false;
  bool mayCachePath_ = false;
  int numSymlinks_ = 0;
  int numVollinks_ = 0;
  std::vector<LearnedEntry> learned_;
  std::vector<std::pair<uint32_t, uint32_t>> snapMap_;
  WalkResult result_;
};

}  // namespace vexa::fs
