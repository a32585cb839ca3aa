// Whole operations on absolute paths, that look and change nothing. Like all in path_*.h they wait
// for servers, act for the thread's user, follow paths into other clusters unless they say
// otherwise, and return 0 or an errno.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/fwd.h"

namespace vexa::fs {

// `fid` and `attr` may be null, to ask only whether the path exists. A final link is described
// itself. The size of a file that is open here is the one that its writers know.
int lookupattr(VexClient* client, std::string_view path, VexClntFileAttr* attr, Fid* fid);
// A table has "vexa::table::" and its id for a target.
int readlink(VexClient* client, std::string_view path, std::string* target);

// The entries, with their names in `name`. `cookie` goes on behind an entry, by its `offset`, and
// gives one page of about `maxEntries`, with "." and ".."; none when there are no more.
struct ListOptions {
  bool showVols = false;
  bool showHidden = false;
  const uint64_t* cookie = nullptr;
  uint32_t maxEntries = 16384;
};
int readdirplus(VexClient* client, std::string_view path, const ListOptions& options,
                std::vector<VexClntFileAttr>* entries);

// For each chunk of the range the hosts that hold it; for a hole those of the file itself.
int getBlockInfo(VexClient* client, std::string_view path, int64_t start, int64_t length,
                 bool usePrimaryFid, std::vector<std::vector<std::string>>* hosts);
int getNameContainerSize(VexClient* client, std::string_view path, uint64_t* bytes);

// A mode with the bits of the client's umask cleared.
uint32_t getModeBits(uint32_t mode);

// The object that has a path of its own: this one, or the one that it is a part of. EINVAL without
// either.
int FindNamed(const VexClntFileAttr& attr, Fid* fid);
// The path of a file. What belongs to a table or bucket has that one's path; for a table's index
// the index name follows.
int GetPathFromFid(VexClient* client, const Fid& fid, std::string* path);
int GetSiNameFromFids(VexClient* client, const Fid& table, const Fid& index, std::string* name);

}  // namespace vexa::fs
