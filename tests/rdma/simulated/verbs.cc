// libibverbs: devices, memory, queue pairs and completions.
#include <arpa/inet.h>
#include <net/if.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <map>
#include <sstream>

#include "tests/rdma/simulated/core.h"
#include "tests/rdma/simulated/simulated.h"

namespace vexa::sim {

// Implements the verbs calls on plain heap objects: regions sit in a map by key, queue pairs hold
// deques of requests, and completion queues hold deques that polling empties. Posting checks a
// request and hands it to the queue pair's Wire. When the wire learns the outcome, SendDone or
// RecvDone turns the oldest request into a completion, which Add queues and, if the queue is
// armed, announces through an eventfd. Errors go through QueuePair::Break, which flushes what is
// left. The maps and counters are shared under `core`, and many calls first ask Fails whether a
// test wants an error.
std::mutex core;
int numIds = 0;
bool hold = false;

namespace {

// Fails uses up `skip` before `times`. An entry whose `times` has reached 0 stays in the map
// without effect.
struct Fault {
  int err;
  int times;
  int skip;
};
// Nothing here is ever destroyed, as the thread that serves the sockets runs until the process
// ends.
std::map<std::string, Fault>& faults = *new std::map<std::string, Fault>;

struct Region : ibv_mr {
  int access = 0;
};
std::map<uint32_t, Region*>& regions = *new std::map<uint32_t, Region*>;  // by key
// Gives both the lkey and the rkey of a region, so one map answers for local and remote access. It
// counts up, so the key of a removed region doesn't soon name other memory.
uint32_t nextKey = 1000;
uint32_t nextQp = 1;
int numQps = 0;

// Holds one event for each 1 that Add writes to the eventfd in `fd`; ibv_get_cq_event takes one of
// each.
struct EventQueue : ibv_comp_channel {
  std::deque<CompletionQueue*> events;
};

bool IsRead(const SendRequest& request) { return request.opcode == IBV_WR_RDMA_READ; }

// Converts the scatter list to buffers; false when a local key doesn't allow access to all of it.
bool Gather(const ibv_sge* list, int count, int access, Buffers* out) {
  bool good = true;
  for (int i = 0; i < count; ++i) {
    // Goes on after a bad key, so the buffers and the total length are complete even for a request
    // that will fail; SendDone reports that length. Callers check `count` first, as `iov` has room
    // for kMaxSge entries.
    good = good && MayAccess(list[i].lkey, list[i].addr, list[i].length, access);
    out->iov[i] = {reinterpret_cast<void*>(list[i].addr), list[i].length};
    out->length += list[i].length;
  }
  out->count = count;
  return good;
}

void Add(ibv_cq* to, Completion completion) {
  auto* const cq = static_cast<CompletionQueue*>(to);
  // With a `cqe` of 4, a fifth completion that finds four unpolled ones ends the process instead
  // of getting lost.
  if (cq->entries.size() == static_cast<size_t>(cq->cqe)) {
    fprintf(stderr, "Simulated RDMA: a completion queue of %d entries overflows\n", cq->cqe);
    abort();
  }
  cq->entries.push_back(completion);
  // Arming is good for one event; later completions are silent until the queue is armed again. The
  // event is queued before the eventfd is written, because a reader that wakes takes the front
  // without checking for an empty deque.
  if (!cq->armed || !cq->channel) return;
  cq->armed = false;
  static_cast<EventQueue*>(cq->channel)->events.push_back(cq);
  eventfd_write(cq->channel->fd, 1);
}

// Requests before the failing one stay posted, and those after it are not looked at. Asking Fails
// once per request lets a fault hit the middle of a chain.
int PostSends(ibv_qp* qp, ibv_send_wr* wr, ibv_send_wr** bad) {
  std::lock_guard lock(core);
  for (; wr; wr = wr->next) {
    const int err = Fails("ibv_post_send") ? errno : static_cast<QueuePair*>(qp)->PostSend(*wr);
    if (!err) continue;
    *bad = wr;
    return err;
  }
  return 0;
}

int PostRecvs(ibv_qp* qp, ibv_recv_wr* wr, ibv_recv_wr** bad) {
  std::lock_guard lock(core);
  for (; wr; wr = wr->next) {
    const int err = Fails("ibv_post_recv") ? errno : static_cast<QueuePair*>(qp)->PostRecv(*wr);
    if (!err) continue;
    *bad = wr;
    return err;
  }
  return 0;
}

// Slots come back here, not when a request finishes, so a program that doesn't poll eventually
// gets ENOMEM when posting. The `qp` of an entry still exists, since DestroyQueuePair removes the
// entries of its queue pair.
int Poll(ibv_cq* queue, int max, ibv_wc* out) {
  std::lock_guard lock(core);
  if (Fails("ibv_poll_cq")) return -1;
  auto* const cq = static_cast<CompletionQueue*>(queue);
  int count = 0;
  for (; count < max && !cq->entries.empty(); ++count) {
    const Completion& first = cq->entries.front();
    first.qp->sendSlots -= first.sendSlots;
    first.qp->recvSlots -= first.recvSlots;
    out[count] = first.wc;
    cq->entries.pop_front();
  }
  return count;
}

// Completions that are already queued raise no event. A caller has to poll once more after arming,
// or it may sleep with entries waiting.
int Arm(ibv_cq* cq, int) {
  std::lock_guard lock(core);
  if (Fails("ibv_req_notify_cq")) return errno;
  static_cast<CompletionQueue*>(cq)->armed = true;
  return 0;
}

// The system lists the interfaces of a device in a folder. This one is removed when the process
// ends.
class Folder {
 public:
  Folder() {
    char path[] = "/tmp/simulated-rdma-XXXXXX";
    if (mkdtemp(path)) path_ = path;
  }
  ~Folder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }
  // Creates `device/net/<interface>` below the device's path, the layout in which sysfs lists
  // interfaces. The result becomes `ibdev_path`.
  std::string Add(const Device& device) {
    const std::string path = path_ + "/" + device.name;
    for (const std::string& name : device.interfaces) {
      std::filesystem::create_directories(path + "/device/net/" + name);
    }
    return path;
  }

