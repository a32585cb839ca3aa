// What the calls of a mount share inside the library: the frame of an asynchronous call, and the
// conversions between the daemon's records and ours. Their public side is libhdfs/fuse_types.h.
//
// An asynchronous call is a class whose object is its work area:
//
//   struct MkdirLLWA : FuseCall<MkdirLLWA> {
//     static constexpr char kName[] = "mkdirll";
//     MkdirOp op;
//     FuseFid* child = nullptr;
//
//     void Run(int) { Do<&MkdirLLWA::Made>(&op); }
//     void Made(int err) {
//       if (!err) *child = FuseFidOf(op.child);
//       Finish(err);
//     }
//   };
//
//   void mkdir_async_ll(hdfsFS fs, FuseFid* dir, const char* name, FuseFid* child, void* creds,
//                       CallbackFunc* cb, void* cbArg, void*) {
//     MkdirLLWA* const wa = MkdirLLWA::Take(fs, dir && name && child, creds, cb, cbArg);
//     if (!wa) return;
//     wa->op.parent = FidOf(*dir);
//     wa->op.name = name;
//     wa->child = child;
//     wa->Start(wa->op.parent);
//   }
#pragma once

#include <cerrno>
#include <functional>
#include <string>
#include <utility>

#include "fs/client/fileclient/cc/async/filecall.h"
#include "fs/client/fileclient/cc/async/steps.h"
#include "fs/client/fileclient/cc/data/flush.h"
#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_types.h"
#include "fs/client/fileclient/cc/libhdfs/handles.h"
#include "fs/common/fid.h"

namespace vexa::fs {

// ---- Callers ---------------------------------------------------------------------------------

// The client. Null with errno: EINVAL without a handle or a client in it, ESTALE after a fork.
VexClient* FuseClient(hdfsFS fs);

// The user for credentials from get_client_creds. Null for null.
IdentityRef FuseUser(const void* creds);

// What a call works on: a file or directory, or an entry of a directory.
struct CallSubject {
  Fid fid;
  const char* entry = nullptr;    // name in the directory `fid`
  const char* newName = nullptr;  // the name that it will get
};

// Traces a call of either form.
void TraceBegin(const char* call, bool waits, const CallSubject& subject);
void TraceEnd(const char* call, bool waits, const CallSubject& subject, int err);

// For a change that takes its place in the order of a file's writes. Their data may lie on other
// servers than the file, so it is awaited without a thread. An operation: async/steps.h.
class ChangeFileWA : public AsyncOp<ChangeFileWA> {
 public:
  Fid file;
  std::function<int()> change;  // may wait for the file's server

 private:
  friend AsyncOp;
  void Run(int);
  void Arrived(int);
  void Changed(int err);

  InodeRef inode_;
  FlushFileWA flush_;
};

// ---- Asynchronous calls ----------------------------------------------------------------------

template <typename Self>
class FuseCall : public FileCall<Self> {
 public:
  // The work area of a new call. With bad arguments it returns null, after a callback with
  // `refusal` or, if that is 0, the errno.
  static Self* Take(hdfsFS fs, bool argsAreValid, void* creds, CallbackFunc* cb, void* cbArg,
                    int refusal = 0) {
    VexClient* const client = FuseClient(fs);
    if (!client || !argsAreValid) {
      const int err = client ? EINVAL : errno;
      TraceEnd(Self::kName, false, {}, err);
      errno = err;
      cb(cbArg, refusal ? refusal : err);
      return nullptr;
    }
    Self* const call =
        FileCall<Self>::Take(*client, creds ? FuseUser(creds) : ThreadUser(), cb, cbArg);
    call->FuseCall::fs_ = fs;
    ++fs->callsUnderWay;
    return call;
  }

  void Start(const Fid& file, CodeLine at = CodeLine::Here()) {
    TraceBegin(Self::kName, false, subject(file));
    FileCall<Self>::Start(file, at);
  }

 protected:
  // Ends the call: releases the work area, then runs the callback. Some callbacks get the same
  // number, `failure`, for every error. All of them find the error itself in errno.
  void Finish(int err, int failure = 0) { Tell(err && failure ? failure : err, err); }
  // The same for callbacks that get a number of bytes.
  void Tell(int result, int err) {
    TraceEnd(Self::kName, false, subject(home), err);
    const DispatchCallback cb = this->cb_;
    void* const arg = this->cbarg;
    const hdfsFS fs = fs_;
    this->GiveBack();
    const ActAs own(nullptr);  // as in FileCall::Complete
    errno = err;
    cb(arg, result);
    if (fs) --fs->callsUnderWay;  // the client may be gone at once
  }

  // For a call that ends before Start: its callback runs on the caller's thread, which waits for
  // the calls under way if it disconnects there.
  void StopCounting() { --std::exchange(fs_, nullptr)->callsUnderWay; }

  // For calls on an entry of a directory; the names last as long as the call.
  void SetSubject(const Fid& dir, const std::string& entry, const std::string* newName = nullptr) {
    entry_ = {dir, entry.c_str(), newName ? newName->c_str() : nullptr};
  }
  CallSubject subject(const Fid& file) const { return entry_.entry ? entry_ : CallSubject{file}; }

  using FileCall<Self>::home;

 private:
  hdfsFS fs_ = nullptr;
  CallSubject entry_;
};

// ---- Records ---------------------------------------------------------------------------------

// Milliseconds since 1970, or the nearest time that files can have.
uint64_t MsOf(const timespec& time);

inline Fid FidOf(const FuseFid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }
inline FuseFid FuseFidOf(const Fid& fid) { return {fid.cid, fid.cinum, fid.uniq}; }

// Hands a server's attributes of a file to the kernel. The size of an open file includes data that
// is still on its way to the servers, as the kernel would cut the file to a smaller size.
int TellWithOpenSize(VexClient& client, VexClntFileAttr* known, FuseFileAttr* attr);

extern "C" {

void convertToFidMsg(FidMsg* fidmsg, FuseFid fid);
void convertToFid(FuseFid* fid, const FidMsg* fidmsg);

// ENOENT when the id isn't a file's; then everything but mode, links and device is filled in.
int fuseCreateStatFileInfo(VexClntFileAttr* fattr, struct stat* stbuf);
void fusePopulateStatMode(VexClntFileAttr* fattr, struct stat* stbuf);
int fuseConvertToFuseFileAttrs(VexClntFileAttr* fattr, FuseFileAttr* attr);
// Takes the fields that `mask` selects, bits of BitMask.
void fuseConvertToVexClntAttrs(FuseFileAttr* attr, int mask, VexClntFileAttr* fattr);
// Fills in the type and the device number of a new file that isn't a regular one.
void FillDeviceAttrs(VexClntFileAttr* fattr, dev_t* dev, mode_t mode);

// Writes one entry of a listing, under the last component of `name`. The first form writes at the
// cursors and moves them on; at `fileName` it writes a byte with the length, the name and a zero.
int fillFileInfo(VexClient* unused, const char* name, VexClntFileAttr* fattr, struct stat* statBuf,
                 char** fileName, uint64_t** offsets);
int fillFileInfoEntries(const char* name, VexClntFileAttr* fattr, ReadDirEntry* entry);

// Convert between rights as POSIX has them (R_OK, W_OK and X_OK, or flags of open) and those of
// file servers.
int posix2vexa_access(int mask, bool isDirectory);
int vexa2posix_access(int allowed, bool isDirectory);
int fuseGetVexaAccessBits(int flags);

}  // extern "C"

}  // namespace vexa::fs
