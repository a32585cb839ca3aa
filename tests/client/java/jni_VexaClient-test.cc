// Java programs that use files. What they do is in tests/java/com/vexa/fs/jni/*Calls.java; they
// load the library as others do.
#include <gtest/gtest.h>
#include <jni.h>

#include <cstdlib>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/java/fidtext.h"
#include "fs/client/fileclient/cc/java/jni_initparams.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"
#include "tests/support/cluster.h"
#include "tests/support/javatest.h"

namespace vexa::fs {
namespace {

// Runs Java methods in a JVM inside this process and compares the text they return with what is
// expected; an empty text means that nothing went wrong. The tests of the fixture share one local
// cluster, started once with the client library loaded after it, and some make it fail on purpose
// before they call Java. TearDown() lifts those faults again. SharedFiles also works through the
// C++ client, and the tests outside the fixture need no cluster: they check how a Java object of
// options and the text of an id are read.
class JniVexaClientTest : public testing::Test {
 protected:
  // The environment is set before the library is loaded, so that the values are there from its
  // start.
  static void SetUpTestSuite() {
    cluster_ = new test::LocalCluster;
    cluster_->LetActForOthers();
    setenv("VEXA_HOME", cluster_->home().c_str(), 1);
    setenv("VEXA_CLIENT_RASHARE", "10", 1);
    test::LoadClientLibrary(cluster_);
    // The library has to start before there are pages.
    ASSERT_EQ(Run("FileCalls", "shared"), "");
  }
  static void TearDownTestSuite() { delete cluster_; }

  // A fault with times = -1 would outlast its test. This also runs when an assertion has ended the
  // test early.
  void TearDown() override { cluster_->Heal(); }

  // What went wrong in a method of a Java class.
  template <typename... Texts>
  static std::string Run(const char* className, const char* method, const Texts&... args) {
    JNIEnv* const env = test::TestJvm();
    const jclass calls = env->FindClass((std::string("com/vexa/fs/jni/") + className).c_str());
    std::string signature = "(";
    // JNI finds a method by its full signature, so each argument adds one String: two give
    // "(Ljava/lang/String;Ljava/lang/String;)Ljava/lang/String;".
    for (size_t i = 0; i < sizeof...(args); ++i) signature += "Ljava/lang/String;";
    signature += ")Ljava/lang/String;";
    const auto text = static_cast<jstring>(
        env->CallStaticObjectMethod(calls, env->GetStaticMethodID(calls, method, signature.c_str()),
                                    env->NewStringUTF(std::string(args).c_str())...));
    // Has to come before text is used, as most JNI calls aren't allowed while an exception is
    // pending. Clearing it lets later tests go on, and the text returned here equals none that a
    // test expects.
    if (env->ExceptionCheck()) {
      env->ExceptionDescribe();
      env->ExceptionClear();
      return "an exception";
    }
    const char* const chars = env->GetStringUTFChars(text, nullptr);
    // Copied, because the characters are the JVM's and can't be used once they are released.
    const std::string result = chars;
    env->ReleaseStringUTFChars(text, chars);
    return result;
  }

