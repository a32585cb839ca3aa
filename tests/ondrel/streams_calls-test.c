/* Uses streams through the C API: sends records and reads them back, also when some are refused,
 * seeks and commits positions, and tries wrong arguments. */
#define _GNU_SOURCE
#include <errno.h>
#include <pthread.h>
#include <stdio.h>
#include <stdlib.h>
#include <streams.h>
#include <string.h>
#include <unistd.h>

#include "tests/support/c_test.h"

/* Takes names and values in turn, with a NULL where the next name would be. The loop steps by two,
   so a name without a value would make it run past the end. The caller destroys the configuration. */
static streams_config_t Config(const char* const* pairs) {
  streams_config_t config = NULL;
  EXPECT_ERR(0, streams_config_create(&config));
  for (; *pairs; pairs += 2) EXPECT_ERR(0, streams_config_set(config, pairs[0], pairs[1]));
  return config;
}

/* The caller destroys the partition. It is NULL if it couldn't be created. */
static streams_topic_partition_t Partition(const char* topic, int id) {
  streams_topic_partition_t partition = NULL;
  EXPECT_ERR(0, streams_topic_partition_create(topic, id, &partition));
  return partition;
}

/* ---- Records and messages */

enum { kRecords = 400, kFeeds = 2 };

/* One record and what its callback reported. It is passed as the callback's context, so it must
   outlive the send. */
typedef struct {
  char value[16];
  streams_producer_record_t record;
  int calls, err, feed;
  int64_t offset;
} Sent;

/* Guards what the callbacks store, and goes with the condition variable further down. */
static pthread_mutex_t mutex = PTHREAD_MUTEX_INITIALIZER;

/* From here on the program may use the record again. */
static void WhenWritten(int32_t err, streams_producer_record_t record, int feed, int64_t offset,
                        void* ctx) {
  Sent* const sent = ctx;
  EXPECT(record == sent->record);
  /* Destroying the record in its own callback must work. Whoever sends with this callback
     therefore must not destroy the record as well. */
  EXPECT_ERR(0, streams_producer_record_destroy(record));
  pthread_mutex_lock(&mutex);
  /* Counted rather than set, so that a second call for the same record would be noticed. */
  ++sent->calls;
  sent->err = err;
  sent->feed = feed;
  sent->offset = offset;
  pthread_mutex_unlock(&mutex);
}

/* Reads the next message. Returns its partition, or -1 when there is none. */
static int Poll(streams_consumer_t consumer, char* value, int64_t* offset) {
  /* The caller's buffer must have room for the value and a terminating zero. The longest value
     written is "399", which needs 4 bytes. */
  streams_consumer_record_t* records = NULL;
  uint32_t count = 0, size = 0, messages = 0;
  int feed = -1, err = -1;
  EXPECT_ERR(0, streams_consumer_poll(consumer, 20000, &records, &count));
  /* Nothing came within 20 seconds. The caller's value and offset are left as they were. */
  if (!records) return -1;
  /* One record with one message per poll is what lets the callers count messages by counting
     calls. */
  EXPECT(count == 1);
  const streams_consumer_record_t record = records[0];
  streams_topic_partition_t partition = NULL;
  EXPECT_ERR(0, streams_consumer_record_get_topic_partition(record, &partition));
  EXPECT_ERR(0, streams_topic_partition_get_partition_id(partition, &feed));
  EXPECT_ERR(0, streams_consumer_record_get_error(record, &err));
  EXPECT(err == 0);
  EXPECT_ERR(0, streams_consumer_record_get_message_count(record, &messages));
  EXPECT(messages == 1);

  const void* bytes = NULL;
  const char* producer = "";
  int64_t timestamp = 0;
  int type = 0;
  EXPECT_ERR(0, streams_msg_get_key(record, 0, &bytes, &size));
  EXPECT(bytes == NULL && size == 0);
  EXPECT_ERR(0, streams_msg_get_value(record, 0, &bytes, &size));
  /* The size comes separately and the bytes are not taken to end in zero, so the zero is added
     here. */
  memcpy(value, bytes, size);
  value[size] = 0;
  EXPECT_ERR(0, streams_msg_get_offset(record, 0, offset));
  /* The type may be left out, which this first call tries. */
  EXPECT_ERR(0, streams_msg_get_timestamp(record, 0, &timestamp, NULL));
  EXPECT_ERR(0, streams_msg_get_timestamp(record, 0, &timestamp, &type));
  /* The time is the one TestProducer gave to each record, not the time of writing. */
  EXPECT(timestamp == 1234 && type == 2);
  EXPECT_ERR(0, streams_msg_get_producer(record, 0, &producer));
  EXPECT(producer == NULL);
  /* The value has been copied by now, and nothing of the record is used afterwards. */
  EXPECT_ERR(0, streams_consumer_record_destroy(record));
  return feed;
}

