// Reads file data from the servers, past all caches.
#pragma once

#include <string>
#include <vector>

#include "fs/client/fileclient/cc/fidmap.h"
#include "fs/client/fileclient/cc/fileserver_call.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/readreply.h"

namespace vexa::fs {

struct ReadArgs {
  Inode* inode = nullptr;  // the caller holds it
  uint64_t startOff = 0;
  uint32_t length = 0;
  // One piece for each page that the range touches: see fillIov.
  iovec* iov = nullptr;
  int numIov = 0;
  SecondaryFid* memo = nullptr;
  bool readFromFid = false;  // the data of the inode's own id, whatever its layout
  bool forceSoftMount = false;
  bool skipCRCCheck = false;
  IdentityRef user = {};  // null: the thread's

  // Without an inode: the file itself, or a name in a directory.
  Fid fid = {};
  std::string name = {};
  uint64_t chunkSize = 0;
  InodeRef* opened = nullptr;  // receives the file, from the attributes in the reply
};

struct ReadOutcome {
  bool eof = false;             // fewer bytes than asked for
  uint64_t localBytesRead = 0;  // through this host's shared memory
};

// One request: a part of a chunk. Chooses between shared memory, RDMA and the network for each
// try, and sends again after a failed checksum or decryption.
class ReadChunkOp : public FileServerOp {
 public:
  Fid fid;
  const ReadArgs* args = nullptr;
  ReadBuffers buffers;

  uint32_t count = 0;  // bytes read; fewer than asked for: the chunk ends there
  bool local = false;

 protected:
  int Prepare(VexClient& client) override;
  int PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) override;
  Next Inspect(VexClient& client, const ServerReply& outcome, int* err) override;
  int Finish(VexClient& client, int err) override;

 private:
  static int Receive(void* op, int length, bool hasRdmaPayload, int* numIov, iovec** iov);

  ReceivePlan plan_;
  int crcFailures_ = 0;
  int decryptFailures_ = 0;
  bool triedBefore_ = false;  // then neither shared memory nor RDMA
};

// Walks a range chunk by chunk, for both roads: Next() says what to read, Take() takes the result.
class ReadWalk {
 public:
  ReadWalk(const ReadArgs& args, const FileLayout& layout, uint64_t fileSize);

  bool done() const { return done_; }
  const ChunkSlice& slice() const { return slice_; }
  uint64_t offset() const { return offset_; }  // in the file, of the slice
  ReadBuffers buffers() const;                 // of the slice
  void TakeHole();                             // fills it with zeros
  void TakeEof() { done_ = true; }
  void Take(uint32_t count);

  int64_t bytesRead() const { return bytesRead_; }

 private:
  const ReadArgs& args_;
  const FileLayout layout_;
  const uint64_t end_;
  uint64_t offset_;
  int iovStart_ = 0;
  int64_t bytesRead_ = 0;
  bool done_ = false;
  ChunkSlice slice_;
};

// Bytes read, 0 at the end of the file, or a negative errno. Waits.
int64_t ReadRPC(VexClient& client, const ReadArgs& args, ReadOutcome* outcome);

// The same without waiting. The completion runs exactly once and gets what ReadRPC returns;
// `args` and `outcome` stay valid until then. Work areas come from a slab in feread.cc.
void FileRead(VexClient& client, const ReadArgs* args, ReadOutcome* outcome, DispatchCallback cb,
              void* arg);

}  // namespace vexa::fs
