// Files that are read, written and cut while their data moves to the tier and back, gateways and
// servers restart, tokens expire and answers come damaged: through the C API and on a mount. Some
// are encrypted on their way.

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstdint>
#include <functional>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "fs/client/fileclient/cc/libhdfs/hdfs.h"
#include "fs/common/compressor.h"
#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/gateway_procs.h"
#include "tests/support/mounted.h"
#include "tests/support/patienttest.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// A file that a program has open.
class OpenFile {
 public:
  virtual ~OpenFile() = default;
  // The size of bytes is the length that is asked for. The result is the number of bytes read,
  // which is less at the end of the file.
  virtual int64_t Read(uint64_t pos, std::string* bytes) = 0;
  virtual int64_t Write(uint64_t pos, const std::string& bytes) = 0;
  virtual bool Cut(uint64_t size) = 0;  // to less than the file's size
};

// The connection is borrowed: whoever made it must close it only after this file is gone.
class ApiFile : public OpenFile {
 public:
  ApiFile(hdfsFS fs, const std::string& path) : fs_(fs), path_(path) { Open(); }
  ~ApiFile() override { Close(); }

  int64_t Read(uint64_t pos, std::string* bytes) override {
    const auto at = static_cast<tOffset>(pos);
    const auto length = static_cast<tSize>(bytes->size());
    // Both ways of reading get their share: odd positions go through hdfsPread, even ones through
    // a seek and a read. The seek must also work for positions past the end.
    if (pos % 2) return hdfsPread(fs_, file_, at, bytes->data(), length);
    EXPECT_EQ(hdfsSeek(fs_, file_, at), 0);
    return hdfsRead(fs_, file_, bytes->data(), length);
  }
  int64_t Write(uint64_t pos, const std::string& bytes) override {
    return hdfsPwrite(fs_, file_, static_cast<tOffset>(pos), bytes.data(),
                      static_cast<tSize>(bytes.size()));
  }
  bool Cut(uint64_t size) override {
    Close();  // an open file can't be cut
    const int result = hdfsTruncateFile(fs_, path_.c_str(), static_cast<tOffset>(size));
    Open();
    // Only 1 means that the file has its new size already. With 0 the cut would still be under
    // way, and the next read could differ from what is expected.
    return result == 1;
  }

 private:
  void Open() {
    // Writes name their own position through hdfsPwrite, and User expects the bytes there and not
    // at the end, in spite of O_APPEND.
    file_ = hdfsOpenFile(fs_, path_.c_str(), O_RDWR | O_APPEND, 0, 0, 0);
    EXPECT_NE(file_, nullptr);
  }
  void Close() { EXPECT_EQ(hdfsCloseFile(fs_, file_), 0); }

  const hdfsFS fs_;
  const std::string path_;
  hdfsFile file_ = nullptr;
};

class MountedFile : public OpenFile {
 public:
  explicit MountedFile(const std::string& path) : fd_(open(path.c_str(), O_RDWR)) {}
  ~MountedFile() override { EXPECT_EQ(close(fd_), 0); }

  int64_t Read(uint64_t pos, std::string* bytes) override {
    // Drops the clean pages that the kernel keeps of the file, where a length of 0 means up to its
    // end. Otherwise reads could be served from memory and never reach the mount.
    posix_fadvise(fd_, 0, 0, POSIX_FADV_DONTNEED);
    return pread(fd_, bytes->data(), bytes->size(), static_cast<off_t>(pos));
  }
  int64_t Write(uint64_t pos, const std::string& bytes) override {
    return pwrite(fd_, bytes.data(), bytes.size(), static_cast<off_t>(pos));
  }
  bool Cut(uint64_t size) override { return ftruncate(fd_, static_cast<off_t>(size)) == 0; }

 private:
  const int fd_;
};

// Uses one file, and compares it with what it should be.
class User {
 public:
  User(std::unique_ptr<OpenFile> file, std::string content, uint32_t seed)
      : file_(std::move(file)), content_(std::move(content)), random_(seed) {}

