// The natives that administer tables, called as the JVM calls them: which request each sends, and
// what Java gets.
#include <jni.h>
#include <unistd.h>

#include <cerrno>
#include <functional>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/java/javafile.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/client/fileclient/cc/tables/dbclient/replicas.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletmap.h"
#include "fs/proto/ondrel.pb.h"
#include "fs/proto/programs.h"
#include "tests/support/jvm.h"
#include "tests/support/tablenatives.h"
#include "tests/support/tabletest.h"

// These tests call the exported JNI functions straight from C++ and check both ends: the requests
// that reach the test cluster, and the return value and error object that Java would get. The
// macro declares each function under its exported symbol and gives it a short name. The fixture
// supplies a client number, an error object and helpers that convert arguments, parse returned
// messages and read the error. A typical test injects a status or reply into the cluster, calls a
// native, then looks at the error, which also puts a fresh error object in place for the next
// call.
#define NATIVE(type, name, ...)                                                          \
  extern "C" type Java_com_vexa_fs_jni_VexaClient_##name(JNIEnv*, jobject, jlong client, \
                                                         __VA_ARGS__);                   \
  static const auto name = Java_com_vexa_fs_jni_VexaClient_##name

// The macro adds the environment, the object and the client number, so these lists start after
// them. Symbols with C linkage carry no parameter types, so the linker doesn't notice a list that
// differs from the definition: change both together.
NATIVE(jlong, opentable, jstring path, jobject error, jobject user);
NATIVE(jlong, opentablewithfid, jstring fid, jobject error, jobject user);
NATIVE(jint, closeFile, jlong table, jboolean flush);
NATIVE(jstring, createtable, jstring path, jstring owner, jbyteArray attr, jbyteArray aces,
       jint mode, jobjectArray keys, jboolean needServer, jint audit, jobject error, jobject user);
NATIVE(void, modifytableattr, jstring path, jbyteArray attr, jbyteArray aces, jboolean genUuid,
       jint op, jobject error, jobject user);
NATIVE(jbyteArray, gettablebasicattrs, jstring path, jobject error, jobject user);
NATIVE(jbyteArray, gettableattr, jstring path, jobject error, jobject user);
NATIVE(void, createcolumnfamily, jstring path, jstring name, jbyteArray family, jobject error,
       jobject user);
NATIVE(void, modifycolumnfamily, jstring path, jstring name, jbyteArray family, jint op,
       jobject error, jobject user);
NATIVE(void, deletecolumnfamily, jstring path, jstring name, jobject error, jobject user);
NATIVE(jbyteArray, listcolumnfamily, jstring path, jboolean aces, jboolean cached, jobject error,
       jobject user);
NATIVE(jint, addtablereplica, jstring path, jbyteArray desc, jbyteArray setup, jobject error,
       jobject user);
NATIVE(void, edittablereplica, jstring path, jstring cluster, jstring replica, jstring topic,
       jboolean allCfs, jbyteArray desc, jobject error, jobject user);
NATIVE(void, removetablereplica, jstring path, jbyteArray desc, jobject error, jobject user);
NATIVE(jbyteArray, listtablereplicas, jstring path, jboolean stats, jboolean all, jboolean refresh,
       jboolean indexes, jboolean compactInfo, jobject error, jobject user);
NATIVE(void, addtableupstream, jstring path, jbyteArray desc, jobject error, jobject user);
NATIVE(void, removetableupstream, jstring path, jbyteArray desc, jobject error, jobject user);
NATIVE(jbyteArray, listtableupstreams, jstring path, jobject error, jobject user);
NATIVE(void, splittableregion, jstring fid, jboolean ignoreTooSmall, jobject error);
NATIVE(void, packtableregion, jstring fid, jint type, jobject error);
NATIVE(void, mergetableregion, jstring fid, jobject error);
NATIVE(jbyteArray, tabletstat, jstring fid, jobject error);
NATIVE(jbyteArray, gettablets, jstring path, jbyteArray start, jbyteArray end, jboolean usage,
       jboolean prefetch, jobject error, jobject user);
NATIVE(jbyteArray, gettabletswithfid, jstring fid, jbyteArray start, jbyteArray end, jboolean usage,
       jboolean prefetch, jobject error, jobject user);
