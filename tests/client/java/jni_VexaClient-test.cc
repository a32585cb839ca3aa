// Java programs that open clients and use pages. What they do stands in
// tests/java/com/vexa/fs/jni/FileCalls.java; they load the library as others do.
#include <gtest/gtest.h>
#include <jni.h>

#include <cstdlib>
#include <filesystem>

#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/java/fidtext.h"
#include "fs/client/fileclient/cc/java/jni_initparams.h"
#include "tests/support/cluster.h"
#include "tests/support/jvm.h"

namespace vexa::fs {
namespace {

class JniVexaClientTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    setenv("VEXA_CLIENT_RASHARE", "10", 1);
    JNIEnv* const env = test::TestJvm();
    calls_ = static_cast<jclass>(env->NewGlobalRef(env->FindClass("com/vexa/fs/jni/FileCalls")));
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    env->CallStaticVoidMethod(
        calls_, env->GetStaticMethodID(calls_, "load", "(Ljava/lang/String;I)V"),
        env->NewStringUTF((folder.parent_path() / "fs/libVexaClient.so").c_str()),
        jint{cluster_->Port("zuve0")});
    ASSERT_FALSE(env->ExceptionCheck());
    // The library has to start before there are pages.
    ASSERT_EQ(Run("shared"), "");
  }
  static void TearDownTestSuite() { delete cluster_; }

  // What went wrong in a method of the Java class.
  static std::string Run(const char* method) {
    JNIEnv* const env = test::TestJvm();
    const auto text = static_cast<jstring>(env->CallStaticObjectMethod(
        calls_, env->GetStaticMethodID(calls_, method, "()Ljava/lang/String;")));
    if (env->ExceptionCheck()) {
      env->ExceptionDescribe();
      env->ExceptionClear();
      return "an exception";
    }
    const char* const chars = env->GetStringUTFChars(text, nullptr);
    const std::string result = chars;
    env->ReleaseStringUTFChars(text, chars);
    return result;
  }

  static inline test::LocalCluster* cluster_ = nullptr;
  static inline jclass calls_ = nullptr;
};

TEST_F(JniVexaClientTest, Refused) { EXPECT_EQ(Run("refused"), ""); }
TEST_F(JniVexaClientTest, UnlistedCluster) { EXPECT_EQ(Run("unlisted"), ""); }
TEST_F(JniVexaClientTest, Paths) { EXPECT_EQ(Run("paths"), ""); }
TEST_F(JniVexaClientTest, Pages) { EXPECT_EQ(Run("pages"), ""); }

TEST(InitParamsTest, Read) {
  JNIEnv* const env = test::TestJvm();
  const auto make = [&](const char* name) {
    const jclass type = env->FindClass(name);
    return env->NewObject(type, env->GetMethodID(type, "<init>", "()V"));
  };
  const jobject object = make("com/vexa/fs/jni/ClientInitParams");
  const auto set = [&](const char* name, jint value) {
    env->SetIntField(object, env->GetFieldID(env->GetObjectClass(object), name, "I"), value);
  };
  set("blFlags", -7);
  set("scanPrefetchBytes", 1 << 30);
  set("uidCacheTimeoutSeconds", -1);  // no such time
  const jclass type = env->GetObjectClass(object);
  env->SetObjectField(object, env->GetFieldID(type, "spoofedUser", "Ljava/lang/String;"), nullptr);
  env->SetObjectField(object, env->GetFieldID(type, "ssoTokenPath", "Ljava/lang/String;"),
                      env->NewStringUTF("/token"));
  env->SetBooleanField(object, env->GetFieldID(type, "hardMount", "Z"), JNI_FALSE);
  VexClientInitParams params;
  ReadInitParams(env, object, &params);
  EXPECT_EQ(params.blFlags, -7);
  EXPECT_EQ(params.scanPrefetchBytes, size_t{1} << 30);
  EXPECT_EQ(params.uidCacheTimeoutSeconds, 1800u);
  EXPECT_EQ(params.spoofedUser, "");
  EXPECT_EQ(params.ssoTokenPath, "/token");
  EXPECT_FALSE(params.hardMount);

  VexClientInitParams defaults;
  ReadInitParams(env, make("com/vexa/fs/jni/OldClientInitParams"), &defaults);
  ReadInitParams(env, nullptr, &defaults);
  EXPECT_EQ(defaults.allTrace, "");
}

TEST(FidTextTest, Parsed) {
  for (const char* text : {"2049.16.2", " 2049. 16. 2", "2049.16.2.7"}) {
    Fid fid;
    EXPECT_EQ(createFidFromStr(text, &fid), 0) << text;
    EXPECT_EQ(fid, (Fid{2049, 16, 2})) << text;
  }
  Fid fid{1, 2, 3};
  for (const char* text : {"2049.16", "2049 .16.2", "", static_cast<const char*>(nullptr)}) {
    EXPECT_EQ(createFidFromStr(text, &fid), EINVAL);
  }
  EXPECT_EQ(fid, (Fid{1, 2, 3}));
  EXPECT_EQ(createFidFromStr("-1.2.3", &fid), 0);
  EXPECT_EQ(fid.cid, ~0u);
}

}  // namespace
}  // namespace vexa::fs
