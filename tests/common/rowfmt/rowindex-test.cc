/*
 * Tests the index that RowColSerialize makes for a document in row format, and the reading of
 * single fields with its help. Write serializes a document, decodes it with a row time, stamps its
 * fields and serializes it again, this time with the index. PieceFor picks the part of the row
 * that a field lies in, and Read decodes only such pieces. The pieces point into the row and the
 * index of the fixture, so neither may change while they are in use. Keys in the index are paths
 * with a zero byte between the levels.
 */
#include "fs/common/rowfmt/rowindex.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "fs/common/rowfmt/docparser.h"

namespace vexa::fs {
namespace {

using std::string;
using namespace std::string_literals;

class RowIndexTest : public ::testing::Test {
 protected:
  // Gives each field of the document a different real time, and writes the document with an index.
  void Write(Document* built) {
    string bytes = Serialize(built, false, nullptr);
    // Ends up as the base row time in the index header, where EntriesAndTheirTimes looks for it.
    const TimeAndUniq rowTs{1600000000000, 3};
    Document* doc;
    ASSERT_EQ(DecodeJsonDocFromBuffer(&arena, bytes.data(), static_cast<uint32_t>(bytes.size()),
                                      true, &rowTs, nullptr, 0, &doc),
              0u);
    Touch(doc, rowTs.Time());
    // The first pass left out the full times. This one stores them, so that the time of each field
    // can be checked after reading.
    row = Serialize(doc, true, &index);
  }
  void Touch(Document* doc, uint64_t updated) {
    for (DocKeyValue* const e : *doc) {
      // updated is a copy, so children count on from their parent: if the row time ends in 000,
      // "a" gets 001, "a.a" gets 002 and "a.b" gets 003.
      const TimeAndUniq t{++updated, 7};
      e->Times().SetUpdateTime(&t);
      e->Times().SetCreateTime(&t);
      if (e->GetDocument()) Touch(e->GetDocument(), updated);
    }
  }
  static string Serialize(Document* doc, bool storeFullTs, RowIndexInfo* index) {
    // The writer gets a buffer of just this size, so the size has to be asked for with the same
    // storeFullTs as is used for writing.
    string bytes(doc->GetRowColSerializedSize(storeFullTs), '\0');
    ByteWriter w(bytes.data(), bytes.size());
    EXPECT_EQ(doc->RowColSerialize(&w, storeFullTs, index), 0u);
    return bytes;
  }

  // What has to be read for a field: from the last index entry before it to the first one after it.
  PartialReadInfo PieceFor(const string& path) const {
    string key = path;
    std::replace(key.begin(), key.end(), '.', '\0');
    const auto& keys = index.rowIdxKeys_;
    // Finds the first key behind the wanted one, so the entry before it is the last that is equal
    // or smaller. With an entry for "a.b", the piece for "a.b.c" starts there.
    const size_t i = std::upper_bound(keys.begin(), keys.end(), StringRef(key),
                                      [](auto& a, auto& b) { return a.lt(b); }) -
                     keys.begin();
    // Entries inside the field are passed over, as its children are part of it. The zero byte in
    // the comparison keeps "b" from taking in "b1".
    size_t end = i;
    while (end < keys.size() && keys[end].view().starts_with(key + '\0')) ++end;
    PartialReadInfo piece;
    if (i > 0) {
      piece.startKey = keys[i - 1];
      piece.startRIE = &index.rowIdx_[i - 1];
      piece.readOffset = static_cast<uint32_t>(piece.startRIE->offset());
    }
    // If no entry follows, the piece runs to the end of the row.
    const size_t until = end < keys.size() ? index.rowIdx_[end].offset() : row.size();
    piece.buf = {row.data() + piece.readOffset, until - piece.readOffset};
    return piece;
  }
  uint32_t Read(const std::vector<PartialReadInfo>& pieces, const std::vector<StringRef>& fields,
                Document** out) {
    return DecodePartialJsonDocFromBuffer(&arena, index.rowIdxHeader, pieces, fields, nullptr,
                                          false, out);
  }

