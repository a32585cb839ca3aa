// Two connected queue pairs of this process, made with the libraries' own functions.
#pragma once

#include <arpa/inet.h>
#include <rdma/rdma_cma.h>

#include <cstdio>
#include <cstdlib>
#include <string>

namespace vexa::sim {

// Connects two reliable queue pairs within one process. The constructor plays both ends in turn on
// a single thread, with one event channel for the listener and both ids. Expect follows each step
// that an event answers, so the sequence is fixed and an unexpected event aborts the process. The
// objects belong to the pair, and the destructor releases them.
class RawPair {
 public:
  struct Side {
    rdma_cm_id* id = nullptr;
    ibv_cq* cq = nullptr;
    ibv_mr* mr = nullptr;
  };

  // Uses the device with that address. `a` reads and writes the memory of `b`.
  RawPair(const char* ip, uint32_t depth, void* memoryOfA, void* memoryOfB, size_t size) {
    channel_ = rdma_create_event_channel();
    rdma_create_id(channel_, &listener_, nullptr, RDMA_PS_TCP);
    sockaddr_in any = Address("0.0.0.0", 7000);
    rdma_bind_addr(listener_, reinterpret_cast<sockaddr*>(&any));
    rdma_listen(listener_, 3);

    rdma_create_id(channel_, &a.id, nullptr, RDMA_PS_TCP);
    sockaddr_in to = Address(ip, 7000);
    rdma_resolve_addr(a.id, nullptr, reinterpret_cast<sockaddr*>(&to), 1000);
    Expect(RDMA_CM_EVENT_ADDR_RESOLVED);
    rdma_resolve_route(a.id, 1000);
    Expect(RDMA_CM_EVENT_ROUTE_RESOLVED);
    MakeQueuePair(&a, depth, memoryOfA, size, IBV_ACCESS_LOCAL_WRITE);
    rdma_conn_param param = {};
    param.private_data = "hello";
    param.private_data_len = 5;
    rdma_connect(a.id, &param);

    // The library creates this id for the incoming connection; b owns it from here, and the
    // destructor destroys it like that of a.
    b.id = Expect(RDMA_CM_EVENT_CONNECT_REQUEST);
    MakeQueuePair(&b, depth, memoryOfB, size,
                  IBV_ACCESS_LOCAL_WRITE | IBV_ACCESS_REMOTE_READ | IBV_ACCESS_REMOTE_WRITE);
    rdma_accept(b.id, &param);
    // Both ids report to the same channel, so one such event comes for each side, in whichever
    // order.
    Expect(RDMA_CM_EVENT_ESTABLISHED);
    Expect(RDMA_CM_EVENT_ESTABLISHED);
  }
  ~RawPair() {
    for (Side* const side : {&a, &b}) {
      rdma_disconnect(side->id);
      // The queue pair has to go before its completion queue, which can't be destroyed while a
      // queue pair still refers to it.
      rdma_destroy_qp(side->id);
      rdma_destroy_id(side->id);
      ibv_dereg_mr(side->mr);
      ibv_destroy_cq(side->cq);
    }
    rdma_destroy_id(listener_);
    rdma_destroy_event_channel(channel_);
  }
  RawPair(const RawPair&) = delete;
  RawPair& operator=(const RawPair&) = delete;

  // Waits for the next event, which has to be of this type. Returns its id.
  rdma_cm_id* Expect(rdma_cm_event_type type) {
    rdma_cm_event* event = nullptr;
    if (rdma_get_cm_event(channel_, &event) != 0 || event->event != type) {
      fprintf(stderr, "expected event %d, got %d\n", type, event ? event->event : -1);
      abort();
    }
    rdma_cm_id* const id = event->id;
    // Copied before the acknowledgement, which frees the event together with its private data.
    lastData.assign(static_cast<const char*>(event->param.conn.private_data),
                    event->param.conn.private_data_len);
    rdma_ack_cm_event(event);
    return id;
  }

  Side a, b;
  std::string lastData;  // private data of the last event

 private:
  static sockaddr_in Address(const char* ip, uint16_t port) {
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    inet_pton(AF_INET, ip, &address.sin_addr);
    return address;
  }
  static void MakeQueuePair(Side* side, uint32_t depth, void* memory, size_t size, int access) {
    // Sends and receives complete into this one queue. For a depth of 16 it is asked to hold 40
    // entries, against 16 sends and 4 receives requested below.
    side->cq = ibv_create_cq(side->id->verbs, static_cast<int>(2 * depth + 8), nullptr, nullptr, 0);
    ibv_qp_init_attr attr = {};
    attr.send_cq = attr.recv_cq = side->cq;
    attr.cap = {depth, 4, 2, 2, 0};
    attr.qp_type = IBV_QPT_RC;
    rdma_create_qp(side->id, side->id->pd, &attr);
    // The parentheses keep a macro of this name from being expanded, so the function itself is
    // called.
    side->mr = (ibv_reg_mr)(side->id->pd, memory, size, access);
  }

  rdma_event_channel* channel_ = nullptr;
  rdma_cm_id* listener_ = nullptr;
};

}  // namespace vexa::sim