NATIVE(jbyteArray, gettablestats, jstring path, jstring index, jobject error, jobject user);
NATIVE(jbyteArray, getscanrangestats, jstring path, jstring index, jbyteArray start, jbyteArray end,
       jobject error, jobject user);

namespace vexa::fs {
namespace {

using std::string;

// Writes a fid the way the natives read it, as three numbers joined by dots: 5, 32 and 131 become
// "5.32.131". Text with only two numbers, such as "1.2", is refused with EINVAL in the tests
// below.
string Text(const Fid& fid) {
  return std::to_string(fid.cid) + "." + std::to_string(fid.cinum) + "." + std::to_string(fid.uniq);
}

class JniTableAdminTest : public test::TableTest {
 protected:
  static void SetUpTestSuite() {
    TableTest::SetUpTestSuite();
    test::RegisterTableNatives(test::TestJvm());
  }
  void SetUp() override {
    TableTest::SetUp();
    // Nothing returns to Java between the calls, so local references would pile up. The frame
    // gathers those of one test, and TearDown frees them together. The class and the error object
    // are made after the push and so belong to it, which is why they are set again for each test.
    env_->PushLocalFrame(2000);
    // The natives take the client as a number, not a pointer or a Java object.
    client = static_cast<jlong>(NumberOfClient(client_));
    class_ = env_->FindClass("com/vexa/fs/jni/ErrorValue");
    ForgetError();
  }
  void TearDown() override {
    env_->PopLocalFrame(nullptr);
    TableTest::TearDown();
  }

  // AllocObject runs no constructor, so the fields start as zero, which the tests read as no
  // error.
  void ForgetError() { error = env_->AllocObject(class_); }
  int Field(const char* name) {
    return env_->GetIntField(error, env_->GetFieldID(class_, name, "I"));
  }
  // The error of the calls since the last look; 0 for none.
  int Error() {
    const int err = Field("error");
    // A new object keeps an old error from being taken for that of the next call. The other fields
    // go with the old one, so a test that needs them must read them before calling this.
    ForgetError();
    return err;
  }

  jstring Str(const string& text) { return ToJava(env_, text.c_str()); }
  jbyteArray Bytes(const string& bytes) { return ToJavaBytes(env_, bytes); }
  jbyteArray Bytes(const MessageLite& message) { return Bytes(message.SerializeAsString()); }
  jobjectArray Arrays(const std::vector<const char*>& items) {
    const auto array =
        env_->NewObjectArray(static_cast<jsize>(items.size()), env_->FindClass("[B"), nullptr);
    for (size_t i = 0; i < items.size(); ++i) {
      // A null item leaves its slot null, so that a test can pass a list with a missing key.
      if (items[i])
        env_->SetObjectArrayElement(array, static_cast<jsize>(i), Bytes(string(items[i])));
    }
    return array;
  }
  template <typename Message>
  Message Parse(jbyteArray array) {
    string bytes;
    Message message;
    // An ASSERT can't be used in a function that returns a value, so after a failure the caller
    // still gets a message, perhaps an empty one. The error is read with Field, which leaves it in
    // place for the test to check.
    EXPECT_TRUE(FromJava(env_, array, &bytes)) << "error " << Field("error");
    EXPECT_TRUE(message.ParseFromString(bytes));
    return message;
  }

  static void Answer(int procedure, const MessageLite& reply) {
    cluster_->Inject(
        {.program = DBServerProgramId, .procedure = procedure, .merge = reply.SerializeAsString()});
  }
  // Gives the latest logged request of a procedure. If there is none, the test fails but goes on
  // with an empty message, since back() on an empty list would be undefined.
  template <typename Request>
  static Request Last(int procedure, int program = DBServerProgramId) {
    const auto requests = cluster_->Requests(program, procedure);
    EXPECT_FALSE(requests.empty());
    return requests.empty() ? Request() : requests.back().As<Request>();
  }

