// Rows of documents: records, and their way through the column families.
#include "fs/client/fileclient/cc/tables/jsoncodec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <vector>

#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/common/arena.h"
#include "fs/common/compressor.h"
#include "fs/common/rowfmt/compresseddoc.h"
#include "fs/common/rowfmt/jsonreducer.h"
#include "fs/common/rowfmt/rowcoltime.h"

namespace vexa::fs {
namespace {

// Checks how a document is split into one buffer per column family and joined again. AddFamily
// fills two tables that have to agree, families_ for encoding and paths_ for decoding; Encode and
// Decode wrap the codec and check its error codes, and Stored and WithTimes make buffers such as a
// server returns, with times inside. StoredRowTest adds a small server of its own: Put keeps the
// encoded versions of a family, Read reduces them and decodes the result. Documents and buffers
// are allocated from the fixture's arena, so they stay usable until the test ends.
class JsonCodecTest : public testing::Test {
 protected:
  // The codec reports faults on standard output.
  void SetUp() override { testing::internal::CaptureStdout(); }
  void TearDown() override {
    const std::string said = testing::internal::GetCapturedStdout();
    if (HasFailure()) fputs(said.c_str(), stdout);
  }

  void AddFamily(uint32_t id, const char* path, uint32_t compression = 31) {
    SerFamInfo& f = families_.emplace_back();
    f.famId = id;
    f.jsonPath = StringRef(path);
    f.clientCompressionType = compression;
    paths_.InsertOrReplace(id, path);
  }
  JsonRecord NewRecord() {
    return {StringRef("key"), &arena_, Document::Alloc(&arena_, true, false)};
  }
  std::vector<PerCFRowCol> Encode(const JsonRecord& rec) {
    std::vector<PerCFRowCol> out;
    EXPECT_EQ(JsonCoDec::encode(&arena_, &families_, rec, &out), 0);
    return out;
  }
  // What a server returns for a family with one field: all times are there.
  PerCFRowCol Stored(uint32_t id, const char* field, int64_t value, uint64_t time) {
    Document* const doc = Document::Alloc(&arena_, true, false);
    doc->set(field, value);
    doc->RootTimes().timeStamp_ = {time, 0};
    for (int i = 0; i < TimeStampTypeMax; ++i) doc->GetChild(0)->Times().Times()[i] = {time, 0};
    return {id, WithTimes(doc)};
  }
  StringRef WithTimes(Document* doc) {
    // Size and writing have to be asked for with the same flag, as the buffer holds exactly the
    // bytes computed here.
    const size_t size = doc->GetRowColSerializedSize(true);
    char* const bytes = arena_.Allocate(size);
    ByteWriter w(bytes, size);
    EXPECT_EQ(doc->RowColSerialize(&w, true), 0u);
    return {bytes, size};
  }
  // The record starts without a document, because decoding has to create it; after a refusal it
  // still has none. rowTime is the time for fields whose buffers carry none of their own, such as
  // those set in a new record.
  JsonRecord Decode(const std::vector<PerCFRowCol>& buffers, uint64_t rowTime = 0, int err = 0) {
    JsonRecord rec(StringRef("key"), &arena_);
    EXPECT_EQ(JsonCoDec::decode(&arena_, paths_, buffers, &rec, rowTime), err);
    EXPECT_EQ(rec.getDocument() != nullptr, err == 0);
    return rec;
  }
  static int64_t Long(const JsonRecord& rec, const char* path) {
    int64_t value = -1;
    rec.getLong(StringRef(path), &value);
    return value;
  }

