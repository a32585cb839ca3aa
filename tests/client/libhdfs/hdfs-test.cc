// The C file API where more than one thing happens at a time: users in turns, servers that come and
// go. hdfs_calls-test.c has the single calls.

#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/zuve.pb.h"
#include "fs/proto/zuve_procs.h"
#include "fs/rpc/rpcbinding.h"
#include "tests/support/cluster.h"
#include "tests/support/fasttime.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Programs choose their cluster once, so all tests share one. This process may act for others
// there.
class HdfsTest : public testing::Test {
 protected:
  // The order matters. VEXA_HOME must name the new cluster before hdfsConnect looks for one, and
  // the timeout is set before the connection so that the last check can tell whether connecting
  // overwrote it. A failed ASSERT here only leaves this function.
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster({"fs.vexa.server.resolve.user=true"});
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    cluster_->LetActForOthers();
    EXPECT_EQ(hdfsSetRpcTimeout(242), 0);
    fs_ = hdfsConnect("default", 0);
    ASSERT_NE(fs_, nullptr);
    // The binding doesn't hold the 242 that was passed in but 80, which is 242 / 3 in whole
    // numbers.
    EXPECT_EQ(RpcBinding::timeoutSeconds_, 80) << "the start of the library changes it";
  }
  // Disconnects while the servers still run, and only then takes the cluster away.
  static void TearDownTestSuite() {
    EXPECT_EQ(hdfsDisconnect(fs_), 0);
    delete cluster_;
  }
  // Some tests leave an injection with times = -1 behind, as OpensANameWhoseFileIsReplaced does
  // with its ESTALE. Without this the next test would meet it.
  void TearDown() override { cluster_->Heal(); }

  // Both are made in SetUpTestSuite and released in TearDownTestSuite. A test that disconnected
  // fs_ would break those after it, so tests that need a second view of the cluster open their own
  // connection.
  static test::LocalCluster* cluster_;
  static hdfsFS fs_;
};
test::LocalCluster* HdfsTest::cluster_ = nullptr;
hdfsFS HdfsTest::fs_ = nullptr;

// ---- Users -----------------------------------------------------------------------------------

template <typename Message>
uint32_t UidIn(const test::Request& request) {
  return request.As<Message>().creds().uid();
}

// The logged request is raw until it is read as the right message, so this table pairs each
// procedure with its type. A procedure that isn't listed fails the test, and the ~0u returned for
// it equals no user's number, so the comparison in the caller fails as well.
uint32_t UidOf(const test::Request& request) {
  switch (request.procedure) {
    case GetattrProc:
      return UidIn<GetattrRequest>(request);
    case SetattrSUProc:
      return UidIn<SetattrRequest>(request);
    case PermissionProc:
      return UidIn<PermissionRequest>(request);
    case ReaddirProc:
      return UidIn<ReaddirRequest>(request);
    case CreateProc:
      return UidIn<CreateRequest>(request);
    case UnlinkProc:
      return UidIn<UnlinkRequest>(request);
    case PathWalkPlusProc:
      return UidIn<PathWalkPlusRequest>(request);
    case FileReadMCProc:
      return UidIn<ReadFileRequest>(request);
    case FileWriteMCProc:
      return UidIn<WriteFileRequest>(request);
    // This procedure carries the same message type as SetattrSUProc.
    case UpdateAtimeProc:
      return UidIn<SetattrRequest>(request);
  }
  ADD_FAILURE() << "procedure " << request.procedure << " isn't in the table";
  return ~0u;
}

