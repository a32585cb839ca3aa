// Natives of com.vexa.fs.jni.VexaTableTools that change a row under a condition.
#include <cerrno>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/client/fileclient/cc/java/jni_tablecall.h"
#include "fs/client/fileclient/cc/java/vexa_jni_inc.h"
#include "fs/client/fileclient/cc/java/vexa_jni_put.h"
#include "fs/client/fileclient/cc/tables/operations/row.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

// ---- Binary rows

VEXA_TABLE_NATIVE(jint, CheckAndPutOrDeleteRPC)
(JNIEnv* env, jclass, jlong, jlong filePtr, jbyteArray jkey, jboolean useCf, jint familyid,
 jbyteArray jcolumn, jbyteArray jvalue, jobject putObj, jboolean shouldFlush, jobject userInfo) {
  TableCall call(env, "CheckAndPutOrDeleteRPC", filePtr);
  if (!call.OnTable(-EINVAL)) return call.err();
  if (call.isJson()) {
    TRACE(JniCommon, ERROR, "CheckAndPutOrDelete not supported for json table %s",
          call.tableName());
    return call.Fail(-EOPNOTSUPP);
  }
  std::string key, column, value;
  VexaJniPut put(env, putObj);
  // A null key is refused, but a null column or value just stays out of the condition. Encode must
  // come before the key comparison, which then makes sure that the put is for the checked row: the
  // key r1 with a put for r2 fails.
  if (!putObj || !FromJava(env, jkey, &key) || (jcolumn && !FromJava(env, jcolumn, &column)) ||
      (jvalue && !FromJava(env, jvalue, &value)) || put.Encode(false) != 0 ||
      put.getKey().view() != key) {
    TRACE(JniCommon, ERROR, "Invalid CheckAndPutOrDelete request for table %s", call.tableName());
    return call.Fail(-EINVAL);
  }
  // Left until the arguments have passed, so a bad request doesn't use up a flush error.
  if (!call.ActFor(userInfo) || call.TakeFlushError(-EIO)) return call.err();
  CellCondition condition{.key = key};
  // Without useCf the family id is ignored. Likewise a null value leaves the condition without
  // one, while an empty array assigns an empty value.
  if (useCf) condition.family = familyid;
  if (jcolumn) condition.column = column;
  if (jvalue) condition.value = value;
  // The sign that Java sees depends on the put: a result of 22 comes back as -22 for a buffered
  // put and as 22 for another.
  const int err = apiCommonCheckAndPutOrDeleteRPC(&put, call.inode(), shouldFlush, condition);
  // A buffered put is refused like the requests above.
  return call.Fail(IsBufferedPut(put.getType()) ? -err : err);
}

// Applies a list of puts to one row if that row meets a condition. Takes the user and any flush
// error before it looks at the arguments, so a pending flush error is reported ahead of a bad
// request.
VEXA_TABLE_NATIVE(jint, UpdateAndGetRPC)
(JNIEnv* env, jclass, jlong, jlong filePtr, jbyteArray jkey, jboolean /*useCf*/,
 jboolean checkForNonExist, jobject jCheckConstraint, jbyteArray jfilter, jobjectArray putArray,
 jboolean shouldFlush, jobject userInfo) {
  TableCall call(env, "UpdateAndGetRPC", filePtr);
  if (!call.OnTable(-EINVAL) || !call.ActFor(userInfo) || call.TakeFlushError(-EIO)) {
    return call.err();
  }
  std::string key, filter;
  if (!FromJava(env, jkey, &key)) {
    TRACE(JniCommon, ERROR, "Invalid UpdateAndGet request for table %s, missing row key",
          call.tableName());
    return call.Fail(-EINVAL);
  }
  // A filter and the check for a missing column exclude each other; either may come alone.
  if (checkForNonExist && jfilter) {
    TRACE(JniCommon, ERROR,
          "Invalid UpdateAndGet request for table %s, filter should not be set when check for lack "
          "of column",
          call.tableName());
    return call.Fail(-EINVAL);
  }
  VexaJniRowConstraint columns;
  // The null test must precede GetArrayLength. An empty array is an error here, while
  // PutOrDeleteRPC takes one as a success.
  if (!putArray || env->GetArrayLength(putArray) == 0 ||
      columns.Read(env, jCheckConstraint, call.table(), true) != 0 ||
      (jfilter && !FromJava(env, jfilter, &filter))) {
    return call.Fail(-EINVAL);
  }
  VexaJniPuts puts;
  if (const int err = puts.Read(env, putArray, call.isJson(), true)) {
    TRACE(JniCommon, ERROR, "UpdateAndGet failed for table %s, error: %d", call.tableName(), err);
    return call.Fail(err);
  }
  // The condition is about one row, so every put has to be for that same row. One put with another
  // key fails them all before anything is sent.
  if (!puts.AreAllOf(key)) {
    TRACE(JniCommon, ERROR, "Invalid UpdateAndGet request for table %s, a put has another row key",
          call.tableName());
    return call.Fail(-EINVAL);
  }
  // Points at the local columns, so these have to stay in scope until Run has returned.
  const RowCondition condition{.key = key,
                               .checkForNonExist = checkForNonExist != JNI_FALSE,
                               .columns = &columns,
                               .filter = filter};
  return call.Run("UpdateAndGet", key, [&] {
    return apiCommonUpdateAndGetRPC(puts.list, call.inode(), shouldFlush, condition, false);
  });
}

