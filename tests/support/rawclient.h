// A client for clear frames on a plain blocking socket, written from the wire format. Tests of the
// local cluster use it, and benchmarks of remote calls as their baseline. One thread at a time.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vexa::test {

class RawClient {
 public:
  struct Reply {
    int program = 0;  // 1 for a rejection; the procedure then tells why
    int procedure = 0;
    uint32_t callId = 0;
    uint32_t epoch = 0;
    std::string body;
    std::string data;
  };

  // Connects to a port of the loopback interface, from an address such as "127.1.0.5" if one is
  // given.
  explicit RawClient(uint16_t port, const char* source = nullptr);
  ~RawClient();
  RawClient(const RawClient&) = delete;
  RawClient& operator=(const RawClient&) = delete;

  // Later requests contain these addresses, listen port and host id of the sender.
  void Introduce(std::vector<uint32_t> addresses, uint32_t port, uint64_t id);

  // Returns the call id; 0 when the connection broke.
  uint32_t Send(int program, int procedure, std::string_view body, std::string_view data = {});
  // False when the connection ended, or the frame is malformed.
  bool Receive(Reply* reply);
  // The bytes of the next frame as they came.
  bool ReceiveFrame(std::string* frame);
  // Send and Receive, for one call at a time.
  bool Call(int program, int procedure, std::string_view body, std::string_view data, Reply* reply);

  // Send and receive bytes as they are.
  bool Write(std::string_view bytes);
  bool Read(char* bytes, size_t count);

  // Returns the status in the response; -1 when there was no reply, or a rejection.
  template <typename Request, typename Response>
  int Ask(int program, int procedure, const Request& request, Response* response,
          std::string_view data = {}, std::string* replyData = nullptr) {
    Reply reply;
    if (!Call(program, procedure, request.SerializeAsString(), data, &reply) ||
        reply.program != program || !response->ParseFromString(reply.body)) {
      return -1;
    }
    if (replyData) *replyData = std::move(reply.data);
    return response->status();
  }

 private:
  int socket_;
  uint32_t lastCall_ = 0;
  std::vector<uint32_t> addresses_;
  uint32_t port_ = 0;
  uint64_t id_ = 0;
};

}  // namespace vexa::test
