// Sends one buffer of written data to the server of its chunk.
#pragma once

#include <vector>

#include "fs/client/fileclient/cc/fileserver_call.h"
#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/pagepool.h"

namespace vexa::fs {

// The data of a request as it goes over the wire: blocks of up to 8 KiB of the file, each with a
// checksum, compressed where that pays.
class WriteBlocks {
 public:
  static constexpr uint32_t kMaxWireLen = 128 * 1024;
  static constexpr int kMaxPieces = 64;

  explicit WriteBlocks(uint8_t compressorType) : compressorType_(compressorType) {}

  // Appends bytes of the file. `offset` is that in the chunk; the pieces don't cross pages of the
  // file. They are copied, or compressed, into pages of our own; with `byReference` uncompressed
  // ones are sent from where they lie. False when there is no room.
  bool Add(uint64_t offset, const iovec* iov, int numIov, uint32_t length, bool compress,
           bool byReference);
  void Clear();

  // Fills the request's list of blocks and its length.
  void Describe(WriteFileRequest* request) const;
  // Whether the data is still what the checksums say, after a server said otherwise.
  bool VerifyCRCWriteReq() const;

  const std::vector<iovec>& pieces() const { return pieces_; }
  uint32_t wireLen() const { return wireLen_; }
  uint32_t fileBytes() const { return fileBytes_; }
  uint8_t compressorType() const { return compressorType_; }
  bool allPagesFromShm() const;

 private:
  struct Block {
    uint32_t length = 0;  // on the wire
    uint32_t crc = 0;
    bool compressed = false;
    bool compressFailed = false;
    uint16_t firstPiece = 0;
  };
  const uint8_t compressorType_;
  uint32_t wireLen_ = 0;
  uint32_t fileBytes_ = 0;
  uint64_t firstOffset_ = 0;
  std::vector<Block> blocks_;
  std::vector<iovec> pieces_;
  StagingPages pages_;
};

// Chooses between shared memory, RDMA and the network for each try. A success refreshes the file's
// attributes and, when its last chunk was written, its modification time.
class WriteChunkOp : public FileServerOp {
 public:
  Inode* inode = nullptr;        // the caller holds it
  Fid fid;                       // of the chunk
  uint64_t offset = 0;           // in the chunk
  uint64_t offsetInPrimary = 0;  // in the file
  WriteBlocks* blocks = nullptr;

 protected:
  int Prepare(VexClient& client) override;
  int PrepareTry(VexClient& client, const ServerChoice& server, CallPayload* payload) override;
  Next Inspect(VexClient& client, const ServerReply& outcome, int* err) override;
  int Finish(VexClient& client, int err) override;

 private:
  StagingPages encrypted_;
  bool triedBefore_ = false;
};

}  // namespace vexa::fs