  static inline test::LocalCluster* cluster_ = nullptr;
};

TEST_F(JniVexaClientTest, Refused) { EXPECT_EQ(Run("FileCalls", "refused"), ""); }
TEST_F(JniVexaClientTest, UnlistedCluster) { EXPECT_EQ(Run("FileCalls", "unlisted"), ""); }
TEST_F(JniVexaClientTest, Paths) { EXPECT_EQ(Run("FileCalls", "paths"), ""); }
TEST_F(JniVexaClientTest, Pages) { EXPECT_EQ(Run("FileCalls", "pages"), ""); }

TEST_F(JniVexaClientTest, PagesOfFiles) { EXPECT_EQ(Run("DataCalls", "runs"), ""); }
TEST_F(JniVexaClientTest, FilesByName) {
  EXPECT_EQ(Run("DataCalls", "byName"), "");
  cluster_->Order("offload /named300000 0");
  EXPECT_EQ(Run("DataCalls", "byNameFromTier"), "");
}
TEST_F(JniVexaClientTest, OpenFiles) { EXPECT_EQ(Run("DataCalls", "openFilesStayWhole"), ""); }
TEST_F(JniVexaClientTest, Attributes) { EXPECT_EQ(Run("DataCalls", "attributes"), ""); }

TEST_F(JniVexaClientTest, NamesById) { EXPECT_EQ(Run("NameCalls", "byId"), ""); }
TEST_F(JniVexaClientTest, Root) { EXPECT_EQ(Run("NameCalls", "root"), ""); }
TEST_F(JniVexaClientTest, BadArguments) { EXPECT_EQ(Run("NameCalls", "refused"), ""); }
TEST_F(JniVexaClientTest, ReplacedFiles) { EXPECT_EQ(Run("NameCalls", "replaced"), ""); }
TEST_F(JniVexaClientTest, OtherCluster) { EXPECT_EQ(Run("NameCalls", "otherCluster"), ""); }

TEST_F(JniVexaClientTest, WriteErrors) {
  // Both write procedures fail, whichever one the client picks, and they go on failing until
  // Heal(); roomAgain can only succeed after that.
  for (const int procedure : {FileWriteProc, FileWriteMCProc}) {
    cluster_->Inject(
        {.program = FileServerProgramId, .procedure = procedure, .times = -1, .status = ENOSPC});
  }
  EXPECT_EQ(Run("DataCalls", "noRoom"), "");
  cluster_->Heal();
  EXPECT_EQ(Run("DataCalls", "roomAgain"), "");

  // The first write request passes and the second is refused, so the error arrives when part of
  // the data has already been accepted.
  const test::Fault second = {
      .program = FileServerProgramId, .procedure = FileWriteMCProc, .skip = 1, .status = EACCES};
  cluster_->Inject(second);
  // 13 is EACCES. With "false" both flushes and the close report it, with "true" only the first of
  // the two flushes does. The program's own write and close give 0 either way.
  EXPECT_EQ(Run("DataCalls", "refused", "false"), "flush 13 13, close 13, own write 0, close 0");
  cluster_->Inject(second);
  EXPECT_EQ(Run("DataCalls", "refused", "true"), "flush 13 0, own write 0, close 0");
}

// This program and Java read each other's files.
TEST_F(JniVexaClientTest, SharedFiles) {
  std::string data(1'000'001, 0);
  // i * 31 alone repeats every 256 bytes, so all blocks of 8192 bytes would be alike and a swapped
  // one would go unnoticed. The second term shifts each block by one: byte 0 is 0, byte 8192 is 1.
  // There are 123 blocks, too few for the shift to wrap at 256.
  for (size_t i = 0; i < data.size(); ++i) data[i] = static_cast<char>(i * 31 + i / 8192);
  VexClient* const client = connectCluster("local", {}, nullptr);
  ASSERT_TRUE(client);
  CreateArgs args;
  args.attr.mode = 0644;
  const auto made = create(client, "/byC", args, nullptr);
  ASSERT_TRUE(made);
  EXPECT_EQ(made->write(data.data(), static_cast<uint32_t>(data.size())),
            static_cast<int64_t>(data.size()));
  EXPECT_EQ(made->closeFile(true), 0);
  EXPECT_EQ(Run("DataCalls", "exchange"), "");

  const auto file = open(client, INPUT_STREAM, "/byJava", nullptr);
  ASSERT_TRUE(file);
  // One byte more than the file should have, so that a file that is too long shows in the count.
  // The spare byte is dropped before the comparison.
  std::string read(data.size() + 1, 0);
  EXPECT_EQ(file->read(read.data(), static_cast<uint32_t>(read.size())),
            static_cast<int64_t>(data.size()));
  read.pop_back();
  // Not EXPECT_EQ, which would print a million bytes on failure.
  EXPECT_TRUE(read == data);
  file->closeFile(false);
  ReleaseClient(client, WhenUnused::kPurge);
}

// Old ids, and requests that were carried out although their answer was lost.
TEST_F(JniVexaClientTest, WhatServersAnswerOnce) {
  constexpr struct {
    const char* call;
    int procedure;
  } kCalls[] = {
      {"create", CreateProc},     {"mkdirs", MkdirSUProc},     {"remove", UnlinkProc},
      {"rename", RenameProc},     {"link", HardLinkProc},      {"symlink", SymlinkProc},
      {"readlink", ReadlinkProc}, {"truncate", SetattrSUProc}, {"setattr", SetattrSUProc}};
  int number = 0;
  // Each run gets its own directory, so nothing left by one case changes the next. Seven calls run
  // four times and two run three times, which gives /call1 to /call34.
  const auto run = [&](const std::string& call, const test::Fault& fault) {
    const std::string dir = "/call" + std::to_string(++number);
    ASSERT_EQ(Run("NameCalls", "prepare", call, dir), "") << call;
    // Injected only after "prepare", whose own requests could otherwise use up the fault.
    cluster_->Inject(fault);
    EXPECT_EQ(Run("NameCalls", "call", call, dir), "")
        << call << ", status " << fault.status.value_or(0);
    // Drops a fault that the call never met; it would hit the "prepare" of the next case.
    cluster_->Heal();
  };
  for (const auto& [call, procedure] : kCalls) {
    const int program = FileServerProgramId;
    run(call, {.program = program, .procedure = procedure, .status = ESTALE});
    if (procedure != UnlinkProc && procedure != HardLinkProc) {
      run(call, {.program = program, .procedure = procedure, .status = ENOENT});
    }
    run(call, {.program = program, .procedure = PathWalkPlusProc, .status = ESTALE});
    // The request is carried out, but the connection closes without an answer. A second try then
    // meets the work of the first, such as a name that already exists, and must still count as a
    // success.
    run(call, {.program = program, .procedure = procedure, .reply = false, .close = true});
  }
}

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
  // A negative time gives the default of 1800; taken over as it is, -1 would become 4294967295 in
  // this unsigned field. blFlags above keeps its negative value.
  EXPECT_EQ(params.uidCacheTimeoutSeconds, 1800u);
  EXPECT_EQ(params.spoofedUser, "");
  EXPECT_EQ(params.ssoTokenPath, "/token");
  EXPECT_FALSE(params.hardMount);

