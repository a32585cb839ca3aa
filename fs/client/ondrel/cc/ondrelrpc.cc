#include "fs/client/ondrel/cc/ondrelrpc.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <string>

#include "fs/client/fileclient/cc/client.h"
#include "fs/client/fileclient/cc/servers/cidcache.h"
#include "fs/client/fileclient/cc/servers/fileserver_call.h"
#include "fs/client/fileclient/cc/servers/tablet_moves.h"
#include "fs/client/fileclient/cc/tables/dbclient/table.h"
#include "fs/client/ondrel/cc/ondrelclient.h"
#include "fs/common/arena.h"
#include "fs/common/ondrel/keyformat.h"
#include "fs/common/trace.h"
#include "fs/common/tracepoint.h"
#include "fs/rpc/rpcthr.h"

namespace vexa::fs {
namespace {

// ---- Requests to the server of a tablet

enum class Asks { kAnyOfSnapshot, kMaster };

CallRoute RouteTo(const Fid& fid, OndrelProg proc, const char* name, Asks asks) {
  return {.procId = proc,
          .fid = fid,
          .isUpdate = asks == Asks::kMaster,
          .masterFirst = asks == Asks::kAnyOfSnapshot,
          .forceSoftMount = true,
          .staleIsAnswer = true,
          .progId = OndrelServerProgramId,
          .name = name};
}

// Sends the request to the tablet that has the key, wherever it is. `tablet` says where it was in
// the end; `setTablet` puts that into the request.
template <typename Request, typename Reply, typename SetTablet>
int CallTabletOfKey(Inode* stream, const StringRef& key, OndrelProg proc, const char* name,
                    Request* request, Reply* reply, TabletRef* tablet, SetTablet setTablet,
                    Asks asks = Asks::kAnyOfSnapshot) {
  VexClient& client = *stream->client();
  if (const int err = client.AddCredentials(request->mutable_creds())) return err;
  TabletCache& tablets = Table::Of(*stream).tablets();
  const RowCall call{
      .find =
          [&](Fid* fid) {
            const int err = tablets.GetTabletEntry(key, tablet);
            if (err == 0) *fid = (*tablet)->fid_;
            if (err) TRACE(Ondrel, ERROR, "GetTabletEntry in %s failed with error %d", name, err);
            return err;
          },
      .forget = [&] { tablets.InvalidateTabletEntry(**tablet); },
      .send =
          [&](const Fid& fid) {
            fid.CopyTo(setTablet());
            return CallFileServer(client, RouteTo(fid, proc, name, asks), *request, reply);
          },
      .forceSoftMount = true,
  };
  const int err = CallTabletOfRow(client, call);
  if (err) {
    const Fid& fid = stream->primaryFid();
    TRACE(Ondrel, ERROR, "%s failed for table %s, error = %s, fid %u.%u.%u", name,
          stream->name()->c_str(), STRERROR(err), fid.cid, fid.cinum, fid.uniq);
  }
  return err;
}

// ---- Statistics of a partition

void AddTime(const TimeRange& tablet, TimeRange* all) {
  if (!all->has_mints() || tablet.mints() < all->mints()) all->set_mints(tablet.mints());
  if (!all->has_maxts() || tablet.maxts() > all->maxts()) all->set_maxts(tablet.maxts());
}

// Tablets come in the order of their keys, and so of their messages.
void AddTablet(const TopicFeedStatInfo& tablet, TopicFeedStatInfo* all) {
  all->set_physicalsize(all->physicalsize() + tablet.physicalsize());
  all->set_logicalsize(all->logicalsize() + tablet.logicalsize());
  if (!all->has_minseq() && tablet.has_minseq()) all->set_minseq(tablet.minseq());
  if (tablet.has_maxseq()) all->set_maxseq(tablet.maxseq());
  if (tablet.has_timerange()) AddTime(tablet.timerange(), all->mutable_timerange());
}

void AddPlace(VexClient& client, const Fid& tablet, TopicFeedStatInfo* info) {
  tablet.CopyTo(info->mutable_fid());
  std::vector<CidCache::HostPort> replicas;
  CidCache::HostPort master;
  if (client.cidCache().GetHostsPortsForCid(tablet.cid, &replicas, &master) != 0) return;
  info->set_master(master.host);
  info->set_masterport(master.port);
  for (const CidCache::HostPort& replica : replicas) {
    info->add_servers(replica.host);
    info->add_serverports(replica.port);
  }
}

}  // namespace

int OndrelTopicFeedStat(Inode* stream, const StringRef& start, const StringRef& end,
                        bool isPrivileged, TopicFeedStatInfo* info) {
  info->Clear();
  Table& table = Table::Of(*stream);
  TopicFeedStatRequest request;
  request.set_endkey(end.data(), end.size());
  request.set_ispriviligedop(isPrivileged);
  for (std::string key(start.view()); StringRef(key).lt(end);) {
    request.set_startkey(key);
    request.set_schemaversion(table.schema().version());
    TopicFeedStatResponse reply;
    TabletRef tablet;
    const int err = CallTabletOfKey(stream, key, TopicFeedStatProc, "TopicFeedStat", &request,
                                    &reply, &tablet, [&] { return request.mutable_tabletfid(); });
    if (err) return err;
    if (reply.feedinfos_size() > 0) AddTablet(reply.feedinfos(0), info);
    if (!reply.has_nextkey()) {
      AddPlace(*stream->client(), tablet->fid_, info);
      return 0;
    }
    if (!StringRef(key).lt(reply.nextkey())) return EPROTO;
    key = reply.nextkey();
  }
  return 0;
}

int StatPartition(Inode* stream, std::string_view topic, int32_t feedId, int32_t topicUniq,
                  bool headOnly, TopicFeedStatInfo* info) {
  Arena arena(ArenaDbg::TagOndrel);
  const OndrelKeyFormat keys(&arena);
  // No message has this number, but the tablet where it would be knows the partition's last
  // message.
  constexpr int64_t kBeforeEnd = std::numeric_limits<int64_t>::max() - 1;
  const StringRef start =
      keys.EncodeMsgKey(topic, feedId, topicUniq, headOnly ? kBeforeEnd : 0, false);
  const StringRef end = keys.EncodeMsgKey(topic, feedId, topicUniq);
  return OndrelTopicFeedStat(stream, start, end, false, info);
}

int FindLastSeqNum(Inode* stream, std::string_view topic, int32_t feedId, int32_t topicUniq,
                   int64_t* seq) {
  if (topicUniq == 0) return ENOENT;
  TopicFeedStatInfo info;
  int err = StatPartition(stream, topic, feedId, topicUniq, true, &info);
  // The tablet with the partition's end may have none of its messages.
  if (err == 0 && !info.has_maxseq()) {
    err = StatPartition(stream, topic, feedId, topicUniq, false, &info);
  }
  if (err) return err;
  const int64_t beforeFirst = stream->client()->dbStreamsV6SupportEnabled ? -1 : 0;
  *seq = info.has_maxseq() ? info.maxseq() : beforeFirst;
  return 0;
}

int OndrelStatFeedsOnTablet(Inode* stream, const Fid& tablet, TopicFeedStatResponse* reply) {
  VexClient& client = *stream->client();
  TopicFeedStatRequest request;
  tablet.CopyTo(request.mutable_tabletfid());
  request.set_schemaversion(Table::Of(*stream).schema().version());
  request.set_ispriviligedop(false);
  int err = client.AddCredentials(request.mutable_creds());
  if (err == 0) {
    err = CallFileServer(client,
                         RouteTo(tablet, TopicFeedStatProc, "TopicFeedStat", Asks::kAnyOfSnapshot),
                         request, reply);
  }
  if (err) {
    TRACE(Ondrel, ERROR, "TopicFeedStat failed, error %s(%d), tablet %u.%u.%u", STRERROR(err), err,
          tablet.cid, tablet.cinum, tablet.uniq);
  }
  return err;
}

int AddLogCompactionEvent(VexClient& client, const Fid& stream, CompactionConfig config,
                          std::string_view topic, int32_t topicUniq) {
  LogCompactionEventRequest request;
  LogCompactionEventResponse reply;
  stream.CopyTo(request.mutable_streamfid());
  LogCompactionEventMsgVal& event = *request.mutable_eventmsgval();
  event.set_compactionconfig(config);
  if (!topic.empty()) {
    event.set_topicname(topic.data(), topic.size());
    event.set_topicuniq(topicUniq);
  }
  if (const int err = client.AddCredentials(request.mutable_creds())) return err;
  CallRoute route = RouteTo(stream, LogCompactionEventProc, "AddLogCompactionEvent", Asks::kMaster);
  route.forceSoftMount = false;
  const int err = CallFileServer(client, route, request, &reply);
  if (err == ENOSYS) {
    TRACE(Ondrel, ERROR,
          "AddLogCompactionEvent failed as brenn.feature.db.streams.v6dot1.support feature not "
          "enabled, enable using 'vexacli cluster feature enable' command and retry ");
  } else if (err) {
    TRACE(Ondrel, ERROR, "AddLogCompactionEvent failed error = %s, fid %u.%u.%u", STRERROR(err),
          stream.cid, stream.cinum, stream.uniq);
  }
  return err;
}

bool VerifySnapshotInode(Inode* stream) {
  return stream->client()->cidCache().IsSnapOrMirror(stream->primaryFid().cid);
}

int InitProducerID(Inode* stream, InitPIDResponse* reply) {
  InitPIDRequest request;
  TabletRef tablet;
  return CallTabletOfKey(
      stream, {}, InitPIDProc, "InitProducerID", &request, reply, &tablet,
      [&] { return request.mutable_tabletfid(); }, Asks::kMaster);
}

// ---- The meta server

int OndrelSubscriptionRequest(OndrelClient& client, const OndrelStreamRef& stream,
                              SubscriptionRequest* request, SubscriptionResponse* reply) {
  const ActAs user(stream->user_);
  TabletRef tablet;
  const int err =
      CallTabletOfKey(stream->inode_.get(), {}, SubscriptionProc, "OndrelSubscription", request,
                      reply, &tablet, [&] { return request->mutable_tabletfid(); });
  client.CloseStream(stream, err);
  return err;
}

int OndrelSubscriptionAck(OndrelClient& client, const OndrelStreamRef& stream,
                          SubscriptionUpdateAck* ack) {
  const ActAs user(stream->user_);
  SubscriptionUpdateAckResponse reply;
  TabletRef tablet;
  const int err =
      CallTabletOfKey(stream->inode_.get(), {}, SubscriptionAckProc, "OndrelSubscriptionAck", ack,
                      &reply, &tablet, [&] { return ack->mutable_tabletfid(); });
  client.CloseStream(stream, err);
  return err;
}

static JoinStatusCode JoinStatusOf(int err) {
  switch (err) {
    case EINVAL:
      return ARGUMENTS_INVALID;
    case ENOSYS:
      return FUNCTION_UNAVAILABLE;
    case EACCES:
      return STREAM_AUTHORIZATION_FAILED;
    default:
      return RPC_FAILURE;
  }
}

void OndrelJoinGroupRequest(OndrelClient& client, JoinGroupRequest* request,
                            JoinGroupResponse* reply) {
  OndrelStreamRef stream;
  if (const int err =
          client.OpenStreamAndCache(client.config().consumerDefaultStreamName_, &stream)) {
    TRACE(Ondrel, ERROR, "OpenStreamAndCache failed with error %d", err);
    reply->set_joinstatus(STREAM_UNAVAILABLE);
    return;
  }
  const ActAs user(stream->user_);
  TabletRef tablet;
  const int err =
      CallTabletOfKey(stream->inode_.get(), {}, JoinGroupProc, "OndrelJoinGroup", request, reply,
                      &tablet, [&] { return request->mutable_metatabletfid(); });
  if (err) reply->set_joinstatus(JoinStatusOf(err));
  client.CloseStream(stream, err);
}

int FindMetaServer(OndrelClient& client, std::string_view streamName, MetaServer* server) {
  OndrelStreamRef stream;
  if (const int err = client.OpenStreamAndCache(streamName, &stream)) return err;
  const ActAs user(stream->user_);
  TabletRef tablet;
  if (const int err = Table::Of(*stream->inode_).tablets().GetTabletEntry({}, &tablet)) {
    TRACE(Ondrel, ERROR, "GetTabletEntry in FindMetaServerId failed with error %d", err);
    client.CloseStream(stream, err);
    return err;
  }
  CidCache& cidCache = stream->vexclient_->cidCache();
  const uint32_t cid = tablet->fid_.cid;
  ServerChoice choice = cidCache.GetBinding(cid, true, true);
  if (!choice && cidCache.IsSnapOrMirror(cid)) choice = cidCache.GetBinding(cid, false, true);
  if (!choice) return choice.err ? choice.err : EAGAIN;
  if (choice.markedDown || !cidCache.IsServerAlive(choice.serverId)) return EAGAIN;
  *server = {stream->vexclient_, choice.binding, tablet->fid_};
  return 0;
}

int OndrelHeartbeat(const MetaServer& server, HeartbeatRequest* request, HeartbeatResponse* reply) {
  // Leaves time for another heartbeat before the server takes the consumer for dead.
  constexpr uint64_t kTimeoutMs = 5000;
  int err = server.vexclient->AddCredentials(request->mutable_creds());
  if (err) return err;
  ClientStatsRpcStart(OndrelServerProgramId, HeartbeatProc);
  err = RpcThr::SendRequest(server.binding, {.program = OndrelServerProgramId,
                                             .procedure = HeartbeatProc,
                                             .request = {.msg = request},
                                             .reply = reply,
                                             .timeoutMs = kTimeoutMs});
  ClientStatsRpcEnd(OndrelServerProgramId, HeartbeatProc);
  return err ? err : reply->status();
}

}  // namespace vexa::fs
