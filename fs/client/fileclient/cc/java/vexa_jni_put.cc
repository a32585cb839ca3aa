/*
 * Encodes Java puts and deletes into bytes plus a list of families, and later replays these into
 * the writer of the request. Encode reads the key, type and size first, then walks either the
 * cells or the ready-made JSON buffers; appends skip this and have their cells read straight into
 * the request. Results go back through the Java object, which must have been kept by KeepObject if
 * that happens after the native call or on another thread. VexaJniPuts does this for an array and
 * owns the puts until they are taken over.
 */
#include "fs/client/fileclient/cc/java/vexa_jni_put.h"

#include <algorithm>
#include <cerrno>
#include <memory>
#include <utility>

#include "fs/client/fileclient/cc/api_support/table_errors.h"
#include "fs/client/fileclient/cc/async/java_vm.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/common/clock.h"
#include "fs/common/gtrace.h"
#include "fs/common/rowfmt/docfamilies.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::fs {
namespace {

// The types of puts that Java makes.
bool IsKnown(int type) {
  // The type arrives as a plain byte from Java, so it is checked here before ReadKey casts it to
  // the enum.
  switch (type) {
    case TYPE_PUT_ROW:
    case TYPE_PUT_ROW_ASYNC:
    case TYPE_PUT_ROW_BUFFERED:
    case TYPE_DELETE_ROW:
    case TYPE_DELETE_ROW_ASYNC:
    case TYPE_DELETE_ROW_BUFFERED:
    case TYPE_DELETE_CELLS:
    case TYPE_DELETE_COLUMN_ASYNC:
    case TYPE_DELETE_CELLS_BUFFERED:
    case TYPE_DELETE_EXACT_ASYNC:
      return true;
    default:
      return false;
  }
}

}  // namespace

VexaJniPut::~VexaJniPut() {
  // Only a reference made by KeepObject is deleted; otherwise the object belongs to the caller.
  // The put may die on another thread than the one it was made on, and a JNIEnv is valid only on
  // its own thread, so jniEnv_ can't be used.
  JNIEnv* const env = globalRef_ ? GetJniEnv() : nullptr;
  if (env) env->DeleteGlobalRef(putObj_);
}

int VexaJniPut::KeepObject() {
  const jobject kept = jniEnv_->NewGlobalRef(putObj_);
  if (!kept) return ENOMEM;
  // From here on putObj_ is the global reference that the destructor deletes. Call this once per
  // put, as a second call would overwrite the first reference.
  putObj_ = kept;
  globalRef_ = true;
  return 0;
}

// ---- Reading the Java object

int VexaJniPut::ReadKey() {
  putFieldsInfo_ = PutFieldsInfo::GetInfo(jniEnv_, putObj_);
  if (!putFieldsInfo_) return EINVAL;
  const PutFieldsInfo& ids = *putFieldsInfo_;
  const int type = jniEnv_->GetByteField(putObj_, ids.FID_PUTtype);
  if (!IsKnown(type) || !FieldFromJava<jbyteArray>(jniEnv_, putObj_, ids.FID_PUTkey, &key_)) {
    return EINVAL;
  }
  type_ = static_cast<PutType>(type);
  timestamp_ = jniEnv_->GetLongField(putObj_, ids.FID_PUTrowTimeStamp);
  return 0;
}

// Relies on the size that the Java client has reckoned, before anything is encoded.
int VexaJniPut::CheckSize() {
  const PutFieldsInfo& ids = *putFieldsInfo_;
  const int64_t numCells = jniEnv_->GetIntField(putObj_, ids.FID_PUTnumCells);
  const int64_t numFamilies = jniEnv_->GetIntField(putObj_, ids.FID_PUTnumFamilies);
  const int64_t size = jniEnv_->GetLongField(putObj_, ids.FID_PUTrowTotalBytes);
  if (numCells < 0 || numFamilies < 0) return EINVAL;
  numCells_ = static_cast<size_t>(numCells);
  // Allows 7 bytes more per cell and 1 per family. For 1000 cells in 2 families that is 7002, so
  // the reckoned size may be at most 2147476645.
  const int64_t overhead = 7 * numCells + numFamilies;
  // Subtracting from the limit can't overflow, whereas adding the overhead to an arbitrary jlong
  // could. If the overhead alone exceeds the limit, the right side is negative and no size passes.
  if (size >= 0 && size <= INT32_MAX - overhead) return 0;
  TRACE(JniCommon, ERROR, "rowSize %ld > max supported %d", size, INT32_MAX);
  return E2BIG;
}

