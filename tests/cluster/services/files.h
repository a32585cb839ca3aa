// The file servers' program (28). Both servers share this object.
#pragma once

#include <atomic>
#include <set>
#include <string>

#include "fs/common/fid.h"
#include "fs/proto/fileserver.pb.h"
#include "tests/cluster/services/storeprogram.h"
#include "tests/cluster/wire/segments.h"

namespace vexa::cluster {

// Serves file system requests through handlers that mostly share one shape: a call, a typed
// request, a response to fill in, and an int as result. Read and its helper GiveLocally also take
// a Reply, as they hand over data besides the response message. Handlers for similar changes can
// share the three templates at the end, which take the request and response types as parameters
// and must be entered with tree_.mutex held. The snapshots are under that same mutex, while the
// settings and the directory counter are atomics, so they can be read and changed without it.
class FileServer : public StoreProgram {
 public:
  explicit FileServer(Store* store);

  void AddOrders(Orders* orders) override;

 private:
  // files-attrs.cc
  int Getattr(const Call&, const fs::GetattrRequest&, fs::GetattrResponse*);
  int Setattr(const Call&, const fs::SetattrRequest&, fs::SetattrResponse*);
  int Permission(const Call&, const fs::PermissionRequest&, fs::PermissionResponse*);
  int SetXAttr(const Call&, const fs::SetXAttrRequest&, fs::SetXAttrResponse*);
  int GetXAttr(const Call&, const fs::GetXAttrRequest&, fs::GetXAttrResponse*);
  int ListXAttr(const Call&, const fs::ListXAttrRequest&, fs::ListXAttrResponse*);
  int RemoveXAttr(const Call&, const fs::RemoveXAttrRequest&, fs::RemoveXAttrResponse*);
  // Takes no call and returns nothing, so a caller can't learn of a failure from it and has to
  // check the new size beforehand.
  void Resize(const Node& node, uint64_t size);

  // files-names.cc
  int Walk(const Call&, const fs::PathWalkPlusRequest&, fs::PathWalkPlusResponse*);
  int Readdir(const Call&, const fs::ReaddirRequest&, fs::ReaddirResponse*);
  int Readlink(const Call&, const fs::ReadlinkRequest&, fs::ReadlinkResponse*);
  int GetPath(const Call&, const fs::GetPathForFidRequest&, fs::GetPathForFidResponse*);
  int GetRoot(const Call&, const fs::GetRootRequest&, fs::GetRootResponse*);

  // files-create.cc
  int Create(const Call&, const fs::CreateRequest&, fs::CreateResponse*);
  int CreateDevice(const Call&, const fs::CreateDevRequest&, fs::CreateDevResponse*);
  int Mkdir(const Call&, const fs::MkdirRequest&, fs::MkdirResponse*);
  int Symlink(const Call&, const fs::SymlinkRequest&, fs::SymlinkResponse*);
  int HardLink(const Call&, const fs::HardLinkRequest&, fs::HardLinkResponse*);
  int MountVolume(const Call&, const fs::VolMountRequest&, fs::VolMountResponse*);
  int LinkVolume(const Call&, const fs::VolLinkAddRequest&, fs::VolLinkAddResponse*);
  int ConnectToDirectory(const Call&, const fs::DirConnectRequest&, fs::DirConnectResponse*);
  int CreateDangling(const Call&, const fs::CreateDanglingWithTimeoutRequest&,
                     fs::CreateDanglingWithTimeoutResponse*);
  int ConfirmCreate(const Call&, const fs::CreateConfirmRequest&, fs::CreateConfirmResponse*);

  // files-remove.cc
  int Unlink(const Call&, const fs::UnlinkRequest&, fs::UnlinkResponse*);
  int Rmdir(const Call&, const fs::RmdirRequest&, fs::RmdirResponse*);
  int Rename(const Call&, const fs::RenameRequest&, fs::RenameResponse*);
  int UnmountVolume(const Call&, const fs::VolUnmountRequest&, fs::VolUnmountResponse*);
  int UnlinkVolume(const Call&, const fs::VolLinkRemoveRequest&, fs::VolLinkRemoveResponse*);
  int DeleteDangling(const Call&, const fs::DeleteDanglingRequest&, fs::DeleteDanglingResponse*);

