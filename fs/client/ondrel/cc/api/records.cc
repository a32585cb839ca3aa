// Polls and their messages, the groups of a stream, and where partitions begin and end.
#include <algorithm>
#include <cerrno>
#include <memory>
#include <string>
#include <vector>

#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/ondrel/cc/api/handles.h"
#include "fs/client/ondrel/cc/listener/listener.h"
#include "fs/client/ondrel/cc/listener/listings.h"
#include "fs/client/ondrel/cc/listener/resultset.h"
#include "fs/client/ondrel/cc/offsets.h"
#include "fs/client/ondrel/cc/producer/producer.h"

using namespace vexa::fs;

// ---- Polls

int32_t streams_consumer_poll(streams_consumer_t consumer, uint64_t timeout,
                              streams_consumer_record_t** rec_array, uint32_t* records_size) {
  const CallTrace call(TraceModule::StreamsClient);
  if (const int err = FaultOfConsumer(consumer, {{!rec_array, "Record array is NULL\n"},
                                                 {!records_size, "records_size is NULL\n"}})) {
    return err;
  }
  // The shared pointer keeps the listener in memory until this call returns, even if another
  // thread destroys the consumer while the poll waits.
  const auto listener = Hold<ListenerImpl>(consumer);
  // Isn't deleted here, because a record handed out below has to outlive the call. The program
  // gives it back with streams_consumer_record_destroy.
  auto* const results = new OneMessageListenerResultSet(listener->config());
  // The error isn't looked at until the outputs are written, since a failed poll may still have a
  // record to hand out. When nothing arrived, the array is null and the size 0; otherwise the size
  // is 1.
  const int32_t err = listener->Poll(results, timeout);
  *rec_array = results->EncodeCResultSet();
  *records_size = *rec_array ? 1 : 0;
  return Result(err);
}

// ---- Records

namespace {

// As with producer records, callers test the result only for being nonzero and return EINVAL.
int FaultOfRecord(streams_consumer_record_t cr, std::initializer_list<StreamsFault> others = {}) {
  return FaultOfHandle(OndrelMagic::kConsumerRecord, cr, "consumer record is NULL\n", others);
}

// Doesn't check anything, so FaultOfRecord or FaultOfMessage has to have accepted the handle
// before.
ListenerResultSetFeed* RecordOf(streams_consumer_record_t cr) {
  return ObjectOf<ListenerResultSetFeed>(cr);
}

// Works in two steps because the index can be compared only by reading the record, which needs a
// valid handle. With one message, index 0 passes and 1 is refused; a record that has only an error
// and no message refuses every index.
int FaultOfMessage(streams_consumer_record_t cr, uint32_t index,
                   std::initializer_list<StreamsFault> outputs) {
  if (FaultOfRecord(cr, outputs)) return EINVAL;
  return FirstStreamsFault({{index >= RecordOf(cr)->getMessageCount(), "Invalid message index\n"}});
}

}  // namespace

int32_t streams_consumer_record_destroy(streams_consumer_record_t cr) {
  if (FaultOfRecord(cr)) return EINVAL;
  // Released rather than deleted, as the record was made by the poll and its array goes with it.
  RecordOf(cr)->Release();
  return 0;
}

int32_t streams_consumer_record_get_topic_partition(streams_consumer_record_t cr,
                                                    streams_topic_partition_t* tp) {
  // The handle given out is the plain pointer inside the record's own smart pointer. It adds no
  // reference, so it is good only while the record lives, and the caller must not destroy it.
  if (FaultOfRecord(cr, {{!tp, "topic partition is NULL\n"}})) return EINVAL;
  *tp = ToHandle(RecordOf(cr)->topicFeed().get());
  return 0;
}

int32_t streams_consumer_record_get_message_count(streams_consumer_record_t cr,
                                                  uint32_t* num_msgs) {
  if (FaultOfRecord(cr, {{!num_msgs, "num msg is NULL\n"}})) return EINVAL;
  *num_msgs = RecordOf(cr)->getMessageCount();
  return 0;
}

// Two results to keep apart: the return value tells whether the question was valid, `*error` what
// went wrong with the partition. A record with an error still gives 0 here.
int32_t streams_consumer_record_get_error(streams_consumer_record_t cr, int* error) {
  if (FaultOfRecord(cr, {{!error, "error is NULL\n"}})) return EINVAL;
  *error = RecordOf(cr)->error();
  return 0;
}

