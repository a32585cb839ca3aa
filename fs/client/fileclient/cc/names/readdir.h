// Lists directories. The functions wait for servers, act for the thread's user, and return 0 or an
// errno.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// One page of a listing, blocking or asynchronous. Entries come as the server sends them: volume
// links as links, with `volAttr`.
class ReaddirOp : public FileServerOp {
 public:
  ReaddirOp() = default;
  explicit ReaddirOp(const Fid& dir) : parent(dir) {}

  Fid parent;
  uint64_t cookie = 0;  // in: continue after this entry; out: after the last one
  uint32_t maxEntries = 16384;
  uint32_t maxBytes = 65536;
  bool needAttrs = true;
  bool dirOnlyAttrs = false;
  bool lite = false;  // the server may leave out what takes it long to find
  bool showHidden = false;
  bool dots = true;     // with "." and ".."
  bool append = false;  // keeps the entries of earlier pages, and the reply's memory

  std::vector<VexClntFileAttr> entries;
  bool eod = false;  // the directory ends here
  // The user who lists the entries may also use their names. False when this isn't certain.
  bool maySearch = false;

  // To be called between two pages.
  void AskForMore();

 protected:
  int Prepare(VexClient& client) override;
  Next Inspect(VexClient& client, const ServerReply& outcome, int* err) override;
  int Finish(VexClient& client, int err) override;

 private:
  bool hasMessages_ = false;
};

struct ReaddirOptions {
  std::string path = {};  // the directory's, to remember the paths of its entries. Empty: don't
  bool showVols = false;  // return volume links instead of the root directories that they lead to
  bool showHidden = false;
  bool needAttrs = true;
};

// Lists the whole directory without "." and "..", in growing pages. Volume links get the attributes
// of the root that they lead to; those that lead nowhere are left out.
int Readdir(VexClient& client, const Fid& dir, const ReaddirOptions& options,
            std::vector<VexClntFileAttr>* entries);
// Lists at most `count` entries after the op's cookie, or all for 0, without following links.
int ReaddirLite(VexClient& client, ReaddirOp* op, uint32_t count);

}  // namespace vexa::fs