 private:
  std::string path_;
};

// Parses the variable on the first call and keeps the result, so later changes to the environment
// have no effect. The devices are leaked on purpose of lifetime, while the static folder is
// removed at exit.
std::vector<Device*>& Devices() {
  static Folder folder;
  static std::vector<Device*>& devices = *[] {
    auto* const found = new std::vector<Device*>;
    const char* const text = getenv("SIMULATED_RDMA");
    std::istringstream words(text ? text : "");
    for (std::string word; words >> word;) {
      auto* const device = new Device();
      const size_t colon = word.find(':');
      // "iwarp..." is a device of the other type.
      device->transport_type = word.starts_with("iwarp") ? IBV_TRANSPORT_IWARP : IBV_TRANSPORT_IB;
      snprintf(device->name, sizeof(device->name), "%s", word.substr(0, colon).c_str());
      // A word without a colon gives a device with no interfaces, which DeviceWithAddress can't
      // find.
      std::istringstream names(colon == std::string::npos ? "" : word.substr(colon + 1));
      for (std::string name; std::getline(names, name, ',');) device->interfaces.push_back(name);
      snprintf(device->ibdev_path, sizeof(device->ibdev_path), "%s", folder.Add(*device).c_str());
      device->context.device = device;
      // In verbs.h these four calls are inline functions that jump through `context->ops`, so
      // exporting symbols for them wouldn't be enough.
      device->context.ops.poll_cq = &Poll;
      device->context.ops.req_notify_cq = &Arm;
      device->context.ops.post_send = &PostSends;
      device->context.ops.post_recv = &PostRecvs;
      device->domain.context = &device->context;
      found->push_back(device);
    }
    return found;
  }();
  return devices;
}

}  // namespace

// Needs `core`, as it changes the counters. For example, `times` 1 and `skip` 2 let two calls pass
// while `skip` falls to 0; the third call fails and brings `times` to 0, and the fourth passes.
// `errno` is changed only on failure.
bool Fails(const char* function) {
  const auto it = faults.find(function);
  if (it == faults.end() || it->second.times == 0) return false;
  if (it->second.skip > 0) {
    --it->second.skip;
    return false;
  }
  --it->second.times;
  errno = it->second.err;
  return true;
}

void FailCalls(const char* function, int err, int times, int skip) {
  std::lock_guard lock(core);
  // Replaces an earlier fault for the same function, including what was left of its counters.
  faults[function] = {err, times, skip};
}

void FailNothing() {
  std::lock_guard lock(core);
  faults.clear();
}

Objects CountObjects() {
  std::lock_guard lock(core);
  return {numIds, numQps, static_cast<int>(regions.size())};
}

