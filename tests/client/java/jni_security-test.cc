// Java programs that use tickets, keys, users and groups. What they do is in
// tests/java/com/vexa/security/Calls.java; they load the library as others do.
#include <gtest/gtest.h>
#include <jni.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "tests/support/cluster.h"
#include "tests/support/jvm.h"
#include "tests/support/keystore.h"

namespace vexa::fs {
namespace {

// Each test runs a static method of a Java class inside this process and expects an empty string
// back, so the checking is done in Java and a failure prints the text it returned. The suite
// prepares a cluster, environment variables, a global class reference and the native library once,
// in that order, and the tests share them. Arguments go in as JNI strings and byte arrays, and an
// exception thrown in Java is turned into text that fails the comparison.
class JniSecurityTest : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    setenv("VEXA_KEYFILE_KEY", "000102030405060708090a0b0c0d0e0f", 1);
    setenv("VEXA_TICKETFILE_LOCATION", "/nowhere/ticket", 1);
    JNIEnv* const env = test::TestJvm();
    // FindClass gives a local reference, which must not be kept in a static field; the global one
    // stays valid for the later tests.
    calls_ = static_cast<jclass>(env->NewGlobalRef(env->FindClass("com/vexa/security/Calls")));
    // The library is found relative to the running binary: for /out/java/test it is
    // /out/fs/libVexaClient.so.
    const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
    env->CallStaticVoidMethod(
        calls_, env->GetStaticMethodID(calls_, "load", "(Ljava/lang/String;)V"),
        env->NewStringUTF((folder.parent_path() / "fs/libVexaClient.so").c_str()));
    ASSERT_FALSE(env->ExceptionCheck());
  }
  static void TearDownTestSuite() { delete cluster_; }

  // What went wrong in a method of the Java class.
  template <typename... Args>
  std::string Run(const char* method, const char* signature, Args... args) {
    const auto text = static_cast<jstring>(env_->CallStaticObjectMethod(
        calls_, env_->GetStaticMethodID(calls_, method, signature), args...));
    // After an exception the result can't be used, and it must be cleared before further JNI calls
    // are made.
    if (env_->ExceptionCheck()) {
      env_->ExceptionDescribe();
      env_->ExceptionClear();
      return "an exception";
    }
    const char* const chars = env_->GetStringUTFChars(text, nullptr);
    // Copied first, because the characters are invalid once released.
    const std::string result = chars;
    env_->ReleaseStringUTFChars(text, chars);
    return result;
  }
  jbyteArray Array(const std::string& bytes) {
    const jbyteArray array = env_->NewByteArray(static_cast<jsize>(bytes.size()));
    env_->SetByteArrayRegion(array, 0, static_cast<jsize>(bytes.size()),
                             reinterpret_cast<const jbyte*>(bytes.data()));
    return array;
  }

  static test::LocalCluster* cluster_;
  static jclass calls_;
  JNIEnv* const env_ = test::TestJvm();
};
test::LocalCluster* JniSecurityTest::cluster_ = nullptr;
jclass JniSecurityTest::calls_ = nullptr;

constexpr char kNoArguments[] = "()Ljava/lang/String;";

TEST_F(JniSecurityTest, Options) { EXPECT_EQ(Run("options", kNoArguments), ""); }
TEST_F(JniSecurityTest, Sealing) { EXPECT_EQ(Run("sealing", kNoArguments), ""); }
TEST_F(JniSecurityTest, Keys) { EXPECT_EQ(Run("keys", kNoArguments), ""); }

TEST_F(JniSecurityTest, Tickets) {
  EXPECT_EQ(Run("tickets", "(Ljava/lang/String;)Ljava/lang/String;",
                env_->NewStringUTF("/nowhere/ticket")),
            "");
}

TEST_F(JniSecurityTest, KeyStore) {
  constexpr char kKeys[] = "([B[B)Ljava/lang/String;";
  test::KeyStore store;
  // This call comes before the store is set up and passes null for both keys.
  EXPECT_EQ(Run("keyStore", kKeys, nullptr, nullptr), "");
  ASSERT_EQ(store.SetUp("file"), 0);
  EXPECT_EQ(Run("keyStore", kKeys, Array(store.zuveKey), Array(store.dareKey)), "");
}

TEST_F(JniSecurityTest, UsersOfTheCluster) {
  setenv("VEXA_HOME", cluster_->home().c_str(), 1);
  EXPECT_EQ(Run("users", kNoArguments), "");
  EXPECT_EQ(Run("blacklist", kNoArguments), "");
}

}  // namespace
}  // namespace vexa::fs
