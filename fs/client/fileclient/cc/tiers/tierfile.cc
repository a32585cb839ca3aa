/*
 * Opens a tier's file by its fid and lets concurrent callers share one attribute request.
 * OpenTierFileWA::Run tries the inode cache first; failing that, the first caller enters the fid
 * in the cache's opening_ set and asks, while others wait on opened_ and then start Run again.
 * GotAttrs removes the fid and wakes them, whether the request worked or not.
 */
#include "fs/client/fileclient/cc/tiers/tierfile.h"

#include <cerrno>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/inodetab.h"
#include "fs/client/fileclient/cc/tiers/tiertokens.h"

namespace vexa::fs {

void OpenTierFileWA::Run(int) {
  StripeletTokenCache& cache = StripeletTokenCache::Of(inode);
  InodeTab& files = client().itab();
  if (cache.offlineCids.IsContainerOffline(fid.cid)) return Complete(ENODEV);
  if (files.FillFattrFromInodeCache(fid, false, &attrs_.attr)) return Complete(Open(attrs_.attr));
  {
    MutexLock lock(cache.mtx_);
    if (!cache.opening_.insert(fid).second) {
      return DoWaitIn<&OpenTierFileWA::Run>(&cache.opened_, cache.mtx_);
    }
  }
  // Another thread may just have been faster.
  if (files.FillFattrFromInodeCache(fid, false, &attrs_.attr)) return GotAttrs(0);
  attrs_.fid = fid;
  attrs_.forceSoftMount = ecStripeletSize != 0;
  Do<&OpenTierFileWA::GotAttrs>(&attrs_);
}

void OpenTierFileWA::GotAttrs(int err) {
  StripeletTokenCache& cache = StripeletTokenCache::Of(inode);
  if (err) {
    // Marked before the wake-up below, so that waiting callers find it in Run and end with ENODEV.
    cache.offlineCids.MarkContainerOffline(fid.cid);
  } else {
    err = Open(attrs_.attr);
  }
  {
    MutexLock lock(cache.mtx_);
    cache.opening_.erase(fid);
    cache.opened_.WakeAll();
  }
  Complete(err);
}

int OpenTierFileWA::Open(const VexClntFileAttr& attr) {
  // Without erasure coding ecStripeletSize is 0, and no file is too small.
  if (attr.nblocks * kTierBlock < ecStripeletSize) return ENOENT;
  file = client().itab().CreateOrKeep(fid, attr);
  return file ? 0 : ENOENT;
}

}  // namespace vexa::fs
