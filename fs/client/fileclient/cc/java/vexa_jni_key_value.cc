/*
 * Moves cells between Java objects and the row encoder or an append request. Encode and
 * readKeyValue first look up the field IDs, then let Read fill the column and value buffers from
 * either form of cell, and pass these on. The buffers hold one cell at a time, so their content
 * has to be used before the next cell is read.
 */
#include "fs/client/fileclient/cc/java/vexa_jni_key_value.h"

#include <cerrno>

#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/client/fileclient/cc/tables/api_common/row_writer.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {

bool VexaJniKeyValue::HasIds(jobject keyValue) {
  // The lookup is done until it succeeds and then reused for later cells. The object itself is
  // still checked for null on each call.
  if (!kvFieldsInfo_) kvFieldsInfo_ = KVFieldsInfo::GetInfo(jniEnv_, keyValue);
  return keyValue && kvFieldsInfo_;
}

bool VexaJniKeyValue::ReadPart(jobject keyValue, jbyteArray bytes, jfieldID offsetField,
                               jfieldID lengthField, std::string* part) {
  const jint offset = jniEnv_->GetIntField(keyValue, offsetField);
  const jint length = jniEnv_->GetIntField(keyValue, lengthField);
  // The sum is made in 64 bits, as two large jints would overflow. In an array of 10 bytes, offset
  // 8 with length 2 passes, and length 3 is refused.
  if (offset < 0 || length < 0 || jlong{offset} + length > jniEnv_->GetArrayLength(bytes)) {
    return false;
  }
  part->resize(static_cast<size_t>(length));
  jniEnv_->GetByteArrayRegion(bytes, offset, length, reinterpret_cast<jbyte*>(part->data()));
  return !ClearException(jniEnv_);
}

int VexaJniKeyValue::Read(jobject keyValue, bool isSerialized, bool wantsValue) {
  const KVFieldsInfo& ids = *kvFieldsInfo_;
  if (!isSerialized) {
    return FieldFromJava<jbyteArray>(jniEnv_, keyValue, ids.FID_KVqualifier, &column_) &&
                   (!wantsValue ||
                    FieldFromJava<jbyteArray>(jniEnv_, keyValue, ids.FID_KVvalue, &value_))
               ? 0
               : EINVAL;
  }
  // In this form both parts lie in one array, so it is fetched once and each part is cut out by
  // its own offset and length.
  const LocalRef<jbyteArray> bytes(jniEnv_, jniEnv_->GetObjectField(keyValue, ids.FID_KVbytebuf));
  return bytes && ReadPart(keyValue, bytes.get(), ids.FID_KVcoffset, ids.FID_KVclength, &column_) &&
                 (!wantsValue ||
                  ReadPart(keyValue, bytes.get(), ids.FID_KVvoffset, ids.FID_KVvlength, &value_))
             ? 0
             : EINVAL;
}

int VexaJniKeyValue::EncodeDelete(jobject keyValue, PutType type, int64_t ts,
                                  RowColEncoder* encoder) {
  // The type decides for the two asynchronous column deletes; for other deletes the cell's own
  // flag does.
  const bool isExact = type == TYPE_DELETE_EXACT_ASYNC ||
                       (type != TYPE_DELETE_COLUMN_ASYNC &&
                        jniEnv_->GetBooleanField(keyValue, kvFieldsInfo_->FID_KVdeleteColumn));
  if (column_.empty()) {
    // Without a column, a delete that isn't exact becomes a row delete at this timestamp. An exact
    // one has nothing to name: the asynchronous type encodes nothing, while the others go on with
    // an empty column name.
    if (!isExact) return encoder->BuildRowDelete(ts);
    if (type == TYPE_DELETE_EXACT_ASYNC) return 0;
  }
  int err = encoder->PutColumn(column_.data(), column_.size());
  // The delete is the only value of its column here, hence also marked as the last.
  if (!err) err = encoder->PutValue(ts, true);
  if (err) return err;
  return isExact ? encoder->PutDeleteExact() : encoder->PutDelete();
}

int VexaJniKeyValue::Encode(jobject keyValue, PutType type, RowWriter* row) {
  if (!HasIds(keyValue)) return EINVAL;
  const KVFieldsInfo& ids = *kvFieldsInfo_;
  const int64_t ts = jniEnv_->GetLongField(keyValue, ids.FID_KVtimestamp);
  row->AddVersion(ts);
  // Deletes don't need a value, so a missing one is no error for them.
  int err = Read(keyValue, !IsAsyncPut(type), !IsDelete(type));
  if (err) return err;

  RowColEncoder* const encoder = &row->encoder;
  if (IsDelete(type)) {
    err = EncodeDelete(keyValue, type, ts, encoder);
    if (err) TRACE(JniCommon, ERROR, "Delete Encoder failed%d", err);
    return err;
  }
  // The column name is written once, before its first value. With two versions of a column, the
  // first cell writes the name and a value not marked last, and the second writes just its value,
  // marked last.
  if (jniEnv_->GetBooleanField(keyValue, ids.FID_KVfirstCell)) {
    err = encoder->PutColumn(column_.data(), column_.size());
  }
  if (!err) err = encoder->PutValue(ts, jniEnv_->GetBooleanField(keyValue, ids.FID_KVlastCell));
  if (!err) err = encoder->PutBinary(value_.data(), value_.size());
  if (err) TRACE(JniCommon, ERROR, "PutRow Enc failed %d", err);
  return err;
}

int VexaJniKeyValue::readKeyValue(jobject keyValue, Qualifier* columns, AppendRequest* values) {
  if (!HasIds(keyValue)) return EINVAL;
  const LocalRef<> bytes(jniEnv_, jniEnv_->GetObjectField(keyValue, kvFieldsInfo_->FID_KVbytebuf));
  // Appends may mix the two forms, so the presence of the shared array decides for each cell, not
  // the type of the put.
  if (const int err = Read(keyValue, static_cast<bool>(bytes), true)) return err;
  columns->add_qualifiers(column_);
  values->add_values(value_);
  return 0;
}

int VexaJniKeyValue::updateValue(jobject keyValue, const std::string& value) {
  if (!HasIds(keyValue)) return EINVAL;
  const LocalRef<> bytes(jniEnv_, ToJavaBytes(jniEnv_, value));
  if (!bytes) return ENOMEM;
  jniEnv_->SetObjectField(keyValue, kvFieldsInfo_->FID_KVvalue, bytes.get());
  return 0;
}

}  // namespace vexa::fs
