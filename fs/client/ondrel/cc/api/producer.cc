// Producers and their records.
#include "fs/client/ondrel/cc/producer/producer.h"

#include <cerrno>
#include <string>

#include "fs/client/fileclient/cc/api_support/startup.h"
#include "fs/client/ondrel/cc/api/handles.h"
#include "fs/client/ondrel/cc/producer/producerrecord.h"
#include "fs/common/tracepoint.h"

using namespace vexa::fs;

namespace {

// Tests the producer handle and the call's other arguments in one step; `others` pairs each
// condition that would be a fault with the line to print for it. Callers return a nonzero result
// unchanged, and may use Hold only after a 0.
int FaultOfProducer(streams_producer_t producer, std::initializer_list<StreamsFault> others = {}) {
  return FaultOfHandle(OndrelMagic::kProducer, producer, "producer handle is NULL\n", others);
}
// Callers take this result as a plain yes or no and return EINVAL themselves. ObjectOf may follow
// only after a 0.
int FaultOfProducerRecord(streams_producer_record_t pr,
                          std::initializer_list<StreamsFault> others = {}) {
  return FaultOfHandle(OndrelMagic::kProducerRecord, pr, "producer record is NULL\n", others);
}

}  // namespace

// ---- Producers

int32_t streams_producer_create(streams_config_t config, streams_producer_t* producer) {
  const CallTrace call(TraceModule::StreamsClient);
  // A null config passes, as it stands for the defaults; a non-null one has to be a configuration.
  if (FirstStreamsFault(
          {{!producer, "Producer is NULL\n"},
           {config && !Is(OndrelMagic::kConfig, config), "Invalid streams_config_t\n"}})) {
    return EINVAL;
  }
  // Has to come before GetProducer, so that a forked child makes no producer.
  if (IsForkedCopy()) return Result(ESTALE);
  OndrelProducer* const made =
      OndrelProducer::GetProducer({.config = config ? ObjectOf<OndrelConfig>(config) : nullptr});
  // `*producer` is still unwritten here, so after a failure the caller's variable keeps its old
  // value.
  if (FirstStreamsFault({{!made, "OndrelProducer::GetProducer returned NULL\n"}})) return EINVAL;
  *producer = ToHandle(made);
  return 0;
}

int32_t streams_producer_destroy(streams_producer_t producer) {
  const CallTrace call(TraceModule::StreamsClient);
  // The same check as FaultOfProducer, but with a message of its own.
  if (const int err = FaultOfHandle(OndrelMagic::kProducer, producer, "Producer is NULL\n")) {
    return err;
  }
  // The shared pointer from Hold lives until the whole expression has been evaluated, so the
  // object lasts at least until Close has returned.
  return Result(Hold<OndrelProducer>(producer)->Close());
}

int32_t streams_producer_flush(streams_producer_t producer) {
  const CallTrace call(TraceModule::StreamsClient);
  if (const int err = FaultOfProducer(producer)) return err;
  return Result(Hold<OndrelProducer>(producer)->Flush());
}

int32_t streams_producer_get_num_partitions(streams_producer_t producer, const char* topic_name,
                                            int* num_partitions) {
  const CallTrace call(TraceModule::StreamsClient, topic_name);
  if (const int err = FaultOfProducer(producer, {{!topic_name, "topic name is NULL\n"},
                                                 {!num_partitions, "num_partitions is NULL\n"}})) {
    return err;
  }
  *num_partitions = 0;
  // The output was set to 0 beforehand, so a failure that writes nothing leaves 0 there, as
  // streams.h promises.
  const int err = Hold<OndrelProducer>(producer)->GetNumPartitions(topic_name, num_partitions);
  if (err) TRACE(Ondrel, ERROR, "fetching topic %s metadata failed (err %d)", topic_name, err);
  return Result(err);
}

int32_t streams_producer_send_buffer_get_size(streams_producer_t producer, int* count) {
  if (const int err = FaultOfProducer(producer, {{!count, "count is NULL\n"}})) return err;
  *count = 0;
  // This gives no error to pass on: once the arguments are accepted, the call returns 0.
  Hold<OndrelProducer>(producer)->GetSendBuffersSize(count);
  return 0;
}

// ---- Sending

