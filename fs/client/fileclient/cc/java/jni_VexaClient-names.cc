// Natives of com.vexa.fs.jni.VexaClient that make, remove and move names. Paths of Java are
// absolute; those that lead into another cluster are left to Java (ErrOtherCluster).
#include <cerrno>

#include "fs/client/fileclient/cc/api_support/path_change.h"
#include "fs/client/fileclient/cc/api_support/path_open.h"
#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/java/fidtext.h"
#include "fs/client/fileclient/cc/java/jni_call.h"
#include "fs/client/fileclient/cc/names/changes.h"
#include "fs/client/fileclient/cc/names/create.h"
#include "fs/client/fileclient/cc/names/links.h"
#include "fs/client/fileclient/cc/names/open.h"
#include "fs/client/fileclient/cc/names/remove.h"
#include "fs/client/fileclient/cc/names/xattrs.h"
#include "fs/common/trace.h"
#include "fs/proto/common.pb.h"

using namespace vexa::fs;

// Turns Java calls that name files by path, or by a parent fid and a name, into operations of the
// client, and hands back an inode handle, a string or an error. Each native reads its Java strings
// first and then builds a NativeCall, which checks them with Accept, attaches client and user with
// ActFor or ActOn, and collects the error for Java. Most work on a path runs inside RunOnPath,
// whose lambda gets the attempt as a PathTry; the fid natives and rename call the client directly
// and pass the result through Fail. The client may be used only after ActFor or ActOn has
// succeeded.
static bool IsRoot(const std::string& path) { return path.find_first_not_of('/') == path.npos; }

// What Java chooses for the files and directories that it makes.
static VexClntFileAttr NewAttr(jint mask, jint mode, jlong chunkSize, bool compress) {
  // Java has no unsigned types, so the bits are taken over as they are: a chunkSize of -1 would
  // become 2^64 - 1.
  VexClntFileAttr attr;
  attr.mask = static_cast<uint32_t>(mask);
  attr.mode = static_cast<uint32_t>(mode);
  attr.chunkSize = static_cast<uint64_t>(chunkSize);
  attr.canCompress = compress;
  return attr;
}

// ---- Files -------------------------------------------------------------------------------------

// When it opens an existing file, the caller's object gets EEXIST.
VEXA_CLIENT_NATIVE(jlong, create)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jint mask, jint mode, jboolean /*create*/,
 jboolean append, jboolean overwrite, jshort /*replication*/, jlong blockSize,
 jboolean createParent, jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath);
  // The text is declared before the call and so destroyed after it, which keeps the pointer from
  // path.get() good for as long as the call lives. The other natives keep the same order.
  NativeCall call(env, "Create", path.get(), errorValue);
  // The conditions run from left to right, so the user is set only for a path that was accepted.
  // Java sees 0 instead of a handle and finds the reason in errorValue.
  if (!call.Accept(path, "Create failed, could not get path name",
                   "Create failed, invalid path, NULL string") ||
      !call.ActFor(handle, userInfo)) {
    return 0;
  }
  // The Java block size becomes the chunk size, and files made here may be compressed, since Java
  // passes no flag for that.
  CreateArgs args = {.attr = NewAttr(mask, mode, blockSize, true)};
  args.overwrite = overwrite;
  args.append = append;
  args.createParent = createParent;
  // Lives outside the lambda because the inode is still needed after RunOnPath, for the trace and
  // for HandOut.
  InodeRef file;
  const int err = call.RunOnPath(path.str(), [&](PathTry& at) {
    const int result = CreateAt(at, args, &file);
    // Only an existing file that was opened for a caller who didn't ask to overwrite goes on to
    // the access check. For the other outcomes the result of CreateAt is final.
    if (result != EEXIST || !file || overwrite) return result;
    // A write that is refused later would also fail those of the file's other writers.
    const int refusal = hasAccess(at.client, file->primaryFid(), AccessModify);
    // Without the inode the outcome is a plain failure: the refusal replaces EEXIST, and no handle
    // to the existing file gets out.
    if (refusal) file.reset();
    return refusal ? refusal : result;
  });
  // Java hears EEXIST for a directory too, while err keeps EISDIR so that the trace below can tell
  // the two apart.
  if (err == EISDIR) call.Fail(EEXIST);
  // EEXIST together with an inode means that the existing file was opened, so it isn't traced as a
  // failure.
  if ((err == EEXIST && !file) || err == EISDIR) {
    TraceLongLine(TraceLevel::INFO, "Create failed for file %s, it already exists %s", path.get(),
                  err == EISDIR ? "as a directory" : "");
  }
  return HandOut(std::move(file));
}

