// Java programs in processes of their own, which load the library as users do.
#include <gtest/gtest.h>

#include <cstdlib>
#include <regex>

#include "tests/support/cluster.h"
#include "tests/support/javaprogram.h"

namespace vexa {
namespace {

class JavaProgramsTest : public testing::Test {
 protected:
  void SetUp() override {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer has to be in a process from its start";
#endif
    setenv("VEXA_HOME", cluster_.home().c_str(), 1);
  }
  void TearDown() override { cluster_.Heal(); }

  // What a class of com.vexa.fs.jni prints, the machine's complaints about natives included.
  static std::string Run(const std::string& program, const std::vector<std::string>& args) {
    std::vector<std::string> words = {"com.vexa.fs.jni." + program, test::LibraryPath()};
    words.insert(words.end(), args.begin(), args.end());
    int status;
    const std::string output = test::JavaProgram(words).Wait(&status);
    return status ? output + "status " + std::to_string(status) : output;
  }

  test::LocalCluster cluster_;
};

TEST_F(JavaProgramsTest, ServesAndCalls) {
  const std::string output = Run("RpcProgram", {std::to_string(cluster_.Port("fs1"))});
  const std::regex figures(".* Shrink: Released memory \\d+ avail\n");
  EXPECT_EQ(std::regex_replace(output, figures, ""), "done\n");
}

}  // namespace
}  // namespace vexa
