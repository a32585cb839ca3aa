// Consumers: what they read, and their positions. For messages see records.cc.
#include <algorithm>
#include <cerrno>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/ondrel/cc/api/handles.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/listings.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

namespace {

// Some functions print these instead of kBadId.
constexpr char kWrongId[] = "Invalid topic partition id\n";
constexpr char kNegativeId[] = "Partition id is negative\n";

// The common path of calls on an array of partitions: check the consumer, keep it alive, turn the
// handles into feeds, run op, record its error. The default for name is evaluated where
// OnPartitions is called, so the trace shows the API function and not this template.
template <typename Op>
int32_t OnPartitions(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                     uint32_t count, const char* noId, Op op,
                     const char* name = __builtin_FUNCTION()) {
  // TopicOf copes with a null array, a count of 0 and a handle of another kind, so the trace can
  // begin before the arguments are checked.
  const CallTrace call(TraceModule::StreamsClient, TopicOf(tps, count), name);
  // A null array is a fault only with a count above 0. With a count of 0, op runs on an empty
  // list.
  if (const int err =
          FaultOfConsumer(consumer, {{!tps && count, "topic partition array is NULL\n"}})) {
    return err;
  }
  // Held until op has returned. The feeds below are plain pointers to the caller's partitions and
  // have no such protection, so the caller must keep those alive during the call.
  const auto listener = Hold<ListenerImpl>(consumer);
  TopicFeeds feeds;
  // The partitions are checked before op runs, so one bad handle means that op does nothing for
  // the others either. The failure was recorded where it was found, hence no Result here.
  if (TakePartitions(*listener, tps, count, noId, &feeds)) return EINVAL;
  return Result(op(*listener, feeds));
}

}  // namespace

// ---- Opening and closing

int32_t streams_consumer_create_v10(streams_config_t config, streams_commit_cb commit_cb,
                                    void* cb_ctx, streams_consumer_t* consumer) {
  const CallTrace call(TraceModule::StreamsClient);
  // A null config is allowed and reaches the listener as null; only a handle of another kind is
  // refused.
  if (FirstStreamsFault(
          {{!consumer, "consumer is NULL\n"},
           {config && !Is(OndrelMagic::kConfig, config), "Invalid streams_config_t\n"}})) {
    return EINVAL;
  }
  // Refused before anything is created. FaultOfHandle gives the same error for an existing
  // consumer in a forked child.
  if (IsForkedCopy()) return Result(ESTALE);
  ListenerImpl::Args args{.config = config ? ObjectOf<OndrelConfig>(config) : nullptr};
  // Without a callback the argument keeps its default, and cb_ctx is ignored.
  if (commit_cb) {
    args.autoCommitCb = std::make_shared<ListenerCommitCallbackC>(commit_cb, cb_ctx);
  }
  *consumer = ToHandle(ListenerImpl::GetListener(args));
  // The output is written before this test, so after a failure here the caller holds a null handle
  // along with EINVAL.
  return FirstStreamsFault({{!*consumer, "ListenerImpl::GetListener returned NULL\n"}});
}

int32_t streams_consumer_create(streams_config_t config, streams_consumer_t* consumer) {
  return streams_consumer_create_v10(config, nullptr, nullptr, consumer);
}

// Closes the consumer instead of deleting it, unlike the destroy functions for configurations and
// partitions. The object is shared, and a call still running in another thread may hold it.
int32_t streams_consumer_destroy(streams_consumer_t consumer) {
  const CallTrace call(TraceModule::StreamsClient);
  if (const int err = FaultOfHandle(OndrelMagic::kConsumer, consumer, "consumer is NULL\n")) {
    return err;
  }
  const auto listener = Hold<ListenerImpl>(consumer);
  // The timeout comes from the consumer's own configuration; the caller can't choose one.
  return Result(listener->Close(listener->config().rpcTimeoutMs_));
}

int32_t streams_consumer_wakeup(streams_consumer_t consumer) {
  if (const int err = FaultOfConsumer(consumer)) return err;
  // Returned as it comes, without Result, so an error from Wakeup isn't passed to
  // CallTrace::Failed.
  return Hold<ListenerImpl>(consumer)->Wakeup();
}

// ---- What it reads

