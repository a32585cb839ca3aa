/*
 * Finds the JVM's ids for the fields, methods and classes that native code uses, and keeps them in
 * records that all threads share. BySample starts from an object, ByName from a class name; both
 * end in GetOrBuild, which fills a record by a Lookup and publishes it by an atomic exchange.
 * JavaClasses does the same by itself, as it spans several classes. A null from GetInfo means that
 * no object was given or something required is missing; the JVM's exception is cleared by then.
 */
#include "fs/client/fileclient/cc/jni_ids.h"

#include <atomic>
#include <initializer_list>
#include <memory>

#include "fs/common/tracepoint.h"

namespace vexa::fs {

namespace {

constexpr char kString[] = "Ljava/lang/String;";

// Looks up members of one class. The first that is missing is traced, and ends the search.
class Lookup {
 public:
  // Without `what`, for what may be missing, nothing is traced.
  Lookup(JNIEnv* env, const char* what) : env_(env), what_(what) {}

  jclass ClassOf(jobject object) { return Keep(env_->GetObjectClass(object), "class"); }
  jclass Class(const char* name) { return Keep(env_->FindClass(name), name); }

  // The members looked up from now on are of this class.
  void In(jclass javaClass) { class_ = javaClass; }
  void Field(jfieldID* id, const char* name, const char* signature) {
    // Skipped after a failure, since class_ is null when the class wasn't found, and JNI takes no
    // null class.
    if (ok_) *id = Check(env_->GetFieldID(class_, name, signature), name);
  }
  void Method(jmethodID* id, const char* name, const char* signature) {
    if (ok_) *id = Check(env_->GetMethodID(class_, name, signature), name);
  }

  bool ok() const { return ok_; }

 private:
  // Turns a local reference, which ends with the native call, into a global one. That also keeps
  // the class from being unloaded, and the ids are valid only while it is loaded.
  jclass Keep(jclass local, const char* name) {
    if (!Check(local, name)) return nullptr;
    const jobject global = env_->NewGlobalRef(local);
    env_->DeleteLocalRef(local);
    return static_cast<jclass>(Check(global, name));
  }

  // The JVM throws when something is missing, and takes no calls until that is cleared.
  template <typename Id>
  Id Check(Id id, const char* name) {
    if (env_->ExceptionCheck()) {
      env_->ExceptionClear();
      id = nullptr;
    }
    if (!id) {
      if (what_) TRACE(JniCommon, ERROR, "%s: Unable to obtain %s from Java", what_, name);
      // Never set back, so one look at ok() after the last lookup covers them all.
      ok_ = false;
    }
    return id;
  }

