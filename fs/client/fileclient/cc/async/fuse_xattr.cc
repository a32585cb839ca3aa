// Extended attributes for a mount.

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <string>

#include "fs/client/fileclient/cc/async/fuse_twins.h"
#include "fs/client/fileclient/cc/libhdfs/fuse_names.h"

namespace vexa::fs {

namespace {

struct XAttrCall : FuseTwin<XAttrCall> {
  static constexpr char kName[] = "xattrll";
  XAttrOp op{XAttrOp::kGet, {}, {}};
  char** value = nullptr;  // of those that read
  int* length = nullptr;
  size_t room = 0;

  int Set(XAttrOp::Kind kind, const FuseFid* fid, const char* name, const char* newValue,
          char** val, int* valLen, size_t size) {
    const bool reads = kind == XAttrOp::kGet || kind == XAttrOp::kList;
    if (!fid || (!name && kind != XAttrOp::kList) || (kind == XAttrOp::kSet && !newValue) ||
        (reads && (!valLen || (size && !val)))) {
      return EINVAL;
    }
    home = op.fid = FidOf(*fid);
    op.kind = kind;
    if (kind != XAttrOp::kList) op.name = name;
    if (kind == XAttrOp::kSet) op.value.assign(newValue, size);
    value = val;
    length = valLen;
    room = size;
    if (reads) *length = 0;
    return 0;
  }

  void Run(int) { Do<&XAttrCall::Answered>(&op); }

  void Answered(int err) {
    const bool isList = op.kind == XAttrOp::kList;
    if (err == ENOENT && isList) {  // none at all
      op.names.clear();
      err = 0;
    } else if (err == ENOENT && op.kind != XAttrOp::kSet) {
      err = ENODATA;
    }
    if (!err && isList) err = TellNames();
    if (!err && op.kind == XAttrOp::kGet) err = Tell(op.value);
    Finish(err);
  }

  int TellNames() {
    std::string list;
    for (const std::string& name : op.names) list.append(name).push_back('\0');
    if (value) *value = nullptr;
    return Tell(list);
  }

  // The caller sees from the length that his room wasn't enough.
  int Tell(const std::string& text) {
    *length = static_cast<int>(text.size());
    if (room == 0 || text.size() > room) return 0;
    char* const copy = static_cast<char*>(malloc(std::max<size_t>(text.size(), 1)));
    if (!copy) return ENOMEM;
    std::copy(text.begin(), text.end(), copy);
    *value = copy;
    return 0;
  }
};

}  // namespace

}  // namespace vexa::fs

using namespace vexa::fs;

int getxattr_ll(hdfsFS fs, FuseFid* fid, const char* name, char** val, int* valLen, size_t size,
                bool listxattr) {
  return XAttrCall::Wait(fs, listxattr ? XAttrOp::kList : XAttrOp::kGet, fid, name, nullptr, val,
                         valLen, size);
}

void getxattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, char** val, int* valLen,
                       size_t size, bool listxattr, void* creds, CallbackFunc* cb, void* cbArg,
                       void*) {
  XAttrCall::CallBack(fs, {creds, cb, cbArg}, listxattr ? XAttrOp::kList : XAttrOp::kGet, fid, name,
                      nullptr, val, valLen, size);
}

int setxattr_ll(hdfsFS fs, FuseFid* fid, const char* name, const char* value, size_t size) {
  return XAttrCall::Wait(fs, XAttrOp::kSet, fid, name, value, nullptr, nullptr, size);
}

void setxattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, const char* value, size_t size,
                       void* creds, CallbackFunc* cb, void* cbArg, void*) {
  XAttrCall::CallBack(fs, {creds, cb, cbArg}, XAttrOp::kSet, fid, name, value, nullptr, nullptr,
                      size);
}

int removexattr_ll(hdfsFS fs, FuseFid* fid, const char* name) {
  return XAttrCall::Wait(fs, XAttrOp::kRemove, fid, name, nullptr, nullptr, nullptr, 0);
}

void removexattr_async_ll(hdfsFS fs, FuseFid* fid, const char* name, void* creds, CallbackFunc* cb,
                          void* cbArg, void*) {
  XAttrCall::CallBack(fs, {creds, cb, cbArg}, XAttrOp::kRemove, fid, name, nullptr, nullptr,
                      nullptr, 0);
}
