#include "fs/client/fileclient/cc/tables/scanner/followerplace.h"

namespace vexa::fs {

Found FollowerPlace::Take(const std::string& first, const std::string* nextKey, int64_t nowMs) {
  constexpr int64_t kRestMs = 25;  // for each reply
  const bool isFirst = next_ == begin_;
  const bool isSure = isFirst || next_ <= writtenTo_;
  replies_ = isFirst ? 1 : replies_ + 1;
  if (!first.empty()) {
    if (isSure) return Found::kRows;
    // An earlier message may have come meanwhile, but none can any more.
    writtenTo_ = first;
    next_ = begin_;
    return Found::kGap;
  }
  if (!nextKey) {
    // There may be a million rows to pass, and nothing new behind them.
    restsUntil_ = nowMs + replies_ * kRestMs;
    next_ = begin_;
    return isSure ? Found::kEnd : Found::kLateEnd;
  }
  if (*nextKey == next_ || (isFirst && nowMs < restsUntil_)) return Found::kNothing;
  next_ = *nextKey;
  return Found::kGap;
}

void FollowerPlace::MoveTo(std::string begin) {
  begin_ = std::move(begin);
  next_ = begin_;
}

}  // namespace vexa::fs