  void Run(int count) {
    // An ASSERT in Step() only leaves Step(), so the loop looks for failures itself. It sees those
    // of other users too, and all of them stop soon after the first.
    for (; count > 0 && !testing::Test::HasFailure(); --count, ++steps) Step();
    file_.reset();
    // Comes after the file is closed, so whoever sees kDone knows that nothing is open any more.
    steps = kDone;
  }

  // More than any number of steps, so a user that has finished satisfies whatever count is waited
  // for.
  static constexpr int kDone = 1 << 30;
  std::atomic<int> steps{0};

 private:
  static constexpr size_t kMost = 1'500'000;

  void Step() {
    const size_t pos = random_() % kMost;
    const size_t length = 1 + random_() % (random_() % 4 ? 30'000 : 700'000);
    // Out of 20 steps about one cuts, three write and the rest read. A cut at or past the end
    // isn't possible, so such a step writes instead.
    const uint32_t what = random_() % 20;
    if (what == 0 && pos < content_.size()) {
      ASSERT_TRUE(file_->Cut(pos)) << errno;
      content_.resize(pos);
    } else if (what < 4) {
      const std::string bytes = test::SomeBytes(std::min(length, kMost - pos), random_());
      ASSERT_EQ(file_->Write(pos, bytes), static_cast<int64_t>(bytes.size())) << errno;
      // Writing past the end leaves a hole that reads as zeros, and resize() adds the same: with
      // 1,000,000 bytes and a write at 1,200,000, there are 200,000 zeros between.
      content_.resize(std::max(content_.size(), pos + bytes.size()));
      content_.replace(pos, bytes.size(), bytes);
    } else {
      // Past the end, substr() would throw, so the position is limited. The expected text is then
      // empty and the read has to return 0.
      const std::string expected = content_.substr(std::min(pos, content_.size()), length);
      std::string bytes(length, 'x');
      ASSERT_EQ(file_->Read(pos, &bytes), static_cast<int64_t>(expected.size())) << errno;
      bytes.resize(expected.size());
      const auto wrong = std::mismatch(bytes.begin(), bytes.end(), expected.begin()).first;
      ASSERT_TRUE(wrong == bytes.end())
          << "at " << pos << " + " << wrong - bytes.begin() << " of " << length;
    }
  }

  std::unique_ptr<OpenFile> file_;
  std::string content_;
  std::minstd_rand random_;
};

// Use() runs one thread for each file while the test's own thread goes round the disturbances,
// such as those that Moves() lists, until all users have finished.
class MovingFiles : public test::PatientTest {
 protected:
  static constexpr int kFiles = 4;

  // Some steps of each user, while the orders are given.
  void Use(const std::function<std::unique_ptr<OpenFile>(const std::string& path)>& open, int steps,
           const std::vector<std::function<void()>>& disturbances) {
    std::vector<std::unique_ptr<User>> users;
    // The files differ in kind: 1 and 3 are compressed, 2 and 3 are sealed, and only 3 has its
    // data outside the primary fid.
    for (uint32_t i = 0; i < kFiles; ++i) {
      const test::StoredAs as = {.chunkSize = 512 << 10,
                                 .dataInPrimaryFid = i != 3,
                                 .compressor = i % 2 ? int{CompressionType::LZ4} : -1,
                                 .sealed = i >= 2};
      const std::string content = test::SomeBytes(1'000'000 + i, i);
      test::Store(*client_, test::NewFile(*client_, as).get(), 0, content, as);
      paths_.push_back("/" + test::LastName());
      users.push_back(std::make_unique<User>(open(paths_.back()), content, i));
    }
    std::vector<std::thread> threads;
    for (const auto& user : users) threads.emplace_back([&] { user->Run(steps); });
    const auto allHaveDone = [&users](const std::vector<int>& steps) {
      return std::equal(users.begin(), users.end(), steps.begin(),
                        [](const auto& user, int wanted) { return user->steps >= wanted; });
    };
    for (size_t i = 0; !allHaveDone(std::vector<int>(kFiles, User::kDone)); ++i) {
      // Each user gets over one disturbance before the next comes.
      std::vector<int> wanted;
      // A step under way when the count is read may have begun before the disturbance, so two are
      // waited for. The limit matters for finished users, whose count no longer grows.
      for (const auto& user : users) wanted.push_back(std::min(user->steps + 2, User::kDone));
      disturbances[i % disturbances.size()]();
      while (!allHaveDone(wanted)) {
        usleep(1000);
        // The test clock runs ahead of the real sleep, so that waits which go by it end soon.
        time_->Advance(100);
      }
      cluster_->Heal();  // the damage, if no answer has met it
    }
    for (std::thread& thread : threads) thread.join();
  }

