/*
 * Turns the header of a call into an OncRdmaHeader, decides how the reply travels, and writes the
 * reply's header. Parsing takes words from the front, with a length check before each step, and
 * keeps pointers to the segments instead of copies, so the received bytes must stay unchanged
 * while the header is in use. The plan picks the write chunk, the reply chunk or one inline
 * message and works out the header's size. The writer then relies on that plan and checks no
 * bounds.
 */
#include "fs/rpc/rdma/onc_header.h"

#include <endian.h>

#include <algorithm>
#include <cstring>

namespace vexa::fs {
namespace {

constexpr uint32_t kVersion = 1;
constexpr uint32_t kWord = 4;
constexpr uint32_t kSegment = 16;
// For calls. The rest of a buffer of 4 KiB has room for every reply of a known length.
constexpr uint32_t kMaxHeader = 3584;

uint32_t Word(const uint8_t* bytes) {
  uint32_t word;
  memcpy(&word, bytes, kWord);
  return be32toh(word);
}

uint64_t xdr_decode_hyper(const uint8_t* bytes) {
  return uint64_t{Word(bytes)} << 32 | Word(bytes + kWord);
}

// Takes words and segments from the front, as long as there are any.
class Reader {
 public:
  Reader(const uint8_t* start, uint32_t len) : next_(start), left_(len) {}

  bool Take(uint32_t* word) {
    if (left_ < kWord) return false;
    *word = Word(next_);
    return Skip(kWord);
  }
  bool Skip(uint64_t len) {
    if (left_ < len) return false;
    next_ += len;
    left_ -= static_cast<uint32_t>(len);
    return true;
  }
  // A counted array of segments.
  bool Take(OncChunk* chunk) {
    uint32_t count;
    if (!Take(&count)) return false;
    chunk->first = next_;
    // The product is 64 bits wide: in 32 bits, a count of 0x10000000 would give 0 bytes and pass.
    // `count` is set only when all segments are there, so at() stays within the message for
    // indexes below it.
    if (!Skip(uint64_t{count} * kSegment)) return false;
    chunk->count = static_cast<int>(count);
    return true;
  }
  // Read chunks: each has its word "another one", its position, and a segment.
  bool TakeList(OncChunk* chunk) {
    uint32_t more;
    while (Take(&more)) {
      if (more == 0) return true;
      if (more != 1 || !Skip(kWord)) return false;
      if (!chunk->first) chunk->first = next_;
      // From one segment to the next there are 16 bytes of segment, the next word "another one"
      // and a position: 24 in all. So the segments of all read chunks form one run, whatever their
      // positions, which are skipped.
      chunk->stride = 2 * kWord + kSegment;
      if (!Skip(kSegment)) return false;
      ++chunk->count;
    }
    return false;
  }
  const uint8_t* next() const { return next_; }

 private:
  const uint8_t* next_;
  uint32_t left_;
};

class Writer {
 public:
  explicit Writer(uint8_t* out) : next_(out) {}

  void Put(uint32_t word) {
    const uint32_t big = htobe32(word);
    memcpy(next_, &big, kWord);
    next_ += kWord;
  }
  // The segments with what has been written to each.
  void Put(const OncChunk& chunk, int count, uint64_t bytes) {
    Put(1);
    Put(static_cast<uint32_t>(count));
    for (int i = 0; i < count; ++i) {
      const OncSegment segment = chunk.at(i);
      // Fills the segments in order: 5000 bytes in two segments of 4096 are reported as 4096 and
      // 904.
      const auto written = static_cast<uint32_t>(std::min<uint64_t>(segment.length, bytes));
      bytes -= written;
      Put(segment.handle);
      Put(written);
      Put(static_cast<uint32_t>(segment.offset >> 32));
      Put(static_cast<uint32_t>(segment.offset));
    }
  }

