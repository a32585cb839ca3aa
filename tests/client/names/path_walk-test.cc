// Walks through trees with links, volumes and containers, against a resolver that simply goes from
// node to node.
#include "fs/client/fileclient/cc/names/path_walk.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <deque>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/common/clock.h"
#include "fs/proto/fileserver.pb.h"

namespace vexa::fs {
namespace {

// The Client below passes kUser with its walks, and the caches are asked for that same number
// later. kCluster has two names, and Resolve relies on that when it takes "/vexa/here" off the
// front of an absolute target.
constexpr uint32_t kUser = 1000;
constexpr char kCluster[] = "/vexa/here";

// A directory owns its children, while parent is a plain pointer back. Nodes stay at their address
// when their id changes, so pointers held by a test outlive Remake and MoveVolume. A volume link
// has no children: what lies behind it hangs below a separate node that Tree keeps by the volume's
// name.
struct Node {
  Fid fid;
  FileType type = FTDirectory;
  bool isBucket = false;
  Node* parent = nullptr;  // of a volume's root: the directory that holds the link
  std::map<std::string, std::unique_ptr<Node>, std::less<>> children;
  std::string target;  // of a symbolic link; name of a volume link's volume
};

// Names, volumes and containers, and a server for each third of the containers.
class Tree {
 public:
  // The root is its own parent, so ".." there stays where it is, and Walk and Resolve need no
  // special case for it.
  Tree() : root_(NewNode(FTDirectory, 1)) { root_->parent = root_.get(); }

  Node* root() { return root_.get(); }

  // A cid of 0 means the container of the directory, so a subtree stays on one server until
  // somebody names another container.
  Node* Add(Node* dir, const std::string& name, FileType type, const std::string& target = "",
            uint32_t cid = 0) {
    std::unique_ptr<Node> node = NewNode(type, cid ? cid : dir->fid.cid);
    node->parent = dir;
    node->target = target;
    Node* const result = node.get();
    dir->children[name] = std::move(node);
    return result;
  }
  // Makes two nodes: the link in dir, and the volume's root, which is found by name through
  // Volume. The root gets inode 16, by which Walk recognizes it later. Its parent is the directory
  // with the link, so ".." leads out of the volume in one step.
  Node* AddVolume(Node* dir, const std::string& name, const std::string& volume, uint32_t cid) {
    Add(dir, name, FTVolLink, volume);
    std::unique_ptr<Node>& volumeRoot = volumes_[volume];
    volumeRoot = NewNode(FTDirectory, cid);
    volumeRoot->fid = Fid(cid, 16, 2);
    byFid_[volumeRoot->fid] = volumeRoot.get();
    volumeRoot->parent = dir;
    return volumeRoot.get();
  }
  Node* Volume(const std::string& name) { return volumes_.at(name).get(); }

  // The same things with new ids, as after a removal and a copy.
  void Remake(Node* node) {
    // The old id leaves the index, so a request that still uses it gets ESTALE from Walk. Inode
    // numbers only go up, so the new id can't equal an earlier one. The recursion ends at volume
    // links, and the volumes behind them keep their ids.
    byFid_.erase(node->fid);
    node->fid = Fid(node->fid.cid, ++lastInode_, 1);
    byFid_[node->fid] = node;
    for (auto& [name, child] : node->children) Remake(child.get());
  }
  // Only the root changes its id. What lies below keeps its old ids and can still be found by
  // them.
  void MoveVolume(const std::string& name, uint32_t cid) {
    Node* const volume = Volume(name);
    byFid_.erase(volume->fid);
    volume->fid = Fid(cid, 16, 2);
    byFid_[volume->fid] = volume;
  }

  Node* Find(const Fid& fid) {
    const auto it = byFid_.find(fid);
    return it == byFid_.end() ? nullptr : it->second;
  }

  // What Walk answers for the old root of a volume that has moved. Tests set it, as a walk has to
  // recover from either error.
  int errorOfMovedVolumes = ENOENT;

