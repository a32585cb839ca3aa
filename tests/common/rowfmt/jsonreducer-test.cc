/*
 * Checks that merging encoded versions of a JSON row yields the expected document, mostly by
 * comparing a compact text form of the result. Documents are serialized by Store into strings that
 * the fixture owns, then merged by Merge or Read from two parallel vectors: views of the bytes and
 * the times of the writes. Entry i of one belongs to entry i of the other, so a test that drops,
 * swaps or shuffles versions has to do the same to both. The last test compares merges of random
 * histories with a small model that applies the same writes one at a time.
 */
#include "fs/common/rowfmt/jsonreducer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "fs/common/arena.h"
#include "fs/common/rowfmt/fieldorder.h"
#include "fs/common/rowfmt/rowcol.h"

namespace vexa::fs {
namespace {

using std::string;

// Declared ahead because the two overloads call each other for nested documents.
string Text(const Document& doc);

// Maps and arrays are caught first. Whatever is neither null nor a string is read as an integer,
// so the tests stick to integers for their other scalars.
string Text(const DocKeyValue& element) {
  if (element.GetDocument()) return Text(*element.GetDocument());
  // A deletion and a stored null share the null type; only the marker check tells them apart.
  if (element.GetType() == FIELD_TYPE_NULL) return element.IsDeleteMarker() ? "deleted" : "null";
  if (element.GetType() == FIELD_TYPE_UTF8) {
    return string(element.GetValue()->value.v_utf8->Ref().view());
  }
  return std::to_string(element.GetValue()->INT64Value());
}

string Text(const Document& doc) {
  string s;
  for (const DocKeyValue* const element : doc) {
    // Null entries are passed over before the separator is added, so they leave no stray space.
    if (!element) continue;
    if (!s.empty()) s += ' ';
    if (!doc.IsArray()) s += string(element->Key().view()) + ':';
    s += Text(*element);
  }
  return doc.IsArray() ? '[' + s + ']' : '{' + s + '}';
}

// The fields in the order of their insertion.
string Order(const Document& doc) {
  string s;
  // Stops at the first index without an element, so a gap in the order would cut the result short.
  for (uint32_t i = 0; const DocKeyValue* const e = doc.GetKeyValueAtOrderIndex(i); ++i) {
    s += e->Key().view();
  }
  return s;
}

class JsonReducerTest : public ::testing::Test {
 protected:
  // A version that replaces the whole row, or only changes it.
  Document* NewDoc() { return Document::Alloc(&arena, true, false); }

  DocValue* Number(int64_t v) {
    DocValue* const value = DocValue::Alloc(&arena);
    value->SetInt64(v);
    return value;
  }
  void SetNumbers(Document* doc, const char* field, std::vector<int64_t> numbers) {
    std::vector<DocValue*> values;
    for (const int64_t n : numbers) values.push_back(Number(n));
    doc->setArray(field, values.data(), static_cast<int>(values.size()));
  }

  // Writes the document as of `time`.
  void Write(Document* doc, int64_t time, bool replacesRow = true) {
    // A delete time on the root hides older versions of the row. Clearing it, which has to happen
    // before the bytes are written, leaves a version that is merged into them.
    if (!replacesRow) doc->Times().ResetDeleteTime();
    // Without full timestamps the bytes rely on the entry added to `times` below for the time of
    // the write.
    Store(doc, false);
    times.emplace_back().Init(time, 0, 0, 0);
  }
  void Store(Document* doc, bool storeFullTs) {
    string& bytes = *rows.emplace_back(std::make_unique<string>());
    RowColEncoder encoder;
    const auto append = [](void* out, const uint8_t* bytes, size_t len) {
      static_cast<string*>(out)->append(reinterpret_cast<const char*>(bytes), len);
    };
    encoder.Init(append, &bytes, 0, false, true, storeFullTs, nullptr);
    encoder.SetJsonDoc(doc);
    // The size is computed before anything is written, then compared with the bytes that were
    // really appended.
    const size_t size = encoder.JsonDocGetSerializedSize();
    ASSERT_EQ(encoder.SerializeJsonDoc(nullptr), 0);
    ASSERT_EQ(bytes.size(), size);
    // The view is taken only now, as appending may have moved the string's buffer.
    versions.emplace_back(bytes);
  }

