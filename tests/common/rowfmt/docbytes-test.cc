// The byte form of documents: exact bytes, writing and reading, damaged input, compression, and
// splitting by column families.
#include <gtest/gtest.h>

#include <cerrno>
#include <functional>
#include <memory>
#include <random>

#include "fs/common/arena.h"
#include "fs/common/compressor.h"
#include "fs/common/rowfmt/chunks.h"
#include "fs/common/rowfmt/compresseddoc.h"
#include "fs/common/rowfmt/docfamilies.h"
#include "fs/common/rowfmt/docparser.h"
#include "fs/common/rowfmt/docwriter.h"

namespace vexa::fs {
namespace {

// Makes "00 15" of the bytes 0 and 21. The cast to uint8_t keeps bytes from 80h up from being
// sign-extended to eight digits, and the buffer holds two digits, the space and the terminator.
std::string Hex(std::string_view bytes) {
  std::string s;
  char digits[4];
  for (const char c : bytes) {
    snprintf(digits, sizeof digits, "%02X ", static_cast<uint8_t>(c));
    s += digits;
  }
  return s.substr(0, s.empty() ? 0 : s.size() - 1);
}

// Writing takes two steps: the document computes its size, then fills a buffer of exactly that
// size. Size 0 means that it can't be written and is reported as EINVAL. Errors come back as a
// text such as "error 22", so that a test can compare them like bytes.
std::string Serialized(Document* doc, bool storeFullTs = false) {
  std::string bytes(doc->GetRowColSerializedSize(storeFullTs), '\0');
  ByteWriter w(bytes.data(), bytes.size());
  const uint32_t err = bytes.empty() ? EINVAL : doc->RowColSerialize(&w, storeFullTs);
  return err ? "error " + std::to_string(err) : bytes;
}

class DocBytesTest : public testing::Test {
 protected:
  // The parser reports damaged documents on standard output.
  void SetUp() override { testing::internal::CaptureStdout(); }
  // The capture has to end after each test, passed or failed, because gtest allows only one at a
  // time and the next SetUp starts another. What was captured is printed only if the test failed.
  void TearDown() override {
    const std::string said = testing::internal::GetCapturedStdout();
    if (HasFailure()) fputs(said.c_str(), stdout);
  }

  Document* NewRoot() { return Document::Alloc(&arena_, true, false); }
  // Decodes without a row time and without callbacks. With fullDecode false the body stays as
  // bytes until it is needed.
  Document* Parse(std::string_view bytes, bool fullDecode = true) {
    Document* doc;
    const uint32_t err = DecodeJsonDocFromBuffer(&arena_, bytes.data(), bytes.size(), fullDecode,
                                                 nullptr, nullptr, 0, &doc);
    EXPECT_EQ(err, 0u);
    return doc;
  }

