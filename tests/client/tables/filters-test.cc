// Filter texts: what they become, and which ones are refused.
#include <gtest/gtest.h>

#include <random>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/tables/objects/vexa_c_filtser.h"
#include "fs/common/gtrace.h"
#include "fs/proto/dbfilters.pb.h"

namespace vexa::fs {
namespace {

// Feeds filter texts to parseFilter and compares the resulting message tree, written as a short
// string, with an expected one. Parse starts the work: on success Show walks the FilterMsg from
// the root down, parsing the serialized state of lists and wrappers to reach the filters inside,
// and on failure the word "refused" stands in. Filters that Show doesn't unpack appear as id and
// state in hex. The table tests share this path, the log test dumps the trace afterwards, and the
// random test compares quoted values and then feeds in junk.
std::string Hex(std::string_view bytes) {
  std::string text;
  for (const unsigned char c : bytes) {
    text += "0123456789abcdef"[c >> 4];
    text += "0123456789abcdef"[c & 15];
  }
  return text;
}

// The tree of a message. Prefix filters show their prefix, others their state.
std::string Show(const FilterMsg& filter) {
  // The id decides which message type the state bytes are parsed as, so a branch below has to pair
  // an id with its own type.
  const std::string& state = filter.serializedstate();
  if (filter.id() == "a42ebf64") {
    FilterListProto list;
    EXPECT_TRUE(list.ParseFromString(state));
    std::string text = list.operator_() == FilterListProto::MUST_PASS_ALL ? "and(" : "or(";
    // Every child leaves a space behind it, and the last space becomes the closing parenthesis:
    // "and(1 2 " turns into "and(1 2)". With no child, the opening parenthesis would be
    // overwritten.
    for (const FilterMsg& child : list.filters()) text += Show(child) + " ";
    text.back() = ')';
    return text;
  }
  if (filter.id() == "f3df8d05" || filter.id() == "a96ebe5a") {
    WhileMatchFilterProto wrapper;
    EXPECT_TRUE(wrapper.ParseFromString(state));
    return (filter.id() == "f3df8d05" ? "skip(" : "while(") + Show(wrapper.filter()) + ")";
  }
  if (filter.id() == "e560ec58") {
    PrefixFilterProto prefix;
    EXPECT_TRUE(prefix.ParseFromString(state));
    return prefix.prefix();
  }
  return filter.id() + ":" + Hex(state);
}

std::string Parse(std::string_view text) {
  FilterMsg filter;
  return parseFilter(text, &filter) ? Show(filter) : "refused";
}

struct Case {
  const char* text;
  const char* expected;
};

void Check(const Case& c) { EXPECT_EQ(Parse(c.text), c.expected) << c.text; }

// Digits in the texts stand for prefix filters.
TEST(FilterText, Operators) {
  // SKIP and WHILE bind tightest, to the one filter or parenthesis after them, then AND, then OR:
  // "1 OR 2 AND 3" becomes or(1 and(2 3)). Equal operators in a row make one flat list, as in
  // and(1 2 3), not nested pairs. An open parenthesis may stay unclosed at the end, but a closing
  // one without a partner is refused.
  for (const Case& c : std::initializer_list<Case>{
           {"1", "1"},
           {"1 AND 2 AND 3", "and(1 2 3)"},
           {"1 OR 2 AND 3", "or(1 and(2 3))"},
           {"1 AND 2 OR 3 AND 4", "or(and(1 2) and(3 4))"},
           {"SKIP 1 AND 2", "and(skip(1) 2)"},
           {"1 AND SKIP 2", "and(1 skip(2))"},
           {"WHILE 1 OR SKIP 2 AND 3", "or(while(1) and(skip(2) 3))"},
           {"(1 OR 2) AND 3", "and(or(1 2) 3)"},
           {"(1 OR 2 AND 3)", "or(1 and(2 3))"},
           {"SKIP (1) AND 2", "and(skip(1) 2)"},
           {"SKIP (1 AND 2)", "skip(and(1 2))"},
           {"((1))", "1"},
           {"(1", "1"},
           {"(1 AND 2", "and(1 2)"},
           {"1 2", "2"},  // the last one counts
           {"1\tAND 2", "refused"},
           {"1  AND  (2)", "and(1 2)"},
           {"1AND 2", "and(1 2)"},  // a parenthesis before the operator is enough
           {"", "refused"},
           {" \t", "refused"},
           {"()", "refused"},
           {"AND 1", "refused"},
           {"1 AND", "refused"},
           {"1 AND ", "refused"},
           {"1 and 2", "refused"},
           {"1 (AND 2)", "refused"},
           {"SKIP ", "refused"},
           {")", "refused"},
           {"1)", "refused"},
           {"(1))", "refused"},
           {"1\nAND 2", "refused"},
       }) {
    std::string text;
    for (const char* p = c.text; *p; ++p) {
      // "1AND 2" turns into "PrefixFilter('1')AND PrefixFilter('2')", so the operator there
      // follows a parenthesis, not a digit. Show then prints the digit back as the prefix.
      text += isdigit(*p) ? std::string("PrefixFilter('") + *p + "')" : std::string(1, *p);
    }
    EXPECT_EQ(Parse(text), c.expected) << text;
  }
}

// Expected states are worked out by hand from field numbers and wire types.
TEST(FilterText, Kinds) {
  // In "186c38c3:080c" the key byte 08 means field 1 as a varint, and 0c is the 12 read from
  // "12abc". Numbers that don't fit are refused, not cut: 4294967297 is 2^32 + 1 and would wrap to
  // 1 in 32 bits. A timestamp of 300 takes two bytes, ac02, low seven bits first. Column prefixes
  // come out sorted, with a longer one before its own beginning: abb, abc, ab.
  for (const Case& c : std::initializer_list<Case>{
           {"RowFilter(=, 'binary:r1')", "469dbd04:0a14080212100a08303566333938363512040a027231"},
           {"ValueFilter('', 'substring:x')", "ac0ecadb:0a11120f0a08306639363065393912030a0178"},
           {"ValueFilter(!=, '')", "ac0ecadb:0a020803"},
           {"ValueFilter(=,'binary:')", "ac0ecadb:0a120802120e0a08303566333938363512020a00"},
           {"ValueFilter(==,'binary:a')", "refused"},
           {"ValueFilter(=,'bin:a')", "refused"},
           {"ValueFilter(=,'abc')", "refused"},
           {"ColumnRangeFilter('a', true, 'z', FALSE)", "1aad36f1:0a016110011a017a2000"},
           {"ColumnRangeFilter('a' true 'z' false)", "1aad36f1:0a016110011a017a2000"},
           {"ColumnRangeFilter(,'a',, true,'z',false,)", "1aad36f1:0a016110011a017a2000"},
           {"ColumnRangeFilter('', x, 'z', true)", "1aad36f1:1a017a2001"},
           {"ColumnRangeFilter('a', x, 'z', true)", "refused"},
           {"ColumnCountGetFilter(12abc)", "186c38c3:080c"},
           {"ColumnCountGetFilter(4294967297)", "refused"},
           {"ColumnCountGetFilter(00000000001)", "refused"},
           {"ColumnPaginationFilter(3, -1)", "8285f556:080310ffffffffffffffffff01"},
           {"PageFilter('')", "36affe15:1000"},
           {"PageFilter(5)", "36affe15:08051000"},
           {"PageFilter(-5)", "refused"},
           {"PageFilter(9223372036854775808)", "refused"},
           {"KeyOnlyFilter()", "be2b7415:"},
           {"KeyOnlyFilter(true)", "be2b7415:0801"},
           {"KeyOnlyFilter(true, false)", "refused"},
           {"FuzzyRowFilter('ab', '01')", "d5cd0f36:0a080a02616212020001"},
           {"FuzzyRowFilter('ab', '02')", "refused"},
           {"FuzzyRowFilter('ab', '01', 'c')", "refused"},
           {"MultipleColumnPrefixFilter('c', 'a', 'b')", "4705b87e:0a01610a01620a0163"},
           {"MultipleColumnPrefixFilter('abc', 'ab', 'abb')",
            "4705b87e:0a036162620a036162630a026162"},
           {"TimestampsFilter(1, 300)", "f97998a3:0a0301ac02"},
           {"TimestampsFilter('')", "refused"},
           {"RandomRowFilter(0.5)", "69918e01:0d0000003f"},
           {"RandomRowFilter(x)", "refused"},
           {"SingleColumnValueFilter('f', 'q', =, '')", "3d83d73d:0a0208021201661a0171"},
           {"SingleColumnValueFilter('f', 'q', =, '', true, false)",
            "3d83d73d:0a0208021201661a017120012800"},
           {"SingleColumnValueFilter('f', 'q', =, '', true)", "refused"},
           {"SingleColumnValueExcludeFilter('f', '', '', '')", "8f3d668d:0a050a00120166"},
           {"DependentColumnFilter('f', 'q', true, <)", "1327171f:0a0208001201661a01712001"},
           {"DependentColumnFilter('f')", "refused"},
           {"FirstKeyOnlyFilter(x)", "f1482e61:"},
           {"prefixfilter('a')", "refused"},
           {"FilterList('x')", "refused"},
           {"RowFilter", "refused"},
           {"PrefixFilter('a'", "refused"},
           {"PrefixFilter('a', 'b') PrefixFilter('c')", "c"},  // the first one isn't used
           {"PrefixFilter('a', 'b') AND PrefixFilter('c')", "refused"},
       }) {
    Check(c);
  }
}

// For want of operators, only the last filter counts.
TEST(FilterText, LogNamesWhatIsLeftOver) {
  ASSERT_EQ(InitGT(nullptr, nullptr, 64), 0);
  testing::internal::CaptureStderr();
  // Five filters stand here without operators between them. The last becomes the result, so four
  // remain, and the expected lines number them from the latest, the FilterList made by OR, back to
  // the first, RowFilter.
  EXPECT_EQ(Parse("RowFilter(=) (WHILE KeyOnlyFilter()) (SKIP PageFilter(1)) "
                  "(PageFilter(2) OR PageFilter(3)) PrefixFilter('a')"),
            "a");
  GT.load()->GetMyGT().Dump();
  const std::string text = testing::internal::GetCapturedStderr();
  for (const char* line : {"Stack still has 4 - ", " 0: FilterList", " 1: SkipFilter",
                           " 2: WhileMatchFilter", " 3: RowFilter"}) {
    // The added line break makes the name end its line, so a longer name that merely begins the
    // same isn't accepted.
    EXPECT_NE(text.find(line + std::string("\n")), text.npos) << line << "\n" << text;
  }
}

// Quotes protect whatever an argument holds. And no text made of the language's pieces is read past
// its end, which a sanitizer would find.
TEST(FilterText, RandomTexts) {
  std::mt19937 random(7);
  const std::string_view pieces[] = {"'",
                                     "''",
                                     "(",
                                     ")",
                                     ",",
                                     " ",
                                     "AND",
                                     " OR ",
                                     "SKIP",
                                     "WHILE ",
                                     "PrefixFilter(",
                                     "PageFilter(5)",
                                     "KeyOnlyFilter",
                                     "a",
                                     "\t",
                                     "ValueFilter(=,'binary:x')",
                                     "'')"};
  for (int i = 0; i < 20000; ++i) {
    std::string value, text = "PrefixFilter('", junk;
    // The seven characters include a quote, both parentheses, a comma and a zero byte. Because of
    // that zero the 7 has to be kept equal to the literal's length by hand.
    for (unsigned n = random() % 8; n > 0; --n) value += "')( a\0,"[random() % 7];
    // A quote inside an argument is written twice: the value a'( goes in as PrefixFilter('a''(')
    // and has to come back as a'(.
    for (const char c : value) text += c == '\'' ? std::string("''") : std::string(1, c);
    EXPECT_EQ(Parse(text + "')"), value) << text;

    for (unsigned n = random() % 12; n > 0; --n) junk += pieces[random() % std::size(pieces)];
    // Whether junk parses isn't checked, as some of it is valid by chance, for example a lone
    // PageFilter(5).
    Parse(std::string_view(junk.c_str(), junk.size()));
  }
}

}  // namespace
}  // namespace vexa::fs
