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
 * '_', '-' and '.'. Producers create missing topics if the stream allows that. Streams themselves
 * can't be created here, only with the platform's tools.
 *
 * Calls return 0 or an errno value. EINVAL stands for a null or wrong handle, another argument that
 * isn't allowed, or a stream that doesn't exist; usually a line on standard error tells which.
 * Outputs are written only on success, unless a comment says otherwise.
 *
 * Who owns what:
 * - What a function ending in `_create` returns has to be released with the matching `_destroy`.
 * - Where a comment speaks of a new array or string, the caller releases it with free(), and also
 *   each string in an array. Everything else that is handed out lasts as long as the handle that it
 *   came from.
 * - Strings, arrays and configurations that are passed to a call have to last only until it
 *   returns. But records don't copy their partition, key and value, which have to outlive them.
 *
 * Producers and consumers act for the user who runs the process, or the one whom its ticket names.
 *
 * Any thread may use partitions, producers and consumers; everything else serves one thread at a
 * time. A call that waits while another thread destroys its producer or consumer returns EINVAL; no
 * call may begin once the handle has been destroyed.
 *
 * After fork(), only the parent may go on: in the child, calls for producers and consumers return
 * ESTALE, and nothing calls back. A child that wants to use streams is forked before the library is
 * used, or runs a program of its own. Daemons close inherited descriptors before the first call,
 * not after it. Plugins don't call the library while they are being loaded: that can hang for ever.
 *
 * Callbacks run on threads of the library or, when a call is refused, before it returns. Those of
 * different requests may run at the same time, on several threads. Rebalance callbacks also run
 * within the calls that cause a rebalance: subscribing, polling, destroying.
 *
 * Callbacks have to return, so programs in other languages destroy producers and consumers before
 * their runtime ends. If its garbage collector stops threads by signals, it has to begin before the
 * first call. Programs that a callback starts inherit the signals that its thread blocks.
 *
 * Callbacks may make any call, with two exceptions that give EDEADLK: flushing or destroying any
 * producer from a producer's callback, and changing the subscription or destroying the consumer
 * from a rebalance callback.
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
typedef void* streams_consumer_record_t; /* what a poll returns from one partition */
typedef void* streams_client_t;          /* a consumer or a producer */
typedef void* streams_assign_list_t;     /* which consumers of a group read which partitions */

/* ---- Configurations. Where one may be null, that stands for the defaults. Producers and consumers
 * copy theirs. These are the parameters with their defaults:
 *
 *   client.id                                ""        if empty, the user's name
 *   streams.rpc.timeout.ms                   300000    set by the process's first client for all
 *   fs.vexa.hardmount                        true      likewise; true: wait for servers for ever
 *   metadata.max.age.ms                      300000    how late changes of topics may be noticed
 * Producers:
 *   buffer.memory                            33554432  for records that wait to be sent, in bytes
 *   streams.buffer.max.time.ms               3000      how long records may wait
 *   streams.parallel.flushers.per.partition  true      faster, but records may change their order
 *   message.max.bytes                        1048576   the longest value that a record may have
 *   streams.producer.default.stream          ""        ignored: a topic's name has its stream
 * Consumers:
 *   group.id                                 ""        whose members share topics and positions
 *   enable.auto.commit                       true
 *   auto.commit.interval.ms                  1000
 *   auto.offset.reset                        latest    where to start without a committed position:
 *                                                      latest, earliest or none (an error)
 *   fetch.min.bytes                          1         does nothing: polls of this API return one
 *                                                      message
 *   fetch.max.bytes                          52428800
 *   max.partition.fetch.bytes                1048576
 *   max.poll.records                         -1        can't be set; polls of this API return one
 *   streams.negativeoffset.record.on.eof     false     a message with offset -1001 marks the end
 *   streams.consumer.default.stream          ""        only for listing topics and groups
 */
int32_t streams_config_create(streams_config_t* config);
int32_t streams_config_set(streams_config_t c, const char* param_name, const char* value);
int32_t streams_config_destroy(streams_config_t config);
int32_t streams_config_print(streams_config_t config); /* to standard output */

/* ---- Partitions of topics */

/* With a `partition_id` of -1, the producer chooses a partition for each record, by its key. */
int32_t streams_topic_partition_create(const char* topic_name, int partition_id,
                                       streams_topic_partition_t* tp);
int32_t streams_topic_partition_destroy(streams_topic_partition_t tp);
/* Once a producer or consumer has used the partition, the name lacks the default cluster's path. */
int32_t streams_topic_partition_get_topic_name(streams_topic_partition_t tp,
                                               const char** topic_name);
int32_t streams_topic_partition_get_partition_id(streams_topic_partition_t tp, int* partition_id);

