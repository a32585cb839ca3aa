// Natives of com.vexa.fs.jni.VexaTableTools that read and write rows.
#include <cerrno>
#include <deque>
#include <vector>

#include "fs/client/fileclient/cc/java/javahandles.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/client/fileclient/cc/java/jni_tablecall.h"
#include "fs/client/fileclient/cc/java/vexa_jni_get.h"
#include "fs/client/fileclient/cc/java/vexa_jni_inc.h"
#include "fs/client/fileclient/cc/java/vexa_jni_put.h"
#include "fs/client/fileclient/cc/tables/operations/get.h"
#include "fs/client/fileclient/cc/tables/operations/put.h"
#include "fs/client/fileclient/cc/tables/operations/row.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

// Turns the elements of getArray into one batch and sends it with a single call. Of the elements
// a, b, null, d only a and b are read, and d isn't looked at.
VEXA_TABLE_NATIVE(jint, GetRPC)
(JNIEnv* env, jclass, jlong, jlong filePtr, jobjectArray getArray, jboolean shouldFlush,
 jboolean doMultiGet, jobject userInfo) {
  TableCall call(env, "GetRPC", filePtr);
  if (!call.OnTable(-EINVAL) || !call.ActFor(userInfo) || call.TakeFlushError(EIO)) {
    return call.err();
  }
  // A null array counts as zero rows and is refused like an empty one.
  const size_t numRows = getArray ? static_cast<size_t>(env->GetArrayLength(getArray)) : 0;
  if (numRows == 0) {
    TRACE(JniCommon, ERROR, "No rows specified in the get request");
    return call.Fail(-EINVAL);
  }
  // The list points into this container. A deque leaves its elements in place as it grows at the
  // end, whereas a growing vector would move them and leave the pointers dangling.
  std::deque<VexaJniGet> gets;
  std::vector<ApiCommonGet*> list;
  for (size_t i = 0; i < numRows; ++i) {
    if (!LocalRef<>(env, ElementOf(env, getArray, i))) {
      const Fid& fid = call.inode()->primaryFid();
      TRACE(JniCommon, ERROR,
            "Mismatch in number of rows in a get request received for table %s fid %u.%u.%u",
            call.tableName(), fid.cid, fid.cinum, fid.uniq);
      break;  // the rows before it are read
    }
    VexaJniGet& get = gets.emplace_back(env, getArray, i);
    if (get.Read(call.table()) != 0) return call.Fail(-EINVAL);
    list.push_back(&get);
  }
  // Stands before Run, so a refused multi-get has sent nothing.
  if (doMultiGet && call.table().schema().isOndrel()) return call.Fail(-EOPNOTSUPP);
  // Only the key of the first row goes to Run, however many rows there are. If the first element
  // of the array was null, gets is empty and front() would be undefined, hence the test.
  return call.Run("Get", gets.empty() ? StringRef() : gets.front().getKey(), [&] {
    bool isOfRow = false;
    const int err = doMultiGet ? apiCommonMultiTabletGet(list, call.inode(), shouldFlush, &isOfRow)
                               : apiCommonGet(list, call.inode(),
                                              {.shouldFlush = shouldFlush != JNI_FALSE}, &isOfRow);
    return TellGetError(err, isOfRow);
  });
}

// Frees the memory of the replies to a get. The Java object of the get has its number.
VEXA_TABLE_NATIVE(jint, FreeArena)
(JNIEnv* env, jclass, jlong, jlong filePtr, jlong arenaPtr) {
  TableCall call(env, "FreeArena", filePtr);
  // The number of an arena is enough to free it, so a get's replies can still be freed when the
  // inode is gone. If there is neither an inode nor such an arena, OnTable decides the error.
  auto& arenas = JavaHandles<Arena>::All();
  if (!call.inode() && arenas.Remove(arenaPtr)) return 0;  // its table was closed before
  if (!call.OnTable(-EINVAL)) return call.err();
  // The result is ignored, so on an open table an unknown number gives 0 too.
  arenas.Remove(arenaPtr);
  return 0;
}

// Puts without cells aren't sent: they have succeeded. The first other put that is left has failed,
// and those after it weren't looked at.
static void EndEmptyPuts(const std::vector<ApiCommonPut*>& puts) {
  // For the puts empty, empty, full, empty, the first two get callback 0 if they want one, the
  // third ends the walk and the fourth hears nothing. Null entries are passed over and don't end
  // it.
  for (ApiCommonPut* left : puts) {
    // The cast is unchecked, so every non-null entry of the list must be a VexaJniPut.
    auto* const put = static_cast<VexaJniPut*>(left);
    if (!put) continue;
    if (!put->IsEmpty()) return;
    if (put->WantsCallback()) put->callBack(0);
  }
}

