/*
 * Decides by error code whether a request for rows ends, is repeated or needs a new look-up, and
 * runs that loop for single rows. Both judges count pauses in the caller's TabletTries, so delays
 * keep growing across different errors.
 */
#include "fs/client/fileclient/cc/servers/tablet_moves.h"

#include <algorithm>
#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/backoff.h"
#include "fs/common/clock.h"

namespace vexa::fs {

// ---- The rules

static TabletVerdict Again(TabletStep step, int why, bool hard, int64_t nowMs, TabletTries* tries) {
  constexpr int64_t kPauseMs = 100, kLongestPauseMs = 1000;
  // The time starts at the first failure, so a slow first try doesn't use up a soft mount's limit.
  if (tries->pauses == 0) tries->beganMs = nowMs;
  if (!hard && nowMs - tries->beganMs >= kSoftTabletMs) return {.error = why};
  ++tries->pauses;
  // The counter is already raised: pauses last 100, 200, 300 ms and so on, and 1000 ms from the
  // tenth.
  return {
      .step = step, .error = why, .delayMs = std::min(tries->pauses * kPauseMs, kLongestPauseMs)};
}

TabletVerdict JudgeTabletReply(int err, bool hard, int64_t nowMs, TabletTries* tries) {
  if (err != ERANGE && err != ESTALE) return {.error = err};
  return Again(TabletStep::kLookUp, err, hard, nowMs, tries);
}

TabletVerdict JudgeRowStatus(int status, bool hard, int64_t nowMs, TabletTries* tries) {
  switch (status) {
    case ERANGE:
      return Again(TabletStep::kLookUp, status, hard, nowMs, tries);
    case EAGAIN:
    case ENODEV:  // the tablet's container isn't on that server
      return Again(TabletStep::kSend, status, hard, nowMs, tries);
    case EFBIG:  // the row just didn't fit into the reply
      // Repeated at once and not counted as a pause.
      return {.step = TabletStep::kSend, .error = status};
    default:
      return {.error = status};
  }
}

bool TabletVerdict::IsFinal(const Fid& before, const Fid& found) const {
  return error == ESTALE && before == found;
}

// ---- Requests for a single row

int CallTabletOfRow(VexClient& client, const RowCall& row) {
  TabletTries tries;
  Fid tablet;
  if (const int err = row.find(&tablet)) return err;
  for (;;) {
    const int err = row.send(tablet);
    const bool isHard = !row.forceSoftMount && client.mountMode().IsHard();
    const TabletVerdict verdict = JudgeTabletReply(err, isHard, clk::MonoMs(), &tries);
    if (verdict.step == TabletStep::kDone) return verdict.error;
    row.forget();
    clk::SleepMs(verdict.delayMs);
    const Fid before = tablet;
    if (const int lookupErr = row.find(&tablet)) return lookupErr;
    // Only ESTALE can end it here; after ERANGE the loop goes on even with the same tablet.
    if (verdict.IsFinal(before, tablet)) return verdict.error;
  }
}

}  // namespace vexa::fs