/* Whether `fullPath` names a topic. If `isRegex` isn't null, the topic may also be a pattern. */
bool streams_is_full_path_valid(const char* fullPath, bool* isRegex);

/* Gives a new string, which the next function frees, too. */
int32_t streams_vexa_build_version_get(char** version);
void streams_vexa_build_version_destroy(char* version);

/* ---- Producers */

/* `offset` is the message's offset, or -1 after an error. From the beginning of the callback on,
 * the record may be destroyed or sent again. */
typedef void (*streams_producer_cb)(int32_t err, streams_producer_record_t record, int partition_id,
                                    int64_t offset, void* ctx);

int32_t streams_producer_create(streams_config_t config, streams_producer_t* producer);
/* Sends what is still buffered, and returns when all callbacks have run. Stop sending first: once
 * this has begun, a send returns EINVAL, even from a callback, and may not call back. */
int32_t streams_producer_destroy(streams_producer_t producer);

/* For a record without a key or value, pass null and 0. */
int32_t streams_producer_record_create(streams_topic_partition_t tp, const void* key,
                                       uint32_t key_size, const void* value, uint32_t value_size,
                                       streams_producer_record_t* pr);
/* `timestamp` is in ms; -1 stands for none. */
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
 * way, or for a null callback. Waits when "buffer.memory" is used up. The callback gets E2BIG when
 * the value is too long, and EINVAL when there is no such stream.
 *
 * When a server's answer is lost, the record is sent again, so the topic may get it twice. */
int32_t streams_producer_send(streams_producer_t producer, streams_producer_record_t record,
                              streams_producer_cb cb, void* cb_ctx);
/* Without `block`, it gives ENOMEM instead of waiting for memory. Once a partition holds 1 MiB of
 * unsent records, it waits for the partition's server, with or without `block`. */
int32_t streams_producer_send_v10(streams_producer_t producer, streams_producer_record_t record,
                                  streams_producer_cb cb, void* cb_ctx, bool block);
/* Returns when the callbacks of all records sent before have run. */
int32_t streams_producer_flush(streams_producer_t producer);

/* Creates the topic if the stream allows that. `num_partitions` is 0 after a failure. */
int32_t streams_producer_get_num_partitions(streams_producer_t producer, const char* topic_name,
                                            int* num_partitions);
/* Gives the number of partitions of one topic that have records to send, or 0 when no record at all
 * waits to be sent. */
int32_t streams_producer_send_buffer_get_size(streams_producer_t producer, int* count);

/* ---- Consumers */

/* The array lasts until the callback returns. */
typedef void (*streams_rebalance_cb)(streams_topic_partition_t* topic_partitions, uint32_t count,
                                     void* ctx);
/* The arrays last until the callback returns. `cursors` has the committed position of each
 * partition. */
typedef void (*streams_commit_cb)(streams_topic_partition_t* topic_partitions,
                                  const int64_t* cursors, uint32_t count, int32_t err, void* ctx);

int32_t streams_consumer_create(streams_config_t config, streams_consumer_t* consumer);
/* `commit_cb`, which may be null, is called for automatic commits ("enable.auto.commit"): once for
 * each stream with new positions or, if there are none, once without partitions. */
int32_t streams_consumer_create_v10(streams_config_t config, streams_commit_cb commit_cb,
                                    void* cb_ctx, streams_consumer_t* consumer);
/* With "enable.auto.commit", first commits what was read. Apart from the rebalance callback, it
 * takes "streams.rpc.timeout.ms" at most; what isn't done by then goes on in the background. */
int32_t streams_consumer_destroy(streams_consumer_t consumer);

/* A consumer reads either a list of topics, or the topics of a pattern, or single partitions.
 *
 * Invalid names, such as those without a stream, are skipped, and the call returns 0 all the same.
 * Topics that don't exist yet are looked for again: those of a pattern every
 * "metadata.max.age.ms", those of a list ten times as often, but no more than every 10 s, unless
 * "metadata.max.age.ms" itself is shorter.
 *
 * Callbacks may be null. They run for one topic at a time. `revoke_cb` gets the partitions that are
 * about to be taken away. `assign_cb` gets those that were added or, without a "group.id", all that
 * the consumer has of the topic now. In a group each change calls both, so one of them may get
 * none.
 *
 * Members of a group give partitions up only while they poll, so a new one may wait for as long as
 * others work between two polls. Where the platform's core-site.xml sets
 * "streams.async.subscription.callback.enabled" to true, they do so at once: the callbacks then run
 * on a thread of the library, perhaps while the program still works on messages of these
 * partitions.
 *
 * When a member of a group is killed, its partitions rest for some 30 s, until the servers take it
 * for dead. Then others read them from the last commit on. */
