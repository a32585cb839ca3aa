// How two simulated queue pairs communicate: frames over a local socket, in order, answered one by
// one.
#include <fcntl.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <map>
#include <thread>

#include "tests/rdma/simulated/core.h"
#include "tests/rdma/simulated/simulated.h"

#if defined(__SANITIZE_THREAD__)
extern "C" {
// Carries the requests of queue pairs as frames, a Header plus payload, over nonblocking local
// sockets. One detached thread waits in Serve and calls Ready on the socket that has an event; a
// Wire then flushes queued output or receives. Begin picks where a payload goes once its header is
// complete, and End acts on the finished frame, often by sending an answer. Since frames and
// answers keep their order, an answer belongs to the oldest request in `sends`. This state is
// guarded by `core`, which the serving thread holds while it handles events.
void AnnotateIgnoreReadsBegin(const char* file, int line);
void AnnotateIgnoreReadsEnd(const char* file, int line);
void AnnotateIgnoreWritesBegin(const char* file, int line);
void AnnotateIgnoreWritesEnd(const char* file, int line);
}
#endif

namespace vexa::sim {
namespace {

// Real devices access memory outside of all threads. The peer tells over the network when they are
// done, and the thread sanitizer doesn't know that this orders the accesses.
struct PastTheThreads {
#if defined(__SANITIZE_THREAD__)
  PastTheThreads() {
    AnnotateIgnoreReadsBegin(__FILE__, __LINE__);
    AnnotateIgnoreWritesBegin(__FILE__, __LINE__);
  }
  ~PastTheThreads() {
    AnnotateIgnoreWritesEnd(__FILE__, __LINE__);
    AnnotateIgnoreReadsEnd(__FILE__, __LINE__);
  }
#else
  // Lets the `const` locals below be declared without an initializer.
  PastTheThreads() {}
#endif
};

std::map<int, Socket*>& sockets = *new std::map<int, Socket*>;  // never destroyed

void Serve(int epoll) {
  for (;;) {
    epoll_event events[64];
    const int count = epoll_wait(epoll, events, 64, -1);
    std::unique_lock lock(core);
    // The events are dropped, not lost: epoll is level-triggered and reports them again as long as
    // the sockets stay ready. The lock is released before sleeping so that HoldTraffic can end the
    // pause.
    if (hold) {
      lock.unlock();
      usleep(1000);
      continue;
    }
    for (int i = 0; i < count; ++i) {
      // Looks the socket up again for each event, as handling an earlier one may have closed it.
      const auto it = sockets.find(events[i].data.fd);
      if (it != sockets.end()) it->second->Ready(events[i].events);
    }
  }
}

// The first socket to be watched starts the serving thread, which runs until the process ends.
int Epoll() {
  static const int epoll = [] {
    const int fd = epoll_create1(EPOLL_CLOEXEC);
    std::thread(Serve, fd).detach();
    return fd;
  }();
  return epoll;
}

// The part of the buffers that begins at byte `start`.
int Rest(const Buffers& buffers, size_t start, iovec* out) {
  int count = 0;
  // With buffers of 10 and 20 bytes and a `start` of 15, the first is skipped and leaves 5, so the
  // result is the last 15 bytes of the second. Empty buffers are left out.
  for (int i = 0; i < buffers.count; ++i) {
    const size_t len = buffers.iov[i].iov_len;
    if (start < len) {
      out[count++] = {static_cast<char*>(buffers.iov[i].iov_base) + start, len - start};
    }
    start -= std::min(start, len);
  }
  return count;
}

// Points at the memory without copying it, so the memory has to outlast the result.
Buffers One(const void* data, size_t len) {
  Buffers buffers;
  buffers.iov[0] = {const_cast<void*>(data), len};
  buffers.count = 1;
  buffers.length = static_cast<uint32_t>(len);
  return buffers;
}

}  // namespace

void HoldTraffic(bool on) {
  std::lock_guard lock(core);
  hold = on;
}

void BreakConnections() {
  std::lock_guard lock(core);
  // Break closes sockets and so erases from the map, which would upset a loop over the original.
  // Sockets that aren't wires stay open.
  const auto copy = sockets;
  for (const auto& [fd, socket] : copy) {
    if (auto* const wire = dynamic_cast<Wire*>(socket)) wire->Break();
  }
}

void Socket::Watch() {
  sockets[fd] = this;
  epoll_event event = {};
  event.events = EPOLLIN;
  event.data.fd = fd;
  epoll_ctl(Epoll(), EPOLL_CTL_ADD, fd, &event);
}

// Closing a socket twice does nothing, so the destructor may follow an explicit call.
void Socket::Close() {
  if (fd < 0) return;
  sockets.erase(fd);
  close(fd);
  fd = -1;
}

Wire::Wire(int socket, Owner* owner) : owner_(owner) {
  fd = socket;
  // The serving thread reads while holding `core`, so a blocking read would stall the other calls.
  fcntl(fd, F_SETFL, O_NONBLOCK);
  Watch();
}

// The payload isn't copied; its memory must stay valid until the frame is written. If older frames
// are waiting, this one queues behind them and EPOLLOUT continues the work.
void Wire::Send(Header header, const Buffers& data) {
  if (fd < 0) return;
  header.payload = data.length;
  out_.push_back({header, {}, data});
  if (out_.size() == 1) Flush();
}

void Wire::Send(Frame kind, const std::string& data) {
  if (fd < 0) return;
  Header header = {};
  header.kind = kind;
  header.payload = static_cast<uint32_t>(data.size());
  Out& out = out_.emplace_back(Out{header, data, {}});
  // Set after the insertion, because it must point into the string where it finally lives. A deque
  // doesn't move its elements when others are added at the end or removed from the front.
  out.data = One(out.own.data(), out.own.size());
  if (out_.size() == 1) Flush();
}

void Wire::Flush() {
  while (!out_.empty()) {
    const Out& out = out_.front();
    iovec iov[kMaxSge + 1];
    int count = 0;
    if (written_ < sizeof(Header)) {
      iov[count++] = {reinterpret_cast<char*>(const_cast<Header*>(&out.header)) + written_,
                      sizeof(Header) - written_};
    }
    // `written_` counts header and payload together. With a 32-byte header, 40 written bytes mean
    // that the payload goes on at 8; with 10, the rest of the header goes first and the payload
    // starts at 0.
    count += Rest(out.data, written_ - std::min(written_, sizeof(Header)), iov + count);
    msghdr message = {};
    message.msg_iov = iov;
    message.msg_iovlen = static_cast<size_t>(count);
    const PastTheThreads access;
    const ssize_t sent = sendmsg(fd, &message, MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent < 0) break;  // the socket is full, or broken, which the next read notices
    written_ += static_cast<size_t>(sent);
    if (written_ < sizeof(Header) + out.header.payload) break;
    written_ = 0;
    out_.pop_front();
  }
  epoll_event event = {};
  // Asks for EPOLLOUT only while output waits; a socket with free space would otherwise wake the
  // thread without end.
  event.events = out_.empty() ? EPOLLIN : EPOLLIN | EPOLLOUT;
  event.data.fd = fd;
  epoll_ctl(Epoll(), EPOLL_CTL_MOD, fd, &event);
}

void Wire::Ready(uint32_t events) {
  if (events & EPOLLOUT) Flush();
  // Hangups and errors also go to Receive, whose read then fails or finds the end and breaks the
  // wire.
  if (events & ~EPOLLOUT) Receive();
}

void Wire::Receive() {
  // Stops after some frames, as other threads want the lock, too.
  for (int frames = 0; fd >= 0 && frames < 16;) {
    ssize_t got;
    if (inHeader_ < sizeof(in_)) {
      got = recv(fd, reinterpret_cast<char*>(&in_) + inHeader_, sizeof(in_) - inHeader_, 0);
      if (got > 0 && (inHeader_ += static_cast<size_t>(got)) == sizeof(in_)) {
        received_ = 0;
        Begin();
      }
    } else {
      iovec iov[kMaxSge];
      const PastTheThreads access;
      got = readv(fd, iov, Rest(target_, received_, iov));
      if (got > 0) received_ += static_cast<size_t>(got);
    }
    if (got == 0 || (got < 0 && errno != EAGAIN)) return Break();
    if (got < 0) return;
    // A frame without payload ends right after its header. Calling readv for it would return 0,
    // which looks like a closed connection.
    if (inHeader_ == sizeof(in_) && received_ == in_.payload) {
      inHeader_ = 0;
      ++frames;
      End();
    }
  }
}

// A header has arrived: chooses where its payload goes.
void Wire::Begin() {
  status_ = IBV_WC_SUCCESS;
  target_ = {};
  switch (in_.kind) {
    case Frame::Write:
      if (MayAccess(in_.key, in_.address, in_.payload, IBV_ACCESS_REMOTE_WRITE)) {
        target_ = One(reinterpret_cast<void*>(in_.address), in_.payload);
        return;
      }
      status_ = IBV_WC_REM_ACCESS_ERR;
      break;
    case Frame::Send:
      if (!qp || qp->recvs.empty()) {
        // Nothing waits for a receive to be posted: the sender gets this error at once.
        status_ = IBV_WC_RNR_RETRY_EXC_ERR;
      } else if (qp->recvs.front().local.length < in_.payload) {
        status_ = IBV_WC_REM_INV_REQ_ERR;
      } else {
        target_ = qp->recvs.front().local;
        // The payload isn't longer than this.
        return;
      }
      break;
    case Frame::Data:
      if (qp && !qp->sends.empty()) {
        target_ = qp->sends.front().local;
        return;
      }
      break;
    default:
      break;
  }
  // Takes control messages, and also payloads that were refused, which must still be read to keep
  // the stream in step.
  control_.resize(in_.payload);
  target_ = One(control_.data(), control_.size());
}

void Wire::End() {
  Header answer = {};
  answer.kind = Frame::Ack;
  switch (in_.kind) {
    case Frame::Write:
    case Frame::Send:
      if (in_.kind == Frame::Send && status_ == IBV_WC_SUCCESS) {
        // Runs before the answer is sent, so the receiver's completion is queued ahead of the
        // sender's. A write leaves no completion on this side.
        qp->RecvDone(IBV_WC_SUCCESS, in_.payload);
      }
      answer.status = status_;
      Send(answer, Buffers{});
      break;
    case Frame::Read:
      if (MayAccess(in_.key, in_.address, in_.length, IBV_ACCESS_REMOTE_READ)) {
        answer.kind = Frame::Data;
        Send(answer, One(reinterpret_cast<void*>(in_.address), in_.length));
      } else {
        // Also sets `status_`, so that the check at the end breaks this side's queue pair.
        answer.status = status_ = IBV_WC_REM_ACCESS_ERR;
        Send(answer, Buffers{});
      }
      break;
    case Frame::Data:
    case Frame::Ack:
      // After an error has flushed `sends`, answers to the requests behind it still arrive and are
      // ignored.
      if (!qp || qp->sends.empty()) break;
      if (in_.status == IBV_WC_SUCCESS) {
        qp->SendDone(IBV_WC_SUCCESS);
      } else {
        qp->Break(static_cast<ibv_wc_status>(in_.status));
      }
      break;
    default:
      owner_->Arrived(in_, control_);
  }
  // After an invalid access, this side breaks as well. Missing receives only affect the sender.
  if (status_ == IBV_WC_REM_ACCESS_ERR && qp) qp->Break();
}

// Further calls do nothing, as `fd` is negative after the first.
void Wire::Break() {
  if (fd < 0) return;
  Close();
  out_.clear();
  if (qp) {
    qp->wire = nullptr;
    // An idle queue pair keeps its state and its receives. It notices the loss at the next
    // PostSend, which finds no wire and ends with IBV_WC_RETRY_EXC_ERR.
    if (!qp->sends.empty()) qp->Break(IBV_WC_RETRY_EXC_ERR);
  }
  owner_->Gone();
}

}  // namespace vexa::sim
