// A file or table that Java has open.
#pragma once

#include <atomic>
#include <cstdint>
#include <map>

#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/java/jni_common.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/common/mutex.h"

namespace vexa::fs {

// Java's flushes and closes don't say for whom they are made, and run on any of its threads. So
// each open remembers who has written through it, and they tell what these users have lost.
class JavaFile {
 public:
  // Takes over a use of the file's client.
  explicit JavaFile(InodeRef file);
  JavaFile(const JavaFile&) = delete;
  JavaFile& operator=(const JavaFile&) = delete;

  Inode* inode() const { return file_.get(); }
  // Java won't use it any more. To be called once.
  void Close();

  // To be called before the thread's user writes. 0, or an errno if he may not.
  int AddWriter();
  // For flushes and closes that have waited: what concerns everybody, or what one of the writers
  // has lost. If there are several, each refusal is told once, so that the others can go on. Lost
  // rows are always told once.
  int TakeError();
  // For a table's other calls: only what the thread's user has lost.
  int TakeCallersError();

 private:
  const JavaClient client_;  // the file may need it to the end
  const InodeRef file_;

  std::atomic<uint32_t> lastWriter_{Identity::kNoId};
  Mutex mtx_;
  // By uid. The file's or table's errors are numbered; those up to this one needn't be told here.
  std::map<uint32_t, uint32_t> writers_ VEXA_GUARDED_BY(mtx_);
  bool isClosed_ VEXA_GUARDED_BY(mtx_) = false;
};

}  // namespace vexa::fs
