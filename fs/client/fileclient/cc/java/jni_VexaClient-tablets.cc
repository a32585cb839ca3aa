// Natives of com.vexa.fs.jni.VexaClient for tablets, which Java also calls regions, and for what a
// table or a part of it holds.
#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/config/settings.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/java/jni_VexaClient-tables.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/tables/dbclient/lookup.h"
#include "fs/client/fileclient/cc/tables/dbclient/regions.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/dbclient/tabletmap.h"
#include "fs/common/stats.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/dbserver.pb.h"

using namespace vexa::fs;

// ---- One tablet --------------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(void, splittableregion)
(JNIEnv* env, jobject, jlong handle, jstring fidname, jboolean ignoreRegionTooSmallError,
 jobject errorValue) {
  const JavaText fid(env, fidname);
  NativeCall call(env, "splittableregion", fid.get(), errorValue, NativeCall::kErrorOnly);
  RunOnTablet(&call, handle, fid, "splittableregion failed, could not get fid",
              "splittableregion failed, invalid fid", [&](const Fid& tablet) {
                return SplitTableRegion(call.client(), tablet, ignoreRegionTooSmallError);
              });
}

VEXA_CLIENT_NATIVE(void, packtableregion)
(JNIEnv* env, jobject, jlong handle, jstring fidname, jint comtype, jobject errorValue) {
  const JavaText fid(env, fidname);
  NativeCall call(env, "packtableregion", fid.get(), errorValue, NativeCall::kErrorOnly);
  RunOnTablet(&call, handle, fid, "packtableregion failed, could not get fid",
              "packtableregion failed, invalid fid", [&](const Fid& tablet) {
                return PackTableRegion(call.client(), tablet,
                                       static_cast<ForcedCompactionType>(comtype));
              });
}

VEXA_CLIENT_NATIVE(void, mergetableregion)
(JNIEnv* env, jobject, jlong handle, jstring fidname, jobject errorValue) {
  const JavaText fid(env, fidname);
  NativeCall call(env, "mergetableregion", fid.get(), errorValue, NativeCall::kErrorOnly);
  RunOnTablet(&call, handle, fid, "mergetableregion failed, could not get fid",
              "mergetableregion failed, invalid fid",
              [&](const Fid& tablet) { return MergeTableRegion(call.client(), tablet); });
}

VEXA_CLIENT_NATIVE(jbyteArray, tabletstat)
(JNIEnv* env, jobject, jlong handle, jstring fidname, jobject errorValue) {
  const JavaText fid(env, fidname);
  NativeCall call(env, "tabletstat", fid.get(), errorValue, NativeCall::kErrorOnly);
  TabletStatResponse reply;
  RunOnTablet(&call, handle, fid, "tabletstat failed, could not extract fid",
              "tabletstat failed, invalid fid, FID name length of 0",
              [&](const Fid& tablet) { return TabletStat(call.client(), tablet, &reply); });
  return GiveMessage(env, &call, reply);
}

// ---- The tablets of a range --------------------------------------------------------------------

namespace {

// An empty end: that of the table.
struct KeyRange {
  std::string start, end;

  bool Read(JNIEnv* env, NativeCall* call, jbyteArray jstkey, jbyteArray jendkey,
            const char* noStart, const char* noEnd) {
    return call->Require(FromJava(env, jstkey, &start), noStart) &&
           call->Require(FromJava(env, jendkey, &end), noEnd);
  }
};

}  // namespace

// All tablets of the range, which are kept with the table for the next call.
static int FindAll(Inode* table, const KeyRange& range, const char* who,
                   TabletLookupResponse* tablets) {
  const Fid& fid = table->primaryFid();
  TRACE(JniCommon, DEBUG, "%s: Prefetching and caching the entire tablet map for fid %u.%u.%u", who,
        fid.cid, fid.cinum, fid.uniq);
  const int err = Table::Of(*table).tabletMap().GetFullTabletMap(range.start, range.end, tablets);
  if (err) TRACE(JniCommon, ERROR, "GetFullTabletMap failed with error %d", err);
  return err;
}