Device* DeviceWithAddress(uint32_t ip) {
  const int sock = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  Device* found = nullptr;
  for (Device* const device : Devices()) {
    for (const std::string& name : device->interfaces) {
      ifreq request = {};
      snprintf(request.ifr_name, sizeof(request.ifr_name), "%s", name.c_str());
      // An interface that doesn't exist or has no IPv4 address is passed over.
      if (ioctl(sock, SIOCGIFADDR, &request) != 0) continue;
      sockaddr_in address;
      memcpy(&address, &request.ifr_addr, sizeof(address));
      // The kernel answers in network order, while `ip` is in host order. If several interfaces
      // match, the first in the listed order wins.
      if (!found && ntohl(address.sin_addr.s_addr) == ip) found = device;
    }
  }
  close(sock);
  return found;
}

// Every bit in `access` has to be granted; 0 asks just for a known key and a valid range.
bool MayAccess(uint32_t key, uint64_t address, uint64_t length, int access) {
  const auto it = regions.find(key);
  if (it == regions.end()) return false;
  const Region& region = *it->second;
  const uint64_t start = reinterpret_cast<uint64_t>(region.addr);
  // Comparing differences avoids `address + length`, which could wrap around for an address from a
  // peer. With a region of 100 bytes, 40 bytes at offset 60 pass, as 60 <= 100 - 40; 41 bytes
  // fail, as 60 > 59. The check of `length` comes first so that the subtraction can't go below
  // zero.
  return (region.access & access) == access && address >= start && length <= region.length &&
         address - start <= region.length - length;
}

// ================ Queue pairs

QueuePair* CreateQueuePair(ibv_pd* pd, ibv_qp_init_attr* attr) {
  ibv_device_attr limits;
  ibv_query_device(pd->context, &limits);
  const ibv_qp_cap& cap = attr->cap;
  // The limit on scatter entries equals kMaxSge, the size of `Buffers::iov`. Together with the
  // `num_sge` checks when posting, it keeps Gather inside that array.
  if (attr->send_cq->context != pd->context || attr->recv_cq->context != pd->context ||
      static_cast<int>(std::max(cap.max_send_wr, cap.max_recv_wr)) > limits.max_qp_wr ||
      static_cast<int>(std::max(cap.max_send_sge, cap.max_recv_sge)) > limits.max_sge) {
    errno = EINVAL;
    return nullptr;
  }
  auto* const qp = new QueuePair();
  qp->context = pd->context;
  qp->qp_context = attr->qp_context;
  qp->pd = pd;
  qp->send_cq = attr->send_cq;
  qp->recv_cq = attr->recv_cq;
  qp->qp_num = nextQp++;
  // Receives may be posted in this state, but PostSend refuses until the state becomes
  // IBV_QPS_RTS.
  qp->state = IBV_QPS_INIT;
  qp->cap = cap;
  ++numQps;
  return qp;
}

void DestroyQueuePair(QueuePair* qp) {
  // The wire can outlive the queue pair; with null here it ignores late answers and turns down
  // sends.
  if (qp->wire) qp->wire->qp = nullptr;
  for (ibv_cq* const queue : {qp->send_cq, qp->recv_cq}) {
    // Poll follows the `qp` pointer of each entry, so none may remain. Both completion queues
    // still have to exist at this point.
    std::erase_if(static_cast<CompletionQueue*>(queue)->entries,
                  [qp](const Completion& completion) { return completion.qp == qp; });
  }
  --numQps;
  delete qp;
}

// A nonzero result means that nothing was queued. Problems found after the slot is taken are
// reported through a completion instead, and the call returns 0.
int QueuePair::PostSend(const ibv_send_wr& wr) {
  if (state != IBV_QPS_RTS && state != IBV_QPS_ERR) return EINVAL;
  if (wr.num_sge > static_cast<int>(cap.max_send_sge)) return EINVAL;
  if (sendSlots == static_cast<int>(cap.max_send_wr)) return ENOMEM;
  ++sendSlots;
  const bool read = wr.opcode == IBV_WR_RDMA_READ;
  SendRequest& request = sends.emplace_back(SendRequest{
      wr.wr_id, wr.opcode, (wr.send_flags & IBV_SEND_SIGNALED) != 0, IBV_WC_SUCCESS, {}});
  // A read stores its result in the local buffers, so their key must allow local writes. Other
  // requests merely read them.
  const bool good =
      Gather(wr.sg_list, wr.num_sge, read ? IBV_ACCESS_LOCAL_WRITE : 0, &request.local);
  // The queues were emptied when the state changed, so this flushes just the new request.
  if (state == IBV_QPS_ERR) {
    Break();
  } else if (!wire) {
    Break(IBV_WC_RETRY_EXC_ERR);
  } else if (!good) {
    request.fault = IBV_WC_LOC_PROT_ERR;
    // With older requests still under way, the fault waits until SendDone brings this one to the
    // front. Say A is good, B has a bad key and C is good: A is sent, B keeps its fault and C is
    // marked as flushed. When A succeeds, B ends with IBV_WC_LOC_PROT_ERR and C with
    // IBV_WC_WR_FLUSH_ERR.
    if (sends.size() == 1) Break(request.fault);
  } else if (sends.size() < 2 || sends[sends.size() - 2].fault == IBV_WC_SUCCESS) {
    Header header = {};
    header.kind = read ? Frame::Read : wr.opcode == IBV_WR_SEND ? Frame::Send : Frame::Write;
    header.key = wr.wr.rdma.rkey;
    header.address = wr.wr.rdma.remote_addr;
    header.length = request.local.length;
    wire->Send(header, read ? Buffers{} : request.local);
  } else {
    request.fault = IBV_WC_WR_FLUSH_ERR;  // comes after a request that can't work
  }
  return 0;
}