/* The index is also the text of the value, so a message that is read leads back to its entry.
   TestProducer fills this in and ReadAll compares with it. */
static Sent sent[kRecords];

/* The server refuses one row: exactly its records get the error. */
static void TestProducer(void) {
  streams_producer_t producer = NULL;
  /* Enough for the numbers sent below, and one byte less than the value of the record that is too
     long. */
  const char* const settings[] = {"message.max.bytes", "15", NULL};
  const streams_config_t config = Config(settings);
  EXPECT_ERR(0, streams_producer_create(config, &producer));
  EXPECT_ERR(0, streams_config_destroy(config));
  if (!producer) return;
  int numFeeds = 0;
  EXPECT_ERR(0, streams_producer_get_num_partitions(producer, "/s:t", &numFeeds));
  EXPECT(numFeeds == kFeeds);

  streams_topic_partition_t feeds[kFeeds];
  for (int i = 0; i < kFeeds; ++i) feeds[i] = Partition("/s:t", i);
  /* Has to be in force before the first record is sent. It is taken back after the flush, when the
     rows have been written. */
  Order("rows 13 1 2");
  for (int i = 0; i < kRecords; ++i) {
    Sent* const it = &sent[i];
    /* The size leaves out the terminating zero, so "12" is sent as 2 bytes. */
    const uint32_t size = (uint32_t)snprintf(it->value, sizeof it->value, "%d", i);
    /* Records go to the two partitions in turn: 0, 2, 4 to the first and 1, 3, 5 to the second,
       200 to each. */
    EXPECT_ERR(0, streams_producer_record_create_v10(feeds[i % kFeeds], NULL, 0, it->value, size,
                                                     1234, &it->record));
    EXPECT_ERR(0, streams_producer_send(producer, it->record, WhenWritten, it));
  }
  /* The results are read below without the mutex, so every callback must have run when this
     returns. */
  EXPECT_ERR(0, streams_producer_flush(producer));
  Order("rows 0 0 0");
  /* Starts at -1, so that the 0 must come from the call. */
  int count = -1;
  EXPECT_ERR(0, streams_producer_send_buffer_get_size(producer, &count));
  EXPECT(count == 0);

  int refused = 0;
  for (int i = 0; i < kRecords; ++i) {
    /* One call per record, whether it was written or refused, and with the right partition even on
       failure. */
    EXPECT(sent[i].calls == 1 && sent[i].feed == i % kFeeds);
    EXPECT(sent[i].err == 0 ? sent[i].offset >= 0 : sent[i].offset == -1);
    refused += sent[i].err == EACCES;
  }
  /* Some records must be refused, but fewer than the 200 of one partition, as a single row doesn't
     hold them all. */
  EXPECT(refused > 0 && refused < kRecords / 2);

  /* Refused by the call itself. */
  Sent tooLong = {0};
  EXPECT_ERR(
      0, streams_producer_record_create(feeds[0], "k", 1, "0123456789abcdef", 16, &tooLong.record));
  /* The error arrives twice, as the result and in the callback. The callback must have run before
     the call returns, since the next line checks it without a flush. It also destroys the record. */
  EXPECT_ERR(E2BIG, streams_producer_send(producer, tooLong.record, WhenWritten, &tooLong));
  EXPECT(tooLong.calls == 1 && tooLong.err == E2BIG && tooLong.feed == -1 && tooLong.offset == -1);
  EXPECT_ERR(0, streams_producer_destroy(producer));
  for (int i = 0; i < kFeeds; ++i) EXPECT_ERR(0, streams_topic_partition_destroy(feeds[i]));
}

