/*
 * Tests how client options are read from Hadoop site files, dbclient.conf, the environment and the
 * program's own settings. The fixture's Read writes properties as XML into a temporary home, runs
 * ReadCoreSite and returns the filled parameters. Other results, such as CoreSite(), the rules for
 * table paths and the number of writers, belong to the whole process, so tests must look at them
 * after the right call and before the next one. The last test compares the generated description
 * of the options with the copy in the sources.
 */
#include "fs/client/fileclient/cc/config/options.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "fs/client/fileclient/cc/config/conf_paths.h"
#include "fs/common/gtrace.h"
#include "tests/support/tempdir.h"

namespace vexa::fs {
namespace {

namespace stdfs = std::filesystem;

class OptionsTest : public testing::Test {
 protected:
  // The options after reading a file with these properties, "key=value" each.
  VexClientInitParams Read(const std::vector<std::string>& properties,
                           const VexClientInitParams& before = {}) {
    std::ofstream out(home_ + "/site.xml");
    // Strict XML allows neither a line before the declaration nor two hyphens inside a comment.
    // Both are here so that each test also shows that such files are read.
    out << "\n<?xml version=\"1.0\"?>\n<!---- ours -- not Java's --->\n<configuration>\n";
    for (const std::string& p : properties) {
      // Splits at the first sign, so a value may contain more of them. Nothing is escaped, which
      // lets the tests put markup into a value.
      const size_t sign = p.find('=');
      out << "<property><name>" << p.substr(0, sign) << "</name><value>" << p.substr(sign + 1)
          << "</value></property>\n";
    }
    // A property without a name and an empty one must not spoil those before them.
    out << "<property><value>x</value></property><property/></configuration>\n";
    // Without this, the end of the text could still be in the stream's buffer when the file is
    // read.
    out.close();
    VexClientInitParams params = before;
    EXPECT_EQ(ReadCoreSite(&params, "/site.xml"), 0);
    return params;
  }

