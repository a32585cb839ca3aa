// Random operations by four users, on the local cluster and on a plain model in memory: both have
// to answer the same and to end up with the same tree. The model knows what POSIX systems do, and
// nothing of caches, requests or servers.

#include <gtest/gtest.h>

#include <cerrno>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <random>
#include <sstream>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/clock.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/clienttest.h"

namespace vexa::fs {
namespace {

constexpr struct {
  uint32_t uid, gid;
} kUsers[] = {{0, 0}, {1001, 100}, {1002, 100}, {1003, 200}};

struct Answer {
  int err = 0;
  std::string what = {};  // for operations that return something

  bool operator==(const Answer&) const = default;
  friend std::ostream& operator<<(std::ostream& os, const Answer& a) {
    return os << "error " << a.err << ' ' << a.what;
  }
};

// ---- The model -------------------------------------------------------------------------------

struct Node {
  enum Type { kFile, kDir, kLink } type = kFile;
  uint32_t mode = 0, uid = 0, gid = 0;
  uint64_t size = 0;
  std::string target = {};
  Node* parent = nullptr;                                 // of a directory
  std::vector<std::pair<std::string, Node*>> names = {};  // in the order in which they came

  Node** Find(const std::string& name) {
    for (auto& [n, node] : names) {
      if (n == name) return &node;
    }
    return nullptr;
  }
  void Remove(const std::string& name) {
    std::erase_if(names, [&](const auto& entry) { return entry.first == name; });
  }
};

class Model {
 public:
  Model() { root_ = Make(Node::kDir, 01777); }

  int user = 0;  // who acts; an index of kUsers

  // For messages.
  std::string Dump(const Node* dir = nullptr, const std::string& path = "") const {
    std::string text;
    for (const auto& [name, node] : (dir ? dir : root_)->names) {
      text += path + '/' + name + ' ' + Describe(*node) + '\n';
      if (node->type == Node::kDir) text += Dump(node, path + '/' + name);
    }
    return text;
  }

  std::vector<std::string> Names(const std::string& path) const {
    std::vector<std::string> result;
    Node* dir;
    if (Walk(path, true, &dir) != 0) return result;
    for (const auto& [name, node] : dir->names) result.push_back(name);
    return result;
  }

  Answer Look(const std::string& path) {
    Node* node;
    const int err = Walk(path, false, &node);
    return err ? Answer{err} : Answer{0, Describe(*node)};
  }

  Answer List(const std::string& path) {
    Node* dir;
    if (const int err = Walk(path, true, &dir)) return {err};
    if (dir->type != Node::kDir) return {ENOTDIR};
    if (!May(*dir, 4)) return {EACCES};
    Answer answer;
    for (const auto& [name, node] : dir->names) answer.what += name + ' ' + Describe(*node) + '\n';
    return answer;
  }

  Answer Mkdirs(const std::string& path, uint32_t mode) {
    const size_t slash = path.rfind('/');
    Node* dir;
    if (const int err = Reach(path.substr(0, slash), mode | 0300, &dir)) return {err};
    return {EnterOrMake(&dir, path.substr(slash + 1), mode)};
  }

  Answer Create(const std::string& path, uint32_t mode, bool overwrite) {
    const size_t slash = path.rfind('/');
    Node* dir;
    if (const int err = Reach(path.substr(0, slash), mode | 0300, &dir)) return {err};
    Node* old;
    const int err = ForNewName(dir, path.substr(slash + 1), &old);
    if (err == EEXIST && old->type == Node::kDir) return {EISDIR};
    if (err == EEXIST && old->type == Node::kFile && overwrite) {
      if (!May(*old, 2)) return {EACCES};
      old->size = 0;
      return {};
    }
    if (err) return {err};
    dir->names.emplace_back(path.substr(slash + 1), Make(Node::kFile, mode));
    return {};
  }