int32_t streams_consumer_subscribe_topics(streams_consumer_t consumer, const char* const* topics,
                                          uint32_t topics_size, streams_rebalance_cb assign_cb,
                                          streams_rebalance_cb revoke_cb, void* cb_ctx);
/* `regex` is a pattern like "/apps/s1:ord.*". `topic_blacklist`, which may be null, is a pattern
 * for topics to leave out. */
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
/* Gives a new array of partitions, each of which streams_topic_partition_destroy releases; null
 * when there are none. */
int32_t streams_consumer_get_assignment(streams_consumer_t consumer,
                                        streams_topic_partition_t** tps, uint32_t* tps_size);
/* Gives a new array of new strings; null when nothing is subscribed by name or by a pattern. */
int32_t streams_consumer_get_subscription(streams_consumer_t consumer, char*** topic_names,
                                          uint32_t* topic_size);
int32_t streams_consumer_is_part_of_consumer_group(streams_consumer_t consumer,
                                                   bool* is_part_of_group);
/* Polls skip these partitions until they are resumed. A seek resumes its partition, and the end of
 * an assign callback those that it got: pausing them in the callback has no effect. */
int32_t streams_consumer_pause(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                               uint32_t tps_size);
int32_t streams_consumer_resume(streams_consumer_t consumer, const streams_topic_partition_t* tps,
                                uint32_t tps_size);

/* Gives the next message, or the error of a partition, as an array of one record. Destroying the
 * record frees the array, too; until then it takes some 3 KB, however short the message. When
 * nothing comes for `timeout` ms, `rec_array` is null and `records_size` 0. Returns EINTR after a
 * wake-up. Outputs are also written after errors.
 *
 * With "enable.auto.commit", a message counts as read once a poll has returned it. A program that
 * may still fail to process it should turn this off and commit by itself.
 *
 * After an error, a partition stays where it is until a seek. The exceptions are E2BIG, for a
 * change of a table that would make too long a text: polls go on after it; and EACCES, which lasts
 * until the right to read is given. */
int32_t streams_consumer_poll(streams_consumer_t consumer, uint64_t timeout,
                              streams_consumer_record_t** rec_array, uint32_t* records_size);
/* Ends the poll in which another thread is waiting, or else the next one. Not from signal
 * handlers. */
int32_t streams_consumer_wakeup(streams_consumer_t consumer);

/* `cursors` are the offsets of the next messages to read. Commits of a partition take effect in the
 * order of the calls. While one is under way, only the last of the next ones is stored, and its
 * result counts for all of them. An asynchronous commit that is accepted calls back once; callbacks
 * for different sets of partitions may overtake each other. `commit_cb` may be null only in
 * streams_consumer_commit_all_async. EPERM means that a partition has gone to another member of the
 * group, which starts at an earlier commit; the other partitions are committed. */
int32_t streams_consumer_commit_sync(streams_consumer_t consumer,
                                     const streams_topic_partition_t* tps, const int64_t* cursors,
                                     uint32_t tps_size);
int32_t streams_consumer_commit_async(streams_consumer_t consumer,
                                      const streams_topic_partition_t* tps, const int64_t* cursors,
                                      uint32_t tps_size, streams_commit_cb commit_cb, void* cb_ctx);
/* These two commit, for each partition that the consumer reads, the offset after the last message
 * that a poll has returned. In a group, a partition without one is committed, too: where it begins,
 * or where a seek has put it. */
int32_t streams_consumer_commit_all_sync(streams_consumer_t consumer);
int32_t streams_consumer_commit_all_async(streams_consumer_t consumer, streams_commit_cb commit_cb,
                                          void* cb_ctx);
/* ENOENT when the consumer doesn't read the partition. */
int32_t streams_consumer_seek(streams_consumer_t consumer, streams_topic_partition_t partition,
                              int64_t offset);
int32_t streams_consumer_seek_to_beginning(streams_consumer_t consumer,
                                           const streams_topic_partition_t* tp, uint32_t tp_size);
int32_t streams_consumer_seek_to_end(streams_consumer_t consumer,
                                     const streams_topic_partition_t* tp, uint32_t tp_size);
/* ENOMSG when nothing was committed. */
int32_t streams_consumer_committed(streams_consumer_t consumer, streams_topic_partition_t tp,
                                   int64_t* offset);
int32_t streams_consumer_position(streams_consumer_t consumer, streams_topic_partition_t tp,
                                  int64_t* offset);

/* `num_partitions` is 0 after a failure. */
int32_t streams_consumer_get_num_partitions(streams_consumer_t consumer, const char* topic_name,
                                            uint32_t* num_partitions);
/* Gives two new arrays: full names, as new strings, and numbers of partitions; null when there are
 * no topics. After `stream_name`, a colon and a pattern for topics may follow. */
