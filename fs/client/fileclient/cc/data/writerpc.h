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

// Hands out the bytes of a caller's pieces in their order. He has as many as are asked for.
class IovReader {
 public:
  explicit IovReader(const iovec* iov) : iov_(iov) {}

  // The next bytes, as far as they lie together and no more than `max`.
  iovec Next(size_t max);
  void Copy(uint8_t* to, size_t length);

 private:
  const iovec* iov_;
  size_t offset_ = 0;  // in the first one
};

// The data of a request as it goes over the wire: blocks of up to 8 KiB of the file, each with a
// checksum, compressed where that pays. They follow each other in the file.
class WriteBlocks {
 public:
  static constexpr uint32_t kMaxWireLen = 128 * 1024;
  static constexpr uint32_t kClusterSize = 64 * 1024;

  // Empties it, for data of this CompressionType and place in the chunk. `staysPlain`: servers
  // needn't try to compress it either.
  void Start(uint8_t compressorType, uint64_t offset, bool staysPlain = false);
  // Appends bytes of the file: within a cluster, all blocks are compressed or none is. They are
  // copied, or compressed, into pages of our own; with `byReference` they are sent from where they
  // lie unless they are compressed.
  void Add(IovReader* data, uint32_t length, bool compress, bool byReference);
  void Clear();
  // Before Clear: a server may still read the pages.
  void LeavePagesTo(std::shared_ptr<StagingPages::Lent> lent) { lent_ = std::move(lent); }

  // Fills the request's list of blocks, its place and length.
  void Describe(WriteFileRequest* request) const;
  // Tells a server that reaches the segment where the data lies. False when it isn't all there.
  bool DescribeShared(WriteFileRequest* request) const;
  // Whether the data is still what the checksums say, after a server said otherwise.
  bool VerifyCRCWriteReq(const Inode& file, const Fid& chunk) const;

  const std::vector<iovec>& pieces() const { return pieces_; }
  uint32_t wireLen() const { return wireLen_; }
  uint32_t fileBytes() const { return fileBytes_; }
  uint64_t offset() const { return offset_; }  // of the first byte, in the chunk
  uint64_t end() const { return offset_ + fileBytes_; }
  uint8_t compressorType() const { return compressorType_; }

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
  // From the `used_`th byte of our pages on; there are at least `length`.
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
  std::shared_ptr<StagingPages::Lent> lent_;  // null: nobody else has the pages
};

// Chooses between shared memory, RDMA and the network for each try. A success refreshes the file's
// attributes and, where its own server doesn't notice the write, has its time updated later.
class WriteChunkOp : public FileServerOp {
 public:
  Inode* inode = nullptr;  // the caller holds it
  Fid fid;                 // of the chunk
  uint64_t offsetInPrimary = 0;
  WriteBlocks* blocks = nullptr;
  const CredentialsMsg* creds = nullptr;
  bool isBuffered = false;  // the writer has gone on, so that nobody else has the data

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
  std::shared_ptr<StagingPages::Lent> lent_;  // with all tries in which the server uses our pages
  bool mayUseRdma_ = true;                    // in the first try only
  RpcBinding* rdma_ = nullptr;                // whose server fetches the data by RDMA in this try
};

}  // namespace vexa::fs
