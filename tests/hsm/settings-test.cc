/*
 * Checks how settings are read from a text file and written back without harm to the rest of it. A
 * typical test writes the file, reloads, changes a value through a setter, stores, and then
 * compares the file's text, owner or mode. The loader finds the file through VEXAHSM_CONF, which
 * the fixture points to a folder made for the test. The tests of one process share the object from
 * Configuration::i(), so a test has to reload before it relies on values. Two tests fork, to store
 * as another user or at the same time.
 */
#include "fs/hsm/src/common/settings.h"

#include <grp.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <random>
#include <sstream>
#include <vector>

#include "tests/support/tempdir.h"

namespace vexa::fs::hsm {
namespace {

class SettingsTest : public testing::Test {
 protected:
  SettingsTest() {
    std::filesystem::create_directory(home_ + "/logs");
    setenv("VEXAHSM_CONF", path_.c_str(), 1);
  }
  void Write(const std::string& text) { std::ofstream(path_) << text; }
  std::string Read() { return test::ReadFile(path_); }
  bool Reload() { return settings_->reload(SimpleConfigLoader::i()); }

  const std::string home_ = test::MakeHome();
  // Built from home_, so it must be declared after it.
  const std::string path_ = home_ + "/vexahsm.conf";
  Configuration* const settings_ = Configuration::i();
};

TEST_F(SettingsTest, Reads) {
  EXPECT_FALSE(Reload());
  Write(
      "# comment\n"
      "objectstore.backend = file   # not kmip\r\n"
      "  objectstore.type=a=b\n"
      "objectstore.altbackend =\n"
      "= kmip\n"
      "no setting\n"
      "token.kmip.retry.attempts = 3x\n"
      "slots.removable = Yes\n"
      "objectstore.usealtbackend = TRUE\n"
      "other.key = 1\n"
      "token.kmip.read.timeout = 1\n"
      "token.kmip.read.timeout = 2");
  ASSERT_TRUE(Reload());
  EXPECT_EQ(settings_->getString("objectstore.backend", "kmip"), "file");
  // The value ends at the second equals sign.
  EXPECT_EQ(settings_->getString("objectstore.type"), "a");
  EXPECT_EQ(settings_->getString("objectstore.altbackend", "none"), "none");
  EXPECT_EQ(settings_->getInt("token.kmip.retry.attempts"), 3);
  EXPECT_EQ(settings_->getInt("token.kmip.read.timeout"), 2);
  EXPECT_TRUE(settings_->getBool("slots.removable", true));
  EXPECT_TRUE(settings_->getBool("objectstore.usealtbackend"));
  EXPECT_EQ(settings_->getString("other.key", "unknown"), "unknown");
  // The alternative back end is switched on but has an empty value, so the ordinary one counts.
  EXPECT_EQ(getBackendStoreType(), "file");
}

// A change only touches the lines of its key, whatever else is in the file.
TEST_F(SettingsTest, ChangesOnlyWhatWasSet) {
  // The fixed seed gives the same 300 files in each run, so a failure can be repeated.
  std::mt19937 random(29);
  const std::vector<std::string> pieces = {"objectstore.backend",
                                           "objectstore.usealtbackend",
                                           "slots.removable",
                                           "log.level",
                                           " = ",
                                           "=",
                                           "#",
                                           " ",
                                           "kmip",
                                           "Yes",
                                           "TRUE",
                                           "\t",
                                           "\r",
                                           "\n",
                                           "\n",
                                           "no setting"};
  for (int round = 0; round < 300; ++round) {
    std::string before;
    for (int i = 0; i < 40; ++i) before += pieces[random() % pieces.size()];
    Write(before);
    ASSERT_TRUE(Reload());
    settings_->setBool("objectstore.usealtbackend", true);
    ASSERT_TRUE(settings_->store());
    const std::string after = Read();
    ASSERT_TRUE(Reload());
    // The default is false, so true must have come from the file.
    ASSERT_TRUE(settings_->getBool("objectstore.usealtbackend", false)) << before;

    std::istringstream oldLines(before), newLines(after);
    std::string oldLine, newLine;
    // Goes by the old lines, so the new file may have more: a key that wasn't there is added at
    // the end.
    while (std::getline(oldLines, oldLine)) {
      ASSERT_TRUE(std::getline(newLines, newLine));
      if (oldLine != newLine) {
        ASSERT_EQ(oldLine.find("objectstore.usealtbackend"), oldLine.find_first_not_of(" \t"))
            << before;
      }
    }
  }
}

TEST_F(SettingsTest, StoresForTheSameReaders) {
  Write("objectstore.altbackend = kmip # comment\nlast line");
  chmod(path_.c_str(), 0664);
  // Only root can give a file away. Other users "change" the owner to themselves, which is
  // allowed.
  const bool isRoot = geteuid() == 0;
  const uid_t owner = isRoot ? 12345 : geteuid();
  ASSERT_EQ(chown(path_.c_str(), owner, -1), 0);
  ASSERT_TRUE(Reload());
  settings_->setString("objectstore.altbackend", "file");
  settings_->setInt("token.kmip.retry.interval", 7);
  ASSERT_TRUE(settings_->store());
  EXPECT_EQ(Read(),
            "objectstore.altbackend = file # comment\nlast line\ntoken.kmip.retry.interval = 7\n");
  struct stat status;
  stat(path_.c_str(), &status);
  EXPECT_EQ(status.st_mode & 07777, 0664u);
  EXPECT_EQ(status.st_uid, owner);

  // Written as it is, this value would become two lines, the second a setting of its own.
  settings_->setString("objectstore.altbackend", "a\nlog.level = ERROR");
  EXPECT_FALSE(settings_->store());
  setenv("VEXAHSM_CONF", "/nowhere/conf", 1);
  EXPECT_FALSE(settings_->store());
}

// A service changes the file that root has written. Its folder is its own.
TEST_F(SettingsTest, OpensTheFileToNobodyElse) {
  if (geteuid() != 0) GTEST_SKIP() << "needs root";
  constexpr gid_t kService = 12345, kShared = 12346, kRoot = 0;
  ASSERT_EQ(chown(home_.c_str(), kService, kService), 0);
  // The service can keep a group only if it belongs to it, as with kShared. Otherwise the new file
  // gets the service's group, and group and others are left with the rights that both had: 0664
  // gives 6 & 4 = 4, so 0644; 0604 gives 0 & 4 = 0, so 0600. Members of the old group now count as
  // others and thus gain nothing.
  struct Case {
    gid_t group;
    mode_t mode;
    gid_t newGroup;
    mode_t newMode;
  } cases[] = {
      {kRoot, 0644, kService, 0644},
      {kRoot, 0664, kService, 0644},
      {kRoot, 0604, kService, 0600},
      {kShared, 0640, kShared, 0640},
  };
  for (const Case& c : cases) {
    std::filesystem::remove(path_);
    Write("slots.removable = false\n");
    ASSERT_EQ(chown(path_.c_str(), 0, c.group) | chmod(path_.c_str(), c.mode), 0);
    // Giving up root can't be undone, so a child does it and the parent can prepare the next case.
    const pid_t process = fork();
    if (process == 0) {
      // The user comes last, since changing the groups needs root.
      if (setgroups(1, &kShared) != 0 || setgid(kService) != 0 || setuid(kService) != 0) _exit(2);
      Reload();
      settings_->setBool("slots.removable", true);
      _exit(!settings_->store());
    }
    int result = -1;
    waitpid(process, &result, 0);
    EXPECT_EQ(result, 0);
    struct stat status;
    ASSERT_EQ(stat(path_.c_str(), &status), 0);
    EXPECT_EQ(status.st_gid, c.newGroup);
    EXPECT_EQ(status.st_mode & 07777, c.newMode) << c.mode;
    EXPECT_EQ(Read(), "slots.removable = true\n");
  }
}

// Each writer changes its own line, often at the same time as the other one.
TEST_F(SettingsTest, KeepsWhatOthersChangeMeanwhile) {
  Write("token.kmip.retry.interval = 0\ntoken.kmip.read.timeout = 0\n");
  int lost = 0;
  const auto count = [&](const std::string& key) {
    Configuration settings;
    for (int i = 1; i <= 40; ++i) {
      settings.reload(SimpleConfigLoader::i());
      // Before it writes i, a process must find its own i - 1: for i = 3, a 2. An older number
      // means that the other process has stored its outdated copy of this line.
      lost += settings.getInt(key) != i - 1;
      settings.setInt(key, i);
      lost += !settings.store();
    }
  };
  const pid_t other = fork();
  if (other == 0) {
    count("token.kmip.retry.interval");
    // After the fork each process counts in its own copy of lost, so the child has to report
    // through its status.
    _exit(lost != 0);
  }
  count("token.kmip.read.timeout");
  int status = -1;
  waitpid(other, &status, 0);
  EXPECT_EQ(lost, 0);
  EXPECT_EQ(status, 0);
}

TEST_F(SettingsTest, FindsItsFile) {
  unsetenv("VEXAHSM_CONF");
  // HOME leads to no folder, so neither variable helps and the fixed path remains.
  setenv("HOME", "/nowhere", 1);
  EXPECT_EQ(SimpleConfigLoader::getConfigPath(), "/opt/vexa/conf/vexahsm.conf");
}

}  // namespace
}  // namespace vexa::fs::hsm