  Arena arena_{ArenaDbg::TagMisc};
  std::vector<SerFamInfo> families_;
  CfIdPathMap paths_;
};

TEST_F(JsonCodecTest, FamiliesInsideEachOtherAreJoined) {
  AddFamily(1, "");
  AddFamily(2, "a.b.c");
  AddFamily(3, "a.b", 2);
  AddFamily(4, "x");
  JsonRecord rec = NewRecord();
  const std::string text(5000, 't');
  rec.set("k", int64_t{1});
  rec.set("a.m", int64_t{2});
  rec.set("a.b.n", text);
  rec.set("a.b.c.o", int64_t{4});
  rec.set("a.b.c.p.q", int64_t{5});

  const std::vector<PerCFRowCol> first = Encode(rec);
  ASSERT_EQ(first.size(), 3u);  // nothing for x
  // The 5000 equal characters of a.b.n belong to a.b, family 3, so its buffer shrinks far below
  // their number when packed.
  EXPECT_LT(first[2].cfRowCol.size(), 1000u);
  std::vector<PerCFRowCol> again = Encode(rec);
  ASSERT_EQ(again.size(), 3u);
  for (size_t i = 0; i < 3; ++i) EXPECT_EQ(again[i].cfRowCol.view(), first[i].cfRowCol.view());

  rec.getDocument()->SortRecursive();
  const auto byId = [](const PerCFRowCol& a, const PerCFRowCol& b) { return a.cfid < b.cfid; };
  do {
    const JsonRecord joined = Decode(again, 77);
    joined.getDocument()->SortRecursive();
    EXPECT_TRUE(joined.getDocument()->StronglyEquals(rec.getDocument()))
        << joined.getDocument()->ToString(true);
    EXPECT_EQ(joined.getDocument()->GetKeyValueAtPath("a.b.c.o")->Times().GetUpdateTime()->Time(),
              77u);
  } while (std::next_permutation(again.begin(), again.end(), byId));

  // Without the default family.
  const JsonRecord part = Decode({first[1]}, 78);
  // Family a.b.c alone is enough to rebuild the maps above it. The root then gets the row's time
  // as its update time, but no create or delete time.
  EXPECT_EQ(Long(part, "a.b.c.p.q"), 5);
  const TimeDescriptor& times = part.getDocument()->Times();
  EXPECT_EQ(times.GetUpdateTime()->Time(), 78u);
  EXPECT_FALSE(times.GetCreateTime()->IsValid() || times.GetDeleteTime()->IsValid());
}

TEST_F(JsonCodecTest, TheLastChangeOfAFieldCounts) {
  AddFamily(1, "");
  AddFamily(2, "a.b");
  const auto join = [&](uint64_t scalarTime, uint64_t familyTime) {
    // kdummyKeyName holds the value of a family's own path, so the second buffer says a.b = 8
    // while the first says a = 7. Both can't be true: the later one wins, and at equal times the
    // scalar a.
    return Decode({Stored(1, "a", 7, scalarTime), Stored(2, kdummyKeyName, 8, familyTime)});
  };
  EXPECT_EQ(Long(join(10, 11), "a.b"), 8);
  EXPECT_EQ(Long(join(11, 10), "a"), 7);
  EXPECT_EQ(Long(join(10, 10), "a"), 7);

  // Each scalar in a map's place comes with a delete of the family below.
  JsonRecord scalar = NewRecord();
  scalar.set("a", int64_t{7});
  const std::vector<PerCFRowCol> both = Encode(scalar);
  ASSERT_EQ(both.size(), 2u);
  // Both buffers get time 12, so this relies on the tie rule above: the scalar outlives the delete
  // that comes with it.
  EXPECT_EQ(Long(Decode(both, 12), "a"), 7);

  JsonRecord gone = NewRecord();
  gone.getDocument()->setDelete("a.b");
  const JsonRecord deleted = Decode(Encode(gone), 13);
  const DocKeyValue* const mark = deleted.getDocument()->GetKeyValueAtPath("a.b");
  ASSERT_TRUE(mark);
  EXPECT_TRUE(mark->IsDeleteMarker());
  EXPECT_EQ(mark->Times().GetDeleteTime()->Time(), 13u);
}

// The map got a family of its own later on. Searching it for each field would take a minute.
TEST_F(JsonCodecTest, LargeMapsInTwoFamiliesAreJoined) {
  constexpr int kFields = 200'000;
  AddFamily(1, "");
  // Fields from number `first` on.
  const auto encode = [&](int first, int64_t value) {
    JsonRecord rec = NewRecord();
    rec.set("a.first", value);
    Document* const map = rec.getDocument()->GetKeyValueAtPath("a")->GetDocument();
    for (int i = first; i < first + kFields; ++i) {
      StringRef name;
      // std::to_string returns a temporary, so the name is copied to the arena to outlive this
      // statement.
      name.CopyMem(StringRef(std::to_string(i)), &arena_);
      DocKeyValue* const field = DocKeyValue::Alloc(&arena_, false);
      field->SetKey(name);
      field->SetValue(DocValue::Alloc(&arena_));
      field->GetValue()->SetInt64(value);
      map->AppendElement(field, true);
    }
    return Encode(rec);
  };
  // Encoded while the default family is the only one, so fields 0 to 199,999 of a lie there with
  // value 1. The next round adds family a and keeps its buffer alone: fields 100,000 to 299,999
  // with value 2.
  std::vector<PerCFRowCol> both = encode(0, 1);
  AddFamily(2, "a");
  both.push_back(encode(kFields / 2, 2).back());
  ASSERT_EQ(both[1].cfid, 2u);

  const JsonRecord joined = Decode(both, 5);
  const DocKeyValue* const map = joined.getDocument()->GetKeyValueAtPath("a");
  ASSERT_TRUE(map);
  int64_t fields = 0, sum = 0;
  for (const DocKeyValue* const field : *map->GetDocument()) {
    if (!field) continue;
    ++fields;
    sum += field->GetValue()->INT64Value();
  }
  // Numbers 0 to 299,999 and the field "first" make 300,001 names. The 100,000 lowest numbers keep
  // the 1, and the other 200,001 names take the 2 of the inner family, so the sum is 500,002.
  EXPECT_EQ(fields, kFields * 3 / 2 + 1);
  EXPECT_EQ(sum, kFields / 2 + 2 * (kFields + 1));
}

TEST_F(JsonCodecTest, MapsAboveADeletedFamilyAreNotCreated) {
  AddFamily(1, "");
  AddFamily(2, "a.b");
  JsonRecord rec = NewRecord();
  rec.set("x", int64_t{1});
  const JsonRecord decoded = Decode({Encode(rec)[0], {2, jsondeleteCFBuf()}}, 13);
  const DocKeyValue* const map = decoded.getDocument()->GetKeyValueAtPath("a");
  ASSERT_TRUE(map);
  // Map a is there because the delete of a.b needs a place. It takes 13 as its update and delete
  // time, but not as a create time.
  EXPECT_FALSE(map->Times().GetCreateTime()->IsValid());
  EXPECT_EQ(map->Times().GetUpdateTime()->Time(), 13u);
  EXPECT_EQ(map->Times().GetDeleteTime()->Time(), 13u);
}

// A server keeps each family's versions of the row, and merges them for a reader.
class StoredRowTest : public JsonCodecTest {
 protected:
  void Put(const JsonRecord& rec, int64_t time) {
    for (const PerCFRowCol& b : Encode(rec)) {
      Versions& family = row_[b.cfid];
      family.bytes.push_back(b.cfRowCol);
      family.times.emplace_back().Init(time, 0, 0, 0);
    }
  }
  JsonRecord Read() {
    std::vector<PerCFRowCol> merged;
    for (const auto& [id, family] : row_) {
      JsonReduceOptions options;
      options.isFinalReduce = true;
      Document* doc = nullptr;
      EXPECT_EQ(
          JsonRCRV2(options).ReduceJson(&arena_, family.bytes, family.times.data(), nullptr, &doc),
          0);
      // A family whose versions reduce to nothing is left out, as the codec refuses empty buffers.
      if (doc) merged.push_back({id, WithTimes(doc)});
    }
    return Decode(merged);
  }

