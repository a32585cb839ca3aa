// While a server doesn't answer, thousands of calls wait for it. They keep few threads, others go
// on as before, and all end once it answers again.

#include <fcntl.h>

#include <atomic>
#include <cerrno>
#include <functional>
#include <latch>
#include <semaphore>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/async/lanes.h"
#include "fs/client/fileclient/cc/async/vexa_thread_pool.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/fuse/fuse_common.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_files.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/lookup.h"
#include "fs/client/fileclient/cc/names/volumes.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/volume_lookup.h"
#include "fs/common/clock.h"
#include "fs/common/workerpool.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "fs/proto/zuve_procs.h"
#include "tests/support/eventually.h"
#include "tests/support/hosttest.h"

namespace vexa::test {
namespace {

const GniFileClientCalls& files = gniFileClientCalls;

// Most of the setting is shared by the suite: silent_ and other_ are directories whose containers
// have different masters, so one can be held up while the other goes on. A test prepares its files
// first, then injects the silence, lets Start launch the calls and measure other work meanwhile,
// and only then heals the cluster and collects the results. Whatever needs the silent server must
// be done before the injection. SoftMounts and HasNoPlaceInTheOrderOfRequests go another way and
// block the threads with jobs of their own.
class SilentServerTest : public HostTest {
 protected:
  static constexpr int kCalls = 3000;

  struct Dir {
    std::string path;
    fs::Fid fid;
    std::string server;  // the master of its container
  };

  static void SetUpTestSuite() {
    HostTest::SetUpTestSuite();
    // The calls that end in _ll take a mount instead of a file system handle, so one is put
    // together by hand around the suite's client.
    mount_ = new hdfs_internal;
    mount_->clnt = &client();
    mount_->type = fs::FUSE;
    cluster_->Order("spread 1");
    const fs::Fid root = client().GetRootFid();
    silent_ = NewDir(root, "silent");
    // Directories are made until one has another master than silent_: if other0 lands on the same
    // server, other1 is tried. The test for 0 forces the first round, since an empty server name
    // already differs. The cluster needs at least two servers for this to end.
    for (int i = 0; i == 0 || other_.server == silent_.server; ++i) {
      other_ = NewDir(root, "other" + std::to_string(i));
    }
    cluster_->Order("spread 0");
  }
  static Dir NewDir(const fs::Fid& root, const std::string& name) {
    fs::MkdirOp mkdir(root, name);
    mkdir.attr.mode = 0777;
    EXPECT_EQ(mkdir.Wait(client()), 0);
    cluster_->Log();
    // The file is there to cause a request to the directory's own container. The log is started
    // just before, and its last entry names the server that took it.
    fs::CreateOp file(mkdir.child, "file");
    EXPECT_EQ(file.Wait(client()), 0);
    return {"/" + name, mkdir.child, cluster_->Requests(fs::FileServerProgramId).back().server};
  }

  // Opens new files in a directory.
  static std::vector<uint64_t> Open(const Dir& dir, const std::string& name, int count) {
    // The vector has its full size from the start, because the calls write into its elements while
    // later ones are still being launched.
    std::vector<uint64_t> handles(static_cast<size_t>(count));
    Completion opened;
    for (int i = 0; i < count; ++i) {
      files.fileOpen(fs_, (dir.path + "/" + name + std::to_string(i)).c_str(), O_CREAT | O_RDWR,
                     0644, &handles[static_cast<size_t>(i)], &Completion::Run, &opened);
    }
    EXPECT_EQ(opened.Wait(count), 0);
    return handles;
  }
  static fs::InodePlus& StreamOf(uint64_t fh) { return *fs::StreamOf(fh); }