  Arena arena{ArenaDbg::TagMisc};
  RowIndexInfo index;
  string row;
};

// A document of 1 MB with fields up to three levels deep, next to arrays.
TEST_F(RowIndexTest, EveryFieldIsFoundThroughItsPiece) {
  Document* const built = Document::Alloc(&arena, true, false);
  std::vector<string> paths;
  paths.reserve(300);  // the document refers to them
  const string text(4000, 't');
  // "b1" begins like "b", so a search that compared bare prefixes would mix up the two.
  for (const char* top : {"a", "b", "b1", "c"}) {
    for (int i = 0; i < 60; ++i) {
      const string field = top + ".f"s + std::to_string(i);
      // Every third field is nested further, such as a.f0.deep.er and a.f3.deep, so that pieces
      // can also start inside inner documents.
      paths.push_back(i % 3 ? field : field + (i % 2 ? ".deep" : ".deep.er"));
    }
  }
  std::vector<string> texts;
  // Each text begins with its own path, so a value taken from the wrong field can't compare equal.
  for (const string& path : paths) texts.push_back(path + text);
  for (size_t i = 0; i < paths.size(); ++i) built->set(paths[i], texts[i]);
  std::vector<DocValue*> list(3);
  for (DocValue*& v : list) {
    v = DocValue::Alloc(&arena);
    v->SetUtf8(&arena, text);
  }
  // By its name the array comes after b.f4 and b.f49 and before b.f5.
  built->setArray("b.f4a", list.data(), 3);
  paths.push_back("b.f4a");
  Write(built);

  // Requires more than one entry for every two intervals; with too few entries the pieces would be
  // nearly the whole row and the test would show little.
  ASSERT_GT(index.rowIdx_.size(), row.size() / kRowIndexInterval / 2);
  Document* whole;
  ASSERT_EQ(DecodeJsonDocFromBuffer(&arena, row.data(), static_cast<uint32_t>(row.size()), true,
                                    nullptr, nullptr, 0, &whole),
            0u);
  for (const string& path : paths) {
    Document* part;
    ASSERT_EQ(Read({PieceFor(path)}, {path}, &part), 0u);
    const DocKeyValue* const found = part->GetKeyValueAtPath(path);
    const DocKeyValue* const expected = whole->GetKeyValueAtPath(path);
    ASSERT_TRUE(found && found->GetValue()->Equals(expected->GetValue())) << path;
    EXPECT_TRUE(found->Times().GetUpdateTime()->Equals(expected->Times().GetUpdateTime())) << path;
  }
  // Several fields, each from its piece, and one that doesn't exist.
  const std::vector<StringRef> fields = {paths[5], paths[100], paths[200], "b.none"};
  std::vector<PartialReadInfo> pieces;
  for (const StringRef& f : fields) pieces.push_back(PieceFor(string(f.view())));
  Document* part;
  ASSERT_EQ(Read(pieces, fields, &part), 0u);
  // paths[5], paths[100] and paths[200] are a.f5, b.f40 and c.f20; paths[6] below is a.f6.deep.er.
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(part->getString(fields[i])) << fields[i].view();
  EXPECT_FALSE(part->getValue("b.none"));
  EXPECT_FALSE(part->getValue(paths[6])) << "it lies in a piece, but isn't wanted";
}

TEST_F(RowIndexTest, EntriesAndTheirTimes) {
  Document* const built = Document::Alloc(&arena, true, false);
  // A text as long as the interval makes an entry due at the next field: at "a.b" after "a.a", and
  // at "f" after "e".
  const string text(kRowIndexInterval, 't');
  built->set("a.a", text);
  built->set("a.b.c", "x");
  built->set("a.b.d", "y");
  built->set(StringRef("b\0", 2), text);
  // The zero byte would make this key look like the path "b.c". It gets no entry although one is
  // due after the long text before it, and "e" gets one instead.
  built->set(StringRef("b\0c", 3), "a key that readers would misunderstand");
  built->set("e", text);
  built->set("f", "z");
  Write(built);
  ASSERT_EQ(index.rowIdxKeys_.size(), 3u);
  EXPECT_EQ(index.rowIdxKeys_[0].view(), "a\0b"s);
  EXPECT_EQ(index.rowIdxKeys_[1].view(), "e"s);
  EXPECT_EQ(index.rowIdxKeys_[2].view(), "f"s);
  // The ancestors are listed from the inside out: first "a.b", where the entry starts, then "a".
  ASSERT_EQ(index.rowIdx_[0].ancestorsinfo_size(), 2);
  EXPECT_EQ(index.rowIdx_[0].ancestorsinfo(0).updatetime().time(), 1600000000003u);  // b
  EXPECT_EQ(index.rowIdx_[0].ancestorsinfo(1).updatetime().time(), 1600000000001u);  // a

  RowIndexHeader header;
  ASSERT_EQ(DecodeRowIndexHeader(row.data(), static_cast<uint32_t>(row.size()), &header), 0u);
  EXPECT_EQ(header.SerializeAsString(), index.rowIdxHeader.SerializeAsString());
  EXPECT_EQ(header.baserowtime().uniq(), 3u);
  // Three bytes are too few to hold the header.
  EXPECT_EQ(DecodeRowIndexHeader(row.data(), 3, &header), EINVAL);
  // The header alone yields a document that has the time of the row but no fields.
  const Document* const doc = DecodeJsonDocFromRowIndexHeader(&arena, header);
  EXPECT_EQ(doc->Times().GetCreateTime()->Time(), 1600000000000u);
  EXPECT_EQ(doc->NumChild(), 0u);
}

TEST_F(RowIndexTest, DamagedPiecesAndEntries) {
  Document* const built = Document::Alloc(&arena, true, false);
  const string text(kRowIndexInterval, 't');
  built->set("a.a", text);
  built->set("a.b.c", "inner");
  built->set("a.d", "next");
  built->set("z", "outer");
  Write(built);
  // After "a.a" all values are short, so no entry follows the one for "a.b". The piece runs from
  // there to the end of the row and holds a.b.c, a.d and z.
  const PartialReadInfo piece = PieceFor("a.b.c");
  Document* part;
  // Wherever the piece is cut off, the fields before that can be read.
  for (size_t n = 0; n <= piece.buf.size(); ++n) {
    // A copy of exactly n bytes on the heap lets the address sanitizer notice a read beyond the
    // cut.
    const std::vector<char> exact(piece.buf.data(), piece.buf.data() + n);
    PartialReadInfo cut = piece;
    cut.buf = {exact.data(), n};
    ASSERT_EQ(Read({cut}, {"a", "z"}, &part), 0u) << n;
    // "z" is the last field, so only the uncut piece has to yield it.
    EXPECT_TRUE(n < piece.buf.size() || part->getString("z"));
  }
  for (size_t i = 0; i < piece.buf.size(); ++i) {
    for (int bit = 0; bit < 8; ++bit) {
      std::vector<char> changed(piece.buf.data(), piece.buf.data() + piece.buf.size());
      changed[i] = static_cast<char>(changed[i] ^ 1 << bit);
      PartialReadInfo damaged = piece;
      damaged.buf = {changed.data(), changed.size()};
      // A flipped bit may lead to an error or to a different document, so the result isn't looked
      // at. The call only has to return without reading astray.
      Read({damaged}, {"a", "z"}, &part);
    }
  }
  // The piece starts in the middle of "a", whose beginning wasn't read. The ancestors in the entry
  // make up for that, and decoding is refused without them.
  RowIndexEntry withoutAncestors = *piece.startRIE;
  withoutAncestors.clear_ancestorsinfo();
  PartialReadInfo damaged = piece;
  damaged.startRIE = &withoutAncestors;
  EXPECT_EQ(Read({damaged}, {"a"}, &part), EINVAL);
}

}  // namespace
}  // namespace vexa::fs