  // Plays the server. It adds one result for each name it passes, "." and ".." included, and stops
  // early where the client has to go on by itself. After an error the results found so far remain
  // in the reply, so the client can learn how far it got.
  int Walk(const PathWalkPlusRequest& request, PathWalkPlusResponse* reply) {
    Node* at = Find(request.parent());
    if (!at) return request.parent().cinum() == 16 ? errorOfMovedVolumes : ESTALE;
    // The server is chosen once, by the directory where the request begins. From container 1 a
    // walk passes into container 4, as both give 1, but it stops at container 5, which gives 2.
    const uint32_t server = at->fid.cid % 3;
    reply->set_status(0);
    for (const std::string& name : request.pathcomponents()) {
      if (at->type != FTDirectory) return ENOTDIR;
      if (name == "..") {
        at = at->parent;
      } else if (name != ".") {
        const auto it = at->children.find(name);
        if (it == at->children.end()) return ENOENT;
        at = it->second.get();
      }
      // The result goes in before the status is decided, so the last result of a walk that stopped
      // is the link, container or bucket where it stopped.
      PathWalkComponentResult* const found = reply->add_presult();
      at->fid.CopyTo(found->mutable_node());
      found->mutable_attr()->set_type(at->type);
      if (at->type == FTVolLink) found->mutable_attr()->set_volname(at->target);
      // Later lines win over earlier ones: a bucket that was asked for is reported as a bucket
      // even if it also lies on another server.
      PathWalkStatus status = WalkDone;
      if (at->type == FTSymlink) status = WalkAbortedAtSymlink;
      if (at->type == FTVolLink) status = WalkAbortedAtVolLink;
      if (at->fid.cid % 3 != server) status = WalkAbortedAtContainer;
      if (at->isBucket && request.abortats3bucket()) status = WalkAbortedAtS3Bucket;
      if (status == WalkDone) continue;  // the field's default, which servers may leave out
      reply->set_pstatus(status);
      return 0;
    }
    return 0;
  }

 private:
  // The index holds plain pointers. They stay good when the owning pointer is moved into a
  // directory or into volumes_, as the node itself doesn't move.
  std::unique_ptr<Node> NewNode(FileType type, uint32_t cid) {
    auto node = std::make_unique<Node>();
    node->fid = Fid(cid, ++lastInode_, 1);
    node->type = type;
    byFid_[node->fid] = node.get();
    return node;
  }

  // Ordinary nodes start at inode 101, which keeps them clear of the 16 of volume roots.
  uint32_t lastInode_ = 100;
  std::map<Fid, Node*> byFid_;
  std::map<std::string, std::unique_ptr<Node>> volumes_;
  // Has to stay behind lastInode_ and byFid_: the constructor fills it through NewNode, which uses
  // both, and members are initialized in the order of their declaration.
  std::unique_ptr<Node> root_;
};

// What a walk should give.
struct Outcome {
  int err = 0;
  Fid fid = {};
  std::string trailPath = {};
  std::string volume = {};  // of the volume link in the last place