int32_t streams_consumer_subscribe_topics(streams_consumer_t consumer, const char* const* topics,
                                          uint32_t topics_size, streams_rebalance_cb assign_cb,
                                          streams_rebalance_cb revoke_cb, void* cb_ctx) {
  // The first topic stands for the whole list in the trace. Both tests are needed before topics[0]
  // may be read.
  const CallTrace call(TraceModule::StreamsClient, topics && topics_size ? topics[0] : nullptr);
  if (const int err =
          FaultOfConsumer(consumer, {{!topics && topics_size, "topic array is NULL\n"}})) {
    return err;
  }
  // A separate step, because the conditions in a list are all evaluated before the first one is
  // reported. In the list above, the count would walk a null array. For a null array of size 0 the
  // range is empty and nothing is read.
  if (FirstStreamsFault(
          {{std::count(topics, topics + topics_size, nullptr) != 0, "topic name is NULL\n"}})) {
    return EINVAL;
  }
  // The callback object is made even if both functions are null, so null functions travel inside
  // it rather than as a null object.
  return Result(Hold<ListenerImpl>(consumer)->SubscribeTopics(
      {topics, topics + topics_size},
      std::make_shared<ListenerRebalanceCallbackC>(assign_cb, revoke_cb, cb_ctx)));
}

int32_t streams_consumer_subscribe_regex(streams_consumer_t consumer, const char* regex,
                                         const char* topic_blacklist,
                                         streams_rebalance_cb assign_cb,
                                         streams_rebalance_cb revoke_cb, void* cb_ctx) {
  const CallTrace call(TraceModule::StreamsClient, regex);
  if (const int err = FaultOfConsumer(consumer, {{!regex, "topic regex is NULL\n"}})) {
    return err;
  }
  // The blacklist is optional: null becomes an empty text, while a null regex was refused above.
  return Result(Hold<ListenerImpl>(consumer)->SubscribeRegex(
      regex, TextOf(topic_blacklist),
      std::make_shared<ListenerRebalanceCallbackC>(assign_cb, revoke_cb, cb_ctx)));
}

int32_t streams_consumer_unsubscribe(streams_consumer_t consumer) {
  const CallTrace call(TraceModule::StreamsClient);
  if (const int err = FaultOfConsumer(consumer)) return err;
  return Result(Hold<ListenerImpl>(consumer)->Unsubscribe());
}

int32_t streams_consumer_assign_partitions(streams_consumer_t consumer,
                                           const streams_topic_partition_t* tps,
                                           uint32_t tps_size) {
  // Differs from assigning more partitions only in the mode given to SubscribeFeeds. A size of 0
  // passes the checks and asks to replace the assignment by an empty list.
  return OnPartitions(consumer, tps, tps_size, kWrongId, [](ListenerImpl& listener, auto& feeds) {
    return listener.SubscribeFeeds(feeds, ListenerImpl::REPLACE);
  });
}

int32_t streams_consumer_assign_more_partitions(streams_consumer_t consumer,
                                                const streams_topic_partition_t* tps,
                                                uint32_t tps_size) {
  return OnPartitions(consumer, tps, tps_size, kWrongId, [](ListenerImpl& listener, auto& feeds) {
    return listener.SubscribeFeeds(feeds, ListenerImpl::INCREMENTAL);
  });
}

int32_t streams_consumer_unassign_partitions(streams_consumer_t consumer,
                                             const streams_topic_partition_t* tps,
                                             uint32_t tps_size) {
  return OnPartitions(consumer, tps, tps_size, kWrongId, [](ListenerImpl& listener, auto& feeds) {
    return listener.UnsubscribeFeeds(feeds);
  });
}

// The caller owns the results: each partition is released by streams_topic_partition_destroy, the
// array by free(). Without an assignment the array is null, the size 0, and the call still
// succeeds.
int32_t streams_consumer_get_assignment(streams_consumer_t consumer,
                                        streams_topic_partition_t** tps, uint32_t* tps_size) {
  if (const int err = FaultOfConsumer(
          consumer, {{!tps, "NULL input variable\n"}, {!tps_size, "NULL input variable\n"}})) {
    return err;
  }
  std::vector<TopicFeedRef> feeds;
  // Kept in a variable because the loop below still needs the consumer's cluster path.
  const auto listener = Hold<ListenerImpl>(consumer);
  listener->GetAssignmentList(&feeds);
  *tps = NewArray<streams_topic_partition_t>(feeds.size());
  *tps_size = static_cast<uint32_t>(feeds.size());
  for (size_t i = 0; i < feeds.size(); ++i) {
    // A new object for each partition, so that the caller can destroy it without touching the
    // consumer's own feeds.
    auto* const feed = new OndrelTopicFeed(feeds[i]->streamName(), feeds[i]->topicName(),
                                           feeds[i]->topicFeedID(), true);
    // The same step that TakePartition applies to partitions coming in from the caller.
    feed->Normalize(listener->clusterPath());
    (*tps)[i] = ToHandle(feed);
  }
  return 0;
}

