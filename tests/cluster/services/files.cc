/*
 * Connects the procedures of the file service with the methods of FileServer that answer them, and
 * adds text orders by which a test steers the server while it runs. The constructor registers each
 * procedure with its handler and, for nearly all, with the place in the request that names the
 * container. Handlers and orders share tree_, which its mutex guards, so they lock it around each
 * use. The scan settings that an order writes here are read by ScanStore. A few handlers for
 * statistics, snapshots, audit and buckets follow at the end.
 */
#include "tests/cluster/services/files.h"

#include <cerrno>

#include "fs/proto/fileserver_procs.h"
#include "tests/cluster/control/orders.h"

namespace vexa::cluster {

FileServer::FileServer(Store* store) : StoreProgram(store) {
  using namespace fs;
  // Reads is for procedures that leave files as they are, Changes for those that alter them. The
  // last argument finds the container: a field with a file id, a field with a container id, or a
  // function that returns one.
  Reads(GetattrProc, &FileServer::Getattr, &GetattrRequest::node);
  Changes(SetattrProc, &FileServer::Setattr, &SetattrRequest::node);
  // Several procedures take the same message and share a handler. A change to Setattr therefore
  // affects all three.
  Changes(SetattrSUProc, &FileServer::Setattr, &SetattrRequest::node);
  Changes(UpdateAtimeProc, &FileServer::Setattr, &SetattrRequest::node);
  Reads(PermissionProc, &FileServer::Permission, &PermissionRequest::fid);
  Changes(SetXAttrProc, &FileServer::SetXAttr, &SetXAttrRequest::node);
  Reads(GetXAttrProc, &FileServer::GetXAttr, &GetXAttrRequest::node);
  Reads(ListXAttrProc, &FileServer::ListXAttr, &ListXAttrRequest::node);
  Changes(RemoveXAttrProc, &FileServer::RemoveXAttr, &RemoveXAttrRequest::node);

  Reads(PathWalkPlusProc, &FileServer::Walk, &PathWalkPlusRequest::parent);
  Reads(ReaddirProc, &FileServer::Readdir, &ReaddirRequest::parent);
  Reads(ReadlinkProc, &FileServer::Readlink, &ReadlinkRequest::node);
  Reads(GetPathForFidProc, &FileServer::GetPath, &GetPathForFidRequest::node);
  Reads(GetRootProc, &FileServer::GetRoot, &GetRootRequest::cid);

  Changes(CreateProc, &FileServer::Create, &CreateRequest::parent);
  Changes(CreateDevProc, &FileServer::CreateDevice, &CreateDevRequest::parent);
  for (const int procedure : {MkdirProc, MkdirSUProc, S3CreateBucketDirProc}) {
    Changes(procedure, &FileServer::Mkdir, &MkdirRequest::parent);
  }
  Changes(SymlinkProc, &FileServer::Symlink, &SymlinkRequest::parent);
  Changes(HardLinkProc, &FileServer::HardLink, &HardLinkRequest::targetdirfid);
  Changes(VolMountProc, &FileServer::MountVolume, &VolMountRequest::parent);
  Changes(VolLinkAddProc, &FileServer::LinkVolume, &VolLinkAddRequest::parent);
  Changes(DirConnectProc, &FileServer::ConnectToDirectory, &DirConnectRequest::parent);
  // The file doesn't exist yet and has no parent, so the request names just a container.
  Changes(CreateDanglingWithTimeoutProc, &FileServer::CreateDangling,
          &CreateDanglingWithTimeoutRequest::cid);
  Changes(CreateConfirmProc, &FileServer::ConfirmCreate, &CreateConfirmRequest::childfid);

  Changes(UnlinkProc, &FileServer::Unlink, &UnlinkRequest::parent);
  Changes(RmdirProc, &FileServer::Rmdir, &RmdirRequest::parent);
  // The one procedure here with two containers, as source and target directory may lie in
  // different ones.
  Changes(RenameProc, &FileServer::Rename, &RenameRequest::srcparent, &RenameRequest::dstparent);
  Changes(VolUnmountProc, &FileServer::UnmountVolume, &VolUnmountRequest::parent);
  Changes(VolLinkRemoveProc, &FileServer::UnlinkVolume, &VolLinkRemoveRequest::parent);
  Changes(DeleteDanglingProc, &FileServer::DeleteDangling, &DeleteDanglingRequest::childfid);

  // A read may name the directory besides the file. If it does, the directory's container counts,
  // not the file's.
  const auto read = [](const ReadFileRequest& request) {
    return request.has_dirfid() ? request.dirfid().cid() : request.fid().cid();
  };
  Reads(FileReadProc, &FileServer::Read, read);
  Reads(FileReadMCProc, &FileServer::Read, read);
  Changes(FileWriteProc, &FileServer::Write, &WriteFileRequest::fid);
  Changes(FileWriteMCProc, &FileServer::Write, &WriteFileRequest::fid);
  Reads(GetFidMapProc, &FileServer::GetFidMap, &GetFidMapRequest::primaryfid);
  Changes(AllocateFidProc, &FileServer::AllocateFid, &AllocateFidRequest::primaryfid);
  // Uses the message of AllocateFid, with the chunk's id filled in by the client.
  Changes(ImportFileChunkProc, &FileServer::ImportChunk, &AllocateFidRequest::primaryfid);
  Changes(SyncFileProc, &FileServer::Sync, &SyncFileRequest::node);
  Changes(SyncFileAndConfirmProc, &FileServer::SyncAndConfirm, &SyncFileAndConfirmRequest::fid);
  Changes(PunchHoleProc, &FileServer::PunchHole, &PunchHoleRequest::fid);
  Reads(AdviseFileProc, &FileServer::Advise, &AdviseFileRequest::fid);

  Changes(CreateKvstoreProc, &FileServer::CreateStore, &CreateKvstoreRequest::parent);
  // All changes of a request are for one container.
  Changes(KvMultiopProc, &FileServer::ChangeStore, [](const KvStoreMultiopRequest& request) {
    // With no mutation there is no container to take, and asking for the first one would be out of
    // range. The literal is unsigned because the returns of a lambda must agree in type.
    if (request.kvmutationmsg().empty()) return 0u;
    const KvMutationMsg& first = request.kvmutationmsg(0);
    return first.setop() ? first.kvsetmsg().fid().cid() : first.kvdeletemsg().fid().cid();
  });
  Changes(KvStoreMultiOpDBProc, &FileServer::ChangeStoreOfHost, &KvStoreMultiOpDBRequest::fid);
  Reads(KvstoreLookupProc, &FileServer::LookupInStore, &KvstoreLookupRequest::fid);
  Reads(KvstoreScanProc, &FileServer::ScanStore, &KvstoreScanRequest::fid);

  Reads(ContainerStatProc, &FileServer::ContainerStat, &ContainerStatRequest::cid);
  Changes(SnapVolumeV2Proc, &FileServer::Snapshot, &SnapVolumeV2Request::rwrootcid);
  // These two are registered without a container.
  On(ExternalAuditProc, &FileServer::Audit);
  On(S3BucketCreateFinishProc, &FileServer::FinishBucket);
}

// Each order reads its arguments from the stream, may add lines to the answer, and returns a
// message if it refuses.
void FileServer::AddOrders(Orders* orders) {
  orders->Add("expire", "files without a name go, unless they were confirmed",
              [this](std::istream&, Orders::Lines*) {
                fs::MutexLock lock(tree_.mutex);
                tree_.EraseDangling();
                return "";
              });
  orders->Add("nameless", "counts the files without a name",
              [this](std::istream&, Orders::Lines* answer) {
                fs::MutexLock lock(tree_.mutex);
                answer->push_back(std::to_string(tree_.CountNameless()));
                return "";
              });
  orders->Add("spread N", "each Nth new directory lies in another container; 0: none does",
              [this](std::istream& words, Orders::Lines*) {
                // A missing or unreadable number gives 0, which turns spreading off.
                int every = 0;
                words >> every;
                spread_ = every;
                return "";
              });
  orders->Add(
      "stores ENTRIES MORE FULL",
      "scans of key-value stores get so many entries at a time; that there are more is told "
      "by hasmore (MORE 1), status 28 (FULL 1) or both",
      [this](std::istream& words, Orders::Lines*) {
        int entries = 0;
        // Both stay true if the words are left out, so "stores 100" tells of more entries in both
        // ways. "stores 2 1 0" makes a scan of five entries return two, with hasmore set and
        // status 0.
        bool more = true, full = true;
        words >> entries >> more >> full;
        // With a batch of 0 a scan would return no entries and its own start as the cookie, and a
        // client would ask forever. This comes before the assignments, so a refused order keeps
        // the old settings.
        if (entries < 1) return "a scan needs entries";
        storeBatch_ = entries;
        storeTellsMore_ = more;
        storeTellsFull_ = full;
        return "";
      });
}

int FileServer::ContainerStat(const Call&, const fs::ContainerStatRequest& request,
                              fs::ContainerStatResponse* response) {
  fs::MutexLock lock(tree_.mutex);
  // Counted anew for each request, under the lock, so it fits the tree at that moment.
  response->set_nblocks(tree_.CountBlocks(request.cid()));
  return 0;
}

int FileServer::Snapshot(const Call&, const fs::SnapVolumeV2Request& request,
                         fs::SnapVolumeResponse*) {
  const std::optional<Volume> volume = places_.VolumeOf(request.rwrootcid());
  // Any container of a volume finds the volume, but a snapshot has to be asked for at its root
  // container.
  if (!volume || volume->root != request.rwrootcid()) return EINVAL;
  fs::MutexLock lock(tree_.mutex);
  // Names are unique per volume, so two volumes may both have a snapshot "daily". The name is
  // entered first, and a repeated request stops here before a second copy is taken.
  if (!snapshots_.emplace(volume->root, request.snapname()).second) return EEXIST;
  tree_.TakeSnapshot(*volume, request.snapname());
  return 0;
}

int FileServer::Audit(const Call&, const fs::ExternalAuditRequest&, fs::ExternalAuditResponse*) {
  return 0;  // the request log shows that it came
}

int FileServer::FinishBucket(const Call&, const fs::S3BucketCreateFinishRequest& request,
                             fs::S3BucketCreateFinishResponse*) {
  {
    // The block ends this lock before the one for the buckets is taken. The two are never held
    // together here, so their order can't cause a deadlock.
    fs::MutexLock lock(tree_.mutex);
    int error = 0;
    if (!tree_.Find(request.parentfid(), &error)) return error;
  }
  fs::S3BucketProperties props = request.bucketprops();
  // The account named in the request itself replaces the one that the properties may carry.
  props.set_accountname(request.accountname());
  fs::MutexLock lock(store_.buckets.mutex);
  // An existing bucket keeps its properties; emplace doesn't overwrite them.
  return store_.buckets.buckets.emplace(request.bucketname(), props).second ? 0 : EEXIST;
}

}  // namespace vexa::cluster
