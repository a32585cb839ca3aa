// Everyday programs on a mounted cluster: they give the same results as in a local directory. The
// daemon runs once with asynchronous calls and once with blocking ones.

#include <dirent.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <random>
#include <set>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "tests/support/cluster.h"
#include "tests/support/mounted.h"

namespace vexa::test {
namespace {

namespace stdfs = std::filesystem;

// Gives each test a cluster, a mount of it and a local directory for comparison. The parameter
// chooses the daemon's kind of calls, so each test runs twice.
class MountTest : public testing::TestWithParam<bool> {
 protected:
  explicit MountTest(const std::vector<std::string>& clusterOptions = {})
      : cluster_(clusterOptions) {}
  static bool isBlocking() { return GetParam(); }

  void SetUp() override {
    // A skipped test still gets to TearDown, where `local_` is then empty and nothing is removed.
    if (!Mounted::IsPossible()) GTEST_SKIP() << "needs root, /dev/fuse and the right to mount";
    Mount();
    local_ = "/tmp/vexa-local-XXXXXX";
    ASSERT_NE(mkdtemp(local_.data()), nullptr);
    // mkdtemp makes directories with mode 0700. Run lists the mode of the directory itself, too,
    // so it has to equal that of `dir_`.
    chmod(local_.c_str(), 0755);
    ASSERT_EQ(mkdir(dir_.c_str(), 0755), 0);
  }
  void TearDown() override {
    // Ends the injected faults first, so that the unmounting, which follows when the members are
    // destroyed, doesn't wait for a held request.
    cluster_.Heal();
    if (!local_.empty()) stdfs::remove_all(local_);
  }

  void Mount() {
    // The old daemon has to be gone before the new one starts; the assignment alone would create
    // the new one first. Tests also call this to see what has reached the cluster, without the
    // caches of the old mount.
    mounted_.reset();
    mounted_ = std::make_unique<Mounted>(
        cluster_.home(),
        isBlocking() ? std::vector<std::string>{"--blocking"} : std::vector<std::string>{});
    dir_ = mounted_->path() + "/test";
  }

  // What a script prints and leaves behind in a directory.
  static std::string Run(const std::string& dir, const std::string& script) {
    // Directories are listed by name and mode only, as their sizes, link counts and times depend
    // on the file system. Other entries add size, link count, time to the second and link target,
    // and regular files a checksum. What is in .git is left out.
    const std::string tail = R"(
      find . -path '*/.git' -prune -o -type d -printf '%p %M\n' -o \
             -printf '%p %M %s %n %TY%Tm%Td%TH%TM%.2TS %l\n' | sort
      find . -path '*/.git' -prune -o -type f -print0 | sort -z | xargs -0r sha256sum)";
    // The script stands in single quotes, so it must not contain any. It stops at the first
    // command that fails, and then nothing is listed and the exit status isn't 0.
    const std::string command = "cd " + dir + " && export S=" + dir + " && bash -ec '" +
                                "umask 022\n" + script + "' 2>&1 < /dev/null && { " + tail +
                                "; } 2>&1";
    FILE* const pipe = popen(command.c_str(), "r");
    std::string output;
    std::array<char, 4096> buffer;
    while (const size_t n = fread(buffer.data(), 1, buffer.size(), pipe)) {
      output.append(buffer.data(), n);
    }
    EXPECT_EQ(pclose(pipe), 0) << output;
    return output;
  }
  // Output has to agree to the byte, so scripts use relative names and set fixed times on what
  // they leave behind.
  void ExpectSame(const std::string& script) {
    const std::string local = Run(local_, script);
    const std::string mounted = Run(dir_, script);
    // Two empty outputs would agree as well, so this makes sure that the script did something.
    EXPECT_GT(local.size(), 100u);
    EXPECT_EQ(mounted, local);
  }

  // The hidden names of files that were removed while they were open.
  std::string HiddenFiles() const {
    std::string names;
    std::error_code none;
    const stdfs::path dir = mounted_->path() + "/.vexa_phantom_files_dir";
    // With an error code, a directory that doesn't exist gives an empty range instead of an
    // exception, so the result is "".
    for (const auto& entry : stdfs::recursive_directory_iterator(dir, none)) {
      if (!entry.is_directory()) names += entry.path().filename().string() + " ";
    }
    return names;
  }
  std::string Path(const std::string& name) const { return dir_ + "/" + name; }