  JNIEnv* const env_ = test::TestJvm();
  const jobject self = nullptr;
  jlong client = 0;
  jclass class_ = nullptr;
  jobject error = nullptr;
};

// Each entry is called three times: without a path, with a refusing server, and normally. The
// entries run in order on the same table, so a family is created before it is modified, listed and
// deleted, and a replica or upstream is added before it is listed and removed.
TEST_F(JniTableAdminTest, EachSendsItsRequest) {
  const InodeRef table = Create({"m"});
  TabletRef tablet;
  // The split key "m" gives two tablets, and the empty key lies in the first. Its fid is needed by
  // the stat entry, whose native takes a fid instead of a path.
  ASSERT_EQ(Table::Of(*table).tablets().GetTabletEntry("", &tablet), 0);
  const jbyteArray none = Bytes(string());
  ColumnFamilyAttr family;
  TableReplicaDesc replica;
  replica.set_clustername("other");
  replica.set_tablepath("/replica");
  TableUpstreamDesc upstream;
  upstream.set_clustername("other");
  upstream.set_tablepath("/source");
  const auto e = env_;
  const struct {
    const char* name;
    int procedure;
    std::function<void(jstring path)> call;
  } kCalls[] = {
      {"create", TableCreateProc,
       [&](jstring path) {
         // The table at path_ exists already, so creating needs another name. A null path is
         // handed on as null to keep the first of the three calls meaningful.
         const jstring made = path ? Str(path_ + "2") : nullptr;
         createtable(e, self, client, made, nullptr, none, none, 0644, nullptr, false, -1, error,
                     nullptr);
       }},
      {"schema", GetTableSchemaProc,
       [&](jstring path) { gettableattr(e, self, client, path, error, nullptr); }},
      {"attributes", AttrModifyProc,
       [&](jstring path) {
         modifytableattr(e, self, client, path, none, none, true, SPOP_NONE, error, nullptr);
       }},
      {"create family", ColumnFamilyCreateProc,
       [&](jstring path) {
         createcolumnfamily(e, self, client, path, Str("f"), Bytes(family), error, nullptr);
       }},
      {"modify family", ColumnFamilyModifyProc,
       [&](jstring path) {
         modifycolumnfamily(e, self, client, path, Str("f"), none, SPOP_SET, error, nullptr);
       }},
      {"list families", ColumnFamilyScanProc,
       [&](jstring path) { listcolumnfamily(e, self, client, path, true, true, error, nullptr); }},
      {"delete family", ColumnFamilyDeleteProc,
       [&](jstring path) { deletecolumnfamily(e, self, client, path, Str("f"), error, nullptr); }},
      {"add replica", TableReplicaAddProc,
       [&](jstring path) {
         addtablereplica(e, self, client, path, Bytes(replica), nullptr, error, nullptr);
       }},
      {"edit replica", TableReplicaEditProc,
       [&](jstring path) {
         edittablereplica(e, self, client, path, Str("other"), Str("/replica"), Str(""), false,
                          Bytes(replica), error, nullptr);
       }},
      {"list replicas", TableReplicaListProc,
       [&](jstring path) {
         listtablereplicas(e, self, client, path, false, false, false, false, false, error,
                           nullptr);
       }},
      {"remove replica", TableReplicaRemoveProc,
       [&](jstring path) {
         removetablereplica(e, self, client, path, Bytes(replica), error, nullptr);
       }},
      {"add upstream", TableUpstreamAddProc,
       [&](jstring path) {
         addtableupstream(e, self, client, path, Bytes(upstream), error, nullptr);
       }},
      {"list upstreams", TableUpstreamListProc,
       [&](jstring path) { listtableupstreams(e, self, client, path, error, nullptr); }},
      {"remove upstream", TableUpstreamRemoveProc,
       [&](jstring path) {
         removetableupstream(e, self, client, path, Bytes(upstream), error, nullptr);
       }},
      {"tablets", TabletLookupProc,
       [&](jstring path) {
         gettablets(e, self, client, path, none, none, false, false, error, nullptr);
       }},
      {"stat", TabletStatProc,
       [&](jstring path) {
         // Here the path only tells whether the argument should be null.
         tabletstat(e, self, client, path ? Str(Text(tablet->fid_)) : nullptr, error);
       }},
  };
  for (const auto& c : kCalls) {
    SCOPED_TRACE(c.name);
    cluster_->Log();
    // A missing path must be turned down before anything is sent, hence EINVAL and no request.
    c.call(nullptr);
    EXPECT_EQ(Error(), EINVAL);
    EXPECT_EQ(Requests(c.procedure), 0u);
    // The status of the server has to reach the Java error object unchanged.
    cluster_->Inject({.program = DBServerProgramId, .procedure = c.procedure, .status = EACCES});
    c.call(Str(path_));
    EXPECT_EQ(Error(), EACCES);
    cluster_->Heal();
    c.call(Str(path_));
    EXPECT_EQ(Error(), 0);
    // One request was refused and one succeeded. A higher count would mean that a native retries
    // after EACCES or sends its request twice.
    EXPECT_EQ(Requests(c.procedure), 2u);
  }
}

TEST_F(JniTableAdminTest, TablesStayOpenUntilTheyAreClosed) {
  const Fid fid = Create()->primaryFid();
  // The root exists but is no table, so this is EINVAL, while an absent path gives ENOENT. A
  // failed open returns 0, which is therefore never a valid number here.
  EXPECT_EQ(opentable(env_, self, client, Str("/"), error, nullptr), 0);
  EXPECT_EQ(Error(), EINVAL);
  EXPECT_EQ(opentable(env_, self, client, Str("/absent"), error, nullptr), 0);
  EXPECT_EQ(Error(), ENOENT);
  EXPECT_EQ(opentablewithfid(env_, self, client, Str("1.2"), error, nullptr), 0);
  EXPECT_EQ(Error(), EINVAL);

  const jlong byPath = opentable(env_, self, client, Str(path_), error, nullptr);
  ASSERT_NE(byPath, 0);
  const jlong byFid = opentablewithfid(env_, self, client, Str(Text(fid)), error, nullptr);
  // The same table is opened three times and each number is closed by itself. Only the first two
  // are made writers below; this one stays a reader.
  const jlong reader = opentablewithfid(env_, self, client, Str(Text(fid)), error, nullptr);
  EXPECT_EQ(Error(), 0);

  // A failure in the background is reported to callers that can pass it on: once by each number
  // that may have lost rows, and if they were lost and not refused, also to another one.
  Table& table = Table::Of(*InodeOf(byPath));
  for (const jlong number : {byPath, byFid}) EXPECT_EQ(FileOf(number)->AddWriter(), 0);
  table.flushErrors().Record(getuid(), EACCES);
  // ENOSPC means rows were lost, so it reaches even the reader's close below, although it is
  // recorded under 2002 and not under this process's user. The EACCES entries are refusals and the
  // reader doesn't get them.
  table.flushErrors().Record(2002, ENOSPC);
  table.flushErrors().Record(2003, EACCES);
  // Asking for statistics in between succeeds and doesn't use up the recorded failures: the closes
  // that follow still report them.
  EXPECT_TRUE(gettablestats(env_, self, client, Str(path_), nullptr, error, nullptr));
  EXPECT_EQ(Error(), 0);
  EXPECT_EQ(closeFile(env_, self, client, byPath, true), EACCES);
  EXPECT_EQ(closeFile(env_, self, client, byFid, true), EACCES);
  EXPECT_EQ(closeFile(env_, self, client, reader, true), ENOSPC);
  // The number was given up by the close before, so a second one finds no table.
  EXPECT_EQ(closeFile(env_, self, client, reader, true), EINVAL);
}

TEST_F(JniTableAdminTest, TablesAreMade) {
  TableAttr attr;
  attr.set_json(true);
  const auto make = [&](jobjectArray keys, const char* owner, bool needServer) {
    return createtable(env_, self, client, Str(path_), owner ? Str(owner) : nullptr, Bytes(attr),
                       Bytes(TableAces()), 0640, keys, needServer, -1, error, nullptr);
  };
  // A null among the split keys is refused before the table is made, or the next call with the
  // same path would end in EEXIST.
  EXPECT_EQ(make(Arrays({"b", nullptr}), nullptr, true), nullptr);
  EXPECT_EQ(Error(), EINVAL);
  string server;
  // With needServer the native returns text, of which only the colon is checked. The calls that
  // fail return null instead.
  ASSERT_TRUE(FromJava(env_, make(Arrays({"b", "m"}), nullptr, true), &server));
  EXPECT_EQ(Error(), 0);
  EXPECT_NE(server.find(':'), string::npos);
  EXPECT_EQ(make(nullptr, nullptr, false), nullptr);
  EXPECT_EQ(Error(), EEXIST);

  const auto attrs =
      Parse<OpenBasicAttrs>(gettablebasicattrs(env_, self, client, Str(path_), error, nullptr));
  // An unset field can read as false too, so has_isolt shows that the value was really filled in.
  EXPECT_TRUE(attrs.isjson() && attrs.has_isolt() && !attrs.isolt());
  const jbyteArray none = Bytes(string());
  for (const bool prefetch : {false, true}) {
    const auto tablets = Parse<TabletLookupResponse>(
        gettablets(env_, self, client, Str(path_), none, none, true, prefetch, error, nullptr));
    ASSERT_EQ(tablets.desc_size(), 3);
    // Two split keys make three tablets: the first starts at the empty key, the others at "b" and
    // "m", which joined in order give "bm".
    EXPECT_EQ(tablets.desc(1).startkey() + tablets.desc(2).startkey(), "bm");
    EXPECT_TRUE(tablets.desc(2).has_spaceusage());
  }
}

TEST_F(JniTableAdminTest, ServersSayWhichPolicyRefuses) {
  Create();
  ColumnFamilyCreateResponse refusal;
  refusal.set_status(EPERM);
  // The reply carries both a plain status, EPERM, and a more exact code. Java must get the exact
  // one, along with the number of the policy.
  refusal.mutable_eerror()->set_ecode(ErrSecurityPolicyTaggingNotAllowed);
  refusal.mutable_eerror()->set_esecuritypolicyid(77);
  Answer(ColumnFamilyCreateProc, refusal);
  createcolumnfamily(env_, self, client, Str(path_), Str("f"), Bytes(string()), error, nullptr);
  // This has to come before Error(), which replaces the object and with it the policy number.
  EXPECT_EQ(Field("securityPolicyId"), 77);
  EXPECT_EQ(Error(), ErrSecurityPolicyTaggingNotAllowed);
}

TEST_F(JniTableAdminTest, FamiliesAreListed) {
  const InodeRef table = Create();
  createcolumnfamily(env_, self, client, Str(path_), Str("f"), Bytes(string()), error, nullptr);
  const auto list = [&](bool aces, bool cached) {
    return Parse<ColumnFamilyScanResponse>(
        listcolumnfamily(env_, self, client, Str(path_), aces, cached, error, nullptr));
  };
  EXPECT_EQ(list(true, false).cfattrlist_size(), 1);
  for (const bool cached : {true, false}) {
    cluster_->Log();
    EXPECT_EQ(list(false, cached).cfattrlist(0).schfamily().name(), "f");
    // Without aces the cached flag decides: the client answers from what it holds and sends
    // nothing, or asks the server once.
    EXPECT_EQ(Requests(ColumnFamilyScanProc), cached ? 0u : 1u);
  }
  // A server may leave out which table they belong to.
  ColumnFamilyScanResponse reply;
  reply.set_status(0);
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = ColumnFamilyScanProc,
                    .body = reply.SerializeAsString()});
  // Asking for aces goes to the server even though cached is true, so the injected reply is used.
  // It names no table, and the native fills in the fid of the table it was called for.
  EXPECT_EQ(Fid(list(true, true).tablefid()), table->primaryFid());
}

