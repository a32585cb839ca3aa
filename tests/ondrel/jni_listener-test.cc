// Consumers of Java programs, whose machine checks what the natives do with it.
#include <gtest/gtest.h>

#include <regex>

#include "tests/support/consumertest.h"
#include "tests/support/javaprogram.h"

namespace vexa::test {
namespace {

class JniListenerTest : public ConsumerTest {
 protected:
  void SetUp() override {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer has to be in a process from its start";
#endif
    ConsumerTest::SetUp();
  }
};

TEST_F(JniListenerTest, AJavaProgramReadsAndCommits) {
  constexpr int kMessages = 100;
  cluster_->Order("stream of2 2");
  path_ = "/of2";
  for (int feed = 0; feed < 2; ++feed) Send("t", feed, kMessages);
  JavaProgram program(
      {"com.vexa.fs.jni.ListenerProgram", LibraryPath(), path_, std::to_string(kMessages)});
  int status = -1;
  const std::string output = program.Wait(&status);
  // Without what the library has to say.
  EXPECT_EQ(std::regex_replace(output, std::regex("\\d{4}-\\d\\d-\\d\\d [^\n]*\n"), ""), "done\n");
  EXPECT_EQ(status, 0);
}

}  // namespace
}  // namespace vexa::test
