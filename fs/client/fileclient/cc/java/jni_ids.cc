/*
 * Finds the JNI ids of the Java classes, fields and methods that the natives use, and publishes
 * them through atomic pointers. For most records, GetInfo passes a fill function to BySample,
 * ByClass or ByName, which obtain the class, let fill look up the members through a Lookup, and
 * keep the result if nothing required was missing. Records are built outside any lock: threads may
 * race, a compare-and-exchange picks the winner, and the losers drop their global references. A
 * kept record is neither changed nor freed, so readers need only an acquire load. JavaClasses is
 * filled from tables instead, by CacheAndRefClass, which has to succeed before its ids can be
 * used.
 */
#include "fs/client/fileclient/cc/java/jni_ids.h"

#include <atomic>
#include <memory>
#include <string>

#include "baseutils/src/cc/jnisecurity.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

namespace {

// The JNI signature of a field of type String: L, the class name with slashes, then a semicolon.
// Leaving out the semicolon would make the lookups fail.
constexpr char kString[] = "Ljava/lang/String;";

// Looks up a class and its members. The first that is missing is traced, and ends the search.
class Lookup {
 public:
  // `record` is what gets filled, `java` the class that it is about.
  Lookup(JNIEnv* env, const char* record, const char* java)
      : env_(env), record_(record), java_(java) {}

  // The members are looked up in this class. Returns a global reference to it.
  jclass In(jclass local) {
    // A failed class lookup leaves a Java exception pending, and few JNI calls are allowed until
    // it is cleared, so this comes first. The local reference is used up here: callers must not
    // touch it afterwards.
    if (!ClearException(env_) && local) {
      class_ = static_cast<jclass>(env_->NewGlobalRef(local));
      env_->DeleteLocalRef(local);
    }
    // Also false when NewGlobalRef returned null for lack of memory. Field and Method then do
    // nothing, so a fill function can run without testing the class itself.
    ok_ = class_ != nullptr;
    if (!ok_) TRACE(JniCommon, ERROR, "%s: Unable to obtain the %s class", record_, java_);
    return class_;
  }
  // Finds instance fields, inherited ones included. After an earlier failure *id is left as it
  // was, which is null in a freshly made record.
  void Field(jfieldID* id, const char* name, const char* signature) {
    if (ok_) *id = Check(env_->GetFieldID(class_, name, signature), name, "field");
  }
  void Method(jmethodID* id, const char* name, const char* signature) {
    if (ok_) *id = Check(env_->GetMethodID(class_, name, signature), name, "method");
  }

  // False before In is called, and again from the first missing class or member on; nothing sets
  // it back to true except another call of In.
  bool ok() const { return ok_; }

 private:
  // Serves both jfieldID and jmethodID. The id was already fetched when this runs, so the
  // exception being tested is the one from that lookup.
  template <typename Id>
  Id Check(Id id, const char* name, const char* kind) {
    // A missing member raises NoSuchFieldError or NoSuchMethodError. It is cleared so that the
    // native can go on making JNI calls and doesn't throw it in the Java caller.
    ok_ = !ClearException(env_);
    if (ok_) return id;
    TRACE(JniCommon, ERROR, "%s: Unable to obtain %s %s ID of the %s class from Java", record_,
          name, kind, java_);
    return nullptr;
  }

