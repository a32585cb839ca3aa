// The partitions of a consumer that one file server has. They share requests: each one asks for the
// next rows of many partitions, and a few may be under way at a time. The server parks one more
// request until a quiet partition gets messages, so quiet partitions cost nothing. The code is in
// listener-fetch.cc.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/users/identity.h"
#include "fs/client/ondrel/cc/listener/feedbuffer.h"
#include "fs/common/linkedlist.h"

namespace vexa::fs {

// Limits how many partitions share a request: busy ones take many slots, quiet ones only one.
class FetchSlots {
 public:
  bool Take(size_t expectedSize) {
    constexpr size_t kSlots = 64, kSlotSize = 1024;
    if (taken_ >= kSlots) return false;
    taken_ += std::min(expectedSize / kSlotSize + 1, kSlots);
    return true;
  }

 private:
  size_t taken_ = 0;
};

// Lives as long as its consumer, and is guarded by the consumer's listenerMtx_.
class MessageFetcher {
 public:
  static constexpr int kMostFetches = 15;

  MessageFetcher(std::shared_ptr<VexClient> client, IdentityRef user, ServerIdx serverId,
                 const std::vector<RpcBinding*>* server)
      : client_(std::move(client)), user_(std::move(user)), serverId_(serverId), server_(*server) {}

  // ---- Constant

  const std::shared_ptr<VexClient> client_;
  const IdentityRef user_;
  const ServerIdx serverId_;
  const std::vector<RpcBinding*>& server_;  // requests use them in turn

  // ----

  using Feeds = LinkedList<FeedBuffer, &FeedBuffer::fetcherLink_>;
  Feeds active_;
  Feeds quiet_;
  size_t activeBytes_ = 0;         // what the active partitions expect
  int numFetches_ = 0;             // requests under way
  bool serverKnowsFeeds_ = false;  // it has answered a request
  bool awaitsNews_ = false;        // the request for it is out, or the next one waits a bit

  // Answers to requests made before this one can't make partitions quiet. kNever: none can, because
  // a failed request may have taken news with it, and the server hasn't answered another one since.
  static constexpr uint64_t kNever = UINT64_MAX;
  uint64_t quietFromSeq_ = 0;
  bool IsDoubtful() const { return quietFromSeq_ == kNever; }

  bool isRunning_ = false;  // a thread sends requests, or is about to
  int64_t pauseMs_ = 0;     // before the next request, after failed ones
  // Puts the server's news about partitions in order with what happens to them here.
  uint64_t seq_ = 0;
  size_t turn_ = 0;
};

}  // namespace vexa::fs
