// Streams and topics, administered by Java tools.
#include <gtest/gtest.h>
#include <jni.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/proto/dbserver.pb.h"
#include "fs/proto/ondrel.pb.h"
#include "tests/support/javatest.h"

namespace vexa::test {
namespace {

using namespace fs;

class JniAdminTest : public JavaTest {
 protected:
  static void SetUpTestSuite() {
    SetUpWithUsers();
    LoadClientLibrary(cluster_);
  }
  void SetUp() override {
    JavaTest::SetUp();
    class_ = env_->FindClass("com/vexa/fs/jni/OndrelJniAdmin");
    self_ = env_->AllocObject(class_);
  }

  jmethodID Method(const char* name, const char* signature) {
    return env_->GetMethodID(class_, name, signature);
  }
  jobject User(const char* name) {
    const jclass type = env_->FindClass("com/vexa/fs/jni/VexaUserInfo");
    const jobject user = env_->NewObject(type, env_->GetMethodID(type, "<init>", "()V"));
    env_->SetObjectField(user, env_->GetFieldID(type, "userName", "Ljava/lang/String;"),
                         Text(name));
    return user;
  }
  jobject New(const char* type) {
    const jclass found = env_->FindClass((std::string("com/vexa/fs/jni/") + type).c_str());
    return env_->NewObject(found, env_->GetMethodID(found, "<init>", "()V"));
  }

  // ---- The natives

  jlong Open(jobject user) {
    return Checked(env_->CallLongMethod(self_, Method("OpenAdmin", "(Ljava/lang/Object;)J"), user));
  }
  void Close(jlong admin) {
    env_->CallVoidMethod(self_, Method("CloseAdmin", "(J)V"), admin);
    EXPECT_FALSE(env_->ExceptionCheck());
  }
  jint CreateStream(jlong admin, const char* path, jbyteArray descriptor, jobject user) {
    return Checked(env_->CallIntMethod(
        self_, Method("CreateStream", "(JLjava/lang/String;[BLjava/lang/Object;)I"), admin,
        Text(path), descriptor, user));
  }
  // An operation on a topic, with its numbers.
  template <typename... Numbers>
  jint On(const char* native, jlong admin, const char* topic, Numbers... numbers) {
    std::string signature = "(JLjava/lang/String;";
    for (size_t i = 0; i < sizeof...(numbers); ++i) signature += "I";
    return Checked(env_->CallIntMethod(self_, Method(native, (signature + ")I").c_str()), admin,
                                       Text(topic), jint{numbers}...));
  }
  // Returns 0 with the answer, or the error that the native wrote into the object.
  int Read(jbyteArray bytes, MessageLite* answer, jobject error) {
    EXPECT_FALSE(env_->ExceptionCheck());
    if (!bytes) return ErrorIn(error);
    EXPECT_EQ(ErrorIn(error), -1);
    EXPECT_TRUE(FromJava(env_, bytes, answer));
    return 0;
  }
  int Get(jlong admin, const char* topic, OndrelTopicMetaEntry* entry,
          const char* errorType = "ErrorValue") {
    const jobject error = New(errorType);
    return Read(static_cast<jbyteArray>(env_->CallObjectMethod(
                    self_, Method("GetTopicMetaEntry", "(JLjava/lang/String;Ljava/lang/Object;)[B"),
                    admin, Text(topic), error)),
                entry, error);
  }
  int StatFeed(jlong admin, const char* topic, int feedId, TopicFeedStatInfo* info) {
    const jobject error = NewError();
    return Read(static_cast<jbyteArray>(env_->CallObjectMethod(
                    self_, Method("StatTopicFeed", "(JLjava/lang/String;IZLjava/lang/Object;)[B"),
                    admin, Text(topic), jint{feedId}, jboolean{true}, error)),
                info, error);
  }
  int StatTablet(jlong admin, const char* stream, const FidMsg& fid, jobject user,
                 TopicFeedStatResponse* answer) {
    const jobject error = NewError();
    return Read(static_cast<jbyteArray>(env_->CallObjectMethod(
                    self_,
                    Method("StatFeedsOnTablet",
                           "(JLjava/lang/String;IIILjava/lang/Object;Ljava/lang/Object;)[B"),
                    admin, Text(stream), static_cast<jint>(fid.cid()),
                    static_cast<jint>(fid.cinum()), static_cast<jint>(fid.uniq()), error, user)),
                answer, error);
  }

