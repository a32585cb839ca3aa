// For tests of natives as Java programs use them: in the library that Java loads. The test program
// contains another copy of the library, with a client for the same cluster.
#pragma once

#include <jni.h>

#include <filesystem>
#include <string>

#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/proto/fileserver.pb.h"
#include "tests/support/clienttest.h"
#include "tests/support/jvm.h"

namespace vexa::test {

// Also tells Java where the cluster is.
inline void LoadClientLibrary(LocalCluster* cluster) {
  JNIEnv* const env = TestJvm();
  const jclass calls = env->FindClass("com/vexa/fs/jni/FileCalls");
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  env->CallStaticVoidMethod(
      calls, env->GetStaticMethodID(calls, "load", "(Ljava/lang/String;I)V"),
      env->NewStringUTF((folder.parent_path() / "fs/libVexaClient.so").c_str()),
      jint{cluster->Port("zuve0")});
  ASSERT_FALSE(env->ExceptionCheck());
}

class JavaTest : public ClientTest {
 protected:
  static void SetUpTestSuite() {
    ClientTest::SetUpTestSuite();
    LoadClientLibrary(cluster_);
  }
  void SetUp() override {
    name_ = testing::UnitTest::GetInstance()->current_test_info()->name();
    path_ = "/" + name_;
    env_->PushLocalFrame(200);
    cluster_->Log();
  }
  void TearDown() override {
    EXPECT_FALSE(env_->ExceptionCheck());
    env_->PopLocalFrame(nullptr);
    ClientTest::TearDown();
  }

  jstring Text(const char* text) { return text ? env_->NewStringUTF(text) : nullptr; }
  jstring Text(const std::string& text) { return Text(text.c_str()); }
  jbyteArray Bytes(const google::protobuf::MessageLite& message) {
    return fs::ToJavaBytes(env_, message.SerializeAsString());
  }

  // The result of a Java method.
  template <typename T>
  T Checked(T result) {
    EXPECT_FALSE(env_->ExceptionCheck());
    return result;
  }

  // ---- Natives of VexaClient

  jlong OpenClient() {
    const jclass calls = env_->FindClass("com/vexa/fs/jni/FileCalls");
    const jclass params = env_->FindClass("com/vexa/fs/jni/ClientInitParams");
    return Checked(env_->CallStaticLongMethod(
        calls,
        env_->GetStaticMethodID(
            calls, "open", "(Ljava/lang/String;Ljava/lang/Object;Lcom/vexa/fs/jni/ErrorValue;)J"),
        Text("local"), env_->NewObject(params, env_->GetMethodID(params, "<init>", "()V")),
        NewError()));
  }
  jobject NewError() {
    const jclass type = env_->FindClass("com/vexa/fs/jni/ErrorValue");
    return env_->NewObject(type, env_->GetMethodID(type, "<init>", "()V"));
  }
  // A field of the object for errors; -1 when the native didn't write it.
  int ErrorIn(jobject value, const char* field = "error") {
    return env_->GetIntField(value, env_->GetFieldID(env_->GetObjectClass(value), field, "I"));
  }
  jobject VexaClientObject() {
    return env_->AllocObject(env_->FindClass("com/vexa/fs/jni/VexaClient"));
  }
  jmethodID VexaClientMethod(const char* name, const std::string& signature) {
    return env_->GetMethodID(env_->FindClass("com/vexa/fs/jni/VexaClient"), name,
                             signature.c_str());
  }
  // Calls a native whose last argument is an object for errors. Returns the answer, or the error.
  template <typename Message, typename... Args>
  int Call(const char* native, const char* signature, Message* answer, Args... args) {
    const jobject error = NewError();
    const auto bytes = static_cast<jbyteArray>(Checked(env_->CallObjectMethod(
        VexaClientObject(), VexaClientMethod(native, signature), args..., error)));
    if (!bytes) return ErrorIn(error);
    EXPECT_TRUE(fs::FromJava(env_, bytes, answer));
    return 0;
  }

  std::string name_, path_;
  JNIEnv* const env_ = TestJvm();
};

}  // namespace vexa::test
