// Names in the C file API: listing, creating, moving and removing them.

#include <cerrno>
#include <climits>
#include <cstring>

#include "fs/client/fileclient/cc/api_support/connect.h"
#include "fs/client/fileclient/cc/api_support/path_attr.h"
#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/api_support/path_redirect.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/config/options.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/client/fileclient/cc/users/id_names.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

// ---- Listing ---------------------------------------------------------------------------------

namespace {

constexpr tOffset kUndividedBlockSize = 1 << 30;

void Fill(const std::string& name, const VexClntFileAttr& attr, hdfsFileInfo* info) {
  info->mKind = attr.isDirectory() ? kObjectKindDirectory : kObjectKindFile;
  info->mName = strdup(name.c_str());
  info->mLastMod = static_cast<tTime>(attr.mtime / 1000);
  info->mSize = static_cast<tOffset>(attr.fileSize);
  info->mReplication = static_cast<short>(attr.replication);
  info->mBlockSize = attr.chunkSize ? static_cast<tOffset>(attr.chunkSize) : kUndividedBlockSize;
  info->mOwner = strdup(apiCommonGetUserName(attr.uid).c_str());
  info->mGroup = strdup(apiCommonGetGroupName(attr.gid).c_str());
  info->mPermissions = static_cast<short>(attr.mode);
  info->mLastAccess = static_cast<tTime>(attr.atime / 1000);
}

hdfsFileInfo* NewInfos(size_t count) {
  return static_cast<hdfsFileInfo*>(calloc(count, sizeof(hdfsFileInfo)));
}

}  // namespace

int hdfsExistsCommon(hdfsFS fs, const char* path, bool skipCache) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full;
  if (!client || FromUri(path, &full) != 0) return -1;
  return Result(RunOnPath(client, full, [&](PathTry& at) {
    WalkResult found;
    return at.Lookup({.resolveLast = false, .needAttrs = !skipCache, .skipCache = skipCache},
                     &found);
  }));
}

int hdfsExists(hdfsFS fs, const char* path) { return hdfsExistsCommon(fs, path, false); }

int hdfsExists2(hdfsFS fs, const char* path) { return hdfsExistsCommon(fs, path, true); }

hdfsFileInfo* hdfsGetPathInfo(hdfsFS fs, const char* path) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full;
  if (!client || FromUri(path, &full) != 0) return nullptr;
  VexClntFileAttr attr;
  if (const int err = lookupattr(client, full, &attr, nullptr)) return Fail(err), nullptr;
  // If the caller's path names a cluster, the returned names do, too.
  if (full.starts_with("/vexa/")) full = client->clusterPath() + '/' + full;
  hdfsFileInfo* const info = NewInfos(1);
  Fill(full, attr, info);
  return info;
}

hdfsFileInfo* hdfsListDirectory(hdfsFS fs, const char* path, int* numEntries) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full;
  if (!client || FromUri(path, &full) != 0) return nullptr;
  if (!numEntries) return Refuse("NULL numEntries"), nullptr;
  *numEntries = 0;
  std::vector<VexClntFileAttr> entries;
  if (const int err = readdirplus(client, full, {}, &entries)) return Fail(err), nullptr;
  // Not null for an empty list; hdfsFreeFileInfo frees nothing when the count is 0.
  static hdfsFileInfo none;
  if (entries.empty()) return &none;
  if (entries.size() > INT_MAX) return Fail(EOVERFLOW), nullptr;
  if (!full.ends_with('/')) full += '/';
  hdfsFileInfo* const infos = NewInfos(entries.size());
  for (const VexClntFileAttr& entry : entries)
    Fill(full + entry.name, entry, &infos[(*numEntries)++]);
  return infos;
}

