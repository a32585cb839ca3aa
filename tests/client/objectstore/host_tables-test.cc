// Tables as the object-store gateway uses them, through its tables of calls.
#include <gtest/gtest.h>

#include <cerrno>
#include <deque>
#include <future>
#include <map>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/libhbase/hbase.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/objectstore/gateway.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/dbserver_procs.h"
#include "fs/proto/programs.h"
#include "tests/support/clienttest.h"

namespace vexa {
namespace {

using std::string;
using Row = std::map<string, string>;  // values by column

// Texts that the library may read until a request has ended.
class Texts {
 public:
  // Returns a pointer that stays valid as long as this object. Both containers are deques because
  // their push_back leaves existing elements in place. In a vector, growth would move the iovecs
  // and also the short strings that keep their bytes inside themselves.
  const iovec* operator()(const string& text) {
    texts_.push_back(text);
    vectors_.push_back({texts_.back().data(), texts_.back().size()});
    return &vectors_.back();
  }

 private:
  std::deque<string> texts_;
  std::deque<iovec> vectors_;
};

// A request of the gateway. The result area and the rows are no longer used once it has completed.
struct Request {
  // Everything that the library is given for the request lives here, so a Request must stay alive
  // until its completion has run.
  Texts text;
  std::promise<int> ended;
  // On the heap, so that the callback can free the area at once. A sanitizer then notices if the
  // library touches it after completion.
  std::unique_ptr<GniVdbResultsWA> wa = std::make_unique<GniVdbResultsWA>();
  std::unique_ptr<GniMsiPutResultWA> version = std::make_unique<GniMsiPutResultWA>();
  std::vector<std::pair<string, Row>> rows;
  string versionId;
  uint64_t schemaVn = 0;

  // Works once per request, because a promise hands out its future only once. Once it returns, the
  // fields filled by the callback can be read.
  int Await() { return ended.get_future().get(); }

  // Copies the results out of the area before freeing it, and sets the promise last, since the
  // waiting test may read the request or let it go from then on.
  static void Completed(void* cbarg, int err) {
    auto* const request = static_cast<Request*>(cbarg);
    const GniVdbResultsWA& wa = *request->wa;
    for (int i = 0; i < wa.numResults; ++i) {
      const VdbResult& result = wa.results[i];
      Row row;
      // Cells are kept by qualifier alone; the family is dropped. A result without cells still
      // adds an empty row, so rows stay in step with the keys that were asked for.
      for (size_t c = 0; c < result.cellCount; ++c) {
        const hb_cell_t& cell = *result.cells[c];
        row[Str(cell.qualifier, cell.qualifier_len)] = Str(cell.value, cell.value_len);
      }
      request->rows.emplace_back(Str(result.key, result.keyLen), row);
    }
    request->schemaVn = wa.schemaVn;
    request->wa.reset();
    request->ended.set_value(err);
  }
  // The counterpart for object puts, whose result is a version id instead of rows. It keeps the
  // same order: copy, free, then wake the waiter.
  static void MsiCompleted(void* cbarg, int err) {
    auto* const request = static_cast<Request*>(cbarg);
    const GniMsiPutResultWA& wa = *request->version;
    request->versionId = Str(wa.version.iov_base, wa.version.iov_len);
    request->schemaVn = wa.schemaVn;
    request->version.reset();
    request->ended.set_value(err);
  }
  // Goes by the length, as keys and values may contain zero bytes.
  static string Str(const void* data, size_t size) {
    return {static_cast<const char*>(data), size};
  }
};

// The gateway finds calls by their position.
#define EXPECT_POSITION(calls, name, position) \
  static_assert(offsetof(calls, name) == (position) * sizeof(void*))
// A member added or removed before one of these shifts its offset and stops the build. The sizes
// below fix the number of entries, 69 and 8, and so catch changes after the last position that is
// checked.
EXPECT_POSITION(GniVdbCalls, vdbTableCreate, 13);
EXPECT_POSITION(GniVdbCalls, vdbPutSend, 28);
EXPECT_POSITION(GniVdbCalls, vdbMultiGetSend, 46);
EXPECT_POSITION(GniVdbCalls, vdbScannerNext, 59);
static_assert(sizeof(GniVdbCalls) == 69 * sizeof(void*));
static_assert(sizeof(GniVdbMsiCalls) == 8 * sizeof(void*));

const GniVdbCalls& vdb = gniVdbCalls;
const GniVdbMsiCalls& msi = gniVdbMsiCalls;
// Some calls take a handle as uint64_t and others the same handle as a pointer.
void* Pointer(uint64_t handle) { return reinterpret_cast<void*>(handle); }

class HostTablesTest : public test::ClientTest {
 protected:
  static void SetUpTestSuite() {
    ClientTest::SetUpTestSuite();
    // Each table has one callback for all its requests, so it is cbarg that tells them apart. Both
    // must be set before the first request is sent.
    gniVdbCalls.cgoCallback = Request::Completed;
    gniVdbMsiCalls.cgoCallback = Request::MsiCompleted;
    msi.vdbMsiSetProcAsZelk();
  }

