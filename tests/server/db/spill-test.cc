// Building, laying out and reading spills. The local cluster's own reader checks whole files
// (cluster-tables-test).
#include "fs/server/db/ldb/spill.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <optional>

#include "fs/common/rowfmt/document.h"
#include "fs/common/rowfmt/rowindex.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/server/db/ldb/spillreader.h"
#include "fs/server/db/ldb/spillwriter.h"
#include "fs/server/db/ldb/tablebuilder.h"

namespace vexa::fs {
namespace {

using std::string;

string Bytes(const FixedIOVWriter& w) {
  string s(w.CurrentOffset(), '\0');
  w.CopyOut(s.data(), 0, s.size());
  return s;
}

TEST(SpillTest, Blocks) {
  FixedIOVWriter out(16);  // entries cross the ends of pages
  LDBBlockBuilder block(&out);
  block.Add("apple", "1");
  block.Add("applesauce", "2");
  block.Add("apply", string(300, 'v'));
  const BlockHandle handle = block.Finish();
  // An entry is the length shared with the previous key, the length of the rest, the value's
  // length, then the rest and the value. "apply" shares 4 bytes with "applesauce", and 300 is the
  // varint ac 02 (44 + 2 * 128). The last 8 bytes are the only restart offset, 0, and the number
  // of restarts, 1.
  EXPECT_EQ(Bytes(out), string("\0\5\1apple1\5\5\1sauce2\4\1\xac\2y", 23) + string(300, 'v') +
                            string("\0\0\0\0\1\0\0\0", 8));
  EXPECT_EQ(handle.size_, out.CurrentOffset());

  const auto separator = [](string start, const char* limit) {
    FindShortestSeparator(&start, limit);
    return start;
  };
  // The first differing byte is raised and the rest cut off, but only if the result stays below
  // the limit: 'c' may become 'd' before 'z', while 'g' + 1 would equal 'h'. A prefix of the limit
  // stays as it is.
  EXPECT_EQ(separator("abcdefg", "abzz"), "abd");
  EXPECT_EQ(separator("abcdefg", "abcdefh"), "abcdefg");
  EXPECT_EQ(separator("abc", "abcd"), "abc");
  // Bytes have to compare as unsigned, or 0x80 wouldn't lie between 0x7f and 0xff.
  EXPECT_EQ(separator("a\x7f", "a\xff"), "a\x80");
  string key =
      "\xff\xff"
      "a";
  FindShortSuccessor(&key);
  EXPECT_EQ(key,
            "\xff\xff"
            "b");

  LDBTableBuilder table;
  // Each entry takes 1005 bytes: one each for the shared length, the key length and the key, two
  // for the length 1000, and the value.
  for (char c = 'a'; c < 'a' + 20; ++c) table.Add(string(1, c), string(1000, c));
  table.Finish();
  // Blocks of 10 entries, whatever their size, and an empty one.
  EXPECT_EQ(table.data().CurrentOffset(), 2 * (10 * 1005 + 12) + 8u);
  LDBTableBuilder empty;
  empty.Finish();
  EXPECT_EQ(empty.index().CurrentOffset() + empty.data().CurrentOffset(), 16u);
}

class SpillRows : public testing::Test {
 protected:
  // Tests give values by position in this array. The 2 is the compressor type that PlacesInTheFile
  // finds in the region of family 5.
  static constexpr SpillFamily kFamilies[] = {{3, true}, {5, false, 2}, {7}};

