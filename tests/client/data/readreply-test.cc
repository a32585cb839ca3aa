// Replies to reads: all forms in which data can come, and numbers that don't fit.

#include "fs/client/fileclient/cc/data/readreply.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <functional>
#include <string>

#include "fs/common/compressor.h"
#include "fs/common/security.h"
#include "fs/common/xorcrc32.h"
#include "fs/proto/fileserver.pb.h"
#include "tests/support/storedfile.h"

namespace vexa::fs {
namespace {

// Builds replies to reads in various forms and checks what PlanReceive and TakeReadData make of
// them. An Exchange plays both sides: its constructor makes the content, the client's buffers and
// the reply, Receive moves the payload, and IsRight compares the buffer with the content. Tests
// alter the reply, the payload or the buffers between construction and Receive. With RDMA the data
// is in its pages before the plan is made; otherwise the plan comes first and says where the bytes
// go.
struct Form {
  const char* name;
  int compressor = -1;
  bool sealed = false;
  bool local = false;
  bool rdma = false;
};
// Tests pick forms 0 and 2 by position, so new ones belong at the end.
constexpr Form kForms[] = {
    {"plain"},
    {"lzf", CompressionType::LZF},
    {"lz4", CompressionType::LZ4},
    {"zlib", CompressionType::ZLIB},
    {"sealed", -1, true},
    {"sealed lz4", CompressionType::LZ4, true},
    {"local", -1, false, true},
    {"local lz4", CompressionType::LZ4, false, true},
    {"rdma", -1, false, false, true},
    {"rdma lz4", CompressionType::LZ4, false, false, true},
    {"rdma sealed", -1, true, false, true},
    {"rdma sealed lz4", CompressionType::LZ4, true, false, true},
};

// The part of a file that was asked for. `have` bytes of it exist.
struct Range {
  uint64_t start;
  uint32_t length;
  uint32_t have;
};

// One exchange: the reply that a server would make, and the buffers of a client.
class Exchange {
 public:
  // The order matters: MakeReply writes local blocks straight into the offered pages, whose number
  // depends on the buffers. The content is rounded up to whole pages because a compressed block
  // holds its full page, even if only part of it was asked for.
  Exchange(const Form& form, const Range& range)
      : form_(form), file_(test::SomeBytes(PagesIn(0, range.start + range.length) * kPageSize)) {
    // The buffer has exactly the asked-for size, so that ASan sees what goes beyond.
    buffer_.reset(new char[range.length]);
    memset(buffer_.get(), 0x5a, range.length);
    buffers = {iov_, fillIov(iov_, 70, buffer_.get(), range.start, range.length), range.start,
               range.length};
    EXPECT_TRUE(!form.local || plan.offered.AllocShm(buffers.numIov));
    // The extra page is for what sealing adds: 65536 bytes from offset 0 fill 8 pages, and the
    // overhead then goes into a ninth.
    EXPECT_TRUE(!form.rdma || plan.offered.AllocShm(buffers.numIov + 1));
    MakeReply(range);
  }

  // As the library does it, with the RPC layer in between.
  int Receive() {
    if (form_.rdma) {
      FillPages();
      const int err = PlanReceive(reply, buffers, 0, true, &plan);
      return err ? err : TakeReadData(reply, buffers, false, &plan);
    }
    const int length = static_cast<int>(payload.size());
    if (const int err = PlanReceive(reply, buffers, length, false, &plan)) return err;
    size_t at = 0;
    for (int i = 0; i < plan.numIov && at < payload.size(); ++i) {
      const size_t part = std::min(plan.iov[i].iov_len, payload.size() - at);
      memcpy(plan.iov[i].iov_base, payload.data() + at, part);
      at += part;
    }
    if (at < payload.size()) return EPROTO;
    return reply.status() ? reply.status() : TakeReadData(reply, buffers, false, &plan);
  }
  bool IsRight() const {
    // The count is checked first, since a larger one would make memcmp read past the buffer.
    return reply.count() <= buffers.length &&
           memcmp(buffer_.get(), file_.data() + buffers.startOff, reply.count()) == 0;
  }

  ReadFileResponse reply;
  std::string payload;
  ReadBuffers buffers;
  ReceivePlan plan;

 private:
  // As a server does it by RDMA.
  void FillPages() {
    // Sealed data begins at the start of the first page, other data at the offset that the buffers
    // give for it. Later pages are filled from 0.
    size_t start = form_.sealed ? 0 : buffers.StartIn(0);
    size_t at = 0;
    for (int i = 0; at < payload.size(); ++i, start = 0) {
      ASSERT_LT(i, plan.offered.size());
      const size_t part = std::min(kPageSize - start, payload.size() - at);
      memcpy(plan.offered.iov()[i].iov_base, payload.data() + at, part);
      at += part;
    }
  }

