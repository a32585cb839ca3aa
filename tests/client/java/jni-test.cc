// What the Java natives share, with a real virtual machine.
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <random>
#include <thread>

#include "baseutils/src/cc/jnisecurity.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/vexa_jni_user_info.h"
#include "fs/client/fileclient/cc/tiers/tierops.h"
#include "fs/common/gtrace.h"
#include "fs/common/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/security.pb.h"
#include "tests/support/jvm.h"

namespace vexa::fs {
namespace {

// These tests call the shared native helpers directly, with objects of real Java classes, and read
// the results back through JNI. All of them use one virtual machine in this process. Each test
// runs within a frame of local references, and at its end no Java exception may be pending, so a
// helper that meets one has to clear it and report the failure in its own way.
class JniTest : public testing::Test {
 protected:
  // The test's thread never returns to Java, so local references would pile up from test to test
  // without a frame to drop them.
  void SetUp() override { env_->PushLocalFrame(200); }
  void TearDown() override {
    EXPECT_FALSE(env_->ExceptionCheck());
    env_->PopLocalFrame(nullptr);
  }

  // AllocObject runs no constructor, so all fields are zero or null. That is enough where just the
  // class matters.
  jobject New(const std::string& className) {
    const jclass javaClass = env_->FindClass(("com/vexa/fs/jni/" + className).c_str());
    return env_->AllocObject(javaClass);
  }
  // With what its constructor and initialisers set.
  jobject Construct(const std::string& className) {
    const jclass javaClass = env_->FindClass(("com/vexa/fs/jni/" + className).c_str());
    return env_->NewObject(javaClass, env_->GetMethodID(javaClass, "<init>", "()V"));
  }
  jfieldID Field(jobject object, const char* name, const char* signature) {
    return env_->GetFieldID(env_->GetObjectClass(object), name, signature);
  }
  std::string Text(jobject object, const char* name) {
    // This text stays when the Java string is null, which tells null from an empty string.
    std::string text = "(null)";
    const jfieldID field = Field(object, name, "Ljava/lang/String;");
    FromJava(env_, static_cast<jstring>(env_->GetObjectField(object, field)), &text);
    return text;
  }
  std::string Text(jstring value) {
    std::string text = "(null)";
    FromJava(env_, value, &text);
    return text;
  }
  int Int(jobject object, const char* name) {
    return env_->GetIntField(object, Field(object, name, "I"));
  }

