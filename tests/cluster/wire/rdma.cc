/*
 * Moves data to and from clients by RDMA, beside the socket connections. A client becomes known
 * when Heard() sees its number in a request; only then does the event thread in Serve() accept its
 * RDMA connection as a Link. Heard() then takes the client's key from later headers, while Tell()
 * puts the server's side into replies. Put() and Get() need both link and key, and drop the link
 * after an error. mutex_ guards the table of clients; each link has its own mutex for transfers,
 * so a slow one doesn't block the table.
 */
#include "tests/cluster/wire/rdma.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <infiniband/verbs.h>
#include <poll.h>
#include <rdma/rdma_cma.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "fs/proto/rdma.pb.h"
#include "fs/proto/rpcheader.pb.h"

namespace vexa::cluster {
namespace {

constexpr size_t kRoom = 1 << 20;  // for one transfer
constexpr uint32_t kMaxPieces = 128;
// So many replies carry the server's connection info after the first key on a new link.
constexpr int kFrames = 17;

}  // namespace

struct Rdma::Library {
  rdma_event_channel* events = rdma_create_event_channel();
  rdma_cm_id* listener = nullptr;

  // The listener goes first, so no new requests arrive during the draining. The loop ends because
  // Start() made the channel non-blocking.
  ~Library() {
    if (listener) rdma_destroy_id(listener);
    // Drop the requests that are still waiting.
    rdma_cm_event* event = nullptr;
    while (rdma_get_cm_event(events, &event) == 0) {
      // The id is read before the acknowledgement, which frees the event. Destroying an id waits
      // for its events to be acknowledged, hence this order.
      rdma_cm_id* const id = event->event == RDMA_CM_EVENT_CONNECT_REQUEST ? event->id : nullptr;
      rdma_ack_cm_event(event);
      if (id) rdma_destroy_id(id);
    }
    rdma_destroy_event_channel(events);
  }
};

// A client's connection. It is closed after its last use.
struct Rdma::Link {
  Link(rdma_cm_id* cmId, std::shared_ptr<Library> owner)
      : library(std::move(owner)), id(cmId), buffer(new char[kRoom]) {
    cq = ibv_create_cq(id->verbs, 2 * kMaxPieces, nullptr, nullptr, 0);
    ibv_qp_init_attr attr = {};
    attr.send_cq = attr.recv_cq = cq;
    attr.cap.max_send_wr = kMaxPieces;
    attr.cap.max_recv_wr = attr.cap.max_send_sge = attr.cap.max_recv_sge = 1;
    attr.qp_type = IBV_QPT_RC;
    rdma_create_qp(id, id->pd, &attr);
    // Registered once for all transfers, whose bytes are copied through it. RDMA reads need the
    // local write right. The parentheses keep a macro of that name from being expanded.
    mr = (ibv_reg_mr)(id->pd, buffer.get(), kRoom, IBV_ACCESS_LOCAL_WRITE);
  }
  ~Link() {
    rdma_disconnect(id);
    // The queue pair goes before the completion queue, which can't be destroyed while in use.
    rdma_destroy_qp(id);
    rdma_destroy_id(id);
    ibv_dereg_mr(mr);
    ibv_destroy_cq(cq);
  }

  int Transfer(ibv_wr_opcode opcode, const std::vector<RemotePiece>& pieces, uint32_t key)
      VEXA_REQUIRES(mutex) {
    // More pieces than this wouldn't fit into the send queue.
    if (pieces.empty() || pieces.size() > kMaxPieces) return EINVAL;
    std::vector<ibv_sge> entries(pieces.size());
    std::vector<ibv_send_wr> requests(pieces.size());
    size_t at = 0;
    for (size_t i = 0; i < pieces.size(); ++i) {
      // The pieces lie end to end in the buffer: lengths of 4096 and 100 start at 0 and 4096. The
      // caller keeps their sum within kRoom.
      entries[i] = {reinterpret_cast<uint64_t>(buffer.get() + at), pieces[i].length, mr->lkey};
      at += pieces[i].length;
      requests[i] = {};
      requests[i].sg_list = &entries[i];
      requests[i].num_sge = 1;
      requests[i].opcode = opcode;
      requests[i].wr.rdma.remote_addr = pieces[i].address;
      requests[i].wr.rdma.rkey = key;
      requests[i].next = i + 1 < pieces.size() ? &requests[i + 1] : nullptr;
    }
    // Only the last request reports success. A reliable connection completes requests in order, so
    // this one stands for all; a failed one reports itself in any case.
    requests.back().send_flags = IBV_SEND_SIGNALED;
    requests.back().wr_id = 1;
    ibv_send_wr* bad = nullptr;
    if (ibv_post_send(id->qp, requests.data(), &bad) != 0) return EIO;
    for (;;) {
      ibv_wc done;
      const int count = ibv_poll_cq(cq, 1, &done);
      if (count < 0 || (count > 0 && done.status != IBV_WC_SUCCESS)) return EIO;
      if (count > 0) return 0;
      std::this_thread::yield();
    }
  }

