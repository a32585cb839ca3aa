#include "fs/client/fileclient/cc/tables/scanner/followerplace.h"

#include <algorithm>

namespace vexa::fs {

Found FollowerPlace::Take(const std::string& first, const std::string* nextKey, int64_t nowMs) {
  constexpr int64_t kRestMs = 25;  // for each reply
  const bool isSure = next_ == begin_;
  replies_ = isSure ? 1 : replies_ + 1;
  if (!first.empty()) {
    if (isSure) return Found::kRows;
    seen_ = first;
    next_ = begin_;
    return Found::kGap;
  }
  if (!nextKey) {
    // There may be a million rows to pass, and nothing new behind them.
    restsUntil_ = nowMs + replies_ * kRestMs;
    next_ = begin_;
    return isSure ? Found::kEnd : Found::kLateEnd;
  }
  if (*nextKey == next_ || (isSure && nowMs < restsUntil_)) return Found::kNothing;
  next_ = *nextKey;
  if (begin_ < seen_) MoveTo(std::min(next_, seen_));
  return Found::kGap;
}

void FollowerPlace::MoveTo(std::string begin) {
  begin_ = std::move(begin);
  next_ = begin_;
}

}  // namespace vexa::fs