  Answer Symlink(const std::string& target, const std::string& path) {
    Node *dir, *old;
    std::string name;
    if (const int err = Parent(path, &dir, &name)) return {err};
    if (const int err = ForNewName(dir, name, &old)) return {err};
    Node* const link = Make(Node::kLink, 0777);
    link->target = target;
    dir->names.emplace_back(name, link);
    return {};
  }

  Answer Hardlink(const std::string& from, const std::string& to) {
    Node *file, *dir, *old;
    std::string name = from.substr(from.rfind('/') + 1);
    if (const int err = Walk(from, false, &file)) return {err};
    if (file->type == Node::kDir) return {EISDIR};
    if (Walk(to, true, &dir) == 0) {
      if (dir->type != Node::kDir) return {EEXIST};
    } else {
      if (const int err = Parent(to, &dir, &name)) return {err};
      if (dir->type != Node::kDir) return {ENOTDIR};
    }
    if (const int err = ForNewName(dir, name, &old)) return {err};
    dir->names.emplace_back(name, file);
    return {};
  }

  Answer Remove(const std::string& path, bool recursive) {
    Node *dir, *node;
    std::string name;
    if (const int err = Parent(path, &dir, &name)) return {err};
    if (const int err = Enter(dir, name, &node)) return {err};
    return {RemoveFrom(dir, name, node, recursive)};
  }

  Answer Rename(const std::string& from, const std::string& to) {
    Node *fromDir, *toDir, *node, *old = nullptr, *behind = nullptr;
    std::string name, newName;
    if (const int err = Parent(from, &fromDir, &name)) return {err};
    if (const int err = Parent(to, &toDir, &newName)) return {err};
    if (const int err = Enter(fromDir, name, &node)) return {err};
    int err = Enter(toDir, newName, &old);
    if (err && err != ENOENT) return {err};
    if (old == node) return {};
    if (Walk(to, true, &behind) == 0 && behind->type == Node::kDir) {
      toDir = behind;
      newName = name;
      err = Enter(toDir, newName, &old);
      if (err && err != ENOENT) return {err};
      if (old == node) return {};
    }
    if (const int error = MayRemove(*fromDir, *node)) return {error};
    err = ForNewName(toDir, newName, &old);
    if (err && err != EEXIST) return {err};
    if (node->type == Node::kDir) {
      for (const Node* up = toDir; up; up = up->parent) {
        if (up == node) return {EINVAL};
      }
    }
    if (err == EEXIST) {
      if (const int error = MayRemove(*toDir, *old)) return {error};
      if (node->type == Node::kDir && old->type != Node::kDir) return {ENOTDIR};
      if (node->type != Node::kDir && old->type == Node::kDir) return {EISDIR};
      if (!old->names.empty()) return {ENOTEMPTY};
      toDir->Remove(newName);
    }
    fromDir->Remove(name);
    toDir->names.emplace_back(newName, node);
    if (node->type == Node::kDir) node->parent = toDir;
    return {};
  }

  Answer Chmod(const std::string& path, uint32_t mode) {
    Node* node;
    if (const int err = Walk(path, true, &node)) return {err};
    if (user != 0 && kUsers[user].uid != node->uid) return {EPERM};
    node->mode = mode;
    return {};
  }

  Answer Resize(const std::string& path, uint64_t size) {
    Node* node;
    if (const int err = Walk(path, true, &node)) return {err};
    if (node->type == Node::kDir) return {EISDIR};
    if (size > node->size) return {EPERM};
    if (!May(*node, 2)) return {EACCES};
    node->size = size;
    return {};
  }

  Answer Append(const std::string& path) {
    Node* node;
    if (const int err = Walk(path, true, &node)) return {err};
    if (node->type == Node::kDir) return {EINVAL};
    if (!May(*node, 2)) return {EACCES};
    ++node->size;
    return {};
  }

