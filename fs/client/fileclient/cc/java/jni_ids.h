// Ids of the Java classes, fields and methods that the natives use.
//
// Looking an id up is slow, and it stays good as long as its class is loaded. So each record below
// is built once per process, on the first GetInfo, and keeps its class loaded; afterwards GetInfo
// is one read. Any Java thread may call it. It returns null, with no exception pending, when the
// class or one of its members is missing, and for a null object; the next call tries again.
//
// Types without a fixed class name are known by the class of the first object given.
#pragma once

#include <jni.h>

namespace vexa::fs {

struct JavaIds {
  jclass javaClass = nullptr;  // a global reference
};

// ---- Rows of tables

// com/vexa/fs/jni/VexaKeyValue
struct KVFieldsInfo : JavaIds {
  jfieldID FID_KVtimestamp, FID_KVbytebuf, FID_KVcoffset, FID_KVclength, FID_KVvoffset,
      FID_KVvlength, FID_KVvalue, FID_KVqualifier, FID_KVfirstCell, FID_KVlastCell,
      FID_KVdeleteColumn;
  static const KVFieldsInfo* GetInfo(JNIEnv* env, jobject keyValue);
};

// com/vexa/fs/jni/VexaPut
struct PutFieldsInfo : JavaIds {
  jfieldID FID_PUTkeyvals, FID_PUTnumCells, FID_PUTnumFamilies, FID_PUTkey, FID_PUTfamilies,
      FID_PUTcellsPerFamily, FID_PUTrowTotalBytes, FID_PUTstatus, FID_PUTtype, FID_PUTrowTimeStamp,
      FID_PUTnext, FID_PUTtableUuid, FID_PUTisEncoded, FID_PUTencBuffers, FID_PUTencPositions,
      FID_PUTencLimits;
  jmethodID JMID_done;  // the put has ended
  static const PutFieldsInfo* GetInfo(JNIEnv* env, jobject put);
};

// A row to load, whose families are encoded already.
struct EncodedPutFieldsInfo : JavaIds {
  jfieldID FID_key, FID_familyIdList, FID_recordList, FID_nFamilies;
  static const EncodedPutFieldsInfo* GetInfo(JNIEnv* env, jobject put);
};

struct GetFieldsInfo : JavaIds {
  jfieldID FID_GETrowConstraint, FID_GETkey, FID_GETresult, FID_GETarenaAddr, FID_GETfilter,
      FID_GETisEncoded;
  static const GetFieldsInfo* GetInfo(JNIEnv* env, jobject get);
};

// com/vexa/fs/jni/VexaResult
struct ResultFieldsInfo : JavaIds {
  jfieldID FID_RESULTbufBytes, FID_RESULTbufSize, FID_RESULTkeyLength, FID_RESULTfamilyOffsets,
      FID_RESULTcfIds;
  static const ResultFieldsInfo* GetInfo(JNIEnv* env, jobject result);
};

struct ScanFieldsInfo : JavaIds {
  jfieldID FID_SCANrowConstraint, FID_SCANstartRow, FID_SCANstopRow, FID_SCANbatch, FID_SCANcaching,
      FID_SCANfilter, FID_SCANshouldFlush, FID_SCANshouldDecompress;
  static const ScanFieldsInfo* GetInfo(JNIEnv* env, jobject scan);
};

// com/vexa/fs/jni/VexaRowConstraint
struct RCFieldsInfo : JavaIds {
  jfieldID FID_RCfamilies, FID_RCcolumnsPerFamily, FID_RCcolumns, FID_RCnumFamilies,
      FID_RCnumColumns, FID_RCmaxVersions, FID_RCminStamp, FID_RCmaxStamp, FID_RCgetDeletes,
      FID_RCidOnlyProjection, FID_RCreadAllCfs, FID_RCcomponentsOrdinalProjected,
      FID_RCnumComponentsOrdinalProjected, FID_RCreadAllComponents;
  static const RCFieldsInfo* GetInfo(JNIEnv* env, jobject rowConstraint);
};

struct IncFieldsInfo : JavaIds {
  jfieldID FID_INCRrowConstraint, FID_INCRkey, FID_INCRdeltas, FID_INCRnewValues, FID_INCRtimestamp;
  static const IncFieldsInfo* GetInfo(JNIEnv* env, jobject increment);
};

struct UpdateAndGetFieldsInfo : JavaIds {
  jfieldID FID_UAGstatus, FID_UAGnumSuccess, FID_UAGnumFailed, FID_UAGopType,
      FID_UAGconditionSuccess;
  static const UpdateAndGetFieldsInfo* GetInfo(JNIEnv* env, jobject updateAndGet);
};

struct IndexSyncStateTrackerFieldsInfo : JavaIds {
  jfieldID JFID_estimatedWaitMs, JFID_jniPtr, JFID_haveIndexesSynced;
  static const IndexSyncStateTrackerFieldsInfo* GetInfo(JNIEnv* env, jobject tracker);
};

// ---- Files and their pages

// com/vexa/fs/jni/InodeAttributes
struct InodeAttrFieldsInfo : JavaIds {
  jfieldID FID_cid, FID_cinum, FID_uniq, FID_filesize, FID_chunksize, FID_compress, FID_filePtr;
  static const InodeAttrFieldsInfo* GetInfo(JNIEnv* env, jobject inodeAttr);
};

// The chunk where a reader was last.
struct SecondaryFidFieldsInfo : JavaIds {
  jfieldID FID_cid, FID_cinum, FID_uniq, FID_offset;
  static const SecondaryFidFieldsInfo* GetInfo(JNIEnv* env, jobject secondaryFid);
};

// com/vexa/fs/jni/Page
struct PageFieldsInfo : JavaIds {
  jfieldID FID_bbuf, FID_validStart, FID_validLen, FID_pageId;
  static const PageFieldsInfo* GetInfo(JNIEnv* env, jobject page);
};

// ---- Remote calls

// What a Java program learns of a call that it serves.
struct RpcContextFieldsInfo : JavaIds {
  jfieldID FID_binding, FID_context, FID_peerIp, FID_peerPort, FID_programId, FID_procedureId,
      FID_bindingEpoch, FID_allowsImpersonation, FID_isCrossClusterCall, FID_credsArray,
      FID_isLocal, FID_seqNum, FID_serverIdx;
  static const RpcContextFieldsInfo* GetInfo(JNIEnv* env, jobject callContext);
};

// ---- Users and errors. Programs have several classes of these: each has a record of its own.

struct UGIFieldsInfo : JavaIds {
  jfieldID JFID_UGIuserName, JFID_UGIfullUserName;
  jmethodID JMID_SetUserID, JMID_GetUserID, JMID_SetGroupIDList, JMID_GetGroupIDList,
      JMID_SetEncryptedImpersonationMsg, JMID_GetEncryptedImpersonationMsg, JMID_IsImpersonatedUser;
  static const UGIFieldsInfo* GetInfo(JNIEnv* env, jobject userInfo);
};

// The object in which natives report errors: see jni_common.h. Its class may lack any of these
// fields; their ids are null then.
struct ErrorValueFieldsInfo : JavaIds {
  jfieldID FID_errorVal, FID_securityPolicyId, FID_errorValFilePtr, FID_errorValFidStr,
      FID_errorValTrailPath;
  static const ErrorValueFieldsInfo* GetInfo(JNIEnv* env, jobject errorValue);
};

// java/lang/Thread
struct ThreadMethodsInfo : JavaIds {
  jmethodID JMID_currentThread, JMID_getId;
  jmethodID JMID_isVirtual;  // null before Java 21
  static const ThreadMethodsInfo* GetInfo(JNIEnv* env);
};

// ---- Results, found by class name

// com/vexa/fs/jni/IPPort
struct IPPortFieldsInfo : JavaIds {
  jmethodID JMID_Ctor;
  jfieldID JFID_ips, JFID_port;
  static const IPPortFieldsInfo* GetInfo(JNIEnv* env);
};

// com/vexa/fs/jni/GatewaySource
struct GatewaySourceFieldsInfo : JavaIds {
  jmethodID JMID_Ctor;
  jfieldID JFID_source;
  static const GatewaySourceFieldsInfo* GetInfo(JNIEnv* env);
};

// com/vexa/fs/jni/OndrelProducerResult: the results of records that were sent. Opening a producer
// looks the class up, as threads of the library may not find it.
struct OndrelProducerResultInfo : JavaIds {
  static const OndrelProducerResultInfo* GetInfo(JNIEnv* env);
};

// com/vexa/fs/jni/VexaSecurityPolicy
struct VexaSecurityPolicyFieldsInfo : JavaIds {
  jmethodID JMID_Ctor;  // id, name
  jfieldID JFID_policyID, JFID_policyName;
  static const VexaSecurityPolicyFieldsInfo* GetInfo(JNIEnv* env);
};

// com/vexa/fs/jni/VexaDataMask
struct VexaDataMask : JavaIds {
  jmethodID JMID_Ctor;  // id, name, description, names of the types that it is for
  jfieldID JFID_id, JFID_name, JFID_descr, JFID_app;
  static const VexaDataMask* GetInfo(JNIEnv* env);
};

// com/vexa/fs/jni/NativeData: what streams hand to Java; see ondrel/cc/listener/nativedata.h.
// Opening a consumer or a producer looks the class up, as threads of the library may not find it.
struct OndrelNativeDataFieldsInfo : JavaIds {
  jmethodID JMID_Ctor;
  jfieldID FID_NATIVEDATAlongData, FID_NATIVEDATAbyteData;
  static const OndrelNativeDataFieldsInfo* GetInfo(JNIEnv* env);
};

// ---- Classes that the natives of the file client build objects and arrays of

struct JavaClasses {
  jclass JNIFileStatusClass = nullptr;
  jclass vexablockLocationClass = nullptr;
  jclass inodeAttrClass = nullptr;
  jclass stringClass = nullptr;
  jclass bytebufferClass = nullptr;
  jclass bufferClass = nullptr;
  // Older Java clients lack these two; they are null then.
  jclass fsStatusClass = nullptr;
  jclass fileTierStatusClass = nullptr;

  jmethodID bytebufferArrayMethod = nullptr;
  jmethodID bytebufferIsDirectMethod = nullptr;
  jmethodID bytebufferArrayOffsetMethod = nullptr;
  jmethodID bytebufferPositionMethod = nullptr;
  jmethodID bytebufferLimitMethod = nullptr;
  // Null when the class has another constructor, or is missing.
  jmethodID JNIFileStatusCtor = nullptr;
  jmethodID JNIFileStatusCtor2 = nullptr;  // with fewer attributes
  jmethodID fsStatusCtor = nullptr;
  jmethodID blockLocationCtor = nullptr;
  jmethodID inodeAttrCtor = nullptr;
  jmethodID fileTierStatusCtor = nullptr;

  // Null until CacheAndRefClass has succeeded.
  static const JavaClasses* Get();
};

// Looks up these classes, and that of jnisecurity.h, when a Java client opens: on a thread on which
// the client's own classes run, as other threads may not find them. 0, or 1 after a trace; then the
// next call tries again. What was found is kept for good, as any thread may be using it.
int CacheAndRefClass(JNIEnv* env);

}  // namespace vexa::fs
