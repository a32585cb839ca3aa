// Natives of com.vexa.fs.jni.VexaClient that open, read, write and close files. Data moves between
// the servers and the pages of Java, without copies.
#include <cerrno>
#include <climits>

#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/table_errors.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/data/inodewrite.h"
#include "fs/client/fileclient/cc/data/settled_read.h"
#include "fs/client/fileclient/cc/data/sync.h"
#include "fs/client/fileclient/cc/java/fidtext.h"
#include "fs/client/fileclient/cc/java/filestatus.h"
#include "fs/client/fileclient/cc/java/javafile.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/java/pageruns.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/fileclient/cc/tables/puts/puts.h"
#include "fs/common/errors.h"
#include "fs/common/gtrace.h"

using namespace vexa::fs;

// The file's name, for traces. It stays valid while the caller holds it, even if others rename the
// file.
static std::shared_ptr<const std::string> NameOf(const std::shared_ptr<Inode>& file) {
  static const auto none = std::make_shared<const std::string>("(null)");
  return file ? file->name() : none;
}

// ---- Opening -----------------------------------------------------------------------------------

static jobject Give(JNIEnv* env, NativeCall* call, InodeRef file) {
  if (!file) return nullptr;
  const jobject result = createInodeAttr(env, std::move(file));
  if (!result) call->Fail(ENOMEM);
  return result;
}

VEXA_CLIENT_NATIVE(jobject, open)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jint /*read_write*/, jobject errorValue,
 jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "Open", path.get(), errorValue);
  if (!call.Accept(path, "Open failed, could not get path name ",
                   "Open failed, invalid path, path name length of 0") ||
      !call.ActFor(handle, userInfo)) {
    return nullptr;
  }
  InodeRef file;
  call.RunOnPath(path.str(), [&](PathTry& at) {
    int err = 0;
    file = Open(at.client, at.path, nullptr, true, &at.trailPath, &err);
    return err;
  });
  return Give(env, &call, std::move(file));
}

// The addresses of a container's servers, each with its port. Invalid ones are left out. 0 or
// EINVAL.
static int ReadServers(JNIEnv* env, jobjectArray ips, jintArray ports, KnownServers* servers) {
  std::vector<uint32_t> given;
  if (!ips || !FromJava(env, ports, &given)) return 0;
  const jsize numIps = env->GetArrayLength(ips);
  if (static_cast<size_t>(numIps) > given.size()) return EINVAL;
  for (jsize i = 0; i < numIps; ++i) {
    IpAddr ip;
    if (!AddressFromJava(env, ips, i, &ip)) continue;
    servers->ips.push_back(ip);
    servers->ports.push_back(static_cast<uint16_t>(given[static_cast<size_t>(i)]));
  }
  return 0;
}

VEXA_CLIENT_NATIVE(jobject, openFid)
(JNIEnv* env, jobject, jlong handle, jstring pfidname, jstring filename, jobjectArray ips,
 jintArray ports, jobject errorValue, jobject userInfo) {
  const JavaText dirText(env, pfidname), name(env, filename);
  NativeCall call(env, "openFid", name.get(), errorValue, NativeCall::kErrorOnly);
  Fid dir;
  KnownServers servers;
  if (!call.Accept(dirText, "openFid failed, could not extract parent fid",
                   "openFid failed, invalid fid, FID name length of 0") ||
      !call.Accept(name, "openFid failed, could not extract filename",
                   "openFid failed, invalid file, file name length of 0") ||
      call.Fail(ReadServers(env, ips, ports, &servers)) != 0 || !call.ActFor(handle, userInfo) ||
      call.Fail(createFidFromStr(dirText.get(), &dir)) != 0) {
    return nullptr;
  }
  int err = 0;
  InodeRef file = OpenFid(call.client(), dir, name.str(), servers, &err);
  call.Fail(err);
  return Give(env, &call, std::move(file));
}

