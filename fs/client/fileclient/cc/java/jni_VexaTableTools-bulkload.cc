// Natives of com.vexa.fs.jni.VexaTableTools that load tables in bulk. Java keeps a loader as a
// number, until it closes it.
#include <cerrno>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/java/javahandles.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/jni_objects.h"
#include "fs/client/fileclient/cc/java/jni_tablecall.h"
#include "fs/client/fileclient/cc/java/vexa_jni_put.h"
#include "fs/client/fileclient/cc/tables/puts/bulkloader.h"
#include "fs/common/rowfmt/docfamilies.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

namespace {

// Keeps the table open, even if Java closes it first.
struct JavaLoader {
  std::shared_ptr<Inode> table;
  Mutex mtx;
  BulkLoader loader VEXA_GUARDED_BY(mtx);  // takes rows from one thread at a time
  bool isEnded VEXA_GUARDED_BY(mtx) = false;

  int Init(const std::string& uuid) {
    MutexLock lock(mtx);
    return loader.Init(table.get(), uuid);
  }
  int AppendRow(const BulkLoadRow& row) {
    MutexLock lock(mtx);
    return isEnded ? EINVAL : loader.AppendRow(row);
  }
  int Finish() {
    MutexLock lock(mtx);
    isEnded = true;
    return loader.FinishBulkLoad();
  }
};

std::shared_ptr<JavaLoader> LoaderOf(jlong handle) {
  return JavaHandles<JavaLoader>::All().Find(handle);
}

}  // namespace

VEXA_TABLE_NATIVE(jlong, GetBulkLoader)
(JNIEnv* env, jclass, jlong, jlong filePtr, jbyteArray jtableUuidForPuts, jobject userInfo) {
  TableCall call(env, "GetBulkLoader", filePtr);
  if (!call.OnTable(EINVAL) || !call.ActFor(userInfo)) return 0;
  std::string uuid;
  if (jtableUuidForPuts && !FromJava(env, jtableUuidForPuts, &uuid)) return 0;
  auto loader = std::make_shared<JavaLoader>();
  loader->table = call.opened();
  const int err = call.Fail(call.ForgetIfStale(loader->Init(uuid)));
  if (err == 0) return JavaHandles<JavaLoader>::All().Add(std::move(loader));
  const Fid& fid = call.inode()->primaryFid();
  TRACE(JniCommon, ERROR, "Failed to init bulkloader for table %s, error = %s(%d) fid %u.%u.%u",
        call.tableName(), STRERROR(err), err, fid.cid, fid.cinum, fid.uniq);
  return 0;
}

using Families = std::vector<BulkLoadRow::FamilyInfo>;

// 0 or an error. A row may have 64 families.
static int AppendRow(TableCall* call, JavaLoader* loader, const StringRef& key,
                     const Families& families) {
  if (families.size() > Spill::kMaxFamilies) return EINVAL;
  return call->ForgetIfStale(loader->AppendRow({key, families}));
}

static int AppendPut(JNIEnv* env, TableCall* call, JavaLoader* loader, jobject object) {
  VexaJniPut put(env, object);
  if (const int err = put.Encode(call->isJson())) return err;
  Families families;
  const char* data = put.bytes().data();
  for (const RowWriter::Family& family : put.families()) {
    families.push_back({family.id, {data, family.length}, {family.minTs, family.maxTs}});
    data += family.length;
  }
  return AppendRow(call, loader, put.getKey(), families);
}

// Appends them in turn, until one fails. 0 or its error.
template <typename Append>
static int AppendAll(JNIEnv* env, TableCall* call, jobjectArray puts, Append append) {
  const auto count = static_cast<size_t>(env->GetArrayLength(puts));
  for (size_t i = 0; i < count; ++i) {
    const LocalRef<> put(env, ElementOf(env, puts, i));
    if (!put) {
      const Fid& fid = call->inode()->primaryFid();
      TRACE(JniCommon, ERROR,
            "BulkLoaderAppend failed for table %s, error: Mismatch in number of rows in a put "
            "request received fid %u.%u.%u",
            call->tableName(), fid.cid, fid.cinum, fid.uniq);
      return EINVAL;
    }
    if (const int err = append(put.get())) return err;
  }
  return 0;
}