 private:
  Node* Make(Node::Type type, uint32_t mode) {
    nodes_.push_back(std::make_unique<Node>(
        Node{.type = type, .mode = mode, .uid = kUsers[user].uid, .gid = kUsers[user].gid}));
    return nodes_.back().get();
  }
  bool May(const Node& node, uint32_t rights) const {
    if (user == 0) return true;
    const int shift = kUsers[user].uid == node.uid ? 6 : kUsers[user].gid == node.gid ? 3 : 0;
    return (node.mode >> shift & rights) == rights;
  }
  int MayRemove(const Node& dir, const Node& node) const {
    if (!May(dir, 3)) return EACCES;
    const uint32_t uid = kUsers[user].uid;
    return !(dir.mode & 01000) || user == 0 || uid == node.uid || uid == dir.uid ? 0 : EPERM;
  }
  static std::string Describe(const Node& node) {
    std::ostringstream text;
    text << "fdl"[node.type] << std::oct << node.mode << ' ' << std::dec << node.uid << ' '
         << node.size << ' ' << node.target;
    return text.str();
  }

  int Enter(Node* dir, const std::string& name, Node** node) const {
    if (dir->type != Node::kDir) return ENOTDIR;
    if (!May(*dir, 1)) return EACCES;
    if (name == "..") {
      *node = dir->parent ? dir->parent : dir;
      return 0;
    }
    Node** const found = dir->Find(name);
    if (found) *node = *found;
    return found ? 0 : ENOENT;
  }

  // With ENOENT, `missing`, if given, gets the part of the path that doesn't exist below `node`.
  int Walk(std::string path, bool followLast, Node** node, std::string* missing = nullptr) const {
    Node* at = root_;
    for (int links = 0;;) {
      const size_t start = path.find_first_not_of('/');
      if (start == path.npos) break;
      const size_t end = std::min(path.find('/', start), path.size());
      const std::string name = path.substr(start, end - start), rest = path.substr(end);
      Node* next;
      if (const int err = Enter(at, name, &next)) {
        *node = at;
        if (missing) *missing = path;
        return err;
      }
      const bool isLast = rest.find_first_not_of('/') == rest.npos;
      path = rest;
      if (next->type != Node::kLink || (isLast && !followLast)) {
        at = next;
        continue;
      }
      if (++links > 31) return ELOOP;
      if (next->target[0] == '/') at = root_;
      path = next->target + rest;
    }
    *node = at;
    return 0;
  }

  int Parent(const std::string& path, Node** dir, std::string* name) const {
    const size_t slash = path.rfind('/');
    *name = path.substr(slash + 1);
    return Walk(path.substr(0, slash), true, dir);
  }

  // EEXIST, with the node of that name in `old`.
  int ForNewName(Node* dir, const std::string& name, Node** old) const {
    const int err = Enter(dir, name, old);
    if (err == 0) return EEXIST;
    if (err != ENOENT) return err;
    return May(*dir, 2) ? 0 : EACCES;
  }

  int EnterOrMake(Node** dir, const std::string& name, uint32_t mode) {
    Node* old;
    const int err = ForNewName(*dir, name, &old);
    if (err == 0) {
      Node* const made = Make(Node::kDir, mode);
      made->parent = *dir;
      (*dir)->names.emplace_back(name, made);
      *dir = made;
      return 0;
    }
    if (err != EEXIST) return err;
    if (old->type == Node::kLink) {
      Node* behind;
      const std::string here = old->target[0] == '/' ? "" : PathOf(*dir) + '/';
      if (const int error = Walk(here + old->target, true, &behind)) return error;
      old = behind;
    }
    *dir = old;
    return old->type == Node::kDir ? 0 : ENOTDIR;
  }
  std::string PathOf(Node* dir) const {
    if (!dir->parent) return "";
    for (const auto& [name, node] : dir->parent->names) {
      if (node == dir) return PathOf(dir->parent) + '/' + name;
    }
    return "";
  }

  // The directory at a path; makes what is missing of it.
  int Reach(const std::string& path, uint32_t mode, Node** dir) {
    std::string missing;
    const int err = Walk(path, true, dir, &missing);
    if (err != ENOENT) return err ? err : 0;
    std::istringstream names(missing);
    for (std::string name; std::getline(names, name, '/');) {
      if (name.empty()) continue;
      if (const int error = EnterOrMake(dir, name, mode)) return error;
    }
    return 0;
  }

