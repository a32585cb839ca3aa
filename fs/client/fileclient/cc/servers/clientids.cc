#include "fs/client/fileclient/cc/servers/clientids.h"

#include <algorithm>

#include "fs/common/clock.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

uint64_t ReadaheadClientId = 0;
uint64_t ScanaheadClientId = 0;

void GetTime(uint32_t* sec, uint32_t* husec) {
  constexpr int64_t kSecond = 10000;
  static Mutex mutex;
  static int64_t clock = 0, last = 0;
  MutexLock lock(mutex);
  const int64_t before = clock;
  clock = clk::WallUs() / 100;
  // Small steps back are passed over. After a larger one, new files would be dated in the future.
  last = clock < before - kSecond ? clock : std::max(clock, last + 1);
  *sec = static_cast<uint32_t>(last / kSecond);
  *husec = static_cast<uint32_t>(last % kSecond);
}

}  // namespace vexa::fs
