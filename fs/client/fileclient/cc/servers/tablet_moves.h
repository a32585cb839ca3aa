// Tablets move between servers and are split while requests for their rows are under way. What to
// do then is decided here, for everything that asks for rows: requests that fail, and rows that
// fail singly in the reply of one that succeeded.
#pragma once

#include <cstdint>
#include <functional>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// ---- The rules, without I/O

// Tries of the same rows; lives as long as their operation.
struct TabletTries {
  int pauses = 0;
  int64_t beganMs = 0;  // when the first one had failed
};

enum class TabletStep : uint8_t {
  kDone,    // it ends with `error`, 0 for success
  kSend,    // once more after `delayMs`, to the same tablet
  kLookUp,  // the tablet isn't what it was: forget it, and after `delayMs` look the key up
};
struct TabletVerdict {
  TabletStep step = TabletStep::kDone;
  int error = 0;
  int64_t delayMs = 0;

  // After the look-up. A stale tablet that is found again won't get better.
  bool IsFinal(const Fid& before, const Fid& found) const;
};

// `err` is what the request gave. `hard` is the mount mode: a soft mount gives up after a minute.
TabletVerdict JudgeTabletReply(int err, bool hard, int64_t nowMs, TabletTries* tries);
// `status` is that of a row; EAGAIN also for a reply that brought nothing, although there is more.
TabletVerdict JudgeRowStatus(int status, bool hard, int64_t nowMs, TabletTries* tries);

// ---- Requests for a single row

struct RowCall {
  std::function<int(Fid* tablet)> find;        // which tablet holds the row's key
  std::function<void()> forget;                // what `find` has given is no longer true
  std::function<int(const Fid& tablet)> send;  // with `staleIsAnswer`: see CallRoute
  bool forceSoftMount = false;                 // give up after a minute, whatever the mount mode
};
// Sends the request to the row's tablet, wherever that goes. Waits. Returns what `send` gave last,
// or the error of `find`.
int CallTabletOfRow(VexClient& client, const RowCall& row);

}  // namespace vexa::fs