  int RemoveFrom(Node* dir, const std::string& name, Node* node, bool recursive) {
    if (node->type == Node::kDir) {
      if (recursive) {
        if (!May(*node, 4)) return EACCES;
        const auto names = node->names;
        for (const auto& [childName, child] : names) {
          if (const int err = RemoveFrom(node, childName, child, true)) return err;
        }
      }
      if (const int err = MayRemove(*dir, *node)) return err;
      if (!node->names.empty()) return ENOTEMPTY;
    }
    if (const int err = MayRemove(*dir, *node)) return err;
    dir->Remove(name);
    return 0;
  }

  std::vector<std::unique_ptr<Node>> nodes_;
  Node* root_;
};

// ---- The same on the cluster -----------------------------------------------------------------

class Real {
 public:
  explicit Real(VexClient* client) : client_(client) {}

  Answer Look(const std::string& path) {
    VexClntFileAttr attr;
    const int err = lookupattr(client_, path, &attr, nullptr);
    return err ? Answer{err} : Answer{0, Describe(attr, path)};
  }
  Answer List(const std::string& path) {
    std::vector<VexClntFileAttr> entries;
    Answer answer{readdirplus(client_, path, {}, &entries)};
    for (const VexClntFileAttr& entry : entries) {
      answer.what += entry.name + ' ' + Describe(entry, path + '/' + entry.name) + '\n';
    }
    return answer;
  }
  Answer Mkdirs(const std::string& path, uint32_t mode) {
    return {mkdirs(client_, path, WithMode(mode), nullptr)};
  }
  Answer Create(const std::string& path, uint32_t mode, bool overwrite) {
    int err = 0;
    const CreateArgs args = {.attr = WithMode(mode), .overwrite = overwrite};
    if (const auto stream = create(client_, path, args, &err)) {
      EXPECT_EQ(stream->closeFile(false), 0);
    }
    return {err};
  }
  Answer Symlink(const std::string& target, const std::string& path) {
    return {createSymlink(client_, target, path, false)};
  }
  Answer Hardlink(const std::string& from, const std::string& to) {
    return {createHardlink(client_, from, to)};
  }
  Answer Remove(const std::string& path, bool recursive) {
    return {remove(client_, path, recursive)};
  }
  Answer Rename(const std::string& from, const std::string& to) {
    return {rename(client_, from, to)};
  }
  Answer Chmod(const std::string& path, uint32_t mode) {
    VexClntFileAttr attr = WithMode(mode);
    attr.mask = ModeBit;
    return {setattr(client_, path, attr)};
  }
  Answer Resize(const std::string& path, uint64_t size) { return {truncate(client_, path, size)}; }
  Answer Append(const std::string& path) {
    int err = 0;
    const auto stream = open(client_, OUTPUT_STREAM, path, &err);
    if (!stream) return {err};
    err = hasAccess(*client_, stream->inode()->primaryFid(), AccessModify);
    if (!err) err = stream->pwrite(stream->inode()->fileSize(), "x", 1) == 1 ? 0 : EIO;
    EXPECT_EQ(stream->closeFile(true), 0);
    return {err};
  }

  void Forget() { client_->names().ForgetAll(); }

 private:
  static VexClntFileAttr WithMode(uint32_t mode) {
    VexClntFileAttr attr;
    attr.mode = mode;
    return attr;
  }
  // What a link holds is asked for by its id, so that neither names nor rights matter.
  std::string Describe(const VexClntFileAttr& attr, const std::string& path) const {
    std::ostringstream text;
    std::string target;
    if (attr.isSymboliclink()) {
      EXPECT_EQ(Readlink(*client_, attr.fid, &target), 0) << path;
    }
    text << (attr.isDirectory()      ? 'd'
             : attr.isSymboliclink() ? 'l'
                                     : 'f')
         << std::oct << attr.mode << ' ' << std::dec << attr.uid << ' '
         << (attr.isRegular() ? attr.fileSize : 0) << ' ' << target;
    return text.str();
  }