void hdfsFreeFileInfo(hdfsFileInfo* hdfsInfo, int numEntries) {
  if (!hdfsInfo) return (void)Refuse("NULL hdfsInfo");
  if (numEntries <= 0) return (void)Refuse("numEntries should be greater than 0");
  for (int i = 0; i < numEntries; ++i) {
    free(hdfsInfo[i].mName);
    free(hdfsInfo[i].mOwner);
    free(hdfsInfo[i].mGroup);
  }
  free(hdfsInfo);
}

// ---- Changes ---------------------------------------------------------------------------------

int hdfsDelete(hdfsFS fs, const char* path, int recursive) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full;
  if (!client || FromUri(path, &full) != 0) return -1;
  return Result(vexa::fs::remove(client, full, recursive != 0));
}

int hdfsRename(hdfsFS fs, const char* oldPath, const char* newPath) {
  const CallTrace call(TraceModule::LibHdfsApi, oldPath);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string from, to;
  if (!client || FromPath(oldPath, &from) != 0 || FromPath(newPath, &to) != 0) return -1;
  return Result(vexa::fs::rename(client, from, to));
}

int hdfsCreateHardlink(hdfsFS fs, const char* oldPath, const char* newPath) {
  const CallTrace call(TraceModule::LibHdfsApi, oldPath);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string from, to;
  if (!client || FromPath(oldPath, &from) != 0 || FromPath(newPath, &to) != 0) return -1;
  return Result(createHardlink(client, from, to));
}

int hdfsCreateDirectoryInternal(hdfsFS fs, const char* path, tSize* nameSizeInBytes, int mode) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  VexClient* const client = GetVexClntFromFS(fs);
  std::string full;
  if (!client || FromUri(path, &full) != 0) return -1;
  normalize(&full);
  VexClntFileAttr attr;
  attr.mode = static_cast<uint32_t>(mode);
  attr.chunkSize = CoreSite().chunkSize();
  if (attr.chunkSize) attr.mask = ChunkSizeBit;
  uint64_t nameSize = 0;
  const int err = mkdirs(client, full, attr, nameSizeInBytes ? &nameSize : nullptr);
  if (nameSizeInBytes) *nameSizeInBytes = static_cast<tSize>(nameSize);
  return Result(err);
}

int hdfsCreateDirectory2(hdfsFS fs, const char* path, tSize* nameSizeInBytes) {
  return hdfsCreateDirectoryInternal(fs, path, nameSizeInBytes,
                                     static_cast<int>(getModeBits(0777)));
}

int hdfsCreateDirectory(hdfsFS fs, const char* path) {
  return hdfsCreateDirectory2(fs, path, nullptr);
}

// ---- The working directory -------------------------------------------------------------------

char* hdfsGetWorkingDirectory(hdfsFS fs, char* buffer, size_t bufferSize) {
  const CallTrace call(TraceModule::LibHdfsApi);
  if (!GetVexClntFromFS(fs)) return nullptr;
  if (!buffer) return Refuse("NULL buffer"), nullptr;
  const std::string dir = getWorkingDirectory();
  if (dir.size() >= bufferSize) return Fail(ERANGE), nullptr;
  return strcpy(buffer, dir.c_str());
}

int hdfsSetWorkingDirectory(hdfsFS fs, const char* path) {
  const CallTrace call(TraceModule::LibHdfsApi, path);
  if (!GetVexClntFromFS(fs)) return -1;
  if (!path || !*path) return Refuse("NULL or Invalid path");
  return Result(setWorkingDirectory(path));
}

// ---- Not offered -----------------------------------------------------------------------------

int hdfsCopy(hdfsFS, const char*, hdfsFS, const char*) {
  TRACE(LibHdfsApi, ERROR,
        "This operation is not supported with libVexaClient. Please link with libhdfs");
  return Fail(ENOTSUP);
}

int hdfsMove(hdfsFS, const char*, hdfsFS, const char*) {
  TRACE(LibHdfsApi, ERROR,
        "This operation is not supported with libVexaClient. Please link with libhdfs");
  return Fail(ENOTSUP);
}