  // The result is allocated in the fixture's arena and is null when nothing of the row is left.
  // `meta` is reset so that flags of an earlier merge can't satisfy a later check.
  Document* Merge(JsonReduceOptions options) {
    JsonRCRV2 reducer(std::move(options));
    Document* merged;
    meta = {};
    EXPECT_EQ(reducer.ReduceJson(&arena, versions, times.data(), &meta, &merged), 0);
    return merged;
  }
  // Reads the row as a final merge. `fields` replaces whatever `options.fields` held, and "none"
  // stands for a null result, which differs from an empty document, "{}".
  string Read(std::vector<StringRef> fields = {}, JsonReduceOptions options = {}) {
    options.isFinalReduce = true;
    options.fields = std::move(fields);
    const Document* const merged = Merge(std::move(options));
    return merged ? Text(*merged) : "none";
  }

  Arena arena{ArenaDbg::TagMisc};
  // Each string has its own allocation: a short string keeps its bytes inside the object, so a
  // vector of plain strings would leave the views in `versions` dangling when it grows.
  std::vector<std::unique_ptr<string>> rows;
  std::vector<StringRef> versions;
  std::vector<RowColTime> times;
  RowMeta meta;
};

TEST_F(JsonReducerTest, NewestWriteOfEachFieldWins) {
  Document* const put = NewDoc();
  put->set("a", int64_t{1});
  put->set("b.x", int64_t{1});
  put->set("b.y", int64_t{2});
  put->set("c", "text");
  Document* const change = NewDoc();
  change->set("a", int64_t{9});
  change->set("b.y", int64_t{8});
  change->set("c.z", int64_t{7});
  Document* const remove = NewDoc();
  remove->setDelete("b.x");
  remove->setDelete("gone.too");
  // The newest version is added first, so the result has to come from the times and not from the
  // positions.
  Write(remove, 30, false);
  Write(put, 10);
  Write(change, 20, false);
  // b.x of time 10 is deleted at 30, b.y of 20 beats that of 10, and the text in c gives way to
  // the newer map.
  EXPECT_EQ(Read(), "{a:9 b:{y:8} c:{z:7}}");
  EXPECT_FALSE(meta.hasDeletes_);

  JsonReduceOptions stored;
  stored.keepDeletes = true;
  // Markers are kept even for gone.too, which no version here has set.
  EXPECT_EQ(Text(*Merge(stored)), "{a:9 b:{x:deleted y:8} c:{z:7} gone:{too:deleted}}");
  EXPECT_TRUE(meta.hasDeletes_);
  // The markers are of time 30, below 31, so they are dropped, while the map that held one stays
  // behind empty.
  stored.minDelEntryTS = 31;
  EXPECT_EQ(Text(*Merge(stored)), "{a:9 b:{y:8} c:{z:7} gone:{}}");

  Document* const next = NewDoc();
  next->set("n", int64_t{0});
  Write(next, 40);
  EXPECT_EQ(Read(), "{n:0}") << "a put replaces the whole row";
}

TEST_F(JsonReducerTest, TypesThatDisagree) {
  // In the fourth case the number of time 2 is listed after the text of time 3. It must not win,
  // yet it still ends the array of time 1.
  const struct {
    const char* what;
    std::vector<std::pair<int64_t, const char*>> writes;  // time, and the value of `f`
    const char* merged;
  } cases[] = {
      {"a newer scalar replaces a map", {{1, "map"}, {2, "number"}}, "{f:2}"},
      {"a newer map replaces a scalar", {{1, "number"}, {2, "map"}}, "{f:{n:2}}"},
      {"what a scalar replaced doesn't come back",
       {{1, "map"}, {2, "number"}, {3, "other map"}},
       "{f:{o:3}}"},
      {"nor with another scalar in between",
       {{1, "array"}, {3, "text"}, {2, "number"}},
       "{f:text}"},
      {"at the same time the larger type wins", {{1, "map"}, {1, "array"}, {1, "text"}}, "{f:[1]}"},
      {"maps come together", {{1, "map"}, {2, "other map"}}, "{f:{n:1 o:2}}"},
      {"so do arrays", {{1, "array"}, {2, "array"}}, "{f:[1 2]}"},
  };
  for (const auto& c : cases) {
    versions.clear();
    times.clear();
    for (const auto& [time, value] : c.writes) {
      Document* const doc = NewDoc();
      // Made a string so that the comparisons below look at characters, not at pointers.
      const string v = value;
      // Numbers are the time of their write, so the merged text shows which version they came
      // from.
      if (v == "map") doc->set("f.n", time);
      if (v == "other map") doc->set("f.o", time);
      if (v == "number") doc->set("f", time);
      if (v == "text") doc->set("f", "text");
      if (v == "array") SetNumbers(doc, "f", {time});
      // Written as changes; as puts, the newest would hide the others and no types would meet.
      Write(doc, time, false);
    }
    EXPECT_EQ(Read(), c.merged) << c.what;
    // The same versions the other way round must give the same text, also where the times are
    // equal.
    std::reverse(versions.begin(), versions.end());
    std::reverse(times.begin(), times.end());
    EXPECT_EQ(Read(), c.merged) << c.what;
  }
}

TEST_F(JsonReducerTest, Projections) {
  Document* const doc = NewDoc();
  doc->set("a.b", int64_t{1});
  doc->set("a.c.d", int64_t{2});
  doc->set("a.c.e", int64_t{3});
  doc->set("s", int64_t{4});
  std::vector<DocValue*> maps;
  // Element i is {x:i y:10*i}, so the text reveals which positions were read.
  for (int64_t i = 0; i < 4; ++i) {
    Document* const map = Document::Alloc(&arena, false, false);
    map->set("x", i);
    map->set("y", 10 * i);
    maps.push_back(map->AsDocValue());
  }
  doc->setArray("l", maps.data(), 4);
  Write(doc, 10);
  // Results follow the document, not the request, and array elements that weren't asked for are
  // left out without a gap: l[3].x with l[0].y gives {y:0} and then {x:3}. A path that goes on
  // below a scalar finds nothing, and a.c covers a.c.d.
  const struct {
    std::vector<StringRef> fields;
    const char* read;
  } cases[] = {
      {{"a.b"}, "{a:{b:1}}"},
      {{"a.c.e", "s", "a.c.d"}, "{a:{c:{d:2 e:3}} s:4}"},
      {{"a.c", "a.c.d"}, "{a:{c:{d:2 e:3}}}"},
      {{"a.b.c", "s.t"}, "none"},
      {{"l[1]"}, "{l:[{x:1 y:10}]}"},
      {{"l[3].x", "l[0].y"}, "{l:[{y:0} {x:3}]}"},
      {{"l[].x", "l[2].y"}, "{l:[{x:0} {x:1} {x:2 y:20} {x:3}]}"},
      {{"l[9]"}, "none"},
      {{"a[].b", "s[]"}, "{a:{b:1} s:4}"},  // values other than arrays are kept as they are
      {{"l.x"}, "none"},
      {{"l[2][0]"}, "none"},
  };
  for (const auto& c : cases) EXPECT_EQ(Read(c.fields), c.read) << c.fields[0].view();

  JsonReduceOptions allFamilies;
  // The field doesn't exist, yet the row is still reported, with the map on the way to it left
  // empty.
  allFamilies.readAllCFs = true;
  EXPECT_EQ(Read({"a.x"}, allFamilies), "{a:{}}");

  // Fields outside l are dropped, but the array stays whole: an index has no fixed meaning until
  // all versions are in, since deleting an element moves those after it.
  JsonReduceOptions notFinal;
  notFinal.fields = {"l[1].x"};
  EXPECT_EQ(Text(*Merge(notFinal)), "{l:[{x:0 y:0} {x:1 y:10} {x:2 y:20} {x:3 y:30}]}");

  Document* merged;
  JsonReduceOptions malformed;
  // The constructor can't return an error, so a path with an empty part is reported by the merge.
  malformed.fields = {"a..b"};
  EXPECT_EQ(JsonRCRV2(malformed).ReduceJson(&arena, versions, nullptr, nullptr, &merged), EINVAL);
}

TEST_F(JsonReducerTest, DeletedElementsHaveNoPosition) {
  Document* const put = NewDoc();
  SetNumbers(put, "l", {10, 11, 12, 13});
  Write(put, 10);
  // The same array with its first element deleted.
  JsonReduceOptions all;
  all.keepDeletes = true;
  // The change is built from the merged row because elements of a new array would be appended,
  // whereas these are matched with the ones already stored.
  Document* const change = Merge(all)->CopyToArena(&arena);
  Document* const list = change->getArrayDoc("l");
  // Leaves the change with nothing but element 0; the other three come from the put. Counting up
  // works only as long as a removal doesn't shift the remaining indexes.
  for (uint32_t i = 1; i < 4; ++i) list->RemoveChild(i);
  DocValue null;
  null.SetNull();
  TimeAndUniq deleted{20, 0};
  // A null value, no create time, and equal update and delete times together make the element a
  // delete marker.
  list->GetChild(0)->SetValue(&null);
  list->GetChild(0)->Times().ResetCreateTime();
  list->GetChild(0)->Times().SetUpdateTime(&deleted);
  list->GetChild(0)->Times().SetDeleteTime(&deleted);
  // Needs full timestamps, as the marker is of time 20 while the rest of the document dates from
  // 10.
  Store(change, true);
  times.emplace_back().Init(20, 0, 0, 0);

  EXPECT_EQ(Read(), "{l:[11 12 13]}");
  // Indexes count the elements that are left: 10 is gone, so l[1] is 12 and not 11.
  EXPECT_EQ(Read({"l[1]"}), "{l:[12]}");
  EXPECT_EQ(Read({"l[]"}), "{l:[11 12 13]}");
  EXPECT_EQ(Read({"l[0]", "l[2]"}), "{l:[11 13]}");
}

TEST_F(JsonReducerTest, InsertionOrder) {
  Document* const first = NewDoc();
  first->set("x", int64_t{0});
  first->set("b", int64_t{0});
  first->set("m", int64_t{0});
  Write(first, 10);
  JsonReduceOptions ordered;
  ordered.insOrder = ordered.keepDeletes = true;
  EXPECT_EQ(Order(*Merge(ordered)), "xbm");
  Document* const second = NewDoc();
  second->set("a", int64_t{0});
  second->set("x", int64_t{1});  // it keeps its place
  Write(second, 20, false);
  Document* const third = NewDoc();
  third->setDelete("b");
  Write(third, 30, false);
  ordered.keepDeletes = false;
  // Puts the versions in the order 30, 20, 10. Places still follow the times: x stays first
  // although it was set again, b is gone, and a comes last.
  std::swap(versions[0], versions[2]);
  std::swap(times[0], times[2]);
  EXPECT_EQ(Order(*Merge(ordered)), "xma");
}

TEST_F(JsonReducerTest, ExpiryAndDeletesOfTheRow) {
  for (const int64_t time : {900, 1200}) {
    Document* const doc = NewDoc();
    doc->set(time == 900 ? "old" : "new", time);
    // Written as a change, since a put at 1200 would hide the older version regardless of its age.
    Write(doc, time, false);
  }
  JsonReduceOptions options;
  options.minCellTS = 1000;
  DBTimeRange range;
  options.cellTSRange = &range;
  EXPECT_EQ(Read({}, options), "{new:1200}");
  // The range covers just the versions that were used, so 900 doesn't count yet.
  EXPECT_EQ(range.mints_, 1200);
  // The writes are 1200 - 900 = 300 apart, less than 301, so the older version hadn't run out when
  // the newer one came. It is kept although 900 is below minCellTS.
  options.ttl = 301;
  EXPECT_EQ(Read({}, options), "{new:1200 old:900}") << "the older version was in use until then";
  EXPECT_EQ(range.mints_, 900);
  // Now even the newest write, at 1200, is too old.
  options.minCellTS = 1500;
  EXPECT_EQ(Read({}, options), "none");

  Document* const remove = NewDoc();
  // The 1 only has to be a valid time. The row is stored without full timestamps, so the marker
  // reads back as 2000, from its entry in `times`.
  const TimeAndUniq now{1, 0};
  remove->Times().SetUpdateTime(&now);
  remove->Times().SetDeleteTime(&now);
  Store(remove, false);
  times.emplace_back().Init(2000, 0, 0, 0);
  // Uses default options, so it is the deletion and not the age limit that hides the row.
  EXPECT_EQ(Read(), "none");
  JsonReduceOptions stored;
  stored.keepDeletes = true;
  // A merge that keeps deletes must return an empty document with its delete time, or older
  // versions merged later would show again.
  const Document* const marker = Merge(stored);
  ASSERT_TRUE(marker);
  EXPECT_EQ(Text(*marker), "{}");
  EXPECT_EQ(marker->Times().GetDeleteTime()->Time(), 2000u);
  EXPECT_TRUE(meta.isDelete_);
}

TEST_F(JsonReducerTest, DamagedVersionsAreAnError) {
  Document* const doc = NewDoc();
  doc->set("a", int64_t{1});
  Write(doc, 1);
  Write(doc, 2, false);
  // Shortens the view, not the string. The first version stays intact, so this also checks that an
  // error leaves no partly merged document.
  versions[1].size_ -= 1;
  JsonRCRV2 reducer({});
  Document* merged;
  EXPECT_EQ(reducer.ReduceJson(&arena, versions, times.data(), nullptr, &merged), EINVAL);
  EXPECT_FALSE(merged);

  // The same with documents of which only the header has been read.
  Document* lazy[2];
  for (int i = 0; i < 2; ++i) {
    lazy[i] = Document::Alloc(&arena, true, false);
    ByteReader r(versions[i].data(), static_cast<uint32_t>(versions[i].size()));
    // Parsing succeeds because the header is whole; the missing byte is noticed only when the
    // merge reads on.
    ASSERT_EQ(lazy[i]->ParseFromRowCol(&r, nullptr, 0, false), 0u);
  }
  EXPECT_EQ(reducer.Reduce(&arena, lazy, nullptr, &merged), EINVAL);
  EXPECT_FALSE(merged);
}

// Whatever a version contains, merging must not access memory outside of it.
TEST_F(JsonReducerTest, ChangedBytesDoNoHarm) {
  Document* const put = NewDoc();
  put->set("m.n", int64_t{1});
  put->set("m.o", "text");
  SetNumbers(put, "l", {1, 2});
  Write(put, 10);
  Document* const change = NewDoc();
  change->set("m.n", "other");
  SetNumbers(change, "l", {3});
  change->setDelete("m.o");
  Write(change, 20, false);
  JsonReduceOptions options;
  options.fields = {"l[1]", "m.n"};
  options.isFinalReduce = true;
  // Two reducers, so that damaged bytes pass both through the selection of fields in a final read
  // and through a merge that keeps markers and insertion order.
  JsonRCRV2 reader(options);
  JsonReduceOptions stored;
  stored.keepDeletes = stored.insOrder = true;
  JsonRCRV2 storer(stored);
  // `versions[0]` is a view of this string, so changes made in place reach the merge. Its length
  // must not change.
  string& bytes = *rows[0];
  for (size_t i = 0; i < bytes.size(); ++i) {
    const char original = bytes[i];
    for (int bit = 0; bit < 8; ++bit) {
      // The shift binds tighter than the xor, so exactly one bit is flipped.
      bytes[i] = static_cast<char>(original ^ 1 << bit);
      Arena mergeArena(ArenaDbg::TagMisc);
      Document* merged;
      // The result is ignored on purpose: an error and a document are both fine here, a bad memory
      // access isn't.
      reader.ReduceJson(&mergeArena, versions, times.data(), nullptr, &merged);
      // A merge that succeeds must also give a document that can be walked to compute its size.
      if (storer.ReduceJson(&mergeArena, versions, times.data(), nullptr, &merged) == 0 && merged) {
        EXPECT_GT(merged->GetRowColSerializedSize(true), 0u);
      }
    }
    // Restored so that each variant differs from the valid bytes in a single bit.
    bytes[i] = original;
  }
}

TEST_F(JsonReducerTest, DeepDocuments) {
  string path = "a";
  // Gives 1000 nested maps, counting the root.
  for (int i = 1; i < 1000; ++i) path += ".a";
  for (const int64_t time : {10, 20}) {
    Document* const doc = NewDoc();
    doc->set(path, time);
    Write(doc, time, false);
  }
  const string read = Read();
  // The text ends in 1000 braces. Leaving out the outer 999 puts the innermost "{a:20}" in the 6
  // characters before them.
  EXPECT_EQ(read.substr(read.size() - 999 - 6, 6), "{a:20}");
}

TEST_F(JsonReducerTest, CallbacksFollowTheMerge) {
  Document* const doc = NewDoc();
  doc->set("a.x", int64_t{1});
  doc->set("b", int64_t{2});
  doc->set("c", int64_t{3});
  Write(doc, 7);
  JsonReduceOptions options;
  options.fields = {"a.x", "b", "missing"};
  JsonRCRV2 reducer(options);
  string log;
  JsonRCRV2Callbacks cb;
  // Handed to each callback as its first argument, which lets the lambdas do without captures.
  cb.ctx_ = &log;
  cb.docStartCB_ = [](void* out, const TimeAndUniq* created, const TimeAndUniq*,
                      const TimeAndUniq*) {
    *static_cast<string*>(out) += "start " + std::to_string(created->Time());
  };
  cb.kvStartCB_ = [](void* out, const DocKeyValue* field) {
    *static_cast<string*>(out) += ' ' + string(field->Key().view());
    // A nonzero result skips the field: b gets no end callback and is missing from the merged
    // document.
    return field->Key().equals("b") ? 1 : 0;
  };
  // Also called for a requested field that doesn't exist, then with null.
  cb.kvEndCB_ = [](void* out, const DocKeyValue* merged) {
    *static_cast<string*>(out) += merged ? "=" + Text(*merged) : "=gone";
  };
  cb.docEndCB_ = [](void* out, const Document* merged) {
    *static_cast<string*>(out) += " end " + Text(*merged);
  };
  reducer.AddCallback(cb);
  Document* merged;
  ASSERT_EQ(reducer.ReduceJson(&arena, versions, times.data(), nullptr, &merged), 0);
  // The end of x, "=1", comes before that of its parent, "={x:1}". The field c wasn't requested
  // and causes no calls.
  EXPECT_EQ(log, "start 7 a x=1={x:1} b missing=gone end {a:{x:1}}");
}

// A row as programs see it. Writes are applied to it one after the other.
struct Model {
  std::map<string, Model> fields;
  string value;  // for anything but maps; for arrays, the list of their elements
  bool isMap = true;