VEXA_CLIENT_NATIVE(jobject, openFidWithParams)
(JNIEnv* env, jobject, jlong handle, jstring fidname, jobjectArray ips, jintArray ports,
 jlong chunkSize, jlong fileSize, jobject errorValue, jobject userInfo) {
  const JavaText text(env, fidname);
  NativeCall call(env, "openFidWithParams", text.get(), errorValue, NativeCall::kErrorOnly);
  Fid fid;
  KnownServers servers;
  if (!call.Accept(text, "openFidWithParams failed, could not extract fid",
                   "openFidWithParams failed, invalid fid, FID name length of 0") ||
      call.Fail(chunkSize < 0 || fileSize < 0 ? EINVAL : ReadServers(env, ips, ports, &servers)) !=
          0 ||
      !call.ActFor(handle, userInfo) || call.Fail(createFidFromStr(text.get(), &fid)) != 0) {
    return nullptr;
  }
  int err = 0;
  InodeRef file = OpenFidWithParams(call.client(), fid, servers, static_cast<uint64_t>(chunkSize),
                                    static_cast<uint64_t>(fileSize), &err);
  call.Fail(err);
  return Give(env, &call, std::move(file));
}

// ---- Reading -----------------------------------------------------------------------------------

// The other results of readRPC are the number of bytes, or its complement at the end of the file.
constexpr jint kReadFailed = INT_MAX;

static bool ReadMemo(JNIEnv* env, jobject sFid, SecondaryFid* memo) {
  const SecondaryFidFieldsInfo* const ids = SecondaryFidFieldsInfo::GetInfo(env, sFid);
  if (!ids) return false;
  memo->chunkIdx = static_cast<uint64_t>(env->GetLongField(sFid, ids->FID_offset));
  memo->fid = Fid(static_cast<uint32_t>(env->GetIntField(sFid, ids->FID_cid)),
                  static_cast<uint32_t>(env->GetIntField(sFid, ids->FID_cinum)),
                  static_cast<uint32_t>(env->GetIntField(sFid, ids->FID_uniq)));
  return true;
}

static void WriteMemo(JNIEnv* env, jobject sFid, const SecondaryFid& memo) {
  const SecondaryFidFieldsInfo* const ids = SecondaryFidFieldsInfo::GetInfo(env, sFid);
  if (!ids) return;
  env->SetIntField(sFid, ids->FID_cid, static_cast<jint>(memo.fid.cid));
  env->SetIntField(sFid, ids->FID_cinum, static_cast<jint>(memo.fid.cinum));
  env->SetIntField(sFid, ids->FID_uniq, static_cast<jint>(memo.fid.uniq));
  env->SetLongField(sFid, ids->FID_offset, static_cast<jlong>(memo.chunkIdx));
}

namespace {

// Reads the runs of one call. The first opens the file, if Java has no handle yet.
struct Reader {
  VexClient& client;
  Inode* file;
  Fid dir;  // without a file: its directory and name
  const std::string& name;
  SecondaryFid memo = {};
  InodeRef opened = {};
  bool eof = false;

  // Bytes, or a negative errno.
  int Read(const PageRuns& run) {
    if (!file) {
      const int bytes = ReadByName(run);
      const bool isInTier = bytes == -EMOVED2;  // the file has to be open then
      int err = bytes < 0 ? -bytes : ENOENT;
      if (isInTier) opened = OpenFid(client, dir, name, {}, &err);
      if (!opened) return -err;
      file = opened.get();
      if (!file->isRegular()) return -EINVAL;
      // The rest may lie in other chunks.
      if (!isInTier &&
          (bytes < 0 || !eof || run.start() + static_cast<uint64_t>(bytes) >= file->fileSize())) {
        return bytes;
      }
    }
    SettledRead settled;
    settled.read.args = {.inode = file,
                         .startOff = run.start(),
                         .length = run.length(),
                         .iov = run.iov(),
                         .numIov = run.numIov(),
                         .memo = &memo};
    const int bytes = settled.Wait(client);
    eof = settled.read.outcome.eof;
    return bytes;
  }