  VexClient* const client_;
};

// ---- Both together ---------------------------------------------------------------------------

class NamespaceModelTest : public test::ClientTest {
 protected:
  void Run(uint32_t seed, const struct Weather& weather);
  void Compare(Model& model, Real& real, const std::string& path);
};

struct Step {
  std::string text;
  std::function<Answer(Model&)> model;
  std::function<Answer(Real&)> real;
  enum { kChanges, kMakes, kLooks } kind = kChanges;
};

class Steps {
 public:
  explicit Steps(uint32_t seed) : rng_(seed) {}

  uint32_t Random(uint32_t below) { return rng_() % below; }

  Step Next() {
    const std::string path = Path(), other = Path();
    const uint32_t mode = Random(4) ? 0755 : Random(0777 + 1);
    const bool flag = Random(2);
    const uint64_t size = Random(2);
    switch (Random(26)) {
      case 0:
      case 1:
      case 2:
        return Making("mkdirs " + path, [=](auto& fs) { return fs.Mkdirs(path, mode); });
      case 3:
      case 4:
      case 5:
        return Making("create " + path, [=](auto& fs) { return fs.Create(path, mode, flag); });
      case 6:
      case 7: {
        constexpr const char* kStarts[] = {"", "/", "../"};
        const std::string target = kStarts[Random(3)] + other.substr(1);
        return Making("symlink " + path + " to " + target,
                      [=](auto& fs) { return fs.Symlink(target, path); });
      }
      case 8:
        return Both("link " + path + " as " + other,
                    [=](auto& fs) { return fs.Hardlink(path, other); });
      case 9:
        return Both("remove " + path, [=](auto& fs) { return fs.Remove(path, false); });
      case 10:
        return Both("remove all of " + path, [=](auto& fs) { return fs.Remove(path, true); });
      case 11:
      case 12:
      case 13:
        return Both("rename " + path + " to " + other,
                    [=](auto& fs) { return fs.Rename(path, other); });
      case 14:
        return Both("chmod " + path, [=](auto& fs) { return fs.Chmod(path, mode); });
      case 15:
        return Both("resize " + path, [=](auto& fs) { return fs.Resize(path, size); });
      case 16:
      case 17:
        return Both("append to " + path, [=](auto& fs) { return fs.Append(path); });
      case 18:
      case 19:
      case 20:
        return Looking("list " + path, [=](auto& fs) { return fs.List(path); });
      default:
        return Looking("look at " + path, [=](auto& fs) { return fs.Look(path); });
    }
  }

 private:
  template <typename F>
  static Step Both(std::string text, F f) {
    return {std::move(text), f, f};
  }
  template <typename F>
  static Step Making(std::string text, F f) {
    return {std::move(text), f, f, Step::kMakes};
  }
  template <typename F>
  static Step Looking(std::string text, F f) {
    return {std::move(text), f, f, Step::kLooks};
  }
  std::string Path() {
    std::string path;
    for (uint32_t n = Random(4) + 1; n > 0; --n) (path += '/') += "abc"[Random(3)];
    return path;
  }

  std::mt19937 rng_;
};

IdentityRef UserOf(int user) {
  return std::make_shared<Identity>(Identity{.uid = kUsers[user].uid, .gids = {kUsers[user].gid}});
}

struct Weather {
  bool cold = false;    // nothing is remembered from one step to the next
  bool loses = false;   // requests or replies are lost, and servers restart
  bool others = false;  // another host takes part, and each remembers what the other changes
};

// A request that was applied and is sent again may find its own traces.
bool IsRepeated(const Answer& got, const Answer& expected) {
  return expected.err == 0 && (got.err == ENOENT || got.err == EEXIST);
}

class Storm {
 public:
  Storm(test::LocalCluster* cluster, Steps* steps) : cluster_(cluster), steps_(steps) {}
  ~Storm() {
    cluster_->Heal();
    if (!stopped_.empty()) cluster_->Start(stopped_);
  }

