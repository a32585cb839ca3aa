// Several streams write, read, cut, sync and close one file at the same time, while replies get
// lost and servers stop. Each byte behaves like a variable: a read finds what some stream wrote,
// and nothing that was overwritten before the read began.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/async/executor.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/data/pagesout.h"
#include "fs/client/fileclient/cc/data/readrpc.h"
#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/data/stream_async.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/setattr.h"
#include "fs/common/compressor.h"
#include "fs/proto/fileserver_procs.h"
#include "tests/support/patienttest.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Runs six users on threads of their own against one file and checks afterwards whether what they
// saw was possible. Each User performs random steps and notes its changes and some of the bytes it
// read in its own History, stamped with ticks of the shared counter `now`. The test meanwhile
// advances the clock, stops and starts servers and lets requests fail. Once the threads are
// joined, the histories are merged, a last read of the whole file is added, and IsPossible()
// judges the sights against the changes.
constexpr uint64_t kSize = 1'200'000;

// Tells which call returned before which other one began.
std::atomic<uint64_t> now{0};

// A write, or a cut, of the bytes from start up to but not including end, under way between the
// ticks beganAt and doneAt. With its default values it stands for the new file: zeros everywhere,
// settled at tick 0.
struct Change {
  uint32_t id = 0;  // 0: zeros, as behind the end of the file
  uint64_t start = 0;
  uint64_t end = UINT64_MAX;
  uint64_t beganAt = 0;
  uint64_t doneAt = 0;

  // Half of them compress well.
  uint8_t At(uint64_t pos) const {
    // Id 0 gives 0 at every position. An even id repeats the four bytes of its pattern: for id 2
    // the pattern is 0x3C6EF362, so positions 0 to 3 hold 0x62, 0xF3, 0x6E and 0x3C, and position
    // 4 holds 0x62 again. An odd id mixes in the position instead.
    const uint32_t pattern = id * 2654435761u;
    return static_cast<uint8_t>(id % 2 ? (pos * pattern) >> 17 : pattern >> pos % 4 * 8);
  }
};

struct Sight {
  const char* how;
  uint64_t pos;
  uint8_t byte;
  uint64_t beganAt;
  uint64_t doneAt;
};

// Belongs to one thread while the users run, so it needs no lock. The test merges the histories
// after joining the threads.
struct History {
  std::vector<Change> changes;
  std::vector<Sight> sights;

  // Keeps twelve bytes of a read, its two ends among them, because IsPossible() goes through the
  // whole list of changes for each. The bytes mustn't be empty, or the size below would wrap and
  // the remainder divide by zero; Step() makes lengths of at least 1. Call it right after the
  // read, as it takes the closing tick itself.
  void Look(const char* how, uint64_t beganAt, uint64_t pos, const std::string& bytes,
            std::minstd_rand& random) {
    const uint64_t doneAt = ++now;
    const auto add = [&](size_t i) {
      sights.push_back({how, pos + i, static_cast<uint8_t>(bytes[i]), beganAt, doneAt});
    };
    add(0);
    add(bytes.size() - 1);
    for (int i = 0; i < 10; ++i) add(random() % bytes.size());
  }
};

// Whether a read could have seen this.
bool IsPossible(const std::vector<Change>& changes, const Sight& sight) {
  // Take changes A from tick 1 to 2, B from 5 to 6 and C from 7 to 20, and a read from 10 to 11. A
  // and B were done before the read, so settled becomes 5, when the later of them began.
  uint64_t settled = 0;  // changes that ended before this were overwritten when the read began
  for (const Change& c : changes) {
    if (sight.pos < c.start || sight.pos >= c.end) continue;
    if (c.doneAt < sight.beganAt) settled = std::max(settled, c.beganAt);
  }
  // In that example A is out, since it was done at 2, before B began. B may be seen, and so may C,
  // which overlaps the read. Changes that overlap each other may have landed in either order, so
  // both stay possible.
  return std::any_of(changes.begin(), changes.end(), [&](const Change& c) {
    return sight.pos >= c.start && sight.pos < c.end && c.At(sight.pos) == sight.byte &&
           c.beganAt < sight.doneAt && c.doneAt >= settled;
  });
}

