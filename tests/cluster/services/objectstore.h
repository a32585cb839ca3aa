// The object store's accounts and buckets: the service that keeps their records (6001), and a
// node's service that runs commands for volumes (33, port 1111).
#pragma once

#include "fs/proto/clustermetrics.pb.h"
#include "fs/proto/zuves3server.pb.h"
#include "tests/cluster/store/store.h"
#include "tests/cluster/wire/program.h"

namespace vexa::cluster {

class ObjectStore : public Program {
 public:
  explicit ObjectStore(Buckets* buckets);

 private:
  int BeginAccount(const Call&, const fs::S3AccountCreateInitRequest&,
                   fs::S3AccountCreateInitResponse*) VEXA_EXCLUDES(state_.mutex);
  int ConfirmAccount(const Call&, const fs::S3AccountCreateConfirmRequest&,
                     fs::S3AccountCreateConfirmResponse*) VEXA_EXCLUDES(state_.mutex);
  int BeginRemoval(const Call&, const fs::S3AccountRemoveInitRequest&,
                   fs::S3AccountRemoveInitResponse*) VEXA_EXCLUDES(state_.mutex);
  int ConfirmRemoval(const Call&, const fs::S3AccountRemoveConfirmRequest&,
                     fs::S3AccountRemoveConfirmResponse*) VEXA_EXCLUDES(state_.mutex);
  int LookupBucket(const Call&, const fs::S3LookupBucketRequest&, fs::S3LookupBucketResponse*)
      VEXA_EXCLUDES(state_.mutex);
  int RemoveBucket(const Call&, const fs::S3RemoveBucketRequest&, fs::S3RemoveBucketResponse*)
      VEXA_EXCLUDES(state_.mutex);

  Buckets& state_;
};

// Creates, mounts and removes volumes of the object store. Any other command is just echoed.
class NodeCommands : public Program {
 public:
  // `files` does the mounting.
  NodeCommands(Store* store, Program* files);

 private:
  int Execute(const Call&, const fs::clustermetrics::ExecuteCommandRequest&,
              fs::clustermetrics::ExecuteCommandResponse*);
  int Create(const std::string& name, const std::string& path, int account);
  int Mount(const std::string& name, const std::string& path);
  int Remove(const std::string& name);
  // The parent directory of the path. Missing directories are created.
  fs::Fid DirectoryFor(const std::string& path);
  // Sends a request to the master of the directory's container.
  template <typename Response, typename Request>
  int Ask(int procedure, const fs::Fid& directory, const std::string& name, Request request);

  Store& store_;
  Program* const files_;
};

}  // namespace vexa::cluster