  jclass class_ = nullptr;
  jobject self_ = nullptr;
};

TEST_F(JniAdminTest, AToolAdministersAStream) {
  if (getuid() != 0) GTEST_SKIP() << "only root can allow a process to act for others";
  MkdirOp directory(client_->GetRootFid(), name_);
  directory.attr.mode = 0777;
  ASSERT_EQ(directory.Wait(*client_), 0);
  const std::string stream = path_ + "/s", t = stream + ":t";
  const jobject alice = User("alice");
  const jlong admin = Open(alice);
  ASSERT_NE(admin, 0);
  OndrelStreamDescriptor descriptor;
  descriptor.mutable_ondrelattr()->set_defaultnumfeedspertopic(2);
  ASSERT_EQ(CreateStream(admin, stream.c_str(), Bytes(descriptor), alice), 0);
  EXPECT_EQ(CreateStream(admin, stream.c_str(), Bytes(descriptor), alice), EEXIST);
  WalkResult found;
  ASSERT_EQ(LookupFid(*client_, stream, {}, &found), 0);
  EXPECT_EQ(found.attr.uid, 2001u);

  ASSERT_EQ(On("CreateTopic", admin, t.c_str(), 1, CreateTime), 0);
  ASSERT_EQ(On("CreateTopicWithDefaultFeeds", admin, (stream + ":u").c_str(), CreateTime), 0);
  ASSERT_EQ(On("EditTopic", admin, t.c_str(), 3, LogAppendTime), 0);
  OndrelTopicMetaEntry entry;
  ASSERT_EQ(Get(admin, t.c_str(), &entry), 0);
  EXPECT_EQ(entry.feedids_size(), 3);
  EXPECT_EQ(entry.timestamptype(), LogAppendTime);
  TopicFeedStatInfo info;
  ASSERT_EQ(StatFeed(admin, t.c_str(), 2, &info), 0);
  EXPECT_EQ(info.feedid(), 2u);
  TopicFeedStatResponse feeds;
  EXPECT_EQ(StatTablet(admin, stream.c_str(), info.fid(), alice, &feeds), 0);

  EXPECT_EQ(On("CompactTopic", admin, t.c_str()), EINVAL);
  TableAttr attr;
  attr.mutable_ondrelattr()->set_compactionconfig(CompactionEnable);
  const jlong client = OpenClient();
  const jobject error = NewError();
  env_->CallVoidMethod(
      VexaClientObject(),
      VexaClientMethod("modifytableattr",
                       "(JLjava/lang/String;[B[BZILjava/lang/Object;Ljava/lang/Object;)V"),
      client, Text(stream), Bytes(attr), Bytes(TableAces()), jboolean{false}, jint{0}, error,
      alice);
  EXPECT_FALSE(env_->ExceptionCheck());
  EXPECT_EQ(ErrorIn(error), -1);
  EXPECT_EQ(On("CompactTopic", admin, t.c_str()), 0);

  const jlong other = Open(User("bob"));
  ASSERT_NE(other, 0);
  EXPECT_EQ(On("CreateTopic", other, (stream + ":v").c_str(), 1, CreateTime), EACCES);
  EXPECT_EQ(Get(other, t.c_str(), &entry), EACCES);
  EXPECT_EQ(On("DeleteTopic", other, t.c_str()), EACCES);
  Close(other);

  EXPECT_EQ(On("DeleteTopic", admin, t.c_str()), 0);
  EXPECT_EQ(StatFeed(admin, t.c_str(), 0, &info), ENOENT);
  Close(admin);
}

TEST_F(JniAdminTest, ErrorsAreNumbers) {
  const jlong admin = Open(nullptr);
  ASSERT_NE(admin, 0);
  const jbyteArray empty = ToJavaBytes(env_, ""), garbage = ToJavaBytes(env_, "\xff\xff\xff");
  const jobject alice = User("alice");
  EXPECT_EQ(CreateStream(0, path_.c_str(), empty, alice), EINVAL);
  EXPECT_EQ(CreateStream(admin, nullptr, empty, alice), EINVAL);
  EXPECT_EQ(CreateStream(admin, path_.c_str(), nullptr, alice), EINVAL);
  EXPECT_EQ(CreateStream(admin, path_.c_str(), garbage, alice), EINVAL);
  EXPECT_EQ(CreateStream(admin, path_.c_str(), empty, nullptr), EINVAL);

  OndrelTopicMetaEntry entry;
  TopicFeedStatInfo info;
  TopicFeedStatResponse feeds;
  for (const jlong handle : {jlong{0}, admin}) {
    SCOPED_TRACE(handle ? "no name" : "no administration object");
    const char* const topic = handle ? nullptr : "/s:t";
    EXPECT_EQ(On("CreateTopic", handle, topic, 1, CreateTime), EINVAL);
    EXPECT_EQ(On("CreateTopicWithDefaultFeeds", handle, topic, CreateTime), EINVAL);
    EXPECT_EQ(On("EditTopic", handle, topic, 1, CreateTime), EINVAL);
    EXPECT_EQ(On("DeleteTopic", handle, topic), EINVAL);
    EXPECT_EQ(On("CompactTopic", handle, topic), EINVAL);
    EXPECT_EQ(Get(handle, topic, &entry), EINVAL);
    EXPECT_EQ(Get(handle, topic, &entry, "OtherErrorValue"), EINVAL);
    EXPECT_EQ(StatFeed(handle, topic, 0, &info), EINVAL);
    EXPECT_EQ(StatTablet(handle, topic, {}, nullptr, &feeds), EINVAL);
  }
  Close(0);
  Close(admin);
}

}  // namespace
}  // namespace vexa::test
