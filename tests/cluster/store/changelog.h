// The changes of a table that are sent to a topic, as its messages: the lengths of two parts in 4
// bytes each, the description of a changed row, and the row's key and families.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/common/mutex.h"
#include "fs/proto/dbserver.pb.h"

namespace vexa::cluster {

struct Schema;
struct Stamp;

class ChangeLog {
 public:
  // Adds a row that was changed at that time. Tables without a topic for their changes keep none.
  void Add(const fs::CompressedRow& row, std::string_view bytes, const Stamp& stamp,
           const Schema& schema) VEXA_EXCLUDES(mutex_);
  // Returns the changes since the last call.
  std::vector<std::string> Take() VEXA_EXCLUDES(mutex_);

 private:
  void Append(const fs::CompressedRow& row, std::string_view bytes, const Schema& schema)
      VEXA_REQUIRES(mutex_);

  fs::Mutex mutex_;
  std::vector<std::string> messages_ VEXA_GUARDED_BY(mutex_);
};

}  // namespace vexa::cluster