TEST_F(JniTableAdminTest, ReplicasReportWhatTheirKindGets) {
  Create();
  const struct {
    const char* kind;
    int outcome;
  } kCases[] = {{"ChangeLog", CLOG_GATEWAYS_NOT_CONFIGURED},
                {"vexadb.si", SI_INCL_FIELD_SPANS_MULTI_CF},
                {"VexaDB", DC_SUPPORTED_NOT_ENABLED},
                {"", DC_SUPPORTED_NOT_ENABLED}};
  // One refusal carries three different outcomes, and the class name of the replica decides which
  // of them is returned: cloginfo for "ChangeLog", siinfo for "vexadb.si", dcinfo for "VexaDB" and
  // for no name. The error is EPERM in each case.
  TableReplicaAddResponse refusal;
  refusal.set_status(EPERM);
  refusal.set_dcinfo(DC_SUPPORTED_NOT_ENABLED);
  refusal.set_cloginfo(CLOG_GATEWAYS_NOT_CONFIGURED);
  refusal.set_siinfo(SI_INCL_FIELD_SPANS_MULTI_CF);
  for (const auto& [kind, outcome] : kCases) {
    TableReplicaDesc desc;
    // The empty kind leaves the field unset instead of setting it to an empty string.
    if (*kind) desc.set_replicaclassname(kind);
    Answer(TableReplicaAddProc, refusal);
    EXPECT_EQ(addtablereplica(env_, self, client, Str(path_), Bytes(desc), nullptr, error, nullptr),
              outcome);
    EXPECT_EQ(Error(), EPERM);
  }
  // A lone 0xff is the start of a number that never ends, so it can't be parsed as a message. The
  // native then returns 0 and sets EINVAL.
  const jbyteArray broken = Bytes(string("\xff"));
  EXPECT_EQ(addtablereplica(env_, self, client, Str(path_), broken, nullptr, error, nullptr), 0);
  EXPECT_EQ(Error(), EINVAL);
}