TEST_F(HdfsTest, EachHandleActsForItsUser) {
  // The connections as alice and as 2002 need a process that may act for others, so the whole test
  // makes no sense without root.
  if (getuid() != 0) GTEST_SKIP() << "only root can allow a process to act for others";
  struct User {
    uint32_t uid;
    hdfsFS fs;
    std::string path;
    hdfsFile file = nullptr;
  };
  // Three ways to get a user: the shared handle of root, one by name and one by number. The name
  // alice has to resolve to 2001 in the cluster. The first handle belongs to the suite, and so
  // only the other two are disconnected at the end.
  User users[] = {{0, fs_, "/turns/root"},
                  {2001, hdfsConnectAsUser("local", 0, "alice"), "/turns/alice"},
                  {2002, hdfsConnectAsUid("local", 0, 2002), "/turns/bob"}};
  // The other two users create and delete their files in this directory of root. The chmod makes
  // sure that they may, whatever mode the creation left.
  ASSERT_EQ(hdfsCreateDirectoryInternal(fs_, "/turns", nullptr, 0777), 0);
  ASSERT_EQ(hdfsChmod(fs_, "/turns", 0777), 0);
  char buffer[10];
  int entries;
  // The outer loop goes over the steps and the inner one over the users. So all three files are
  // open at once, and the user changes between any two calls on this one thread. A user left over
  // from the call before would show in the next request.
  const std::pair<const char*, std::function<bool(User&)>> steps[] = {
      {"create",
       [](User& u) {
         u.file = hdfsOpenFile(u.fs, u.path.c_str(), O_RDWR, 0, 0, 0);
         return u.file != nullptr;
       }},
      {"write", [](User& u) { return hdfsWrite(u.fs, u.file, "text", 4) == 4; }},
      {"flush", [](User& u) { return hdfsFlush(u.fs, u.file) == 0; }},
      {"read", [&](User& u) { return hdfsPread(u.fs, u.file, 0, buffer, 10) == 4; }},
      {"write more", [](User& u) { return hdfsWrite(u.fs, u.file, "more", 4) == 4; }},
      {"close", [](User& u) { return hdfsCloseFile(u.fs, u.file) == 0; }},
      {"chmod", [](User& u) { return hdfsChmod(u.fs, u.path.c_str(), 0600) == 0; }},
      {"list",
       [&](User& u) {
         hdfsFileInfo* const list = hdfsListDirectory(u.fs, "/turns", &entries);
         hdfsFreeFileInfo(list, entries);
         // All three files exist here, because every user has finished "create" and nobody has
         // reached "delete", which has to stay last.
         return entries == 3;
       }},
      {"open",
       [](User& u) {
         u.file = hdfsOpenFile(u.fs, u.path.c_str(), O_RDONLY, 0, 0, 0);
         return u.file && hdfsCloseFile(u.fs, u.file) == 0;
       }},
      {"delete", [](User& u) { return hdfsDelete(u.fs, u.path.c_str(), 0) == 0; }},
  };
  size_t requests = 0;
  for (const auto& [name, step] : steps) {
    for (User& user : users) {
      ASSERT_NE(user.fs, nullptr);
      // Begins the log anew, so that the requests read below belong to this one step of this one
      // user.
      cluster_->Log();
      EXPECT_TRUE(step(user)) << name << " as " << user.uid << ": " << strerror(errno);
      for (const test::Request& request : cluster_->Requests(FileServerProgramId)) {
        EXPECT_EQ(UidOf(request), user.uid) << name << ", procedure " << request.procedure;
        ++requests;
      }
    }
  }
  // Ten steps for three users make 30 calls. Without this check the test would also pass if the
  // log stayed empty and the loop above compared nothing.
  EXPECT_GT(requests, 20u);

  // Each user has only that user's rights.
  test::LocalCluster& cluster = *cluster_;
  cluster.Order("log off");
  hdfsFile file = hdfsOpenFile(users[1].fs, "/turns/secret", O_WRONLY, 0, 0, 0);
  ASSERT_NE(file, nullptr);
  EXPECT_EQ(hdfsWrite(users[1].fs, file, "text", 4), 4);
  EXPECT_EQ(hdfsCloseFile(users[1].fs, file), 0);
  EXPECT_EQ(hdfsChmod(users[1].fs, "/turns/secret", 0600), 0);
  // O_WRONLY without O_APPEND would empty the file, so the refusal has to come before any change.
  for (const int flags : {O_RDONLY, O_WRONLY, O_RDWR | O_APPEND}) {
    EXPECT_EQ(hdfsOpenFile(users[2].fs, "/turns/secret", flags, 0, 0, 0), nullptr);
    EXPECT_EQ(errno, EACCES);
  }
  // The user may write, and so could cut the file. But a file that can't be opened stays as it is.
  EXPECT_EQ(hdfsChmod(users[1].fs, "/turns/secret", 0622), 0);
  // With 0622 others may write but not read, and O_RDWR needs both. The size of 4 read below shows
  // that the emptying which belongs to an open without O_APPEND didn't happen.
  EXPECT_EQ(hdfsOpenFile(users[2].fs, "/turns/secret", O_RDWR, 0, 0, 0), nullptr);
  EXPECT_EQ(errno, EACCES);
  hdfsFileInfo* const info = hdfsGetPathInfo(users[1].fs, "/turns/secret");
  ASSERT_NE(info, nullptr);
  EXPECT_EQ(info->mSize, 4);
  hdfsFreeFileInfo(info, 1);
  // Truncating answers EBUSY while this process has the file open, as hdfs_calls-test.c shows. The
  // result 1 therefore proves that the refused opens of the other user left no open file behind.
  EXPECT_EQ(hdfsTruncateFile(users[1].fs, "/turns/secret", 0), 1) << "a failed open keeps no file";

  // A connection for a user the cluster doesn't know must fail, and must not leave a half-made
  // client in the registry.
  const size_t clients = ClientRegistry::Get().NumClients();
  EXPECT_EQ(hdfsConnectAsUserNewInstance("local", 0, "nobody knows him"), nullptr);
  EXPECT_EQ(ClientRegistry::Get().NumClients(), clients);

  // A mount says for each request which user it is for.
  SetFSHandleType(users[1].fs, FUSE);
  // With the handle marked as FUSE, fetching the client must leave the thread's user alone.
  // Starting from none, there must still be none after both calls, which also have to give the
  // same client.
  SetThreadUser(nullptr);
  EXPECT_EQ(GetVexClntFromFS(users[1].fs), GetVexClntFromFS(users[1].fs));
  EXPECT_EQ(ThreadUser(), nullptr);
  EXPECT_EQ(hdfsDisconnect(users[1].fs), 0);
  EXPECT_EQ(hdfsDisconnect(users[2].fs), 0);
}