int32_t streams_consumer_list_topics(streams_consumer_t consumer, const char* stream_name,
                                     char*** topic_names, int32_t** num_partitions,
                                     uint32_t* num_topics);

/* ---- Messages. A record has either one message, with index 0, or the error of its partition. */

int32_t streams_consumer_record_destroy(streams_consumer_record_t cr);
int32_t streams_consumer_record_get_topic_partition(streams_consumer_record_t cr,
                                                    streams_topic_partition_t* tp);
int32_t streams_consumer_record_get_message_count(streams_consumer_record_t cr, uint32_t* num_msgs);
int32_t streams_consumer_record_get_error(streams_consumer_record_t cr, int* error);

/* These give null and 0 for a message without a key or value. */
int32_t streams_msg_get_key(streams_consumer_record_t cr, uint32_t msg_index, const void** key,
                            uint32_t* key_size);
int32_t streams_msg_get_value(streams_consumer_record_t cr, uint32_t msg_index, const void** value,
                              uint32_t* value_size);
int32_t streams_msg_get_offset(streams_consumer_record_t cr, uint32_t msg_index, int64_t* offset);
/* `timestamp` is in ms. `ts_type`, which may be null, receives 1 for no time (as at a partition's
 * end), 2 for the producer's time, 3 for the server's. */
int32_t streams_msg_get_timestamp(streams_consumer_record_t cr, uint32_t msg_index,
                                  int64_t* timestamp, int* ts_type);
/* Always gives null: polls of this API don't collect the names of producers. */
int32_t streams_msg_get_producer(streams_consumer_record_t cr, uint32_t msg_index,
                                 const char** producer);

/* ---- Consumer groups of a stream */

/* A null `group_name` stands for all groups. The list has an entry for each topic of each group;
 * `assignmentSize` is their number. When `timeout_ms` runs out, the list has what was found by
 * then; ETIME when that is nothing, for instance because servers don't answer. */
int32_t streams_consumer_list_groups(streams_consumer_t consumer, const char* stream_name,
                                     const char* group_name, int timeout_ms, uint32_t* num_groups,
                                     uint32_t* assignmentSize, streams_assign_list_t* assignVector);
int32_t streams_assign_info_get_stream(streams_assign_list_t list, int index, const char** stream,
                                       uint32_t* stream_size);
int32_t streams_assign_info_get_topic(streams_assign_list_t list, int index, const char** topic,
                                      uint32_t* topic_size);
int32_t streams_assign_info_get_groupid(streams_assign_list_t list, int index, const char** group,
                                        uint32_t* group_size);
/* `error` is EIO when it couldn't be found out which consumers read the topic. */
int32_t streams_assign_info_get_error(streams_assign_list_t list, int index, int* error);
int32_t streams_assign_info_get_num_consumers(streams_assign_list_t list, int index,
                                              int* num_consumers);
/* Consumers are listed by their client ids. */
int32_t streams_assign_info_list_consumers(streams_assign_list_t list, int index,
                                           const char* const** consumers, int* num_consumers);
/* Gives a new array with the ids of a consumer's partitions; null when there are none. */
int32_t streams_assign_info_get_assignment(streams_assign_list_t list, int index, int consumerIndex,
                                           int** assignments, int* size);
/* Destroys only this entry; the others keep their indexes. */
int32_t streams_assign_info_destroy(streams_assign_list_t list, int index);
int32_t streams_assign_info_destroy_all(streams_assign_list_t list);

/* ---- Where partitions begin and end. Arrays have one element for each partition. Each call
 * repeats its requests until it has an answer for every partition; ETIME when the time runs out
 * first. */

/* For each partition, gives the offset and the time of the first message that isn't older than its
 * element of `times`, in ms; -1 and -1 when there is none. `out_times` may be null. Returns the
 * first error of `out_errors`. All outputs are written even after errors. */
int32_t streams_consumer_get_offsets_for_times(streams_consumer_t consumer,
                                               const streams_topic_partition_t* tps,
                                               uint32_t tps_size, int timeout_ms,
                                               const int64_t* times, int64_t* out_offsets,
                                               int64_t* out_times, int* out_errors);
int32_t streams_get_begin_offsets(streams_client_t client, const streams_topic_partition_t* tps,
                                  uint32_t tps_size, int64_t* out_offsets, int* out_errors,
                                  int timeout_ms);
/* Gives the offset that the next message of each partition will get. */
int32_t streams_get_end_offsets(streams_client_t client, const streams_topic_partition_t* tps,
                                uint32_t tps_size, int64_t* out_offsets, int timeout_ms);

#ifdef __cplusplus
}
#endif

#endif