TEST_F(JniTableAdminTest, RegionsAreSplitPackedAndMerged) {
  const jstring fid = Str(Text(Create({"m"})->primaryFid()));
  // A null, an empty text and a fid with only two numbers are all refused.
  for (const jstring bad : {jstring{}, Str(""), Str("1.2")}) {
    splittableregion(env_, self, client, bad, true, error);
    EXPECT_EQ(Error(), EINVAL);
  }
  // 99 is not a kind of packing that the native accepts.
  packtableregion(env_, self, client, fid, 99, error);
  EXPECT_EQ(Error(), EINVAL);
  // Splitting, packing and merging work on a tablet, so the fid of the first one is taken from the
  // lookup; the fid above is that of the table.
  const Fid tablet(
      Parse<TabletLookupResponse>(gettablets(env_, self, client, Str(path_), Bytes(string()),
                                             Bytes(string()), false, false, error, nullptr))
          .desc(0)
          .fid());
  const jstring region = Str(Text(tablet));
  TabletSplitResponse tooSmall;
  tooSmall.set_status(EINVAL);
  tooSmall.set_regiontoosmall(true);
  // The server gives the same answer both times, EINVAL with the mark that the region is too
  // small. The caller's flag alone decides whether that counts as success or as an error.
  for (const bool ignores : {true, false}) {
    Answer(TabletSplitProc, tooSmall);
    splittableregion(env_, self, client, region, ignores, error);
    EXPECT_EQ(Error(), ignores ? 0 : EINVAL);
  }
  packtableregion(env_, self, client, region, ForcedCompactionTTL, error);
  mergetableregion(env_, self, client, region, error);
  EXPECT_EQ(Error(), 0);
  EXPECT_EQ(Fid(Last<TabletMergeRequest>(TabletMergeProc).tablet()), tablet);
}