// Reads all puts, checks them, counts this call as a writer of the file and only then sends them.
// Bad arguments give a positive EINVAL here, while AppendRPC and IncrementRPC give a negative one.
VEXA_TABLE_NATIVE(jint, PutOrDeleteRPC)
(JNIEnv* env, jclass, jlong, jlong filePtr, jobjectArray putArray, jboolean shouldBlock,
 jboolean shouldFlush, jboolean isRowMut, jobject userInfo) {
  TableCall call(env, "PutOrDeleteRPC", filePtr);
  if (!call.OnTable(EINVAL) || !call.ActFor(userInfo) || call.TakeFlushError(EIO)) {
    return call.err();
  }
  if (!putArray) return call.Fail(EINVAL);
  // Nothing to do is a success. Returning here also means that the list isn't asked for its first
  // put when Java gave none.
  if (env->GetArrayLength(putArray) == 0) return 0;
  VexaJniPuts puts;
  if (const int err = puts.Read(env, putArray, call.isJson(), false)) {
    TRACE(JniCommon, ERROR, "PutRowMut failed for table %s, error: %d", call.tableName(), err);
    return call.Fail(err);
  }
  // A row mutation is for one row: puts with the keys a, a, b fail as a whole before any of them
  // is sent.
  if (isRowMut && !puts.AreAllOf(puts.list[0]->getKey())) {
    TRACE(JniCommon, ERROR, "PutRowMut failed for table %s, its puts have different row keys",
          call.tableName());
    return call.Fail(EINVAL);
  }
  // Comes after the checks, so a request refused by them never reaches AddWriter.
  if (const int err = call.file().AddWriter()) return call.Fail(err);
  const int err = call.Run("PutOrDelete", {}, [&] {
    return apiCommonPutOrDelete(&puts.list, call.inode(),
                                {.shouldFlush = shouldFlush != JNI_FALSE,
                                 .shouldBlock = shouldBlock != JNI_FALSE,
                                 .isRowMut = isRowMut != JNI_FALSE});
  });
  // Runs whether the call succeeded or failed, and while puts still owns what the callbacks need.
  EndEmptyPuts(puts.list);
  // If this call has an error of its own, the next one reports rows that were lost.
  if (err == 0) call.TakeFlushError(EIO);
  // Not the local err: after a successful Run, TakeFlushError may just have set an error that Java
  // has to see.
  return call.err();
}

VEXA_TABLE_NATIVE(jint, AppendRPC)
(JNIEnv* env, jclass, jlong, jlong filePtr, jobject putObj, jboolean needResult,
 jboolean shouldFlush, jobject userInfo) {
  TableCall call(env, "AppendRPC", filePtr);
  if (!call.OnTable(-EINVAL)) return call.err();
  VexaJniPut put(env, putObj);
  // The null test comes first, so ReadKey never runs without a Java object. The type is asked for
  // only once the key was read, and any type but TYPE_PUT_ROW is refused.
  if (!putObj || put.ReadKey() != 0 || put.getType() != TYPE_PUT_ROW) {
    TRACE(JniCommon, ERROR, "Invalid Append request for table %s", call.tableName());
    return call.Fail(-EINVAL);
  }
  // Taking a flush error uses it up. It is done after the argument checks, so a malformed request
  // leaves the error for a later call to report.
  if (!call.ActFor(userInfo) || call.TakeFlushError(-EIO)) return call.err();
  return call.Run("Append", put.getKey(),
                  [&] { return apiCommonAppend(&put, call.inode(), shouldFlush, needResult); });
}

VEXA_TABLE_NATIVE(jint, IncrementRPC)
(JNIEnv* env, jclass, jlong, jlong filePtr, jobject incrObj, jboolean shouldFlush,
 jobject userInfo) {
  TableCall call(env, "IncrementRPC", filePtr);
  if (!call.OnTable(-EINVAL)) return call.err();
  if (!incrObj) {
    TRACE(JniCommon, ERROR, "Empty increment object received for table %s", call.tableName());
    return call.Fail(-EINVAL);
  }
  // Refused before the increment is read, since it can't work on a JSON table whatever it holds.
  if (call.isJson()) {
    TRACE(JniCommon, ERROR, "Increment is not allowed on json type table %s", call.tableName());
    return call.Fail(-EOPNOTSUPP);
  }
  VexaJniIncrement increment;
  if (increment.Read(env, incrObj, call.table()) != 0) return call.Fail(-EINVAL);
  // After the checks for the same reason as in AppendRPC: a bad request mustn't use up a flush
  // error.
  if (!call.ActFor(userInfo) || call.TakeFlushError(-EIO)) return call.err();
  return call.Run("Increment", increment.getKey(),
                  [&] { return apiCommonIncrement(&increment, call.inode(), shouldFlush); });
}

// Reports an error that is already waiting without flushing anything. Otherwise it flushes the
// buffers and takes the error that this may have left. A table without a puts object has nothing
// to flush and gives 0.
VEXA_TABLE_NATIVE(jint, FlushPuts)(JNIEnv* env, jclass, jlong, jlong filePtr) {
  TableCall call(env, "FlushPuts", filePtr);
  if (!call.OnTable(EINVAL)) return call.err();
  int err = call.file().TakeError();
  if (TablePuts* const puts = call.table().putsIfAny(); puts && !err) {
    puts->FlushPutBuffers();
    err = call.file().TakeError();
  }
  // Fail hands a 0 through, so success and failure share this return.
  return call.Fail(call.ForgetIfStale(err));
}

// Gives 0 both when the table can't be used and when it has no puts object, so Java can't tell
// these apart by the value.
VEXA_TABLE_NATIVE(jlong, GetLastUpdateTime)(JNIEnv* env, jclass, jlong filePtr) {
  TableCall call(env, "GetLastUpdateTime", filePtr);
  if (!call.OnTable(EINVAL)) return 0;
  const TablePuts* const puts = call.table().putsIfAny();
  return puts ? static_cast<jlong>(puts->lastUpdateTime()) : 0;
}