  // Writes one finished row, with values[i] going to kFamilies[i], so there may be fewer values
  // than families but not more. Their times, 100 to 200, turn up again in the map entries.
  void Add(Spill* spill, const char* key, const std::vector<string>& values) {
    spill->StartRow(key);
    for (size_t i = 0; i < values.size(); ++i) {
      EXPECT_EQ(spill->AddData(kFamilies[i].id, values[i], {100, 200}, nullptr), 0);
    }
    spill->FinishRow({});
  }
};

TEST_F(SpillRows, SmallValuesLieWithTheKeys) {
  Spill spill(kFamilies, false);
  // The inlined values of a row share 160 bytes. Family 3 may use them all, the others at most 32
  // per value: 140 + 20 fills the room, so even one more byte stays out, and 33 is too long
  // although there is room. An empty value gets no entry, hence only two letters in the last row.
  const struct {
    std::vector<size_t> sizes;
    const char* inlined;
  } rows[] = {
      {{20, 20, 40}, "yyn"}, {{160, 20, 20}, "ynn"}, {{161, 32, 32}, "nyy"},
      {{140, 20, 1}, "yyn"}, {{5, 33, 0}, "yn"},
  };
  char key[] = "a";
  for (const auto& row : rows) {
    std::vector<string> values;
    for (const size_t size : row.sizes) values.emplace_back(size, key[0]);
    Add(&spill, key, values);
    SpillKeyEntryDesc entry;
    ASSERT_TRUE(ParseKeyEntry(2, spill.rows().back().data, &entry));
    string inlined;
    for (const SpillFamilyValue& v : entry.values) inlined += v.inlined ? 'y' : 'n';
    EXPECT_EQ(inlined, row.inlined);
    SpillKeyFamilyDataIterator it(spill, spill.rows().back());
    int family;
    StringRef value;
    for (size_t i = 0; i < inlined.size(); ++i) {
      ASSERT_TRUE(it.GetNext(&family, &value));
      EXPECT_EQ(family, kFamilies[i].id);
      EXPECT_EQ(value.view(), values[i]);
    }
    EXPECT_FALSE(it.GetNext(&family, &value));
    ++key[0];
  }
  // A row with nothing but empty values isn't kept, so the number of rows doesn't change.
  Add(&spill, "z", {"", ""});
  EXPECT_EQ(spill.rows().size(), std::size(rows));

  // A small value waits until the row is complete, and finds no room.
  spill.StartRow("zz");
  EXPECT_EQ(spill.AddData(5, string(32, 'v'), {}, nullptr), 0);
  EXPECT_EQ(spill.AddData(3, string(130, 'v'), {}, nullptr), 0);
  spill.FinishRow({});
  SpillKeyEntryDesc entry;
  ASSERT_TRUE(ParseKeyEntry(2, spill.rows().back().data, &entry));
  // 130 + 32 = 162 exceeds the 160 bytes, and family 3 goes first although it was added second.
  // Entries keep the order of the calls, so values[0] is family 5.
  EXPECT_TRUE(!entry.values[0].inlined && entry.values[1].inlined);
}

TEST_F(SpillRows, DocumentsBringTheirIndexAndTimes) {
  Arena arena(ArenaDbg::TagMisc);
  Document* const doc = Document::Alloc(&arena, true, false);
  // Values longer than the interval make the serializer record index keys, which the test needs.
  const string large(kRowIndexInterval + 1, 'x');
  for (const char* name : {"a", "b", "c"}) doc->set(name, large);
  doc->RootTimes().timeStamp_ = {1000, 7};
  RowIndexInfo index;
  string bytes(doc->GetRowColSerializedSize(true), '\0');
  ByteWriter w(bytes.data(), bytes.size());
  ASSERT_EQ(doc->RowColSerialize(&w, true, &index), 0u);
  ASSERT_FALSE(index.rowIdxKeys_.empty());

  Spill spill(kFamilies, true);
  spill.StartRow("k", 9);
  EXPECT_EQ(spill.AddData(5, "?", {}, nullptr), 0);  // not a document, so there is no index for it
  EXPECT_EQ(spill.AddData(3, bytes, {}, &index), 0);
  spill.FinishRow({});
  spill.StartRow("l", 7);
  // The highest number of all rows is kept, so 7 doesn't replace 9.
  EXPECT_EQ(spill.maxOndrelSeq(), 9);

  const StringRef data = spill.rows()[0].data;
  SpillKeyEntryDesc entry;
  ASSERT_TRUE(ParseKeyEntry(2, data, &entry));
  EXPECT_TRUE(entry.rowIndexes[0].empty());
  uint32_t headerSize;
  // The index starts with the length of its header in 4 bytes, followed by the serialized header.
  // memcpy copes with data that isn't aligned.
  memcpy(&headerSize, entry.rowIndexes[1].data(), 4);
  EXPECT_EQ(entry.rowIndexes[1].view().substr(4, headerSize),
            index.rowIdxHeader.SerializeAsString());
  RowMetaInfo info;
  // The reader needs the base time of the same spill to give back the times that the header had.
  ASSERT_TRUE(RowMetaInfoRead(entry.rowMetaInfos[1], spill.baseTime(), &info));
  EXPECT_EQ(info.rih().baserowtime().time(), index.rowIdxHeader.baserowtime().time());
  EXPECT_EQ(info.rih().baserowtime().uniq(), index.rowIdxHeader.baserowtime().uniq());
  for (const auto time : {&RowIndexNodeInfo::createtime, &RowIndexNodeInfo::updatetime,
                          &RowIndexNodeInfo::deletetime}) {
    const RowTime &is = (info.rih().rootinfo().*time)(),
                  &was = (index.rowIdxHeader.rootinfo().*time)();
    EXPECT_EQ(is.time(), was.time());
    EXPECT_EQ(is.uniq(), was.uniq());
  }

  // Wherever it is cut off, it is refused, unless exactly the last part is missing.
  int accepted = 0;
  for (size_t size = 0; size < data.size(); ++size) {
    const string cut(data.data(), size);  // a copy, for the address sanitizer
    accepted += ParseKeyEntry(2, cut, &entry);
  }
  EXPECT_EQ(accepted, 1);
  // The version counts too: the same bytes pass as format 2 and fail as 3.
  EXPECT_FALSE(ParseKeyEntry(3, data, &entry));
}

TEST_F(SpillRows, PlacesInTheFile) {
  Spill spill(kFamilies, false);
  Add(&spill, "a", {"in", string(70000, 'x'), string(70000, 'y')});
  FidMsg fid;
  fid.set_cid(5);
  SpillWriter writer(spill, false, "load");
  ASSERT_EQ(writer.UpdateSpillFid(fid), 0);
  // "in" lies with the key, so only families 5 and 7 get regions. The first starts at 512 KiB and
  // is padded to 128 KiB (70000 + 61072 = 131072), which puts the second at 524288 + 131072 =
  // 655360. Nothing follows that one, and it has no padding.
  ASSERT_EQ(writer.families().size(), 2u);
  EXPECT_EQ(writer.families()[0].offset, 524288u);
  EXPECT_EQ(writer.families()[0].padLen, 61072u);
  EXPECT_EQ(writer.families()[0].compressorType, 2);
  EXPECT_EQ(writer.families()[1].offset, 655360u);
  EXPECT_EQ(writer.families()[1].padLen, 0u);
  const SpillMapEntry entry = writer.GetSpillMapEntry(4);
  EXPECT_EQ(entry.fid().cid(), 5u);
  EXPECT_EQ(entry.bloombitsperkey(), 8000u);
  EXPECT_EQ(entry.usage().numphysicalblocks(), 4);
  ASSERT_EQ(entry.families_size(), 3);
  EXPECT_FALSE(entry.families(0).has_offset());
  EXPECT_EQ(entry.families(0).timerange().maxts(), 200);

  // A long key index pushes the values back.
  Spill longKeys(kFamilies, false);
  // 600 keys of 1003 bytes take 601800 bytes, more than the 524288 in front of the usual start of
  // the values. At 40 bytes the values are too long to be inlined, so there is a region to push
  // back.
  for (int i = 100; i < 700; ++i) {
    longKeys.StartRow(std::to_string(i) + string(1000, 'k'));
    const DBTimeRange times = i % 2 ? DBTimeRange{100, 200} : DBTimeRange{};
    EXPECT_EQ(longKeys.AddData(7, string(40, 'v'), times, nullptr), 0);
    longKeys.FinishRow({});
  }
  SpillWriter longWriter(longKeys, false, "load");
  ASSERT_EQ(longWriter.UpdateSpillFid(fid), 0);
  const SpillWriteRegion& end = longWriter.index().back();
  EXPECT_GE(longWriter.families()[0].offset, end.offset + end.len);
  EXPECT_FALSE(longWriter.GetSpillMapEntry(1).families(0).has_timerange());  // some are unknown

  // With this many families, their times don't fit into the file.
  std::vector<SpillFamily> many;
  for (int i = 0; i < 64; ++i) many.push_back({1000000 + i});
  Spill wide(many, false);
  wide.StartRow("k");
  for (const SpillFamily& f : many) {
    EXPECT_EQ(wide.AddData(f.id, string(200, 'v'), {int64_t{1} << 60, int64_t{1} << 61}, nullptr),
              0);
  }
  wide.FinishRow({});
  SpillWriter wideWriter(wide, true, "load");
  ASSERT_EQ(wideWriter.UpdateSpillFid(fid), 0);
  // index()[3] is the copy of the map entry inside the file, and index()[4] is the filter. Only
  // this copy lacks the times; GetSpillMapEntry still returns them.
  const SpillWriteRegion& sme = wideWriter.index()[3];
  SpillMapEntry stored;
  ASSERT_TRUE(stored.ParseFromArray(sme.iovs[0].iov_base, static_cast<int>(sme.len)));
  EXPECT_FALSE(stored.families(0).has_timerange());
  EXPECT_EQ(stored.bloomoffset(), static_cast<int32_t>(wideWriter.index()[4].offset));
  EXPECT_TRUE(wideWriter.GetSpillMapEntry(1).families(0).has_timerange());
}

TEST(SpillMapTest, TimesDecideWhatIsRead) {
  SpillMapEntry sme;
  for (const int id : {3, 5}) sme.add_families()->set_id(id);
  sme.mutable_families(0)->mutable_timerange()->set_mints(100);
  sme.mutable_families(0)->mutable_timerange()->set_maxts(200);
  const int read[] = {3, 5};
  // On a match, the call also raises the upper end of the constraint to INT64_MAX; otherwise it
  // leaves it alone. That is why each check builds a new constraint.
  const auto overlaps = [&](int family, int64_t from, int64_t to) {
    TimeConstraint c{{{family, {from, to}}}};
    const bool result = CheckOverlapAndUpdateTimeConstraint(read, sme, &c);
    EXPECT_EQ(c.families[0].timeRange.maxts_, result ? INT64_MAX : to);
    return result;
  };
  EXPECT_FALSE(overlaps(3, 201, 300));
  EXPECT_FALSE(overlaps(3, 0, 99));
  EXPECT_TRUE(overlaps(3, 150, 160));
  EXPECT_TRUE(overlaps(5, 1, 2));  // the times of this family aren't known
  EXPECT_FALSE(overlaps(7, 100, 200));
  // A spill has expired if its newest time, 200, lies before the start asked for: 201 is past it,
  // 200 isn't. A family without known times doesn't count as expired.
  EXPECT_TRUE(CheckExpired(read, sme, {{{3, {201, 300}}}}));
  EXPECT_FALSE(CheckExpired(read, sme, {{{3, {200, 300}}}}));
  EXPECT_FALSE(CheckExpired(read, sme, {{{5, {200, 300}}}}));
  // No entries give an empty range, whose minimum is still INT64_MAX. One family without times,
  // here 5, leaves the range open at the top.
  EXPECT_EQ(ComputeTimeRangeForSpillEntries({}).mints_, INT64_MAX);
  EXPECT_EQ(ComputeTimeRangeForSpillEntries({&sme, 1}).maxts_, INT64_MAX);
}

TEST(SpillMapTest, EntriesInTwoParts) {
  SpillMapEntry first, second, e;
  first.mutable_fid()->set_uniq(4);
  first.add_families()->set_id(3);
  second.mutable_fid()->set_uniq(4);
  // All calls fill the same e, in which the two parts come together, so the order of the checks
  // below matters.
  const auto fill = [&](uint32_t key, const SpillMapEntry& part) {
    KvMsg kv;
    kv.mutable_key()->set_intkey(key);
    kv.set_value(part.SerializeAsString());
    return FillSpillMapEntry(kv, 6, &e);
  };
  // The top bit of the key marks the second part; the other bits are the spill id, 6, that fill
  // asks for.
  constexpr uint32_t kSecond = 1u << 31 | 6;
  EXPECT_FALSE(fill(kSecond, second));
  EXPECT_FALSE(fill(7, first));
  EXPECT_TRUE(fill(6, first));
  EXPECT_FALSE(fill(kSecond, second));  // the bloom filter is missing
  second.set_bloom("bits");
  EXPECT_TRUE(fill(kSecond, second));
  EXPECT_EQ(e.bloom(), "bits");
  EXPECT_TRUE(e.has_isspillempty() && !e.isspillempty());
  // Parts belong together only if their uniq is the same; e has 4 from the first part.
  second.mutable_fid()->set_uniq(5);
  EXPECT_FALSE(fill(kSecond, second));
  // The added family has no id, which is enough to refuse the part.
  first.add_families();
  EXPECT_FALSE(fill(6, first));
}

TEST_F(SpillRows, FirstFormat) {
  Spill spill(kFamilies, true, nullptr, 0);
  // Format 0 puts both short values into inlineBuf, one after the other, and keeps only a length
  // for the long one between them. It stores neither row meta info nor times, though Add passes
  // some.
  Add(&spill, "a", {"in", string(70000, 'x'), "staged"});
  EXPECT_FALSE(spill.hasRowMetaInfo());
  SpillKeyEntryDesc entry;
  ASSERT_TRUE(ParseKeyEntry(0, spill.rows()[0].data, &entry));
  ASSERT_EQ(entry.values.size(), 3u);
  EXPECT_EQ(entry.inlineBuf, "instaged");
  EXPECT_EQ(entry.values[1].length, 70000u);
  EXPECT_FALSE(entry.values[1].inlined);
  SpillWriter writer(spill, false, "");
  ASSERT_EQ(writer.UpdateSpillFid({}), 0);
  const SpillMapEntry map = writer.GetSpillMapEntry(1);
  EXPECT_EQ(map.keyidxfmtversion(), 0u);
  EXPECT_FALSE(map.families(0).has_timerange());
}

TEST_F(SpillRows, ValuesInABucket) {
  Spill spill(kFamilies, false);
  spill.StartRow("a");
  EXPECT_EQ(spill.AddDataPointer(5, 1000, 10, {1, 2}), 0);
  // A family takes one pointer per row, and family 4 isn't in kFamilies.
  EXPECT_EQ(spill.AddDataPointer(5, 1010, 10, {1, 2}), EINVAL);
  EXPECT_EQ(spill.AddDataPointer(4, 1010, 10, {1, 2}), EINVAL);
  spill.FinishRow({});
  spill.StartRow("b");
  // The value of row "a" covers 1000 up to 1010, so 1009 would overlap it. A refused pointer
  // leaves the row usable: 1500 is accepted afterwards.
  EXPECT_EQ(spill.AddDataPointer(5, 1009, 10, {1, 2}), EINVAL);
  EXPECT_EQ(spill.AddDataPointer(5, uint64_t{1} << 40, 10, {1, 2}), EFBIG);
  EXPECT_EQ(spill.AddDataPointer(5, 1500, 20, {1, 2}), 0);
  spill.FinishRow({});
  SpillKeyEntryDesc entry;
  ASSERT_TRUE(ParseKeyEntry(2, spill.rows()[1].data, &entry));
  // Offsets count from the family's first value: 1500 - 1000 = 500. The map entry has that start
  // and the whole span with its gap, 1520 - 1000 = 520.
  EXPECT_EQ(entry.values[0].offset, 500u);

  FidMsg bucket, file;
  bucket.set_cid(7);
  file.set_cid(7);
  file.set_cinum(1);
  SpillWriter writer(spill, true, "", {.backingBucketFid = &bucket});
  ASSERT_EQ(writer.UpdateSpillFid(file), 0);
  // The values stay in the bucket, so the writer has no regions for them.
  EXPECT_TRUE(writer.families().empty());
  const SpillMapEntry map = writer.GetSpillMapEntry(1, 2);
  EXPECT_EQ(map.backingbucketfid().cid(), ~0u);
  EXPECT_EQ(map.families(0).offset(), 1000u);
  EXPECT_EQ(map.families(0).length(), 520u);
  EXPECT_EQ(map.usage().numlogicalblocks(), 2);
}

TEST_F(SpillRows, InFilesOfASegment) {
  Spill spill(kFamilies, false);
  Add(&spill, "a", {"", "", string(1000, 'x')});
  FidMsg segment, old;
  segment.set_cid(5);
  old.set_cid(5);
  old.set_cinum(2);
  SpillPlace place{.segFid = &segment,
                   .spillId = 3,
                   .shouldLocalize = true,
                   .oldSpillFid = &old,
                   .oldKeyIdxEnd = 5000,
                   .oldCFEnd = 600000};
  SpillWriter writer(spill, false, "", place);
  EXPECT_FALSE(writer.createNewSpill());
  ASSERT_EQ(writer.UpdateSpillFid(old), 0);
  // New parts start at the next boundary after the old ends: 600000 goes up to 655360, a multiple
  // of 128 KiB, and 5000 to 8192. The header takes 12 bytes, so the keys begin at 8204.
  EXPECT_EQ(writer.families()[0].offset, 655360u);
  EXPECT_EQ(writer.index()[0].offset, 8192u);
  EXPECT_EQ(static_cast<const char*>(writer.index()[0].iovs[0].iov_base)[8], 3);
  const SpillMapEntry map = writer.GetSpillMapEntry(1);
  EXPECT_EQ(map.fid().cid(), ~0u);
  EXPECT_EQ(map.keyidxoffset(), 8204u);

  // Only files of the same segment with room for both parts are extended. The first spill always
  // gets a new file.
  const auto isNew = [&](const SpillPlace& p) {
    return SpillWriter(spill, false, "", p).createNewSpill();
  };
  SpillPlace other = place;
  other.spillId = 1;
  EXPECT_TRUE(isNew(other));
  other = place;
  // Rounded up to 8192 bytes, 520000 becomes 524288, where the values begin, so no room is left
  // for keys.
  other.oldKeyIdxEnd = 520000;
  EXPECT_TRUE(isNew(other));
  other = place;
  other.oldCFEnd = 4194304;
  EXPECT_TRUE(isNew(other));
  // place points to old, so this changes place as well and has to come after the checks that need
  // a matching segment.
  old.set_cid(6);
  EXPECT_TRUE(isNew(place));

  // Without a header, the key index comes first.
  SpillWriter bare(spill, false, "", {.addSpillHeader = false});
  ASSERT_EQ(bare.UpdateSpillFid(segment), 0);
  EXPECT_EQ(bare.index().size(), 2u);
  EXPECT_EQ(bare.index()[0].offset, 0u);
  EXPECT_EQ(bare.GetSpillMapEntry(1).keyidxoffset(), 0u);
}

TEST_F(SpillRows, TheFilterGoesWhereThereIsRoom) {
  std::vector<SpillFamily> many;
  for (int i = 0; i < 60; ++i) many.push_back({1000000 + i});
  Spill wide(many, false);
  wide.StartRow("k");
  for (const SpillFamily& f : many) wide.AddData(f.id, string(200, 'v'), {1, 2}, nullptr);
  wide.FinishRow({});
  SpillWriter writer(wide, false, "");
  ASSERT_EQ(writer.UpdateSpillFid({}), 0);
  std::optional<SpillMapEntry> more;
  // Given a place for a second part, the writer moves the filter there. Without one, as in the
  // last check, the filter stays in the entry.
  EXPECT_FALSE(writer.GetSpillMapEntry(1, 0, &more).has_bloom());
  ASSERT_TRUE(more);
  EXPECT_EQ(more->bloom().size(), 1000u);
  EXPECT_TRUE(writer.GetSpillMapEntry(1).has_bloom());
}

}  // namespace
}  // namespace vexa::fs
