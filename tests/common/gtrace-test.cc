/*
 * Exercises tracing from a single buffer up to the facility that a whole process shares. Put packs
 * its arguments as a trace point would and records them in a GTraceSingleThread. The result is
 * then read from memory through Entries or from the log in the test's directory. In memory mode,
 * entries reach the log on Dump, with a FATAL entry, on a change to printing or when the buffer
 * gets too small for them. In the print modes, the last lines may wait for FlushOutput.
 * TheFacility covers start, levels and shared memory in one test, and its steps depend on their
 * order.
 */
#include "fs/common/gtrace.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <set>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "fs/common/clock.h"
#include "fs/common/modules.h"
#include "fs/common/trace.h"
#include "fs/common/traceimage.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

namespace stdfs = std::filesystem;

class GTraceTest : public testing::Test {
 protected:
  // A file that doesn't exist reads as an empty text.
  static std::string Read(const std::string& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
  }

  // Members are initialized in the order of their declaration, so dir_ has to come before log_.
  const std::string dir_ = test::MakeTempDir(), log_ = dir_ + "/trace.log";
};

// Does what a trace point does, without the macro.
template <typename... Args>
void Put(GTraceSingleThread* buffer, TraceLevel level, const char* fmt, const Args&... args) {
  // The empty element at the end keeps the array from having no elements when there are no
  // arguments. The count passed on leaves it out.
  const TraceArg list[] = {MakeTraceArg(args)..., TraceArg{}};
  buffer->Record(TraceModule::Client, level, SourceFileId("fs/common/trace.cc"), 7, fmt, list,
                 static_cast<int>(sizeof...(Args)));
}

// Gives the entries still in memory, the latest first, cut to the length that Print returns.
std::string Entries(GTraceSingleThread* buffer) {
  std::string text(65536, 0);
  text.resize(static_cast<size_t>(buffer->Print(text.data(), static_cast<int>(text.size()))));
  return text;
}

// Lines are numbered, so that missing and repeated ones are noticed.
TEST_F(GTraceTest, ThreadsLoseNoLineAcrossRotations) {
  constexpr int kThreads = 8, kLines = 4000;
  for (const uint8_t mode : {GTraceSingleThread::kInMemory, GTraceSingleThread::kPrint}) {
    GTraceSingleThread buffer(65536, 64);
    // The lines of one run must fit into these five files, or the oldest would be dropped and its
    // lines counted as lost.
    ASSERT_EQ(0, buffer.OpenLog(log_.c_str(), 5));  // five files of 1 MiB
    GTraceSingleThread::Header header;
    header.program = "tester";
    buffer.SetHeader(header);
    buffer.SetMode(mode);
    std::vector<std::thread> threads;
    for (int t = 0; t < kThreads; ++t) {
      threads.emplace_back([&buffer, t] {
        for (int i = 0; i < kLines; ++i) {
          // Thread t writes the numbers from t * 4000 on, so no number occurs twice among the
          // 32,000.
          Put(&buffer, TraceLevel::INFO, "line <%d> of %s", t * kLines + i, "a thread that writes");
        }
      });
    }
    for (std::thread& t : threads) t.join();
    // Writes out what is still in memory, after all threads have ended.
    buffer.Dump();

    std::set<int> seen;
    int files = 0, lines = 0;
    for (const auto& file : stdfs::directory_iterator(dir_)) {
      ++files;
      struct stat st;
      ASSERT_EQ(0, stat(file.path().c_str(), &st));
      // Only the owner may read or write the logs.
      EXPECT_EQ(0600u, st.st_mode & 0777);
      std::istringstream in(Read(file.path()));
      for (std::string line; std::getline(in, line);) {
        // Lines without a number are the headers that the files start with. No host was set, so it
        // appears as NULL.
        const size_t at = line.find('<');
        if (at == std::string::npos) {
          EXPECT_NE(std::string::npos, line.find("Program: tester on Host: NULL")) << line;
          continue;
        }
        ++lines;
        seen.insert(atoi(&line[at + 1]));
        // A line torn by another thread would not end like this.
        EXPECT_TRUE(line.ends_with("> of a thread that writes")) << line;
      }
      // The next mode must start with an empty directory.
      stdfs::remove(file);
    }
    // Without more than two files, no rotation would have been tested.
    EXPECT_GT(files, 2);
    EXPECT_EQ(kThreads * kLines, lines);
    // The count of lines would notice repeated ones, the count of different numbers missing ones.
    EXPECT_EQ(kThreads * kLines, static_cast<int>(seen.size()));
  }
}

