/*
 * The C streams API of the Vexa platform: messages of streams' topics from C programs.
 *
 *   streams_producer_create(NULL, &producer);
 *   streams_topic_partition_create("/apps/s1:orders", -1, &orders);
 *   streams_producer_record_create(orders, key, keySize, value, valueSize, &record);
 *   streams_producer_send(producer, record, WhenWritten, NULL);
 *   streams_producer_destroy(producer);
 *
 *   streams_consumer_create(NULL, &consumer);
 *   streams_consumer_subscribe_topics(consumer, topics, 1, NULL, NULL, NULL);
 *   while (streams_consumer_poll(consumer, 1000, &records, &count) == 0) {
 *     if (count == 0) continue;
 *     streams_msg_get_value(records[0], 0, &value, &valueSize);
 *     streams_consumer_record_destroy(records[0]);
 *   }
 *   streams_consumer_destroy(consumer);
 *
 * A topic is named by its stream's path, a colon and its own name of up to 255 letters, digits,
 * '_', '-' and '.'.
 *
 * Calls return 0 or an errno value. EINVAL: a null or wrong handle, or another argument that isn't
 * allowed; mostly a line on standard error tells which. Outputs are written only on success, but
 * for those of which something else is said.
 *
 * Who owns what:
 * - What a function ending in `_create` gives is the caller's, until the matching `_destroy`.
 * - Arrays and texts said to be new are the caller's, who releases them by free(), each text of an
 *   array for itself. Everything else that is handed out lasts as long as the handle it came from.
 * - Texts, arrays and configurations that a call is given are needed only until it returns. Records
 *   refer to their partition, key and value instead of copying them.
 *
 * Producers and consumers act for the user who runs the process, or whom its ticket names.
 *
 * Any thread may use partitions, producers and consumers; everything else serves one thread at a
 * time. A call that waits while another thread destroys its producer or consumer returns EINVAL; no
 * call may begin once the handle has been destroyed.
 *
 * After fork(), only the parent may go on: in the child, calls for producers and consumers return
 * ESTALE, and nothing calls back. A child that wants to use streams is forked before the library is
 * used, or runs a program of its own.
 *
 * Callbacks run on threads of the library or, when a call is refused, before it returns. Those of
 * rebalances also run within the calls that bring them: subscribing, polling, destroying. They may
 * call everything, but flushing or destroying the producer from a producer's callback, and changing
 * what is subscribed or destroying the consumer from a rebalance callback, gives EDEADLK.
 */
#ifndef VEXA_STREAMS_H
#define VEXA_STREAMS_H

#include <stdbool.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef void* streams_config_t;
typedef void* streams_topic_partition_t;
typedef void* streams_producer_t;
typedef void* streams_producer_record_t;
typedef void* streams_consumer_t;
typedef void* streams_consumer_record_t; /* what a poll has of one partition */
typedef void* streams_client_t;          /* a consumer or a producer */
typedef void* streams_assign_list_t;     /* how groups share out their topics */

/* ---- Configurations. Where one may be null, that stands for the defaults. Producers and consumers
 * keep a copy of theirs.
 *
 *   client.id                                ""        the user's name then
 *   streams.rpc.timeout.ms                   300000    the process's first client decides on this
 *   fs.vexa.hardmount                        true      and this: to wait for servers for ever
 *   metadata.max.age.ms                      300000    how long news of topics may take
 * Producers:
 *   buffer.memory                            33554432  bytes of records that wait
 *   streams.buffer.max.time.ms               3000      how long they may
 *   streams.parallel.flushers.per.partition  true      faster, but records may change their order
 *   message.max.bytes                        1048576   of a value
 *   streams.producer.default.stream          ""        of no effect: topics are named with theirs
 * Consumers:
 *   group.id                                 ""        whose committed positions it goes on from
 *   enable.auto.commit                       true
 *   auto.commit.interval.ms                  1000
 *   auto.offset.reset                        latest    or earliest, none: without such a position
 *   fetch.min.bytes                          1
 *   fetch.max.bytes                          52428800
 *   max.partition.fetch.bytes                1048576
 *   max.poll.records                         -1        no limit, which can't be set; polls of this
 *                                                      API return one
 *   streams.negativeoffset.record.on.eof     false     a message with offset -1001 marks the end
 *   streams.consumer.default.stream          ""        for listings of topics and groups only
 */
int32_t streams_config_create(streams_config_t* config);
int32_t streams_config_set(streams_config_t c, const char* param_name, const char* value);
int32_t streams_config_destroy(streams_config_t config);
int32_t streams_config_print(streams_config_t config); /* to standard output */

/* ---- Partitions of topics */

