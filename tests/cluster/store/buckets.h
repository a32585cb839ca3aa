// What the object store's service knows: accounts, their volumes, and buckets.
#pragma once

#include <map>
#include <string>
#include <utility>

#include "fs/common/mutex.h"
#include "fs/proto/common.pb.h"

namespace vexa::cluster {

struct Buckets {
  struct Account {
    int id = 0;
    bool confirmed = false;
  };
  struct AccountVolume {
    int account = 0;
    std::string path;  // where it is mounted
  };

  fs::Mutex mutex;
  std::map<std::pair<std::string, std::string>, Account> accounts  // by domain and name
      VEXA_GUARDED_BY(mutex);
  int lastAccount VEXA_GUARDED_BY(mutex) = 0;
  std::map<std::string, AccountVolume> volumes VEXA_GUARDED_BY(mutex);
  std::map<std::string, fs::S3BucketProperties> buckets VEXA_GUARDED_BY(mutex);
};

}  // namespace vexa::cluster
