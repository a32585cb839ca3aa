#include "fs/client/fileclient/cc/servers/clientids.h"

#include <algorithm>
#include <atomic>

#include "fs/common/clock.h"

namespace vexa::fs {

uint64_t ReadaheadClientId = 0;
uint64_t ScanaheadClientId = 0;

void GetTime(uint32_t* sec, uint32_t* husec) {
  static std::atomic<int64_t> last{0};
  int64_t before = last.load(std::memory_order_relaxed);
  int64_t now;
  do {
    now = std::max(clk::WallUs() / 100, before + 1);
  } while (!last.compare_exchange_weak(before, now, std::memory_order_relaxed));
  *sec = static_cast<uint32_t>(now / 10000);
  *husec = static_cast<uint32_t>(now % 10000);
}

}  // namespace vexa::fs
