// The inside of the simulated devices, shared by both libraries.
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

// Guards everything here. The thread that serves the sockets holds it while it works.
extern std::mutex core;

// True when a test wants this call to fail; errno is set then.
bool Fails(const char* function);

struct Device : ibv_device {
  std::vector<std::string> interfaces;
  ibv_context context = {};
  ibv_pd domain = {};
};
// By the IPv4 address of one of its interfaces, in host order; null without one.
Device* DeviceWithAddress(uint32_t ip);

class Wire;
struct QueuePair;

struct Completion {
  ibv_wc wc = {};
  QueuePair* qp = nullptr;
  int sendSlots = 0;  // that are free once somebody has polled this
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
  ibv_wc_status fault;  // found when it was posted; reported in its turn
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
  int silent = 0;  // done without a completion; the next one frees their slots

  int PostSend(const ibv_send_wr& wr);
  int PostRecv(const ibv_recv_wr& wr);
  // The oldest request is done.
  void SendDone(ibv_wc_status status);
  void RecvDone(ibv_wc_status status, uint32_t length);
  // From now on everything ends with an error; the oldest request with this one.
  void Break(ibv_wc_status first = IBV_WC_WR_FLUSH_ERR);
};
QueuePair* CreateQueuePair(ibv_pd* pd, ibv_qp_init_attr* attr);
void DestroyQueuePair(QueuePair* qp);

// Memory that a key opens for this access; the address may be anybody's.
bool MayAccess(uint32_t key, uint64_t address, uint64_t length, int access);

// What the serving thread watches.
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
  uint32_t payload;  // bytes that follow
  uint32_t length;   // of a read
  uint32_t key;
  uint64_t address;
  uint32_t status;
};

// One connection between two queue pairs.
class Wire : public Socket {
 public:
  // Of the connection manager. Both run under the lock.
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
  size_t written_ = 0;  // of the first

  Header in_ = {};
  size_t inHeader_ = 0;  // bytes of it that are there
  std::string control_;
  Buffers target_;
  size_t received_ = 0;
  ibv_wc_status status_ = IBV_WC_SUCCESS;
};

extern int numIds;
extern bool hold;

}  // namespace vexa::sim