  Arena arena_{ArenaDbg::TagMisc};
};

TEST_F(DocBytesTest, ExactBytes) {
  // The digits and the DecimalValue are static because the value gets only a pointer, and the
  // document is written after this lambda has returned. Its value takes 22 bytes (16h): 7 bytes
  // with the length, precision and scale, then the 15 bytes of digits.
  const auto decimal = [](Document& d) {
    static const int8_t fifteen[15] = {1};
    static const DecimalValue v{2, 3, 15, fifteen};
    DocValue* const value = DocValue::Alloc(d.GetArena());
    value->SetDecimal(&v);
    d.set("k", value);
  };
  const auto date = [](int64_t days) {
    return [days](Document& d) {
      DocValue* const value = DocValue::Alloc(d.GetArena());
      value->SetDate(days);
      d.set("k", value);
    };
  };
  // How to read the bytes, with {k: "hello"}: 00 15 starts the document, where 15h is the set of
  // its times (1 create, 4 update, 10h delete). 03 is the type, and 51 holds the value's size 5
  // and the key's length 1. 05 is the element's times and 00 its place in the order of setting;
  // then come the key, the value and 00 as the end.
  const struct {
    std::function<void(Document&)> build;
    // A size up to 11 fits in its half of the byte; C there means that a length byte follows,
    // hence 0B for "elevenbytes" but 0C 0C for "twelve_bytes". A boolean has its value in that
    // half (81 or 01), and int8 and int16 leave it 0. Dates drop high zero bytes: 255 takes one
    // byte, 256 two, -1 all eight. Fields are written sorted by key, so a (order 1) comes before b
    // (order 0), although b was set first.
    const char* bytes;
  } cases[] = {
      {[](Document&) {}, "00 00 00"},
      {[](Document& d) { d.set("k", "hello"); }, "00 15 03 51 05 00 6B 68 65 6C 6C 6F 00"},
      {[](Document& d) { d.set("k", true); }, "00 15 02 81 05 00 6B 00"},
      {[](Document& d) { d.set("k", false); }, "00 15 02 01 05 00 6B 00"},
      {[](Document& d) { d.set("elevenbytes", ""); },
       "00 15 03 0B 05 00 65 6C 65 76 65 6E 62 79 74 65 73 00"},
      {[](Document& d) { d.set("twelve_bytes", ""); },
       "00 15 03 0C 0C 05 00 74 77 65 6C 76 65 5F 62 79 74 65 73 00"},
      {date(255), "00 15 0B 11 05 00 6B FF 00"},
      {date(256), "00 15 0B 21 05 00 6B 00 01 00"},
      {date(-1), "00 15 0B 81 05 00 6B FF FF FF FF FF FF FF FF 00"},
      {decimal,
       "00 15 0A C1 16 05 00 6B F5 0F 00 00 00 03 02 01 00 00 00 00 00 00 00 00 00 00 00 00 "
       "00 00 00"},
      {[](Document& d) { d.setDelete("k"); }, "08 04 01 01 14 00 6B 00"},
      {[](Document& d) { d.set("b", int16_t{2}), d.set("a.c", int8_t{1}); },
       "00 15 10 71 05 01 61 04 01 05 00 63 01 00 05 01 05 00 62 02 00 00"},
      {[](Document& d) { d.set("a[258]", int8_t{1}); },
       "00 15 11 A1 05 00 61 04 01 05 00 02 01 00 00 01 00 00"},
  };
  for (const auto& c : cases) {
    Document* const doc = NewRoot();
    c.build(*doc);
    const std::string bytes = Serialized(doc);
    EXPECT_EQ(Hex(bytes), c.bytes);
    // The bytes must also read back to the same document, so a matching error in writer and reader
    // is caught by the line above and a one-sided one here.
    EXPECT_TRUE(Parse(bytes)->StronglyEquals(doc)) << c.bytes;
  }
}

TEST_F(DocBytesTest, Times) {
  const TimeAndUniq base{0x102030405, 7};
  // With the default uniq only the time differs from the base, so a case can change one of them
  // alone.
  const auto later = [&](int64_t ms, uint32_t uniq = 7) {
    return TimeAndUniq{base.time_ + ms, uniq};
  };
  // A time is written relative to the base. The base itself takes one byte, a near time its
  // distance: 300 is 2C 01, low byte first. Earlier times store the distance without a sign, so -5
  // is 05 and -70000 is 70 11 01 00; the byte after 02 tells the direction and the widths. 2^33 is
  // too far for a distance, so the full time follows in six bytes: 05 04 03 02 03 00.
  const struct {
    TimeAndUniq created;
    const char* bytes;
  } cases[] = {
      {{0, 0}, "00"},
      {base, "01"},
      {later(300), "02 02 00 2C 01"},
      {later(-5), "02 07 00 05"},
      {later(int64_t{1} << 33), "02 04 00 05 04 03 02 03 00"},
      {later(0, 0), "02 08 00 00"},
      {later(-70000, 300), "02 15 00 70 11 01 00 2C 01"},
  };
  for (const auto& c : cases) {
    TimeDescriptor times, back;
    times.SetCreateTime(&c.created);
    std::string bytes(times.GetRowColSerializedSize(base, true), '\0');
    ByteWriter w(bytes.data(), bytes.size());
    EXPECT_EQ(times.RowColSerialize(base, true, &w), 0u);
    EXPECT_EQ(Hex(bytes), c.bytes);
    ByteReader r(bytes.data(), bytes.size());
    // Reading needs the same base as writing, since the bytes hold only distances from it.
    EXPECT_EQ(back.ParseFromRowCol(base, &r), 0u);
    EXPECT_TRUE(back.GetCreateTime()->Equals(&c.created)) << c.bytes;
  }

  Document* const doc = NewRoot();
  doc->RootTimes().timeStamp_ = base;
  // The root's own time is stored in full: six bytes, low byte first, then the uniq 7.
  EXPECT_EQ(Hex(Serialized(doc)), "03 05 04 03 02 01 00 07 00 00");
  // Refused, as the time would be lost: the row has no base for it.
  doc->RootTimes().timeStamp_ = {};
  doc->Times().SetUpdateTime(&base);
  EXPECT_EQ(Serialized(doc, true), "error 22");
}

TEST_F(DocBytesTest, ArrayPositionsBecomeIdentities) {
  // With 300 elements the last position, 299, no longer fits in one byte, which tests the two-byte
  // form.
  std::vector<DocValue*> values(300);
  for (DocValue*& v : values) (v = DocValue::Alloc(&arena_))->SetNull();
  Document* const doc = NewRoot();
  doc->setArray("a", values.data(), 300);
  Document* const array = Parse(Serialized(doc))->getArrayDoc("a");
  ASSERT_EQ(array->NumChild(), 300u);
  const ArrayIndexDescriptor& last = *array->GetChild(299)->GetArrayIndexDescriptor();
  EXPECT_EQ(last.GetIndexType(), ArrayIndexTypeAssociative);
  EXPECT_EQ(last.uniqSize_, 2);
  // The position becomes a uniq with its high byte first: 299 gives 1 and 43.
  EXPECT_EQ(last.uniq_[0], 299 >> 8);
  EXPECT_EQ(last.uniq_[1], 299 & 255);
}

// Documents of any shape, with real times.
class RandomDocument {
 public:
  // Equal seeds give equal documents, so the seed that a failed check prints is enough to repeat
  // it.
  RandomDocument(Arena* arena, uint32_t seed) : arena_(arena), random_(seed) {}

