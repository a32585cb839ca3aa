/*
 * Follows a reader through a file in windows of 1 MiB and turns his progress into ranges to fetch
 * early. FollowReader marks the units read in a bit map, moves the window on when it is full, and
 * counts hits and misses. The more hits, the larger the lead that Next picks, separately for
 * tokens and advice. A range is given out once, and the next of its kind has to wait for Fetched.
 */
#include "fs/client/fileclient/cc/tiers/rastate.h"

#include <algorithm>

namespace vexa::fs {

void RAState::BeginAt(uint64_t window) {
  // These fetches are still running and will be reported through Fetched.
  const bool tokens = ra_.isFetching, advice = adviseRA_.isFetching;
  *this = {};
  ra_.isFetching = tokens;
  adviseRA_.isFetching = advice;
  raWindow_ = window;
}

bool RAState::FollowReader(uint64_t offset, uint32_t length) {
  constexpr uint32_t kMostBehind = 3, kMostMisses = 4;
  const uint64_t window = offset / kWindow;
  // With the reader in window 10, a read in window 9 still counts as following, one in window 8 as
  // a miss. Too many misses start over at the front.
  if (window + 1 < raWindow_) {
    if (++raMisses_ > kMostBehind) BeginAt(0);
    return false;
  }
  if (window >= raWindow_ + kTracked) {
    if (++raMisses_ > kMostMisses) BeginAt(window + 1);
    return false;
  }

  bool isNew = window < raWindow_;
  const uint64_t last = (offset + length - 1) / kUnit;
  // With raWindow_ 1, a read of 256 KiB at 1.25 MiB covers units 10 and 11, which are positions 2
  // and 3.
  for (uint64_t unit = std::max(offset / kUnit, raWindow_ * kUnitsInWindow); unit <= last; ++unit) {
    const uint64_t position = unit - raWindow_ * kUnitsInWindow;
    if (position >= kTracked * kUnitsInWindow) break;
    const uint32_t bit = 1u << position;
    if (raMap_ & bit) continue;
    raMap_ |= bit;
    isNew = true;
    // Units in later windows are only marked; they count as hits once their whole window is
    // passed.
    if (position >= kUnitsInWindow) continue;
    if (++raHits_ % 3 == 0 && raMisses_ > 0) --raMisses_;
    constexpr uint32_t kWhole = (1u << kUnitsInWindow) - 1;
    // If the next window was already read too, both are passed at once: the map 0xFFFF moves the
    // reader by two windows and adds eight hits for the second.
    for (int passed = 0; (raMap_ & kWhole) == kWhole; ++passed) {
      raMap_ >>= kUnitsInWindow;
      ++raWindow_;
      if (passed == 0) continue;  // its units were counted above
      raHits_ += kUnitsInWindow;
      raMisses_ = 0;
    }
  }
  return isNew;
}

RAState::Window RAState::Next(const Lead* lead, uint64_t limit, Ahead* ahead) const {
  while (raHits_ < lead->hits) ++lead;
  const uint64_t start = std::max(ahead->pos, raWindow_ * kWindow);
  // With 16 hits, tokens may begin up to 16 windows ahead: for a reader in window 2, a start at 18
  // MiB is given out, one at 19 MiB is too early.
  if (ahead->isFetching || start >= limit || start / kWindow > raWindow_ + lead->windows) return {};
  const uint64_t length = uint64_t{lead->size} << 20;
  *ahead = {.pos = start + length, .isFetching = true};
  return {start, length};
}

RAState::Windows RAState::TrackRead(uint64_t offset, uint32_t length, uint64_t limit) {
  // Sorted by falling hits and ending with 0, which is what stops the search in Next.
  static constexpr Lead kTokens[] = {{128, 256, 48}, {96, 128, 48}, {64, 64, 48}, {32, 32, 16},
                                     {16, 16, 8},    {8, 8, 4},     {4, 4, 2},    {0, 2, 1}};
  static constexpr Lead kAdvise[] = {{256, 384, 48}, {128, 192, 24}, {96, 96, 12},
                                     {64, 48, 6},    {32, 24, 4},    {16, 18, 3},
                                     {8, 12, 2},     {4, 6, 1},      {0, 2, 1}};
  if (!FollowReader(offset, length)) return {};
  return {Next(kTokens, limit, &ra_), Next(kAdvise, limit, &adviseRA_)};
}

}  // namespace vexa::fs