 private:
  uint8_t* next_;
};

// How many segments this many bytes need; 0 when they don't fit.
int SegmentsFor(const OncChunk& chunk, uint64_t bytes) {
  for (int i = 0; i < chunk.count; ++i) {
    const uint32_t length = chunk.at(i).length;
    if (bytes <= length) return i + 1;
    bytes -= length;
  }
  return 0;
}

// Whether the last `count` bytes are zeros.
bool EndsWithZeros(const iovec* iov, int iovlen, uint64_t count) {
  for (int i = iovlen; i-- > 0 && count > 0;) {
    const auto* const bytes = static_cast<const uint8_t*>(iov[i].iov_base);
    for (size_t at = iov[i].iov_len; at-- > 0 && count > 0; --count) {
      if (bytes[at] != 0) return false;
    }
  }
  return true;
}

}  // namespace

OncSegment OncChunk::at(int i) const {
  const uint8_t* const bytes = first + i * stride;
  return {Word(bytes), Word(bytes + kWord), xdr_decode_hyper(bytes + 2 * kWord)};
}

uint64_t OncChunk::length() const {
  uint64_t sum = 0;
  for (int i = 0; i < count; ++i) sum += at(i).length;
  return sum;
}

int OncParseRdmaHeader(const uint8_t* msg, uint32_t len, OncRdmaHeader* header) {
  *header = {};
  Reader reader(msg, len);
  uint32_t credit;
  if (!reader.Take(&header->xid) || !reader.Take(&header->vers) || !reader.Take(&credit) ||
      !reader.Take(&header->type)) {
    return RDMA_ERR_BADHEADER;
  }
  if (header->vers != kVersion) return RDMA_ERR_VERS;
  // Calls that are completely in the client's memory aren't served.
  if (header->type != RDMA_MSG) return RDMA_ERR_BADHEADER;
  uint32_t there;
  if (!reader.TakeList(&header->reads) || !reader.Take(&there) || there > 1) {
    return RDMA_ERR_BADHEADER;
  }
  // One write chunk is enough for every call.
  if (there && (!reader.Take(&header->write) || !reader.Take(&there) || there != 0)) {
    return RDMA_ERR_BADHEADER;
  }
  if (!reader.Take(&there) || there > 1 || (there && !reader.Take(&header->reply))) {
    return RDMA_ERR_BADHEADER;
  }
  // That is 28 bytes without chunks, 36 + 16 per segment with just a write chunk, and 24 more for
  // each read segment.
  header->size = static_cast<uint32_t>(reader.next() - msg);
  if (header->size > kMaxHeader) return RDMA_ERR_BADHEADER;
  return 0;
}

OncReplyPlan OncCalRdmaHeaderSize(const OncRdmaHeader& call, const iovec* iov, int iovlen) {
  OncReplyPlan plan;
  // Also the way to an error reply: with no buffers, the plan stays kError.
  if (iovlen < 1 || iov[0].iov_len < call.size) return plan;
  const uint64_t head = iov[0].iov_len - call.size;
  uint64_t data = 0;
  for (int i = 1; i < iovlen; ++i) data += iov[i].iov_len;

  if (call.write.count > 0 && data > 0) {
    // The chunk may end where the data does, without the bytes that fill up its last word.
    const uint64_t room = call.write.length();
    // Example: 8 bytes of data for a chunk of 5. 8 is a multiple of 4 and 3 bytes are too many; if
    // those 3 are zeros, only 5 bytes go to the chunk.
    const bool isPadded = data > room && data % kWord == 0 && data - room < kWord &&
                          EndsWithZeros(iov + 1, iovlen - 1, data - room);
    plan.chunkBytes = isPadded ? room : data;
    plan.segments = SegmentsFor(call.write, plan.chunkBytes);
    // Seven words are there without chunks; the word that announces the chunk and its count make
    // it 36.
    const uint32_t size = 36 + kSegment * static_cast<uint32_t>(plan.segments);
    // The head still goes inline, so it must fit beside the header. `form` is still kError here.
    if (plan.segments == 0 || size + head > OncReplyPlan::kMaxInline) return plan;
    plan.form = OncReplyPlan::kWriteChunk;
    plan.size = size;
  } else if (call.reply.count > 0 && head + data > 0) {
    plan.chunkBytes = head + data;
    plan.segments = SegmentsFor(call.reply, plan.chunkBytes);
    if (plan.segments == 0) return plan;
    plan.form = OncReplyPlan::kReplyChunk;
    // The word that announces the chunk takes the place of the 0 that would end the header, so
    // only the count is added to 28.
    plan.size = 32 + kSegment * static_cast<uint32_t>(plan.segments);
  } else if (plan.size + head + data <= OncReplyPlan::kMaxInline) {
    plan.form = OncReplyPlan::kInline;
  }
  return plan;
}

void OncWriteRdmaHeader(const OncRdmaHeader& call, const OncReplyPlan& plan, uint32_t credits,
                        uint8_t* out) {
  Writer writer(out);
  writer.Put(call.xid);
  writer.Put(call.vers);
  writer.Put(credits);
  writer.Put(plan.form == OncReplyPlan::kError        ? RDMA_ERROR
             : plan.form == OncReplyPlan::kReplyChunk ? RDMA_NOMSG
                                                      : RDMA_MSG);
  // No read chunks. Then comes the write list, ended by a 0, and then the reply chunk or a 0.
  writer.Put(0);
  if (plan.form == OncReplyPlan::kWriteChunk)
    writer.Put(call.write, plan.segments, plan.chunkBytes);
  writer.Put(0);
  if (plan.form == OncReplyPlan::kReplyChunk) {
    writer.Put(call.reply, plan.segments, plan.chunkBytes);
  } else {
    writer.Put(0);
  }
}

uint32_t xdr_rdma_encode_error(const OncRdmaHeader& call, rpcrdma_errcode err, uint32_t credits,
                               uint8_t* out) {
  Writer writer(out);
  writer.Put(call.xid);
  writer.Put(call.vers);
  writer.Put(credits);
  writer.Put(RDMA_ERROR);
  writer.Put(err);
  // For RDMA_ERR_VERS the lowest and the highest version follow, both 1, which makes 28 bytes
  // instead of 20.
  if (err != RDMA_ERR_VERS) return 5 * kWord;
  writer.Put(kVersion);
  writer.Put(kVersion);
  return 7 * kWord;
}

}  // namespace vexa::fs