  void SetUp() override {
    // Each test gets a table named after itself, such as /OrdinaryRows, so rows of one test can't
    // disturb another.
    table_ = string("/") + testing::UnitTest::GetInstance()->current_test_info()->name();
    uint64_t fs = 0, family = 0;
    ASSERT_EQ(vdb.vdbConnectionCreate(nullptr, nullptr, &connection_, &fs), 0);
    EXPECT_EQ(fs, reinterpret_cast<uint64_t>(client_));
    ASSERT_EQ(vdb.vdbAdminCreate(connection_, &admin_), 0);
    ASSERT_EQ(vdb.vdbClientCreate(connection_, &user_), 0);
    ASSERT_EQ(vdb.vdbColdescCreate(text_("f"), &family), 0);
    // The name ends with a zero byte or with its length.
    EXPECT_EQ(vdb.vdbTableCreate(admin_, text_(""), text_(table_ + string("\0x", 2)), &family, 1),
              0);
    // Found under the plain name, which shows that the zero byte ended the name above and the x
    // after it was ignored.
    EXPECT_EQ(vdb.vdbTableExists(admin_, text_(""), text_(table_)), 0);
    EXPECT_EQ(vdb.vdbColdescDestroy(Pointer(family)), 0);
    // Starts the log after the setup, so that SentObjects sees what the test itself sends.
    cluster_->Log();
  }
  void TearDown() override {
    ClientTest::TearDown();
    // The client and the admin were made from the connection, so they go before it.
    Destroy(vdb.vdbClientDestroy, user_);
    Destroy(vdb.vdbAdminDestroy, admin_);
    EXPECT_EQ(vdb.vdbConnectionDestroy(Pointer(connection_)), 0);
  }
  // Waits for the callback before returning, as the promise that it sets is on this stack frame.
  // The lambda captures nothing, since it has to convert to a plain function pointer; the promise
  // travels as the last argument.
  static void Destroy(int32_t (*destroy)(void*, GniVdbDestroyDB*, void*), uint64_t handle) {
    std::promise<int> gone;
    const auto cb = [](int32_t err, void*, void* p) {
      static_cast<std::promise<int>*>(p)->set_value(err);
    };
    EXPECT_EQ(destroy(Pointer(handle), cb, &gone), 0);
    EXPECT_EQ(gone.get_future().get(), 0);
  }

  // A put of an object's row, which is still to be sent.
  uint64_t ObjectPut(Request* request, const string& key, const Row& cells) {
    // The texts are stored in the request and not in the fixture, so they last until that request
    // has completed.
    uint64_t put = 0;
    EXPECT_EQ(msi.vdbMsiPutCreate(request->text(key), &put), 0);
    EXPECT_EQ(vdb.vdbPutSetTableName(put, request->text(table_)), 0);
    for (const auto& [column, value] : cells) {
      EXPECT_EQ(
          vdb.vdbPutAddColumn(put, request->text("f"), request->text(column), request->text(value)),
          0)
          << column;
    }
    return put;
  }
  int Send(Request* request, uint64_t put) {
    // The send itself must return 0. How the put went arrives through the callback, and Await
    // returns it. MsiCompleted frees the version area, so a request can be sent only once.
    EXPECT_EQ(msi.vdbMsiPutSend(user_, put, request->version.get(), request), 0);
    return request->Await();
  }

