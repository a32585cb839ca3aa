// Natives of com.vexa.fs.jni.VexaClient that show the data masks. They are the same for all clients
// and users.
#include <cerrno>

#include "baseutils/src/cc/datamask.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

// What Java calls the types of fields.
static constexpr const char* TYPE_IDX_TO_STRING_DATAMASK[] = {
    "End of Document", "Null",   "Boolean", "String", "Byte", "Short",     "Int",      "Long",
    "Float",           "Double", "Decimal", "Date",   "Time", "Timestamp", "Interval", "Binary",
    "Document",        "Array"};
static_assert(std::size(TYPE_IDX_TO_STRING_DATAMASK) == kNumFieldTypes);

// The types of fields that can have the mask. Null when the JVM has no memory.
static jobjectArray TypesOf(JNIEnv* env, const datamask& mask) {
  std::vector<const char*> names;
  for (int i = 0; i < kNumFieldTypes; ++i) {
    if (mask.app[i]) names.push_back(TYPE_IDX_TO_STRING_DATAMASK[i]);
  }
  const JavaClasses* const classes = JavaClasses::Get();
  const jobjectArray types =
      classes ? NewObjectArray(env, names.size(), classes->stringClass) : nullptr;
  for (size_t i = 0; types && i < names.size(); ++i) {
    if (!PutElement(env, types, i, ToJava(env, names[i]))) return nullptr;
  }
  return types;
}

// Null after a trace.
static jobject MakeMask(JNIEnv* env, const char* native, const VexaDataMask& info,
                        const datamask& mask) {
  const char* missing = "java string object";
  const jstring name = ToJava(env, mask.name);
  const jstring descr = name ? ToJava(env, mask.descr) : nullptr;
  jobjectArray types = nullptr;
  jobject result = nullptr;
  if (descr) {
    missing = "java string object inside string array";
    types = TypesOf(env, mask);
  }
  if (types) {
    missing = "VexaDataMask java object";
    result = env->NewObject(info.javaClass, info.JMID_Ctor, jint{mask.id}, name, descr, types);
    if (ClearException(env)) result = nullptr;
  }
  for (const jobject local : std::initializer_list<jobject>{name, descr, types}) {
    if (local) env->DeleteLocalRef(local);
  }
  if (!result) TRACE(JniCommon, ERROR, "%s failed, could not create %s", native, missing);
  return result;
}

// Null with an error in `call`.
static const VexaDataMask* InfoFor(JNIEnv* env, const char* native, NativeCall* call) {
  const VexaDataMask* const info = VexaDataMask::GetInfo(env);
  if (!info) {
    TRACE(JniCommon, ERROR, "%s failed, cannot get info on VexaDataMask", native);
    call->Fail(EINVAL);
  }
  return info;
}

VEXA_CLIENT_NATIVE(jobjectArray, getalldatamasks)
(JNIEnv* env, jobject, jlong handle, jobject errorValue, jobject userInfo) {
  constexpr char kName[] = "getalldatamasks";
  NativeCall call(env, kName, nullptr, errorValue);
  if (!call.ActFor(handle, userInfo)) return nullptr;
  const datamask* masks;
  size_t count;
  getAllDataMasks(&masks, &count);
  const VexaDataMask* const info = InfoFor(env, kName, &call);
  if (!info) return nullptr;
  const jobjectArray array = NewObjectArray(env, count, info->javaClass);
  if (!array) {
    TRACE(JniCommon, ERROR, "getalldatamasks failed, could not create DataMask array");
    return call.Fail(ENOMEM), nullptr;
  }
  for (size_t i = 0; i < count; ++i) {
    if (!PutElement(env, array, i, MakeMask(env, kName, *info, masks[i]))) {
      return call.Fail(ENOMEM), nullptr;
    }
  }
  return array;
}

VEXA_CLIENT_NATIVE(jobject, getdatamask)
(JNIEnv* env, jobject, jlong handle, jstring dmName, jobject errorValue, jobject userInfo) {
  constexpr char kName[] = "getdatamask";
  const JavaText name(env, dmName);
  NativeCall call(env, kName, name.get(), errorValue);
  if (!call.ActFor(handle, userInfo)) return nullptr;
  if (!name) return call.Fail(EINVAL), nullptr;
  const datamask* mask;
  if (getDataMask(name.get(), &mask) != 0) {
    TRACE(JniCommon, ERROR, "getdatamask failed, cannot get data mask %s", name.get());
    return call.Fail(ENOENT), nullptr;
  }
  const VexaDataMask* const info = InfoFor(env, kName, &call);
  const jobject result = info ? MakeMask(env, kName, *info, *mask) : nullptr;
  if (info && !result) call.Fail(ENOMEM);
  return result;
}

VEXA_CLIENT_NATIVE(jstring, getdatamasknamefromid)
(JNIEnv* env, jobject, jlong handle, jint id, jobject errorValue, jobject userInfo) {
  NativeCall call(env, "getdatamasknamefromid", nullptr, errorValue);
  if (!call.ActFor(handle, userInfo)) return nullptr;
  const char* const name = getDataMaskNameFromId(id);
  if (!name) {
    TRACE(JniCommon, ERROR, "getdatamasknamefromid failed, cannot find mask name for id %d", id);
    return call.Fail(ENOENT), nullptr;
  }
  const jstring text = ToJava(env, name);
  if (!text) call.Fail(ENOMEM);
  return text;
}