// Asks the server of each tablet in the range.
static int FillSpaceUsage(VexClient& client, const KeyRange& range, TabletLookupResponse* tablets) {
  for (TabletDesc& tablet : *tablets->mutable_desc()) {
    if (!range.end.empty() && tablet.startkey() > range.end) break;
    TabletStatResponse stat;
    if (const int err = TabletStat(client, tablet.fid(), &stat)) return err;
    *tablet.mutable_spaceusage() = std::move(*stat.mutable_usage());
  }
  return 0;
}

// Up to 1,000 from the start of the range, whatever its end, unless all are to be found.
static int FindTablets(Inode* table, const KeyRange& range, bool needSpaceUsage, bool findAll,
                       const char* who, TabletLookupResponse* tablets) {
  constexpr uint32_t kMaxTablets = 1000;
  const bool hasAll = findAll && FindAll(table, range, who, tablets) == 0;
  VexClient& client = *table->client();
  if (!hasAll) {
    const int err = GetTabletsRPC(client, table->primaryFid(), range.start, kMaxTablets, tablets);
    if (err) return err;
  }
  clientStats.load()->numtabletentriesfetched += static_cast<uint32_t>(tablets->desc_size());
  if (!needSpaceUsage) return 0;
  if (!hasAll) return FillSpaceUsage(client, range, tablets);
  Table::Of(*table).tabletMap().PopulateTabletStats(tablets);
  return 0;
}

namespace {

// The two natives differ in how they name the table.
struct ListTablets {
  const char *name, *noTable, *noStart, *noEnd;
  decltype(&RunOnTable) run;

  jbyteArray operator()(JNIEnv* env, jlong handle, jstring jtable, jbyteArray jstkey,
                        jbyteArray jendkey, bool needSpaceUsage, bool findAll, jobject errorValue,
                        jobject userInfo) const {
    const JavaText table(env, jtable);
    NativeCall call(env, name, table.get(), errorValue);
    KeyRange range;
    if (!call.Require(table.get(), noTable) ||
        !range.Read(env, &call, jstkey, jendkey, noStart, noEnd)) {
      return nullptr;
    }
    TabletLookupResponse tablets;
    const auto find = [&](const InodeRef& opened) {
      return FindTablets(opened.get(), range, needSpaceUsage, findAll, name, &tablets);
    };
    run(&call, handle, userInfo, table, find, AtEnd::kFlush);
    return GiveMessage(env, &call, tablets);
  }
};

}  // namespace

VEXA_CLIENT_NATIVE(jbyteArray, gettablets)
(JNIEnv* env, jobject, jlong handle, jstring jtpath, jbyteArray jstkey, jbyteArray jendkey,
 jboolean needSpaceUsage, jboolean prefetchTabletMap, jobject errorValue, jobject userInfo) {
  constexpr ListTablets kList = {"gettablets", "GetTablets failed, could not get path name",
                                 "GetTablets failed, could not get start key",
                                 "GetTablets failed, could not get end key", RunOnTable};
  return kList(env, handle, jtpath, jstkey, jendkey, needSpaceUsage, prefetchTabletMap, errorValue,
               userInfo);
}

VEXA_CLIENT_NATIVE(jbyteArray, gettabletswithfid)
(JNIEnv* env, jobject, jlong handle, jstring jtfid, jbyteArray jstkey, jbyteArray jendkey,
 jboolean needSpaceUsage, jboolean prefetchTabletMap, jobject errorValue, jobject userInfo) {
  constexpr ListTablets kList = {
      "gettabletswithfid", "GetTabletsWithFid failed, could not get index fid",
      "GetTabletsWithFid failed, could not get start key",
      "GetTabletsWithFid failed, could not get end key", RunOnTableWithFid};
  return kList(env, handle, jtfid, jstkey, jendkey, needSpaceUsage, prefetchTabletMap, errorValue,
               userInfo);
}

