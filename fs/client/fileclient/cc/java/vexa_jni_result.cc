/*
 * Copies a row from the response into a Java result as one byte array, with the offsets and IDs of
 * its families beside it. Gets and scans share SetRow; they differ in where the row starts and in
 * whether the key precedes the families.
 */
#include "fs/client/fileclient/cc/java/vexa_jni_result.h"

#include <cerrno>
#include <vector>

#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

// `available`: the bytes from `data` on.
template <typename Families>
static int SetRow(JNIEnv* env, jobject result, const char* data, size_t available, size_t keyLength,
                  const Families& families) {
  const ResultFieldsInfo* const ids = ResultFieldsInfo::GetInfo(env, result);
  if (!result || !ids) return EINVAL;
  std::vector<uint32_t> offsets, familyIds;
  // Offsets count from the start of the copied array, so the key shifts them. A key of 10 bytes
  // and families of 20 and 30 give offsets 10 and 30 and a size of 60.
  size_t size = keyLength;
  for (const auto& family : families) {
    offsets.push_back(static_cast<uint32_t>(size));
    familyIds.push_back(static_cast<uint32_t>(family.id()));
    size += family.length();
    // The lengths come from the response, so the sum is held against the bytes at hand before they
    // are copied, and against the largest jint, which bounds a Java array.
    if (size > available || size > INT32_MAX) return EPROTO;
  }
  const LocalRef<> bytes(env, ToJavaBytes(env, {data, size}));
  const LocalRef<> familyOffsets(env, ToJavaInts(env, offsets));
  const LocalRef<> cfIds(env, ToJavaInts(env, familyIds));
  // All arrays exist before the first field is set, so running out of memory leaves the result
  // unchanged.
  if (!bytes || !familyOffsets || !cfIds) return ENOMEM;
  env->SetObjectField(result, ids->FID_RESULTbufBytes, bytes.get());
  env->SetIntField(result, ids->FID_RESULTbufSize, static_cast<jint>(size));
  env->SetObjectField(result, ids->FID_RESULTfamilyOffsets, familyOffsets.get());
  env->SetObjectField(result, ids->FID_RESULTcfIds, cfIds.get());
  return 0;
}

int extractResult(JNIEnv* env, jobject result, const iovec& payload, const GetResponse_Row& row) {
  // Must precede the subtraction below, which is unsigned and would wrap to a huge size.
  if (row.offset() > payload.iov_len) return EPROTO;
  return SetRow(env, result, static_cast<const char*>(payload.iov_base) + row.offset(),
                payload.iov_len - row.offset(), 0, row.values());
}

int VexaJniResult::parseScannedRow(const ScannedRow& row, ParsedRow*, bool) {
  const LocalRef<> result(jniEnv_, ElementOf(jniEnv_, results_, index_));
  const int err = SetRow(jniEnv_, result.get(), row.data, row.keyLength + row.rowLength,
                         row.keyLength, row.families);
  if (err) return err;
  // Set only for scans, whose array begins with the key. Java needs the length to tell where the
  // key ends.
  jniEnv_->SetIntField(result.get(),
                       ResultFieldsInfo::GetInfo(jniEnv_, result.get())->FID_RESULTkeyLength,
                       static_cast<jint>(row.keyLength));
  return 0;
}

}  // namespace vexa::fs