int32_t streams_consumer_get_subscription(streams_consumer_t consumer, char*** topic_names,
                                          uint32_t* topic_size) {
  if (const int err = FaultOfConsumer(consumer, {{!topic_names, "NULL input variable\n"},
                                                 {!topic_size, "NULL input variable\n"}})) {
    return err;
  }
  std::vector<std::string> names;
  Hold<ListenerImpl>(consumer)->GetSubscriptionList(&names);
  *topic_names = NewArray<char*>(names.size());
  // Each name is a separate copy, so the caller frees every name and then the array. Without names
  // the array is null and nothing is written to it.
  std::transform(names.begin(), names.end(), *topic_names, NewText);
  *topic_size = static_cast<uint32_t>(names.size());
  return 0;
}

int32_t streams_consumer_is_part_of_consumer_group(streams_consumer_t consumer,
                                                   bool* is_part_of_group) {
  if (const int err =
          FaultOfConsumer(consumer, {{!is_part_of_group, "is_part_of_group is NULL\n"}})) {
    return err;
  }
  *is_part_of_group = !Hold<ListenerImpl>(consumer)->config().groupId_.empty();
  return 0;
}

int32_t streams_consumer_pause(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                               uint32_t tps_size) {
  // The id -1, which streams_topic_partition_create accepts, is refused here and in resume, with
  // the text about a negative id.
  return OnPartitions(consumer, tps, tps_size, kNegativeId,
                      [](ListenerImpl& listener, auto& feeds) { return listener.Pause(feeds); });
}

int32_t streams_consumer_resume(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                                uint32_t tps_size) {
  return OnPartitions(consumer, tps, tps_size, kNegativeId,
                      [](ListenerImpl& listener, auto& feeds) { return listener.Resume(feeds); });
}

// ---- Commits

namespace {

// The partitions that a call is to commit. `feeds` stays empty when there are none.
int TakeCommit(streams_consumer_t consumer, const streams_topic_partition_t* tps,
               const int64_t* cursors, uint32_t count, TopicFeeds* feeds) {
  // Null arrays are accepted with a count of 0; the list then stays empty, and the caller decides
  // what that means.
  if (const int err = FaultOfConsumer(consumer, {{!tps && count, "topic partition array is NULL\n"},
                                                 {!cursors && count, "cursor array is NULL\n"}})) {
    return err;
  }
  const auto listener = Hold<ListenerImpl>(consumer);
  // Checks all pairs before the caller commits any: a negative cursor in the third pair also keeps
  // the first two from being committed. On success feeds[i] belongs to cursors[i], as the order is
  // kept and no pair is skipped.
  for (uint32_t i = 0; i < count; ++i) {
    OndrelTopicFeed* const feed = TakePartition(*listener, tps[i], kNegativeId);
    // The test of the cursor is skipped if the partition was refused, so a bad pair prints one
    // line.
    if (!feed || FirstStreamsFault({{cursors[i] < 0, "cursor value is negative\n"}})) return EINVAL;
    feeds->push_back(feed);
  }
  return 0;
}

}  // namespace

int32_t streams_consumer_commit_sync(streams_consumer_t consumer,
                                     const streams_topic_partition_t* tps, const int64_t* cursors,
                                     uint32_t tps_size) {
  const CallTrace call(TraceModule::StreamsClient, TopicOf(tps, tps_size));
  TopicFeeds feeds;
  if (const int err = TakeCommit(consumer, tps, cursors, tps_size, &feeds)) return err;
  // Nothing to commit counts as success, and CommitFeeds isn't called.
  if (feeds.empty()) return 0;
  // TakeCommit succeeded, so feeds and cursors have the same length, tps_size.
  return Result(Hold<ListenerImpl>(consumer)->CommitFeeds(feeds, {cursors, cursors + tps_size}, {},
                                                          true, nullptr));
}

