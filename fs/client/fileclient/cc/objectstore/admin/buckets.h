// Buckets of the object store. A bucket is a directory with three tables (bucket_tables.h), in a
// volume for buckets, and a record that the ZUVE keeps.
//
// The functions wait. They act for the thread's user and return 0, an errno, or what
// volume_commands.h says of commands that fail. `why` may get a text for the caller's user.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// Small letters, digits, '-' and '.', but no address and no name with a meaning of its own.
bool isBucketNameValid(const std::string& name, std::string* why);

struct NewBucket {
  std::string name = {};
  std::string parent =
      {};  // its directory; empty: the cluster says where, and a volume may be made
  std::string domain = {};  // may be empty
  std::string account = {};
  int accountId = 0;
  bool worm = false;  // write once
  uint64_t ownerUid = 0;
  std::optional<bool> isStorageOptimizedEC = {};  // asks for a volume with erasure coding, or none
};
// EEXIST when there is one. After a failure, what was made stays; a repetition goes on with it.
int createS3Bucket(VexClient& client, const NewBucket& bucket, std::string* why);

// With all its objects. When this fails halfway, the directory may stay without a record, and a new
// bucket of that name takes it over. A process that ends meanwhile can leave it as _removed.ID
// beside the buckets: nothing uses it there, and whoever finds it may delete it.
int removeS3Bucket(VexClient& client, const std::string& name, const std::string& domain,
                   std::string* why);

}  // namespace vexa::fs