int QueuePair::PostRecv(const ibv_recv_wr& wr) {
  if (wr.num_sge > static_cast<int>(cap.max_recv_sge)) return EINVAL;
  if (recvSlots == static_cast<int>(cap.max_recv_wr)) return ENOMEM;
  RecvRequest request = {wr.wr_id, {}};
  // Unlike in PostSend, a bad local key fails the call itself, before a slot is taken.
  if (!Gather(wr.sg_list, wr.num_sge, IBV_ACCESS_LOCAL_WRITE, &request.local)) return EINVAL;
  ++recvSlots;
  recvs.push_back(request);
  // Break has already emptied `recvs`, so the front is the request just added.
  if (state == IBV_QPS_ERR) RecvDone(IBV_WC_WR_FLUSH_ERR, 0);
  return 0;
}

// Needs a nonempty `sends`. Unsignaled successes just count up in `silent`: after three of them, a
// signaled fourth sets `sendSlots` to 4, and polling it frees four slots. Errors are reported even
// for unsignaled requests.
void QueuePair::SendDone(ibv_wc_status status) {
  const SendRequest request = sends.front();
  sends.pop_front();
  ++silent;
  if (request.signaled || status != IBV_WC_SUCCESS) {
    Completion completion;
    completion.wc.wr_id = request.id;
    completion.wc.status = status;
    completion.wc.opcode = IsRead(request)                 ? IBV_WC_RDMA_READ
                           : request.opcode == IBV_WR_SEND ? IBV_WC_SEND
                                                           : IBV_WC_RDMA_WRITE;
    completion.wc.qp_num = qp_num;
    completion.wc.byte_len = request.local.length;
    completion.qp = this;
    completion.sendSlots = silent;
    silent = 0;
    Add(send_cq, completion);
  }
  // The next request may have been waiting with a fault. Break passes on only error statuses, so
  // the SendDone calls it makes don't come back here.
  if (status == IBV_WC_SUCCESS && !sends.empty() && sends.front().fault != IBV_WC_SUCCESS) {
    Break(sends.front().fault);
  }
}

// Needs a nonempty `recvs`. Each receive yields its own completion, so it frees exactly one slot.
void QueuePair::RecvDone(ibv_wc_status status, uint32_t length) {
  Completion completion;
  completion.wc.wr_id = recvs.front().id;
  completion.wc.status = status;
  completion.wc.opcode = IBV_WC_RECV;
  completion.wc.qp_num = qp_num;
  completion.wc.byte_len = length;
  completion.qp = this;
  completion.recvSlots = 1;
  recvs.pop_front();
  Add(recv_cq, completion);
}

void QueuePair::Break(ibv_wc_status first) {
  // Later posts see this state and are flushed at once.
  state = IBV_QPS_ERR;
  while (!sends.empty()) {
    SendDone(first);
    first = IBV_WC_WR_FLUSH_ERR;
  }
  while (!recvs.empty()) RecvDone(IBV_WC_WR_FLUSH_ERR, 0);
}

}  // namespace vexa::sim

// ================ The functions of the library

using namespace vexa::sim;

