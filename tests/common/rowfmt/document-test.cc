// Building, changing and reading documents by field paths.
#include "fs/common/rowfmt/document.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <functional>
#include <limits>
#include <random>

#include "fs/common/arena.h"
#include "fs/common/decimal.h"
#include "fs/common/rowfmt/fieldpath.h"

namespace vexa::fs {
namespace {

// Which times are set: c(reate), u(pdate), d(elete).
std::string TimesOf(const TimeDescriptor& times) {
  std::string s;
  for (int i = 0; i < TimeStampTypeMax; ++i) {
    // The letters are picked by the number of the time's type, so "cud" must keep the order
    // create, update, delete. Only placeholders count, that is times without a value of their own
    // yet.
    if (times.Times()[i].IsPlaceholder()) s += "cud"[i];
  }
  return s;
}

// A tree such as cu{a:cu=1, b:cu[0:cu=2]}.
std::string TreeOf(const Document& doc) {
  std::string s = TimesOf(doc.Times()) + (doc.IsArray() ? "[" : "{");
  const char* separator = "";
  for (const DocKeyValue* const e : doc) {
    s += separator;
    separator = ", ";
    // deleteField empties a slot without moving the later ones, so walking over the children can
    // meet null.
    if (!e) {
      s += "-";
      continue;
    }
    // An array element has no name; its position is kept in the time part of its index.
    s += e->IsArrayElement() ? std::to_string(e->GetArrayIndexDescriptor()->index_.time_)
                             : std::string(e->Key().view());
    s += ":" + TimesOf(e->Times());
    if (e->GetDocument()) {
      s += TreeOf(*e->GetDocument());
    } else {
      s += e->GetType() == FIELD_TYPE_NULL ? "=null"
                                           : "=" + std::to_string(e->GetValue()->INT64Value());
    }
  }
  return s + (doc.IsArray() ? "]" : "}");
}

DocValue* Int(Arena* arena, int64_t n) {
  DocValue* const v = DocValue::Alloc(arena);
  v->SetInt64(n);
  return v;
}

// Fixes the overload of set to int64_t, so that the tests can pass plain literals.
void Set(Document& d, const char* path, int64_t n) { d.set(path, n); }

// Fills the array with 10, 11, 12 and so on, so a value tells its position: list[2] is 12. The
// vector ends with this call, while the values stay in the document's arena.
void SetArray(Document& d, const char* path, int count) {
  std::vector<DocValue*> values;
  for (int i = 0; i < count; ++i) values.push_back(Int(d.GetArena(), 10 + i));
  d.setArray(path, values.data(), count);
}

TEST(DocumentTest, Changes) {
  const struct {
    const char* what;
    std::function<void(Document&)> change;
    // A nested map shows two groups of times: in a:cucu{...} the first cu belongs to the element
    // and the second to the map. A d on the root means that the row is replaced; set and setArray
    // give it, while AddElement, appendArray and setDelete don't. A path is followed segment by
    // segment, so "a..b" has already made a map of a when its error is found, whereas ".a" and "]"
    // fail at once and change nothing.
    const char* tree;
  } cases[] = {
      {"set makes the maps on the way", [](Document& d) { Set(d, "a.b.c", 1); },
       "cud{a:cucu{b:cucu{c:cu=1}}}"},
      {"set replaces", [](Document& d) { Set(d, "a", 1), Set(d, "a", 2); }, "cud{a:cu=2}"},
      {"AddElement doesn't",
       [](Document& d) {
         d.AddElement("a", Int(d.GetArena(), 1)), d.AddElement("a", Int(d.GetArena(), 2));
       },
       "cu{a:cud=1, a:cud=2}"},
      {"an element by its position", [](Document& d) { Set(d, "a[3]", 1); }, "cud{a:cucu[3:cu=1]}"},
      {"an array as a whole", [](Document& d) { SetArray(d, "a", 2); },
       "cud{a:cu[0:cu=10, 1:cu=11]}"},
      {"its elements keep their indexes",
       [](Document& d) { SetArray(d, "a", 2), Set(d, "a[0]", 1), Set(d, "a[1]", 2); },
       "cud{a:cu[0:cu=1, 1:cu=2]}"},
      {"appending keeps what the row held",
       [](Document& d) {
         DocValue* v = Int(d.GetArena(), 1);
         d.appendArray("a", &v, 1);
       },
       "cu{a:cu[0:cu=1]}"},
      {"a map in the place of a number", [](Document& d) { Set(d, "a", 1), Set(d, "a.b", 2); },
       "cud{a:cucu{b:cu=2}}"},
      {"a map in the place of an array", [](Document& d) { SetArray(d, "a", 2), Set(d, "a.b", 2); },
       "cud{a:cucu{b:cu=2}}"},
      {"a delete marker", [](Document& d) { d.setDelete("a.b"); }, "u{a:u{b:ud=null}}"},
      {"a delete marker isn't a null that was written",
       [](Document& d) { Set(d, "a", 1), d.setDelete("a"); }, "cud{a:ud=null}"},
      {"nothing stands below a number", [](Document& d) { Set(d, "a", 1), d.setDelete("a.b"); },
       "cud{a:cu=1}"},
      {"nor a name in an array",
       [](Document& d) { SetArray(d, "a", 1), d.setDelete("a.b"), d.deleteField("a.b"); },
       "cud{a:cu[0:cu=10]}"},
      {"deleted fields leave their slots",
       [](Document& d) { Set(d, "a.b", 1), Set(d, "a.c", 2), d.deleteField("a.b"); },
       "cud{a:cucu{-, c:cu=2}}"},
      {"deleting what isn't there",
       [](Document& d) { Set(d, "a", 1), d.deleteField("b"), d.deleteField("a.b"); },
       "cud{a:cu=1}"},
      {"malformed paths", [](Document& d) { Set(d, ".a", 1), Set(d, "a..b", 1), d.setDelete("]"); },
       "cud{a:cucu{}}"},
  };
  // Each case starts from an empty document in its own arena.
  for (const auto& c : cases) {
    Arena arena(ArenaDbg::TagMisc);
    Document* const doc = Document::Alloc(&arena, true, false);
    c.change(*doc);
    EXPECT_EQ(TreeOf(*doc), c.tree) << c.what;
  }
}

class ReadingTest : public testing::Test {
 protected:
  ReadingTest() {
    doc_->set("address.city", "Ulm");
    doc_->set("address.zip", int64_t{89073});
    doc_->set("old", true);
    doc_->set("size", int8_t{4});
    // With a length the value is stored as bytes instead of text, which the getters tell apart.
    doc_->set("raw", "\1\2", 2);
    SetArray(*doc_, "list", 3);
    Set(*doc_, "sparse[3]", 7);
  }