  bool operator==(const Outcome&) const = default;
  friend std::ostream& operator<<(std::ostream& os, const Outcome& o) {
    return os << "error " << o.err << ", fid " << o.fid.ToString() << ", trail " << o.trailPath
              << ", volume " << o.volume;
  }
};

// Gives the expected outcome without ids, caches or servers. The names still to be walked wait in
// a queue, and following a symbolic link puts the names of its target at the front. Volume links
// are crossed at once, even in the last place with resolveLast off.
Outcome Resolve(Tree& tree, Node* start, std::string_view path, bool resolveLast) {
  const auto split = [](std::string_view text) {
    const std::vector<std::string_view> names = GetPathComponents(text);
    return std::deque<std::string>(names.begin(), names.end());
  };
  std::deque<std::string> names = split(path);
  Node* at = start;
  // True once the position is known relative to the root, either from the start or after an
  // absolute target. Only then is a climb above the root checked.
  bool fromRoot = start == tree.root();
  std::string volume;
  for (int links = 0; !names.empty();) {
    const std::string name = names.front();
    names.pop_front();
    // Checked when another name follows, even if that is just ".". So "f/." fails for a regular
    // file f, while "f" alone is found.
    if (at->type != FTDirectory) return {.err = ENOTDIR};
    // Forgets the volume as soon as a further name comes, so it is left set only if the last name
    // taken was a volume link. After "v/." it is empty.
    volume.clear();
    if (name == ".") continue;
    if (name == "..") {
      at = at->parent;
      continue;
    }
    const auto it = at->children.find(name);
    if (it == at->children.end()) return {.err = ENOENT};
    Node* const next = it->second.get();
    if (next->type == FTVolLink) {
      volume = next->target;
      at = tree.Volume(next->target);
    } else if (next->type != FTSymlink || (names.empty() && !resolveLast)) {
      // A symbolic link in the last place is itself the answer if the caller doesn't want it
      // resolved. It then isn't counted as followed either.
      at = next;
    } else if (++links > 31) {
      // The count goes up before the comparison, so 31 links are followed and the 32nd fails.
      return {.err = ELOOP};
    } else {
      const std::string& target = next->target;
      std::deque<std::string> rest = split(target);
      if (target.starts_with("/vexa/there")) {
        // The caller gets the whole path to go on with in the other cluster. Target
        // "/vexa/there/a" with "b" still to come gives "/vexa/there/a/b".
        std::string trail = target;
        for (const std::string& n : names) trail += '/' + n;
        return {.err = ErrOtherCluster, .trailPath = trail};
      }
      if (target.starts_with(kCluster)) rest.erase(rest.begin(), rest.begin() + 2);
      if (target.starts_with('/')) {
        at = tree.root();
        fromRoot = true;
      } else if (fromRoot) {
        int depth = 0;  // a target may climb above the root, but not far
        // Counts from the directory that holds the link. In /a the depth is 1: target "../../x"
        // brings it to -1, which is allowed, and "../../../x" to -2, which gives EINVAL. Only the
        // leading dots count, and the climb crosses volume roots through their parent.
        for (Node* n = at; n != tree.root(); n = n->parent) ++depth;
        for (size_t i = 0; i < rest.size() && (rest[i] == ".." || rest[i] == "."); ++i) {
          depth -= rest[i] == "..";
        }
        if (depth < -1) return {.err = EINVAL};
      }
      // The target's names go before what was left: with "c" still to come, a target of "a/b"
      // makes the queue a, b, c.
      names.insert(names.begin(), rest.begin(), rest.end());
    }
  }
  return {.fid = at->fid, .volume = volume};
}

// Does what the walk asks for, as LookupFid does.
struct Client {
  explicit Client(Tree& t) : tree(t) {}

  Outcome Lookup(std::string_view path, PathWalk::Options options = {}) {
    options.root = tree.root()->fid;
    options.clusterPath = kCluster;
    options.names = &names;
    options.uid = kUser;
    PathWalk walk(path, options);
    // Counts the answers given, whatever their kind: names, link targets, volume roots and
    // attributes. A lookup that the caches can answer alone leaves it at 0.
    for (requests = 0;; ++requests) {
      EXPECT_LT(requests, 1000);
      switch (walk.need()) {
        case PathWalk::Need::kNames: {
          PathWalkPlusRequest request;
          PathWalkPlusResponse reply;
          walk.FillRequest(&request);
          // The error and the reply are passed on together, as the reply may hold results for the
          // names before the one that failed.
          const int err = tree.Walk(request, &reply);
          walk.TakeNames(err, reply);
          break;
        }
        case PathWalk::Need::kLinkTarget: {
          Node* const link = tree.Find(walk.link());
          // The link may have been remade since the walk learned its id, and then the tree no
          // longer knows it.
          walk.TakeLinkTarget(link ? 0 : ESTALE, link ? link->target : "");
          break;
        }
        case PathWalk::Need::kVolumeRoot: {
          const std::string& name = walk.volume().name;
          // The walk found that the volume isn't where it was told. The container it complains
          // about must be the remembered one, and that entry has to go before the lookup below, or
          // the same wrong root would be handed out again.
          if (walk.staleVolumeCid()) {
            EXPECT_EQ(walk.staleVolumeCid(), volumes[name].cid);
            volumes.erase(name);
          }
          const bool known = volumes.contains(name);
          if (!known) volumes[name] = tree.Volume(name)->fid;
          // Whether the root was remembered decides what a later ENOENT means to the walk: a
          // remembered root may be out of date and is worth asking for once more.
          walk.TakeVolumeRoot(0, {.fid = volumes[name], .fromVolCache = known});
          break;
        }
        case PathWalk::Need::kAttributes: {
          VexClntFileAttr attr;
          attr.valid = true;
          walk.TakeAttributes(tree.Find(walk.result().fid) ? 0 : ESTALE, attr);
          break;
        }
        case PathWalk::Need::kNothing: {
          const WalkResult& r = walk.result();
          EXPECT_TRUE(r.err != 0 || !options.needAttrs || r.attr.valid);
          // Kept for the random test, which has to tell answers that may be old from those that
          // must be right.
          fromCaches = r.fromCaches;
          // Resolve gives nothing but the error for a missing name. So the place that the walk
          // reports is checked against the tree here and then dropped, or the two outcomes would
          // differ.
          if (r.err == ENOENT) {
            CheckMissing(r);
            return {.err = ENOENT};
          }
          return {r.err, r.fid, r.trailPath, r.attr.volAttr ? r.attr.volAttr->volName : ""};
        }
      }
    }
  }