  // Valid only on the thread that it belongs to, so a Lookup is made on the stack for one build
  // and isn't shared.
  JNIEnv* const env_;
  const char* const record_;
  const char* const java_;
  jclass class_ = nullptr;
  bool ok_ = false;
};

// Returns the process's record of this type, built by `fill` on first use. Threads that come at the
// same time may each build one, as no lock can be held while Java code runs: the first is kept.
// Null when something is missing. That isn't kept: the machine may just have been out of memory.
template <typename Ids, typename FindClass, typename Fill>
const Ids* GetOrBuild(JNIEnv* env, const char* record, const char* java, FindClass findClass,
                      Fill fill) {
  // One per combination of template arguments. As each fill function is a lambda with a type of
  // its own, each GetInfo that comes here gets its own pointer.
  static std::atomic<const Ids*> known{nullptr};
  // Pairs with the exchange below: a thread that sees the pointer also sees the ids written before
  // it was published.
  const Ids* found = known.load(std::memory_order_acquire);
  if (found) return found;
  // The parentheses of make_unique zero the record first, so ids that fill doesn't reach are null
  // and not garbage.
  auto ids = std::make_unique<Ids>();
  Lookup lookup(env, record, java);
  // The class must be set before fill runs, because the members are looked up in it. If it is
  // null, fill is still called, and has to cope with that.
  ids->javaClass = lookup.In(findClass());
  fill(lookup, *ids);
  // With a failed lookup the exchange is skipped and found is still null. If another thread was
  // first, the exchange fails and writes that thread's record into found. So the last line returns
  // the right thing in both cases.
  if (lookup.ok() && known.compare_exchange_strong(found, ids.get(), std::memory_order_acq_rel)) {
    return ids.release();
  }
  // Reached after a failure or a lost race. The unique_ptr frees the record, but not the global
  // reference, which would keep the class loaded for good.
  if (ids->javaClass) env->DeleteGlobalRef(ids->javaClass);
  return found;
}

// The name in `java` is used just for traces here; the class comes from the object. Only the first
// successful call looks at that class: later objects aren't compared with it, so they must have
// the same fields, as declared by the same class.
template <typename Ids, typename Fill>
const Ids* BySample(JNIEnv* env, const char* record, const char* java, jobject sample, Fill fill) {
  // Tested before the stored record, so a null object gives null even when the record exists.
  // GetObjectClass must not be called with null.
  if (!sample) return nullptr;
  return GetOrBuild<Ids>(env, record, java, [=] { return env->GetObjectClass(sample); }, fill);
}

// For types of which programs have several classes: a record for each. They are never removed.
template <typename Ids, typename Fill>
const Ids* ByClass(JNIEnv* env, const char* record, const char* java, jobject object, Fill fill) {
  // A node of a singly linked list. Once it is published its contents stay fixed and it isn't
  // freed, so other threads can walk the list without a lock, and pointers to its ids stay good.
  struct Known {
    Ids ids;
    Known* next = nullptr;
  };
  static std::atomic<Known*> first{nullptr};
  if (!object) return nullptr;
  // Needed on each call, even when the record is known, to tell which record it is.
  const LocalRef<jclass> type(env, env->GetObjectClass(object));
  std::unique_ptr<Known> made;
  // Each round searches from the current head. When the exchange below fails, it stores the new
  // head here, so the next round sees what other threads have added and the same class isn't added
  // twice.
  for (Known* head = first.load(std::memory_order_acquire);;) {
    for (const Known* known = head; known; known = known->next) {
      // Two references to one class can have different values, so comparing the pointers wouldn't
      // do. The match is exact: a derived class gets its own record.
      if (!env->IsSameObject(type.get(), known->ids.javaClass)) continue;
      if (made) env->DeleteGlobalRef(made->ids.javaClass);  // another thread was faster
      return &known->ids;
    }
    // Done at most once per call. If the exchange fails because a record of another class was
    // added, the finished record is kept for the next round.
    if (!made) {
      made = std::make_unique<Known>();
      Lookup lookup(env, record, java);
      // In deletes the local reference that it is given, while `type` is still needed for
      // comparing in later rounds and deletes its own. Hence a second reference.
      made->ids.javaClass = lookup.In(static_cast<jclass>(env->NewLocalRef(type.get())));
      fill(lookup, made->ids);
      // Nothing is added to the list, so the next object of this class goes through the whole
      // lookup again, and is traced again.
      if (!lookup.ok()) {
        if (made->ids.javaClass) env->DeleteGlobalRef(made->ids.javaClass);
        return nullptr;
      }
    }
    // Must be set before the exchange, since other threads may follow it right after. Say the list
    // is A, and two threads add B. The first makes it B, A. The second fails, gets B as head,
    // finds its class there, and drops its own record.
    made->next = head;
    if (first.compare_exchange_strong(head, made.get(), std::memory_order_acq_rel)) {
      // The list owns the record from here on.
      return &made.release()->ids;
    }
  }
}

// Here `java` is part of the lookup and not just trace text: "IPPort" is searched as
// com/vexa/fs/jni/IPPort. FindClass uses the class loader of the Java code that called the native,
// so on a thread without such code the first call may fail, while later ones find the stored
// record.
template <typename Ids, typename Fill>
const Ids* ByName(JNIEnv* env, const char* record, const char* java, Fill fill) {
  const auto findClass = [=] {
    return env->FindClass((std::string("com/vexa/fs/jni/") + java).c_str());
  };
  return GetOrBuild<Ids>(env, record, java, findClass, fill);
}

}  // namespace

