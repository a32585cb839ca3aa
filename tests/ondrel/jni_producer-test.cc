// Messages that Java programs produce.
#include <gtest/gtest.h>
#include <jni.h>

#include <cerrno>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/tables/dbclient/open.h"
#include "fs/client/ondrel/cc/admin/ondreladmin.h"
#include "fs/proto/ondrel.pb.h"
#include "tests/support/javatest.h"
#include "tests/support/storedmessages.h"

namespace vexa::test {
namespace {

using namespace fs;

// Runs producers inside the Java machine and checks from C++ what they report and what the stream
// then holds. Call reaches static methods of one Java class by name and signature, and TextOf
// turns their strings into C++ ones. The longest test works in two steps, sendMixed and then
// finishMixed: the second takes no arguments, so the Java side keeps the records in between. Its
// lines are sorted into failures and successes, and the successes must equal the rows read back
// from the table.
class JniProducerTest : public JavaTest {
 protected:
  // Creates a stream at path_ that doesn't create topics by itself, and the topic "t".
  void SetUp() override {
    JavaTest::SetUp();
    calls_ = env_->FindClass("com/vexa/fs/jni/ProducerCalls");
    const auto admin = OndrelAdmin::GetAdmin(nullptr, nullptr);
    ASSERT_NE(admin, nullptr);
    OndrelStreamDescriptor descriptor;
    descriptor.mutable_ondrelattr()->set_defaultnumfeedspertopic(kFeeds);
    ASSERT_EQ(admin->CreateStream(path_, descriptor, nullptr), 0);
    ASSERT_EQ(admin->CreateTopic(path_ + ":t", CreateTime), 0);
  }

  // The arguments pass through C varargs, where nothing converts them to the Java parameter types.
  // Callers therefore give exact JNI types, such as jint{1001}.
  template <typename... Args>
  jobject Call(const char* name, const char* signature, Args... args) {
    return Checked(env_->CallStaticObjectMethod(
        calls_, env_->GetStaticMethodID(calls_, name, signature), args...));
  }
  std::string TextOf(jobject text) {
    std::string result;
    EXPECT_TRUE(FromJava(env_, static_cast<jstring>(text), &result));
    return result;
  }

  static constexpr int kFeeds = 2;
  jclass calls_ = nullptr;
};

TEST_F(JniProducerTest, EachRecordHearsWhatBecameOfIt) {
  constexpr int kRecords = 1001;
  EXPECT_EQ(Checked(env_->CallStaticIntMethod(
                calls_, env_->GetStaticMethodID(calls_, "sendMixed", "(Ljava/lang/String;I)I"),
                Text(path_), jint{kRecords})),
            5);
  // Given between the two Java calls, so it is in force when finishMixed collects the results.
  // EACCES is 13 on Linux, hence "13 later" below.
  cluster_->Order("rows " + std::to_string(EACCES) + " 3 1");
  const auto told = static_cast<jobjectArray>(Call("finishMixed", "()[Ljava/lang/String;"));
  ASSERT_EQ(env_->GetArrayLength(told), kRecords);
  std::map<std::string, int> errors;
  std::vector<StoredMessages> expected(kFeeds);
  for (jsize i = 0; i < kRecords; ++i) {
    const jobject text = env_->GetObjectArrayElement(told, i);
    const std::string line = TextOf(text);
    // JNI promises room for only 16 local references, and this loop makes 1001.
    env_->DeleteLocalRef(text);
    std::istringstream words(line);
    std::string value, rest;
    int err = 0, partition = 0;
    int64_t offset = 0;
    words >> value >> err >> partition >> offset >> rest;
    EXPECT_EQ(rest, "") << line;
    if (err) {
      EXPECT_EQ(offset, -1) << line;
      // Partition -1 marks a record that failed before it got a partition; error 13 in partition 1
      // counts as "13 later".
      ++errors[std::to_string(err) + (partition == -1 ? " at once" : " later")];
    } else {
      ASSERT_LT(partition, kFeeds) << line;
      EXPECT_TRUE(expected[static_cast<size_t>(partition)].emplace(offset, value).second) << line;
    }
  }
  EXPECT_EQ(errors["22 at once"], 250);  // a wrong partition, or a header without a key
  EXPECT_EQ(errors["1 at once"], 120);   // a topic that doesn't exist
  EXPECT_GT(errors["13 later"], 0);
  // The lookups above add a key that was missing, so this proves that there was no fourth kind.
  // 250 and 120 refusals leave 631 records that got a partition.
  EXPECT_EQ(errors.size(), 3u);
  int err = 0;
  const InodeRef stream = OpenTable(*client_, path_, nullptr, &err);
  ASSERT_EQ(err, 0);
  for (int i = 0; i < kFeeds; ++i) {
    EXPECT_EQ(ReadStoredMessages(stream.get(), "t", i), expected[static_cast<size_t>(i)]);
  }
}

// 400 + 400 + 201 records make up the 1001.
TEST_F(JniProducerTest, OneCallTellsOfManyRecords) {
  EXPECT_EQ(
      TextOf(Call("chunks", "(Ljava/lang/String;I)Ljava/lang/String;", Text(path_), jint{1001})),
      "0: [400 0 0, 400 0 0, 201 0 0]");
}

TEST_F(JniProducerTest, NumbersThatDontFit) {
  EXPECT_EQ(TextOf(Call("refused", "(Ljava/lang/String;)Ljava/lang/String;", Text(path_))),
            "222222222222 2222222222 222222222222 22, heard 18, 22, 22, heard [all 0 22 22, all 0 "
            "22 22], 0 -22 -22 2 -1 null /vexa/local, closed: -22 22");
}

}  // namespace
}  // namespace vexa::test