/* Reads everything that was written, and nothing else. */
static void ReadAll(streams_consumer_t consumer) {
  /* Refused records must not turn up, so the number to expect is that of the accepted ones. The
     consumer has to stand at the beginning of both partitions. */
  int left = 0;
  for (int i = 0; i < kRecords; ++i) left += sent[i].err == 0;
  for (; left > 0; --left) {
    char value[16];
    int64_t offset = -1;
    const int feed = Poll(consumer, value, &offset);
    /* Giving up at the first empty poll avoids waiting 20 seconds for each message still missing.
       The check after the loop then fails. */
    if (feed < 0) break;
    /* Messages of the two partitions may come in any mixture, as each is looked up by its value.
       Partition and offset must be those the producer's callback was told. */
    const Sent* const it = &sent[atoi(value)];
    EXPECT(it->err == 0 && it->feed == feed && it->offset == offset);
  }
  EXPECT(left == 0);
  /* Points at something and counts one, so that NULL and 0 must be written by the poll. With a
     timeout of 0 it doesn't wait. */
  streams_consumer_record_t* records = &consumer;
  uint32_t count = 1;
  EXPECT_ERR(0, streams_consumer_poll(consumer, 0, &records, &count));
  EXPECT(records == NULL && count == 0);
}

/* ---- Subscriptions and positions */

typedef struct {
  /* The callbacks get no consumer, so it comes with the context. The counts add up over all calls. */
  streams_consumer_t consumer;
  uint32_t assigned, revoked;
} Rebalances;

/* The count is added up, so it makes no difference whether the partitions are announced together
   or one by one. */
static void WhenAssigned(streams_topic_partition_t* partitions, uint32_t count, void* ctx) {
  for (uint32_t i = 0; i < count; ++i) {
    const char* name = NULL;
    EXPECT_ERR(0, streams_topic_partition_get_topic_name(partitions[i], &name));
    EXPECT(name && strcmp(name, "/s:t") == 0);
  }
  ((Rebalances*)ctx)->assigned += count;
}
static void WhenRevoked(streams_topic_partition_t* partitions, uint32_t count, void* ctx) {
  Rebalances* const told = ctx;
  int64_t offset = -1;
  /* A partition that is being taken away can still be asked for its position and committed. This
     is the last chance to do so. */
  EXPECT_ERR(0, streams_consumer_position(told->consumer, partitions[0], &offset));
  EXPECT_ERR(0, streams_consumer_commit_sync(told->consumer, partitions, &offset, 1));
  /* The consumer can't be destroyed from inside its own callback, as it would wait for itself. The
     refusal leaves it usable. */
  EXPECT_ERR(EDEADLK, streams_consumer_destroy(told->consumer));
  told->revoked += count;
}

static void TestSubscriptions(void) {
  streams_consumer_t consumer = NULL;
  const char* const settings[] = {"auto.offset.reset", "earliest", NULL};
  const streams_config_t config = Config(settings);
  EXPECT_ERR(0, streams_consumer_create(config, &consumer));
  EXPECT_ERR(0, streams_config_destroy(config));
  if (!consumer) return;
  static Rebalances told;
  /* Must be set before subscribing, because WhenRevoked uses it. */
  told.consumer = consumer;
  const char* const topics[] = {"/s:t"};
  EXPECT_ERR(
      0, streams_consumer_subscribe_topics(consumer, topics, 1, WhenAssigned, WhenRevoked, &told));
  /* Checked right away: the assignment has been announced by the time subscribing returns. */
  EXPECT(told.assigned == kFeeds);
  ReadAll(consumer);

  char** names = NULL;
  uint32_t count = 0;
  EXPECT_ERR(0, streams_consumer_get_subscription(consumer, &names, &count));
  EXPECT(count == 1 && strcmp(names[0], "/s:t") == 0);
  /* Both the array and each name in it belong to the caller. */
  if (count == 1) free(names[0]);
  free(names);
  streams_topic_partition_t* partitions = NULL;
  EXPECT_ERR(0, streams_consumer_get_assignment(consumer, &partitions, &count));
  EXPECT(count == kFeeds);
  for (uint32_t i = 0; i < count; ++i) {
    /* Each partition is a handle of its own and needs its own destroy call, before the array that
       holds them is freed. */
    EXPECT_ERR(0, streams_topic_partition_destroy(partitions[i]));
  }
  free(partitions);

  int32_t* sizes = NULL;
  EXPECT_ERR(0, streams_consumer_list_topics(consumer, "/s", &names, &sizes, &count));
  EXPECT(count == 1 && strcmp(names[0], "/s:t") == 0 && sizes[0] == kFeeds);
  if (count == 1) free(names[0]);
  free(names);
  free(sizes);
  EXPECT_ERR(0, streams_consumer_get_num_partitions(consumer, "/s:t", &count));
  EXPECT(count == kFeeds);
  /* A stream without a topic has no partitions to count. The count held 2 and must be reset to 0
     on failure. */
  EXPECT_ERR(EINVAL, streams_consumer_get_num_partitions(consumer, "/s", &count));
  EXPECT(count == 0);

  /* No poll is waiting at this moment. The wakeup must be remembered and end the next one, well
     before its 20 seconds. */
  EXPECT_ERR(0, streams_consumer_wakeup(consumer));
  streams_consumer_record_t* records = NULL;
  EXPECT_ERR(EINTR, streams_consumer_poll(consumer, 20000, &records, &count));
  EXPECT(records == NULL && count == 0);

  /* Both partitions are revoked, and the callback has run, before this returns. */
  EXPECT_ERR(0, streams_consumer_unsubscribe(consumer));
  EXPECT(told.revoked == kFeeds);
  /* names still holds the freed pointer, so the NULL must come from the call. */
  EXPECT_ERR(0, streams_consumer_get_subscription(consumer, &names, &count));
  EXPECT(names == NULL && count == 0);
  /* The pattern matches "/s:t" too, as ".*" may stand for nothing, and WhenAssigned insists on
     exactly that name. Everything is expected to be read again, although WhenRevoked has committed
     a position. */
  EXPECT_ERR(0, streams_consumer_subscribe_regex(consumer, "/s:t.*", "/s:tt", WhenAssigned,
                                                 WhenRevoked, &told));
  ReadAll(consumer);
  EXPECT_ERR(0, streams_consumer_destroy(consumer));
  /* Destroying a subscribed consumer revokes its partitions as well: 2 from unsubscribing and 2
     from here. */
  EXPECT(told.revoked == 2 * kFeeds);
}