int32_t streams_producer_send_v10(streams_producer_t producer, streams_producer_record_t record,
                                  streams_producer_cb cb, void* cb_ctx, bool block) {
  // The conditions are all evaluated before FirstStreamsFault looks at them, so Is is also called
  // with a null handle. The null tests stand first to get the more exact message. A refusal here
  // doesn't call back, not even when `cb` is there.
  if (FirstStreamsFault(
          {{!producer, "producer handle is NULL\n"},
           {!record, "record handle is NULL\n"},
           {!cb, "callback is NULL\n"},
           {!Is(OndrelMagic::kProducer, producer), "Invalid streams_producer_t send\n"},
           {!Is(OndrelMagic::kProducerRecord, record), "Invalid streams_producer_record_t\n"}})) {
    return EINVAL;
  }
  // Has to precede SetInUse: a return after it would leave the record marked, and it could then be
  // neither sent nor destroyed.
  if (IsForkedCopy()) return Result(ESTALE);
  auto* const toSend = ObjectOf<ProducerRecordC>(record);
  // SetInUse tests and marks in one call, so a record that is already on its way is refused
  // without being changed. From here on, a failed send has to clear the mark again.
  if (FirstStreamsFault(
          {{!toSend->SetInUse(), "Cannot send the record again before callback is returned\n"}})) {
    return EINVAL;
  }
  // The callback may release the partition before this call returns.
  const std::string topic(TraceOn(TraceModule::StreamsClient, TraceLevel::DEBUG)
                              ? toSend->topicFeed()->originalTopicFullName()
                              : "");
  // Begins only now because the topic's name comes from the record, which had to be checked first.
  // `topic` is declared earlier and so destroyed later than `call`, which keeps its characters
  // valid for the whole trace.
  const CallTrace call(TraceModule::StreamsClient, topic.c_str());
  const int err = Hold<OndrelProducer>(producer)->Send(toSend, cb, cb_ctx, block);
  // The error goes to the callback, with -1 for partition and offset, and also to the caller. This
  // relies on Send not having called back itself when it fails; otherwise the callback would run
  // twice. The mark is cleared first because the callback may destroy the record or send it again,
  // which would be refused while it is in use. After the callback the record may be gone, so only
  // `err` is used.
  if (err) {
    toSend->ClearInUse();
    cb(err, record, -1, -1, cb_ctx);
  }
  return Result(err);
}

int32_t streams_producer_send(streams_producer_t producer, streams_producer_record_t record,
                              streams_producer_cb cb, void* cb_ctx) {
  // The last argument is `block`: wait for memory instead of failing with ENOMEM.
  return streams_producer_send_v10(producer, record, cb, cb_ctx, true);
}

// ---- Records

int32_t streams_producer_record_create_v10(streams_topic_partition_t tp, const void* key,
                                           uint32_t key_size, const void* value,
                                           uint32_t value_size, int64_t timestamp,
                                           streams_producer_record_t* pr) {
  // Pointer and size have to agree: null with 0 means no key or value, while null with 5, or a
  // real pointer with 0, is refused. So a key or value that is present but empty can't be
  // expressed.
  if (FaultOfHandle(OndrelMagic::kTopicPartition, tp, "topic partition is NULL\n",
                    {{!value && value_size, "value is NULL\n"},
                     {value && !value_size, "value is not NULL but value size is 0\n"},
                     {key && !key_size, "key is not NULL, but size is zero\n"},
                     {!key && key_size, "key is NULL\n"},
                     {!pr, "producer record is NULL\n"}})) {
    return EINVAL;
  }
  *pr = ToHandle(new ProducerRecordC(ObjectOf<OndrelTopicFeed>(tp),
                                     {static_cast<const char*>(key), key_size},
                                     {static_cast<const char*>(value), value_size}, timestamp));
  return 0;
}

int32_t streams_producer_record_create(streams_topic_partition_t tp, const void* key,
                                       uint32_t key_size, const void* value, uint32_t value_size,
                                       streams_producer_record_t* pr) {
  // -1 stands for no timestamp.
  return streams_producer_record_create_v10(tp, key, key_size, value, value_size, -1, pr);
}

int32_t streams_producer_record_destroy(streams_producer_record_t pr) {
  if (FaultOfProducerRecord(pr)) return EINVAL;
  auto* const record = ObjectOf<ProducerRecordC>(pr);
  // A second step, because IsInUse reads the record and needs a handle that has passed the first
  // check. Deleting a record in use would take it away from the send that still works on it.
  if (FirstStreamsFault(
          {{record->IsInUse(), "Cannot destroy the record before the callback is returned\n"}})) {
    return EINVAL;
  }
  delete record;
  return 0;
}

int32_t streams_producer_record_get_key(streams_producer_record_t pr, const void** key,
                                        uint32_t* key_size) {
  if (FaultOfProducerRecord(pr, {{!key, "key is NULL\n"}, {!key_size, "key size is NULL\n"}})) {
    return EINVAL;
  }
  // The caller gets a view that lasts no longer than the record and must not be freed.
  HandOut(ObjectOf<ProducerRecordCommon>(pr)->key(), key, key_size);
  return 0;
}

int32_t streams_producer_record_get_value(streams_producer_record_t pr, const void** value,
                                          uint32_t* value_size) {
  if (FaultOfProducerRecord(pr,
                            {{!value, "value is NULL\n"}, {!value_size, "value size is NULL\n"}})) {
    return EINVAL;
  }
  HandOut(ObjectOf<ProducerRecordCommon>(pr)->value(), value, value_size);
  return 0;
}

int32_t streams_producer_record_get_topic_partition(streams_producer_record_t pr,
                                                    streams_topic_partition_t* tp) {
  if (FaultOfProducerRecord(pr, {{!tp, "topic_partition_t is NULL\n"}})) return EINVAL;
  *tp = ToHandle(ObjectOf<ProducerRecordCommon>(pr)->topicFeed());
  return 0;
}

int32_t streams_producer_record_get_timestamp(streams_producer_record_t pr, int64_t* timestamp) {
  if (FaultOfProducerRecord(pr, {{!timestamp, "timestamp ptr is NULL\n"}})) return EINVAL;
  *timestamp = ObjectOf<ProducerRecordCommon>(pr)->timestamp();
  return 0;
}