VEXA_TABLE_NATIVE(jint, BulkLoaderAppend)
(JNIEnv* env, jclass, jlong, jlong filePtr, jlong bulkLoaderPtr, jobjectArray putArray,
 jobject userInfo) {
  TableCall call(env, "BulkLoaderAppend", filePtr);
  if (!call.OnTable(EINVAL)) return call.err();
  const std::shared_ptr<JavaLoader> loader = LoaderOf(bulkLoaderPtr);
  if (!loader) return call.Fail(EINVAL);
  if (!call.ActFor(userInfo)) return call.err();
  if (!putArray || env->GetArrayLength(putArray) == 0) return call.Fail(EINVAL);
  return call.Fail(AppendAll(
      env, &call, putArray, [&](jobject put) { return AppendPut(env, &call, loader.get(), put); }));
}

// A row whose families are encoded already.
static int AppendEncodedPut(JNIEnv* env, TableCall* call, JavaLoader* loader, jobject put) {
  const EncodedPutFieldsInfo* const ids = EncodedPutFieldsInfo::GetInfo(env, put);
  std::string key;
  std::vector<uint32_t> familyIds;
  if (!ids || !FieldFromJava<jbyteArray>(env, put, ids->FID_key, &key) ||
      !FieldFromJava<jintArray>(env, put, ids->FID_familyIdList, &familyIds)) {
    return EINVAL;
  }
  const LocalRef<jobjectArray> records(env, env->GetObjectField(put, ids->FID_recordList));
  const auto numFamilies = static_cast<size_t>(env->GetIntField(put, ids->FID_nFamilies));
  if (!records || numFamilies > familyIds.size() || numFamilies > Spill::kMaxFamilies ||
      numFamilies > static_cast<size_t>(env->GetArrayLength(records.get()))) {
    return EINVAL;
  }
  std::vector<JavaBuffer> buffers(numFamilies);
  Families families;
  const int64_t now = clk::WallMs();
  size_t total = key.size();
  for (size_t f = 0; f < numFamilies; ++f) {
    const LocalRef<> record(env, ElementOf(env, records.get(), f));
    if (record && (buffers[f].Read(env, record.get()) != 0 || buffers[f].bytes().empty())) {
      TRACE(JniCommon, ERROR, "Invalid record for bulk append operation for fam index=%zu", f);
      return -EINVAL;
    }
    const StringRef data = record ? buffers[f].bytes() : jsondeleteCFBuf();
    families.push_back({static_cast<int>(familyIds[f]), data, {now, now}});
    total += data.size();
  }
  if (total > INT32_MAX) {
    TRACE(JniCommon, ERROR,
          "BulkLoaderAppend failed for table %s, error: rowSize %zu > max supported %d",
          call->tableName(), total, INT32_MAX);
    return E2BIG;
  }
  return AppendRow(call, loader, key, families);
}

VEXA_TABLE_NATIVE(jint, BulkLoaderAppendEncoded)
(JNIEnv* env, jclass, jlong, jlong filePtr, jlong bulkLoaderPtr, jobjectArray putArray) {
  TableCall call(env, "BulkLoaderAppendEncoded", filePtr);
  if (!call.OnTable(EINVAL)) return call.err();
  const std::shared_ptr<JavaLoader> loader = LoaderOf(bulkLoaderPtr);
  if (!loader || !putArray) return call.Fail(EINVAL);
  return call.Fail(AppendAll(env, &call, putArray, [&](jobject put) {
    return AppendEncodedPut(env, &call, loader.get(), put);
  }));
}

VEXA_TABLE_NATIVE(jint, BulkLoaderClose)
(JNIEnv* env, jclass, jlong, jlong filePtr, jlong bulkLoaderPtr) {
  TableCall call(env, "BulkLoaderClose", filePtr);
  const std::shared_ptr<JavaLoader> loader = LoaderOf(bulkLoaderPtr);
  // Java may have closed the table before.
  if ((call.inode() || !loader) && !call.OnTable(-EINVAL)) return call.err();
  if (!JavaHandles<JavaLoader>::All().Remove(bulkLoaderPtr)) return call.Fail(-EINVAL);
  return call.Fail(loader->Finish());
}
