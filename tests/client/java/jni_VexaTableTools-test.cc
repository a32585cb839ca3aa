// Java programs that use tables. What they do is in tests/java/com/vexa/fs/jni/TableCalls.java.
#include <jni.h>

#include <cerrno>
#include <sstream>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/vexa_jni_put.h"
#include "fs/client/fileclient/cc/java/vexa_jni_row_constraint.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/tables/objects/vexa_c_put.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/common/rowfmt/docfamilies.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/jvm.h"
#include "tests/support/storedrows.h"
#include "tests/support/tablenatives.h"
#include "tests/support/tabletest.h"

namespace vexa::fs {
namespace {

// Runs the methods of the Java class TableCalls against a table in the test cluster and compares
// the texts they return, where an empty one mostly means that nothing went wrong. Make() creates
// the table and gives Java numbers that stand for the client, the table and the root directory, so
// it comes before Run() in each test that has a table. Tests then steer the servers with orders,
// injected faults or forged answers, or write rows through the C interface for Java to find. Two
// tests instead compare what Java objects become once C++ has read them.
class JniTablesTest : public test::TableTest {
 protected:
  static void SetUpTestSuite() {
    SetUpWithUsers();
    test::RegisterTableNatives(test::TestJvm());
  }
  void SetUp() override {
    TableTest::SetUp();
    // This thread doesn't return to Java between tests, so local references would pile up. The
    // frame collects those a test makes, and TearDown() frees them together; tests needn't delete
    // any.
    env_->PushLocalFrame(100);
  }
  void TearDown() override {
    env_->PopLocalFrame(nullptr);
    // Java's numbers are given back here, not by Java. The list is empty in a test that never
    // called Make(), and TablesAreLoaded has already taken back the first one itself.
    for (const jlong handle : handles_) TakeBack(handle);
    // Undoes orders such as "rows 13 3 0", which would otherwise reach into the next test.
    cluster_->Order("rows 0 0 0");
    TableTest::TearDown();
  }

  // Makes a table with a family "f", or one of documents, and tells Java about it.
  void Make(const std::vector<StringRef>& splitKeys = {}, const TableAttr* attr = nullptr) {
    table_ = Create(splitKeys, attr);
    ASSERT_TRUE(table_);
    SchemaCache& schema = Table::Of(*table_).schema();
    // Only a plain table needs a family made by hand; a table of documents already has the one
    // that is looked up below.
    if (!schema.isJson()) {
      ASSERT_EQ(CreateColumnFamily(*client_, table_->primaryFid(), "f", {}, nullptr), 0);
    }
    // Asked for after the family was made, since at(0) needs one to be there.
    family_ = static_cast<int>(schema.Get()->families.at(0).id);
    int err = 0;
    file_ = fs::Open(*client_, client_->GetRootFid(), false, &err);
    ASSERT_TRUE(file_);
    // The table comes first and the directory second; both the call below and TablesAreLoaded rely
    // on this order.
    handles_ = {HandOut(table_), HandOut(file_)};
    const jclass calls = env_->FindClass("com/vexa/fs/jni/TableCalls");
    // Variable arguments aren't converted to the types of the signature, so each one is cast to
    // the exact width: three longs (J) and one int (I).
    env_->CallStaticVoidMethod(calls, env_->GetStaticMethodID(calls, "open", "(JJJI)V"),
                               static_cast<jlong>(NumberOfClient(client_)), handles_[0],
                               handles_[1], jint{family_});
    ASSERT_FALSE(env_->ExceptionCheck());
  }

