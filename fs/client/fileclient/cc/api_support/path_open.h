// Whole operations on absolute paths that open or create something: see path_attr.h. The code is in
// path_open.cc and path_make.cc.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/file_attr.h"

namespace vexa::fs {

// The stream type for the flags of an open call.
hdfsStreamType getFileTypeFromFlags(int flags);

// Null with an errno in `err`; EINVAL when it isn't a file. While a file of another cluster is
// open, the process stays connected there, and even afterwards.
std::unique_ptr<InodePlus> open(VexClient* client, hdfsStreamType type, std::string_view path,
                                int* err);

struct CreateArgs {
  VexClntFileAttr attr = {};  // mode, mask and its fields; for a device also subtype and numbers
  bool overwrite = false;     // empty an existing file; otherwise EEXIST,
  bool append = false;        // or open it as it is
  bool createParent = true;
  bool isDevice = false;
  hdfsStreamType type = OUTPUT_STREAM;
  uint64_t* nameSizeInBytes = nullptr;  // receives the size of the container with the names
};
// Null without an error for a device.
std::unique_ptr<InodePlus> create(VexClient* client, std::string_view path, const CreateArgs& args,
                                  int* err);

// Empties an existing file, for a stream that overwrites it. Checks the caller's access first, so
// that a stream that can't be opened doesn't cost the data.
int CutToNothing(const Inode& inode, hdfsStreamType type);

int mkdirs(VexClient* client, std::string_view path, const VexClntFileAttr& attr,
           uint64_t* nameSizeInBytes);
// Stores the target unchanged. Only within this cluster.
int createSymlink(VexClient* client, std::string_view target, std::string_view linkname,
                  bool createParent);
// If `destination` is a directory, the link is created in it. Only within this cluster: for a path
// into another one, `trailPath`, if given, gets the rest of the path.
int createHardlink(VexClient* client, std::string_view source, std::string_view destination,
                   std::string* trailPath = nullptr);

// ---- For callers that continue in other clusters themselves: see path_redirect.h

struct PathTry;
struct MkdirsOptions;  // create.h
// With EEXIST, `inode` is the existing file, if the arguments allow opening it.
int CreateAt(PathTry& at, const CreateArgs& args, InodeRef* inode);
// `dirs`: for missing directories on the way.
int SymlinkAt(PathTry& at, std::string_view target, const MkdirsOptions& dirs);

}  // namespace vexa::fs
