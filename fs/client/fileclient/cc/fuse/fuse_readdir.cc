// Listings for a mount.

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/fuse/fuse_twins.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"
#include "fs/client/fileclient/cc/names/name_caches.h"
#include "fs/common/tracepoint.h"

namespace vexa::fs {

namespace {

// Holds the caller's pointers, not copies of what they point to. The buffers must therefore last
// until the call has finished, also when it is asynchronous.
struct ReaddirArgs {
  const FuseFid* dir = nullptr;
  bool showVols = false;
  bool showHidden = false;
  int* numEntries = nullptr;
  int* perr = nullptr;
  uint64_t offset = 0;
  bool needsChildAttrs = false;
  char* buf = nullptr;
  uint32_t bufsize = 0;
  readdir_resp_t* resp = nullptr;
};

// One listing. Set checks the arguments and fills the request, Run sends it, and Listed converts
// the entries into the caller's buffer. Listed goes back to Run if nothing could be returned
// although the directory continues.
struct ReaddirCall : FuseTwin<ReaddirCall> {
  static constexpr char kName[] = "readdirll";
  ReaddirArgs args;
  uint32_t room = 0;
  ClientReaddirWA list;

  int Set(const ReaddirArgs& a, int64_t maxEntries) {
    // Cleared before the checks, so that a refused call doesn't leave the capacity there as if it
    // were a number of entries.
    if (a.numEntries) *a.numEntries = 0;
    args = a;
    if (!a.dir || !a.buf || !a.resp || maxEntries <= 0 ||
        (a.needsChildAttrs && (!a.resp->cFid || !a.resp->hasAce))) {
      return EINVAL;
    }
    a.resp->eod = false;
    room = static_cast<uint32_t>(maxEntries);
    home = list.op.parent = FidOf(*a.dir);
    list.op.cookie = a.offset;
    list.op.maxEntries = room;
    list.op.maxBytes = a.bufsize;
    list.op.needAttrs = a.needsChildAttrs;
    list.op.showHidden = a.showHidden;
    list.isFuseCall = true;
    list.showVols = a.showVols;
    return 0;
  }

  void Run(int) {
    // RemoveCall puts directories there once they are gone. A program that still has one open sees
    // an empty listing and no error, and no request is sent.
    if (client().names().removedDirs().Has(home)) {
      args.resp->eod = true;
      return Finish(0);
    }
    Do<&ReaddirCall::Listed>(&list);
  }

  void Listed(int err) {
    if (err) return Finish(err);
    auto* const out = reinterpret_cast<ReadDirEntry*>(args.buf);
    uint32_t count = 0;
    bool allFit = true;
    for (VexClntFileAttr& entry : list.op.entries) {
      // With room for 2 and 3 entries sent, the third one stops the loop before it is written past
      // the buffer's entries. `allFit` is then false.
      allFit = count < room;  // servers may send more than asked for
      if (!allFit) break;
      // With a size that lacks the data still waiting here, the kernel would cut an open file.
      if (args.needsChildAttrs) client().itab().FileSizeFromCache(&entry);
      if (fillFileInfoEntries(entry.name.c_str(), &entry, &out[count])) {
        TRACE(FuseAPI, ERROR, "readdir failed, could not fill the stat object for %s",
              entry.name.c_str());
        // `count` stays the same, so the next entry takes this slot and the results have no gap.
        continue;
      }
      if (args.needsChildAttrs) {
        // These arrays run parallel to `out`: the same index belongs to the same entry.
        args.resp->cFid[count] = FuseFidOf(entry.fid);
        args.resp->hasAce[count] = entry.hasAce;
      }
      ++count;
    }
    // A listing without entries would mean the end of the directory.
    if (count == 0 && !list.op.eod) return Run(0);
    if (args.numEntries) *args.numEntries = static_cast<int>(count);
    // The end is reported only if the server has no more and nothing was left out here. Otherwise,
    // the kernel would stop asking and miss the entries that didn't fit.
    args.resp->eod = list.op.eod && allFit;
    Finish(0);
  }

  // Hides the base's Finish, so that each way out of this struct also stores the error where the
  // caller looks for it.
  void Finish(int err, int failure = 0) {
    if (args.perr) *args.perr = err;
    FuseTwin::Finish(err, failure);
  }
};

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

// The returned pointer is always null. The results are in `buf`, `resp`, `numEntries` and `perr`.
hdfsFileInfo* readdir_ll(hdfsFS fs, FuseFid* dFid, bool showVols, bool, bool showHidden,
                         int* numEntries, int* perr, uint64_t offset, bool needsChildAttrs,
                         char* buf, uint32_t bufsize, readdir_resp_t* resp) {
  // `numEntries` brings the capacity in and takes the count out, so it has to be read before it is
  // cleared. A null pointer gives a capacity of 0, which Set refuses.
  const int room = numEntries ? *numEntries : 0;
  if (numEntries) *numEntries = 0;
  const int err = ReaddirCall::Wait(fs,
                                    ReaddirArgs{dFid, showVols, showHidden, numEntries, perr,
                                                offset, needsChildAttrs, buf, bufsize, resp},
                                    room);
  // Also covers calls that are refused before they reach ReaddirCall::Finish.
  if (perr) *perr = err;
  return nullptr;
}

void readdir_async_ll(hdfsFS fs, FuseFid* dFid, bool showVols, bool, bool showHidden,
                      int* numEntries, int* perr, uint64_t offset, bool needsChildAttrs, char* buf,
                      uint32_t bufsize, readdir_resp_t* resp, void* creds, CallbackFunc* cb,
                      void* cbArg, void*) {
  if (perr) *perr = EINVAL;  // without a handle, this isn't set elsewhere
  // Here the capacity comes from `resp`, not from `numEntries` as in readdir_ll. It is read before
  // Set clears the count, which may be the same variable.
  ReaddirCall::CallBack(fs, {creds, cb, cbArg},
                        ReaddirArgs{dFid, showVols, showHidden, numEntries, perr, offset,
                                    needsChildAttrs, buf, bufsize, resp},
                        resp ? resp->numEntries : 0);
}