  // Expects the writes in ascending order of time, as it keeps no times of its own.
  void Apply(const Document& doc) {
    for (const DocKeyValue* const e : doc) {
      const string name(e->Key().view());
      // A delete time clears the old value before the new one is applied. Without it, maps and
      // arrays join what is there.
      if (e->Times().GetDeleteTime()->IsValid()) fields.erase(name);
      if (e->IsDeleteMarker()) continue;
      const auto old = fields.find(name);
      // A map without a create time merely leads to changes further down. It must not bring the
      // map into being: deleting a.b in an empty row leaves the row empty.
      const bool isCreated = e->Times().GetCreateTime()->IsValid();
      if (e->GetType() == FIELD_TYPE_DOCUMENT) {
        if (isCreated && (old == fields.end() || !old->second.isMap)) fields[name] = Model();
        if (fields.count(name) && fields[name].isMap) fields[name].Apply(*e->GetDocument());
      } else {
        // A nested document that isn't a map is an array, and an old value starts with a bracket
        // only if it was an array too.
        const bool adds =
            e->GetDocument() && old != fields.end() && old->second.value.starts_with('[');
        string text = vexa::fs::Text(*e);
        // Joins the lists as text: "[100" without its closing bracket, a space, and "111]" without
        // its opening one give "[100 111]".
        if (adds)
          text = old->second.value.substr(0, old->second.value.size() - 1) + ' ' + text.substr(1);
        fields[name] = Model{{}, text, false};
      }
    }
  }
  string Text() const {
    if (!isMap) return value;
    string s;
    // The map is sorted by name, which matches the order of fields in merged documents that don't
    // ask for insertion order.
    for (const auto& [name, field] : fields)
      s += (s.empty() ? "" : " ") + name + ':' + field.Text();
    return '{' + s + '}';
  }
};

// Any number of versions, in any order, some of them merged before.
TEST_F(JsonReducerTest, RandomVersionsAgainstAModel) {
  // A fixed seed repeats the same histories in each run, so a failure can be reproduced.
  std::mt19937 rng(5);
  const char* const kPaths[] = {"a", "b", "a.a", "a.b", "b.a", "a.a.a", "a.a.b", "b.a.b"};
  for (int round = 0; round < 3000; ++round) {
    Arena roundArena(ArenaDbg::TagMisc);
    versions.clear();
    times.clear();
    rows.clear();
    Model model;
    string history;
    // One to eight versions, at times from 10 up to at most 17.
    const int64_t end = 11 + static_cast<int64_t>(rng() % 8);
    for (int64_t time = 10; time < end; ++time) {
      Document* const doc = Document::Alloc(&roundArena, true, false);
      for (int i = 0; i < 2; ++i) {
        const char* const path = kPaths[rng() % std::size(kPaths)];
        const int what = static_cast<int>(rng() % 8);
        // Printed on failure; " 12:3a.b" means that at time 12 action 3 was applied to a.b.
        history += ' ' + std::to_string(time) + ':' + std::to_string(what) + path;
        if (what < 3) doc->setDelete(path);
        // The number is unique within a round: the second write at time 12 gives 121.
        if (what >= 3 && what < 5) doc->set(path, 10 * time + i);
        if (what == 5) doc->set(path, "t");
        if (what == 6) SetNumbers(doc, path, {10 * time + i});
        if (what == 7) doc->set(path, Document::Alloc(&roundArena, false, false));
      }
      // A document that only deletes has no create time and is never used as a put.
      const bool replaces = doc->Times().GetCreateTime()->IsValid() && rng() % 8 == 0;
      if (replaces) model = Model();
      if (replaces) history += "!";
      Write(doc, time, replaces);
      model.Apply(*doc);
    }
    if (rng() % 2) {  // some are merged and stored first
      // Picks a run of neighbours while the versions are still sorted by time: with five versions
      // and begin 1, between one and four are merged.
      const size_t begin = rng() % versions.size();
      const size_t n = 1 + rng() % (versions.size() - begin);
      const std::vector<StringRef> allVersions = versions;
      const std::vector<RowColTime> allTimes = times;
      versions = {allVersions.begin() + begin, allVersions.begin() + begin + n};
      times = {allTimes.begin() + begin, allTimes.begin() + begin + n};
      JsonReduceOptions stored;
      // The markers have to survive, since they may hide fields of versions outside the run.
      stored.keepDeletes = true;
      Document* const merged = Merge(stored);
      // Merge works on the members, so these held only the run for that call. Now the full lists
      // return, minus the run.
      versions = allVersions;
      times = allTimes;
      versions.erase(versions.begin() + begin, versions.begin() + begin + n);
      times.erase(times.begin() + begin, times.begin() + begin + n);
      history += " merged " + std::to_string(begin) + '+' + std::to_string(n);
      if (merged) {
        // The merged document can span several times, so it carries full timestamps and its entry
        // in `times` is zero.
        Store(merged, true);
        times.emplace_back().Init(0, 0, 0, 0);
      }
    }
    std::vector<size_t> order(versions.size());
    for (size_t i = 0; i < order.size(); ++i) order[i] = i;
    std::shuffle(order.begin(), order.end(), rng);
    // Copies, because shuffling in place would overwrite entries that are still to be read. One
    // permutation serves both vectors.
    const std::vector<StringRef> v = versions;
    const std::vector<RowColTime> t = times;
    for (size_t i = 0; i < order.size(); ++i) {
      versions[i] = v[order[i]];
      times[i] = t[order[i]];
    }
    const string read = Read();
    // The model can't tell a row that is absent from an empty one, so "none" counts as "{}".
    ASSERT_EQ(read == "none" ? "{}" : read, model.Text()) << history;
  }
}

}  // namespace
}  // namespace vexa::fs