int VexaJniPut::Encode(bool isJson) {
  // ReadKey has to be first, since it sets the field IDs that CheckSize and the encoding use.
  int err = ReadKey();
  if (!err) err = CheckSize();
  if (err) return err;
  // The result is ignored on purpose of the flow: a put without a table UUID goes on.
  FieldFromJava<jbyteArray>(jniEnv_, putObj_, putFieldsInfo_->FID_PUTtableUuid, &tableUuid_);
  // A row delete needs only key and timestamp, so bytes_ and families_ stay empty.
  if (IsRowDelete(type_)) return 0;

  const int slowMs = slowOpsTraceThreshold.load(std::memory_order_relaxed);
  // The clock is read only when a threshold is set.
  const int64_t beganMs = slowMs > 0 ? clk::MonoMs() : 0;
  RowWriter row(AppendToString, &bytes_, isJson);
  row.Reset();
  err = isJson ? EncodeDocument(&row) : EncodeCells(&row);
  // The lengths of the families are what encodeRow later needs to cut bytes_ apart again.
  families_ = std::move(row.families);
  if (slowMs > 0 && clk::MonoMs() - beganMs >= slowMs) {
    TRACE_SLOW(JniCommon, "Encoding took %ld ms", clk::MonoMs() - beganMs);
  }
  return err;
}

// Goes through the families that have cells. `take` and `end` return 0 or an error.
template <typename Begin, typename Take, typename End>
int VexaJniPut::ForCells(Begin begin, Take take, End end) {
  const PutFieldsInfo& ids = *putFieldsInfo_;
  const auto numFamilies =
      static_cast<size_t>(jniEnv_->GetIntField(putObj_, ids.FID_PUTnumFamilies));
  // A put without families is valid and ends before its arrays are looked at, so these may be
  // missing.
  if (numFamilies == 0) return 0;
  std::vector<uint32_t> families, cellsPerFamily;
  const LocalRef<jobjectArray> keyvals(jniEnv_,
                                       jniEnv_->GetObjectField(putObj_, ids.FID_PUTkeyvals));
  // The arrays may be longer than the number of families; only that many leading entries are used.
  if (!FieldFromJava<jintArray>(jniEnv_, putObj_, ids.FID_PUTfamilies, &families) ||
      !FieldFromJava<jintArray>(jniEnv_, putObj_, ids.FID_PUTcellsPerFamily, &cellsPerFamily) ||
      !keyvals || families.size() < numFamilies || cellsPerFamily.size() < numFamilies) {
    return EINVAL;
  }
  // The cells of all families lie in one array, so the position runs on across families. With
  // counts 2, 0 and 3, the first family takes cells 0 and 1, the second is skipped without begin
  // or end, and the third takes 2 to 4.
  size_t pos = 0;
  for (size_t f = 0; f < numFamilies; ++f) {
    const auto numCells = static_cast<int32_t>(cellsPerFamily[f]);
    if (numCells == 0) continue;
    begin(static_cast<int32_t>(families[f]));
    for (int32_t c = 0; c < numCells; ++c, ++pos) {
      // The local reference is released with each turn, so a row of many cells doesn't pile up
      // references in the JVM.
      const LocalRef<> cell(jniEnv_, ElementOf(jniEnv_, keyvals.get(), pos));
      if (!cell) {
        TRACE(JniCommon, ERROR, "Mismatch in number of key values received index = %zu", pos);
        return EINVAL;
      }
      if (const int err = take(cell.get())) {
        TRACE(JniCommon, ERROR, "read key values failed @ %zu : %d cellpos %zu err=%d", f, c, pos,
              err);
        return err;
      }
    }
    if (const int err = end()) return err;
  }
  return 0;
}