/* What the callback of a commit was told. calls rises as soon as cursor and err are stored, isOver
   after the commit made in the callback, so errAgain may be read only after waiting for isOver. */
typedef struct {
  streams_consumer_t consumer; /* commits again in the callback, when there is one */
  streams_topic_partition_t partition;
  int64_t cursor;
  int calls, err, errAgain, isOver;
} Commit;

/* Announces that a flag in a Commit has risen. */
static pthread_cond_t changed = PTHREAD_COND_INITIALIZER;

/* Raising the flag under the mutex makes everything stored before it visible to the thread that
   Await() lets go on. */
static void Set(int* flag) {
  pthread_mutex_lock(&mutex);
  ++*flag;
  pthread_cond_broadcast(&changed);
  pthread_mutex_unlock(&mutex);
}
/* The flag is tested before waiting, so one raised earlier isn't missed, and again after each
   wakeup, as a wait may end for no reason. There is no timeout: a callback that doesn't come
   leaves the test hanging. */
static void Await(const int* flag) {
  pthread_mutex_lock(&mutex);
  while (!*flag) pthread_cond_wait(&changed, &mutex);
  pthread_mutex_unlock(&mutex);
}

static void WhenCommitted(streams_topic_partition_t* partitions, const int64_t* cursors,
                          uint32_t count, int32_t err, void* ctx) {
  Commit* const commit = ctx;
  const char* name = NULL;
  EXPECT(count == 1 && partitions[0] != commit->partition); /* a copy */
  EXPECT_ERR(0, streams_topic_partition_get_topic_name(partitions[0], &name));
  EXPECT(strcmp(name, "/s:t") == 0);
  commit->cursor = cursors[0];
  commit->err = err;
  /* Lets TestPositions go on and destroy the consumer while the commit below is under way. */
  Set(&commit->calls);
  if (commit->consumer) {
    const int64_t next = cursors[0] + 1;
    commit->errAgain = streams_consumer_commit_sync(commit->consumer, partitions, &next, 1);
  }
  /* Comes last, as the waiting thread reads errAgain next. */
  Set(&commit->isOver);
}