const KVFieldsInfo* KVFieldsInfo::GetInfo(JNIEnv* env, jobject keyValue) {
  const auto fill = [](Lookup& in, KVFieldsInfo& ids) {
    in.Field(&ids.FID_KVtimestamp, "timestamp", "J");
    in.Field(&ids.FID_KVbytebuf, "serializedKeyValue", "[B");
    in.Field(&ids.FID_KVcoffset, "columnOff", "I");
    in.Field(&ids.FID_KVclength, "columnLen", "I");
    in.Field(&ids.FID_KVvoffset, "valueOff", "I");
    in.Field(&ids.FID_KVvlength, "valueLen", "I");
    in.Field(&ids.FID_KVvalue, "value", "[B");
    in.Field(&ids.FID_KVqualifier, "qualifier", "[B");
    in.Field(&ids.FID_KVfirstCell, "firstCell", "Z");
    in.Field(&ids.FID_KVlastCell, "lastCell", "Z");
    in.Field(&ids.FID_KVdeleteColumn, "deleteColumn", "Z");
  };
  return BySample<KVFieldsInfo>(env, "KVFieldsInfo", "VexaKeyValue", keyValue, fill);
}

// The put serves only for the null test; its class isn't looked at.
const PutFieldsInfo* PutFieldsInfo::GetInfo(JNIEnv* env, jobject put) {
  const auto fill = [](Lookup& in, PutFieldsInfo& ids) {
    in.Field(&ids.FID_PUTkeyvals, "keyvals", "[Lcom/vexa/fs/jni/VexaKeyValue;");
    in.Field(&ids.FID_PUTnumCells, "numCells", "I");
    in.Field(&ids.FID_PUTnumFamilies, "numFamilies", "I");
    in.Field(&ids.FID_PUTkey, "key", "[B");
    in.Field(&ids.FID_PUTfamilies, "families", "[I");
    in.Field(&ids.FID_PUTcellsPerFamily, "cellsPerFamily", "[I");
    in.Field(&ids.FID_PUTrowTotalBytes, "rowTotalBytes", "J");
    in.Field(&ids.FID_PUTstatus, "status", "I");
    in.Field(&ids.FID_PUTtype, "type", "B");
    in.Field(&ids.FID_PUTrowTimeStamp, "rowTimeStamp", "J");
    in.Field(&ids.FID_PUTnext, "next", "Lcom/vexa/fs/jni/VexaPut;");
    in.Field(&ids.FID_PUTtableUuid, "tableUuid", "[B");
    in.Field(&ids.FID_PUTisEncoded, "isEncoded", "Z");
    in.Field(&ids.FID_PUTencBuffers, "encBuffers", "[Ljava/nio/ByteBuffer;");
    in.Field(&ids.FID_PUTencPositions, "encPositions", "[I");
    in.Field(&ids.FID_PUTencLimits, "encLimits", "[I");
    // The one method of this record, without arguments or result. It is the reason for the lookup
    // by name, as field ids alone would also work for derived classes.
    in.Method(&ids.JMID_done, "done", "()V");
  };
  // Looked up by name: a method of a class that the program has derived wouldn't work for other
  // puts.
  return put ? ByName<PutFieldsInfo>(env, "PutFieldsInfo", "VexaPut", fill) : nullptr;
}

const EncodedPutFieldsInfo* EncodedPutFieldsInfo::GetInfo(JNIEnv* env, jobject put) {
  const auto fill = [](Lookup& in, EncodedPutFieldsInfo& ids) {
    in.Field(&ids.FID_key, "key", "[B");
    in.Field(&ids.FID_familyIdList, "familyIdList", "[I");
    in.Field(&ids.FID_recordList, "recordList", "[Ljava/nio/ByteBuffer;");
    in.Field(&ids.FID_nFamilies, "nFamilies", "I");
  };
  // "encoded put" isn't a class name: it just says in traces what was being looked up.
  return BySample<EncodedPutFieldsInfo>(env, "EncodedPutFieldsInfo", "encoded put", put, fill);
}

// The row constraint and the result are objects of their own. This record gives the ids to reach
// them; their fields need RCFieldsInfo and ResultFieldsInfo.
const GetFieldsInfo* GetFieldsInfo::GetInfo(JNIEnv* env, jobject get) {
  const auto fill = [](Lookup& in, GetFieldsInfo& ids) {
    in.Field(&ids.FID_GETrowConstraint, "rowConstraint", "Lcom/vexa/fs/jni/VexaRowConstraint;");
    in.Field(&ids.FID_GETkey, "key", "[B");
    in.Field(&ids.FID_GETresult, "result", "Lcom/vexa/fs/jni/VexaResult;");
    in.Field(&ids.FID_GETarenaAddr, "arenaAddr", "J");
    in.Field(&ids.FID_GETfilter, "filter", "[B");
    in.Field(&ids.FID_GETisEncoded, "isEncodedResult", "Z");
  };
  return BySample<GetFieldsInfo>(env, "GetFieldsInfo", "VexaGet", get, fill);
}

