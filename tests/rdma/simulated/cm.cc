// librdmacm: ids, their events, and how connections are made.
#include <arpa/inet.h>
#include <fcntl.h>
#include <rdma/rdma_cma.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <memory>

#include "tests/rdma/simulated/core.h"

namespace vexa::sim {
namespace {

// The maximum size of private data. The peer sees the message, filled up with zeros to this size.
constexpr size_t kRequestData = 56;
constexpr size_t kReplyData = 196;

// Used with the lock core: rdma_ack_cm_event notifies, and rdma_destroy_id waits. The object is
// never deleted, so threads that still run at exit can use it.
std::condition_variable& acknowledged = *new std::condition_variable;

// Owns the private data to which the base struct just points. It is created in Tell and deleted
// when it is acknowledged, or together with its id if nobody has read it.
struct Event : rdma_cm_event {
  std::string data;
};

// The descriptor of the base struct is an eventfd that is raised once for each event in the queue.
struct Channel : rdma_event_channel {
  std::deque<Event*> events;
};

// The first message on a new connection.
struct Hello {
  sockaddr_in from;
  sockaddr_in to;
  uint8_t data[kRequestData];
};

struct Id;

// A listening local socket that stands for the port of an id. Each connection to it becomes a new
// id.
struct Listener : Socket {
  explicit Listener(Id* id) : id(id) {}
  void Ready(uint32_t) override;
  Id* const id;
};

// Programs get a pointer to the base rdma_cm_id, which the functions below cast back. An id either
// listens or has a wire to its peer. On a connection the connecting side sends Hello, the other
// answers with Accept, and Ready confirms that, after which both sides have seen ESTABLISHED.
struct Id : rdma_cm_id, Wire::Owner {
  std::unique_ptr<Listener> listener;
  std::unique_ptr<Wire> wire;
  // Events that were handed out by rdma_get_cm_event and not yet acknowledged. The id has to stay
  // as long as there are any.
  int unacknowledged = 0;
  bool connected = false;

  void Attach(Device* device) {
    verbs = &device->context;
    pd = &device->domain;
  }
  void Tell(rdma_cm_event_type type, int status = 0, const std::string& data = {},
            Id* listenId = nullptr) {
    auto* const event = new Event();
    event->id = this;
    event->listen_id = listenId;
    event->event = type;
    event->status = status;
    event->data = data;
    // The pointer must refer to the event's own copy, as the string that was passed in may be gone
    // when the event is read.
    event->param.conn.private_data = event->data.data();
    event->param.conn.private_data_len = static_cast<uint8_t>(event->data.size());
    static_cast<Channel*>(channel)->events.push_back(event);
    eventfd_write(channel->fd, 1);
  }
  // Links the queue pair and the wire in both directions and makes the pair ready to send. The
  // accepting side does this in rdma_accept, the connecting side when Accept arrives.
  void Use() {
    auto* const pair = static_cast<QueuePair*>(qp);
    if (!pair) return;
    pair->state = IBV_QPS_RTS;
    pair->wire = wire.get();
    wire->qp = pair;
  }

