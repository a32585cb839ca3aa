/*
 * Tests that rows written by RowColEncoder have the expected bytes and come back unchanged through
 * RowColDecoder. The encoder hands its bytes to AppendTo, which adds them to a string. Decoded
 * sends that string through the decoder, whose callbacks make a Transcript, so a test can compare
 * a whole row with one line of text. The order of calls within a row is fixed: a column, then for
 * each of its values PutValue with the time, then the call for what is stored. A value marked as
 * last closes the column, after which another one may follow.
 */
#include "fs/common/rowfmt/rowcol.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace vexa::fs {
namespace {

using std::string;
using namespace std::string_literals;

void AppendTo(void* out, const uint8_t* bytes, size_t len) {
  static_cast<string*>(out)->append(reinterpret_cast<const char*>(bytes), len);
}

// Takes the low n bytes of v as they lie in memory, so the expected rows assume a little-endian
// host. Negative numbers wrap: LE(-32768, 2) is 00 80.
string LE(uint64_t v, size_t n = 8) { return string(reinterpret_cast<char*>(&v), n); }

RowColTime Time(int64_t entry, int64_t cell, uint32_t uniq) {
  RowColTime t;
  t.Init(entry, cell, uniq, 0);
  return t;
}

// Writes down the calls that it gets, one item after another.
struct Transcript {
  string text;

  static void Add(void* self, const string& s) { static_cast<Transcript*>(self)->text += s; }
  // The lambdas fill the table by position, so their order has to be that of the members of
  // TokenCallbacks.
  static constexpr RowColDecoder::TokenCallbacks kCallbacks = {
      [](void* self, const char* name, size_t len) { Add(self, " " + string(name, len) + ":"); },
      [](void* self, const RowColTime* ts, bool isLast) {
        string t = std::to_string(ts->CellTS());
        // A plain time reads "5"; one with an entry time reads "5/4/3", the cell time first.
        if (ts->HasEntryTS()) {
          t += "/" + std::to_string(ts->EntryTS()) + "/" + std::to_string(ts->MsUniq());
        }
        Add(self, (isLast ? " last " : " ") + t);
      },
      [](void* self) { Add(self, " delete"); },
      [](void* self, uint32_t cid, uint32_t cinum, uint32_t uniq) {
        Add(self, " file " + std::to_string(cid) + "." + std::to_string(cinum) + "." +
                      std::to_string(uniq));
      },
      [](void* self, const char* buf, size_t len) { Add(self, "=" + string(buf, len)); },
      [](void* self) { Add(self, " exact"); },
      [](void* self, const char* buf, size_t len) {
        Add(self, string(buf, len));
        return 7;
      }};
};

// The items of a row, or "damaged". The row is read from a buffer of exactly its size, for the
// address sanitizer.
string Decoded(const string& row, bool isJson = false) {
  const std::unique_ptr<char[]> exact(new char[row.size()]);
  memcpy(exact.get(), row.data(), row.size());
  RowColDecoder decoder;
  decoder.Init(&Transcript::kCallbacks, isJson);
  Transcript t;
  const int rc = decoder.Decode(exact.get(), row.size(), &t);
  // The callback for documents returns 7, which is no failure here, so the result counts only for
  // rows.
  return rc == 0 || isJson ? t.text : "damaged";
}

class RowColTest : public ::testing::Test {
 protected:
  RowColTest() { encoder.Init(AppendTo, &row, 0, false, false, false, nullptr); }