// ---- Documents

namespace {

// The arguments of a native. Records and families belong together. `records`, `readConstraint` and
// `condition` may be null.
struct JavaUpdate {
  // The name that TableCall gets, also used in the message for a table that isn't JSON.
  const char* native;
  const char* operation;  // as errors call it
  jobject key;
  jintArray families;
  jobjectArray records;
  jbyteArray readConstraint;
  jobject condition;
  // The defaults suit the two natives that send mutations. CheckAndReplaceOrDeleteRPC sets both
  // this and the next one.
  bool isDelete = false;
  bool isMutationRecord = true;
};

// The same as bytes.
class DocumentBytes {
 public:
  // 0 or EINVAL.
  int Read(JNIEnv* env, const JavaUpdate& given, const TableCall& call);

  // Filled by Read from the buffers below. Those live as long as this object, so it must be kept
  // until the update has been carried out, and used only if Read gave 0.
  DocumentUpdate update;

 private:
  // Fills records_ and update.parts, one of each per family id. Gives 0 or EINVAL.
  int ReadRecords(JNIEnv* env, const JavaUpdate& given);

  JavaBuffer key_, condition_;
  std::vector<JavaBuffer> records_;
  std::string readConstraint_;
};

// Reads one buffer and turns any error into EINVAL. An empty buffer passes only if it is direct;
// an empty one of another kind counts as invalid.
int ReadPart(JNIEnv* env, jobject buffer, JavaBuffer* part) {
  const int err = part->Read(env, buffer);
  return err || (part->bytes().empty() && !part->isDirect()) ? EINVAL : 0;
}

int DocumentBytes::ReadRecords(JNIEnv* env, const JavaUpdate& given) {
  std::vector<uint32_t> families;
  // Fails on a null array, so even a delete without records needs its family ids.
  if (!FromJava(env, given.families, &families)) return EINVAL;
  // Without records the families set the count: a delete for the families 3 and 5 gets two parts
  // without bytes. With records, two of them for three families is an error.
  const size_t numRecords =
      given.records ? static_cast<size_t>(env->GetArrayLength(given.records)) : families.size();
  if (numRecords != families.size()) {
    TRACE(JniCommon, ERROR,
          "Invalid list of family ids/record mutations, recs=%zu and familyList has %zu",
          numRecords, families.size());
    return EINVAL;
  }
  // Sized once before the loop, because growing it later would move buffers whose bytes were
  // already handed to update.parts.
  records_.resize(numRecords);
  for (size_t i = 0; i < numRecords; ++i) {
    const LocalRef<> record(env, given.records ? ElementOf(env, given.records, i) : nullptr);
    // A null record isn't an error. Its buffer stays unread, and the part is still added so that
    // its family is kept.
    if (record && ReadPart(env, record.get(), &records_[i]) != 0) return EINVAL;
    update.parts.push_back({families[i], records_[i].bytes()});
  }
  return 0;
}

int DocumentBytes::Read(JNIEnv* env, const JavaUpdate& given, const TableCall& call) {
  const Fid& fid = call.inode()->primaryFid();
  // Doesn't use ReadPart, since that lets an empty direct buffer pass and a key must never be
  // empty.
  if (key_.Read(env, given.key) != 0 || key_.bytes().empty()) {
    TRACE(JniCommon, ERROR, "Invalid key for %s operation %u.%u.%u - %zu", given.operation, fid.cid,
          fid.cinum, fid.uniq, key_.bytes().size());
    return EINVAL;
  }
  // The condition and the read constraint are optional, so each is read only if Java gave it. A
  // failure here can leave update partly filled, and the caller has to drop it.
  if (ReadRecords(env, given) != 0 ||
      (given.condition && ReadPart(env, given.condition, &condition_) != 0) ||
      (given.readConstraint && !FromJava(env, given.readConstraint, &readConstraint_))) {
    TRACE(JniCommon, ERROR, "Invalid mutation for update operation %u.%u.%u", fid.cid, fid.cinum,
          fid.uniq);
    return EINVAL;
  }
  update.key = key_.bytes();
  // If Java gave no condition, this is what a buffer that was never read holds; the read
  // constraint is then likewise an empty string.
  update.condition = condition_.bytes();
  update.readConstraint = readConstraint_;
  update.isDelete = given.isDelete;
  update.isMutationRecord = given.isMutationRecord;
  return 0;
}

// The common path of the three document natives, which differ only in the JavaUpdate they build.
// It checks the table and the request, makes sure that muag can take the outcome, reads the
// arguments as bytes and sends the update.
int UpdateDocument(JNIEnv* env, jlong filePtr, const JavaUpdate& given, bool shouldFlush,
                   jobject muag, jobject userInfo) {
  TableCall call(env, given.native, filePtr);
  if (!call.OnTable(-EINVAL)) return call.err();
  if (!call.isJson()) {
    TRACE(JniCommon, ERROR, "%s not supported for non-json table %s", given.native,
          call.tableName());
    return call.Fail(-EOPNOTSUPP);
  }
  // Only a delete may come without records. An empty array isn't null and gets past this, but then
  // the list of families must be empty too.
  if (!given.records && !given.isDelete) {
    TRACE(JniCommon, ERROR, "Invalid empty object being inserted in %s request for table %s",
          given.operation, call.tableName());
    return call.Fail(-EINVAL);
  }
  // Checked before the update is sent: otherwise a row could be changed with no object to tell
  // Java the outcome.
  VexaJniUpdateAndGet outcome(env, muag);
  if (!outcome.ok()) return call.Fail(-EINVAL);
  if (!call.ActFor(userInfo) || call.TakeFlushError(-EIO)) return call.err();
  DocumentBytes bytes;
  // Read gives a positive EINVAL, but this native reports its own refusals as negative numbers, so
  // the code is set anew.
  if (bytes.Read(env, given, call) != 0) return call.Fail(-EINVAL);
  return call.Fail(apiCommonUpdateAndGetRPC(&outcome, call.inode(), shouldFlush, bytes.update));
}

}  // namespace

