// Whole operations on absolute paths, that open or make something: see path_attr.h.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "fs/client/fileclient/cc/data/stream.h"
#include "fs/client/fileclient/cc/file_attr.h"

namespace vexa::fs {

// What the flags of an open call ask for.
hdfsStreamType getFileTypeFromFlags(int flags);

// Null with an errno in `err`. EINVAL for what isn't a file. A file in another cluster keeps this
// process connected there.
std::unique_ptr<InodePlus> open(VexClient* client, hdfsStreamType type, std::string_view path,
                                int* err);

struct CreateArgs {
  VexClntFileAttr attr = {};  // mode, mask and what it selects; subtype and numbers for a device
  bool overwrite = false;     // an existing file is cut to nothing; else EEXIST,
  bool append = false;        // or it is opened as it is
  bool createParent = true;
  bool isDevice = false;
  hdfsStreamType type = OUTPUT_STREAM;
  uint64_t* nameSizeInBytes = nullptr;  // receives the size of the container with the names
};
// Null without an error for a device.
std::unique_ptr<InodePlus> create(VexClient* client, std::string_view path, const CreateArgs& args,
                                  int* err);

// For a stream that writes an existing file anew. Whoever couldn't have the stream, because he may
// not read, doesn't lose the data.
int CutToNothing(const Inode& inode, hdfsStreamType type);

int mkdirs(VexClient* client, std::string_view path, const VexClntFileAttr& attr,
           uint64_t* nameSizeInBytes);
// The target is stored as it is. Within this cluster only.
int createSymlink(VexClient* client, std::string_view target, std::string_view linkname,
                  bool createParent);
// Into `destination` if that is a directory. Within this cluster only: `trailPath`, if given, says
// where the path goes on otherwise.
int createHardlink(VexClient* client, std::string_view source, std::string_view destination,
                   std::string* trailPath = nullptr);

// ---- For callers who go on in other clusters themselves: see path_redirect.h

struct PathTry;
struct MkdirsOptions;  // create.h
// With EEXIST `inode` is the file that was there, if the arguments let it be opened.
int CreateAt(PathTry& at, const CreateArgs& args, InodeRef* inode);
// `dirs` for what is missing of the way.
int SymlinkAt(PathTry& at, std::string_view target, const MkdirsOptions& dirs);

}  // namespace vexa::fs
