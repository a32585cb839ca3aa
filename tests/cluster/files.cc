/*
 * Answers the requests made to file servers. The constructor ties procedure numbers to handlers,
 * and the inherited Program looks after parsing and replies. The handlers here that check access
 * ask Admit() first, which goes by the role that places_ gives the server for a container, and
 * then lock tree_.mutex to work on the shared tree. That mutex guards snapshots_ here as well.
 */
#include "tests/cluster/files.h"

#include <cerrno>

#include "fs/proto/fileserver_procs.h"

namespace vexa::cluster {

FileServer::FileServer(Places* places) : places_(places), tree_(places, &chunks_) {
  On(fs::GetattrProc, &FileServer::Getattr);
  // Procedures that share a handler also share its message types, because On() deduces those from
  // the handler's signature.
  On(fs::SetattrProc, &FileServer::Setattr);
  On(fs::SetattrSUProc, &FileServer::Setattr);
  On(fs::UpdateAtimeProc, &FileServer::Setattr);
  On(fs::PermissionProc, &FileServer::Permission);
  On(fs::SetXAttrProc, &FileServer::SetXAttr);
  On(fs::GetXAttrProc, &FileServer::GetXAttr);
  On(fs::ListXAttrProc, &FileServer::ListXAttr);
  On(fs::RemoveXAttrProc, &FileServer::RemoveXAttr);

  On(fs::PathWalkPlusProc, &FileServer::Walk);
  On(fs::ReaddirProc, &FileServer::Readdir);
  On(fs::ReadlinkProc, &FileServer::Readlink);
  On(fs::GetPathForFidProc, &FileServer::GetPath);
  On(fs::GetRootProc, &FileServer::GetRoot);

  On(fs::CreateProc, &FileServer::Create);
  On(fs::CreateDevProc, &FileServer::CreateDevice);
  On(fs::MkdirProc, &FileServer::Mkdir);
  On(fs::MkdirSUProc, &FileServer::Mkdir);
  On(fs::S3CreateBucketDirProc, &FileServer::Mkdir);
  On(fs::SymlinkProc, &FileServer::Symlink);
  On(fs::HardLinkProc, &FileServer::HardLink);
  On(fs::VolMountProc, &FileServer::MountVolume);
  On(fs::VolLinkAddProc, &FileServer::LinkVolume);
  On(fs::CreateDanglingWithTimeoutProc, &FileServer::CreateDangling);
  On(fs::CreateConfirmProc, &FileServer::ConfirmCreate);

  On(fs::UnlinkProc, &FileServer::Unlink);
  On(fs::RmdirProc, &FileServer::Rmdir);
  On(fs::RenameProc, &FileServer::Rename);
  On(fs::VolUnmountProc, &FileServer::UnmountVolume);
  On(fs::VolLinkRemoveProc, &FileServer::UnlinkVolume);
  On(fs::DeleteDanglingProc, &FileServer::DeleteDangling);

  On(fs::FileReadProc, &FileServer::Read);
  On(fs::FileReadMCProc, &FileServer::Read);
  On(fs::FileWriteProc, &FileServer::Write);
  On(fs::FileWriteMCProc, &FileServer::Write);
  On(fs::GetFidMapProc, &FileServer::GetFidMap);
  On(fs::AllocateFidProc, &FileServer::AllocateFid);
  On(fs::SyncFileProc, &FileServer::Sync);
  On(fs::SyncFileAndConfirmProc, &FileServer::SyncAndConfirm);
  On(fs::PunchHoleProc, &FileServer::PunchHole);
  On(fs::AdviseFileProc, &FileServer::Advise);

  On(fs::ContainerStatProc, &FileServer::ContainerStat);
  On(fs::SnapVolumeV2Proc, &FileServer::Snapshot);
  On(fs::ExternalAuditProc, &FileServer::Audit);
  On(fs::S3BucketCreateFinishProc, &FileServer::FinishBucket);

  fs::MutexLock lock(tree_.mutex);
  // Roots for the volumes that exist already; later ones get theirs in AddVolume().
  for (const Volume& volume : places_->Volumes()) tree_.MakeRoot(volume);
}

void FileServer::AddVolume(const std::string& name, int containers) {
  const Volume volume = places_->AddVolume(name, containers);
  fs::MutexLock lock(tree_.mutex);
  tree_.MakeRoot(volume);
  int ignored;
  // A cid of 0 means that the volume has no mount directory. Otherwise its root, made just above
  // under the same lock, gets that directory as its parent.
  if (volume.mountDir.cid != 0) {
    tree_.Find({volume.root, kRootInode, kRootUniq}, &ignored)->parent = volume.mountDir;
  }
}

// Returns 0 when this server may handle the request, or else the error to reply with. Reads are
// served by master and replica alike. A change needs the master, and fails with EROFS there if the
// container's number is kFirstSnapshotContainer or higher.
int FileServer::Admit(const Call& call, uint32_t container, bool change) const {
  switch (places_->RoleOf(call.server, container)) {
    case Places::Role::kNone:
      return ENODEV;
    case Places::Role::kReplica:
      return change ? ESRCH : 0;
    case Places::Role::kMaster:
      return change && container >= kFirstSnapshotContainer ? EROFS : 0;
  }
  return ENODEV;
}

int FileServer::ContainerStat(const Call& call, const fs::ContainerStatRequest& request,
                              fs::ContainerStatResponse* response) {
  if (const int error = Admit(call, request.cid(), false)) return error;
  fs::MutexLock lock(tree_.mutex);
  response->set_nblocks(tree_.CountBlocks(request.cid()));
  return 0;
}

int FileServer::Snapshot(const Call& call, const fs::SnapVolumeV2Request& request,
                         fs::SnapVolumeResponse* response) {
  if (const int error = Admit(call, request.rwrootcid(), true)) return error;
  const std::optional<Volume> volume = places_->VolumeOf(request.rwrootcid());
  // Only a volume's root container will do; another container of the same volume gives EINVAL.
  if (!volume || volume->root != request.rwrootcid()) return EINVAL;
  fs::MutexLock lock(tree_.mutex);
  // emplace() leaves an existing entry alone, so the reply carries the verifier of whoever came
  // first. If a request with verifier 7 makes a snapshot, a second one for the same name with
  // verifier 9 gets EEXIST and 7, and a repeat of the first gets EEXIST and its own 7. The lock is
  // held until the snapshot is taken, so the tree can't change in between.
  const auto [made, fresh] =
      snapshots_.emplace(std::pair(volume->root, request.snapname()), request.verifier());
  response->mutable_snapshotinfo()->set_verifier(made->second);
  if (!fresh) return EEXIST;
  tree_.TakeSnapshot(*volume, request.snapname());
  return 0;
}

int FileServer::Audit(const Call&, const fs::ExternalAuditRequest&, fs::ExternalAuditResponse*) {
  return 0;  // the request log has it
}

int FileServer::FinishBucket(const Call&, const fs::S3BucketCreateFinishRequest& request,
                             fs::S3BucketCreateFinishResponse*) {
  fs::MutexLock lock(tree_.mutex);
  int error = 0;
  // Changes nothing: it succeeds if the parent directory is found, and otherwise passes on the
  // error from Find().
  return tree_.Find(request.parentfid(), &error) ? 0 : error;
}

}  // namespace vexa::cluster