  JNIEnv* const env_;
  const char* const what_;
  jclass class_ = nullptr;
  bool ok_ = true;
};

// Returns the process's record of this type, built by `fill` on first use. Threads that come at the
// same time may each build one, as no lock can be held while Java code runs: the first is kept.
template <typename Ids, typename FindClass, typename Fill>
const Ids* GetOrBuild(JNIEnv* env, const char* what, FindClass findClass, Fill fill) {
  // Stands for a record that couldn't be completed. It is published like a real one, so a failed
  // search isn't repeated: later calls get null at once, without another trace.
  static const Ids incomplete{};
  // Each instantiation of the template has its own statics, and so each record type its own
  // pointer.
  static std::atomic<const Ids*> known{nullptr};
  // Pairs with the release in the exchange below: a thread that sees the pointer also sees the
  // filled record.
  const Ids* found = known.load(std::memory_order_acquire);
  if (!found) {
    auto ids = std::make_unique<Ids>();
    Lookup lookup(env, what);
    ids->javaClass = findClass(lookup);
    lookup.In(ids->javaClass);
    fill(lookup, *ids);
    const Ids* built = lookup.ok() ? ids.get() : &incomplete;
    // When another thread was first, the exchange fails and puts that thread's pointer into
    // `found`. If A and B both build a record and A wins, B goes on with A's, so all callers agree
    // on one.
    if (known.compare_exchange_strong(found, built, std::memory_order_acq_rel)) found = built;
    // The record that is kept lives as long as the process, and so does its class reference. One
    // that lost or is incomplete is freed by the unique_ptr, but its global reference has to be
    // deleted by hand.
    if (found == ids.get()) {
      ids.release();
    } else if (ids->javaClass) {
      env->DeleteGlobalRef(ids->javaClass);
    }
  }
  return found == &incomplete ? nullptr : found;
}

template <typename Ids, typename Fill>
const Ids* BySample(JNIEnv* env, const char* what, jobject sample, Fill fill) {
  // Returns before anything is recorded, so a null doesn't spoil later calls with a real object.
  if (!sample) return nullptr;
  // The class comes from the first object that gets here; afterwards the sample is just tested for
  // null. Asking an object avoids FindClass, whose result depends on the class loader of the
  // calling code.
  return GetOrBuild<Ids>(
      env, what, [=](Lookup& lookup) { return lookup.ClassOf(sample); }, fill);
}

// For classes of which the caller has no object to show. The name is written with slashes, and is
// also the label in traces.
template <typename Ids, typename Fill>
const Ids* ByName(JNIEnv* env, const char* className, Fill fill) {
  return GetOrBuild<Ids>(
      env, className, [=](Lookup& lookup) { return lookup.Class(className); }, fill);
}

}  // namespace

const KVFieldsInfo* KVFieldsInfo::GetInfo(JNIEnv* env, jobject keyValue) {
  return BySample<KVFieldsInfo>(env, "KVFieldsInfo", keyValue, [](Lookup& in, KVFieldsInfo& ids) {
    // An id must be used with the accessor of its type, which JNI doesn't normally check:
    // GetLongField for this one, GetObjectField for the array after it.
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
  });
}

const PutFieldsInfo* PutFieldsInfo::GetInfo(JNIEnv* env, jobject put) {
  return BySample<PutFieldsInfo>(env, "PutFieldsInfo", put, [](Lookup& in, PutFieldsInfo& ids) {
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
  });
}

const GetFieldsInfo* GetFieldsInfo::GetInfo(JNIEnv* env, jobject get) {
  return BySample<GetFieldsInfo>(env, "GetFieldsInfo", get, [](Lookup& in, GetFieldsInfo& ids) {
    // Objects of this type are read by the ids in RCFieldsInfo. Scans and increments have a field
    // of the same type.
    in.Field(&ids.FID_GETrowConstraint, "rowConstraint", "Lcom/vexa/fs/jni/VexaRowConstraint;");
    in.Field(&ids.FID_GETkey, "key", "[B");
    in.Field(&ids.FID_GETresult, "result", "Lcom/vexa/fs/jni/VexaResult;");
    in.Field(&ids.FID_GETarenaAddr, "arenaAddr", "J");
    in.Field(&ids.FID_GETfilter, "filter", "[B");
    in.Field(&ids.FID_GETisEncoded, "isEncodedResult", "Z");
  });
}

const ScanFieldsInfo* ScanFieldsInfo::GetInfo(JNIEnv* env, jobject scan) {
  return BySample<ScanFieldsInfo>(env, "ScanFieldsInfo", scan, [](Lookup& in, ScanFieldsInfo& ids) {
    in.Field(&ids.FID_SCANrowConstraint, "rowConstraint", "Lcom/vexa/fs/jni/VexaRowConstraint;");
    in.Field(&ids.FID_SCANstartRow, "startRow", "[B");
    in.Field(&ids.FID_SCANstopRow, "stopRow", "[B");
    in.Field(&ids.FID_SCANbatch, "batch", "I");
    in.Field(&ids.FID_SCANcaching, "caching", "I");
    // A byte array, the kind of field that jniGetFilterMsg takes; null there means no filter.
    in.Field(&ids.FID_SCANfilter, "filter", "[B");
    in.Field(&ids.FID_SCANshouldFlush, "shouldFlush", "Z");
    in.Field(&ids.FID_SCANshouldDecompress, "shouldDecompress", "Z");
  });
}

const RCFieldsInfo* RCFieldsInfo::GetInfo(JNIEnv* env, jobject rowConstraint) {
  return BySample<RCFieldsInfo>(
      env, "RCFieldsInfo", rowConstraint, [](Lookup& in, RCFieldsInfo& ids) {
        in.Field(&ids.FID_RCfamilies, "families", "[I");
        in.Field(&ids.FID_RCcolumnsPerFamily, "columnsPerFamily", "[I");
        // An array of byte arrays that holds the columns of all families one after another;
        // columnsPerFamily tells how many belong to each.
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
      });
}

const IncFieldsInfo* IncFieldsInfo::GetInfo(JNIEnv* env, jobject increment) {
  return BySample<IncFieldsInfo>(env, "IncFieldsInfo", increment,
                                 [](Lookup& in, IncFieldsInfo& ids) {
                                   in.Field(&ids.FID_INCRrowConstraint, "rowConstraint",
                                            "Lcom/vexa/fs/jni/VexaRowConstraint;");
                                   in.Field(&ids.FID_INCRkey, "key", "[B");
                                   in.Field(&ids.FID_INCRdeltas, "deltas", "[J");
                                   in.Field(&ids.FID_INCRnewValues, "newValues", "[J");
                                   in.Field(&ids.FID_INCRtimestamp, "timestamp", "J");
                                 });
}

const UpdateAndGetFieldsInfo* UpdateAndGetFieldsInfo::GetInfo(JNIEnv* env, jobject updateAndGet) {
  return BySample<UpdateAndGetFieldsInfo>(
      env, "UpdateAndGetFieldsInfo", updateAndGet, [](Lookup& in, UpdateAndGetFieldsInfo& ids) {
        in.Field(&ids.FID_UAGstatus, "status", "I");
        in.Field(&ids.FID_UAGnumSuccess, "numSuccess", "I");
        in.Field(&ids.FID_UAGnumFailed, "numFailed", "I");
        in.Field(&ids.FID_UAGopType, "opType", "B");
        in.Field(&ids.FID_UAGconditionSuccess, "conditionSuccess", "Z");
      });
}

const IndexSyncStateTrackerFieldsInfo* IndexSyncStateTrackerFieldsInfo::GetInfo(JNIEnv* env,
                                                                                jobject tracker) {
  return BySample<IndexSyncStateTrackerFieldsInfo>(
      env, "IndexSyncStateTrackerFieldsInfo", tracker,
      [](Lookup& in, IndexSyncStateTrackerFieldsInfo& ids) {
        in.Field(&ids.JFID_estimatedWaitMs, "estimatedWaitMs", "J");
        in.Field(&ids.JFID_jniPtr, "jniPtr", "J");
        in.Field(&ids.JFID_haveIndexesSynced, "haveIndexesSynced", "Z");
      });
}

const UGIFieldsInfo* UGIFieldsInfo::GetInfo(JNIEnv* env, jobject userInfo) {
  return BySample<UGIFieldsInfo>(
      env, "UGIFieldsInfo", userInfo, [](Lookup& in, UGIFieldsInfo& ids) {
        // The two names are read as fields, the rest through Java methods. Those can throw, so
        // their callers have to clear exceptions after each call.
        in.Field(&ids.JFID_UGIuserName, "userName", kString);
        in.Field(&ids.JFID_UGIfullUserName, "fullUserName", kString);
        in.Method(&ids.JMID_IsImpersonatedUser, "IsImpersonatedUser", "()Z");
        in.Method(&ids.JMID_SetUserID, "SetUserID", "(I)V");
        in.Method(&ids.JMID_GetUserID, "GetUserID", "()I");
        in.Method(&ids.JMID_SetGroupIDList, "SetGroupIDList", "([I)V");
        in.Method(&ids.JMID_GetGroupIDList, "GetGroupIDList", "()[I");
        in.Method(&ids.JMID_SetEncryptedImpersonationMsg, "SetEncryptedImpersonationMsg", "([B)V");
        in.Method(&ids.JMID_GetEncryptedImpersonationMsg, "GetEncryptedImpersonationMsg", "()[B");
      });
}

const ErrorValueFieldsInfo* ErrorValueFieldsInfo::GetInfo(JNIEnv* env, jobject errorValue) {
  return BySample<ErrorValueFieldsInfo>(
      env, "ErrorValueFieldsInfo", errorValue, [env](Lookup& in, ErrorValueFieldsInfo& ids) {
        // Needed because each optional lookup starts afresh with ok() true: without a class it
        // would hand a null one to the JVM.
        if (!in.ok()) return;
        const auto optional = [&](jfieldID* id, const char* name, const char* signature) {
          // Each field gets a Lookup of its own: a missing one leaves its id null, isn't traced,
          // and doesn't make the record incomplete. So whoever uses one of these ids must test it
          // first.
          Lookup lookup(env, nullptr);
          lookup.In(ids.javaClass);
          lookup.Field(id, name, signature);
        };
        optional(&ids.FID_errorVal, "error", "I");
        optional(&ids.FID_securityPolicyId, "securityPolicyId", "I");
        optional(&ids.FID_errorValFilePtr, "fileptr", "J");
        optional(&ids.FID_errorValFidStr, "fid", kString);
        optional(&ids.FID_errorValTrailPath, "trailpath", kString);
      });
}

const IPPortFieldsInfo* IPPortFieldsInfo::GetInfo(JNIEnv* env) {
  return ByName<IPPortFieldsInfo>(env, "com/vexa/fs/jni/IPPort",
                                  [](Lookup& in, IPPortFieldsInfo& ids) {
                                    // JNI finds constructors by this special name, with a
                                    // descriptor that returns V.
                                    in.Method(&ids.JMID_Ctor, "<init>", "()V");
                                    in.Field(&ids.JFID_ips, "ips", "[[B");
                                    in.Field(&ids.JFID_port, "port", "I");
                                  });
}

const GatewaySourceFieldsInfo* GatewaySourceFieldsInfo::GetInfo(JNIEnv* env) {
  return ByName<GatewaySourceFieldsInfo>(env, "com/vexa/fs/jni/GatewaySource",
                                         [](Lookup& in, GatewaySourceFieldsInfo& ids) {
                                           in.Method(&ids.JMID_Ctor, "<init>", "()V");
                                           in.Field(&ids.JFID_source, "source", "I");
                                         });
}

const VexaSecurityPolicyFieldsInfo* VexaSecurityPolicyFieldsInfo::GetInfo(JNIEnv* env) {
  return ByName<VexaSecurityPolicyFieldsInfo>(
      env, "com/vexa/fs/jni/VexaSecurityPolicy", [](Lookup& in, VexaSecurityPolicyFieldsInfo& ids) {
        in.Method(&ids.JMID_Ctor, "<init>", "(ILjava/lang/String;)V");
        in.Field(&ids.JFID_policyID, "policyID", "I");
        in.Field(&ids.JFID_policyName, "policyName", kString);
      });
}

const VexaDataMask* VexaDataMask::GetInfo(JNIEnv* env) {
  return ByName<VexaDataMask>(
      env, "com/vexa/fs/jni/VexaDataMask", [](Lookup& in, VexaDataMask& ids) {
        in.Method(&ids.JMID_Ctor, "<init>",
                  "(ILjava/lang/String;Ljava/lang/String;[Ljava/lang/String;)V");
        in.Field(&ids.JFID_id, "id", "I");
        in.Field(&ids.JFID_name, "name", kString);
        in.Field(&ids.JFID_descr, "descr", kString);
        in.Field(&ids.JFID_app, "app", "[Ljava/lang/String;");
      });
}

// Unlike in GetOrBuild, a failure isn't recorded: `known` stays null, and the next call searches
// and traces again.
const JavaClasses* JavaClasses::GetInfo(JNIEnv* env) {
  static std::atomic<const JavaClasses*> known{nullptr};
  const JavaClasses* found = known.load(std::memory_order_acquire);
  if (found) return found;

  auto classes = std::make_unique<JavaClasses>();
  JavaClasses& c = *classes;
  Lookup in(env, "JavaClasses");
  // Class doesn't test ok_, so the other classes are still looked up after one is missing, but no
  // more methods are.
  c.JNIFileStatusClass = in.Class("com/vexa/fs/jni/JNIFileStatus");
  c.vexablockLocationClass = in.Class("com/vexa/fs/jni/JNIBlockLocation");
  c.inodeAttrClass = in.Class("com/vexa/fs/jni/InodeAttributes");
  c.stringClass = in.Class("java/lang/String");
  c.bytebufferClass = in.Class("java/nio/ByteBuffer");
  c.bufferClass = in.Class("java/nio/Buffer");
  c.mutableErrClass = in.Class("com/vexa/security/JNISecurity$MutableErr");
  in.In(c.inodeAttrClass);
  // Takes three ints, two longs, a boolean and a long; NewObject must be given arguments of just
  // these types.
  in.Method(&c.inodeAttrCtor, "<init>", "(IIIJJZJ)V");
  in.In(c.bytebufferClass);
  in.Method(&c.bytebufferArrayMethod, "array", "()[B");
  in.Method(&c.bytebufferIsDirectMethod, "isDirect", "()Z");
  in.Method(&c.bytebufferArrayOffsetMethod, "arrayOffset", "()I");
  in.Method(&c.bytebufferPositionMethod, "position", "()I");
  in.Method(&c.bytebufferLimitMethod, "limit", "()I");

  // This class and the next may be missing: their Lookups trace nothing, and in.ok() doesn't
  // depend on them. Users must expect null.
  c.fsStatusClass = Lookup(env, nullptr).Class("com/vexa/fs/jni/JNIFsStatus");
  Lookup tier(env, nullptr);
  c.fileTierStatusClass = tier.Class("com/vexa/fs/jni/JNIFileTierStatus");
  tier.In(c.fileTierStatusClass);
  tier.Method(&c.fileTierStatusCtor, "<init>", "(ILjava/lang/String;JJJLjava/lang/String;IIII)V");

  // `found` is still null here. If a required lookup failed, the exchange isn't tried and null is
  // returned below; if another thread was first, the exchange puts its record into `found`.
  if (in.ok() && known.compare_exchange_strong(found, &c, std::memory_order_acq_rel)) {
    return classes.release();
  }
  // This copy wasn't published, so its global references would otherwise stay for the rest of the
  // process. Those of classes that weren't found are null.
  for (const jclass ref : {c.JNIFileStatusClass, c.vexablockLocationClass, c.inodeAttrClass,
                           c.stringClass, c.bytebufferClass, c.bufferClass, c.mutableErrClass,
                           c.fsStatusClass, c.fileTierStatusClass}) {
    if (ref) env->DeleteGlobalRef(ref);
  }
  return found;
}

}  // namespace vexa::fs