  VexClientInitParams defaults;
  // An object of another class and then none at all: both calls have to return, and allTrace stays
  // empty.
  ReadInitParams(env, make("com/vexa/fs/jni/OldClientInitParams"), &defaults);
  ReadInitParams(env, nullptr, &defaults);
  EXPECT_EQ(defaults.allTrace, "");
}

TEST(FidTextTest, Parsed) {
  // Spaces before a number are skipped, and what follows the third number is ignored.
  for (const char* text : {"2049.16.2", " 2049. 16. 2", "2049.16.2.7"}) {
    Fid fid;
    EXPECT_EQ(createFidFromStr(text, &fid), 0) << text;
    EXPECT_EQ(fid, (Fid{2049, 16, 2})) << text;
  }
  Fid fid{1, 2, 3};
  // A space after a number is refused, unlike one before it.
  for (const char* text : {"2049.16", "2049 .16.2", "", static_cast<const char*>(nullptr)}) {
    EXPECT_EQ(createFidFromStr(text, &fid), EINVAL);
  }
  // Four failed calls have left the id as it was.
  EXPECT_EQ(fid, (Fid{1, 2, 3}));
  EXPECT_EQ(createFidFromStr("-1.2.3", &fid), 0);
  // A minus sign is accepted and the number wraps: -1 becomes 4294967295.
  EXPECT_EQ(fid.cid, ~0u);
}

}  // namespace
}  // namespace vexa::fs