// Finds or makes the directories of a relative name, up to its last component.
static int EnterDirs(VexClient& client, const VexClntFileAttr& attr, std::string_view parent,
                     Fid* dir) {
  // A plain name such as "a" has no directories before it, so dir stays the start. For "a/b/c" the
  // parent covers a and b, and dir ends up as the fid of b.
  if (GetPathComponents(parent).empty()) return 0;
  // dir is both the starting point and the output, so the start is copied; otherwise the traversal
  // could overwrite the fid that it begins from.
  const Fid start = *dir;
  return TraverseAndCreateDirs(client, parent, "", {.startFid = &start, .attr = attr}, dir,
                               nullptr);
}

// Makes what the path names below dir: dir first moves down to the last parent, then the last
// component is created there. A trailing slash selects a directory, and then file stays empty
// although 0 is returned. dir is a copy, so the caller's fid doesn't change.
static int CreateIn(VexClient& client, Fid dir, const std::string& path,
                    const VexClntFileAttr& attr, bool overwrite, InodeRef* file) {
  std::string_view parent, name;
  // A path without a last component, such as "/", names nothing that could be made.
  if (!SplitPath(path, &parent, &name)) return EINVAL;
  if (const int err = EnterDirs(client, attr, parent, &dir)) return err;
  if (path.ends_with('/')) {  // the caller wants a directory
    MkDirWA mkdir;
    mkdir.op.parent = dir;
    mkdir.op.name = name;
    mkdir.op.attr = attr;
    return mkdir.Wait(client);
  }
  CreateOp op(dir, std::string(name));
  op.attr = attr;
  int err = op.Wait(client);
  // A directory of that name counts as existing as well, so the caller gets one code for a name
  // that is taken.
  if (err == EISDIR) err = EEXIST;
  // Only a regular file that the operation has opened can be overwritten. When cutting it
  // succeeds, err becomes 0 and the old file is passed on like a new one; when it fails, that
  // error replaces EEXIST.
  if (err == EEXIST && overwrite && op.inode && op.attr.isRegular()) {
    err = CutToNothing(*op.inode, OUTPUT_STREAM);
    if (err) {
      TraceLongLine(TraceLevel::INFO,
                    "createFid: file with pfid %s and name %s already exists, truncate failed",
                    dir.ToString().c_str(), path.c_str());
    }
  }
  // Unlike in create, an EEXIST from here comes without an inode.
  if (!err) *file = std::move(op.inode);
  return err;
}

// Common body of createFid and createFid2. The parent comes as the text of a fid and the name may
// hold directories of its own, which CreateIn finds or makes.
static jlong CreateByFid(JNIEnv* env, jlong handle, jstring pfidname, jstring filename,
                         const VexClntFileAttr& attr, bool overwrite, jobject errorValue,
                         jobject userInfo) {
  const JavaText dirText(env, pfidname), name(env, filename);
  NativeCall call(env, "createFid", name.get(), errorValue, NativeCall::kErrorOnly);
  Fid dir;
  // The order matters: the fid is parsed only after both strings were accepted and the user was
  // set. Fail hands back the code that it stores, so an error is recorded and tested in one step.
  if (!call.Accept(dirText, "createFid failed, could not extract parent fid",
                   "createFid failed, invalid fid, FID name length of 0") ||
      !call.Accept(name, "createFid failed, could not extract filename",
                   "createFid failed, invalid file, file name length of 0") ||
      !call.ActFor(handle, userInfo) || call.Fail(createFidFromStr(dirText.get(), &dir)) != 0) {
    return 0;
  }
  InodeRef file;
  if (call.Fail(CreateIn(call.client(), dir, name.str(), attr, overwrite, &file)) != 0) {
    TraceLongLine(TraceLevel::INFO, "createFid failed for pfid %s, file %s", dirText.get(),
                  name.get());
  }
  return HandOut(std::move(file));
}