  std::vector<std::function<void()>> Moves() {
    const auto all = [this](const std::string& order, const std::string& how) {
      return [=, this] {
        // The paths are read when the order is given, so Moves() can be called before Use() has
        // stored any file.
        for (const std::string& path : paths_) cluster_->Order(order + " " + path + how);
      };
    };
    const auto tier = [](const std::string& order) {
      return [=] { cluster_->Order("tier " + order); };
    };
    const auto once = [](const test::Fault& fault) { return [=] { cluster_->Inject(fault); }; };
    const test::Fault damage = {.procedure = FileReadMCProc, .flip = 777};
    const int gateway = SORNGatewayServerProgramId;
    return {all("offload", " 0"),
            once(damage),
            tier("seal"),
            all("offload", " 3"),

            tier("expire"),
            once({.program = gateway, .procedure = sorngateway::VcdDataReadProc, .flip = 777}),
            all("recall", ""),
            once(damage),
            tier("clear")};
  }

  std::vector<std::string> paths_;
};

TEST_F(MovingFiles, EncryptedOnesStayEncrypted) {
  const test::StoredAs as = {.sealed = true};
  const std::string content = test::SomeBytes(300'000);
  test::Store(*client_, test::NewFile(*client_, as).get(), 0, content, as);
  const std::string path = "/" + test::LastName();
  cluster_->Order("offload " + path + " 0");
  cluster_->Log();
  const hdfsFS fs = hdfsConnect("local", 0);
  ASSERT_NE(fs, nullptr);
  std::string bytes(content.size(), 'x');
  // The temporary file is closed at the end of this statement, before the connection is.
  EXPECT_EQ(ApiFile(fs, path).Read(0, &bytes), static_cast<int64_t>(content.size()));
  EXPECT_TRUE(bytes == content);
  EXPECT_EQ(hdfsDisconnect(fs), 0);
  int numFromTier = 0;
  for (const test::Request& r : cluster_->Requests(FileServerProgramId, FileReadMCProc)) {
    const auto request = r.As<ReadFileRequest>();
    // Reads that carry no token for the tier don't matter here. The count below makes sure that
    // some did, or the test would pass without having checked anything.
    if (!request.has_tieredaccesstoken()) continue;
    EXPECT_TRUE(request.wiresecurityenabled());
    ++numFromTier;
  }
  EXPECT_GT(numFromTier, 0);
}

TEST_F(MovingFiles, ThroughTheApi) {
  const hdfsFS fs = hdfsConnect("local", 0);
  ASSERT_NE(fs, nullptr);
  auto disturbances = Moves();
  for (const char* server : {"gw0", "fs1"}) {
    disturbances.push_back([=] {
      cluster_->Stop(server);
      usleep(10'000);
      cluster_->Start(server);
    });
  }
  // Use() returns only after each user has closed its file, so the connection can be closed next.
  Use([fs](const std::string& path) { return std::make_unique<ApiFile>(fs, path); }, 300,
      disturbances);
  EXPECT_EQ(hdfsDisconnect(fs), 0);
}

TEST_F(MovingFiles, OnAMount) {
  if (!test::Mounted::IsPossible()) GTEST_SKIP() << "needs root, /dev/fuse and the right to mount";
  for (const std::vector<std::string>& calls : {std::vector<std::string>{}, {"--blocking"}}) {
    // Lives for one round. All files on it are closed when Use() returns, before the mount goes
    // away.
    const test::Mounted mounted(cluster_->home(), calls);
    const auto open = [&](const std::string& path) {
      return std::make_unique<MountedFile>(mounted.path() + path);
    };
    Use(open, 100, Moves());
  }
}

}  // namespace
}  // namespace vexa::fs