  // What went wrong in a method of TableCalls.
  template <typename... Args>
  std::string Run(const char* method, const char* signature, Args... args) {
    // The arguments go to JNI unchecked, so callers pass JNI types that fit the signature.
    const jclass calls = env_->FindClass("com/vexa/fs/jni/TableCalls");
    const auto text = static_cast<jstring>(env_->CallStaticObjectMethod(
        calls, env_->GetStaticMethodID(calls, method, signature), args...));
    if (env_->ExceptionCheck()) {
      env_->ExceptionDescribe();
      env_->ExceptionClear();
      return "an exception";
    }
    std::string result;
    FromJava(env_, text, &result);
    return result;
  }
  std::string Run(const char* method) { return Run(method, "()Ljava/lang/String;"); }
  // Encoded rows can hold any bytes, zeros included, so they travel as a byte array and not as a
  // Java string.
  std::string RunWith(const char* method, const std::string& bytes) {
    return Run(method, "([B)Ljava/lang/String;", ToJavaBytes(env_, bytes));
  }

  int Put(const std::string& key, const std::string& value, PutType type = TYPE_PUT_ROW) {
    // The put lives in this function, so the call has to be done with it before returning. It
    // blocks and flushes, and a scan that follows can count on the row.
    VexaCPut put(key, type);
    put.rc.FindOrAddFamily("f").id = family_;
    put.addCell("f", "q", value, kRowColDefaultVersion, false);
    std::vector<ApiCommonPut*> list = {&put};
    return apiCommonPutOrDelete(&list, table_.get(), {.shouldFlush = true, .shouldBlock = true});
  }