const ResultFieldsInfo* ResultFieldsInfo::GetInfo(JNIEnv* env, jobject result) {
  const auto fill = [](Lookup& in, ResultFieldsInfo& ids) {
    in.Field(&ids.FID_RESULTbufBytes, "bufBytes", "[B");
    in.Field(&ids.FID_RESULTbufSize, "bufSize", "I");
    in.Field(&ids.FID_RESULTkeyLength, "keyLength", "I");
    in.Field(&ids.FID_RESULTfamilyOffsets, "familyOffsets", "[I");
    in.Field(&ids.FID_RESULTcfIds, "cfIds", "[I");
  };
  return BySample<ResultFieldsInfo>(env, "ResultFieldsInfo", "VexaResult", result, fill);
}

const ScanFieldsInfo* ScanFieldsInfo::GetInfo(JNIEnv* env, jobject scan) {
  const auto fill = [](Lookup& in, ScanFieldsInfo& ids) {
    in.Field(&ids.FID_SCANrowConstraint, "rowConstraint", "Lcom/vexa/fs/jni/VexaRowConstraint;");
    in.Field(&ids.FID_SCANstartRow, "startRow", "[B");
    in.Field(&ids.FID_SCANstopRow, "stopRow", "[B");
    in.Field(&ids.FID_SCANbatch, "batch", "I");
    in.Field(&ids.FID_SCANcaching, "caching", "I");
    in.Field(&ids.FID_SCANfilter, "filter", "[B");
    in.Field(&ids.FID_SCANshouldFlush, "shouldFlush", "Z");
    in.Field(&ids.FID_SCANshouldDecompress, "shouldDecompress", "Z");
  };
  return BySample<ScanFieldsInfo>(env, "ScanFieldsInfo", "VexaScan", scan, fill);
}

const RCFieldsInfo* RCFieldsInfo::GetInfo(JNIEnv* env, jobject rowConstraint) {
  const auto fill = [](Lookup& in, RCFieldsInfo& ids) {
    in.Field(&ids.FID_RCfamilies, "families", "[I");
    in.Field(&ids.FID_RCcolumnsPerFamily, "columnsPerFamily", "[I");
    // An array of byte arrays, byte[][] in Java.
    in.Field(&ids.FID_RCcolumns, "columns", "[[B");
    in.Field(&ids.FID_RCnumFamilies, "numFamilies", "I");
    in.Field(&ids.FID_RCnumColumns, "numColumns", "I");
    in.Field(&ids.FID_RCmaxVersions, "maxVersions", "I");
    in.Field(&ids.FID_RCminStamp, "minStamp", "J");
    in.Field(&ids.FID_RCmaxStamp, "maxStamp", "J");
    in.Field(&ids.FID_RCgetDeletes, "getDeletes", "Z");
    in.Field(&ids.FID_RCidOnlyProjection, "idOnlyProjection", "Z");
    in.Field(&ids.FID_RCreadAllCfs, "readAllCfs", "Z");
    in.Field(&ids.FID_RCcomponentsOrdinalProjected, "componentsOrdinalProjected", "[I");
    in.Field(&ids.FID_RCnumComponentsOrdinalProjected, "numComponentsOrdinalProjected", "I");
    in.Field(&ids.FID_RCreadAllComponents, "readAllComponents", "Z");
  };
  return BySample<RCFieldsInfo>(env, "RCFieldsInfo", "VexaRowConstraint", rowConstraint, fill);
}

const IncFieldsInfo* IncFieldsInfo::GetInfo(JNIEnv* env, jobject increment) {
  const auto fill = [](Lookup& in, IncFieldsInfo& ids) {
    in.Field(&ids.FID_INCRrowConstraint, "rowConstraint", "Lcom/vexa/fs/jni/VexaRowConstraint;");
    in.Field(&ids.FID_INCRkey, "key", "[B");
    in.Field(&ids.FID_INCRdeltas, "deltas", "[J");
    in.Field(&ids.FID_INCRnewValues, "newValues", "[J");
    in.Field(&ids.FID_INCRtimestamp, "timestamp", "J");
  };
  return BySample<IncFieldsInfo>(env, "IncFieldsInfo", "VexaIncrement", increment, fill);
}

const UpdateAndGetFieldsInfo* UpdateAndGetFieldsInfo::GetInfo(JNIEnv* env, jobject updateAndGet) {
  const auto fill = [](Lookup& in, UpdateAndGetFieldsInfo& ids) {
    in.Field(&ids.FID_UAGstatus, "status", "I");
    in.Field(&ids.FID_UAGnumSuccess, "numSuccess", "I");
    in.Field(&ids.FID_UAGnumFailed, "numFailed", "I");
    // A Java byte, unlike status and the counts, which are ints. The accessor used with an id must
    // fit its type: GetByteField here, GetIntField there.
    in.Field(&ids.FID_UAGopType, "opType", "B");
    in.Field(&ids.FID_UAGconditionSuccess, "conditionSuccess", "Z");
  };
  return BySample<UpdateAndGetFieldsInfo>(env, "UpdateAndGetFieldsInfo", "VexaUpdateAndGet",
                                          updateAndGet, fill);
}

