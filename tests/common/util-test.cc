/*
 * Exercises the small helpers that the rest of the program shares: log rotation, network devices,
 * process figures, number formatting, unique ids, library loading, time zones and statistics in
 * shared memory. Tests that need files get a home folder of their own and write there what the
 * helpers read. Several tests change state of the whole process, such as limits or the time zone,
 * so the order of their steps matters.
 */
#include "fs/common/util.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/shm.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "fs/common/guid.h"
#include "fs/common/libutils.h"
#include "fs/common/stats.h"
#include "fs/common/vexa_localtime.h"
#include "fs/proto/common.pb.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

// A folder that is also the process's VEXA_HOME.
class Home : public testing::Test {
 protected:
  void Write(const std::string& name, const std::string& content) {
    std::filesystem::create_directories(std::filesystem::path(dir_ + "/" + name).parent_path());
    std::ofstream(dir_ + "/" + name) << content;
  }
  // Any failure to read gives "none", which stands for a missing file. At most 1000 bytes are
  // read, enough to recognize a big rotated log by its first letter.
  std::string Read(const std::string& name) {
    std::string content;
    return ReadFileHead(dir_ + "/" + name, 1000, &content) ? "none" : content;
  }
  const std::string dir_ = test::MakeHome();
};

using UtilTest = Home;

TEST_F(UtilTest, LogFilesRotate) {
  const std::string full(1 << 20, 'x');
  const std::string log = dir_ + "/log";
  Write("log", "");
  // Both streams append to one file, as stdout and stderr of a daemon do. The rotation has to lead
  // both to the new file.
  FILE* out = fopen(log.c_str(), "a");
  FILE* err = fopen(log.c_str(), "a");
  EXPECT_EQ(CheckLogFileRollOver(log.c_str(), 1, 3, out, err), 0);
  EXPECT_EQ(Read("log.1"), "none");
  for (const char* generation : {"a", "b", "c"}) {
    // The letter tells the generations apart and makes the file one byte longer than 1 MiB.
    Write("log", generation + full);
    EXPECT_EQ(CheckLogFileRollOver(log.c_str(), 1, 1, out, err), 0);  // no room for another file
    EXPECT_EQ(CheckLogFileRollOver(log.c_str(), 1, 3, out, err), 0);
    // If a stream still led to the renamed file, its word would be missing from the new log. The
    // flush after each word keeps their order.
    fprintf(out, "new ");
    fflush(out);
    fprintf(err, "log");
    fflush(err);
    EXPECT_EQ(Read("log"), "new log");
  }
  // Three files in total include the log itself, so only two old generations stay: c, then b. The
  // first one, a, is gone.
  EXPECT_EQ(Read("log.1")[0], 'c');
  EXPECT_EQ(Read("log.2")[0], 'b');
  EXPECT_EQ(Read("log.3"), "none");
  EXPECT_EQ(CheckLogFileRollOver((log + "?").c_str(), 1, 3, out, err), ENOENT);
  fclose(out);
  fclose(err);
}