// A process with enough rights must not rename files like /dev/null.
TEST_F(GTraceTest, OnlyRegularFilesAreRotated) {
  ASSERT_EQ(0, mkfifo(log_.c_str(), 0644));
  // A pipe can be opened for reading without a writer only if the open doesn't block. It has to
  // happen first, since opening the log for writing would otherwise wait for a reader.
  const int reader = open(log_.c_str(), O_RDONLY | O_NONBLOCK);
  {
    GTraceSingleThread buffer(65536, 64);
    ASSERT_EQ(0, buffer.OpenLog(log_.c_str(), 5));
    buffer.SetMode(GTraceSingleThread::kPrint);
    std::vector<char> drain(1 << 16);
    for (int i = 0; i < 30'000; ++i) {
      Put(&buffer, TraceLevel::INFO, "line %d", i);
      // Empties the pipe every 100 lines. A full pipe would hold up the writer, and nobody else
      // reads.
      while (i % 100 == 0 && read(reader, drain.data(), drain.size()) > 0) {
      }
    }
    buffer.FlushOutput();
  }
  close(reader);
  EXPECT_FALSE(stdfs::exists(log_ + ".1"));
  EXPECT_EQ(stdfs::status(log_).type(), stdfs::file_type::fifo);
  // A regular log would have mode 0600, but a pipe keeps the permissions it had.
  EXPECT_EQ(stdfs::status(log_).permissions(), stdfs::perms{0644});
}