// Passes false for overwrite, so the EEXIST for an existing file stands and its data is left
// alone.
VEXA_CLIENT_NATIVE(jlong, createFid)
(JNIEnv* env, jobject, jlong handle, jstring pfidname, jstring filename, jint mask, jint mode,
 jlong chunkSize, jobject errorValue, jobject userInfo) {
  return CreateByFid(env, handle, pfidname, filename, NewAttr(mask, mode, chunkSize, true), false,
                     errorValue, userInfo);
}

// Differs from createFid only in that overwrite lets an existing regular file be emptied and
// handed out.
VEXA_CLIENT_NATIVE(jlong, createFid2)
(JNIEnv* env, jobject, jlong handle, jstring pfidname, jstring filename, jint mask, jint mode,
 jlong chunkSize, jboolean overwrite, jobject errorValue, jobject userInfo) {
  return CreateByFid(env, handle, pfidname, filename, NewAttr(mask, mode, chunkSize, true),
                     overwrite, errorValue, userInfo);
}

// ---- Directories -------------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(jint, mkdirs)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jint mask, jint mode, jboolean compress,
 jlong chunkSize, jobject errorValue, jboolean needFid, jboolean createParent, jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "mkdirs", path.get(), errorValue);
  if (!call.Accept(path, "mkdirs failed, could not get name",
                   "mkdirs failed, invalid path, path name length of 0")) {
    return call.err();
  }
  // Filled before the user is set, so that the field holds an id even when ActFor fails. The id of
  // the directory replaces it after the work.
  if (needFid) call.fid.emplace();
  if (!call.ActFor(handle, userInfo)) return call.err();
  // The cast is needed because jboolean is a byte, and braces allow no narrowing to bool.
  const MkdirsOptions options = {.attr = NewAttr(mask, mode, chunkSize, compress),
                                 .createIntermediate = static_cast<bool>(createParent)};
  Fid fid;
  const int err = call.RunOnPath(path.str(), [&](PathTry& at) {
    // These first values are what a failed split leaves: for "/" the parent is the whole path and
    // the name is empty.
    std::string_view parent = at.path, name;
    SplitPath(at.path, &parent, &name);  // false without a last name: then the whole path is made
    at.usedCaches = !createParent;
    return TraverseAndCreateDirs(at.client, parent, name, options, &fid, &at.trailPath);
  });
  // Runs after a failure too; call.fid then gets whatever the traversal left in fid, which began
  // as the default id.
  if (needFid) call.fid = fid;
  // A path that leads into another cluster is followed by Java, so it isn't traced as a failure.
  if (err && err != ErrOtherCluster) {
    TRACE_FAILURE(JniCommon, err, "mkdirs failed for %s, error %d", path.get(), err);
  }
  return err;
}

// Returns the fid of the directory as text, or null after a failure. The name may have several
// components: the traversal starts at the parent fid instead of the root, and the last component
// is the directory whose fid is returned.
VEXA_CLIENT_NATIVE(jstring, mkdirsFid)
(JNIEnv* env, jobject, jlong handle, jstring pfidname, jstring dirname, jint mask, jint mode,
 jboolean compress, jlong chunkSize, jobject errorValue, jobject userInfo) {
  const JavaText dirText(env, pfidname), name(env, dirname);
  NativeCall call(env, "mkdirsFid", name.get(), errorValue, NativeCall::kErrorOnly);
  Fid dir;
  if (!call.Accept(dirText, "mkdirsFid failed, could not extract parent fid",
                   "mkdirsFid failed, invalid fid, FID name length of 0") ||
      !call.Accept(name, "mkdirsFid failed, could not extract dirname",
                   "mkdirsFid failed, invalid directory, directory name length of 0") ||
      !call.ActFor(handle, userInfo) || call.Fail(createFidFromStr(dirText.get(), &dir)) != 0) {
    return nullptr;
  }
  std::string_view parent, last;
  if (!SplitPath(name.str(), &parent, &last)) {
    call.Fail(EINVAL);
    return nullptr;
  }
  // The options hold a pointer to dir, so dir has to outlive the traversal.
  const MkdirsOptions options = {.startFid = &dir,
                                 .attr = NewAttr(mask, mode, chunkSize, compress)};
  Fid made;
  if (const int err =
          call.Fail(TraverseAndCreateDirs(call.client(), parent, last, options, &made, nullptr))) {
    TRACE_FAILURE(JniCommon, err, "mkdirsFid failed for fid %s, dir %s, error %d", dirText.get(),
                  name.get(), err);
    return nullptr;
  }
  const jstring result = ToJava(env, made.ToString().c_str());
  // The directory exists by now and stays, even when there is no memory for the string and Java
  // gets null with ENOMEM.
  if (!result) call.Fail(ENOMEM);
  return result;
}

