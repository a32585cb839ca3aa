// Natives of com.vexa.fs.jni.VexaClient that list directories and count what is in them.
#include <cerrno>
#include <cstdio>
#include <deque>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/java/filestatus.h"
#include "fs/client/fileclient/cc/java/jni_arrays.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/java/jni_ids.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/path_walk.h"
#include "fs/client/fileclient/cc/names/readdir.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/proto/common.pb.h"

using namespace vexa::fs;

static int FindDirectory(PathTry& at, Fid* dir) {
  WalkResult found;
  const int err = at.Lookup({}, &found);
  *dir = found.fid;
  return err;
}

// False when it is too long.
static bool PathOf(const NativeCall& call, const VexClntFileAttr& entry, const std::string& dir,
                   std::string* path) {
  *path = dir;
  if (!dir.ends_with('/')) *path += '/';
  *path += entry.name;
  if (path->size() < kMaxPath) return true;
  TraceLongLine(TraceLevel::ERROR, "%s failed, File Path too long,Parent %s, FileName: %s",
                call.name(), dir.c_str(), entry.name.c_str());
  return false;
}

// ---- Java objects for the entries --------------------------------------------------------------

// `make` builds one from an entry and its path. Null with the error in `call`.
template <typename Make>
static jobjectArray ToJavaStatuses(JNIEnv* env, NativeCall* call, const std::string& dir,
                                   const std::vector<VexClntFileAttr>& entries, Make make) {
  const JavaClasses* const classes = JavaClasses::Get();
  const jobjectArray array =
      classes ? NewObjectArray(env, entries.size(), classes->JNIFileStatusClass) : nullptr;
  if (!array) call->Fail(ENOMEM);
  std::string path;
  for (size_t i = 0; array && i < entries.size(); ++i) {
    if (!PathOf(*call, entries[i], dir, &path)) return call->Fail(ENAMETOOLONG), nullptr;
    if (PutElement(env, array, i, make(entries[i], path))) continue;
    TraceLongLine(TraceLevel::ERROR, "%s failed, could not create JNIFileStatus object for %s",
                  call->name(), path.c_str());
    return call->Fail(ENOMEM), nullptr;
  }
  return array;
}

// The whole directory, with the targets of links.
VEXA_CLIENT_NATIVE(jobjectArray, readdirplus)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jboolean showVols, jboolean needSlashVexa,
 jboolean showHidden, jstring jauthority, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath), authority(env, jauthority);
  NativeCall call(env, "readdirplus", path.get(), errorValue);
  if (!call.Accept(path, "readdirplus failed: Could not get name",
                   "readdirplus failed, invalid path, path name length of 0") ||
      !call.ActFor(handle, userInfo)) {
    return nullptr;
  }
  std::vector<VexClntFileAttr> entries;
  const int err = call.RunOnPath(path.str(), [&](PathTry& at) {
    Fid dir;
    if (!getFidFromName(at.path, &dir)) {
      if (const int err = FindDirectory(at, &dir)) return err;
    }
    return Readdir(at.client, dir,
                   {.showVols = showVols != JNI_FALSE, .showHidden = showHidden != JNI_FALSE},
                   &entries);
  });
  if (err) {
    TraceLongLine(FailureLevel(err), "readdirplus failed for dir %s, error = %s(%d)", path.get(),
                  STRERROR(err), err);
    return nullptr;
  }
  FileStatusBuilder builder(env, call.client(), authority.str(), needSlashVexa);
  const auto make = [&](const VexClntFileAttr& entry, const std::string& name) {
    std::string target;
    const bool leads = entry.isSymboliclink() && Readlink(call.client(), entry.fid, &target) == 0;
    return builder.createJNIFileStatus(entry, name, leads ? target.c_str() : nullptr);
  };
  return ToJavaStatuses(env, &call, path.str(), entries, make);
}

