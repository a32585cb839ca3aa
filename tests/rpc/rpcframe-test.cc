// Frames as a peer reads them: split here by the byte offsets of the format.
#include <gtest/gtest.h>

#include <cerrno>
#include <cstring>
#include <numeric>

#include "fs/common/clock.h"
#include "fs/common/security.h"
#include "fs/proto/common.pb.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/rpc/rpcserver.h"

namespace vexa::fs {
namespace {

// Checks the bytes of RPC frames against the wire format, without using the library's own reader
// to split them. In the fixture, Format lets the binding write a request into wa_, Written joins
// the pending pieces, and TakeApart cuts them at fixed offsets and opens the header if it is
// sealed. Tests change wa_, info_ and the binding between calls of Format, and MakeSecure comes
// before whatever needs keys. The tests without the fixture check which prefixes are refused, and
// that frames and receive buffers give the same bytes however the transfer is split.
constexpr int kInstance = 9;

std::string KeyBytes(char fill) { return std::string(32, fill); }

std::string Open(const std::string& sealed, const std::string& key) {
  if (sealed.empty()) return "";
  std::string clear(sealed.size(), '\0');
  int len = 0;
  EXPECT_EQ(0, Security::Decrypt(
                   reinterpret_cast<const uint8_t*>(key.data()), 32,
                   reinterpret_cast<const uint8_t*>(sealed.data()), static_cast<int>(sealed.size()),
                   reinterpret_cast<uint8_t*>(clear.data()), static_cast<int>(clear.size()), &len));
  clear.resize(static_cast<size_t>(len));
  return clear;
}

// The order of the bytes doesn't matter, and no bytes give 0. For example, "ab" gives 0x61 ^ 0x62
// = 0x03.
uint8_t Xor(const std::string& bytes) {
  return std::accumulate(bytes.begin(), bytes.end(), uint8_t{0},
                         [](uint8_t sum, char c) { return sum ^ static_cast<uint8_t>(c); });
}

struct Parts {
  bool sealed = false;
  std::string ticket, header, body, data;  // as they are sent
  int headerCheck = 0, bodyCheck = 0;
  RpcHeader hdr;
};

Parts TakeApart(const std::string& frame, bool secure, const std::string& key = "") {
  const auto at = [&frame](size_t i) { return static_cast<uint8_t>(frame.at(i)); };
  Parts p;
  // The total length is big-endian and doesn't count its own four bytes: a frame of 41 bytes
  // begins with 0, 0, 0, 37.
  EXPECT_EQ(frame.size() - 4, at(0) << 24 | at(1) << 16 | at(2) << 8 | at(3));
  size_t i = 4;
  size_t ticketLen = 0;
  if (secure) {
    p.sealed = at(4) == 1;
    // Little-endian, unlike the total length. FramePrefix reads only the first two of these bytes;
    // taking the third as well makes a stray value there show up as a wrong ticket length.
    ticketLen = at(5) | at(6) << 8 | at(7) << 16;
    i = 8;
  }
  // The header's length is big-endian, but the message's below is little-endian: the bytes 1, 2, 3
  // stand for 0x030201.
  const size_t hdrLen = at(i) << 8 | at(i + 1);
  const size_t msgLen = at(i + 2) | at(i + 3) << 8 | at(i + 4) << 16;
  p.headerCheck = at(i + 5);
  p.bodyCheck = at(i + 6);
  i += 7;
  p.ticket = frame.substr(i, ticketLen);
  p.header = frame.substr(i + ticketLen, hdrLen);
  p.body = frame.substr(i + ticketLen + hdrLen, msgLen);
  // Data has no length field of its own; it is what the other parts leave of the frame.
  p.data = frame.substr(i + ticketLen + hdrLen + msgLen);
  EXPECT_TRUE(p.hdr.ParseFromString(p.sealed ? Open(p.header, key) : p.header));
  return p;
}

std::string Written(const RpcFrame& frame) {
  iovec iov[64];
  const int count = frame.Pending(iov, 64);
  std::string bytes;
  for (int i = 0; i < count; ++i) {
    bytes.append(static_cast<char*>(iov[i].iov_base), iov[i].iov_len);
  }
  // Nothing is advanced here, so a frame can be read repeatedly. The comparison would also show
  // pieces that didn't fit into the 64 entries.
  EXPECT_EQ(frame.Left(), bytes.size());
  return bytes;
}

class FrameTest : public testing::Test {
 protected:
  // One server serves the whole fixture; each test takes a binding from it and gives that back in
  // the destructor.
  static RpcServer& Server() {
    static RpcServer* const server =
        new RpcServer({.instance = kInstance, .serverIndex = 1, .hostId = 0x1234567890});
    return *server;
  }

