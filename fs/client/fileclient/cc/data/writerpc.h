// Sends one buffer of written data to the server of its chunk.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/data/pagepool.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/inode.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"

namespace vexa::fs {

// Hands out the bytes of a caller's pieces in order. The caller must have as many bytes as are
// read.
class IovReader {
 public:
  explicit IovReader(const iovec* iov) : iov_(iov) {}

  // The next bytes without a gap, but no more than `max`.
  iovec Next(size_t max);
  void Copy(uint8_t* to, size_t length);

 private:
  const iovec* iov_;
  size_t offset_ = 0;  // in the first piece
};

// The data of a request as it is sent: blocks of up to 8 KiB of the file, each with a checksum, and
// compressed where that saves space. They follow each other in the file.
class WriteBlocks {
 public:
  static constexpr uint32_t kMaxWireLen = 128 * 1024;
  static constexpr uint32_t kClusterSize = 64 * 1024;

  // Empties it, for data with this CompressionType and place in the chunk. `staysPlain`: servers
  // needn't try to compress it either.
  void Start(uint8_t compressorType, uint64_t offset, bool staysPlain = false);
  // Appends bytes of the file. Within a cluster, either all blocks are compressed or none. The
  // bytes are copied or compressed into pages of our own. With `byReference`, bytes that aren't
  // compressed are sent from where they are.
  void Add(IovReader* data, uint32_t length, bool compress, bool byReference);
  void Clear();
  // The bytes of the file, if the data still matches its checksums.
  std::vector<uint8_t> Unpack() const;
  // To be called before Clear if a server may still read the pages.
  void LeavePagesTo(std::shared_ptr<StagingPages::Lent> lent) { lent_ = std::move(lent); }

  // Fills in the request's blocks, offset and length.
  void Describe(WriteFileRequest* request) const;
  // Describes the data for a server that can reach the segment. False when some of it is elsewhere
  // and, with `mayCopy`, the segment has no room for it.
  bool DescribeShared(WriteFileRequest* request, bool mayCopy);
  // After a server has reported a wrong checksum: whether the data here still matches.
  bool VerifyCRCWriteReq(const Inode& file, const Fid& chunk) const;

  const std::vector<iovec>& pieces() const { return pieces_; }
  uint32_t wireLen() const { return wireLen_; }
  uint32_t fileBytes() const { return fileBytes_; }
  uint64_t offset() const { return offset_; }  // of the first byte, in the chunk
  uint64_t end() const { return offset_ + fileBytes_; }
  bool IsLzf() const;         // or would be, if any block were compressed
  bool IsCompressed() const;  // some block is

 private:
  struct Block {
    uint32_t length = 0;  // on the wire
    uint32_t crc = 0;
    bool compressed = false;
    bool compressFailed = false;
  };

  bool AddCompressed(IovReader data, uint32_t length);
  void AddPlain(IovReader* data, uint32_t length, bool compressFailed, bool byReference);
  void AddPiece(void* start, size_t length);
  bool IsShared() const;
  void CopyToSegment();  // if it has room
  // The memory from the `used_`th byte of our pages on, with room for `length` bytes.
  uint8_t* Room(uint32_t length);

  uint8_t compressorType_ = 0;
  bool staysPlain_ = false;
  uint64_t offset_ = 0;
  uint32_t wireLen_ = 0;
  uint32_t fileBytes_ = 0;
  uint32_t used_ = 0;
  std::vector<Block> blocks_;
  std::vector<iovec> pieces_;
  StagingPages pages_;
  std::shared_ptr<StagingPages::Lent> lent_;  // null: only this has the pages
};

// Writes to a chunk. Chooses between shared memory, RDMA and the network for each try. A success
// refreshes the file's attributes. If the file's own server doesn't notice the write, the file's
// time is updated later. ENOSYS: the servers are older and know no compression but LZF.
class WriteChunkOp : public FileServerOp {
 public:
  Inode* inode = nullptr;  // the caller holds it
  Fid fid;                 // of the chunk
  uint64_t offsetInPrimary = 0;
  WriteBlocks* blocks = nullptr;
  const CredentialsMsg* creds = nullptr;
  bool isBuffered = false;  // the writer has continued, so only this buffer has the data

 protected:
  int Prepare(VexClient& client) override;
  int PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) override;
  Next Inspect(VexClient& client, const ServerReply& outcome, int* err) override;
  int Finish(VexClient& client, int err) override;

 private:
  int Encrypt(WriteFileRequest* request);
  // The server fetches the data from the segment. False when it can't.
  bool OfferByRdma(RpcBinding* binding, WriteFileRequest* request);

  StagingPages encrypted_;
  std::shared_ptr<StagingPages::Lent> lent_;  // lent to the server in each try that uses our pages
  bool mayUseRdma_ = true;                    // in the first try only
  RpcBinding* rdma_ = nullptr;  // set when the server fetches the data by RDMA in this try
};

}  // namespace vexa::fs