  Document* Make() {
    Document* const root = Document::Alloc(arena_, true, false);
    root->RootTimes().timeStamp_ = Time();
    FillTimes(&root->Times());
    Fill(root, 4);
    return root;
  }

 private:
  // A number from 0 to n - 1; n must not be 0.
  uint32_t Below(uint32_t n) { return random_() % n; }
  TimeAndUniq Time() {
    // Half of the times lie within 300 ms of each other and the rest up to 2^31 ms apart, so that
    // distances of different widths and both directions occur.
    const uint32_t distance = Below(2) ? Below(300) : random_();
    return {uint64_t{1'700'000'000'000} + distance,
            Below(3) ? 0 : uint32_t(random_()) >> Below(32)};
  }
  // An update time is always set, a create time in three of four cases and a delete time in one of
  // four.
  void FillTimes(TimeDescriptor* times) {
    const TimeAndUniq created = Time(), updated = Time(), deleted = Time();
    if (Below(4)) times->SetCreateTime(&created);
    times->SetUpdateTime(&updated);
    if (Below(4) == 0) times->SetDeleteTime(&deleted);
  }
  // Letters from a to t, without a terminator; callers pass the length along. One more byte than
  // needed is allocated, so a length of 0 still asks for memory.
  const uint8_t* Bytes(uint32_t len) {
    char* const bytes = arena_->Allocate(len + 1);
    for (uint32_t i = 0; i < len; ++i) bytes[i] = static_cast<char>('a' + Below(20));
    return reinterpret_cast<uint8_t*>(bytes);
  }
  // Mostly below 20, but one in twenty can reach 69999, which needs more than two bytes for the
  // length.
  uint32_t Length() { return Below(20) ? Below(20) : Below(70000); }

