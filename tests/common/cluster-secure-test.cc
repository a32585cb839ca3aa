// The local cluster with sealing: tickets, authentication, session keys. The client's side is
// written here from the wire format.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <openssl/rand.h>
#include <sys/socket.h>
#include <unistd.h>

#include <fstream>

#include "fs/proto/programs.h"
#include "fs/proto/rpcheader.pb.h"
#include "fs/proto/security.pb.h"
#include "tests/support/cluster.h"

namespace vexa::test {
namespace {

// Talks to the cluster over a plain socket, sealing headers and bodies with AES-256-GCM, and tests
// which keys the servers accept. ReadTicket opens a ticket file and yields a user key and an
// encrypted ticket. Authenticate sends that ticket under the user key and gets back a session key,
// after which calls on that connection need only the session key and no ticket. Crypt does both
// directions of the sealing, and SealedClient::Call builds the frame around it and keeps the
// header of the last reply for the tests to look at.
constexpr size_t kOverhead = 32;

unsigned char* Bytes(const std::string& text) {
  return reinterpret_cast<unsigned char*>(const_cast<char*>(text.data()));
}

// Seals the text as IV, ciphertext and tag, or opens it; empty when it can't be opened.
std::string Crypt(const std::string& key, std::string text, bool seal) {
  std::string iv(16, '\0'), tag(16, '\0');
  // Empty text stays empty in both directions, so an absent ticket body or message takes no bytes
  // rather than 32.
  if (text.empty()) return "";
  if (seal) {
    RAND_bytes(Bytes(iv), 16);
  } else {
    // The 32 bytes are the IV and the tag, 16 each. Anything shorter would make the subtraction
    // below wrap around. A text of 40 bytes holds 8 bytes of ciphertext, starting at 16.
    if (text.size() < kOverhead) return "";
    iv = text.substr(0, 16);
    tag = text.substr(text.size() - 16);
    text = text.substr(16, text.size() - kOverhead);
  }
  EVP_CIPHER_CTX* const context = EVP_CIPHER_CTX_new();
  std::string out(text.size(), '\0');
  int length;
  EVP_CipherInit_ex(context, EVP_aes_256_gcm(), nullptr, nullptr, nullptr, seal);
  // GCM expects a 12-byte IV by default, so the length must be set after the cipher is chosen and
  // before the IV is given. That is why there are two init calls.
  EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_SET_IVLEN, 16, nullptr);
  EVP_CipherInit_ex(context, nullptr, nullptr, Bytes(key), Bytes(iv), seal);
  EVP_CipherUpdate(context, Bytes(out), &length, Bytes(text), static_cast<int>(text.size()));
  // Opening needs the tag before the final call, which checks it. When sealing, the tag exists
  // only after that call, so it is fetched below.
  if (!seal) EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_SET_TAG, 16, tag.data());
  const bool good = EVP_CipherFinal_ex(context, Bytes(out) + length, &length) == 1;
  if (seal) EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_GET_TAG, 16, tag.data());
  EVP_CIPHER_CTX_free(context);
  return !good ? "" : seal ? iv + out + tag : out;
}

// One blocking connection to a port on the loopback address. A call sends one request and waits
// for its reply, so an object can't have two requests under way.
class SealedClient {
 public:
  explicit SealedClient(uint16_t port) : socket_(socket(AF_INET, SOCK_STREAM, 0)) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address);
  }
  ~SealedClient() { close(socket_); }

  // Sends a request under `key`, and opens the reply with the session key that the reply brings, or
  // else with `key`. False when the connection ended.
  bool Call(const std::string& key, const std::string& ticket, int program, int procedure,
            const std::string& body, std::string* replyBody, const std::string& sessionKey = "") {
    fs::RpcHeader header;
    header.set_epoch(1);
    header.set_version(1);
    // The program takes the upper 16 bits and the procedure the lower ones, so 1000 and 1 give
    // 1000 * 65536 + 1.
    header.set_program_proc(program << 16 | procedure);
    header.set_sequence(++sequence_);
    header.set_callid(static_cast<uint32_t>(sequence_));
    header.set_request(true);
    header.set_connid(1);
    if (!sessionKey.empty()) header.mutable_sessionkey()->set_key(sessionKey);
    const std::string head = Crypt(key, header.SerializeAsString(), true);
    const std::string sealed = Crypt(key, body, true);
    // The total leaves out its own 4 bytes, so 11 of the 15 prefix bytes count.
    const size_t total = 11 + ticket.size() + head.size() + sealed.size();
    std::string frame;
    // The byte orders are mixed: the total and the header's size go high byte first, the ticket's
    // and body's sizes low byte first. A size of 300 is 01 2C for the header but 2C 01 00 for the
    // ticket.
    for (const size_t byte :
         {total >> 24, total >> 16, total >> 8, total, size_t{1}, ticket.size(), ticket.size() >> 8,
          ticket.size() >> 16, head.size() >> 8, head.size(), sealed.size(), sealed.size() >> 8,
          sealed.size() >> 16, size_t{0}, size_t{0}}) {
      frame += static_cast<char>(byte);
    }
    frame += ticket + head + sealed;
    send(socket_, frame.data(), frame.size(), MSG_NOSIGNAL);

    unsigned char prefix[15];
    if (recv(socket_, prefix, sizeof prefix, MSG_WAITALL) != sizeof prefix) return false;
    // Only the low two bytes of the length are used, so a reply must stay below 64 KiB. A length
    // of 256 leaves 245 bytes to read after the prefix.
    std::string rest((prefix[2] << 8 | prefix[3]) - 11, '\0');
    if (recv(socket_, rest.data(), rest.size(), MSG_WAITALL) < 0) return false;
    const size_t headLen = prefix[8] << 8 | prefix[9];
    // A reply without this mark is taken as plain bytes, with no key involved.
    const bool open = prefix[4] == 1;
    const std::string& replyKey = sessionKey.empty() ? key : sessionKey;
    reply_.ParseFromString(open ? Crypt(replyKey, rest.substr(0, headLen), false)
                                : rest.substr(0, headLen));
    *replyBody = open ? Crypt(replyKey, rest.substr(headLen), false) : rest.substr(headLen);
    return true;
  }

  const fs::RpcHeader& reply() const { return reply_; }

 private:
  const int socket_;
  uint64_t sequence_ = 0;
  fs::RpcHeader reply_;
};

