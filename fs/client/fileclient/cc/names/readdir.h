// Listings. The functions wait for servers; they act for the thread's user and return 0 or an
// errno.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/file_attr.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// One page, for both roads. Entries come as the server gives them: volume links as links, with
// `volAttr`.
class ReaddirOp : public FileServerOp {
 public:
  ReaddirOp() = default;
  explicit ReaddirOp(const Fid& dir) : parent(dir) {}

  Fid parent;
  uint64_t cookie = 0;  // in: go on behind this entry. Out: behind the last one
  uint32_t maxEntries = 16384;
  uint32_t maxBytes = 65536;
  bool needAttrs = true;
  bool dirOnlyAttrs = false;
  bool lite = false;  // the server may leave out what costs it time
  bool showHidden = false;
  bool dots = true;     // with "." and ".."
  bool append = false;  // keeps the entries of former pages, and the reply's memory

  std::vector<VexClntFileAttr> entries;
  bool eod = false;  // the directory ends here
  // The user who lists the entries may also use their names. False when that isn't sure.
  bool maySearch = false;

  // Between two pages.
  void AskForMore();

 protected:
  int Prepare(VexClient& client) override;
  int Finish(VexClient& client, int err) override;

 private:
  bool hasMessages_ = false;
};

struct ReaddirOptions {
  std::string path = {};  // of the directory: the entries' paths are remembered. Empty: they aren't
  bool showVols = false;  // volume links as such, rather than as the root directories behind them
  bool showHidden = false;
  bool needAttrs = true;
};

// The whole directory without "." and "..", in growing pages. Volume links get the attributes of
// the root behind them; those that lead nowhere are left out.
int Readdir(VexClient& client, const Fid& dir, const ReaddirOptions& options,
            std::vector<VexClntFileAttr>* entries);
// At most `count` entries behind the op's cookie, or all for 0, without looking behind links.
int ReaddirLite(VexClient& client, ReaddirOp* op, uint32_t count);

}  // namespace vexa::fs
