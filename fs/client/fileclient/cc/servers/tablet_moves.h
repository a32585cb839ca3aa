// Tablets move between servers and are split while requests for their rows are under way. This
// decides what to do then, for all requests for rows: when a request fails, and when single rows
// fail in the reply to one that succeeded.
#pragma once

#include <cstdint>
#include <functional>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// ---- The rules, without I/O

// Counts tries for the same rows; lives as long as their operation.
struct TabletTries {
  int pauses = 0;
  int64_t beganMs = 0;  // when the first try had failed
};

enum class TabletStep : uint8_t {
  kDone,    // it ends with `error`, 0 for success
  kSend,    // send it again after `delayMs`, to the same tablet
  kLookUp,  // the tablet has changed: forget it, and look up the key after `delayMs`
};
struct TabletVerdict {
  TabletStep step = TabletStep::kDone;
  int error = 0;
  int64_t delayMs = 0;

  // For use after the look-up: true when a stale tablet is found again. Then further tries hardly
  // help; only put buffers go on for a few seconds.
  bool IsFinal(const Fid& before, const Fid& found) const;
};

// `err` is the result of the request. `hard` is the mount mode: a soft mount gives up after a
// minute.
TabletVerdict JudgeTabletReply(int err, bool hard, int64_t nowMs, TabletTries* tries);
// `status` is that of a row. Also pass EAGAIN for a reply without rows although there are more.
TabletVerdict JudgeRowStatus(int status, bool hard, int64_t nowMs, TabletTries* tries);

// ---- Requests for a single row

struct RowCall {
  std::function<int(Fid* tablet)> find;  // finds the tablet that holds the row's key
  // Called when the result of `find` isn't valid any more.
  std::function<void()> forget;
  std::function<int(const Fid& tablet)> send;  // with `staleIsAnswer`: see CallRoute
  bool forceSoftMount = false;                 // give up after a minute, whatever the mount mode
};
// Sends the request to the row's tablet, even if that moves. Waits. Returns the last result of
// `send`, or the error of `find`.
int CallTabletOfRow(VexClient& client, const RowCall& row);

}  // namespace vexa::fs
