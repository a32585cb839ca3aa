// Which tablet holds a key, from what is known: without any server.

#include "fs/client/fileclient/cc/tables/dbclient/tabletcache.h"

#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <string>
#include <thread>
#include <vector>

namespace vexa::fs {
namespace {

using std::string;

// Feeds caches with hand-made tablets and compares what Find() returns with what it should, first
// in one thread and then in several. A tablet covers its start key up to but not including its end
// key, and an empty end means no end. Results are compared by id, where 0 means that nothing was
// found, so tablets get ids from 1. The limit is shared by all caches, so tests that lower it set
// it to 4099 afterwards.
TabletRef Tablet(const string& start, const string& end, uint32_t id, int64_t askedNs = 0) {
  auto tablet = std::make_shared<TabletEntry>();
  tablet->startKey_ = start;
  tablet->endKey_ = end;
  tablet->fid_ = {id, 1, 1};
  tablet->askedNs = askedNs;
  return tablet;
}

uint32_t IdOf(const TabletRef& tablet) { return tablet ? tablet->fid_.cid : 0; }

// A key from a small set, some of them prefixes of others, some with bytes above 127.
string KeyAt(int i) {
  // The largest first byte is 26 * 9 = 234, which fits in an unsigned byte, so keys ascend with i.
  // Ranges made from two indexes rely on that.
  return i == 0 ? "" : string(1, static_cast<char>(i * 9)) + (i % 3 == 0 ? "\xff" : "");
}

TEST(TabletCache, AgreesWithAPlainList) {
  constexpr int kKeys = 27;
  for (uint32_t seed = 1; seed <= 50; ++seed) {
    std::mt19937 random(seed);
    TabletCache cache(nullptr);
    std::vector<TabletRef> known;
    for (uint32_t id = 1; id <= 200; ++id) {
      if (random() % 4 == 0 && !known.empty()) {
        // An older description of a tablet changes nothing.
        const TabletRef victim = known[random() % known.size()];
        cache.InvalidateTabletEntry(*Tablet(victim->startKey_, victim->endKey_, id));
        cache.InvalidateTabletEntry(*victim);
        std::erase(known, victim);
      } else {
        const int start = static_cast<int>(random() % kKeys);
        const int end = start + 1 + static_cast<int>(random() % 6);
        // An end past the last key becomes an open one. Entries with askedNs left at 0 are
        // expected to be accepted even where something was invalidated before.
        const TabletRef tablet = Tablet(KeyAt(start), end < kKeys ? KeyAt(end) : "", id);
        cache.AddTabletEntry(tablet);
        // Two ranges overlap exactly when one of them holds the other's start. The new tablet
        // displaces all such neighbours.
        std::erase_if(known, [&](const TabletRef& other) {
          return tablet->Holds(other->startKey_) || other->Holds(tablet->startKey_);
        });
        known.push_back(tablet);
      }
      for (int i = 0; i < kKeys; ++i) {
        // With a zero byte appended, a key becomes the next larger string, so both sides of each
        // bound are tried.
        for (const string& key : {KeyAt(i), KeyAt(i) + '\0'}) {
          uint32_t expected = 0;
          for (const TabletRef& tablet : known) {
            if (tablet->Holds(key)) expected = IdOf(tablet);
          }
          ASSERT_EQ(IdOf(cache.Find(key)), expected) << "seed " << seed << " step " << id;
        }
      }
    }
  }
}

TEST(TabletCache, OlderAnswersDontReplaceNewerOnes) {
  TabletCache cache(nullptr);
  const TabletRef moved = Tablet("", "m", 1, 20);
  cache.AddTabletEntry(moved);
  // This answer covers the whole table but was asked for at 10, before the 20 of the known tablet.
  // It is refused as a whole, so "z" stays unknown too.
  cache.AddTabletEntry(Tablet("", "", 2, 10));
  EXPECT_EQ(IdOf(cache.Find("a")), 1u);
  EXPECT_EQ(IdOf(cache.Find("z")), 0u);
  cache.InvalidateTabletEntry(*moved);
  // Being newer than the dropped entry, 30 against 20, isn't enough: the question must have been
  // asked after the invalidation.
  cache.AddTabletEntry(Tablet("", "m", 1, 30));  // asked for before that
  EXPECT_EQ(IdOf(cache.Find("a")), 0u);
}

TEST(TabletCache, ForgetsWhatWasUnusedForLongest) {
  TabletCache::SetLimit(5);
  TabletCache one(nullptr), other(nullptr);
  one.AddTabletEntry(Tablet("", "b", 1));
  other.AddTabletEntry(Tablet("", "b", 2));
  one.AddTabletEntry(Tablet("b", "c", 3));
  other.AddTabletEntry(Tablet("b", "c", 4));
  EXPECT_EQ(IdOf(one.Find("a")), 1u);
  // The limit counts the tablets of both caches. Finding 1 has made 2 the one unused for longest,
  // so 2 goes when the fifth tablet comes, while 1 and 3 stay.
  other.AddTabletEntry(Tablet("c", "d", 5));
  EXPECT_EQ(IdOf(other.Find("a")), 0u);  // of another table than the first one
  EXPECT_EQ(IdOf(one.Find("a")), 1u);
  EXPECT_EQ(IdOf(one.Find("b")), 3u);
  TabletCache::SetLimit(4099);
}

TEST(TabletCache, ServesManyThreads) {
  TabletCache::SetLimit(40);
  std::vector<std::unique_ptr<TabletCache>> caches;
  for (int i = 0; i < 3; ++i) caches.push_back(std::make_unique<TabletCache>(nullptr));
  std::atomic<int> wrong{0};
  std::vector<std::thread> threads;
  for (uint32_t seed = 0; seed < 4; ++seed) {
    threads.emplace_back([&, seed] {
      std::mt19937 random(seed);
      for (int i = 0; i < 5000; ++i) {
        TabletCache& cache = *caches[random() % caches.size()];
        const string start(1, static_cast<char>('a' + random() % 25));
        const string end(1, static_cast<char>(start[0] + 1));
        switch (random() % 8) {
          case 0:
            cache.AddTabletEntry(Tablet(start, end, 1));
            break;
          case 1:
            cache.InvalidateTabletEntry(*Tablet(start, end, 1));
            break;
          case 2:
            if (i % 50 == 0) cache.ClearTabletCache();
            break;
          default:
            // Finding nothing is fine, as others add, drop and clear meanwhile. A tablet that
            // doesn't hold the key is not.
            if (const TabletRef found = cache.Find(start)) wrong += !found->Holds(start);
        }
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(wrong, 0);
  TabletCache::SetLimit(4099);
}

TEST(TabletEntry, TellsWherePartitionsEnd) {
  TabletEntry tablet;
  tablet.startKey_ = "a";
  tablet.endKey_ = "k";
  size_t hint = 0;
  EXPECT_EQ(tablet.getPartnMax("b", &hint).view(), "k");
  tablet.partitionStartKeys_ = {"c", "f"};
  // The hint is only a guess at the partition, so even 7, beyond the two keys, must give the right
  // end. It is carried from key to key, forwards and back.
  for (size_t first : {0, 1, 2, 7}) {
    hint = first;
    for (const auto& [key, end] : {std::pair("b", "c"),
                                   {"c", "f"},
                                   {"e", "f"},
                                   {"f", "k"},
                                   {"j", "k"},
                                   {"b", "c"},
                                   {"0", "a"},
                                   {"j", "k"}}) {
      EXPECT_EQ(tablet.getPartnMax(key, &hint).view(), end) << key << " after hint " << first;
    }
  }
}

}  // namespace
}  // namespace vexa::fs
