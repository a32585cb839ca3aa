#include "fs/client/fileclient/cc/java/javafile.h"

#include <utility>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"

namespace vexa::fs {

JavaFile::JavaFile(InodeRef file) : client_(file->client()), file_(std::move(file)) {
  file_->Opened(false);
}

void JavaFile::Close() {
  MutexLock lock(mtx_);
  isClosed_ = true;
  const bool hasWriters = !writers_.empty();
  lock.Unlock();
  if (hasWriters) file_->Closed(true);
  file_->Closed(false);
}

int JavaFile::AddWriter() {
  uint32_t uid;
  if (const int err = client_->GetCallerUid(&uid)) return err;
  if (lastWriter_.load(std::memory_order_relaxed) == uid) return 0;
  Table* const table = Table::IfAny(*file_);
  // A file's error lives as long as it has writers, so only those with the right may be one.
  if (!table) {
    if (const int err = file_->writes().CheckRight(file_->fattr(), true)) return err;
  }
  MutexLock lock(mtx_);
  if (isClosed_) return 0;
  if (writers_.empty()) file_->Opened(true);
  writers_.try_emplace(uid,
                       table ? table->flushErrors().count() : file_->writes().errors().count());
  lastWriter_.store(uid, std::memory_order_relaxed);
  return 0;
}

int JavaFile::TakeError() {
  MutexLock lock(mtx_);
  if (Table* const table = Table::IfAny(*file_)) {
    FlushErrors& errors = table->flushErrors();
    if (errors.count() == 0) return 0;
    for (auto& [uid, told] : writers_) {
      if (const int err = errors.Tell(uid, &told)) return err;
    }
    return errors.TakeLoss();
  }
  const InodeWrites* const writes = file_->writesIfAny();
  if (!writes) return 0;
  const WriteErrors& errors = writes->errors();
  if (const int err = errors.ofAll()) return err;
  if (errors.count() == 0) return 0;
  for (auto& [uid, told] : writers_) {
    if (writers_.size() == 1) told = 0;
    if (const int err = errors.Tell(uid, &told)) return err;
  }
  return 0;
}

int JavaFile::TakeCallersError() {
  FlushErrors& errors = Table::Of(*file_).flushErrors();
  uint32_t uid;
  if (!errors.any() || client_->GetCallerUid(&uid) != 0) return 0;
  MutexLock lock(mtx_);
  const auto writer = writers_.find(uid);
  return writer == writers_.end() ? errors.Take(uid) : errors.Tell(uid, &writer->second);
}

}  // namespace vexa::fs
