// Reads file data from the servers, past all caches.
//
// FileRead is in file_read.cc, and tiers/tierread.cc sets the functions of TieredRead.
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/data/fidmap.h"
#include "fs/client/fileclient/cc/data/readreply.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

class VcdAttr;

struct ReadArgs {
  Inode* inode = nullptr;  // the caller holds it
  uint64_t startOff = 0;
  uint32_t length = 0;
  // One piece for each page that the range touches: see fillIov.
  const iovec* iov = nullptr;
  int numIov = 0;
  iovec* pages = nullptr;  // the same, when they may change: see ReadBuffers
  SecondaryFid* memo = nullptr;
  bool readFromFid = false;  // read what lies with the inode's own id, whatever the layout
  bool forceSoftMount = false;
  bool skipCRCCheck = false;

  // Without an inode: the file with this id, or the file of this name in the directory with this
  // id. -EMOVED2: its data is in the tier, so it has to be opened first.
  Fid fid = {};
  std::string name = {};
  InodeRef* opened = nullptr;  // receives the file, with the attributes in the reply

  // For moving data to a tier: the blocks come as the server stores them, also compressed, and this
  // gets records of what they hold. The cookie: GetOffloadReadCookie in tiers/tiertools.h.
  std::vector<VcdAttr>* offloaded = nullptr;
  uint64_t offloadCookie = 0;

  // For files of a tier, when another file's data is read from them.
  const std::string* accessToken = nullptr;
  uint64_t tokenExpiryMs = 0;
  bool forceRemote = false;  // not through memory that is shared with the server
  bool forceSealed = false;  // encrypt the data on its way, as the other file demands it
};

// For traces, as far as the name is known.
std::string FileName(const ReadArgs& args);

struct ReadOutcome {
  bool eof = false;             // fewer bytes than asked for
  uint32_t localBytesRead = 0;  // through this host's shared memory
};

// An operation, which waits or calls back: async/steps.h. Its result is the number of bytes read, 0
// at the end of the file, or a negative errno.
struct FileRead {
  ReadArgs args;
  ReadOutcome outcome = {};

  int Wait(VexClient& client);
  void Start(VexClient& client, DispatchCallback cb, void* arg);
};

// Reads a part of a chunk whose data has moved to the tier of its volume. An operation like
// FileRead; its result is 0 or an errno. The layer that knows tiers sets the functions when the
// library starts.
struct TieredRead {
  Inode* inode = nullptr;  // the caller holds it
  uint64_t offset = 0;     // in the file
  Fid chunk;
  ReadBuffers buffers;

  uint32_t count = 0;  // bytes read; fewer than asked for: the file ends there
  uint32_t localBytesRead = 0;

  static inline int (*wait)(VexClient& client, TieredRead* read) = nullptr;
  static inline void (*start)(VexClient& client, TieredRead* read, DispatchCallback cb,
                              void* arg) = nullptr;

  int Wait(VexClient& client) { return wait(client, this); }
  void Start(VexClient& client, DispatchCallback cb, void* arg) { start(client, this, cb, arg); }
};

// ---- What a FileRead consists of -------------------------------------------------------------

// One request: a part of a chunk. Chooses between shared memory and the network for each try, and
// sends again after a failed checksum or decryption. EMOVED2: the data is in the tier.
class ReadChunkOp : public FileServerOp {
 public:
  const ReadArgs* args = nullptr;
  Fid fid;
  ReadBuffers buffers;

  uint32_t count = 0;    // bytes read; fewer than asked for: the chunk ends there
  bool local = false;    // through shared memory
  uint32_t lblocks = 0;  // blocks of the file

 protected:
  int Prepare(VexClient& client) override;
  int PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) override;
  Next Inspect(VexClient& client, const ServerReply& outcome, int* err) override;
  int Finish(VexClient& client, int err) override;

 private:
  static int Receive(void* op, int length, bool hasRdmaPayload, int* numIov, iovec** iov);
  // Offers pages of the segment that the server may fill, if it is on this host or can reach them
  // by RDMA. False: the data has to come over the network.
  bool OfferPages(VexClient& client, const ServerChoice& server, ReadFileRequest* request);

  ReceivePlan plan_;
  int planError_ = 0;
  int checksumFailures_ = 0;
  int decryptFailures_ = 0;
  bool failedBefore_ = false;   // no shared memory then
  RpcBinding* rdma_ = nullptr;  // set when the server fills the pages by RDMA in this try
  std::shared_ptr<StagingPages::Lent> lent_;  // for this try
};

// Walks through a range, chunk by chunk and at most 65 pages at a time. offset() tells which
// chunk's id is needed next, Ask() what to request from it, and Take() takes the result.
class ReadWalk {
 public:
  // Nothing at or after `fileSize` is read. With `mayHaveGrown`, servers are asked for it, but a
  // hole there ends the file.
  ReadWalk(const ReadArgs& args, const FileLayout& layout, uint64_t fileSize, bool mayHaveGrown);

  bool done() const { return done_; }
  uint64_t offset() const { return offset_; }  // in the file
  // Null once the chunk that it names turned out to be gone.
  SecondaryFid* memo() const { return gone_.cid ? nullptr : args_.memo; }

  // False when there is nothing to request: the chunk is a hole, or the file ends before it.
  bool Ask(const ChunkFid& chunk, ReadBuffers* buffers);
  void Take(uint32_t count);
  // How much of the present request lies in the file, as far as its size is known.
  uint32_t KnownLength() const;
  // To be called after ESTALE: the chunk may have been cut off or replaced. True when it has to be
  // looked up again; false when that has already given this same chunk.
  bool MarkGone(const Fid& gone) { return args_.inode && std::exchange(gone_, gone) != gone; }

  int64_t bytesRead() const { return bytesRead_; }

 private:
  // Which of the caller's pieces holds this byte of the file.
  ptrdiff_t PieceAt(uint64_t offset) const {
    return static_cast<ptrdiff_t>(PageOf(offset) - PageOf(args_.startOff));
  }

  const ReadArgs& args_;
  const FileLayout layout_;
  const uint64_t fileSize_;
  const uint64_t end_;
  uint64_t offset_;
  uint64_t length_ = 0;  // of the present request
  int64_t bytesRead_ = 0;
  bool done_ = false;
  Fid gone_;  // the chunk that was gone at this offset
  // Receives the present request when the chunk's pages aren't the file's, because the chunk size
  // isn't a multiple of theirs.
  std::unique_ptr<uint8_t[]> own_;
  std::vector<iovec> ownIov_;
};

}  // namespace vexa::fs