  // The encoder knows this string only as an argument for AppendTo, so its Reset can't empty it. A
  // test that starts a new row has to clear both.
  string row;
  RowColEncoder encoder;
};

TEST_F(RowColTest, ColumnsAndTheirValues) {
  EXPECT_EQ(encoder.PutColumn("ab", 2), 0);
  EXPECT_EQ(encoder.PutValue(5, false), 0);
  EXPECT_EQ(encoder.PutBinary("xy", 2), 0);
  EXPECT_EQ(encoder.PutValue(3, true), 0);
  EXPECT_EQ(encoder.PutDelete(), 0);
  // 84 starts the row and 02 00 is the length of the name. Each value is a type byte, the time in
  // eight bytes and the contents. The last value of a column has 80 added to its type, so a
  // deletion of type 1 becomes 81.
  EXPECT_EQ(row, "\x84\x02\0ab\x10"s + LE(5) + "\x02xy\x81" + LE(3));

  // An empty name, the largest time and a negative time are all ordinary input.
  encoder.PutColumn("", 0);
  encoder.PutValue(kRowColDefaultVersion, false);
  encoder.PutDeleteExact();
  encoder.PutValue(-2, true);
  encoder.PutExtFile(2049, 33, 4000000000);
  EXPECT_EQ(Decoded(row),
            " ab: 5=xy last 3 delete : 9223372036854775807 exact last -2 file 2049.33.4000000000");
}

TEST_F(RowColTest, LengthsOfBinaries) {
  // The type tells how wide the length is: 255 still fits in one byte (type 16), 256 takes two (00
  // 01, type 17) and 65536 takes four (00 00 01 00, type 18).
  const struct {
    size_t len;
    char type;
    int lenSize;
  } cases[] = {{0, 16, 1}, {255, 16, 1}, {256, 17, 2}, {65535, 17, 2}, {65536, 18, 4}};
  for (const auto& c : cases) {
    encoder.Reset();
    row.clear();
    const string value(c.len, 'v');
    encoder.PutColumn("c", 1);
    encoder.PutValue(1, true);
    EXPECT_EQ(encoder.PutBinary(value.data(), value.size()), 0);
    EXPECT_EQ(row, "\x84\x01\0c"s + static_cast<char>(c.type | 0x80) + LE(1) +
                       LE(c.len, c.lenSize) + value);
    EXPECT_EQ(Decoded(row), " c: last 1=" + value);
  }
}

TEST_F(RowColTest, RefusesWhatNoReaderWouldUnderstand) {
  const string longName(65536, 'n');
  EXPECT_EQ(encoder.PutValue(1, true), -1);
  EXPECT_EQ(encoder.PutColumn(longName.data(), longName.size()), -1);
  // The refused name has left the row marker behind. The row has therefore begun, and it can't
  // become a row deletion any more.
  EXPECT_EQ(row, "\x84");
  EXPECT_EQ(encoder.BuildRowDelete(1), -1);
  EXPECT_EQ(encoder.PutColumn("c", 1), 0);
  const string begun = row;
  EXPECT_EQ(encoder.PutBinary("", 0), -1) << "the value has no time yet";
  EXPECT_EQ(encoder.PutColumn("d", 1), -1);
  // PutValue only remembers the time, because the type byte has to come before it. So the row
  // hasn't grown when the binary is refused, whose length needs more than four bytes.
  encoder.PutValue(1, false);
  EXPECT_EQ(encoder.PutBinary("", size_t{1} << 32), -1);
  EXPECT_EQ(row, begun);

  encoder.Reset();
  row.clear();
  EXPECT_EQ(encoder.BuildRowDelete(9), 0);
  // A row deletion is a complete row without the marker 84, and nothing can be added to it until
  // Reset.
  EXPECT_EQ(encoder.BuildRowDelete(9), -1);
  EXPECT_EQ(encoder.PutColumn("c", 1), -1);
  EXPECT_EQ(encoder.PutValue(1, true), -1);
  EXPECT_EQ(encoder.PutDelete(), -1);
  EXPECT_EQ(row, "\x81" + LE(9));
  EXPECT_EQ(Decoded(row), " last 9 delete");
}

// A compressed time is a descriptor followed by as few bytes as possible. Bits 0 and 1 give the
// width of uniq (1, 2 or 4 bytes), bits 2 and 3 that of the cell time (2, 4 or 8), and the two
// bits above them that of the entry time. In fewer than eight bytes a time is stored as the base
// minus the time, in eight bytes as it is.
TEST(RowColTimeTest, CompressedAgainstABase) {
  constexpr int64_t kBase = 1600000000000, kFar = int64_t{1} << 31;
  // A cell time 32768 above the base gives -32768, which fits in two bytes; 32768 below it gives
  // +32768, which needs four. kFar tests the same edge for four bytes: 2^31 - 1 is still stored as
  // a difference, 2^31 is not. 27 is 10 01 11 in binary: entry time in four bytes, cell time in
  // two, uniq in four. 10 with nothing after it means that both times equal the base.
  const struct {
    RowColTime time;
    string bytes;
  } cases[] = {
      {Time(kBase, kBase, 0), "\x10"s},
      {Time(0, 0, 0), "\0"s},
      {Time(0, kBase, 0), "\x04\0\0"s},
      {Time(0, kBase + 32768, 255), "\x05"s + LE(-32768, 2) + "\xff"},
      {Time(0, kBase - 32768, 256), "\x0a"s + LE(32768, 4) + LE(256, 2)},
      {Time(kBase - kFar + 1, kBase - 1, 65536),
       "\x27"s + LE(kFar - 1, 4) + LE(1, 2) + LE(65536, 4)},
      {Time(kBase - kFar, kBase + kFar + 1, 0), "\x3c"s + LE(kBase - kFar) + LE(kBase + kFar + 1)},
      {Time(INT64_MIN, INT64_MAX, UINT32_MAX), "\x3f"s + LE(INT64_MIN) + LE(INT64_MAX) + LE(~0, 4)},
  };
  for (const auto& c : cases) {
    char buf[RowColTime::kMaxBufSz];
    EXPECT_EQ(string(buf, c.time.Encode(kBase, buf)), c.bytes);
    const uint8_t descriptor = buf[0];
    // ByteSize needs only the descriptor and doesn't count it, so a reader can learn how many
    // bytes must follow before DecodeFrom takes them.
    EXPECT_EQ(RowColTime::ByteSize(descriptor), c.bytes.size() - 1);
    RowColTime back;
    // The merge sequence isn't in the bytes; the caller's number is passed through.
    back.DecodeFrom(kBase, descriptor, c.bytes.data() + 1, -3);
    EXPECT_EQ(back.CellTS(), c.time.CellTS());
    EXPECT_EQ(back.EntryTS(), c.time.EntryTS());
    EXPECT_EQ(back.MsUniq(), c.time.MsUniq());
    EXPECT_EQ(back.MergeSeq(), -3);
  }
}

TEST_F(RowColTest, CompressedTimesFollowTheirBase) {
  constexpr int64_t kBase = 1600000000000;
  // The base goes into the row ahead of the first column. The decoder has to find it there, as
  // nothing else tells it kBase.
  const string base = "\x16" + LE(kBase);
  encoder.Init(AppendTo, &row, kBase, true, false, false, nullptr);
  encoder.CopyEncodedBuffer(base.data(), static_cast<uint32_t>(base.size()));
  encoder.PutColumn("c", 1);
  encoder.PutValue(Time(kBase - 1, kBase, 3), true);
  encoder.PutBinary("v", 1);
  EXPECT_EQ(Decoded(row), " c: last 1600000000000/1599999999999/3=v");

  // Neither 0 nor a negative number is taken as a base.
  EXPECT_EQ(Decoded("\x16" + LE(0) + "\x81\0"s), "damaged");
  EXPECT_EQ(Decoded("\x16" + LE(-1) + "\x81\0"s), "damaged");
}

// The decoder and the ParsedRow are used for several rows, so anything left over from the row
// before would show up as extra columns or values.
TEST_F(RowColTest, ParsedRowServesRowAfterRow) {
  encoder.BuildRowDelete(7);
  const string deleted = row;
  encoder.Reset();
  row.clear();
  for (const char* name : {"a", "bc"}) {
    encoder.PutColumn(name, strlen(name));
    encoder.PutValue(9, false);
    encoder.PutExtFile(1, 2, 3);
    encoder.PutValue(8, false);
    encoder.PutDeleteExact();
    encoder.PutValue(7, true);
    encoder.PutBinary(name, strlen(name));
  }

  RowColDecoder decoder;
  decoder.Init(&RowColToParsedRow, false);
  ParsedRow parsed;
  for (int i = 0; i < 2; ++i) {
    parsed.Clear();
    // Offsets in the ParsedRow count from this address, so it has to be the start of the row that
    // is decoded next.
    parsed.baseAddr = deleted.data();
    ASSERT_EQ(decoder.Decode(deleted.data(), deleted.size(), &parsed), 0);
    // A deleted row is reported as one column with an empty name and one deleted value.
    ASSERT_EQ(parsed.vcolinfo.size(), 1u);
    EXPECT_EQ(parsed.vcolinfo[0].clen, 0u);
    EXPECT_EQ(parsed.vcolinfo[0].versions, 1);
    ASSERT_EQ(parsed.vvalinfo.size(), 1u);
    EXPECT_EQ(parsed.vvalinfo[0].isDelete, 1u);
    EXPECT_EQ(parsed.vvalinfo[0].ts, 7);

    parsed.Clear();
    parsed.baseAddr = row.data();
    ASSERT_EQ(decoder.Decode(row.data(), row.size(), &parsed), 0);
    ASSERT_EQ(parsed.vcolinfo.size(), 2u);
    // The values of both columns lie in one list: 0 to 2 belong to "a" and 3 to 5 to "bc", each
    // time a file, an exact deletion and a binary.
    ASSERT_EQ(parsed.vvalinfo.size(), 6u);
    EXPECT_EQ(row.substr(parsed.vcolinfo[1].coff, parsed.vcolinfo[1].clen), "bc");
    EXPECT_EQ(parsed.vcolinfo[1].versions, 3);
    EXPECT_EQ(parsed.vvalinfo[3].vallen, 0u);
    EXPECT_EQ(parsed.vvalinfo[4].isDeleteExact, 1u);
    EXPECT_EQ(row.substr(parsed.vvalinfo[5].valoff, parsed.vvalinfo[5].vallen), "bc");
  }
}

TEST(RowColDecoderTest, DocumentsAreHandedOverWhole) {
  EXPECT_EQ(Decoded("\0\0\0"s, true), "\0\0\0"s);
  RowColDecoder decoder;
  decoder.Init(&RowColToParsedRow, true);
  EXPECT_EQ(decoder.Decode("", 0, nullptr), -1) << "nobody takes it";
}

// A row that is cut off is refused, unless it ends after the last value of a column. A row with a
// changed byte may be refused or read. In both cases nothing after it is accessed.
TEST_F(RowColTest, DamagedRowsDoNoHarm) {
  constexpr int64_t kBase = 1600000000000;
  const string base = "\x16" + LE(kBase);
  for (const bool compressed : {false, true}) {
    row.clear();
    encoder.Init(AppendTo, &row, kBase, compressed, false, false, nullptr);
    if (compressed) encoder.CopyEncodedBuffer(base.data(), static_cast<uint32_t>(base.size()));
    std::vector<size_t> ends = {row.size() + 1};  // the row marker alone is a valid row
    for (const size_t len : {3, 300, 70000}) {
      encoder.PutColumn("name", 4);
      encoder.PutValue(Time(kBase - 5, kBase + 70000, 300), false);
      encoder.PutExtFile(1, 2, 3);
      encoder.PutValue(4, true);
      encoder.PutBinary(string(len, 'v').data(), len);
      ends.push_back(row.size());
    }
    // Cuts at every byte up to 600 and then in steps of 997, since most of the row is the value of
    // 70000 bytes. The full length isn't among the cuts, but 0 is: an empty row is refused.
    for (size_t n = 0; n < row.size(); n += n < 600 ? 1 : 997) {
      const bool whole = std::find(ends.begin(), ends.end(), n) != ends.end();
      EXPECT_EQ(Decoded(row.substr(0, n)) != "damaged", whole) << n;
    }
    const string small = row.substr(0, ends[2]);
    for (size_t i = 0; i < small.size(); ++i) {
      // In a type byte, bit 7 marks the last value and the lower bits belong to the type. Flips
      // there can make a column end early, run on or change what it holds.
      for (const int bit : {0, 1, 3, 6, 7}) {
        string changed = small;
        changed[i] = static_cast<char>(changed[i] ^ 1 << bit);
        Decoded(changed);
        ParsedRow parsed;
        parsed.baseAddr = changed.data();
        RowColDecoder decoder;
        decoder.Init(&RowColToParsedRow, false);
        decoder.Decode(changed.data(), changed.size(), &parsed);
        size_t versions = 0;
        // A reader finds the values of a column by counting on through vvalinfo, so a sum above
        // its size would lead past the end.
        for (const auto& column : parsed.vcolinfo) versions += column.versions;
        EXPECT_LE(versions, parsed.vvalinfo.size());
      }
    }
  }
}

}  // namespace
}  // namespace vexa::fs