int VexaJniPut::EncodeCells(RowWriter* row) {
  // One reader serves the whole row, so field IDs are looked up once and its buffers are reused.
  VexaJniKeyValue keyValue(jniEnv_);
  return ForCells([&](int32_t family) { row->BeginFamily(family); },
                  [&](jobject cell) { return keyValue.Encode(cell, type_, row); },
                  [&] { return row->EndFamily(); });
}

// Each family comes in a buffer, encoded as the server wants it. A family without a buffer is
// deleted from the document.
int VexaJniPut::EncodeDocument(RowWriter* row) {
  const PutFieldsInfo& ids = *putFieldsInfo_;
  const auto numFamilies =
      static_cast<size_t>(jniEnv_->GetIntField(putObj_, ids.FID_PUTnumFamilies));
  if (numFamilies == 0) return 0;
  std::vector<uint32_t> families, positions, limits;
  const LocalRef<jobjectArray> buffers(jniEnv_,
                                       jniEnv_->GetObjectField(putObj_, ids.FID_PUTencBuffers));
  if (!FieldFromJava<jintArray>(jniEnv_, putObj_, ids.FID_PUTfamilies, &families) ||
      !FieldFromJava<jintArray>(jniEnv_, putObj_, ids.FID_PUTencPositions, &positions) ||
      !FieldFromJava<jintArray>(jniEnv_, putObj_, ids.FID_PUTencLimits, &limits) || !buffers) {
    return EINVAL;
  }
  const auto numBuffers = static_cast<size_t>(jniEnv_->GetArrayLength(buffers.get()));
  // Checks all four arrays before the loop indexes them. With three families but only two limits,
  // it reports index 2 against limit 2 and nothing has been encoded.
  for (const size_t given : {families.size(), positions.size(), limits.size(), numBuffers}) {
    if (given >= numFamilies) continue;
    TRACE(JniCommon, ERROR, "Invalid index - %zu, limit=%zu", numFamilies - 1, given);
    return EINVAL;
  }
  for (size_t f = 0; f < numFamilies; ++f) {
    const LocalRef<> buffer(jniEnv_, ElementOf(jniEnv_, buffers.get(), f));
    JavaBuffer given;
    if (buffer) {
      const auto position = static_cast<jint>(positions[f]), limit = static_cast<jint>(limits[f]);
      // An empty buffer leaves its family out of the row altogether, unlike a null one, which
      // writes the delete record below.
      if (position == limit) continue;
      if (const int err = given.Read(jniEnv_, buffer.get(), position, limit)) {
        TRACE(JniCommon, ERROR, "Buf @ %zu, limit=%d should be > than position=%d", f, limit,
              position);
        return err;
      }
    }
    // The record only refers to the bytes, so `given` is declared outside the branch to last until
    // they are copied.
    const StringRef record = buffer ? given.bytes() : jsondeleteCFBuf();
    row->BeginFamily(static_cast<int32_t>(families[f]));
    row->encoder.CopyEncodedBuffer(record.data(), static_cast<uint32_t>(record.size()));
    if (const int err = row->EndFamily()) return err;
  }
  return 0;
}

// ---- What the row layer asks for

int VexaJniPut::encodeRow(RowWriter* row) {
  // Families were encoded back to back, so their lengths are enough to find them: lengths 10 and 5
  // give bytes 0 to 9 and 10 to 14.
  const char* data = bytes_.data();
  for (const RowWriter::Family& family : families_) {
    row->BeginFamily(family.id);
    // Puts back what was recorded at the first encoding, as copying finished bytes doesn't go
    // through the cells again. It must follow BeginFamily, which makes the entry that is replaced.
    row->families.back() = family;
    row->encoder.CopyEncodedBuffer(data, family.length);
    data += family.length;
    if (const int err = row->EndFamily()) return err;
  }
  return 0;
}