int32_t streams_msg_get_key(streams_consumer_record_t cr, uint32_t msg_index, const void** key,
                            uint32_t* key_size) {
  if (FaultOfMessage(cr, msg_index, {{!key, "key is NULL\n"}, {!key_size, "key size is NULL\n"}})) {
    return EINVAL;
  }
  // Points into the record, so the key has to be used or copied before the record is destroyed.
  HandOut(RecordOf(cr)->GetMsgKey(msg_index), key, key_size);
  return 0;
}

int32_t streams_msg_get_value(streams_consumer_record_t cr, uint32_t msg_index, const void** value,
                              uint32_t* value_size) {
  if (FaultOfMessage(cr, msg_index,
                     {{!value, "value is NULL\n"}, {!value_size, "value size is NULL\n"}})) {
    return EINVAL;
  }
  HandOut(RecordOf(cr)->GetMsgValue(msg_index), value, value_size);
  return 0;
}

int32_t streams_msg_get_offset(streams_consumer_record_t cr, uint32_t msg_index, int64_t* offset) {
  if (FaultOfMessage(cr, msg_index, {{!offset, "offset is NULL\n"}})) return EINVAL;
  *offset = RecordOf(cr)->GetMsgOffset(msg_index);
  return 0;
}

int32_t streams_msg_get_timestamp(streams_consumer_record_t cr, uint32_t msg_index,
                                  int64_t* timestamp, int* ts_type) {
  if (FaultOfMessage(cr, msg_index, {{!timestamp, "timestamp is NULL\n"}})) return EINVAL;
  *timestamp = RecordOf(cr)->GetMsgTimestamp(msg_index);
  // `ts_type` is optional and therefore missing from the checks above.
  if (ts_type) *ts_type = RecordOf(cr)->GetMsgTimestampType(msg_index);
  return 0;
}

int32_t streams_msg_get_producer(streams_consumer_record_t cr, uint32_t msg_index,
                                 const char** producer) {
  // No length is given out, so the reader depends on the NUL at the end of the text.
  if (FaultOfMessage(cr, msg_index, {{!producer, "value is NULL\n"}})) return EINVAL;
  *producer = RecordOf(cr)->GetMsgProducer(msg_index).data();  // followed by a NUL
  return 0;
}

// ---- Groups

namespace {

// How one group shares out one topic. When an entry is released, its place in the list stays.
struct Assignment {
  // `info` is declared before `consumers` and takes over the contents of `from` first. The loop
  // has to read `info`, as `from` has been emptied by then.
  explicit Assignment(AssignInfo from) : info(std::move(from)) {
    for (const AssignInfo::Listener& listener : info.listeners) {
      consumers.push_back(listener.clientId.c_str());
    }
  }

  // Has to stay unchanged and in place, because `consumers` points at the characters of its client
  // ids. A short string may keep them inside itself, so even a move would break the pointers. That
  // is why the list holds its entries by unique_ptr: when the vector grows, only those pointers
  // move.
  const AssignInfo info;
  // One id for each listener, in the same order, so a position in this array is also the
  // `consumerIndex` for streams_assign_info_get_assignment. Kept ready so that it can be handed
  // out as a C array without an allocation.
  std::vector<const char*> consumers;
};
using AssignmentList = std::vector<std::unique_ptr<const Assignment>>;

// Looks at the outputs only when the list itself is there. Callers test the result for nonzero
// alone.
int FaultOfList(streams_assign_list_t list, std::initializer_list<StreamsFault> outputs = {}) {
  return FirstStreamsFault({{!list, "assign info is NULL\n"}}) ? EINVAL
                                                               : FirstStreamsFault(outputs);
}

// The handle is a bare pointer to the list, without a magic number to test. Callers have to pass
// what streams_consumer_list_groups gave them, and not null.
AssignmentList& ListOf(streams_assign_list_t list) { return *static_cast<AssignmentList*>(list); }

// Null, after a line on standard error, when there is none.
const Assignment* FindEntry(streams_assign_list_t list, int index) {
  const AssignmentList& entries = ListOf(list);
  // The order matters: the element may be read only once the index is known to be in range. The
  // last test finds entries that were released. In a list of 3 whose entry 1 was destroyed, 0 and
  // 2 are found, while -1, 1 and 3 are refused.
  const bool isThere = index >= 0 && static_cast<size_t>(index) < entries.size() &&
                       entries[static_cast<size_t>(index)];
  if (FirstStreamsFault({{!isThere, "index is Invalid\n"}})) return nullptr;
  return entries[static_cast<size_t>(index)].get();
}

// Serves the getters for stream, topic and group, which differ only in the member that `text`
// selects. An empty text becomes null and 0. Otherwise the pointer leads into the entry and lasts
// until that entry is destroyed; the size leaves out the final NUL, so "orders" gives 6.
int HandOutText(streams_assign_list_t list, int index, const std::string AssignInfo::* text,
                const char** data, uint32_t* size) {
  const Assignment* const entry = FindEntry(list, index);
  if (!entry) return EINVAL;
  const std::string& value = entry->info.*text;
  *data = value.empty() ? nullptr : value.c_str();
  *size = static_cast<uint32_t>(value.size());
  return 0;
}

}  // namespace

