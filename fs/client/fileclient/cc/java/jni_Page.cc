// Natives of com.vexa.fs.jni.Page: the memory of the pages in which Java keeps file data. Java and
// the library work on the same memory, so that nothing is copied between them.
#include <jni.h>

#include <cerrno>
#include <unordered_set>

#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/common/mutex.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

#define PAGE_NATIVE(type, name) extern "C" JNIEXPORT type JNICALL Java_com_vexa_fs_jni_Page_##name

// The pages that Java has. A page that is given back twice may belong to somebody else by then.
static Mutex& lentMutex = *new Mutex;
static auto& lent VEXA_GUARDED_BY(lentMutex) = *new std::unordered_set<const void*>;

static void Lend(const void* page) {
  MutexLock lock(lentMutex);
  lent.insert(page);
}

static bool TakeBackPage(const void* page) {
  MutexLock lock(lentMutex);
  return lent.erase(page) > 0;
}

static void Free(uint8_t* page, bool forReadAhead) {
  if (forReadAhead && shmem.Contains(page, kPageSize)) {
    shmem.FreeRAPage(page);
  } else {
    FreeOnePage(page);
  }
}

static bool HasBuffer(JNIEnv* env, jobject page, const PageFieldsInfo& ids) {
  const jobject buffer = env->GetObjectField(page, ids.FID_bbuf);
  if (buffer) env->DeleteLocalRef(buffer);
  return buffer != nullptr;
}

// Returns whether the memory is from the shared segment. The page has no buffer afterwards when its
// size is wrong or memory is short.
PAGE_NATIVE(jboolean, allocateByteBuf)
(JNIEnv* env, jobject page, jint size, jboolean inShm, jboolean forReadAhead) {
  TRACE(JniCommon, DEBUG, " -- Enter JNI allocateByteBuf -- %d", size);
  const PageFieldsInfo* const ids = PageFieldsInfo::GetInfo(env, page);
  if (!ids || size < 0 || size > jint{kPageSize} || HasBuffer(env, page, *ids)) return JNI_FALSE;

  uint8_t* memory = nullptr;
  if (inShm) memory = forReadAhead ? shmem.AllocRAPage() : shmem.AllocPage();
  const bool isShared = memory != nullptr;
  if (!memory) memory = AllocOnePage();
  if (!memory) return JNI_FALSE;

  const jobject buffer = env->NewDirectByteBuffer(memory, size);
  if (ClearException(env) || !buffer) {
    Free(memory, forReadAhead);
    return JNI_FALSE;
  }
  Lend(memory);
  env->SetObjectField(page, ids->FID_bbuf, buffer);
  TRACE(JniCommon, DEBUG, " -- Exit JNI allocateByteBuf -- %d", size);
  return isShared;
}

// The memory's address tells where it belongs; the caller's `inShm` isn't needed.
PAGE_NATIVE(jint, releaseMemory)
(JNIEnv* env, jobject, jobject buffer, jboolean /*inShm*/, jboolean forReadAhead) {
  TRACE(JniCommon, DEBUG, " -- Enter JNI releaseMemory -- ");
  void* const memory = buffer ? env->GetDirectBufferAddress(buffer) : nullptr;
  if (TakeBackPage(memory)) Free(static_cast<uint8_t*>(memory), forReadAhead);
  TRACE(JniCommon, DEBUG, " -- Exit JNI releaseMemory -- ");
  return 0;
}

// Pages arrive decompressed.
PAGE_NATIVE(jint, decompress)(JNIEnv*, jobject) { return EOPNOTSUPP; }