static void TestPositions(void) {
  streams_consumer_t consumer = NULL;
  /* Without automatic commits, the positions found below are those the test has committed itself. */
  const char* const settings[] = {"group.id", "g", "enable.auto.commit", "false", NULL};
  const streams_config_t config = Config(settings);
  EXPECT_ERR(0, streams_consumer_create(config, &consumer));
  if (!consumer) return;
  bool isInGroup = false;
  EXPECT_ERR(0, streams_consumer_is_part_of_consumer_group(consumer, &isInGroup));
  EXPECT(isInGroup);

  streams_topic_partition_t feeds[kFeeds];
  for (int i = 0; i < kFeeds; ++i) feeds[i] = Partition("/s:t", i);
  int64_t offset = -1, ends[kFeeds], begins[kFeeds], times[kFeeds] = {1234, 0}, firsts[kFeeds];
  int errors[kFeeds];
  /* Seeking needs an assigned partition. */
  EXPECT_ERR(ENOENT, streams_consumer_seek(consumer, feeds[0], 1));
  EXPECT_ERR(0, streams_consumer_assign_partitions(consumer, feeds, 1));
  /* Adds to the assignment instead of replacing it: both partitions are used from here on. */
  EXPECT_ERR(0, streams_consumer_assign_more_partitions(consumer, feeds + 1, kFeeds - 1));
  EXPECT_ERR(0, streams_get_begin_offsets(consumer, feeds, kFeeds, begins, errors, 20000));
  EXPECT_ERR(0, streams_get_end_offsets(consumer, feeds, kFeeds, ends, 20000));
  /* More than 60 messages in each partition leave room for the seek to 42 below. */
  EXPECT(begins[0] == 0 && begins[1] == 0 && errors[0] == 0 && ends[0] > 60 && ends[1] > 60);
  /* The same array serves for the times asked for and the times found. The second goes in as 0 and
     comes back as 1234, the time of the first message. */
  EXPECT_ERR(0, streams_consumer_get_offsets_for_times(consumer, feeds, kFeeds, 20000, times,
                                                       firsts, times, errors));
  EXPECT(firsts[0] == 0 && times[0] == 1234 && times[1] == 1234 && firsts[1] == 0);
  times[0] = 1235; /* later than all messages */
  /* The array for the times found may be NULL. With no message late enough, the answer is the end
     of the partition. */
  EXPECT_ERR(0, streams_consumer_get_offsets_for_times(consumer, feeds, 1, 20000, times, firsts,
                                                       NULL, errors));
  EXPECT(firsts[0] == ends[0]);

  EXPECT_ERR(0, streams_consumer_seek_to_end(consumer, feeds, kFeeds));
  EXPECT_ERR(0, streams_consumer_position(consumer, feeds[1], &offset));
  EXPECT(offset == ends[1]);
  EXPECT_ERR(0, streams_consumer_seek_to_beginning(consumer, feeds, kFeeds));
  /* With the first partition paused, the next message can come only from the second, from where
     the seek has put it. */
  EXPECT_ERR(0, streams_consumer_pause(consumer, feeds, 1));
  EXPECT_ERR(0, streams_consumer_seek(consumer, feeds[1], 42));
  char value[16];
  EXPECT(Poll(consumer, value, &offset) == 1 && offset == 42);
  EXPECT_ERR(0, streams_consumer_resume(consumer, feeds, 1));
  /* Now only the first partition is left. It goes on at 0, so the pause hasn't moved it. */
  EXPECT_ERR(0, streams_consumer_unassign_partitions(consumer, feeds + 1, 1));
  EXPECT(Poll(consumer, value, &offset) == 0 && offset == 0);

  /* The caller may free its own partition and cursor before the commit ends. */
  EXPECT_ERR(ENOMSG, streams_consumer_committed(consumer, feeds[0], &offset));
  /* Static, so that the contexts start out zeroed and remain valid however late a callback comes. */
  static Commit first, all;
  streams_topic_partition_t mine = Partition("/s:t", 0);
  int64_t* const cursor = malloc(sizeof *cursor);
  *cursor = 7;
  EXPECT_ERR(0, streams_consumer_commit_async(consumer, &mine, cursor, 1, WhenCommitted, &first));
  EXPECT_ERR(0, streams_topic_partition_destroy(mine));
  free(cursor);
  Await(&first.isOver);
  EXPECT(first.err == 0 && first.cursor == 7);
  EXPECT_ERR(0, streams_consumer_committed(consumer, feeds[0], &offset));
  EXPECT(offset == 7);
  EXPECT_ERR(0, streams_consumer_commit_all_async(consumer, WhenCommitted, &all));
  Await(&all.isOver);
  /* Commits the position after the last message read: that was offset 0, so 1 replaces the 7 from
     before. The second partition is no longer assigned, so the callback gets just one. */
  EXPECT(all.err == 0 && all.cursor == 1);
  EXPECT_ERR(0, streams_consumer_commit_all_sync(consumer));

  /* The consumer is closed during a commit, and another commit begins just then. */
  static Commit last;
  /* Makes the callback commit once more, at 9 + 1 = 10. */
  last.consumer = consumer;
  const int64_t next = 9;
  EXPECT_ERR(0, streams_consumer_commit_async(consumer, feeds, &next, 1, WhenCommitted, &last));
  /* Returns while the callback may still be running, so the destroy call below can meet its second
     commit. */
  Await(&last.calls);
  EXPECT_ERR(0, streams_consumer_destroy(consumer));
  Await(&last.isOver);
  /* Either outcome of the second commit is right: it was in time, or the consumer was closed
     already. */
  EXPECT(last.err == 0 && (last.errAgain == 0 || last.errAgain == EINVAL));

  /* A new consumer of the same group shows what was really stored: 10 if the second commit
     succeeded, otherwise 9. A commit reported as refused must not have left a trace. */
  EXPECT_ERR(0, streams_consumer_create(config, &consumer));
  EXPECT_ERR(0, streams_consumer_assign_partitions(consumer, feeds, 1));
  EXPECT_ERR(0, streams_consumer_committed(consumer, feeds[0], &offset));
  EXPECT(offset == (last.errAgain ? 9 : 10));
  EXPECT_ERR(0, streams_consumer_destroy(consumer));
  for (int i = 0; i < kFeeds; ++i) EXPECT_ERR(0, streams_topic_partition_destroy(feeds[i]));
  EXPECT_ERR(0, streams_config_destroy(config));
}