  FrameTest() : binding_(*Server().rbi().AllocRpcBinding()) {
    binding_.epoch_ = 77;
    binding_.listenPort_ = 4321;
    message_.set_cid(5);
    message_.set_cinum(6);
    wa_.callBinding = &binding_;
    wa_.encryptMsg = false;
    wa_.call.program = 28;
    wa_.call.procedure = 22;
    wa_.call.request.msg = &message_;
    userKey_.set_key(KeyBytes('u'));
  }
  ~FrameTest() override { Server().rbi().Recycle(&binding_); }

  // From here on the user's key seals the frames, while the session key is only something that the
  // header can carry. Ticket and session key go out once a test sets their flags in info_.
  void MakeSecure() {
    binding_.secure_ = true;
    wa_.encryptMsg = true;
    info_.key = &userKey_;
    binding_.ticketAndKeyToUse_ = std::make_unique<TicketAndKey>();
    binding_.ticketAndKeyToUse_->set_encryptedticket("the sealed ticket");
    binding_.sessionKey_ = std::make_unique<Key>();
    binding_.sessionKey_->set_key(KeyBytes('s'));
  }
  // After this, the peer is known to accept clear bodies.
  void SettleHandshake() {
    RpcConnection* const conn = binding_.AddIp(IpAddr(0x0a000001), true);
    conn->connectState_ = ConnectState::Connected;
    conn->handshake_ = true;
    conn->peerCapabilities_ = kRpcTakesClearBody;
  }
  Parts Format() {
    // Writes the frame anew, so a test can change one field and call this again to see the
    // difference.
    EXPECT_EQ(0, binding_.FormatMsg(&wa_, info_));
    return TakeApart(Written(wa_.frame), binding_.secure_, userKey_.key());
  }