  // Gives -1 if the field is missing or isn't an int64.
  int64_t Long(const char* path) {
    int64_t n = -1;
    return doc_->getLong(path, &n) ? -1 : n;
  }

  // Must stay above doc_: members are initialized in this order, and doc_ is allocated from the
  // arena.
  Arena arena_{ArenaDbg::TagMisc};
  Document* doc_ = Document::Alloc(&arena_, true, false);
};

TEST_F(ReadingTest, TypedGetters) {
  EXPECT_EQ(doc_->getString("address.city")->Ref().view(), "Ulm");
  EXPECT_EQ(Long("address.zip"), 89073);
  EXPECT_EQ(Long("list[2]"), 12);
  // Found by its index 3, although it is the array's only child; sparse[0] below is missing for
  // the same reason.
  EXPECT_EQ(Long("sparse[3]"), 7);
  int8_t size = 0;
  EXPECT_EQ(doc_->getInt8("size", &size), 0);
  EXPECT_EQ(size, 4);
  bool old = false;
  EXPECT_EQ(doc_->getBoolean("old", &old), 0);
  EXPECT_TRUE(old);
  int count = 0;
  EXPECT_EQ(doc_->getArraySize("list", &count), 0);
  EXPECT_EQ(count, 3);
  EXPECT_EQ(doc_->getBytes("raw")->len, 2u);

  // Values aren't converted, and missing ones aren't made up.
  for (const char* const path : {"size", "old", "nothing", "address", "address.zip.x", "list[3]",
                                 "list.x", "sparse[0]", "a..b", ""}) {
    // size and old have other types, address is a map, address.zip.x goes below a number, list[3]
    // is past the end, and the last two paths are malformed or empty. The output may be null here,
    // as nothing is written on an error.
    EXPECT_EQ(doc_->getLong(path, nullptr), EINVAL) << path;
  }
  EXPECT_EQ(doc_->getString("raw"), nullptr);
  EXPECT_EQ(doc_->getBytes("address.city"), nullptr);
}

TEST_F(ReadingTest, WholeArray) {
  // Empty brackets mean the array as a whole. They don't fit a map, and nothing may follow them.
  EXPECT_EQ(doc_->getValue("list[]"), doc_->getValue("list"));
  EXPECT_EQ(doc_->getValue("address[]"), nullptr);
  EXPECT_EQ(doc_->getValue("list[].x"), nullptr);
}

TEST_F(ReadingTest, SortedOrNot) {
  // Taken before sorting: a field keeps the number from its insertion, and can be found by it
  // afterwards.
  const uint32_t order = doc_->GetKeyValueAtPath("old")->getOrderOfField();
  doc_->SortRecursive();
  EXPECT_EQ(Long("address.zip"), 89073);
  EXPECT_EQ(doc_->GetKeyValueAtOrderIndex(order)->Key().view(), "old");
  // An empty slot must not hide other fields, or set would add them a second time.
  EXPECT_EQ(doc_->deleteField("old"), 0);
  // Counts the slot that old left empty. If set missed an existing field behind that slot, it
  // would append another one and the count would grow.
  const uint32_t before = doc_->NumChild();
  for (const char* const path : {"address", "list", "raw", "size", "sparse"}) {
    EXPECT_NE(doc_->getValue(path), nullptr) << path;
    Set(*doc_, path, 1);
  }
  EXPECT_EQ(doc_->NumChild(), before);
  EXPECT_EQ(doc_->NumNonNullChild(), before - 1);
}

TEST_F(ReadingTest, CopyOutlivesTheSource) {
  Arena target(ArenaDbg::TagMisc);
  std::string name = "name", text = "text";
  doc_->set(name, text);
  Document* const copy = doc_->CopyToArena(&target);
  EXPECT_TRUE(copy->StronglyEquals(doc_));
  const std::string shown = doc_->ToString(true);
  // The new texts are as long as the old ones and so overwrite the same memory. A copy that still
  // pointed to the caller's strings would show xxxx.
  name.assign("xxxx"), text.assign("xxxx");
  // From here on doc_ must not be used, since its memory is gone.
  arena_.FreeMem();
  EXPECT_EQ(copy->ToString(true), shown);
  EXPECT_EQ(copy->getString("name")->Ref().view(), "text");
}

TEST_F(ReadingTest, EqualityIgnoresSlotsAndTimes) {
  Document* const other = Document::Alloc(&arena_, true, false);
  Document* const third = Document::Alloc(&arena_, true, false);
  // The children end up as an empty slot, b, a, while third has a, b.
  Set(*other, "gone", 0), Set(*other, "b", 2), Set(*other, "a", 1);
  other->deleteField("gone");
  DocValue* const one = DocValue::Alloc(&arena_);
  one->SetInt32(1);
  third->AddElement("a", one), Set(*third, "b", 2);
  // The slot is ignored but the order counts, so the two become equal only after sorting. They
  // still aren't strongly equal, as a is an int64 in one and an int32 in the other.
  EXPECT_FALSE(other->Equals(third));
  other->SortChildren();
  EXPECT_TRUE(other->Equals(third));
  EXPECT_FALSE(other->StronglyEquals(third));
}

TEST_F(ReadingTest, TextIsCut) {
  const std::string name(5000, 'n');
  // The name alone is longer than the limit, so the cut falls inside a field, and the result has
  // exactly the 1000 characters allowed.
  doc_->set(name, "x");
  EXPECT_EQ(doc_->ToString(false, 1000).size(), 1000u);
}

TEST(FieldPathTest, Segments) {
  const struct {
    const char* path;
    const char* segments;  // each followed by nothing, '.' or '['
  } cases[] = {
      {"a", "a"},
      {"", ""},
      {"a.b[2].c", "a. b[ 2. c"},
      {"a[0][1]", "a[ 0[ 1"},
      {"a[]", "a[ "},
      {".a", "error"},
      {"a.", "a. error"},
      {"a..b", "a. error"},
      {"[0]", "error"},
      {"a.[0]", "a. error"},
      {"a[x]", "a[ error"},
      {"a[0", "a[ error"},
      {"a]", "error"},
      {"a[0]b", "a[ error"},
  };
  for (const auto& c : cases) {
    JsonFieldNameParser parser{StringRef(c.path)};
    std::string segments;
    StringRef segment;
    JsonFieldNameParserFieldType type;
    // The type tells what follows a segment and ends the loop at the last one: a.b[2].c gives "a."
    // "b[" "2." "c". Errors are found only when the parser gets there, so "a..b" still yields "a."
    // first.
    do {
      if (parser.GetNextField(&segment, &type)) {
        segments += "error";
        break;
      }
      segments += segment.view();
      if (type != JsonFieldTypeScalar) segments += type == JsonFieldTypeDoc ? ". " : "[ ";
    } while (type != JsonFieldTypeScalar);
    EXPECT_EQ(segments, c.segments) << c.path;
  }
  EXPECT_EQ(ArrayIndexOf("4294967295"), UINT32_MAX);
  // The number wraps at 32 bits: 4294967298 is 2^32 + 2.
  EXPECT_EQ(ArrayIndexOf("4294967298"), 2u);
  EXPECT_EQ(ArrayIndexOf("-1"), 0u);
}

TEST(FieldPathTest, OrderAndInclusion) {
  // Paths are compared by segments, not as plain text. What is below a comes before ab, names come
  // before indexes, indexes go by number (2 before 10), and [] comes after them.
  const char* const sorted[] = {"a",       "a.b", "a.b.c", "a[2]", "a[10].x",
                                "a[10].y", "a[]", "ab",    "b"};
  for (size_t i = 0; i < std::size(sorted); ++i) {
    for (size_t j = 0; j < std::size(sorted); ++j) {
      int order = 99;
      // Each pair is compared in both directions and each path with itself, so the order must be
      // consistent. Only the sign of the result matters.
      EXPECT_EQ(JsonFieldNameComparator::Compare(sorted[i], sorted[j], &order), 0u);
      EXPECT_EQ(order < 0, i < j) << sorted[i] << " " << sorted[j];
      EXPECT_EQ(order == 0, i == j) << sorted[i] << " " << sorted[j];
    }
  }
  // A path is inside another if it is the same or continues it after a whole segment: a.bc isn't
  // inside a.b, although the text begins alike. Inside, the order is 0; otherwise it tells which
  // path comes first.
  const struct {
    const char *path, *outer;
    bool inside;
    int order;
  } cases[] = {
      {"a.b.c", "a", true, 0}, {"a.b", "a.b", true, 0},   {"a[1].x", "a[1]", true, 0},
      {"a", "a.b", false, -1}, {"a.b", "a.c", false, -1}, {"a.bc", "a.b", false, 1},
  };
  for (const auto& c : cases) {
    // Starts as the opposite of what is expected, so a call that doesn't write its result fails.
    bool inside = !c.inside;
    int order = 0;
    EXPECT_EQ(JsonFieldNameComparator::CanIncludeField(c.path, c.outer, &inside, &order), 0u);
    EXPECT_EQ(inside, c.inside) << c.path << " " << c.outer;
    EXPECT_EQ(order, c.order) << c.path << " " << c.outer;
  }
  int order = 99;
  EXPECT_EQ(JsonFieldNameComparator::Compare("a..b", "a.b", &order), unsigned{EINVAL});
  // A malformed path leaves the output untouched.
  EXPECT_EQ(order, 99);
}

class ValueTest : public testing::Test {
 protected:
  // The setter and its arguments are deduced separately and there may be no arguments, so this
  // also serves SetNull.
  template <typename Setter, typename... T>
  DocValue* Make(Setter setter, T... v) {
    DocValue* const value = DocValue::Alloc(&arena_);
    (value->*setter)(v...);
    return value;
  }
  DocValue* Text(const char* s) {
    DocValue* const value = DocValue::Alloc(&arena_);
    value->SetUtf8(&arena_, s);
    return value;
  }
  // The value points to the caller's bytes without copying them, so they must outlive it. They are
  // a signed number with the high byte first: fb is -5 and ff 00 is -256.
  DocValue* Number(std::string_view bytes, uint32_t scale) {
    const int8_t* const data = reinterpret_cast<const int8_t*>(bytes.data());
    return Make(&DocValue::SetDecimal, arena_.New<DecimalValue>(DecimalValue{
                                           scale, 0, static_cast<uint32_t>(bytes.size()), data}));
  }

