// The natives of com.vexa.fs.jni.OndrelJniAdmin. Java keeps an administration object as a number,
// from OpenAdmin to CloseAdmin.
#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/java/javahandles.h"
#include "fs/client/fileclient/cc/java/jni_VexaClient-tables.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/vexa_jni_user_info.h"
#include "fs/client/ondrel/cc/admin/ondreladmin.h"
#include "fs/proto/ondrel.pb.h"

// The virtual machine finds a native by its exported name, so `name` has to be exactly the Java
// method's, and C linkage keeps the compiler from changing the symbol.
#define VEXA_ADMIN_NATIVE(type, name) \
  extern "C" JNIEXPORT type JNICALL Java_com_vexa_fs_jni_OndrelJniAdmin_##name

using namespace vexa::fs;

namespace {

constexpr char kNoTopic[] = "Could not extract topic from java string";
constexpr char kNoStream[] = "Could not extract stream from java string";

// Null when the handle isn't known; the callers turn that into EINVAL. The caller's shared_ptr
// keeps the object alive until its operation is over, even when another thread closes the handle
// meanwhile.
std::shared_ptr<OndrelAdmin> AdminOf(jlong handle) {
  return JavaHandles<OndrelAdmin>::All().Find(handle);
}

// Runs an operation of the object on the stream or topic of this name.
template <typename Op>
int RunOn(NativeCall* call, jlong handle, const JavaText& name, const char* unreadable, Op op) {
  // The handle is looked up before the name is checked, so an unknown handle gives EINVAL even
  // when the name is unreadable too.
  const std::shared_ptr<OndrelAdmin> admin = AdminOf(handle);
  if (!admin) return call->Fail(EINVAL);
  if (!call->Require(name.get(), unreadable)) return call->err();
  // Reached on success as well: Fail then gets 0. Whatever it returns is the result that OnTopic
  // hands to Java.
  return call->Fail(op(*admin, name.str()));
}

// The text is made before the call, which gets a pointer to it, and so is destroyed after it. That
// pointer may be null here; RunOn checks it before the operation runs.
template <typename Op>
jint OnTopic(JNIEnv* env, const char* native, jlong handle, jstring jtopic, Op op) {
  const JavaText topic(env, jtopic);
  NativeCall call(env, native, topic.get());
  return RunOn(&call, handle, topic, kNoTopic, op);
}

// The same for an operation that fills a message.
template <typename Message, typename Op>
jbyteArray Ask(JNIEnv* env, const char* native, jlong handle, jstring jname, const char* unreadable,
               jobject errorValue, Op op) {
  const JavaText name(env, jname);
  NativeCall call(env, native, name.get());
  Message answer;
  // The result can be dropped because the call keeps the error, which is read back below. After a
  // failure `answer` may be empty or half filled, so GiveMessage gets the call along with it.
  RunOn(&call, handle, name, unreadable,
        [&](OndrelAdmin& admin, const std::string& text) { return op(admin, text, &answer); });
  const jbyteArray bytes = GiveMessage(env, &call, answer);
  // Java sees a failure as a null array, with the reason in errorValue. This also covers an
  // operation that went well but whose answer couldn't be turned into an array.
  if (!bytes) FillError(env, call.err(), errorValue);
  return bytes;
}

}  // namespace

VEXA_ADMIN_NATIVE(jlong, OpenAdmin)(JNIEnv* env, jobject, jobject userInfo) {
  NativeCall call(env, "OpenAdmin", nullptr);
  VexaJniUserInfo user(env, userInfo);
  // A null userInfo passes, and GetAdmin then takes the process's own user. One that can't be
  // decoded gives the handle 0.
  if (!call.Require(!userInfo || user.ok(), "Unable to decode VexaUserInfo class")) return 0;
  return JavaHandles<OndrelAdmin>::All().Add(
      OndrelAdmin::GetAdmin(nullptr, userInfo ? &user : nullptr));
}

VEXA_ADMIN_NATIVE(void, CloseAdmin)(JNIEnv* env, jobject, jlong handle) {
  // 0 is what OpenAdmin returns when it fails, so Java may close whatever it got from there.
  if (!handle) return;
  const NativeCall call(env, "CloseAdmin", nullptr);
  // Drops only the table's share of the object. An operation that has already found it runs to its
  // end.
  JavaHandles<OndrelAdmin>::All().Remove(handle);
}