  RpcBinding& binding_;
  FidMsg message_;
  Key userKey_;
  RpcWorkArea wa_;
  RpcBinding::FrameInfo info_{.isRequest = true,
                              .doNotTimeout = false,
                              .withTicket = false,
                              .withSessionKey = false,
                              .key = nullptr,
                              .callId = 3,
                              .epoch = 77,
                              .sequence = 1ull << 40,
                              .connId = 8,
                              .peerCapabilities = 0};
};

TEST_F(FrameTest, PlainRequest) {
  const Parts p = Format();
  EXPECT_EQ(Xor(p.header), p.headerCheck);
  EXPECT_EQ(Xor(p.body), p.bodyCheck);
  EXPECT_EQ(message_.SerializeAsString(), p.body);
  EXPECT_EQ("", p.data);

  EXPECT_EQ(1u, p.hdr.version());
  EXPECT_EQ(77u, p.hdr.epoch());
  // The program is in the upper 16 bits and the procedure in the lower: 1,835,030.
  EXPECT_EQ(28u * 65536 + 22, p.hdr.program_proc());
  EXPECT_EQ(1ull << 40, p.hdr.sequence());
  EXPECT_EQ(3u, p.hdr.callid());
  EXPECT_EQ(8u, p.hdr.connid());
  EXPECT_TRUE(p.hdr.request());
  EXPECT_FALSE(p.hdr.has_donottimeout());
  EXPECT_EQ(1u, p.hdr.capabilities());
  // The peer uses these addresses to connect back; without them it uses the socket's address.
  IpAddr ips[RpcAddresses::kMaxIps];
  const int local = Server().addresses().GetLocalIpAddresses(ips, RpcAddresses::kMaxIps);
  EXPECT_EQ(local, p.hdr.ipaddr_size() + p.hdr.ipv6addr_size());
  // The port and the host id go along only if there are addresses to send.
  EXPECT_EQ(local > 0 ? 4321u : 0, p.hdr.port());
  EXPECT_EQ(local > 0 ? 0x1234567890u : 0, p.hdr.myid());
}

TEST_F(FrameTest, DataStaysWhereItIs) {
  char a[100], b[50];
  memset(a, 'a', sizeof a);
  memset(b, 'b', sizeof b);
  iovec iov[] = {{a, sizeof a}, {nullptr, 0}, {b, sizeof b}};
  wa_.call.request.iov = iov;
  wa_.call.request.iovlen = 3;
  const std::string both = std::string(100, 'a') + std::string(50, 'b');

  EXPECT_EQ(both, Format().data);
  iovec pending[8];
  // One piece holds the prefix, header and message, and each buffer with data is a piece of its
  // own; the empty one gives none. The equal pointers show that the data wasn't copied.
  ASSERT_EQ(3, wa_.frame.Pending(pending, 8));
  EXPECT_EQ(a, pending[1].iov_base);
  EXPECT_EQ(b, pending[2].iov_base);

  // Without a message, a single buffer is sent as the message, but several are sent as data.
  wa_.call.request.msg = nullptr;
  EXPECT_EQ(both, Format().data);
  wa_.call.request.iovlen = 1;
  const Parts lone = Format();
  EXPECT_EQ(std::string(100, 'a'), lone.body);
  EXPECT_EQ(Xor(lone.body), lone.bodyCheck);
  EXPECT_EQ("", lone.data);

  // The data of these requests is sent by RDMA.
  wa_.call.request.hasRdmaPayload = true;
  const Parts rdma = Format();
  EXPECT_EQ("", rdma.body + rdma.data);
  EXPECT_TRUE(rdma.hdr.hasrdmapayload());
}

TEST_F(FrameTest, SealedRequests) {
  MakeSecure();
  info_.withTicket = info_.withSessionKey = true;
  Parts p = Format();
  EXPECT_TRUE(p.sealed);
  EXPECT_EQ("the sealed ticket", p.ticket);
  EXPECT_EQ(KeyBytes('s'), p.hdr.sessionkey().key());
  EXPECT_EQ(message_.SerializeAsString(), Open(p.body, KeyBytes('u')));
  // Sealed parts leave both check bytes at 0.
  EXPECT_EQ(0, p.headerCheck | p.bodyCheck);

  info_.withTicket = info_.withSessionKey = false;
  p = Format();
  EXPECT_EQ("", p.ticket);
  EXPECT_FALSE(p.hdr.has_sessionkey());

  // A single buffer is sealed like a message; a long one doesn't fit into the work area.
  std::string text(5000, 'x');
  iovec iov = {text.data(), text.size()};
  wa_.call.request = {.iov = &iov, .iovlen = 1};
  EXPECT_EQ(text, Open(Format().body, KeyBytes('u')));

  // Frames that aren't sealed have the same form as the binding's other frames.
  wa_.encryptMsg = false;
  p = Format();
  EXPECT_FALSE(p.sealed);
  EXPECT_EQ(text, p.body);
}

TEST_F(FrameTest, BodyTravelsClearOnlyWhenThePeerTakesIt) {
  MakeSecure();
  // The request's consent isn't enough: until the peer has said that it takes clear bodies, the
  // body is sent sealed.
  wa_.call.request.encryptProtobuf = false;
  EXPECT_EQ(0u, Format().hdr.flags() & kRpcClearBody);

  SettleHandshake();
  const Parts p = Format();
  EXPECT_EQ(kRpcClearBody, p.hdr.flags() & kRpcClearBody);
  EXPECT_EQ(message_.SerializeAsString(), p.body);
  EXPECT_EQ(Xor(p.body), p.bodyCheck);
  EXPECT_FALSE(p.hdr.has_capabilities());

  wa_.call.request.encryptProtobuf = true;
  EXPECT_EQ(message_.SerializeAsString(), Open(Format().body, KeyBytes('u')));
}

TEST_F(FrameTest, AnnouncesTheNextSessionKeyWhenDue) {
  MakeSecure();
  binding_.connectState_ = ConnectState::Connected;
  binding_.sessionKeyServer_ = true;
  binding_.renewalEra_ = RpcBindingInstance::era() + 1000;
  EXPECT_FALSE(Format().hdr.has_nextsessionkey());

  binding_.renewalEra_ = 0;
  binding_.keyNum_ = 4;
  const Parts p = Format();
  EXPECT_EQ(32u, p.hdr.nextsessionkey().key().size());
  EXPECT_EQ(4u, p.hdr.keynum());
  // The next key is made once and repeated in further frames until the keys rotate.
  EXPECT_EQ(p.hdr.nextsessionkey().key(), Format().hdr.nextsessionkey().key());

  // The announced key becomes the current one, and the old one is kept as the previous. After that
  // no key is due, so frames announce none.
  binding_.RotateSessionKeys();
  EXPECT_EQ(p.hdr.nextsessionkey().key(), binding_.sessionKey_->key());
  EXPECT_EQ(KeyBytes('s'), binding_.prevSessionKey_->key());
  EXPECT_FALSE(Format().hdr.has_nextsessionkey());

  // There is no new key once the ticket has expired.
  binding_.renewalEra_ = 0;
  const auto expired = std::make_shared<Ticket>();
  expired->set_expirytime(1);
  binding_.rights_.ticket = expired;
  EXPECT_EQ(ETIME, binding_.FormatMsg(&wa_, info_));
}

TEST_F(FrameTest, RefusesWhatNoPeerCouldRead) {
  static char byte;
  iovec iov = {&byte, MaxMsgLenExtended};  // only its length matters
  wa_.call.request = {.iov = &iov, .iovlen = 1};
  // A single buffer is sent as the message, and a length equal to the limit is already too much.
  EXPECT_EQ(E2BIG, binding_.FormatMsg(&wa_, info_));

  // Two buffers are sent as data, and together they are one byte above MaxTotalLen.
  iovec huge[] = {{&byte, 1}, {&byte, MaxTotalLen}};
  wa_.call.request = {.iov = huge, .iovlen = 2};
  EXPECT_EQ(E2BIG, binding_.FormatMsg(&wa_, info_));

  MakeSecure();
  info_.withTicket = true;
  // The ticket's length has two bytes, so 65,535 is the most it can say.
  binding_.ticketAndKeyToUse_->set_encryptedticket(std::string(65536, 't'));
  wa_.call.request = {.msg = &message_};
  EXPECT_EQ(E2BIG, binding_.FormatMsg(&wa_, info_));
}

TEST(FramePrefix, ChecksLengths) {
  // The bytes are the total length (4), in secure frames the sealed flag and the ticket length (1
  // + 3), then the header length (2), message length (3) and two check bytes. The smallest total
  // is thus 7 + 10 = 17, with a header of 10 bytes; a message length of 1 already goes beyond it.
  // With 4 more bytes and a ticket of 1, it is 22, and a ticket of 2 doesn't fit.
  const struct {
    const char* name;
    bool secure;
    std::vector<uint8_t> bytes;
    int err;
  } cases[] = {
      {"smallest", false, {0, 0, 0, 17, 0, 10, 0, 0, 0, 1, 2}, 0},
      {"header too short", false, {0, 0, 0, 17, 0, 9, 0, 0, 0, 1, 2}, E2BIG},
      {"largest header", false, {0, 0, 4, 0, 2, 0, 0, 0, 0, 1, 2}, 0},
      {"header too long", false, {0, 0, 4, 0, 2, 1, 0, 0, 0, 1, 2}, E2BIG},
      {"body beyond the frame", false, {0, 0, 0, 17, 0, 10, 1, 0, 0, 1, 2}, E2BIG},
      {"frame too long", false, {0x82, 1, 0, 8, 0, 10, 0, 0, 0, 1, 2}, E2BIG},
      {"longest frame", false, {0x82, 1, 0, 7, 0, 10, 0, 0, 0, 1, 2}, 0},
      {"wake-up of old servers", false, {0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}, E2BIG},
      {"ticket", true, {0, 0, 0, 22, 1, 1, 0, 99, 0, 10, 0, 0, 0, 1, 2}, 0},
      {"ticket too long", true, {0, 0, 0, 22, 1, 2, 0, 0, 0, 10, 0, 0, 0, 1, 2}, E2BIG},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    FramePrefix prefix;
    EXPECT_EQ(c.err, prefix.Read(c.bytes.data(), c.secure));
  }
  FramePrefix prefix;
  const uint8_t bytes[] = {0, 4, 0, 0, 1, 0x34, 0x12, 99, 0, 10, 1, 2, 3, 4, 5};
  EXPECT_EQ(0, prefix.Read(bytes, true));
  EXPECT_TRUE(prefix.sealed);
  EXPECT_EQ(0x1234u, prefix.ticketLen);
  EXPECT_EQ(0x030201u, prefix.msgLen);
  // 262,144 - 11 - 4660 - 10 - 197,121 = 60,342. The 11 are the secure prefix without the length
  // field, and the 99 in the ticket length's third byte is ignored.
  EXPECT_EQ(0x40000u - 11 - 0x1234 - 10 - 0x030201, prefix.dataLen(true));
}

// However the socket splits the bytes, they are sent once and in order. On another connection, the
// frame starts from the beginning.
TEST(RpcFrame, GoesOutInAnyPieces) {
  std::string data = "0123456789abcdefghij";
  iovec iov[] = {{data.data(), 3}, {nullptr, 0}, {data.data() + 3, 9}, {data.data() + 12, 8}};
  RpcFrame frame;
  memcpy(frame.Start(4), "HEAD", 4);
  frame.Finish(4, "body", 4, iov, 4);
  const std::string whole = "HEADbody" + data;
  for (size_t piece = 1; piece <= whole.size(); ++piece) {
    frame.Rewind();
    for (size_t done = 0; done < whole.size(); done += piece) {
      EXPECT_EQ(whole.substr(done), Written(frame));
      // Advance returns the bytes that go beyond the frame. With pieces of 5, the last one starts
      // at 25 of 28 bytes, so 2 are left over.
      const size_t excess = done + piece > whole.size() ? done + piece - whole.size() : 0;
      EXPECT_EQ(excess, frame.Advance(piece));
    }
    EXPECT_EQ(0u, frame.Left());
    EXPECT_EQ(7u, frame.Advance(7));
  }
}

TEST(RpcIovReader, FillsBuffersInAnyPieces) {
  const std::string data = "0123456789abcdefghij";
  for (size_t piece = 1; piece <= data.size(); ++piece) {
    char a[3], b[12], c[5];
    iovec iov[] = {{a, 3}, {nullptr, 0}, {b, 12}, {c, 5}};
    RpcIovReader reader{iov, 4};
    for (size_t done = 0; done < data.size(); done += piece) {
      const std::string part = data.substr(done, piece);
      iovec room[4];
      // Room only names the places for the next bytes; Copy then fills the same places and moves
      // on. With pieces of 5, the first room is 3 bytes in a and 2 in b.
      const int count = reader.Room(part.size(), room, 4);
      size_t total = 0;
      for (int i = 0; i < count; ++i) total += room[i].iov_len;
      EXPECT_EQ(part.size(), total);
      EXPECT_EQ(part.size(),
                reader.Copy(reinterpret_cast<const uint8_t*>(part.data()), part.size()));
    }
    EXPECT_EQ(data, std::string(a, 3) + std::string(b, 12) + std::string(c, 5));
    // Once the buffers are full, further bytes are neither copied nor given room.
    EXPECT_EQ(0u, reader.Copy(reinterpret_cast<const uint8_t*>("x"), 1));
    iovec none[1];
    EXPECT_EQ(0, reader.Room(1, none, 1));
  }
}

}  // namespace
}  // namespace vexa::fs