  void Fill(Document* doc, int depth) {
    const uint32_t n = Below(12);
    for (uint32_t i = 0; i < n; ++i) {
      DocKeyValue* const e = DocKeyValue::Alloc(arena_, doc->IsArray());
      DocValue* const value = Value(depth);
      if (doc->IsArray()) {
        // Both kinds of array index occur, mixed within one array.
        Below(2) ? e->SetArrayAbsIndexAndValue(i, value) : e->SetAssocIndexWithAbsIndex(i, value);
      } else {
        // Key lengths from 1 to 15 cover both sides of the step from 11 to 12, where the length
        // moves to a byte of its own.
        const uint32_t len = 1 + Below(15);
        e->SetKeyValue({reinterpret_cast<const char*>(Bytes(len)), len}, value);
        // A key that was drawn before is dropped, as fields are found by name and a second one
        // would be hidden. The element stays unused in the arena.
        if (doc->FindElement(e->Key()) >= 0) continue;
      }
      FillTimes(&e->Times());
      doc->AppendElement(e, true);
    }
  }

  DocValue* Value(int depth) {
    DocValue* const v = DocValue::Alloc(arena_);
    // Type 0 is never drawn. At depth 0 the range ends with FIELD_TYPE_BINARY, which leaves out
    // maps and arrays and so ends the recursion between Value and Fill.
    v->type = static_cast<FIELDTYPE>(1 + Below(depth ? kNumFieldTypes - 1 : FIELD_TYPE_BINARY));
    const uint64_t number = uint64_t{random_()} << 32 | random_();
    switch (v->type) {
      case FIELD_TYPE_NULL:
        break;
      case FIELD_TYPE_BOOL:
        v->SetBool(Below(2));
        break;
      case FIELD_TYPE_UTF8:
      case FIELD_TYPE_BINARY: {
        const uint32_t len = Length();
        // Texts and binary values share this member of the union; only the type tells them apart.
        v->value.v_utf8 = arena_->New<StringValue>(StringValue{Bytes(len), len});
        break;
      }
      case FIELD_TYPE_DECIMAL: {
        const uint32_t len = 1 + Below(30);
        v->SetDecimal(arena_->New<DecimalValue>(DecimalValue{
            Below(300), Below(70000), len, reinterpret_cast<const int8_t*>(Bytes(len))}));
        break;
      }
      case FIELD_TYPE_FLOAT:
        // Converted from an integer, so it is never NaN or infinite.
        v->SetFloat(static_cast<float>(number));
        break;
      case FIELD_TYPE_DOUBLE:
        v->SetDouble(static_cast<double>(number));
        break;
      case FIELD_TYPE_DOCUMENT:
      case FIELD_TYPE_ARRAY:
        v->value.v_doc = Document::Alloc(arena_, false, v->IsArray());
        Fill(v->value.v_doc, depth - 1);
        break;
      default:
        // The shift by 0 to 63 bits makes small and large numbers about equally frequent, so that
        // the different byte widths are written.
        v->value.v_int64 = static_cast<int64_t>(number >> Below(64));
    }
    return v;
  }