  // A JNIEnv is valid only on its own thread, so the tests with threads call TestJvm again in each
  // of them.
  JNIEnv* const env_ = test::TestJvm();
};

TEST_F(JniTest, FindsAllMembers) {
  EXPECT_TRUE(KVFieldsInfo::GetInfo(env_, New("VexaKeyValue")));
  // The id is looked up through a CountingPut but used on a VexaPut, so it must belong to a class
  // that VexaPut shares.
  const PutFieldsInfo* const put = PutFieldsInfo::GetInfo(env_, New("CountingPut"));
  ASSERT_TRUE(put);
  env_->CallVoidMethod(Construct("VexaPut"), put->JMID_done);  // the machine checks the class
  EXPECT_TRUE(GetFieldsInfo::GetInfo(env_, New("VexaGet")));
  EXPECT_TRUE(ScanFieldsInfo::GetInfo(env_, New("VexaScan")));
  EXPECT_TRUE(RCFieldsInfo::GetInfo(env_, New("VexaRowConstraint")));
  EXPECT_TRUE(IncFieldsInfo::GetInfo(env_, New("VexaIncrement")));
  EXPECT_TRUE(IndexSyncStateTrackerFieldsInfo::GetInfo(env_, New("IndexSyncStateTracker")));
  // From here on GetInfo gets no object and has to find the class by itself.
  EXPECT_TRUE(IPPortFieldsInfo::GetInfo(env_));
  EXPECT_TRUE(GatewaySourceFieldsInfo::GetInfo(env_));
  EXPECT_TRUE(VexaSecurityPolicyFieldsInfo::GetInfo(env_));
  EXPECT_TRUE(VexaDataMask::GetInfo(env_));
}

// Names from old archives, from C programs and from Java: each is one text in Java, and leads back
// to the same bytes.
TEST_F(JniTest, TextsOfAnyBytes) {
  // Checks the way there and back, and returns the UTF-16 units for a closer look.
  const auto inJava = [&](const std::string& bytes) {
    const jstring text = ToJava(env_, bytes.c_str());
    EXPECT_EQ(Text(text), bytes);
    std::u16string chars(static_cast<size_t>(env_->GetStringLength(text)), 0);
    env_->GetStringRegion(text, 0, static_cast<jsize>(chars.size()),
                          reinterpret_cast<jchar*>(chars.data()));
    // The random part below makes 200,000 strings, far more than the frame should hold until the
    // end of the test.
    env_->DeleteLocalRef(text);
    return chars;
  };
  using namespace std::literals;
  // A byte that doesn't fit becomes 0xDC00 plus its value: E9 gives DCE9. A four-byte emoji is
  // kept as four such units, so that it differs from the form Java writes, two halves of three
  // bytes each. A lone first half stays D83D, unless an escaped byte follows, as the two would
  // then read as an emoji. A lone second half is escaped too, or ED B2 80 would look like the
  // single byte 80.
  const std::pair<std::string, std::u16string> kTexts[] = {
      {"plain", u"plain"},
      {"caf\xC3\xA9 \xEA\xB0\x80", u"caf\u00E9 \uAC00"},
      {"caf\xE9", u"caf\xDCE9"},                                  // Latin-1
      {"\xB0\xA1", u"\xDCB0\xDCA1"},                              // EUC-KR
      {"\xF0\x9F\x92\x80.txt", u"\xDCF0\xDC9F\xDC92\xDC80.txt"},  // an emoji from C
      {"\xED\xA0\xBD\xED\xB2\x80", u"\xD83D\xDC80"},              // the same from Java
      {"cut \xED\xA0\xBD.txt", u"cut \xD83D.txt"},                // and half of it
      {"\xED\xA0\xBD\x80", u"\xDCED\xDCA0\xDCBD\xDC80"},          // that isn't the emoji
      {"\xED\xB2\x80", u"\xDCED\xDCB2\xDC80"},                    // nor this a byte
      {"\xC0\x80 \xC1\x81 \xE0\x80\xAF", u"\0 \xDCC1\xDC81 \xDCE0\xDC80\xDCAF"s},
      {"cut \xEA\xB0", u"cut \xDCEA\xDCB0"},
  };
  for (const auto& [bytes, chars] : kTexts) EXPECT_EQ(inJava(bytes), chars) << bytes;

  // The fixed seed gives the same texts in each run, so a failure can be repeated.
  std::mt19937 random(1);
  // These bytes lie at the limits of the UTF-8 rules. ED, which begins half an emoji, is there
  // three times to come up more often.
  const std::string_view kBytes = "a\x80\x92\xA0\xBD\xB2\xB3\xC0\xC3\xE0\xED\xED\xED\xF0\xFF";
  for (int i = 0; i < 200'000 && !HasFailure(); ++i) {
    std::string bytes(random() % 12, 0);
    for (char& byte : bytes) {
      // Odd rounds draw from kBytes, even ones from 1 to 255. Zero is left out because ToJava
      // takes a C string, which would end there.
      byte = static_cast<char>(i % 2 ? kBytes[random() % kBytes.size()] : 1 + random() % 255);
    }
    inJava(bytes);
  }
}

// As when two Java clients open, and then a third.
TEST_F(JniTest, ClassesAreKept) {
  JavaVM* vm;
  env_->GetJavaVM(&vm);
  std::thread other([&] {
    EXPECT_EQ(CacheAndRefClass(test::TestJvm()), 0);
    // A thread has to detach before it ends, or the virtual machine goes on counting it as its
    // own.
    vm->DetachCurrentThread();
  });
  EXPECT_EQ(CacheAndRefClass(env_), 0);
  other.join();
  const JavaClasses* classes = JavaClasses::Get();
  ASSERT_TRUE(classes);
  EXPECT_TRUE(classes->JNIFileStatusClass);
  EXPECT_TRUE(classes->JNIFileStatusCtor);
  // Two calls have taken the classes and one gives them back, so they must stay. The pointer got
  // earlier is still the right one after the third.
  SecurityUnRefClasses(env_);
  EXPECT_EQ(CacheAndRefClass(env_), 0);
  EXPECT_EQ(JavaClasses::Get(), classes);
}

// Null, rather than ids that end the process when they are used. Good objects still work
// afterwards.
TEST_F(JniTest, ClassThatLacksAMember) {
  // A failed look up of a member leaves an exception pending in JNI. GetInfo must clear it, or
  // TearDown would find it.
  EXPECT_FALSE(UpdateAndGetFieldsInfo::GetInfo(env_, nullptr));
  EXPECT_FALSE(UpdateAndGetFieldsInfo::GetInfo(env_, New("IPPort")));
  EXPECT_TRUE(UpdateAndGetFieldsInfo::GetInfo(env_, New("VexaUpdateAndGet")));
}

TEST_F(JniTest, ThreadsGetTheSameRecord) {
  JavaVM* vm;
  env_->GetJavaVM(&vm);
  // Sized before the threads start, since each of them writes to its own element by reference.
  std::vector<const void*> records(8);
  std::vector<std::thread> threads;
  for (auto& record : records) {
    threads.emplace_back([&] {
      JNIEnv* env = test::TestJvm();
      const jclass javaClass = env->FindClass("com/vexa/fs/jni/VexaUserInfo");
      record = UGIFieldsInfo::GetInfo(env, env->AllocObject(javaClass));
      vm->DetachCurrentThread();
    });
  }
  for (auto& thread : threads) thread.join();
  // Eight null pointers would also be equal, so the first is checked by itself.
  EXPECT_TRUE(records[0]);
  for (const void* record : records) EXPECT_EQ(record, records[0]);
}

TEST_F(JniTest, ErrorValue) {
  // The largest 32-bit number shows whether the text is made from an unsigned value: it must not
  // come out as -1.
  const Fid fid(4294967295u, 1, 2);
  // The error loses its sign, so -2 is stored as 2. With error 0 neither error nor policy is
  // touched and both stay -1, but the file id is still filled in. The trail path goes in only with
  // 136, and only if it isn't empty.
  struct Case {
    int error;
    const char* trailPath;
    const Fid* fid;
    int policy;
    // Expected; -1 is what the object begins with.
    int javaError, javaPolicy;
    const char* javaTrailPath;
    const char* javaFid;
  } cases[] = {
      {-2, "a/b", nullptr, 0, 2, 0, "(null)", "(null)"},
      {13, "", nullptr, 77, 13, 77, "(null)", "(null)"},
      {0, "a/b", &fid, 77, -1, -1, "(null)", "4294967295.1.2"},
      {136, "a/b", &fid, 0, 136, 0, "a/b", "4294967295.1.2"},
      {136, "", nullptr, 0, 136, 0, "(null)", "(null)"},
  };
  for (const Case& c : cases) {
    const jobject value = Construct("ErrorValue");
    FillExtendedErrorAndTrailPath(env_, c.error, value, c.trailPath, c.fid, c.policy);
    EXPECT_EQ(Int(value, "error"), c.javaError);
    EXPECT_EQ(Int(value, "securityPolicyId"), c.javaPolicy);
    EXPECT_EQ(Text(value, "trailpath"), c.javaTrailPath);
    EXPECT_EQ(Text(value, "fid"), c.javaFid);
  }
  // Without an object to fill, the call must simply return.
  FillErrorAndTrailPath(env_, 2, nullptr);
}

// Each class has ids of its own, whichever came first.
TEST_F(JniTest, ClassesOfUsersAndErrors) {
  // The second class comes between two uses of the first, so ids kept from one would be used on
  // the other if they weren't kept by class.
  for (const char* const type : {"OtherErrorValue", "ErrorValue", "OtherErrorValue"}) {
    const jobject value = Construct(type);
    FillErrorAndTrailPath(env_, ErrOtherCluster, value, "a/b");
    EXPECT_EQ(Int(value, "error"), ErrOtherCluster);
    // The type is a plain pointer, so it is made a string to compare the letters and not the
    // addresses.
    if (type == std::string("ErrorValue")) {
      EXPECT_EQ(Text(value, "trailpath"), "a/b");
    }
  }
  EXPECT_TRUE(VexaJniUserInfo(env_, Construct("VexaUserInfo")).ok());
  EXPECT_FALSE(VexaJniUserInfo(env_, Construct("ErrorValue")).ok());
}

// A path is traced whole, however long: in several entries with the same number.
TEST_F(JniTest, FrameOfACall) {
  ASSERT_EQ(InitGT(nullptr, nullptr, 64), 0);
  GTraceSingleThread& trace = GT.load()->GetMyGT();
  FILE* const log = tmpfile();
  trace.SetFile(log, false);
  // Entering a call is traced only at a raised level.
  GTrace::SetModuleLevel(static_cast<int>(TraceModule::JniCommon), 4);
  const jobject value = Construct("ErrorValue");
  std::string path;
  // The path grows to 702 characters, too long for one entry.
  for (int i = 0; path.size() < 700; ++i) path += '/' + std::to_string(i);
  {
    NativeCall call(env_, "test", path.c_str(), value);
    EXPECT_FALSE(call.ActFor(0, nullptr));
    EXPECT_EQ(call.err(), EINVAL);
    // The failure is so far known only to the call. The object is filled when the call goes out of
    // scope, and by then Fail has put EIO in place of EINVAL.
    EXPECT_EQ(Int(value, "error"), -1);
    call.Fail(-EIO);
  }
  EXPECT_EQ(Int(value, "error"), EIO);
  {
    // A call without a failure must leave alone what the object already holds.
    const NativeCall call(env_, "test", nullptr, value);
  }
  EXPECT_EQ(Int(value, "error"), EIO);
  GTrace::SetModuleLevel(static_cast<int>(TraceModule::JniCommon), kTraceLevelDefault);
  // At the default level an error is written and plain information is not, which the last two
  // checks look for.
  TraceLongLine(TraceLevel::ERROR, "for operators: %s", path.c_str());
  TraceLongLine(TraceLevel::INFO, "for nobody: %s", path.c_str());

  // Entries are held in memory until Dump writes them to the file.
  trace.Dump();
  // The trace must let go of the file before it is closed below.
  trace.SetFile(stderr, false);
  std::string text(1 << 16, 0);
  rewind(log);
  text.resize(fread(text.data(), 1, text.size(), log));
  fclose(log);
  const std::string line = " -- Enter JNI test -- " + path;
  // The line has 22 characters before the path, 724 in all, so it takes three entries of 189 and
  // one of 157. Each must begin with the same call number, 1, and end its line.
  for (size_t at = 0; at < line.size(); at += 189) {
    EXPECT_NE(text.find(" 1:" + line.substr(at, 189) + '\n'), text.npos) << at << '\n' << text;
  }
  EXPECT_NE(text.find("for operators: /0"), text.npos) << text;
  EXPECT_EQ(text.find("for nobody: "), text.npos) << text;
}

TEST_F(JniTest, UserInfo) {
  const jobject object = Construct("VexaUserInfo");
  VexaJniUserInfo user(env_, object);
  ASSERT_TRUE(user.ok());
  // The values checked here are those that the Java class gives a new object.
  EXPECT_TRUE(user.isImpersonatedUser());
  EXPECT_EQ(user.getUserID(), 7u);
  ASSERT_EQ(user.getNumGroupIDs(), 2u);
  EXPECT_EQ(user.getGroupIDList()[1], 71u);
  EXPECT_STREQ(user.getUserName(), "ann");
  EXPECT_EQ(user.getFullUserName(), nullptr);
  EXPECT_EQ(user.getEncryptedImpMsg(), nullptr);

  // What is set is in the Java object: another one over it reads the same.
  gid_t gids[] = {4'000'000'000, 1, 2};
  // The zero in front shows that the message goes by its length and isn't cut like a C string.
  const uint8_t message[] = {0, 0xff, 7};
  user.setUserID(4'000'000'001);
  EXPECT_EQ(user.setGroupIDList(gids, 3), 0);
  EXPECT_EQ(user.setEncryptedImpersonationMsg(message, 3), 0);
  VexaJniUserInfo again(env_, object);
  EXPECT_EQ(again.getUserID(), 4'000'000'001);
  ASSERT_EQ(again.getNumGroupIDs(), 3u);
  EXPECT_EQ(again.getGroupIDList()[0], 4'000'000'000);
  ASSERT_EQ(again.getEncryptedLen(), 3);
  EXPECT_EQ(again.getEncryptedImpMsg()[1], 0xff);
  // No groups is a valid list: the null pointer is accepted with a count of 0 and empties what was
  // set.
  EXPECT_EQ(user.setGroupIDList(nullptr, 0), 0);
  EXPECT_EQ(VexaJniUserInfo(env_, object).getNumGroupIDs(), 0u);

  // Makes the methods of the Java object throw. The wrapper must turn that into ok() being false
  // and clear the exception.
  env_->SetBooleanField(object, Field(object, "throwing", "Z"), JNI_TRUE);
  EXPECT_FALSE(VexaJniUserInfo(env_, object).ok());
}

TEST_F(JniTest, ThreadActsForTheUser) {
  TicketAndKey ticket;
  // The ticket has to allow acting for others, and the client has to load it with
  // UpdateCredentials before a user is set.
  ticket.set_canuserimpersonate(true);
  Security* const security = Security::GetSecurityInstance();
  ASSERT_EQ(security->SetTicketAndKey(ServerKey, "sealed", ticket), 0);
  VexClient client({.clusterName = "sealed"});
  ASSERT_EQ(client.UpdateCredentials(), 0);

  const jobject object = Construct("VexaUserInfo");
  EXPECT_EQ(SetThreadUser(env_, &client, object), 0);
  ASSERT_TRUE(ThreadUser());
  EXPECT_EQ(ThreadUser()->uid, 7u);
  EXPECT_EQ(ThreadUser()->gids, (std::vector<uint32_t>{70, 71}));
  env_->SetBooleanField(object, Field(object, "throwing", "Z"), JNI_TRUE);
  EXPECT_EQ(SetThreadUser(env_, &client, object), -1);
  // An object that can't be read leaves the thread with the user it had, not with half of a new
  // one.
  EXPECT_EQ(ThreadUser()->uid, 7u);

  CredentialsMsg creds;
  creds.set_uid(1000);
  EXPECT_EQ(SetThreadUser(&client, &creds), 0);
  EXPECT_EQ(ThreadUser()->uid, 1000u);
  // Null means two things here. Null credentials are refused with -1, while a null Java object
  // succeeds and takes the user off the thread.
  EXPECT_EQ(SetThreadUser(&client, nullptr), -1);
  EXPECT_EQ(SetThreadUser(env_, &client, nullptr), 0);
  EXPECT_FALSE(ThreadUser());
}

TEST_F(JniTest, Conversions) {
  EXPECT_EQ(Text(GetTypeName(env_, FTSymlink)), "FTSymLink");
  // A type without a name of its own in Java falls back to FTInval rather than to null.
  EXPECT_EQ(Text(GetTypeName(env_, FTFidmap)), "FTInval");
  // A subtype has a meaning only together with its type, so the number is looked up under the type
  // given.
  EXPECT_EQ(Text(GetSubTypeName(env_, FTKvstore, FileSubType(10))), "FSTKvIndexTable");
  EXPECT_EQ(Text(GetSubTypeName(env_, FTRegular, FileSubType(4))), "FSTInval");
  EXPECT_EQ(Text(GetSubTypeName(env_, FTRegular, FSTInval)), "FSTInval");

  // Begins as 1, so that 0 for root must have been written by the call.
  uint32_t uid = 1;
  EXPECT_EQ(GetUid(env_, env_->NewStringUTF("root"), &uid), 0);
  EXPECT_EQ(uid, 0u);
  // An unknown name gives EINVAL and a null one -1, so callers can tell them apart.
  EXPECT_EQ(GetUid(env_, env_->NewStringUTF("no such user"), &uid), EINVAL);
  EXPECT_EQ(GetUid(env_, nullptr, &uid), -1);
  EXPECT_EQ(Text(GetGroupName(env_, 0)), "root");

  // createInodeAttr builds a Java object from the kept classes, so they must be loaded first.
  ASSERT_EQ(CacheAndRefClass(env_), 0);
  InodeTab tab(nullptr, [](const HiddenFile&) {});
  VexClntFileAttr attr;
  // Two to the power of 40 doesn't fit 32 bits, so a size cut short on its way to Java would show
  // in the text.
  attr.fileSize = 1ull << 40;
  attr.chunkSize = 65536;
  const InodeRef inode = tab.CreateOrKeep({1, 2, 3}, attr);
  const jobject inodeAttr = createInodeAttr(env_, inode);
  ASSERT_TRUE(inodeAttr);
  // Handles are numbered in turn. createInodeAttr gave one to the Java object, so it is the number
  // before the one handed out here.
  const jlong next = HandOut(inode), handle = next - 1;
  EXPECT_EQ(Text(inodeAttr, "text"), "1.2.3 1099511627776 65536 true " + std::to_string(handle));
  // The first handle is taken back twice on purpose. The second time must do nothing, so the file
  // stays open until the other handle is returned as well.
  for (const jlong number : {handle, handle, next}) {
    EXPECT_TRUE(tab.IsOpen({1, 2, 3}));
    TakeBack(number);
    EXPECT_FALSE(InodeOf(number));
  }
  EXPECT_FALSE(tab.IsOpen({1, 2, 3}));
  EXPECT_FALSE(createInodeAttr(env_, {}));

  // Each field has a different value, so two that were swapped would show. The high half of the
  // hash is -1, which must be printed as sixteen hex digits without a sign.
  const jobject status = createFileTierStatus(env_, {.status = zuve::FileTierOpStatus{1},
                                                     .gateway = "gw",
                                                     .opcode = 7,
                                                     .job = {.shaHigh = -1, .shaLow = 2, .uniq = 3},
                                                     .completedFids = 4,
                                                     .failedFids = 5,
                                                     .totalFids = 6});
  ASSERT_TRUE(status);
  EXPECT_EQ(Text(status, "text"), "1 gw ffffffffffffffff 2 3 null 4 5 6 7");
}

TEST(FidNameTest, Parsed) {
  Fid fid;
  EXPECT_TRUE(getFidFromName("/.vexa::fid::2049.16.4294967295", &fid));
  EXPECT_EQ(fid, Fid(2049, 16, 4294967295));
  // All three numbers are needed and nothing may be missing after the last dot. 4294967296 is one
  // more than 32 bits hold and must be refused, not wrapped to 0.
  for (const char* name : {"/.vexa::fid::", "/.vexa::fid::1.x.3", "/.vexa::fid::1.2",
                           "/.vexa::fid::1.2.", "/.vexa::fid::4294967296.2.3", "/1.2.3", ""}) {
    EXPECT_FALSE(getFidFromName(name, &fid)) << name;
  }
}

// The whole library, loaded by Java as Java clients load it.
TEST_F(JniTest, RoleNativeOfTheLibrary) {
  // Goes by the place of the running test and not by the current directory, so it can be started
  // from anywhere.
  const auto folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  // Must be set before the library is loaded, as it names the plugin that knows the roles.
  setenv("VEXA_ROLES_LIB_PATH", (folder / "roles-plugin.so").c_str(), 1);
  const jstring library =
      env_->NewStringUTF((folder.parent_path() / "fs/libVexaClient.so").c_str());
  const jclass tool = env_->FindClass("com/vexa/fs/jni/VexaCLINative");
  const jmethodID validate =
      env_->GetStaticMethodID(tool, "loadAndValidate", "(Ljava/lang/String;Ljava/lang/String;)Z");
  EXPECT_TRUE(
      env_->CallStaticBooleanMethod(tool, validate, library, env_->NewStringUTF("auditor")));
  // With an exception pending, further calls into Java aren't allowed, so the test stops here.
  ASSERT_FALSE(env_->ExceptionCheck());
  EXPECT_FALSE(env_->CallStaticBooleanMethod(tool, validate, library, env_->NewStringUTF("admin")));
  ASSERT_FALSE(env_->ExceptionCheck());
  // A null role has to be answered with false, not with an exception, which TearDown would report.
  EXPECT_FALSE(env_->CallStaticBooleanMethod(tool, validate, library, nullptr));
}

}  // namespace
}  // namespace vexa::fs
