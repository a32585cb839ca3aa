// The internals of the simulated devices, shared by both libraries.
#pragma once

#include <infiniband/verbs.h>
#include <sys/uio.h>

#include <cstdint>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

// The header wraps it in a macro.
#undef ibv_reg_mr

namespace vexa::sim {

constexpr int kMaxSge = 16;

// Guards everything here. The thread that serves the sockets holds it while working.
extern std::mutex core;

// True if a test wants this call to fail; errno is set then.
bool Fails(const char* function);

struct Device : ibv_device {
  std::vector<std::string> interfaces;
  ibv_context context = {};
  ibv_pd domain = {};
};
// Finds a device by the IPv4 address (in host order) of one of its interfaces; null if there is
// none.
Device* DeviceWithAddress(uint32_t ip);

class Wire;
struct QueuePair;

struct Completion {
  ibv_wc wc = {};
  QueuePair* qp = nullptr;
  int sendSlots = 0;  // slots that become free when this is polled
  int recvSlots = 0;
};

struct CompletionQueue : ibv_cq {
  std::deque<Completion> entries;
  bool armed = false;
};

struct Buffers {
  iovec iov[kMaxSge];
  int count = 0;
  uint32_t length = 0;
};

struct SendRequest {
  uint64_t id;
  ibv_wr_opcode opcode;
  bool signaled;
  ibv_wc_status fault;  // found when posting, but reported only in its turn
  Buffers local;
};

struct RecvRequest {
  uint64_t id;
  Buffers local;
};

struct QueuePair : ibv_qp {
  ibv_qp_cap cap = {};
  Wire* wire = nullptr;  // null: not connected
  std::deque<SendRequest> sends;
  std::deque<RecvRequest> recvs;
  int sendSlots = 0;  // in use
  int recvSlots = 0;
  int silent = 0;  // finished without a completion; the next completion frees their slots

  int PostSend(const ibv_send_wr& wr);
  int PostRecv(const ibv_recv_wr& wr);
  // Ends the oldest request.
  void SendDone(ibv_wc_status status);
  void RecvDone(ibv_wc_status status, uint32_t length);
  // From now on all requests end with an error; the oldest one with `first`.
  void Break(ibv_wc_status first = IBV_WC_WR_FLUSH_ERR);
};
QueuePair* CreateQueuePair(ibv_pd* pd, ibv_qp_init_attr* attr);
void DestroyQueuePair(QueuePair* qp);

// Whether the key allows this access to the memory. The address may come from a peer.
bool MayAccess(uint32_t key, uint64_t address, uint64_t length, int access);

// A socket that the serving thread watches.
struct Socket {
  virtual ~Socket() { Close(); }
  virtual void Ready(uint32_t events) = 0;
  void Watch();
  void Close();
  int fd = -1;
};

enum class Frame : uint32_t { Accept, Ready, Reject, Send, Write, Read, Data, Ack };

struct Header {
  Frame kind;
  uint32_t payload;  // number of bytes that follow
  uint32_t length;   // for reads: how many bytes to read
  uint32_t key;
  uint64_t address;
  uint32_t status;
};

// One connection between two queue pairs.
class Wire : public Socket {
 public:
  // Part of the connection manager. Both functions run under the lock.
  struct Owner {
    virtual ~Owner() = default;
    virtual void Arrived(const Header& header, const std::string& data) = 0;
    virtual void Gone() = 0;
  };

  Wire(int socket, Owner* owner);
  void Send(Header header, const Buffers& data);
  void Send(Frame kind, const std::string& data);
  void Ready(uint32_t events) override;
  void Break();

  QueuePair* qp = nullptr;

 private:
  struct Out {
    Header header;
    std::string own;
    Buffers data;
  };

  void Flush();
  void Receive();
  void Begin();
  void End();

  Owner* const owner_;
  std::deque<Out> out_;
  size_t written_ = 0;  // bytes of the first one

  Header in_ = {};
  size_t inHeader_ = 0;  // how many bytes of it have arrived
  std::string control_;
  Buffers target_;
  size_t received_ = 0;
  ibv_wc_status status_ = IBV_WC_SUCCESS;
};

extern int numIds;
extern bool hold;

}  // namespace vexa::sim