  const std::string home_ = test::MakeHome();
};

// One set of properties, and a function that fetches the result to compare. int64_t holds flags
// and numbers of either sign alike.
struct Case {
  std::vector<std::string> properties;
  std::function<int64_t(const VexClientInitParams&)> value;
  int64_t expected;
};

#define FIELD(name) [](const VexClientInitParams& p) -> int64_t { return p.name; }
// Ignores the parameters and asks the process's state, so it is right only straight after the Read
// in question.
#define SITE(name) [](const VexClientInitParams&) -> int64_t { return CoreSite().name; }

// Anybody may have written the file, and a program that reads it has to go on.
TEST_F(OptionsTest, DamagedFiles) {
  // Deep enough to exhaust the stack of a reader that calls itself for each nested element.
  constexpr size_t kDepth = 200'000;
  std::string nested;
  for (size_t i = 0; i < kDepth; ++i) nested += "<a>";
  const std::string begin = "<configuration><property><name>";
  ASSERT_EQ(InitGT(nullptr, nullptr, 64), 0);
  // The others end in the middle of a property, of a UTF-8 character or of a character reference.
  for (const std::string& text : {nested, begin + nested, begin + "\xe2", begin + "&#x", begin}) {
    std::ofstream(home_ + "/site.xml") << text;
    VexClientInitParams params;
    testing::internal::CaptureStderr();
    // A damaged file isn't an error to the caller; only the log tells that its options were
    // dropped.
    EXPECT_EQ(ReadCoreSite(&params, "/site.xml"), 0);
    GT.load()->GetMyGT().Dump();
    EXPECT_NE(testing::internal::GetCapturedStderr().find("Ignoring all options"),
              std::string::npos);
  }
  // A good file still works afterwards, and blanks around a value don't count.
  EXPECT_TRUE(Read({"fs.vexa.io.remoteonly= \n true "}).disableLocalIO);
}

TEST_F(OptionsTest, TextsOfValues) {
  // Runs of white space become one blank and comments before the text are skipped, but a comment
  // or element after it ends the value. In "<b/>bob" there is thus no text, which gives "root" as
  // an empty value does. Within a property the first value counts. Bytes that aren't UTF-8 are
  // kept as they are.
  const std::pair<const char*, const char*> cases[] = {
      {"\n  ann\t b \n", "ann b"},
      {"<!-- was bob -->ann", "ann"},
      {"ann <!-- not --> bob", "ann"},
      {"<![CDATA[<ann>]]>", "<ann>"},
      {"ann<b>bob</b>", "ann"},
      {"<b/>bob", "root"},
      {"&lt;&#65;&#xe9;&#x20ac;", "<A\u00e9\u20ac"},
      {"J\u00fcrgen", "J\u00fcrgen"},
      {"J\xfcrgen \u00fc", "J\xfcrgen \u00fc"},  // some of it isn't UTF-8
      {"ann</value><value>bob", "ann"},
      {"ann</value><name>fs.vexa.threads</name><value>3", "ann"},
  };
  for (const auto& [text, value] : cases) {
    const VexClientInitParams params = Read({"hadoop.spoofed.user.username=" + std::string(text)});
    EXPECT_EQ(params.spoofedUser, value) << text;
  }
}

// Keys and the words true and false may be in any case; another word, like "no", leaves a flag at
// its default. What a repeated key does depends on the option: remoteonly stays true once set,
// while an empty second value turns flush.inline off again. An empty number gives the default, but
// text that isn't a number gives 0, as with pool.threads: 10 and 0.
TEST_F(OptionsTest, Keys) {
  // Limits either clamp or refuse. A batch size of 5000 becomes 1024, while a timeout of 29 is
  // ignored and 30 is taken. Milliseconds are cut to seconds: 45999 gives 45. A block size needs
  // at least 65536, and a valid fs.vexa.block.size beats dfs.block.size in either order. The mask
  // 077 in dfs.umaskmode is octal; 18 in dfs.umask equals octal 022, also the default. A fuse
  // chunk size one above 268435456 falls back to 2097152.
  const Case cases[] = {
      {{"FS.Vexa.Aggregate.Writes=FALSE"}, FIELD(aggregateWrites), 0},
      {{"fs.vexa.aggregate.writes=no"}, FIELD(aggregateWrites), 1},
      {{"fs.vexa.io.remoteonly=True"}, FIELD(disableLocalIO), 1},
      {{"fs.vexa.io.remoteonly=true", "fs.vexa.io.remoteonly=false"}, FIELD(disableLocalIO), 1},
      {{"fs.vexa.write.flush.inline=true", "fs.vexa.write.flush.inline="}, FIELD(flushInline), 0},
      {{"fs.vexa.rpc.timeout=29"}, FIELD(rpcTimeoutSec), 0},
      {{"fs.vexa.rpc.timeout=30"}, FIELD(rpcTimeoutSec), 30},
      {{"streams.rpc.timeout.ms=45999"}, FIELD(rpcTimeoutSec), 45},
      {{"fs.vexa.rpc.server.select.func=3"}, FIELD(rpcServerSelectFuncType), 0},
      {{"fs.vexa.rpc.server.select.func=2"}, FIELD(rpcServerSelectFuncType), 2},
      {{"fs.vexa.pool.batch.size=5000"}, FIELD(maxThreadPoolBatchSize), 1024},
      {{"fs.vexa.pool.threads=some"}, FIELD(numThreadPoolThreads), 0},
      {{"fs.vexa.pool.threads="}, FIELD(numThreadPoolThreads), 10},
      {{"fs.vexa.pool.threads=99999999999"}, FIELD(numThreadPoolThreads), INT32_MAX},
      {{"fs.vexa.highpri.pool.threads=-1"}, FIELD(highPriThreadPoolThreads), 0},
      {{"fs.vexa.high.memory.threshold.percent.to.die="},
       FIELD(highMemoryThresholdPercentageToDie),
       20},
      {{"fs.vexa.high.memory.threshold.percent.to.die=70"},
       FIELD(highMemoryThresholdPercentageToDie),
       0},
      {{"fs.vexa.high.memory.threshold.percent.to.die=69"},
       FIELD(highMemoryThresholdPercentageToDie),
       69},
      {{"fs.vexa.async.rw.slab.max.bufs=70000"}, FIELD(maxRWClientSlabBufs), 65535},
      {{"fs.vexa.async.rw.slab.max.bufs=0"}, FIELD(maxRWClientSlabBufs), 1024},
      {{"fs.vexa.write.idleflush.timeout=0"}, FIELD(idleFlusherEnabled), 0},
      {{"fs.vexa.write.idleflush.timeout=-1"}, FIELD(idleFlusherTimeout), 3},
      {{"fs.vexa.write.idleflush.timeout=9"}, FIELD(idleFlusherEnabled), 1},
      {{"fs.vexa.write.idleflush.timeout=9"}, FIELD(idleFlusherTimeout), 9},
      {{"fs.vexa.zelk.direct.tiered.data.read=false", "fs.vexa.zelk.direct.tiered.data.read=true"},
       FIELD(zelkDirectTieredDataRead),
       0},
      {{"dfs.block.size=65536"}, SITE(chunkSize()), 65536},
      {{"dfs.block.size=65536", "fs.vexa.block.size=100000000"}, SITE(chunkSize()), 100'000'000},
      {{"fs.vexa.block.size=100000000", "dfs.block.size=65536"}, SITE(chunkSize()), 100'000'000},
      {{"fs.vexa.block.size=65535", "dfs.block.size=65536"}, SITE(chunkSize()), 65536},
      {{"dfs.block.size=65535"}, SITE(chunkSize()), 0},
      {{"fs.vexa.block.size=-1"}, SITE(chunkSize()), 0},
      {{}, SITE(umask()), 022},
      {{"dfs.umask=2", "dfs.umaskmode=7"}, SITE(umask()), 7},
      {{"dfs.umaskmode=077"}, SITE(umask()), 077},
      {{"dfs.umask=18"}, SITE(umask()), 022},
      {{"fs.vexa.fuseshard.chunksize=268435457"}, SITE(fuseChunkSize), 2097152},
      {{"fs.vexa.bailout.on.library.mismatch=false"}, SITE(bailOutOnLibMismatch), 0},
  };
  for (const Case& c : cases) {
    // Has to run before c.value, since some cases read what this call leaves in CoreSite().
    const VexClientInitParams params = Read(c.properties);
    EXPECT_EQ(c.value(params), c.expected) << testing::PrintToString(c.properties);
  }
  EXPECT_EQ(Read({"hadoop.spoofed.user.username=ann"}).spoofedUser, "ann");
  EXPECT_EQ(Read({"hadoop.spoofed.user.username="}).spoofedUser, "root");
}

TEST_F(OptionsTest, TheProgramsChoicesStay) {
  VexClientInitParams params;
  params.rpcTimeoutSec = 60;
  // The flag, not the value, protects a choice from the file. hardMount is true by default, so its
  // flag alone keeps it so.
  params.rpcTimeoutOverridden = true;
  params.hardMountOverridden = true;
  params = Read({"fs.vexa.rpc.timeout=600", "fs.vexa.hardmount=false"}, params);
  EXPECT_EQ(params.rpcTimeoutSec, 60);
  EXPECT_TRUE(params.hardMount);
  // The flag covers fs.vexa.rpc.timeout only: the key in milliseconds still wins, with 45000 /
  // 1000 = 45.
  EXPECT_EQ(Read({"streams.rpc.timeout.ms=45000"}, params).rpcTimeoutSec, 45);
}

TEST_F(OptionsTest, FindingTheFile) {
  VexClientInitParams params;
  // Without a path the file is searched for in the installation, and finding none is an error.
  EXPECT_EQ(ReadCoreSite(&params, nullptr), -1);
  EXPECT_EQ(ReadCoreSite(&params, "/no such file"), 0) << "the caller's file may be missing";
  std::ofstream(home_ + "/broken.xml") << "<configuration><property><name>fs.vexa.threads";
  EXPECT_EQ(ReadCoreSite(&params, (home_ + "/broken.xml").c_str()), 0);
  EXPECT_EQ(params.numWriters, 0);

  // Lays out a Hadoop version below the home, with its own number of threads to tell which file
  // was read.
  const auto install = [&](const std::string& version, int threads) {
    const std::string dir = home_ + "/hadoop/hadoop-" + version + "/etc/hadoop";
    stdfs::create_directories(dir);
    std::ofstream(dir + "/core-site.xml")
        << "<a><b><name>fs.vexa.threads</name><value>" << threads << "</value></b></a>";
  };
  // With one version installed, no hadoopversion file is needed.
  install("3.3.4", 3);
  EXPECT_EQ(ReadCoreSite(&params, nullptr), 0);
  EXPECT_EQ(params.numWriters, 3);
  install("3.2.1", 5);
  // Now two versions exist and this file picks one, here the older. The blank and the line end
  // around the version are dropped.
  std::ofstream(home_ + "/hadoop/hadoopversion") << " 3.2.1\n";
  EXPECT_EQ(ReadCoreSite(&params, nullptr), 0);
  EXPECT_EQ(params.numWriters, 5);
}

// The number of writers is settled once in a process.
TEST_F(OptionsTest, Writers) {
  std::ofstream(home_ + "/site.xml") << "<a><b><name>fs.vexa.threads</name><value>-3</value></b>"
                                        "<b><name>fs.vexa.aggregate.writes</name>"
                                        "<value>false</value></b></a>";
  VexClientInitParams params;
  // Neither this negative number nor the -3 in the file is accepted, so the default of 64 results.
  // No other test in this file calls parseOptions itself, so the call below settles the number.
  params.OverrideDefaultNumberOfThreads(-5);
  EXPECT_EQ(parseOptions(&params, "/site.xml"), 0);
  EXPECT_EQ(params.numWriters, 64);
  EXPECT_EQ(setWriterThreads(0), -1);
  EXPECT_EQ(errno, EINVAL);
  // Returns the number before the change. The failed call with 0 left it at 64.
  EXPECT_EQ(setWriterThreads(12), 64);
  setenv("VEXA_CLIENT_DEBUG_LEVEL", "RPC:DEBUG", 1);
  // Parsing again keeps the 12 instead of returning to the default, but does pick up the variable
  // just set.
  EXPECT_EQ(parseOptions(&params, "/site.xml"), 0);
  EXPECT_EQ(params.numWriters, 12);
  EXPECT_EQ(params.allTrace, "RPC:DEBUG");
}

TEST_F(OptionsTest, TableClients) {
  // This file must exist, unlike a site file that the caller names.
  EXPECT_EQ(getDbClientConf(), -1);
  // Plain lines of key and value, not XML. A line without a sign is ignored, so the pool keeps its
  // 10 threads, and the last line needs no end.
  std::ofstream(home_ + "/conf/dbclient.conf") << " fs.vexa.threads=7\n"
                                                  "fs.vexa.pool.threads\n"
                                                  "FS.VEXA.POOL.BATCH.SIZE=5000=1\n"
                                                  "fs.vexa.hardmount=false\n"
                                                  "db.vexa.scan.disable.background.fetch=true\n"
                                                  "fs.vexa.highpri.pool.threads=9";
  EXPECT_EQ(getDbClientConf(), 0);
  EXPECT_EQ(clientInitParams->numWriters, 0) << "blanks are part of the key";
  EXPECT_EQ(clientInitParams->numThreadPoolThreads, 10);
  // Reading the number stops at the second sign. The limit of 1024 that holds for site files isn't
  // applied here.
  EXPECT_EQ(clientInitParams->maxThreadPoolBatchSize, 5000);
  EXPECT_EQ(clientInitParams->highPriThreadPoolThreads, 9u);
  EXPECT_TRUE(clientInitParams->scanDisableBackgroundFetch);
  // The file says false, but this key has no effect here.
  EXPECT_TRUE(clientInitParams->hardMount);
}

TEST_F(OptionsTest, TablePaths) {
  struct Mapping {
    const char* rules;
    const char* table;
    const char* path;  // "none" without one
  };
  // The first rule whose pattern occurs in the name wins, so "t2" also matches "mydata_t2". A path
  // ending in a slash gets the table's name added, otherwise it is the table's path itself; after
  // "*" the name is added either way. Names that start with a slash are paths already. Rules
  // without a colon, name or path, with a second colon or with a broken pattern are skipped.
  const Mapping mappings[] = {
      {"t1.*:/apps/t1/,t2:/apps/t2tab", "t1x", "/apps/t1/t1x"},
      {"t1.*:/apps/t1/,t2:/apps/t2tab", "mydata_t2", "/apps/t2tab"},
      {"t1.*:/apps/t1/,t2:/apps/t2tab", "xyz", "none"},
      {"t1.*:/apps/t1/,t2:/apps/t2tab", "/a/path", "/a/path"},
      {"*:/apps/default,t1:/apps/t1", "xyz", "/apps/default/xyz"},
      {"*:/apps/default/,,", "xyz", "/apps/default/xyz"},
      {"t.*:/a/,t1:/b/", "t1", "/a/t1"},
      {"t1,t1:,:/x,t1:/a:b,t1(:/c,t1:/d", "t1", "/d"},
      {"", "t1", "none"},
  };
  for (const Mapping& m : mappings) {
    // Each read replaces the rules of the one before; the last row, without rules, finds nothing
    // although "t1" had a path just before.
    Read({"hbase.table.namespace.mappings=" + std::string(m.rules)});
    EXPECT_EQ(getTablePath(m.table).value_or("none"), m.path) << m.rules << " " << m.table;
  }
  Read({"hbase.mappingrule.impl=other", "hbase.table.namespace.mappings=*:/a"});
  // Another implementation is named, so even the rule for all tables is unused. Paths still pass
  // through.
  EXPECT_EQ(getTablePath("t1"), std::nullopt);
  EXPECT_EQ(getTablePath("/t1"), "/t1");
}

// When this fails, copy the file that it names to OPTIONS.md.
TEST(Options, TheirDescriptionIsUpToDate) {
  const char* const file = "fs/client/fileclient/cc/config/OPTIONS.md";
  // Climbs from the working directory towards the root until the file is found, so the test can
  // start anywhere inside the sources.
  stdfs::path root = stdfs::current_path();
  while (!stdfs::exists(root / file) && root.has_relative_path()) root = root.parent_path();
  if (!stdfs::exists(root / file)) GTEST_SKIP() << "not run inside the sources";
  std::ostringstream described;
  described << std::ifstream(root / file).rdbuf();
  if (described.str() == DescribeOptions()) return;
  // Leaves the new text where it can be copied from; the test itself never changes the sources.
  const stdfs::path wanted = stdfs::temp_directory_path() / "OPTIONS.md";
  std::ofstream(wanted) << DescribeOptions();
  FAIL() << file << " differs from " << wanted;
}

}  // namespace
}  // namespace vexa::fs