// One user of the file, on a thread of its own.
class User {
 public:
  User(const InodeRef& file, uint32_t number)
      : file_(file), client_(*file->client()), number_(number), random_(number + 1) {
    Open();
  }

  // ASSERT_* leaves just the method it stands in, so the loop looks for failures itself, including
  // those of other users.
  void Run(int steps) {
    for (int i = 0; i < steps && !testing::Test::HasFailure(); ++i) Step();
    EXPECT_EQ(stream_->closeFile(true), 0);
  }

  History history;

 private:
  void Open() {
    stream_ = std::make_unique<InodePlus>(file_, READ_WRITE_STREAM, nullptr);
    // Numbers are variant * 10 + i, so this holds for users 0 and 5 of each variant.
    stream_->flushInline = number_ % 5 == 0;
  }

  void Step() {
    const uint64_t pos = random_() % kSize;
    // One step in eight may be as long as 400,000 bytes, the others up to 20,000. The length is
    // cut at kSize but stays at least 1, because pos is below kSize.
    const uint32_t most = random_() % 8 ? 20'000 : 400'000;
    const auto length =
        static_cast<uint32_t>(std::min<uint64_t>(random_() % most + 1, kSize - pos));
    // Of a hundred steps about 45 write, 43 read, and 4 each cut, sync and reopen. Reopening
    // flushes for 96 and 98, but not for 97 and 99.
    const uint32_t what = random_() % 100;
    if (what < 45) {
      Write(pos, length);
    } else if (what < 88) {
      Read(pos, length);
    } else if (what < 92) {
      Cut(pos);
    } else if (what < 96) {
      Sync(pos, length);
    } else {
      Reopen(what % 2 == 0);
    }
  }

  void Write(uint64_t pos, uint32_t length) {
    // Shared by all users, so that no two writes have the same id. The first is 1, which leaves 0
    // to the zeros.
    static std::atomic<uint32_t> lastId{0};
    Change change = {.id = ++lastId, .start = pos, .end = pos + length};
    std::string bytes(length, '\0');
    for (uint32_t i = 0; i < length; ++i) bytes[i] = static_cast<char>(change.At(pos + i));
    // The two ticks must enclose the call. If this one were taken later, another stream could see
    // the data at a tick before the write seems to begin, and a correct read would be reported.
    change.beganAt = ++now;
    int64_t written;
    SyncWrapper done;
    switch (random_() % 3) {
      case 0:
        written = stream_->pwrite(pos, bytes.data(), length);
        break;
      case 1:
        ASSERT_EQ(stream_->Seek(pos), 0);
        written = stream_->write(bytes.data(), length);
        break;
      default:
        // Splits the data unevenly: 10 bytes become 3 and 7, and a single byte becomes an empty
        // piece and 1. The array has to live until the Wait() below returns.
        const iovec iov[] = {{&bytes[0], length / 3}, {&bytes[length / 3], length - length / 3}};
        writeAsync(stream_.get(), pos, iov, 2, length, nullptr, &SyncWrapper::Signal, &done);
        written = done.Wait();
    }
    change.doneAt = ++now;
    ASSERT_EQ(written, length);
    history.changes.push_back(change);
  }