 private:
  int ReadByName(const PageRuns& run) {
    FileRead read;
    read.args = {.startOff = run.start(),
                 .length = run.length(),
                 .iov = run.iov(),
                 .numIov = run.numIov(),
                 .fid = dir,
                 .name = name,
                 .opened = &opened};
    const int bytes = read.Wait(client);
    eof = read.outcome.eof;
    return bytes;
  }
};

}  // namespace

VEXA_CLIENT_NATIVE(jint, readRPC)
(JNIEnv* env, jobject, jlong handle, jlong filePtr, jobjectArray pageArray,
 jlong /*intendReadTillOffset*/, jobject sFid, jstring pFidStr, jobjectArray ips, jintArray ports,
 jstring jfile, jobject errorValue, jobject iattr, jobject userInfo) {
  const std::shared_ptr<Inode> file = InodeOf(filePtr);
  const auto fileName = NameOf(file);
  NativeCall call(env, "readRPC", fileName->c_str());
  if (filePtr && !(file && file->isRegular())) return kReadFailed;
  PageRuns run(env, pageArray, PageRuns::kMaxPages);
  if (!run.err() && run.empty()) return 0;
  const JavaText dirText(env, pFidStr), name(env, jfile);
  KnownServers servers;
  Fid dir;
  if (!call.ActFor(handle, userInfo) || (dirText && createFidFromStr(dirText.get(), &dir) != 0) ||
      (!file && (dir.cid == 0 || name.str().empty())) ||
      ReadServers(env, ips, ports, &servers) != 0) {
    return kReadFailed;
  }
  if (dir.cid != 0 && !servers.ips.empty()) {
    call.client().cidCache().AddEntriesForCid(dir.cid, servers.ips, servers.ports,
                                              "readRPC for OpenFid2");
  }
  Reader reader{.client = call.client(), .file = file.get(), .dir = dir, .name = name.str()};
  const bool hasMemo = sFid && ReadMemo(env, sFid, &reader.memo);
  int64_t total = 0;
  while (!reader.eof && run.Next()) {
    const int bytes = reader.Read(run);
    if (bytes < 0) {
      call.Fail(-bytes);
      return kReadFailed;
    }
    total += bytes;
  }
  if (run.err() || total >= INT_MAX) return kReadFailed;

  if (hasMemo) WriteMemo(env, sFid, reader.memo);
  const ErrorValueFieldsInfo* const ids = ErrorValueFieldsInfo::GetInfo(env, errorValue);
  const bool hasPlace = ids && ids->FID_errorValFilePtr;
  // Java can only close a file whose number it gets.
  if (reader.opened && (hasPlace || InodeAttrFieldsInfo::GetInfo(env, iattr))) {
    filePtr = HandOut(reader.opened);
  }
  if (hasPlace) env->SetLongField(errorValue, ids->FID_errorValFilePtr, filePtr);
  if (iattr && filePtr) GetInodeAttrFieldIDs(env, iattr, *reader.file, filePtr);
  const jint result = static_cast<jint>(total);
  return reader.eof ? ~result : result;
}