  // A row that doesn't exist comes back as one result without cells, so a missing key yields an
  // empty Row and not an error.
  Row Get(const string& key) {
    Request request;
    uint64_t get = 0;
    EXPECT_EQ(vdb.vdbGetCreate(request.text(key), &get), 0);
    EXPECT_EQ(vdb.vdbGetSetTableName(get, request.text(table_)), 0);
    EXPECT_EQ(vdb.vdbGetSend(user_, get, &request, request.wa.get()), 0);
    EXPECT_EQ(request.Await(), 0);
    EXPECT_EQ(request.rows.size(), 1u);
    return request.rows.empty() ? Row() : request.rows[0].second;
  }

  std::vector<fs::CompressedRow> SentObjects() {
    std::vector<fs::CompressedRow> rows;
    for (const auto& request : cluster_->Requests(fs::MSIServerProgramId, fs::MSIPutProc)) {
      const auto put = request.As<fs::PutRequest>();
      EXPECT_EQ(put.compressedrows_size(), 1) << "each object has a request of its own";
      rows.insert(rows.end(), put.compressedrows().begin(), put.compressedrows().end());
    }
    return rows;
  }

  ::Fid TableFid() {
    fs::WalkResult found;
    EXPECT_EQ(LookupFid(*client_, table_, {}, &found), 0);
    return {found.fid.cid, found.fid.cinum, found.fid.uniq};
  }