int32_t streams_consumer_list_groups(streams_consumer_t consumer, const char* stream_name,
                                     const char* group_name, int timeout_ms, uint32_t* num_groups,
                                     uint32_t* assignmentSize,
                                     streams_assign_list_t* assignVector) {
  const CallTrace call(TraceModule::StreamsClient, stream_name);
  if (const int err = FaultOfConsumer(consumer, {{!num_groups, "num_groups is NULL\n"},
                                                 {!assignmentSize, "assignmentSize is NULL\n"},
                                                 {!assignVector, "assignVector is NULL\n"}})) {
    return err;
  }
  ConsumerGroupList found;
  const int err = GetConsumerGroupListFromStream(Hold<ListenerImpl>(consumer), TextOf(stream_name),
                                                 TextOf(group_name), timeout_ms, &found);
  // Leaves before the list is allocated, so there is nothing to free and the outputs stay
  // unwritten.
  if (err) return Result(err);
  // From here on the list belongs to the program, which gives it back with
  // streams_assign_info_destroy_all.
  auto* const list = new AssignmentList();
  for (AssignInfo& info : found.entries) {
    // Each entry gets a heap object of its own, whose address stays the same while the list grows.
    // The texts are moved out of `found`, of which only the number of groups is used afterwards.
    // That number is separate from the list's size: two groups with three topics each give 2 and
    // 6.
    list->push_back(std::make_unique<Assignment>(std::move(info)));
  }
  *num_groups = found.numGroups;
  *assignmentSize = static_cast<uint32_t>(list->size());
  *assignVector = list;
  return 0;
}

int32_t streams_assign_info_get_stream(streams_assign_list_t list, int index, const char** stream,
                                       uint32_t* stream_size) {
  if (FaultOfList(list, {{!stream, "stream is NULL\n"}, {!stream_size, "stream size is NULL\n"}})) {
    return EINVAL;
  }
  return HandOutText(list, index, &AssignInfo::stream, stream, stream_size);
}

int32_t streams_assign_info_get_topic(streams_assign_list_t list, int index, const char** topic,
                                      uint32_t* topic_size) {
  if (FaultOfList(list, {{!topic, "topic is NULL\n"}, {!topic_size, "topic size is NULL\n"}})) {
    return EINVAL;
  }
  return HandOutText(list, index, &AssignInfo::topic, topic, topic_size);
}

int32_t streams_assign_info_get_groupid(streams_assign_list_t list, int index, const char** group,
                                        uint32_t* group_size) {
  if (FaultOfList(list, {{!group, "group is NULL\n"}, {!group_size, "group size is NULL\n"}})) {
    return EINVAL;
  }
  return HandOutText(list, index, &AssignInfo::groupId, group, group_size);
}

int32_t streams_assign_info_get_error(streams_assign_list_t list, int index, int* error) {
  if (FaultOfList(list, {{!error, "error is NULL\n"}})) return EINVAL;
  // An entry whose lookup failed is still a valid entry: its error goes to `*error`, and the call
  // returns 0.
  const Assignment* const entry = FindEntry(list, index);
  if (!entry) return EINVAL;
  *error = entry->info.err;
  return 0;
}

int32_t streams_assign_info_get_num_consumers(streams_assign_list_t list, int index,
                                              int* num_consumers) {
  if (FaultOfList(list, {{!num_consumers, "num_consumers is NULL\n"}})) return EINVAL;
  const Assignment* const entry = FindEntry(list, index);
  if (!entry) return EINVAL;
  *num_consumers = static_cast<int>(entry->consumers.size());
  return 0;
}

