#include "fs/common/rowfmt/binaryreducer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace vexa::fs {
namespace {

using std::string;

void AppendTo(void* out, const uint8_t* bytes, size_t len) {
  static_cast<string*>(out)->append(reinterpret_cast<const char*>(bytes), len);
}

constexpr int64_t kBase = 1600000000000;

// A value, or a delete, which has no value. Deletes of the whole row have no column.
struct Cell {
  string column;
  int64_t version;
  int64_t written = 0;  // 0: the row stores no times of writes
  string value = "";
  RowColValType type = kRowColBinary8;
};

// Writes cells in the order that the reducer expects.
string Row(std::vector<Cell> cells, bool withWriteTimes = false) {
  std::stable_sort(cells.begin(), cells.end(), [](const Cell& a, const Cell& b) {
    const auto key = [](const Cell& c) {
      return std::make_tuple(c.column, c.type == kRowColBinary8, -c.version, -c.written);
    };
    return key(a) < key(b);
  });
  string row;
  RowColEncoder encoder;
  encoder.Init(AppendTo, &row, kBase, withWriteTimes, false, false, nullptr);
  if (withWriteTimes) {
    row = static_cast<char>(kRowColBaseTS);
    row.append(reinterpret_cast<const char*>(&kBase), sizeof kBase);
  }
  for (size_t i = 0; i < cells.size(); ++i) {
    const Cell& c = cells[i];
    const bool isLast = i + 1 == cells.size() || cells[i + 1].column != c.column;
    RowColTime t;
    t.Init(c.written, c.version, 0, 0);
    if (c.column.empty()) {
      char buf[RowColTime::kMaxBufSz];
      row += static_cast<char>(kRowColDeleteAll | (i + 1 == cells.size() ? kRowColLastValue : 0));
      if (withWriteTimes) {
        row.append(buf, static_cast<size_t>(t.Encode(kBase, buf)));
      } else {
        row.append(reinterpret_cast<const char*>(&c.version), sizeof c.version);
      }
      continue;
    }
    if (i == 0 || cells[i - 1].column != c.column) {
      encoder.PutColumn(c.column.data(), c.column.size());
    }
    encoder.PutValue(t, isLast);
    if (c.type == kRowColBinary8) encoder.PutBinary(c.value.data(), c.value.size());
    if (c.type == kRowColDeleteAll) encoder.PutDelete();
    if (c.type == kRowColDeleteExact) encoder.PutDeleteExact();
  }
  return row;
}

// The row as text: a column's name, then versions and their values; "~" deletes all up to a
// version, "-" just one.
string Text(const string& row) {
  if (row.empty()) return "";
  static constexpr RowColDecoder::TokenCallbacks kCallbacks = {
      [](void* s, const char* name, size_t len) {
        *static_cast<string*>(s) += ' ' + string(name, len);
      },
      [](void* s, const RowColTime* ts, bool) {
        *static_cast<string*>(s) += ' ' + std::to_string(ts->CellTS());
      },
      [](void* s) { *static_cast<string*>(s) += '~'; },
      nullptr,
      [](void* s, const char* buf, size_t len) { *static_cast<string*>(s) += string(buf, len); },
      [](void* s) { *static_cast<string*>(s) += '-'; },
      nullptr};
  RowColDecoder decoder;
  decoder.Init(&kCallbacks, false);
  string text;
  return decoder.Decode(row.data(), row.size(), &text) == 0 ? text : "damaged";
}

string Merge(BinaryRowColReducerV2* reducer, const std::vector<string>& rows,
             RowMeta* meta = nullptr) {
  const std::vector<StringRef> refs(rows.begin(), rows.end());
  string merged;
  return reducer->Reduce(refs, nullptr, meta, AppendTo, &merged) == 0 ? merged : "damaged";
}
string MergedText(BinaryReduceOptions options, const std::vector<string>& rows) {
  BinaryRowColReducerV2 reducer(std::move(options));
  return Text(Merge(&reducer, rows));
}

TEST(BinaryReducerTest, VersionsAndTheirLimits) {
  const std::vector<string> rows = {Row({{"c", 30, 0, "a"}, {"c", 10, 0, "b"}}),
                                    Row({{"c", 20, 0, "x"}, {"c", 10, 0, "y"}, {"b", 5, 0, "z"}})};
  EXPECT_EQ(MergedText({}, rows), " b 5z c 30a 20x 10b")
      << "of equal versions the earlier row's stays";
  BinaryReduceOptions o;
  o.maxNumValues = 1;
  EXPECT_EQ(MergedText(o, rows), " b 5z c 30a");
  o = {};
  o.minCellTS = 25;
  EXPECT_EQ(MergedText(o, rows), " c 30a");
  o.minNumValues = 2;
  EXPECT_EQ(MergedText(o, rows), " b 5z c 30a 20x");
  o = {};
  o.maxCellTS = 30;
  o.maxNumValues = 2;
  o.reqMinCellTS = 15;
  EXPECT_EQ(MergedText(o, rows), " c 20x") << "10 counts, but isn't wanted";
  o = {};
  o.columns = {"a", "c"};
  DBTimeRange range;
  RowColEntryTime newest;
  o.cellTSRange = &range;
  o.maxEntryTm = &newest;
  o.maxNumValues = 2;
  o.drop = [](const StringRef& column, int64_t version, const StringRef& value) {
    return column.equals("c") && version == 30 && value.equals("a");
  };
  EXPECT_EQ(MergedText(o, rows), " c 20x 10b");
  EXPECT_EQ(range.mints_, 10);
  EXPECT_EQ(range.maxts_, 20);
  EXPECT_EQ(newest.entryTS, 30);
}

TEST(BinaryReducerTest, Deletes) {
  const string old = Row({{"a", 20, 0, "v"}, {"a", 15, 0, "w"}, {"b", 10, 0, "x"}});
  const string exact = Row({{"a", 20, 0, "", kRowColDeleteExact}});
  const string column = Row({{"a", 15, 0, "", kRowColDeleteAll}});
  const string all = Row({{"", 15, 0, "", kRowColDeleteAll}});
  EXPECT_EQ(MergedText({}, {exact, old}), " a 15w b 10x");
  EXPECT_EQ(MergedText({}, {column, old}), " a 20v b 10x");
  EXPECT_EQ(MergedText({}, {all, old}), " a 20v");
  EXPECT_EQ(MergedText({}, {old, all}), " a 20v 15w b 10x") << "what was written later stays";
  EXPECT_EQ(MergedText({}, {all, Row({{"b", 1, 0, "x"}})}), "");

  BinaryReduceOptions stored;
  stored.keepDeletes = true;
  BinaryRowColReducerV2 reducer(stored);
  RowMeta meta;
  EXPECT_EQ(Text(Merge(&reducer, {all, column, exact, old}, &meta)), " 15~ a 20-");
  EXPECT_TRUE(meta.isDelete_);
  const string older = Row({{"", 12, 0, "", kRowColDeleteAll}});
  EXPECT_EQ(Text(Merge(&reducer, {older, all})), " 15~");
  stored.minCellTS = 15;
  EXPECT_EQ(MergedText(stored, {all}), "") << "there is nothing left that it could delete";
}

TEST(BinaryReducerTest, ManyRowsKeepTheirOrder) {
  std::vector<string> rows;
  for (int i = 0; i < 300; ++i) rows.push_back(Row({{"c", 1, 0, std::to_string(i)}}));
  EXPECT_EQ(MergedText({}, rows), " c 10");
  std::swap(rows[0], rows[299]);
  EXPECT_EQ(MergedText({}, rows), " c 1299");
}

// Merges cells in a simple way. Each comes with the number of its row.
string NaiveMerge(const std::vector<std::pair<int, Cell>>& cells, int maxNumValues) {
  const auto isNewer = [](const auto& a, const auto& b) {
    return a.second.written ? a.second.written > b.second.written : a.first < b.first;
  };
  std::map<string, std::map<int64_t, std::pair<int, Cell>, std::greater<>>> left;
  for (const auto& c : cells) {
    if (c.second.type != kRowColBinary8) continue;
    const bool isDeleted = std::any_of(cells.begin(), cells.end(), [&](const auto& d) {
      const bool hits = d.second.type == kRowColDeleteAll     ? d.second.version >= c.second.version
                        : d.second.type == kRowColDeleteExact ? d.second.version == c.second.version
                                                              : false;
      return hits && (d.second.column.empty() || d.second.column == c.second.column) &&
             isNewer(d, c);
    });
    if (isDeleted) continue;
    const auto [same, isNew] = left[c.second.column].emplace(c.second.version, c);
    if (!isNew && isNewer(c, same->second)) same->second = c;
  }
  string text;
  for (const auto& [column, versions] : left) {
    text += ' ' + column;
    int n = 0;
    for (const auto& [version, c] : versions) {
      if (n++ < maxNumValues) text += ' ' + std::to_string(version) + c.second.value;
    }
  }
  return text;
}

// Rows with and without write times; some are merged and stored first.
TEST(BinaryReducerTest, RandomRowsAgainstANaiveMerge) {
  std::mt19937 rng(3);
  BinaryReduceOptions read;
  read.maxNumValues = 3;
  BinaryRowColReducerV2 reader(read);
  for (int round = 0; round < 3000; ++round) {
    const bool withWriteTimes = rng() % 2;
    std::vector<std::pair<int, Cell>> cells;
    std::vector<string> rows;
    const int numRows = 1 + static_cast<int>(rng() % 6);
    int64_t written = kBase;
    for (int i = 0; i < numRows; ++i) {
      std::vector<Cell> row;
      for (int n = 1 + static_cast<int>(rng() % 6); n > 0; --n) {
        Cell c{string(1, static_cast<char>('a' + rng() % 3)), static_cast<int64_t>(1 + rng() % 9)};
        if (withWriteTimes) c.written = ++written;
        const uint32_t what = rng() % 8;
        if (what == 0) c.column = "";
        if (what <= 1) c.type = kRowColDeleteAll;
        if (what == 2) c.type = kRowColDeleteExact;
        if (what > 2) c.value = string(1, static_cast<char>('A' + rng() % 26));
        const bool isTaken = std::any_of(row.begin(), row.end(), [&](const Cell& o) {
          return o.column == c.column && o.version == c.version;
        });
        if (!isTaken) row.push_back(c);
      }
      for (const Cell& c : row) cells.emplace_back(i, c);
      rows.push_back(Row(row, withWriteTimes));
    }
    if (withWriteTimes) std::shuffle(rows.begin(), rows.end(), rng);
    if (rng() % 2) {
      BinaryReduceOptions o;
      o.keepDeletes = true;
      o.compressTime = withWriteTimes;
      BinaryRowColReducerV2 storer(o);
      const size_t begin = rng() % rows.size(), end = begin + 1 + rng() % (rows.size() - begin);
      const string merged = Merge(&storer, {rows.begin() + begin, rows.begin() + end});
      rows.erase(rows.begin() + begin, rows.begin() + end);
      if (!merged.empty()) rows.insert(rows.begin() + begin, merged);
    }
    ASSERT_EQ(Text(Merge(&reader, rows)), NaiveMerge(cells, 3)) << round;
  }
}

TEST(BinaryReducerTest, DamagedRows) {
  const string row = Row({{"", 2, kBase, "", kRowColDeleteAll},
                          {"a", 4, kBase, "", kRowColDeleteExact},
                          {"a", 3, kBase + 1, "value"},
                          {"b", 9, kBase + 2, "x"}},
                         true);
  const string other = Row({{"a", 3, 0, "v"}, {"b", 3, 0, "w"}});
  BinaryReduceOptions o;
  o.keepDeletes = o.compressTime = true;
  BinaryRowColReducerV2 reducer(o);
  for (size_t i = 0; i < row.size(); ++i) {
    Merge(&reducer, {row.substr(0, i), other});
    for (int bit = 0; bit < 8; ++bit) {
      string changed = row;
      changed[i] = static_cast<char>(changed[i] ^ 1 << bit);
      const string merged = Merge(&reducer, {changed, other});
      EXPECT_TRUE(merged == "damaged" || Text(merged) != "damaged") << i << ' ' << bit;
    }
  }
  EXPECT_EQ(Merge(&reducer, {row.substr(0, row.size() - 1), other}), "damaged");
}

}  // namespace
}  // namespace vexa::fs