 private:
  struct Versions {
    std::vector<StringRef> bytes;
    std::vector<RowColTime> times;
  };
  std::map<uint32_t, Versions> row_;
};

TEST_F(StoredRowTest, ARecordThatWasReadAndChangedIsNewer) {
  AddFamily(1, "");
  AddFamily(2, "a");
  JsonRecord rec = NewRecord();
  rec.set("n", int64_t{5});
  rec.set("a.n", int64_t{5});
  Put(rec, 1000);
  JsonRecord changed = Read();
  // The record that was read carries time 1000. The change has to win by the time of its put,
  // 2000, though its value is smaller and the record's root still says 1000 afterwards.
  changed.set("n", int64_t{3});
  changed.set("a.n", int64_t{3});
  Put(changed, 2000);
  EXPECT_EQ(changed.getDocument()->RootTimes().timeStamp_.Time(), 1000u);
  EXPECT_EQ(Long(Read(), "n"), 3);
  EXPECT_EQ(Long(Read(), "a.n"), 3);
}

TEST_F(StoredRowTest, ChangesInAFamilyLeaveItsOtherFields) {
  AddFamily(1, "");
  AddFamily(2, "a");
  JsonRecord rec = NewRecord();
  DocValue* const one = DocValue::Alloc(&arena_);
  one->SetInt64(1);
  rec.set("a.gone", int64_t{1});
  rec.set("a.stays", int64_t{2});
  rec.setArray("a.list", &one, 1);
  Put(rec, 1000);

  const JsonRecord shorter = NewRecord(), longer = NewRecord();
  // A fresh record with a delete or an append changes just what it names; the rest of family a
  // stays from the first put.
  shorter.getDocument()->setDelete("a.gone");
  Put(shorter, 2000);
  longer.getDocument()->appendArray("a.list", &one, 1);
  Put(longer, 3000);
  JsonRecord row = Read();
  EXPECT_FALSE(row.getValue("a.gone"));
  EXPECT_EQ(Long(row, "a.stays"), 2);
  int count = 0;
  EXPECT_EQ(row.getDocument()->getArraySize("a.list", &count), 0);
  EXPECT_EQ(count, 2);

  // What was read replaces the row, also without fields in the default family.
  row.deleteField("a.stays");
  Put(row, 4000);
  EXPECT_FALSE(Read().getValue("a.stays"));
  EXPECT_TRUE(Read().getValue("a.list"));
}

TEST_F(StoredRowTest, DeletesBelowAScalarLeaveIt) {
  AddFamily(1, "");
  AddFamily(2, "a");
  const JsonRecord rec = NewRecord(), change = NewRecord();
  rec.getDocument()->set("a", int64_t{7});
  Put(rec, 1000);
  change.getDocument()->setDelete("a.c");
  Put(change, 2000);
  EXPECT_EQ(Long(Read(), "a"), 7);
}

TEST_F(JsonCodecTest, RefusesWhatItCannotJoin) {
  AddFamily(1, "");
  AddFamily(2, "a");
  JsonRecord rec = NewRecord();
  rec.set("a.b", int64_t{1});
  rec.set("c", int64_t{1});
  const std::vector<PerCFRowCol> good = Encode(rec);
  ASSERT_EQ(good.size(), 2u);

  Decode({{3, good[0].cfRowCol}}, 0, EINVAL);
  Decode({{1, {}}}, 0, EINVAL);
  Decode({good[0], good[0]}, 0, EINVAL);
  Decode({{1, {good[0].cfRowCol.data(), good[0].cfRowCol.size() - 3}}}, 0, EINVAL);
  // A family's path may not go through an array element once there are fields to join there; a
  // delete of that family is still accepted.
  paths_.InsertOrReplace(2, "a[0]");
  Decode(good, 0, EINVAL);
  Decode({good[0], {2, jsondeleteCFBuf()}});
  EXPECT_EQ(JsonCoDec::decode(&arena_, paths_, good, &rec), EINVAL);

  std::vector<PerCFRowCol> out;
  EXPECT_EQ(JsonCoDec::encode(&arena_, &families_, JsonRecord({}, &arena_), &out), EINVAL);
  EXPECT_EQ(Decode({}).getDocument()->NumChild(), 0u);
}

// Only readers that set a limit refuse what unpacks to much.
TEST_F(JsonCodecTest, LimitsMemory) {
  AddFamily(1, "");
  std::string maps = {0, 0x15};
  for (int i = 0; i < 100'000; ++i) maps += {FIELD_TYPE_DOCUMENT, 0, 0x15, 0, 0};
  // The text is now 2 + 5 * 100,000 + 1 = 500,003 bytes long, less than the limit of 1 << 20 that
  // refuses it. So the limit has to count what the built document takes, not just the unpacked
  // bytes. A limit of 0 means none.
  maps += '\0';
  const StringRef packed = CompressSerializedDoc(maps, CompressionType::LZ4, &arena_);
  const struct {
    StringRef bytes;
    size_t most;
    int err;
  } cases[] = {{packed, 1 << 20, E2BIG}, {packed, 50 << 20, 0}, {packed, 0, 0}};
  for (const auto& c : cases) {
    const PerCFRowCol share = {1, c.bytes};
    JsonRecord rec(StringRef("key"), &arena_);
    EXPECT_EQ(JsonCoDec::decode(&arena_, paths_, {&share, 1}, &rec, 0, c.most), c.err) << c.most;
  }
}

TEST_F(JsonCodecTest, Records) {
  JsonRecord rec = NewRecord();
  JsonRecord map({}, &arena_, Document::Alloc(&arena_, false, false));
  map.set("n", int64_t{3});
  rec.set("m", &map);
  EXPECT_EQ(Long(rec, "m.n"), 3);
  // The value hands back the very record it was set from, so map has to live as long as rec is
  // used.
  EXPECT_EQ(JsonRecord::GetJsonRecordfromValue(rec.getValue("m"), nullptr), &map);
  EXPECT_FALSE(JsonRecord::GetJsonRecordfromValue(rec.getValue("m.n"), &arena_));
  rec.set("x.y", int64_t{4});
  // A map that grew out of a path has no record yet, and one can't be made without an arena.
  EXPECT_FALSE(JsonRecord::GetJsonRecordfromValue(rec.getValue("x"), nullptr));
  EXPECT_EQ(Long(*JsonRecord::GetJsonRecordfromValue(rec.getValue("x"), &arena_), "y"), 4);

  DocValue* values[3];
  for (int i = 0; i < 3; ++i) {
    values[i] = DocValue::Alloc(&arena_);
    values[i]->SetInt64(i);
  }
  rec.setArray("list", values, 3);
  int count = -1;
  EXPECT_FALSE(rec.getArrayAndSize("m", &count));
  EXPECT_EQ(count, -1);
  DocValue** const got = rec.getArrayAndSize("list", &count);
  ASSERT_EQ(count, 3);
  for (int i = 0; i < 3; ++i) EXPECT_EQ(got[i]->INT64Value(), i);

  int64_t value = 5;
  rec.set("", value);
  EXPECT_EQ(rec.getLong("", &value), EINVAL);
  EXPECT_EQ(value, 5);
  EXPECT_FALSE(rec.getString({}));
  const uint32_t fields = rec.getDocument()->NumNonNullChild();
  EXPECT_EQ(rec.deleteField({}), 0);
  // Deleting the empty path marks the root with a placeholder in place of a time; the fields
  // themselves stay.
  EXPECT_TRUE(rec.getDocument()->Times().GetDeleteTime()->IsPlaceholder());
  EXPECT_EQ(rec.getDocument()->NumNonNullChild(), fields);
}

}  // namespace
}  // namespace vexa::fs