  void Arrived(const Header& header, const std::string& data) override {
    if (header.kind == Frame::Accept) {
      connected = true;
      // Comes before Ready is sent, because the peer may start its traffic as soon as it has that.
      Use();
      wire->Send(Frame::Ready, {});
      Tell(RDMA_CM_EVENT_ESTABLISHED, 0, data);
    } else if (header.kind == Frame::Ready) {
      connected = true;
      Tell(RDMA_CM_EVENT_ESTABLISHED);
    } else {
      wire->Close();
      Tell(RDMA_CM_EVENT_REJECTED, 28, data);
    }
  }
  // Losing the peer means a disconnect once the connection stood, and before that a failed attempt
  // to connect.
  void Gone() override {
    Tell(connected ? RDMA_CM_EVENT_DISCONNECTED : RDMA_CM_EVENT_UNREACHABLE,
         connected ? 0 : -ETIMEDOUT);
    connected = false;
  }
};

// Ports belong to the network namespace, but are separate from those of TCP.
socklen_t PortName(uint16_t port, sockaddr_un* name) {
  *name = {};
  name->sun_family = AF_UNIX;
  // The first byte of the path stays zero, which gives an abstract name on Linux. Such names
  // belong to the network namespace and leave no file behind.
  const int len =
      snprintf(name->sun_path + 1, sizeof(name->sun_path) - 1, "simulated-rdma/%u", port);
  // In an abstract name each byte within the length counts, so the length has to be exact. For
  // port 20049 it is 2 + 1 + 20 = 23.
  return static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + 1 + static_cast<size_t>(len));
}

void Listener::Ready(uint32_t) {
  const int sock = accept4(fd, nullptr, nullptr, SOCK_CLOEXEC);
  if (sock < 0) return;
  // A peer that connects but sends no complete Hello can hold up this thread for a second at most
  // per receive.
  const timeval limit = {1, 0};
  setsockopt(sock, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof(limit));
  Hello hello;
  // The device follows from the address that was called, because a listener may be bound to all
  // addresses.
  Device* const device = recv(sock, &hello, sizeof(hello), MSG_WAITALL) == sizeof(hello)
                             ? DeviceWithAddress(ntohl(hello.to.sin_addr.s_addr))
                             : nullptr;
  if (!device) {
    close(sock);
    return;
  }
  auto* const fresh = new Id();
  ++numIds;
  fresh->channel = id->channel;
  fresh->context = id->context;
  fresh->ps = id->ps;
  fresh->Attach(device);
  // The two addresses change places, since the peer's destination is the local address here.
  memcpy(&fresh->route.addr.src_sin, &hello.to, sizeof(hello.to));
  memcpy(&fresh->route.addr.dst_sin, &hello.from, sizeof(hello.from));
  fresh->wire = std::make_unique<Wire>(sock, fresh);
  fresh->Tell(RDMA_CM_EVENT_CONNECT_REQUEST, 0,
              std::string(reinterpret_cast<char*>(hello.data), sizeof(hello.data)), id);
}

// Fills up with zeros, so that the receiver gets the full size whatever the length given.
std::string Padded(const rdma_conn_param& param, size_t size) {
  std::string data(static_cast<const char*>(param.private_data), param.private_data_len);
  data.resize(size);
  return data;
}

}  // namespace
}  // namespace vexa::sim

using namespace vexa::sim;