/* -1: the topic as a whole, whose producer chooses a partition for each record by its key. */
int32_t streams_topic_partition_create(const char* topic_name, int partition_id,
                                       streams_topic_partition_t* tp);
int32_t streams_topic_partition_destroy(streams_topic_partition_t tp);
/* Without the path of the default cluster, once a producer or consumer has seen the partition. */
int32_t streams_topic_partition_get_topic_name(streams_topic_partition_t tp,
                                               const char** topic_name);
int32_t streams_topic_partition_get_partition_id(streams_topic_partition_t tp, int* partition_id);

/* Whether it names a topic. `isRegex`, which may be null, allows a pattern in the topic's place. */
bool streams_is_full_path_valid(const char* fullPath, bool* isRegex);

/* A new text, for the next function or free(). */
int32_t streams_vexa_build_version_get(char** version);
void streams_vexa_build_version_destroy(char* version);

/* ---- Producers */

/* `offset`: of the message; -1 when there was an error. From here on the record may be destroyed,
 * or sent again. */
typedef void (*streams_producer_cb)(int32_t err, streams_producer_record_t record, int partition_id,
                                    int64_t offset, void* ctx);

int32_t streams_producer_create(streams_config_t config, streams_producer_t* producer);
/* Sends what is still buffered, and returns when all callbacks have run. */
int32_t streams_producer_destroy(streams_producer_t producer);

/* A key or value that is missing is null, with size 0. */
int32_t streams_producer_record_create(streams_topic_partition_t tp, const void* key,
                                       uint32_t key_size, const void* value, uint32_t value_size,
                                       streams_producer_record_t* pr);
/* `timestamp`: in ms; -1: none. */
int32_t streams_producer_record_create_v10(streams_topic_partition_t tp, const void* key,
                                           uint32_t key_size, const void* value,
                                           uint32_t value_size, int64_t timestamp,
                                           streams_producer_record_t* pr);
/* EINVAL for a record that is on its way. */
int32_t streams_producer_record_destroy(streams_producer_record_t pr);

int32_t streams_producer_record_get_key(streams_producer_record_t pr, const void** key,
                                        uint32_t* key_size);
int32_t streams_producer_record_get_value(streams_producer_record_t pr, const void** value,
                                          uint32_t* value_size);
int32_t streams_producer_record_get_topic_partition(streams_producer_record_t pr,
                                                    streams_topic_partition_t* tp);
int32_t streams_producer_record_get_timestamp(streams_producer_record_t pr, int64_t* timestamp);

/* Calls back exactly once, unless it returns EINVAL for a wrong handle, for a record that is on its
 * way, or for a null callback. Waits when "buffer.memory" is used up. E2BIG: the value is too long.
 * EINVAL, with a callback: there is no such stream.
 *
 * When a server's answer is lost, the record is sent again, so the topic may get it twice. */
int32_t streams_producer_send(streams_producer_t producer, streams_producer_record_t record,
                              streams_producer_cb cb, void* cb_ctx);
/* Without `block`: ENOMEM instead of waiting for memory. */
int32_t streams_producer_send_v10(streams_producer_t producer, streams_producer_record_t record,
                                  streams_producer_cb cb, void* cb_ctx, bool block);
/* Returns when the callbacks of all records sent before have run. */
int32_t streams_producer_flush(streams_producer_t producer);

/* Creates the topic if the stream allows that. 0 partitions when it fails. */
int32_t streams_producer_get_num_partitions(streams_producer_t producer, const char* topic_name,
                                            int* num_partitions);
/* Of one topic, the partitions that have records to send. 0: there is nothing to send at all. */
int32_t streams_producer_send_buffer_get_size(streams_producer_t producer, int* count);

/* ---- Consumers */

/* The array lasts as long as the call. */
typedef void (*streams_rebalance_cb)(streams_topic_partition_t* topic_partitions, uint32_t count,
                                     void* ctx);
/* So do both of these. `cursors`: what was committed, as many. */
typedef void (*streams_commit_cb)(streams_topic_partition_t* topic_partitions,
                                  const int64_t* cursors, uint32_t count, int32_t err, void* ctx);

int32_t streams_consumer_create(streams_config_t config, streams_consumer_t* consumer);
/* `commit_cb` hears of the commits that "enable.auto.commit" brings. It may be null. */
int32_t streams_consumer_create_v10(streams_config_t config, streams_commit_cb commit_cb,
                                    void* cb_ctx, streams_consumer_t* consumer);
/* Commits what was read, with "enable.auto.commit". Takes "streams.rpc.timeout.ms" at most, besides
 * the rebalance callback: what is left then goes on by itself. */
int32_t streams_consumer_destroy(streams_consumer_t consumer);

