#include "fs/hsm/src/common/settings.h"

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
  EXPECT_EQ(settings_->getString("objectstore.type"), "a");
  EXPECT_EQ(settings_->getString("objectstore.altbackend", "none"), "none");
  EXPECT_EQ(settings_->getInt("token.kmip.retry.attempts"), 3);
  EXPECT_EQ(settings_->getInt("token.kmip.read.timeout"), 2);
  EXPECT_TRUE(settings_->getBool("slots.removable", true));
  EXPECT_TRUE(settings_->getBool("objectstore.usealtbackend"));
  EXPECT_EQ(settings_->getString("other.key", "unknown"), "unknown");
  EXPECT_EQ(getBackendStoreType(), "file");
}

// A change only touches the lines of its key, whatever else is in the file.
TEST_F(SettingsTest, ChangesOnlyWhatWasSet) {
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
    ASSERT_TRUE(settings_->getBool("objectstore.usealtbackend", false)) << before;

    std::istringstream oldLines(before), newLines(after);
    std::string oldLine, newLine;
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

  settings_->setString("objectstore.altbackend", "a\nlog.level = ERROR");
  EXPECT_FALSE(settings_->store());
  setenv("VEXAHSM_CONF", "/nowhere/conf", 1);
  EXPECT_FALSE(settings_->store());
}

// Each writer changes its own line, often at the same time as the other one.
TEST_F(SettingsTest, KeepsWhatOthersChangeMeanwhile) {
  Write("token.kmip.retry.interval = 0\ntoken.kmip.read.timeout = 0\n");
  int lost = 0;
  const auto count = [&](const std::string& key) {
    Configuration settings;
    for (int i = 1; i <= 40; ++i) {
      settings.reload(SimpleConfigLoader::i());
      lost += settings.getInt(key) != i - 1;
      settings.setInt(key, i);
      lost += !settings.store();
    }
  };
  const pid_t other = fork();
  if (other == 0) {
    count("token.kmip.retry.interval");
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
  setenv("HOME", "/nowhere", 1);
  EXPECT_EQ(SimpleConfigLoader::getConfigPath(), "/opt/vexa/conf/vexahsm.conf");
}

}  // namespace
}  // namespace vexa::fs::hsm