  // Members are destroyed in reverse order, so the mount ends while its cluster still runs.
  LocalCluster cluster_;
  std::unique_ptr<Mounted> mounted_;
  std::string local_;
  std::string dir_;  // in the mount
};

INSTANTIATE_TEST_SUITE_P(Calls, MountTest, testing::Bool(),
                         [](const auto& form) { return form.param ? "Blocking" : "Async"; });

// A tree with all that an archive can hold, in `tree`.
constexpr char kMakeTree[] = R"(
  mkdir -p tree/sub/deep
  seq 1 300000 > tree/numbers
  seq 1 1000 | tee tree/sub/a tree/sub/b tree/sub/deep/c > /dev/null
  : > tree/empty
  chmod 600 tree/sub/a; chmod 755 tree/sub/b; chmod 444 tree/sub/deep/c
  ln -s sub/a tree/link; ln -s nowhere tree/dangling
  ln tree/numbers tree/second
  mkfifo tree/pipe
  touch -h -d @1234567890 tree/link tree/dangling tree/pipe
  touch -d @1234567890.5 tree/numbers tree/sub/* tree/sub/deep/c tree/empty tree/sub
)";

// The archive is removed before the listing, as it contains the time of `tree` itself, which isn't
// set to a fixed one. The second rsync only reports what it would still copy, so its output shows
// differences that the first one left.
TEST_P(MountTest, CopiesAndArchives) {
  ExpectSame(std::string(kMakeTree) + R"(
    cp -a tree copy
    tar cf all.tar --sort=name tree && mkdir untarred && tar xf all.tar -C untarred
    rm all.tar
    rsync -a --checksum tree/ synced && rsync -an --checksum --itemize-changes tree/ synced
    diff -r --no-dereference --exclude=pipe tree copy
    mv copy/sub moved && mv copy/empty copy/sub2 && rm -r copy
    echo more >> moved/b; truncate -s 100 moved/a; truncate -s 0 moved/deep/c
    touch -d @1234567890 moved/b moved/a moved/deep/c
  )");
}

// Names and dates of the commits are fixed, so the hashes that git log prints are equal on both
// sides, though .git itself isn't compared. HOME keeps the user's own settings out, and ar's D
// leaves times out of the library.
TEST_P(MountTest, GitAndCompiler) {
  ExpectSame(R"(
    export HOME=$S GIT_CONFIG_NOSYSTEM=1 GIT_AUTHOR_DATE="@1234567890 +0000" \
      GIT_COMMITTER_DATE="@1234567890 +0000" GIT_AUTHOR_NAME=a GIT_AUTHOR_EMAIL=a@b \
      GIT_COMMITTER_NAME=a GIT_COMMITTER_EMAIL=a@b
    git init -q -b main first && cd first
    for i in $(seq 40); do seq $i 2000 > file$i; done
    git add . && git commit -q -m one
    for i in 3 7 9; do echo change >> file$i; done
    git mv file1 other && git commit -qa -m two
    cd .. && git clone -q first second && cd second
    git fsck --strict && git log --format=%H && git status --short
    git checkout -q -b side HEAD^ && git rebase -q main && git repack -adq && git fsck
    cd .. && find . -type f -exec touch -d @1234567890 {} +
    mkdir built && cd built
    printf "int f(int);\nint main(void) { return f(41) - 42; }\n" > main.c
    printf "int f(int x) { return x + 1; }\n" > f.c
    cc -O2 -c main.c f.c && ar rcD libf.a f.o && cc -o program main.o -L. -lf && ./program
    rm program *.o; touch -d @1234567890 *
  )");
}

// ---- What programs rely on

std::string Read(int fd, size_t length, off_t at) {
  std::string data(length, '\0');
  const ssize_t bytes = pread(fd, data.data(), length, at);
  data.resize(static_cast<size_t>(std::max<ssize_t>(bytes, 0)));
  return data;
}

TEST_P(MountTest, NamesAndOpenFiles) {
  const std::string a = Path("a"), b = Path("b");
  // The mode 0400 forbids writing to later opens only; the descriptor that creates the file may
  // write.
  const int fd = open(a.c_str(), O_CREAT | O_EXCL | O_RDWR, 0400);
  ASSERT_GE(fd, 0);
  EXPECT_EQ(open(a.c_str(), O_CREAT | O_EXCL | O_RDWR, 0600), -1);
  EXPECT_EQ(errno, EEXIST);
  ASSERT_EQ(write(fd, "first text", 10), 10);
  struct stat st;
  ASSERT_EQ(fstat(fd, &st), 0);
  EXPECT_EQ(st.st_size, 10);
  EXPECT_EQ(st.st_mode, S_IFREG | 0400u);

  // A removed file lives on, and a new one of its name has nothing to do with it.
  ASSERT_EQ(unlink(a.c_str()), 0);
  EXPECT_EQ(access(a.c_str(), F_OK), -1);
  const int second = open(a.c_str(), O_CREAT | O_EXCL | O_RDWR, 0600);
  ASSERT_GE(second, 0);
  ASSERT_EQ(write(second, "new", 3), 3);
  ASSERT_EQ(pwrite(fd, "FIRST", 5, 0), 5);
  // Drops the cached pages, so that the read below has to ask the daemon for the removed file
  // instead of finding its data in the kernel.
  posix_fadvise(fd, 0, 0, POSIX_FADV_DONTNEED);
  EXPECT_EQ(Read(fd, 100, 0), "FIRST text");
  EXPECT_EQ(close(fd), 0);
  EXPECT_EQ(Read(second, 100, 0), "new");

  // A rename replaces what is there.
  const int target = open(b.c_str(), O_CREAT | O_WRONLY, 0644);
  ASSERT_EQ(write(target, "old target", 10), 10);
  close(target);
  // Here `a` is the second file with its 3 bytes, so a size of 10 would mean that the old target
  // is still there.
  ASSERT_EQ(rename(a.c_str(), b.c_str()), 0);
  EXPECT_EQ(stdfs::file_size(b), 3u);

  // A second name doesn't hide what was just written.
  ASSERT_EQ(pwrite(second, "text", 4, 3), 4);
  ASSERT_EQ(link(b.c_str(), a.c_str()), 0);
  EXPECT_EQ(Read(second, 100, 0), "newtext");
  ASSERT_EQ(unlink(a.c_str()), 0);
  close(second);

  EXPECT_EQ(mkdir(Path("d").c_str(), 0755), 0);
  EXPECT_EQ(mkdir(Path("d").c_str(), 0755), -1);
  EXPECT_EQ(errno, EEXIST);
  EXPECT_EQ(rename(b.c_str(), Path("d/b").c_str()), 0);
  EXPECT_EQ(rmdir(Path("d").c_str()), -1);
  EXPECT_EQ(errno, ENOTEMPTY);
  // Names may have 255 bytes. One more fails, and the longest one works.
  EXPECT_EQ(open(Path(std::string(256, 'x')).c_str(), O_CREAT | O_RDWR, 0644), -1);
  EXPECT_EQ(errno, ENAMETOOLONG);
  const std::string longest = Path(std::string(255, 'x'));
  const int last = open(longest.c_str(), O_CREAT | O_RDWR, 0644);
  EXPECT_GE(last, 0);
  EXPECT_EQ(unlink(longest.c_str()), 0);  // open: it gets a hidden name
  close(last);

  char value[10];
  // XATTR_CREATE demands that the attribute is missing, XATTR_REPLACE that it is there. Each is
  // tried in both situations.
  EXPECT_EQ(setxattr(Path("d").c_str(), "user.color", "blue", 4, 0), 0);
  EXPECT_EQ(getxattr(Path("d").c_str(), "user.color", value, sizeof value), 4);
  EXPECT_EQ(getxattr(Path("d").c_str(), "user.size", value, sizeof value), -1);
  EXPECT_EQ(errno, ENODATA);
  EXPECT_EQ(setxattr(Path("d").c_str(), "user.color", "red", 3, XATTR_CREATE), -1);
  EXPECT_EQ(errno, EEXIST);
  EXPECT_EQ(setxattr(Path("d").c_str(), "user.size", "1", 1, XATTR_REPLACE), -1);
  EXPECT_EQ(errno, ENODATA);
  EXPECT_EQ(setxattr(Path("d").c_str(), "user.size", "1", 1, XATTR_CREATE), 0);
  EXPECT_EQ(setxattr(Path("d").c_str(), "user.color", "red", 3, XATTR_REPLACE), 0);
  EXPECT_EQ(getxattr(Path("d").c_str(), "user.color", value, sizeof value), 3);
}

// Users may be allowed to write to files that they don't own.
TEST_P(MountTest, WritersWhoDoNotOwnTheFile) {
  const int fd = open(Path("shared").c_str(), O_CREAT | O_RDWR, 0644);
  ASSERT_GE(fd, 0);
  // A time far in the past, so that any later update is easy to see.
  const timespec old[2] = {{1000, 0}, {1000, 0}};
  ASSERT_EQ(futimens(fd, old), 0);
  struct stat st;
  // The first round writes 4 bytes, the second cuts them to 2. Either has to clear the set-user-ID
  // bit, which is set anew before each.
  for (const bool cuts : {false, true}) {
    ASSERT_EQ(fchmod(fd, 04777), 0);
    const pid_t child = fork();
    if (child == 0) {
      // The group goes first: once the user is no longer root, it can't be changed. The child
      // keeps the descriptor that root opened.
      if (setgid(1234) != 0 || setuid(1234) != 0) _exit(1);
      // Whoever may write may set the times to the present. Setting them to a chosen time or
      // changing the mode takes the owner, so both have to fail below.
      if (futimens(fd, nullptr) != 0) _exit(2);
      if (cuts ? ftruncate(fd, 2) != 0 : write(fd, "text", 4) != 4) _exit(3);
      if (futimens(fd, old) == 0 || fchmod(fd, 0777) == 0) _exit(4);
      _exit(0);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    EXPECT_EQ(WEXITSTATUS(status), 0) << cuts;
    ASSERT_EQ(fstat(fd, &st), 0);
    // 04777 has become 0777: only the set-user-ID bit is gone.
    EXPECT_EQ(st.st_mode & 07777, 0777u) << cuts;
    EXPECT_EQ(st.st_size, cuts ? 2 : 4);
  }
  EXPECT_GT(st.st_atim.tv_sec, 1000);
  EXPECT_GT(st.st_mtim.tv_sec, 1000);
  close(fd);
}

TEST_P(MountTest, RemovedDirectoriesAreEmpty) {
  ASSERT_EQ(mkdir(Path("d").c_str(), 0755), 0);
  DIR* const dir = opendir(Path("d").c_str());
  ASSERT_NE(dir, nullptr);
  ASSERT_EQ(rmdir(Path("d").c_str()), 0);
  // readdir returns null both at the end and after an error. Only errno tells them apart, so it
  // has to be 0 before the call.
  errno = 0;
  EXPECT_EQ(readdir(dir), nullptr);
  EXPECT_EQ(errno, 0);
  closedir(dir);

  // The same for a shell that is in one, even if there is a new one of that name.
  ExpectSame(R"(
    mkdir -p d/sub; cd d/sub
    look() { ls -la; stat --cached=never -c "%F %A %h %u %g" .; ! touch file; }
    rmdir "$S/d/sub"; look
    mkdir "$S/d/sub"; touch -d @1234567890 "$S/d/sub/new"; look
    cd ..; ls
  )");
}

// Programs take tables for links, which they replace, or remove once they have copied them.
TEST_P(MountTest, TablesStay) {
  cluster_.Order("stream table 1");
  // There is no local counterpart, so only the exit status counts. The commands on the table may
  // fail, hence `set +e`; the last line decides, by comparing the link's target with that from the
  // start.
  Run(dir_, R"(
    before=$(readlink ../table)
    ln -s elsewhere table
    tar cf archive table
    set +e
    cp -a table ..
    tar xf archive -C ..
    mv ../table )" +
                local_ + R"(
    rm ../table
    [ $(readlink ../table) = $before ])");
}

// Programs that walk through a mount find what is in volumes.
TEST_P(MountTest, VolumesAreDirectories) {
  const std::string dir = mounted_->path() + "/projects/sub";
  ASSERT_EQ(mkdir(dir.c_str(), 0755), 0) << errno;
  std::ofstream(dir + "/file") << "text";
  // The mode behind the name comes from the listing that Run appends, not from du, so the walk of
  // find got into the volume, too.
  EXPECT_NE(Run(mounted_->path(), "du -a").find("./projects/sub/file -rw"), std::string::npos);
}

TEST_P(MountTest, MemoryMaps) {
  constexpr size_t kSize = 3 << 20;
  const int fd = open(Path("map").c_str(), O_CREAT | O_RDWR, 0644);
  ASSERT_EQ(ftruncate(fd, kSize), 0);
  auto* const map =
      static_cast<char*>(mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED, fd, 0));
  ASSERT_NE(map, MAP_FAILED);
  // Touches each page, as the step is shorter than one. The letter depends on the position, such
  // as 'b' at 27,000, so pages that got mixed up would show.
  for (size_t i = 0; i < kSize; i += 1000) map[i] = static_cast<char>('a' + i / 1000 % 26);
  ASSERT_EQ(msync(map, kSize, MS_SYNC), 0);
  munmap(map, kSize);
  // Only pages that have been written back can be dropped, so this comes before posix_fadvise. The
  // read then gets the data from the daemon.
  ASSERT_EQ(fsync(fd), 0);
  posix_fadvise(fd, 0, 0, POSIX_FADV_DONTNEED);
  const std::string data = Read(fd, kSize, 0);
  ASSERT_EQ(data.size(), kSize);
  for (size_t i = 0; i < kSize; i += 1000)
    ASSERT_EQ(data[i], static_cast<char>('a' + i / 1000 % 26));
  close(fd);
}

TEST_P(MountTest, ManyEntries) {
  // Enough long names that a listing takes several requests. An entry lost or repeated where one
  // ends and the next starts would change the count.
  constexpr int kFiles = 1000;
  for (int i = 0; i < kFiles; ++i) {
    std::ofstream(Path("entry with a long name " + std::to_string(i)));
  }
  size_t count = 0;
  for (const auto& entry : stdfs::directory_iterator(dir_)) count += entry.is_regular_file();
  EXPECT_EQ(count, kFiles);
}

// Random changes of a few files, compared with a model of each.
class Model {
 public:
  // The seed fixes the sequence of steps, so a failure can be repeated.
  Model(const std::string& dir, unsigned seed) : dir_(dir), random_(seed) {}
  ~Model() {
    for (auto& [name, file] : files_) Close(&file);
  }

  // Takes one of four files, opens it if needed and does one random thing to it. An assertion that
  // fails only leaves this method, so callers check HasFatalFailure before the next step.
  void Step() {
    File& file = files_[static_cast<int>(random_() % 4)];
    const std::string path = PathOf(file);
    if (file.fd < 0) {
      // Half of the opens are plain ones, the others bypass the cache or write through. None
      // truncates, so data from before a close have to be there again.
      constexpr int kRoads[] = {0, 0, O_DIRECT, O_SYNC};
      file.fd = open(path.c_str(), O_RDWR | O_CREAT | kRoads[random_() % 4], 0644);
      ASSERT_GE(file.fd, 0) << path << ": " << strerror(errno);
    }
    const off_t at = static_cast<off_t>(random_() % 400'000);
    // Three quarters of the lengths are below 9000, the others go up to 300,000, so both small
    // writes and large ones that need several requests occur.
    const size_t length = random_() % 4 ? random_() % 9000 : random_() % 300'000;
    switch (random_() % 12) {
      case 0:
        ASSERT_EQ(ftruncate(file.fd, at), 0) << strerror(errno);
        // Grows with zeros or cuts, just as ftruncate does.
        file.data.resize(static_cast<size_t>(at));
        break;
      case 1:
        Close(&file);
        break;
      case 2: {  // a new name, or that of a file that isn't open
        File& other = files_[static_cast<int>(random_() % 4)];
        // The target has to be closed, as each entry of the model has a single descriptor.
        if (&other == &file || other.fd >= 0) break;
        const int result = rename(path.c_str(), PathOf(other).c_str());
        // The file exists, as it is open under this name. But a request that is made again after a
        // lost reply may find that the first one has already done the work, hence ENOENT.
        ASSERT_TRUE(result == 0 || errno == ENOENT) << strerror(errno);
        other.data = std::move(file.data);
        // The open descriptor moves to the new name along with the data. The old name gets the -1
        // of the target and is opened, and so created, anew when its turn comes.
        std::swap(other.fd, file.fd);
        file.data.clear();
        break;
      }
      case 3:
        ASSERT_TRUE(unlink(path.c_str()) == 0 || errno == ENOENT) << strerror(errno);
        // Before the close, because the descriptor is the last way to the data.
        if (random_() % 2) Check(file);  // still readable
        Close(&file);
        file.data.clear();
        break;
      case 4:
      case 5:
      case 6:
        Check(file);
        break;
      default: {
        std::string text(length, static_cast<char>('a' + random_() % 26));
        // Some random bytes among equal letters, so that parts of one write can be told from each
        // other.
        for (size_t i = 0; i < length; i += 977) text[i] = static_cast<char>(random_());
        ASSERT_EQ(pwrite(file.fd, text.data(), length, at), static_cast<ssize_t>(length))
            << strerror(errno);
        // Writing nothing beyond the end doesn't make a file longer, so the model must not grow
        // either.
        if (length == 0) break;
        if (file.data.size() < at + length) file.data.resize(at + length);
        file.data.replace(static_cast<size_t>(at), length, text);
      }
    }
  }

 private:
  struct File {
    int fd = -1;
    std::string data;
  };

  // Finds the number by the address of the entry, which stays the same in a map. The argument
  // therefore has to be a reference into `files_`, not a copy.
  std::string PathOf(const File& file) {
    for (const auto& [number, other] : files_) {
      if (&other == &file) return dir_ + "/model" + std::to_string(number);
    }
    return "";
  }
  void Check(const File& file) {
    // Half of the checks see the kernel's cache, the others what the daemon delivers.
    if (random_() % 2) posix_fadvise(file.fd, 0, 0, POSIX_FADV_DONTNEED);
    struct stat st;
    ASSERT_EQ(fstat(file.fd, &st), 0) << strerror(errno);
    ASSERT_EQ(static_cast<size_t>(st.st_size), file.data.size());
    // Asks for 10 bytes more than expected, so that data beyond the end would be noticed.
    const std::string data = Read(file.fd, file.data.size() + 10, 0);
    ASSERT_EQ(data.size(), file.data.size());
    const auto differs = std::mismatch(data.begin(), data.end(), file.data.begin()).first;
    ASSERT_EQ(differs, data.end()) << "at " << differs - data.begin();
  }
  static void Close(File* file) {
    if (file->fd < 0) return;
    EXPECT_EQ(close(file->fd), 0) << strerror(errno);
    file->fd = -1;
  }

  const std::string dir_;
  std::mt19937 random_;
  std::map<int, File> files_;
};

TEST_P(MountTest, RandomChanges) {
  Model model(dir_, 1);
  for (int i = 0; i < 3000 && !HasFatalFailure(); ++i) model.Step();
}

// A file that could be opened can be read, even if it is removed at that moment.
TEST_P(MountTest, OpeningAndRemovingAtOnce) {
  const std::string path = Path("file");
  std::atomic<bool> ends = false;
  std::atomic<int> reads = 0;
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i) {
    readers.emplace_back([&] {
      while (!ends) {
        const int fd = open(path.c_str(), O_RDONLY);
        if (fd < 0) continue;
        // One byte more than the file holds. Empty is right as well: the reader may come between
        // the creation and the write.
        char text[5];
        const ssize_t bytes = read(fd, text, sizeof text);
        EXPECT_TRUE(bytes == 0 || bytes == 4) << strerror(errno);
        reads += bytes == 4;
        close(fd);
      }
    });
  }
  // At least 300 rounds, and more, up to 30,000, until the readers have had enough hits to prove
  // something.
  for (int i = 0; i < 300 || (reads <= 10 && i < 30'000); ++i) {
    std::ofstream(path) << "text";
    EXPECT_EQ(unlink(path.c_str()), 0);
  }
  ends = true;
  for (std::thread& reader : readers) reader.join();
  EXPECT_GT(reads, 10);
}

// Programs write a new file beside the old one and rename it. The name is never missing, and
// programs that have the old file open can go on reading it.
TEST_P(MountTest, ReadingAndReplacingAtOnce) {
  const std::string path = Path("file"), fresh = Path("fresh");
  std::ofstream(path) << "text";
  std::atomic<bool> ends = false;
  std::atomic<int> reads = 0;
  std::vector<std::thread> readers;
  for (int i = 0; i < 3; ++i) {
    // `i` is copied, as the loop changes it while the thread runs.
    readers.emplace_back([&, i] {
      while (!ends) {
        const int fd = open(path.c_str(), O_RDONLY);
        // The kernel looks a name up twice, and both files can be replaced before they're open.
        if (fd < 0 && errno == ESTALE) continue;
        ASSERT_GE(fd, 0) << strerror(errno);
        // The readers wait 0, 5 and 10 ms, so the open file is usually replaced before it is read.
        usleep(i * 5000);
        posix_fadvise(fd, 0, 0, POSIX_FADV_DONTNEED);
        char text[5];
        // Unlike above, an empty file is wrong here: the new one is written and closed before it
        // gets the name.
        EXPECT_EQ(read(fd, text, sizeof text), 4) << strerror(errno);
        ++reads;
        close(fd);
      }
    });
  }
  for (int i = 0; i < 300 || (reads <= 100 && i < 30'000); ++i) {
    std::ofstream(fresh) << "text";
    EXPECT_EQ(rename(fresh.c_str(), path.c_str()), 0);
  }
  ends = true;
  for (std::thread& reader : readers) reader.join();
  EXPECT_GT(reads, 100);
  // Ends the old daemon. Replaced files that were open then had hidden names, and none of them may
  // be left.
  Mount();
  EXPECT_EQ(HiddenFiles(), "");
}

// Whoever waits for a server goes on when it is back.
TEST_P(MountTest, ServersComeAndGo) {
  Model model(dir_, 3);
  for (int round = 0; round < 3; ++round) {
    // The rounds stop fs1, zuve0 and fs1 again. Steps that need the stopped server block until the
    // thread starts it, so the model has to hold without any error reaching the program.
    const std::string server = round == 1 ? "zuve0" : "fs1";
    cluster_.Stop(server);
    std::thread later([&] {
      usleep(300'000);  // real time: the daemon is another process
      cluster_.Start(server);
    });
    for (int i = 0; i < 30 && !HasFatalFailure(); ++i) model.Step();
    later.join();
  }
}

// Only those who need the server wait for it.
TEST_P(MountTest, ManyWaitForASilentServer) {
  constexpr size_t kPrograms = 20;
  cluster_.Log();
  // Holds each of these requests for 10 minutes, far longer than the test takes, so no fsync
  // returns before Heal.
  cluster_.Inject({.program = fs::FileServerProgramId,
                   .procedure = fs::SyncFileAndConfirmProc,
                   .times = -1,
                   .holdMs = 600'000});
  std::vector<std::jthread> programs;
  for (size_t i = 0; i < kPrograms; ++i) {
    // Each thread gets its own copy of the path, as `i` changes meanwhile.
    programs.emplace_back([path = Path(std::to_string(i))] {
      const int fd = open(path.c_str(), O_CREAT | O_WRONLY, 0644);
      EXPECT_EQ(write(fd, "text", 4), 4);
      EXPECT_EQ(fsync(fd), 0);
      close(fd);
    });
  }
  // All 20 requests arrive though none has been answered. If a waiting program held up the others,
  // fewer would come.
  EXPECT_TRUE(
      cluster_.AwaitRequests(kPrograms, fs::FileServerProgramId, fs::SyncFileAndConfirmProc));
  // Lets the held requests go. The threads are joined when `programs` is destroyed, which would
  // otherwise take as long as the requests are held.
  cluster_.Heal();
}

// What was removed while it was open is closed to others, who may not have reached its directory,
// and gone after its last close. Data that nobody has flushed arrives, even if the mount ends at
// once.
TEST_P(MountTest, NothingStaysBehind) {
  const int removed = open(Path("removed").c_str(), O_CREAT | O_RDWR, 0644);
  ASSERT_EQ(write(removed, "text", 4), 4);
  ASSERT_EQ(unlink(Path("removed").c_str()), 0);
  std::ofstream(Path("kept")) << "kept text";
  EXPECT_FALSE(HiddenFiles().empty());
  const std::string readAsAnother = "find " + mounted_->path() +
                                    "/.vexa_phantom_files_dir -name '.fuse*' -exec setpriv "
                                    "--reuid=1234 --regid=1234 --clear-groups cat {} +";
  // With `+`, find fails if cat does. If it found no hidden file at all, cat wouldn't run and the
  // result would be 0, so this also proves that there is one.
  EXPECT_NE(system(readAsAnother.c_str()), 0);
  close(removed);
  // Comes right after the close, and nothing has called fsync for "kept", so both the removal and
  // the data depend on how the daemon ends.
  Mount();
  EXPECT_EQ(HiddenFiles(), "");
  std::ifstream kept(Path("kept"));
  EXPECT_EQ(std::string(std::istreambuf_iterator<char>(kept), {}), "kept text");
}

TEST_P(MountTest, RandomChangesWithBrokenConnections) {
  // Connections break after the requests have been applied, so they are made again.
  cluster_.Inject({.program = 28, .every = 29, .times = 4, .reply = false, .close = true});
  Model model(dir_, 2);
  for (int i = 0; i < 100 && !HasFatalFailure(); ++i) model.Step();
}

// ---- Two processes on one mount

// Makes the same random changes in a mounted and in a local directory, which have to agree. Others
// do so at the same time: a step has both directories for itself.
class Twins {
 public:
  // The lock belongs to the open file, and a forked child shares it with its parent. Each process
  // therefore has to create its own Twins after the fork, or the lock wouldn't keep them apart.
  Twins(const std::string& mounted, const std::string& local, unsigned seed)
      : dirs_{mounted, local}, lock_(open(local.c_str(), O_RDONLY | O_CLOEXEC)), random_(seed) {}

  // Tells what differs, if anything does.
  std::string Step() {
    // Held over both sides of a step. Otherwise the other process could change a file after the
    // mounted call and before the local one, and the results would differ for no fault of the
    // mount.
    flock(lock_, LOCK_EX);
    const std::string name = Name();
    // A name that this process has open is changed, any other one is opened. The name may
    // meanwhile belong to another file, or to none.
    const auto open = files_.find(name);
    std::string differs = open == files_.end() ? Open(name) : Change(name, open->second);
    // Listing is done in about one of ten steps, and only if nothing has differed yet, so the
    // first difference is the one reported.
    if (differs.empty() && random_() % 10 == 0 && Names(0) != Names(1)) {
      differs = "names are " + Names(0) + "instead of " + Names(1);
    }
    flock(lock_, LOCK_UN);
    return differs.empty() ? "" : name + ": " + differs;
  }

 private:
  using Fds = std::array<int, 2>;

  std::string Name() { return "/f" + std::to_string(random_() % 5); }
  std::string Names(int side) const {
    std::set<std::string> names;
    for (const auto& entry : stdfs::directory_iterator(dirs_[side])) names.insert(entry.path());
    std::string text;
    // Cuts off the directory, so that the names of both sides can be compared. The set has sorted
    // them, as listings come in any order.
    for (const std::string& name : names) text += name.substr(dirs_[side].size()) + " ";
    return text;
  }

  // `call` gets the side. A repeated request may find its own work done.
  template <typename Call>
  static std::string Both(const char* what, const Call& call, bool mayBeRepeated = false) {
    std::array<ssize_t, 2> results;
    for (int side : {0, 1}) {
      results[side] = call(side);
      // Turns an error into its number at once, before the other side's call changes errno. So
      // both sides have to fail for the same reason, too.
      if (results[side] < 0) results[side] = -errno;
    }
    if (results[0] == results[1]) return "";
    // The mounted call may report that its work is already done when a request was repeated after
    // a lost reply. The local side can't have this, so only results[0] is looked at.
    if (mayBeRepeated && (results[0] == -ENOENT || results[0] == -EEXIST)) return "";
    return std::string(what) + " gives " + std::to_string(results[0]) + " instead of " +
           std::to_string(results[1]);
  }

  std::string Open(const std::string& name) {
    constexpr int kFlags[] = {0, O_CREAT, O_CREAT | O_EXCL, O_CREAT | O_TRUNC};
    const int flags = O_RDWR | O_CLOEXEC | kFlags[random_() % 4];
    Fds fds = {-1, -1};
    const std::string differs = Both("open", [&](int side) {
      fds[side] = open((dirs_[side] + name).c_str(), flags, 0644);
      // Descriptor numbers differ between the sides, so every success becomes 0 and only errors
      // keep their value.
      return std::min(fds[side], 0);
    });
    if (fds[0] >= 0 && fds[1] >= 0) files_[name] = fds;
    return differs;
  }

  std::string Change(const std::string& name, const Fds fds) {
    const auto path = [&](int side) { return dirs_[side] + name; };
    const auto at = static_cast<off_t>(random_() % 300'000);
    switch (random_() % 14) {
      case 0:
        // The name is free for a new open in the next step, even if close reports an error.
        files_.erase(name);
        return Both("close", [&](int side) { return close(fds[side]); });
      case 1:
        return Both("unlink", [&](int side) { return unlink(path(side).c_str()); }, true);
      case 2: {
        // A file that is replaced must not be open anywhere, so only free names are used.
        const std::string to = Name();
        // Looks at the local side only, as both agree. The lock keeps the other process from
        // taking the name before the rename.
        if (access((dirs_[1] + to).c_str(), F_OK) == 0) return "";
        return Both(
            "rename",
            [&](int side) { return rename(path(side).c_str(), (dirs_[side] + to).c_str()); }, true);
      }
      case 3:
        return Both("ftruncate", [&](int side) { return ftruncate(fds[side], at); });
      case 4:
      case 5:
      case 6:
      case 7:
      case 8: {
        constexpr size_t kLengths[] = {10, 5000, 100'000};
        std::string data(kLengths[random_() % 3], '\0');
        for (char& c : data) c = static_cast<char>(random_());
        return Both("pwrite",
                    [&](int side) { return pwrite(fds[side], data.data(), data.size(), at); });
      }
      default:
        return Compare(fds);
    }
  }

  std::string Compare(const Fds& fds) {
    // Only the mounted side is of interest; the local one serves as the reference.
    if (random_() % 2) posix_fadvise(fds[0], 0, 0, POSIX_FADV_DONTNEED);
    const std::string size = Both("size", [&](int side) {
      struct stat st;
      return fstat(fds[side], &st) == 0 ? static_cast<ssize_t>(st.st_size) : -1;
    });
    if (!size.empty()) return size;
    // Files can't outgrow this: writes start below 300,000 and have at most 100,000 bytes, so they
    // end below 400,000.
    const std::string data = Read(fds[0], 500'000, 0), expected = Read(fds[1], 500'000, 0);
    if (data == expected) return "";
    // Takes both ends, as the two strings may differ in length.
    const auto differs = std::mismatch(data.begin(), data.end(), expected.begin(), expected.end());
    return "data differ from " + std::to_string(differs.first - data.begin());
  }

  const std::array<std::string, 2> dirs_;  // mounted, local
  const int lock_;
  std::mt19937 random_;
  std::map<std::string, Fds> files_;  // open ones, by the names that they had then
};

// Requests are made again until they succeed.
TEST_P(MountTest, TwoProcessesWhileServersFail) {
  // Lies in memory that is mapped as shared before the fork, so both workers and the test see the
  // same flag and the same count.
  struct Shared {
    std::atomic<bool> ends = false;
    std::atomic<int> steps = 0;
  };
  void* const memory =
      mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
  ASSERT_NE(memory, MAP_FAILED);
  auto* const shared = new (memory) Shared;
  std::vector<pid_t> workers;
  for (const unsigned seed : {1, 2}) {
    workers.push_back(fork());
    if (workers.back() != 0) continue;
    // The kernel kills the worker if the test process dies, so none goes on working in the mount
    // by itself.
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    Twins twins(dir_, local_, seed);
    std::string differs;
    while (!shared->ends && differs.empty()) {
      differs = twins.Step();
      ++shared->steps;
    }
    if (!differs.empty()) fprintf(stderr, "process %u: %s\n", seed, differs.c_str());
    // Leaves without running destructors: the cluster and the mount belong to the parent, and a
    // worker must not take them down.
    _exit(differs.empty() ? 0 : 1);
  }

  // Only now, after the forks. Each 41st request is carried out but gets no answer, and its
  // connection closes, until Heal.
  cluster_.Inject({.program = 28, .every = 41, .times = -1, .reply = false, .close = true});
  for (const char* server : {"fs0", "zuve0", "fs1"}) {  // in real time: others are at work
    usleep(300'000);
    cluster_.Stop(server);
    usleep(200'000);
    cluster_.Start(server);
  }
  // Waits up to about two minutes until both workers together have made 40 steps. The count is
  // checked again below, so running out of time is a failure.
  for (int ms = 0; ms < 120'000 && shared->steps < 40; ++ms) usleep(1000);
  shared->ends = true;
  for (const pid_t worker : workers) {
    int status = -1;
    EXPECT_EQ(waitpid(worker, &status, 0), worker);
    // 0 means a normal end with exit code 0. A worker that found a difference gives another value,
    // and so does one killed by a signal.
    EXPECT_EQ(status, 0);
  }
  EXPECT_GE(shared->steps, 40);
  munmap(memory, sizeof(Shared));

  cluster_.Heal();
  Mount();  // all has arrived
  // Compares what the new mount reads from the cluster with the local directory: names and
  // contents have to agree after all the repeated requests.
  EXPECT_EQ(system(("diff -r " + dir_ + " " + local_).c_str()), 0);
  EXPECT_EQ(HiddenFiles(), "");
}

}  // namespace
}  // namespace vexa::test