class ClusterSecureTest : public testing::Test {
 protected:
  // The ticket file holds a name, which is skipped, and the sealed ticket in base64. The key file
  // holds hex digits for 16 bytes, which are doubled to fill the 32-byte AES key.
  fs::TicketAndKey ReadTicket(const std::string& path) {
    std::string half, name, text;
    std::ifstream(cluster_.home() + "/conf/keyfilekey") >> half;
    std::ifstream(path) >> name >> text;
    std::string key, sealed(text.size() / 4 * 3, '\0');
    for (size_t i = 0; i < half.size(); i += 2) {
      key += static_cast<char>(std::stoi(half.substr(i, 2), nullptr, 16));
    }
    // Decoding counts padding as zero bytes, so one byte is dropped below for each '='. Otherwise
    // the tag would be cut from the wrong place.
    EVP_DecodeBlock(Bytes(sealed), Bytes(text), static_cast<int>(text.size()));
    while (text.ends_with('=')) text.pop_back(), sealed.pop_back();
    fs::TicketAndKey ticket;
    EXPECT_TRUE(ticket.ParseFromString(Crypt(key + key, sealed, false)));
    return ticket;
  }

  // Returns the session key.
  std::string Authenticate(SealedClient* client, const fs::TicketAndKey& ticket) {
    fs::AuthenticationReq request;
    // The challenge is all ones, so adding 0x5eed to it wraps around to 0x5eed - 1, the answer
    // expected below.
    request.set_challenge(~uint64_t{0});
    std::string body;
    EXPECT_TRUE(client->Call(ticket.userkey().key(), ticket.encryptedticket(),
                             fs::SecureServerProgramId, fs::ChallengeResponseProc,
                             request.SerializeAsString(), &body));
    fs::AuthenticationResp response;
    EXPECT_TRUE(response.ParseFromString(body));
    EXPECT_EQ(response.status(), 0);
    EXPECT_EQ(response.challengeresponse(), 0x5eedu - 1);
    return response.sessionkey().key();
  }

  LocalCluster cluster_{{"--secure"}};
  std::string body_;
};

TEST_F(ClusterSecureTest, SealsAndRenews) {
  const fs::TicketAndKey ticket = ReadTicket(cluster_.home() + "/ticket");
  SealedClient client(cluster_.Port("fs0"));
  std::string key = Authenticate(&client, ticket);
  ASSERT_EQ(key.size(), 32u);
  ASSERT_TRUE(client.Call(key, "", 1000, 1, "hello", &body_));
  EXPECT_EQ(body_, "hello");

  // Another connection of the same client sends the ticket and uses the key that the client has.
  SealedClient second(cluster_.Port("fs0"));
  // The request is sealed with the ticket's user key and carries the session key in its header, so
  // Call opens the reply with the session key.
  ASSERT_TRUE(second.Call(ticket.userkey().key(), ticket.encryptedticket(), 1000, 1, "second",
                          &body_, key));
  EXPECT_EQ(body_, "second");
  ASSERT_TRUE(second.Call(key, "", 1000, 1, "third", &body_));
  EXPECT_EQ(body_, "third");

  cluster_.Order("renew");
  // The reply after the order still comes under the old key and brings the next one in its header.
  // Once the next key is in use, no further key is offered.
  ASSERT_TRUE(client.Call(key, "", 1000, 1, "next", &body_));
  const std::string next = client.reply().nextsessionkey().key();
  ASSERT_EQ(next.size(), 32u);
  ASSERT_TRUE(client.Call(next, "", 1000, 1, "renewed", &body_));
  EXPECT_EQ(body_, "renewed");
  EXPECT_FALSE(client.reply().has_nextsessionkey());
}

TEST_F(ClusterSecureTest, RefusesBadTickets) {
  cluster_.Order("ticket " + cluster_.home() + "/old alice -10");
  const fs::TicketAndKey old = ReadTicket(cluster_.home() + "/old");
  SealedClient client(cluster_.Port("zuve0"));
  ASSERT_TRUE(client.Call(old.userkey().key(), old.encryptedticket(), fs::SecureServerProgramId,
                          fs::ChallengeResponseProc, "", &body_));
  // The refusal is a reply of program 1, procedure 3, instead of the program that was called.
  EXPECT_EQ(client.reply().program_proc(), 1u << 16 | 3);

  SealedClient stranger(cluster_.Port("zuve0"));
  // With neither a ticket nor a key from the server, the connection ends without a reply. Both
  // attempts together leave two complaints.
  EXPECT_FALSE(stranger.Call(std::string(32, 'k'), "", 1000, 1, "hello", &body_));
  EXPECT_EQ(cluster_.TakeComplaints().size(), 2u);
}

}  // namespace
}  // namespace vexa::test