/* ---- Wrong arguments */

static FILE* told; /* takes the place of standard error */

/* Compares everything written to standard error since the last call, then empties the file for the
   next one. */
static int TakeTold(const char* text) {
  char found[300];
  /* Reads from the start without moving the file position, which standard error shares. At most
     299 bytes are compared. */
  const ssize_t size = pread(fileno(told), found, sizeof found - 1, 0);
  found[size < 0 ? 0 : size] = 0;
  const int isSame = strcmp(found, text) == 0;
  /* Goes to standard output, as standard error is the file itself here. */
  if (!isSame) printf("told: %s", found);
  EXPECT_ERR(0, ftruncate(fileno(told), 0));
  /* Truncating doesn't move the position. Without this the next message would follow a gap of zero
     bytes, and the comparison would see an empty text. */
  lseek(STDERR_FILENO, 0, SEEK_SET);
  return isSame;
}

/* Expects EINVAL and exactly this text. Output of an earlier call that nobody took would be found
   here too. */
#define EXPECT_REFUSED(text, call) \
  do {                             \
    EXPECT_ERR(EINVAL, call);      \
    EXPECT(TakeTold(text));        \
  } while (0)

/* Leaves the record alone, unlike WhenWritten, so that TestArguments can try to send and destroy
   it again. */
static void Ignore(int32_t err, streams_producer_record_t record, int feed, int64_t offset,
                   void* ctx) {
  (void)err, (void)record, (void)feed, (void)offset, (void)ctx;
}