// At most `count` entries after the one with that cookie, or all of them for 0. Passing the
// directory's id spares the look-up of its path.
VEXA_CLIENT_NATIVE(jobjectArray, readdirlite)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jint cid, jint cinum, jint uniq, jint count,
 jlong cookie, jboolean showhidden, jstring jauthority, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath), authority(env, jauthority);
  NativeCall call(env, "readdirlite", path.get(), errorValue);
  if (!call.Accept(path, "readdirlite failed: Could not get name",
                   "readdirlite failed, invalid path, path name length of 0") ||
      !call.ActFor(handle, userInfo)) {
    return nullptr;
  }
  if (count < 0) return call.Fail(EINVAL), nullptr;
  ReaddirOp page;
  const auto read = [&](VexClient& client, const Fid& dir) {
    page.parent = dir;
    page.cookie = static_cast<uint64_t>(cookie);
    page.needAttrs = false;
    page.dirOnlyAttrs = true;
    page.showHidden = showhidden;
    return ReaddirLite(client, &page, static_cast<uint32_t>(count));
  };
  const int err = cid ? call.Fail(read(call.client(), MakeFid(cid, cinum, uniq)))
                      : call.RunOnPath(path.str(), [&](PathTry& at) {
                          Fid dir;
                          const int err = FindDirectory(at, &dir);
                          return err ? err : read(at.client, dir);
                        });
  if (err) {
    TraceLongLine(FailureLevel(err), "readdirlite failed for dir %s, error = %s(%d)", path.get(),
                  STRERROR(err), err);
    return nullptr;
  }
  FileStatusBuilder builder(env, call.client(), authority.str(), false);
  const auto make = [&](const VexClntFileAttr& entry, const std::string& name) {
    return builder.createJNIFileStatusLite(entry, name);
  };
  return ToJavaStatuses(env, &call, path.str(), page.entries, make);
}

// ---- Pages of entries that need no attributes --------------------------------------------------

// Calls visit(entries) for each page after the cookie, which moves on with them. 0 or the first
// error, also that of `visit`.
template <typename Visit>
static int ForEachPage(VexClient& client, const Fid& dir, uint64_t* cookie, Visit visit) {
  constexpr uint32_t kEntriesPerPage = 5000;
  ReaddirOp page(dir);
  page.cookie = *cookie;
  page.needAttrs = false;
  page.dirOnlyAttrs = true;
  page.showHidden = true;
  do {
    int err = ReaddirLite(client, &page, kEntriesPerPage);
    if (!err) err = visit(page.entries);
    if (err) return err;
    *cookie = page.cookie;
  } while (!page.eod);
  return 0;
}

static char TypeLetter(const VexClntFileAttr& entry) {
  return entry.isDirectory()      ? 'd'
         : entry.isSymboliclink() ? 'l'
         : entry.isVolLink()      ? 'v'
         : entry.isKvstore()      ? 't'
                                  : '-';
}

// Prints the directory.
VEXA_CLIENT_NATIVE(jint, listdirlite)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jstring /*authority*/, jobject errorValue,
 jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "listdirlite", path.get(), errorValue);
  if (!call.Accept(path, "listdirlite failed: Could not get name",
                   "listdirlite failed, invalid path, path name length of 0") ||
      !call.ActFor(handle, userInfo)) {
    return call.err();
  }
  std::string name;
  const auto print = [&](const std::vector<VexClntFileAttr>& entries) {
    for (const VexClntFileAttr& entry : entries) {
      if (!PathOf(call, entry, path.str(), &name)) return ENAMETOOLONG;
      const std::string fid = entry.fid.ToString();
      if (printf("%c %s\t%s\n", TypeLetter(entry), fid.c_str(), name.c_str()) < 0) return EIO;
    }
    return 0;
  };
  uint64_t cookie = 0;  // a second attempt prints only the rest
  int err = call.RunOnPath(path.str(), [&](PathTry& at) {
    Fid dir;
    const int err = FindDirectory(at, &dir);
    return err ? err : ForEachPage(at.client, dir, &cookie, print);
  });
  // Java prints past this buffer: flushing it keeps the lines in order.
  if (fflush(stdout) != 0 && !err) err = call.Fail(EIO);
  if (err) {
    TraceLongLine(FailureLevel(err), "listdirlite failed for dir %s, error = %s(%d)", path.get(),
                  STRERROR(err), err);
  }
  return err;
}