  // Checks what is missing below the last directory on the way.
  void CheckMissing(const WalkResult& r) {
    Node* const dir = tree.Find(r.fid);
    if (!dir) return;
    const std::vector<std::string_view> missing = GetPathComponents(r.trailPath);
    ASSERT_FALSE(missing.empty());
    EXPECT_EQ(dir->type, FTDirectory);
    EXPECT_FALSE(dir->children.contains(missing[0])) << r.trailPath;
    // Lets the random test make sure that these checks were really reached.
    ++toldWhere;
  }

  Tree& tree;
  int toldWhere = 0;
  NameCaches names{nullptr, false, false};
  std::map<std::string, Fid> volumes;  // as VolumeLookup remembers them
  int requests = 0;
  bool fromCaches = false;
};

// ---- Text

TEST(PathText, Splits) {
  // Doubled and trailing slashes don't count. A single relative name has an empty parent, unlike
  // one directly below the root, whose parent is "/". Paths without a last name, or whose last
  // name is a dot or two, can't be split.
  const struct {
    const char* path;
    const char* parent;  // null: can't be split
    const char* name;
  } rows[] = {
      {"/a/b", "/a", "b"},    {"/a//b//", "/a", "b"}, {"/a", "/", "a"},   {"//a", "/", "a"},
      {"a", "", "a"},         {"a/b", "a", "b"},      {"/", nullptr, ""}, {"", nullptr, ""},
      {"/a/..", nullptr, ""}, {".", nullptr, ""},
  };
  for (const auto& row : rows) {
    std::string_view parent, name;
    ASSERT_EQ(SplitPath(row.path, &parent, &name), row.parent != nullptr) << row.path;
    if (!row.parent) continue;
    EXPECT_EQ(parent, row.parent) << row.path;
    EXPECT_EQ(name, row.name) << row.path;
  }
}

// ---- One rule each

class PathWalkTest : public testing::Test {
 protected:
  // Everything here lies in container 1, so a single request can walk the whole tree /a/b/f and /x
  // unless a test adds links or volumes.
  PathWalkTest() {
    a_ = tree_.Add(tree_.root(), "a", FTDirectory);
    b_ = tree_.Add(a_, "b", FTDirectory);
    tree_.Add(b_, "f", FTRegular);
    x_ = tree_.Add(tree_.root(), "x", FTDirectory);
  }
  void Link(Node* dir, const std::string& name, const std::string& target) {
    tree_.Add(dir, name, FTSymlink, target);
  }