const IndexSyncStateTrackerFieldsInfo* IndexSyncStateTrackerFieldsInfo::GetInfo(JNIEnv* env,
                                                                                jobject tracker) {
  const auto fill = [](Lookup& in, IndexSyncStateTrackerFieldsInfo& ids) {
    in.Field(&ids.JFID_estimatedWaitMs, "estimatedWaitMs", "J");
    in.Field(&ids.JFID_jniPtr, "jniPtr", "J");
    in.Field(&ids.JFID_haveIndexesSynced, "haveIndexesSynced", "Z");
  };
  return BySample<IndexSyncStateTrackerFieldsInfo>(env, "IndexSyncStateTrackerFieldsInfo",
                                                   "IndexSyncStateTracker", tracker, fill);
}

// Methods are called on these objects, and a method id is good only for the class it was found in
// and those derived from it. With several unrelated classes, one shared record wouldn't do. Each
// class must have all of these members.
const UGIFieldsInfo* UGIFieldsInfo::GetInfo(JNIEnv* env, jobject userInfo) {
  const auto fill = [](Lookup& in, UGIFieldsInfo& ids) {
    in.Field(&ids.JFID_UGIuserName, "userName", kString);
    in.Field(&ids.JFID_UGIfullUserName, "fullUserName", kString);
    in.Method(&ids.JMID_IsImpersonatedUser, "IsImpersonatedUser", "()Z");
    in.Method(&ids.JMID_SetUserID, "SetUserID", "(I)V");
    in.Method(&ids.JMID_GetUserID, "GetUserID", "()I");
    in.Method(&ids.JMID_SetGroupIDList, "SetGroupIDList", "([I)V");
    in.Method(&ids.JMID_GetGroupIDList, "GetGroupIDList", "()[I");
    in.Method(&ids.JMID_SetEncryptedImpersonationMsg, "SetEncryptedImpersonationMsg", "([B)V");
    in.Method(&ids.JMID_GetEncryptedImpersonationMsg, "GetEncryptedImpersonationMsg", "()[B");
  };
  return ByClass<UGIFieldsInfo>(env, "UGIFieldsInfo", "VexaUserInfo", userInfo, fill);
}

const ErrorValueFieldsInfo* ErrorValueFieldsInfo::GetInfo(JNIEnv* env, jobject errorValue) {
  // The Lookup is ignored on purpose: a field missing there would fail the record, while here each
  // one may be missing. The record is kept as soon as the class is found.
  const auto fill = [env](Lookup&, ErrorValueFieldsInfo& ids) {
    // Unlike the methods of Lookup, a direct GetFieldID doesn't cope with a null class.
    if (!ids.javaClass) return;
    const auto optional = [&](const char* name, const char* signature) {
      const jfieldID id = env->GetFieldID(ids.javaClass, name, signature);
      // Clearing after each field matters, as the next GetFieldID must not run with an exception
      // pending. For a class that has just "error", the first id is set, the other four are null,
      // and nothing is traced.
      return ClearException(env) ? nullptr : id;
    };
    ids.FID_errorVal = optional("error", "I");
    ids.FID_securityPolicyId = optional("securityPolicyId", "I");
    ids.FID_errorValFilePtr = optional("fileptr", "J");
    ids.FID_errorValFidStr = optional("fid", kString);
    ids.FID_errorValTrailPath = optional("trailpath", kString);
  };
  return ByClass<ErrorValueFieldsInfo>(env, "ErrorValueFieldsInfo", "error value", errorValue,
                                       fill);
}

const ThreadMethodsInfo* ThreadMethodsInfo::GetInfo(JNIEnv* env) {
  const auto fill = [env](Lookup& in, ThreadMethodsInfo& ids) {
    in.Method(&ids.JMID_getId, "getId", "()J");
    // Stops when the class or getId is missing; the calls below use the class directly.
    if (!in.ok()) return;
    ids.JMID_currentThread =
        env->GetStaticMethodID(ids.javaClass, "currentThread", "()Ljava/lang/Thread;");
    ids.JMID_isVirtual = env->GetMethodID(ids.javaClass, "isVirtual", "()Z");
    // Where Thread has no isVirtual, the lookup throws. Clearing that here, without telling the
    // Lookup, keeps the record with a null id, so callers must test JMID_isVirtual before using
    // it.
    ClearException(env);
  };
  // Not ByName, which would put the package of the client's classes in front.
  const auto findClass = [env] { return env->FindClass("java/lang/Thread"); };
  return GetOrBuild<ThreadMethodsInfo>(env, "ThreadMethodsInfo", "Thread", findClass, fill);
}