// ---- Removing and renaming ---------------------------------------------------------------------

// Whether the object was removed in spite of the error: it doesn't exist any more.
static bool HasGone(VexClient& client, const Fid& fid, int err) {
  // The error alone proves nothing. Only when an id was found, so that its cid isn't 0, and its
  // attributes are now reported as ESTALE, was the object there and has gone. Without an id the
  // ENOENT stands.
  VexClntFileAttr attr;
  return (err == ENOENT || err == ESTALE) && fid.cid != 0 &&
         GetAttr(client, fid, &attr, true) == ESTALE;
}

VEXA_CLIENT_NATIVE(jint, remove)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jboolean recursive, jboolean /*batched*/,
 jobject errorValue, jobject userInfo) {
  const JavaText path(env, jpath);
  NativeCall call(env, "remove", path.get(), errorValue);
  if (!call.Accept(path, "remove failed, could not get path name ",
                   "remove failed, invalid path, path name length of 0")) {
    // A path whose text couldn't be got returns -1, whatever code the call holds; an empty path
    // returns the code of the call.
    return path ? call.err() : -1;
  }
  if (!call.ActFor(handle, userInfo)) return call.err();
  return call.RunOnPath(path.str(), [&](PathTry& at) {
    // RemoveAt reports here what it found under the name, so that HasGone can ask about that very
    // object afterwards.
    VexClntFileAttr entry;
    const int err = RemoveAt(at, recursive, true, &entry);
    // The caller wanted the object gone, so ENOENT from RemoveAt followed by ESTALE from GetAttr
    // gives 0.
    return HasGone(at.client, entry.fid, err) ? 0 : err;
  });
}

// Removes a directory with everything in it.
VEXA_CLIENT_NATIVE(jint, removeFid)
(JNIEnv* env, jobject, jlong handle, jstring pfidname, jstring dirname, jobject errorValue,
 jobject userInfo) {
  const JavaText dirText(env, pfidname), name(env, dirname);
  NativeCall call(env, "removeFid", dirText.get(), errorValue, NativeCall::kErrorOnly);
  Fid dir;
  if (!call.Accept(dirText, "removeFid failed, could not extract parent fid",
                   "removeFid failed, invalid parent fid, FID name length of 0") ||
      !call.Accept(name, "removeFid failed, could not extract dirname",
                   "removeFid failed, invalid directory, directory name length of 0") ||
      !call.ActFor(handle, userInfo) || call.Fail(createFidFromStr(dirText.get(), &dir)) != 0) {
    return call.err();
  }
  // It has to be one name in that directory, and no path that leads out of it.
  std::string_view parent, last;
  if (!SplitPath(name.str(), &parent, &last) || !parent.empty()) return call.Fail(EINVAL);
  // last is a view into name and needn't end in a null character, so it is copied to get a C
  // string. The copy lives until the whole statement is done.
  const int err = call.Fail(Rmdirs(call.client(), dir, std::string(last).c_str()));
  if (err) {
    TRACE_FAILURE(JniCommon, err, "removeFid failed for %s, error %d, dir %s", dirText.get(), err,
                  name.get());
  }
  return err;
}

VEXA_CLIENT_NATIVE(jint, rename)
(JNIEnv* env, jobject, jlong handle, jstring src, jstring dst, jobject errorValue,
 jobject userInfo) {
  const JavaText from(env, src), to(env, dst);
  NativeCall call(env, "rename", from.get(), errorValue);
  // Tested ahead of Accept, which gets no message for unreadable text here, so one trace and the
  // code -1 serve for either name.
  if (!from || !to) {
    TRACE(JniCommon, ERROR, "rename failed, could not get name");
    return call.Fail(-1);
  }
  if (!call.Accept(from, nullptr, "rename failed, invalid source, NULL source path name") ||
      !call.Accept(to, nullptr, "rename failed, invalid destination, NULL destination path name") ||
      !call.ActFor(handle, userInfo)) {
    return call.err();
  }
  // Two paths are involved, so this doesn't go through RunOnPath, and the trail is written
  // straight into the call.
  return call.Fail(RenameHere(call.client(), from.str(), to.str(), &call.trailPath));
}