static void TestArguments(void) {
  /* Keeps the real standard error, to be put back at the end. */
  const int before = dup(STDERR_FILENO);
  told = tmpfile();
  dup2(fileno(told), STDERR_FILENO);

  streams_config_t config = NULL;
  /* -1 is accepted as a partition id while -2 is not. Calls that need one certain partition refuse
     it later on. */
  streams_topic_partition_t t = Partition("/s:t", 0), whole = Partition("/s:t", -1), none = NULL;
  streams_producer_t producer = NULL;
  streams_producer_record_t record = NULL;
  streams_consumer_t consumer = NULL;
  EXPECT_REFUSED("Config is NULL\n", streams_config_create(NULL));
  EXPECT_ERR(0, streams_config_create(&config));
  /* Keeps the record sent below waiting until the flush, so that it is surely still in use when it
     is sent and destroyed again. */
  EXPECT_ERR(0, streams_config_set(config, "streams.buffer.max.time.ms", "600000"));
  EXPECT_REFUSED("Param name is NULL\n", streams_config_set(config, NULL, NULL));
  /* The compiler accepts one kind of handle for another here, so the library has to tell them
     apart when called. */
  EXPECT_REFUSED("Invalid streams_config_t\n", streams_config_destroy(t));

  /* Several arguments are wrong at once here and in the next call. The name is checked first, then
     the id, and just the first fault is told. */
  EXPECT_REFUSED("Topic name has length zero\n", streams_topic_partition_create("", -2, NULL));
  EXPECT_REFUSED("Partition id can not be negative\n",
                 streams_topic_partition_create("/s", -2, NULL));
  EXPECT_REFUSED("Topic name is not valid\n", streams_topic_partition_create("/s:o*", 0, &none));
  EXPECT(none == NULL);
  bool isRegex = false;
  /* A pattern is valid only for a caller that asks whether it is one. With NULL the same path is
     refused. */
  EXPECT(streams_is_full_path_valid("/s:o*", &isRegex) && isRegex);
  EXPECT(!streams_is_full_path_valid("/s:o*", NULL) &&
         !streams_is_full_path_valid("/s:..", &isRegex));
  /* isRegex was true before, so the refused path must have reset it. A colon may also occur
     earlier in the path, in the name of a directory. */
  EXPECT(!isRegex && streams_is_full_path_valid("/a:b/c:t", &isRegex) && !isRegex);

  EXPECT_REFUSED("Invalid streams_config_t\n", streams_producer_create(t, &producer));
  EXPECT_ERR(0, streams_producer_create(config, &producer));
  EXPECT_REFUSED("value is not NULL but value size is 0\n",
                 streams_producer_record_create(t, NULL, 0, "v", 0, &record));
  EXPECT_REFUSED("key is NULL\n", streams_producer_record_create(t, NULL, 1, NULL, 0, &record));
  EXPECT_REFUSED("Invalid streams_topic_partition_t\n",
                 streams_producer_record_create(config, NULL, 0, NULL, 0, &record));
  /* Neither key nor value is needed, as long as their sizes are 0 too. */
  EXPECT_ERR(0, streams_producer_record_create(t, NULL, 0, NULL, 0, &record));
  EXPECT_REFUSED("callback is NULL\n", streams_producer_send(producer, record, NULL, NULL));
  EXPECT_REFUSED("Invalid streams_producer_t send\n",
                 streams_producer_send(record, record, Ignore, NULL));
  EXPECT_ERR(0, streams_producer_send(producer, record, Ignore, NULL));
  EXPECT_REFUSED("Cannot send the record again before callback is returned\n",
                 streams_producer_send(producer, record, Ignore, NULL));
  EXPECT_REFUSED("Cannot destroy the record before the callback is returned\n",
                 streams_producer_record_destroy(record));
  /* Ends the wait: the callback has run, and the record may be destroyed. */
  EXPECT_ERR(0, streams_producer_flush(producer));
  EXPECT_REFUSED("count is NULL\n", streams_producer_send_buffer_get_size(producer, NULL));
  EXPECT_ERR(0, streams_producer_record_destroy(record));

  EXPECT_REFUSED("Invalid streams_config_t\n", streams_consumer_create(producer, &consumer));
  EXPECT(consumer == NULL);
  EXPECT_ERR(0, streams_consumer_create(config, &consumer));
  streams_topic_partition_t* partitions = NULL;
  const int64_t negative = -1;
  int64_t offset = 0;
  EXPECT_REFUSED("Invalid topic partition id\n",
                 streams_consumer_assign_partitions(consumer, &whole, 1));
  EXPECT_REFUSED("Partition id is negative\n", streams_consumer_pause(consumer, &whole, 1));
  EXPECT_REFUSED("Invalid topic partition Id\n", streams_consumer_seek_to_end(consumer, &whole, 1));
  EXPECT_REFUSED("offset is negative\n", streams_consumer_seek(consumer, t, -1));
  EXPECT_REFUSED("offset is NULL\n", streams_consumer_position(consumer, t, NULL));
  EXPECT_REFUSED("Invalid streams_consumer_t\n", streams_consumer_position(producer, t, &offset));
  EXPECT_REFUSED("cursor value is negative\n",
                 streams_consumer_commit_sync(consumer, &t, &negative, 1));
  /* Committing no partitions at all is no error, even with NULL for both arrays. */
  EXPECT_ERR(0, streams_consumer_commit_sync(consumer, NULL, NULL, 0));
  /* Both faults are told by one call here, so the text has two lines. */
  EXPECT_REFUSED("Partition id is negative\nconsumer commit callback is NULL\n",
                 streams_consumer_commit_async(consumer, &whole, &negative, 1, NULL, NULL));
  EXPECT_REFUSED("topic name is NULL\n",
                 streams_consumer_subscribe_topics(consumer, (const char* const[]){NULL}, 1, NULL,
                                                   NULL, NULL));
  EXPECT_REFUSED("NULL input variable\n",
                 streams_consumer_get_assignment(consumer, &partitions, NULL));

  int errors[1];
  /* This call takes a producer or a consumer, so the message names neither. */
  EXPECT_REFUSED("Invalid streams_client_t\n",
                 streams_get_begin_offsets(t, &t, 1, &offset, errors, 10000));
  EXPECT_REFUSED("consumer record is NULL\n", streams_consumer_record_destroy(NULL));
  EXPECT_REFUSED("Invalid streams_consumer_record_t\n", streams_consumer_record_destroy(t));
  EXPECT_REFUSED("assign info is NULL\n", streams_assign_info_destroy_all(NULL));

  EXPECT_ERR(0, streams_consumer_destroy(consumer));
  EXPECT_ERR(0, streams_producer_destroy(producer));
  EXPECT_ERR(0, streams_topic_partition_destroy(t));
  EXPECT_ERR(0, streams_topic_partition_destroy(whole));
  EXPECT_ERR(0, streams_config_destroy(config));
  /* Must come before the file is closed, or later messages would still go into it. */
  dup2(before, STDERR_FILENO);
  close(before);
  fclose(told);
}

