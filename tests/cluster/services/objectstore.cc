/*
 * Keeps accounts, buckets and volumes in memory, and mounts the volumes through another program.
 * Accounts are made and removed in two steps: the first gives the id, the second makes the change
 * final. Execute parses a command line and passes it to Create, Mount or Remove, which send their
 * requests through Ask to the file program within this process. The records are read and changed
 * under the mutex of Buckets, which is released before any request to the file program.
 */
#include "tests/cluster/services/objectstore.h"

#include <cerrno>
#include <sstream>

#include "fs/proto/fileserver.pb.h"
#include "fs/proto/fileserver_procs.h"
#include "fs/proto/programs.h"

namespace vexa::cluster {

// ---- Records -----------------------------------------------------------------------------------

ObjectStore::ObjectStore(Buckets* buckets) : state_(*buckets) {
  On(fs::S3AccountCreateInitProc, &ObjectStore::BeginAccount);
  On(fs::S3AccountCreateConfirmProc, &ObjectStore::ConfirmAccount);
  On(fs::S3AccountRemoveInitProc, &ObjectStore::BeginRemoval);
  On(fs::S3AccountRemoveConfirmProc, &ObjectStore::ConfirmRemoval);
  On(fs::S3LookupBucketProc, &ObjectStore::LookupBucket);
  On(fs::S3RemoveBucketProc, &ObjectStore::RemoveBucket);
}

// The account is stored at once, but counts as existing only when ConfirmAccount has marked it.
// Until then the call can be repeated.
int ObjectStore::BeginAccount(const Call&, const fs::S3AccountCreateInitRequest& request,
                              fs::S3AccountCreateInitResponse* response) {
  fs::MutexLock lock(state_.mutex);
  Buckets::Account& account = state_.accounts[{request.domainname(), request.accountname()}];
  if (account.confirmed) {
    response->set_errstring("account exists");
    return EEXIST;
  }
  // Zero marks an entry that the lookup above has just made. A repeated call finds the id already
  // set and returns the same one.
  if (account.id == 0) account.id = ++state_.lastAccount;
  response->set_accountid(account.id);
  response->mutable_aeprops()->set_desiredreplication(2);
  return 0;
}

// Confirming twice succeeds twice; an account that was never begun gives ENOENT.
int ObjectStore::ConfirmAccount(const Call&, const fs::S3AccountCreateConfirmRequest& request,
                                fs::S3AccountCreateConfirmResponse*) {
  fs::MutexLock lock(state_.mutex);
  const auto found = state_.accounts.find({request.domainname(), request.accountname()});
  if (found == state_.accounts.end()) return ENOENT;
  found->second.confirmed = true;
  return 0;
}

// Changes nothing. It only turns the names into the id that ConfirmRemoval asks for.
int ObjectStore::BeginRemoval(const Call&, const fs::S3AccountRemoveInitRequest& request,
                              fs::S3AccountRemoveInitResponse* response) {
  fs::MutexLock lock(state_.mutex);
  const auto found = state_.accounts.find({request.domainname(), request.accountname()});
  if (found == state_.accounts.end()) return ENOENT;
  response->set_accountid(found->second.id);
  return 0;
}

// The accounts are keyed by domain and name, but the request has only an id, so all of them are
// searched.
int ObjectStore::ConfirmRemoval(const Call&, const fs::S3AccountRemoveConfirmRequest& request,
                                fs::S3AccountRemoveConfirmResponse*) {
  fs::MutexLock lock(state_.mutex);
  for (auto at = state_.accounts.begin(); at != state_.accounts.end(); ++at) {
    if (at->second.id != request.accountid()) continue;
    // The buckets go first, because the comparison needs the account's key, which is gone once the
    // account is erased.
    std::erase_if(state_.buckets, [&](const auto& bucket) {
      return bucket.second.accountname() == at->first.second;
    });
    state_.accounts.erase(at);
    // Leaves the loop at once, since the erased iterator can't be advanced.
    return 0;
  }
  return ENOENT;
}

int ObjectStore::LookupBucket(const Call&, const fs::S3LookupBucketRequest& request,
                              fs::S3LookupBucketResponse* response) {
  fs::MutexLock lock(state_.mutex);
  const auto found = state_.buckets.find(request.bucketname());
  if (found == state_.buckets.end()) return ENOENT;
  *response->mutable_bucketprops() = found->second;
  return 0;
}

// Erasing by key returns the number of entries removed, so an unknown bucket gives 0 and thus
// ENOENT.
int ObjectStore::RemoveBucket(const Call&, const fs::S3RemoveBucketRequest& request,
                              fs::S3RemoveBucketResponse*) {
  fs::MutexLock lock(state_.mutex);
  return state_.buckets.erase(request.bucketname()) ? 0 : ENOENT;
}

// ---- Volumes -----------------------------------------------------------------------------------

NodeCommands::NodeCommands(Store* store, Program* files) : store_(*store), files_(files) {
  On(fs::ExecuteCommandProc, &NodeCommands::Execute);
}

// An error of the command itself goes into the output lines, and the call still returns 0. Only a
// request without a command fails as a call.
int NodeCommands::Execute(const Call&, const fs::clustermetrics::ExecuteCommandRequest& request,
                          fs::clustermetrics::ExecuteCommandResponse* response) {
  if (!request.has_commandid()) return EINVAL;
  std::map<std::string, std::string> options;
  std::istringstream words(request.args());
  // Reads pairs of an option and its value. "-json" has no value and ends the list, so "-name v1
  // -path /a/v1 -json" gives two options. When an option is repeated, the last value counts.
  for (std::string option; words >> option && option != "-json";) words >> options[option];
  // A missing option becomes an empty string here. The references stay valid when the switch below
  // adds another key, since a map doesn't move its elements.
  const std::string &name = options["-name"], &path = options["-path"];
  int error = 0;
  switch (request.commandid()) {
    case fs::clustermetrics::VOLUME_CREATE:
      // Without the option this is account 0, because atoi gives 0 for an empty string.
      error = Create(name, path, atoi(options["-objectstoreaccountid"].c_str()));
      break;
    case fs::clustermetrics::VOLUME_MOUNT:
      error = Mount(name, path);
      break;
    case fs::clustermetrics::VOLUME_REMOVE:
      error = Remove(name);
      break;
    default:
      response->add_stdoutlines(request.args());
      return 0;
  }
  response->add_stdoutlines("{");
  response->add_stdoutlines(error ? "\t\"status\":\"ERROR\"," : "\t\"status\":\"OK\",");
  response->add_stdoutlines("\t\"error\":" + std::to_string(error));
  return 0;
}

int NodeCommands::Create(const std::string& name, const std::string& path, int account) {
  if (name.empty() || path.empty()) return EINVAL;
  {
    // Entering the name checks and reserves it in one step, so of two calls that create the same
    // volume at once, one gets EEXIST. The block ends the lock before the volume is made and
    // mounted.
    fs::MutexLock lock(store_.buckets.mutex);
    if (!store_.buckets.volumes.emplace(name, Buckets::AccountVolume{account, path}).second) {
      return EEXIST;
    }
  }
  store_.AddVolume(name, 2);
  return Mount(name, path);
}

// Splits the path at its last slash: "/a/b/v1" is mounted as "v1" in the directory "/a/b".
int NodeCommands::Mount(const std::string& name, const std::string& path) {
  const fs::Fid directory = DirectoryFor(path);
  fs::VolMountRequest request;
  request.set_volname(name);
  return Ask<fs::VolMountResponse>(fs::VolMountProc, directory, path.substr(path.rfind('/') + 1),
                                   request);
}

int NodeCommands::Remove(const std::string& name) {
  std::string path;
  {
    fs::MutexLock lock(store_.buckets.mutex);
    const auto found = store_.buckets.volumes.find(name);
    if (found == store_.buckets.volumes.end()) return ENOENT;
    // Copied before the entry is erased, because the path is needed for the request after the lock
    // is released.
    path = found->second.path;
    store_.buckets.volumes.erase(found);
  }
  return Ask<fs::VolUnmountResponse>(fs::VolUnmountProc, DirectoryFor(path),
                                     path.substr(path.rfind('/') + 1), fs::VolUnmountRequest());
}

// Starts at the root of the first volume and goes down one name at a time, up to the last slash.
// For "/a/b/v1" it makes "a", then "b", and looks up "/a" and "/a/b"; for "/v1" the loop doesn't
// run and the root is returned.
fs::Fid NodeCommands::DirectoryFor(const std::string& path) {
  const Volume root = store_.places.Volumes().front();
  fs::Fid directory(root.root, kRootInode, kRootUniq);
  for (size_t end = path.find('/', 1), start = 1; end != std::string::npos;
       start = end + 1, end = path.find('/', start)) {
    const std::string name = path.substr(start, end - start);
    fs::MkdirRequest request;
    request.mutable_sattr()->set_mode(0755);
    Ask<fs::MkdirResponse>(fs::MkdirProc, directory, name, request);  // fails if it exists
    // Locked only after Ask has returned, and released at the end of each round, so it isn't held
    // while the file program works. The lookup finds the directory whether it is new or was there
    // before.
    fs::MutexLock lock(store_.tree.mutex);
    if (const Node* const node = store_.tree.FindPath(root, path.substr(0, end))) {
      directory = node->fid;
    }
  }
  return directory;
}

// Fills in the fields that these requests have in common, acting as user 0, and calls the file
// program directly. The result is the status in its response, or EPROTO if the response can't be
// parsed. The request is taken by value because it is completed here.
template <typename Response, typename Request>
int NodeCommands::Ask(int procedure, const fs::Fid& directory, const std::string& name,
                      Request request) {
  directory.CopyTo(request.mutable_parent());
  request.set_name(name);
  request.mutable_creds()->set_uid(0);
  const std::string body = request.SerializeAsString();
  // The first server in the container's list counts as its master, and the request is made as if
  // it had been sent to that one.
  const std::string master = store_.places.Find(directory.cid)->servers.front();
  Reply reply;
  files_->Answer({master, fs::FileServerProgramId, procedure, body, {}, nullptr}, &reply);
  Response response;
  return response.ParseFromString(reply.body) ? response.status() : EPROTO;
}

}  // namespace vexa::cluster