const InodeAttrFieldsInfo* InodeAttrFieldsInfo::GetInfo(JNIEnv* env, jobject inodeAttr) {
  const auto fill = [](Lookup& in, InodeAttrFieldsInfo& ids) {
    in.Field(&ids.FID_cid, "cid", "I");
    in.Field(&ids.FID_cinum, "cinum", "I");
    in.Field(&ids.FID_uniq, "uniq", "I");
    in.Field(&ids.FID_filesize, "filesize", "J");
    in.Field(&ids.FID_chunksize, "chunksize", "J");
    in.Field(&ids.FID_compress, "compress", "Z");
    in.Field(&ids.FID_filePtr, "filePtr", "J");
  };
  return BySample<InodeAttrFieldsInfo>(env, "InodeAttrFieldsInfo", "InodeAttributes", inodeAttr,
                                       fill);
}

const SecondaryFidFieldsInfo* SecondaryFidFieldsInfo::GetInfo(JNIEnv* env, jobject secondaryFid) {
  const auto fill = [](Lookup& in, SecondaryFidFieldsInfo& ids) {
    in.Field(&ids.FID_cid, "cid", "I");
    in.Field(&ids.FID_cinum, "cinum", "I");
    in.Field(&ids.FID_uniq, "uniq", "I");
    in.Field(&ids.FID_offset, "offset", "J");
  };
  return BySample<SecondaryFidFieldsInfo>(env, "SecondaryFidFieldsInfo", "secondary fid",
                                          secondaryFid, fill);
}

const PageFieldsInfo* PageFieldsInfo::GetInfo(JNIEnv* env, jobject page) {
  const auto fill = [](Lookup& in, PageFieldsInfo& ids) {
    // The signature names the declared type of the field, so it holds for direct and heap buffers
    // alike.
    in.Field(&ids.FID_bbuf, "bbuf", "Ljava/nio/ByteBuffer;");
    in.Field(&ids.FID_validStart, "validStart", "I");
    in.Field(&ids.FID_validLen, "validLen", "I");
    in.Field(&ids.FID_pageId, "pageId", "J");
  };
  return BySample<PageFieldsInfo>(env, "PageFieldsInfo", "Page", page, fill);
}

const RpcContextFieldsInfo* RpcContextFieldsInfo::GetInfo(JNIEnv* env, jobject callContext) {
  // A class that lacks even one of these fields gives null, and not a record with gaps, so callers
  // that got a record needn't test single ids.
  const auto fill = [](Lookup& in, RpcContextFieldsInfo& ids) {
    in.Field(&ids.FID_binding, "binding", "J");
    in.Field(&ids.FID_context, "context", "J");
    in.Field(&ids.FID_peerIp, "peerIp", "[B");
    in.Field(&ids.FID_peerPort, "peerPort", "I");
    in.Field(&ids.FID_programId, "programId", "I");
    in.Field(&ids.FID_procedureId, "procedureId", "I");
    in.Field(&ids.FID_bindingEpoch, "bindingEpoch", "I");
    in.Field(&ids.FID_allowsImpersonation, "allowsImpersonation", "Z");
    in.Field(&ids.FID_isCrossClusterCall, "isCrossClusterCall", "Z");
    in.Field(&ids.FID_credsArray, "credsArray", "[B");
    in.Field(&ids.FID_isLocal, "isLocal", "Z");
    in.Field(&ids.FID_seqNum, "seqNum", "J");
    in.Field(&ids.FID_serverIdx, "serverIdx", "I");
  };
  return BySample<RpcContextFieldsInfo>(env, "RpcContextFieldsInfo", "call context", callContext,
                                        fill);
}

const IPPortFieldsInfo* IPPortFieldsInfo::GetInfo(JNIEnv* env) {
  const auto fill = [](Lookup& in, IPPortFieldsInfo& ids) {
    // <init> is the JNI name of a constructor, and its result is written as V. The natives need it
    // with javaClass to make the object, so there is no sample object to take the class from.
    in.Method(&ids.JMID_Ctor, "<init>", "()V");
    in.Field(&ids.JFID_ips, "ips", "[[B");
    in.Field(&ids.JFID_port, "port", "I");
  };
  return ByName<IPPortFieldsInfo>(env, "IPPortFieldsInfo", "IPPort", fill);
}

const GatewaySourceFieldsInfo* GatewaySourceFieldsInfo::GetInfo(JNIEnv* env) {
  const auto fill = [](Lookup& in, GatewaySourceFieldsInfo& ids) {
    in.Method(&ids.JMID_Ctor, "<init>", "()V");
    in.Field(&ids.JFID_source, "source", "I");
  };
  return ByName<GatewaySourceFieldsInfo>(env, "GatewaySourceFieldsInfo", "GatewaySource", fill);
}