// ---- Links -------------------------------------------------------------------------------------

VEXA_CLIENT_NATIVE(void, createHardlink)
(JNIEnv* env, jobject, jlong handle, jstring src, jstring dst, jobject errorValue,
 jobject userInfo) {
  const JavaText from(env, src), to(env, dst);
  NativeCall call(env, "link", from.get(), errorValue);
  if (!from || !to) {
    TRACE(JniCommon, ERROR, "link failed, could not get name");
    call.Fail(-1);
    return;
  }
  if (!call.Accept(from, nullptr, "link failed, invalid source, NULL source path name") ||
      !call.Accept(to, nullptr, "link failed, invalid destination, NULL destination path name") ||
      !call.ActFor(handle, userInfo)) {
    return;
  }
  // The attempt is made for the source, and the destination is passed on as Java gave it. The
  // native returns nothing, so an error can reach Java only through errorValue.
  call.RunOnPath(from.str(), [&](PathTry& at) {
    at.usedCaches = true;
    return createHardlink(&at.client, at.path, to.str(), &at.trailPath);
  });
}

VEXA_CLIENT_NATIVE(void, createSymlink)
(JNIEnv* env, jobject, jlong handle, jstring jtarget, jstring src, jboolean createParent, jint mask,
 jint mode, jlong chunkSize, jobject errorValue, jobject userInfo) {
  const JavaText target(env, jtarget), path(env, src);
  NativeCall call(env, "CreateSymlink", path.get(), errorValue);
  // The target is only the text that the link will hold. It isn't looked up here, so it needn't
  // name anything that exists.
  if (!target) {
    TRACE(JniCommon, ERROR, "Open failed, Could not get target name");
    call.Fail(EINVAL);
    return;
  }
  if (!call.Accept(path,
                   "Open failed, Could not get the character represention of the symlink name from "
                   "Java",
                   "createsymlink failed, invalid path, path name length of 0") ||
      !call.ActFor(handle, userInfo)) {
    return;
  }
  // A path of slashes alone, such as "//", has no last component that could become the link.
  if (IsRoot(path.str())) {
    call.Fail(EINVAL);
    return;
  }
  // These attributes are for the parent directories, which may be made on the way when
  // createParent is set.
  const MkdirsOptions dirs = {.attr = NewAttr(mask, mode, chunkSize, true),
                              .createIntermediate = static_cast<bool>(createParent)};
  const int err =
      call.RunOnPath(path.str(), [&](PathTry& at) { return SymlinkAt(at, target.str(), dirs); });
  if (err) {
    TraceLongLine(TraceLevel::INFO, "createsymlink failed for file %s, rpc error %s(%d)",
                  path.get(), STRERROR(err), err);
  }
}

// Acts for the user of this thread's last call.
VEXA_CLIENT_NATIVE(jstring, readlink)
(JNIEnv* env, jobject, jlong handle, jstring jpath, jobject errorValue) {
  const JavaText path(env, jpath);
  // There is no NativeCall yet, so this failure shows only as null and leaves errorValue as it
  // was.
  if (!path) {
    TRACE(JniCommon, ERROR, "readlink failed, could not get path name");
    return nullptr;
  }
  NativeCall call(env, "readlink", path.get(), errorValue);
  if (!call.Accept(path, nullptr, "readlink failed, invalid path, path name length of 0") ||
      !call.ActOn(handle)) {
    return nullptr;
  }
  std::string target;
  const int err = call.RunOnPath(path.str(), [&](PathTry& at) {
    WalkResult found;
    // The last component must not be followed, or the walk would end at the link's target instead
    // of at the link.
    if (const int error = at.Lookup({.resolveLast = false}, &found)) return error;
    at.usedCaches = true;
    return Readlink(at.client, found.fid, &target);
  });
  if (err) {
    TraceLongLine(TraceLevel::INFO, "readlink failed for file %s, rpc error %s(%d)", path.get(),
                  STRERROR(err), err);
    return nullptr;
  }
  const jstring result = ToJava(env, target.c_str());
  // A link that was read but can't be turned into a Java string gives null with ENOMEM.
  if (!result) call.Fail(ENOMEM);
  return result;
}