  JNIEnv* const env_ = test::TestJvm();
  InodeRef table_, file_;
  std::vector<jlong> handles_;  // Java's
  int family_ = 0;
};

// Java's puts reach the server as the same bytes as those of C programs.
TEST_F(JniTablesTest, PutsAreEncodedLikeThoseOfC) {
  // Each cell reads "family column version value": "1 a 7 x" puts x in column a of family 1 at
  // version 7. A "-" stands for no column, version 0 for the default one, and the value "!" also
  // sets the last argument of addCell. Rows.put gets the same texts, so both sides start from
  // equal input.
  const struct {
    int type;
    std::vector<std::string> cells;
  } cases[] = {
      {TYPE_PUT_ROW, {"1 a 7 x", "1 a 5 y", "1 b 0 z", "3 c 1 "}},
      {TYPE_PUT_ROW_ASYNC, {"1 a 7 x", "1 a 5 y", "1 b 0 z", "3 c 1 "}},
      {TYPE_PUT_ROW_BUFFERED, {"2 - 7 x"}},
      {TYPE_DELETE_CELLS, {"1 a 7 !", "1 b 8 ", "3 - 9 "}},
      {TYPE_DELETE_CELLS_BUFFERED, {"1 - 9 !"}},
      {TYPE_DELETE_COLUMN_ASYNC, {"1 a 7 ", "2 - 8 "}},
      {TYPE_DELETE_EXACT_ASYNC, {"1 a 7 !", "1 b 8 !"}},
      {TYPE_DELETE_ROW, {}},
      {TYPE_PUT_ROW, {}},
  };
  // Gives the encoded row followed by the id, length and range of versions of each family, so that
  // a difference in these shows up as well as one in the bytes.
  const auto encode = [](ApiCommonPut* put) {
    std::string bytes;
    RowWriter row(AppendToString, &bytes, false);
    row.Reset();
    EXPECT_EQ(ParseRow(put, &row), 0);
    for (const auto& f : row.families) {
      bytes += "|" + std::to_string(f.id) + " " + std::to_string(f.length) + " " +
               std::to_string(f.minTs) + " " + std::to_string(f.maxTs);
    }
    return bytes;
  };
  const jclass rows = env_->FindClass("com/vexa/fs/jni/Rows");
  const jmethodID make = env_->GetStaticMethodID(
      rows, "put", "(ILjava/lang/String;[Ljava/lang/String;)Lcom/vexa/fs/jni/VexaPut;");
  for (const auto& c : cases) {
    VexaCPut expected("key", static_cast<PutType>(c.type));
    const jobjectArray cells = env_->NewObjectArray(static_cast<jsize>(c.cells.size()),
                                                    env_->FindClass("java/lang/String"), nullptr);
    // When this vector grows, the inner ones are moved but their strings stay where they are, so
    // references held by the put remain valid. The inner ones keep their four strings throughout.
    std::vector<std::vector<std::string>> kept;  // the C put refers to them
    for (size_t i = 0; i < c.cells.size(); ++i) {
      env_->SetObjectArrayElement(cells, static_cast<jsize>(i), ToJava(env_, c.cells[i].c_str()));
      std::istringstream text(c.cells[i]);
      std::vector<std::string>& cell = kept.emplace_back(4);
      // A trailing space leaves the last part empty: "3 - 9 " becomes "3", "-", "9" and "".
      for (std::string& part : cell) std::getline(text, part, ' ');
      if (cell[1] == "-") cell[1] = "";
      const int64_t ts = std::stol(cell[2]);
      // The number serves as the name too, so further cells of a family find the entry made by the
      // first.
      expected.rc.FindOrAddFamily(cell[0]).id = std::stoi(cell[0]);
      expected.addCell(cell[0], cell[1], cell[3], ts ? ts : kRowColDefaultVersion, cell[3] == "!");
    }
    const jobject object =
        env_->CallStaticObjectMethod(rows, make, jint{c.type}, ToJava(env_, "key"), cells);
    ASSERT_FALSE(env_->ExceptionCheck());
    VexaJniPut put(env_, object);
    // Comes before encode(), which parses what was prepared here.
    ASSERT_EQ(put.Encode(false), 0);
    EXPECT_EQ(encode(&put), encode(&expected)) << "type " << c.type;
    EXPECT_EQ(put.getKey().view(), "key");
  }
}

TEST_F(JniTablesTest, RowsArePutAndRead) {
  Make({"b"});
  EXPECT_EQ(Run("rows"), "");
}

TEST_F(JniTablesTest, RowsAreChangedInPlace) {
  Make();
  EXPECT_EQ(Run("changes"), "");
}

TEST_F(JniTablesTest, ScansFindTheRowsOfC) {
  // Rows a and b lie in the first tablet and c to g in the second, so a scan from b has to cross
  // from one to the other.
  Make({"c"});
  std::string expected;
  for (const char* key : {"a", "b", "c", "d", "e", "f", "g"}) {
    ASSERT_EQ(Put(key, "v" + std::string(key)), 0);
    // The scan starts at b, so a is stored but not expected: the text is "b=vb,c=vc," and so on up
    // to "g=vg,".
    if (*key > 'a') expected += std::string(key) + "=v" + key + ",";
  }
  EXPECT_EQ(Run("scan", "(Ljava/lang/String;Ljava/lang/String;)Ljava/lang/String;",
                ToJava(env_, "b"), ToJava(env_, expected.c_str())),
            "");
}

TEST_F(JniTablesTest, ScansPassNoRowOver) {
  Make();
  EXPECT_EQ(Run("fullHeap"), "");
}

TEST_F(JniTablesTest, LostRowsAreToldOnce) {
  Make();
  cluster_->Order("rows 13 3 0");
  EXPECT_EQ(Run("lost"), "");
  for (const bool flushFirst : {false, true}) {
    // Ordered anew for each round, as the error of the round before has been told by then.
    cluster_->Order("rows 13 1 0");
    EXPECT_EQ(Run("lostByAnother", "(Z)Ljava/lang/String;", jboolean{flushFirst}), "");
  }
  cluster_->Order("rows 13 2 0");
  // The first flush tells the error, 13, and the second gives 0, as it must not be told twice.
  EXPECT_EQ(Run("lostByTwo"), "-5 0, flush 13 0");
}

// The sign tells programs whether a whole request was refused or only a row.
TEST_F(JniTablesTest, ErrorsHaveTheirSigns) {
  Make();
  const auto told = [&](const char* call) {
    return Run("told", "(Ljava/lang/String;)Ljava/lang/String;", ToJava(env_, call));
  };
  // Mostly a refused request gives a positive number, such as 13 for a get with EACCES. Scans
  // differ: the same status gives -13, and of those tried only ENOSPC stays positive. The last two
  // entries have no procedure, as they must fail without any help from a server.
  const struct {
    const char* call;
    int procedure, status, told;
  } refused[] = {
      {"get", GetProc, EACCES, EACCES},
      {"get", GetProc, EINVAL, EINVAL},
      {"get", GetProc, EOPNOTSUPP, EOPNOTSUPP},
      {"scan", ScanProc, EACCES, -EACCES},
      {"scan", ScanProc, EINVAL, -EINVAL},
      {"scan", ScanProc, EFBIG, -EFBIG},
      {"scan", ScanProc, EOPNOTSUPP, -EOPNOTSUPP},
      {"scan", ScanProc, ENOSPC, ENOSPC},
      {"put", PutProc, EACCES, EACCES},
      {"callback", PutProc, EINVAL, EINVAL},
      {"append", AppendProc, EINVAL, EINVAL},
      {"increment", IncrementProc, EINVAL, EINVAL},
      {"check", CheckAndPutProc, EINVAL, EINVAL},
      {"update", UpdateAndGetProc, EINVAL, EINVAL},
      {"append of a deletion", 0, 0, -EINVAL},
      {"check of a buffered put", 0, 0, -EINVAL},
  };
  for (const auto& c : refused) {
    if (c.procedure) {
      cluster_->Inject(
          {.program = DBServerProgramId, .procedure = c.procedure, .status = c.status});
    }
    EXPECT_EQ(told(c.call), std::to_string(c.told)) << c.call << " " << c.status;
  }

  // Requests that succeed although their row fails, or whose answer lacks the row.
  const auto answer = [&](int procedure, auto reply) {
    reply.set_status(0);
    cluster_->Inject(
        {.program = DBServerProgramId, .procedure = procedure, .body = reply.SerializeAsString()});
  };
  GetResponse row;
  for (const int status : {EACCES, EINVAL, EFBIG}) {
    row.clear_rows();
    row.add_rows()->set_row_status(status);
    answer(GetProc, row);
    EXPECT_EQ(told("get"), std::to_string(-status));
  }
  // The request for several tablets is refused, and the client has to fall back to single gets.
  // The row still holds EFBIG from the last round above, and getting -EFBIG instead of EACCES
  // shows that the fallback was used.
  cluster_->Inject(
      {.program = DBServerProgramId, .procedure = MultiTabletGetProc, .status = EACCES});
  answer(GetProc, row);
  EXPECT_EQ(told("multi-get"), std::to_string(-EFBIG));
  // An answer without any row counts as a failed row, hence the negative sign here and for the
  // other empty answers.
  answer(GetProc, GetResponse());
  EXPECT_EQ(told("get"), std::to_string(-EINVAL));
  answer(PutProc, PutResponse());
  EXPECT_EQ(told("put"), std::to_string(-EINVAL));
  answer(PutProc, PutResponse());
  EXPECT_EQ(told("callback"), std::to_string(-EINVAL));
  answer(AppendProc, AppendResponse());
  EXPECT_EQ(told("append"), std::to_string(-EINVAL));

  // The cluster no longer knows who has the tablet.
  const uint32_t cid = Table::Of(*table_).tablets().Find("k")->fid_.cid;
  cluster_->Inject(
      {.program = ZuveProgramId, .procedure = zuve::ContainerLookupProc, .times = -1, .body = ""});
  // With the entry still cached, calls would go to the known server and succeed. Without it they
  // have to look the container up and get an empty answer.
  client_->cidCache().RemoveEntryForCid(cid);
  for (const char* call :
       {"get", "multi-get", "scan", "put", "callback", "append", "increment", "check", "update"}) {
    EXPECT_EQ(told(call), std::to_string(-ENODEV)) << call;
  }
}

TEST_F(JniTablesTest, FamiliesHaveNamesAndIds) {
  Make();
  EXPECT_EQ(Run("schema", "(Ljava/lang/String;)Ljava/lang/String;", ToJava(env_, "f")), "");
}

TEST_F(JniTablesTest, NothingIsSentForBadArguments) {
  Make();
  cluster_->Log();
  EXPECT_EQ(Run("refused"), "");
  for (const int procedure :
       {PutProc, GetProc, ScanProc, AppendProc, IncrementProc, CheckAndPutProc, UpdateAndGetProc}) {
    // No request at all shows that the arguments were refused in the client and not by a server.
    EXPECT_EQ(Requests(procedure), 0u) << procedure;
  }
}

TEST_F(JniTablesTest, DocumentsComeInBuffersOfEachKind) {
  TableAttr attr;
  attr.set_json(true);
  Make({}, &attr);
  EXPECT_EQ(RunWith("documents", std::string(jsondeleteCFBuf().view())), "");
}

TEST_F(JniTablesTest, TablesAreLoaded) {
  Make();
  // One row encoded in C++, with the value "enc" in column q. The writer needs the family first,
  // then the column, then the value.
  std::string record;
  RowWriter row(AppendToString, &record, false);
  row.Reset();
  row.BeginFamily(family_);
  row.encoder.PutColumn("q", 1);
  row.encoder.PutValue(kRowColDefaultVersion, true);
  row.encoder.PutBinary("enc", 3);
  EXPECT_EQ(RunWith("load", record), "");
  // Java's number for the table goes away between the two calls, so endLoad has to finish without
  // it. table_ still holds the table for the reading below.
  TakeBack(handles_[0]);
  EXPECT_EQ(Run("endLoad"), "");
  std::string found;
  for (const auto& [key, cells] : test::ReadStoredRows(cluster_, table_.get())) {
    const std::string& value = cells.at(0).value;
    // Long values are shown by their size, which keeps the 100000 bytes of row b out of the text.
    found += key + "=" + (value.size() > 3 ? std::to_string(value.size()) : value) + ",";
  }
  EXPECT_EQ(found, "a=va,b=100000,d=enc,e=enc,");
}

TEST_F(JniTablesTest, IndexesAreAwaited) {
  Make({"m"});
  EXPECT_EQ(Run("indexes"), "");
}

// Fields that lie in others aren't asked for.
TEST_F(JniTablesTest, CoveredFieldsAreLeftOut) {
  TableAttr attr;
  attr.set_json(true);
  Make({}, &attr);
  const jclass rows = env_->FindClass("com/vexa/fs/jni/Rows");
  // The size has to match the number of names below; an index past the end raises a Java
  // exception.
  const jobjectArray names = env_->NewObjectArray(6, env_->FindClass("java/lang/String"), nullptr);
  jsize i = 0;
  for (const char* name : {"b", "a.c", "a", "a.c", "c.y", "c.x"}) {
    env_->SetObjectArrayElement(names, i++, ToJava(env_, name));
  }
  const jobject wanted = env_->CallStaticObjectMethod(
      rows,
      env_->GetStaticMethodID(rows, "columns",
                              "(I[Ljava/lang/String;)Lcom/vexa/fs/jni/VexaRowConstraint;"),
      jint{7}, names);
  ASSERT_FALSE(env_->ExceptionCheck());
  VexaJniRowConstraint constraint;
  ASSERT_EQ(constraint.Read(env_, wanted, Table::Of(*table_), true), 0);
  RowConstraint message;
  constraint.encodeRowConstraintMsg(&message, true, false);
  std::string found;
  // Six names become four: "a" covers both "a.c", while c.x and c.y stay because "c" itself wasn't
  // asked for. They come out sorted.
  for (const std::string& name : message.qualifiers(0).qualifiers()) found += name + " ";
  EXPECT_EQ(found, "a b c.x c.y ");
  // The 7 is the family that was passed to Rows.columns above.
  EXPECT_EQ(message.qualifiers(0).family(), 7);
  EXPECT_FALSE(message.has_mintimestamp() || message.has_maxtimestamp());
}

}  // namespace
}  // namespace vexa::fs