extern "C" {

ibv_device** ibv_get_device_list(int* count) {
  std::lock_guard lock(core);
  if (Fails("ibv_get_device_list")) return nullptr;
  const std::vector<Device*>& devices = Devices();
  if (count) *count = static_cast<int>(devices.size());
  // The extra zeroed entry ends the list with null. The caller frees the array, not the devices.
  auto** const list = static_cast<ibv_device**>(calloc(devices.size() + 1, sizeof(ibv_device*)));
  std::copy(devices.begin(), devices.end(), list);
  return list;
}

void ibv_free_device_list(ibv_device** list) { free(list); }

// Takes no lock, because CreateQueuePair calls it with `core` held and a std::mutex can't be
// locked twice by one thread.
int ibv_query_device(ibv_context*, ibv_device_attr* attr) {
  if (Fails("ibv_query_device")) return errno;
  *attr = {};
  attr->max_mr_size = UINT64_MAX;
  attr->max_qp = 1 << 16;
  attr->max_qp_wr = 4096;
  attr->max_sge = kMaxSge;
  attr->max_cq = 1 << 16;
  attr->max_cqe = 1 << 16;
  attr->max_mr = 1 << 16;
  attr->max_pd = 1 << 10;
  return 0;
}

ibv_mr* ibv_reg_mr(ibv_pd* pd, void* address, size_t length, int access) {
  std::lock_guard lock(core);
  if (Fails("ibv_reg_mr")) return nullptr;
  // The verbs interface demands local write access wherever remote writes are allowed.
  if ((access & IBV_ACCESS_REMOTE_WRITE) && !(access & IBV_ACCESS_LOCAL_WRITE)) {
    errno = EINVAL;
    return nullptr;
  }
  auto* const region = new Region();
  region->context = pd->context;
  region->pd = pd;
  region->addr = address;
  region->length = length;
  region->lkey = region->rkey = nextKey++;
  region->access = access;
  regions[region->lkey] = region;
  return region;
}

int ibv_dereg_mr(ibv_mr* mr) {
  std::lock_guard lock(core);
  // From here on, frames from peers that name this key are refused.
  regions.erase(mr->lkey);
  delete static_cast<Region*>(mr);
  return 0;
}

ibv_comp_channel* ibv_create_comp_channel(ibv_context* context) {
  std::lock_guard lock(core);
  if (Fails("ibv_create_comp_channel")) return nullptr;
  auto* const channel = new EventQueue();
  channel->context = context;
  // In semaphore mode a read takes 1 from the counter instead of all of it, so three events allow
  // three reads.
  channel->fd = eventfd(0, EFD_SEMAPHORE | EFD_CLOEXEC);
  return channel;
}

int ibv_destroy_comp_channel(ibv_comp_channel* channel) {
  close(channel->fd);
  delete static_cast<EventQueue*>(channel);
  return 0;
}

ibv_cq* ibv_create_cq(ibv_context* context, int size, void* owner, ibv_comp_channel* channel, int) {
  std::lock_guard lock(core);
  if (Fails("ibv_create_cq")) return nullptr;
  auto* const cq = new CompletionQueue();
  cq->context = context;
  cq->channel = channel;
  cq->cq_context = owner;
  cq->cqe = size;
  return cq;
}

int ibv_resize_cq(ibv_cq* cq, int size) {
  std::lock_guard lock(core);
  if (Fails("ibv_resize_cq")) return errno;
  // Just moves the limit that Add checks; queued entries stay.
  cq->cqe = size;
  return 0;
}

int ibv_destroy_cq(ibv_cq* cq) {
  delete static_cast<CompletionQueue*>(cq);
  return 0;
}

int ibv_get_cq_event(ibv_comp_channel* channel, ibv_cq** cq, void** owner) {
  eventfd_t one;
  // Waits before taking `core`; holding it here would keep the serving thread from adding the
  // completion that ends the wait. If `fd` is nonblocking and no event is there, the call returns
  // -1.
  if (eventfd_read(channel->fd, &one) != 0) return -1;
  std::lock_guard lock(core);
  auto& events = static_cast<EventQueue*>(channel)->events;
  *cq = events.front();
  *owner = events.front()->cq_context;
  events.pop_front();
  return 0;
}

void ibv_ack_cq_events(ibv_cq*, unsigned int) {}

ibv_qp* ibv_create_qp(ibv_pd* pd, ibv_qp_init_attr* attr) {
  std::lock_guard lock(core);
  return Fails("ibv_create_qp") ? nullptr : CreateQueuePair(pd, attr);
}

int ibv_destroy_qp(ibv_qp* qp) {
  std::lock_guard lock(core);
  DestroyQueuePair(static_cast<QueuePair*>(qp));
  return 0;
}

}  // extern "C"