  Tree tree_;
  Client client_{tree_};
  Node *a_, *b_, *x_;
};

TEST_F(PathWalkTest, FollowsTargets) {
  // A second x, so that the result shows from which directory a target was followed: "../x" in /a
  // means /x, while "./x/../x" means /a/x.
  Node* const ax = tree_.Add(a_, "x", FTDirectory);
  const struct {
    const char* target;
    const char* path;
    Outcome expected;
  } rows[] = {
      {"../x", "/a/l", {.fid = x_->fid}},
      {"../../x", "/a/l", {.fid = x_->fid}},
      {"../../../x", "/a/l", {.err = EINVAL}},
      {"..", "/a/b/l", {.fid = a_->fid}},
      {"./x/../x", "/a/l", {.fid = ax->fid}},
      {"../x", "/a/b/../l", {.fid = x_->fid}},
      {"/", "/a/l", {.fid = tree_.root()->fid}},
      {"/vexa/here", "/l/a/x", {.fid = ax->fid}},
      {"/vexa/here/a", "/l/b", {.fid = b_->fid}},
      {"/vexa/hereafter/a", "/l/b", {.err = ErrOtherCluster, .trailPath = "/vexa/hereafter/a/b"}},
      {"vexafs:///vexa/here", "/l", {.err = ErrOtherCluster, .trailPath = "vexafs:///vexa/here"}},
      {"l", "/l", {.err = ELOOP}},
  };
  for (const auto& row : rows) {
    // The longer prefix has to be compared first. "/a/b/../l" falls through to the second one, as
    // its link lies in /a.
    Node* const dir = std::string_view(row.path).starts_with("/a/b/l") ? b_
                      : std::string_view(row.path).starts_with("/a")   ? a_
                                                                       : tree_.root();
    Link(dir, "l", row.target);
    // A new client for each row: the link is replaced under the same name, and remembered names
    // would still lead to the one before.
    EXPECT_EQ(Client(tree_).Lookup(row.path), row.expected) << row.path << " -> " << row.target;
  }
  Link(tree_.root(), "l", std::string(4096, 'x'));
  EXPECT_EQ(client_.Lookup("/l").err, ENAMETOOLONG);
}

TEST_F(PathWalkTest, FollowsThirtyOneLinks) {
  // Link 0 points to /a and each other one to its predecessor. From 30 that makes 31 links to
  // follow, from 31 it makes 32.
  for (int i = 0; i < 32; ++i) Link(x_, std::to_string(i), i ? std::to_string(i - 1) : "/a");
  EXPECT_EQ(client_.Lookup("/x/30").fid, a_->fid);
  EXPECT_EQ(client_.Lookup("/x/31").err, ELOOP);
}

TEST_F(PathWalkTest, AsksNoMoreThanItMust) {
  const std::string deep = "/a/b/c/d/e/f/g/h";
  Node* dir = b_;
  for (char c = 'c'; c <= 'h'; ++c) dir = tree_.Add(dir, std::string(1, c), FTDirectory);
  EXPECT_EQ(client_.Lookup(deep).fid, dir->fid);
  EXPECT_EQ(client_.requests, 1);
  EXPECT_EQ(client_.Lookup(deep).fid, dir->fid);
  EXPECT_EQ(client_.requests, 0);
  // Four parents up from h is d. Having walked the longer path, the client must know the shorter
  // one too, and the slash at the end changes nothing.
  EXPECT_EQ(client_.Lookup("/a/b/c/d/").fid, dir->parent->parent->parent->parent->fid);
  EXPECT_EQ(client_.requests, 0);
  EXPECT_EQ(client_.Lookup("/a/b/f").err, 0);  // what is left goes to the server
  EXPECT_EQ(client_.Lookup(deep, {.skipCache = true}).fid, dir->fid);
  EXPECT_EQ(client_.requests, 1);
}

TEST_F(PathWalkTest, PathsThatEndInLinksAreNotRemembered) {
  Link(a_, "l", "b");
  tree_.AddVolume(a_, "v", "vol", 2);
  const Fid link = a_->children["l"]->fid, volume = tree_.Volume("vol")->fid;
  // The second round meets what the first one left behind. The same path has two right answers,
  // depending on resolveLast, so remembering "/a/l" as b would spoil the lookup that wants the
  // link itself.
  for (int warm = 0; warm < 2; ++warm) {
    EXPECT_EQ(client_.Lookup("/a/l").fid, b_->fid);
    EXPECT_EQ(client_.Lookup("/a/l", {.resolveLast = false}).fid, link);
    const Outcome root = client_.Lookup("/a/v", {.needAttrs = true});
    EXPECT_EQ(root, (Outcome{.fid = volume, .volume = "vol"}));
    EXPECT_EQ(client_.Lookup("/a/v").fid, volume);
  }
}

TEST_F(PathWalkTest, StopsAtBuckets) {
  x_->isBucket = true;
  tree_.Add(x_, "o", FTDirectory);
  // Walks through the bucket first without stopping, so that the caches could lead past it
  // afterwards. The name k doesn't exist, yet the answer is the bucket and not ENOENT, as nothing
  // behind it is looked at.
  EXPECT_EQ(client_.Lookup("/x/o").err, 0);
  for (int warm = 0; warm < 2; ++warm) {
    EXPECT_EQ(client_.Lookup("/a/../x/o/k", {.abortAtS3Bucket = true}),
              (Outcome{.err = ES3Bucket, .fid = x_->fid, .trailPath = "/o/k"}));
  }
}

TEST_F(PathWalkTest, FindsVolumesThatWereRemade) {
  clk::TestTime time;
  tree_.Add(tree_.AddVolume(a_, "v", "vol", 2), "f", FTRegular);
  EXPECT_EQ(client_.Lookup("/a/v/f").err, 0);
  // Containers 2, 5 and 8 belong to the same server, so it is the error for the old root, and not
  // a change of server, that tells the walk of the move.
  for (const auto& [cid, error] : {std::pair(5, ENOENT), std::pair(8, ESTALE)}) {
    tree_.MoveVolume("vol", cid);
    tree_.errorOfMovedVolumes = error;
    time.Advance(6000);  // volumes are remembered for longer than names
    EXPECT_EQ(client_.Lookup("/a/v/f").err, 0) << error;
  }
  // While a program waits for a file there, the volume is only looked for when its name is old.
  for (int i = 0; i < 4; ++i) {
    if (i % 2 == 0) time.Advance(6000);
    EXPECT_EQ(client_.Lookup("/a/v/none").err, ENOENT);
    // With old names there are five steps: names up to the link, the remembered root, ENOENT from
    // there, the root looked up anew, and ENOENT again. With fresh names one request to the server
    // is enough.
    EXPECT_EQ(client_.requests, i % 2 ? 1 : 5);
  }
}

// What was found for one user says nothing about the rights of another.
TEST_F(PathWalkTest, UsersDoNotShareWhatTheyFound) {
  EXPECT_EQ(client_.Lookup("/a/b").err, 0);
  Fid fid;
  NameCaches::Found found;
  EXPECT_TRUE(client_.names.GetFidFromCache("/a/b", kUser, &fid));
  EXPECT_FALSE(client_.names.GetFidFromCache("/a/b", kUser + 1, &fid));
  EXPECT_TRUE(client_.names.LookupDirentCache(tree_.root()->fid, "/a", kUser, &found));
  EXPECT_FALSE(client_.names.LookupDirentCache(tree_.root()->fid, "/a", kUser + 1, &found));
}

TEST_F(PathWalkTest, RefusesImpossibleReplies) {
  const struct {
    const char* what;
    PathWalkStatus status;
    int numResults;
    int expected;
  } rows[] = {
      {"done, but nowhere", WalkDone, 0, EPROTO},
      {"done halfway", WalkDone, 1, EPROTO},
      {"more than asked for", WalkDone, 3, EPROTO},
      {"link without results", WalkAbortedAtSymlink, 0, EPROTO},
      {"link behind the end", WalkAbortedAtSymlink, 3, EPROTO},
      {"volume link without a volume", WalkAbortedAtVolLink, 1, EPROTO},
      {"container without results", WalkAbortedAtContainer, 0, EPROTO},
      {"bucket without results", WalkAbortedAtS3Bucket, 0, EPROTO},
      {"an error that isn't one", WalkAbortedOnError, 1, EINVAL},
  };
  for (const auto& row : rows) {
    NameCaches names(nullptr, false, false);
    PathWalk walk("/a/b", {.root = Fid(1, 16, 2), .clusterPath = kCluster, .names = &names});
    PathWalkPlusResponse reply;
    reply.set_status(0);
    reply.set_pstatus(row.status);
    for (int i = 0; i < row.numResults; ++i)
      Fid(1, 20 + i, 1).CopyTo(reply.add_presult()->mutable_node());
    walk.TakeNames(0, reply);
    EXPECT_EQ(walk.need(), PathWalk::Need::kNothing) << row.what;
    EXPECT_EQ(walk.result().err, row.expected) << row.what;
  }
}

// A walk that begins at a volume link has no way back to it.
TEST_F(PathWalkTest, BeginsAtALinkToAMissingVolume) {
  NameCaches names(nullptr, false, false);
  // The walk starts at the link itself, so it knows neither the directory nor the name under which
  // the link could be asked for again. A missing root then has to end it, although the root came
  // from the volume cache.
  PathWalk walk(".", {.root = Fid(1, 16, 2), .start = Fid(1, 20, 1), .names = &names});
  PathWalkPlusResponse reply;
  reply.set_pstatus(WalkAbortedAtVolLink);
  PathWalkComponentResult& link = *reply.add_presult();
  Fid(1, 20, 1).CopyTo(link.mutable_node());
  link.mutable_attr()->set_volname("vol");
  walk.TakeNames(0, reply);
  ASSERT_EQ(walk.need(), PathWalk::Need::kVolumeRoot);
  walk.TakeVolumeRoot(0, {.fid = Fid(2, 16, 2), .fromVolCache = true});
  EXPECT_EQ(walk.directory(), Fid(2, 16, 2));
  walk.TakeNames(ENOENT, PathWalkPlusResponse());
  EXPECT_EQ(walk.need(), PathWalk::Need::kNothing);
  EXPECT_EQ(walk.result().err, ENOENT);
}

// Somebody removes a link while a walk looks for its volume. Later walks have to notice.
TEST_F(PathWalkTest, RemovedVolumeLinksDoNotComeBack) {
  NameCaches names(nullptr, false, false);
  PathWalk walk("/v/f", {.root = Fid(1, 16, 2), .names = &names});
  PathWalkPlusResponse reply;
  reply.set_pstatus(WalkAbortedAtVolLink);
  PathWalkComponentResult& link = *reply.add_presult();
  Fid(1, 20, 1).CopyTo(link.mutable_node());
  link.mutable_attr()->set_volname("vol");
  walk.TakeNames(0, reply);
  walk.TakeVolumeRoot(0, {.fid = Fid(2, 16, 2), .fromVolCache = true});
  // Comes between learning of the link and the failure behind it. When the volume is looked up
  // again, the walk still holds the old result for "v" and must not put it back into the caches.
  names.RemoveEntry(Fid(1, 16, 2), "v");
  walk.TakeNames(ENOENT, PathWalkPlusResponse());
  EXPECT_EQ(walk.staleVolumeCid(), 2u);
  walk.TakeVolumeRoot(0, {.fid = Fid(2, 16, 2)});
  NameCaches::Found found;
  EXPECT_FALSE(names.LookupDirentCache(Fid(1, 16, 2), "/v", 0, &found));
}

// Callers that spare linked volumes rely on that.
TEST_F(PathWalkTest, AVolumeWithoutAttributesIsStillKnownAsOne) {
  NameCaches names(nullptr, false, false);
  PathWalk walk("v", {.root = Fid(1, 16, 2), .names = &names, .needAttrs = true});
  PathWalkPlusResponse link, root;
  link.set_pstatus(WalkAbortedAtVolLink);
  Fid(1, 20, 1).CopyTo(link.add_presult()->mutable_node());
  link.mutable_presult(0)->mutable_attr()->set_volname("vol");
  walk.TakeNames(0, link);
  walk.TakeVolumeRoot(0, {.fid = Fid(2, 16, 2)});
  root.set_pstatus(WalkDone);
  Fid(2, 16, 2).CopyTo(root.add_presult()->mutable_node());
  walk.TakeNames(0, root);
  ASSERT_EQ(walk.need(), PathWalk::Need::kAttributes);
  // Neither the reply for the root nor these attributes say anything of a volume. The name can
  // only come from the link that was crossed before.
  walk.TakeAttributes(0, {});
  EXPECT_TRUE(walk.result().attr.volAttr);
}

TEST_F(PathWalkTest, EvenTheRootMayBeMissing) {
  for (const char* path : {"", "/", "//"}) {
    NameCaches names(nullptr, false, false);
    PathWalk walk(path, {.root = Fid(1, 16, 2), .clusterPath = kCluster, .names = &names});
    // With no name to walk, the missing thing is the root, so there is no trail below a directory
    // to report.
    walk.TakeNames(ENOENT, PathWalkPlusResponse());
    EXPECT_EQ(walk.result().err, ENOENT) << path;
    EXPECT_EQ(walk.result().trailPath, "") << path;
  }
}

// ---- All of them at once

// Random trees, in which directories and links are remade all the time. Walks that ask for
// attributes must always get the right answer, however warm and stale the caches are. Others are
// told that the answer came from the caches.
TEST(PathWalkRandomTest, AgreesWithASimpleResolver) {
  // The seed is fixed, and the numbers are used directly instead of through the library's
  // distributions, whose results may differ between implementations. So the counts at the end can
  // be repeated.
  std::mt19937 rng(1);
  int toldWhere = 0, found = 0, warm = 0, volumes = 0;
  std::map<int, int> errors;
  for (int round = 0; round < 60; ++round) {
    Tree tree;
    std::vector<Node*> dirs = {tree.root()};
    int numVolumes = 0;
    // Six letters are few enough that many paths hit something. About one name in seven climbs,
    // one separator in ten hides a ".", and one path in eight ends in a slash.
    const auto randomPath = [&](int maxNames) {
      std::string path;
      for (int n = rng() % maxNames + 1; n > 0; --n) {
        path += rng() % 7 == 0 ? ".." : std::string(1, "abcdef"[rng() % 6]);
        if (n > 1 || rng() % 8 == 0) path += rng() % 10 ? "/" : "/./";
      }
      return path;
    };
    const auto randomTarget = [&] {
      constexpr const char* kStarts[] = {
          "", "", "", "../", "../../", "/", "/vexa/here/", "/vexa/there/"};
      const std::string names = randomPath(3);  // first, as compilers choose the order of a sum
      return kStarts[rng() % std::size(kStarts)] + names;
    };
    for (int i = 0; i < 60; ++i) {
      Node* const dir = dirs[rng() % dirs.size()];
      const std::string name(1, "abcdef"[rng() % 6]);
      // Skipping a taken name keeps the pointers in dirs good, as a replaced directory would be
      // destroyed.
      if (dir->children.contains(name)) continue;
      switch (rng() % 8) {
        case 0:
          tree.Add(dir, name, FTRegular);
          break;
        case 1:
        case 2:
          tree.Add(dir, name, FTSymlink, randomTarget());
          break;
        case 3:
          ++numVolumes;
          dirs.push_back(
              tree.AddVolume(dir, name, "v" + std::to_string(numVolumes), 100 + numVolumes));
          break;
        default:
          // About a third of the directories get a container of their own, from 2 to 21, so walks
          // often have to change servers. The others stay in that of their parent.
          dirs.push_back(tree.Add(dir, name, FTDirectory, "", rng() % 3 ? 0 : rng() % 20 + 2));
      }
    }
    Client client(tree);
    for (int i = 0; i < 400; ++i) {
      // The client isn't told of this, so what it remembers goes stale. Links directly in the
      // directory also get a new target, and everything below gets new ids.
      if (rng() % 10 == 0) {
        Node* const dir = dirs[rng() % dirs.size()];
        for (auto& [name, child] : dir->children) {
          if (child->type == FTSymlink) child->target = randomTarget();
          tree.Remake(child.get());
        }
      }
      Node* const start = rng() % 3 ? tree.root() : dirs[rng() % dirs.size()];
      const bool resolveLast = rng() % 2;
      const bool needAttrs = rng() % 4;
      const std::string names = randomPath(5);
      const std::string path = (rng() % 2 ? "/" : "") + names;
      const Outcome expected = Resolve(tree, start, path, resolveLast);
      Outcome got = client.Lookup(path, {.start = start == tree.root() ? Fid() : start->fid,
                                         .resolveLast = resolveLast,
                                         .needAttrs = needAttrs});
      warm += client.fromCaches;
      toldWhere += std::exchange(client.toldWhere, 0);
      // Without attributes nobody asks the tree whether a remembered answer still holds, so an old
      // one is allowed here.
      if (!needAttrs && client.fromCaches) continue;
      ASSERT_EQ(got, expected) << "round " << round << ", path " << path;
      found += got.err == 0;
      volumes += !got.volume.empty();
      ++errors[got.err];
    }
  }
  // Guards the test itself: if the random trees stopped producing links, volumes or some error,
  // the comparisons above would still pass while checking much less.
  EXPECT_GT(found, 3000);
  EXPECT_GT(toldWhere, 100);
  EXPECT_GT(warm, 1000);
  EXPECT_GT(volumes, 100);
  for (int err : {ENOENT, ENOTDIR, ELOOP, EINVAL, int{ErrOtherCluster}})
    EXPECT_GT(errors[err], 5) << err;
}

}  // namespace
}  // namespace vexa::fs
