// The client's small caches against simple models that never forget anything but by the rules.
#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <random>
#include <set>
#include <sstream>
#include <thread>

#include "fs/client/fileclient/cc/names/lookup_cache.h"
#include "fs/client/fileclient/cc/names/lru_caches.h"
#include "fs/client/fileclient/cc/names/policy_caches.h"
#include "fs/client/fileclient/cc/users/uid_cache.h"
#include "fs/common/clock.h"

namespace vexa::fs {
namespace {

using User = std::optional<uint32_t>;

// Two of five draws give no user, two give 100 and one gives 200.
User RandomUser(std::mt19937& rng) {
  const uint32_t n = rng() % 5;
  return n < 2 ? User() : User(n < 4 ? 100 : 200);
}

// An entry without an owner answers everybody, and a request without a user may see each entry.
// Only two different users, as 100 and 200, are kept apart.
bool Answers(const User& owner, const User& asker) { return !owner || !asker || *owner == *asker; }

// Time passes in whole seconds, as the clocks also run on by themselves.
TEST(FidCacheTest, AgreesWithAModel) {
  struct Entry {
    Fid fid;
    User uid;
    int made;
  };
  clk::TestTime time;
  FidCache cache;
  std::map<std::string, Entry> model;
  std::mt19937 rng(1);
  int now = 0, hits = 0;
  // Entries hold for three seconds: one made at second 4 still counts at 6 and is dropped at 7.
  // This also cleans the model, so it must be called before model[path] is read.
  const auto live = [&](const std::string& path) {
    const auto it = model.find(path);
    if (it != model.end() && now - it->second.made >= 3) model.erase(it);
    return model.contains(path);
  };
  for (int i = 0; i < 20'000; ++i) {
    std::string path = "/";
    for (int n = rng() % 4; n >= 0; --n) path += "ab/"[rng() % 3];
    const User uid = RandomUser(rng);
    const Fid given(1, rng() % 3, 1);
    Fid fid;
    switch (rng() % 20) {
      case 0:
        time.Advance(1000);
        ++now;
        break;
      case 1: {
        std::multiset<Fid> expected;
        for (auto it = model.begin(); it != model.end();) {
          const auto entry = it++;
          // The purge goes by the bare text, so "/a" takes "/ab" along as well as "/a/b". Several
          // paths can have the same id, hence the multiset.
          if (!entry->first.starts_with(path)) continue;
          if (now - entry->second.made < 3) expected.insert(entry->second.fid);
          model.erase(entry);
        }
        for (const Fid& purged : cache.PurgeFidCacheEntries({path, "x"})) {
          // These may include entries that are too old already.
          const auto it = expected.find(purged);
          if (it != expected.end()) expected.erase(it);
        }
        ASSERT_TRUE(expected.empty());
        break;
      }
      case 2:
      case 3:
        ASSERT_EQ(cache.DeleteFidCacheEntry(path, &fid), live(path));
        if (live(path)) {
          ASSERT_EQ(fid, model[path].fid);
        }
        model.erase(path);
        break;
      case 4:
      case 5:
      case 6:
      case 7:
      case 8:
      case 9:
        cache.CreateFidCacheEntry(path, given, uid);
        // For the same id and a user who may see it, only the time is renewed and the entry keeps
        // its owner. Otherwise the new entry replaces the old one completely.
        if (live(path) && Answers(model[path].uid, uid) && model[path].fid == given) {
          model[path].made = now;
        } else {
          model[path] = {given, uid, now};
        }
        break;
      default: {
        const bool expected = live(path) && Answers(model[path].uid, uid);
        ASSERT_EQ(cache.GetFidFromCache(path, &fid, uid), expected);
        if (expected) {
          ++hits;
          ASSERT_EQ(fid, model[path].fid);
        } else {
          // A lookup by another user doesn't just miss, it removes the entry. After 200 has asked
          // for an entry of 100, even 100 finds nothing.
          model.erase(path);
        }
      }
    }
  }
  EXPECT_GT(hits, 1000);
}

TEST(FidCacheTest, TheLeastRecentlyUsedMakesRoom) {
  clk::TestTime time;
  FidCache cache;
  Fid fid;
  const auto path = [](int i) { return "/" + std::to_string(i); };
  // Entries hold for three seconds, and a slow machine may need more for all of them.
  const auto standStill = [&, nowMs = clk::MonoMs()] { time.Advance(nowMs - clk::MonoMs()); };
  // One path is asked for again and again while many more come than there is room for.
  for (int i = 0; i < 40'000; ++i) {
    standStill();
    cache.CreateFidCacheEntry(path(i), Fid(1, i, 1), {});
    ASSERT_TRUE(cache.GetFidFromCache(path(0), &fid, {}));
  }
  int kept = 0;
  for (int i = 0; i < 40'000; ++i) {
    standStill();
    kept += cache.GetFidFromCache(path(i), &fid, {});
  }
  EXPECT_GT(kept, 16'000);
  EXPECT_LT(kept, 16'500);
  EXPECT_FALSE(cache.GetFidFromCache(path(1), &fid, {}));
  EXPECT_TRUE(cache.GetFidFromCache(path(39'999), &fid, {}));
}

TEST(FidCacheTest, ADisabledCacheHasNothing) {
  FidCache cache;
  cache.Init(true);
  cache.CreateFidCacheEntry("/a", Fid(1, 2, 3), {});
  Fid fid;
  EXPECT_FALSE(cache.GetFidFromCache("/a", &fid, {}));
}

TEST(PathAndVolumeCacheTest, LatestValuesUntilTheyAreTooOld) {
  clk::TestTime time;
  PathCache paths;
  VolumeCache volumes;
  const Fid fid(1, 2, 3), other(4, 5, 6);
  std::string text;
  bool root = false;
  Fid mount;
  for (const char* name : {"/first", "/second"}) {
    paths.CreatePathCacheEntry(fid, name);
    // The second round overwrites both entries under the same keys. Only it passes other and true,
    // so the checks below can tell it from the first.
    volumes.CreateVolumeCacheEntry(7, name[1] == 's' ? other : fid, name, name[1] == 's');
  }
  time.Advance(500'000);
  ASSERT_TRUE(paths.GetPathFromCache(fid, &text));
  EXPECT_EQ(text, "/second");
  EXPECT_FALSE(paths.GetPathFromCache(Fid(1, 2, 4), &text));
  ASSERT_TRUE(volumes.GetVolNameFromCache(7, &text));
  EXPECT_EQ(text, "/second");
  ASSERT_TRUE(volumes.GetMountPathFromCache(7, &mount, &root));
  EXPECT_EQ(mount, other);
  EXPECT_TRUE(root);

  // Entries expire even if they are asked for again and again.
  time.Advance(200'000);
  // At 700 seconds the volume entries are gone though they were asked for at 500, while the path
  // is still there. At 1,000 the path is gone too, though asked for at 700.
  EXPECT_FALSE(volumes.GetVolNameFromCache(7, &text));
  EXPECT_FALSE(volumes.GetMountPathFromCache(7, &mount, &root));
  EXPECT_TRUE(paths.GetPathFromCache(fid, &text));
  time.Advance(300'000);
  EXPECT_FALSE(paths.GetPathFromCache(fid, &text));

  // What is too long isn't kept, nor is what it replaces.
  paths.CreatePathCacheEntry(fid, "/short");
  paths.CreatePathCacheEntry(fid, std::string(4096, 'x'));
  EXPECT_FALSE(paths.GetPathFromCache(fid, &text));
}

TEST(LookupCacheTest, WalksAgreeWithAModel) {
  struct Entry {
    Fid child;
    LinkType link;
    bool resolved;
    User uid;
    int inserted;
  };
  clk::TestTime time;
  LookupCache cache;
  std::map<std::pair<Fid, std::string>, Entry> model;
  std::mt19937 rng(3);
  // Four directories and three names make only twelve keys, so walks run in circles and often meet
  // old entries.
  const auto randomFid = [&] { return Fid(1, rng() % 4, 1); };
  const auto randomName = [&] { return std::string(1, "abc"[rng() % 3]); };
  int now = 0;
  size_t resolved = 0;
  for (int i = 0; i < 50'000; ++i) {
    const Fid start = randomFid();
    const std::string name = randomName();
    std::vector<std::string> components;
    std::string path;
    for (int n = rng() % 5; n >= 0; --n) {
      components.push_back(randomName());
      // A slash follows each component but the last, where it comes in one case of four. One
      // separator in four is doubled and has to count as one.
      path += components.back() + (n || rng() % 4 == 0 ? rng() % 4 ? "/" : "//" : "");
    }
    const User uid = RandomUser(rng);
    const auto find = [&](const Fid& dir, const std::string& component) -> Entry* {
      const auto it = model.find({dir, component});
      return it == model.end() || now - it->second.inserted >= 5 ? nullptr : &it->second;
    };
    const uint32_t action = rng() % 20;
    if (action == 0) {
      time.Advance(1000);
      ++now;
      if (rng() % 8 == 0) cache.ScanStaleEntries();
    } else if (action == 1) {
      cache.Remove(start, name);
      model.erase({start, name});
    } else if (action == 2) {
      cache.RemovePath(start, path);
      Fid dir = start;
      // RemovePath leaves the last component alone: "a/b" removes a from start, but not b. After a
      // closing slash the last component is an empty one, so "a/b/" removes both.
      if (path.back() == '/') components.push_back("");
      for (size_t c = 0; c + 1 < components.size(); ++c) {
        const Entry* entry = find(dir, components[c]);
        if (!entry) break;
        // Copied first, because erase destroys the entry that holds it.
        const Fid child = entry->child;
        model.erase({dir, components[c]});
        dir = child;
      }
    } else if (action < 10) {
      const Entry entry = {randomFid(), static_cast<LinkType>(rng() % 8 ? 0 : rng() % 4),
                           rng() % 2 == 0, uid, now};
      cache.Insert(start, name, entry.child, entry.link, entry.resolved, uid);
      model[{start, name}] = entry;
    } else {
      Fid dir = start, fid;
      size_t known = 0;
      int links = 0, linksFound = 0;
      for (; known < components.size(); ++known) {
        const Entry* entry = find(dir, components[known]);
        if (entry && !Answers(entry->uid, uid)) {
          model.erase({dir, components[known]});
          break;
        }
        // A walk passes volume links only if they are resolved, and stops in front of symbolic
        // links, which are then the start of rest.
        if (!entry || entry->link == SYM_LNK || (entry->link == VOL_LNK && !entry->resolved)) break;
        links += entry->link == VOL_LNK;
        dir = entry->child;
      }
      std::string_view rest;
      ASSERT_EQ(cache.LookupPath(start, path, &fid, &rest, &linksFound, uid), known > 0) << path;
      if (known == 0) continue;
      resolved += known;
      ASSERT_EQ(fid, dir) << path;
      ASSERT_EQ(linksFound, links);
      // rest must be a piece of path itself and not a copy, as it ends at the same address. It
      // starts at the first unknown component, with the slashes before that skipped.
      ASSERT_EQ(rest.data() + rest.size(), path.data() + path.size());
      ASSERT_EQ(rest.empty(), known == components.size());
      if (!rest.empty()) {
        ASSERT_TRUE(rest.starts_with(components[known]));
      }
    }
  }
  EXPECT_GT(resolved, 20'000u);
}

TEST(LookupCacheTest, AtMost32VolumeLinks) {
  LookupCache cache;
  const Fid dir(1, 1, 1);
  // The link leads back to its own directory, so one entry serves for a path of any length.
  cache.Insert(dir, "v", dir, VOL_LNK, true, {});
  std::string path = "v";
  for (int i = 1; i < 32; ++i) path += "/v";
  Fid fid;
  std::string_view rest;
  int links = 0;
  EXPECT_TRUE(cache.LookupPath(dir, path, &fid, &rest, &links, {}));
  EXPECT_EQ(links, 32);
  // With 33 links the lookup gives no answer at all, not even for the first 32.
  EXPECT_FALSE(cache.LookupPath(dir, path + "/v", &fid, &rest, &links, {}));
}

// Otherwise the next rename would replace a file as if nobody had it open, though readers have.
TEST(ShownFilesTest, LateAnswersDontUndoARename) {
  const Fid dir(1, 16, 1), first(1, 20, 1), second(1, 21, 1);
  ShownFiles shown;
  shown.Put(dir, "file", first);
  // The moment when somebody asked for "file", before the rename. His answer comes with the last
  // of the three Puts around Move, and is too old to replace what Move recorded.
  const int64_t askedNs = clk::MonoNs();
  shown.Put(dir, "new", second);
  shown.Move(dir, "new", dir, "file");
  shown.Put(dir, "file", first, askedNs);
  Fid found;
  EXPECT_TRUE(shown.Find(dir, "file", &found));
  EXPECT_EQ(found, second);
  EXPECT_FALSE(shown.Find(dir, "new", &found));
  shown.Put(dir, "file", first);
  EXPECT_TRUE(shown.Find(dir, "file", &found));
  EXPECT_EQ(found, first);
}

TEST(PolicyCacheTest, ListsAreKeysByTheirOrder) {
  PolicyIdToCompositeIdCache composites;
  composites.Insert({3, 5}, 1);
  composites.Insert({5, 3}, 2);
  composites.Insert({}, 3);
  // This replaces the first value for the same list, so three lists are left. An unknown list
  // gives 0.
  composites.Insert({3, 5}, 4);
  EXPECT_EQ(composites.Lookup({3, 5}), 4u);
  EXPECT_EQ(composites.Lookup({5, 3}), 2u);
  EXPECT_EQ(composites.Lookup({}), 3u);
  EXPECT_EQ(composites.Lookup({3}), 0u);
  EXPECT_EQ(composites.size(), 3u);
}

class UidCacheTest : public testing::Test {
 protected:
  void SetUp() override {
    // Takes the place of the service that knows the users. It counts the questions, runs during_
    // while one is under way, and fills in the user even when it returns an error.
    cache_.init([this](uint32_t uid, uint32_t limitMs, UserInfo* user) {
      ++asked_;
      limitMs_ = limitMs;
      if (during_) during_();
      *user = {{uid, 7}, "user" + std::to_string(uid), message_};
      return err_;
    });
  }

  clk::TestTime time_;
  UidCache cache_;
  int asked_ = 0, err_ = 0;
  uint32_t limitMs_ = 0;
  std::string message_ = "sealed";
  std::function<void()> during_;
};

TEST_F(UidCacheTest, AnswersHoldForHalfAnHour) {
  for (int i = 0; i < 3; ++i) {
    const auto user = cache_.getUser(5);
    ASSERT_TRUE(user);
    EXPECT_EQ(user->gids, (std::vector<uint32_t>{5, 7}));
    EXPECT_EQ(user->userName, "user5");
    EXPECT_EQ(cache_.getEncryptedImpersonationMsg(5), "sealed");
    EXPECT_EQ(asked_, 1);
    time_.Advance(599'000);
  }
  // The loop ends 1,797 seconds after the only question, and these 5 go past the 1,800. EIO isn't
  // remembered, so the call after it asks again.
  time_.Advance(5'000);
  err_ = EIO;
  EXPECT_FALSE(cache_.getUser(5));
  err_ = 0;
  EXPECT_TRUE(cache_.getUser(5));
  EXPECT_EQ(asked_, 3);
  cache_.resetCache();
  EXPECT_TRUE(cache_.getUser(5));
  EXPECT_EQ(asked_, 4);
}

TEST_F(UidCacheTest, UnknownUsersAreRemembered) {
  // EINVAL is remembered as an answer, unlike EIO: six calls ask once.
  err_ = EINVAL;
  for (int i = 0; i < 3; ++i) {
    EXPECT_FALSE(cache_.getUser(5));
    EXPECT_EQ(cache_.getEncryptedImpersonationMsg(5), "");
  }
  EXPECT_EQ(asked_, 1);
}

TEST_F(UidCacheTest, AMissingMessageIsAskedForAgain) {
  message_ = "";
  EXPECT_TRUE(cache_.getUser(5));
  EXPECT_TRUE(cache_.Knows(5));
  EXPECT_TRUE(cache_.MustAskForMessage(5, ""));
  message_ = "sealed";
  // Asking for the message also updates the user that is kept, so the getUser after it needs no
  // third question.
  EXPECT_EQ(cache_.getEncryptedImpersonationMsg(5), "sealed");
  EXPECT_EQ(cache_.getUser(5)->encryptedImpersonationMsg, "sealed");
  EXPECT_EQ(asked_, 2);
}

// Servers refuse old messages. Requests to them don't wait long for a ZUVE that is silent.
TEST_F(UidCacheTest, MessagesAreRenewed) {
  const auto message = [this](uint32_t uid) {
    return cache_.getEncryptedImpersonationMsg(uid, "own");
  };
  EXPECT_TRUE(cache_.MustAskForMessage(5, "own"));
  EXPECT_EQ(message(5), "sealed");
  EXPECT_FALSE(cache_.MustAskForMessage(5, "own"));
  message_ = "newer";
  EXPECT_EQ(message(5), "sealed");
  time_.Advance(1'801'000);
  EXPECT_EQ(message(5), "newer");
  EXPECT_EQ(asked_, 2);

  // The first call asks in vain and keeps the old message. After that the cache holds back
  // questions for others too: user 6, not known yet, gets "own" without one.
  err_ = ETIMEDOUT;
  time_.Advance(1'801'000);
  for (int i = 0; i < 3; ++i) {
    EXPECT_EQ(message(5), "newer");
    EXPECT_EQ(message(6), "own");
    EXPECT_FALSE(cache_.MustAskForMessage(6, "own"));
  }
  EXPECT_EQ(asked_, 3);
  EXPECT_GT(limitMs_, 0u);
  // Without a message of his own to fall back on, the question is sent in spite of the silence,
  // and with 0 as its limit.
  EXPECT_EQ(cache_.getEncryptedImpersonationMsg(6), "") << "there is none to go on with";
  EXPECT_EQ(limitMs_, 0u);
  err_ = 0;
  time_.Advance(31'000);
  EXPECT_EQ(message(6), "newer");

  // A refused user keeps his, and the others get new ones.
  time_.Advance(1'770'000);
  // User 6 got his message 1,770 seconds ago, so 31 more make it too old. Each refusal costs one
  // question for user 5, and user 6 asks once, in the first round: four. Unlike a timeout, a
  // refusal holds only for the user himself.
  asked_ = 0;
  for (const int refusal : {EACCES, EPERM, ENOENT}) {
    time_.Advance(31'000);
    for (int i = 0; i < 3; ++i) {
      err_ = refusal;
      EXPECT_EQ(message(5), "newer");
      err_ = 0;
      message_ = "newest";
      EXPECT_EQ(message(6), "newest");
    }
  }
  EXPECT_EQ(asked_, 4);

  cache_.resetCache();
  // The answer has no message, but the caller has his own, so three calls ask only once.
  message_ = "";
  asked_ = 0;
  for (int i = 0; i < 3; ++i) EXPECT_EQ(message(5), "own");
  EXPECT_EQ(asked_, 1);
}

// Services connect and disconnect all the time, while other handles go on.
TEST_F(UidCacheTest, ADisconnectKeepsMessages) {
  EXPECT_EQ(cache_.getEncryptedImpersonationMsg(5, "own"), "sealed");
  err_ = ETIMEDOUT;
  // LookUpAgain drops the users but not their messages, while resetCache drops both.
  cache_.LookUpAgain();
  EXPECT_FALSE(cache_.MustAskForMessage(5, "own"));
  EXPECT_EQ(cache_.getEncryptedImpersonationMsg(5, "own"), "sealed");
  EXPECT_EQ(asked_, 1);
  EXPECT_FALSE(cache_.Knows(5));
  err_ = EINVAL;
  EXPECT_FALSE(cache_.getUser(5)) << "he may have been removed";
  EXPECT_EQ(asked_, 2);
  err_ = 0;
  cache_.LookUpAgain();
  EXPECT_EQ(cache_.getEncryptedImpersonationMsg(5), "sealed") << "or added";
}

TEST_F(UidCacheTest, TheMachineAnswersUntilTheZuveMay) {
  bool asksZuve = false;
  cache_.init(
      [](uint32_t, uint32_t, UserInfo* user) {
        *user = {{60}, "user", "proof"};
        return 0;
      },
      [&] { return asksZuve; });
  EXPECT_EQ(cache_.getUser(1)->userName, "daemon");  // on every Unix
  EXPECT_EQ(cache_.getEncryptedImpersonationMsg(1), "");
  asksZuve = true;
  cache_.resetCache();
  EXPECT_EQ(cache_.getEncryptedImpersonationMsg(1), "proof");
}

TEST_F(UidCacheTest, AnswersFromBeforeAResetAreNotKept) {
  // The reset comes while the question is under way. The caller still gets that answer, but it may
  // be out of date, so the next call asks again.
  during_ = [this] { cache_.resetCache(); };
  EXPECT_TRUE(cache_.getUser(5));
  during_ = nullptr;
  EXPECT_TRUE(cache_.getUser(5));
  EXPECT_EQ(asked_, 2);
}

TEST_F(UidCacheTest, NothingIsKeptWhenTurnedOff) {
  // A static setting, so it has to be put back for the other tests. With 0 each getUser asks, and
  // the call for a message gives none without asking.
  UidCache::uidCacheTimeoutMillis = 0;
  EXPECT_TRUE(cache_.getUser(5));
  EXPECT_TRUE(cache_.getUser(5));
  EXPECT_EQ(cache_.getEncryptedImpersonationMsg(5), "");
  EXPECT_EQ(asked_, 2);
  UidCache::uidCacheTimeoutMillis = 30 * 60 * 1000;
}

// Reads the files of the machine itself.
TEST(UidCacheMachineTest, GroupsOfTheMachinesUsers) {
  const auto fields = [](const char* file) {
    std::vector<std::vector<std::string>> lines;
    std::ifstream in(file);
    for (std::string line; std::getline(in, line);) {
      std::istringstream parts(line);
      lines.emplace_back();
      // std::getline gives no empty part after a closing colon, so a group without members has
      // three fields and is passed over below.
      for (std::string part; std::getline(parts, part, ':');) lines.back().push_back(part);
    }
    return lines;
  };
  UidCache cache;
  std::set<std::string> uids;
  for (const auto& user : fields("/etc/passwd")) {
    if (user.size() < 4 || !uids.insert(user[2]).second) continue;
    const uint32_t primary = std::stoul(user[3]);
    std::set<uint32_t> expected = {primary};
    for (const auto& group : fields("/etc/group")) {
      if (group.size() < 4) continue;
      // The commas at both ends keep a name from matching within a longer one, as ann in joanna.
      if (("," + group[3] + ",").find("," + user[0] + ",") != std::string::npos) {
        expected.insert(std::stoul(group[2]));
      }
    }
    const auto info = cache.getUser(std::stoul(user[2]));
    ASSERT_TRUE(info) << user[0];
    EXPECT_EQ(info->userName, user[0]);
    EXPECT_EQ(info->gids.front(), primary);
    EXPECT_EQ(std::set<uint32_t>(info->gids.begin(), info->gids.end()), expected) << user[0];
  }
  EXPECT_FALSE(cache.getUser(4'000'000'123));
}

}  // namespace
}  // namespace vexa::fs