  const std::shared_ptr<Library> library;  // outlives the id
  rdma_cm_id* const id;
  ibv_cq* cq = nullptr;
  ibv_mr* mr = nullptr;
  fs::RdmaConnectInfo peer, mine;
  fs::Mutex mutex;  // one transfer at a time
  const std::unique_ptr<char[]> buffer;
};

bool Rdma::Start(uint16_t port, uint64_t serverId) {
  // Without an address there is no RDMA, which counts as success.
  if (address == 0 || running_) return true;
  serverId_ = serverId;
  port_ = port;
  library_ = std::make_shared<Library>();
  // Serve() and the destructor of Library rely on rdma_get_cm_event() returning at once when there
  // is no event.
  fcntl(library_->events->fd, F_SETFL, O_NONBLOCK);
  sockaddr_in any = {};
  any.sin_family = AF_INET;
  any.sin_port = htons(port);
  if (rdma_create_id(library_->events, &library_->listener, nullptr, RDMA_PS_TCP) != 0 ||
      rdma_bind_addr(library_->listener, reinterpret_cast<sockaddr*>(&any)) != 0 ||
      rdma_listen(library_->listener, 16) != 0) {
    return false;
  }
  // Set before the thread starts, as Serve() runs only while it is true.
  running_ = true;
  thread_ = std::thread([this] { Serve(); });
  return true;
}

void Rdma::Stop() {
  // Makes a second call, or one without a start, do nothing.
  if (!running_.exchange(false)) return;
  // The thread uses library_ and adds links, so it has to end before both are released. A transfer
  // still running keeps its link, and through it the library, alive.
  thread_.join();
  {
    fs::MutexLock lock(mutex_);
    clients_.clear();
  }
  library_.reset();
}

void Rdma::Serve() {
  uint32_t session = 0;
  while (running_) {
    pollfd ready = {library_->events->fd, POLLIN, 0};
    // The timeout lets the loop notice Stop() within about 20 ms.
    poll(&ready, 1, 20);
    rdma_cm_event* event = nullptr;
    if (rdma_get_cm_event(library_->events, &event) != 0) continue;
    rdma_cm_id* const id = event->id;
    const int type = event->event;
    // Parsed before the acknowledgement, after which the event and its private data are gone.
    fs::RdmaConnectInfo info;
    if (type == RDMA_CM_EVENT_CONNECT_REQUEST) {
      // The message is followed by zeros.
      (void)info.ParsePartialFromArray(event->param.conn.private_data,
                                       event->param.conn.private_data_len);
    }
    rdma_ack_cm_event(event);
    std::shared_ptr<Link> gone;  // destroyed after unlocking
    fs::MutexLock lock(mutex_);
    if (type == RDMA_CM_EVENT_DISCONNECTED) {
      for (auto& [number, client] : clients_) {
        if (client.link && client.link->id == id) gone = std::move(client.link);
      }
    }
    if (type != RDMA_CM_EVENT_CONNECT_REQUEST) continue;
    const auto known = clients_.find(info.hostid());
    // Clients that haven't yet sent their number over a socket are turned away.
    if (refuses_ || known == clients_.end()) {
      rdma_reject(id, nullptr, 0);
      rdma_destroy_id(id);
      continue;
    }
    auto link = std::make_shared<Link>(id, library_);
    link->peer = info;
    link->mine.set_rdmaport(port_);
    link->mine.set_ipaddr(address);
    link->mine.set_sessionid(++session);
    link->mine.set_devid(0);
    link->mine.set_hostid(serverId_);
    const std::string data = link->mine.SerializeAsString();
    rdma_conn_param param = {};
    param.private_data = data.data();
    param.private_data_len = static_cast<uint8_t>(data.size());
    // If this fails, the client's former link stays, and the new one cleans up after itself.
    if (rdma_accept(id, &param) != 0) continue;
    gone = std::exchange(known->second.link, link);
    // The old key belongs to the replaced link. Until Heard() stores a new one, LinkOf() finds
    // nothing; the 0 also makes Heard() start the count of replies again.
    known->second.key = 0;
  }
}

void Rdma::Heard(const fs::RpcHeader& header) {
  if (!running_ || header.myid() == 0) return;
  fs::MutexLock lock(mutex_);
  // Creates the entry on first sight, even without RDMA info, since Serve() looks for it.
  Client& client = clients_[header.myid()];
  fs::RdmaAccessInfo info;
  if (!client.link || !header.has_rdmaaccessinfo() ||
      !info.ParseFromString(header.rdmaaccessinfo())) {
    return;
  }
  for (const fs::RdmaSegmentInfo& segment : info.rsi()) {
    // Skips keys for another device or an earlier session of the client.
    if (segment.devid() != client.link->peer.devid() ||
        segment.sessionid() != client.link->peer.sessionid()) {
      continue;
    }
    if (client.key == 0) client.untold = kFrames;
    client.key = segment.rkey();
  }
}

void Rdma::Tell(uint64_t number, fs::RpcHeader* header) {
  if (!running_) return;
  fs::MutexLock lock(mutex_);
  const auto client = clients_.find(number);
  if (client == clients_.end() || !client->second.link || client->second.untold == 0) return;
  --client->second.untold;
  fs::RdmaAccessInfo info;
  *info.add_rci() = client->second.link->mine;
  info.SerializeToString(header->mutable_rdmaaccessinfo());
}

// Null if there is no key or the link is gone. The shared pointer keeps the link alive during a
// transfer, even if it is replaced meanwhile.
std::shared_ptr<Rdma::Link> Rdma::LinkOf(uint64_t number, uint32_t* key) {
  fs::MutexLock lock(mutex_);
  const auto client = clients_.find(number);
  if (client == clients_.end() || client->second.key == 0) return nullptr;
  *key = client->second.key;
  return client->second.link;
}

int Rdma::Put(uint64_t client, std::string_view bytes, const std::vector<RemotePiece>& to) {
  uint32_t key = 0;
  const std::shared_ptr<Link> link = LinkOf(client, &key);
  if (!link) return ENOTCONN;
  if (bytes.size() > kRoom) return EFBIG;
  int error = 0;
  {
    // The buffer is shared by all transfers of the link, so the copy belongs under the same lock
    // as the transfer.
    fs::MutexLock lock(link->mutex);
    memcpy(link->buffer.get(), bytes.data(), bytes.size());
    error = link->Transfer(IBV_WR_RDMA_WRITE, to, key);
  }
  if (error != 0) Drop(client, link);
  return error;
}

int Rdma::Get(uint64_t client, const std::vector<RemotePiece>& from, char* bytes) {
  uint32_t key = 0;
  const std::shared_ptr<Link> link = LinkOf(client, &key);
  if (!link) return ENOTCONN;
  size_t size = 0;
  for (const RemotePiece& piece : from) size += piece.length;
  if (size > kRoom) return EFBIG;
  int error = 0;
  {
    fs::MutexLock lock(link->mutex);
    error = link->Transfer(IBV_WR_RDMA_READ, from, key);
    // `bytes` needs room for the sum of the pieces and stays untouched on an error.
    if (error == 0) memcpy(bytes, link->buffer.get(), size);
  }
  if (error != 0) Drop(client, link);
  return error;
}

void Rdma::Drop(uint64_t number, const std::shared_ptr<Link>& link) {
  fs::MutexLock lock(mutex_);
  const auto client = clients_.find(number);
  // Meanwhile the client may have connected again; its new link must not be dropped for the old
  // one's error.
  if (client != clients_.end() && client->second.link == link) client->second.link.reset();
}

bool Rdma::Disturb(const std::string& how) {
  // Declared before the lock, so the links are destroyed after unlocking.
  std::vector<std::shared_ptr<Link>> gone;
  fs::MutexLock lock(mutex_);
  if (how == "refuse" || how == "accept") {
    refuses_ = how == "refuse";
  } else if (how == "close") {
    for (auto& [number, client] : clients_) gone.push_back(std::move(client.link));
  } else if (how == "badkey") {
    // Lasts until a request brings the key again and Heard() overwrites it.
    for (auto& [number, client] : clients_) client.key += 1000;
  } else {
    return false;
  }
  return true;
}

}  // namespace vexa::cluster