// ---- Rows and bytes ----------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(jbyteArray, gettablestats)
(JNIEnv* env, jobject, jlong handle, jstring jtablePath, jstring jindexFid, jobject errorValue,
 jobject userInfo) {
  const JavaText path(env, jtablePath), index(env, jindexFid);
  NativeCall call(env, "gettablestats", path.get(), errorValue);
  if (!call.Require(jtablePath, "GetTableStats failed, table path cannot be null") ||
      !call.Require(path.get(), "GetTableStats failed, could not get table path") ||
      !call.Require(!jindexFid || index, "GetTableStats failed, could not get index fid")) {
    return nullptr;
  }
  TableBasicStats stats;
  const auto run = jindexFid ? RunOnTableWithFid : RunOnTable;
  const auto read = [&](const InodeRef& table) {
    Table::Of(*table).schema().getStats(&stats);
    return 0;
  };
  run(&call, handle, userInfo, jindexFid ? index : path, read, AtEnd::kFlush);
  return GiveMessage(env, &call, stats);
}

// Estimates what some tablets hold, as if all held the same.
static void TakeShare(uint64_t numTablets, uint64_t numTotalTablets, TableBasicStats* stats) {
  const auto share = [&](uint64_t whole) {
    __extension__ using Wide = unsigned __int128;
    return numTotalTablets ? static_cast<uint64_t>(Wide{whole} * numTablets / numTotalTablets) : 0;
  };
  stats->set_numrows(share(stats->numrows()));
  stats->set_size(share(stats->size()));
  stats->set_numtablets(numTablets);
}

static int EstimateRange(Inode* table, const KeyRange& range, TableBasicStats* stats) {
  constexpr char kWho[] = "getscanrangestats";
  Table::Of(*table).schema().getStats(stats);
  if (range.start.empty() && range.end.empty()) return 0;
  uint64_t numTotalTablets = stats->numtablets();
  int numRangeTablets = 0;
  TabletLookupResponse tablets;
  if (FindAll(table, range, kWho, &tablets) == 0) {
    numRangeTablets = tablets.desc_size();
    numTotalTablets = tablets.numtotaltablets();
  } else if (const int err = Table::Of(*table).tabletMap().GetNumTabletsInRange(
                 range.start, range.end, &numRangeTablets)) {
    return err;
  }
  TakeShare(static_cast<uint64_t>(numRangeTablets), numTotalTablets, stats);
  TRACE(JniCommon, DEBUG, "%s: numRangeTablets %d numTotalTablets %lu numRows %lu totalSize %lu",
        kWho, numRangeTablets, numTotalTablets, stats->numrows(), stats->size());
  return 0;
}

VEXA_CLIENT_NATIVE(jbyteArray, getscanrangestats)
(JNIEnv* env, jobject, jlong handle, jstring jtablePath, jstring jindexFid, jbyteArray jstkey,
 jbyteArray jendkey, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jtablePath), index(env, jindexFid);
  NativeCall call(env, "getscanrangestats", path.get(), errorValue);
  KeyRange range;
  if (!call.Require(jtablePath, "GetScanRangeStats failed, table path cannot be null") ||
      !call.Require(path.get(), "GetScanRangeStats failed, could not get table path") ||
      !call.Require(!jindexFid || index, "GetScanRangeStats failed, could not get index fid") ||
      !range.Read(env, &call, jstkey, jendkey, "GetScanRangeStats failed, could not get start key",
                  "GetScanRangeStats failed, could not get end key")) {
    return nullptr;
  }
  TableBasicStats stats;
  const auto run = jindexFid ? RunOnTableWithFid : RunOnTable;
  const auto estimate = [&](const InodeRef& table) {
    return EstimateRange(table.get(), range, &stats);
  };
  run(&call, handle, userInfo, jindexFid ? index : path, estimate, AtEnd::kFlush);
  return GiveMessage(env, &call, stats);
}