// The handle may lead into another cluster, where the number of this process's user is somebody
// else's.
TEST_F(HdfsTest, AHandleForNobodyInstallsNobody) {
  // Puts user 2001 on the thread first. Fetching the client of a handle without a user must take
  // that user away again, or the next requests would go out as 2001.
  SetThreadUser(std::make_shared<Identity>(Identity{.uid = 2001, .gids = {2001}}));
  EXPECT_NE(GetVexClntFromFS(fs_), nullptr);
  EXPECT_EQ(ThreadUser(), nullptr);
}

// As hdfsChown does.
TEST_F(HdfsTest, ExpressionsNameUsersOfTheCluster) {
  hdfsFile file = hdfsOpenFile(fs_, "/expressions", O_WRONLY, 0, 0, 0);
  ASSERT_TRUE(file && hdfsCloseFile(fs_, file) == 0);
  char expression[] = "u:alice";
  // Only readAce is set; the other fields stay null from the initializer. The expression is a char
  // array and not a literal because the field points to writable characters.
  hdfsFileAces aces = {};
  aces.readAce = expression;
  EXPECT_EQ(hdfsSetAces(fs_, "/expressions", &aces, 1, 0), 0);
  char value[100];
  // The result is the length of the value, so the string below is built with that length and
  // doesn't count on a terminator. The name alice must have been stored as the number 2001.
  const int size = hdfsGetXattr(fs_, "/expressions", "ace", value, sizeof value);
  ASSERT_GT(size, 0);
  EXPECT_NE(std::string(value, static_cast<size_t>(size)).find(" u:2001"), std::string::npos);
}

// No real index is needed. The attributes of the directory /table are asked for, but the injected
// answer says that this is an index table whose parent is /table. The lookup of the index's name
// then finds none.
TEST_F(HdfsTest, PathOfAnIndexWithoutAName) {
  ASSERT_EQ(hdfsCreateDirectory(fs_, "/table"), 0);
  Fid fid;
  ASSERT_EQ(lookupattr(fs_->clnt, "/table", nullptr, &fid), 0);
  GetattrResponse index;
  index.mutable_attr()->set_type(FTKvstore);
  index.mutable_attr()->set_subtype(FSTKvIndexTable);
  fid.CopyTo(index.mutable_attr()->mutable_parent());
  cluster_->Inject({.program = FileServerProgramId,
                    .procedure = GetattrProc,
                    .merge = index.SerializeAsString()});
  char path[PATH_MAX] = "";
  EXPECT_NE(hdfsGetPathFromFid2(fs_, fid.cid, fid.cinum, fid.uniq, path), 0);
  EXPECT_STREQ(path, "/table:????");
}

// ---- Files that are replaced