// ---- Writing -----------------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(jint, writeRPC)
(JNIEnv* env, jobject, jlong handle, jlong filePtr, jobjectArray pageArray, jlong flushToPos,
 jboolean flushToServer, jobject userInfo) {
  const std::shared_ptr<JavaFile> open = FileOf(filePtr);
  const std::shared_ptr<Inode> file = InodeOf(open);
  if (!file || !file->isRegular()) {
    TRACE(JniCommon, DEBUG, "JNI writeRPC, Invalid inode: %lx", filePtr);
    return -EINVAL;
  }
  const auto name = NameOf(file);
  NativeCall call(env, "writeRPC", name->c_str());
  if (!call.ActFor(handle, userInfo)) return call.err();
  if (const int err = open->AddWriter()) return call.Fail(-err);
  constexpr int kMaxPages = 16;
  PageRuns run(env, pageArray, kMaxPages);
  while (run.Next()) {
    const int64_t written = file->writes().WriteBuffered({.startOff = run.start(),
                                                          .iov = run.iov(),
                                                          .numIov = run.numIov(),
                                                          .length = run.length()});
    if (written < 0) return call.Fail(static_cast<int>(written));
  }
  if (run.err() || run.atNull()) return call.Fail(-EINVAL);
  if (flushToServer) return call.Fail(FlushBuffers(*file, static_cast<uint64_t>(flushToPos)));
  const InodeWrites* const writes = file->writesIfAny();
  return call.Fail(writes ? writes->wbufErr() : 0);
}

VEXA_CLIENT_NATIVE(jint, flushJniBuffers)
(JNIEnv* env, jobject, jlong, jlong filePtr, jlong flushToPos) {
  const std::shared_ptr<JavaFile> open = FileOf(filePtr);
  const std::shared_ptr<Inode> file = InodeOf(open);
  const auto name = NameOf(file);
  NativeCall call(env, "flushJniBuffers", name->c_str());
  if (!file) return call.Fail(EINVAL);
  FlushBuffers(*file, static_cast<uint64_t>(flushToPos));
  return call.Fail(open->TakeError());
}

VEXA_CLIENT_NATIVE(jint, adviseFile)
(JNIEnv* env, jobject, jlong handle, jlong filePtr, jint type, jlong offset, jlong count,
 jobject userInfo) {
  constexpr jint kDontNeed = 0;
  if (type != kDontNeed) return 0;
  const std::shared_ptr<Inode> file = InodeOf(filePtr);
  const auto name = NameOf(file);
  NativeCall call(env, "advise DONTNEED", name->c_str());
  if (!file || offset < 0 || count < 0) return call.Fail(EINVAL);
  if (!call.ActFor(handle, userInfo)) return call.err();
  return call.Fail(AdviseFile(call.client(), file.get(), Advice::kDontNeed,
                              static_cast<uint64_t>(offset), static_cast<uint64_t>(count)));
}

VEXA_CLIENT_NATIVE(jint, truncate)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jlong newsize, jobject errorValue,
 jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "Truncate", path.get(), errorValue);
  constexpr char kNoPath[] = "Truncate failed, could not get path name";
  if (!call.Accept(path, kNoPath, kNoPath) || !call.ActFor(handle, userInfo)) return call.err();
  if (newsize < 0) return call.Fail(EINVAL);
  return call.RunOnPath(
      path.str(), [&](PathTry& at) { return TruncateAt(at, static_cast<uint64_t>(newsize)); });
}

// ---- Closing -----------------------------------------------------------------------------------

// Also sends the buffered rows of a table.
static int Finish(JavaFile* file, bool flush) {
  FinishFile(file->inode(), flush);
  if (!flush) return 0;
  Table* const table = Table::IfAny(*file->inode());
  if (!table) return file->TakeError();
  if (TablePuts* const puts = table->putsIfAny()) puts->FlushPutBuffers();
  return TellTableError(file->TakeError());
}

VEXA_CLIENT_NATIVE(jint, closeFile)
(JNIEnv* env, jobject, jlong, jlong filePtr, jboolean doflush) {
  int err;
  {
    const std::shared_ptr<JavaFile> file = FileOf(filePtr);
    if (!file) return EINVAL;
    const auto name = NameOf(InodeOf(file));
    NativeCall call(env, "closeFile", name->c_str());
    err = call.Fail(Finish(file.get(), doflush));
    TakeBack(filePtr);
  }
  if (GTrace* const trace = GT.load(std::memory_order_acquire)) trace->GetMyGT().Dump();
  return err;
}
