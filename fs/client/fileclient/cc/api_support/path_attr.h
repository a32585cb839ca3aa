// Whole operations on absolute paths that change nothing. Like everything in path_*.h they wait for
// servers, act for the thread's user, follow paths into other clusters unless they say otherwise,
// and return 0 or an errno. The code is in path_attr.cc and path_fid.cc.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// `fid` and `attr` may be null, to ask only whether the path exists. If the path ends in a link, it
// describes the link itself. The size of a file that is open here includes data that is still being
// written.
int lookupattr(VexClient* client, std::string_view path, VexClntFileAttr* attr, Fid* fid);
// For a table, the target is "vexa::table::" and the table's id.
int readlink(VexClient* client, std::string_view path, std::string* target);

// Lists a directory; `name` of each entry is its name. `cookie` is the `offset` of an entry: the
// listing continues after that entry with one page of about `maxEntries`, "." and ".." included. An
// empty page means the end.
struct ListOptions {
  bool showVols = false;
  bool showHidden = false;
  const uint64_t* cookie = nullptr;
  uint32_t maxEntries = 16384;
};
int readdirplus(VexClient* client, std::string_view path, const ListOptions& options,
                std::vector<VexClntFileAttr>* entries);

// The hosts that hold each chunk of the range; for a hole, those of the file itself.
int getBlockInfo(VexClient* client, std::string_view path, int64_t start, int64_t length,
                 bool usePrimaryFid, std::vector<std::vector<std::string>>* hosts);
int getNameContainerSize(VexClient* client, std::string_view path, uint64_t* bytes);

// A mode with the bits of the client's umask cleared.
uint32_t getModeBits(uint32_t mode);

// Finds the object with a path: this one, or the one that it is a part of. EINVAL when neither has
// one.
int FindNamed(const VexClntFileAttr& attr, Fid* fid);
// The path of a file. Parts of a table or bucket have the path of that; for a table's index, the
// index name is added.
int GetPathFromFid(VexClient* client, const Fid& fid, std::string* path);
int GetSiNameFromFids(VexClient* client, const Fid& table, const Fid& index, std::string* name);

}  // namespace vexa::fs
