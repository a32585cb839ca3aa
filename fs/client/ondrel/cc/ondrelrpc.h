// Requests about streams, sent to the servers of their tables. A stream's meta server is the one
// that has its table's first tablet.
//
// All but MessageFetch wait, act for the thread's user, and return 0 or an errno value. Requests
// that their callers repeat give up after a few tries, whatever the mount mode.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "fs/client/fileclient/cc/fwd.h"
#include "fs/client/fileclient/cc/tables/scanner/scanbuffer.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/common/fid.h"
#include "fs/proto/ondrel.pb.h"
#include "fs/server/db/stringref.h"

namespace vexa::fs {

// ---- Messages (messagefetch.cc)

// One request for the messages of many partitions, and its answer. The request keeps the object
// alive until it has ended, so nobody has to wait for a request that the server has parked.
class MessageFetch : public std::enable_shared_from_this<MessageFetch> {
 public:
  MessageFetchRequest request;  // credentials included
  uint64_t timeoutMs = 0;       // 0: the usual time
  MessageFetchResponse response;
  // For each of the responses, when all went well; see Scanner::UpdateScanAheadBuffer.
  struct Rows {
    ScanBufferRef buffer;  // null: no rows
    iovec payload = {};    // in the buffer's arena
  };
  std::vector<Rows> rows;

  // `done` runs exactly once, with 0 or an errno value, on a thread that may wait.
  void Start(RpcBinding* server, std::function<void(int err)> done);

 private:
  struct Call;
};

// ---- Partitions

// Statistics of the rows from `start` to `end`. They belong to one partition, but may lie in
// several tablets. Without rows there, the info has no `maxseq`.
int OndrelTopicFeedStat(Inode* stream, const StringRef& start, const StringRef& end,
                        bool isPrivileged, TopicFeedStatInfo* info);
// `headOnly`: tells only where the partition ends.
int StatPartition(Inode* stream, std::string_view topic, int32_t feedId, int32_t topicUniq,
                  bool headOnly, TopicFeedStatInfo* info);
// The last sequence number of a partition; for an empty one -1, or 0 without streams v6.
int FindLastSeqNum(Inode* stream, std::string_view topic, int32_t feedId, int32_t topicUniq,
                   int64_t* seq);
// For all partitions in a tablet.
int OndrelStatFeedsOnTablet(Inode* stream, const Fid& tablet, TopicFeedStatResponse* reply);

// Tells the cluster that log compaction was switched for a topic, or for the whole stream when
// `topic` is empty. ENOSYS: the cluster lacks the feature.
int AddLogCompactionEvent(VexClient& client, const Fid& stream, CompactionConfig config,
                          std::string_view topic, int32_t topicUniq);

// True for a snapshot or a mirror: nothing can be written there.
bool VerifySnapshotInode(Inode* stream);

// ---- Producers

int InitProducerID(Inode* stream, InitPIDResponse* reply);

// ---- Consumers in groups. These calls all go to the meta server.

// Passes the result to OndrelClient::CloseStream.
int OndrelSubscriptionRequest(OndrelClient& client, const OndrelStreamRef& stream,
                              SubscriptionRequest* request, SubscriptionResponse* reply);
int OndrelSubscriptionAck(OndrelClient& client, const OndrelStreamRef& stream,
                          SubscriptionUpdateAck* ack);
// Goes to the meta server of the client's default stream for consumers. The result is the reply's
// `joinstatus`.
void OndrelJoinGroupRequest(OndrelClient& client, JoinGroupRequest* request,
                            JoinGroupResponse* reply);

// Where to send heartbeats, which name the stream by the tablet's fid.
struct MetaServer {
  std::shared_ptr<VexClient> vexclient;
  RpcBinding* binding = nullptr;
  Fid tablet;
};
int FindMetaServer(OndrelClient& client, std::string_view streamName, MetaServer* server);
int OndrelHeartbeat(const MetaServer& server, HeartbeatRequest* request, HeartbeatResponse* reply);

}  // namespace vexa::fs