TEST_F(JniTableAdminTest, RangesHaveTheirShareOfTheTable) {
  // Seven split keys make eight tablets, starting at "", "b", "c" and so on to "h". A range is
  // given rows and size in proportion to the tablets it touches.
  const InodeRef table = Create({"b", "c", "d", "e", "f", "g", "h"});
  const string fid = Text(table->primaryFid());
  // Puts known totals straight into the schema, so that no rows have to be written to get round
  // figures.
  const auto set = [&](uint64_t rows, uint64_t size, uint64_t tablets) {
    TableBasicStats stats;
    stats.set_numrows(rows);
    stats.set_size(size);
    stats.set_numtablets(tablets);
    Table::Of(*table).schema().UpdateTableStats(stats);
  };
  // The end is a string because it may hold a zero byte, which a plain character pointer would cut
  // off. With byFid the table's own fid is passed as the index.
  const auto range = [&](const char* start, const string& end, bool byFid = false) {
    const auto stats = Parse<TableBasicStats>(
        getscanrangestats(env_, self, client, Str(path_), byFid ? Str(fid) : nullptr,
                          Bytes(string(start)), Bytes(end), error, nullptr));
    return std::to_string(stats.numtablets()) + " " + std::to_string(stats.numrows()) + " " +
           std::to_string(stats.size());
  };
  set(800, 8000, 8);
  EXPECT_EQ(range("", ""), "8 800 8000");
  // The range touches the tablets starting at "b" and "c", two of eight: 800 * 2 / 8 = 200 rows
  // and 8000 * 2 / 8 = 2000 bytes.
  EXPECT_EQ(range("b", "c5"), "2 200 2000");
  EXPECT_EQ(range("g", "", true), "2 200 2000");
  // Taken whole, the end lies just past "b", so the second tablet is touched as well. Cut at the
  // zero byte it would be "b", where the first tablet stops, and the count would be 1.
  EXPECT_EQ(range("a", string("b\0x", 3)), "2 200 2000");
  set(uint64_t{1} << 62, uint64_t{1} << 63, 8);
  // Four of eight tablets are half of the table. Multiplying first would overflow: 2^62 * 4 is
  // 2^64, which no longer fits in 64 bits, yet the result must be exactly 2^61 rows and 2^62
  // bytes.
  EXPECT_EQ(range("e", ""),
            "4 " + std::to_string(uint64_t{1} << 61) + " " + std::to_string(uint64_t{1} << 62));

  // Without the whole map the tablets are counted, and the table may not know how many it has.
  Table::Of(*table).tabletMap().ClearTabletMap();
  cluster_->Inject({.program = DBServerProgramId, .procedure = TabletLookupProc, .status = EPERM});
  set(800, 8000, 0);
  // With a total of 0 tablets there is nothing to divide by, so rows and size are 0, while the two
  // tablets of the range are still counted.
  EXPECT_EQ(range("b", "c5"), "2 0 0");
}

