#include "fs/client/fileclient/cc/java/jni_tablecall.h"

#include <cerrno>

#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

TableCall::TableCall(JNIEnv* env, const char* name, jlong filePtr, jobject errorValue)
    : env_(env),
      name_(name),
      file_(FileOf(filePtr)),
      inode_(InodeOf(file_)),
      tableName_(inode_ ? inode_->name() : std::make_shared<const std::string>("(null)")),
      call_(env, name, tableName_->c_str(), errorValue, NativeCall::kErrorOnly) {}

bool TableCall::OnTable(int refusal) {
  if (inode_ && inode_->isTable()) return true;
  const Fid fid = inode_ ? inode_->primaryFid() : Fid();
  TRACE(JniCommon, ERROR, "Invalid operation %s on %u.%u.%u", name_, fid.cid, fid.cinum, fid.uniq);
  Fail(refusal);
  return false;
}

bool TableCall::ActFor(jobject userInfo) {
  const int err = Fail(SetThreadUser(env_, inode_->client(), userInfo));
  if (err) TRACE(JniCommon, ERROR, "Error setting thread user: %s(%d)", STRERROR(err), err);
  return err == 0;
}

bool TableCall::TakeFlushError(int failure) {
  if (file().TakeCallersError() == 0) return false;
  Fail(failure);
  return true;
}

int TableCall::ForgetIfStale(int err) {
  if (err == ESTALE) ForgetPath(*inode_->client(), *tableName_, true);
  return err;
}

void TableCall::TraceIfSlow(const char* operation, const StringRef& key, int64_t tookMs) {
  if (tookMs < slowOpsTraceThreshold.load(std::memory_order_relaxed)) return;
  const Fid& fid = inode_->primaryFid();
  const TabletRef tablet = key.empty() ? nullptr : table().tablets().Find(key);
  if (tablet) {
    TRACE_SLOW(JniCommon,
               "%s() operation for table %s with fid %u.%u.%u tablet %u.%u.%u took %ld ms",
               operation, tableName(), fid.cid, fid.cinum, fid.uniq, tablet->fid_.cid,
               tablet->fid_.cinum, tablet->fid_.uniq, tookMs);
  } else {
    TRACE_SLOW(JniCommon, "%s() operation for table %s with fid %u.%u.%u took %ld ms", operation,
               tableName(), fid.cid, fid.cinum, fid.uniq, tookMs);
  }
}

}  // namespace vexa::fs
