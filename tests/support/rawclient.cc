#include "tests/support/rawclient.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include "fs/proto/rpcheader.pb.h"

namespace vexa::test {
namespace {

constexpr size_t kPrefix = 11;

unsigned char Check(std::string_view bytes) {
  unsigned char sum = 0;
  for (const char byte : bytes) sum ^= static_cast<unsigned char>(byte);
  return sum;
}

}  // namespace

RawClient::RawClient(uint16_t port, const char* source)
    : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(port);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  if (source) {
    sockaddr_in from = {};
    from.sin_family = AF_INET;
    inet_pton(AF_INET, source, &from.sin_addr);
    bind(socket_, reinterpret_cast<sockaddr*>(&from), sizeof from);
  }
  connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address);
  const int on = 1;
  setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

RawClient::~RawClient() { close(socket_); }

void RawClient::Introduce(std::vector<uint32_t> addresses, uint32_t port, uint64_t id) {
  addresses_ = std::move(addresses);
  port_ = port;
  id_ = id;
}

uint32_t RawClient::Send(int program, int procedure, std::string_view body, std::string_view data) {
  fs::RpcHeader header;
  header.set_version(1);
  header.set_epoch(7);
  header.set_program_proc(program << 16 | procedure);
  header.set_sequence(++lastCall_);
  header.set_callid(lastCall_);
  header.set_request(true);
  header.set_connid(1);
  header.set_flags(0);
  for (const uint32_t address : addresses_) header.add_ipaddr(address);
  if (!addresses_.empty()) {
    header.set_port(port_);
    header.set_myid(id_);
  }
  const std::string head = header.SerializeAsString();
  const size_t total = kPrefix - 4 + head.size() + body.size() + data.size();
  std::string frame;
  for (const size_t byte :
       {total >> 24, total >> 16, total >> 8, total, head.size() >> 8, head.size(), body.size(),
        body.size() >> 8, body.size() >> 16, size_t{Check(head)}, size_t{Check(body)}}) {
    frame += static_cast<char>(byte);
  }
  frame.append(head).append(body).append(data);
  return Write(frame) ? lastCall_ : 0;
}

bool RawClient::Receive(Reply* reply) {
  unsigned char prefix[kPrefix];
  if (!Read(reinterpret_cast<char*>(prefix), kPrefix)) return false;
  const size_t total = prefix[0] << 24 | prefix[1] << 16 | prefix[2] << 8 | prefix[3];
  const size_t headLen = prefix[4] << 8 | prefix[5];
  const size_t bodyLen = prefix[6] | prefix[7] << 8 | prefix[8] << 16;
  if (total < kPrefix - 4 + headLen + bodyLen) return false;
  std::string head(headLen, '\0');
  reply->body.resize(bodyLen);
  reply->data.resize(total - (kPrefix - 4) - headLen - bodyLen);
  if (!Read(head.data(), headLen) || !Read(reply->body.data(), bodyLen) ||
      !Read(reply->data.data(), reply->data.size())) {
    return false;
  }
  fs::RpcHeader header;
  if (Check(head) != prefix[9] || Check(reply->body) != prefix[10] ||
      !header.ParseFromString(head) || header.request() || header.connid() != 1) {
    return false;
  }
  reply->program = static_cast<int>(header.program_proc() >> 16);
  reply->procedure = static_cast<int>(header.program_proc() & 0xffff);
  reply->callId = header.callid();
  reply->epoch = header.epoch();
  return true;
}

bool RawClient::ReceiveFrame(std::string* frame) {
  frame->resize(4);
  if (!Read(frame->data(), 4)) return false;
  size_t total = 0;
  for (const unsigned char byte : *frame) total = total << 8 | byte;
  frame->resize(4 + total);
  return Read(frame->data() + 4, total);
}

bool RawClient::Call(int program, int procedure, std::string_view body, std::string_view data,
                     Reply* reply) {
  const uint32_t id = Send(program, procedure, body, data);
  return id != 0 && Receive(reply) && reply->callId == id;
}

bool RawClient::Write(std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t count = send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
    if (count <= 0) return false;
    bytes.remove_prefix(count);
  }
  return true;
}

bool RawClient::Read(char* bytes, size_t count) {
  while (count > 0) {
    const ssize_t got = recv(socket_, bytes, count, 0);
    if (got <= 0) return false;
    bytes += got;
    count -= got;
  }
  return true;
}

}  // namespace vexa::test