int32_t streams_consumer_commit_async(streams_consumer_t consumer,
                                      const streams_topic_partition_t* tps, const int64_t* cursors,
                                      uint32_t tps_size, streams_commit_cb commit_cb,
                                      void* cb_ctx) {
  const CallTrace call(TraceModule::StreamsClient, TopicOf(tps, tps_size));
  TopicFeeds feeds;
  // The result waits until the callback has been tested. A call with a bad partition and no
  // callback prints both faults, and a missing callback gives EINVAL even where err is ESTALE.
  const int err = TakeCommit(consumer, tps, cursors, tps_size, &feeds);
  if (FirstStreamsFault({{!commit_cb, "consumer commit callback is NULL\n"}})) return EINVAL;
  if (err) return err;
  // Unlike the synchronous call, this one has no shortcut for an empty list: CommitFeeds is still
  // called, with the callback.
  return Result(Hold<ListenerImpl>(consumer)->CommitFeeds(
      feeds, {cursors, cursors + tps_size}, {}, false,
      std::make_shared<ListenerCommitCallbackC>(commit_cb, cb_ctx)));
}

int32_t streams_consumer_commit_all_sync(streams_consumer_t consumer) {
  const CallTrace call(TraceModule::StreamsClient);
  if (const int err = FaultOfConsumer(consumer)) return err;
  return Result(Hold<ListenerImpl>(consumer)->CommitAll(true, nullptr));
}

int32_t streams_consumer_commit_all_async(streams_consumer_t consumer, streams_commit_cb commit_cb,
                                          void* cb_ctx) {
  const CallTrace call(TraceModule::StreamsClient);
  if (const int err = FaultOfConsumer(consumer)) return err;
  std::shared_ptr<ListenerCommitCallback> callback;
  // The callback is optional here, though streams_consumer_commit_async insists on one. Without it
  // a null pointer is passed and cb_ctx is ignored.
  if (commit_cb) callback = std::make_shared<ListenerCommitCallbackC>(commit_cb, cb_ctx);
  return Result(Hold<ListenerImpl>(consumer)->CommitAll(false, std::move(callback)));
}

// ---- Positions

static int32_t SeekAll(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                       uint32_t count, int64_t offset, const char* name = __builtin_FUNCTION()) {
  // Seek wants one offset for each feed, so the single offset is repeated: three partitions and -1
  // give -1, -1, -1.
  const auto seek = [&](ListenerImpl& listener, auto& feeds) {
    std::vector<int64_t> offsets(feeds.size(), offset);
    return listener.Seek(feeds, &offsets);
  };
  // The name has to be handed on. Left to its default, it would be evaluated here, and the trace
  // would show SeekAll.
  return OnPartitions(consumer, tps, count, kBadId, seek, name);
}

int32_t streams_consumer_seek_to_beginning(streams_consumer_t consumer,
                                           const streams_topic_partition_t* tp, uint32_t tp_size) {
  // -1 asks for the beginning. A caller can't pass it to streams_consumer_seek, which refuses
  // negative offsets.
  return SeekAll(consumer, tp, tp_size, -1);
}

int32_t streams_consumer_seek_to_end(streams_consumer_t consumer,
                                     const streams_topic_partition_t* tp, uint32_t tp_size) {
  // The largest offset asks for the end. streams_consumer_seek lets this value through too, so it
  // reaches Seek in the same way from there.
  return SeekAll(consumer, tp, tp_size, INT64_MAX);
}

int32_t streams_consumer_seek(streams_consumer_t consumer, streams_topic_partition_t partition,
                              int64_t offset) {
  const CallTrace call(TraceModule::StreamsClient, TopicOf(partition));
  // Only the first fault is printed: with a null partition and a negative offset, the line is
  // about the partition.
  if (const int err = FaultOfConsumer(consumer, {{!partition, "topic partition is NULL\n"},
                                                 {offset < 0, "offset is negative\n"}})) {
    return err;
  }
  const auto listener = Hold<ListenerImpl>(consumer);
  OndrelTopicFeed* const feed = TakePartition(*listener, partition, kNegativeId);
  if (!feed) return EINVAL;
  std::vector<int64_t> offsets{offset};
  return Result(listener->Seek({feed}, &offsets));
}