int32_t streams_assign_info_list_consumers(streams_assign_list_t list, int index,
                                           const char* const** consumers, int* num_consumers) {
  if (FaultOfList(list, {{!consumers, "consumers is NULL\n"},
                         {!num_consumers, "num_consumers is NULL\n"}})) {
    return EINVAL;
  }
  // The array and its strings belong to the entry and must not be freed. For an entry without
  // consumers, the pointer may or may not be null, so readers have to go by the count.
  const Assignment* const entry = FindEntry(list, index);
  if (!entry) return EINVAL;
  *consumers = entry->consumers.data();
  *num_consumers = static_cast<int>(entry->consumers.size());
  return 0;
}

int32_t streams_assign_info_get_assignment(streams_assign_list_t list, int index, int consumerIndex,
                                           int** assignments, int* size) {
  if (FaultOfList(list, {{!assignments, "assignments is NULL\n"}, {!size, "size is NULL\n"}})) {
    return EINVAL;
  }
  const Assignment* const entry = FindEntry(list, index);
  if (!entry) return EINVAL;
  const std::vector<AssignInfo::Listener>& listeners = entry->info.listeners;
  // A negative index turns into a huge number here, which does no harm, as the check below tests
  // the sign of the original.
  const auto place = static_cast<size_t>(consumerIndex);
  if (FirstStreamsFault(
          {{consumerIndex < 0 || place >= listeners.size(), "consumer index is Invalid\n"}})) {
    return EINVAL;
  }
  // Unlike the list of consumers, the ids are copied into a new array, which the caller frees. The
  // number of ids is given, not that of bytes: partitions 0, 3 and 7 give 3.
  const std::vector<int32_t>& feedIds = listeners[place].feedIds;
  *assignments = NewArray<int>(feedIds.size());
  // With no ids, this writes nothing, so a null array is fine.
  std::copy(feedIds.begin(), feedIds.end(), *assignments);
  *size = static_cast<int>(feedIds.size());
  return 0;
}

int32_t streams_assign_info_destroy(streams_assign_list_t list, int index) {
  // The list has to be tested first, since FindEntry reads it. An entry that was already destroyed
  // is refused, so a second call for the same index returns EINVAL.
  if (FaultOfList(list) || !FindEntry(list, index)) return EINVAL;
  // Empties the place instead of erasing it, or later entries would move to other indexes. Texts
  // and arrays that were handed out from this entry end with it. The list itself remains until
  // streams_assign_info_destroy_all, even when all its places are empty.
  ListOf(list)[static_cast<size_t>(index)].reset();
  return 0;
}

int32_t streams_assign_info_destroy_all(streams_assign_list_t list) {
  if (FaultOfList(list)) return EINVAL;
  // The cast back to AssignmentList is needed for the destructors to run. They free the entries
  // that are left; emptied places need nothing.
  delete &ListOf(list);
  return 0;
}

// ---- Offsets

namespace {

// Finds out from the handle which kind of client it is, and returns it as the common base. The
// shared pointer keeps the client alive during the request. When neither kind matches, the
// condition is simply `true`, to print the message; callers return EINVAL on null without printing
// again.
std::shared_ptr<OndrelClient> HoldClient(streams_client_t client) {
  if (Is(OndrelMagic::kConsumer, client)) return Hold<ListenerImpl>(client);
  if (Is(OndrelMagic::kProducer, client)) return Hold<OndrelProducer>(client);
  FirstStreamsFault({{true, "Invalid streams_client_t\n"}});
  return nullptr;
}

// `times`: null for the first message of each partition. The other arrays may be null, too.
int32_t FindOffsets(const std::shared_ptr<OndrelClient>& client,
                    const streams_topic_partition_t* tps, uint32_t count, int timeoutMs,
                    const int64_t* times, int64_t* offsets, int64_t* outTimes, int* errors) {
  TopicFeeds feeds;
  // Refused partitions end the call before any output is written. After a success, `feeds` has to
  // have one element for each partition, in the same order, as the loop below goes by index.
  if (TakePartitions(*client, tps, count, kBadId, &feeds)) return EINVAL;
  std::vector<FeedOffset> asked(count);
  for (uint32_t i = 0; i < count; ++i) {
    asked[i].feed = feeds[i];
    // Without `times`, the field keeps the value that FeedOffset gives it, and the request for
    // beginnings relies on that.
    if (times) asked[i].time = times[i];
  }
  // Fills in the answers in place, so element i still belongs to partition i. The error is kept
  // for the end, because the outputs are also written after a failure. If the first of two
  // partitions has a message at offset 120 that is recent enough and the second has none,
  // `offsets` becomes 120, -1.
  const int err = OffsetsForTimes(client, timeoutMs, &asked);
  for (uint32_t i = 0; i < count; ++i) {
    // `offsets` and `errors` are written without a test, so callers have to refuse null for them;
    // only `outTimes` may be left out.
    offsets[i] = asked[i].outOffset;
    if (outTimes) outTimes[i] = asked[i].outTime;
    errors[i] = asked[i].err;
  }
  return Result(err);
}

}  // namespace