  // True when the next step may notice.
  bool Blow() {
    cluster_->Heal();
    if (steps_->Random(50) == 0) {
      if (!stopped_.empty()) cluster_->Start(stopped_);
      stopped_ = steps_->Random(2) ? "" : steps_->Random(2) ? "fs0" : "fs1";
      if (!stopped_.empty()) cluster_->Stop(stopped_);
      return true;
    }
    if (steps_->Random(4) != 0) return false;
    cluster_->Inject({.program = FileServerProgramId,
                      .skip = static_cast<int>(steps_->Random(4)),
                      .apply = steps_->Random(4) != 0,
                      .reply = false,
                      .close = true});
    return true;
  }

 private:
  test::LocalCluster* const cluster_;
  Steps* const steps_;
  std::string stopped_;
};

void NamespaceModelTest::Run(uint32_t seed, const Weather& weather) {
  SCOPED_TRACE("seed " + std::to_string(seed));
  Model model;
  VexClient* const other =
      weather.others ? connectCluster("local", {.newInstance = true}, nullptr) : client_;
  Real reals[] = {Real(client_), Real(other)};
  Steps steps(seed);
  std::string history;
  clk::TestTime time;
  if (weather.loses) time.SkipSleeps();
  client_->mountMode().Set(weather.loses);  // then it tries until it gets an answer
  std::optional<Storm> storm;
  if (weather.loses) storm.emplace(cluster_, &steps);
  for (int i = 0; i < 500; ++i) {
    const bool mayRepeat = storm && storm->Blow();
    if (weather.cold) time.Advance(6000);
    // What the caches know, they tell only the user for whom it was learned.
    model.user = weather.others ? 0 : static_cast<int>(steps.Random(std::size(kUsers)));
    const Step step = steps.Next();
    const std::string before = model.Dump();
    const Answer expected = step.model(model);
    const ActAs user(UserOf(model.user));
    const uint32_t host = weather.others ? steps.Random(2) : 0;
    Real& real = reals[host];
    // For a few seconds, new names may still go where a directory was, and lookups may give the old
    // state. Nothing else may differ.
    if (weather.others && step.kind == Step::kMakes) real.Forget();
    Answer got = step.real(real);
    if (weather.others && step.kind == Step::kLooks && got != expected) {
      time.Advance(6000);
      got = step.real(real);
    }
    if (mayRepeat && IsRepeated(got, expected)) continue;
    history += "host " + std::to_string(host) + ", user " + std::to_string(model.user) + ": " +
               step.text + '\n';
    ASSERT_EQ(got, expected) << "in\n" << before << "after\n" << history;
  }
  storm.reset();
  const ActAs root(UserOf(0));
  model.user = 0;
  Compare(model, reals[0], "");
  ASSERT_EQ(removeRecursive(client_, "/"), 0);
  if (weather.others) ReleaseClient(other, WhenUnused::kPurge);
}

void NamespaceModelTest::Compare(Model& model, Real& real, const std::string& path) {
  for (const std::string& name : model.Names(path)) {
    const std::string below = path + '/' + name;
    const Answer expected = model.Look(below);
    ASSERT_EQ(real.Look(below), expected) << below;
    if (expected.what[0] != 'd') continue;
    ASSERT_EQ(real.List(below), model.List(below)) << below;
    Compare(model, real, below);
  }
}

TEST_F(NamespaceModelTest, WarmCaches) {
  for (uint32_t seed = 1; seed <= 10; ++seed) Run(seed, {});
}

TEST_F(NamespaceModelTest, ColdCaches) {
  for (uint32_t seed = 101; seed <= 104; ++seed) Run(seed, {.cold = true});
}

TEST_F(NamespaceModelTest, AnotherHostChangesTheTree) {
  for (uint32_t seed = 301; seed <= 310; ++seed) Run(seed, {.others = true});
}

TEST_F(NamespaceModelTest, LostRepliesAndRestarts) {
  for (uint32_t seed = 201; seed <= 205; ++seed) Run(seed, {.loses = true});
}

}  // namespace
}  // namespace vexa::fs