const OndrelProducerResultInfo* OndrelProducerResultInfo::GetInfo(JNIEnv* env) {
  // There are no members to find: the record holds just the global reference to the class.
  return ByName<OndrelProducerResultInfo>(env, "OndrelProducerResultInfo", "OndrelProducerResult",
                                          [](Lookup&, OndrelProducerResultInfo&) {});
}

const VexaSecurityPolicyFieldsInfo* VexaSecurityPolicyFieldsInfo::GetInfo(JNIEnv* env) {
  const auto fill = [](Lookup& in, VexaSecurityPolicyFieldsInfo& ids) {
    // Takes an int and a String. Arguments passed to NewObject must follow this order, as JNI
    // doesn't check them against the signature.
    in.Method(&ids.JMID_Ctor, "<init>", "(ILjava/lang/String;)V");
    in.Field(&ids.JFID_policyID, "policyID", "I");
    in.Field(&ids.JFID_policyName, "policyName", kString);
  };
  return ByName<VexaSecurityPolicyFieldsInfo>(env, "VexaSecurityPolicyFieldsInfo",
                                              "VexaSecurityPolicy", fill);
}

const VexaDataMask* VexaDataMask::GetInfo(JNIEnv* env) {
  const auto fill = [](Lookup& in, VexaDataMask& ids) {
    in.Method(&ids.JMID_Ctor, "<init>",
              "(ILjava/lang/String;Ljava/lang/String;[Ljava/lang/String;)V");
    in.Field(&ids.JFID_id, "id", "I");
    in.Field(&ids.JFID_name, "name", kString);
    in.Field(&ids.JFID_descr, "descr", kString);
    in.Field(&ids.JFID_app, "app", "[Ljava/lang/String;");
  };
  return ByName<VexaDataMask>(env, "VexaDataMask", "VexaDataMask", fill);
}

const OndrelNativeDataFieldsInfo* OndrelNativeDataFieldsInfo::GetInfo(JNIEnv* env) {
  const auto fill = [](Lookup& in, OndrelNativeDataFieldsInfo& ids) {
    in.Method(&ids.JMID_Ctor, "<init>", "()V");
    in.Field(&ids.FID_NATIVEDATAlongData, "long_data", "[J");
    in.Field(&ids.FID_NATIVEDATAbyteData, "byte_data", "[B");
  };
  return ByName<OndrelNativeDataFieldsInfo>(env, "OndrelNativeDataFieldsInfo", "NativeData", fill);
}

// ---- Classes to build objects of

static std::atomic<const JavaClasses*> javaClasses{nullptr};

// The acquire load makes the fields visible that were filled before the pointer was published.
// Callers must be ready for null.
const JavaClasses* JavaClasses::Get() { return javaClasses.load(std::memory_order_acquire); }

// Each row says which member of JavaClasses receives the reference. The same table drives the
// lookup and the cleanup, so a class added here is also released when a lookup fails.
static constexpr struct {
  jclass JavaClasses::* ref;
  const char* package;
  const char* name;
  // Rows with three values leave this false, which makes the class required. JNIFsStatus and
  // JNIFileTierStatus set it: without them the client still opens.
  bool optional = false;
} kClasses[] = {
    {&JavaClasses::JNIFileStatusClass, "com/vexa/fs/jni/", "JNIFileStatus"},
    {&JavaClasses::vexablockLocationClass, "com/vexa/fs/jni/", "JNIBlockLocation"},
    {&JavaClasses::inodeAttrClass, "com/vexa/fs/jni/", "InodeAttributes"},
    {&JavaClasses::stringClass, "java/lang/", "String"},
    {&JavaClasses::fsStatusClass, "com/vexa/fs/jni/", "JNIFsStatus", true},
    {&JavaClasses::bytebufferClass, "java/nio/", "ByteBuffer"},
    {&JavaClasses::bufferClass, "java/nio/", "Buffer"},
    {&JavaClasses::fileTierStatusClass, "com/vexa/fs/jni/", "JNIFileTierStatus", true},
};

// All of these are required. position and limit are declared in Buffer, but GetMethodID also
// searches the superclasses, so ByteBuffer serves for all five.
static constexpr struct {
  jmethodID JavaClasses::* id;
  const char* name;
  const char* signature;
} kByteBufferMethods[] = {
    {&JavaClasses::bytebufferArrayMethod, "array", "()[B"},
    {&JavaClasses::bytebufferIsDirectMethod, "isDirect", "()Z"},
    {&JavaClasses::bytebufferArrayOffsetMethod, "arrayOffset", "()I"},
    {&JavaClasses::bytebufferPositionMethod, "position", "()I"},
    {&JavaClasses::bytebufferLimitMethod, "limit", "()I"},
};