  void Read(uint64_t pos, uint32_t length) {
    std::string bytes(length, '\0');
    const uint64_t beganAt = ++now;
    const char* how;
    int64_t n;
    SyncWrapper done;
    switch (random_() % 5) {
      case 0:
        how = "pread";
        n = stream_->pread(pos, bytes.data(), length);
        break;
      case 1:
        how = "read";
        ASSERT_EQ(stream_->Seek(pos), 0);
        n = stream_->read(bytes.data(), length);
        break;
      case 2:
        how = "readll";
        n = stream_->readll(pos, bytes.data(), length);
        break;
      case 3:
        how = "preadAsync";
        preadAsync(stream_.get(), {.pos = pos, .length = length}, bytes.data(),
                   &SyncWrapper::Signal, &done);
        n = done.Wait();
        break;
      default:
        how = "pages";
        std::vector<iovec> iov(PagesIn(pos, length));
        std::vector<Page*> pages(iov.size());
        PagesRead read = {
            .stream = stream_.get(),
            .out = {.pos = pos, .length = length, .iov = iov.data(), .pages = pages.data()}};
        read.Start(client_, &SyncWrapper::Signal, &done);
        n = done.Wait();
        // The vectors point into pages of the stream, so the bytes are copied before DropPages()
        // gives the pages back.
        char* to = bytes.data();
        for (int i = 0; i < read.out.count; ++i) {
          memcpy(to, iov[i].iov_base, iov[i].iov_len);
          to += iov[i].iov_len;
        }
        DropPages(stream_.get(), pages.data(), read.out.count);
    }
    ASSERT_GE(n, 0) << how;
    // A read that ends early has met the end of the file. What is missing counts as zeros, which
    // is how Cut() and the initial change describe the space behind the end.
    std::fill(bytes.begin() + n, bytes.end(), '\0');
    history.Look(how, beganAt, pos, bytes, random_);
  }

  void Cut(uint64_t size) {
    // The id stays 0 and the end stays UINT64_MAX, so a cut writes zeros over everything from size
    // on. That also fits a size beyond the present end, where zeros were to be seen already.
    Change change = {.start = size, .beganAt = ++now};
    VexClntFileAttr attr;
    attr.mask = TruncateBit;
    attr.fileSize = size;
    ASSERT_EQ(SetAttr(client_, file_->primaryFid(), attr, false, true, nullptr), 0);
    change.doneAt = ++now;
    history.changes.push_back(change);
  }

  // Afterwards the servers have it.
  void Sync(uint64_t pos, uint32_t length) {
    std::string bytes(length, '\0');
    std::vector<iovec> iov(PagesIn(pos, length));
    fillIov(iov.data(), static_cast<int>(iov.size()), bytes.data(), pos, length);
    // Taken before the flush, not before the read: a write that returns after the flush has begun
    // needn't be on the servers yet, and a later tick would demand it.
    const uint64_t beganAt = ++now;
    ASSERT_EQ(stream_->flushToDisk({}), 0);
    FileRead read = {{.inode = file_.get(),
                      .startOff = pos,
                      .length = length,
                      .iov = iov.data(),
                      .numIov = static_cast<int>(iov.size())}};
    const int64_t n = read.Wait(client_);
    ASSERT_GE(n, 0);
    std::fill(bytes.begin() + n, bytes.end(), '\0');
    history.Look("sync", beganAt, pos, bytes, random_);
  }

  void Reopen(bool flush) {
    SyncWrapper done;
    // The old stream is destroyed by Open(), so its close has to be complete by then.
    closeAsync(stream_.get(), flush, &SyncWrapper::Signal, &done);
    ASSERT_EQ(done.Wait(), 0);
    Open();
  }

  const InodeRef file_;
  VexClient& client_;
  const uint32_t number_;
  std::minstd_rand random_;
  std::unique_ptr<InodePlus> stream_;
};

class SharedFile : public test::PatientTest, public testing::WithParamInterface<int> {};

