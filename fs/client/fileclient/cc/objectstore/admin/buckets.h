// Buckets of the object store. A bucket is a directory with three tables (bucket_tables.h), in a
// volume for buckets, and a record that the ZUVE keeps.
//
// The functions wait, act for the thread's user, and return 0, an errno, or a result of a failed
// command as in volume_commands.h. `why` may get a text for the caller's user.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// Valid names have small letters, digits, '-' and '.'. They mustn't be an address or a reserved
// name.
bool isBucketNameValid(const std::string& name, std::string* why);

struct NewBucket {
  std::string name = {};
  std::string parent = {};  // its directory; empty: the cluster chooses, and may get a new volume
  std::string domain = {};  // may be empty
  std::string account = {};
  int accountId = 0;
  bool worm = false;  // write once
  uint64_t ownerUid = 0;
  std::optional<bool> isStorageOptimizedEC = {};  // whether to ask for a volume with erasure coding
};
// EEXIST when the bucket exists. After a failure, whatever was created stays, and another call
// continues from there.
int createS3Bucket(VexClient& client, const NewBucket& bucket, std::string* why);

// Removes the bucket with all its objects. If this fails halfway, the bucket is gone all the same,
// and what is left of its directory stays as _removed.ID beside the buckets. Nothing uses it there,
// so anyone may delete it.
int removeS3Bucket(VexClient& client, const std::string& name, const std::string& domain,
                   std::string* why);

}  // namespace vexa::fs