// ---- Counting ----------------------------------------------------------------------------------

// By type, in the order in which Java takes them.
struct FileCounts {
  jlong total = 0, directories = 0, regular = 0, symlinks = 0, volLinks = 0, devices = 0,
        kvstores = 0;

  void UpdateFileTypeCounter(const VexClntFileAttr& entry) {
    ++total;
    switch (entry.fileType) {
      case FTDirectory:
        ++directories;
        break;
      case FTRegular:
        ++regular;
        break;
      case FTSymlink:
        ++symlinks;
        break;
      case FTVolLink:
        ++volLinks;
        break;
      case FTDevice:
        ++devices;
        break;
      case FTKvstore:
        ++kvstores;
        break;
      default:
        TRACE(JniCommon, ERROR, "getfilecount: Unknown file type, fid %u.%u.%u. Ignoring.",
              entry.fid.cid, entry.fid.cinum, entry.fid.uniq);
    }
  }
};

// Counts everything below the directory, level by level. Files that are removed meanwhile aren't
// counted.
static int CountBelow(VexClient& client, const Fid& top, FileCounts* counts) {
  std::deque<Fid> left = {top};
  const auto count = [&](const std::vector<VexClntFileAttr>& entries) {
    for (const VexClntFileAttr& entry : entries) {
      counts->UpdateFileTypeCounter(entry);
      if (entry.isDirectory()) left.push_back(entry.fid);
    }
    return 0;
  };
  for (; !left.empty(); left.pop_front()) {
    const Fid dir = left.front();
    uint64_t cookie = 0;
    const int err = ForEachPage(client, dir, &cookie, count);
    if (!err || err == ENOENT || err == ESTALE) continue;
    TRACE(JniCommon, ERROR, "getfilecount: readdirlite failed with error = %s(%d) for fid %u.%u.%u",
          STRERROR(err), err, dir.cid, dir.cinum, dir.uniq);
    return err;
  }
  return 0;
}

// Null, without an error, when Java doesn't know such objects.
static jobject ToJava(JNIEnv* env, const FileCounts& counts) {
  const jclass countClass = env->FindClass("com/vexa/fs/jni/VexaFileCount");
  if (ClearException(env) || !countClass) {
    TRACE(JniCommon, ERROR, "VexaFileCount: Unable to obtain class VexaFileCount");
    return nullptr;
  }
  const jmethodID constructor = env->GetMethodID(countClass, "<init>", "(JJJJJJJJ)V");
  if (ClearException(env) || !constructor) {
    TRACE(JniCommon, ERROR, "VexaFileCount: Unable to obtain constructor for VexaFileCount");
    return nullptr;
  }
  constexpr jlong kSize = 0;  // isn't counted
  const jobject result =
      env->NewObject(countClass, constructor, counts.total, counts.directories, counts.regular,
                     counts.symlinks, counts.volLinks, counts.devices, counts.kvstores, kSize);
  return ClearException(env) ? nullptr : result;
}

VEXA_CLIENT_NATIVE(jobject, fileCount)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "getfilecount", path.get(), errorValue);
  if (!call.Accept(path, "getfilecount failed: Name is empty",
                   "getfilecount failed: Name is empty") ||
      !call.ActFor(handle, userInfo)) {
    return nullptr;
  }
  // Follows links, also into another cluster.
  VexClntFileAttr top;
  ClientUse other;
  const auto lookup = [&](PathTry& at) { return at.LookupAttr(&top); };
  if (const int err = call.Fail(RunOnPath(&call.client(), path.str(), lookup, &other))) {
    TraceLongLine(FailureLevel(err), "getfilecount: Error %d in lookup of %s", err, path.get());
    return nullptr;
  }
  FileCounts counts;
  counts.UpdateFileTypeCounter(top);
  if (top.isDirectory() &&
      call.Fail(CountBelow(other ? *other : call.client(), top.fid, &counts)) != 0) {
    return nullptr;
  }
  return ToJava(env, counts);
}