  Arena* const arena_;
  std::minstd_rand random_;
};

constexpr size_t kAll = SIZE_MAX;

TEST_F(DocBytesTest, RandomDocumentsComeBack) {
  for (uint32_t seed = 1; seed <= 300; ++seed) {
    Arena arena(ArenaDbg::TagMisc);
    Document* const doc = RandomDocument(&arena, seed).Make();
    const std::string bytes = Serialized(doc, true);
    Document* const back = Parse(bytes);
    ASSERT_TRUE(back->StronglyEquals(doc)) << seed;
    // Writing what was read must give the same bytes, not just an equal document.
    ASSERT_EQ(Serialized(back, true), bytes) << seed;
    // The size of a document that is changed after being written is computed again.
    const std::string longer(bytes.size() % 500, 'x');
    doc->set("added.later", longer);
    ASSERT_TRUE(Parse(Serialized(doc, true))->Equals(doc)) << seed;
    // A document that isn't decoded is written as it was.
    ASSERT_EQ(Serialized(Parse(bytes, false)), bytes) << seed;

    for (const uint32_t type :
         {CompressionType::LZF, CompressionType::LZ4, CompressionType::ZLIB}) {
      const StringRef packed = CompressSerializedDoc(bytes, type, &arena);
      // Shorter documents are compressed as well, but nothing is expected of the result.
      if (bytes.size() < 32) continue;
      ASSERT_TRUE(Parse(packed.view())->StronglyEquals(back)) << seed;
      // Compressing what is already compressed returns the same memory instead of packing it
      // twice.
      ASSERT_EQ(CompressSerializedDoc(packed, type, &arena).data(), packed.data());
      bool compressed = false;
      size_t size = 0, used = 0;
      // The plain size can be learned before decompressing, so that the caller can provide the
      // buffer.
      ASSERT_EQ(ComputeSizePostUncompression(packed, &compressed, &size), 0u);
      ASSERT_TRUE(compressed);
      std::string plain(size, '\0');
      ASSERT_EQ(
          DecompressSerializedDoc(packed, reinterpret_cast<uint8_t*>(plain.data()), size, &used),
          0u);
      ASSERT_EQ(plain, bytes) << seed;
      // A buffer that is one byte too small is refused with EINVAL (22).
      ASSERT_EQ(DecompressSerializedDoc(packed, reinterpret_cast<uint8_t*>(plain.data()), size - 1,
                                        &used),
                22u);
    }
  }
}

// Parses a copy of exactly this size, so that a sanitizer notices reads beyond it.
uint32_t ParseAlone(std::string_view bytes, bool isPartial) {
  // A plain array has no terminator after its end, as a std::string would, so even a read of one
  // byte too many is noticed.
  const std::unique_ptr<char[]> copy(new char[bytes.size()]);
  bytes.copy(copy.get(), bytes.size());
  Arena arena(ArenaDbg::TagMisc);
  Document* const doc = Document::Alloc(&arena, true, false);
  ByteReader r(copy.get(), bytes.size(), isPartial);
  // isPartial decides what running out of bytes means: kNeedMoreBytes if more may follow,
  // kMalformed if this was everything.
  const uint32_t err = doc->ParseFromRowCol(&r, nullptr, 0, true);
  // Whatever was parsed can be used.
  doc->ToString(true);
  // The results don't matter here. Copying and writing walk through the whole tree, also after an
  // error, when it may be only half built.
  Serialized(doc->CopyToArena(&arena), true);
  return err;
}

TEST_F(DocBytesTest, DamagedDocumentsDoNoHarm) {
  std::minstd_rand random(1);
  for (uint32_t seed = 1, tested = 0; tested < 20; ++seed) {
    Arena arena(ArenaDbg::TagMisc);
    const std::string plain = Serialized(RandomDocument(&arena, seed).Make(), true);
    // The work below grows with the square of the size, so large documents are passed over, and
    // tiny ones have too little to damage. Seeds are tried until 20 documents fit.
    if (plain.size() < 200 || plain.size() > 1500) continue;
    ++tested;
    const StringRef packed = CompressSerializedDoc(plain, CompressionType::LZ4, &arena);
    // Every proper prefix is incomplete, because the closing 00 of the root is the last byte.
    for (size_t len = 0; len < plain.size(); ++len) {
      ASSERT_EQ(ParseAlone(std::string_view(plain).substr(0, len), true), kNeedMoreBytes) << len;
      ASSERT_EQ(ParseAlone(std::string_view(plain).substr(0, len), false), kMalformed) << len;
    }
    for (size_t len = 0; len < packed.size(); ++len) {
      ASSERT_NE(ParseAlone(packed.view().substr(0, len), false), 0u) << len;
    }
    for (const std::string_view bytes : {std::string_view(plain), packed.view()}) {
      std::string changed(bytes);
      // One byte at a time is replaced and then restored, so each parse sees a single damage. The
      // error isn't checked, since a changed byte can still give a valid document; the parse only
      // has to end without a bad access.
      for (char& c : changed) {
        const char before = c;
        c = static_cast<char>(random());
        ParseAlone(changed, false);
        c = before;
      }
    }
  }
}

TEST_F(DocBytesTest, NestingIsBounded) {
  // Serializes a field under a path like a.a.a, with a map for each level but the last.
  const auto nested = [this](int levels) {
    std::string path = "a";
    for (int i = 1; i < levels; ++i) path += ".a";
    Document* const doc = NewRoot();
    doc->set(path, true);
    return Serialized(doc);
  };
  const std::string deep = nested(1000);
  EXPECT_EQ(ParseAlone(deep, false), 0u);
  // Too deep a document is refused when it is written as well as when it is read; otherwise the
  // recursion could use up the stack.
  EXPECT_EQ(nested(100000), "error 22");
  std::string endless = {0, 0};
  // Each round opens another map (type 10h) with an empty key and never closes it. The length 4 is
  // needed because the text contains zeros.
  for (int i = 0; i < 100000; ++i) endless += std::string_view("\x10\0\0\0", 4);
  EXPECT_EQ(ParseAlone(endless, false), kMalformed);
}

TEST_F(DocBytesTest, RowTimeOfDocumentsStoredWithout) {
  Document* const doc = NewRoot();
  const std::string text(100, 'x');
  doc->set("a", text);
  const std::string plain = Serialized(doc);
  const TimeAndUniq rowTs{1'700'000'000'000, 3};
  // The row's time is given from outside, since these bytes hold none, and both the plain and the
  // compressed form have to take it over.
  for (const StringRef& bytes :
       {StringRef(plain), CompressSerializedDoc(plain, CompressionType::LZ4, &arena_)}) {
    Document* lazy;
    ASSERT_EQ(DecodeJsonDocFromBuffer(&arena_, bytes.data(), bytes.size(), false, &rowTs, nullptr,
                                      0, &lazy),
              0u);
    const std::string rewritten = Serialized(lazy, true);
    // The start grows from 2 to 9 bytes, by six for the time and one for the uniq 3, while the
    // body is passed on undecoded and, if packed, still packed.
    EXPECT_EQ(rewritten.substr(9), bytes.view().substr(2));  // the body
    for (Document* const back : {Parse(rewritten), lazy}) {
      ASSERT_EQ(back->EnsureFullyDecoded(), 0u);
      EXPECT_TRUE(back->RootTimes().timeStamp_.Equals(&rowTs));
      // The field was stored as having the row's time, so it gets rowTs once the body is decoded.
      EXPECT_TRUE(back->GetKeyValueAtPath("a")->Times().GetUpdateTime()->Equals(&rowTs));
      EXPECT_EQ(back->getString("a")->Ref().view(), text);
    }
  }
}

TEST_F(DocBytesTest, UnsortedDocumentsAreReadRight) {
  // {b: true, a: true}
  const std::string bytes("\x00\x15\x02\x81\x05\x00\x62\x02\x81\x05\x01\x61\x00", 13);
  // b stands before a here, although the writer sorts its keys. A search that relied on sorted
  // keys could miss one of them.
  Document* const doc = Parse(bytes);
  EXPECT_NE(doc->getValue("a"), nullptr);
  EXPECT_NE(doc->getValue("b"), nullptr);
}

TEST_F(DocBytesTest, ParserCallbacks) {
  Document* const doc = NewRoot();
  doc->set("a.b", true), doc->set("c", true);
  const std::string bytes = Serialized(doc);
  std::string seen;
  // The members are a context, then the functions for the start of the document, the start of an
  // element, its end, and the end of the document. An element function returns 0 to go on.
  const JsonParserCallbacks follow = {
      &seen, [](void* s, Document*) { *static_cast<std::string*>(s) += "<"; },
      [](void* s, DocKeyValue* e, int offset) {
        *static_cast<std::string*>(s) +=
            std::string(e->Key().view()) + std::to_string(offset) + " ";
        return 0;
      },
      [](void* s, DocKeyValue* e) {
        *static_cast<std::string*>(s) += "/" + std::string(e->Key().view());
        return 0;
      },
      [](void* s, Document*) { *static_cast<std::string*>(s) += ">"; }};
  // Functions that aren't wanted may be null. The 77 returned at c ends the parse and becomes its
  // result.
  const JsonParserCallbacks stop = {
      nullptr, nullptr, [](void*, DocKeyValue* e, int) { return e->Key().equals("c") ? 77 : 0; },
      nullptr, nullptr};
  const JsonParserCallbacks* const both[] = {&follow, &stop};
  Document* back;
  EXPECT_EQ(
      DecodeJsonDocFromBuffer(&arena_, bytes.data(), bytes.size(), true, nullptr, both, 1, &back),
      0u);
  // The numbers are offsets from the start of the bytes: a is at 2, its header and key take 5
  // bytes, so b is at 7 and ends at 12. There a's closing 00 stands, and c follows at 13. The
  // brackets appear once, for the root but not for the map in a.
  EXPECT_EQ(seen, "<a2 b7 /b/ac13 /c>");
  EXPECT_EQ(
      DecodeJsonDocFromBuffer(&arena_, bytes.data(), bytes.size(), true, nullptr, both, 2, &back),
      77u);
}

TEST_F(DocBytesTest, Chunks) {
  std::string body(20000, 'a');
  std::minstd_rand random(1);
  // The first 8192 bytes are random and the rest are all a, so one chunk can't shrink and the
  // others do.
  for (size_t i = 0; i < 8192; ++i) body[i] = static_cast<char>(random() >> 8);  // incompressible
  std::string packed(RowColCompressor::MaxCompressedSize(body.size()), '\0');
  packed.resize(RowColCompressor::Compress(body, CompressionType::LZ4,
                                           reinterpret_cast<uint8_t*>(packed.data())));
  // 5A is the magic, 21 holds type and chunk size, and 03 00 is the number of chunks. 20 0E is the
  // plain length of the last one, 20000 - 2 * 8192 = 3616, and 00 20 the stored length of the
  // first: 8192, as it didn't shrink.
  EXPECT_EQ(Hex(packed.substr(0, 8)), "5A 21 03 00 20 0E 00 20");
  const struct {
    const char* what;
    size_t at;
    char byte;
  } damages[] = {{"magic", 0, 'X'},     {"chunk size", 1, 0x10},
                 {"type", 1, 0x41},     {"last length", 5, 0x21},
                 {"too long", 9, 0x7f}, {"longer than plain", 11, 0x0f}};
  // Each damage changes one byte of the header. At 5 the last length becomes 2120h, more than a
  // chunk's 8192 bytes; at 11 the last chunk's stored length becomes at least 0F00h, more than its
  // 3616 plain bytes.
  for (const auto& d : damages) {
    std::string damaged = packed;
    damaged[d.at] = d.byte;
    ByteReader r(damaged.data(), damaged.size());
    RowColCompressionDesc desc;
    EXPECT_EQ(desc.Deserialize(&r), kMalformed) << d.what;
  }

  // Two full chunks.
  body.resize(2 * 8192);
  RowColCompressor::Compress(body, CompressionType::LZ4, reinterpret_cast<uint8_t*>(packed.data()));
  // packed keeps its earlier, longer size, so bytes are left over behind the two chunks.
  // Decompress has to go by the lengths in the header.
  ByteReader r(packed.data(), packed.size()), plain;
  ASSERT_EQ(RowColCompressor::Decompress(&r, &arena_, &plain), 0u);
  ASSERT_EQ(plain.BytesLeft(), body.size());
  EXPECT_EQ(memcmp(plain.ReadGetDataPtrForSize(plain.BytesLeft()), body.data(), body.size()), 0);
}

// --- column families ---

class FamiliesTest : public DocBytesTest {
 protected:
  // Each family's document as text, "-" for none, or the family's delete.
  std::vector<std::string> Split(Document* doc) {
    std::vector<SerFamInfo> families(3);
    // The family with the empty path takes what no other path covers. a.b lies within a, so its
    // fields must leave a's share.
    const char* const paths[] = {"", "a", "a.b"};
    for (int i = 0; i < 3; ++i) families[i].famId = i + 1, families[i].jsonPath = paths[i];
    EXPECT_EQ(getPerFamilySerBuffers(&arena_, doc, &families), 0u);
    std::vector<std::string> shares;
    for (const SerFamInfo& f : families) {
      shares.push_back(f.serBuf.empty() ? "-" : FieldsOf(*Parse(f.serBuf.view())));
    }
    return shares;
  }