  // files-data.cc
  int Read(const Call&, const fs::ReadFileRequest&, fs::ReadFileResponse*, Reply*);
  // Writes to the client's shared memory: each block to a page of its own.
  int GiveLocally(const fs::ReadFileRequest&, fs::ReadFileResponse*, Reply*);
  // Reads the data of all blocks from the client's shared memory.
  int TakeLocally(const fs::WriteFileRequest&, Piece* data);
  int Write(const Call&, const fs::WriteFileRequest&, fs::WriteFileResponse*);
  int GetFidMap(const Call&, const fs::GetFidMapRequest&, fs::GetFidMapResponse*);
  // ImportChunk has the same request and response types, so the messages alone don't tell the two
  // apart; the handler has to be chosen by procedure.
  int AllocateFid(const Call&, const fs::AllocateFidRequest&, fs::AllocateFidResponse*);
  int Sync(const Call&, const fs::SyncFileRequest&, fs::SyncFileResponse*);
  int SyncAndConfirm(const Call&, const fs::SyncFileAndConfirmRequest&,
                     fs::SyncFileAndConfirmResponse*);
  int PunchHole(const Call&, const fs::PunchHoleRequest&, fs::PunchHoleResponse*);
  int Advise(const Call&, const fs::AdviseFileRequest&, fs::AdviseFileResponse*);

  // files-objects.cc
  int ImportChunk(const Call&, const fs::AllocateFidRequest&, fs::AllocateFidResponse*);

  // files-kvstores.cc
  int CreateStore(const Call&, const fs::CreateKvstoreRequest&, fs::CreateKvstoreResponse*);
  int ChangeStore(const Call&, const fs::KvStoreMultiopRequest&, fs::KvStoreMultiopResponse*);
  // The message names differ from those of ChangeStore by little more than "OpDB" against "op",
  // but they are separate types, so neither handler can be given the other's request.
  int ChangeStoreOfHost(const Call&, const fs::KvStoreMultiOpDBRequest&,
                        fs::KvStoreMultiOpDBResponse*);
  int LookupInStore(const Call&, const fs::KvstoreLookupRequest&, fs::KvstoreLookupResponse*);
  int ScanStore(const Call&, const fs::KvstoreScanRequest&, fs::KvstoreScanResponse*);

  // files.cc
  int ContainerStat(const Call&, const fs::ContainerStatRequest&, fs::ContainerStatResponse*);
  // The request is the V2 message while the response is the plain one; the two names don't match
  // in version.
  int Snapshot(const Call&, const fs::SnapVolumeV2Request&, fs::SnapVolumeResponse*);
  int Audit(const Call&, const fs::ExternalAuditRequest&, fs::ExternalAuditResponse*);
  int FinishBucket(const Call&, const fs::S3BucketCreateFinishRequest&,
                   fs::S3BucketCreateFinishResponse*);

  // `prepare` comes as a const reference, so a lambda passed here can't be mutable; what it
  // changes must be captured by reference. It must not lock tree_.mutex itself, which the caller
  // already holds.
  template <typename Request, typename Response, typename Prepare>
  int AddEntry(const Request& request, fs::FileType type, Response* response,
               const Prepare& prepare) VEXA_REQUIRES(tree_.mutex);
  // The link type is an argument, so requests of different types can share this code. The caller
  // holds tree_.mutex.
  template <typename Request, typename Response>
  int AddVolumeLink(const Request& request, fs::VolLinkAttributeType type, Response* response)
      VEXA_REQUIRES(tree_.mutex);
  // As with AddEntry, `check` is const and the caller holds tree_.mutex from before the call until
  // after it, so a check and the removal can be one step for other threads.
  template <typename Request, typename Response, typename Check>
  int RemoveEntry(const Request& request, Response* response, const Check& check)
      VEXA_REQUIRES(tree_.mutex);

  Segments segments_;
  // Every n-th new directory gets another container; 0: none does.
  std::atomic<int> spread_{0};
  // Unsigned, so counting past the largest value wraps to 0 instead of being undefined.
  std::atomic<unsigned> directories_{0};  // made so far
  // Scans of key-value stores return this many entries at a time, and signal in one or both ways
  // that there are more.
  std::atomic<int> storeBatch_{1000};
  // Two separate atomics: a reader that loads both while they are being changed may see one old
  // and one new value.
  std::atomic<bool> storeTellsMore_{true}, storeTellsFull_{true};
  // Snapshots by root container and name.
  std::set<std::pair<uint32_t, std::string>> snapshots_ VEXA_GUARDED_BY(tree_.mutex);
};

}  // namespace vexa::cluster