  Arena arena_{ArenaDbg::TagMisc};
};

TEST_F(ValueTest, Order) {
  using namespace std::string_view_literals;
  // From 2^53 on, a double can't hold each integer. Two int64 are compared exactly, so big and big
  // + 1 differ; against a double, big + 1 is rounded to 2^53 and counts as equal.
  const int64_t big = int64_t{1} << 53;
  // Decimals compare by value for equal scales, so a leading zero byte changes nothing, and the
  // nine-byte cases lie beyond 64 bits. With different scales 1.0 and 1 aren't equal, but zero is,
  // even without any bytes. Literals with zero bytes need sv, or they would end at the first one.
  const struct {
    DocValue *a, *b;
    int order;
  } cases[] = {
      {Make(&DocValue::SetInt8, int8_t{-1}), Make(&DocValue::SetInt64, int64_t{-1}), 0},
      {Make(&DocValue::SetInt64, big), Make(&DocValue::SetInt64, big + 1), -1},
      {Make(&DocValue::SetInt64, big + 1), Make(&DocValue::SetDouble, double(big)), 0},
      {Make(&DocValue::SetFloat, 0.5f), Make(&DocValue::SetInt16, int16_t{1}), -1},
      {Make(&DocValue::SetDouble, std::nan("")), Make(&DocValue::SetDouble, std::nan("")), 0},
      {Make(&DocValue::SetBool, false), Make(&DocValue::SetBool, true), -1},
      {Make(&DocValue::SetDate, int64_t{-1}), Make(&DocValue::SetDate, int64_t{1}), -1},
      {Text("ab"), Text("abc"), -1},
      {Text("abc"), Text("b"), -1},
      {Text(""), Text(""), 0},
      {Number("\xfb", 0), Number("\x03", 0), -1},
      {Number("\xfb", 0), Number("\xfd", 0), -1},
      {Number("\x00\x05"sv, 1), Number("\x05", 1), 0},
      {Number("\x01\0\0\0\0\0\0\0\0"sv, 0), Number("\x02\0\0\0\0\0\0\0\0"sv, 0), -1},
      {Number("\x05", 0), Number("\x01\0\0\0\0\0\0\0\0"sv, 0), -1},
      {Number("\xfe\0\0\0\0\0\0\0\0"sv, 0), Number("\xff\0\0\0\0\0\0\0\0"sv, 0), -1},
      {Number("\x0a", 1), Number("\x01", 0), -1},  // 1.0 isn't 1
      {Number("", 1), Number("\0"sv, 0), 0},
  };
  for (const auto& c : cases) {
    // The position in the table names a failed case.
    const std::string what = std::to_string(&c - cases);
    ASSERT_TRUE(c.a->IsComparableTo(c.b)) << what;
    EXPECT_EQ(c.a->CompareTo(c.b) < 0, c.order < 0) << what;
    // Swapping the two sides must turn the order around.
    EXPECT_EQ(c.b->CompareTo(c.a) > 0, c.order < 0) << what;
    EXPECT_EQ(c.a->Equals(c.b), c.order == 0) << what;
    // Strong equality also wants the same type: the int8 -1 and the int64 -1 are equal, but not
    // strongly.
    EXPECT_EQ(c.a->StronglyEquals(c.b), c.order == 0 && c.a->GetType() == c.b->GetType()) << what;
  }
}

TEST_F(ValueTest, TypesThatAreNeverEqual) {
  DocValue* const date = Make(&DocValue::SetDate, int64_t{5});
  DocValue* const timestamp = Make(&DocValue::SetTimestamp, int64_t{5});
  DocValue* const number = Make(&DocValue::SetInt64, int64_t{5});
  DocValue* const decimal = Number("\x05", 0);
  DocValue* const binary = DocValue::Alloc(&arena_);
  binary->SetBinary(&arena_, "5", 1);
  const DocValue* const all[] = {date,
                                 timestamp,
                                 number,
                                 decimal,
                                 binary,
                                 Text("5"),
                                 Make(&DocValue::SetNull),
                                 DocValue::Alloc(&arena_)};
  // Most of these hold a 5 in some form, yet each value equals only itself: no two of these types
  // can be compared, not even a date with a timestamp.
  for (const DocValue* const a : all) {
    for (const DocValue* const b : all) {
      EXPECT_EQ(a->Equals(b), a == b) << a->GetType() << " " << b->GetType();
      EXPECT_TRUE(a == b || !a->IsComparableTo(b)) << a->GetType() << " " << b->GetType();
    }
  }
}

TEST_F(ValueTest, DecimalText) {
  using namespace std::string_view_literals;
  const std::pair<std::string_view, const char*> cases[] = {
      {"\xff\0"sv, "-0x100"}, {"\x80", "-0x80"}, {"\x0f", "0xf"},
      {"\0\0"sv, "0x0"},      {"", "0x0"},       {"\x01\0\0\0\0\0\0\0\0"sv, "0x10000000000000000"},
      {"\xff", "-0x1"},
  };
  for (const auto& [bytes, text] : cases) {
    // This text is hexadecimal with a sign in front of the magnitude, so the single byte 80 gives
    // -0x80. The scale 1 doesn't show in it.
    EXPECT_STREQ(Decimal(Number(bytes, 1)->value.v_decimal).AsCStr(), text);
  }
}

// The digits convert back to the same bytes.
TEST_F(ValueTest, LongDecimals) {
  std::mt19937 random(13);
  // The sizes lie around 256 bytes and well beyond; the fixed seed makes each run the same.
  for (const size_t size : {1, 255, 256, 257, 512, 3000}) {
    std::string bytes(size, '\xff');
    if (random() % 2) std::generate(bytes.begin(), bytes.end(), random);
    // Keeps the number positive, as the top bit is the sign, and keeps the first byte from being
    // zero.
    bytes[0] = 0x7f;
    std::string back(size, '\0');
    for (const char digit : Decimal(Number(bytes, 0)->value.v_decimal).ToString()) {
      int carry = digit - '0';
      // Multiplies the bytes in back by 10 and adds the digit, from the lowest byte up, with the
      // carry going to the next one. For the single byte 7f the digits of 127 give 1, then 12,
      // then 127.
      for (size_t i = size; i-- > 0; carry >>= 8) {
        carry += 10 * static_cast<uint8_t>(back[i]);
        back[i] = static_cast<char>(carry);
      }
    }
    EXPECT_TRUE(back == bytes) << size;
  }
}

}  // namespace
}  // namespace vexa::fs
