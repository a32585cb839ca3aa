// Natives of com.vexa.fs.jni.VexaTableTools that scan tables. Java keeps a scanner as a
// number, until it closes it.
#include <algorithm>
#include <atomic>
#include <cerrno>
#include <memory>
#include <vector>

#include "fs/client/fileclient/cc/java/javahandles.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/client/fileclient/cc/java/jni_tablecall.h"
#include "fs/client/fileclient/cc/java/vexa_jni_get.h"
#include "fs/client/fileclient/cc/java/vexa_jni_result.h"
#include "fs/client/fileclient/cc/tables/scanner/scanapi.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

namespace {

// Keeps the table open, even if Java closes it first.
struct JavaScanner {
  const std::shared_ptr<Inode> table;
  Mutex mtx;  // held during a fetch: a scanner serves one at a time
  // Members are destroyed in reverse order, so the scanner goes before the table it reads.
  const std::unique_ptr<Scanner> scanner VEXA_PT_GUARDED_BY(mtx);
  int lostRowsErr VEXA_GUARDED_BY(mtx) = 0;  // fetched rows were lost: the scan can't go on
  std::atomic<bool> isClosing = false;       // the first close may fail because of lost puts
};

}  // namespace

// Returns the number of a new scanner, or 0 on failure, since a jlong handle leaves no room for an
// error code. Java passes the number to ScanNext and finally to ScannerClose.
VEXA_TABLE_NATIVE(jlong, GetScanner)
(JNIEnv* env, jclass, jlong, jlong filePtr, jobject scanObj, jobject userInfo) {
  TableCall call(env, "GetScanner", filePtr);
  if (!call.OnTable(EINVAL) || !call.ActFor(userInfo)) return 0;
  if (call.table().flushErrors().TakeNew()) {
    const Fid& fid = call.inode()->primaryFid();
    TRACE(JniCommon, ERROR,
          "Failing the scanner create operation for table %s because periodic flusher had errors "
          "on %u.%u.%u",
          call.tableName(), fid.cid, fid.cinum, fid.uniq);
    call.Fail(EIO);
    return 0;
  }
  VexaJniScan scan;
  if (const int err = scan.Read(env, scanObj, call.table())) {
    TRACE(JniCommon, ERROR, "Invalid scan request for table %s. Empty scan object received.",
          call.tableName());
    call.Fail(err);
    return 0;
  }
  std::unique_ptr<Scanner> scanner = apiCommonGetScanner(&scan, call.inode());
  if (!scanner) return 0;
  // The braces build the mutex in place; make_shared couldn't forward an empty pair of braces as
  // an argument.
  return JavaHandles<JavaScanner>::All().Add(
      std::shared_ptr<JavaScanner>(new JavaScanner{call.opened(), {}, std::move(scanner)}));
}

VEXA_TABLE_NATIVE(jint, ScanNext)
(JNIEnv* env, jclass, jlong, jlong filePtr, jlong scannerPtr, jint numRows,
 jobjectArray resultsArray, jobject userInfo) {
  TableCall call(env, "ScanNext", filePtr);
  if (!call.OnTable(-EINVAL) || !call.ActFor(userInfo) || call.TakeFlushError(-EIO)) {
    return call.err();
  }
  const auto opened = JavaHandles<JavaScanner>::All().Find(scannerPtr);
  // A number that Find knows is still refused if its scanner was opened on another table than the
  // one of this call.
  if (!opened || opened->table != call.opened() || !resultsArray) {
    TRACE(JniCommon, ERROR, "Invalid Scanner for table %s", call.tableName());
    return call.Fail(-EINVAL);
  }
  constexpr jint kMostRows = 32768;
  // Clamped before the cast, as a negative number would turn into a huge size. So -5 becomes 0 and
  // succeeds with no rows, and 100000 becomes 32768: Java may get fewer rows than it asked for.
  const auto most = static_cast<size_t>(std::clamp(numRows, 0, kMostRows));
  if (most == 0) return 0;
  std::vector<VexaJniResult> results;
  std::vector<ApiCommonResult*> list;
  // The list points into results, so the vector must never reallocate while it is filled. The loop
  // adds at most this many.
  results.reserve(most);
  list.reserve(most);
  for (size_t i = 0; i < most; ++i) {
    // Unlike in GetRPC, a null element fails the whole call. The scanner hasn't moved yet, so no
    // row is lost by it.
    if (!LocalRef<>(env, ElementOf(env, resultsArray, i))) {
      TRACE(JniCommon, ERROR, "Mismatch in number of rows in a scan request for table %s",
            call.tableName());
      return call.Fail(-EINVAL);
    }
    list.push_back(&results.emplace_back(env, resultsArray, i));
  }
  // Taken once the arguments are ready. A second thread on the same scanner waits here until the
  // fetch before it is done, and then sees its lostRowsErr.
  MutexLock lock(opened->mtx);
  if (opened->lostRowsErr) return call.Fail(opened->lostRowsErr);
  size_t count = 0;  // Java sees it by the results
  const int err = call.Run("Scan", {}, [&] {
    return TellScanError(apiCommonScanNext(list, call.inode(), opened->scanner.get(), &count));
  });
  // If a fetch fails after 7 rows, the scanner is past them but the call reports an error, so each
  // later ScanNext repeats that error. With a count of 0 nothing was skipped and Java may try
  // again.
  if (err && count > 0) opened->lostRowsErr = err;
  return err;
}

// When puts were lost, the first close returns -EIO and keeps the scanner registered, so Java has
// to close it once more. The second close skips that check and removes it.
VEXA_TABLE_NATIVE(jint, ScannerClose)
(JNIEnv* env, jclass, jlong, jlong filePtr, jlong scannerPtr) {
  TableCall call(env, "ScannerClose", filePtr);
  auto& scanners = JavaHandles<JavaScanner>::All();
  if (!call.inode() && scanners.Remove(scannerPtr)) return 0;  // its table was closed before
  if (!call.OnTable(-EINVAL)) return call.err();
  const auto scanner = scanners.Find(scannerPtr);
  // The order matters: exchange lets only the first close of a known scanner reach TakeError,
  // which would otherwise use up an error on every close.
  if (scanner && !scanner->isClosing.exchange(true) && call.file().TakeError()) {
    return call.Fail(-EIO);
  }
  // A fetch still running in another thread has its own shared pointer, so the scanner lives until
  // that fetch ends.
  scanners.Remove(scannerPtr);
  return 0;
}