// Sends mutations under an optional condition. isDelete keeps its default, so a null
// recordMutations is refused.
VEXA_TABLE_NATIVE(jint, CheckAndMutateRPC)
(JNIEnv* env, jclass, jlong, jlong filePtr, jobject jkey, jobjectArray recordMutations,
 jintArray mutationsFamilyIds, jbyteArray serRowConstraint, jobject condition, jboolean shouldFlush,
 jobject muag, jobject userInfo) {
  const JavaUpdate given{.native = "CheckAndMutate",
                         .operation = "checkAndMutate",
                         .key = jkey,
                         .families = mutationsFamilyIds,
                         .records = recordMutations,
                         .readConstraint = serRowConstraint,
                         .condition = condition};
  return UpdateDocument(env, filePtr, given, shouldFlush, muag, userInfo);
}

// Replaces or deletes, as isDelete says. Only with isDelete set may serRecords be null, and the
// records aren't mutations in either case.
VEXA_TABLE_NATIVE(jint, CheckAndReplaceOrDeleteRPC)
(JNIEnv* env, jclass, jlong, jlong filePtr, jobject jkey, jobjectArray serRecords,
 jintArray recordFamilyIds, jbyteArray serRowConstraint, jobject condition, jboolean shouldFlush,
 jboolean isDelete, jobject muag, jobject userInfo) {
  const JavaUpdate given{.native = "CheckAndReplaceOrDeleteRPC",
                         .operation = "checkAndReplace/Delete",
                         .key = jkey,
                         .families = recordFamilyIds,
                         .records = serRecords,
                         .readConstraint = serRowConstraint,
                         .condition = condition,
                         .isDelete = isDelete != JNI_FALSE,
                         .isMutationRecord = false};
  return UpdateDocument(env, filePtr, given, shouldFlush, muag, userInfo);
}

// The same as CheckAndMutateRPC but without a condition. A row constraint can still be given.
VEXA_TABLE_NATIVE(jint, UpdateRecordRPC)
(JNIEnv* env, jclass, jlong, jlong filePtr, jobject jkey, jobjectArray recordMutations,
 jintArray jfamilyIds, jbyteArray serRowConstraint, jboolean shouldFlush, jobject muag,
 jobject userInfo) {
  const JavaUpdate given{.native = "updateRecord",
                         .operation = "updateRecord",
                         .key = jkey,
                         .families = jfamilyIds,
                         .records = recordMutations,
                         .readConstraint = serRowConstraint,
                         .condition = nullptr};
  return UpdateDocument(env, filePtr, given, shouldFlush, muag, userInfo);
}
