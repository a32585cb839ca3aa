/*
 * Converts between timestamps and local time by pointing the process's TZ at the wanted zone. UTC
 * takes a path of its own without TZ or lock; other zones go through InZone, which runs
 * conversions in a named zone one at a time once vexa_localtime_init has set the flag. The
 * timestamp functions build on these conversions.
 */
#include "fs/common/vexa_localtime.h"

#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <string>

#include "fs/common/mutex.h"
#include "fs/common/util.h"

namespace vexa::fs {

namespace {

std::atomic<bool> mayChangeTZ{false};
Mutex tzMtx;                // held while TZ names the zone of a conversion
char defaultTimezone[256];  // empty when unknown; fixed once mayChangeTZ is set

bool IsUtc(const char* zone) { return strcmp(zone, "UTC") == 0; }

template <typename Convert>
auto InZone(const char* zone, Convert convert) {
  if (!mayChangeTZ.load(std::memory_order_acquire) || *zone == '\0') return convert();
  // Held until convert has returned, or another thread could switch the zone in between. TZ keeps
  // this zone afterwards.
  MutexLock l(tzMtx);
  setenv("TZ", zone, 1);
  tzset();
  return convert();
}

std::string FindMachineZone() {
  std::string zone;
  if (ReadFileHead("/etc/timezone", sizeof defaultTimezone, &zone) == 0) {
    return zone.substr(0, zone.find('\n'));
  }
  char target[256];
  // One byte stays free because readlink adds no NUL.
  const ssize_t n = readlink("/etc/localtime", target, sizeof target - 1);
  if (n <= 0) return "";
  target[n] = '\0';
  const char* found = strstr(target, "zoneinfo/");
  return found ? found + strlen("zoneinfo/") : "";
}

}  // namespace

void vexa_localtime_r(const char* zone, const time_t* seconds, tm* out) {
  if (IsUtc(zone)) {
    gmtime_r(seconds, out);
  } else {
    InZone(zone, [&] { return localtime_r(seconds, out); });
  }
}

void vexa_localtime_r(const time_t* seconds, tm* out) {
  vexa_localtime_r(defaultTimezone, seconds, out);
}

time_t vexa_mktime(const char* zone, tm* local) {
  if (IsUtc(zone)) return timegm(local);
  return InZone(zone, [&] { return mktime(local); });
}

int64_t timestamp_to_time(int64_t ms, const char* zone) {
  const time_t s = ms / 1000;
  tm local = {};
  vexa_localtime_r(zone, &s, &local);
  return ms % 1000 + (local.tm_hour * 3600 + local.tm_min * 60 + local.tm_sec) * int64_t{1000};
}

int64_t timestamp_to_date(int64_t ms, const char* zone) {
  const time_t s = ms / 1000;
  tm local = {};
  vexa_localtime_r(zone, &s, &local);
  // Read first, as the conversion back may rewrite local. At UTC+1, 84600 s is 00:30 on 2 January:
  // 84600 + 3600 = 88200, which gives day 1, where UTC gives 0.
  const int64_t offset = local.tm_gmtoff;
  return (offset + vexa_mktime(zone, &local)) / 86400;
}

}  // namespace vexa::fs

void vexa_localtime_init() {
  using namespace vexa::fs;
  if (mayChangeTZ.load()) return;
  snprintf(defaultTimezone, sizeof defaultTimezone, "%s", FindMachineZone().c_str());
  // Set after the name is complete, so a thread that sees the flag in InZone also sees the whole
  // name.
  mayChangeTZ.store(true, std::memory_order_release);
  if (*defaultTimezone) {
    printf("vexa_localtime_init default timezone set to %s\n", defaultTimezone);
  } else {
    printf("Unable to find out the local timezone string for TZ\n");
  }
}
