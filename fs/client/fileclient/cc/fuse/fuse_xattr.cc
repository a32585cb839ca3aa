// Extended attributes for a mount.

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <string>

#include "fs/client/fileclient/cc/fuse/fuse_twins.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"

namespace vexa::fs {

namespace {

// Reads one attribute or lists the names. Both follow the same protocol: length tells the full
// size needed, and a buffer is handed out only if the caller offered room, so a call with size 0
// just asks for the length.
struct GetXAttrCall : FuseTwin<GetXAttrCall> {
  static constexpr char kName[] = "getxattrll";
  XAttrOp op{XAttrOp::kGet, {}, {}};
  char** value = nullptr;
  int* length = nullptr;
  size_t room = 0;

  // A name is needed only for a single attribute, and val only if there is room to fill. For a
  // list *val is cleared at once. The length starts at 0, which TellNames relies on when it adds
  // to it.
  int Set(const FuseFid* fid, const char* name, char** val, int* valLen, size_t size, bool isList) {
    if (!fid || (!name && !isList) || !valLen || (size && !val)) return EINVAL;
    home = op.fid = FidOf(*fid);
    if (isList) {
      op.kind = XAttrOp::kList;
      if (val) *val = nullptr;
    } else {
      op.name = name;
    }
    value = val;
    length = valLen;
    *length = 0;
    room = size;
    return 0;
  }

  void Run(int) { Do<&GetXAttrCall::Answered>(&op); }

  void Answered(int err) {
    const bool isList = op.kind == XAttrOp::kList;
    if (err == ENOENT) err = isList ? 0 : ENODATA;  // the file has no attributes
    // This Tell hides the base's Tell(int, int) inside the struct. Finish still reaches that one,
    // as it is called from within FuseTwin.
    if (!err) err = isList ? TellNames() : Tell(op.value);
    Finish(err);
  }

  // If there wasn't enough room, the caller sees that from the length.
  int Tell(const std::string& text) {
    *length = static_cast<int>(text.size());
    // With a value of 10 bytes and room for 4, length is 10, the result is 0 and *value isn't
    // written. Callers must compare the length with their size before they touch the value.
    return text.size() > room ? 0 : HandOver(text, text.size());
  }

  // Hands out the names that fit.
  int TellNames() {
    std::string list;
    for (const std::string& name : op.names) {
      *length += static_cast<int>(name.size()) + 1;
      // The strict comparison leaves a byte for the terminator: "user.a" needs room for 7. A name
      // that doesn't fit is skipped, but a shorter one after it may still go in, while length
      // counts them all.
      if (list.size() + name.size() < room) list.append(name).push_back('\0');
    }
    // The buffer is as large as the room, not as the list, so the bytes after the last name are
    // zero.
    return HandOver(list, room);
  }

  // The caller gets the buffer and has to free() it. At least one byte is allocated, as calloc may
  // return null for zero bytes and an empty value would look like ENOMEM. size must not be below
  // text.size(); a single value gets no terminator.
  int HandOver(const std::string& text, size_t size) {
    if (room == 0) return 0;
    *value = static_cast<char*>(calloc(std::max<size_t>(size, 1), 1));
    if (!*value) return ENOMEM;
    text.copy(*value, text.size());
    return 0;
  }
};

struct SetXAttrCall : FuseTwin<SetXAttrCall> {
  static constexpr char kName[] = "setxattrll";
  XAttrOp op{XAttrOp::kSet, {}, {}};

  int Set(const FuseFid* fid, const char* name, const char* value, size_t size) {
    if (!fid || !name || !value) return EINVAL;
    home = op.fid = FidOf(*fid);
    op.name = name;
    // Copies size bytes, so the value may contain zero bytes or be empty, and the caller's buffer
    // isn't needed afterwards.
    op.value.assign(value, size);
    return 0;
  }
  void Run(int) { Do<&SetXAttrCall::Answered>(&op); }
  void Answered(int err) { Finish(err); }
};

struct RemoveXAttrCall : FuseTwin<RemoveXAttrCall> {
  static constexpr char kName[] = "RemoveXAttrLL";
  XAttrOp op{XAttrOp::kRemove, {}, {}};

  int Set(const FuseFid* fid, const char* name) {
    if (!fid || !name) return EINVAL;
    home = op.fid = FidOf(*fid);
    op.name = name;
    return 0;
  }
  void Run(int) { Do<&RemoveXAttrCall::Answered>(&op); }
  // Told as ENODATA, just as when a single attribute is read.
  void Answered(int err) { Finish(err == ENOENT ? ENODATA : err); }
};

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

int getxattr_ll(hdfsFS fs, FuseFid* fid, const char* name, char** val, int* valLen, size_t size,
                bool listxattr) {
  return GetXAttrCall::Wait(fs, fid, name, val, valLen, size, listxattr);
}

// val and valLen are written when the answer arrives, so they must stay valid until the callback.
void getxattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, char** val, int* valLen,
                       size_t size, bool listxattr, void* creds, CallbackFunc* cb, void* cbArg,
                       void*) {
  GetXAttrCall::CallBack(fs, {creds, cb, cbArg}, fid, name, val, valLen, size, listxattr);
}

int setxattr_ll(hdfsFS fs, FuseFid* fid, const char* name, const char* value, size_t size) {
  return SetXAttrCall::Wait(fs, fid, name, value, size);
}

void setxattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, const char* value, size_t size,
                       void* creds, CallbackFunc* cb, void* cbArg, void*) {
  SetXAttrCall::CallBack(fs, {creds, cb, cbArg}, fid, name, value, size);
}

int removexattr_ll(hdfsFS fs, FuseFid* fid, const char* name) {
  return RemoveXAttrCall::Wait(fs, fid, name);
}

void removexattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, void* creds, CallbackFunc* cb,
                          void* cbArg, void*) {
  RemoveXAttrCall::CallBack(fs, {creds, cb, cbArg}, fid, name);
}