// The common path of calls that ask for one offset of one partition. As in OnPartitions, the
// default for name is evaluated at the call, so the trace shows the API function.
template <typename Query>
static int32_t QueryOffset(streams_consumer_t consumer, streams_topic_partition_t tp,
                           int64_t* offset, Query query, const char* name = __builtin_FUNCTION()) {
  const CallTrace call(TraceModule::StreamsClient, TopicOf(tp), name);
  if (const int err = FaultOfConsumer(
          consumer, {{!tp, "topic partition is NULL\n"}, {!offset, "offset is NULL\n"}})) {
    return err;
  }
  const auto listener = Hold<ListenerImpl>(consumer);
  OndrelTopicFeed* const feed = TakePartition(*listener, tp, kBadId);
  if (!feed) return EINVAL;
  int64_t found = 0;  // queries write it in any case
  const int32_t err = query(*listener, feed, &found);
  // Since the query may write even when it fails, it gets a local variable; the caller's offset
  // changes only on success.
  if (err == 0) *offset = found;
  return Result(err);
}

int32_t streams_consumer_committed(streams_consumer_t consumer, streams_topic_partition_t tp,
                                   int64_t* offset) {
  return QueryOffset(consumer, tp, offset, [](ListenerImpl& listener, auto* feed, int64_t* found) {
    return listener.QueryCommitted(feed, found, nullptr);
  });
}

int32_t streams_consumer_position(streams_consumer_t consumer, streams_topic_partition_t tp,
                                  int64_t* offset) {
  return QueryOffset(consumer, tp, offset, [](ListenerImpl& listener, auto* feed, int64_t* found) {
    return listener.QueryPosition(feed, found);
  });
}

// ---- Topics

int32_t streams_consumer_get_num_partitions(streams_consumer_t consumer, const char* topic_name,
                                            uint32_t* num_partitions) {
  const CallTrace call(TraceModule::StreamsClient, topic_name);
  // The arguments are tested before the consumer here, so a null topic name is what gets reported
  // even if the consumer is null as well.
  if (FirstStreamsFault(
          {{!topic_name, "topic name is NULL\n"}, {!num_partitions, "num_partitions is NULL\n"}})) {
    return EINVAL;
  }
  if (const int err = FaultOfConsumer(consumer)) return err;
  *num_partitions = 0;
  // The output is already 0 at this point, so a failed lookup leaves 0 and not an old count.
  const int32_t count = FeedCount(*Hold<ListenerImpl>(consumer), topic_name);
  if (count < 0) {
    // Negative counts carry an error number: -2 becomes 2, ENOENT. -1 is an exception and becomes
    // EINVAL, where plain negation would give 1, EPERM.
    const int err = count == -1 ? EINVAL : -count;
    TRACE(Ondrel, ERROR, "fetching topic %s metadata failed (err %d)", topic_name, err);
    return Result(err);
  }
  *num_partitions = static_cast<uint32_t>(count);
  return 0;
}

int32_t streams_consumer_list_topics(streams_consumer_t consumer, const char* stream_name,
                                     char*** topic_names, int32_t** num_partitions,
                                     uint32_t* num_topics) {
  const CallTrace call(TraceModule::StreamsClient, stream_name);
  if (FirstStreamsFault({{!topic_names, "topic_names is NULL\n"},
                         {!num_partitions, "num_partitions is NULL\n"},
                         {!num_topics, "num_topics is NULL\n"}})) {
    return EINVAL;
  }
  if (const int err = FaultOfConsumer(consumer)) return err;
  *num_topics = 0;
  std::vector<ListedTopic> topics;
  // A null stream name is passed on as an empty text. If this fails, the number of topics is 0 and
  // both array pointers are still as the caller left them.
  const int err = GetTopicsFromStream(*Hold<ListenerImpl>(consumer), TextOf(stream_name), &topics);
  if (err) return Result(err);
  *topic_names = NewArray<char*>(topics.size());
  *num_partitions = NewArray<int32_t>(topics.size());
  // The arrays run in parallel: num_partitions[i] belongs to topic_names[i]. The caller frees each
  // name and both arrays; without topics both are null.
  for (size_t i = 0; i < topics.size(); ++i) {
    (*topic_names)[i] = NewText(topics[i].fullName);
    (*num_partitions)[i] = topics[i].numFeeds;
  }
  *num_topics = static_cast<uint32_t>(topics.size());
  return 0;
}