// The name never fails, though its file is replaced between the lookup and the check of rights.
TEST_F(HdfsTest, OpensANameWhoseFileIsReplaced) {
  // Writes exactly 3 bytes, so each text needs that length. An ASSERT in here ends only the
  // lambda, not the test.
  const auto make = [](const char* path, const char* text) {
    const hdfsFile file = hdfsOpenFile(fs_, path, O_WRONLY, 0, 0, 0);
    ASSERT_NE(file, nullptr);
    EXPECT_EQ(hdfsWrite(fs_, file, text, 3), 3);
    EXPECT_EQ(hdfsCloseFile(fs_, file), 0);
  };
  const hdfsFS other = hdfsConnectNewInstance("default", 0);
  make("/replaced", "old");
  make("/new", "new");
  // Holds the check of rights, which comes after the lookup, for up to 10 seconds. The thread
  // below waits until that request has arrived, renames over the file from another connection and
  // then calls Heal, which lets the open go on long before the time is up. The open then holds the
  // id of a file that is gone and has to look the name up again.
  cluster_->Inject({.program = FileServerProgramId, .procedure = PermissionProc, .holdMs = 10'000});
  cluster_->Log();
  std::thread replace([&] {
    EXPECT_TRUE(cluster_->AwaitRequests(1, FileServerProgramId, PermissionProc));
    EXPECT_EQ(hdfsRename(other, "/new", "/replaced"), 0);
    cluster_->Heal();
  });
  const hdfsFile file = hdfsOpenFile(fs_, "/replaced", O_RDONLY, 0, 0, 0);
  // Kept at once, since joining the thread may change errno.
  const int err = errno;
  replace.join();
  ASSERT_NE(file, nullptr) << strerror(err);
  char text[4] = "";
  EXPECT_EQ(hdfsRead(fs_, file, text, 3), 3);
  EXPECT_STREQ(text, "new");
  EXPECT_EQ(hdfsCloseFile(fs_, file), 0);

  // When that happens again and again, the open leaves time for the replacement to end.
  clk::TestTime time;
  // Sleeps are skipped, yet the clk clock counts them: the test takes little real time, and the
  // difference below still shows how long the retries would have waited. Every check of rights now
  // fails, so the open gives up with ESTALE, but not before 500 ms of that time.
  time.SkipSleeps();
  const int64_t before = clk::MonoMs();
  cluster_->Inject({.procedure = PermissionProc, .times = -1, .status = ESTALE});
  EXPECT_EQ(hdfsOpenFile(fs_, "/replaced", O_RDONLY, 0, 0, 0), nullptr);
  EXPECT_EQ(errno, ESTALE);
  EXPECT_GE(clk::MonoMs() - before, 500);
  EXPECT_EQ(hdfsDisconnect(other), 0);
}

// ---- What calls cost

// Also when this process has the file open, and finds it by a link.
TEST_F(HdfsTest, AppendsBehindWhatOthersWrote) {
  const hdfsFS other = hdfsConnectNewInstance("default", 0);
  ASSERT_NE(other, nullptr);
  VexClient& client = *GetVexClntFromFS(fs_);
  // The link is made through the client itself. It gives the file a second name, under which this
  // process hasn't opened it before.
  ASSERT_EQ(createSymlink(client, client.GetRootFid(), "/appended", "appended-link", nullptr), 0);
  const auto append = [](hdfsFS fs, const char* path, const char* text) {
    const hdfsFile file = hdfsOpenFile(fs, path, O_WRONLY | O_APPEND, 0, 0, 0);
    ASSERT_NE(file, nullptr);
    EXPECT_EQ(hdfsWrite(fs, file, text, 3), 3);
    EXPECT_EQ(hdfsCloseFile(fs, file), 0);
  };
  // The reader opens the file at 3 bytes and stays open, so this process has a size to remember.
  // The other connection then makes it 6. The append by the link must start at 6; with the
  // remembered size it would overwrite "two". The reader has to see all 9 bytes.
  append(fs_, "/appended", "one");
  const hdfsFile reader = hdfsOpenFile(fs_, "/appended", O_RDONLY, 0, 0, 0);
  append(other, "/appended", "two");
  append(fs_, "/appended-link", "six");
  char text[10] = {};
  EXPECT_EQ(hdfsRead(fs_, reader, text, 10), 9);
  EXPECT_STREQ(text, "onetwosix");
  EXPECT_EQ(hdfsCloseFile(fs_, reader), 0);

  // The directory that is remembered has been moved.
  append(fs_, "/old/appended", "one");
  // Moving the file out first leaves the old directory empty. When fs_ then appends to
  // /old/appended, it may still remember the directory that is now /moved. If it used that one, it
  // would create a new file there, which the check on /moved/appended would find. The right place
  // is the new /old that the other connection has made.
  ASSERT_EQ(hdfsRename(other, "/old/appended", "/appended"), 0);
  ASSERT_EQ(hdfsRename(other, "/old", "/moved"), 0);
  append(other, "/old/appended", "two");
  append(fs_, "/old/appended", "six");
  EXPECT_NE(hdfsExists2(fs_, "/moved/appended"), 0);
  // The single | runs both deletions even if the first one fails.
  EXPECT_EQ(hdfsDelete(other, "/old", 1) | hdfsDelete(other, "/moved", 1), 0);
  EXPECT_EQ(hdfsDisconnect(other), 0);
}

TEST_F(HdfsTest, ASmallFileTakesFewRequests) {
  // The order is needed: the first round creates the file, the second adds a byte and the third
  // reads one. O_RDONLY is 0, which is how the line below chooses between writing and reading.
  for (const int flags : {O_WRONLY, O_WRONLY | O_APPEND, O_RDONLY}) {
    char byte = 'x';
    cluster_->Log();
    hdfsFile file = hdfsOpenFile(fs_, "/small", flags, 0, 0, 0);
    ASSERT_NE(file, nullptr);
    EXPECT_EQ(flags ? hdfsWrite(fs_, file, &byte, 1) : hdfsRead(fs_, file, &byte, 1), 1);
    EXPECT_EQ(hdfsCloseFile(fs_, file), 0);
    // Open, one byte and close together may take four requests. Only those to the file servers
    // count here, not those to the ZUVE.
    EXPECT_LE(cluster_->Requests(FileServerProgramId).size(), 4u);
  }
  // Ends the logging, which later tests with their many requests don't need.
  cluster_->Order("log off");
}

// ---- Servers that come and go ----------------------------------------------------------------

TEST_F(HdfsTest, AFileIsWholeWhateverServerStops) {
  clk::TestTime time;
  time.SkipSleeps();
  // 3 MiB are 48 pieces of 64 KiB. The server stops before piece 24, at byte 1,572,864, so the
  // first half is written with it and the second half and the close without it.
  const std::string content = test::SomeBytes(3 << 20);
  for (const std::string server : {"fs0", "fs1", "zuve0"}) {
    SCOPED_TRACE(server);
    const std::string path = "/whole/" + server;
    hdfsFile file = hdfsOpenFile(fs_, path.c_str(), O_WRONLY, 0, 0, 65536);
    ASSERT_NE(file, nullptr);
    constexpr tSize kPiece = 64 << 10;
    for (size_t at = 0; at < content.size(); at += kPiece) {
      if (at == content.size() / 2) cluster_->Stop(server);
      ASSERT_EQ(hdfsWrite(fs_, file, &content[at], kPiece), kPiece);
    }
    ASSERT_EQ(hdfsCloseFile(fs_, file), 0);

    file = hdfsOpenFile(fs_, path.c_str(), O_RDONLY, 0, 0, 0);
    ASSERT_NE(file, nullptr);
    std::string found(content.size() + 1, '\0');
    size_t size = 0;
    for (tSize n; (n = hdfsRead(fs_, file, &found[size], kPiece)) > 0;) {
      // The server is still down for the first half of the reading and comes back when exactly
      // half of the bytes are there. So the file is read both without it and while it returns.
      if ((size += static_cast<size_t>(n)) == content.size() / 2) cluster_->Start(server);
    }
    found.resize(size);
    // Compared inside EXPECT_TRUE, since EXPECT_EQ would print megabytes on a difference.
    EXPECT_TRUE(found == content);
    EXPECT_EQ(hdfsCloseFile(fs_, file), 0);
  }
}

// A master dies while many files are written, and it takes some time until there is another one.
TEST_F(HdfsTest, NoByteIsLostWhileMastersChange) {
  constexpr size_t kFiles = 48;
  const std::string content = test::SomeBytes(1 << 20);
  const auto half = static_cast<tSize>(content.size() / 2);
  test::FastTime time;
  for (const std::string what :
       {"the ZUVE is busy", "an election", "a new port", "swapped ports", "a restart"}) {
    SCOPED_TRACE(what);
    const std::string master = what == "an election" ? "fs1" : "fs0";  // the former one died
    // The length of the description names the directory: 16, 11, 10, 13 and 9 for the five cases.
    // A new case needs a description of another length, or it would write into the files of an
    // earlier one.
    const std::string dir = "/masters/" + std::to_string(what.size()) + "/";
    std::vector<hdfsFile> files;
    for (size_t i = 0; i < kFiles; ++i) {
      // All files are opened and half written while the master is still there. Each therefore has
      // an open handle, and perhaps unsent data, when it goes away.
      files.push_back(hdfsOpenFile(fs_, (dir + std::to_string(i)).c_str(), O_WRONLY, 0, 0, 0));
      ASSERT_NE(files[i], nullptr);
      ASSERT_EQ(hdfsWrite(fs_, files[i], content.data(), half), half);
    }
    cluster_->Log();
    uint16_t awaited = zuve::ContainerLookupProc;
    // In the two cases with ports the servers come back by themselves. Then there is nothing to
    // wait for, to heal or to switch on again before the writers are joined.
    const bool isBack = what.ends_with("port") || what.ends_with("ports");
    if (isBack) {
      cluster_->Order("restart " + master + (what == "a new port" ? "" : " fs1"));
    } else if (what == "an election") {
      // Elections are switched off before the master stops. In the other order a new master could
      // be there at once, and the writers would never have to wait.
      cluster_->Order("elections 0");
      cluster_->Stop(master);
    } else if (what == "a restart") {  // of everything: the ZUVE doesn't know yet where copies are
      // Both answers report success but name only the volume of the container and no server. The
      // clients must take that for "not yet" and ask again, rather than fail the write.
      zuve::ContainerLookupResponse location;
      location.set_status(0);
      location.add_containers()->set_volumeid(1);
      zuve::ContainerOnFileServerFailResponse report;
      report.set_status(0);
      report.mutable_container()->set_volumeid(1);
      cluster_->Inject({.program = ZuveProgramId,
                        .procedure = awaited,
                        .times = -1,
                        .body = location.SerializeAsString()});
      cluster_->Inject({.program = ZuveProgramId,
                        .procedure = zuve::ContainerOnFileServerFailProc,
                        .times = -1,
                        .body = report.SerializeAsString()});
      cluster_->Stop(master);
      cluster_->Stop("fs1");  // either may be a master by now
    } else {
      // Here the reports about the failed server are what the ZUVE refuses, with a request to
      // retry, and so they are what the test waits for below. In the other cases it waits for
      // lookups.
      awaited = zuve::ContainerOnFileServerFailProc;
      cluster_->Inject(
          {.program = ZuveProgramId, .procedure = awaited, .times = -1, .status = ErrServerRetry});
      cluster_->Stop(master);
    }
    std::atomic<size_t> stored{0};
    std::vector<std::thread> writers;
    for (const hdfsFile file : files) {
      // The file is captured by value because the loop variable is gone before the thread may run.
      // All else is shared and lives until the join.
      writers.emplace_back([&, file] {
        const bool wrote = hdfsWrite(fs_, file, &content[content.size() / 2], half) == half;
        // The close comes first in the condition, so a file is closed even if its write failed. It
        // counts as stored only if both succeeded, since an error of delayed writing may show up
        // no earlier than in the close.
        stored += (hdfsCloseFile(fs_, file) == 0) && wrote;
      });
    }
    if (!isBack) {
      // Eight requests prove that writers have run into the outage. Healing earlier could end it
      // before anyone noticed, and the test would show nothing.
      EXPECT_TRUE(cluster_->AwaitRequests(8, ZuveProgramId, awaited));
      cluster_->Heal();
      cluster_->Order("elections 1");
      // Only fs1 returns here. The stopped master stays away until all writers are done, so they
      // can't finish by simply waiting for it.
      if (what == "a restart") cluster_->Start("fs1");
    }
    for (std::thread& writer : writers) writer.join();
    EXPECT_EQ(stored, kFiles);
    cluster_->Start(master);

    for (size_t i = 0; i < kFiles; ++i) {
      const hdfsFile file = hdfsOpenFile(fs_, (dir + std::to_string(i)).c_str(), O_RDONLY, 0, 0, 0);
      ASSERT_NE(file, nullptr);
      // There is room for half more than expected. The loop stops once more than the whole content
      // has come, so a read of half a file at the last allowed position still fits, and a file
      // that is too long shows as a difference.
      std::string found(content.size() + half, '\0');
      size_t size = 0;
      for (tSize n; size <= content.size() && (n = hdfsRead(fs_, file, &found[size], half)) > 0;) {
        size += static_cast<size_t>(n);
      }
      found.resize(size);
      EXPECT_TRUE(found == content) << i;
      EXPECT_EQ(hdfsCloseFile(fs_, file), 0);
    }
  }
}

// An operator can follow a call from the program to the servers and back.
TEST_F(HdfsTest, TraceTellsTheWayOfACall) {
  // Creates the file before tracing begins, so that the trace holds only the two opens for
  // reading.
  hdfsFile file = hdfsOpenFile(fs_, "/traced", O_WRONLY, 0, 0, 0);
  ASSERT_NE(file, nullptr);
  EXPECT_EQ(hdfsCloseFile(fs_, file), 0);
  GTrace::SetAllLevels(static_cast<int>(TraceLevel::DEBUG));
  // The trace belongs to this thread. It is emptied so that lines of earlier tests can't be found
  // by the search below.
  GTraceSingleThread& trace = GT.load()->GetMyGT();
  trace.Reset();
  file = hdfsOpenFile(fs_, "/traced", O_RDONLY, 0, 0, 0);
  EXPECT_EQ(hdfsOpenFile(fs_, "/traced/none", O_RDONLY, 0, 0, 0), nullptr);
  // The open fails because /traced is a file. Its errno must also appear in the trace, so it is
  // kept before other calls can change it.
  const int err = errno;
  std::string text(1 << 20, '\0');
  text.resize(static_cast<size_t>(trace.Print(text.data(), 1 << 20)));
  // The normal level is set again before the checks, so a failed one doesn't leave the detailed
  // tracing on for later tests.
  GTrace::SetAllLevels(kTraceLevelDefault);
  EXPECT_EQ(hdfsCloseFile(fs_, file), 0);

  size_t at = text.size();  // the newest line comes first
  const std::string lines[] = {
      " -- Enter hdfsOpenFile -- /traced",
      " to fileserver 127.0.0.1:",
      " took ",
      " -- Exit hdfsOpenFile -- /traced, error 0",
      " -- Exit hdfsOpenFile -- /traced/none, error " + std::to_string(err),
  };
  for (const std::string& line : lines) {
    // Searches backwards from the last match. As the newest line comes first, going towards the
    // front of the text means going forward in time. Each line must therefore have been written
    // after the one before it in the list.
    at = text.rfind(line, at);
    ASSERT_NE(at, text.npos) << line << "\n" << text;
  }
}

// Threads write and read files at random, and compare each with a copy in memory. Servers stop and
// start meanwhile. VEXA_STRESS_SECONDS=60 makes it a long and large test.
class Stress {
 public:
  Stress(hdfsFS fs, size_t files) : fs_(fs), files_(files) {
    for (size_t i = 0; i < files; ++i) {
      // Spreads the files over seven directories; file 8 is /stress/1/file8. The vector keeps its
      // size from here on, so threads may hold references into it.
      files_[i].path = "/stress/" + std::to_string(i % 7) + "/file" + std::to_string(i);
    }
  }

  // One thread's share: every `step`-th file from `first` on.
  void Work(size_t first, size_t step) {
    // Each thread has a fixed seed of its own, so its random numbers repeat from run to run. The +
    // 1 matters: this generator treats the seed 0 like 1, and the first two threads would do the
    // same.
    std::minstd_rand random(static_cast<uint32_t>(first + 1));
    while (!stop_.load(std::memory_order_relaxed)) {
      // No two threads share a file, so File needs no lock. With 16 threads and 100 files, thread
      // 3 has the files 3, 19, 35 and so on up to 99. After the first failure all threads stop, to
      // keep the state near the fault.
      for (size_t i = first; i < files_.size() && !failed_; i += step) Touch(files_[i], random);
      if (failed_) return;
    }
  }

  // Checks the files as another connection finds them.
  void CheckAll(hdfsFS fs) {
    // May run only after all workers are joined, because it uses their files without a lock. A
    // handle that is still open is closed first, so that its data reaches the servers before the
    // other connection reads.
    for (File& file : files_) {
      if (file.handle) Expect(hdfsCloseFile(fs_, file.handle) == 0, "close", file);
      if (!file.exists) continue;
      hdfsFile const found = hdfsOpenFile(fs, file.path.c_str(), O_RDONLY, 0, 0, 0);
      Expect(found != nullptr, "is lost", file);
      if (!found) continue;
      // Asks for one byte more than a file can have, so one that is too long doesn't pass. A
      // failed read counts as empty.
      std::string bytes(kMaxSize + 1, '\0');
      const tSize n = hdfsRead(fs, found, bytes.data(), kMaxSize + 1);
      bytes.resize(n < 0 ? 0 : static_cast<size_t>(n));
      Expect(bytes == file.content, "differs in the end", file);
      hdfsCloseFile(fs, found);
    }
  }

  void Stop() { stop_ = true; }
  bool failed() const { return failed_; }
  uint64_t operations() const { return operations_; }

 private:
  static constexpr uint32_t kMaxSize = 150'000;  // some chunks of 64 KiB
  // What a file should be: content is the copy in memory, exists tells whether the name should be
  // found, and handle is null while the file is closed.
  struct File {
    std::string path;
    std::string content;
    hdfsFile handle = nullptr;
    bool exists = false;
  };

  // Saves errno before anything else can change it. The exchange lets only the first failure
  // through, whichever thread has it, since those that follow may just be its consequences.
  void Expect(bool good, const char* what, const File& file) {
    if (good) return;
    const int error = errno;
    if (!failed_.exchange(true)) ADD_FAILURE() << file.path << ": " << what << ", errno " << error;
  }

  // One step for one file. A closed file is opened. For an open one the choice out of 16 is one
  // close, one flush, five writes and nine reads.
  void Touch(File& file, std::minstd_rand& random) {
    ++operations_;
    if (!file.handle) {
      // Without O_APPEND the file begins anew.
      const bool keep = file.exists && random() % 4;
      // A file that exists is kept three times out of four and otherwise begins empty. A new or
      // deleted one always begins empty. The copy in memory follows the same choice.
      file.handle =
          hdfsOpenFile(fs_, file.path.c_str(), O_RDWR | (keep ? O_APPEND : 0), 0, 0, 65536);
      Expect(file.handle != nullptr, "open", file);
      if (!keep) file.content.clear();
      file.exists = true;
      return;
    }
    const uint32_t pos = random() % kMaxSize;
    // The limit is a power of two from 1 to 65536, so short pieces come up as often as long ones.
    // The remainder is below it and fits the buffer. It also keeps pos + length within kMaxSize:
    // at pos 149,999 only 0 or 1 is possible.
    const uint32_t length = random() % std::min(kMaxSize - pos + 1, 1u << random() % 17);
    char buffer[1 << 16];
    switch (random() % 16) {
      case 0:
        Expect(hdfsCloseFile(fs_, file.handle) == 0, "close", file);
        file.handle = nullptr;
        if (random() % 8 == 0) {
          // The answer to the first try may be lost.
          Expect(hdfsDelete(fs_, file.path.c_str(), 0) == 0 || errno == ENOENT, "delete", file);
          // The next step then opens the file without O_APPEND and clears the copy.
          file.exists = false;
        }
        return;
      case 1:
        Expect(hdfsFlush(fs_, file.handle) == 0, "flush", file);
        return;
      case 2:
      case 3:
      case 4:
      case 5:
      case 6:
        if (length == 0) return;
        for (uint32_t i = 0; i < length; ++i) buffer[i] = static_cast<char>(random());
        Expect(hdfsPwrite(fs_, file.handle, pos, buffer, length) == static_cast<tSize>(length),
               "write", file);
        // A write behind the end leaves a gap that reads as zero bytes, and resize fills the copy
        // in the same way.
        if (file.content.size() < pos + length) file.content.resize(pos + length);
        file.content.replace(pos, length, buffer, length);
        return;
      default: {
        tSize n;
        // Both ways of reading must give the same bytes. The position may lie behind the end,
        // where nothing is read.
        if (random() % 2) {
          n = hdfsPread(fs_, file.handle, pos, buffer, length);
        } else {
          hdfsSeek(fs_, file.handle, pos);
          n = hdfsRead(fs_, file.handle, buffer, length);
        }
        Expect(n >= 0, "read", file);
        // The guard is needed because substr throws when pos is greater than the size. A read has
        // to bring everything up to its length or to the end of the file, so a short one counts as
        // wrong bytes.
        const std::string expected =
            pos < file.content.size() ? file.content.substr(pos, length) : std::string();
        Expect(n < 0 || std::string(buffer, static_cast<size_t>(n)) == expected, "wrong bytes",
               file);
      }
    }
  }

  const hdfsFS fs_;
  std::vector<File> files_;
  std::atomic<bool> stop_{false}, failed_{false};
  std::atomic<uint64_t> operations_{0};
};

TEST_F(HdfsTest, ManyThreadsWhileServersStopAndStart) {
  // Without the variable, or with text that isn't a number, this is the short run: 16 threads, 100
  // files and 1.5 seconds instead of 64 threads and 1000 files.
  const char* const given = getenv("VEXA_STRESS_SECONDS");
  const int seconds = given ? atoi(given) : 0;
  const size_t threads = seconds ? 64 : 16;
  clk::TestTime time;
  time.SkipSleeps();
  Stress stress(fs_, seconds ? 1000 : 100);
  std::vector<std::thread> workers;
  for (size_t i = 0; i < threads; ++i) workers.emplace_back([&, i] { stress.Work(i, threads); });
  using Clock = std::chrono::steady_clock;
  // Measured with the system's steady clock and not with clk, whose sleeps are skipped here.
  const auto end = Clock::now() + std::chrono::milliseconds(seconds ? seconds * 1000 : 1500);
  // Never both file servers at a time: one of them has to have the data.
  const char* const servers[] = {"fs0", "zuve0", "fs1", "zuve1", "zuve2"};
  // On a slow machine the time alone isn't enough: the run goes on until more than 2000 operations
  // are done.
  const auto isOver = [&] { return Clock::now() >= end && stress.operations() > 2000; };
  // Each turn starts its server again before the next one stops another, so at most one is down
  // and all of them run when the loop ends. The pauses of 0 to 199 ms differ from turn to turn: 37
  // ms while the server is down in turn 1, 22 ms in turn 6.
  for (int turn = 0; !isOver() && !stress.failed(); ++turn) {
    const char* const server = servers[turn % 5];
    cluster_->Stop(server);
    std::this_thread::sleep_for(std::chrono::milliseconds(turn * 37 % 200));
    cluster_->Start(server);
    std::this_thread::sleep_for(std::chrono::milliseconds(turn * 53 % 200));
  }
  // Stop, join and check have to follow in this order. The check uses a new connection, which
  // can't answer from what fs_ remembers.
  stress.Stop();
  for (std::thread& worker : workers) worker.join();
  const hdfsFS other = hdfsConnectNewInstance("local", 0);
  stress.CheckAll(other);
  EXPECT_EQ(hdfsDisconnect(other), 0);
  printf("%lu operations\n", stress.operations());
}

}  // namespace
}  // namespace vexa::fs
