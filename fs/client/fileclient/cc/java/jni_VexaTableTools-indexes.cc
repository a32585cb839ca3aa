// Natives of com.vexa.fs.jni.VexaTableTools that wait until indexes have what was put.
#include <cerrno>
#include <memory>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/java/indexsync.h"
#include "fs/client/fileclient/cc/java/javahandles.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/client/fileclient/cc/java/jni_tablecall.h"

using namespace vexa::fs;

using Trackers = JavaHandles<VexaJniIndexSyncStateTracker>;

// Pairs each start key with the end key at the same index, starts a tracker on those ranges and
// stores its number in the jniPtr field of jTracker. CheckIndexSyncState and
// ReleaseJNISyncStateTracker work from such a number alone.
VEXA_TABLE_NATIVE(jint, CreateJNISyncStateTracker)
(JNIEnv* env, jclass, jlong, jlong filePtr, jobject jTracker, jobjectArray jstartKeys,
 jobjectArray jendKeys, jlong maxTs) {
  TableCall call(env, "CreateJNISyncStateTracker", filePtr);
  constexpr int kMissing = 1;
  if (!call.OnTable(kMissing)) return call.err();
  const IndexSyncStateTrackerFieldsInfo* const ids =
      IndexSyncStateTrackerFieldsInfo::GetInfo(env, jTracker);
  if (!jTracker || !ids || !jstartKeys || !jendKeys) return call.Fail(EINVAL);
  const auto count = static_cast<size_t>(env->GetArrayLength(jstartKeys));
  // Keys pair up by index, so three start keys with two end keys fail with 1 before any key is
  // read.
  if (count != static_cast<size_t>(env->GetArrayLength(jendKeys))) return call.Fail(kMissing);
  std::vector<VexaJniIndexSyncStateTracker::KeyRange> ranges(count);
  for (size_t i = 0; i < count; ++i) {
    const LocalRef<jbyteArray> start(env, ElementOf(env, jstartKeys, i));
    const LocalRef<jbyteArray> end(env, ElementOf(env, jendKeys, i));
    // A null element fails here because FromJava refuses null arrays, while an empty array passes
    // and gives an empty key.
    if (!FromJava(env, start.get(), &ranges[i].start) ||
        !FromJava(env, end.get(), &ranges[i].end)) {
      return call.Fail(EINVAL);
    }
  }
  auto tracker = std::make_shared<VexaJniIndexSyncStateTracker>(call.inode(), maxTs);
  if (const int err = tracker->init(ranges)) return call.Fail(err);
  // Set last, so a call that fails earlier leaves the Java field as it was and registers no
  // tracker.
  env->SetLongField(jTracker, ids->JFID_jniPtr, Trackers::All().Add(std::move(tracker)));
  return 0;
}

VEXA_TABLE_NATIVE(jint, CheckIndexSyncState)(JNIEnv* env, jclass, jobject jTracker, jlong jniP) {
  const IndexSyncStateTrackerFieldsInfo* const ids =
      IndexSyncStateTrackerFieldsInfo::GetInfo(env, jTracker);
  // This shared pointer keeps the tracker alive through the check, even if another thread releases
  // its number meanwhile.
  const std::shared_ptr<VexaJniIndexSyncStateTracker> tracker = Trackers::All().Find(jniP);
  if (!jTracker || !ids || !tracker) return EINVAL;
  // Neither variable has a value until checkIndexState succeeds, so on an error both Java fields
  // must stay untouched.
  bool synced;
  int64_t estWaitMs;
  if (const int err = tracker->checkIndexState(&synced, &estWaitMs)) return err;
  env->SetBooleanField(jTracker, ids->JFID_haveIndexesSynced, synced);
  env->SetLongField(jTracker, ids->JFID_estimatedWaitMs, estWaitMs);
  return 0;
}

// The result of Remove is ignored, so Java gets 0 for an unknown number too.
VEXA_TABLE_NATIVE(jint, ReleaseJNISyncStateTracker)(JNIEnv*, jclass, jlong jniP) {
  Trackers::All().Remove(jniP);
  return 0;
}
