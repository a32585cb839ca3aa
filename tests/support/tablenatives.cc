#include "tests/support/tablenatives.h"

#include <cstdio>
#include <cstdlib>
#include <iterator>

#include "fs/client/fileclient/cc/async/java_vm.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"

// Their signatures are in the stand-in for the class.
#define NATIVES(DO)                                                                         \
  DO(GetRPC, "(JJ[Lcom/vexa/fs/jni/VexaGet;ZZLjava/lang/Object;)I")                         \
  DO(PutOrDeleteRPC, "(JJ[Lcom/vexa/fs/jni/VexaPut;ZZZLjava/lang/Object;)I")                \
  DO(AppendRPC, "(JJLcom/vexa/fs/jni/VexaPut;ZZLjava/lang/Object;)I")                       \
  DO(IncrementRPC, "(JJLjava/lang/Object;ZLjava/lang/Object;)I")                            \
  DO(CheckAndPutOrDeleteRPC, "(JJ[BZI[B[BLcom/vexa/fs/jni/VexaPut;ZLjava/lang/Object;)I")   \
  DO(UpdateAndGetRPC,                                                                       \
     "(JJ[BZZLjava/lang/Object;[B[Lcom/vexa/fs/jni/VexaPut;ZLjava/lang/Object;)I")          \
  DO(CheckAndMutateRPC,                                                                     \
     "(JJLjava/lang/Object;[Ljava/lang/Object;[I[BLjava/lang/Object;ZLjava/lang/Object;"    \
     "Ljava/lang/Object;)I")                                                                \
  DO(CheckAndReplaceOrDeleteRPC,                                                            \
     "(JJLjava/lang/Object;[Ljava/lang/Object;[I[BLjava/lang/Object;ZZLjava/lang/Object;"   \
     "Ljava/lang/Object;)I")                                                                \
  DO(UpdateRecordRPC,                                                                       \
     "(JJLjava/lang/Object;[Ljava/lang/Object;[I[BZLjava/lang/Object;Ljava/lang/Object;)I") \
  DO(GetScanner, "(JJLjava/lang/Object;Ljava/lang/Object;)J")                               \
  DO(ScanNext, "(JJJI[Lcom/vexa/fs/jni/VexaResult;Ljava/lang/Object;)I")                    \
  DO(ScannerClose, "(JJJ)I")                                                                \
  DO(FreeArena, "(JJJ)I")                                                                   \
  DO(FlushPuts, "(JJ)I")                                                                    \
  DO(GetLastUpdateTime, "(J)J")                                                             \
  DO(GetSchema, "(JJJ)[B")                                                                  \
  DO(GetColumnFamilyName, "(JJILjava/lang/Object;)Ljava/lang/String;")                      \
  DO(GetColumnFamilyId, "(JJLjava/lang/String;Ljava/lang/Object;)I")                        \
  DO(GetBulkLoader, "(JJ[BLjava/lang/Object;)J")                                            \
  DO(BulkLoaderAppend, "(JJJ[Lcom/vexa/fs/jni/VexaPut;Ljava/lang/Object;)I")                \
  DO(BulkLoaderAppendEncoded, "(JJJ[Lcom/vexa/fs/jni/EncodedPut;)I")                        \
  DO(BulkLoaderClose, "(JJJ)I")                                                             \
  DO(CreateJNISyncStateTracker, "(JJLjava/lang/Object;[[B[[BJ)I")                           \
  DO(CheckIndexSyncState, "(Ljava/lang/Object;J)I")                                         \
  DO(ReleaseJNISyncStateTracker, "(J)I")                                                    \
  DO(HasSecondaryIndex, "(JJ)Z")

#define DECLARE(name, signature) extern "C" void Java_com_vexa_fs_jni_VexaTableTools_##name();
NATIVES(DECLARE)

namespace vexa::test {

void RegisterTableNatives(JNIEnv* env) {
#define REGISTER(name, signature)                          \
  {const_cast<char*>(#name), const_cast<char*>(signature), \
   reinterpret_cast<void*>(&Java_com_vexa_fs_jni_VexaTableTools_##name)},
  const JNINativeMethod natives[] = {NATIVES(REGISTER)};
  fs::InitGlobalJVM(env);
  const jclass tools = env->FindClass("com/vexa/fs/jni/VexaTableTools");
  if (fs::CacheAndRefClass(env) == 0 && tools &&
      env->RegisterNatives(tools, natives, std::size(natives)) == 0) {
    return;
  }
  env->ExceptionDescribe();
  fputs("The natives of tables can't be registered\n", stderr);
  exit(1);
}

}  // namespace vexa::test