  void MakeReply(const Range& range) {
    reply.set_status(0);
    reply.set_count(range.have);
    reply.set_isremote(!form_.local);
    const uint64_t end = range.start + range.have;
    for (uint64_t at = range.start; at < end; at = (PageOf(at) + 1) * kPageSize) {
      const uint32_t start = OffsetInPage(at);
      const auto* const page = reinterpret_cast<const uint8_t*>(file_.data()) + at - start;
      char packed[kPageSize];
      const iovec out = {packed, sizeof packed};
      uint16_t length = 0;
      std::string bytes(file_, at, std::min<uint64_t>(kPageSize - start, end - at));
      // The first block stays plain, so that both kinds are in one reply.
      const bool compressed =
          form_.compressor >= 0 && (range.length <= kPageSize || at != range.start || start != 0);
      // For 65536 bytes at 0 the first block is plain and the other seven are packed; for 20000
      // bytes at 100 all three are packed. A read of at most a page has no plain block when a
      // compressor is set.
      if (compressed) {
        ASSERT_EQ(
            Compressor::Compress(form_.compressor, page, kPageSize, &out, 1, &length, nullptr), 0);
        bytes.assign(packed, length);
      }
      ReadResponseBlockInfo* const block = reply.add_blockinfo();
      block->set_length(static_cast<uint32_t>(bytes.size()));
      // The checksum covers the bytes as they are sent, so the compressed ones for a packed block,
      // and the offset within the page goes into it.
      block->set_crc(XorCrc32::Compute(bytes.data(), bytes.size(), start));
      if (compressed) {
        block->set_iscompressed(true);
        // LZF is sent without a type, so the receiver has to take a compressed block that names
        // none as LZF.
        if (form_.compressor != CompressionType::LZF) block->set_compressortype(form_.compressor);
      }
      if (form_.local) {
        // Each block has an offered page to itself, numbered like the blocks. A plain one lies at
        // its offset within the page, a packed one at 0.
        auto* const to =
            static_cast<char*>(plan.offered.iov()[reply.blockinfo_size() - 1].iov_base);
        memcpy(to + (compressed ? 0 : start), bytes.data(), bytes.size());
      } else {
        payload += bytes;
      }
    }
    // A reply without data gets neither a key nor an encrypted length, even in a sealed form.
    // Otherwise the payload is sealed as one piece, across the borders of blocks.
    if (!form_.sealed || payload.empty()) return;
    reply.mutable_datakey()->set_key(std::string(Security::kKeyLen, 'k'));
    std::string sealed(payload.size() + Security::kOverhead, '\0');
    int length = 0;
    ASSERT_EQ(Security::Encrypt(&reply.datakey(), reinterpret_cast<const uint8_t*>(payload.data()),
                                static_cast<int>(payload.size()),
                                reinterpret_cast<uint8_t*>(sealed.data()),
                                static_cast<int>(sealed.size()), &length),
              0);
    payload = sealed;
    reply.set_encryptedlength(static_cast<uint32_t>(length));
  }