TEST_F(GTraceTest, RotationDropsTheOldestFile) {
  GTraceSingleThread buffer(65536, 64);
  ASSERT_EQ(0, buffer.OpenLog(log_.c_str(), 5));
  buffer.SetMode(GTraceSingleThread::kPrint);
  for (int i = 0; i < 80'000; ++i) Put(&buffer, TraceLevel::INFO, "line %d", i);
  // Five files are trace.log and trace.log.1 to trace.log.4, so .5 must not appear.
  EXPECT_TRUE(stdfs::exists(log_ + ".4"));
  EXPECT_FALSE(stdfs::exists(log_ + ".5"));
  // The last lines may still be in the output buffer.
  buffer.FlushOutput();
  EXPECT_NE(std::string::npos, Read(log_).find("line 79999\n"));
}

TEST_F(GTraceTest, MessagesLookAsPrintfMakesThem) {
  GTraceSingleThread buffer(65536, 64);
  const std::string longName(100, 'x');
  const char* const none = nullptr;
  // The cases fix some rules that differ from printf: a format without arguments is copied as it
  // stands, a null string gives "(nil)", and strings are cut after 63 bytes. Control characters
  // are escaped, but width and precision count the bytes before that: a newline in %4s gives three
  // blanks and \x0a.
  struct {
    std::function<void()> put;
    std::string want;
  } const cases[] = {
      {[&] { Put(&buffer, TraceLevel::INFO, "100%% as it is, %d"); }, "100%% as it is, %d"},
      {[&] { Put(&buffer, TraceLevel::INFO, "%d%% of %5u|%-4d|%04x", -3, 7u, 8, 255); },
       "-3% of     7|8   |00ff"},
      {[&] { Put(&buffer, TraceLevel::INFO, "%ld %llu %hhu %u", -5L, ~0ull, 0x1ff, -1); },
       "-5 18446744073709551615 255 4294967295"},
      {[&] { Put(&buffer, TraceLevel::INFO, "%s is %s", "a", none); }, "a is (nil)"},
      {[&] { Put(&buffer, TraceLevel::INFO, "%d %s %d %s %d", 1, "a", 2, "b", 3); }, "1 a 2 b 3"},
      {[&] { Put(&buffer, TraceLevel::INFO, "%s %s %s %s!", "a", "b", "c", "d"); }, "a b c d!"},
      {[&] { Put(&buffer, TraceLevel::INFO, "<%s>", longName.c_str()); },
       "<" + longName.substr(0, 63) + ">"},
      {[&] { Put(&buffer, TraceLevel::INFO, "%d <%.*s> %*d", 4, 3, "abcdef", 5, 6); },
       "4 <abc>     6"},
      {[&] { Put(&buffer, TraceLevel::INFO, "%c %p", 'x', reinterpret_cast<void*>(0x10)); },
       "x 0x10"},
      // Users choose names: these forge no lines, and leave the reader's terminal as it is.
      {[&] { Put(&buffer, TraceLevel::INFO, "<%s> %s\n", "a\nb\x1b[2J\t\x7f", "\xc2\x9b;"); },
       "<a\\x0ab\\x1b[2J\\x09\\x7f> \\xc2\x9b;\n"},
      {[&] { Put(&buffer, TraceLevel::INFO, "%s%s", "é가§\\ ", "😀"); }, "é가§\\ 😀"},
      {[&] { Put(&buffer, TraceLevel::INFO, "%4s|%-4s|%.*s", "\n", "é\n", 2, "a\nb"); },
       "   \\x0a|é\\x0a |a\\x0a"},
  };
  for (const auto& c : cases) {
    // Leaves only the line of this case in memory.
    buffer.Reset();
    c.put();
    const std::string line = Entries(&buffer);
    const std::string id = "Thread: " + std::to_string(gettid()) + " ";
    ASSERT_NE(std::string::npos, line.find(id)) << line;
    // The printer adds a newline even if the format ends with one.
    EXPECT_EQ(c.want + "\n", line.substr(line.find(id) + id.size()));
  }
}

// The string isn't terminated, and nothing after it may be read.
TEST_F(GTraceTest, StringsWithALengthAreReadNoFurther) {
  // Exactly five bytes on the heap, so the address sanitizer reports a read of the sixth.
  const std::unique_ptr<char[]> bytes(new char[5]);
  memcpy(bytes.get(), "hello", 5);
  GTraceSingleThread buffer(65536, 64);
  // The length is an argument of its own, and the "%s" before it makes sure that it is found at
  // its proper position.
  Put(&buffer, TraceLevel::INFO, "%s %.*s", "say", 5, static_cast<const char*>(bytes.get()));
  EXPECT_NE(std::string::npos, Entries(&buffer).find("say hello\n"));
}

TEST_F(GTraceTest, MemoryIsWrittenOutInTime) {
  GTraceSingleThread buffer(4096, 64);
  ASSERT_EQ(0, buffer.OpenLog(log_.c_str(), 1024));
  Put(&buffer, TraceLevel::ERROR, "first");
  // An error alone stays in memory.
  EXPECT_EQ("", Read(log_));
  // A FATAL entry writes out everything before it as well, as the process may be about to end.
  Put(&buffer, TraceLevel::FATAL, "second");
  const std::string text = Read(log_);
  EXPECT_LT(text.find("ERROR Client fs/common/trace.cc:7 "), text.find("FATAL Client "));
  EXPECT_LT(text.find(" first\n"), text.find(" second\n"));

  Put(&buffer, TraceLevel::INFO, "third");
  // Switching to printing first writes what is in memory, so that "third" stays before "fourth".
  buffer.SetMode(GTraceSingleThread::kPrint);
  Put(&buffer, TraceLevel::INFO, "fourth");
  buffer.RecordMessage("as it is");
  buffer.SetMode(GTraceSingleThread::kPrintShort);
  Put(&buffer, TraceLevel::INFO, "fifth");
  buffer.SetMode(GTraceSingleThread::kInMemory);
  const std::string all = Read(log_);
  EXPECT_LT(all.find(" third\n"), all.find(" fourth\nas it is\n"));
  EXPECT_NE(std::string::npos, all.find("fs/common/trace.cc:7 fifth\n"));
  // The short form leaves out the level and the module.
  EXPECT_EQ(std::string::npos, all.find("Client fs/common/trace.cc:7 fifth"));
  buffer.Dump();
  EXPECT_EQ(all, Read(log_));  // what was printed isn't printed again
}

TEST_F(GTraceTest, LastingErrorsAreCountedInsteadOfWritten) {
  constexpr int kTimes = 5000, kServers = 11, kEach = 10;
  clk::TestTime time;
  for (const uint8_t mode : {GTraceSingleThread::kInMemory, GTraceSingleThread::kPrint}) {
    GTraceSingleThread buffer(65536, 64);
    ASSERT_EQ(0, buffer.OpenLog(log_.c_str(), 1024));
    buffer.SetMode(mode);
    for (int i = 0; i < kTimes; ++i) {
      Put(&buffer, TraceLevel::ERROR, "it lasts");
      Put(&buffer, TraceLevel::INFO, "it goes on");
      if (i % 10 == 0) buffer.Dump();  // as when a file is closed
    }
    // Another line number makes this a different kind of error, so it is written even while "it
    // lasts" is being held back.
    buffer.Record(TraceModule::Client, TraceLevel::ERROR, 0, 8, "another", nullptr, 0);
    // The limit applies to the log only. Memory still has the entries.
    EXPECT_NE(std::string::npos, Entries(&buffer).find("it lasts\n"));
    for (int i = 0; i < kServers * kEach; ++i) {
      if (i % kEach == 0) time.Advance(1000);
      // One trace point reports eleven servers, ten times each, with a second between servers. The
      // log must name each server at least once, although the place in the code is the same.
      Put(&buffer, TraceLevel::ERROR, "server %d failed", i / kEach);
    }
    buffer.Dump();
    // A minute later, the errors left out so far must be reported.
    time.Advance(60'000);
    Put(&buffer, TraceLevel::ERROR, "it lasted");
    buffer.Dump();

    int written = 0, leftOut = 0, timesTold = 0, others = 0;
    std::set<std::string> servers;
    std::istringstream in(Read(log_));
    for (std::string line; std::getline(in, line);) {
      const size_t count = line.find(" more errors of this kind");
      // The comparisons count as 0 or 1.
      written += line.ends_with("it lasts") + line.ends_with("failed");
      if (line.ends_with("failed")) servers.insert(line.substr(line.find("server ")));
      others += line.ends_with("it goes on") + line.ends_with("another");
      if (count == std::string::npos) continue;
      // The number stands before " more errors", so the search goes back to the blank in front of
      // it, which atoi skips.
      leftOut += atoi(&line[line.rfind(' ', count - 1)]);
      ++timesTold;
    }
    EXPECT_LE(100, written);
    EXPECT_GE(300, written);  // a minute may have ended meanwhile
    // Each of the 5110 errors is either written or included in a count.
    EXPECT_EQ(kTimes + kServers * kEach, written + leftOut);
    EXPECT_EQ(kServers, static_cast<int>(servers.size()));
    EXPECT_GE(written, timesTold);
    // Entries of level INFO are not held back, however many there are.
    EXPECT_EQ(kTimes + 1, others);
    EXPECT_TRUE(Read(log_).ends_with("it lasted\n"));
    stdfs::remove(log_);
  }
}

TEST_F(GTraceTest, ReaderOfTheOutputMayGo) {
  int ends[2];
  ASSERT_EQ(0, pipe(ends));
  FILE* const stream = fdopen(ends[1], "w");
  GTraceSingleThread buffer(65536, 64);
  buffer.SetFile(stream, false);
  // A trace point may stand between a failed call and the use of errno, so recording must not
  // change it.
  errno = ENOSPC;
  Put(&buffer, TraceLevel::FATAL, "%d", 1);
  EXPECT_EQ(ENOSPC, errno);
  EXPECT_FALSE(ferror(stream));
  // From here on nobody can read from the pipe, so writing to it fails.
  close(ends[0]);
  Put(&buffer, TraceLevel::FATAL, "%d", 2);  // with SIGPIPE, the test would end here
  EXPECT_TRUE(ferror(stream));
  // Without a buffer, the next entry goes straight to the broken pipe.
  setvbuf(stream, nullptr, _IONBF, 0);
  Put(&buffer, TraceLevel::FATAL, "%d", 3);
}

TEST_F(GTraceTest, ResizingAndPrintingKeepEntries) {
  GTraceSingleThread buffer(8192, 64);
  ASSERT_EQ(0, buffer.OpenLog(log_.c_str(), 1024));
  for (int i = 0; i < 40; ++i) Put(&buffer, TraceLevel::INFO, "entry %d.", i);
  // Too small a size is refused, and the buffer goes on as before.
  EXPECT_EQ(EINVAL, buffer.Resize(512));
  EXPECT_EQ(0, buffer.Resize(16384));
  std::string text = Entries(&buffer);
  EXPECT_LT(text.find("entry 39."), text.find("entry 0."));
  EXPECT_NE(std::string::npos, text.find("entry 0."));

  char small[100];
  // Printing stops when the space is full. As the latest entry comes first, it is the one that
  // still fits.
  EXPECT_EQ(100, buffer.Print(small, 100));
  EXPECT_NE(std::string::npos, std::string(small, 100).find("entry 39."));

  EXPECT_EQ(0, buffer.Resize(1024));  // too small for the entries: they go to the log
  EXPECT_EQ("", Entries(&buffer));
  text = Read(log_);
  EXPECT_NE(std::string::npos, text.find("entry 0."));
  EXPECT_NE(std::string::npos, text.find("entry 39."));
  for (int i = 40; i < 80; ++i) Put(&buffer, TraceLevel::INFO, "entry %d.", i);
  buffer.Dump();
  text = Read(log_);
  for (int i = 0; i < 80; ++i) {
    // The full stop keeps "entry 4." from being found in "entry 40."
    EXPECT_NE(std::string::npos, text.find("entry " + std::to_string(i) + "."));
  }
}

TEST_F(GTraceTest, IdsOfEachModule) {
  // For NFSD the upper half of the id is an address and the lower half a number, printed in hex.
  // RPC has the address in the lower half and the port in the 16 bits above: 0x1628 is 5672. The
  // 0x4000 above that isn't printed.
  struct {
    TraceModule module;
    uint64_t id;
    const char* want;
  } const cases[] = {
      {TraceModule::Client, 4242, "Thread: 4242 "},
      {TraceModule::NFSD, 0x0a0b0c0d'00000010, "10.11.12.13:0x10 "},
      {TraceModule::RPC, 0x40001628'0a000001, "10.0.0.1:5672 "},
      {TraceModule::RPC, 0, ""},
      {TraceModule::RDMA, 0xc0000000'00000001, ""},
  };
  for (const auto& c : cases) {
    TraceEntry entry = {};
    entry.module = static_cast<uint8_t>(c.module);
    entry.userDefID = c.id;
    char line[kMaxTraceLine];
    const std::string text(line,
                           TraceLinePrinter().Full(line, sizeof line, entry, "said", 64, "name"));
    EXPECT_EQ(c.want + std::string("said\n"), text.substr(text.find(":0 ") + 3)) << text;
  }
}

// Tests the whole facility, which can be started only once in a process.
TEST_F(GTraceTest, TheFacility) {
  int computed = 0;
  // Before the start an ERROR is dropped without evaluating its arguments, while a FATAL entry
  // goes to stderr.
  TRACE(Client, ERROR, "not yet %d", ++computed);
  EXPECT_EQ(0, computed);
  testing::internal::CaptureStderr();
  TRACE(Client, FATAL, "before the start %d", ++computed);
  EXPECT_NE(std::string::npos, testing::internal::GetCapturedStderr().find("before the start 1\n"));

  testing::internal::CaptureStderr();
  // A failed start reports itself and must leave the way open for the next attempt.
  EXPECT_EQ(EINVAL, InitGT(nullptr, (dir_ + "/no/such/folder").c_str(), 64));
  EXPECT_NE(std::string::npos, testing::internal::GetCapturedStderr().find("Failed to initialize"));
  ASSERT_EQ(0, InitGT(nullptr, log_.c_str(), 64));
  GTrace* const gt = GT;
  ASSERT_NE(nullptr, gt);
  EXPECT_EQ(3, gt->debugShm()->traceLevel[0]);

  TRACE(Client, ERROR, "an error %d", 5);
  TRACE(Client, WARN, "no warning %d", ++computed);
  // The level is checked before the arguments are evaluated, so a trace point that is off has no
  // side effects.
  EXPECT_EQ(1, computed);
  gt->GetMyGT().Dump();
  const std::string text = Read(log_);
  EXPECT_NE(std::string::npos, text.find("ERROR Client -:")) << text;
  EXPECT_NE(std::string::npos, text.find("an error 5\n"));
  EXPECT_EQ(std::string::npos, text.find("no warning"));

  // An operator wants to see all slow operations.
  for (int i = 0; i < 200; ++i) TRACE_SLOW(Client, "it took %d ms", i);
  gt->GetMyGT().Dump();
  EXPECT_NE(std::string::npos, Read(log_).find("it took 199 ms\n"));
  // Matches "Left out" as well as "left out".
  EXPECT_EQ(std::string::npos, Read(log_).find("eft out"));

  // Levels can be changed by the program's functions, through hosts,
  EXPECT_EQ(1, GTrace::GetModuleLevel(56));
  // Neither success nor an error sets 1, so a callback that didn't run would be noticed. It has to
  // run before SetTraceLevel returns.
  int result = 1;
  const auto done = [](void* arg, int err) { *static_cast<int*>(arg) = err; };
  GTrace::SetTraceLevel(56, 5, done, &result);
  EXPECT_EQ(-EINVAL, result);
  // Number 117 stands for all modules in shared memory, but this function refuses it.
  GTrace::SetTraceLevel(117, 1, done, &result);
  EXPECT_EQ(-EINVAL, result);
  GTrace::SetTraceLevel(56, 4, done, &result);
  EXPECT_EQ(0, result);
  EXPECT_TRUE(GTraceSingleThread::debugTraceEnabled_);
  EXPECT_TRUE(TraceOn(TraceModule::Client, TraceLevel::DEBUG));

  // and through shared memory, where a level for all modules wins if it is set last.
  auto* const shm = static_cast<debuglevel_s*>(shmat(gt->shmid(), nullptr, 0));
  // shmat reports failure with -1, not with a null pointer.
  ASSERT_NE(reinterpret_cast<void*>(-1), shm);
  shm->setLevel[117] = 4;
  shm->setLevel[1] = 2;
  shm->setLevel[56] = 77;
  shm->isPut = true;
  // Set last, as it announces the values above. The pass clears it once they have been taken over.
  shm->modifyDebug = true;
  gt->FlusherPass();
  EXPECT_FALSE(shm->modifyDebug);
  // The level for all modules wins over the 2 asked for here and the impossible 77 below.
  EXPECT_EQ(4, shm->traceLevel[1]);
  EXPECT_EQ(4, shm->traceLevel[56]);
  // The default for all modules wins over this 2, so module 56 returns to 1 and module 0 to 3.
  shm->setLevel[56] = 2;
  shm->setLevel[117] = kTraceLevelDefault;
  shm->isPut = true;
  shm->modifyDebug = true;
  gt->FlusherPass();
  EXPECT_EQ(3, GTrace::GetModuleLevel(0));
  EXPECT_EQ(1, GTrace::GetModuleLevel(56));
  // A request is used up once it has been carried out.
  EXPECT_EQ(-1, shm->setLevel[117]);
  shmdt(shm);
}

TEST_F(GTraceTest, ImagesOfOtherProcesses) {
  // Two entries, laid out by hand.
  std::string image(1024, 0);
  // Copies bytes, since the positions in the string need not be aligned for the type.
  const auto put = [&image](size_t at, auto value) { memcpy(&image[at], &value, sizeof value); };
  put(0, uint8_t{1});
  put(1, uint8_t{56});
  // The header takes 48 bytes, the string 64 and the number 8. Nine words are 72 bytes, so the
  // second entry starts at 48 + 72 = 120.
  put(2, uint8_t{9});   // words
  put(3, uint8_t{24});  // a string, then a number
  put(6, uint16_t{99});
  put(16, int64_t{86400});
  // The address of the format, under which the list of formats below has its text.
  put(40, uint64_t{0xabc0});
  image.replace(48, 5, "there");
  put(48 + 64, uint64_t{42});
  // The second entry has no arguments and ends with its header, at 168. Its level was left at 0,
  // which is FATAL.
  put(120 + 1, uint8_t{1});
  put(120 + 40, uint64_t{0xabc8});
  std::ofstream(log_) << image;
  const std::string formats = dir_ + "/formats";
  // The empty line must be skipped, and a lone percent sign printed as it is.
  std::ofstream(formats) << "0xabc0 %s were %d\n\n0xabc8 100%\n";

  char* text = nullptr;
  size_t length = 0;
  // The text is brought up to date only when the stream is flushed or closed, so the checks before
  // fclose rely on Dump having flushed it.
  FILE* out = open_memstream(&text, &length);
  TraceImage trace;
  EXPECT_EQ(0, trace.SetBuffer(log_.c_str(), 1024, 120 + 48));
  EXPECT_EQ(0, trace.Dump(formats.c_str(), 3, out));
  EXPECT_NE(nullptr, strstr(text, ":99 Thread: 0 there were 42\n")) << text;
  EXPECT_NE(nullptr, strstr(text, "FATAL RPC ")) << text;
  EXPECT_NE(nullptr, strstr(text, "100%\n")) << text;

  // The file has only 1024 bytes.
  EXPECT_EQ(EINVAL, trace.SetBuffer(log_.c_str(), 2000, 2000));
  EXPECT_EQ(EINVAL, trace.Dump(formats.c_str(), 4, out));
  EXPECT_EQ(0, trace.SetBuffer(log_.c_str(), 1024, 120 + 47));  // the second is cut off
  EXPECT_EQ(0, trace.Dump(formats.c_str(), 3, out));
  // Not even the first entry is complete, as it needs 120 bytes.
  EXPECT_EQ(0, trace.SetBuffer(log_.c_str(), 1024, 100));
  EXPECT_EQ(EINVAL, trace.Dump(formats.c_str(), 3, out));
  fclose(out);
  // The stream allocated the text, but leaves it to the caller to free it after closing.
  free(text);
}

}  // namespace
}  // namespace vexa::fs