extern "C" {

rdma_event_channel* rdma_create_event_channel() {
  std::lock_guard lock(core);
  if (Fails("rdma_create_event_channel")) return nullptr;
  auto* const channel = new Channel();
  // As a semaphore, the eventfd gives one count per read, so that each read stands for one event.
  channel->fd = eventfd(0, EFD_SEMAPHORE | EFD_CLOEXEC);
  return channel;
}

void rdma_destroy_event_channel(rdma_event_channel* channel) {
  close(channel->fd);
  delete static_cast<Channel*>(channel);
}

int rdma_create_id(rdma_event_channel* channel, rdma_cm_id** id, void* context,
                   rdma_port_space space) {
  std::lock_guard lock(core);
  if (Fails("rdma_create_id")) return -1;
  auto* const fresh = new Id();
  ++numIds;
  fresh->channel = channel;
  fresh->context = context;
  fresh->ps = space;
  *id = fresh;
  return 0;
}

// Waits until all events that were read from this id are acknowledged.
int rdma_destroy_id(rdma_cm_id* cmId) {
  // The wait below releases this lock, without which no other thread could acknowledge.
  std::unique_lock lock(core);
  auto* const id = static_cast<Id*>(cmId);
  if (id->qp) {
    fprintf(stderr, "Simulated RDMA: an id is destroyed before its queue pair\n");
    abort();
  }
  // The wire and the listener go first, so that no new events arise while the queued ones are
  // removed.
  id->wire.reset();
  id->listener.reset();
  std::erase_if(static_cast<Channel*>(id->channel)->events, [id](Event* event) {
    if (event->id != id) return false;
    delete event;
    return true;
  });
  // Events already read still point to the id, and acknowledging them changes its counter. A
  // thread that destroys an id while holding an unacknowledged event of it waits forever.
  acknowledged.wait(lock, [id] { return id->unacknowledged == 0; });
  --numIds;
  delete id;
  return 0;
}

int rdma_bind_addr(rdma_cm_id* cmId, sockaddr* address) {
  std::lock_guard lock(core);
  if (Fails("rdma_bind_addr")) return -1;
  auto* const id = static_cast<Id*>(cmId);
  sockaddr_in want;
  memcpy(&want, address, sizeof(want));
  // Without an address the id gets no device, and Listener::Ready finds one for each connection.
  if (const uint32_t ip = ntohl(want.sin_addr.s_addr)) {
    Device* const device = DeviceWithAddress(ip);
    if (!device) {
      errno = ENODEV;
      return -1;
    }
    id->Attach(device);
  }
  auto listener = std::make_unique<Listener>(id);
  listener->fd = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  uint16_t port = ntohs(want.sin_port);
  const bool any = port == 0;
  // Port 0 asks for any free port, which is searched upwards from 40000. A port that was asked for
  // by number isn't replaced, and the call fails if it is taken.
  if (any) port = 40000;
  sockaddr_un name;
  socklen_t len = PortName(port, &name);
  while (bind(listener->fd, reinterpret_cast<sockaddr*>(&name), len) != 0) {
    if (!any || errno != EADDRINUSE) return -1;
    len = PortName(++port, &name);
  }
  // Stores the port that was really bound, for rdma_get_src_port.
  want.sin_port = htons(port);
  memcpy(&id->route.addr.src_sin, &want, sizeof(want));
  id->listener = std::move(listener);
  return 0;
}

int rdma_listen(rdma_cm_id* cmId, int backlog) {
  std::lock_guard lock(core);
  if (Fails("rdma_listen")) return -1;
  // The listener is made by rdma_bind_addr, which therefore has to be called before.
  Listener& listener = *static_cast<Id*>(cmId)->listener;
  if (listen(listener.fd, std::max(backlog, 64)) != 0) return -1;
  listener.Watch();
  return 0;
}

int rdma_resolve_addr(rdma_cm_id* cmId, sockaddr*, sockaddr* to, int) {
  std::lock_guard lock(core);
  if (Fails("rdma_resolve_addr")) return -1;
  auto* const id = static_cast<Id*>(cmId);
  memcpy(&id->route.addr.dst_sin, to, sizeof(sockaddr_in));
  // The system knows which local address is used to reach the peer.
  sockaddr_in from = {};
  socklen_t len = sizeof(from);
  const int sock = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  // Connecting a datagram socket sends nothing. It just makes the system choose a route, and with
  // it the local address.
  const bool found = connect(sock, to, sizeof(sockaddr_in)) == 0 &&
                     getsockname(sock, reinterpret_cast<sockaddr*>(&from), &len) == 0;
  close(sock);
  Device* const device = found ? DeviceWithAddress(ntohl(from.sin_addr.s_addr)) : nullptr;
  if (!device || Fails("address resolution")) {
    // A failure to resolve is reported by an event, and the call itself succeeds.
    id->Tell(RDMA_CM_EVENT_ADDR_ERROR, -ENODEV);
    return 0;
  }
  from.sin_port = 0;  // the port is chosen on connecting
  memcpy(&id->route.addr.src_sin, &from, sizeof(from));
  id->Attach(device);
  id->Tell(RDMA_CM_EVENT_ADDR_RESOLVED);
  return 0;
}

int rdma_resolve_route(rdma_cm_id* cmId, int) {
  std::lock_guard lock(core);
  if (Fails("rdma_resolve_route")) return -1;
  static_cast<Id*>(cmId)->Tell(RDMA_CM_EVENT_ROUTE_RESOLVED);
  return 0;
}

int rdma_create_qp(rdma_cm_id* id, ibv_pd* pd, ibv_qp_init_attr* attr) {
  std::lock_guard lock(core);
  if (Fails("rdma_create_qp")) return -1;
  // An id has a device once its address is resolved or it came with a connection request. The
  // protection domain has to belong to the same device.
  if (!id->verbs || pd->context != id->verbs) {
    errno = EINVAL;
    return -1;
  }
  id->qp = CreateQueuePair(pd, attr);
  return id->qp ? 0 : -1;
}

void rdma_destroy_qp(rdma_cm_id* id) {
  std::lock_guard lock(core);
  DestroyQueuePair(static_cast<QueuePair*>(id->qp));
  id->qp = nullptr;
}

int rdma_connect(rdma_cm_id* cmId, rdma_conn_param* param) {
  std::lock_guard lock(core);
  if (Fails("rdma_connect")) return -1;
  if (param->private_data_len > kRequestData) {
    errno = EINVAL;
    return -1;
  }
  auto* const id = static_cast<Id*>(cmId);
  Hello hello = {};
  memcpy(&hello.from, &id->route.addr.src_sin, sizeof(hello.from));
  memcpy(&hello.to, &id->route.addr.dst_sin, sizeof(hello.to));
  static uint16_t nextPort = 50000;
  // Ports for outgoing connections are counted up from 50000, and the chosen one is stored in the
  // id below.
  if (hello.from.sin_port == 0) hello.from.sin_port = htons(nextPort++);
  memcpy(&id->route.addr.src_sin, &hello.from, sizeof(hello.from));
  memcpy(hello.data, Padded(*param, kRequestData).data(), kRequestData);
  const int sock = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  sockaddr_un name;
  const socklen_t len = PortName(ntohs(hello.to.sin_port), &name);
  if (connect(sock, reinterpret_cast<sockaddr*>(&name), len) != 0 ||
      send(sock, &hello, sizeof(hello), MSG_NOSIGNAL) != sizeof(hello)) {
    close(sock);
    // If nobody listens on the port, the caller learns it from an event, as with a peer that
    // refuses.
    id->Tell(RDMA_CM_EVENT_REJECTED, 8);
    return 0;
  }
  // The wire takes over the socket once the Hello is sent, so frames can't get ahead of it. The
  // outcome comes later, through Arrived or Gone.
  id->wire = std::make_unique<Wire>(sock, id);
  return 0;
}

int rdma_accept(rdma_cm_id* cmId, rdma_conn_param* param) {
  std::lock_guard lock(core);
  if (Fails("rdma_accept")) return -1;
  auto* const id = static_cast<Id*>(cmId);
  // The peer may have gone since its request, and without a queue pair there is nothing to
  // connect.
  if (id->wire->fd < 0 || !id->qp) {
    errno = EINVAL;
    return -1;
  }
  // The queue pair has to be linked before Accept goes out, as the peer may send data right after
  // it. ESTABLISHED follows when its Ready arrives.
  id->Use();
  id->wire->Send(Frame::Accept, Padded(*param, kReplyData));
  return 0;
}

int rdma_reject(rdma_cm_id* cmId, const void*, uint8_t) {
  std::lock_guard lock(core);
  if (Fails("rdma_reject")) return -1;
  static_cast<Id*>(cmId)->wire->Send(Frame::Reject, {});
  return 0;
}

int rdma_disconnect(rdma_cm_id* cmId) {
  std::lock_guard lock(core);
  auto* const id = static_cast<Id*>(cmId);
  if (!id->qp) {
    errno = EINVAL;
    return -1;
  }
  auto* const pair = static_cast<QueuePair*>(id->qp);
  // The pair and the wire are unlinked on both sides before they are broken, so neither refers to
  // the other any more. An id that was never connected has no wire.
  pair->wire = nullptr;
  pair->Break();
  if (id->wire) {
    id->wire->qp = nullptr;
    id->wire->Break();
  }
  return 0;
}

int rdma_get_cm_event(rdma_event_channel* eventChannel, rdma_cm_event** out) {
  auto* const channel = static_cast<Channel*>(eventChannel);
  for (;;) {
    eventfd_t one;
    // Waits without the lock, since the threads that add events need it.
    if (eventfd_read(channel->fd, &one) != 0) return -1;
    std::lock_guard lock(core);
    if (Fails("rdma_get_cm_event")) return -1;
    if (channel->events.empty()) continue;  // the event was removed with its id
    Event* const event = channel->events.front();
    channel->events.pop_front();
    // Counted under the same lock that takes the event from the queue, so that rdma_destroy_id
    // can't miss it in between.
    ++static_cast<Id*>(event->id)->unacknowledged;
    *out = event;
    return 0;
  }
}

int rdma_ack_cm_event(rdma_cm_event* event) {
  std::lock_guard lock(core);
  --static_cast<Id*>(event->id)->unacknowledged;
  // Several threads may wait for different ids, so all are woken and each checks its own counter.
  acknowledged.notify_all();
  delete static_cast<Event*>(event);
  return 0;
}

// Both ports are returned in network byte order, as they are stored.
__be16 rdma_get_src_port(rdma_cm_id* id) { return id->route.addr.src_sin.sin_port; }
__be16 rdma_get_dst_port(rdma_cm_id* id) { return id->route.addr.dst_sin.sin_port; }

}  // extern "C"