TEST_P(SharedFile, EachByteIsLikeAVariable) {
  // The number mixes the settings. Variant 6, for example, has no local IO, flushes unaligned,
  // aggregates writes, uses chunks of 256 KiB, keeps data in the primary fid, compresses with LZ4
  // and is sealed. Chunks of 200,001 bytes end in the middle of a page.
  const int variant = GetParam();
  constexpr int kUsers = 6, kSteps = 150;
  g_clientSettings.configuredLocalIO = variant % 2 == 1;
  clientInitParams->flushUnaligned = variant == 1 || variant == 6;
  clientInitParams->aggregateWrites = variant != 2;
  const InodeRef file =
      test::NewFile(*client_, {.chunkSize = variant % 3 == 1 ? 200'001u : 256u << 10,
                               .dataInPrimaryFid = variant % 3 != 2,
                               .compressor = variant / 2 % 2 ? int{CompressionType::LZ4} : -1,
                               .sealed = variant >= 4});

  cluster_->Inject({.procedure = FileWriteMCProc, .every = 17, .times = -1, .delayMs = 3});
  for (const int procedure : {int{FileWriteMCProc}, int{FileReadMCProc}, int{SetattrSUProc}}) {
    for (const bool apply : {false, true}) {
      // Without apply the request is lost before it has an effect; with it, only the answer is, so
      // the client repeats something already done. Cuts are rare, about 36 among 900 steps, and
      // are hit more often for that reason.
      cluster_->Inject({.procedure = procedure,
                        .skip = 20,
                        .every = procedure == SetattrSUProc ? 5 : 90,
                        .times = 4,
                        .apply = apply,
                        .reply = false,
                        .close = true});
    }
  }
  std::vector<std::unique_ptr<User>> users;
  std::vector<std::thread> threads;
  std::atomic<int> running = kUsers;
  for (uint32_t i = 0; i < kUsers; ++i) {
    // The thread keeps a plain pointer, which stays valid while the vector grows because the User
    // itself is on the heap.
    User* const user = users.emplace_back(std::make_unique<User>(file, variant * 10 + i)).get();
    threads.emplace_back([user, &running] {
      user->Run(kSteps);
      --running;
    });
  }
  // Time passes quickly, so that nobody waits long before the next try.
  for (int i = 0; running > 0; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    time_->Advance(500);
    // Stops fs0 at i = 20 and starts it at 25, then does the same with fs1 at 70 and 75, so that
    // one of the two is always meant to be up.
    if (i % 50 == 20) cluster_->Stop(i % 100 == 20 ? "fs0" : "fs1");
    if (i % 50 == 25) cluster_->Start(i % 100 == 25 ? "fs0" : "fs1");
  }
  for (std::thread& t : threads) t.join();
  // The loop may have ended while one of them was stopped, and the final checks need both.
  for (const char* server : {"fs0", "fs1"}) cluster_->Start(server);
  cluster_->Heal();

  History all;
  // The zeros of the new file. Without them, a sight of a place that nobody had written yet would
  // match no change.
  all.changes.push_back({});
  for (const auto& user : users) {
    const History& h = user->history;
    all.changes.insert(all.changes.end(), h.changes.begin(), h.changes.end());
    all.sights.insert(all.sights.end(), h.sights.begin(), h.sights.end());
  }
  // In the end the client and the servers agree.
  const uint64_t size = file->fileSize();
  VexClntFileAttr attr;
  ASSERT_EQ(GetAttr(*client_, file->primaryFid(), &attr, true), 0);
  EXPECT_EQ(size, attr.fileSize);
  std::string bytes(kSize, '\0');
  InodePlus stream(file, INPUT_STREAM, nullptr);
  const uint64_t beganAt = ++now;
  EXPECT_EQ(stream.pread(0, bytes.data(), kSize), static_cast<int64_t>(attr.fileSize));
  EXPECT_EQ(stream.closeFile(true), 0);
  for (const Change& c : all.changes) {
    // Looks at both sides of each border, where a misplaced write would show. For a start of 0 or
    // an end of UINT64_MAX the values wrap or are huge, and the next line drops them.
    for (const uint64_t pos : {c.start - 1, c.start, c.end - 1, c.end}) {
      if (pos >= kSize) continue;
      all.sights.push_back({"end", pos, static_cast<uint8_t>(bytes[pos]), beganAt, UINT64_MAX});
    }
  }
  int wrong = 0;
  for (const Sight& sight : all.sights) {
    // Only impossible sights are counted, since || skips the increment for the others. The first
    // five are described, and the rest just add to the number.
    if (IsPossible(all.changes, sight) || ++wrong > 5) continue;
    ADD_FAILURE() << sight.how << " found " << int{sight.byte} << " at " << sight.pos << ", from "
                  << sight.beganAt << " to " << sight.doneAt;
  }
  EXPECT_EQ(wrong, 0) << "of " << all.sights.size();
}

INSTANTIATE_TEST_SUITE_P(AllKinds, SharedFile, testing::Range(0, 8));

}  // namespace
}  // namespace vexa::fs