TEST_F(UtilTest, DevicesAndNode) {
  // Devices are links below /sys/class/net; these lead to the test's own folders.
  const std::string up = "../../.." + dir_ + "/up", down = "../../.." + dir_ + "/down";
  Write("up/operstate", "UP\n");
  Write("up/carrier", "1\n");
  Write("up/address", "aa:bb:cc:dd:ee:ff\n");
  Write("down/operstate", "");
  Write("down/carrier", "0\n");
  EXPECT_TRUE(IsOperational(up.c_str()) && IsConnected(up.c_str()));
  EXPECT_FALSE(IsOperational(down.c_str()) || IsConnected(down.c_str()));
  EXPECT_FALSE(IsOperational("none") || IsConnected("none"));
  rlimit usual;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  // With a soft limit of 0 no further file can be opened, while open ones stay usable. The hard
  // limit is kept, so the usual one can be restored for the rest of the test.
  const rlimit none = {0, usual.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
  int err = 0;
  EXPECT_FALSE(IsConnected(up.c_str(), &err));
  EXPECT_EQ(err, EMFILE);
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
  char mac[64];
  EXPECT_EQ(GetMacAddress(up.c_str(), mac, sizeof mac), 0);
  EXPECT_STREQ(mac, "aa:bb:cc:dd:ee:ff");
  EXPECT_EQ(GetMacAddress("none", mac, sizeof mac), ENOENT);

  EXPECT_FALSE(GetNodeIsFips());
  Write("server/data/nodeProperties", "\x08\x01");
  EXPECT_TRUE(GetNodeIsFips());
  // One byte shorter than the content before, and the answer is again that for a missing file.
  Write("server/data/nodeProperties", "\x08");
  EXPECT_FALSE(GetNodeIsFips());
}

TEST(Util, Process) {
  VMInfo vm;
  EXPECT_EQ(GetVMInfo(&vm), 0);
  EXPECT_GT(vm.vmData, 0u);
  EXPECT_GT(vm.vmRSS, 0u);
  const double upSeconds = [] {
    double s = 0;
    std::ifstream("/proc/uptime") >> s;
    return s;
  }();
  const double ticks = static_cast<double>(sysconf(_SC_CLK_TCK));
  // The start time counts clock ticks since boot, so divided by the ticks per second it is close
  // to the present uptime. The minute allows for a slow start.
  EXPECT_NEAR(static_cast<double>(GetProcessStartTime()) / ticks, upSeconds, 60);
  EXPECT_EQ(std::string(getVexaBuildVersion()).size(), sizeof "1.0.0.0.20200101000000.GA" - 1);
}

// The length includes the final zero. If the text doesn't fit, its end is kept: -1234 in 4 bytes
// becomes "234". INT64_MIN has no positive counterpart in 64 bits, so negating it first would
// overflow.
TEST(Util, IntegersAsText) {
  struct Case {
    int64_t value;
    size_t len;
    const char* text;
  };
  const Case cases[] = {{-1234, 16, "-1234"},
                        {-1234, 4, "234"},
                        {0, 2, "0"},
                        {17, 1, ""},
                        {INT64_MIN, 32, "-9223372036854775808"}};
  for (const Case& c : cases) {
    // The "?" shows that an empty result is really written.
    char buf[32] = "?";
    EXPECT_EQ(safe_itoa(c.value, buf, c.len), static_cast<int>(strlen(c.text)));
    EXPECT_STREQ(buf, c.text);
  }
  EXPECT_EQ(safe_itoa(1, nullptr, 0), 0);
}

TEST(Guid, Unique) {
  std::set<uint64_t> seen;
  for (int i = 0; i < 100; ++i) seen.insert(GenerateUid_64());
  EXPECT_EQ(seen.size(), 100u);
  char text[37];
  GenerateGuidAsString(text);
  unsigned a, b, c, d;
  unsigned long e;
  int n = 0;
  // %n stores how many characters were read and isn't counted in the 5. The widths are only upper
  // limits, so 36 = 8 + 4 + 4 + 4 + 12 and four dashes proves that each group is complete.
  EXPECT_EQ(sscanf(text, "%8X-%4X-%4X-%4X-%12lX%n", &a, &b, &c, &d, &e, &n), 5);
  EXPECT_EQ(n, 36);
}

TEST(LibUtils, LoadAndResolve) {
  EXPECT_EQ(utils::AppendPath("a/", "b"), "a/b");
  EXPECT_EQ(utils::AppendPath("a", "/b"), "a/b");
  EXPECT_EQ(utils::AppendPath("a", "b"), "a/b");
  void* libc = utils::LoadSO("libc.so.6");
  ASSERT_NE(libc, nullptr);
  EXPECT_NE(utils::ResolveFunction(libc, "getpid"), nullptr);
  EXPECT_EQ(utils::ResolveFunction(libc, "no such function"), nullptr);
  dlclose(libc);
  EXPECT_EQ(utils::LoadSO("/none", "lib.so"), nullptr);
}

// Has to run last in its file, as it changes TZ.
TEST(LocalTime, Zones) {
  setenv("TZ", "XXX-5", 1);  // five hours east
  tzset();
  // Times are milliseconds since midnight, dates are days since 1970. Dates round towards zero, so
  // a millisecond before 1970 is still day 0, and a full day before it is -1.
  EXPECT_EQ(timestamp_to_time(1500, "UTC"), 1500);
  EXPECT_EQ(timestamp_to_time(86400000 + 61001, "UTC"), 61001);
  EXPECT_EQ(timestamp_to_date(86399999, "UTC"), 0);
  EXPECT_EQ(timestamp_to_date(-1, "UTC"), 0);
  EXPECT_EQ(timestamp_to_date(-86400000, "UTC"), -1);
  // Until vexa_localtime_init is called, the named zone is ignored and TZ counts. This check
  // therefore has to stay before the call.
  EXPECT_EQ(timestamp_to_time(0, "YYY-2"), 5 * 3600000) << "the process's own zone";
  vexa_localtime_init();
  EXPECT_EQ(timestamp_to_time(0, "YYY-2"), 2 * 3600000);
  EXPECT_EQ(timestamp_to_date(86399999, "YYY-2"), 1);
  // Conversions in different time zones don't affect each other.
  const auto convert = [](const char* zone, int hours) {
    for (int i = 0; i < 2000; ++i) ASSERT_EQ(timestamp_to_time(0, zone), hours * 3600000);
  };
  // Runs while this thread converts for other zones. If the zone were switched for the whole
  // process, one of the two would now and then get the other's hours.
  std::thread other(convert, "AAA-3", 3);
  convert("BBB-7", 7);
  convert("UTC", 0);
  other.join();
}

class SharedStats : public Home {
 protected:
  // A segment outlives the processes that use it, so it is removed by hand. A size and flags of 0
  // look up the key without creating anything.
  ~SharedStats() override {
    const int id = shmget(key_, 0, 0);
    if (id >= 0) shmctl(id, IPC_RMID, nullptr);
  }
  // The process id keeps test processes that run side by side apart.
  const key_t key_ = 0x5e000000 + getpid();
};

TEST_F(SharedStats, ProcessesShareASegment) {
  Stats* small = Stats::CreateShm(key_, 8000, StatsProcessIdNFS, 0600);
  ASSERT_NE(small, nullptr);
  // Asks for more bytes than the segment of this key has. The entry for NFS is empty afterwards,
  // so this is not the segment from before.
  Stats* mine = Stats::CreateShm(key_, 212104, StatsProcessIdClient, 0600);
  ASSERT_NE(mine, nullptr);
  EXPECT_EQ(mine->attachedProcesses[StatsProcessIdNFS].pid, 0) << "a new segment";
  Stats* fuse = Stats::AttachShm(key_, 212104, StatsProcessIdFuse);
  ASSERT_NE(fuse, nullptr);
  EXPECT_STREQ(mine->attachedProcesses[StatsProcessIdClient].procName, "CLNT");
  EXPECT_STREQ(mine->attachedProcesses[StatsProcessIdFuse].procName, "FUSE");
  EXPECT_EQ(mine->lastPid, getpid());
  EXPECT_EQ(mine->attachedProcesses[StatsProcessIdFuse].startTime, GetProcessStartTime());
  // Written through one mapping and read below through another, which shows that both lead to the
  // same memory.
  ++fuse->rpc.callsMade;

  const Stats* monitor = Stats::AttachShm(key_, 212104, StatsProcessIdMonitor);
  ASSERT_NE(monitor, nullptr);
  EXPECT_EQ(monitor->rpc.callsMade, 1u);
  // A monitor can read everything but doesn't enter itself among the attached processes.
  EXPECT_EQ(monitor->attachedProcesses[StatsProcessIdMonitor].pid, 0);
  for (const void* s :
       {(const void*)small, (const void*)mine, (const void*)fuse, (const void*)monitor}) {
    shmdt(s);
  }

  shmid_ds record;
  const int id = shmget(key_, 0, 0);
  // An unknown user makes the call fail before anything is changed, so the mode is still 0600
  // below.
  EXPECT_NE(Stats::ShmChangePerms(key_, 0, 0640, "no such user", nullptr), 0);
  shmctl(id, IPC_STAT, &record);
  EXPECT_EQ(record.shm_perm.mode & 0777, 0600);
  EXPECT_EQ(Stats::ShmChangePerms(key_, 0, 0640, "root", "root"), 0);
  shmctl(id, IPC_STAT, &record);
  EXPECT_EQ(record.shm_perm.mode & 0777, 0640);
}

TEST_F(SharedStats, PrivateSegmentGoesWithItsUsers) {
  int id;
  Stats* stats = Stats::CreateAnonymousShm(sizeof(Stats), &id, StatsProcessIdClient);
  ASSERT_NE(stats, nullptr);
  shmdt(stats);
  // The only user has detached, and with that the segment is gone: its id leads nowhere.
  EXPECT_EQ(Stats::AttachShm(id, StatsProcessIdMonitor), nullptr);

  testing::internal::CaptureStdout();  // where the data of many programs goes
  EXPECT_EQ(Stats::CreateAnonymousShm(SIZE_MAX, &id, StatsProcessIdClient), nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
}

TEST_F(SharedStats, KeyIsThePortOfTheFileServer) {
  EXPECT_EQ(Stats::GetBrennPort(), 5660);
  // Comments and empty lines in the file are skipped. The port differs from that of the call
  // before, so the file is read anew.
  Write("conf/brenn.conf", "# ports\n\nbrenn.server.port=5661\n");
  EXPECT_EQ(Stats::GetBrennPort(), 5661);
}

}  // namespace
}  // namespace vexa::fs