  const Form form_;
  const std::string file_;
  std::unique_ptr<char[]> buffer_;
  // The longest list in these tests has 65 entries: 520192 bytes at 4097 end at 524289, one byte
  // into the 65th page.
  iovec iov_[70];
};

class ReadReply : public testing::Test {
 protected:
  // The largest RDMA exchange is offered 66 pages, so two of that size don't fit, and an Exchange
  // has to return its pages when it goes.
  static void SetUpTestSuite() { ASSERT_EQ(shmem.Init(100, 0, 0), 0); }
};

TEST_F(ReadReply, AllFormsGiveTheBytes) {
  const Range ranges[] = {
      {0, 65536, 65536},           // whole pages
      {8192, 524288, 524288},      //
      {100, 20000, 20000},         // begins and ends within pages
      {8191, 2, 2},                //
      {16384 + 4000, 1000, 1000},  // inside of one
      {0, 65536, 30001},           // the file ends there
      {5000, 65536, 3192},         // ... at the end of a page
      {5000, 65536, 0},            //
      {4097, 520192, 520192},      // 65 pages
  };
  for (const Form& form : kForms) {
    for (const Range& range : ranges) {
      Exchange exchange(form, range);
      EXPECT_EQ(exchange.Receive(), 0) << form.name << " at " << range.start;
      EXPECT_TRUE(exchange.IsRight()) << form.name << " at " << range.start;
    }
  }
}

// Data that is moved to a tier is read as it is stored.
TEST_F(ReadReply, BlocksCanStayCompressed) {
  for (const Form& form : kForms) {
    if (form.compressor < 0 || form.sealed || form.local) continue;
    for (const uint32_t room : {uint32_t{kPageSize}, 10u}) {
      Exchange exchange(form, {0, kPageSize, kPageSize});
      exchange.buffers.asStored = true;
      // The block must arrive still packed. An entry of 10 bytes is too short for it, and the
      // result has to be EPROTO instead of a block that is cut off.
      iovec whole = {exchange.buffers.iov[0].iov_base, room};
      exchange.buffers.iov = &whole;
      const std::string& stored = exchange.payload;
      ASSERT_LT(stored.size(), kPageSize);
      EXPECT_EQ(exchange.Receive(), room == kPageSize ? 0 : EPROTO) << form.name;
      EXPECT_EQ(memcmp(whole.iov_base, stored.data(), stored.size()) == 0, room == kPageSize);
    }
  }
}

TEST_F(ReadReply, PlainDataIsReceivedInPlace) {
  Exchange exchange(kForms[0], {100, 20000, 20000});
  ASSERT_EQ(PlanReceive(exchange.reply, exchange.buffers, 20000, false, &exchange.plan), 0);
  EXPECT_EQ(exchange.plan.iov, exchange.buffers.iov);
  EXPECT_EQ(exchange.plan.packed.size() + exchange.plan.sealed.size(), 0);
}

TEST_F(ReadReply, DamagedDataIsNoticed) {
  for (const Form& form : kForms) {
    Exchange exchange(form, {100, 20000, 20000});
    if (form.local) {
      static_cast<char*>(exchange.plan.offered.iov()[1].iov_base)[7] ^= 1;
    } else {
      exchange.payload[9000] ^= 1;
    }
    // Damage to sealed data shows when it is decrypted and gives EIO. In the other forms the
    // checksum catches it, and the result asks for another try.
    EXPECT_EQ(exchange.Receive(), form.sealed ? EIO : ErrServerRetry) << form.name;
  }
  // The checksum is right, but the block can't be unpacked.
  Exchange exchange(kForms[2], {0, 8192, 8192});
  // A read of one page has its only block packed, so unpacking is reached once the checksum is
  // made to match the new bytes.
  for (char& c : exchange.payload) c = '\x7f';
  exchange.reply.mutable_blockinfo(0)->set_crc(
      XorCrc32::Compute(exchange.payload.data(), exchange.payload.size(), 0));
  EXPECT_EQ(exchange.Receive(), ErrServerRetry);
}

// Whatever a number in the reply says, the result is an error or the right bytes, and no buffer is
// overrun.
TEST_F(ReadReply, NumbersThatDontFit) {
  using Change = std::function<void(ReadFileResponse*, uint32_t)>;
  const Change changes[] = {
      [](ReadFileResponse* r, uint32_t n) { r->set_count(n); },
      [](ReadFileResponse* r, uint32_t n) { r->set_encryptedlength(n); },
      [](ReadFileResponse* r, uint32_t n) { r->mutable_blockinfo(0)->set_length(n); },
      [](ReadFileResponse* r, uint32_t n) { r->mutable_blockinfo(1)->set_length(n); },
      [](ReadFileResponse* r, uint32_t n) {
        r->mutable_blockinfo(r->blockinfo_size() - 1)->set_length(n);
      },
      [](ReadFileResponse* r, uint32_t n) { r->mutable_blockinfo(1)->set_compressortype(n); },
      [](ReadFileResponse* r, uint32_t n) { r->mutable_blockinfo(1)->set_iscompressed(n % 2); },
      [](ReadFileResponse* r, uint32_t n) { r->set_isremote(n % 2); },
      [](ReadFileResponse* r, uint32_t n) {  // more blocks, or fewer
        // The limit of 5000 keeps the huge numbers from filling the memory with copies of a block.
        while (r->blockinfo_size() > static_cast<int>(std::min(n, 5000u))) {
          r->mutable_blockinfo()->RemoveLast();
        }
        while (r->blockinfo_size() < static_cast<int>(std::min(n, 5000u))) {
          *r->add_blockinfo() = r->blockinfo(0);
        }
      },
  };
  // Among these are values around the true ones, such as 8192 - 100 = 8092 for the first plain
  // block and 20000 for the count, others around the page size, and some that turn negative as
  // signed 32-bit numbers.
  const uint32_t numbers[] = {0,     1,     2,       3,          4,          31,    32,
                              33,    3807,  3808,    3809,       8091,       8092,  8093,
                              8191,  8192,  8193,    16384,      19999,      20000, 20001,
                              20032, 65536, 1 << 30, 0x7fffffff, 0x80000000, ~0u};
  for (const Form& form : kForms) {
    for (const Change& change : changes) {
      for (const uint32_t number : numbers) {
        Exchange exchange(form, {100, 20000, 20000});
        change(&exchange.reply, number);
        const int err = exchange.Receive();
        EXPECT_TRUE(err || exchange.IsRight())
            << form.name << " change " << &change - changes << " to " << number;
      }
    }
  }
}

}  // namespace
}  // namespace vexa::fs
