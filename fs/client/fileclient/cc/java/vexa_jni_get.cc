/*
 * Copies a get or a scan out of its Java object into members, which the row layer then reads
 * through the overrides, and brings the row of a get back into Java. A get is known by its array
 * and index, so its methods fetch the object anew. Read has to succeed first, because it sets the
 * field IDs that the later calls use without a check.
 */
#include "fs/client/fileclient/cc/java/vexa_jni_get.h"

#include <cerrno>

#include "fs/client/fileclient/cc/java/javahandles.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/client/fileclient/cc/java/vexa_jni_result.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbfilters.pb.h"

namespace vexa::fs {

// ---- Gets

VexaJniGet::~VexaJniGet() = default;

int VexaJniGet::Read(Table& table) {
  const LocalRef<> get(jniEnv_, ElementOf(jniEnv_, gets_, index_));
  getFieldsInfo_ = GetFieldsInfo::GetInfo(jniEnv_, get.get());
  if (!get || !getFieldsInfo_) return EINVAL;
  const GetFieldsInfo& ids = *getFieldsInfo_;
  if (!FieldFromJava<jbyteArray>(jniEnv_, get.get(), ids.FID_GETkey, &key_)) return EINVAL;
  const LocalRef<> constraint(jniEnv_,
                              jniEnv_->GetObjectField(get.get(), ids.FID_GETrowConstraint));
  if (const int err = rowConstraint_.Read(jniEnv_, constraint.get(), table, true)) return err;
  const LocalRef<> result(jniEnv_, jniEnv_->GetObjectField(get.get(), ids.FID_GETresult));
  // Refused already here, since setResult would have no object to fill.
  if (!result) return EINVAL;
  return jniGetFilterMsg(jniEnv_, get.get(), ids.FID_GETfilter, &filter_);
}

int VexaJniGet::setResult(const iovec& payload, const GetResponse_Row& row, bool isJson, uint64_t,
                          Arena*, ParsedRow*) {
  const LocalRef<> get(jniEnv_, ElementOf(jniEnv_, gets_, index_));
  if (!get) return EINVAL;
  // Only JSON rows may go into an encoded result; for a binary row the flag is an error, found
  // before the result is touched.
  if (!isJson && jniEnv_->GetBooleanField(get.get(), getFieldsInfo_->FID_GETisEncoded)) {
    TRACE(JniCommon, ERROR, "Byte buffer cannot be encoded in Java layer for binary tables.");
    return EINVAL;
  }
  const LocalRef<> result(jniEnv_,
                          jniEnv_->GetObjectField(get.get(), getFieldsInfo_->FID_GETresult));
  return extractResult(jniEnv_, result.get(), payload, row);
}

void VexaJniGet::setAllocator(Arena* head) {
  const LocalRef<> get(jniEnv_, ElementOf(jniEnv_, gets_, index_));
  if (get) {
    // Despite the name of the field, Java gets a handle from the registry and not an address. The
    // entry pairs the arenas with the function that frees them.
    const jlong handle = JavaHandles<Arena>::All().Add({head, &apiCommonFreeArenas});
    jniEnv_->SetLongField(get.get(), getFieldsInfo_->FID_GETarenaAddr, handle);
  } else {
    // Without an object to carry the handle, nobody could find the arenas again, so they are freed
    // at once.
    apiCommonFreeArenas(head);
  }
}

Arena* VexaJniGet::getAllocator() {
  const LocalRef<> get(jniEnv_, ElementOf(jniEnv_, gets_, index_));
  if (!get) return nullptr;
  const jlong handle = jniEnv_->GetLongField(get.get(), getFieldsInfo_->FID_GETarenaAddr);
  // The caller only borrows this pointer; the registry entry made by setAllocator remains the
  // owner.
  return JavaHandles<Arena>::All().Find(handle).get();
}

// ---- Scans

VexaJniScan::~VexaJniScan() = default;

int VexaJniScan::Read(JNIEnv* env, jobject scan, Table& table) {
  const ScanFieldsInfo* const ids = ScanFieldsInfo::GetInfo(env, scan);
  if (!scan || !ids || !FieldFromJava<jbyteArray>(env, scan, ids->FID_SCANstartRow, &startRow_) ||
      !FieldFromJava<jbyteArray>(env, scan, ids->FID_SCANstopRow, &stopRow_)) {
    return EINVAL;
  }
  const LocalRef<> constraint(env, env->GetObjectField(scan, ids->FID_SCANrowConstraint));
  if (const int err = rowConstraint_.Read(env, constraint.get(), table, true)) return err;
  shouldFlush_ = env->GetBooleanField(scan, ids->FID_SCANshouldFlush);
  shouldDecompress_ = env->GetBooleanField(scan, ids->FID_SCANshouldDecompress);
  return jniGetFilterMsg(env, scan, ids->FID_SCANfilter, &filter_);
}

}  // namespace vexa::fs