/* ---- Forked children */

typedef struct {
  /* InForkedChild passes on a single pointer, so both handles travel together. */
  streams_consumer_t consumer;
  streams_producer_t producer;
} Handles;

/* Calls with the parent's handles fail at once, and no callbacks run. */
static void UseParentsHandles(void* handles) {
  const Handles* const parents = handles;
  streams_consumer_record_t* records = NULL;
  streams_topic_partition_t partition = Partition("/s:t", 0);
  streams_producer_t producer = NULL;
  streams_consumer_t consumer = NULL;
  uint32_t count = 0;
  int64_t offset = 0;
  Sent record = {0};
  /* Partitions and records belong to no client, so the child can still create them. */
  EXPECT_ERR(0, streams_producer_record_create(partition, NULL, 0, "v", 1, &record.record));
  /* Here the callback must not run, unlike for the record that was too long: the error is just
     returned. */
  EXPECT_ERR(ESTALE, streams_producer_send(parents->producer, record.record, WhenWritten, &record));
  EXPECT(record.calls == 0);
  EXPECT_ERR(ESTALE, streams_producer_flush(parents->producer));
  EXPECT_ERR(ESTALE, streams_get_end_offsets(parents->producer, &partition, 1, &offset, 10000));
  EXPECT_ERR(ESTALE, streams_producer_destroy(parents->producer));
  EXPECT_ERR(ESTALE, streams_consumer_poll(parents->consumer, 20000, &records, &count));
  EXPECT_ERR(ESTALE, streams_consumer_commit_all_sync(parents->consumer));
  EXPECT_ERR(ESTALE, streams_consumer_position(parents->consumer, partition, &offset));
  EXPECT_ERR(ESTALE, streams_consumer_destroy(parents->consumer));
  /* Not only the inherited handles are useless. The child can't create clients of its own either. */
  EXPECT_ERR(ESTALE, streams_producer_create(NULL, &producer));
  EXPECT_ERR(ESTALE, streams_consumer_create(NULL, &consumer));
}

static void TestForking(void) {
  Handles handles = {NULL, NULL};
  /* NULL in place of a configuration is accepted. */
  EXPECT_ERR(0, streams_producer_create(NULL, &handles.producer));
  EXPECT_ERR(0, streams_consumer_create(NULL, &handles.consumer));
  InForkedChild(UseParentsHandles, &handles);
  /* The child's failed attempts to destroy them must not have touched the parent's clients, which
     still close in the normal way. */
  EXPECT_ERR(0, streams_consumer_destroy(handles.consumer));
  EXPECT_ERR(0, streams_producer_destroy(handles.producer));
}

int main(void) {
  char* version = NULL;
  EXPECT_ERR(0, streams_vexa_build_version_get(&version));
  EXPECT(version && strcmp(version + strlen(version) - 3, ".GA") == 0);
  streams_vexa_build_version_destroy(version);

  /* Every later test uses this stream, and its number of partitions must agree with kFeeds. */
  Order("stream s 2");
  /* The order matters: this writes the messages that the next two tests read, and fills in the
     results they are compared with. */
  TestProducer();
  TestSubscriptions();
  TestPositions();
  TestArguments();
  TestForking();
  if (failures == 0) printf("all passed\n");
  /* Returns 1 rather than the count, as an exit status keeps only 8 bits and 256 failures would
     look like success. */
  return failures != 0;
}