  // Lists the field names with nested maps in braces and "!" after a delete marker. Values and
  // times are left out, so {v{c!}} is a map under v whose c is deleted.
  static std::string FieldsOf(const Document& doc) {
    std::string s = "{";
    for (const DocKeyValue* const e : doc) {
      s += std::string(e->Key().view()) + (e->IsDeleteMarker() ? "!" : "");
      if (e->GetDocument()) s += FieldsOf(*e->GetDocument());
      s += " ";
    }
    if (s.size() > 1) s.pop_back();
    return s + "}";
  }
};

TEST_F(FamiliesTest, Split) {
  using Shares = std::vector<std::string>;
  // A family's share stands under the key v. With x, a.c and a.b.d set, the shares are {x}, {v{c}}
  // and {v{d}}. "-" leaves a family alone, while {} deletes what it held. Setting only a.b still
  // writes an empty map for a, so that a exists as a map; setting a as a whole deletes the family
  // of a.b.
  const struct {
    std::function<void(Document&)> build;
    Shares shares;
  } cases[] = {
      {[](Document& d) { d.set("x", true); }, {"{x}", "-", "-"}},
      {[](Document& d) { d.set("x", true), d.set("a.c", true), d.set("a.b.d", true); },
       {"{x}", "{v{c}}", "{v{d}}"}},
      {[](Document& d) { d.set("a.b", true); }, {"-", "{v{}}", "{v}"}},
      {[](Document& d) { d.set("a", true); }, {"-", "{v}", "{}"}},  // a.b is deleted
      {[](Document& d) { d.set("a[0]", true); }, {"-", "{v{}}", "{}"}},
      {[](Document& d) { d.setDelete("a"); }, {"-", "{}", "{}"}},
      {[](Document& d) { d.setDelete("a.b"), d.setDelete("a.c"); }, {"-", "{v{c!}}", "{}"}},
  };
  for (const auto& c : cases) {
    Document* const doc = NewRoot();
    c.build(*doc);
    // Kept to show that splitting leaves the document itself unchanged.
    const std::string whole = Serialized(doc);
    EXPECT_EQ(Split(doc), c.shares);
    // The put can be repeated.
    EXPECT_EQ(Serialized(doc), whole);
    EXPECT_EQ(Split(doc), c.shares);
  }
}

TEST_F(FamiliesTest, OneMapAtTwoPaths) {
  Document *const doc = NewRoot(), *const map = Document::Alloc(&arena_, false, false);
  map->set("b", true), map->set("c", true);
  doc->set("a", map), doc->set("x", map);
  // The map is shared, so taking b out of a's share mustn't change the map itself: x still shows
  // both fields.
  EXPECT_EQ(Split(doc), (std::vector<std::string>{"{x{b c}}", "{v{c}}", "{v}"}));
}

TEST_F(FamiliesTest, SharesReplaceWhatTheRowHeld) {
  Document* const doc = NewRoot();
  doc->set("a.c", true);
  std::vector<SerFamInfo> families(1);
  families[0].jsonPath = "a";
  ASSERT_EQ(getPerFamilySerBuffers(&arena_, doc, &families), 0u);
  // The second byte, 15h, includes the delete time (10h), which makes the share replace the
  // family's old content. 76 is the key v and 63 is c.
  EXPECT_EQ(Hex(families[0].serBuf.view()), "00 15 10 61 05 00 76 02 81 05 00 63 00 00");
  // `families` is used again after this document is gone, so it mustn't point into it.
  EXPECT_EQ(families[0].cfRootKeyValue, nullptr);
  // Without a delete time, the put changes the row instead of replacing it.
  doc->Times().ResetDeleteTime();
  ASSERT_EQ(getPerFamilySerBuffers(&arena_, doc, &families), 0u);
  EXPECT_EQ(Hex(families[0].serBuf.view()), "00 05 10 61 05 00 76 02 81 05 00 63 00 00");
  doc->setDelete("a");
  ASSERT_EQ(getPerFamilySerBuffers(&arena_, doc, &families), 0u);
  // 14h is update and delete without create: the family's value is removed and nothing is put in
  // its place.
  EXPECT_EQ(Hex(families[0].serBuf.view()), "00 14 00");
  EXPECT_EQ(Hex(jsondeleteCFBuf().view()), "00 14 00");
  families[0].jsonPath = ".b";
  EXPECT_EQ(getPerFamilySerBuffers(&arena_, doc, &families), kMalformed);
}

}  // namespace
}  // namespace vexa::fs