int VexaJniPut::readKeyValues(RowConstraint* columns, AppendRequest* values) {
  VexaJniKeyValue keyValue(jniEnv_);
  Qualifier* qualifier = nullptr;
  return ForCells(
      [&](int32_t family) {
        // Starts the entry to which the following cells add their columns. The values instead form
        // one list across all families, in the order of the cells.
        qualifier = columns->add_qualifiers();
        qualifier->set_family(family);
      },
      [&](jobject cell) { return keyValue.readKeyValue(cell, qualifier, values); },
      [] { return 0; });
}

int VexaJniPut::processResponse(const AppendResponse& response) {
  const PutFieldsInfo& ids = *putFieldsInfo_;
  jniEnv_->SetLongField(putObj_, ids.FID_PUTrowTimeStamp, response.timestamp());
  const LocalRef<jobjectArray> keyvals(jniEnv_,
                                       jniEnv_->GetObjectField(putObj_, ids.FID_PUTkeyvals));
  if (!keyvals) return EINVAL;
  VexaJniKeyValue keyValue(jniEnv_);
  // New values are matched to cells by position alone, in the order in which readKeyValues sent
  // them.
  size_t pos = 0;
  for (const std::string& value : response.newvalues()) {
    const LocalRef<> cell(jniEnv_, ElementOf(jniEnv_, keyvals.get(), pos++));
    // An answer with a value for a null cell ends in EINVAL; the timestamp and earlier cells have
    // been updated by then.
    if (const int err = keyValue.updateValue(cell.get(), value)) return err;
  }
  return 0;
}

void VexaJniPut::setStatus(bool executed) {
  // May run on another thread than the native call, so it asks for the JNIEnv of the current one.
  JNIEnv* const env = GetJniEnv();
  if (env) env->SetIntField(putObj_, putFieldsInfo_->FID_PUTstatus, executed);
}

// Each put gets its own callback, as if it were the only one of its flush: none is linked to others
// through `next`. So when one callback throws, the other puts still get theirs.
void VexaJniPut::callBack(int status) {
  JNIEnv* const env = GetJniEnv();
  if (!env) return;
  // The status is stored before the callback runs, so that the Java code can read it there.
  env->SetIntField(putObj_, putFieldsInfo_->FID_PUTstatus, TellTableError(status));
  env->CallVoidMethod(putObj_, putFieldsInfo_->JMID_done);
  // There is no caller who could get the exception, and the thread has other calls to make.
  if (ClearException(env)) TRACE(JniCommon, ERROR, "The callback of a put has thrown");
}

// ---- Arrays

VexaJniPuts::~VexaJniPuts() {
  // Entries that were taken over are null, and deleting null does nothing.
  for (ApiCommonPut* put : list) delete put;
}

int VexaJniPuts::Read(JNIEnv* env, jobjectArray puts, bool isJson, bool hearsStatus) {
  const auto count = static_cast<size_t>(env->GetArrayLength(puts));
  list.reserve(count);
  for (size_t i = 0; i < count; ++i) {
    const LocalRef<> object(env, ElementOf(env, puts, i));
    if (!object) {
      TRACE(JniCommon, ERROR, "Mismatch in number of rows in a put request received");
      return EINVAL;
    }
    // Held by a unique_ptr until it is in the list, so that an early return frees it. Puts already
    // in the list are freed by the destructor.
    auto put = std::make_unique<VexaJniPut>(env, object.get());
    int err = put->Encode(isJson);
    // The local reference ends with this turn of the loop, so a put that reports to Java later
    // needs a global one now. The other puts must not touch their object after this.
    if (!err && (put->WantsCallback() || (hearsStatus && i == 0))) err = put->KeepObject();
    if (err) return err;
    list.push_back(put.release());
  }
  return 0;
}

bool VexaJniPuts::AreAllOf(const StringRef& key) const {
  // True for an empty list. Call it while the list still owns its puts, since entries taken over
  // are null and would be dereferenced.
  return std::all_of(list.begin(), list.end(),
                     [&](ApiCommonPut* put) { return put->getKey().view() == key.view(); });
}

}  // namespace vexa::fs