/* What to read: topics, a pattern or single partitions, only one of them at a time. Names that
 * aren't valid, as without a stream, are left out, and the call returns 0 all the same. Topics that
 * don't exist yet are looked for later on: those that are named after each tenth of
 * "metadata.max.age.ms" (but after 10 s at least, if it isn't shorter itself), those of a pattern
 * after all of it. Callbacks may be null: `assign_cb` gets all partitions that a topic has now,
 * `revoke_cb` those about to be taken away. */
int32_t streams_consumer_subscribe_topics(streams_consumer_t consumer, const char* const* topics,
                                          uint32_t topics_size, streams_rebalance_cb assign_cb,
                                          streams_rebalance_cb revoke_cb, void* cb_ctx);
/* "/apps/s1:ord.*"; `topic_blacklist`, which may be null, is a pattern for what to leave out. */
int32_t streams_consumer_subscribe_regex(streams_consumer_t consumer, const char* regex,
                                         const char* topic_blacklist,
                                         streams_rebalance_cb assign_cb,
                                         streams_rebalance_cb revoke_cb, void* cb_ctx);
int32_t streams_consumer_unsubscribe(streams_consumer_t consumer);
int32_t streams_consumer_assign_partitions(streams_consumer_t consumer,
                                           const streams_topic_partition_t* tps, uint32_t tps_size);
int32_t streams_consumer_assign_more_partitions(streams_consumer_t consumer,
                                                const streams_topic_partition_t* tps,
                                                uint32_t tps_size);
int32_t streams_consumer_unassign_partitions(streams_consumer_t consumer,
                                             const streams_topic_partition_t* tps,
                                             uint32_t tps_size);
/* A new array of new partitions, each for streams_topic_partition_destroy. Null when empty. */
int32_t streams_consumer_get_assignment(streams_consumer_t consumer,
                                        streams_topic_partition_t** tps, uint32_t* tps_size);
/* A new array of new names. Null when nothing is subscribed by name or by a pattern. */
int32_t streams_consumer_get_subscription(streams_consumer_t consumer, char*** topic_names,
                                          uint32_t* topic_size);
int32_t streams_consumer_is_part_of_consumer_group(streams_consumer_t consumer,
                                                   bool* is_part_of_group);
/* Polls leave these partitions out, until they are resumed. */
int32_t streams_consumer_pause(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                               uint32_t tps_size);
int32_t streams_consumer_resume(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                                uint32_t tps_size);

/* The next message, or the error of a partition: an array of one record, which goes with it, or
 * null and 0 after `timeout` ms. EINTR after a wake-up. Outputs are also written after errors.
 *
 * With "enable.auto.commit" a message counts as read once a poll has returned it: whoever may still
 * fail to process it commits himself.
 *
 * A partition with an error stays where it is until a seek, but for E2BIG: it goes on behind a
 * change of a table whose text would have been too long. */
int32_t streams_consumer_poll(streams_consumer_t consumer, uint64_t timeout,
                              streams_consumer_record_t** rec_array, uint32_t* records_size);
/* Ends the poll that another thread waits in, or else the next one. */
int32_t streams_consumer_wakeup(streams_consumer_t consumer);

/* Positions are the offsets of the next messages to read. Commits of a partition happen in the
 * order of the calls. Each asynchronous one that is accepted calls back once; `commit_cb` may be
 * null only where all is committed. EPERM: a partition has gone to another member of the group,
 * which begins at an earlier commit; those of the other partitions hold. */
int32_t streams_consumer_commit_sync(streams_consumer_t consumer,
                                     const streams_topic_partition_t* tps, const int64_t* cursors,
                                     uint32_t tps_size);
int32_t streams_consumer_commit_async(streams_consumer_t consumer,
                                      const streams_topic_partition_t* tps, const int64_t* cursors,
                                      uint32_t tps_size, streams_commit_cb commit_cb, void* cb_ctx);
int32_t streams_consumer_commit_all_sync(streams_consumer_t consumer);
int32_t streams_consumer_commit_all_async(streams_consumer_t consumer, streams_commit_cb commit_cb,
                                          void* cb_ctx);
/* ENOENT for a partition that isn't read. */
int32_t streams_consumer_seek(streams_consumer_t consumer, streams_topic_partition_t partition,
                              int64_t offset);
int32_t streams_consumer_seek_to_beginning(streams_consumer_t consumer,
                                           const streams_topic_partition_t* tp, uint32_t tp_size);
int32_t streams_consumer_seek_to_end(streams_consumer_t consumer,
                                     const streams_topic_partition_t* tp, uint32_t tp_size);
/* ENOMSG: nothing was committed. */
int32_t streams_consumer_committed(streams_consumer_t consumer, streams_topic_partition_t tp,
                                   int64_t* offset);
int32_t streams_consumer_position(streams_consumer_t consumer, streams_topic_partition_t tp,
                                  int64_t* offset);

