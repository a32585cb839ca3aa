// A reader of a stream, among rows of others.
#include "fs/client/fileclient/cc/tables/scanner/followerplace.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <random>
#include <set>
#include <string>

namespace vexa::fs {
namespace {

using std::string;

// A partition whose servers make any choice that readers have to expect, and its reader.
class Partition {
 public:
  explicit Partition(unsigned seed) : random_(seed) {}

  int Pick(int below) { return static_cast<int>(random_() % static_cast<unsigned>(below)); }
  static string Key(int offset) {
    string digits = std::to_string(offset);
    return string(6 - digits.size(), '0') + digits;
  }

  // What others do meanwhile.
  void Send() {
    written_ += Pick(4) == 0 ? Pick(5) : 0;  // numbers may be left out
    rows_[Key(written_)] = written_;
    ++written_;
  }
  // Servers still have to pass the rows.
  void ExpireAllBut(int newest) { gone_ = std::max(gone_, written_ - newest); }
  void Plant() {
    rows_.try_emplace(Key(Pick(written_ + 9)) + static_cast<char>('a' + Pick(9)), -1);
  }
  void MoveTablets() {
    const string key = std::next(rows_.begin(), Pick(static_cast<int>(rows_.size())))->first;
    if (!ends_.erase(key)) ends_.insert(key);
  }

  // One request, and what the reader makes of the reply.
  Found Ask(int64_t nowMs) {
    const string from = place_.next();
    const auto tabletEnd = ends_.upper_bound(from);
    const int most = Pick(4);
    string first, last;
    int count = 0;
    auto row = rows_.lower_bound(from);
    const auto isHere = [&] {
      return row != rows_.end() && (tabletEnd == ends_.end() || row->first < *tabletEnd);
    };
    for (; isHere() && count < most; ++row) {
      if (row->second < gone_) {
        if (Pick(9) == 0) break;
        continue;
      }
      if (first.empty()) first = row->first;
      last = row->first;
      ++count;
    }
    std::optional<string> next;
    if (isHere()) {
      next = row->first;
    } else if (tabletEnd != ends_.end()) {
      next = *tabletEnd;
    }
    if (!next) toldTo_ = written_;
    const Found found = place_.Take(first, next ? &*next : nullptr, nowMs);
    if (found == Found::kRows) {
      for (auto read = rows_.find(first); read != rows_.end() && read->first <= last; ++read) {
        if (read->second >= gone_) Read(read->second);
      }
      place_.MoveTo(Key(read_));
    }
    isQuiet_ = !next && (found == Found::kRows || found == Found::kEnd);
    return found;
  }

  bool HasRead() const { return Next() == rows_.end(); }
  // The server tells of what comes after its last reply.
  bool AwaitsNews() const { return isQuiet_ && written_ == toldTo_; }

 private:
  std::map<string, int>::const_iterator Next() const {
    return std::find_if(rows_.lower_bound(Key(read_)), rows_.end(),
                        [this](const auto& row) { return row.second >= gone_; });
  }
  void Read(int offset) {
    ASSERT_NE(Next(), rows_.end());
    EXPECT_EQ(offset, Next()->second);  // none is left out, and none comes twice
    read_ = offset + 1;
  }

  std::mt19937 random_;
  std::map<string, int> rows_{{"", -1}};  // offsets; -1: no message
  std::set<string> ends_;                 // of tablets
  int written_ = 0, read_ = 0, toldTo_ = 0;
  int gone_ = 0;  // messages before this one have expired
  bool isQuiet_ = false;
  FollowerPlace place_{Key(0)};
};

TEST(FollowerPlaceTest, MissesNothing) {
  for (unsigned seed = 0; seed < 2000 && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Partition partition(seed);
    int64_t nowMs = 0;
    for (int i = 0; i < 300; ++i) {
      nowMs += partition.Pick(100);
      if (partition.Pick(3) == 0) partition.Send();
      if (partition.Pick(3) == 0) partition.Plant();
      if (partition.Pick(9) == 0) partition.MoveTablets();
      if (partition.Pick(9) == 0) partition.ExpireAllBut(partition.Pick(20));
      partition.Ask(nowMs);
      ASSERT_TRUE(partition.HasRead() || !partition.AwaitsNews());
    }
    for (int i = 0; i < 10'000 && !partition.HasRead(); ++i) partition.Ask(nowMs += 1000);
    EXPECT_TRUE(partition.HasRead());
  }
}

// They expire as fast as others come, and there are many expired ones to pass.
TEST(FollowerPlaceTest, GetsMessagesThatExpire) {
  Partition partition(1);
  for (int i = 0; i < 2000; ++i) partition.Send();
  int requests = 0;
  do {
    ASSERT_LT(++requests, 2000);
    partition.Send();
    partition.ExpireAllBut(100);
  } while (partition.Ask(0) != Found::kRows);
}

// Rows that take a thousand replies to pass are read again only now and then, but new messages
// before them are found at once.
TEST(FollowerPlaceTest, RestsBeforeManyRows) {
  FollowerPlace place("10");
  int64_t nowMs = 0;
  int requests = 0;
  const auto look = [&] {
    for (;; ++requests) {
      const string next = std::to_string(std::stoi(place.next()) + 1);
      const Found found = place.Take("", next == "1010" ? nullptr : &next, nowMs += 2);
      if (found != Found::kGap) return found;
    }
  };
  EXPECT_EQ(look(), Found::kLateEnd);
  EXPECT_EQ(look(), Found::kNothing);
  for (int i = 0; i < 100; ++i, nowMs += 1000) look();
  EXPECT_LT(requests, 12'000);
  EXPECT_EQ(place.Take("11", nullptr, nowMs), Found::kRows);
}

}  // namespace
}  // namespace vexa::fs