  Texts text_;
  string table_;
  uint64_t connection_ = 0, admin_ = 0, user_ = 0;
};

// A new version of an object with every property that it can have.
TEST_F(HostTablesTest, PutWithEveryReservedColumn) {
  // Eight bytes with the highest first: the 1 is in the second lowest, which makes 256. The length
  // is given because the text starts with a zero byte.
  const string number("\0\0\0\0\0\0\1\0", 8);
  Row cells = {{"size", number},   {"inProgress", "1"}, {"dm", "1"},  {"pm", "1"},
               {"tv", "3"},        {"acl", "a"},        {"olm", "g"}, {"olr", number},
               {"oll", "1"},       {"etag", "e"},       {"mpc", "1"}, {"objPart", "1"},
               {"byPassGov", "1"}, {"fid", "1.2.3"}};
  Request request;
  const uint64_t put = ObjectPut(&request, "name", cells);
  EXPECT_EQ(msi.vdbMsiPutSetGenVersionId(Pointer(put), true), 0);
  EXPECT_EQ(msi.vdbMsiPutSetMinSnapId(Pointer(put), 77), 0);
  EXPECT_EQ(Send(&request, put), 0);
  EXPECT_EQ(request.versionId.size(), 10u);
  EXPECT_GT(request.schemaVn, 0u);

  const auto rows = SentObjects();
  ASSERT_EQ(rows.size(), 1u);
  const fs::MSIRowInfo& told = rows[0].msirowinfo();
  // The lowest 16 bits, 65535. The actions in kOthers are taken out because no column above asks
  // for them.
  constexpr uint64_t kAll = (1 << 16) - 1;
  constexpr uint64_t kOthers = fs::MPTClearInProgress | fs::MPTObjLockDisableRetention |
                               fs::MPTObjLockEnableCompliance | fs::MPTObjLockDisableLegalHold;
  EXPECT_EQ(told.actions(), kAll & ~kOthers);
  EXPECT_EQ(told.objsize(), 256u);
  EXPECT_EQ(told.objlockretentiontime(), 256u);
  EXPECT_TRUE(told.isobjectpart());
  EXPECT_FALSE(told.has_chkqual());
  EXPECT_EQ(rows[0].minsnapid(), 77u);

  cells.erase("byPassGov");  // only a message, which isn't stored
  // The row is stored under the name, #W and the generated version id, and holds all the columns
  // except the one that was only a message.
  EXPECT_EQ(Get("name#W" + request.versionId), cells);
}

// Tags that others change at the same time aren't overwritten, and only the late change is refused.
TEST_F(HostTablesTest, TagsChangeOneAfterTheOther) {
  std::deque<Request> objects(32);
  std::vector<uint64_t> puts;
  for (size_t i = 0; i < objects.size(); ++i) {
    // Every fourth put (0, 4, 8 and so on) claims tag version 2 for an object that has no tags yet
    // and is refused. The others claim 1 and succeed.
    puts.push_back(ObjectPut(&objects[i], std::to_string(i), {{"tv", i % 4 ? "1" : "2"}}));
  }
  // All 32 are sent before any is awaited, so that they are under way together and one refusal
  // could affect its neighbours if they shared a request.
  for (size_t i = 0; i < objects.size(); ++i) {
    EXPECT_EQ(msi.vdbMsiPutSend(user_, puts[i], objects[i].version.get(), &objects[i]), 0);
  }
  for (size_t i = 0; i < objects.size(); ++i) {
    EXPECT_EQ(objects[i].Await(), i % 4 ? 0 : fs::MSIErrRetryTagUpdate) << i;
    EXPECT_EQ(objects[i].versionId, "");
  }
  // Called for its own check that each request carries a single object; the rows aren't needed.
  SentObjects();

  Request next, late;
  // Object 1 has tag version 1 by now, so the first put with 2 is the next in line. The second
  // also says 2, comes too late and must leave the value b alone.
  EXPECT_EQ(Send(&next, ObjectPut(&next, "1", {{"tv", "2"}, {"t#a", "b"}})), 0);
  EXPECT_EQ(Send(&late, ObjectPut(&late, "1", {{"tv", "2"}, {"t#a", "c"}})),
            fs::MSIErrRetryTagUpdate);
  EXPECT_EQ(Get("1"), (Row{{"tv", "2"}, {"t#a", "b"}}));
}

// A deletion can ask to pass over a lock. Other columns are refused, as they would get lost.
TEST_F(HostTablesTest, DeletionOfAnObject) {
  Request put, removal;
  EXPECT_EQ(Send(&put, ObjectPut(&put, "name", {{"olm", "g"}, {"fid", "1"}})), 0);
  uint64_t del = 0;
  EXPECT_EQ(msi.vdbMsiDeleteCreate(removal.text("name"), &del), 0);
  EXPECT_EQ(vdb.vdbDeleteSetTable(del, removal.text(table_)), 0);
  const iovec* const family = removal.text("f");
  const iovec* const value = removal.text("1");
  // The call that adds columns to puts takes the handle of a deletion as well.
  EXPECT_EQ(vdb.vdbPutAddColumn(del, family, removal.text("byPassGov"), value), 0);
  EXPECT_EQ(vdb.vdbPutAddColumn(del, family, removal.text("fid"), value), EINVAL);
  // A deletion is sent through the general table, so it completes in Completed and needs the
  // result area, not the version.
  EXPECT_EQ(vdb.vdbDeleteSend(user_, del, &removal, removal.wa.get()), 0);
  EXPECT_EQ(removal.Await(), 0);
  // The deletion was sent after the put, so it is the last one. Passing over the lock must be its
  // only action.
  EXPECT_EQ(SentObjects().back().msirowinfo().actions(), uint64_t{fs::MPTByPassGovernance});
  EXPECT_EQ(Get("name"), Row());
}

TEST_F(HostTablesTest, OrdinaryRows) {
  for (int i = 0; i < 5; ++i) {
    const bool replaces = i == 4;  // the last row gets another column instead
    Request request;
    uint64_t put = 0;
    // For i = 4 the key is row3 again, so the five puts leave four rows, and row3 ends up with
    // column m in place of n.
    EXPECT_EQ(vdb.vdbPutCreate(request.text("row" + std::to_string(i - replaces)), &put), 0);
    EXPECT_EQ(vdb.vdbPutSetTableName(put, request.text(table_)), 0);
    EXPECT_EQ(vdb.vdbPutAddTsColumn(put, request.text("f"), request.text(replaces ? "m" : "n"),
                                    request.text(std::to_string(i)), 1000),
              0);
    if (replaces) {
      EXPECT_EQ(vdb.vdbPutAddDeleteColumn(put, request.text("f"), request.text("n")), 0);
    }
    // Nobody flushes: each put is sent by itself.
    EXPECT_EQ(vdb.vdbPutSend(user_, put, &request, request.wa.get()), 0);
    EXPECT_EQ(request.Await(), 0);
    EXPECT_GT(request.schemaVn, 0u);
  }

  Request many;
  // Results are expected in the order of the keys, not sorted, and the unknown key in the middle
  // keeps its place as an empty row.
  const iovec* keys[] = {many.text("row2"), many.text("none"), many.text("row0")};
  uint64_t multiget = 0;
  EXPECT_EQ(vdb.vdbMultiGetCreate(keys, -1, &multiget), EINVAL);
  EXPECT_EQ(vdb.vdbMultiGetCreate(keys, 3, &multiget), 0);
  EXPECT_EQ(vdb.vdbMultiGetSetTableName(multiget, many.text(table_)), 0);
  EXPECT_EQ(vdb.vdbMultiGetAddColumn(multiget, 0, many.text("f"), many.text("n")), 0);
  EXPECT_EQ(vdb.vdbMultiGetSend(user_, multiget, &many, many.wa.get()), 0);
  EXPECT_EQ(many.Await(), 0);
  ASSERT_EQ(many.rows.size(), 3u);
  EXPECT_EQ(many.rows[0].second, (Row{{"n", "2"}}));
  EXPECT_EQ(many.rows[1].second, Row());
  EXPECT_EQ(many.rows[2].second, (Row{{"n", "0"}}));

  uint64_t scanner = 0;
  EXPECT_EQ(vdb.vdbScannerCreate(user_, &scanner), 0);
  EXPECT_EQ(vdb.vdbScannerSetTable(scanner, text_(table_)), 0);
  EXPECT_EQ(vdb.vdbScannerSetStartRowKey(scanner, text_("row1")), 0);
  // A filter that can't be parsed is refused, and the scanner remains usable without it.
  EXPECT_EQ(vdb.vdbScannerAddFilter(scanner, text_("nonsense(")), EINVAL);
  EXPECT_EQ(vdb.vdbScannerSetMaxRows(Pointer(scanner), 2), 0);
  std::vector<string> found;
  // An empty batch marks the end, not a short one. With at most two rows each, the three rows from
  // row1 on need at least two batches before that.
  for (bool atEnd = false; !atEnd;) {
    Request batch;
    EXPECT_EQ(vdb.vdbScannerNext(scanner, &batch, batch.wa.get()), 0);
    ASSERT_EQ(batch.Await(), 0);
    EXPECT_LE(batch.rows.size(), 2u);
    for (const auto& [key, row] : batch.rows) {
      for (const auto& [column, value] : row) found.push_back(key + column + value);
    }
    atEnd = batch.rows.empty();
  }
  // Key, column and value run together: row3m4 is row3 with m = 4. Its old n is gone, and row0
  // lies before the start key.
  EXPECT_EQ(found, (std::vector<string>{"row1n1", "row2n2", "row3m4"}));
  Destroy(vdb.vdbScannerDestroy, scanner);
}

// The library owns what was sent, whatever becomes of it. A sanitizer finds what isn't freed.
TEST_F(HostTablesTest, RefusedRequestsComplete) {
  enum Fault { kNoClient, kNoTable, kNoSuchTable, kServer, kBadReply };
  for (const Fault fault : {kNoClient, kNoTable, kNoSuchTable, kServer, kBadReply}) {
    if (fault == kServer) {
      cluster_->Inject({.program = fs::MSIServerProgramId, .status = EPERM});
      cluster_->Inject(
          {.program = fs::DBServerProgramId, .procedure = fs::GetProc, .status = EPERM});
    }
    if (fault == kBadReply) {  // it says nothing of the row
      cluster_->Inject({.program = fs::DBServerProgramId,
                        .procedure = fs::GetProc,
                        .body = string("\x08\x00\x10\x00", 4)});
    }
    Request object, read;
    const uint64_t put = ObjectPut(&object, "k", {{"etag", "1"}});
    uint64_t get = 0;
    EXPECT_EQ(vdb.vdbGetCreate(read.text("none"), &get), 0);
    // Only the get goes without a table here; ObjectPut has already named one for the put.
    if (fault != kNoTable) vdb.vdbGetSetTableName(get, read.text(table_));
    if (fault == kNoSuchTable) {
      // A second call replaces the table name that was set before.
      vdb.vdbPutSetTableName(put, object.text("/nowhere"));
      vdb.vdbGetSetTableName(get, read.text("/nowhere"));
    }
    const uint64_t client = fault == kNoClient ? 0 : user_;
    // Even a refused request returns 0 from the send. Its error comes through the completion, so
    // the caller has one place to look and the callback runs in each case.
    EXPECT_EQ(msi.vdbMsiPutSend(client, put, object.version.get(), &object), 0);
    EXPECT_EQ(vdb.vdbGetSend(client, get, &read, read.wa.get()), 0);
    const int expected = fault == kServer ? EPERM : fault == kNoSuchTable ? ENOENT : EINVAL;
    // These two faults concern the get alone, so the put succeeds beside them.
    const bool isPut = fault == kNoTable || fault == kBadReply;
    EXPECT_EQ(object.Await(), isPut ? 0 : expected) << fault;
    EXPECT_EQ(read.Await(), expected) << fault;
    EXPECT_TRUE(read.rows.empty());
  }
  uint64_t put = 5;
  EXPECT_EQ(vdb.vdbPutCreate(text_(""), &put), EINVAL);
  // A failed create leaves the caller's handle as it was.
  EXPECT_EQ(put, 5u);
}

TEST_F(HostTablesTest, Attributes) {
  const ::Fid fid = TableFid();
  // Reads the attributes with a callback of its own, because Completed would take the answer for a
  // Request. The callback has run by the time the call returns, so the shared one can be put back
  // right away and calls is already 1.
  const auto read = [&](bool forceRefresh) {
    struct Answer {
      GniAttrsWA wa;
      int calls = 0, err = 0;
      fs::ObjectStoreTableAttrs attrs;
    } answer;
    gniVdbCalls.cgoCallback = [](void* cbarg, int err) {
      auto* const a = static_cast<Answer*>(cbarg);
      ++a->calls;
      a->err = err;
      a->attrs.ParseFromArray(a->wa.data.iov_base, static_cast<int>(a->wa.data.iov_len));
    };
    EXPECT_EQ(vdb.vdbGetObjStoreAttrs(user_, &fid, &answer, &answer.wa, forceRefresh), 0);
    gniVdbCalls.cgoCallback = Request::Completed;
    EXPECT_EQ(answer.calls, 1);
    EXPECT_EQ(answer.err, 0);
    return answer.attrs;
  };
  EXPECT_FALSE(read(false).isolt());
  // The answer for no is -10001, while 0 means yes, as the same call shows once the table has been
  // changed.
  EXPECT_EQ(vdb.vdbTableIsOLT(admin_, text_(""), text_(table_)), -10001);
  EXPECT_EQ(msi.vdbMsiTableSetAsOLT(admin_, text_(""), text_(table_)), 0);
  EXPECT_EQ(msi.vdbMsiTableSetAsOLT(admin_, text_(""), text_("/nowhere")), ENOENT);
  EXPECT_EQ(vdb.vdbTableIsOLT(admin_, text_(""), text_(table_)), 0);
  EXPECT_TRUE(read(false).isolt());

  fs::S3BucketVnInfo old, fresh;
  fresh.set_policyvn("2");
  // Stores the new versions only if the stored ones equal the expected ones.
  const auto update = [&](const string& versions, const string& expected) {
    return vdb.vdbUpdateBucketVn(user_, &fid, versions.data(), static_cast<int>(versions.size()),
                                 expected.data(), static_cast<int>(expected.size()));
  };
  // The expected value isn't a valid message, so the update is refused. The next one, which
  // expects no versions yet, shows that nothing was stored.
  EXPECT_EQ(update(fresh.SerializeAsString(), "\xff"), EBADE);
  EXPECT_EQ(update(fresh.SerializeAsString(), old.SerializeAsString()), 0);
  EXPECT_EQ(read(false).s3bucketvninfo().policyvn(), "2");
  old.set_policyvn("1");
  fresh.set_policyvn("3");
  // Version 2 is stored but 1 is expected, so 3 is turned down. The forced refresh then reads 2
  // again.
  EXPECT_EQ(update(fresh.SerializeAsString(), old.SerializeAsString()), EAGAIN);
  EXPECT_EQ(read(true).s3bucketvninfo().policyvn(), "2");

  fs::ObjectStoreTableAttrs attrs;
  attrs.set_preparefordeletetimestamp(123);
  const string bytes = attrs.SerializeAsString();
  EXPECT_EQ(vdb.vdbUpdateObjStoreAttrs(user_, &fid, bytes.data(), static_cast<int>(bytes.size())),
            0);
  // A negative length is refused before it could replace the attributes just written.
  EXPECT_EQ(vdb.vdbUpdateObjStoreAttrs(user_, &fid, bytes.data(), -1), EBADE);
  EXPECT_EQ(read(false).preparefordeletetimestamp(), 123);
  // Only the timestamp was sent, and isolt is still set: an update changes the fields it names and
  // keeps the others.
  EXPECT_TRUE(read(false).isolt());
}

}  // namespace
}  // namespace vexa
