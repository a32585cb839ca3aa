// Natives of com.vexa.fs.jni.VexaTableTools for the schema of a table and its column families.
#include <cerrno>

#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_tablecall.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

// Null when Java has the latest one.
VEXA_TABLE_NATIVE(jbyteArray, GetSchema)
(JNIEnv* env, jclass, jlong, jlong filePtr, jlong version) {
  TableCall call(env, "GetSchema", filePtr);
  if (!call.OnTable(EINVAL)) return nullptr;
  const SchemaRef schema = call.table().schema().Get();
  // With version 5 in Java and 6 here the bytes are sent, with 6 and 6 they aren't. The cast turns
  // a negative version into a huge one, which gives null too.
  if (!schema || static_cast<uint64_t>(version) >= schema->version) return nullptr;
  // ToJavaBytes clears the exception of a failed allocation, so Java sees only a null, the same as
  // when it is up to date.
  const jbyteArray bytes = ToJavaBytes(env, schema->serialized);
  if (!bytes) {
    TRACE(JniCommon, ERROR, "Failed to allocate jni byte array of size %zu",
          schema->serialized.size());
  }
  return bytes;
}

VEXA_TABLE_NATIVE(jstring, GetColumnFamilyName)
(JNIEnv* env, jclass, jlong, jlong filePtr, jint id, jobject errorValue) {
  TableCall call(env, "GetColumnFamilyName", filePtr, errorValue);
  if (!call.OnTable(EINVAL)) return nullptr;
  // Declared outside the lookup because it keeps the schema alive while family, which belongs to
  // it, is in use.
  SchemaRef schema;
  const TableSchema::Family* family = nullptr;
  const int err = call.table().schema().GetFamily(static_cast<uint32_t>(id), &schema, &family);
  // The family is null after an error, so err is tested before its name is read. An unknown id and
  // a string that couldn't be made both end as ENOENT.
  const jstring name = err ? nullptr : ToJava(env, family->name.c_str());
  if (!name) call.Fail(ENOENT);
  return name;
}

// Every failure returns 0, so the error itself has to reach Java through errorValue, which
// TableCall is given for that.
VEXA_TABLE_NATIVE(jint, GetColumnFamilyId)
(JNIEnv* env, jclass, jlong, jlong filePtr, jstring jcfname, jobject errorValue) {
  const JavaText name(env, jcfname);
  TableCall call(env, "GetColumnFamilyId", filePtr, errorValue);
  if (!call.OnTable(EINVAL)) return 0;
  if (!name) {
    call.Fail(EINVAL);
    return 0;
  }
  SchemaRef schema;
  const TableSchema::Family* family = nullptr;
  const int err = call.table().schema().GetFamily(name.str(), &schema, &family);
  // Fail returns 0 for no error, so family is read only after a lookup that found it.
  // ForgetIfStale sees the error before Java does.
  return call.Fail(call.ForgetIfStale(err)) ? 0 : static_cast<jint>(family->id);
}

VEXA_TABLE_NATIVE(jboolean, HasSecondaryIndex)(JNIEnv* env, jclass, jlong, jlong filePtr) {
  TableCall call(env, "HasSecondaryIndex", filePtr);
  if (!call.OnTable(EINVAL)) return JNI_FALSE;
  const SchemaRef schema = call.table().schema().Get();
  // A table without a schema counts as having no index.
  return schema && schema->hasSecondaryIndex;
}
