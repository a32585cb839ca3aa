#include "fs/client/fileclient/cc/java/pageruns.h"

#include <cerrno>

#include "fs/client/fileclient/cc/java/jni_ids.h"

namespace vexa::fs {

PageRuns::PageRuns(JNIEnv* env, jobjectArray pages, int maxPages)
    : env_(env),
      pages_(pages),
      maxPages_(maxPages),
      numPages_(pages ? env->GetArrayLength(pages) : 0) {
  if (!pages) err_ = EINVAL;
  Advance();
}

int PageRuns::Read(jobject page, Piece* piece) {
  const PageFieldsInfo* const ids = PageFieldsInfo::GetInfo(env_, page);
  if (!ids) return EINVAL;
  const jlong pageId = env_->GetLongField(page, ids->FID_pageId);
  const jint start = env_->GetIntField(page, ids->FID_validStart);
  const jint length = env_->GetIntField(page, ids->FID_validLen);
  constexpr jint kSize = kPageSize;
  if (pageId < 0 || pageId >= INT64_MAX / kSize || start < 0 || start > kSize || length < 0 ||
      length > kSize - start) {
    return EINVAL;
  }
  if (length == 0) return 0;
  const jobject buffer = env_->GetObjectField(page, ids->FID_bbuf);
  if (!buffer) return EINVAL;
  auto* const memory = static_cast<uint8_t*>(env_->GetDirectBufferAddress(buffer));
  const bool fits = memory && env_->GetDirectBufferCapacity(buffer) >= start + length;
  env_->DeleteLocalRef(buffer);
  if (!fits) return EINVAL;
  *piece = {.start = static_cast<uint64_t>(pageId * kSize + start),
            .iov = {memory + start, static_cast<size_t>(length)}};
  return 0;
}

void PageRuns::Advance() {
  next_ = {};
  while (!err_ && next_.iov.iov_len == 0 && index_ < numPages_) {
    const jobject page = env_->GetObjectArrayElement(pages_, index_);
    atNull_ = !page;
    if (!page) return;
    ++index_;
    err_ = Read(page, &next_);
    env_->DeleteLocalRef(page);
  }
}

bool PageRuns::Next() {
  numIov_ = 0;
  length_ = 0;
  start_ = next_.start;
  while (!err_ && next_.iov.iov_len > 0 && numIov_ < maxPages_) {
    const uint64_t end = start_ + length_;
    if (numIov_ > 0 && (next_.start != end || end % kPageSize != 0)) break;
    iov_[numIov_++] = next_.iov;
    length_ += static_cast<uint32_t>(next_.iov.iov_len);
    Advance();
  }
  return !err_ && numIov_ > 0;
}

}  // namespace vexa::fs