/* 0 partitions when it fails. */
int32_t streams_consumer_get_num_partitions(streams_consumer_t consumer, const char* topic_name,
                                            uint32_t* num_partitions);
/* New arrays with the full names, each new, and the numbers of partitions; null when empty.
 * `stream_name` may have a pattern for topics behind a colon. */
int32_t streams_consumer_list_topics(streams_consumer_t consumer, const char* stream_name,
                                     char*** topic_names, int32_t** num_partitions,
                                     uint32_t* num_topics);

/* ---- Messages. A record has one, with index 0, or the error of its partition. */

int32_t streams_consumer_record_destroy(streams_consumer_record_t cr);
int32_t streams_consumer_record_get_topic_partition(streams_consumer_record_t cr,
                                                    streams_topic_partition_t* tp);
int32_t streams_consumer_record_get_message_count(streams_consumer_record_t cr, uint32_t* num_msgs);
int32_t streams_consumer_record_get_error(streams_consumer_record_t cr, int* error);

/* Null and 0 for a missing key or value. */
int32_t streams_msg_get_key(streams_consumer_record_t cr, uint32_t msg_index, const void** key,
                            uint32_t* key_size);
int32_t streams_msg_get_value(streams_consumer_record_t cr, uint32_t msg_index, const void** value,
                              uint32_t* value_size);
int32_t streams_msg_get_offset(streams_consumer_record_t cr, uint32_t msg_index, int64_t* offset);
/* In ms. `ts_type`, which may be null: 1: none, as at a partition's end; 2: the producer's time; 3:
 * the server's. */
int32_t streams_msg_get_timestamp(streams_consumer_record_t cr, uint32_t msg_index,
                                  int64_t* timestamp, int* ts_type);
/* Null: polls of this API don't collect the names of producers. */
int32_t streams_msg_get_producer(streams_consumer_record_t cr, uint32_t msg_index,
                                 const char** producer);

/* ---- Consumer groups of a stream */

/* `group_name` may be null: all groups. `assignmentSize`: the number of entries, one for each group
 * and topic. After `timeout_ms` the list has what was found until then. ETIME: that is nothing, as
 * while servers are away. */
int32_t streams_consumer_list_groups(streams_consumer_t consumer, const char* stream_name,
                                     const char* group_name, int timeout_ms, uint32_t* num_groups,
                                     uint32_t* assignmentSize, streams_assign_list_t* assignVector);
int32_t streams_assign_info_get_stream(streams_assign_list_t list, int index, const char** stream,
                                       uint32_t* stream_size);
int32_t streams_assign_info_get_topic(streams_assign_list_t list, int index, const char** topic,
                                      uint32_t* topic_size);
int32_t streams_assign_info_get_groupid(streams_assign_list_t list, int index, const char** group,
                                        uint32_t* group_size);
/* EIO: who reads the topic isn't known. */
int32_t streams_assign_info_get_error(streams_assign_list_t list, int index, int* error);
int32_t streams_assign_info_get_num_consumers(streams_assign_list_t list, int index,
                                              int* num_consumers);
/* By their client ids. */
int32_t streams_assign_info_list_consumers(streams_assign_list_t list, int index,
                                           const char* const** consumers, int* num_consumers);
/* A new array with the ids of a consumer's partitions. Null when empty. */
int32_t streams_assign_info_get_assignment(streams_assign_list_t list, int index, int consumerIndex,
                                           int** assignments, int* size);
/* Only this entry: the others keep their indexes. */
int32_t streams_assign_info_destroy(streams_assign_list_t list, int index);
int32_t streams_assign_info_destroy_all(streams_assign_list_t list);

/* ---- Where partitions begin and end. Arrays have as many places as partitions. Each call asks
 * again until it knows all, or until ETIME. */

/* The first message that isn't older than `times`, in ms, and its own time, whose array may be
 * null; -1 and -1 where there is none. The result is the first of `out_errors`, which are written
 * like the others whatever it is. */
int32_t streams_consumer_get_offsets_for_times(streams_consumer_t consumer,
                                               const streams_topic_partition_t* tps,
                                               uint32_t tps_size, int timeout_ms,
                                               const int64_t* times, int64_t* out_offsets,
                                               int64_t* out_times, int* out_errors);
int32_t streams_get_begin_offsets(streams_client_t client, const streams_topic_partition_t* tps,
                                  uint32_t tps_size, int64_t* out_offsets, int* out_errors,
                                  int timeout_ms);
/* The offsets that the next messages will get. */
int32_t streams_get_end_offsets(streams_client_t client, const streams_topic_partition_t* tps,
                                uint32_t tps_size, int64_t* out_offsets, int timeout_ms);

#ifdef __cplusplus
}
#endif

#endif