int32_t streams_consumer_get_offsets_for_times(streams_consumer_t consumer,
                                               const streams_topic_partition_t* tps,
                                               uint32_t tps_size, int timeout_ms,
                                               const int64_t* times, int64_t* out_offsets,
                                               int64_t* out_times, int* out_errors) {
  // TopicOf runs before `tps` is checked, so it has to cope with a null array.
  const CallTrace call(TraceModule::StreamsClient, TopicOf(tps, tps_size));
  // Null `times` has to be refused here: FindOffsets would take it as a request for the first
  // messages and return plausible but wrong offsets.
  if (const int err = FaultOfConsumer(consumer, {{!tps, "topic partition array is NULL\n"},
                                                 {!out_offsets, "output offsets array is NULL\n"},
                                                 {!out_errors, "output errors array is NULL\n"},
                                                 {!times, "times array is NULL\n"}})) {
    return err;
  }
  return FindOffsets(Hold<ListenerImpl>(consumer), tps, tps_size, timeout_ms, times, out_offsets,
                     out_times, out_errors);
}

int32_t streams_get_begin_offsets(streams_client_t client, const streams_topic_partition_t* tps,
                                  uint32_t tps_size, int64_t* out_offsets, int* out_errors,
                                  int timeout_ms) {
  const CallTrace call(TraceModule::StreamsClient, TopicOf(tps, tps_size));
  // The client isn't among these checks because it may be of either kind; HoldClient tests it
  // below.
  if (FirstStreamsFault({{!tps, "topic partition array is NULL\n"},
                         {!out_offsets, "output offsets array is NULL\n"},
                         {!out_errors, "output errors array is NULL\n"}})) {
    return EINVAL;
  }
  // Precedes HoldClient, so a forked child gets ESTALE whatever handle it passes.
  if (IsForkedCopy()) return Result(ESTALE);
  const auto held = HoldClient(client);
  if (!held) return EINVAL;
  // The first null asks for beginnings instead of times, the second leaves out the messages'
  // times.
  return FindOffsets(held, tps, tps_size, timeout_ms, nullptr, out_offsets, nullptr, out_errors);
}

int32_t streams_get_end_offsets(streams_client_t client, const streams_topic_partition_t* tps,
                                uint32_t tps_size, int64_t* out_offsets, int timeout_ms) {
  const CallTrace call(TraceModule::StreamsClient, TopicOf(tps, tps_size));
  if (FirstStreamsFault({{!tps, "topic partition array is NULL\n"},
                         {!out_offsets, "output offsets array is NULL\n"}})) {
    return EINVAL;
  }
  if (IsForkedCopy()) return Result(ESTALE);
  const auto held = HoldClient(client);
  TopicFeeds feeds;
  // `held` has to be tested first, as the second part dereferences it. HoldClient has then already
  // printed its message.
  if (!held || TakePartitions(*held, tps, tps_size, kBadId, &feeds)) return EINVAL;
  std::vector<int64_t> offsets;
  const int err = EndOffsetsSync(held, feeds, timeout_ms, &offsets);
  // Unlike beginnings, ends are written only on success. The copy goes by the size of `offsets`,
  // so EndOffsetsSync must give exactly one for each partition: more would run past the caller's
  // array, which has room for `tps_size`.
  if (err == 0) std::copy(offsets.begin(), offsets.end(), out_offsets);
  return Result(err);
}
