// The texts of changes, and how programs read them.
#include "fs/client/ondrel/cc/listener/cdcrecord.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <clocale>
#include <cmath>
#include <cstring>
#include <functional>
#include <limits>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/tables/dbclient/cfidpathmap.h"
#include "fs/client/fileclient/cc/tables/jsoncodec.h"
#include "fs/client/fileclient/cc/tables/jsonrecord.h"
#include "fs/client/ondrel/cc/listener/cdcrow.h"
#include "fs/common/arena.h"
#include "fs/common/compressor.h"
#include "fs/common/rowfmt/compresseddoc.h"
#include "fs/common/rowfmt/jsonreducer.h"
#include "fs/common/rowfmt/rowcol.h"
#include "fs/common/rowfmt/rowcoltime.h"
#include "fs/proto/dbserver.pb.h"
#include "tests/support/changereader.h"
#include "tests/support/randomdocuments.h"

namespace vexa::fs {
namespace {

using std::string;

class ChangeTest : public testing::Test {
 protected:
  ChangeTest() {
    families_.InsertOrReplace(1, "");
    names_.InsertOrReplace(1, "cf");
    names_.InsertOrReplace(2, "d\"");
  }

  Document* NewDocument() { return Document::Alloc(&arena_, true, false); }

  // Sets a change of a document row, as its table sends it.
  void SetDocument(const string& key, Document* doc, int64_t time,
                   uint32_t compressionType = CompressionType::OFF) {
    std::vector<SerFamInfo> families(1);
    families[0].famId = 1;
    families[0].clientCompressionType = compressionType;
    std::vector<PerCFRowCol> shares;
    ASSERT_EQ(JsonCoDec::encode(&arena_, &families, JsonRecord(key, &arena_, doc), &shares), 0);
    change_.Clear();
    change_.set_isjson(true);
    bytes_ = static_cast<char>(FIELD_TYPE_UTF8) + key;
    change_.mutable_crow()->set_compressedkeylength(static_cast<uint32_t>(bytes_.size()));
    change_.mutable_crow()->set_timestamp(time);
    for (const PerCFRowCol& share : shares) AddFamily(1, string(share.cfRowCol.view()));
  }
  void SetKey(const string& key, int64_t time) {
    change_.Clear();
    bytes_ = key;
    change_.mutable_crow()->set_compressedkeylength(static_cast<uint32_t>(key.size()));
    change_.mutable_crow()->set_timestamp(time);
  }
  void AddFamily(int32_t id, const string& bytes) {
    FamilyValueIndex* const family = change_.mutable_crow()->add_families();
    family->set_id(id);
    family->set_length(static_cast<uint32_t>(bytes.size()));
    bytes_ += bytes;
  }

  // The text, or "null".
  string Text() {
    const CfIdPathMap& families = change_.isjson() ? families_ : names_;
    const StringRef text = recAsJsonString(&arena_, families, change_, bytes_);
    if (!text.data()) return "null";
    EXPECT_EQ(strlen(text.data()), text.size());
    return string(text.view());
  }
  // The text for a document with one field, `v`.
  string TextOfValue(DocValue* value) {
    Document* const doc = NewDocument();
    doc->set("v", value);
    SetDocument("k", doc, 5);
    const string text = Text();
    const string before = R"({"_id":"k","$opType":"$RECORD_INSERT","$opTime":5,"$$document":{"v":)";
    if (!text.starts_with(before) || !text.ends_with("}}")) return text;
    return text.substr(before.size(), text.size() - before.size() - 2);
  }

