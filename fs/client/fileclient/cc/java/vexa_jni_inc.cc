/*
 * Turns a Java increment into the parts of a request and stores the answer in the same object; for
 * conditional updates it only reports results to Java. Read fills the members that the encoding
 * methods and processResponse rely on, so it has to succeed before them.
 */
#include "fs/client/fileclient/cc/java/vexa_jni_inc.h"

#include <cerrno>

#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

// ---- Increments

int VexaJniIncrement::Read(JNIEnv* env, jobject increment, Table& table) {
  jniEnv_ = env;
  incObj_ = increment;
  incFieldsInfo_ = IncFieldsInfo::GetInfo(env, increment);
  if (!increment || !incFieldsInfo_) return EINVAL;
  const IncFieldsInfo& ids = *incFieldsInfo_;
  const LocalRef<> constraint(env, env->GetObjectField(increment, ids.FID_INCRrowConstraint));
  if (const int err = rowConstraint_.Read(env, constraint.get(), table, false)) return err;
  if (!FieldFromJava<jbyteArray>(env, increment, ids.FID_INCRkey, &key_) ||
      !FieldFromJava<jlongArray>(env, increment, ids.FID_INCRdeltas, &deltas_)) {
    return EINVAL;
  }
  // There must be one delta per column, and at least one: three columns with two deltas give
  // EINVAL, and so does an increment without columns.
  const bool isWhole =
      !deltas_.empty() && deltas_.size() == static_cast<size_t>(rowConstraint_.numColumns());
  return isWhole ? 0 : EINVAL;
}

void VexaJniIncrement::encodeRowConstraintMsg(RowConstraint* message, bool isJson, bool isOndrel) {
  rowConstraint_.encodeRowConstraintMsg(message, isJson, isOndrel);
  // Comes after the shared encoding, so that it overrides whatever was set there.
  message->set_readallcfs(false);
}

void VexaJniIncrement::encodeIncDeltas(IncrementRequest* request) {
  // The deltas are held as unsigned, and the cast restores their sign: -1 is kept as 2^64-1 and
  // sent as -1.
  for (const uint64_t delta : deltas_) request->add_amount(static_cast<int64_t>(delta));
}

int VexaJniIncrement::processResponse(const IncrementResponse& response) {
  // Checked before Java is touched, so an answer of the wrong length leaves the object as it was.
  if (static_cast<size_t>(response.cells_size()) != deltas_.size()) return EPROTO;
  std::vector<uint64_t> newValues;
  int status = 0;
  for (const IncrementResponse::Cell& cell : response.cells()) {
    if (cell.status()) {
      TRACE(JniCommon, ERROR, "Error in increment operation for cell %zu", newValues.size());
      // The loop goes on after a failure to keep the values aligned with the columns. The last
      // failure wins: statuses 0, 5, 7 return 7.
      status = cell.status();
    }
    newValues.push_back(static_cast<uint64_t>(cell.newvalue()));
  }
  const LocalRef<> array(jniEnv_, ToJavaLongs(jniEnv_, newValues));
  if (!array) return ENOMEM;
  jniEnv_->SetObjectField(incObj_, incFieldsInfo_->FID_INCRnewValues, array.get());
  jniEnv_->SetLongField(incObj_, incFieldsInfo_->FID_INCRtimestamp, response.timestamp());
  return status;
}

// ---- Conditional updates

VexaJniUpdateAndGet::VexaJniUpdateAndGet(JNIEnv* env, jobject updateAndGet)
    : jniEnv_(env),
      uagObj_(updateAndGet),
      uagFieldsInfo_(updateAndGet ? UpdateAndGetFieldsInfo::GetInfo(env, updateAndGet) : nullptr) {}

void VexaJniUpdateAndGet::setStatus(int err) {
  jniEnv_->SetIntField(uagObj_, uagFieldsInfo_->FID_UAGstatus, err);
}

void VexaJniUpdateAndGet::setConditionSuccess(bool held) {
  jniEnv_->SetBooleanField(uagObj_, uagFieldsInfo_->FID_UAGconditionSuccess, held);
}

void VexaJniUpdateAndGet::processResponse(const UpdateAndGetResponse& response) {
  jint numFailed = 0;
  for (const UpdateAndGetResponse::Row& row : response.rows()) {
    // Adds 0 or 1, so a row that failed both ways counts once. Of five rows with two such
    // failures, three are successes.
    numFailed += row.update_status() != 0 || row.condition_status() != 0;
  }
  jniEnv_->SetIntField(uagObj_, uagFieldsInfo_->FID_UAGnumSuccess,
                       response.rows_size() - numFailed);
  jniEnv_->SetIntField(uagObj_, uagFieldsInfo_->FID_UAGnumFailed, numFailed);
}

}  // namespace vexa::fs