  // Only the master of silent_ is held up. Start relies on the one of other_ to keep answering.
  static void Silence() {
    cluster_->Inject({.server = silent_.server, .times = -1, .holdMs = 600'000});
  }

  // Starts so many calls that can't end yet. Meanwhile others are served.
  static void Start(int count, const std::function<void(int i, Completion* done)>& start,
                    Completion* done) {
    // The file for the other work is opened after the calls have been launched, so opening has to
    // succeed beside them too.
    for (int i = 0; i < count; ++i) start(i, done);
    const std::vector<uint64_t> own = Open(other_, "own", 1);
    const int64_t startMs = fs::clk::MonoMs();
    int writes = 0, most = 0;
    // Goes on until there were 50 writes and 700 ms have passed, whichever takes longer. If 50
    // writes need 200 ms, more follow until 700; at 60 ms each, the loop ends after 3 s.
    for (; writes < 50 || fs::clk::MonoMs() < startMs + 700; ++writes) {
      char byte = 'x';
      iovec iov = {&byte, 1};
      ssize_t written = 0;
      // A failed ASSERT leaves only this function. The caller goes on and still heals the cluster.
      ASSERT_EQ(Ask(files.fileWrite, own[0], &iov, 1, off_t{writes}, &written, true), 0);
      most = std::max(most, fs::WorkerPool::Threads());
    }
    EXPECT_EQ(Ask(files.fileClose, own[0]), 0);
    EXPECT_LT(fs::clk::MonoMs() - startMs, 100'000);  // the server is silent for 600 s
    // The peak of the samples taken after each write counts. The bound is 1000 threads, whatever
    // count is, so with 3000 calls they can't have one each.
    EXPECT_LE(most, kCalls / 3);
    // At least one call must still be waiting. Otherwise the server wasn't silent for them and the
    // measurements above say nothing.
    EXPECT_LT(done->count(), count);
  }

  // Starts to open files there, and closes them once the server is back.
  static void OpenWhileSilent(const std::function<std::string(int i)>& path) {
    std::vector<uint64_t> handles(kCalls);
    Completion opened, closed;
    Silence();
    Start(
        kCalls,
        [&](int i, Completion* c) {
          files.fileOpen(fs_, path(i).c_str(), O_CREAT | O_RDWR, 0644,
                         &handles[static_cast<size_t>(i)], &Completion::Run, c);
        },
        &opened);
    cluster_->Heal();
    EXPECT_EQ(opened.Wait(kCalls), 0);
    // All opens have ended by now, so each handle is filled in before it is closed.
    for (const uint64_t fh : handles) files.fileClose(fh, &Completion::Run, &closed);
    EXPECT_EQ(closed.Wait(kCalls), 0);
  }

  static inline hdfs_internal* mount_ = nullptr;
  static inline Dir silent_, other_;
};

TEST_F(SilentServerTest, WritesOfTheGateway) {
  const std::vector<uint64_t> handles = Open(silent_, "written", 10);
  std::vector<ssize_t> written(kCalls);
  char byte = 'x';
  iovec iov = {&byte, 1};
  Completion done;
  Silence();
  Start(
      kCalls,
      [&](int i, Completion* c) {
        // The calls go round the 10 files, each with an offset of its own: file 3 gets the offsets
        // 3, 13, 23 and so on up to 2993. They can share one buffer because it is only read.
        files.fileWrite(handles[static_cast<size_t>(i) % 10], &iov, 1, i,
                        &written[static_cast<size_t>(i)], true, &Completion::Run, c);
      },
      &done);
  cluster_->Heal();
  EXPECT_EQ(done.Wait(kCalls), 0);
  for (const uint64_t fh : handles) EXPECT_EQ(Ask(files.fileClose, fh), 0);
}

// Nobody awaits these, but each begins a new chunk of its file.
TEST_F(SilentServerTest, WritesBehind) {
  constexpr int kFiles = 300;
  constexpr int64_t kChunk = 1 << 20;
  std::vector<uint64_t> handles(kFiles), pages(kFiles);
  for (uint64_t& fh : handles) {
    ::Fid fid = {};
    uint64_t snapId = 0;
    // The files get a chunk size of 1 MiB, so that the write at offset kChunk below is the first
    // one in the second chunk.
    ASSERT_EQ(Ask(files.createDanglingFid, fs_, silent_.fid.cid, nullptr, 1, 9, 31, int64_t{0},
                  kChunk, &fid, &snapId),
              0);
    ASSERT_EQ(Ask(files.openFid, fs_, &fid, O_RDWR, &fh, nullptr), 0);
  }
  int count = 0;
  // Each file has a page of its own for its data, as the writes are told to be done before the
  // server has them.
  ASSERT_EQ(Ask(gniSharedMemoryCalls.getSharedMemPages, kFiles, pages.data(), &count), 0);
  ASSERT_EQ(count, kFiles);
  Completion told, closed;
  Silence();
  Start(
      kFiles,
      [&](int i, Completion* c) {
        const auto n = static_cast<size_t>(i);
        iovec iov = {reinterpret_cast<void*>(pages[n]), 8192};
        ssize_t written = 0;
        files.fileWrite(handles[n], &iov, 1, kChunk, &written, false, &Completion::Run, &told);
        files.fileClose(handles[n], &Completion::Run, c);
      },
      &closed);
  // The writes must report their end while the server is still silent, so they are awaited before
  // Heal. The closes are what Start counts, and they may wait for the data.
  EXPECT_EQ(told.Wait(kFiles), 0);
  cluster_->Heal();
  EXPECT_EQ(closed.Wait(kFiles), 0);
}

TEST_F(SilentServerTest, OpensOfTheGateway) {
  OpenWhileSilent([&](int i) { return silent_.path + "/opened" + std::to_string(i); });
}

// With data that the server hasn't got yet: flushes, reads, and closes.
TEST_F(SilentServerTest, FilesWithUnsentData) {
  constexpr int kFiles = 1000;
  const std::vector<uint64_t> handles = Open(silent_, "unsent", kFiles);
  char byte = 'x';
  // The byte is written before the silence and isn't flushed, so each file enters the test with
  // data that is still to be sent.
  for (const uint64_t fh : handles) ASSERT_EQ(StreamOf(fh).pwrite(0, &byte, 1), 1);
  std::vector<ssize_t> bytes(kFiles);
  std::string content(kFiles, '?');
  Completion done;
  Silence();
  Start(
      3 * kFiles,
      [&](int i, Completion* c) {
        // Each file gets three calls, a third of the numbers for each kind: 7 reads file 7, 1007
        // flushes it and 2007 closes it. The closes have the highest numbers, so no handle is
        // closed before its read and flush were started.
        const auto n = static_cast<size_t>(i % kFiles);
        iovec iov = {&content[n], 1};
        FuseFid fid = fs::FuseFidOf(StreamOf(handles[n]).inode()->primaryFid());
        if (i < kFiles) {
          files.fileRead(handles[n], &iov, 1, 0, &bytes[n], &Completion::Run, c);
        } else if (i < 2 * kFiles) {
          flush_ino_async_ll(mount_, &fid, &Completion::Run, c, nullptr);
        } else {
          files.fileClose(handles[n], &Completion::Run, c);
        }
      },
      &done);
  cluster_->Heal();
  EXPECT_EQ(done.Wait(3 * kFiles), 0);
  // Each read fills one place of the string, so a read that brought nothing would leave its '?'.
  EXPECT_EQ(content, std::string(kFiles, 'x'));
}

// Changes wait for a file's earlier writes, and its data may lie on other servers than the file.
TEST_F(SilentServerTest, ChangesOfFilesWithDataElsewhere) {
  constexpr int kFiles = 200;
  const std::vector<uint64_t> handles = Open(other_, "far", kFiles + 1);
  std::vector<FuseFid> fids;
  char byte = 'x';
  for (const uint64_t fh : handles) {
    const fs::Inode& inode = *StreamOf(fh).inode();
    fids.push_back(fs::FuseFidOf(inode.primaryFid()));
    // The last file gets its fid but no data. It serves as the counterpart that has nothing to
    // wait for.
    if (fh == handles.back()) break;
    ASSERT_EQ(StreamOf(fh).pwrite(inode.chunkSize(), &byte, 1), 1);
  }
  FuseFileAttr empty = {};
  std::vector<FuseFileAttr> after(handles.size());
  Completion done, other, closed;
  Silence();
  // As Start wants some call to be still waiting, at least one of the second chunks has to lie on
  // the silent server, though the files themselves are in other_.
  Start(
      kFiles,
      [&](int i, Completion* c) {
        const auto n = static_cast<size_t>(i);
        setattr_async_ll(mount_, &fids[n], fs::TruncateBit, &empty, 0, &after[n], false, nullptr,
                         &Completion::Run, c, nullptr);
      },
      &done);
  // This file has no earlier writes, so its truncation must end during the silence while the ones
  // above hang.
  setattr_async_ll(mount_, &fids.back(), fs::TruncateBit, &empty, 0, &after.back(), false, nullptr,
                   &Completion::Run, &other, nullptr);
  EXPECT_TRUE(Eventually([&] { return other.count() == 1; }));
  cluster_->Heal();
  EXPECT_EQ(other.Wait(), 0);
  EXPECT_EQ(done.Wait(kFiles), 0);
  for (const uint64_t fh : handles) files.fileClose(fh, &Completion::Run, &closed);
  EXPECT_EQ(closed.Wait(kFiles + 1), 0);
}

// Their hidden names are removed after the last close. A disconnect waits for that.
TEST_F(SilentServerTest, RemovedFiles) {
  constexpr int kFiles = 1000;
  const std::vector<uint64_t> handles = Open(silent_, "removed", kFiles);
  FuseFid dir = fs::FuseFidOf(silent_.fid);
  for (int i = 0; i < kFiles; ++i) {
    // The fid is taken from the open stream. Each file is still open when it is removed, which
    // puts off the real removal until its close.
    FuseFid fid = fs::FuseFidOf(StreamOf(handles[static_cast<size_t>(i)]).inode()->primaryFid());
    ASSERT_EQ(remove_ll(mount_, &dir, ("removed" + std::to_string(i)).c_str(), &fid, false, false),
              0);
  }
  Silence();
  Completion closed, none;
  for (const uint64_t fh : handles) files.fileClose(fh, &Completion::Run, &closed);
  // The closes must not wait for the removals that they set off, so all of them end before the
  // cluster is healed.
  EXPECT_EQ(closed.Wait(kFiles), 0);
  // Nothing is started here. Start is used only to check that other work goes on, and the count of
  // 1 satisfies its demand for an unfinished call, as none stays at 0.
  Start(1, [](int, Completion*) {}, &none);
  std::atomic<bool> areGone = false;
  std::thread disconnect([&] {
    client().itab().WaitForUnlinks();
    areGone = true;
  });
  EXPECT_FALSE(areGone);
  cluster_->Heal();
  disconnect.join();
  FuseFid found;
  EXPECT_EQ(lookup_ll(mount_, &dir, "removed0", &found, nullptr), ENOENT);
}

// Those who open a file wait until its removal has ended.
TEST_F(SilentServerTest, OpensOfAFileThatIsBeingRemoved) {
  fs::CreateOp file(silent_.fid, "going");
  ASSERT_EQ(file.Wait(client()), 0);
  FuseFid dir = fs::FuseFidOf(silent_.fid), fid = fs::FuseFidOf(file.inode->primaryFid());
  // The test gives up its own reference, so that it doesn't keep the file in use while it is being
  // removed. The fid had to be copied first.
  file.inode.reset();
  Completion removed, opened;
  cluster_->Log();
  cluster_->Inject({.procedure = fs::UnlinkProc, .holdMs = 600'000});
  remove_async_ll(mount_, &dir, "going", &fid, false, false, nullptr, &Completion::Run, &removed,
                  nullptr);
  // Once the server has the request, the removal is surely under way, and all the opens below fall
  // into it.
  ASSERT_TRUE(cluster_->AwaitRequests(1, fs::FileServerProgramId, fs::UnlinkProc));
  std::vector<hdfsFile> handles(kCalls);
  Start(
      kCalls,
      [&](int i, Completion* c) {
        open_async_ll(mount_, &fid, O_RDONLY, 0, nullptr, nullptr, 0, false,
                      &handles[static_cast<size_t>(i)], nullptr, &Completion::Run, c, nullptr);
      },
      &opened);
  EXPECT_EQ(opened.count(), 0);
  cluster_->Heal();
  EXPECT_EQ(removed.Wait(), 0);
  // The opens waited for the outcome instead of failing early or getting a handle to a file that
  // is going away.
  EXPECT_EQ(opened.Wait(kCalls), ESTALE);
}

// Look-ups across one volume link, while the cluster's managers don't answer.
TEST_F(SilentServerTest, VolumeLinks) {
  const fs::Fid root = client().GetRootFid();
  ASSERT_EQ(fs::createVolLink(client(), "vexa.cluster.root", root, "link", true, false), 0);
  // Creating the link may have left the volume in the cache. It is dropped so that the look-ups
  // have to ask.
  client().volumes().RemoveVolume("vexa.cluster.root");
  std::vector<fs::LookupFidWA> lookups(kCalls);
  Completion done;
  cluster_->Inject({.program = fs::ZuveProgramId,
                    .procedure = fs::zuve::ContainerRootLookupProc,
                    .times = -1,
                    .holdMs = 600'000});
  Start(
      kCalls,
      [&](int i, Completion* c) {
        fs::LookupFidWA& lookup = lookups[static_cast<size_t>(i)];
        lookup.path = "/link" + silent_.path;
        lookup.options.skipCache = true;
        lookup.Start(client(), &Completion::Run, c);
      },
      &done);
  // The log starts anew just before the cluster is healed. At most one request may follow for all
  // 3000 look-ups, so they must share one question and its answer.
  cluster_->Log();
  cluster_->Heal();
  EXPECT_EQ(done.Wait(kCalls), 0);
  EXPECT_LE(cluster_->Requests(fs::ZuveProgramId, fs::zuve::ContainerRootLookupProc).size(), 1u);
  for (const fs::LookupFidWA& lookup : lookups) EXPECT_EQ(lookup.result.fid, silent_.fid);
}

// Reads of an offloaded file, before its tier is known.
TEST_F(SilentServerTest, OffloadedFiles) {
  const std::vector<uint64_t> handles = Open(other_, "offloaded", 1);
  const std::string text(8192, 'x');
  ASSERT_EQ(StreamOf(handles[0]).pwrite(0, text.data(), 8192), 8192);
  // The data has to be on the server before the cluster is told to offload the file.
  ASSERT_EQ(StreamOf(handles[0]).flushBuffers(), 0);
  cluster_->Order("offload " + StreamOf(handles[0]).inode()->primaryFid().ToString() + " 0");
  std::string content(kCalls, '?');
  std::vector<ssize_t> bytes(kCalls);
  Completion done;
  cluster_->Inject({.program = fs::ZuveProgramId,
                    .procedure = fs::zuve::VolumeTierGatewayProc,
                    .times = -1,
                    .holdMs = 600'000});
  Start(
      kCalls,
      [&](int i, Completion* c) {
        const auto n = static_cast<size_t>(i);
        iovec iov = {&content[n], 1};
        // Each call reads one byte at its own offset into its own place. The offsets end at 2999,
        // within the 8192 bytes written.
        files.fileRead(handles[0], &iov, 1, i, &bytes[n], &Completion::Run, c);
      },
      &done);
  cluster_->Log();
  cluster_->Heal();
  EXPECT_EQ(done.Wait(kCalls), 0);
  EXPECT_EQ(content, std::string(kCalls, 'x'));
  EXPECT_LE(cluster_->Requests(fs::ZuveProgramId, fs::zuve::VolumeTierGatewayProc).size(), 1u);
  EXPECT_EQ(Ask(files.fileClose, handles[0]), 0);
}

// Requests of a soft mount fail after a few tries, each in its own time.
TEST_F(SilentServerTest, SoftMounts) {
  constexpr int kJobs = 10;
  // The lanes are never destroyed, so their threads can outlive the test without touching a dead
  // object.
  static auto& lanes = *new fs::ContainerLanes(2);
  for (const bool isSoftFromTheStart : {true, false}) {
    client().mountMode().Set(!isSoftFromTheStart);
    std::counting_semaphore<> first(0);
    // All ten jobs must be inside at the same moment to pass the latch all. If the lane ran them
    // one after another, the first would wait there for good.
    std::latch all(kJobs), ended(kJobs + 1);
    lanes.Run(&client(), 1, [&] {
      first.acquire();
      ended.count_down();
    });
    for (int i = 0; i < kJobs; ++i) {
      lanes.Run(&client(), 1, [&] {
        if (!isSoftFromTheStart) first.acquire();
        all.arrive_and_wait();
        ended.count_down();
      });
    }
    client().mountMode().Set(false);
    // One permit is for the job that blocks the lane and ten are for the others, which take one
    // only if the mount turned soft while they were already queued or running. In the other round
    // ten permits are left over.
    first.release(kJobs + 1);
    ended.wait();
  }
  // The client is shared by the suite, so later tests must find the mount hard again.
  client().mountMode().Set(true);
}

// Requests that keep their order wait for each other up to 100 ms each.
TEST_F(SilentServerTest, HasNoPlaceInTheOrderOfRequests) {
  constexpr uint32_t kFirst = 900'000, kSilent = 200;
  const auto limit = [](int threads) {
    fs::clientInitParams->numThreadPoolThreads = threads;
    ASSERT_EQ(fs::VexaThreadPool::Init(), 0);
  };
  fs::CidCache& places = client().cidCache();
  fs::Server server;
  server.add_ips()->set_host(0x7F000001);
  // The first 200 containers lie on the server with port 1, and the one after them on the server
  // with port 2.
  for (uint32_t i = 0; i <= kSilent; ++i) {
    server.mutable_ips(0)->set_port(i < kSilent ? 1 : 2);
    places.AddEntryForCid(kFirst + i, server);
  }
  // The server is noted as asked, and then two seconds pass without an answer from it.
  places.ServerAsked(places.MasterOf(kFirst));
  fs::clk::TestTime().Advance(2000);

  struct Handle : fs::ClientAsyncHandle {
    std::counting_semaphore<> mayEnd{0}, ended{0};
    void doWork() override {
      mayEnd.acquire();
      ended.release();
    }
  } silent, other;
  other.mayEnd.release();
  limit(1);
  for (uint32_t i = 0; i < kSilent; ++i) {
    EXPECT_TRUE(fs::VexaThreadPool::EnqueueHandle(&silent, false, {&client(), kFirst + i}));
  }
  const int64_t beganMs = fs::clk::MonoMs();
  EXPECT_TRUE(fs::VexaThreadPool::EnqueueHandle(&other, false, {&client(), kFirst + kSilent}));
  other.ended.acquire();
  // Behind 200 handles that each hold up the next for 100 ms, this one would have needed about 20
  // s. Half of that tells the two cases apart.
  EXPECT_LT(fs::clk::MonoMs() - beganMs, 10'000);
  silent.mayEnd.release(kSilent);
  // The same handle was queued 200 times and lives on this stack, so each of its runs must have
  // ended before the function returns.
  for (uint32_t i = 0; i < kSilent; ++i) silent.ended.acquire();
  limit(10);
}

// However many containers the server has, and whether or not they are known yet. The last test, as
// its many threads remain for a while.
TEST_F(SilentServerTest, OpensInManyContainers) {
  const fs::Fid root = client().GetRootFid();
  cluster_->Order("volume many 100");
  ASSERT_EQ(fs::createVolLink(client(), "many", root, "many", true, false), 0);
  fs::LookupFidWA volume;
  volume.path = "/many";
  ASSERT_EQ(volume.Wait(client()), 0);
  cluster_->Order("spread 1");
  fs::CidCache& places = client().cidCache();
  const fs::ServerIdx silent = places.GetBinding(silent_.fid.cid, true).serverId;
  std::vector<std::string> dirs;
  for (int i = 0; i < 100; ++i) {
    fs::MkdirOp mkdir(volume.result.fid, std::to_string(i));
    mkdir.attr.mode = 0777;
    ASSERT_EQ(mkdir.Wait(client()), 0);
    const uint32_t cid = mkdir.child.cid;
    if (places.GetBinding(cid, true).serverId != silent) continue;
    // The containers with odd numbers lose their cached place, so about half of the opens must
    // look it up first. This comes after GetBinding, which would fetch it again.
    if (i % 2) places.RemoveEntryForCid(cid);
    dirs.push_back("/many/" + std::to_string(i) + "/file");
  }
  cluster_->Order("spread 0");
  ASSERT_GT(dirs.size(), 20u);
  OpenWhileSilent(
      [&](int i) { return dirs[static_cast<size_t>(i) % dirs.size()] + std::to_string(i); });
}

}  // namespace
}  // namespace vexa::test
