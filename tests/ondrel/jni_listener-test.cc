// Consumers in Java programs. The Java machine checks what the natives do with it.
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <map>
#include <sstream>
#include <utility>

#include "fs/client/ondrel/cc/listener/listings.h"
#include "fs/proto/dbserver_procs.h"
#include "tests/support/consumertest.h"
#include "tests/support/eventually.h"
#include "tests/support/javaprogram.h"

namespace vexa::test {
namespace {

using namespace fs;

class JniListenerTest : public ConsumerTest {
 protected:
  void SetUp() override {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer has to be in a process from its start";
#endif
    ConsumerTest::SetUp();
  }

  // The program's output without the library's log.
  static std::string OutputOf(JavaProgram* program, int expectedStatus = 0) {
    int status = -1;
    const std::string output = program->Wait(&status);
    EXPECT_EQ(WEXITSTATUS(status), expectedStatus);
    return Replace(output, kLogLines);
  }
};

TEST_F(JniListenerTest, AJavaProgramReadsAndCommits) {
  constexpr int kMessages = 100;
  cluster_->Order("stream of2 2");
  path_ = "/of2";
  for (int feed = 0; feed < 2; ++feed) Send("t", feed, kMessages);
  JavaProgram program(
      {"com.vexa.fs.jni.ListenerProgram", LibraryPath(), path_, std::to_string(kMessages)});
  EXPECT_EQ(OutputOf(&program), "done\n");
}

// Numbers by partition and offset, from lines "NUMBER PARTITION OFFSET".
using Numbers = std::map<std::pair<int, int64_t>, int>;
void Take(const std::string& output, Numbers* numbers) {
  std::istringstream in(output);
  for (std::string line; std::getline(in, line);) {
    int number, feed;
    int64_t offset;
    std::istringstream words(line);
    if (words >> number >> feed >> offset) {
      (*numbers)[{feed, offset}] = number;
    } else {
      ADD_FAILURE() << line;
    }
  }
}

// One program writes, and two read in a group, one of which dies. Meanwhile a server stops, and
// answers get lost. Everything that was reported as written has to arrive with the reported offset.
TEST_F(JniListenerTest, JavaProgramsInAGroup) {
  constexpr int kMessages = 20'000;
  cluster_->Order("stream of8 8");
  path_ = "/of8";
  CreateTopic("t");
  const auto words = [&](const std::string& role, int count) {
    return std::vector<std::string>{"com.vexa.fs.jni.GroupProgram", LibraryPath(), path_, role,
                                    std::to_string(count)};
  };
  // The second one waits for the end of each partition, so the first one has to die before it can
  // have read a whole one.
  JavaProgram first(words("one", kMessages / 10)), second(words("two", 0));
  // The writer starts when both have partitions, so that the first one gets enough messages to die.
  ASSERT_TRUE(Eventually([this] {
    ConsumerGroupList groups;
    EXPECT_EQ(GetConsumerGroupListFromStream(Shared(&streams_), path_, "g", 20'000, &groups), 0);
    return groups.entries.size() == 1 && groups.entries[0].listeners.size() == 2;
  }));
  cluster_->Inject({.program = DBServerProgramId,
                    .procedure = PutProc,
                    .every = 3,
                    .times = 5,
                    .reply = false,
                    .close = true});
  JavaProgram writer(words("write", kMessages));
  Numbers written, read;
  Take(OutputOf(&first, 9), &read);
  cluster_->Order("lapse one");  // servers would notice by themselves half a minute later
  cluster_->Stop("fs1");
  cluster_->Start("fs1");
  Take(OutputOf(&writer), &written);
  Take(OutputOf(&second), &read);
  EXPECT_EQ(written.size(), static_cast<size_t>(kMessages));
  size_t missing = 0;
  for (const auto& [place, number] : written) {
    const auto it = read.find(place);
    missing += it == read.end() || it->second != number;
  }
  EXPECT_EQ(missing, 0U);
}

}  // namespace
}  // namespace vexa::test