  Arena arena_{ArenaDbg::TagMisc};
  CfIdPathMap families_, names_;
  RawChangeData change_;
  string bytes_;
};

TEST_F(ChangeTest, Operations) {
  const struct {
    uint64_t created, updated, deleted;
    ChangeOp map, whole;
  } cases[] = {
      {0, 0, 0, COP_MERGE, COP_MERGE},   {0, 5, 0, COP_MERGE, COP_MERGE},
      {5, 5, 0, COP_MERGE, COP_SET},     {4, 5, 0, COP_MERGE, COP_MERGE},
      {0, 5, 5, COP_DELETE, COP_DELETE}, {0, 5, 4, COP_MERGE, COP_MERGE},
      {5, 5, 5, COP_SET, COP_SET},       {4, 5, 5, COP_DELETE, COP_DELETE},
      {5, 5, 4, COP_MERGE, COP_SET},     {4, 5, 4, COP_MERGE, COP_MERGE},
  };
  for (const auto& c : cases) {
    TimeDescriptor times;
    times.Times()[TimeStampTypeCreateTime].time_ = c.created;
    times.Times()[TimeStampTypeUpdateTime].time_ = c.updated;
    times.Times()[TimeStampTypeDeleteTime].time_ = c.deleted;
    EXPECT_EQ(getOpInfo(times, false), c.map) << c.created << c.updated << c.deleted;
    EXPECT_EQ(getOpInfo(times, true), c.whole) << c.created << c.updated << c.deleted;
  }
}

TEST_F(ChangeTest, Documents) {
  Document* const doc = NewDocument();
  doc->set("a.b", int64_t{7});
  doc->set("c", "x\"\\\b\f\n\r\t\x01\x1f\xc3\xa4");
  SetDocument("k\"1", doc, 1700000000000);
  EXPECT_EQ(Text(),
            R"({"_id":"k\"1","$opType":"$RECORD_INSERT","$opTime":1700000000000,"$$document":)"
            R"({"a":{"b":{"$numberLong":7}},"c":"x\"\\\b\f\n\r\t\u0001\u001f)"
            "\xc3\xa4\"}}");

  // Nothing is left of the row.
  SetKey(static_cast<char>(FIELD_TYPE_UTF8) + string("k"), 9);
  EXPECT_EQ(Text(), R"({"_id":{"$binary":"A2s="},"$opType":"$RECORD_UPDATE","$opTime":9,)"
                    R"("$mutations":[]})");
  change_.set_isjson(true);
  EXPECT_EQ(Text(), R"({"_id":"k","$opType":"$RECORD_UPDATE","$opTime":9,"$mutations":[]})");

  // An update, as the document itself has no delete time.
  doc->Times().ResetDeleteTime();
  doc->setDelete("d.e");
  SetDocument("", doc, 9);
  EXPECT_EQ(Text(),
            R"({"_id":"","$opType":"$RECORD_UPDATE","$opTime":9,"$mutations":[)"
            R"({"$fieldPath":"a.b","$fieldOp":"$SET","$fieldValue":{"$numberLong":7}},)"
            R"({"$fieldPath":"c","$fieldOp":"$SET","$fieldValue":"x\"\\\b\f\n\r\t\u0001\u001f)"
            "\xc3\xa4\"},"
            R"({"$fieldPath":"d.e","$fieldOp":"$DELETE"}]})");
  change_.set_initialcopy(true);
  EXPECT_NE(Text().find(R"("$opType":"$RECORD_INSERT","$opTime":9,"$$document":{"a":{"b":)"),
            string::npos);