VEXA_ADMIN_NATIVE(jint, CreateStream)
(JNIEnv* env, jobject, jlong handle, jstring jstream, jbyteArray jdescriptor, jobject userInfo) {
  const JavaText stream(env, jstream);
  NativeCall call(env, "CreateStream", stream.get());
  const std::shared_ptr<OndrelAdmin> admin = AdminOf(handle);
  if (!admin) return call.Fail(EINVAL);
  OndrelStreamDescriptor descriptor;
  // The first check that fails decides the message, so a null name is told apart from a string
  // whose text couldn't be read. The descriptor is parsed last, when both arguments are known to
  // be there.
  if (!call.Require(jstream, "Stream name cannot be null") ||
      !call.Require(jdescriptor, "Streamdescriptor name cannot be null") ||
      !call.Require(stream.get(), kNoStream) ||
      !ReadMessage(env, &call, jdescriptor, &descriptor, "Could not read the stream descriptor",
                   "CreateStream failed, OndrelStreamDescriptor could not be parsed")) {
    return call.err();
  }
  // Unlike in OpenAdmin, a null userInfo gets no exception: user.ok() alone decides. CreateStream
  // is always given a user from here, so it always binds the thread to that user.
  VexaJniUserInfo user(env, userInfo);
  if (!call.Require(user.ok(), "Unable to decode VexaUserInfo class")) return call.err();
  return call.Fail(admin->CreateStream(stream.str(), descriptor, &user));
}

// ---- Topics

VEXA_ADMIN_NATIVE(jint, CreateTopic)
(JNIEnv* env, jobject, jlong handle, jstring jtopic, jint numFeeds, jint type) {
  return OnTopic(env, "CreateTopic", handle, jtopic, [=](OndrelAdmin& admin, const auto& topic) {
    // The number from Java is cast without a range check, here and in the natives below, so the
    // Java side has to use the values of OndrelTimestampType.
    return admin.CreateTopic(topic, numFeeds, static_cast<OndrelTimestampType>(type));
  });
}

VEXA_ADMIN_NATIVE(jint, CreateTopicWithDefaultFeeds)
(JNIEnv* env, jobject, jlong handle, jstring jtopic, jint type) {
  return OnTopic(env, "CreateTopicWithDefaultFeeds", handle, jtopic,
                 [=](OndrelAdmin& admin, const auto& topic) {
                   // Without a count this picks the other overload of CreateTopic, which takes the
                   // number of partitions from the stream.
                   return admin.CreateTopic(topic, static_cast<OndrelTimestampType>(type));
                 });
}

VEXA_ADMIN_NATIVE(jint, EditTopic)
(JNIEnv* env, jobject, jlong handle, jstring jtopic, jint numFeeds, jint type) {
  return OnTopic(env, "EditTopic", handle, jtopic, [=](OndrelAdmin& admin, const auto& topic) {
    return admin.EditTopic(topic, numFeeds, static_cast<OndrelTimestampType>(type));
  });
}

VEXA_ADMIN_NATIVE(jint, DeleteTopic)(JNIEnv* env, jobject, jlong handle, jstring jtopic) {
  return OnTopic(env, "DeleteTopic", handle, jtopic,
                 [](OndrelAdmin& admin, const auto& topic) { return admin.DeleteTopic(topic); });
}

VEXA_ADMIN_NATIVE(jint, CompactTopic)(JNIEnv* env, jobject, jlong handle, jstring jtopic) {
  return OnTopic(env, "CompactTopic", handle, jtopic,
                 [](OndrelAdmin& admin, const auto& topic) { return admin.CompactTopic(topic); });
}

VEXA_ADMIN_NATIVE(jbyteArray, GetTopicMetaEntry)
(JNIEnv* env, jobject, jlong handle, jstring jtopic, jobject errorValue) {
  return Ask<OndrelTopicMetaEntry>(
      env, "GetTopicMetaEntry", handle, jtopic, kNoTopic, errorValue,
      [](OndrelAdmin& admin, const std::string& topic, OndrelTopicMetaEntry* entry) {
        return admin.GetTopicMetaEntry(topic, entry);
      });
}

VEXA_ADMIN_NATIVE(jbyteArray, StatTopicFeed)
(JNIEnv* env, jobject, jlong handle, jstring jtopic, jint feedId, jboolean headOnly,
 jobject errorValue) {
  return Ask<TopicFeedStatInfo>(
      env, "StatTopicFeed", handle, jtopic, kNoTopic, errorValue,
      [=](OndrelAdmin& admin, const std::string& topic, TopicFeedStatInfo* info) {
        // A jboolean is a byte, so it is compared with JNI_FALSE to make a bool of it.
        return admin.StatTopicFeed(topic, feedId, headOnly != JNI_FALSE, info);
      });
}

VEXA_ADMIN_NATIVE(jbyteArray, StatFeedsOnTablet)
(JNIEnv* env, jobject, jlong handle, jstring jstream, jint cid, jint cinum, jint uniq,
 jobject errorValue, jobject userInfo) {
  return Ask<TopicFeedStatResponse>(
      env, "StatFeedsOnTablet", handle, jstream, kNoStream, errorValue,
      [=](OndrelAdmin& admin, const std::string& stream, TopicFeedStatResponse* reply) -> int {
        // StatFeedsOnTablet acts for the thread's user, so that has to be set before the request.
        // Doing it inside the operation means that a bad handle or stream name leaves the thread's
        // user alone.
        VexaJniUserInfo user(env, userInfo);
        if (userInfo && !user.ok()) return EINVAL;
        if (const int err = SetThreadUserInfo(userInfo ? &user : nullptr, stream)) return err;
        return admin.StatFeedsOnTablet(stream, MakeFid(cid, cinum, uniq), reply);
      });
}
