// Watching topics without reading them.
#include <gtest/gtest.h>

#include <cerrno>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "fs/proto/dbserver_procs.h"
#include "tests/support/consumertest.h"
#include "tests/support/eventually.h"

namespace vexa::test {
namespace {

using namespace fs;

// Each report as a text, such as "a/3 b/5".
class Reports : public TopicRefresherCallback {
 public:
  void DoUpdateTopicsCallback(const TopicFeeds& feeds) override {
    std::set<std::string> names;
    for (const OndrelTopicFeed* const feed : feeds) names.insert(NameOf(*feed));
    std::string text;
    for (const std::string& name : names) text += (text.empty() ? "" : " ") + name;
    MutexLock lock(mutex_);
    texts_.push_back(std::move(text));
  }
  // Waits for the next report.
  std::string Next() {
    std::string text = "nothing came";
    Eventually([&] {
      MutexLock lock(mutex_);
      if (texts_.size() == numTaken_) return false;
      text = texts_[numTaken_++];
      return true;
    });
    return text;
  }
  size_t Count() {
    MutexLock lock(mutex_);
    return texts_.size();
  }

 private:
  Mutex mutex_;
  std::vector<std::string> texts_ VEXA_GUARDED_BY(mutex_);
  size_t numTaken_ VEXA_GUARDED_BY(mutex_) = 0;
};

class TopicWatchTest : public ConsumerTest {
 protected:
  void SetUp() override {
    ConsumerTest::SetUp();
    config_.SetMetadataMaxAgeMillis(100);
    CreateTopic("apple");
    Open();
  }
  void AwaitLooks(int count) {
    // Each look reads the descriptions of the topics.
    const size_t before = Requests(GetProc) + Requests(MultiTabletGetProc);
    EXPECT_TRUE(Eventually([&] {
      return Requests(GetProc) + Requests(MultiTabletGetProc) >=
             before + static_cast<size_t>(count);
    }));
  }
};

TEST_F(TopicWatchTest, ByName) {
  const auto reports = std::make_shared<Reports>();
  ASSERT_EQ(consumer_->TopicRefresherList({Topic("apple"), "no topic", Topic("pear")}, reports), 0);
  EXPECT_EQ(reports->Next(), "apple/3");
  CreateTopic("pear");
  EXPECT_EQ(reports->Next(), "apple/3 pear/3");
  ChangeTopic("apple", [](OndrelTopicMetaEntry* topic) { topic->add_feedids(3); });
  EXPECT_EQ(reports->Next(), "apple/4 pear/3");
  ChangeTopic("pear", [](OndrelTopicMetaEntry* topic) { topic->set_isdeleted(true); });
  EXPECT_EQ(reports->Next(), "apple/4");
  // Topics don't disappear when servers can't answer.
  const int fault =
      cluster_->Inject({.program = DBServerProgramId, .procedure = GetProc, .status = EIO});
  AwaitLooks(3);
  cluster_->Heal(fault);
  EXPECT_EQ(reports->Count(), 4U);
  // A new request gets a report, even if nothing has changed.
  ASSERT_EQ(consumer_->TopicRefresherList({Topic("apple")}, reports), 0);
  EXPECT_EQ(reports->Next(), "apple/4");
}

TEST_F(TopicWatchTest, ByPattern) {
  const auto reports = std::make_shared<Reports>();
  ASSERT_EQ(consumer_->TopicRefresherRegex(Topic("p.*"), Topic("pl.*"), reports), 0);
  EXPECT_EQ(reports->Next(), "");
  CreateTopic("plum");
  CreateTopic("pear");
  EXPECT_EQ(reports->Next(), "pear/0");
  // A refused pattern changes nothing.
  EXPECT_EQ(consumer_->TopicRefresherRegex("no stream", "", reports), EINVAL);
  EXPECT_EQ(consumer_->TopicRefresherRegex(Topic("a.*"), "no stream", reports), EINVAL);
  ChangeTopic("pear", [](OndrelTopicMetaEntry* topic) { topic->set_isdeleted(true); });
  EXPECT_EQ(reports->Next(), "");
  ASSERT_EQ(consumer_->TopicRefresherRegex(Topic("apple"), "", reports), 0);
  EXPECT_EQ(reports->Next(), "apple/0");
  ASSERT_EQ(consumer_->TopicRefresherRegex("", "", reports), 0);
  EXPECT_EQ(reports->Next(), "");
}

// Even if the next look is far in the future.
TEST_F(TopicWatchTest, CallbackGoesWithTheConsumer) {
  EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
  config_.SetMetadataMaxAgeMillis(3'600'000);
  Open();
  const auto reports = std::make_shared<Reports>();
  ASSERT_EQ(consumer_->TopicRefresherList({Topic("apple")}, reports), 0);
  EXPECT_EQ(reports->Next(), "apple/3");
  EXPECT_EQ(std::exchange(consumer_, nullptr)->Close(60'000), 0);
  EXPECT_TRUE(Eventually([&] { return reports.use_count() == 1; }));
}

}  // namespace
}  // namespace vexa::test
