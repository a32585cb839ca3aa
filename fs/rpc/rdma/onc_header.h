// The header in front of ONC calls and replies over RDMA (RFC 8166, version 1). It lists the
// chunks: pieces of the client's memory where the server fetches the data of the call, or puts that
// of the reply or the whole reply.
//
// These functions only read and write bytes. All numbers are big-endian words.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>

namespace vexa::fs {

enum rdma_proc : uint32_t { RDMA_MSG = 0, RDMA_NOMSG = 1, RDMA_DONE = 3, RDMA_ERROR = 4 };
enum rpcrdma_errcode : uint32_t { RDMA_ERR_VERS = 1, RDMA_ERR_BADHEADER = 2 };

struct OncSegment {
  uint32_t handle;  // the client's key
  uint32_t length;
  uint64_t offset;  // the client's address
};

// A run of segments in a received header.
struct OncChunk {
  const uint8_t* first = nullptr;
  int count = 0;
  int stride = 16;  // bytes from one to the next

  OncSegment at(int i) const;
  uint64_t length() const;  // of all segments
};

// The header of a call. The chunks point into the received bytes.
struct OncRdmaHeader {
  uint32_t xid = 0;
  uint32_t vers = 0;
  uint32_t type = 0;
  uint32_t size = 0;  // in bytes; the call follows
  OncChunk reads;
  OncChunk write;
  OncChunk reply;
};

// 0, or what to answer (rpcrdma_errcode); xid, vers and type are set when there are that many
// bytes. Headers that leave no room for a reply are refused, too: a reply begins at the same offset
// in its buffer as the call.
int OncParseRdmaHeader(const uint8_t* msg, uint32_t len, OncRdmaHeader* header);

struct OncReplyPlan {
  enum Form : uint8_t {
    kInline,      // header and reply in one message
    kWriteChunk,  // the data goes to the write chunk, the rest follows the header
    kReplyChunk,  // all goes to the reply chunk
    kError,       // there is no room for it
  };
  static constexpr uint32_t kMaxInline = 4096;  // most bytes that a client can receive

  Form form = kError;
  int segments = 0;         // the chunk's segments that are needed
  uint64_t chunkBytes = 0;  // that go to the chunk
  uint32_t size = 28;       // of the header
};

// For a reply whose first buffer has room for the call's header in front and then holds the head of
// the reply; the others hold data. The header of a reply is never longer than that of its call.
OncReplyPlan OncCalRdmaHeaderSize(const OncRdmaHeader& call, const iovec* iov, int iovlen);

// Writes the header of a reply, plan.size bytes, when everything has gone to the chunk.
void OncWriteRdmaHeader(const OncRdmaHeader& call, const OncReplyPlan& plan, uint32_t credits,
                        uint8_t* out);
// The answer to a header that can't be read. Returns its size.
uint32_t xdr_rdma_encode_error(const OncRdmaHeader& call, rpcrdma_errcode err, uint32_t credits,
                               uint8_t* out);

}  // namespace vexa::fs