  change_.mutable_crow()->set_isdelete(true);
  change_.mutable_crow()->set_rowdelentrytimestamp(1);
  EXPECT_EQ(Text(), R"({"_id":"","$opType":"$RECORD_DELETE","$opTime":9})");
  bytes_[0] = FIELD_TYPE_BINARY;
  EXPECT_EQ(Text(), R"({"_id":{"$binary":""},"$opType":"$RECORD_DELETE","$opTime":9})");
  bytes_[0] = FIELD_TYPE_INT8;  // tables take such keys, too
  EXPECT_EQ(Text(), R"({"_id":{"$binary":"BA=="},"$opType":"$RECORD_DELETE","$opTime":9})");
}

// Anyone who may write to the table could use up the memory of all programs that follow it.
TEST_F(ChangeTest, FieldsRepeatALongName) {
  Document* const doc = NewDocument();
  std::vector<string> names;  // the document refers to these texts
  for (int i = 0; i < 2000; ++i) names.push_back(string(20'000, 'n') + "." + std::to_string(i));
  for (const string& name : names) doc->set(name, int8_t{0});
  doc->Times().ResetDeleteTime();
  SetDocument("k", doc, 5);
  int err = 0;
  EXPECT_FALSE(recAsJsonString(&arena_, families_, change_, bytes_, &err).data());
  EXPECT_EQ(err, E2BIG);
  EXPECT_LT(arena_.blocksMemSz(), 30u << 20);
  change_.set_initialcopy(true);
  EXPECT_TRUE(recAsJsonString(&arena_, families_, change_, bytes_, &err).data());
  EXPECT_EQ(err, 0);
}

// A single value can do the same: each of these characters takes six, and they compress well.
TEST_F(ChangeTest, ValuesOfControlCharacters) {
  const auto set = [this](size_t size) {
    const string large(size, '\1');
    Document* const doc = NewDocument();
    doc->set("v", StringRef(large));
    SetDocument("k", doc, 5, CompressionType::LZ4);
  };
  const auto growth = [this](int expected) {
    const size_t before = arena_.blocksMemSz();
    int err = 0;
    const StringRef text = recAsJsonString(&arena_, families_, change_, bytes_, &err);
    EXPECT_EQ(err, expected);
    return arena_.blocksMemSz() - before - text.size();
  };
  // Nothing stays but the text.
  set(10 << 20);
  EXPECT_LT(growth(0), 1u << 20);
  set(50 << 20);
  EXPECT_LT(growth(E2BIG), 1u << 20);
}

// Or what the text is made from, as each of these empty maps takes some hundred bytes.
TEST_F(ChangeTest, SmallRowsThatTakeMuchMemory) {
  constexpr size_t kMaps = 3'000'000;
  const string map = {FIELD_TYPE_DOCUMENT, 0, 0x15, 0, 0};
  string doc = {0, 0x15};
  for (size_t i = 0; i < kMaps; ++i) doc += map;
  doc += '\0';
  Arena packed(ArenaDbg::TagMisc);
  SetKey("\x03k", 5);
  change_.set_isjson(true);
  AddFamily(1, string(CompressSerializedDoc(doc, CompressionType::LZ4, &packed).view()));
  EXPECT_LT(bytes_.size(), 200'000U);
  int err = 0;
  EXPECT_FALSE(recAsJsonString(&arena_, families_, change_, bytes_, &err).data());
  EXPECT_EQ(err, E2BIG);
}

// Many partitions are read at the same time.
TEST_F(ChangeTest, FewLargeDocumentsAtATime) {
  const struct {
    size_t size;
    int atOnce;
  } cases[] = {{3 << 20, 5}, {5 << 20, 1}};
  for (const auto& [size, atOnce] : cases) {
    const string large(size, 'x');
    Document* const doc = NewDocument();
    doc->set("v", StringRef(large));
    SetDocument("k", doc, 5);
    RawChangeData damaged = change_;
    FamilyValueIndex* const family = damaged.mutable_crow()->mutable_families(0);
    family->set_length(family->length() - 1);

    ArenaDbg::MemDebugEnabled = true;
    const auto& documents = ArenaDbg::AllocCnt[ArenaDbg::TagOndrel].outstandingArenas;
    std::atomic<int> left = 12;
    std::vector<std::thread> threads;
    for (int i = left; i > 0; --i) {
      threads.emplace_back([&] {
        for (const auto& [change, expected] : {std::pair(&damaged, EIO), {&change_, 0}}) {
          Arena arena(ArenaDbg::TagMisc);
          int err = 0;
          recAsJsonString(&arena, families_, *change, bytes_, &err);
          EXPECT_EQ(err, expected);
        }
        --left;
      });
    }
    int64_t most = 0;
    while (left > 0) most = std::max(most, documents.load());
    for (std::thread& thread : threads) thread.join();
    ArenaDbg::MemDebugEnabled = false;
    EXPECT_LE(most, atOnce) << size;
  }
}

// Long decimals take time.
TEST_F(ChangeTest, LongDecimals) {
  const string digits(70'000, '\1');
  for (const auto& [length, count] : {std::pair(70'000U, 1), {1000U, 1100}}) {
    const DecimalValue decimal{0, 0, length, reinterpret_cast<const int8_t*>(digits.data())};
    DocValue value;
    value.SetDecimal(&decimal);
    const std::vector<DocValue*> values(static_cast<size_t>(count), &value);
    for (const int some : {count / 2, count}) {
      Document* const doc = NewDocument();
      doc->setArray("v", values.data(), some);
      SetDocument("k", doc, 5);
      int err = 0;
      recAsJsonString(&arena_, families_, change_, bytes_, &err);
      EXPECT_EQ(err, some == count ? E2BIG : 0) << length;
    }
  }
}

TEST_F(ChangeTest, CompressedDocuments) {
  const string large(5 << 20, 'x');
  Document* const doc = NewDocument();
  DocValue* const value = DocValue::Alloc(&arena_);
  value->SetBinary(&arena_, large.data(), large.size());
  doc->set("v", value);
  SetDocument("k", doc, 5);
  const string text = Text();
  EXPECT_GT(text.size(), large.size());
  SetDocument("k", doc, 5, CompressionType::LZ4);
  EXPECT_LT(bytes_.size(), 100'000u);
  EXPECT_TRUE(Text() == text);

  // A few kilobytes say that they hold 1.3 GB.
  const string magic = {'Z', CompressionType::LZ4 << 4 | 1};
  string bomb = bytes_.substr(2, bytes_.find(magic) - 2);
  constexpr uint16_t kChunks = 4600, kLength = 7 * 8192;
  bomb += {'Z', CompressionType::LZ4 << 4 | 7};
  for (const uint16_t number : {kChunks, kLength}) {
    bomb.append(reinterpret_cast<const char*>(&number), sizeof number);
  }
  bomb.append(kChunks * sizeof(uint16_t), '\0');
  SetKey("\x03k", 5);
  change_.set_isjson(true);
  for (int32_t id = 1; id <= 5; ++id) {
    if (id > 1) families_.InsertOrReplace(static_cast<uint32_t>(id), "f" + std::to_string(id));
    AddFamily(id, bomb);
  }
  const size_t before = arena_.blocksMemSz();
  int err = 0;
  EXPECT_FALSE(recAsJsonString(&arena_, families_, change_, bytes_, &err).data());
  EXPECT_EQ(err, E2BIG);
  EXPECT_LT(arena_.blocksMemSz() - before, 1u << 20);
}

TEST_F(ChangeTest, Values) {
  const double inf = std::numeric_limits<double>::infinity();
  const int8_t small[] = {0, static_cast<int8_t>(150)}, negative[] = {-1},
               large[] = {1, 0, 0, 0, 0, 0, 0, 0, 0, 0};
  const DecimalValue decimals[] = {{2, 0, 2, small},
                                   {0, 0, 2, small},
                                   {9, 0, 1, negative},
                                   {3, 0, 1, negative},
                                   {0, 0, 10, large},
                                   {20, 0, 10, large},
                                   {static_cast<uint32_t>(-3), 0, 2, small},
                                   {4, 0, 0, nullptr}};
  const struct {
    std::function<void(DocValue*)> set;
    string text;
  } cases[] = {
      {[](DocValue* v) { v->SetNull(); }, "null"},
      {[](DocValue* v) { v->SetBool(true); }, "true"},
      {[](DocValue* v) { v->SetInt8(-128); }, R"({"$numberByte":-128})"},
      {[](DocValue* v) { v->SetInt16(5); }, R"({"$numberShort":5})"},
      {[](DocValue* v) { v->SetInt32(-5); }, R"({"$numberInt":-5})"},
      {[](DocValue* v) { v->SetInt64(INT64_MIN); }, R"({"$numberLong":-9223372036854775808})"},
      {[](DocValue* v) { v->SetFloat(0.1f); }, R"({"$numberFloat":0.1})"},
      {[](DocValue* v) { v->SetFloat(16777217.f / 3); }, R"({"$numberFloat":5.5924055e+06})"},
      {[](DocValue* v) { v->SetFloat(NAN); }, R"({"$numberFloat":"NaN"})"},
      {[](DocValue* v) { v->SetDouble(1.5); }, "1.5"},
      {[](DocValue* v) { v->SetDouble(1e300); }, "1e+300"},
      {[](DocValue* v) { v->SetDouble(123456789012345); }, "123456789012345"},
      {[](DocValue* v) { v->SetDouble(1e15); }, "1e+15"},
      {[](DocValue* v) { v->SetDouble(1e-4); }, "0.0001"},
      {[](DocValue* v) { v->SetDouble(-1.25e-5); }, "-1.25e-05"},
      {[](DocValue* v) { v->SetDouble(0.1 + 0.2); }, "0.30000000000000004"},
      {[&](DocValue* v) { v->SetDouble(-inf); }, R"("-Infinity")"},
      {[&](DocValue* v) { v->SetDecimal(&decimals[0]); }, R"({"$decimal":1.50})"},
      {[&](DocValue* v) { v->SetDecimal(&decimals[1]); }, R"({"$decimal":150})"},
      {[&](DocValue* v) { v->SetDecimal(&decimals[2]); }, R"({"$decimal":-1E-9})"},
      {[&](DocValue* v) { v->SetDecimal(&decimals[3]); }, R"({"$decimal":-0.001})"},
      {[&](DocValue* v) { v->SetDecimal(&decimals[4]); }, R"({"$decimal":4722366482869645213696})"},
      {[&](DocValue* v) { v->SetDecimal(&decimals[5]); },
       R"({"$decimal":47.22366482869645213696})"},
      {[&](DocValue* v) { v->SetDecimal(&decimals[6]); }, R"({"$decimal":1.50E+5})"},
      {[&](DocValue* v) { v->SetDecimal(&decimals[7]); }, R"({"$decimal":0.0000})"},
      {[](DocValue* v) { v->SetDate(-1); }, R"({"$dateDay":"1969-12-31"})"},
      {[](DocValue* v) { v->SetDate(11016); }, R"({"$dateDay":"2000-02-29"})"},
      {[](DocValue* v) { v->SetDate(-719529); }, R"({"$dateDay":"-1-12-31"})"},
      {[](DocValue* v) { v->SetDate(INT64_MAX); }, R"({"$dateDay":"25252734927768524-07-27"})"},
      {[](DocValue* v) { v->SetTime(-1); }, R"({"$time":"23:59:59.999"})"},
      {[](DocValue* v) { v->SetTimestamp(-1); }, R"({"$date":"1969-12-31T23:59:59.999Z"})"},
      {[](DocValue* v) { v->SetInterval(90061999); }, R"({"$interval":"P0Y0M1DT1H1M1S"})"},
      {[](DocValue* v) { v->SetInterval(-90061999); }, R"({"$interval":"P0Y0M-1DT-1H-1M-1S"})"},
      {[&](DocValue* v) { v->SetBinary(&arena_, "ab", 2); }, R"({"$binary":"YWI="})"},
  };
  // Some locales write numbers with commas.
  const char* const locale = setlocale(LC_ALL, "de_DE.UTF-8");
  for (const auto& c : cases) {
    DocValue* const value = DocValue::Alloc(&arena_);
    c.set(value);
    EXPECT_EQ(TextOfValue(value), c.text);
  }
  if (locale) setlocale(LC_ALL, "C");
}

class RowBytes {
 public:
  RowBytes() {
    encoder_.Init([](void* out, const uint8_t* bytes,
                     size_t n) { static_cast<string*>(out)->append(bytes, bytes + n); },
                  &bytes, 0, false, false, false, nullptr);
  }
  // Each with one cell.
  RowBytes& Put(const string& column, const string& value, int64_t time = kRowColDefaultVersion) {
    encoder_.PutColumn(column.data(), column.size());
    encoder_.PutValue(time, true);
    encoder_.PutBinary(value.data(), value.size());
    return *this;
  }
  RowBytes& Delete(const string& column, int64_t time, bool exact = false) {
    encoder_.PutColumn(column.data(), column.size());
    encoder_.PutValue(time, true);
    exact ? encoder_.PutDeleteExact() : encoder_.PutDelete();
    return *this;
  }
  RowBytes& DeleteAll(int64_t time) {
    encoder_.BuildRowDelete(time);
    return *this;
  }

  string bytes;

 private:
  RowColEncoder encoder_;
};

TEST_F(ChangeTest, Cells) {
  SetKey("k", 9);
  AddFamily(1,
            RowBytes().Put("q", "ab").Put("r\n", "", 4).Delete("s", 5).Delete("t", 6, true).bytes);
  AddFamily(2, RowBytes().DeleteAll(7).bytes);
  EXPECT_EQ(Text(),
            R"({"_id":{"$binary":"aw=="},"$opType":"$RECORD_UPDATE","$opTime":9,"$mutations":[)"
            R"({"$fieldPath":"cf.q","$fieldOp":"$PUT","$fieldVersion":9,"$fieldValue":)"
            R"({"$binary":"YWI="}},)"
            R"({"$fieldPath":"cf.r\n","$fieldOp":"$PUT","$fieldVersion":4,"$fieldValue":)"
            R"({"$binary":""}},)"
            R"({"$fieldPath":"cf.s","$fieldOp":"$DELETE","$fieldVersion":5},)"
            R"({"$fieldPath":"cf.t","$fieldOp":"$DELETE_EXACT","$fieldVersion":6},)"
            R"({"$fieldPath":"d\"","$fieldOp":"$DELETE","$fieldVersion":7}]})");
  AddFamily(3, RowBytes().Put("q", "").bytes);
  EXPECT_EQ(Text(), "null");  // its family isn't known; it may be new
}

// Wherever a row is cut off, nothing after its end is read. The address sanitizer checks that more
// strictly.
TEST_F(ChangeTest, RowsCutAnywhere) {
  Document* const doc = NewDocument();
  doc->set("a.b", "text");
  doc->set("c", int64_t{1});
  for (const bool isJson : {true, false}) {
    if (isJson) {
      SetDocument("key", doc, 5);
    } else {
      SetKey("key", 5);
      AddFamily(1, RowBytes().Put("q", "value").Put("r", "").bytes);
    }
    const string all = bytes_;
    for (size_t length = 0; length < all.size(); ++length) {
      const std::vector<char> cut(all.begin(), all.begin() + static_cast<ptrdiff_t>(length));
      const StringRef row(cut.data(), length);
      EXPECT_FALSE(recAsJsonString(&arena_, isJson ? families_ : names_, change_, row).data());
      // The same with lengths that match.
      RawChangeData shorter = change_;
      FamilyValueIndex* const family = shorter.mutable_crow()->mutable_families(0);
      const size_t missing = all.size() - length;
      if (missing > family->length()) continue;
      family->set_length(static_cast<uint32_t>(family->length() - missing));
      recAsJsonString(&arena_, isJson ? families_ : names_, shorter, row);
    }
  }
}

TEST_F(ChangeTest, TellAllAboutDocuments) {
  test::RandomDocuments random(&arena_, true);
  test::ChangeReader reader;
  std::map<string, Document*> table;
  for (int64_t time = 1000; time < 6000; ++time) {
    const string key = random.Name();
    if (random.Odds(20)) {
      SetKey(static_cast<char>(FIELD_TYPE_UTF8) + key, time);
      change_.set_isjson(true);
      change_.mutable_crow()->set_isdelete(true);
      change_.mutable_crow()->set_rowdelentrytimestamp(time);
      table.erase(key);
      ASSERT_TRUE(reader.Take(Text()));
      continue;
    }
    Document* const doc = random.Change(reader.documents[key]);
    if (!doc) continue;
    SetDocument(key, doc, time);
    const string text = Text();
    ASSERT_TRUE(reader.Take(text)) << text;

    // The row as the table stores it.
    std::vector<PerCFRowCol> share = {
        {1, {bytes_.data() + 1 + key.size(), bytes_.size() - 1 - key.size()}}};
    JsonRecord written(StringRef(), &arena_);
    ASSERT_EQ(JsonCoDec::decode(&arena_, families_, share, &written, static_cast<uint64_t>(time)),
              0);
    Document* const change = written.getDocument()->CopyToArena(&arena_);
    Document*& row = table[key];
    JsonReduceOptions keep, final;
    keep.keepDeletes = true;
    final.isFinalReduce = true;
    JsonRCRV2 reducer(keep);
    Document* merged = nullptr;
    std::vector<Document*> versions = {change};
    if (row) versions.push_back(row);
    ASSERT_EQ(reducer.Reduce(&arena_, versions, nullptr, &merged), 0);
    row = merged;

    Document* expected = nullptr;
    Document* const current = row;
    if (row) {
      ASSERT_EQ(JsonRCRV2(final).Reduce(&arena_, {&current, 1}, nullptr, &expected), 0);
    }
    Document* const seen = reader.documents[key];
    if (!expected) expected = NewDocument();
    ASSERT_TRUE(test::DropEmptyMapsAndCompare(expected, seen))
        << time << ": " << text << "\n"
        << expected->ToString(false) << seen->ToString(false);
  }
}

}  // namespace
}  // namespace vexa::fs