// Only tablets that the range touches are asked for their size.
TEST_F(JniTableAdminTest, SpaceIsAskedForWithinTheRange) {
  const string fid = Text(Create({"b", "c", "d", "e"})->primaryFid());
  const struct {
    string end;
    int asked;
  } kCases[] = {{"c5", 3}, {string("\0a", 2), 1}, {"", 5}};
  for (const auto& [end, asked] : kCases) {
    cluster_->Log();
    const auto tablets = Parse<TabletLookupResponse>(gettabletswithfid(
        env_, self, client, Str(fid), Bytes(string()), Bytes(end), true, false, error, nullptr));
    // The reply lists all the tablets whatever the range; only the requests for their size depend
    // on it.
    EXPECT_EQ(tablets.desc_size(), 5);
    EXPECT_EQ(Requests(TabletStatProc), static_cast<size_t>(asked));
  }
}

TEST_F(JniTableAdminTest, LogCompactionIsSwitchedApart) {
  const InodeRef table = Create();
  const jbyteArray none = Bytes(string());
  // The replica added further down names a column family by its id, so the table needs one.
  createcolumnfamily(env_, self, client, Str(path_), Str("default"), none, error, nullptr);
  TableAttr attr;
  attr.mutable_ondrelattr()->set_compactionconfig(CompactionEnable);
  const auto modify = [&] {
    modifytableattr(env_, self, client, Str(path_), Bytes(attr), none, false, SPOP_NONE, error,
                    nullptr);
    return Error();
  };
  const auto answerEvent = [](int status) {
    cluster_->Inject(
        {.program = OndrelServerProgramId, .procedure = LogCompactionEventProc, .status = status});
  };
  answerEvent(ENOSYS);
  EXPECT_EQ(modify(), ENOSYS);
  // The event goes out first. When it fails, the native stops there, leaving the attributes
  // unchanged and adding no replica, so the table is not left half switched.
  EXPECT_EQ(Requests(AttrModifyProc) + Requests(TableReplicaAddWithCopyProc), 0u);

  answerEvent(0);
  EXPECT_EQ(modify(), 0);
  const auto event = Last<LogCompactionEventRequest>(LogCompactionEventProc, OndrelServerProgramId);
  EXPECT_EQ(event.eventmsgval().compactionconfig(), CompactionEnable);
  const auto added = Last<TableReplicaAddRequest>(TableReplicaAddWithCopyProc).desc();
  // Switching compaction on adds a replica of class "lcindex" within the local cluster; switching
  // it off at the end removes it again.
  EXPECT_EQ(added.clustername() + " " + added.replicaclassname(), "local lcindex");
  ASSERT_EQ(added.qualifiers_size(), 1);
  EXPECT_EQ(static_cast<uint32_t>(added.qualifiers(0).family()),
            Table::Of(*table).schema().Get()->families.at(0).id);
  EXPECT_TRUE(added.throttle());
  const auto changed = Last<AttrModifyRequest>(AttrModifyProc);
  EXPECT_TRUE(changed.attr().has_ondrelattr());
  // The switch has been dealt with by the event and the replica, so it is taken out of the
  // attributes sent to the table's server, while the message around it stays.
  EXPECT_FALSE(changed.attr().ondrelattr().has_compactionconfig());

  attr.mutable_ondrelattr()->set_compactionconfig(CompactionDisable);
  answerEvent(0);
  EXPECT_EQ(modify(), 0);
  EXPECT_EQ(Last<TableReplicaRemoveRequest>(TableReplicaRemoveProc).desc().replicaclassname(),
            "lcindex");
}

}  // namespace
}  // namespace vexa::fs