// Gives null for a null class or a missing method, without a trace, and leaves it to the caller
// whether that matters.
static jmethodID FindMethod(JNIEnv* env, jclass javaClass, const char* name,
                            const char* signature) {
  const jmethodID id = javaClass ? env->GetMethodID(javaClass, name, signature) : nullptr;
  return ClearException(env) ? nullptr : id;
}

// May return false with some references already made. They stay in `classes`, and the caller has
// to delete them.
static bool FindClasses(JNIEnv* env, JavaClasses* classes) {
  for (const auto& c : kClasses) {
    const jclass local = env->FindClass((std::string(c.package) + c.name).c_str());
    if (ClearException(env) || !local) {
      // Optional classes are traced too, so this message alone doesn't mean that opening failed.
      TRACE(JniCommon, ERROR, "Could not find %s class", c.name);
      if (c.optional) continue;
      return false;
    }
    // A local reference ends when the native returns to Java, and can't be used on other threads.
    // The stored one must be global.
    classes->*c.ref = static_cast<jclass>(env->NewGlobalRef(local));
    env->DeleteLocalRef(local);
    if (classes->*c.ref) continue;
    TRACE(JniCommon, ERROR, "Could not create global ref for %s Class", c.name);
    if (!c.optional) return false;
  }
  for (const auto& m : kByteBufferMethods) {
    classes->*m.id = FindMethod(env, classes->bytebufferClass, m.name, m.signature);
    if (classes->*m.id) continue;
    TRACE(JniCommon, ERROR, "Could not find java ByteBuffer's %s() method.", m.name);
    return false;
  }
  // From here on a null id isn't a failure: a client whose class has another constructor can still
  // open. Whoever builds such an object has to test the id first. The signatures must match in
  // full, so one added argument in Java makes the id null.
  classes->JNIFileStatusCtor = FindMethod(
      env, classes->JNIFileStatusClass, "<init>",
      "(JZZZIJJJSLjava/lang/String;Ljava/lang/String;Ljava/lang/String;Ljava/lang/String;"
      "Ljava/lang/String;ZLjava/lang/String;ZIIILjava/lang/String;IIIIZZILjava/lang/String;"
      "Ljava/lang/String;IIIIIJJJZ)V");
  classes->JNIFileStatusCtor2 =
      FindMethod(env, classes->JNIFileStatusClass, "<init>",
                 "(IIILjava/lang/String;Ljava/lang/String;ZZJJJLjava/lang/String;)V");
  classes->fsStatusCtor = FindMethod(env, classes->fsStatusClass, "<init>", "(JJJ)V");
  classes->blockLocationCtor =
      FindMethod(env, classes->vexablockLocationClass, "<init>",
                 "([Ljava/lang/String;[Ljava/lang/String;Ljava/lang/String;JJIIIJ)V");
  // The argument types come in the same order as the fields in InodeAttrFieldsInfo: three ints,
  // two longs, a boolean, a long.
  classes->inodeAttrCtor = FindMethod(env, classes->inodeAttrClass, "<init>", "(IIIJJZJ)V");
  // Its class is optional. If it wasn't found, FindMethod gets null and returns null, as for
  // fsStatusCtor above.
  classes->fileTierStatusCtor = FindMethod(env, classes->fileTierStatusClass, "<init>",
                                           "(ILjava/lang/String;JJJLjava/lang/String;IIII)V");
  return true;
}

int CacheAndRefClass(JNIEnv* env) {
  if (!JavaClasses::Get()) {
    auto classes = std::make_unique<JavaClasses>();
    const bool found = FindClasses(env, classes.get());
    const JavaClasses* none = nullptr;  // unless another thread was faster
    // Succeeds only if no record was published yet. From then on other threads may be using it, so
    // ownership is given up and the record lives as long as the process.
    if (found && javaClasses.compare_exchange_strong(none, classes.get())) {
      classes.release();
    } else {
      // Runs after a failed lookup and after a lost race. A lookup that stopped early, or lacked
      // an optional class, leaves some references null, so each is tested.
      for (const auto& c : kClasses) {
        if (classes.get()->*c.ref) env->DeleteGlobalRef(classes.get()->*c.ref);
      }
      // A thread that only lost the race goes on, as the winner's record serves it just as well.
      if (!found) return 1;
    }
  }
  // Called each time, also when the classes above were known already. Its result is returned as it
  // is; if it reports a failure, the classes above stay published, and the next call comes
  // straight here.
  return SecurityCacheAndRefClasses(env);
}

}  // namespace vexa::fs
